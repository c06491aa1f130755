/// The wall types that every project begins with. Their layers run from the exterior face inwards and are made
/// of ready-made project materials; `mat` says what a layer is where tools ask for it.

import type { WallLayer, WallType } from './wall';

/**
 * One layer as a tuple, with `t` in mm; 0 is allowed, as for the vapour barrier. `use` is free
 * text to the compiler, yet the exact word 'structure' decides whether the layer belongs to the
 * core, so a misspelling passes unnoticed.
 */
type Row = [material: string, t: number, use: string, mat?: string];

/**
 * Rows keep their order, so the first stays outermost. The key 'air' yields a cavity without a
 * material and drops any `mat`; other keys get the `material-` prefix and serve as `mat`
 * themselves unless the row gives one, so timber studs become `material-timber` with `mat`
 * 'studs'. The core flag steers tapering: in 'brick-cavity' `variableLayer` picks the 100 mm
 * block, though the brick is 115 mm, and the least thickness is 115 + 40 + 100 + 15 + 10 = 280 mm.
 */
const made = (key: string, name: string, exterior: boolean, rows: Row[]): WallType => ({
  key,
  name,
  exterior,
  version: 1,
  layers: rows.map(([material, t, use, mat]): WallLayer =>
    material === 'air'
      ? { kind: 'cavity', t, function: use, core: false, ventilation: 'ventilated' }
      : { kind: 'material', materialId: `material-${material}`, mat: mat ?? material, t, function: use, core: use === 'structure' },
  ),
});

/// The first one is taken where nobody named a type.
export const WALL_TYPES: readonly WallType[] = [
  made('generic-200', 'Wall 200 mm', false, [['sand-lime-brick', 200, 'structure']]),
  made('generic-100', 'Wall 100 mm', false, [['sand-lime-brick', 100, 'structure']]),
  made('generic-150', 'Wall 150 mm', false, [['sand-lime-brick', 150, 'structure']]),
  made('generic-300', 'Wall 300 mm', true, [['sand-lime-brick', 300, 'structure']]),
  made('int-2x4', 'Partition, 89 mm studs', false, [
    ['gypsum-board', 12.7, 'finish'], ['timber', 88.9, 'structure', 'studs'], ['gypsum-board', 12.7, 'finish'],
  ]),
  made('int-2x6', 'Partition, 140 mm studs', false, [
    ['gypsum-board', 12.7, 'finish'], ['timber', 139.7, 'structure', 'studs'], ['gypsum-board', 12.7, 'finish'],
  ]),
  made('ext-2x6', 'Timber frame, cladding', true, [
    ['wood-panel', 18, 'finish'], ['air', 25, 'cavity'], ['wood-panel', 12, 'substrate'], ['timber', 139.7, 'structure', 'studs'],
    ['vapour-barrier', 0, 'membrane'], ['gypsum-board', 12.7, 'finish'],
  ]),
  made('ext-300', 'Rendered block, insulated', true, [
    ['render', 15, 'finish'], ['rigid-insulation', 110, 'insulation'], ['concrete-block', 160, 'structure'], ['plaster', 15, 'finish'],
  ]),
  made('brick-cavity', 'Brick cavity wall', true, [
    ['brick', 115, 'finish'], ['air', 40, 'cavity'], ['mineral-wool', 100, 'insulation'], ['concrete-block', 100, 'structure'], ['plaster', 15, 'finish'],
  ]),
  made('brick-115', 'Brick, half a stone', false, [['brick', 115, 'structure']]),
  made('cmu-200', 'Concrete block 200 mm', false, [['concrete-block', 200, 'structure']]),
  made('concrete-200', 'Concrete 200 mm', false, [['concrete', 200, 'structure']]),
];
