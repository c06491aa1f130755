/// The background grid of the plan.

import type { Point } from '../../../base/plane';
import type { PlanFrame } from './frame';

export const FOOT = 304.8; // mm
const LEAST = 12; // px between two lines

/// The distance of the lines, or 0 where they would run together. Feet do so at every usual zoom, so every fifth or
/// tenth stands for them.
export function gridStep(unit: number, scale: number): number {
  const steps = unit === FOOT ? [1, 5, 10, 50, 100, 500] : [1];
  return (steps.find((count) => count * unit * scale >= LEAST) ?? 0) * unit;
}

/// Lines at every step of the plan's own axes.
export function drawGrid(ctx: CanvasRenderingContext2D, frame: PlanFrame, unit: number, colour: string): void {
  const step = gridStep(unit, frame.scale);
  if (!step) return;
  const view = frame.shown();
  const sharp = frame.turn % 90 === 0;
  const at = (p: Point): Point => {
    const [x, y] = frame.toScreen(p);
    return sharp ? [Math.floor(x) + 0.5, Math.floor(y) + 0.5] : [x, y];
  };
  const path = new Path2D();
  const line = (a: Point, b: Point) => {
    path.moveTo(...at(a));
    path.lineTo(...at(b));
  };
  for (let x = Math.floor(view.x0 / step) * step; x <= view.x1 + step; x += step) line([x, view.y0 - step], [x, view.y1 + step]);
  for (let y = Math.floor(view.y0 / step) * step; y <= view.y1 + step; y += step) line([view.x0 - step, y], [view.x1 + step, y]);
  ctx.strokeStyle = colour;
  ctx.globalAlpha = 0.5;
  ctx.lineWidth = 1;
  ctx.stroke(path);
  ctx.globalAlpha = 1;
}
