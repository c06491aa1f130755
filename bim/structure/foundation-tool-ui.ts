/// Foundations under whole buildings: one click puts one there, or changes its kind. Plans show the footings dashed, as
/// they lie under the floor.

import { loopAt } from '../../base/loops';
import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { SectionContent } from '../core/state';
import { isMetric } from '../core/units';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { reading } from '../plan/tools/reading-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { bodyOutline } from '../write/elements';
import { inUse, ownSet } from '../write/own-sets';
import { changeFoundation, FOUNDATION_KINDS, FOUNDATION_PSET, paramsOf, placeFoundation, readFoundations, removeFoundations, type Dimension, type Foundation, type FoundationChanges, type FoundationKind, type FoundationParams } from './foundations';

const [foundationIcon] = iconNames('foundation');

interface Laid extends Foundation {
  here: boolean; // on the storey shown
  params: FoundationParams;
  /**
   * A slab's thickened edges are written as IFCFOOTING too, so they count here. Slabs, stems and
   * basement walls are left out.
   */
  outlines: { id: number; outline: Point[] }[]; // of its footings
}

/**
 * Reads the foundations of all storeys, because the keys and the properties section look parts up
 * whatever storey is shown. Only the drawing asks for `here`. The params are the resolved ones,
 * typed or worked out, so the section can show a number for each dimension.
 */
export const foundationsHere = (kit: () => DrawKit): (() => Laid[]) =>
  reading(
    kit,
    (w, level) =>
      readFoundations(w).map((each) => ({
        ...each,
        here: each.storey === level,
        params: paramsOf(w, each),
        outlines: each.parts.filter((id) => w.file.type(id) === 'IFCFOOTING').map((id) => ({ id, outline: bodyOutline(w, id) })),
      })),
    [],
  );

const kindChoices = (t: DrawKit['t']) => FOUNDATION_KINDS.map((each) => [each, t(`res.fnd.kind.${each}`)] as const);

export function foundationTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // One object for the life of the tool: the click and the hover label both read the kind from it
  // at the moment they run.
  const settings = { kind: 'slab' as FoundationKind };
  const options = createOptions(kit, () => [fieldsOf(settings).choice('kind', t('struct.kind'), kindChoices(t))]);
  // Without loops the list is empty, so a point is then in no building and a click ends in the
  // error message.
  const buildingAt = (p: Point) => loopAt([...(kit().S.loops?.outlines ?? [])], p);
  return spotTool(kit, {
    tool: 'foundation',
    face: () => ({ label: t('res.fnd'), icon: foundationIcon, hint: t('res.fnd.hint') }),
    options,
    click(seed) {
      const { level, commit, units, status } = kit();
      if (!level) return;
      if (!buildingAt(seed)) return status(t('model.err.nobuilding2'), true);
      // The seed only has to lie somewhere inside the outline. If the building has a foundation
      // already, that one changes its kind and keeps its typed dimensions and its own metric
      // setting; the flag passed here counts for a new one only.
      commit(placeFoundation({ level: level.guid, seed, kind: settings.kind, metric: isMetric(units) }), { label: t(`res.fnd.kind.${settings.kind}`), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const loop = buildingAt(p);
      if (loop) overlay.walls.push(loop.poly);
      overlay.hud = { p, text: t(loop ? `res.fnd.kind.${settings.kind}` : 'res.fnd.nobuilding') };
    },
  });
}

export function foundationPicture(kit: () => DrawKit, foundations: () => readonly Laid[]): DrawExtension {
  return {
    tools: [],
    ownKeys(keys, kb) {
      for (const { parts } of foundations()) for (const id of parts) keys.add(kb + id);
    },
    scene(scene) {
      const { kb, S } = kit();
      if (S.kind === 'rcp') return;
      for (const { outlines, here } of foundations()) {
        if (!here) continue;
        for (const { id, outline } of outlines) {
          // Each edge is four numbers, start and end, and the modulo closes the outline. Pieces
          // are laid as outer, outer, inner, inner corner, so of a quad's edges 0 to 3 the even
          // ones run along the wall and the odd ones cross it. The filter below relies on that
          // order.
          const edges = outline.map((p, i) => [...p, ...outline[(i + 1) % outline.length]]);
          // the mitres between two footings are no edges of theirs
          const long = edges.filter((_, i) => i % 2 === 0 || outline.length !== 4);
          // The key is the base plus the part's id, which `pick` turns back into the id by
          // subtraction.
          scene.symbols.push({ key: kb + id, dashed: long, pickLines: long });
        }
      }
    },
    /// A piece stands for the whole.
    pick(key) {
      const { kb, writer, t } = kit();
      const w = writer();
      const id = key - kb;
      if (!inUse(w, FOUNDATION_PSET) || !w.file.has(id)) return null;
      const [above] = w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects').map((relation) => w.read.r(relation, 'RelatingObject'));
      // The picked id may be the assembly itself or one of its parts, so both are tried, the id
      // first. The property set must be there as well, or a footing in some other assembly would
      // pass for a foundation.
      const own = [id, above].find((each) => each !== undefined && w.file.type(each) === 'IFCELEMENTASSEMBLY' && ownSet(w, each, FOUNDATION_PSET));
      return own === undefined ? null : { kind: 'foundation', guid: w.guidOf(own) ?? '', label: w.read.str(w.read.a(own, 'Name')) ?? t('res.fnd') };
    },
    // Several pieces picked from one foundation carry the same guid; it is named once and the
    // whole foundation goes.
    remove: (items) => removeFoundations([...new Set(items.map(({ guid }) => guid))]),
  };
}

/// The dimensions that each kind has.
const SHOWN: Record<FoundationKind, readonly Dimension[]> = {
  slab: ['slabT', 'edgeW', 'edgeD'],
  crawl: ['stemT', 'stemDrop', 'footW', 'footD', 'bottom'],
  basement: ['basementH', 'stemT', 'stemDrop', 'slabT', 'footW', 'footD'],
};

export function foundationSection(kit: DrawKit, foundations: readonly Laid[], ids: ReadonlySet<number>): SectionContent[] | null {
  const found = foundations.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  // The section appears only if the selection lies wholly within one foundation. A footing picked
  // together with a wall of the house finds one foundation, but the wall's id is not among its
  // parts, so the result is null. An empty selection finds none.
  if (found.length !== 1 || ![...ids].every((id) => found[0].id === id || found[0].parts.includes(id))) return null;
  const { t } = kit;
  const [{ kind }] = found;
  const rows = rowsOf<Laid, FoundationChanges>(kit, found, t(`res.fnd.kind.${kind}`), ({ guid }, changes) => changeFoundation(guid, changes));
  // Only the dimensions of the current kind get a row. Typing 0 stores 0, which counts as not
  // typed: the value is worked out again and the tip changes back to the automatic one.
  return [{
    id: FOUNDATION_PSET,
    title: t('res.fnd'),
    rows: [
      rows.choice('struct.kind', (one) => one.kind, kindChoices(t), (to) => ({ kind: to as FoundationKind })),
      ...SHOWN[kind].map((name) => ({
        ...rows.length(`res.fnd.${name}`, ({ params }) => params[name], (mm) => ({ [name]: mm }), 0),
        tip: t(found[0].params.auto[name] ? 'res.fnd.auto' : 'res.fnd.typed'),
      })),
      { ...rows.flag('res.fnd.stop', ({ stop }) => stop, (stop) => ({ stop })), tip: t('res.fnd.stop.tip') },
    ],
  }];
}
