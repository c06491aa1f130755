/// Faces from triangles: those that hang together in one plane and have one colour become one face, with its holes.

import { type Def, eAdd, fAdd, healCollinear, loopPoints, newell, onPlane, planeFrom, pointOf, removeLooseVerts } from '../geometry/def';
import { cross, dot, length, sub, unit } from '../geometry/vec';

export interface Triangle {
  loop: [number, number, number]; // corners, which are there already
  color?: string;
  of?: number; // the polygon that it is a part of: only its own triangles join it
}

export function addFaces(def: Def, triangles: readonly Triangle[]): void {
  const sides = new Map<string, number>(); // "from,to" to the triangle on its left
  const sidesOf = ([a, b, c]: Triangle['loop']): [number, number][] => [[a, b], [b, c], [c, a]];
  triangles.forEach(({ loop }, i) => {
    for (const side of sidesOf(loop)) sides.set(side.join(), i);
  });
  const done = new Set<number>();
  for (const [seed, { loop, color, of }] of triangles.entries()) {
    if (done.has(seed)) continue;
    done.add(seed);
    const [p, q, r] = loop.map((v) => pointOf(def, v));
    const n = cross(sub(q, p), sub(r, p));
    if (length(n) < 1e-18) continue;
    const plane = planeFrom(unit(n), p);
    const part = [seed];
    const own = new Set(part);
    for (const i of part) {
      for (const [a, b] of sidesOf(triangles[i].loop)) {
        const next = sides.get(`${b},${a}`);
        if (next === undefined || done.has(next) || triangles[next].color !== color || triangles[next].of !== of) continue;
        const points = triangles[next].loop.map((v) => pointOf(def, v));
        if (!points.every((point) => onPlane(plane, point)) || dot(newell(points), plane.n) <= 0) continue;
        done.add(next);
        own.add(next);
        part.push(next);
      }
    }
    const border = part.flatMap((i) => sidesOf(triangles[i].loop).filter(([a, b]) => !own.has(sides.get(`${b},${a}`) ?? -1)));
    const loops = chained(border);
    const faces = loops ? [loops.map((each) => ({ each, area: length(newell(loopPoints(def, each))) })).sort((x, y) => y.area - x.area).map(({ each }) => each)] : part.map((i) => [triangles[i].loop]);
    for (const each of faces) {
      for (const ring of each) ring.forEach((v, i) => eAdd(def, v, ring[(i + 1) % ring.length]));
      fAdd(def, each, color);
    }
  }
  removeLooseVerts(def);
  healCollinear(def, [...def.verts.keys()]);
}

/// Sides one after the other as closed loops; nothing when some touch in a corner, or lead nowhere.
function chained(sides: readonly (readonly [number, number])[]): number[][] | null {
  const next = new Map(sides);
  if (next.size < sides.length) return null;
  const loops: number[][] = [];
  while (next.size) {
    const [first] = next.keys();
    const loop: number[] = [];
    for (let at: number | undefined = first; at !== undefined; ) {
      loop.push(at);
      const to = next.get(at);
      if (to === undefined) return null;
      next.delete(at);
      at = to === first ? undefined : to;
    }
    loops.push(loop);
  }
  return loops;
}
