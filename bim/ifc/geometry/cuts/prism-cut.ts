/// Openings that run straight through a flat element, as most doors, windows and shafts do. When the element
/// and its openings are prisms along one direction, the cut is a polygon difference in the plane across it:
/// exact, closed, and tens of times cheaper than a general boolean.

import { Clipper64, ClipType, FillRule, type Path64, type Paths64 } from 'clipper2-ts';
import { doubles, marks } from '../arrays';
import { cross, dot, len, norm, perp, scale, type Vec3 } from '../math';
import type { Mesh } from '../mesh';
import { creased } from './crease';
import { ringArea, ringsOf, trianglesOf } from './outline';
import { normalOf, volumeOf, type Welded } from './welded';

/// A prism between two planes across `axis`: its outline's corners, and the rings over them, outer rings
/// counter-clockwise.
export interface Prism {
  low: number; // along the axis
  high: number;
  x: Float64Array;
  y: Float64Array;
  rings: number[][];
}

/// A direction and the plane across it.
export interface Across {
  axis: Vec3;
  u: Vec3;
  v: Vec3;
}

export function acrossOf(axis: Vec3): Across {
  const u = perp(axis);
  return { axis, u, v: norm(cross(axis, u)) };
}

const MOST_DIRECTIONS = 24;

/// The base without every cutter that runs through it, and the cutters left over. Undefined when none does.
export function cutThrough(base: Welded, cutters: readonly Welded[], tol: number): { mesh: Mesh; rest: number[] } | undefined {
  for (const axis of directions(base, tol)) {
    const across = acrossOf(axis);
    const levels = levelsOf(base, axis, tol);
    if (!levels) continue;
    const [low, high] = levels;
    const rest: number[] = [];
    const holes: Prism[] = [];
    cutters.forEach((cutter, i) => {
      const reach = levelsOf(cutter, axis, tol);
      const through = reach && reach[0] <= low + tol && reach[1] >= high - tol;
      const hole = through ? prismOf(cutter, across, reach, tol) : undefined;
      if (hole) holes.push(hole);
      else rest.push(i);
    });
    if (!holes.length) continue;
    const body = prismOf(base, across, levels, tol);
    if (body) return { mesh: difference(body, holes, across), rest };
  }
  return undefined;
}

/// The directions in which a solid could be a prism: its faces' normals, each once.
export function* directions(solid: Welded, tol: number): Generator<Vec3> {
  const seen: Vec3[] = [];
  for (let k = 0; k < solid.idx.length && seen.length < MOST_DIRECTIONS; k += 3) {
    const across = normalOf(solid, k);
    const l = len(across);
    if (!(l > tol * tol)) continue;
    if (seen.some((n) => Math.abs(dot(n, across)) > l * (1 - 1e-9))) continue;
    const n = scale(across, 1 / l);
    seen.push(n);
    yield n;
  }
}

/// The two heights along `n` between which a solid stands, when every vertex lies at one of them.
export function levelsOf({ pos }: Welded, n: Vec3, tol: number): [low: number, high: number] | undefined {
  const [nx, ny, nz] = n;
  let a = 0;
  let b = 0;
  let two = false;
  for (let k = 0; k < pos.length; k += 3) {
    const h = nx * pos[k] + ny * pos[k + 1] + nz * pos[k + 2];
    if (k === 0) a = h;
    else if (Math.abs(h - a) > tol) {
      if (!two) {
        b = h;
        two = true;
      } else if (Math.abs(h - b) > tol) return undefined;
    }
  }
  return two ? (a < b ? [a, b] : [b, a]) : undefined;
}

/// Reads a prism's outline from its upper end. Its volume must be that of outline and height, else the
/// solid is something else that happens to have its vertices on two planes.
export function prismOf({ pos, idx }: Welded, { axis, u, v }: Across, [low, high]: [number, number], tol: number): Prism | undefined {
  const count = pos.length / 3;
  const x = doubles(count);
  const y = doubles(count);
  const up = marks(count);
  for (let i = 0; i < count; i++) {
    const [px, py, pz] = [pos[i * 3], pos[i * 3 + 1], pos[i * 3 + 2]];
    x[i] = px * u[0] + py * u[1] + pz * u[2];
    y[i] = px * v[0] + py * v[1] + pz * v[2];
    if (Math.abs(px * axis[0] + py * axis[1] + pz * axis[2] - high) <= tol) up[i] = 1;
  }
  const edges: number[] = [];
  for (let k = 0; k < idx.length; k += 3) {
    const [a, b, c] = [idx[k], idx[k + 1], idx[k + 2]];
    if (up[a] && up[b] && up[c]) edges.push(a, b, b, c, c, a);
  }
  const plan = { x, y };
  let rings = ringsOf(edges, plan);
  let area = 0;
  for (const ring of rings) area += ringArea(ring, plan);
  // a solid whose faces all look inward is turned round
  if (area < 0) rings = rings.map((ring) => ring.reverse());
  const volume = volumeOf({ pos, idx });
  if (!(Math.abs(area * (high - low) - volume) <= Math.abs(volume) * 1e-4)) return undefined;
  return stands({ x, y, rings }, up, tol) ? { low, high, x, y, rings } : undefined;
}

/// Whether under each corner there is one below: a slanted prism has the same volume as a straight one.
function stands({ x, y, rings }: Pick<Prism, 'x' | 'y' | 'rings'>, up: ArrayLike<number>, tol: number): boolean {
  const cell = Math.max(tol * 100, 1e-9);
  const name = (i: number, dx = 0, dy = 0) => `${Math.round(x[i] / cell) + dx},${Math.round(y[i] / cell) + dy}`;
  const below = new Set<string>();
  for (let i = 0; i < x.length; i++) if (!up[i]) below.add(name(i));
  const round = [-1, 0, 1];
  return rings.every((ring) => ring.every((i) => round.some((dx) => round.some((dy) => below.has(name(i, dx, dy))))));
}

/// Whole numbers up to this keep the clipper's products exact.
const GRID = 2 ** 25;

function difference(body: Prism, holes: readonly Prism[], { axis, u, v }: Across): Mesh {
  let reach = 0;
  for (const ring of body.rings) for (const i of ring) reach = Math.max(reach, Math.abs(body.x[i]), Math.abs(body.y[i]));
  const toGrid = GRID / (reach * 1.01);
  const most = GRID * 2;
  const onGrid = (value: number): number => Math.round(Math.min(most, Math.max(-most, value * toGrid)));
  // every corner carries its number, so that corners of the input come back without rounding
  const corners: number[] = [0, 0];
  const path = ({ x, y }: Prism, ring: readonly number[]): Path64 =>
    ring.map((i) => {
      corners.push(x[i], y[i]);
      return { x: onGrid(x[i]), y: onGrid(y[i]), z: corners.length / 2 - 1 };
    });
  const clipper = new Clipper64();
  clipper.preserveCollinear = false;
  clipper.addSubject(body.rings.map((ring) => path(body, ring)));
  clipper.addClip(holes.flatMap((hole) => hole.rings.map((ring) => path(hole, ring))));
  const left: Paths64 = [];
  clipper.execute(ClipType.Difference, FillRule.NonZero, left);

  const x: number[] = [];
  const y: number[] = [];
  const rings = left.map((ring) =>
    ring.map((p) => {
      const z = p.z ?? 0;
      const known = z > 0 && onGrid(corners[z * 2]) === p.x && onGrid(corners[z * 2 + 1]) === p.y;
      x.push(known ? corners[z * 2] : p.x / toGrid);
      y.push(known ? corners[z * 2 + 1] : p.y / toGrid);
      return x.length - 1;
    }),
  );
  const count = x.length;
  const pos = doubles(count * 6);
  for (let i = 0; i < count; i++) {
    for (let k = 0; k < 3; k++) {
      const flat = x[i] * u[k] + y[i] * v[k];
      pos[i * 3 + k] = flat + axis[k] * body.high;
      pos[(count + i) * 3 + k] = flat + axis[k] * body.low;
    }
  }
  const idx: number[] = [];
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
      const [a, b] = [ring[j], ring[i]];
      idx.push(a + count, b + count, b, a + count, b, a);
    }
  }
  const cap = trianglesOf(rings, { x, y });
  for (let k = 0; k < cap.length; k += 3) {
    const [a, b, c] = [cap[k], cap[k + 1], cap[k + 2]];
    idx.push(a, b, c, c + count, b + count, a + count);
  }
  return creased({ pos, idx: Uint32Array.from(idx) });
}
