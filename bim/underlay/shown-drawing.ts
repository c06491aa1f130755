/// A drawing as it is painted under the plan, and as the pointer catches it.

import { penOf, type PackedDrawing } from './drawings';
import type { Matrix } from './placed';

/// A stretch of a group's lines, so that those out of sight can be left out.
interface Stretch {
  path: Path2D;
  box: readonly [x0: number, y0: number, x1: number, y1: number];
}

export interface ShownDrawing {
  drawing: PackedDrawing;
  stretches: Stretch[][]; // by group
}

const LINES = 4000; // of a stretch

export function showDrawing(drawing: PackedDrawing): ShownDrawing {
  const stretches = drawing.layers.map(({ segs }) => {
    const made: Stretch[] = [];
    for (let from = 0; from < segs.length; from += LINES * 4) {
      const path = new Path2D();
      let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
      let [x, y] = [NaN, NaN];
      for (let i = from; i < Math.min(segs.length, from + LINES * 4); i += 4) {
        if (segs[i] !== x || segs[i + 1] !== y) path.moveTo(segs[i], segs[i + 1]);
        path.lineTo((x = segs[i + 2]), (y = segs[i + 3]));
        x0 = Math.min(x0, segs[i], x);
        x1 = Math.max(x1, segs[i], x);
        y0 = Math.min(y0, segs[i + 1], y);
        y1 = Math.max(y1, segs[i + 1], y);
      }
      made.push({ path, box: [x0, y0, x1, y1] });
    }
    return made;
  });
  return { drawing, stretches };
}

const SMALLEST = 4; // px of a text that can be read

/// Paints in pixels of the drawing; `scale` says how large one is on the page, `sight` what of them is to be seen.
export function paintDrawing(ctx: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D, { drawing, stretches }: ShownDrawing, { scale, sight: [sx0, sy0, sx1, sy1], off, dark }: { scale: number; sight: Stretch['box']; off: readonly string[]; dark: boolean }): void {
  ctx.lineCap = 'round';
  drawing.layers.forEach(({ key, color, pen }, i) => {
    if (off.includes(key)) return;
    const { width, dashed } = penOf(pen);
    ctx.strokeStyle = dark ? onDark(color) : color;
    ctx.lineWidth = Math.max(width, 0.8 / scale);
    ctx.setLineDash(dashed ? [6 / scale, 4 / scale] : []);
    for (const { path, box: [x0, y0, x1, y1] } of stretches[i]) if (x0 <= sx1 && x1 >= sx0 && y0 <= sy1 && y1 >= sy0) ctx.stroke(path);
  });
  ctx.setLineDash([]);
  ctx.fillStyle = dark ? '#cccccc' : '#333333';
  for (const { s, x, y, h, w, rot } of drawing.texts) {
    if (h * scale < SMALLEST || x > sx1 + w || x < sx0 - w || y > sy1 + w || y < sy0 - w) continue;
    ctx.save();
    ctx.translate(x, y);
    ctx.rotate(-rot);
    ctx.font = `${h}px sans-serif`;
    ctx.fillText(s, 0, 0, w || undefined);
    ctx.restore();
  }
}

/// Dark lines would not show on a dark sheet.
export function onDark(color: string): string {
  const channels = [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16));
  if (channels.some((each) => !(each < 128))) return color;
  return `#${channels.map((each) => (255 - each).toString(16).padStart(2, '0')).join('')}`;
}

/// The lines that are switched on, as one flat list in plan.
export function linesInPlan({ layers }: Pick<PackedDrawing, 'layers'>, [a, b, c, d, e, f]: Matrix, off: readonly string[] = []): number[] {
  const lines: number[] = [];
  for (const { key, segs } of layers) {
    if (off.includes(key)) continue;
    for (let i = 0; i < segs.length; i += 2) lines.push(a * segs[i] + c * segs[i + 1] + e, b * segs[i] + d * segs[i + 1] + f);
  }
  return lines;
}
