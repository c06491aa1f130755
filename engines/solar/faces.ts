/// The even faces of roofs, and the modules that fit on them. Lengths are millimetres.

import type { PvModule } from './module';
import { basisOf, tiltAzimuthOf, winterPitch, type Basis, type Facing } from './plane';
import type { SolarSite } from './sun';
import { add, areaOf, boxOf, clipped, cross, dot, mul, sub, unit, type Box, type Point, type Vector } from './vectors';

export interface RoofFace extends Facing, Basis {
  id: string;
  owner: string; // what it is part of
  areaM2: number;
  o: Vector;
  tris: Point[][]; // along u and v from o
}

const SAME_WAY = Math.cos(0.6 * (Math.PI / 180));
const SAME_PLANE = 10; // mm
const LEAST = 2; // m²
const LAYERS = 600; // mm in which a face under another one is a layer of the same roof

const STAND = 100; // mm from the roof to the modules

type Triangle = [Vector, Vector, Vector];

export const inUnion = (tris: readonly (readonly Point[])[], [s, t]: Point, eps = 1): boolean =>
  tris.some(([a, b, c]) => {
    const d = (b[0] - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (b[1] - a[1]);
    if (Math.abs(d) < 1e-9) return false;
    const p = ((s - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (t - a[1])) / d;
    const q = ((b[0] - a[0]) * (t - a[1]) - (s - a[0]) * (b[1] - a[1])) / d;
    return Math.min(p, q, 1 - p - q) >= -eps / Math.sqrt(Math.abs(d));
  });

/// The faces that look up, the largest first. `tris` are nine numbers each.
export function roofFaces(items: readonly { owner: string; tris: ArrayLike<number> }[], site: SolarSite): RoofFace[] {
  const groups: { owner: string; n: Vector; o: Vector; area: number; tris: Triangle[] }[] = [];
  for (const { owner, tris } of items) {
    const own: typeof groups = [];
    for (let i = 0; i + 9 <= tris.length; i += 9) {
      const [a, b, c] = [0, 3, 6].map((k): Vector => [tris[i + k], tris[i + k + 1], tris[i + k + 2]]);
      const product = cross(sub(b, a), sub(c, a));
      const n = unit(product);
      if (!n || n[2] < 0.1) continue;
      const area = Math.hypot(...product) / 2;
      let group = own.find((each) => dot(each.n, n) > SAME_WAY && [a, b, c].every((p) => Math.abs(dot(each.n, sub(p, each.o))) < SAME_PLANE));
      if (!group) own.push((group = { owner, n, o: a, area: 0, tris: [] }));
      group.tris.push([a, b, c]);
      group.area += area;
    }
    groups.push(...own);
  }
  const faces = groups
    .filter(({ area }) => area > LEAST * 1e6)
    .map(({ owner, n, o, area, tris }): RoofFace => {
      const facing = tiltAzimuthOf(n, site);
      const { u, v } = basisOf(facing.tilt, facing.azimuth, site);
      const flat = tris.map((triangle) => triangle.map((p): Point => [dot(sub(p, o), u), dot(sub(p, o), v)]));
      return { id: '', owner, ...facing, n: facing.azimuth === null ? [0, 0, 1] : n, u, v, o, areaM2: area / 1e6, tris: flat };
    });
  const covered = (face: RoofFace) => {
    const [a, b, c] = face.tris.reduce((big, each) => (areaOf(each) > areaOf(big) ? each : big));
    const middle = onFace(face, [(a[0] + b[0] + c[0]) / 3, (a[1] + b[1] + c[1]) / 3]);
    return faces.some((other) => {
      const above = dot(face.n, sub(other.o, middle));
      return other !== face && dot(other.n, face.n) > SAME_WAY && above > 1 && above < LAYERS && inUnion(other.tris, toFace(other, middle));
    });
  };
  return faces.filter((face) => !covered(face)).sort((a, b) => b.areaM2 - a.areaM2).map((face, i) => ({ ...face, id: String(i + 1) }));
}

type Axes = Pick<RoofFace, 'o' | 'u' | 'v'>;
const onFace = ({ o, u, v }: Axes, [s, t]: Point): Vector => add(o, add(mul(u, s), mul(v, t)));
const toFace = ({ o, u, v }: Axes, p: Vector): Point => [dot(sub(p, o), u), dot(sub(p, o), v)];

export interface Placed {
  c: Vector; // the module's middle
  row: number;
  col: number;
  table?: number;
}

export interface Layout extends Basis {
  across: number; // a module's extent along u
  along: number; // and along v
  modules: Placed[];
}

export type Orient = 'portrait' | 'landscape';

export const extents = ({ lengthMm, widthMm }: PvModule, orient: Orient): [across: number, along: number] => {
  const [short, long] = [Math.min(lengthMm, widthMm), Math.max(lengthMm, widthMm)];
  return orient === 'landscape' ? [long, short] : [short, long];
};

/// Four corners around a module, or a table.
export function cornersOf({ u, v, across, along }: Omit<Layout, 'modules' | 'n'>, c: Vector): Vector[] {
  const [s, t] = [mul(u, across / 2), mul(v, along / 2)];
  return [sub(sub(c, s), t), sub(add(c, s), t), add(add(c, s), t), add(sub(c, s), t)];
}

/// Whether a module still lies on one of the faces.
export const liesOn = (faces: readonly RoofFace[], c: Vector): boolean =>
  faces.some((face) => {
    const above = dot(face.n, sub(c, face.o));
    return above > 0 && above < 2 * STAND + 100 && inUnion(face.tris, toFace(face, c));
  });

export interface FitOptions {
  orient?: Orient;
  setback?: number;
  gap?: number;
  max?: number;
  taken?: readonly (readonly Vector[])[]; // corners of modules that are there already
}

/// Whether a face is at least as long and as wide as a module with its setback. The strips of a curved roof aren't.
export function hasRoom({ tris }: RoofFace, module: PvModule, { orient = 'portrait', setback = 300 }: FitOptions = {}): boolean {
  const { x0, y0, x1, y1 } = boxOf(tris.flat());
  const [across, along] = extents(module, orient);
  return x1 - x0 >= across + 2 * setback && y1 - y0 >= along + 2 * setback;
}

const TRIALS = 6; // places of the grid along each side

/// As many modules as a grid takes in with the whole of each, and the setback round it, on the face.
export function fitFace(face: RoofFace, module: PvModule, { orient = 'portrait', setback = 300, gap = 20, max = Infinity, taken = [] }: FitOptions = {}): Layout {
  const [across, along] = extents(module, orient);
  const tris = face.tris.map((points) => ({ points, box: boxOf(points) }));
  const { x0, y0, x1, y1 } = boxOf(face.tris.flat());
  const there = taken.filter((corners) => Math.abs(dot(face.n, sub(corners[0], face.o))) < 2 * STAND + 100).map((corners) => corners.map((p) => toFace(face, p)));
  const around = (s: number, t: number, by: number): Box => ({ x0: s - by, y0: t - by, x1: s + across + by, y1: t + along + by });
  const apart = (a: Box, b: Box) => a.x1 <= b.x0 || b.x1 <= a.x0 || a.y1 <= b.y0 || b.y1 <= a.y0;
  const fits = (s: number, t: number): boolean => {
    const box = around(s, t, setback);
    const whole = (box.x1 - box.x0) * (box.y1 - box.y0);
    const on = tris.reduce((sum, each) => (apart(each.box, box) ? sum : sum + areaOf(clipped(each.points, box))), 0);
    if (on < whole * 0.9995) return false;
    const own = around(s, t, gap - 0.1);
    return !there.some((other) => areaOf(clipped(other, own)) > 1);
  };
  const [du, dv] = [across + gap, along + gap];
  const room = [x1 - x0 - 2 * setback, y1 - y0 - 2 * setback];
  const counts = [Math.floor((room[0] + gap) / du), Math.floor((room[1] + gap) / dv)];
  const trials = counts[0] * counts[1] > 1500 ? 2 : TRIALS;
  const beside = there.length ? boxOf(there.flat()) : null;
  // a grid in the middle first, then at the far edge, beside what is there, and moved by parts of a module
  const starts = (low: number, free: number, step: number, taken: readonly number[]) => [
    low + free / 2, low + free, ...taken.map((at) => low + ((((at - low) % step) + step) % step)), ...Array.from({ length: trials }, (_, i) => low + (step * i) / trials),
  ];
  let best: Omit<Placed, 'table'>[] = [];
  for (const t0 of starts(y0 + setback, room[1] + gap - counts[1] * dv, dv, beside ? [beside.y1 + gap, beside.y0] : [])) {
    for (const s0 of starts(x0 + setback, room[0] + gap - counts[0] * du, du, beside ? [beside.x1 + gap, beside.x0] : [])) {
      const found: Placed[] = [];
      for (let row = 0, t = t0; t + along <= y1 - setback + 0.5; row++, t += dv) {
        for (let col = 0, s = s0; s + across <= x1 - setback + 0.5; col++, s += du) {
          if (fits(s, t)) found.push({ c: add(onFace(face, [s + across / 2, t + along / 2]), mul(face.n, STAND)), row, col });
        }
      }
      if (found.length > best.length) best = found;
    }
  }
  return { n: face.n, u: face.u, v: face.v, across, along, modules: best.slice(0, max) };
}

export interface RowsAsk {
  site: SolarSite;
  module: PvModule;
  orient?: Orient;
  perRow: number;
  stack: number; // modules up the slope
  rows: number;
  tilt: number;
  azimuth: number;
  hours?: number; // before and after noon in which no row shades the next on the shortest day
  gap?: number;
  origin: Vector; // below the first row's lower corner
}

export interface Rows extends Layout {
  tables: Vector[][]; // corners
  rowPitchMm: number;
  gcr: number; // the tables' share of the ground
}

const LOW = 300; // mm from the ground to a table's lower edge

/// Rows of tables, each behind the one before. Null where the winter sun is too low to space them.
export function groundLayout({ site, module, orient = 'portrait', perRow, stack, rows, tilt, azimuth, hours, gap = 20, origin }: RowsAsk): Rows | null {
  const [across, along] = extents(module, orient);
  const [wide, slant] = [perRow * (across + gap) - gap, stack * (along + gap) - gap];
  const pitch = winterPitch({ slantMm: slant, tilt, azimuth, site, hours });
  if (!pitch) return null;
  const { n, u, v } = basisOf(tilt, azimuth, site);
  const level = unit([v[0], v[1], 0]) ?? [0, 1, 0];
  const modules: Placed[] = [];
  const tables = Array.from({ length: rows }, (_, table) => {
    const foot = add(origin, add(mul(level, table * pitch.pitchMm), [0, 0, LOW]));
    for (let row = 0; row < stack; row++) {
      for (let col = 0; col < perRow; col++) modules.push({ c: add(foot, add(mul(u, col * (across + gap) + across / 2), mul(v, row * (along + gap) + along / 2))), row, col, table });
    }
    return cornersOf({ u, v, across: wide, along: slant }, add(foot, add(mul(u, wide / 2), mul(v, slant / 2))));
  });
  return { n, u, v, across, along, modules, tables, rowPitchMm: pitch.pitchMm, gcr: slant / pitch.pitchMm };
}
