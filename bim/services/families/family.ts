/// Products of manufacturers: a body with its connections, in millimetres in its own frame. One is either equipment that
/// stands by itself, or sits in a run as a valve does.

import { add, cross, dot, mul, sub, unit, type Vector } from '../../../base/plane-frame';
import type { Point } from '../../../base/plane';
import type { RunSection } from '../runs/run';
import { DUCT_SYSTEMS, PIPE_SYSTEMS, type RunKind } from '../runs/systems';
import { INLINE } from '../runs/valves';
import { idFor, type SpecError } from '../specs/spec';

/**
 * `size` is the diameter of a round connection and the width of a rectangular one, whose height is
 * `h`. `axis` has length 1 and points out of the product. An empty `nominal` means that only the
 * measure counts.
 */
export interface FamilyPort {
  name: string;
  kind: RunKind;
  system: string;
  direction: 'in' | 'out';
  shape: 'round' | 'rect';
  size: number;
  h?: number;
  nominal: string;
  x: number;
  y: number;
  z: number;
  axis: Vector;
}

/**
 * Both lists are flat: three positions make a point, and three indices, each the number of a
 * point, make a triangle.
 */
export interface FamilyBody {
  positions: number[];
  indices: number[];
}

export interface Family {
  id: string;
  name: string;
  maker: string;
  model: string;
  role: 'equipment' | 'inline';
  base: string; // the in-line kind that it stands for
  ports: FamilyPort[];
  body: FamilyBody;
  source: { file: string; format: string };
  rev: number;
}

/**
 * `families` is held both on saving and on reading. Ports beyond the fortieth are dropped without
 * a refusal, while too many triangles refuse the product.
 */
export const FAMILY_LIMITS = { families: 100, triangles: 20_000, name: 80, ports: 40 };

/**
 * Gives an empty record for what is not an object, so that reading a field of it cannot throw.
 */
const record = (value: unknown): Record<string, unknown> => (typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {});
const text = (value: unknown, most = FAMILY_LIMITS.name): string => (typeof value === 'string' || typeof value === 'number' ? String(value).trim().slice(0, most) : '');
/**
 * Takes a decimal comma, so `42,2` is 42.2. Blank text gives NaN and not the 0 that Number would
 * make of it, so an empty field is noticed.
 */
const number = (value: unknown): number => (typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value.replace(',', '.')) : NaN);
/**
 * The `|| 0` keeps -0 out: -0.04 rounds to -0 and comes back as 0.
 */
const tenth = (value: number) => Math.round(value * 10) / 10 || 0;

type Cleaned = { family: Family; error?: undefined } | { error: SpecError };
const wrong = (key: string, fill: Record<string, unknown> = {}): { error: SpecError } => ({ error: { key, fill } });

/**
 * Returns a port or the reason against it; the caller tells them apart by `key`, which a port does
 * not have.
 */
function cleanPort(raw: unknown, i: number): FamilyPort | SpecError {
  const given = record(raw);
  const kind = given.kind === 'duct' ? 'duct' : 'pipe';
  const table = kind === 'pipe' ? PIPE_SYSTEMS : DUCT_SYSTEMS;
  const [x, y, z, size, h] = [given.x, given.y, given.z, given.size, given.h].map(number);
  const axis = Array.isArray(given.axis) ? unit(given.axis.map(number) as unknown as Vector) : null;
  // A connection without a name is called by its place, the first being `1`.
  const name = text(given.name) || String(i + 1);
  // Position, axis and size are required, as nothing could stand in for them. An absent size is
  // NaN and fails the comparison too.
  if (![x, y, z].every(Number.isFinite) || !axis?.every(Number.isFinite) || !(size > 0 && size < 20_000)) return { key: 'mep.oem.err.port', fill: { name } };
  // Only a duct can be rectangular; a pipe is made round whatever was given.
  const rect = given.shape === 'rect' && kind === 'duct';
  return {
    name, kind,
    system: Object.hasOwn(table, String(given.system)) ? String(given.system) : Object.keys(table)[0],
    direction: given.direction === 'out' ? 'out' : 'in',
    shape: rect ? 'rect' : 'round',
    size, ...(rect && { h: h > 0 ? h : size }),
    nominal: text(given.nominal, 20),
    x: tenth(x), y: tenth(y), z: tenth(z),
    axis: [axis[0], axis[1], axis[2]],
  };
}

/**
 * The one gate for products from the form and from the model. It takes values of unknown shape,
 * replaces what has a sensible default and refuses the rest with a text key.
 */
export function cleanFamily(raw: unknown): Cleaned {
  const given = record(raw);
  const name = text(given.name);
  if (!name) return wrong('mep.oem.err.name');
  const body = record(given.body);
  const positions = Array.isArray(body.positions) ? body.positions.map(number) : [];
  const indices = Array.isArray(body.indices) ? body.indices.map(number) : [];
  const points = positions.length / 3;
  // Needs at least one whole triangle, and no index beyond the points: nine positions are three
  // points, so indices run from 0 to 2.
  const sound = positions.every(Number.isFinite) && indices.length >= 3 && indices.length % 3 === 0 && indices.every((i) => Number.isInteger(i) && i >= 0 && i < points);
  if (!sound) return wrong('mep.oem.err.body');
  if (indices.length / 3 > FAMILY_LIMITS.triangles) return wrong('mep.oem.err.big', { n: FAMILY_LIMITS.triangles, have: indices.length / 3 });
  const ports: FamilyPort[] = [];
  for (const [i, row] of (Array.isArray(given.ports) ? given.ports.slice(0, FAMILY_LIMITS.ports) : []).entries()) {
    const port = cleanPort(row, i);
    if ('key' in port) return { error: port };
    // Runs refer to a connection by its name, so names must differ. A nameless second port is
    // called `2` and clashes with a first one named `2`.
    if (ports.some((one) => one.name === port.name)) return wrong('mep.oem.err.twice', { name: port.name });
    ports.push(port);
  }
  const source = record(given.source);
  const role = given.role === 'inline' ? 'inline' : 'equipment';
  const family: Family = {
    id: text(given.id, 60).replace(/[^\w-]/g, '') || idFor(name, []),
    name, maker: text(given.maker), model: text(given.model), role,
    base: role === 'inline' ? text(given.base) : '',
    ports,
    body: { positions: positions.map(tenth), indices },
    source: { file: text(source.file), format: text(source.format) },
    rev: Math.max(1, Math.trunc(number(given.rev)) || 1),
  };
  if (role === 'equipment') return ports.length ? { family } : wrong('mep.oem.err.noports');
  // Judged on the cleaned ports, so the frame holds for the rounded positions that are stored.
  const frame = inlineFrame(family);
  if (!frame.ok) return wrong(frame.error);
  // The base has to be a known in-line kind for the same medium, so a duct kind is refused for a
  // product with pipe connections.
  return Object.hasOwn(INLINE, family.base) && INLINE[family.base].on === frame.kind ? { family } : wrong(`mep.oem.err.base.${frame.kind}`);
}

/// The corners of a body seen from above, anticlockwise.
export function planHull({ positions }: FamilyBody): Point[] {
  // Points that share a rounded millimetre from above count as one, and the first of them is kept
  // with its exact position.
  const seen = new Map<string, Point>();
  for (let i = 0; i < positions.length; i += 3) {
    const key = `${Math.round(positions[i])},${Math.round(positions[i + 1])}`;
    if (!seen.has(key)) seen.set(key, [positions[i], positions[i + 1]]);
  }
  // The chains below need the points from left to right, and from low to high where x is equal.
  const points = [...seen.values()].sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  if (points.length < 3) return points;
  // Walks the sorted points and keeps one side of the outline.
  const chain = (all: readonly Point[]) => {
    const found: Point[] = [];
    for (const p of all) {
      while (found.length > 1) {
        const [a, b] = found.slice(-2);
        // Positive means a left turn at b. For [0, 0], [50, 0], [100, 0] it is 0, so the middle
        // point goes as well.
        if ((b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0]) > 0) break;
        found.pop();
      }
      found.push(p);
    }
    // The last point is also the first of the other chain, so it is left out here.
    return found.slice(0, -1);
  };
  return [...chain(points), ...chain(points.toReversed())].map(([x, y]) => [tenth(x), tenth(y)]);
}

// In a run

const ALONG = 0.9986; // cosine of the 3° that a connection may lean

export type InlineFrame = { ok: true; a: Vector; b: Vector; ex: Vector; L: number; kind: RunKind } | { ok: false; error: string };

/// The line through a product that sits in a run: it has two connections that face away from one another.
export function inlineFrame({ ports }: Pick<Family, 'ports'>): InlineFrame {
  // The checks run in order: the later ones rely on exactly two ports, and on a length that can be
  // divided by.
  const no = (why: string): InlineFrame => ({ ok: false, error: `mep.oem.err.${why}` });
  if (ports.length !== 2) return no('twoports');
  const [one, two] = ports;
  if (one.kind !== two.kind) return no('samekind');
  const [a, b]: Vector[] = [[one.x, one.y, one.z], [two.x, two.y, two.z]];
  const L = Math.hypot(...sub(b, a));
  if (L < 1) return no('apart');
  const ex = mul(sub(b, a), 1 / L);
  // The first axis has to point against the line and the second along it, so ports given in either
  // order pass if they face outwards. The test needs axes of length 1.
  if (dot(one.axis, ex) > -ALONG || dot(two.axis, ex) < ALONG) return no('inline');
  return { ok: true, a, b, ex, L, kind: one.kind };
}

/**
 * The part of `v` at right angles to `to`, which must have length 1. Null means that the two are
 * parallel and give no direction.
 */
const square = (v: Vector, to: Vector): Vector | null => {
  const left = sub(v, mul(to, dot(v, to)));
  return Math.hypot(...left) < 1e-6 ? null : unit(left);
};

/// Puts a product with its first connection at a point of a run, along the run's direction.
export function placeInline(family: Pick<Family, 'ports'>, at: Vector, d: Vector, up: Vector = [0, 0, 1]): { L: number; dir(v: Vector): Vector; map(p: Vector): Vector } | null {
  const frame = inlineFrame(family);
  if (!frame.ok) return null;
  const { a, ex, L } = frame;
  // The product's own top is its z, or its y when its connections lie one above the other.
  const ez = square([0, 0, 1], ex) ?? square([0, 1, 0], ex)!;
  const ey = cross(ez, ex);
  // With `up` parallel to the run another top is taken: z for a run that is fairly level, x for a
  // steep one. A `d` of [0, 0, 1] with the default `up` ends at x.
  const tz = square(up, d) ?? square(Math.abs(d[2]) < 0.9 ? [0, 0, 1] : [1, 0, 0], d)!;
  const ty = cross(tz, d);
  // Measures a vector along the product's three axes and lays the same amounts along the run's, so
  // lengths stay as they are if `d` has length 1.
  const dir = (v: Vector) => add(add(mul(d, dot(v, ex)), mul(ty, dot(v, ey))), mul(tz, dot(v, ez)));
  // Taking off `a` first puts the first connection exactly on `at`, and the second at L along `d`.
  return { L, dir, map: (p) => add(at, dir(sub(p, a))) };
}

export type Fit = { ok: true } | { ok: false; port: string; want: number; have: number; nominal?: string };

/// Whether a product's connections are of a run's size.
export function sizeFits({ ports }: Pick<Family, 'ports'>, sec: RunSection): Fit {
  for (const { name, size, h, nominal, shape } of ports) {
    if (sec.kind === 'pipe') {
      // A matching name is enough, whatever the diameter, and is compared with both the pipe's
      // size and its label.
      const named = !!nominal && !!sec.p && (nominal === sec.p.size || nominal === sec.label);
      // Without a matching name the diameter may differ by 1 mm; for ducts, width and height may
      // each differ by 2 mm and the shape has to agree.
      if (!named && Math.abs(size - (sec.od ?? 0)) > 1) return { ok: false, port: name, want: Math.round((sec.od ?? 0) * 100) / 100, have: size, nominal };
    } else if (Math.abs(size - sec.w) > 2 || Math.abs((h ?? size) - sec.h) > 2 || (shape === 'round') !== sec.round) return { ok: false, port: name, want: Math.round(sec.w), have: size };
  }
  return { ok: true };
}
