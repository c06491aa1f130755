/// The outlines of a piece of equipment before it stands: its edges in space, and its symbol in the plan.

import type { Point } from '../../../base/plane';
import { cross, type Vector } from '../../../base/plane-frame';
import { polyPoints } from '../../write/library-item';
import type { SceneArc } from '../../plan/scene/scene';
import type { Built } from './built';

const STEPS = 16; // round a cylinder

/// Pairs of points in the piece's own millimetres.
export function edgesOf({ solids, mesh }: Built): Float32Array {
  const found: number[] = [];
  const edge = (a: Vector, b: Vector) => found.push(...a, ...b);
  for (const solid of solids) {
    if (solid.t === 'box') {
      const { a, b } = solid;
      const corner = (i: number): Vector => [i & 1 ? b[0] : a[0], i & 2 ? b[1] : a[1], i & 4 ? b[2] : a[2]];
      // The bits 1, 2 and 4 of a corner's number pick the far side in x, y and z. An edge joins
      // two corners that differ in one bit and is drawn from the one where that bit is clear, so
      // the twelve edges come once: corner 0 gives 0-1, 0-2 and 0-4.
      for (let i = 0; i < 8; i++) for (const bit of [1, 2, 4]) if (!(i & bit)) edge(corner(i), corner(i | bit));
      continue;
    }
    const { p0, p1, r } = solid;
    // With equal ends the length would be 0; the 1 avoids NaN, and the circles shrink to a point.
    const long = Math.hypot(p1[0] - p0[0], p1[1] - p0[1], p1[2] - p0[2]) || 1;
    const d: Vector = [(p1[0] - p0[0]) / long, (p1[1] - p0[1]) / long, (p1[2] - p0[2]) / long];
    // For a level axis this is a unit vector square to it. For an upright one it would shrink to
    // nothing, so x is taken instead.
    const u: Vector = Math.abs(d[2]) > 0.9 ? [1, 0, 0] : [-d[1], d[0], 0];
    const v = cross(d, u);
    const at = (o: Vector, i: number): Vector => {
      const [c, s] = [r * Math.cos((2 * Math.PI * i) / STEPS), r * Math.sin((2 * Math.PI * i) / STEPS)];
      return [o[0] + c * u[0] + s * v[0], o[1] + c * u[1] + s * v[1], o[2] + c * u[2] + s * v[2]];
    };
    for (let i = 0; i < STEPS; i++) {
      edge(at(p0, i), at(p0, i + 1));
      edge(at(p1, i), at(p1, i + 1));
      // Of 16 steps, 0, 4, 8 and 12 get a line along the side.
      if (i % 4 === 0) edge(at(p0, i), at(p1, i));
    }
  }
  if (mesh) {
    for (let i = 0; i < mesh.indices.length; i += 3) {
      const corner = (k: number): Vector => {
        const at = 3 * mesh.indices[i + k];
        return [mesh.positions[at], mesh.positions[at + 1], mesh.positions[at + 2]];
      };
      edge(corner(0), corner(1));
      edge(corner(1), corner(2));
    }
  }
  return new Float32Array(found);
}

export interface Outline {
  segs: number[][];
  arcs: SceneArc[];
}

/// The plan symbol where `to` puts it.
export function outlineOf({ plan }: Built, to: (p: Point) => Point = (p) => p): Outline {
  const outline: Outline = { segs: [], arcs: [] };
  for (const entity of plan) {
    // The radius goes through unchanged, so `to` may turn and shift but not scale.
    if (entity.type === 'circle') outline.arcs.push({ c: to([entity.x, entity.y]), r: entity.r, a0: 0, a1: 2 * Math.PI });
    if (entity.type !== 'poly') continue;
    const points = polyPoints(entity.pts, entity.closed).map(to);
    const ends = entity.closed ? [...points, points[0]] : points;
    // `p` ends the segment that begins at ends[i]. A closed triangle has four ends and gives three
    // segments, 12 numbers in one array.
    outline.segs.push(ends.slice(1).flatMap((p, i) => [...ends[i], ...p]));
  }
  return outline;
}
