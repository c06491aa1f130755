/// Ready-made materials: those that a new project's library begins with, and further ones to take from.

import type { Fill, ProjectMaterial } from './material';

/**
 * The order must match the destructuring in `made`. The thickness is in mm.
 */
type Row = [name: string, category: string, thickness: number, color: string, fill: Fill, fillColor: string];

/**
 * The id comes from the name, each run of other characters becoming one hyphen: 'Cross-laminated
 * timber' gives 'material-cross-laminated-timber'. Layers refer to materials by this id, so a row
 * with another name is another material to them.
 */
const made = (rows: Row[]): readonly ProjectMaterial[] =>
  rows.map(([name, category, defaultThickness, color, fill, fillColor]) => ({
    id: `material-${name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`,
    name,
    legacyName: name,
    category,
    defaultThickness,
    color,
    fill,
    fillColor,
    notes: '',
  }));

/**
 * A project without a stored library shows these in this order. readMaterials works on a copy, so
 * what it adds for older layers doesn't end up here. The vapour barrier's 0 mm is a valid
 * thickness: it is a membrane.
 */
export const STARTER_MATERIALS = made([
  ['Brick', 'Masonry', 115, '#cd8a70', 'diagonal', '#8f4f38'],
  ['Concrete block', 'Masonry', 200, '#b9bec5', 'diagonal', '#767d87'],
  ['Aerated concrete', 'Masonry', 240, '#d9dde0', 'diagonal', '#959da3'],
  ['Concrete', 'Concrete', 200, '#a9adb1', 'crosshatch', '#6d7277'],
  ['Screed', 'Concrete', 60, '#c4c1ba', 'solid', '#8b887f'],
  ['Mineral wool', 'Insulation', 140, '#ecd57c', 'crosshatch', '#b89a34'],
  ['Rigid insulation', 'Insulation', 100, '#f0dfa4', 'crosshatch', '#c0a650'],
  ['Timber', 'Timber', 100, '#d9b27c', 'diagonal', '#9c7238'],
  ['Wood panel', 'Timber', 18, '#e3c493', 'solid', '#a87f46'],
  ['Gypsum board', 'Boards', 12.5, '#eceae5', 'solid', '#a9a69f'],
  ['Plaster', 'Finishes', 15, '#e9e2d8', 'solid', '#aaa194'],
  ['Render', 'Finishes', 20, '#ddd6ca', 'solid', '#a39a8b'],
  ['Tiles', 'Finishes', 10, '#cfd8dc', 'solid', '#8b999f'],
  ['Vapour barrier', 'Membranes', 0, '#6c8fb5', 'solid', '#3f5f82'],
  ['Waterproofing', 'Membranes', 5, '#55606c', 'solid', '#333b44'],
]);

/**
 * None of these is in a library from the start. readMaterials adds one when a layer asks for it by
 * id or by name. The starters are searched first, so a name that is also among them would never be
 * found here.
 */
export const EXTRA_MATERIALS = made([
  ['Natural stone', 'Masonry', 200, '#c2b8a6', 'diagonal', '#82775f'],
  ['Clay block', 'Masonry', 365, '#d79c7f', 'diagonal', '#9b5c3f'],
  ['Sand-lime brick', 'Masonry', 175, '#dcdad2', 'diagonal', '#9a978a'],
  ['Reinforced concrete', 'Concrete', 200, '#9ea3a8', 'crosshatch', '#5f656b'],
  ['Gravel', 'Ground', 150, '#c5bfb3', 'crosshatch', '#867f70'],
  ['Cross-laminated timber', 'Timber', 120, '#dcb883', 'diagonal', '#9f763f'],
  ['Hardwood floor', 'Timber', 14, '#c08d56', 'solid', '#7f5527'],
  ['Cellulose', 'Insulation', 160, '#d8cfae', 'crosshatch', '#9f9363'],
  ['Wood fibre', 'Insulation', 60, '#d6b98b', 'crosshatch', '#97794a'],
  ['Cement board', 'Boards', 12.5, '#c8cacb', 'solid', '#85888a'],
  ['Steel', 'Metal', 5, '#8e9aa6', 'solid', '#55616d'],
  ['Aluminium', 'Metal', 3, '#c3cad1', 'solid', '#7f8a95'],
  ['Zinc sheet', 'Metal', 1, '#a3adb5', 'solid', '#66717a'],
  ['Glass', 'Glass', 8, '#b9dbe6', 'solid', '#6fa3b5'],
  ['Clay tiles', 'Roofing', 50, '#b8644a', 'diagonal', '#7c3a25'],
  ['Bitumen', 'Membranes', 4, '#4a4d52', 'solid', '#2b2d30'],
]);
