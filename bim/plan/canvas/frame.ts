/// How the plan lies on the page. Plan points are turned by the view's turn into page axes, and those are
/// scaled to pixels with y upwards. Sizes are page pixels; the device's own pixels matter only to the canvas.

import { boxOf, turned, type Box, type Point } from '../../../base/plane';

const EMPTY: Box = { x0: -2000, y0: -2000, x1: 10_000, y1: 10_000 }; // mm, when there is nothing to fit
const MARGIN = 60; // px, both sides together
const LEAST_SCALE = 0.0005; // px per mm
const MOST_SCALE = 20;

export class PlanFrame {
  w = 0;
  h2 = 0;
  scale = 0.05; // page pixels per millimetre
  cx = 4000; // what lies in the middle of the canvas, page axes
  cy = 4000;
  turn = 0; // degrees

  fitted = false;
  userMoved = false;
  fitNext = false;
  leastBox = 1000; // mm; less is never fitted to the whole canvas
  drawing = false; // the place of the next click must not move away under the pointer

  padTop = 0;
  padBottom = 0;
  padLeft = 0;
  barBox: { w: number; h: number } | null = null; // covered at the top left corner
  barBoxFn: (() => { w: number; h: number } | null) | null = null;

  private get angle(): number {
    return (this.turn * Math.PI) / 180;
  }

  /// A plan point in page axes, and back.
  toPage = (p: Point): Point => (this.turn ? turned(p, this.angle) : p);
  fromPage = (p: Point): Point => (this.turn ? turned(p, -this.angle) : p);

  pageToScreen = ([x, y]: Point): Point => [this.w / 2 + (x - this.cx) * this.scale, this.h2 / 2 - (y - this.cy) * this.scale];
  pageFromCanvas = (x: number, y: number): Point => [this.cx + (x - this.w / 2) / this.scale, this.cy - (y - this.h2 / 2) / this.scale];
  toScreen = (p: Point): Point => this.pageToScreen(this.toPage(p));
  fromCanvas = (x: number, y: number): Point => this.fromPage(this.pageFromCanvas(x, y));
  pxToMm = (px: number): number => px / this.scale;

  /// The part of the plan that shows, in plan axes.
  shown(): Box {
    return boxOf([this.fromCanvas(0, 0), this.fromCanvas(this.w, 0), this.fromCanvas(this.w, this.h2), this.fromCanvas(0, this.h2)]);
  }

  /// A plan box in page axes.
  pageBox({ x0, y0, x1, y1 }: Box): Box {
    return this.turn ? boxOf(([[x0, y0], [x1, y0], [x1, y1], [x0, y1]] as Point[]).map(this.toPage)) : { x0, y0, x1, y1 };
  }

  /// Brings a box in page axes into the middle of what no bar covers.
  fitTo(box: Box | null): void {
    if (!this.w) return;
    const { x0, y0, x1, y1 } = box ?? EMPTY;
    const free = { w: this.w - MARGIN - this.padLeft, h: this.h2 - MARGIN - this.padTop - this.padBottom };
    const scale = Math.min(free.w / Math.max(this.leastBox, x1 - x0), free.h / Math.max(this.leastBox, y1 - y0));
    this.scale = scale > 0 ? scale : 0.05;
    this.cx = (x0 + x1) / 2 - this.padLeft / 2 / this.scale;
    this.cy = (y0 + y1) / 2 + (this.padTop - this.padBottom) / 2 / this.scale;
    this.fitted = true;
    this.userMoved = false;
  }

  /// Whether a part of a box in page axes lies outside what shows, or under the bar.
  outside(box: Box | null, margin = 16): boolean {
    if (!box || !this.w) return false;
    const [left, top] = this.pageToScreen([box.x0, box.y1]);
    const [right, bottom] = this.pageToScreen([box.x1, box.y0]);
    if (left < margin || top < margin + this.padTop - 12 || right > this.w - margin || bottom > this.h2 - margin) return true;
    const bar = this.barBoxFn?.() ?? this.barBox;
    return !!bar && left < bar.w && top < bar.h;
  }

  pan(dx: number, dy: number): void {
    this.cx -= dx / this.scale;
    this.cy += dy / this.scale;
    this.userMoved = true;
  }

  /// Zooms, while the page point that was at `from` comes to lie at `to`.
  zoom(scale: number, from: Point, to: Point = from): void {
    const [x, y] = this.pageFromCanvas(...from);
    this.hold([x, y], scale, to);
  }

  /// Shows a page point at a place of the canvas, at a scale.
  hold([x, y]: Point, scale: number, [px, py]: Point): void {
    this.scale = Math.min(MOST_SCALE, Math.max(LEAST_SCALE, scale));
    this.cx = x - (px - this.w / 2) / this.scale;
    this.cy = y + (py - this.h2 / 2) / this.scale;
    this.userMoved = true;
  }
}
