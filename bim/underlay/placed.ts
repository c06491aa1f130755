/// Where the pixels of a picture lie in plan.

import type { Point } from '../../base/plane';

/// What of a picture's record says where it lies.
export interface Placed {
  w: number; // pixels
  h: number;
  x: number; // of its middle, mm
  y: number;
  mmPerPx: number;
  angle: number; // degrees
}

export type Matrix = readonly [number, number, number, number, number, number];

export const six = (value: number) => Math.round(value * 1e6) / 1e6 || 0;

/// From pixels, counted from the upper left corner, to the plan: x = m0·u + m2·v + m4, y = m1·u + m3·v + m5.
export function matrix({ w, h, x, y, mmPerPx: k, angle }: Placed): Matrix {
  const [c, s] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)];
  const [hw, hh] = [w / 2, h / 2];
  return [k * c, k * s, k * s, -k * c, x + k * (-hw * c - hh * s), y + k * (-hw * s + hh * c)].map(six) as unknown as Matrix;
}

export const toPlan = ([a, b, c, d, e, f]: Matrix, [u, v]: readonly [number, number]): Point => [a * u + c * v + e, b * u + d * v + f];

/// From the plan back to pixels.
export function toPicture([a, b, c, d, e, f]: Matrix, [x, y]: Point): Point {
  const det = a * d - b * c;
  const [u, v] = [x - e, y - f];
  return [(d * u - c * v) / det, (a * v - b * u) / det];
}
