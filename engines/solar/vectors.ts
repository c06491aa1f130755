/// Points and vectors in the plane and in space.

export type Point = [x: number, y: number];
/**
 * Read-only, unlike Point, so the functions below build a new vector and leave their arguments
 * alone.
 */
export type Vector = readonly [x: number, y: number, z: number];

export const add = (p: Vector, q: Vector): Vector => [p[0] + q[0], p[1] + q[1], p[2] + q[2]];
export const sub = (p: Vector, q: Vector): Vector => [p[0] - q[0], p[1] - q[1], p[2] - q[2]];
export const mul = (p: Vector, k: number): Vector => [p[0] * k, p[1] * k, p[2] * k];
export const dot = (p: Vector, q: Vector): number => p[0] * q[0] + p[1] * q[1] + p[2] * q[2];
/**
 * Right-handed: [1, 0, 0] and [0, 1, 0] make [0, 0, 1].
 */
export const cross = (p: Vector, q: Vector): Vector => [p[1] * q[2] - p[2] * q[1], p[2] * q[0] - p[0] * q[2], p[0] * q[1] - p[1] * q[0]];

/// Null for a vector without length.
export function unit(p: Vector): Vector | null {
  const length = Math.hypot(...p);
  return length > 0 ? mul(p, 1 / length) : null;
}

export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export function boxOf(points: readonly Point[]): Box {
  // Starts inside out, so the first point sets both bounds. An empty list returns it so, with x0
  // above x1.
  const box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  for (const [x, y] of points) {
    box.x0 = Math.min(box.x0, x);
    box.y0 = Math.min(box.y0, y);
    box.x1 = Math.max(box.x1, x);
    box.y1 = Math.max(box.y1, y);
  }
  return box;
}

export function areaOf(polygon: readonly Point[]): number {
  let twice = 0;
  // A fan of triangles from the first corner. Their doubled areas keep their signs, so a dent
  // takes away what the fan counted too much; fewer than three points give 0.
  for (let i = 1; i + 1 < polygon.length; i++) {
    const [o, p, q] = [polygon[0], polygon[i], polygon[i + 1]];
    twice += (p[0] - o[0]) * (q[1] - o[1]) - (q[0] - o[0]) * (p[1] - o[1]);
  }
  return Math.abs(twice) / 2;
}

/// The part of a polygon in a box.
export function clipped(polygon: readonly Point[], { x0, y0, x1, y1 }: Box): Point[] {
  let kept = [...polygon];
  for (const [axis, limit, sign] of [[0, x0, 1], [0, x1, -1], [1, y0, 1], [1, y1, -1]] as const) {
    // Each side cuts the outline that the last one left. `kept` changes only after flatMap is
    // through, so a corner still sees its old neighbour.
    kept = kept.flatMap((p, i) => {
      const q = kept[(i + 1) % kept.length];
      const [a, b] = [sign * (p[axis] - limit), sign * (q[axis] - limit)];
      const own: Point[] = a >= 0 ? [p] : [];
      // a and b are distances to the limit, positive inside: 1 and −3 put the crossing a quarter
      // of the way along. A corner on the limit gives a product of 0 and isn't doubled.
      if (a * b < 0) own.push([p[0] + ((q[0] - p[0]) * a) / (a - b), p[1] + ((q[1] - p[1]) * a) / (a - b)]);
      return own;
    });
  }
  return kept;
}
