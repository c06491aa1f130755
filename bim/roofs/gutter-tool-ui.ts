/// Hanging gutters under eaves: one click takes all eaves of a roof or one of them, and a click on a gutter sets a
/// downpipe there. What they are like stands with the roof in the properties panel.

import { distance, segmentDistance, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { SectionContent } from '../core/state';
import { lenMark } from '../core/units';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { reading } from '../plan/tools/reading-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { changeGutters, GUTTER_PSET, guttersOf, readGutterElements, removeGutters, saveGuttersWithType, type GutterElement } from './gutter-elements';
import { eaveList, GUTTER_DEFAULTS, gutterRuns, middleOut, nearestGutter, outletPoints, PIPES, PROFILES, runDrainage, type Eave, type Gutters } from './gutters';
import { roofsHere } from './roofs-here-ui';
import type { PlacedRoof, Roof } from './roofs';

const [gutterIcon] = iconNames('gutter');
const REACH = 24; // px

interface Drained {
  placed: PlacedRoof;
  gutters: Gutters | null;
}

function drainedHere(kit: () => DrawKit): () => Drained[] {
  const roofs = roofsHere(kit);
  return reading(kit, (w) => roofs().map((placed) => ({ placed, gutters: guttersOf(w, placed.roof, placed.keys) })), []);
}

type Aim = { placed: PlacedRoof; edge: Eave; gutters: Gutters | null } | { placed: PlacedRoof; gutters: Gutters; outlet: { edge: number; t: number; at: Point } };

export function gutterTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const { profile, width, pipe, pipeSize } = GUTTER_DEFAULTS;
  const settings = { whole: true, profile, width, fall: GUTTER_DEFAULTS.fall * 100, pipe, pipeSize };
  const roofs = drainedHere(kit);
  const options = createOptions(kit, () => {
    const { choice, length, number, flag } = fieldsOf(settings);
    return [
      flag('whole', t('gutter.whole')),
      choice('profile', t('gutter.profile'), PROFILES.map((each) => [each, t(`gutter.profile.${each}`)])),
      length('width', t('gutter.width'), 50),
      number('fall', t('gutter.fall'), 0, 5, '%'),
      choice('pipe', t('gutter.pipe'), PIPES.map((each) => [each, t(`gutter.pipe.${each}`)])),
      length('pipeSize', t('gutter.size'), 40),
    ];
  });
  const aim = (p: Point): Aim | null => {
    const reach = kit().pv.pxToMm(REACH);
    for (const { placed, gutters } of roofs()) {
      const outlet = gutters && nearestGutter(placed.plan, gutters, p, Math.max(reach, gutters.width));
      if (gutters && outlet) return { placed, gutters, outlet };
      const edges = eaveList(placed.plan).map((edge) => ({ edge, off: segmentDistance(p, edge.a, edge.b) })).sort((a, b) => a.off - b.off);
      if (edges.length && edges[0].off <= reach) return { placed, edge: edges[0].edge, gutters };
    }
    return null;
  };
  const chosen = (): Partial<Gutters> => ({ ...settings, fall: settings.fall / 100 });

  return spotTool(kit, {
    tool: 'gutter',
    face: () => ({ label: t('gutter'), icon: gutterIcon, hint: t('gutter.hint') }),
    options,
    click(p) {
      const { commit, status } = kit();
      const found = aim(p);
      if (!found) return status(t('gutter.nohere'), true);
      const { roof } = found.placed;
      if ('edge' in found) {
        const edges = settings.whole ? 'all' : [...(found.gutters && found.gutters.edges !== 'all' ? found.gutters.edges : []), found.edge.edge];
        commit(changeGutters(roof.guid, () => ({ ...chosen(), edges })), { label: t('gutter'), verb: t('model.verb.placed') });
        return;
      }
      const { edge, t: at } = found.outlet;
      const taken = outletPoints(found.placed.plan, found.gutters).some(({ c }) => distance(c, found.outlet.at) < found.gutters.pipeSize * 1.5);
      if (taken) return status(t('gutter.nopipe'), true);
      commit(changeGutters(roof.guid, (now, { plan }) => {
        if (!now) return null;
        // those that stood by themselves at the ends stay where they are
        const before = now.outlets.length ? now.outlets : gutterRuns(plan, now).flatMap((run) => runDrainage(run, now).outlets.map((s) => ({ edge: run.edge, t: s / run.len })));
        return { outlets: [...before, { edge, t: at }] };
      }), { label: t('gutter.downpipe'), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const found = aim(p);
      if (!found) return;
      const lines = 'outlet' in found ? [] : settings.whole ? eaveList(found.placed.plan) : [found.edge];
      for (const { a, b } of lines) overlay.lines.push([...a, ...b]);
      if ('outlet' in found) overlay.points.push(found.outlet.at);
      overlay.hud = { p, text: 'outlet' in found ? t('gutter.downpipe') : lenMark(lines.reduce((sum, { len }) => sum + len, 0), kit().units) };
    },
  });
}

export const guttersHere = (kit: () => DrawKit) => reading(kit, (w) => readGutterElements(w), []);

export function gutterPicture(kit: () => DrawKit, elements: () => readonly GutterElement[]): DrawExtension {
  const roofs = drainedHere(kit);
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { id } of elements()) keys.add(keyBase + id);
    },
    scene(scene) {
      const { kb, S } = kit();
      if (S.kind === 'rcp') return;
      const keyOf = (roof: string, slot: string) => elements().find((each) => each.roof === roof && each.slot === slot);
      for (const { placed, gutters } of roofs()) {
        if (!gutters) continue;
        const { plan, roof } = placed;
        for (const { edge, a, b, out } of gutterRuns(plan, gutters)) {
          const own = keyOf(roof.guid, `gutter:${edge}:0`);
          if (!own) continue;
          const off = middleOut(gutters) + gutters.width / 2;
          const [c, d] = [a, b].map(([x, y]): Point => [x + out[0] * off, y + out[1] * off]);
          scene.symbols.push({ key: kb + own.id, guid: own.guid, dashed: [[...c, ...d]], pickLines: [[...c, ...d]], roof: true });
        }
        const counts = new Map<number, number>();
        for (const { edge, c } of outletPoints(plan, gutters)) {
          const place = counts.get(edge) ?? 0;
          counts.set(edge, place + 1);
          const own = keyOf(roof.guid, `pipe:${edge}:${place}`);
          if (own) scene.symbols.push({ key: kb + own.id, guid: own.guid, arcs: [{ c, r: gutters.pipeSize / 2, a0: 0, a1: 2 * Math.PI }], poly: square(c, gutters.pipeSize) });
        }
      }
    },
    pick(key) {
      const { kb, t } = kit();
      const own = elements().find(({ id }) => id === key - kb);
      return own ? { kind: 'gutter', guid: own.guid, label: t(own.slot.startsWith('pipe') ? 'gutter.downpipe' : 'gutter.run') } : null;
    },
    remove: (items) => removeGutters(items.map(({ guid }) => guid)),
  };
}

const square = ([x, y]: Point, size: number): Point[] => ([[-1, -1], [1, -1], [1, 1], [-1, 1]] as const).map(([dx, dy]) => [x + (dx * size) / 2, y + (dy * size) / 2]);

/// The gutters of picked roofs, also when one of the gutters is picked.
export function gutterSection(kit: DrawKit, roofs: readonly Roof[], elements: readonly GutterElement[], ids: ReadonlySet<number>): SectionContent[] | null {
  const owners = new Set(elements.filter(({ id }) => ids.has(id)).map(({ roof }) => roof));
  const all = roofs.filter(({ id, guid }) => ids.has(id) || owners.has(guid));
  const w = kit.writer();
  const found = all.flatMap((roof) => {
    const gutters = guttersOf(w, roof);
    return gutters ? [{ ...gutters, id: elements.find(({ id }) => ids.has(id))?.id ?? roof.id, guid: roof.guid }] : [];
  });
  if (!found.length || found.length !== all.length || [...ids].some((id) => !roofs.some((roof) => roof.id === id) && !elements.some((each) => each.id === id))) return null;
  const { t } = kit;
  const rows = rowsOf<(typeof found)[number], Partial<Gutters>>(kit, found, t('gutter'), ({ guid }, changes) => changeGutters(guid, () => changes));
  const one = all.length === 1 ? all[0] : null;
  const save = () => {
    if (kit.commit(saveGuttersWithType(one!.guid), { label: t('gutter'), verb: t('gutter.savetype.verb'), select: kit.selectedKeys() })) kit.status(t('gutter.savetype.done'));
  };
  return [{
    id: GUTTER_PSET,
    title: t('gutter'),
    ...(one && { element: h('div', { class: 'type-edit' }, h('button', { type: 'button', class: 'button small', 'data-tip': t('gutter.savetype.tip'), onclick: save }, t('gutter.savetype'))) }),
    rows: [
      rows.choice('gutter.profile', ({ profile }) => profile, PROFILES.map((each) => [each, t(`gutter.profile.${each}`)]), (profile) => ({ profile: profile as Gutters['profile'] })),
      rows.length('gutter.width', ({ width }) => width, (width) => ({ width }), 50),
      rows.number('gutter.fall', ({ fall }) => fall * 100, (fall) => ({ fall: fall / 100 }), [0, 5], '%'),
      rows.choice('gutter.pipe', ({ pipe }) => pipe, PIPES.map((each) => [each, t(`gutter.pipe.${each}`)]), (pipe) => ({ pipe: pipe as Gutters['pipe'] })),
      rows.length('gutter.size', ({ pipeSize }) => pipeSize, (pipeSize) => ({ pipeSize }), 40),
    ],
  }];
}

