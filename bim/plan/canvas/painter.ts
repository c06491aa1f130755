/// Draws a plan scene. What is cut is heavy with a light fill, all below it is thin, text and dimensions are
/// quiet. Lines keep their width at every scale.

import type { Box, Point } from '../../../base/plane';
import type { Steps } from '../../../base/slices';
import type { Marks, PlanScene, SceneArc, SceneDimension, SceneLines, ScenePen, SceneRoom, SceneSymbol, SceneWall, Tracer } from '../scene/scene';
import { penColour, penDash, type PlanColours } from './colours';
import type { PlanFrame } from './frame';
import { drawGrid } from './grid';
import { HandLayers, type SymbolPaths } from './hand-layers';
import { drawCloud, drawCrop, drawGridLine, drawNorth } from './marks';
import { boxOfLists, boxOfNumbers, PathLayer, traceLoop, tracePolygon, traceSegments, type Shape } from './paths';
import { WallLayers } from './wall-layers';

/**
 * Widths on the page. While the canvas is in plan millimetres they have to be multiplied by the
 * size of a pixel there.
 */
const WIDTH = { cut: 1.7, fine: 0.9, below: 0.7, symbol: 0.9, dim: 0.7 }; // px
/**
 * Takes the place of a hand's pass where lines are ruled, so both ways share the same code.
 */
const RULED = { wMul: 1, alpha: 1 };
const HATCH = 5; // px between the lines of the hatch
const LABEL = 11.5; // px, the height of room names
const LAYERED = 0.07; // px per mm from which walls show their layers

const polygonBox = (polygons: readonly (readonly Point[])[]): Box => boxOfNumbers(...polygons.map((polygon) => polygon.flat()));

/**
 * A record without lines gives null in place of a shape, and so do the three makers of shapes
 * below when their lists are empty.
 */
const segments = ({ segs }: SceneLines): Shape | null =>
  segs.length ? { box: boxOfNumbers(segs), trace: (path, ox, oy) => traceSegments(path, segs, ox, oy) } : null;

const innerLines = ({ inner = [] }: SceneLines): Shape | null =>
  inner.length ? { box: boxOfNumbers(inner), trace: (path, ox, oy) => traceSegments(path, inner, ox, oy) } : null;

const loopsOf = ({ loops = [] }: SceneLines): Shape | null =>
  loops.length ? { box: boxOfLists(loops), trace: (path, ox, oy) => loops.forEach((loop) => traceLoop(path, loop, ox, oy)) } : null;

const piecesOf = ({ pieces }: SceneWall): Shape | null =>
  pieces.length ? { box: polygonBox(pieces), trace: (path, ox, oy) => pieces.forEach((piece) => tracePolygon(path, piece, ox, oy)) } : null;

/**
 * Splits the cut records in two: fabric is filled and hatched as walls are, while fine records get
 * the colour of the sheet and a thinner line.
 */
const fabric = (record: SceneLines) => !record.fine;

/// All that is drawn in one way: most of the scene, or what the view shows halftone, see-through or with a pen of its own.
class Sheet {
  readonly below = new PathLayer(segments);
  readonly wallFills = new PathLayer(piecesOf);
  readonly fills = new PathLayer(loopsOf); // cut parts of the building's fabric
  readonly inner = new PathLayer(innerLines);
  readonly fineFills = new PathLayer(loopsOf);
  readonly fine = new PathLayer(segments);
  readonly above = new PathLayer(segments);
  /**
   * Lets renewing and making reach every layer of the sheet; a layer missing here would keep paths
   * from an old origin.
   */
  readonly layers = [this.below, this.wallFills, this.fills, this.inner, this.fineFills, this.fine, this.above];

  readonly faint: boolean;
  readonly alpha: number; // of the fills
  readonly pen: ScenePen | undefined;
  readonly pale: boolean;
  readonly goes: boolean; // what is to be demolished is an outline without a hatch

  /**
   * The marks come from the first item with this look and stand for all later ones, so whatever is
   * read from them has to be told apart in lookOf().
   */
  constructor(marks: Marks) {
    this.faint = isFaint(marks);
    this.alpha = marks.seeAlpha ?? 1;
    this.pen = marks.pen;
    this.pale = !!marks.pale;
    this.goes = goes(marks);
  }

  set(scene: Pick<PlanScene, 'walls' | 'through' | 'cut' | 'below' | 'above'>): void {
    this.below.set(scene.below);
    this.wallFills.set([...scene.walls, ...scene.through]);
    this.fills.set(scene.cut.filter(fabric));
    this.inner.set(scene.cut.filter(fabric));
    this.fineFills.set(scene.cut.filter((record) => !fabric(record)));
    this.fine.set(scene.cut.filter((record) => !fabric(record)));
    this.above.set(scene.above);
  }
}

/**
 * Pale counts as faint too, so code that gives pale its own colour must ask for it first.
 */
const isFaint = ({ ht, faded, pale }: Marks) => !!(ht || faded || pale);
const goes = ({ phase }: Marks) => phase === 'demolish';
/**
 * Makes the key that decides which items share a sheet. No marks give "01", a halftone item "11"
 * and one with seeAlpha 0.5 "00.5"; a pen, a phase or pale adds the rest. A new mark that changes
 * the drawing has to go in here, or differing items would fall into one sheet.
 */
const lookOf = (marks: Marks) => {
  const { pen } = marks;
  const look = `${Number(isFaint(marks))}${marks.seeAlpha ?? 1}`;
  return pen || marks.phase || marks.pale ? `${look} ${goes(marks)} ${marks.pale} ${pen?.w} ${pen?.dash} ${pen?.color}` : look;
};
const PLAIN = lookOf({});

/// What others draw into the plan's own picture.
export interface OtherLayers {
  under(ctx: CanvasRenderingContext2D): void; // on the sheet
  over(ctx: CanvasRenderingContext2D): void; // over the model, under its names and dimensions
}

export class Painter {
  /**
   * The plain sheet is there from the start. Sheets for other looks are added as scenes need them
   * and stay, empty when a later scene has no such items.
   */
  private readonly sheets = new Map([[PLAIN, new Sheet({})]]);
  private hand: HandLayers | null = null;
  private readonly wallLayers = new WallLayers();
  /**
   * Subtracted from coordinates before they go into a path and put back by toPlan(), so numbers in
   * paths stay small far from zero.
   */
  private origin: Point = [0, 0];
  private scene: PlanScene | null = null;
  private underlay: Path2D | null = null;
  labels: Box[] = []; // where the names of rooms stand on the canvas

  setScene(scene: PlanScene, near: Point): void {
    // The origin moves when the view is more than 2,000,000 mm away: from (0, 0), a point at x =
    // 3,000,000 moves it and one at 1,500,000 doesn't. Paths are relative to the origin, so a move
    // makes every layer renew its own; that is why it is done rarely.
    if (Math.hypot(near[0] - this.origin[0], near[1] - this.origin[1]) > 2e6) {
      this.origin = [Math.round(near[0]), Math.round(near[1])];
      for (const sheet of this.sheets.values()) for (const layer of sheet.layers) layer.renew();
      this.hand?.renew();
    }
    // Hands are told apart by name alone, so a new record with the same name keeps the layers
    // already made.
    if (scene.hand?.name !== this.hand?.hand.name) this.hand = scene.hand ? new HandLayers(scene.hand) : null;
    this.wallLayers.use(scene.materials, this.origin);
    this.scene = scene;
    this.underlay = scene.underlay ? new Path2D() : null;
    // Made anew for each scene and after the origin is settled, so it needs no renewal when the
    // origin moves.
    if (this.underlay) traceSegments(this.underlay, scene.underlay!.segs, ...this.origin);
    const { walls, through, cut, below, above } = scene;
    // Every look must have its sheet before the items are shared out below, or items of a new look
    // would land nowhere.
    for (const item of [...walls, ...through, ...cut, ...below, ...above]) {
      const look = lookOf(item);
      if (!this.sheets.has(look)) this.sheets.set(look, new Sheet(item));
    }
    for (const [look, sheet] of this.sheets) {
      // With one sheet every item is plain, since any other look would have added a sheet, so the
      // lists pass through without a filter.
      const own = <T extends Marks>(items: T[]) => (this.sheets.size > 1 ? items.filter((item) => lookOf(item) === look) : items);
      sheet.set({ walls: own(walls), through: own(through), cut: own(cut), below: own(below), above: own(above) });
    }
  }

  /// Makes in steps what drawing would otherwise make at once.
  *making(scale: number): Steps<void> {
    for (const { layers, below, wallFills, fills, inner, fine, above } of this.sheets.values()) {
      for (const layer of layers) yield* layer.making(scale, this.origin);
      // The first four layers are stroked line by line; the two fills go apart, because draw()
      // strokes one layer made round both of them.
      if (this.hand) yield* this.hand.making(scale, this.origin, [below, inner, fine, above], wallFills, fills);
    }
  }

  /**
   * Works in page pixels for the sheet and grid, in plan millimetres for the model, and in page
   * pixels again for names, dimensions and marks. What comes later covers what came before, so the
   * order of the steps is the order of the picture. Without a scene it stops after the sheet, the
   * grid and what others draw under the model.
   */
  draw(ctx: CanvasRenderingContext2D, frame: PlanFrame, dpr: number, colours: PlanColours, gridUnit: number, others?: OtherLayers): void {
    const { scene, origin } = this;
    ctx.setTransform(dpr, 0, 0, dpr, 0, 0);
    ctx.fillStyle = colours.sheet;
    ctx.fillRect(0, 0, frame.w, frame.h2);
    if (gridUnit) drawGrid(ctx, frame, gridUnit, colours.grid);
    others?.under(ctx);
    if (!scene) return;

    this.toPlan(ctx, frame, dpr);
    ctx.lineJoin = 'round'; // walls meet in sharp tips, from which mitred lines would stick out
    ctx.lineCap = this.hand ? 'round' : 'butt';
    const view = frame.shown();
    // One page pixel in plan millimetres. At scale 0.05 it is 20, so a cut line of 1.7 px is 34 mm
    // wide in the plan and 1.7 px on the page.
    const px = 1 / frame.scale;
    const fill = (style: string | CanvasPattern, ...layers: PathLayer[]) => {
      ctx.fillStyle = style;
      for (const layer of layers) for (const path of layer.in(view, frame.scale, origin)) ctx.fill(path);
    };
    // Uses hand and byHand, which are declared further down, so it can't be called before them. By
    // hand, each layer has one twin per pass, and the number of the pass picks its width and
    // opacity.
    const stroke = (style: string, width: number, ...layers: PathLayer[]) => {
      ctx.strokeStyle = style;
      ctx.lineWidth = width * px;
      for (const layer of layers) {
        if (hand) for (const [pass, twin] of hand.of(layer).entries()) byHand(pass, width, () => [...twin.in(view, frame.scale, origin)].forEach((path) => ctx.stroke(path)));
        else for (const path of layer.in(view, frame.scale, origin)) ctx.stroke(path);
      }
    };
    const { hand } = this;
    const byHand = (pass: number, width: number, draw: () => void) => {
      const { wMul, alpha } = hand!.hand.passes[pass];
      ctx.lineWidth = width * wMul * px;
      ctx.globalAlpha = alpha;
      draw();
      // Goes back to full opacity, not to the earlier value, so strokes have to come after the
      // opacity of the fills has been undone.
      ctx.globalAlpha = 1;
    };
    // Pale goes before faint, as a pale sheet is also faint, and both go before a colour from the
    // pen.
    const inked = ({ faint, pale, pen }: Sheet, usual: string) => (pale ? colours.pale : faint ? colours.faint : penColour(colours, pen, usual));
    const dashed = ({ pen }: Sheet) => ctx.setLineDash(penDash(pen, px));
    const hatch = (crossing: boolean) => {
      const pattern = hatchOf(ctx, colours.hatch, dpr, crossing);
      // Undoes the scale and the flipped y axis of the plan, so one pixel of the tile is one pixel
      // of the screen. At scale 0.05 and dpr 2 this is 20 / 2 = 10 mm, which toPlan() scales by
      // 0.1 to 1. The turn is not undone, so the hatch turns with the plan.
      pattern?.setTransform(new DOMMatrix([px / dpr, 0, 0, -px / dpr, 0, 0]));
      return pattern ?? 'transparent';
    };
    if (this.underlay) {
      ctx.strokeStyle = colours.blue;
      ctx.globalAlpha = 0.4;
      ctx.lineWidth = WIDTH.below * px;
      ctx.stroke(this.underlay);
      ctx.globalAlpha = 1;
    }
    // what is faint lies under the rest
    const sheets = [...this.sheets.values()].sort((p, q) => Number(q.faint) - Number(p.faint));

    // A round of its own through all sheets, so that lines below the cut in one sheet can't run
    // over the fills of another.
    for (const sheet of sheets) {
      dashed(sheet);
      // A pen width of 0 falls back to the usual one, here and wherever a pen has a width.
      stroke(inked(sheet, colours.ink3), sheet.pen?.w || WIDTH.below, sheet.below);
    }
    for (const sheet of sheets) {
      const { faint, alpha, fills, wallFills, fineFills, fine, inner, pen } = sheet;
      const ink = inked(sheet, colours.ink);
      const width = pen?.w || WIDTH.cut;
      ctx.globalAlpha = alpha;
      // Filled with the colour of the sheet to hide the lines already drawn beneath.
      fill(colours.sheet, fineFills); // windows, doors and furniture
      ctx.globalAlpha = 1;
      dashed(sheet);
      // an outline of twice the width under the fill leaves one line round all that touch
      if (alpha === 1 && !hand) stroke(ink, width * 2, fills, wallFills);
      // A see-through fill would let an outline under it shine through, so below alpha 1 the
      // outline comes after the fill, at its single width. By hand it comes after the fill as
      // well.
      ctx.globalAlpha = alpha;
      fill(sheet.goes ? colours.sheet : colours.cutFill, fills, wallFills);
      // Laid over the light fill of the same shapes; faint sheets and what is to be demolished go
      // without.
      if (!faint && !sheet.goes) fill(hatch(false), fills, wallFills);
      ctx.globalAlpha = 1;
      if (hand) stroke(ink, width, hand.round(wallFills, fills));
      else if (alpha < 1) stroke(ink, width, fills, wallFills);
      // Inner lines are solid even where the pen is dashed, so the dash is taken off for them and
      // put back for the fine lines.
      ctx.setLineDash([]);
      stroke(faint ? ink : colours.ink3, WIDTH.below, inner);
      dashed(sheet);
      stroke(ink, pen?.w || WIDTH.fine, fine);
    }
    ctx.setLineDash([]);
    // At 0.07 px per mm a wall of 200 mm is 14 px wide.
    if (scene.detail !== 'coarse' && frame.scale >= LAYERED) {
      // Walls that are faint, see-through or to be demolished keep the look of their own sheet and
      // show no layers.
      const shown = scene.walls.filter((wall) => !isFaint(wall) && !goes(wall) && (wall.seeAlpha ?? 1) === 1);
      // At fine detail the layers get null in place of the crossing hatch.
      this.wallLayers.draw(ctx, shown, view, px, colours, scene.detail === 'fine' ? null : hatch(true));
    }
    ctx.setLineDash([6 * px, 4 * px]);
    // What lies above the cut has this one dash for all sheets; from the pen it takes its colour
    // and width, not its dash.
    for (const sheet of sheets) stroke(inked(sheet, colours.ink3), sheet.pen?.w || WIDTH.below, sheet.above);
    ctx.setLineDash([]);

    for (const symbol of scene.symbols) this.symbol(ctx, symbol, px, colours);

    // From here on places come from frame.toScreen() and sizes are page pixels, so the plan
    // transform must be gone.
    ctx.setTransform(dpr, 0, 0, dpr, 0, 0);
    others?.over(ctx);
    for (const grid of scene.grids) drawGridLine(ctx, frame, grid, !!grid.sel, colours);
    const texts: Box[] = [];
    for (const room of scene.rooms) {
      const box = drawRoom(ctx, frame, room, colours);
      if (box) texts.push(box);
    }
    // Copied before drawDimensions() adds its own boxes to texts, so labels holds the names of
    // rooms alone.
    this.labels = [...texts];
    drawDimensions(ctx, frame, scene.dims, colours, texts);
    if (scene.cloud) drawCloud(ctx, frame, scene.cloud, colours);
    // Comes after names and dimensions so that the veil covers them too; the north arrow is drawn
    // later and stays clear.
    if (scene.crop) drawCrop(ctx, frame, scene.crop, colours);
    if (scene.north) drawNorth(ctx, frame, scene.north, colours);
  }

  /// Plan millimetres, relative to the origin of the paths.
  toPlan(ctx: CanvasRenderingContext2D, frame: PlanFrame, dpr: number): void {
    const angle = (frame.turn * Math.PI) / 180;
    const k = frame.scale * dpr;
    const [c, s] = [Math.cos(angle) * k, Math.sin(angle) * k];
    const [x, y] = frame.toScreen(this.origin);
    // The minus before the last c flips y, which grows upwards in the plan and downwards on the
    // canvas. With no turn, scale 0.05 and dpr 2, k is 0.1, so a point 1000 mm above the origin
    // lands 100 device pixels, or 50 page pixels, higher.
    ctx.setTransform(c, -s, -s, -c, x * dpr, y * dpr);
  }

  /**
   * Expects the transform of toPlan() to be set, as its paths are relative to the origin and its
   * widths are multiplied by px.
   */
  symbol(ctx: CanvasRenderingContext2D, symbol: SceneSymbol, px: number, colours: PlanColours): void {
    const [ox, oy] = this.origin;
    if (symbol.fills) {
      const cover = new Path2D();
      for (const polygon of symbol.fills) tracePolygon(cover, polygon, ox, oy);
      ctx.fillStyle = colours.sheet;
      // Covers what is already drawn under the symbol before its own lines go on top.
      ctx.fill(cover);
    }
    const { hand } = this;
    // Makes the paths of a symbol for one pass. Ruled lines need a single pass 0; with a hand, the
    // function is handed over and paths come back for its passes in order.
    const trace = (pass: number): SymbolPaths => {
      const paths = { whole: new Path2D(), thin: new Path2D(), dashed: symbol.dashed?.length ? new Path2D() : null };
      // Without a hand the path is its own tracer, so the same calls draw both ruled and drawn
      // lines.
      const by = (path: Path2D): Tracer => hand?.hand.tracer(path, pass, ox, oy) ?? path;
      const [whole, thin, dashed] = [by(paths.whole), by(paths.thin), paths.dashed && by(paths.dashed)];
      for (const segs of symbol.lines ?? []) traceSegments(whole, segs, ox, oy);
      for (const segs of symbol.thin ?? []) traceSegments(thin, segs, ox, oy);
      for (const arc of symbol.arcs ?? []) traceArc(thin, arc, ox, oy);
      if (dashed) for (const segs of symbol.dashed!) traceSegments(dashed, segs, ox, oy);
      return paths;
    };
    for (const [pass, paths] of (hand ? hand.symbol(symbol, trace) : [trace(0)]).entries()) {
      const { wMul, alpha } = hand?.hand.passes[pass] ?? RULED;
      ctx.globalAlpha = alpha;
      this.symbolLines(ctx, symbol, paths, px, wMul, colours);
      ctx.globalAlpha = 1;
    }
  }

  private symbolLines(ctx: CanvasRenderingContext2D, symbol: SceneSymbol, { whole, thin, dashed }: SymbolPaths, px: number, wide: number, colours: PlanColours): void {
    const { pen } = symbol;
    const inked = (usual: string) => (isFaint(symbol) ? colours.faint : penColour(colours, pen, usual));
    const overhead = [6 * px, 4 * px];
    const own = penDash(pen, px);
    ctx.strokeStyle = inked(colours.ink);
    ctx.lineWidth = (pen?.w || WIDTH.symbol) * wide * px;
    // For a roof the overhead dash takes the place of the pen's own.
    ctx.setLineDash(symbol.roof ? overhead : own);
    ctx.stroke(whole);
    ctx.strokeStyle = inked(colours.ink2);
    ctx.lineWidth = (pen?.w || WIDTH.below) * wide * px;
    ctx.setLineDash(symbol.roof ? overhead : own);
    ctx.stroke(thin);
    if (dashed) {
      // Keeps the colour and width set for the thin lines; the dash alone differs.
      ctx.setLineDash(overhead);
      ctx.stroke(dashed);
    }
    ctx.setLineDash([]);
  }

  /// Everything of some elements, tinted as selected.
  tint(ctx: CanvasRenderingContext2D, frame: PlanFrame, dpr: number, keys: ReadonlySet<number | string>, colours: PlanColours, soft = false): void {
    const { scene } = this;
    // Leaves the canvas untouched when there is nothing to tint, before any transform is set.
    if (!scene || !keys.size) return;
    this.toPlan(ctx, frame, dpr);
    const [ox, oy] = this.origin;
    const px = 1 / frame.scale;
    // Two paths gather everything first, so each is painted once. With half opacity, parts painted
    // one by one would grow darker where they overlap.
    const fill = new Path2D();
    const lines = new Path2D();
    for (const { key, pieces } of [...scene.walls, ...scene.through]) {
      if (!keys.has(key)) continue;
      for (const piece of pieces) {
        tracePolygon(fill, piece, ox, oy);
        tracePolygon(lines, piece, ox, oy);
      }
    }
    for (const { key, segs, loops = [] } of scene.cut) {
      if (!keys.has(key)) continue;
      for (const loop of loops) traceLoop(fill, loop, ox, oy);
      traceSegments(lines, segs, ox, oy);
    }
    for (const { key, segs } of [...scene.below, ...scene.above]) if (keys.has(key)) traceSegments(lines, segs, ox, oy);
    // Rooms are tinted as areas and get no line round them.
    for (const { key, poly, holes = [] } of scene.rooms) if (keys.has(key)) for (const ring of [poly, ...holes]) tracePolygon(fill, ring, ox, oy);
    for (const symbol of scene.symbols) {
      if (!keys.has(symbol.key)) continue;
      for (const segs of [...(symbol.lines ?? []), ...(symbol.thin ?? [])]) traceSegments(lines, segs, ox, oy);
      for (const arc of symbol.arcs ?? []) traceArc(lines, arc, ox, oy);
    }
    ctx.fillStyle = colours.actionSoft;
    ctx.globalAlpha = soft ? 0.5 : 1;
    ctx.fill(fill);
    ctx.strokeStyle = colours.action;
    ctx.globalAlpha = soft ? 0.6 : 1;
    ctx.lineWidth = (soft ? 1 : 1.5) * px;
    ctx.lineJoin = 'round';
    ctx.stroke(lines);
    ctx.globalAlpha = 1;
    // Leaves the canvas in page pixels, as draw() does.
    ctx.setTransform(dpr, 0, 0, dpr, 0, 0);
  }
}

function traceArc(path: Tracer, { c, r, a0, a1 }: SceneArc, ox: number, oy: number): void {
  // Starts at the first point of the arc; without this, arc() would draw a straight line to it
  // from the end of the piece before.
  path.moveTo(c[0] - ox + r * Math.cos(a0), c[1] - oy + r * Math.sin(a0));
  path.arc(c[0] - ox, c[1] - oy, r, a0, a1);
}

/**
 * Kept by colour, dpr and direction. A null is kept as well, so a pattern that couldn't be made
 * isn't tried again.
 */
const hatches = new Map<string, CanvasPattern | null>();

/// Diagonal lines, a fixed number of pixels apart, or those that cross them.
function hatchOf(ctx: CanvasRenderingContext2D, colour: string, dpr: number, crossing = false): CanvasPattern | null {
  const name = `${colour}|${dpr}|${crossing}`;
  const known = hatches.get(name);
  if (known !== undefined) return known;
  // A tile needs whole pixels: at dpr 1.5 the side is 7.5 and becomes 8.
  const side = Math.round(HATCH * dpr);
  const tile = new OffscreenCanvas(side, side);
  const pen = tile.getContext('2d');
  if (pen) {
    pen.strokeStyle = colour;
    pen.lineWidth = 0.75 * dpr;
    pen.beginPath();
    // The neighbours on both sides fill the corners that a wide line cuts off, so the tiles join
    // without a break.
    for (const shift of [-side, 0, side]) {
      pen.moveTo(shift - 1, crossing ? -1 : side + 1);
      pen.lineTo(shift + side + 1, crossing ? side + 1 : -1);
    }
    pen.stroke();
  }
  const made = ctx.createPattern(tile, 'repeat');
  hatches.set(name, made);
  return made;
}

/// What a person drew is always there. The lengths of walls are left out where they would stand on other texts; the
/// longest go first.
function drawDimensions(ctx: CanvasRenderingContext2D, frame: PlanFrame, dims: readonly SceneDimension[], colours: PlanColours, texts: Box[]): void {
  // Wall lengths wait here until the other dimensions have put their boxes into texts, so they
  // give way to every one of those.
  const lengths: { dim: SceneDimension; line: DimensionLine }[] = [];
  for (const dim of dims) {
    const line = dimensionLine(frame, dim);
    if (!line) continue;
    if (dim.wall) {
      const [x, y] = line.text;
      // A length whose text would have its middle off the page is dropped, so it can't take room
      // from one that is seen.
      if (line.length > SHORT && x > 0 && y > 0 && x < frame.w && y < frame.h2) lengths.push({ dim, line });
      continue;
    }
    drawDimension(ctx, frame, dim, colours);
    texts.push(textBox(ctx, dim.text, line, colours));
  }
  for (const { dim, line } of lengths.sort((a, b) => b.line.length - a.line.length)) {
    const box = textBox(ctx, dim.text, line, colours);
    // Boxes that merely share an edge don't count as overlapping.
    if (texts.some((each) => box.x0 < each.x1 && each.x0 < box.x1 && box.y0 < each.y1 && each.y0 < box.y1)) continue;
    texts.push(box);
    drawDimension(ctx, frame, dim, colours);
  }
}

const SHORT = 24; // px; shorter walls get no length

/**
 * Gives the upright box round a text that may be turned, from half its width and height. Along a
 * level line the box is w by h to each side, along an upright one h by w. The division relies on
 * dimensionLine() giving no line shorter than 1 px. The font of the canvas is changed for
 * measuring.
 */
function textBox(ctx: CanvasRenderingContext2D, text: string, { p, q, length, px, text: [x, y] }: DimensionLine, colours: PlanColours): Box {
  ctx.font = dimensionFont(colours, px);
  const [w, h] = [ctx.measureText(text).width / 2 + 2, px * 0.67];
  const [c, s] = [Math.abs(q[0] - p[0]) / length, Math.abs(q[1] - p[1]) / length];
  const [dx, dy] = [c * w + s * h, s * w + c * h];
  return { x0: x - dx, y0: y - dy, x1: x + dx, y1: y + dy };
}

/// Gives the place that the label takes, or nothing where it isn't drawn.
function drawRoom(ctx: CanvasRenderingContext2D, frame: PlanFrame, { at, label, poly }: SceneRoom, colours: PlanColours): Box | undefined {
  // The first line of the label is the name; without it nothing is drawn. The others stand below
  // it at 0.87 of its size.
  const [name, ...more] = label;
  const middle = frame.toScreen(at);
  if (!name || middle[0] < -100 || middle[1] < -30 || middle[0] > frame.w + 100 || middle[1] > frame.h2 + 30) return;
  const box = frame.pageBox(boxOfNumbers(poly.flat()));
  const outline = poly.map(frame.toScreen);
  // The free width is taken at the height of the name, not from the whole room, which matters in
  // rooms that aren't rectangles.
  const [from, to] = stretchAt(outline, middle);
  ctx.textAlign = 'center';
  ctx.textBaseline = 'middle';
  ctx.font = `600 ${LABEL}px ${colours.font}`;
  // in a narrow room the name is smaller, and it is left out where it would be too small to read
  const wide = Math.max(ctx.measureText(name).width, ...more.map((text) => ctx.measureText(text).width * 0.87));
  // Fits the widest line into 95% of the free width. For a text 80 px wide, 70 px of room give
  // size 9.6 and all lines, 65 px give 8.9 and the name alone, and 60 px give 8.2, so nothing is
  // drawn.
  const size = Math.min(LABEL, (LABEL * (to - from) * 0.95) / wide);
  if (size < 8.5 || (box.y1 - box.y0) * frame.scale < size) return;
  // and it keeps off the walls beside it
  const within = (value: number, low: number, high: number, before: number, after = before) =>
    high - low < before + after ? (low + high + before - after) / 2 : Math.min(Math.max(value, low + before), high - after);
  // The width was measured at full size and is scaled down here. Where the text doesn't fit
  // between the walls, within() puts it midway.
  const x = within(middle[0], from, to, (wide * size) / LABEL / 2 + 1);
  // Has to come before the vertical place is worked out, as that makes room for each line that is
  // left.
  if (size < 9.5) more.length = 0;
  // With x and y swapped, the same function finds how far the room reaches up and down at the x
  // just chosen.
  const [top, bottom] = stretchAt(outline.map(([px, py]): Point => [py, px]), [middle[1], x]);
  const y = more.length ? within(middle[1], top, bottom, 14, 12 * more.length + 3) : within(middle[1], top, bottom, 8);
  ctx.font = `600 ${size}px ${colours.font}`;
  writeOver(ctx, name, x, y - (more.length ? 6 : 0), colours.ink, colours);
  ctx.font = `400 ${size * 0.87}px ${colours.font}`;
  more.forEach((text, i) => writeOver(ctx, text, x, y + 7 + i * 12, colours.ink2, colours));
  const half = ctx.measureText([name, ...more].reduce((a, b) => (a.length > b.length ? a : b))).width / 2 + 4;
  // Holds the name and its further lines, 12 px for each; draw() uses it to keep the lengths of
  // walls off.
  return { x0: x - half, x1: x + half, y0: y - 14, y1: y + 12 * more.length + 2 };
}

/// How far one can go to the left and to the right from a point inside an outline.
export function stretchAt(outline: readonly Point[], [x, y]: Point): [number, number] {
  // A side on which no edge is crossed stays infinite, so callers have to cope with that.
  let [from, to] = [-Infinity, Infinity];
  outline.forEach((p, i) => {
    const q = outline[(i + 1) % outline.length];
    // Passes over edges that don't cross the level of y. A corner exactly on it counts as below,
    // so two edges meeting there aren't both missed, and level edges drop out before the division
    // by their height.
    if (p[1] > y === q[1] > y) return;
    // In a square from (0, 0) to (10, 10), the point (4, 5) meets edges at 10 and at 0, which
    // gives [0, 10].
    const at = p[0] + ((q[0] - p[0]) * (y - p[1])) / (q[1] - p[1]);
    if (at <= x) from = Math.max(from, at);
    else to = Math.min(to, at);
  });
  return [from, to];
}

/// Text that stays readable where it stands on lines.
function writeOver(ctx: CanvasRenderingContext2D, text: string, x: number, y: number, colour: string, colours: PlanColours): void {
  ctx.lineJoin = 'round';
  ctx.lineWidth = 3;
  ctx.strokeStyle = colours.sheet;
  // The rim goes first; drawn after the fill it would eat into the letters.
  ctx.strokeText(text, x, y);
  ctx.fillStyle = colour;
  ctx.fillText(text, x, y);
}

/// Where a dimension stands on the canvas: its line, and the middle of its text.
export interface DimensionLine {
  p: Point;
  q: Point;
  text: Point;
  length: number; // px
  px: number; // of the font
}

const FIGURES = 10.5; // px
const CAPITAL = 0.72; // how much of a font's size its figures are high
const dimensionFont = ({ font }: PlanColours, px: number) => `500 ${px}px ${font}`;

export function dimensionLine(frame: PlanFrame, { a, b, offPx = 0, at = 0.5, row = 0, size }: Pick<SceneDimension, 'a' | 'b' | 'offPx' | 'at' | 'row' | 'size'>): DimensionLine | null {
  // A given size is the height of the figures in the plan, so the text grows with the scale: 180
  // mm at 0.05 is 180 / 0.72 * 0.05 = 12.5 px. Without one the font stays at 10.5 px.
  const px = size ? (size / CAPITAL) * frame.scale : FIGURES;
  const [p, q] = [frame.toScreen(a), frame.toScreen(b)];
  const length = Math.hypot(q[0] - p[0], q[1] - p[1]);
  // Also keeps the divisions by length, here and in the callers, away from zero.
  if (length < 1) return null;
  const [ux, uy] = [(q[0] - p[0]) / length, (q[1] - p[1]) / length];
  // Moves a point square to the line: for one that runs to the right, a positive offPx moves it up
  // the page.
  const shift = ([x, y]: Point): Point => [x + uy * offPx, y - ux * offPx];
  const [from, to] = [shift(p), shift(q)];
  // text reads from the left or from below, and stands above its line
  const up = readable(ux, uy);
  // Distance from the line to the middle of the text, with further rows stacked outwards. At 10.5
  // px, row 0 is about 8 px above and row 1 about 19.5; a negative row stands 8 px below.
  const off = row < 0 ? px * -0.76 : px * (0.76 + row * 1.1);
  const above: Point = [up[1] * off, -up[0] * off];
  return { p: from, q: to, text: [from[0] + (to[0] - from[0]) * at + above[0], from[1] + (to[1] - from[1]) * at + above[1]], length, px };
}

/**
 * Turns round a direction that points left or straight down the page, so (-1, 0) becomes (1, 0)
 * and (0, 1) becomes (0, -1). The tolerance keeps lines that are upright but for rounding from
 * flipping.
 */
const readable = (ux: number, uy: number): Point => (ux < -1e-6 || (Math.abs(ux) <= 1e-6 && uy > 0) ? [-ux, -uy] : [ux, uy]);

/// A dimension line with its ends ticked and its text above the line.
export function drawDimension(ctx: CanvasRenderingContext2D, frame: PlanFrame, dim: SceneDimension, colours: PlanColours, hot = false): void {
  const line = dimensionLine(frame, dim);
  if (!line) return;
  const { p, q, length, px } = line;
  const [ux, uy] = [(q[0] - p[0]) / length, (q[1] - p[1]) / length];
  const tick = px / 3;
  const { offPx = 0, pen } = dim;
  const ink = hot ? colours.action : penColour(colours, pen, colours.ink2);
  ctx.strokeStyle = ink;
  ctx.lineWidth = pen?.w || WIDTH.dim;
  ctx.setLineDash(penDash(pen));
  ctx.beginPath();
  for (const [x, y] of [p, q]) {
    if (offPx) {
      // Lines lead from the dimension back to what it measures. With offPx 20 on a level line,
      // each starts 4 px beyond the dimension line and ends 16 px on its other side, 4 px short of
      // the measured point.
      const by = Math.sign(offPx) * 4;
      ctx.moveTo(x + uy * by, y - ux * by);
      ctx.lineTo(x - uy * (offPx - by), y + ux * (offPx - by));
    }
    // The tick crosses the end at 45 degrees, reaching a third of the font size each way along and
    // across the line.
    ctx.moveTo(x - (ux + uy) * tick, y - (uy - ux) * tick);
    ctx.lineTo(x + (ux + uy) * tick, y + (uy - ux) * tick);
  }
  ctx.moveTo(...p);
  ctx.lineTo(...q);
  ctx.stroke();
  ctx.setLineDash([]);
  ctx.font = dimensionFont(colours, px);
  // Leaves the line without its text where the font is under 3 px, or where the text is wider than
  // the line and the dimension is neither moved off nor marked anno.
  if (px < 3 || (ctx.measureText(dim.text).width + 6 > length && !offPx && !dim.anno)) return;
  ctx.save();
  // The text is written round the point (0, 0), so the canvas is moved to its middle and turned;
  // restore() takes both back.
  ctx.translate(...line.text);
  const [rx, ry] = readable(ux, uy);
  ctx.rotate(Math.atan2(ry, rx));
  ctx.textAlign = 'center';
  ctx.textBaseline = 'middle';
  writeOver(ctx, dim.text, 0, 0, ink, colours);
  ctx.restore();
}
