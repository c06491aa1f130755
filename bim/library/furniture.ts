/// The furniture and fittings that come with the application: plain shapes in usual sizes, for laying out rooms.

import { t } from '../../shell/texts/i18n';
import { baseItem, type LibraryItem } from '../write/library-item';
import type { Connector } from './joins';
import type { HeldItem } from './placed';
import { appliance, basin, bed, carcass, COLOURS, fronts, legs, painted, part, PLINTH, shelves, sofa, table, unit, type Category, type Colour, type Model, type Size } from './joinery';
import { HOME } from './pieces/home';
import { OUTSIDE } from './pieces/outside';
import { WET } from './pieces/wet';
import { bodyOf, coloursOf, planOf, rect, round } from './solids';

export { CATEGORIES, type Category, type Model, type Size } from './joinery';

/**
 * Despite its name, this is the IFC class of tables, beds and cupboards, too; what tells them
 * apart is the second entry of each model's ifc pair.
 */
const seat = 'IfcFurniture';

/**
 * Sizes are width, depth and height in millimetres. Each parts function gets one of them and
 * answers with shapes where x runs from -w / 2 to w / 2 and depth from 0 at the back to d. Numbers
 * written out in a parts function don't grow with the size, so a new size has to be checked
 * against them.
 */
const USUALS: readonly Model[] = [
  {
    key: 'chair', category: 'seating', colour: 'wood', ifc: [seat, 'CHAIR'], sizes: [[450, 520, 850]], free: true,
    // The seat lies from 430 to 460, on legs that end at 430. The back takes what is left of the
    // height: 850 - 460 = 390.
    parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d, 40), 430, 30), part(rect(-w / 2 + 15, w / 2 - 15, 0, 30), 460, h - 460), ...legs(w, d, 430, 35, 15)],
  },
  {
    key: 'officechair', category: 'seating', ifc: [seat, 'CHAIR'], sizes: [[620, 620, 1050]], free: true,
    // The armrests stand at fixed places, 290 from the middle at their outer sides. That fits the
    // width of 620, whose half is 310; a size narrower than 580 would leave them sticking out.
    // Only the foot, the column and the armrests are dark, the rest takes the colour of the
    // category.
    parts: (w, d, h) => [
      ...painted('dark', part(round(0, d / 2, w / 2), 0, 50, true), part(round(0, d / 2, 30, 30, 12), 50, 380, true)),
      part(rect(-240, 240, 60, d - 60, 80), 430, 80), part(rect(-220, 220, 40, 100, 30), 560, h - 560),
      ...painted('dark', part(rect(-290, -240, 150, 420, 20), 620, 40), part(rect(240, 290, 150, 420, 20), 620, 40)),
    ],
  },
  { key: 'stool', category: 'seating', colour: 'wood', ifc: [seat, 'CHAIR'], sizes: [[380, 380, 450], [380, 380, 750]], free: true, parts: (w, d, h) => [part(round(0, d / 2, w / 2), h - 40, 40), ...legs(w * 0.75, d, h - 40, 30, 40)] },
  { key: 'armchair', category: 'seating', ifc: [seat, 'SOFA'], sizes: [[850, 850, 850]], free: true, parts: sofa },
  { key: 'sofa', category: 'seating', ifc: [seat, 'SOFA'], sizes: [[1600, 900, 850], [2200, 900, 850], [2600, 950, 850]], first: 1, parts: sofa },
  { key: 'table', category: 'tables', ifc: [seat, 'TABLE'], sizes: [[800, 800, 750], [1200, 800, 750], [1600, 900, 750], [2000, 1000, 750], [2400, 1000, 750]], first: 2, free: true, parts: table },
  {
    key: 'roundtable', category: 'tables', ifc: [seat, 'TABLE'], sizes: [[900, 900, 750], [1200, 1200, 750], [1500, 1500, 750]], first: 1, free: true,
    // Three pieces stacked without a gap: at a height of 750 the foot goes from 0 to 30, the
    // column from 30 to 720 and the top from 720 to 750. The foot's radius is half that of the
    // top, so it grows with the table.
    parts: (w, d, h) => [part(round(0, d / 2, w / 2, d / 2, 40), h - 30, 30), part(round(0, d / 2, 50, 50, 16), 30, h - 60, true), part(round(0, d / 2, w / 4), 0, 30, true)],
  },
  { key: 'coffeetable', category: 'tables', ifc: [seat, 'TABLE'], sizes: [[900, 500, 420], [1200, 600, 420]], free: true, parts: table },
  {
    key: 'desk', category: 'tables', ifc: [seat, 'DESK'], sizes: [[1200, 700, 740], [1600, 800, 740], [1800, 800, 740]], first: 1,
    // The block of drawers is 400 wide at any size and stands on the positive x side, 60 in from
    // the edge. At a height of 740 it reaches from 80 to 640, which leaves 75 below the top, whose
    // underside is at 715.
    parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d), h - 25, 25), ...legs(w, d, h - 25, 50, 20), part(rect(w / 2 - 460, w / 2 - 60, 80, d - 60), 80, h - 180, true)],
  },
  { key: 'bed', category: 'beds', colour: 'cloth', ifc: [seat, 'BED'], sizes: [[900, 2050, 950], [1400, 2050, 950], [1600, 2050, 950], [1800, 2050, 950]], first: 2, parts: bed },
  {
    key: 'bedside', category: 'beds', ifc: [seat, 'USERDEFINED'], sizes: [[450, 400, 500]],
    // The carcass helper has no argument for the under mark, so it is spread onto the finished
    // parts. With a height of 500 the legs end at 80, the body fills 80 to 480 and the top closes
    // it at 500; the two drawers get 200 each, less their gaps.
    parts: (w, d, h) => [{ ...carcass(w, d, 80, h - 100), under: true }, ...fronts(w, d, 80, h - 100, 1, 2).map((front) => ({ ...front, under: true })), part(rect(-w / 2, w / 2, 0, d), h - 20, 20), ...legs(w, d, 80, 30, 20)],
  },
  { key: 'wardrobe', category: 'storage', ifc: [seat, 'USERDEFINED'], sizes: [[1000, 600, 2200], [1500, 600, 2200], [2000, 600, 2200], [2500, 600, 2200]], first: 1, parts: (w, d, h) => [carcass(w, d, 0, h), ...fronts(w, d, 60, h - 60, Math.round(w / 500))] },
  { key: 'drawers', category: 'storage', ifc: [seat, 'USERDEFINED'], sizes: [[800, 480, 850], [1200, 480, 850]], parts: (w, d, h) => [carcass(w, d, 0, h), ...fronts(w, d, 50, h - 50, w > 1000 ? 2 : 1, 4)] },
  { key: 'bookcase', category: 'storage', ifc: [seat, 'SHELF'], sizes: [[800, 300, 2000], [1200, 300, 2000], [800, 300, 1100]], parts: shelves },
  { key: 'filing', category: 'storage', colour: 'steel', ifc: [seat, 'FILECABINET'], sizes: [[420, 600, 1320], [800, 450, 1950]], parts: (w, d, h) => [carcass(w, d, 0, h), ...fronts(w, d, 20, h - 20, w > 600 ? 2 : 1, 4)] },
  { key: 'baseunit', category: 'kitchen', ifc: [seat, 'USERDEFINED'], sizes: [[300, 600, 900], [400, 600, 900], [600, 600, 900], [800, 600, 900], [1000, 600, 900]], first: 2, parts: (w, d, h) => [...unit(w, d, h), part(rect(-w / 2, w / 2, 0, d), h - 40, 40)] },
  {
    // for kitchens with one top over all of them
    key: 'basecabinet', category: 'kitchen', ifc: [seat, 'USERDEFINED'], sizes: [[300, 600, 860], [400, 600, 860], [600, 600, 860], [800, 600, 860], [1000, 600, 860]], first: 2,
    // Carcass and fronts run up to the full height, as no top is added here. At 860 this ends
    // where the body of a baseunit of 900 ends below its top of 40, so both kinds line up once a
    // top of 40 lies on this one. A width of 600 still gets one door, 800 gets two.
    parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d - 70), 0, PLINTH, true), carcass(w, d, PLINTH, h - PLINTH), ...fronts(w, d, PLINTH, h - PLINTH, w > 600 ? 2 : 1)],
  },
  {
    key: 'sinkunit', category: 'kitchen', ifc: ['IfcSanitaryTerminal', 'SINK'], sizes: [[800, 600, 900], [1000, 600, 900]],
    // The unit is made 120 lower to leave room for the bowl. At a height of 900 its carcass ends
    // at 780 - 40 = 740, a plate of 10 closes it, and the basin goes from 750 to 900 with a floor
    // of 150 - 140 = 10. The tap starts at h, so the body is 250 higher than the size says. It
    // stands 45 from the back, within the rim of 80.
    parts: (w, d, h) => [
      ...unit(w, d, h - 120), part(rect(-w / 2, w / 2, 0, d - 20), h - 160, 10, true),
      ...basin(-w / 2, w / 2, 0, d, [60, 80], h - 150, 150, 140), ...painted('steel', part(round(0, 45, 18, 18, 12), h, 250)),
    ],
  },
  {
    key: 'cooker', category: 'kitchen', colour: 'steel', ifc: ['IfcElectricAppliance', 'ELECTRICCOOKER'], sizes: [[600, 600, 900], [900, 600, 900]],
    // Four plates, two on each side, lie 5 thick on top of the height given. The index of the
    // inner list picks the radius: 95 for those at 170 from the back, 75 for those at 420. A
    // cooker 900 wide gets four as well, only further apart.
    parts: (w, d, h) => [...appliance(w, d, h), ...painted('dark', ...[-w / 4, w / 4].flatMap((x) => [170, 420].map((back, i) => part(round(x, back, i ? 75 : 95), h, 5))))],
  },
  { key: 'fridge', category: 'kitchen', colour: 'steel', ifc: ['IfcElectricAppliance', 'REFRIGERATOR'], sizes: [[600, 650, 850], [600, 650, 1850], [900, 700, 1800]], first: 1, parts: appliance },
  { key: 'dishwasher', category: 'kitchen', ifc: ['IfcElectricAppliance', 'DISHWASHER'], sizes: [[450, 600, 850], [600, 600, 850]], first: 1, parts: appliance },
  { key: 'wallunit', category: 'kitchen', ifc: [seat, 'USERDEFINED'], sizes: [[400, 350, 700], [600, 350, 700], [800, 350, 700]], first: 1, parts: (w, d, h) => [carcass(w, d, 1450, h), ...fronts(w, d, 1450, h, w > 600 ? 2 : 1)] },
  {
    key: 'toilet', category: 'bathroom', ifc: ['IfcSanitaryTerminal', 'TOILETPAN'], sizes: [[370, 680, 800]],
    parts: (w, d, h) => {
      // Both are ellipses given by middle and half axes. With a depth of 680 the bowl reaches from
      // 420 - 260 = 160 to 680, the hole from 430 - 180 = 250 to 610. The half axis d - 500 means
      // that a depth of 500 or less leaves no hole.
      const [bowl, hole] = [round(0, 420, w / 2, d - 420), round(0, 430, w / 2 - 60, d - 500)];
      // The bowl is a ring from 250 to 410 and the hole's own outline, 40 high, is its floor,
      // which makes it 120 deep. The last part fills the space between cistern and bowl; it ends
      // at a depth of 240, just before the hole begins at 250.
      return [part(rect(-w / 2, w / 2, 0, 170, 20), 380, h - 380), part(rect(-110, 110, 0, 560, 60), 0, 250, true), { outline: bowl, hole, z: 250, h: 160 }, part(hole, 250, 40, true), part(rect(-w / 2 + 60, w / 2 - 60, 170, 240), 250, 150, true)];
    },
  },
  {
    key: 'washbasin', category: 'bathroom', ifc: ['IfcSanitaryTerminal', 'WASHHANDBASIN'], sizes: [[450, 350, 850], [600, 480, 850], [1200, 480, 850]], first: 1,
    // The height is that of the rim: at 850 the basin hangs from 690 to 850 and its foot ends at
    // 690. The tap comes on top of that and needs the rim of 50 at the back to stand on.
    parts: (w, d, h) => [...basin(-w / 2, w / 2, 0, d, [90, 50], h - 160, 160, 130), part(rect(-90, 90, 20, 220, 60), 0, h - 160, true), ...painted('steel', part(round(0, 28, 15, 15, 12), h, 120))],
  },
  { key: 'bath', category: 'bathroom', ifc: ['IfcSanitaryTerminal', 'BATH'], sizes: [[1600, 700, 560], [1700, 750, 560], [1800, 800, 560]], first: 1, parts: (w, d, h) => [...basin(-w / 2, w / 2, 0, d, [180, 60], 0, h, 420), part(round(-w / 2 + 260, d / 2, 25, 25, 16), h - 420, 4)] },
  { key: 'shower', category: 'bathroom', ifc: ['IfcSanitaryTerminal', 'SHOWER'], sizes: [[800, 800, 2000], [900, 900, 2000], [1200, 900, 2000]], first: 1, parts: (w, d, h) => [...basin(-w / 2, w / 2, 0, d, [20, 40], 0, 60, 40), part(round(0, d / 2, 45), 20, 5), part(round(0, 30, 12, 12, 12), 60, h - 60), part(round(0, 160, 100), h - 20, 20)] },
  { key: 'urinal', category: 'bathroom', ifc: ['IfcSanitaryTerminal', 'URINAL'], sizes: [[350, 330, 1050]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, 60, 30), 450, h - 450), ...basin(-w / 2, w / 2, 0, d, [90, 40], 450, 200, 150)] },
  { key: 'washer', category: 'bathroom', ifc: ['IfcElectricAppliance', 'WASHINGMACHINE'], sizes: [[600, 600, 850]], parts: appliance },
  { key: 'ceilinglamp', category: 'lighting', ifc: ['IfcLightFixture', 'POINTSOURCE'], sizes: [[300, 300, 90], [450, 450, 110]], ceiling: true, free: true, parts: (w, d, h) => [part(round(0, d / 2, w / 2), 0, h)] },
  { key: 'pendant', category: 'lighting', ifc: ['IfcLightFixture', 'POINTSOURCE'], sizes: [[400, 400, 900]], ceiling: true, free: true, parts: (w, d, h) => [part(round(0, d / 2, w / 2), 0, 220), part(round(0, d / 2, 6, 6, 8), 220, h - 250, true), part(round(0, d / 2, 50, 50, 16), h - 30, 30, true)] },
  { key: 'panellight', category: 'lighting', ifc: ['IfcLightFixture', 'DIRECTIONSOURCE'], sizes: [[600, 600, 60], [1200, 300, 60]], ceiling: true, free: true, parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d), 0, h)] },
  { key: 'floorlamp', category: 'lighting', ifc: ['IfcLightFixture', 'POINTSOURCE'], sizes: [[400, 400, 1650]], parts: (w, d, h) => [part(round(0, d / 2, 140), 0, 25, true), part(round(0, d / 2, 12, 12, 8), 25, h - 325, true), part(round(0, d / 2, w / 2), h - 300, 300)] },
  {
    key: 'car', category: 'outdoors', ifc: ['IfcFurnishingElement', 'NOTDEFINED'], sizes: [[1750, 4100, 1500], [1850, 4700, 1480]], first: 1, free: true,
    // The body ends at 220 + 650 = 870, where the cabin starts. Wheels are boxes 220 wide and 620
    // long, set 20 in from the sides; their places along the car are shares of its length, so that
    // they move with it: 574 and 2952 for a length of 4100.
    parts: (w, d, h) => [
      part(rect(-w / 2, w / 2, 0, d, 350), 220, 650), ...painted('pane', part(rect(-w / 2 + 130, w / 2 - 130, d * 0.14, d * 0.66, 220), 870, h - 870)),
      ...painted('dark', ...[-w / 2 + 20, w / 2 - 240].flatMap((x) => [d * 0.14, d * 0.72].map((back) => part(rect(x, x + 220, back, back + 620), 0, 400, true)))),
    ],
  },
  { key: 'bench', category: 'outdoors', colour: 'wood', ifc: [seat, 'CHAIR'], sizes: [[1500, 550, 800], [1800, 550, 800]], parts: (w, d, h) => [...[60, 200, 340].map((back) => part(rect(-w / 2, w / 2, back + 30, back + 150), 420, 40)), part(rect(-w / 2, w / 2, 20, 60), 560, h - 560), ...legs(w, d, 420, 60, 60)] },
];

/**
 * Keys have to differ across all these lists: the name is looked up by the key alone, and whoever
 * searches by key gets the first that matches.
 */
export const MODELS: readonly Model[] = [...USUALS, ...HOME, ...WET, ...OUTSIDE];

/**
 * As a Record over Category this has to name a colour for each one; a category added without it
 * doesn't compile.
 */
const USUAL: Record<Category, Colour> = { seating: 'cloth', tables: 'wood', beds: 'wood', storage: 'wood', kitchen: 'white', bathroom: 'white', lighting: 'light', plants: 'green', outdoors: 'steel' };

export function colourOf({ colour, category }: Model): { name: string; rgb: readonly [number, number, number] } {
  // The model's own colour wins: the filing cabinet is steel although storage is wood. facesOf
  // uses the same fallback, and the two have to stay alike, or the item's colour and that of its
  // triangles would differ.
  const name = colour ?? USUAL[category];
  return { name: `Library ${name}`, rgb: COLOURS[name] };
}

const LIBRARY = 'orvane-generic'; // what placed items remember of where they came from

/**
 * The model's parts are worked out twice, in itemOf for the body and in facesOf for the colours.
 * The triangles fit their colours only if a parts function gives the same list in the same order
 * for the same size, so it must not depend on anything else.
 */
export const heldOf = (model: Model, size: Size): HeldItem => ({ item: itemOf(model, size), meta: { library: LIBRARY }, ceiling: model.ceiling, free: model.free, colour: colourOf(model), faces: facesOf(model, size) });

/// The colours of the triangles of a model's body.
export function facesOf(model: Model, size: Size): { colours: readonly (readonly [number, number, number])[]; of: readonly number[] } {
  // Parts without a colour of their own count as the piece's colour. What comes back is a list of
  // colour names and, in of, numbers that point into it, so the names must be mapped to values
  // without sorting or dropping any.
  const { names, of } = coloursOf(model.parts(...size), model.colour ?? USUAL[model.category]);
  return { colours: names.map((name) => COLOURS[name as Colour]), of };
}

const nameOf = (key: string): string => t(`item.${key}`);

/**
 * These join in a row of their own. A key listed here counts only if its model is in the kitchen
 * or storage category, since connectorsOf has returned before for the others.
 */
const HANGING = new Set(['wallunit', 'hood', 'microwave']);

/// What stands in rows meets at its sides, desks at their backs, too.
function connectorsOf({ key, category, ifc }: Model, width: number): Connector[] {
  // Told by the IFC type, not by the key, so any other model with DESK joins like one.
  const desk = ifc[1] === 'DESK';
  if (!desk && category !== 'kitchen' && category !== 'storage') return [];
  // The row becomes part of the connector's kind and keeps unlike pieces apart: a wallunit gets
  // hanging- and hanging+, a baseunit kitchen- and kitchen+.
  const row = desk ? 'desk' : HANGING.has(key) ? 'hanging' : category;
  // Side connectors sit at the back edge, y = 0, so neighbours of unequal depth line up at their
  // backs. With a width of 600 they are at -300 and 300, which puts the middles of two such units
  // 600 apart.
  return [
    { name: 'Left', x: -width / 2, y: 0, dir: 180, kind: `${row}-`, mode: 'end' },
    { name: 'Right', x: width / 2, y: 0, dir: 0, kind: `${row}+`, mode: 'end' },
    ...(desk ? [{ name: 'Back', x: 0, y: 0, dir: 90, kind: 'desk.back', mode: 'end' } as const] : []),
  ];
}

/// A model in one of its sizes, as an item to be placed.
export function itemOf(model: Model, [width, depth, height]: Size): LibraryItem {
  const { key, category, ifc } = model;
  // Worked out once for both body and plan, so the symbol in the plan shows the same shapes as the
  // body.
  const parts = model.parts(width, depth, height);
  const connectors = connectorsOf(model, width);
  // The fields of baseItem come first, so those set here replace them where both have one. Pieces
  // that join nothing get no ports at all rather than an empty list.
  return {
    ...baseItem(nameOf(key)),
    kind: 'equipment',
    category: `furniture/${category}`,
    ifc: { class: ifc[0], predefined: ifc[1] },
    body: bodyOf(parts),
    plan: planOf(parts),
    params: { width, depth, height },
    ...(connectors.length ? { ports: connectors } : {}),
  };
}

export const modelName = ({ key }: Model): string => nameOf(key);
