/// Where pictures lie. A picture position (u, v) counts pixels from the top-left corner of the top-left pixel, u to the
/// right and v downwards. A geotransform takes it into the picture's coordinate system; a warp plan takes a whole
/// picture into another system in a few straight pieces, so that nothing is converted pixel by pixel.

import { refuse } from '../../../base/refusal';
import type { Point } from '../../../base/plane';
import type { Box4 } from './addresses';

/// x = x0 + a1·u + a2·v, y = y0 + a4·u + a5·v.
export type Geotransform = readonly [x0: number, a1: number, a2: number, y0: number, a4: number, a5: number];

/// Sends (u, v) to (a·u + c·v + e, b·u + d·v + f), in the order that a canvas takes.
export type Affine = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

export interface ViewBox {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

/// Takes a point into another system; null or a thrown error where it can't.
export type Convert = (x: number, y: number) => readonly [number, number] | null;

export const pixelToSystem = ([x0, a1, a2, y0, a4, a5]: Geotransform, u: number, v: number): Point => [x0 + a1 * u + a2 * v, y0 + a4 * u + a5 * v];

const converted = (convert: Convert, x: number, y: number): Point | null => {
  try {
    const found = convert(x, y);
    return found && Number.isFinite(found[0]) && Number.isFinite(found[1]) ? [found[0], found[1]] : null;
  } catch {
    return null; // a place that the other system doesn't have
  }
};

export function boxAround(points: readonly (Point | null)[]): Box4 | null {
  const box = [Infinity, Infinity, -Infinity, -Infinity] as [number, number, number, number];
  for (const point of points) {
    if (!point) continue;
    box[0] = Math.min(box[0], point[0]);
    box[1] = Math.min(box[1], point[1]);
    box[2] = Math.max(box[2], point[0]);
    box[3] = Math.max(box[3], point[1]);
  }
  return box[0] <= box[2] ? box : null;
}

/// The box round a view in another system. Its edges may be bent there, so each is followed in steps.
export function viewSourceBox({ minX, minY, maxX, maxY }: ViewBox, convert: Convert, steps = 8): Box4 | null {
  const points: (Point | null)[] = [];
  for (let i = 0; i <= steps; i++) {
    const [x, y] = [minX + ((maxX - minX) * i) / steps, minY + ((maxY - minY) * i) / steps];
    for (const [px, py] of [[x, minY], [x, maxY], [minX, y], [maxX, y]]) points.push(converted(convert, px, py));
  }
  return boxAround(points);
}

/// A part of a picture, and the map that carries it.
export interface WarpPiece {
  u: number;
  v: number;
  w: number;
  h: number;
  m: Affine;
}

/// Cuts a picture into pieces that each lie within `tol` of where they belong. What can't be converted is left out.
export function planWarp(toProject: Convert, width: number, height: number, { tol, maxDepth }: { tol: number; maxDepth: number }): WarpPiece[] {
  const pieces: WarpPiece[] = [];
  const cut = (u: number, v: number, w: number, h: number, depth: number) => {
    const at = (s: number, t: number) => converted(toProject, u + w * s, v + h * t);
    const corners = [at(0, 0), at(1, 0), at(0, 1), at(1, 1)];
    const m = corners.every((corner) => corner) ? middleMap(u, v, w, h, corners as Point[]) : null;
    const lies = (s: number, t: number) => {
      const real = at(s, t);
      const [x, y] = [u + w * s, v + h * t];
      return !!real && !!m && Math.hypot(m[0] * x + m[2] * y + m[4] - real[0], m[1] * x + m[3] * y + m[5] - real[1]) <= tol;
    };
    if (m && (depth >= maxDepth || ([[0, 0], [1, 0], [0, 1], [1, 1], [0.5, 0.5], [0.5, 0], [0, 0.5]] as const).every(([s, t]) => lies(s, t)))) return void pieces.push({ u, v, w, h, m });
    if (depth >= maxDepth) return;
    for (const [s, t] of [[0, 0], [1, 0], [0, 1], [1, 1]]) cut(u + (w / 2) * s, v + (h / 2) * t, w / 2, h / 2, depth + 1);
  };
  cut(0, 0, width, height, 0);
  return pieces;
}

/// The map that misses the four corners of a piece by the same little.
function middleMap(u: number, v: number, w: number, h: number, [p, q, r, s]: Point[]): Affine {
  const [a, b] = [0, 1].map((axis) => (q[axis] - p[axis] + s[axis] - r[axis]) / (2 * w));
  const [c, d] = [0, 1].map((axis) => (r[axis] - p[axis] + s[axis] - q[axis]) / (2 * h));
  const [x, y] = [0, 1].map((axis) => (p[axis] + q[axis] + r[axis] + s[axis]) / 4);
  return [a, b, c, d, x - a * (u + w / 2) - c * (v + h / 2), y - b * (u + w / 2) - d * (v + h / 2)];
}

// World files

/// The six numbers beside a picture: they place the centre of its first pixel, which here becomes that pixel's corner.
export function parseWorldFile(text: string): Geotransform {
  if (text.length > 10_000) refuse('basemap.world.long');
  const numbers = text.trim().split(/\s+/).map(Number);
  if (numbers.length !== 6 || !numbers.every(Number.isFinite)) refuse('basemap.world.six');
  const [a, d, b, e, c, f] = numbers;
  if (Math.abs(a * e - b * d) < 1e-30) refuse('basemap.world.zero');
  return [c - a / 2 - b / 2, a, b, f - d / 2 - e / 2, d, e];
}

/// What the world file of a picture may be called, in lower case.
export function worldFileFor(name: string): string[] {
  const dot = name.lastIndexOf('.');
  if (dot < 0) return [];
  const [whole, stem, ending] = [name, name.slice(0, dot), name.slice(dot + 1)].map((part) => part.toLowerCase());
  const short = ending.length >= 3 ? `${ending[0]}${ending.at(-1)}w` : `${ending}w`;
  return [`${stem}.${short}`, `${stem}.${ending}w`, `${stem}.wld`, `${whole}.wld`, `${whole}.aux.wld`];
}
