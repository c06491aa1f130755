/// What a cut shows: solids are filled where a plane goes through them, and their outline is drawn.

import { inPolygon, polygonArea, type Point } from '../../base/plane';
import { frame, to2, triangulate } from '../geometry/def';
import { add, apply, dot, type Matrix, mix, scale, sub, type Vec3 } from '../geometry/vec';
import type { Section } from '../model/model';
import { type Placed, shapeOf } from './scene';

export interface Cap {
  fill: number[]; // triangles
  lines: number[]; // segments
}

/// The cut of one placement, moved back a hair so that the plane doesn't cut it away too.
export function capOf({ def, m }: Pick<Placed, 'def' | 'm'>, { p, n }: Section, hair: number): Cap {
  const loops = loopsOf(def, m, { p, n });
  const back = scale(n, -hair);
  const axes = frame(n);
  const cap: Cap = { fill: [], lines: [] };
  for (const { points, closed } of loops) {
    const last = closed ? points.length : points.length - 1;
    for (let i = 0; i < last; i++) cap.lines.push(...add(points[i], back), ...add(points[(i + 1) % points.length], back));
  }
  const flat = loops.filter(({ closed, points }) => closed && points.length > 2).map(({ points }) => ({ points, flat: points.map((each) => to2(axes, each)) }));
  for (const part of partsOf(flat)) {
    const points = part.flatMap((loop) => loop.points);
    for (const corners of triangulate(part.map((loop) => loop.flat))) for (const i of corners) cap.fill.push(...add(points[i], back));
  }
  return cap;
}

interface Loop {
  points: Vec3[];
  flat: Point[];
}

/// Loops within loops: each that lies in an even number of others is an outline, with the holes right within it.
function partsOf(loops: readonly Loop[]): Loop[][] {
  const around = loops.map((loop) => loops.filter((other) => other !== loop && Math.abs(polygonArea(other.flat)) > Math.abs(polygonArea(loop.flat)) && inPolygon(other.flat, loop.flat[0])));
  return loops.flatMap((loop, i) => (around[i].length % 2 ? [] : [[loop, ...loops.filter((_, j) => around[j].length === around[i].length + 1 && around[j].includes(loop))]]));
}

/// Where the plane crosses the triangles of a definition, one after the other. Solids give closed loops.
function loopsOf(def: Placed['def'], m: Matrix, { p, n }: Section): { points: Vec3[]; closed: boolean }[] {
  const { tris, corners } = shapeOf(def);
  const away = (point: Vec3) => dot(sub(point, p), n);
  const sides = corners.map((corner) => away(apply(m, corner)) > 0);
  if (!sides.includes(true) || !sides.includes(false)) return [];
  const next = new Map<string, string>();
  const at = new Map<string, Vec3>();
  for (const { corners: ids, points } of tris) {
    const world = points.map((point) => apply(m, point));
    const heights = world.map(away);
    let [from, to] = ['', ''];
    for (let i = 0; i < 3; i++) {
      const j = (i + 1) % 3;
      if (heights[i] > 0 === heights[j] > 0) continue;
      const [low, high] = ids[i] < ids[j] ? [i, j] : [j, i];
      const key = `${ids[low]},${ids[high]}`;
      if (!at.has(key)) at.set(key, mix(world[low], world[high], heights[low] / (heights[low] - heights[high])));
      if (heights[i] > 0) from = key;
      else to = key;
    }
    if (from && to) next.set(from, to);
  }
  const loops: { points: Vec3[]; closed: boolean }[] = [];
  const ends = new Set(next.values());
  // open lines begin where nothing leads to
  for (const first of [...[...next.keys()].filter((key) => !ends.has(key)), ...next.keys()]) {
    const points: Vec3[] = [];
    let key: string | undefined = first;
    while (key !== undefined && next.has(key)) {
      points.push(at.get(key)!);
      const to: string = next.get(key)!;
      next.delete(key);
      key = to;
    }
    if (!points.length) continue;
    const closed = key === first;
    if (!closed && key !== undefined) points.push(at.get(key)!);
    loops.push({ points, closed });
  }
  return loops;
}
