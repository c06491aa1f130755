/// A hand for the canvas: it takes the lines that would be ruled and draws them as `hand-lines.ts` has it.

import type { Point } from '../../../base/plane';
import type { SceneHand, Tracer } from '../../plan/scene/scene';
import { wallPlanEdges } from '../../walls/graphics/plan-graphics';
import type { Hand } from '../records/hands';
import { HAND_KEYS, handArcStrokes, handPath, passesOf, passLook } from './hand-lines';

const FITTED = 100; // the scale 1 : 100 stands for a view that has none

/// Nothing for a hand that draws as a ruler does.
export function sceneHand(hand: Hand, scale: number): SceneHand | undefined {
  if (!HAND_KEYS.includes(hand.hand) || !hand.strength) return undefined;
  const paper = 1 / (scale || FITTED);
  return {
    name: `${hand.hand} ${hand.strength} ${paper}`,
    passes: Array.from({ length: passesOf(hand.hand) }, (_, pass) => passLook(hand.hand, pass)),
    tracer: (path, pass, ox, oy) => new HandTracer(path, hand, paper, pass, ox, oy),
    outline: (polygons) => wallPlanEdges([{ pieces: polygons }]),
  };
}

class HandTracer implements Tracer {
  private start: Point = [0, 0];
  private at: Point = [0, 0];

  constructor(
    private readonly path: Path2D,
    private readonly hand: Hand,
    private readonly paper: number,
    private readonly pass: number,
    private readonly ox: number,
    private readonly oy: number,
  ) {}

  moveTo(x: number, y: number): void {
    this.start = this.at = [x, y];
  }

  lineTo(x: number, y: number): void {
    const { at: [fx, fy], ox, oy, paper, hand } = this;
    this.at = [x, y];
    // a line wavers by where it is in the plan, not by where the canvas has its origin
    this.draw(handPath([fx + ox, fy + oy, x + ox, y + oy], hand.hand, hand.strength, { paper })[this.pass]);
  }

  closePath(): void {
    if (this.at[0] !== this.start[0] || this.at[1] !== this.start[1]) this.lineTo(...this.start);
  }

  arc(x: number, y: number, r: number, a0: number, a1: number): void {
    const { ox, oy, paper, pass } = this;
    for (const stroke of handArcStrokes([{ c: [x + ox, y + oy], r, a0, a1 }], this.hand, { paper })) if (stroke.pass === pass) this.draw(stroke.pts);
    this.at = [x + r * Math.cos(a1), y + r * Math.sin(a1)];
  }

  /// A ruled line has no second stroke.
  private draw(points: readonly Point[] | undefined): void {
    points?.forEach(([x, y], i) => (i ? this.path.lineTo(x - this.ox, y - this.oy) : this.path.moveTo(x - this.ox, y - this.oy)));
  }
}
