/// The edges of a picked roof in the properties panel: eaves with a pitch of their own, gables, and where it ends at a wall.
/// The plan shows their numbers.

import { distance } from '../../base/plane';
import { h } from '../../shell/look/h';
import type { SectionContent } from '../core/state';
import { fmtPitch, lenMark, parsePitch } from '../core/units';
import { readLevels } from '../model/levels';
import { lengthInput, selectInput } from '../plan/draw/fields';
import type { DrawKit } from '../plan/draw/kit';
import { loopReader } from '../walls/loops/storey-loops';
import { together } from '../write/together';
import { edgeKinds, formatEdges, parseEdges, type EdgeKind, type EdgeSetting } from './roof-edges';
import { wallsUpToGables } from './roof-on-walls';
import { changeRoofs, placedRoof, type PlacedRoof, type Roof } from './roofs';
import './roof-edges.css';

const KINDS = ['pitch', 'gable', 'none'] as const;

/// Changes one edge. The walls under new gables go up to the roof.
export function setEdge(kit: DrawKit, { roof }: Pick<PlacedRoof, 'roof'>, { key }: Pick<EdgeKind, 'key'>, setting: EdgeSetting): void {
  const { commit, t, kb } = kit;
  const settings = new Map<string, EdgeSetting>(parseEdges(roof.edges)).set(key, setting);
  commit(together([changeRoofs(roof.guid, { edges: formatEdges(settings) }), wallsUpToGables(roof.guid)]), { label: t('model.roof'), verb: t('model.verb.changed'), select: [kb + roof.id] });
}

export function edgesSection(kit: DrawKit, roof: Roof): SectionContent | null {
  const { t, units, status } = kit;
  const w = kit.writer();
  const levels = readLevels(w);
  const loopsOf = loopReader(w, levels);
  const placed = placedRoof(roof, levels, loopsOf);
  if (!placed || roof.shape?.kind === 'barrel') return null;
  const { poly } = placed.outline;
  const refused = () => status(t('model.err.length'), true);
  const line = (edge: EdgeKind, i: number): HTMLElement => {
    const own = parseEdges(roof.edges).get(edge.key);
    const set = (changes: Partial<EdgeSetting>) => setEdge(kit, placed, edge, { kind: edge.kind, ...own, ...changes });
    const long = lenMark(distance(poly[i], poly[(i + 1) % poly.length]), units);
    const name = (label: string) => t('roof.edge.of', { n: i + 1, what: t(label) });
    const kind = selectInput(KINDS.map((each) => [each, t(`roof.edge.${each}`)]), edge.kind, `edge${i}`, (each) => set({ kind: each as EdgeSetting['kind'] }));
    kind.setAttribute('aria-label', name('roof.edge'));
    const pitch = h('input', { class: 'input', value: edge.pitch === null ? '' : fmtPitch(edge.pitch, units), 'aria-label': name('roof.pitch'), disabled: edge.kind !== 'pitch' || !!roof.shape, onchange() {
      const degrees = parsePitch(pitch.value);
      if (degrees > 1 && degrees < 89.5) return set({ pitch: degrees });
      pitch.value = fmtPitch(edge.pitch ?? roof.pitch, units);
      return status(t('roof.err.pitch'), true);
    } });
    const overhang = edge.kind === 'none' ? h('span') : lengthInput(edge.overhang, `edgeover${i}`, (mm) => set({ overhang: mm }), { zero: true, label: name('roof.overhang'), refused });
    const row = h('li', null, h('b', { 'data-tip': long }, String(i + 1)), kind, pitch, overhang);
    // the panel, drawn anew after a change, puts the focus back by this, with what is typed and not taken yet
    for (const field of row.querySelectorAll<HTMLInputElement | HTMLSelectElement>('select, input')) {
      field.dataset.row = `roof-edges|${field.ariaLabel}`;
      if (!(field instanceof HTMLInputElement)) continue;
      field.defaultValue = field.value;
      field.addEventListener('change', () => (field.defaultValue = field.value), { capture: true });
    }
    return row;
  };
  const kinds = edgeKinds(poly, loopsOf(placed.wallsLv.id).walls, roof);
  const heads = ['roof.edge', 'roof.pitch', 'roof.overhang'].map((key) => h('span', null, t(key)));
  return { id: 'Orvane_RoofEdges', title: t('roof.edges'), element: h('ul', { class: 'roof-edges' }, h('li', { class: 'muted', 'aria-hidden': 'true' }, h('span'), heads), kinds.map(line)) };
}
