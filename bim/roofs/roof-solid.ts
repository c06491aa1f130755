/// The closed body of a roof from its plan: the faces as its top, the same lower down as its underside, and the
/// sides between them.

import { centroidOf, distance, dot, polygonArea, sub, type Point } from '../../base/plane';
import { faceHeight } from './roof-geometry';
import type { BuiltRoof } from './roof-plan';

export interface RoofMesh {
  positions: number[]; // mm; heights from the eave line over the walls
  indices: number[];
  area: number; // mm², along the slopes
}

const SAME = 0.05; // mm

/// How thick a roof is measured upwards.
export const depthOf = ({ s }: Pick<BuiltRoof, 's'>, thickness: number): number => thickness * Math.hypot(1, s);

export function roofMesh(plan: BuiltRoof, thickness: number): RoofMesh {
  const corners: [x: number, y: number, z: number][] = [];
  const cornerAt = (p: Point, z: number): number => {
    const found = corners.findIndex(([x, y]) => Math.abs(x - p[0]) < SAME && Math.abs(y - p[1]) < SAME);
    return found >= 0 ? found : corners.push([p[0], p[1], z]) - 1;
  };
  const faces = plan.pieces.map((face) => ({ face, ring: face.poly.map((p) => cornerAt(p, faceHeight(plan, face, p))) }));
  const flat = (i: number): Point => [corners[i][0], corners[i][1]];

  const top: number[][] = [];
  let area = 0;
  const shared = corners.length;
  for (const { face, ring } of faces) {
    // corners of neighbours that lie on an edge belong to it
    const whole = ring.flatMap((a, i) => {
      const b = ring[(i + 1) % ring.length];
      return [a, ...between(flat(a), flat(b), shared, flat)];
    }).filter((corner, i, all) => corner !== all[(i + 1) % all.length]);
    const middle = centroidOf(face.poly);
    const hub = corners.push([...middle, faceHeight(plan, face, middle)]) - 1;
    whole.forEach((a, i) => top.push([hub, a, whole[(i + 1) % whole.length]]));
    area += polygonArea(face.poly) * Math.hypot(1, face.slope);
  }

  const n = corners.length;
  const depth = depthOf(plan, thickness);
  const indices = top.flatMap(([a, b, c]) => [a, b, c, n + a, n + c, n + b]);
  const open = new Map<string, [number, number]>();
  for (const [a, b, c] of top) {
    for (const [p, q] of [[a, b], [b, c], [c, a]]) if (!open.delete(`${q},${p}`)) open.set(`${p},${q}`, [p, q]);
  }
  for (const [p, q] of open.values()) indices.push(p, n + p, n + q, p, n + q, q);
  return { positions: [...corners.flat(), ...corners.flatMap(([x, y, z]) => [x, y, z - depth])], indices, area };
}

function between(a: Point, b: Point, count: number, flat: (i: number) => Point): number[] {
  const d = sub(b, a);
  const long = distance(a, b);
  const found: { i: number; s: number }[] = [];
  for (let i = 0; i < count; i++) {
    const p = sub(flat(i), a);
    const s = dot(p, d) / long;
    if (s > SAME && s < long - SAME && Math.abs(p[0] * d[1] - p[1] * d[0]) / long < SAME) found.push({ i, s });
  }
  return found.sort((p, q) => p.s - q.s).map(({ i }) => i);
}

