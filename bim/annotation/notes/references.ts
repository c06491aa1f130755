/// What notes and dimensions hold on to: free points, and places on walls, doors and windows, columns and grid lines.
/// They are found again each time something is drawn, so a dimension follows what it measures.

import { along, cross, direction, distance, meetLines, mix, sub, unit, type Point } from '../../../base/plane';
import { referencePoint } from '../../walls/dimensions';
import { isLocationLine } from '../../walls/location-line';
import type { LocationLine } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import type { AnnoRef, AnnoSpec } from './plan-annos';
import { columnPoints, openingPoint, wallPoint, type PlanContext } from './plan-context';

const line = (value: unknown): LocationLine => (isLocationLine(value) ? value : 'center');

/// The plan point that a reference stands for; null when its element is gone. Without a context it is the point that it
/// gave when it was made.
export function refPoint(ref: AnnoRef, context?: PlanContext): { p: Point } | null {
  const { k, p, c } = ref;
  if (k === 'p') return p ? { p } : null;
  const found = !context || k === 'm' ? c : onElement(ref, context);
  return found ? { p: found } : null;
}

function onElement(ref: AnnoRef, context: PlanContext): Point | null {
  const { walls, openings, columns, grids } = context;
  const grid = (tag: unknown) => grids.find((each) => each.tag === tag);
  if (ref.k === 'w') {
    const wall = walls.get(String(ref.wall));
    if (wall) return wallPoint(context, wall, line(ref.reference), Number(ref.station));
    return referencePoint({ wall: String(ref.wall), reference: line(ref.reference), station: Number(ref.station) }, context.glass);
  }
  if (ref.k === 'o') {
    const opening = openings.get(String(ref.open));
    return opening ? openingPoint(context, opening, ref.edge, line(ref.reference)) : null;
  }
  if (ref.k === 'c') {
    const column = columns.get(String(ref.col));
    return column ? (columnPoints(column)[ref.at === 'c' ? 0 : Number(ref.at)] ?? null) : null;
  }
  if (ref.k === 'g') {
    const found = grid(ref.grid);
    return found ? mix(found.a, found.b, Number(ref.s)) : null;
  }
  if (ref.k !== 'x' || !Array.isArray(ref.grids)) return null;
  const [a, b] = ref.grids.map(grid);
  return a && b ? meetLines(a.a, sub(a.b, a.a), b.a, sub(b.b, b.a)) : null;
}

/// A reference with the point that it gives now.
export const withPoint = (ref: AnnoRef, context: PlanContext): AnnoRef => (ref.k === 'p' ? ref : { ...ref, c: refPoint(ref, context)?.p ?? [0, 0] });

/// What a note can say of the element that it points at.
export interface ElementWords {
  id: number;
  name: string;
  type: string;
  mark: string;
  width?: number; // mm, as the other sizes
  height?: number;
  thickness?: number;
  level: string;
  props(path: string): string; // "Set.Property"
}

export function refElement(ref: AnnoRef | undefined, { walls, openings, columns, levels, propOf }: PlanContext): ElementWords | null {
  const wall = ref?.k === 'w' ? walls.get(String(ref.wall)) : undefined;
  const opening = ref?.k === 'o' ? openings.get(String(ref.open)) : undefined;
  const column = ref?.k === 'c' ? columns.get(String(ref.col)) : undefined;
  const found = wall ?? opening ?? column;
  if (!found) return null;
  const { id, storey } = found;
  return {
    id,
    name: wall?.name ?? opening?.name ?? '',
    type: wall?.typeName ?? opening?.typeName ?? '',
    mark: wall?.mark ?? opening?.mark ?? '',
    ...(wall && { thickness: wall.t, ...(wall.fixedHeight && { height: wall.fixedHeight }) }),
    ...(opening && { width: opening.width, height: opening.height }),
    ...(column && { width: column.width, height: column.h - column.baseOffset }),
    level: levels.find((level) => level.id === storey)?.name ?? '',
    props: (path) => propOf(id, path),
  };
}

// What lies under the pointer

interface Found {
  ref: AnnoRef;
  p: Point;
}

const FACES = ['exterior', 'interior', 'center'] as const;

/// The element's own points within reach: what a person aims at when a dimension is to follow.
function placesNear(p: Point, reach: number, context: PlanContext): Found[] {
  const found: Found[] = [];
  const add = (ref: AnnoRef) => {
    const at = refPoint(ref, context)?.p;
    if (at && distance(at, p) <= reach) found.push({ ref: { ...ref, c: at }, p: at });
  };
  for (const wall of context.wallsHere) {
    const { s, off } = wallGeom(wall).param(p);
    if (Math.abs(off) > wall.t / 2 + reach || s < -wall.t - reach || s > wall.len + wall.t + reach) continue;
    for (const reference of FACES) for (const station of [0, 1]) add({ k: 'w', wall: wall.guid, reference, station });
  }
  for (const { guid, wallGuid, offset, width } of context.openings.values()) {
    const wall = context.walls.get(wallGuid);
    const at = wall && wallGeom(wall).param(p);
    if (!at || Math.abs(at.off) > wall.t / 2 + reach || at.s < offset - reach || at.s > offset + width + reach) continue;
    for (const reference of FACES) for (const edge of ['s', 'e']) add({ k: 'o', open: guid, edge, reference });
  }
  for (const column of context.columns.values()) columnPoints(column).forEach((_, i) => add({ k: 'c', col: column.guid, at: i ? String(i) : 'c' }));
  context.grids.forEach((a, i) => context.grids.slice(i + 1).forEach((b) => add({ k: 'x', grids: [a.tag, b.tag] })));
  return found;
}

/// What a point means: a place on an element where one is within reach, else a point of a wall's face or of a grid line,
/// else the point itself. `caught` is where the pointer was caught.
export function pickRef(p: Point, caught: Point | null, reach: number, context: PlanContext): Found {
  const at = caught ?? p;
  const nearest = (all: readonly Found[], from: Point) => all.reduce<Found | null>((best, each) => (!best || distance(each.p, from) < distance(best.p, from) - 0.01 ? each : best), null);
  const place = nearest(placesNear(at, caught ? 1 : reach, context), at) ?? (caught ? nearest(placesNear(p, reach, context), p) : null);
  if (place) return place;
  const lines = linesNear(at, caught ? 1 : reach, context);
  return nearest(lines, at) ?? { ref: { k: 'p', p: at }, p: at };
}

/// The same for what a leader points at: anywhere on a door or window means that one.
export function pickElement(p: Point, caught: Point | null, reach: number, context: PlanContext): Found {
  const found = pickRef(p, caught, reach, context);
  if (found.ref.k !== 'p' && found.ref.k !== 'w') return found;
  for (const { guid, wallGuid, offset, width } of context.openings.values()) {
    const wall = context.walls.get(wallGuid);
    const at = wall && wallGeom(wall).param(p);
    if (!at || Math.abs(at.off) > wall.t / 2 + reach || at.s < offset || at.s > offset + width) continue;
    const ref = { k: 'o', open: guid, edge: at.s < offset + width / 2 ? 's' : 'e', reference: 'center' };
    const edge = refPoint(ref, context);
    if (edge) return { ref: { ...ref, c: edge.p }, p: edge.p };
  }
  return found;
}

function linesNear(p: Point, reach: number, context: PlanContext): Found[] {
  const found: Found[] = [];
  const add = (ref: AnnoRef) => {
    const at = refPoint(ref, context)?.p;
    if (at && distance(at, p) <= reach) found.push({ ref: { ...ref, c: at }, p: at });
  };
  for (const wall of context.wallsHere) {
    const g = wallGeom(wall);
    const { s, off } = g.param(p);
    if (s <= 0 || s >= g.L || Math.abs(off) > wall.t / 2 + reach) continue;
    for (const reference of FACES) add({ k: 'w', wall: wall.guid, reference, station: Math.round((s / g.L) * 1e6) / 1e6 });
  }
  for (const { tag, a, b } of context.grids) {
    const u = unit(sub(b, a));
    const s = u ? ((p[0] - a[0]) * u[0] + (p[1] - a[1]) * u[1]) / distance(a, b) : -1;
    if (s >= 0 && s <= 1) add({ k: 'g', grid: tag, s });
  }
  return found;
}

// Angles

export interface Angle {
  at: Point;
  arms: [Point, Point]; // unit vectors
}
export interface Sweep extends Angle {
  a0: number; // radians; the arc runs to a1, the shorter way
  a1: number;
  degrees: number;
}

export function angleBasis(spec: Pick<AnnoSpec, 'refs'> & { mode?: unknown; walls?: unknown; signs?: unknown }, context?: PlanContext): Angle | null {
  if (spec.mode === 'walls') {
    const guids = Array.isArray(spec.walls) ? spec.walls.map(String) : [];
    const [v, w] = guids.map((guid) => context?.walls.get(guid));
    const [d, e] = [v, w].map((wall) => wall && unit(sub(wall.b, wall.a)));
    const at = v && w && d && e && Math.abs(cross(d, e)) > 1e-6 ? meetLines(v.a, d, w.a, e) : null;
    if (!at || !d || !e) return null;
    const signs = Array.isArray(spec.signs) ? spec.signs.map((sign) => (Number(sign) < 0 ? -1 : 1)) : [1, 1];
    return { at, arms: [along([0, 0], d, signs[0]), along([0, 0], e, signs[1])] };
  }
  const [at, p, q] = (spec.refs ?? []).map((ref) => refPoint(ref, context)?.p);
  const [d, e] = [p, q].map((each) => (at && each ? unit(sub(each, at)) : null));
  return at && d && e ? { at, arms: [d, e] } : null;
}

const LEAST = 0.05; // degrees

export function angleSweep(spec: Parameters<typeof angleBasis>[0], context?: PlanContext): Sweep | null {
  const basis = angleBasis(spec, context);
  if (!basis) return null;
  const [a0, to] = basis.arms.map(([x, y]) => Math.atan2(y, x));
  let sweep = to - a0;
  if (sweep > Math.PI) sweep -= 2 * Math.PI;
  if (sweep <= -Math.PI) sweep += 2 * Math.PI;
  const degrees = Math.abs((sweep * 180) / Math.PI);
  return degrees < LEAST || degrees > 180 - LEAST ? null : { ...basis, a0, a1: a0 + sweep, degrees };
}

/// A point of an angle's arc.
export const onArc = ({ at, a0, a1 }: Sweep, r: number, t: number): Point => along(at, direction(a0 + (a1 - a0) * t), r);
