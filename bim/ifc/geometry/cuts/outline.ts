/// The outline of triangles that lie in one plane: loose directed edges become closed rings, and holes find
/// the ring around them. The inside lies to the left of every edge, so outer rings run counter-clockwise.

import { triangulate } from '../faces/triangulate';

/// A vertex's place in the plane.
export interface Plan {
  x: ArrayLike<number>;
  y: ArrayLike<number>;
}

/// Closed rings of vertex indexes out of pairs (from, to). An edge and its reverse cancel; edges that lead
/// nowhere, as open shells have them, are left out.
export function ringsOf(edges: readonly number[], { x, y }: Plan): number[][] {
  const open = new Map<number, number[]>();
  for (let k = 0; k < edges.length; k += 2) {
    const a = edges[k];
    const b = edges[k + 1];
    const back = open.get(b);
    const twin = back ? back.indexOf(a) : -1;
    if (back && twin >= 0) {
      back.splice(twin, 1);
      if (!back.length) open.delete(b);
      continue;
    }
    const ahead = open.get(a);
    if (ahead) ahead.push(b);
    else open.set(a, [b]);
  }
  const rings: number[][] = [];
  for (const start of [...open.keys()]) {
    while (open.has(start)) {
      const ring: number[] = [];
      let from = -1;
      let at = start;
      do {
        const ahead = open.get(at);
        if (!ahead) break;
        ring.push(at);
        const pick = ahead.length > 1 && from >= 0 ? sharpestLeft(from, at, ahead, x, y) : 0;
        const to = ahead[pick];
        ahead.splice(pick, 1);
        if (!ahead.length) open.delete(at);
        from = at;
        at = to;
      } while (at !== start);
      if (at === start && ring.length > 2) rings.push(ring);
    }
  }
  return rings;
}

/// Where rings touch in a vertex, the way on is the one that keeps to the same piece of inside: the first
/// edge met when turning clockwise from the way back.
function sharpestLeft(from: number, at: number, ahead: readonly number[], x: ArrayLike<number>, y: ArrayLike<number>): number {
  const back = Math.atan2(y[from] - y[at], x[from] - x[at]);
  let best = 0;
  let least = Infinity;
  for (let i = 0; i < ahead.length; i++) {
    let turn = back - Math.atan2(y[ahead[i]] - y[at], x[ahead[i]] - x[at]);
    if (turn <= 1e-12) turn += Math.PI * 2;
    if (turn < least) {
      least = turn;
      best = i;
    }
  }
  return best;
}

/// Rings sorted into polygons, each an outer ring and its holes.
export function polygonsOf(rings: readonly number[][], plan: Plan): number[][][] {
  const outers: { ring: number[]; area: number; polygon: number[][] }[] = [];
  const holes: number[][] = [];
  for (const ring of rings) {
    const area = ringArea(ring, plan);
    if (area > 0) outers.push({ ring, area, polygon: [ring] });
    else if (area < 0) holes.push(ring);
  }
  outers.sort((a, b) => a.area - b.area);
  for (const hole of holes) {
    const around = outers.length === 1 ? outers[0] : outers.find((o) => holds(o.ring, hole, plan));
    around?.polygon.push(hole);
  }
  return outers.map((o) => o.polygon);
}

/// Triangles over the inside of rings, counter-clockwise, as vertex indexes.
export function trianglesOf(rings: readonly number[][], plan: Plan): number[] {
  const out: number[] = [];
  for (const polygon of polygonsOf(rings, plan)) {
    const corners = polygon.flat();
    const [outer, ...holes] = polygon.map((ring) => ring.map((i) => [plan.x[i], plan.y[i]]));
    for (const corner of triangulate(outer, holes)) out.push(corners[corner]);
  }
  return out;
}

export function ringArea(ring: readonly number[], { x, y }: Plan): number {
  const ox = x[ring[0]];
  const oy = y[ring[0]];
  let sum = 0;
  for (let i = 1; i + 1 < ring.length; i++) {
    const a = ring[i];
    const b = ring[i + 1];
    sum += (x[a] - ox) * (y[b] - oy) - (x[b] - ox) * (y[a] - oy);
  }
  return sum / 2;
}

/// Whether most corners of a hole lie in the ring; single ones may lie on its edges.
function holds(ring: readonly number[], hole: readonly number[], plan: Plan): boolean {
  let inside = 0;
  for (const v of hole) if (isInside(ring, plan.x[v], plan.y[v], plan)) inside++;
  return inside * 2 > hole.length;
}

export function isInside(ring: readonly number[], px: number, py: number, { x, y }: Plan): boolean {
  let inside = false;
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
    const a = ring[i];
    const b = ring[j];
    if (y[a] > py !== y[b] > py && px < ((x[b] - x[a]) * (py - y[a])) / (y[b] - y[a]) + x[a]) inside = !inside;
  }
  return inside;
}
