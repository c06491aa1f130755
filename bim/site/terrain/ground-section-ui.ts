/// What the properties panel says of the ground and of what lies on it.

import type { SectionContent } from '../../core/state';
import { fmtArea, isMetric } from '../../core/units';
import type { DrawKit } from '../../plan/draw/kit';
import { rowsOf } from '../../plan/tools/rows-ui';
import { polygonArea } from '../../../base/plane';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { thinNote } from './ground-file-ui';
import { heightMark, type GroundHere } from './ground-here-ui';
import { changeHardscape, HARD_KINDS, removeHardscape, type Hardscape } from './hardscape';
import { HARD_PSET, PAD_PSET, REGION_PSET, TERRAIN_PSET } from './marked';
import { changePad, removePads } from './pad-ops';
import { PAD_SLOPES, type PadRecord } from './pads';
import { changeRegion, REGION_KINDS, removeRegions, rgQuantities, type Region } from './regions';
import { changeTerrain, clearShaping, existingSurface, removeTerrain, type Terrain, type TerrainChanges } from './terrain';

/**
 * Three of the four kinds share one IFC class, so the property set is what tells them apart. The
 * terrain's remover takes the first guid of the list, while the others take the whole list.
 */
export const groundKinds: OwnKind[] = [
  { kind: 'terrain', className: 'IFCGEOGRAPHICELEMENT', pset: TERRAIN_PSET, label: 'res.terrain', remove: ([guid]) => removeTerrain(guid) },
  { kind: 'pad', className: 'IFCGEOGRAPHICELEMENT', pset: PAD_PSET, label: 'res.pad', remove: removePads },
  { kind: 'paving', className: 'IFCSLAB', pset: HARD_PSET, label: 'res.paving', remove: removeHardscape },
  { kind: 'region', className: 'IFCGEOGRAPHICELEMENT', pset: REGION_PSET, label: 'res.region', remove: removeRegions },
];

/**
 * Tries terrain, pads, paving and regions in that order and answers with the first that accounts
 * for the whole selection. Edits go through rowsOf, which gets the selected records and the
 * operation that changes one of them by its guid.
 */
export function groundSection(kit: DrawKit, here: GroundHere, ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, units } = kit;
  const all = <T extends { id: number }>(list: readonly T[]) => {
    // Gives the selected records of one list, or none unless they make up the entire selection.
    // With a pad and a region selected, the pads yield one record for two ids, so neither kind
    // shows a section that would hide the other. An empty selection yields an empty list, which
    // the callers pass over.
    const found = list.filter(({ id }) => ids.has(id));
    return found.length === ids.size ? found : [];
  };
  // Takes cubic metres and divides by the size of a cubic yard where units are not metric: 10 m³
  // reads 13.1 yd³.
  const volume = (m3: number) => (isMetric(units) ? `${m3.toFixed(1)} m³` : `${(m3 / 0.764554857984).toFixed(1)} yd³`);
  const { terrain, surface } = here;
  // Terrain is shown only when it is selected alone and has a surface to measure.
  if (terrain && surface && ids.has(terrain.id) && ids.size === 1) {
    const rows = rowsOf<Terrain, TerrainChanges>(kit, [terrain], t('res.terrain'), ({ guid }, changes) => changeTerrain(guid, changes));
    const { points, minZ, maxZ } = surface.stats();
    // The balance row shows the difference without a sign and lets its label tell which side is
    // larger: a cut of 120 and a fill of 80 give 40.0 under the cut label. Equal amounts also take
    // the cut label.
    const { cut, fill, brush, baseMode } = terrain;
    const words = (on: boolean) => t(on ? 'prop.yes' : 'prop.no');
    // Choosing the thickness mode also sets 500 when the terrain has no thickness yet, so the mode
    // does not start out with an empty body. The row after it edits thickness or base depth,
    // whichever the mode uses. The shaped row can be edited only while there is shaping, and only
    // the answer no does something: it clears the shaping.
    return [
      {
        id: TERRAIN_PSET,
        title: t('res.terrain'),
        rows: [
          { label: t('res.tr.cut'), value: volume(cut) },
          { label: t('res.tr.fill'), value: volume(fill) },
          { label: t(cut >= fill ? 'res.tr.balance' : 'res.tr.balance.fill'), value: volume(Math.abs(cut - fill)) },
          rows.length('res.tr.interval', ({ interval }) => interval, (interval) => ({ interval }), 10),
          rows.choice('res.tr.basemode', ({ baseMode: mode }) => mode, (['below', 'thickness'] as const).map((mode) => [mode, t(`res.tr.basemode.${mode}`)]), (mode) => ({ baseMode: mode as Terrain['baseMode'], ...(mode === 'thickness' && !terrain.thickness ? { thickness: 500 } : {}) })),
          baseMode === 'thickness' ? rows.length('res.tr.thickness', ({ thickness }) => thickness, (thickness) => ({ thickness })) : rows.length('res.tr.base', ({ baseDepth }) => baseDepth, (baseDepth) => ({ baseDepth })),
          { label: t('res.tr.area'), value: fmtArea(existingSurface(terrain).stats().area2d, units) },
          { label: t('res.tr.heights'), value: `${heightMark(minZ, units)} … ${heightMark(maxZ, units)}` },
          { label: t('res.tr.points'), value: points.toLocaleString('en'), tip: thinNote(terrain, kit) || undefined },
          {
            label: t('res.tr.shaped'),
            value: words(!!brush),
            tip: t('res.tr.shaped.tip'),
            ...(brush && { choices: [true, false].map((on) => ({ value: words(on), label: words(on) })), edit: (text: string) => void (text === words(false) && kit.commit(clearShaping(terrain.guid), { label: t('res.terrain'), verb: t('model.verb.changed') })) }),
          },
        ],
      },
    ];
  }
  const pads = all(here.pads);
  if (pads.length) {
    // The margin is bounded at 0, while the depth has no lower bound, because a negative depth
    // raises the pad above its level. Cut and fill below are the whole terrain's figures, not the
    // share of the selected pads.
    const rows = rowsOf<PadRecord, Parameters<typeof changePad>[1]>(kit, pads, t('res.pad'), ({ guid }, changes) => changePad(guid, changes));
    return [{
      id: PAD_PSET,
      title: t('res.pad'),
      rows: [
        rows.length('res.pad.margin', ({ margin }) => margin, (margin) => ({ margin }), 0),
        rows.length('res.pad.depth', ({ depth }) => depth, (depth) => ({ depth }), -Infinity),
        rows.number('res.pad.slope', ({ slope }) => slope, (slope) => ({ slope }), [...PAD_SLOPES]),
        ...(terrain ? [{ label: t('res.tr.cut'), value: volume(terrain.cut) }, { label: t('res.tr.fill'), value: volume(terrain.fill) }] : []),
      ],
    }];
  }
  // Adds up plan areas in mm². The absolute value makes each outline count in full whichever way
  // round it was drawn; otherwise two outlines of opposite winding could cancel out.
  const area = (list: readonly { points: Hardscape['points'] }[]) => ({ label: t('res.tr.area'), value: fmtArea(list.reduce((sum, { points }) => sum + Math.abs(polygonArea(points)), 0), units) });
  const paving = all(here.paving);
  if (paving.length) {
    // A changed row reaches changeHardscape for a slab, which rebuilds its body as well as its
    // property set.
    const rows = rowsOf<Hardscape, Parameters<typeof changeHardscape>[1]>(kit, paving, t('res.paving'), ({ guid }, changes) => changeHardscape(guid, changes));
    return [{
      id: HARD_PSET,
      title: t('res.paving'),
      rows: [
        rows.choice('res.hard.kind', ({ kind }) => kind, HARD_KINDS.map((kind) => [kind, t(`res.hard.${kind}`)]), (kind) => ({ kind })),
        rows.length('res.hard.thickness', ({ thickness }) => thickness, (thickness) => ({ thickness })),
        area(paving),
      ],
    }];
  }
  const regions = all(here.regions);
  if (regions.length) {
    const rows = rowsOf<Region, Parameters<typeof changeRegion>[1]>(kit, regions, t('res.region'), ({ guid }, changes) => changeRegion(guid, changes));
    // Measured once for each region here, since three rows below draw on the same figures.
    const measured = regions.map((region) => rgQuantities(kit.writer(), region));
    // A quantity that could not be measured counts as zero, so one such region does not spoil the
    // total. Areas come in m² and are multiplied by 1e6 for fmtArea, which takes mm²: 12.5 m² is
    // passed as 12,500,000. Volumes are already in m³.
    const sum = (of: (one: (typeof measured)[number]) => number | undefined) => measured.reduce((total, one) => total + (of(one) ?? 0), 0);
    return [{
      id: REGION_PSET,
      title: t('res.region'),
      rows: [
        rows.choice('res.rg.kind', ({ kind }) => kind, REGION_KINDS.map((kind) => [kind, t(`res.rg.name.${kind}`)]), (kind) => ({ kind })),
        rows.length('res.rg.depth', ({ depth }) => depth, (depth) => ({ depth })),
        { label: t('res.tr.area'), value: fmtArea(sum((one) => one.area) * 1e6, units) },
        { label: t('res.rg.surface'), value: fmtArea(sum((one) => one.area3d) * 1e6, units) },
        { label: t('res.rg.volume'), value: volume(sum((one) => one.volume)) },
      ],
    }];
  }
  // Reached when nothing is selected, when the selection mixes kinds, or when it holds something
  // other than ground.
  return null;
}

