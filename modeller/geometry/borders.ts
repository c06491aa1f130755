/// The borders of faces as sides that run one way or the other. A side between two faces runs both ways, and is no
/// border of the two taken together. So faces are joined and split by counting, without measuring any distance, and a
/// closed surface stays closed however thin or slanted its parts are.

import { inPolygon, polygonArea, type Point } from '../../base/plane';
import { type Def, type Face, frame, key, pointOf, to2 } from './def';
import type { Vec3 } from './vec';

/// How often each side runs from its lower vertex to its higher one, less how often it runs back.
export type Runs = Map<number | string, number>;

export function countSides(runs: Runs, loops: readonly (readonly number[])[], times = 1): void {
  for (const loop of loops) {
    for (let i = 0; i < loop.length; i++) {
      const [v, w] = [loop[i], loop[(i + 1) % loop.length]];
      if (v !== w) runs.set(key(v, w), (runs.get(key(v, w)) ?? 0) + (v < w ? times : -times));
    }
  }
}

export const isEven = (runs: Runs): boolean => [...runs.values()].every((count) => !count);

/// The loops of flat faces taken as one: mostly one face, or several that touch in a corner only. Null where they lie on
/// each other.
export function joinFaces(def: Def, faces: readonly Face[], n: Vec3): number[][][] | null {
  const runs: Runs = new Map();
  for (const { loops } of faces) countSides(runs, loops);
  const axes = frame(n);
  const at = new Map<number, Point>();
  const next = new Map<number, number[]>();
  for (const { loops } of faces) {
    for (const loop of loops) {
      for (const [i, v] of loop.entries()) {
        const w = loop[(i + 1) % loop.length];
        const count = runs.get(key(v, w)) ?? 0;
        if (!count) continue;
        if (Math.abs(count) > 1) return null;
        next.set(v, [...(next.get(v) ?? []), w]);
        at.set(v, to2(axes, pointOf(def, v)));
      }
    }
  }
  const found: { loop: number[]; poly: Point[]; area: number }[] = [];
  const take = (loop: number[]) => {
    const poly = loop.map((v) => at.get(v)!);
    found.push({ loop, poly, area: polygonArea(poly) });
  };
  for (const start of next.keys()) {
    while (next.get(start)!.length) {
      const path = [start];
      for (;;) {
        const v = path[path.length - 1];
        const ways = next.get(v);
        if (!ways?.length) return null;
        const w = ways.splice(ways.length > 1 ? sharpest(at, path.at(-2), v, ways) : 0, 1)[0];
        const before = path.indexOf(w);
        if (before < 0) {
          path.push(w);
          continue;
        }
        // a border that comes back to one of its corners is a loop of its own
        take(path.splice(before));
        if (!path.length) break;
        path.push(w);
      }
    }
  }
  const outer = found.filter(({ area }) => area > 0).sort((a, b) => a.area - b.area);
  const holes = found.filter(({ area }) => area <= 0);
  const result = outer.map(({ loop }) => [loop]);
  if (!result.length) return null;
  for (const { loop, poly, area } of holes) {
    const around = outer.findIndex((each) => each.area > -area && poly.some((p, i) => !each.loop.includes(loop[i]) && inPolygon(each.poly, p)));
    result[around < 0 ? result.length - 1 : around].push(loop);
  }
  return result;
}

/// The way on that turns most to the left, so that parts which touch in a corner stay apart.
function sharpest(at: ReadonlyMap<number, Point>, from: number | undefined, v: number, ways: readonly number[]): number {
  if (from === undefined) return 0;
  const angle = (w: number) => Math.atan2(at.get(w)![1] - at.get(v)![1], at.get(w)![0] - at.get(v)![0]);
  const back = angle(from);
  const turns = ways.map((w) => (back - angle(w) + 4 * Math.PI) % (2 * Math.PI));
  return turns.indexOf(Math.min(...turns.map((turn) => turn || 2 * Math.PI)));
}
