/// A plan on paper: the scene that the canvas shows, with pens in millimetres. What is cut is heavy, with one outline
/// round all that touch; names and dimensions keep out of each other's way.

import { add, left, mix, mul, polygonArea, sub, turned, unit, type Box, type Point } from '../../../base/plane';
import { runThrough } from '../../../base/slices';
import type { DrawItem, PagePoint } from '../../../formats/pdf/draw-list';
import type { SceneNote } from '../../annotation/drafting/paint-ui';
import type { DraftingSceneItem } from '../../annotation/drafting/scene';
import { stretchAt } from '../../plan/canvas/painter';
import { boxOfLists, traceLine, traceSegments } from '../../plan/canvas/paths';
import type { Marks, PlanScene, SceneDimension, SceneGrid, SceneLines, SceneRoom, SceneSymbol } from '../../plan/scene/scene';
import type { WallDrawing } from '../../plan/scene/scene';
import { cropped } from './clip';
import { inkFor, inkOf, isFaint, OVERHEAD, penClassOf, tinted, type Ink, type Palette, type PenClass, type PenWidths } from './pens';
import { capitalOf, joined, pointsFor, runOf, Sketch, type CadLayer } from './sketch';
import type { Place } from './strokes';

/// What a drawing on paper is made with.
export interface Style {
  pens: PenWidths;
  palette?: Palette | null;
  classOf(key: number): string; // "IfcWall"
  heights: Readonly<Record<'text' | 'note' | 'dimension' | 'tag' | 'title', number>>; // mm, of capitals
  /**
   * With `cad` set, `drawingPlan` leaves out the scene's hand, `Sketch.hatch` adds one fill item
   * instead of single strokes, and `drawDimension` ties the items of a dimension together.
   */
  cad?: boolean; // for a CAD drawing: ruled, hatches whole
}

/// A picture that lies under the plan: its lower left, lower right and upper left corners in plan mm.
export interface PlanPicture {
  jpeg: Uint8Array;
  px: readonly [width: number, height: number];
  /**
   * Three corners are enough, as the fourth follows from them. They pass through the same `place`
   * as the lines, so a picture turns with the view.
   */
  corners: readonly [Point, Point, Point];
}

const BLACK = 0;
const CALLOUT = [5, 1.2]; // mm
/**
 * Used for the texts of symbols, whose size is a text size; `pointsFor` wants the height of
 * capitals, so the size is multiplied by this first.
 */
const CAPITAL = 0.7; // of a text's size
const SMALLEST = 3.5; // points
export const TONE = { cut: 0.9, hatch: 0.35 }; // greys
const HATCH = 1.1; // mm between the lines of a hatch
const TINT = 0.45; // how strongly materials show their colours

/// The plan's bounds as the view is turned, in mm.
export function planBounds(scene: PlanScene): Box | null {
  // Gathers flat lists of x, y, x, y from the scene. Dimensions, the underlay and the arcs, fills
  // and texts of symbols do not widen the box.
  const { walls, through, cut, below, above, symbols, rooms, drafting, annos, grids, turn, emptyBounds } = scene;
  const lists = [
    ...[...walls, ...through].map(({ poly }) => poly.flat()),
    ...[...cut, ...below, ...above].map(({ segs }) => segs),
    ...rooms.map(({ poly }) => poly.flat()),
    ...symbols.flatMap(({ lines = [], thin = [], dashed = [] }) => [...lines, ...thin, ...dashed]),
    ...drafting.flatMap(({ lines }) => lines),
    ...annos.map(({ pick }) => pick),
    ...grids.map(({ a, b }) => [...a, ...b]),
  ];
  // The points are turned before they are boxed: the box of turned points is tighter than a turned
  // box would be.
  const box = boxOfLists(turn ? lists.map((list) => turnedNumbers(list, turn)) : lists);
  // A box whose x0 lies beyond its x1 holds nothing; then `emptyBounds` stands in, or null where
  // the scene has none.
  return box.x0 <= box.x1 ? box : (emptyBounds ?? null);
}

/**
 * Takes degrees, while `turned` wants radians. A last number without a partner is dropped.
 */
function turnedNumbers(list: readonly number[], degrees: number): number[] {
  const angle = (degrees * Math.PI) / 180;
  const out: number[] = [];
  for (let i = 0; i + 1 < list.length; i += 2) out.push(...turned([list[i], list[i + 1]], angle));
  return out;
}

/// The drawing. `place` puts points of the turned view on the paper, `crop` is the part of the paper that it keeps.
export const planItems = (...asked: Parameters<typeof drawingPlan>): DrawItem[] => runThrough(drawingPlan(...asked));

/// The same in steps: the hatches of a large building take a while.
export function* drawingPlan(scene: PlanScene, page: Place, style: Style, crop?: Box | null, pictures: readonly PlanPicture[] = []): Generator<void, DrawItem[]> {
  // The turn comes first and the page's own placing second. `k` stays as it is because turning
  // changes no lengths. Everything below draws through this `place`, so nothing else has to know
  // of the turn.
  const angle = (scene.turn * Math.PI) / 180;
  const place: Place = scene.turn ? { k: page.k, at: (p) => page.at(turned(p, angle)) } : page;
  const sketch = new Sketch(place, style.cad ? undefined : scene.hand, style.cad);
  // The order of `items` is the order of stacking, so pictures go in first and lie under all the
  // rest.
  for (const { jpeg, px, corners: [a, b, c] } of pictures) sketch.items.push({ t: 'image', jpeg, px, corners: [place.at(a), place.at(b), place.at(c)] });
  sketch.on('below', () => {
    if (scene.underlay) sketch.line((path) => traceSegments(path, scene.underlay!.segs, 0, 0), inkFor(style, 'dimension', 1, 0.6));
  });
  // The layer follows the pen, so a stair seen below lands on 'stairs' and not on 'below'; only
  // the underlay goes there.
  for (const item of scene.below) sketch.on(LAYER[weightOf(item, style)], () => sketch.line((path) => traceSegments(path, item.segs, 0, 0), inkOf(item, inkFor(style, weightOf(item, style), 0.75, 0.25))));
  yield* drawCut(sketch, scene, style);
  // `inkOf` is spread after the dash, so a dash that it returns wins over `OVERHEAD`. In
  // `drawSymbol` the order is reversed and `OVERHEAD` wins.
  for (const item of scene.above) sketch.on('above', () => sketch.line((path) => traceSegments(path, item.segs, 0, 0), { dash: OVERHEAD, ...inkOf(item, inkFor(style, 'furniture', 1, 0.2)) }));
  // The first match decides: a mark or callout goes on 'marks' even if it is an opening as well.
  for (const symbol of scene.symbols) sketch.on(symbol.mark || symbol.callout ? 'marks' : symbol.opening ? 'openings' : 'furniture', () => drawSymbol(sketch, symbol, style));
  for (const item of scene.drafting) if ('segs' in item) sketch.on('drafting', () => drawDrafting(sketch, item as DraftingSceneItem, style));
  for (const grid of scene.grids) sketch.on('grid', () => drawGrid(sketch, grid, style));

  // Linework is finished and cropped before the words, which are kept in a sketch of their own and
  // appended last, so that they lie on top.
  const lines = crop ? cropped(sketch.items, crop) : sketch.items;
  const words = new Sketch(place, undefined, style.cad);
  // Boxes on paper that texts already fill. `drawName` adds to it and `drawDimensions` reads it,
  // so rooms must come before dimensions. Notes do not enter their boxes.
  const taken: Box[] = [];
  for (const anno of scene.annos as (PlanScene['annos'][number] & { note?: SceneNote })[]) if (anno.note) words.on('notes', () => drawNote(words, anno.note!, style.pens.dimension));
  words.on('rooms', () => scene.rooms.forEach((room) => drawName(words, room, style, taken)));
  words.on('dimensions', () => drawDimensions(words, scene.dims, style, taken));
  return [...lines, ...(crop ? cropped(words.items, crop) : words.items)];
}

/// The layer for what a pen draws.
const LAYER: Readonly<Record<PenClass, CadLayer>> = { cutWall: 'walls', cutSlab: 'slabs', openings: 'slabs', stairs: 'stairs', furniture: 'furniture', dimension: 'dimensions', hatch: 'hatch' };

/**
 * Gives slabs the lighter 'openings' pen, since the callers draw things seen, or fine parts,
 * rather than cut fabric. That is why `LAYER` sends 'openings' to 'slabs'; symbols of real
 * openings get their layer in `drawingPlan`.
 */
function weightOf({ key }: Pick<SceneLines, 'key'>, style: Style): PenClass {
  const pen = penClassOf(style.classOf(key));
  return pen === 'cutSlab' ? 'openings' : pen;
}

// What is cut

interface Cut extends Marks {
  key?: number;
  /**
   * Separate polygons for a plain part. For a hollow one they are the rings of a single area,
   * outline and holes together, and must stay together when filled or hatched.
   */
  pieces: readonly (readonly Point[])[];
  hollow?: boolean;
}

/**
 * Turns a flat loop into points without its last pair, since a loop ends by repeating its first
 * point: ten numbers give four points. An empty loop gives no points.
 */
const pointsOf = (loop: readonly number[]): Point[] => Array.from({ length: loop.length / 2 - 1 }, (_, i) => [loop[i * 2], loop[i * 2 + 1]]);

/**
 * Draws in stacking order: fine parts, grey areas, hatches, wall layers, inner lines, and the
 * heavy outlines last so that no fill covers them. It yields after single walls and parts, so that
 * a caller can pause in a large building.
 */
function* drawCut(sketch: Sketch, scene: PlanScene, style: Style): Generator<void> {
  // the steps of a stair and the crown of a tree are no walls
  const isFine = (item: SceneLines) => item.fine || ['stairs', 'furniture'].includes(penClassOf(style.classOf(item.key)));
  const fabric = scene.cut.filter((item) => !isFine(item));
  const fine = scene.cut.filter(isFine);
  for (const item of fine) {
    const pen = weightOf(item, style);
    sketch.on(LAYER[pen], () => {
      // Each loop is filled white on its own, which hides what was drawn beneath it, before its
      // lines go on top.
      for (const loop of item.loops ?? []) sketch.area([pointsOf(loop)], { g: 1 });
      sketch.line((path) => traceSegments(path, item.segs, 0, 0), inkOf(item, inkFor(style, pen)));
    });
  }
  const parts: Cut[] = [
    ...[...scene.walls, ...scene.through],
    ...fabric.flatMap((item): Cut[] => {
      const pieces = item.loops?.map(pointsOf) ?? [];
      // A part without loops gets no area and no outline here, but its inner lines are still drawn
      // further down.
      return pieces.length ? [{ ...item, pieces, hollow: pieces.some((piece) => polygonArea(piece) < 0) }] : []; // holes run the other way round
    }),
  ];
  const looks = new Map<string, Cut[]>();
  for (const part of parts) {
    // Only parts with the same key are joined. If a wall to be demolished and one that stays
    // shared a group, the line between them would vanish and both would take one ink. A missing
    // `seeAlpha` counts as 1, so it groups with an explicit 1.
    const look = `${isFaint(part)} ${part.phase === 'demolish'} ${part.seeAlpha ?? 1} ${part.pen?.w} ${part.pen?.dash} ${part.pen?.color}`;
    looks.set(look, [...(looks.get(look) ?? []), part]);
  }
  const layered = scene.detail !== 'coarse';
  // Remembers where the fills and hatches begin, so that the loop further down can put them on
  // 'hatch' without touching the fine parts already added.
  const from = sketch.items.length;
  // their layers are all that is seen of them
  const own = new Map<number, WallDrawing>();
  if (layered) {
    for (const wall of scene.walls) {
      // Only walls drawn at full strength are asked for layers; faint, demolished and see-through
      // ones are not. The result is kept by the wall's key, under which the hatching below looks
      // it up.
      const made = isFaint(wall) || wall.phase === 'demolish' || (wall.seeAlpha ?? 1) < 1 ? null : wall.layers?.(scene.materials, wall.pieces);
      if (made) own.set(wall.key, made);
      yield;
    }
  }
  // Faint groups sort to the front and so lie under the others. Solid pieces are merged where they
  // touch; hollow parts keep their own rings and are not merged with neighbours.
  const groups = [...looks.values()].sort(([p], [q]) => Number(isFaint(q)) - Number(isFaint(p))).map((members) => ({
    members,
    areas: [...joined(members.filter(({ hollow }) => !hollow).flatMap(({ pieces }) => pieces)), ...members.filter(({ hollow }) => hollow).map(({ pieces }) => [...pieces])],
  }));
  for (const { members, areas } of groups) {
    // One member can speak for the group, because phase, faintness, transparency and pen are all
    // part of the key.
    const [first] = members;
    const [goes, faint] = [first.phase === 'demolish', isFaint(first)];
    // Parts with a `seeAlpha` other than 1 get no fill, so what lies beneath still shows.
    // Demolished and faint parts are filled white, the rest in the light grey of a cut.
    if ((first.seeAlpha ?? 1) === 1) for (const rings of areas) sketch.area(rings, { g: goes || faint ? 1 : TONE.cut });
    if (!layered || goes || faint) continue;
    // part by part: the lines run on from one to the next, and a whole storey in one piece would take long
    const ink = inkFor(style, 'hatch', 1, TONE.hatch);
    for (const { key, pieces, hollow } of members) {
      // The plain diagonal hatch is for parts without layers of their own; otherwise two hatches
      // would lie over each other. The rings of a hollow part go in together, so that its holes
      // stay open.
      if (!own.get(key!)?.layers.length) for (const rings of hollow ? [pieces] : pieces.map((piece) => [piece])) sketch.hatch(rings, 'diagonal', HATCH, ink);
      yield;
    }
  }
  for (const made of own.values()) {
    drawLayers(sketch, made, scene, style);
    yield;
  }
  for (const item of fabric) if (item.inner?.length) sketch.line((path) => traceSegments(path, item.inner!, 0, 0), inkFor(style, 'hatch', 1, 0.2));
  for (const item of sketch.items.slice(from)) item.layer = 'hatch' satisfies CadLayer;
  // Outlines follow the joined areas, so no line runs between parts that touch. They get 'walls'
  // through `on`, after the loop above has set 'hatch' on everything before them.
  sketch.on('walls', () => {
    for (const { members: [first], areas } of groups) for (const rings of areas) sketch.outline(rings, inkOf(first, inkFor(style, 'cutWall')));
  });
}

/// The layers of a wall: hatched by what they are, or in the colours of their materials where the view is fine.
function drawLayers(sketch: Sketch, { layers, boundaries }: WallDrawing, { detail }: PlanScene, style: Style): void {
  // Covers the grey that `drawCut` has already laid under the wall. A layer with fill 'none' stays
  // white without a hatch, even in a fine view.
  const ink = inkFor(style, 'hatch', 1, TONE.hatch);
  for (const { fill, color, fillColor, polys, hatch } of layers) {
    const colours = detail === 'fine' && fill !== 'none';
    for (const polygon of polys) {
      // Without colours, only a solid layer keeps the grey of a cut; the others turn white so that
      // their hatch can be read.
      sketch.area([polygon], colours ? { color: tinted(color, TINT) } : { g: fill === 'solid' ? TONE.cut : 1 });
      if (!colours && fill === 'diagonal') sketch.hatch([polygon], 'diagonal', HATCH, ink);
      // Crossed lines stand further apart, 1.1 × 1.4 = 1.54 mm, as there are two sets of them.
      if (!colours && fill === 'crosshatch') sketch.hatch([polygon], 'cross', HATCH * 1.4, ink);
    }
    if (colours) sketch.line((path) => traceSegments(path, hatch, 0, 0), { ...ink, color: tinted(fillColor, 0.8) });
  }
  for (const { paths, membrane } of boundaries) {
    for (const points of paths) sketch.line((path) => traceLine(path, points, 0, 0), { ...inkFor(style, 'furniture'), ...(membrane && { dash: [1.2, 0.6] }) });
  }
}

// Symbols, drafting, grid lines

function drawSymbol(sketch: Sketch, symbol: SceneSymbol, style: Style): void {
  // Only a symbol with a numeric key that is neither opening nor mark takes its pen from its
  // class.
  const pen = typeof symbol.key === 'number' && !symbol.opening && !symbol.mark ? weightOf({ key: symbol.key }, style) : 'openings';
  const own = (by: number, g: number): Ink => ({ ...inkOf(symbol, inkFor(style, pen, by, g)), ...(symbol.roof && { dash: OVERHEAD }) });
  for (const polygon of symbol.fills ?? []) sketch.area([polygon], { g: 1 });
  // the bubbles of sections and callouts stand on the drawing
  const mark = !!(symbol.mark || symbol.callout);
  // The whole circle is filled white, in 48 steps of 7.5 degrees, whatever part of it the arc
  // covers, so that lines beneath do not run through the bubble.
  if (mark) for (const { c, r } of symbol.arcs ?? []) sketch.area([Array.from({ length: 48 }, (_, i): Point => [c[0] + r * Math.cos((i * Math.PI) / 24), c[1] + r * Math.sin((i * Math.PI) / 24)])], { g: 1 });
  for (const segs of symbol.lines ?? []) sketch.line((path) => traceSegments(path, segs, 0, 0), own(1, BLACK));
  for (const segs of symbol.thin ?? []) sketch.line((path) => traceSegments(path, segs, 0, 0), { ...own(0.6, 0.15), ...(symbol.callout && { dash: CALLOUT }) });
  for (const { c, r, a0, a1 } of symbol.arcs ?? []) sketch.line((path) => (path.moveTo(c[0] + r * Math.cos(a0), c[1] + r * Math.sin(a0)), path.arc(c[0], c[1], r, a0, a1)), own(0.6, 0.15));
  for (const segs of symbol.dashed ?? []) sketch.line((path) => traceSegments(path, segs, 0, 0), { ...own(0.6, 0.15), dash: OVERHEAD });
  for (const { at, text, size } of symbol.texts ?? []) {
    // A size of 250 at 1:100 is 2.5 mm on paper with capitals of 1.75 mm, about 6.9 points. At
    // 1:200 it comes to about 3.45 points, which is under `SMALLEST`, and the text is left out.
    const points = pointsFor(size * sketch.place.k * CAPITAL);
    const [x, y] = sketch.place.at(at);
    if (points >= SMALLEST) sketch.items.push({ t: 'text', s: text, x, y: y - capitalOf(points) / 2, size: points, g: 0.15 });
  }
}

function drawDrafting(sketch: Sketch, item: DraftingSceneItem, style: Style): void {
  // Rings alone fill nothing: a mask covers what lies beneath in white and wins over `solid`,
  // which is a mid grey.
  if (item.rings && (item.mask || item.solid)) sketch.area(item.rings, { g: item.mask ? 1 : 0.4 });
  for (const segs of [item.segs, item.marks ?? []]) if (segs.length) sketch.line((path) => traceSegments(path, segs, 0, 0), inkFor(style, 'hatch', 1, 0.2));
  if (item.noEdge) return;
  const ink = inkOf(item, inkFor(style, 'openings'));
  // An arc replaces the item's lines; they are not both drawn.
  if (item.arc) {
    const { c, r, a0, a1 } = item.arc;
    sketch.line((path) => path.arc(c[0], c[1], r, a0, a1), ink);
  } else sketch.line((path) => traceSegments(path, item.lines.flat(), 0, 0), ink);
}

const BUBBLE = 4; // mm

function drawGrid(sketch: Sketch, { a, b, tag, bubbles = 'both' }: SceneGrid, style: Style): void {
  // Both ends are put on paper first, so bubbles and dashes keep their size at every scale. The
  // items bypass `sketch.line`, so a hand does not redraw them.
  const [p, q] = [a, b].map((each): Point => [...sketch.place.at(each)]);
  const d = unit(sub(q, p));
  if (!d) return;
  sketch.items.push({ t: 'line', pts: [p, q], ...inkFor(style, 'dimension', 1, 0.2), dash: [6, 1.2, 0.8, 1.2] });
  // A centre lies one radius beyond its end, so the circle just touches the line: an end at x =
  // 100 gives a centre at 104 and a circle from 100 to 108.
  const ends = [...(bubbles === 'both' || bubbles === 'start' ? [sub(p, mul(d, BUBBLE))] : []), ...(bubbles === 'both' || bubbles === 'end' ? [add(q, mul(d, BUBBLE))] : [])];
  for (const centre of ends) sketch.items.push(...bubble(centre, tag, BUBBLE, pointsFor(style.heights.text)));
}

/// A circle with a tag in it: the end of a grid line.
export function bubble([x, y]: PagePoint, tag: string, r: number, size: number): DrawItem[] {
  const ring = Array.from({ length: 49 }, (_, i): PagePoint => [x + r * Math.cos((i * Math.PI) / 24), y + r * Math.sin((i * Math.PI) / 24)]);
  // Rounding could leave the last point a hair off the first, so it is replaced to close the ring
  // exactly.
  ring[48] = ring[0];
  // The tag may run 1.6 radii wide, 6.4 mm for a radius of 4. One that would run 8 mm shrinks to
  // 0.8 of its size; a short one is not enlarged.
  const fits = Math.min(size, (size * r * 1.6) / runOf(tag, size, true));
  return [
    { t: 'fill', polys: [ring], g: 1 },
    { t: 'line', pts: ring, w: 0.25, g: BLACK },
    { t: 'text', s: tag, x, y: y - capitalOf(fits) / 2, size: fits, bold: true },
  ];
}

// Texts

const HALO = 0.35; // mm

/**
 * `at` is the left edge of the text at half the height of the block. With three lines the middle
 * one sits there, and the others one leading above and below.
 */
function drawNote({ items, place }: Sketch, { at, lines, height, leader }: SceneNote, w: number): void {
  const size = pointsFor(height * place.k);
  const [x, y] = place.at(at);
  const leading = capitalOf(size) * 1.9;
  const width = Math.max(...lines.map((text) => runOf(text, size)));
  if (leader) {
    const tip: Point = [...place.at(leader)];
    // The leader starts 1 mm outside the text, on the side nearer to its tip, so it does not cross
    // the words.
    const from: Point = tip[0] < x + width / 2 ? [x - 1, y] : [x + width + 1, y];
    const d = unit(sub(tip, from));
    if (d) {
      const side = left(d);
      // The head of the arrow is a triangle 2 mm long and 0.9 mm wide.
      const back = sub(tip, mul(d, 2));
      items.push({ t: 'line', pts: [from, tip], w, g: BLACK }, { t: 'fill', polys: [[tip, add(back, mul(side, 0.45)), sub(back, mul(side, 0.45))]], g: BLACK });
    }
  }
  lines.forEach((s, i) => items.push({ t: 'text', s, x, y: y - capitalOf(size) / 2 - (i - (lines.length - 1) / 2) * leading, size, align: 'left', halo: HALO }));
}

/// The name of a room, and what stands under it. In a narrow room it is smaller, and it is left out where it would be
/// too small to read.
function drawName({ items, place }: Sketch, { at, label, poly }: SceneRoom, { heights }: Style, taken: Box[]): void {
  const [name, ...more] = label;
  if (!name) return;
  const middle: Point = [...place.at(at)];
  const outline = poly.map((p): Point => [...place.at(p)]);
  // The free stretch across the room at the height of its label point limits both the size of the
  // text and its place.
  const [from, to] = stretchAt(outline, middle);
  const full = pointsFor(heights.text * (place.k > 1 / 150 ? 0.85 : 0.65)); // rooms get small before their names do
  const widest = Math.max(runOf(name, full, true), ...more.map((text) => runOf(text, full * 0.85)));
  // With 20 mm free, a widest line of 30 mm at 8 points shrinks to 8 × 20 × 0.92 / 30, about 4.9
  // points: the name stays, but the lines under it go. Dropped lines still count in `widest`, so
  // the name does not grow back.
  const size = Math.min(full, (full * (to - from) * 0.92) / widest);
  const capital = capitalOf(size);
  // Returning before `taken` is filled leaves the space of a missing name free for dimensions.
  if (size < 4.5) return;
  if (size < 5.5) more.length = 0;
  // Keeps a text of half-width `half` between two bounds by moving it as little as needed; where
  // it cannot fit, it goes in the middle.
  const within = (value: number, low: number, high: number, half: number) => (high - low < 2 * half ? (low + high) / 2 : Math.min(Math.max(value, low + half), high - half));
  const half = (widest * size) / full / 2;
  const x = within(middle[0], from, to, half + 0.6);
  // The same search with x and y swapped gives the free height, measured at the x just chosen and
  // not at the label point.
  const [bottom, top] = stretchAt(outline.map(([px, py]): Point => [py, px]), [middle[1], x]);
  const leading = capital * 1.75;
  const high = capital + more.length * leading;
  // Centres the block, then steps down from its top to the first baseline. With capitals of 2 mm,
  // one more line and the middle at 50, the block is 5.5 high and the baselines lie at 50.75 and
  // 47.25.
  const y = within(middle[1], bottom, top, high / 2 + 0.6) + high / 2 - capital;
  items.push({ t: 'text', s: name, x, y, size, bold: true, halo: HALO });
  more.forEach((s, i) => items.push({ t: 'text', s, x, y: y - (i + 1) * leading, size: size * 0.85, g: 0.15, halo: HALO }));
  taken.push({ x0: x - half - 0.6, x1: x + half + 0.6, y0: y - more.length * leading - 0.8, y1: y + capital + 0.8 });
}

const PIXEL = 0.27; // mm for a pixel by which a dimension stands off
const SHORT = 6; // mm: shorter walls get no length
const TICK = 0.9; // mm

/// What a person drew is always there. The lengths of walls are left out where they would stand on other texts; the
/// longest go first.
function drawDimensions(sketch: Sketch, dims: readonly SceneDimension[], style: Style, taken: Box[]): void {
  // The unit is cut from a copy before `lineOf` measures the text, so the box fits what is
  // printed: "3600 mm" becomes "3600". Dimensions too short to draw drop out here.
  const lines = dims.flatMap((dim) => {
    // drawings in millimetres say so nowhere
    const line = lineOf(sketch.place, { ...dim, text: dim.text.replace(/\s*mm$/, '') }, style);
    return line ? [line] : [];
  });
  // These are drawn without a test against `taken`, but their boxes go in before any wall is
  // tried, so wall lengths give way to them.
  const own = lines.filter(({ dim }) => !dim.wall);
  for (const line of own) {
    drawDimension(sketch, line, style);
    taken.push(line.box);
  }
  for (const line of lines.filter(({ dim, length }) => dim.wall && length > SHORT).sort((a, b) => b.length - a.length)) {
    const { box } = line;
    // Boxes that only share an edge do not collide. On a collision the whole dimension goes, its
    // line and ticks as well as its text.
    if (taken.some((each) => box.x0 < each.x1 && each.x0 < box.x1 && box.y0 < each.y1 && each.y0 < box.y1)) continue;
    taken.push(box);
    drawDimension(sketch, line, style);
  }
}

/**
 * A dimension worked out on paper but not yet drawn, so that its box can be tested first. `p` and
 * `q` are the ends after the offset, `u` the direction from one to the other.
 */
interface DimensionLine {
  dim: SceneDimension;
  p: Point;
  q: Point;
  u: Point;
  up: Point; // the way in which its text reads
  text: Point; // the middle of its baseline
  size: number; // points
  length: number; // mm
  box: Box;
}

function lineOf({ at, k }: Place, dim: SceneDimension, { heights }: Style): DimensionLine | null {
  // A size of the dimension's own is in the view's mm and scales with `k`; the standard height is
  // already in mm on paper.
  const size = pointsFor(dim.size ? dim.size * k : heights.dimension * 0.8);
  const [a, b] = [at(dim.a), at(dim.b)].map((p): Point => [...p]);
  const u = unit(sub(b, a));
  const length = Math.hypot(b[0] - a[0], b[1] - a[1]);
  if (!u || length < 0.3) return null;
  // The offset is to the left of the way from a to b, so swapping the ends moves the line to the
  // other side: 20 pixels are 5.4 mm.
  const off = mul(left(u), (dim.offPx ?? 0) * PIXEL);
  const [p, q] = [add(a, off), add(b, off)];
  // text reads from the left or from the right side of the sheet, and stands above its line
  const up: Point = u[0] < -1e-6 || (Math.abs(u[0]) <= 1e-6 && u[1] < 0) ? [-u[0], -u[1]] : u;
  const { at: along = 0.5, row = 0 } = dim;
  // Rows above 0 stack upwards: with capitals of 2 mm, row 0 starts 0.7 mm above the line and row
  // 1 at 3.6 mm. A negative row hangs the text below, its top 0.7 mm from the line.
  const high = row < 0 ? -0.7 - capitalOf(size) : 0.7 + row * (capitalOf(size) + 0.9);
  const text = add(mix(p, q, along), mul(left(up), high));
  const [w, h] = [runOf(dim.text, size) / 2 + 0.4, capitalOf(size) / 2 + 0.4];
  // Half the extent of the upright box round the turned text. Along a horizontal line it is simply
  // w by h, along a vertical one h by w; a slanted text claims more room than it fills.
  const [dx, dy] = [Math.abs(u[0]) * w + Math.abs(u[1]) * h, Math.abs(u[1]) * w + Math.abs(u[0]) * h];
  const [cx, cy] = add(text, mul(left(up), capitalOf(size) / 2));
  return { dim, p, q, u, up, text, size, length, box: { x0: cx - dx, x1: cx + dx, y0: cy - dy, y1: cy + dy } };
}

function drawDimension(sketch: Sketch, line: DimensionLine, style: Style): void {
  const { items, cad, place } = sketch;
  const from = items.length;
  dimensionItems(items, line, style);
  if (!cad) return;
  const { dim, q, up, text, size } = line;
  const height = capitalOf(size);
  const whole = { a: place.at(dim.a), b: place.at(dim.b), line: q, text: add(text, mul(left(up), height / 2)), height };
  // Items of one dimension share the same `whole` object, with its measured points, a point on its
  // line and the middle of its text. Only items added since `from` get it, so earlier dimensions
  // are left alone.
  for (let i = from; i < items.length; i++) items[i].dim = whole;
}

function dimensionItems(items: DrawItem[], { dim, p, q, u, up, text, size, length }: DimensionLine, style: Style): void {
  const ink = inkOf(dim, inkFor(style, 'dimension', 1, 0.1));
  const line = (a: Point, b: Point, w = ink.w) => items.push({ t: 'line', pts: [a, b], ...ink, w });
  const n = left(u);
  const off = (dim.offPx ?? 0) * PIXEL;
  for (const end of [p, q]) {
    // Runs from 1 mm beyond the dimension line back to 1 mm short of the measured point. With an
    // offset of 5.4 mm that is from 6.4 to 1 mm away from it.
    if (off) line(add(end, mul(n, Math.sign(off))), add(end, mul(n, Math.sign(off) - off)));
    // `u` plus its normal points 45 degrees off the line, which makes the slanted tick; it is
    // drawn heavier than the line, and at least 0.2 mm wide.
    const tick = mul(add(u, n), TICK);
    line(sub(end, tick), add(end, tick), Math.max(ink.w * 1.8, 0.2));
  }
  line(p, q);
  // A text too long for its line is left out, while line and ticks remain. An offset or an `anno`
  // keeps the text regardless.
  if (runOf(dim.text, size) + 1.2 > length && !off && !dim.anno) return;
  items.push({ t: 'text', s: dim.text, x: text[0], y: text[1], size, rot: Math.atan2(up[1], up[0]), g: ink.g, halo: HALO });
}
