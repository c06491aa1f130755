/// Simple furniture made of upright parts: each an outline in plan that stands between two heights, perhaps with a
/// hole, as a bath has. The same outlines, seen from above, are the item's plan symbol.

import type { Point } from '../../base/plane';
import type { LibraryItem, MeshBody, PlanEntity } from '../write/library-item';

export interface Part {
  outline: readonly Point[]; // convex, anticlockwise
  hole?: readonly Point[]; // within the outline, with as many corners
  z: number; // mm, of its foot
  h: number;
  under?: boolean; // hidden from above, as a table's legs are
  colour?: string; // another than the piece's own
}

const CORNER = 4; // steps round a corner

/// A rectangle whose corners may be rounded. It lies between two distances from the item's back.
export function rect(x0: number, x1: number, back: number, front: number, r = 0): Point[] {
  const radius = Math.min(r, (x1 - x0) / 2, (front - back) / 2);
  if (!(radius > 0)) return [[x0, -front], [x1, -front], [x1, -back], [x0, -back]];
  const centres: Point[] = [[x1 - radius, -front + radius], [x1 - radius, -back - radius], [x0 + radius, -back - radius], [x0 + radius, -front + radius]];
  return centres.flatMap(([x, y], corner) =>
    Array.from({ length: CORNER + 1 }, (_, i): Point => {
      const angle = ((corner - 1 + i / CORNER) * Math.PI) / 2;
      return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
    }),
  );
}

/// A circle or an ellipse round a point at a distance from the back.
export const round = (x: number, back: number, rx: number, ry = rx, steps = 24): Point[] =>
  Array.from({ length: steps }, (_, i): Point => [x + rx * Math.cos((i * 2 * Math.PI) / steps), -back + ry * Math.sin((i * 2 * Math.PI) / steps)]);

const tenth = (value: number) => Math.round(value * 10) / 10 || 0;

/// The parts as one mesh, each of them closed.
export function bodyOf(parts: readonly Part[]): MeshBody {
  const positions: number[] = [];
  const indices: number[] = [];
  const level = (points: readonly Point[], z: number): number => {
    const first = positions.length / 3;
    for (const [x, y] of points) positions.push(tenth(x), tenth(y), tenth(z));
    return first;
  };
  for (const { outline, hole, z, h } of parts) {
    const n = outline.length;
    const [low, high] = [level(outline, z), level(outline, z + h)];
    const band = (a: number, b: number) => {
      for (let i = 0; i < n; i++) {
        const next = (i + 1) % n;
        indices.push(a + i, a + next, b + next, a + i, b + next, b + i);
      }
    };
    band(low, high);
    if (hole) {
      const [innerLow, innerHigh] = [level(hole, z), level(hole, z + h)];
      band(high, innerHigh);
      band(innerHigh, innerLow);
      band(innerLow, low);
    } else {
      for (let i = 1; i + 1 < n; i++) indices.push(high, high + i, high + i + 1, low, low + i + 1, low + i);
    }
  }
  return { type: 'mesh', positions, indices };
}

/// The colour of each triangle of `bodyOf`, by its place in a list; the first is the piece's own.
export function coloursOf(parts: readonly Part[], own: string): { names: string[]; of: number[] } {
  const names = [own];
  const of = parts.flatMap(({ outline: { length: n }, hole, colour = own }) => {
    if (!names.includes(colour)) names.push(colour);
    return Array<number>(hole ? 8 * n : 4 * n - 4).fill(names.indexOf(colour));
  });
  return { names, of };
}

/// What is seen of the parts from above.
export function planOf(parts: readonly Part[]): LibraryItem['plan'] {
  const line = (points: readonly Point[]): PlanEntity => ({ type: 'poly', layer: '0', color: null, closed: true, pts: points.map(([x, y]) => [tenth(x), tenth(y)]) });
  return {
    layers: [{ name: '0' }],
    entities: parts.filter(({ under }) => !under).flatMap(({ outline, hole }) => (hole ? [line(outline), line(hole)] : [line(outline)])),
  };
}
