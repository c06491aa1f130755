/// An elevation or section on paper, with the levels beside the building.

import type { Box, Point } from '../../../base/plane';
import type { DrawItem } from '../../../formats/pdf/draw-list';
import { isGround, type CutFace } from '../../views/drawings/project-view';
import type { DrawnView } from '../../views/looks/drawn';
import { cropped } from './clip';
import { inkFor, inkOf, type Ink, type PenClass } from './pens';
import { TONE, type Style } from './plan';
import { clipped, joined, pointsFor, Sketch, type CadLayer } from './sketch';
import type { Place } from './strokes';

/**
 * Turns a view seen straight on into draw items in paper millimetres. The projected lines go into
 * the sketch first, then the cut faces over them, then the ground line. Order matters, as what is
 * drawn later lies over what came before. The result is cut to the crop before the level marks are
 * added, so the marks can stand outside it. Cut walls without a look of their own are joined into
 * whole faces before they are drawn.
 */
export interface LevelMark {
  name: string;
  height: string; // in words: "+2.80 m"
  y: number; // in the view
}

/// The building's fabric is hatched where it is cut; doors, windows and furniture are not.
const FABRIC = /^Ifc(Wall|Column|Slab|Footing|Pile|Beam|Roof|Ramp|Stair|Chimney|BuildingElementP|Covering)/;
/**
 * Both patterns are tied to the start of the name alone, so IfcWallStandardCase counts as a wall.
 * A class that matches neither, such as IfcFurniture, gets the faintest of the three inks.
 */
const INSERTS = /^Ifc(Door|Window|CurtainWall|Railing|Plate|Member)/;
const HATCH = 1.1; // mm
const LEVEL = { gap: 4, line: 10, name: 26 }; // mm beside the building

/**
 * 4 + 10 + 26 = 40 mm, the strip to the right of the drawing that levelItems fills.
 */
export const BESIDE = LEVEL.gap + LEVEL.line + LEVEL.name;

export interface UprightView {
  view: DrawnView;
  levels: readonly LevelMark[];
  ground: number | null; // where the building stands, for what is seen from outside
}

const GROUND = { w: 0.7, over: 6 }; // mm

export function uprightItems({ view, levels, ground }: UprightView, place: Place, style: Style, crop?: Box | null): DrawItem[] {
  const { classOf } = style;
  const look = view.look ?? {};
  const sketch = new Sketch(place, style.cad ? undefined : look.hand, style.cad);
  const segment = ([x0, y0, x1, y1]: readonly number[], ink: Ink, key: number | null = null) => {
    const pen = key === null ? null : look.penOf?.(key);
    sketch.line((path) => (path.moveTo(x0, y0), path.lineTo(x1, y1)), inkOf(pen ? { pen } : {}, ink));
  };
  for (const line of view.fadedLines ?? []) segment(line, inkFor(style, 'furniture', 1, 0.62));
  const kinds: { of: PenClass; g: number; lines: typeof view.lines }[] = [
    { of: 'furniture', g: 0.3, lines: [] },
    { of: 'stairs', g: 0.1, lines: [] },
    { of: 'openings', g: 0, lines: [] },
  ];
  for (const line of view.lines) {
    // The index picks the entry of kinds: an IfcWall goes to 2, an IfcDoor to 1, an IfcFurniture
    // to 0.
    const cls = classOf(line[4]);
    kinds[FABRIC.test(cls) ? 2 : INSERTS.test(cls) ? 1 : 0].lines.push(line);
  }
  for (const { of, g, lines } of kinds) for (const line of lines) segment(line, inkFor(style, of, 1, g), line[4]);
  // Faded cuts stay single faces and come first. A wall with its own pen, or one that goes, is
  // kept out of the joining, since a joined face carries a single key.
  for (const face of [...(view.fadedCuts ?? []), ...wholeWalls(view.cuts, (key) => !look.penOf?.(key) && !look.goes?.(key))]) {
    const [fabric, faded, goes, pen] = [FABRIC.test(face.cls) || isGround(face), 'faded' in face, look.goes?.(face.key) ?? false, look.penOf?.(face.key, true)];
    const ink = inkOf({ faded, ...(pen && { pen }) }, inkFor(style, fabric ? 'cutWall' : 'openings'));
    // an outline of twice the width under the fill leaves one line round all that touch
    const outline = () => sketch.on('cut', () => sketch.outline(face.loops, style.cad ? ink : { ...ink, w: ink.w * 2 }));
    if (!style.cad) outline();
    sketch.on('hatch', () => {
      // Faces that are not fabric, are faded or go are still filled, with 1, so they cover the
      // lines behind them.
      sketch.area(face.loops, { g: fabric && !goes && !faded ? TONE.cut : 1 });
      if (fabric && !faded && !goes) sketch.hatch(face.loops, 'diagonal', HATCH, inkFor(style, 'hatch', 1, TONE.hatch));
    });
    if (style.cad) outline();
  }
  if (ground !== null && view.bounds) {
    // The line stands out 6 mm on the left but 3 mm on the right, where the level lines begin at 4
    // mm when there is no crop.
    const [[left, y], [end]] = [place.at([view.bounds.x0, ground]), place.at([view.bounds.x1, ground])];
    sketch.items.push({ t: 'line', pts: [[left - GROUND.over, y], [end + GROUND.over / 2, y]], w: GROUND.w });
  }
  const items = crop ? cropped(sketch.items, crop) : sketch.items;
  for (const item of items) item.layer ??= 'view' satisfies CadLayer;
  const right = crop?.x1 ?? place.at([view.bounds?.x1 ?? 0, 0])[0];
  return [...items, ...levelItems(levels, right, place, style).map((item) => ({ ...item, layer: 'levels' satisfies CadLayer }))];
}

/// The walls of storeys that stand on one another as one face. They lie where the last of them did.
function wholeWalls(cuts: readonly CutFace[], plain: (key: number) => boolean): CutFace[] {
  const isWall = (face: CutFace) => /^IfcWall/.test(face.cls) && face.loops.length === 1 && plain(face.key);
  const walls = cuts.filter(isWall);
  if (walls.length < 2) return [...cuts];
  const whole = joined(walls.flatMap(({ loops }) => loops)).map((loops): CutFace => ({ ...walls[walls.length - 1], loops }));
  // The joined faces take the place of the last plain wall and the other plain walls drop out:
  // wall, slab, wall, door becomes slab, joined wall, door.
  return cuts.flatMap((face) => (face === walls[walls.length - 1] ? whole : isWall(face) ? [] : [face]));
}

function levelItems(levels: readonly LevelMark[], right: number, { at }: Place, style: Style): DrawItem[] {
  const items: DrawItem[] = [];
  const size = pointsFor(style.heights.text * 0.72);
  let last = Infinity;
  for (const { name, height, y } of [...levels].sort((a, b) => b.y - a.y)) {
    const line: Point = [right + LEVEL.gap, at([0, y])[1]];
    const end = line[0] + LEVEL.line;
    items.push({ t: 'line', pts: [line, [end, line[1]]], ...inkFor(style, 'dimension', 1, 0.2), dash: [4, 1, 0.6, 1] });
    // where levels lie close, the height goes first, then the name
    const room = last - line[1];
    // Here last stays at the last level that got a name. With lines at 50, 48 and 45 mm, the
    // second has 2 mm of room and stays bare; the third is measured from 50, has 5 mm and gets its
    // name but not its height.
    if (room < 3.2) continue;
    last = line[1];
    items.push({ t: 'fill', polys: [[[end, line[1]], [end + 1.2, line[1] + 2], [end - 1.2, line[1] + 2]]], g: 0.1 });
    items.push({ t: 'text', s: clipped(name, size, LEVEL.name - 3, true), x: end + 2.4, y: line[1] + 0.7, size, align: 'left', bold: true, g: 0.1 });
    if (room > 6) items.push({ t: 'text', s: height, x: end + 2.4, y: line[1] - 2.5, size, align: 'left', g: 0.1 });
  }
  return items;
}
