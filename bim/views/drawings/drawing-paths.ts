/// A projected view as the canvas draws it: cut faces heavy with a hatch, outlines in ink, everything in a few paths that
/// are made once. A selected element is tinted by its visible lines and its cut face.

import type { PlanColours } from '../../plan/canvas/colours';
import type { PlanFrame } from '../../plan/canvas/frame';
import type { LoadedModel } from '../../model/types';
import type { CutFace, ProjectedView } from './project-view';

const WIDTH = { cut: 1.8, line: 0.9, fine: 0.6 }; // px
const HATCH = 5; // px
/// The building's fabric is hatched where it is cut; doors, windows and furniture are not.
const FABRIC = /^Ifc(Wall|Column|Slab|Footing|Pile|Beam|Roof|Ramp|Stair|Chimney|BuildingElementP|Covering)/;
const INSERTS = /^Ifc(Door|Window|CurtainWall|Railing|Plate|Member)/;

export class DrawingPaths {
  private readonly lines = new Path2D(); // of the building's fabric
  private readonly inserts = new Path2D(); // of doors, windows and railings
  private readonly fine = new Path2D(); // of what stands in and round it
  private readonly cuts: { path: Path2D; fabric: boolean; key: number }[];
  private readonly own = new Map<number, Path2D>(); // an element's lines
  private readonly ox: number;
  private readonly oy: number;

  constructor(
    private readonly view: ProjectedView,
    { classOf, keyBase }: Pick<LoadedModel, 'classOf' | 'keyBase'>,
    private readonly layers: boolean, // also the lines between the layers of what is cut
  ) {
    // paths are kept in single precision, so they begin at the drawing
    [this.ox, this.oy] = [Math.round(view.bounds?.x0 ?? 0), Math.round(view.bounds?.y0 ?? 0)];
    for (const [x0, y0, x1, y1, key] of view.lines) {
      const cls = classOf.get(key - keyBase) ?? '';
      this.add(FABRIC.test(cls) ? this.lines : INSERTS.test(cls) ? this.inserts : this.fine, x0, y0, x1, y1);
    }
    this.cuts = view.cuts.map((face) => ({ path: this.loops(face), fabric: FABRIC.test(face.cls), key: face.key }));
  }

  private add(path: Path2D, x0: number, y0: number, x1: number, y1: number): void {
    path.moveTo(x0 - this.ox, y0 - this.oy);
    path.lineTo(x1 - this.ox, y1 - this.oy);
  }

  private loops({ loops }: CutFace): Path2D {
    const path = new Path2D();
    for (const loop of loops) {
      loop.forEach(([x, y], i) => (i ? path.lineTo(x - this.ox, y - this.oy) : path.moveTo(x - this.ox, y - this.oy)));
      path.closePath();
    }
    return path;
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
    stroke(this.fine, colours.ink3, WIDTH.fine);
    stroke(this.inserts, colours.ink2, WIDTH.fine);
    stroke(this.lines, colours.ink, WIDTH.line);
    const hatch = hatchOf(ctx, colours.hatch);
    hatch?.setTransform(new DOMMatrix([px, 0, 0, -px, 0, 0]));
    for (const { path, fabric } of this.cuts) {
      stroke(path, colours.ink, (fabric ? WIDTH.cut : WIDTH.line) * 2);
      ctx.fillStyle = colours.cutFill;
      ctx.fill(path, 'evenodd');
      if (fabric && hatch) {
        ctx.fillStyle = hatch;
        ctx.fill(path, 'evenodd');
      }
      if (this.layers) stroke(path, colours.ink3, WIDTH.fine);
    }
    const tint = (key: number, soft: boolean) => {
      ctx.globalAlpha = soft ? 0.6 : 1;
      ctx.fillStyle = colours.actionSoft;
      for (const cut of this.cuts) if (cut.key === key) ctx.fill(cut.path, 'evenodd');
      stroke(this.linesOf(key), colours.action, soft ? 1.2 : 1.8);
      for (const cut of this.cuts) if (cut.key === key) stroke(cut.path, colours.action, soft ? 1.2 : 1.8);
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
      for (const [x0, y0, x1, y1, own] of this.view.lines) if (own === key) this.add(path, x0, y0, x1, y1);
      this.own.set(key, path);
    }
    return path;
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
