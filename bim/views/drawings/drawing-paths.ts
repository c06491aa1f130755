/// A projected view as the canvas draws it: cut faces heavy with a hatch, outlines in ink, everything in a few paths that
/// are made once. A selected element is tinted by its visible lines and its cut face. What the view pales, gives a pen
/// of its own or has drawn by hand comes in paths of its own.

import { polygonArea, type Point } from '../../../base/plane';
import { penColour, penDash, type PlanColours } from '../../plan/canvas/colours';
import type { PlanFrame } from '../../plan/canvas/frame';
import type { ScenePen, Tracer } from '../../plan/scene/scene';
import type { DrawingLook, DrawnView } from '../looks/drawn';
import { isGround, type CutFace } from './project-view';

const WIDTH = { cut: 1.8, line: 0.9, fine: 0.6 }; // px
const HATCH = 5; // px
const RULED = [{ wMul: 1, alpha: 1 }];

/// The building's fabric is hatched where it is cut; doors, windows and furniture are not.
const FABRIC = /^Ifc(Wall|Column|Slab|Footing|Pile|Beam|Roof|Ramp|Stair|Chimney|BuildingElementP|Covering)/;
const INSERTS = /^Ifc(Door|Window|CurtainWall|Railing|Plate|Member)/;

/// Lines that look alike: what stands in and round the building, its doors, windows and railings, its fabric. Those that
/// come later lie over the others.
const KINDS = {
  faded: { ink: 'faint', width: WIDTH.fine },
  fine: { ink: 'ink3', width: WIDTH.fine },
  inserts: { ink: 'ink2', width: WIDTH.fine },
  lines: { ink: 'ink', width: WIDTH.line },
} as const;
type Kind = keyof typeof KINDS;

interface Lines {
  kind: Kind;
  pen: ScenePen | null;
  strokes: Strokes;
}

interface Cut {
  key: number;
  fabric: boolean;
  faded: boolean;
  goes: boolean;
  pen: ScenePen | null;
  area: Path2D;
  outline: Strokes | null; // of what is drawn by hand
}

export class DrawingPaths {
  private readonly groups = new Map<string, Lines>();
  private readonly cuts: Cut[];
  private readonly own = new Map<number, Path2D>(); // an element's lines
  private readonly ox: number;
  private readonly oy: number;
  private readonly look: DrawingLook;

  constructor(
    private readonly view: DrawnView,
    classOf: (key: number) => string,
    private readonly layers: boolean, // also the lines between the layers of what is cut
  ) {
    this.look = view.look ?? {};
    // paths are kept in single precision, so they begin at the drawing
    [this.ox, this.oy] = [Math.round(view.bounds?.x0 ?? 0), Math.round(view.bounds?.y0 ?? 0)];
    for (const kind of Object.keys(KINDS) as Kind[]) this.group(kind, null);
    for (const [x0, y0, x1, y1] of view.fadedLines ?? []) this.add(this.group('faded', null).tracers, x0, y0, x1, y1);
    for (const [x0, y0, x1, y1, key] of view.lines) {
      const cls = classOf(key);
      const kind = FABRIC.test(cls) ? 'lines' : INSERTS.test(cls) ? 'inserts' : 'fine';
      this.add(this.group(kind, this.look.penOf?.(key) ?? null).tracers, x0, y0, x1, y1);
    }
    this.cuts = [...(view.fadedCuts ?? []), ...view.cuts].map((face) => ({
      key: face.key,
      fabric: FABRIC.test(face.cls) || isGround(face),
      faded: 'faded' in face,
      goes: this.look.goes?.(face.key) ?? false,
      pen: this.look.penOf?.(face.key, true) ?? null,
      area: this.loops(face.loops, new Path2D()),
      outline: this.outlineOf(face),
    }));
  }

  private group(kind: Kind, pen: ScenePen | null): Strokes {
    const name = pen ? `${kind} ${pen.w} ${pen.dash} ${pen.color}` : kind;
    let found = this.groups.get(name);
    if (!found) this.groups.set(name, (found = { kind, pen, strokes: new Strokes(this.look.hand, this.ox, this.oy) }));
    return found.strokes;
  }

  private add(tracers: readonly Tracer[], x0: number, y0: number, x1: number, y1: number): void {
    for (const path of tracers) {
      path.moveTo(x0 - this.ox, y0 - this.oy);
      path.lineTo(x1 - this.ox, y1 - this.oy);
    }
  }

  private loops<P extends Tracer>(loops: readonly (readonly Point[])[], path: P): P {
    for (const loop of loops) {
      loop.forEach(([x, y], i) => (i ? path.lineTo(x - this.ox, y - this.oy) : path.moveTo(x - this.ox, y - this.oy)));
      path.closePath();
    }
    return path;
  }

  /// A hand draws one line round all layers of a face, and round each of its holes.
  private outlineOf({ loops }: CutFace): Strokes | null {
    const { hand } = this.look;
    if (!hand) return null;
    const holes = loops.filter((loop) => polygonArea(loop) < 0);
    const round = [...hand.outline(loops.filter((loop) => !holes.includes(loop))), ...holes];
    const strokes = new Strokes(hand, this.ox, this.oy);
    for (const path of strokes.tracers) this.loops(round, path);
    return strokes;
  }

  draw(ctx: CanvasRenderingContext2D, frame: PlanFrame, colours: PlanColours, selection: ReadonlySet<number>, hovered: number | null): void {
    const px = 1 / frame.scale;
    const [x, y] = frame.toScreen([this.ox, this.oy]);
    ctx.save();
    ctx.transform(frame.scale, 0, 0, -frame.scale, x, y);
    ctx.lineJoin = 'round';
    ctx.lineCap = 'round';
    const stroke = (path: Path2D, colour: string, width: number) => {
      ctx.strokeStyle = colour;
      ctx.lineWidth = width * px;
      ctx.stroke(path);
    };
    const strokeAll = ({ paths }: Strokes, colour: string, width: number) => {
      for (const [pass, path] of paths.entries()) {
        const { wMul, alpha } = (this.look.hand?.passes ?? RULED)[pass];
        ctx.globalAlpha = alpha;
        stroke(path, colour, width * wMul);
      }
      ctx.globalAlpha = 1;
    };
    const order = Object.keys(KINDS);
    for (const { kind, pen, strokes } of [...this.groups.values()].sort((a, b) => order.indexOf(a.kind) - order.indexOf(b.kind))) {
      const { ink, width } = KINDS[kind];
      ctx.setLineDash(penDash(pen ?? undefined, px));
      strokeAll(strokes, penColour(colours, pen ?? undefined, colours[ink]), pen?.w || width);
    }
    const hatch = hatchOf(ctx, colours.hatch);
    hatch?.setTransform(new DOMMatrix([px, 0, 0, -px, 0, 0]));
    for (const { area, fabric, faded, goes, pen, outline } of this.cuts) {
      const ink = faded ? colours.faint : penColour(colours, pen ?? undefined, colours.ink);
      const width = pen?.w || (fabric ? WIDTH.cut : WIDTH.line);
      const dash = faded ? [] : penDash(pen ?? undefined, px);
      ctx.setLineDash(dash);
      if (!outline) stroke(area, ink, width * 2);
      ctx.fillStyle = goes ? colours.sheet : colours.cutFill;
      ctx.fill(area, 'evenodd');
      if (fabric && hatch && !faded && !goes) {
        ctx.fillStyle = hatch;
        ctx.fill(area, 'evenodd');
      }
      ctx.setLineDash([]);
      if (this.layers && !goes) stroke(area, faded ? colours.faint : colours.ink3, WIDTH.fine);
      ctx.setLineDash(dash);
      if (outline) strokeAll(outline, ink, width);
    }
    ctx.setLineDash([]);
    const tint = (key: number, soft: boolean) => {
      ctx.globalAlpha = soft ? 0.6 : 1;
      ctx.fillStyle = colours.actionSoft;
      for (const cut of this.cuts) if (cut.key === key) ctx.fill(cut.area, 'evenodd');
      stroke(this.linesOf(key), colours.action, soft ? 1.2 : 1.8);
      for (const cut of this.cuts) if (cut.key === key) stroke(cut.area, colours.action, soft ? 1.2 : 1.8);
      ctx.globalAlpha = 1;
    };
    if (hovered !== null && !selection.has(hovered)) tint(hovered, true);
    for (const key of selection) tint(key, false);
    ctx.restore();
  }

  private linesOf(key: number): Path2D {
    let path = this.own.get(key);
    if (!path) {
      path = new Path2D();
      for (const [x0, y0, x1, y1, own] of [...this.view.lines, ...(this.view.fadedLines ?? [])]) if (own === key) this.add([path], x0, y0, x1, y1);
      this.own.set(key, path);
    }
    return path;
  }
}

/// One path for ruled lines, or one for each time that the hand goes over them.
class Strokes {
  readonly paths: readonly Path2D[];
  readonly tracers: readonly Tracer[];

  constructor(hand: DrawingLook['hand'], ox: number, oy: number) {
    this.paths = (hand?.passes ?? RULED).map(() => new Path2D());
    this.tracers = hand ? this.paths.map((path, pass) => hand.tracer(path, pass, ox, oy)) : this.paths;
  }
}

const hatches = new Map<string, CanvasPattern | null>();

function hatchOf(ctx: CanvasRenderingContext2D, colour: string): CanvasPattern | null {
  const known = hatches.get(colour);
  if (known !== undefined) return known;
  const tile = new OffscreenCanvas(HATCH, HATCH);
  const pen = tile.getContext('2d');
  if (pen) {
    pen.strokeStyle = colour;
    pen.lineWidth = 0.75;
    pen.beginPath();
    for (const shift of [-HATCH, 0, HATCH]) {
      pen.moveTo(shift - 1, HATCH + 1);
      pen.lineTo(shift + HATCH + 1, -1);
    }
    pen.stroke();
  }
  const made = ctx.createPattern(tile, 'repeat');
  hatches.set(colour, made);
  return made;
}
