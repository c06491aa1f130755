/// Lines traced in a view's own millimetres, gathered as polylines on the paper. What the canvas draws with a path is
/// so drawn on paper by the same tracing functions.

import type { Point } from '../../../base/plane';
import type { PagePoint } from '../../../formats/pdf/draw-list';
import type { Tracer } from '../../plan/scene/scene';

/// How a view lies on the paper.
export interface Place {
  at(p: Point): PagePoint;
  k: number; // mm on paper for a millimetre of the view
}

const FLAT = 0.01; // mm on paper between an arc and its chords

export class Strokes implements Tracer {
  readonly lines: PagePoint[][] = [];

  constructor(private readonly place: Place) {}

  moveTo(x: number, y: number): void {
    this.lines.push([this.place.at([x, y])]);
  }

  lineTo(x: number, y: number): void {
    const line = this.lines.at(-1);
    if (line) line.push(this.place.at([x, y]));
    else this.moveTo(x, y);
  }

  closePath(): void {
    const line = this.lines.at(-1);
    if (line && line.length > 2) line.push(line[0]);
  }

  arc(x: number, y: number, r: number, a0: number, a1: number): void {
    const sweep = a1 - a0;
    const steps = Math.min(200, Math.max(2, Math.ceil(Math.abs(sweep) / (2 * Math.acos(Math.max(0, 1 - FLAT / Math.max(FLAT, r * this.place.k)))))));
    for (let i = 0; i <= steps; i++) {
      const angle = a0 + (sweep * i) / steps;
      this.lineTo(x + r * Math.cos(angle), y + r * Math.sin(angle));
    }
  }
}
