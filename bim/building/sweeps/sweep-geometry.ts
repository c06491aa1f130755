/// A profile moved along a run: skirtings along the foot of walls, cornices at their head, copings, gutters. The
/// profile's x leads away from the run, to the left of its direction; its y leads up.

import { along, add, distance, dot, inPolygon, left, mul, nearestOn, polygonArea, sub, unit, type Point } from '../../../base/plane';
import { triangulate } from '../../ifc/geometry/faces/triangulate';
import type { Opening, Wall } from '../../walls/wall';
import { flattenLoop, type SweepProfile } from '../../walls/profiles';

export type Point3 = [x: number, y: number, z: number]; // mm in the storey's plan

export interface SweepRun {
  pts: Point3[];
  closed: boolean;
}

export interface SweepOptions {
  up?: number; // mm
  out?: number; // mm further away from the run
  flip?: boolean; // mirrored about the insertion point
}

type Side = 'L' | 'R';
export type Gap = [Point, Point];

// Doors and windows in the way

export interface GapOptions {
  z0: number; // the band that the sweep takes, mm
  z1: number;
  faceOf: (wall: string) => Side | null | undefined;
  kinds?: readonly Opening['kind'][];
  hosts?: ReadonlySet<string>;
}

/// Where openings interrupt a run along the faces of straight walls.
export function gapsFor(
  walls: readonly Pick<Wall, 'guid' | 'a' | 'b' | 't' | 'bulge'>[],
  openings: readonly Pick<Opening, 'kind' | 'wallGuid' | 'offset' | 'width' | 'sill' | 'height'>[],
  { z0, z1, faceOf, kinds = ['door', 'window'], hosts }: GapOptions,
): Gap[] {
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  return openings.flatMap(({ kind, wallGuid, offset, width, sill, height }): Gap[] => {
    if (!kinds.includes(kind) || (hosts && !hosts.has(wallGuid))) return [];
    const wall = byGuid.get(wallGuid);
    if (!wall || wall.bulge || !(sill < z1 && sill + height > z0)) return [];
    const side = faceOf(wallGuid);
    const e = unit(sub(wall.b, wall.a));
    if (!side || !e) return [];
    const face = add(wall.a, mul(left(e), ((side === 'R' ? -1 : 1) * wall.t) / 2));
    return [[along(face, e, offset), along(face, e, offset + width)]];
  });
}

// Measuring along a run

const flat = (p: Point3): Point => [p[0], p[1]];
const far = (a: Point3, b: Point3) => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
const segments = ({ pts, closed }: SweepRun): [Point3, Point3][] =>
  pts.flatMap((a, i): [Point3, Point3][] => (i + 1 < pts.length ? [[a, pts[i + 1]]] : closed && pts.length > 1 ? [[a, pts[0]]] : []));

export const lengthOf = (run: SweepRun): number => segments(run).reduce((sum, [a, b]) => sum + far(a, b), 0);

/// How far along a run its point nearest to q lies, and how far off q is in plan.
export function project(run: SweepRun, q: Point): { s: number; d: number } {
  let best = { s: 0, d: Infinity };
  let before = 0;
  for (const [a, b] of segments(run)) {
    const t = nearestOn(q, flat(a), flat(b));
    const d = distance(q, [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t]);
    const long = far(a, b);
    if (d < best.d) best = { s: before + long * t, d };
    before += long;
  }
  return best;
}

export function pointAt(run: SweepRun, s: number): { p: Point3; i: number } {
  const all = segments(run);
  let before = 0;
  for (const [i, [a, b]] of all.entries()) {
    const long = far(a, b);
    if (before + long >= s - 1e-9 || i === all.length - 1) {
      const t = long ? Math.min(1, Math.max(0, (s - before) / long)) : 0;
      return { p: a.map((value, k) => value + (b[k] - value) * t) as Point3, i };
    }
    before += long;
  }
  return { p: [...run.pts[0]], i: 0 };
}

/// The run between two lengths. It never goes on past the run's first point.
export function slice(run: SweepRun, s0: number, s1: number): Point3[] {
  const found = [pointAt(run, s0).p];
  let s = 0;
  for (const [a, b] of segments(run)) {
    s += far(a, b);
    if (s > s0 + 1e-6 && s < s1 - 1e-6) found.push([...b]);
  }
  found.push(pointAt(run, s1).p);
  return found.filter((p, i) => !i || distance(flat(p), flat(found[i - 1])) >= 1e-6);
}

/// What gaps leave of a run. On a closed one, the piece over its first point stays whole.
export function withoutGaps(run: SweepRun, gaps: readonly Gap[], reach = 2): SweepRun[] {
  const total = lengthOf(run);
  const cuts: [number, number][] = [];
  let before = 0;
  for (const [a, b] of segments(run)) {
    const [from, long] = [flat(a), far(a, b)];
    const d = unit(sub(flat(b), from));
    for (const gap of d ? gaps : []) {
      // a gap may reach past a corner, as a door does that a separator meets
      const [p, q] = gap.map((end) => sub(end, from));
      if (Math.abs(dot(p, left(d!))) > reach || Math.abs(dot(q, left(d!))) > reach) continue;
      const ends = [dot(p, d!), dot(q, d!)].map((s) => Math.min(long, Math.max(0, s)));
      if (Math.abs(ends[1] - ends[0]) > 1) cuts.push([before + Math.min(...ends), before + Math.max(...ends)]);
    }
    before += long;
  }
  cuts.sort((a, b) => a[0] - b[0]);
  if (!cuts.length) return [run];
  const kept: [number, number][] = [];
  let s = 0;
  for (const [from, to] of cuts) {
    if (from - s > 1) kept.push([s, from]);
    s = Math.max(s, to);
  }
  if (total - s > 1) kept.push([s, total]);
  const pieces = kept.map(([from, to]) => ({ from, to, pts: slice(run, from, to) }));
  const [first, last] = [pieces[0], pieces[pieces.length - 1]];
  if (run.closed && pieces.length > 1 && first.from < 1e-6 && last.to > total - 1e-6) {
    last.pts.push(...first.pts.slice(1));
    pieces.shift();
  }
  return pieces.map(({ pts }) => ({ pts, closed: false }));
}

// Corners

/// How far the profile is pushed at each point of a piece, for an offset of 1: along the mitre, so that it keeps its
/// depth on both sides. Very sharp corners are held back.
export function frames({ pts, closed }: SweepRun): Point[] {
  const n = pts.length;
  const normal = (i: number): Point => left(unit(sub(flat(pts[(i + 1) % n]), flat(pts[i]))) ?? [1, 0]);
  const normals = Array.from({ length: closed ? n : n - 1 }, (_, i) => normal(i));
  return pts.map((_, i) => {
    const g = i || closed ? normals[(i - 1 + normals.length) % normals.length] : normals[0];
    const h = i < normals.length ? normals[i] : normals[normals.length - 1];
    return mul(add(g, h), 1 / Math.max(0.12, 1 + dot(g, h)));
  });
}

const sections = ({ loops, insert }: SweepProfile, { out = 0, flip = false, up = 0 }: SweepOptions): Point[][] =>
  loops.map((loop) => flattenLoop(loop).map(([x, y]): Point => [(flip ? -1 : 1) * (x - insert[0]) + out, y - insert[1] + up]));

export type PlanOutline = { closed: true; outer: Point[]; inner: Point[] } | { closed: false; poly: Point[] };

export function planOutlines(profile: SweepProfile, pieces: readonly SweepRun[], options: SweepOptions = {}): PlanOutline[] {
  const us = sections(profile, options).flat().map(([u]) => u);
  const [u0, u1] = [Math.min(...us), Math.max(...us)];
  return pieces.filter(({ pts }) => pts.length > 1).map((piece): PlanOutline => {
    const F = frames(piece);
    const edge = (u: number) => piece.pts.map((p, i) => add(flat(p), mul(F[i], u)));
    return piece.closed ? { closed: true, outer: edge(u1), inner: edge(u0) } : { closed: false, poly: [...edge(u0), ...edge(u1).reverse()] };
  });
}

// The solid

export interface SweepMesh {
  points: Point3[];
  tris: number[];
  length: number; // mm
  volume: number; // mm³
}

/// The solid of a profile along its pieces: closed, with its faces looking outwards, also round holes and mirrored.
export function sweepMesh(profile: SweepProfile, pieces: readonly SweepRun[], options: SweepOptions = {}): SweepMesh {
  const rings = sections(profile, options).filter((ring) => ring.length > 2);
  const mesh: SweepMesh = { points: [], tris: [], length: 0, volume: 0 };
  // outer rings run anticlockwise seen along the run, with the run's left at their right; holes the other way
  const solid = rings.map((ring, i) => {
    const hole = rings.filter((other, k) => k !== i && inPolygon(other, ring[0])).length % 2 === 1;
    return { hole, ring: polygonArea(ring) > 0 === !hole ? ring : [...ring].reverse() };
  });
  for (const piece of pieces) {
    if (piece.pts.length < 2) continue;
    const F = frames(piece);
    const n = piece.pts.length;
    const joints = piece.closed ? n : n - 1;
    mesh.length += lengthOf(piece);
    const starts: number[] = [];
    for (const { ring } of solid) {
      const start = mesh.points.length;
      starts.push(start);
      const m = ring.length;
      piece.pts.forEach(([x, y, z], i) => ring.forEach(([u, v]) => mesh.points.push([x + F[i][0] * u, y + F[i][1] * u, z + v])));
      for (let i = 0; i < joints; i++) {
        const [p, q] = [start + i * m, start + ((i + 1) % n) * m];
        for (let k = 0; k < m; k++) {
          const l = (k + 1) % m;
          mesh.tris.push(p + k, q + k, q + l, p + k, q + l, p + l);
        }
      }
    }
    if (piece.closed) continue;
    for (const [o, outer] of solid.entries()) {
      if (outer.hole) continue;
      const inside = solid.flatMap((each, i) => (each.hole && inPolygon(outer.ring, each.ring[0]) ? [i] : []));
      const places = [o, ...inside].flatMap((i) => solid[i].ring.map((_, k) => [starts[i] + k, starts[i] + (n - 1) * solid[i].ring.length + k]));
      const cap = triangulate(outer.ring, inside.map((i) => solid[i].ring));
      for (let i = 0; i < cap.length; i += 3) {
        const [a, b, c] = cap.slice(i, i + 3).map((k) => places[k]);
        mesh.tris.push(a[0], b[0], c[0], a[1], c[1], b[1]);
      }
    }
  }
  mesh.volume = volumeOf(mesh);
  if (mesh.volume < 0) {
    // the frame is left-handed where the profile leads to the other side
    for (let i = 0; i < mesh.tris.length; i += 3) [mesh.tris[i], mesh.tris[i + 1]] = [mesh.tris[i + 1], mesh.tris[i]];
    mesh.volume = -mesh.volume;
  }
  return mesh;
}

function volumeOf({ points, tris }: SweepMesh): number {
  let sum = 0;
  const [ox, oy, oz] = points[0] ?? [0, 0, 0];
  for (let i = 0; i < tris.length; i += 3) {
    const [a, b, c] = [0, 1, 2].map((k) => {
      const [x, y, z] = points[tris[i + k]];
      return [x - ox, y - oy, z - oz];
    });
    sum += a[0] * (b[1] * c[2] - b[2] * c[1]) - a[1] * (b[0] * c[2] - b[2] * c[0]) + a[2] * (b[0] * c[1] - b[1] * c[0]);
  }
  return sum / 6;
}
