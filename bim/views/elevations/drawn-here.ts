/// How the notes and dimensions of an elevation or section are drawn, and where they can be picked.

import { along, distance, left, segmentDistance, sub, unit, type Point } from '../../../base/plane';
import type { DisplayUnit } from '../../core/units';
import type { PlanColours } from '../../plan/canvas/colours';
import type { PlanFrame } from '../../plan/canvas/frame';
import { drawDimension } from '../../plan/canvas/painter';
import { dimFmt } from '../../walls/dimension-text';
import type { ViewDim, ViewNote } from './view-notes';

const NOTE = 2.5; // mm on paper, of capitals
const CAPITAL = 0.72;
const LEADING = 1.35;
const LEAST = 9; // px

/// A dimension's line and the lines that lead to it. `off` counts in mm on paper.
export function lineOfDim({ a, b, off }: Pick<ViewDim, 'a' | 'b' | 'off'>, scale: number): { p: Point; q: Point; witnesses: [Point, Point][] } {
  const n = left(unit(sub(b, a)) ?? [1, 0]);
  const [p, q] = [along(a, n, off * scale), along(b, n, off * scale)];
  return { p, q, witnesses: [[a, p], [b, q]] };
}

export function drawDim(ctx: CanvasRenderingContext2D, frame: PlanFrame, colours: PlanColours, dim: Pick<ViewDim, 'a' | 'b' | 'off'>, scale: number, units: DisplayUnit, hot = false): void {
  const { p, q, witnesses } = lineOfDim(dim, scale);
  ctx.strokeStyle = hot ? colours.action : colours.ink3;
  ctx.lineWidth = 0.8;
  ctx.beginPath();
  for (const [from, to] of witnesses) {
    ctx.moveTo(...frame.toScreen(from));
    ctx.lineTo(...frame.toScreen(to));
  }
  ctx.stroke();
  drawDimension(ctx, frame, { key: '', a: p, b: q, text: dimFmt(distance(dim.a, dim.b), {}, units), anno: true }, colours, hot);
}

const sizeOf = (frame: PlanFrame, scale: number) => Math.max(LEAST, (NOTE / CAPITAL) * scale * frame.scale);

export function drawNote(ctx: CanvasRenderingContext2D, frame: PlanFrame, colours: PlanColours, { x, y, text }: ViewNote, scale: number, hot = false): void {
  const size = sizeOf(frame, scale);
  const [px, py] = frame.toScreen([x, y]);
  ctx.font = `400 ${size}px ${colours.font}`;
  ctx.textAlign = 'left';
  ctx.textBaseline = 'middle';
  ctx.lineWidth = 3;
  ctx.strokeStyle = colours.sheet;
  ctx.fillStyle = hot ? colours.action : colours.ink;
  text.split('\n').forEach((line, i) => {
    const top = py + i * size * LEADING;
    ctx.strokeText(line, px, top);
    ctx.fillText(line, px, top);
  });
}

/// Whether a point lies on a note or a dimension. Letters are taken as wide as they mostly are.
export function onNote(frame: PlanFrame, { x, y, text }: ViewNote, scale: number, p: Point): boolean {
  const size = sizeOf(frame, scale) / frame.scale;
  const lines = text.split('\n');
  const width = Math.max(...lines.map((line) => line.length)) * size * 0.55;
  return p[0] >= x - size / 2 && p[0] <= x + width && p[1] <= y + size && p[1] >= y - size * LEADING * (lines.length - 0.25);
}

export function onDim(dim: ViewDim, scale: number, p: Point, reach: number): boolean {
  const { p: from, q } = lineOfDim(dim, scale);
  return segmentDistance(p, from, q) <= reach;
}
