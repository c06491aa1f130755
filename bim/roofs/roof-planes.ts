/// Roof planes: single sloped slabs over an outline that somebody drew, for porches, lean-tos and whatever stands on no
/// closed ring of walls. The first edge is the eave; the plane rises from it towards the inside. One may be of glass.

import { add, anticlockwise, cross, dot, left, mul, polygonArea, sub, unit, type Point, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { levelAbove, readLevels, type Level } from '../model/levels';
import { pinGuard } from '../model/pins';
import { planMap } from '../model/storey-frames';
import { STYLES } from '../walls/openings/solids';
import { hanging } from '../walls/regen';
import { readWalls } from '../walls/wall-model';
import { addElement, addPart, elementsOf, partsOf } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, identifier, inUse, length, ownSet, points, readFields, real, shapeKey, size } from '../write/own-sets';
import type { ModelWriter, Point3 } from '../write/writer';
import { glazedPanes, isRectangle, type Panes } from './glazing';

export const PLANE_PSET = 'Orvane_RoofPlane';
const FIELDS = {
  level: identifier('Level'), // GlobalId of the one that it is drawn on
  points: points('Points'),
  pitch: real('PitchDegrees', 0, 6),
  base: length('Base', 0),
  thickness: size('Thickness', 0),
  along: length('BarsAlong', 0),
  across: length('BarsAcross', 0),
  barW: length('BarWidth', 0),
  barD: length('BarDepth', 0),
  key: identifier('ShapeKey'),
};

export interface Bars {
  along: number; // mm between them along the eave
  across: number; // up the slope
  barW: number;
  barD: number;
}

export interface RoofPlaneSpec {
  points: Point[]; // in the plan of its level
  pitch: number; // degrees
  base: number; // mm from its level up to the underside at the eave
  thickness: number; // mm
  glazed: Bars | null;
}

export interface RoofPlane extends RoofPlaneSpec {
  id: number;
  guid: string;
  level: string;
  storey: number | null; // that contains it
  key: string;
  parts: number[];
}

export const PLANE_DEFAULTS = { pitch: 15, thickness: 200 };
export const BAR_DEFAULTS: Bars = { along: 600, across: 600, barW: 50, barD: 80 };
const LEAST_AREA = 10_000; // mm²
const MOST_PANES = 400;
const PANE = 24; // mm

export function readRoofPlanes(w: ModelWriter): RoofPlane[] {
  if (!inUse(w, PLANE_PSET)) return [];
  return elementsOf(w, 'IFCROOF').flatMap((id) => {
    const set = ownSet(w, id, PLANE_PSET);
    if (!set) return [];
    const { along, across, barW, barD, ...fields } = readFields(set, FIELDS);
    const glazed = along > 0 && across > 0 ? { along, across, barW: barW || BAR_DEFAULTS.barW, barD: barD || BAR_DEFAULTS.barD } : null;
    return [{ ...fields, glazed, id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id), parts: partsOf(w, id) }];
  });
}

export interface PlaneFrame {
  o: Point;
  u: Point; // along the eave
  n: Point; // up the slope, to the left of `u`
}

export function planeFrame(outline: Polygon): PlaneFrame {
  const [o, second] = outline;
  const u = unit(sub(second, o)) ?? [1, 0];
  const side = outline.reduce((sum, p) => sum + cross(u, sub(p, o)), 0);
  const along: Point = side < 0 ? mul(u, -1) : u;
  return { o, u: along, n: left(along) };
}

const slopeOf = (degrees: number): number => Math.tan((degrees * Math.PI) / 180);

export interface PlanePanes extends Panes {
  s0: number; // mm along the eave
  t0: number; // mm up the slope
}

/// How a plane of glass is divided; null for another one.
export function glazingOf({ points: outline, pitch, glazed }: Pick<RoofPlaneSpec, 'points' | 'pitch' | 'glazed'>): PlanePanes | { error: string } | null {
  if (!glazed) return null;
  if (!isRectangle(outline)) return { error: 'res.err.glazedrect' };
  const { o, u, n } = planeFrame(outline);
  const up = Math.hypot(1, slopeOf(pitch));
  const [s, d] = [outline.map((p) => dot(sub(p, o), u)), outline.map((p) => dot(sub(p, o), n) * up)];
  const [s0, t0] = [Math.min(...s), Math.min(...d)];
  const panes = glazedPanes({ length: Math.max(...s) - s0, width: Math.max(...d) - t0, alongSpacing: glazed.along, acrossSpacing: glazed.across, barWidth: glazed.barW });
  return 'error' in panes ? panes : { ...panes, s0, t0 };
}

function check({ points: outline, pitch, glazed }: Pick<RoofPlaneSpec, 'points' | 'pitch' | 'glazed'>): void {
  if (outline.length < 3 || Math.abs(polygonArea(outline)) < LEAST_AREA) refuse('res.err.plane');
  if (!(pitch >= 0 && pitch < 80)) refuse('model.err.pitch');
  const panes = glazingOf({ points: outline, pitch, glazed });
  if (!panes) return;
  if ('error' in panes) refuse(panes.error);
  if (panes.count > MOST_PANES) refuse('res.err.glazedmany');
}

// Writing

/// A solid over a sloped polygon, as deep upwards everywhere.
export function planarUp(w: ModelWriter, corners: readonly Point3[], depth: number): number {
  // summed over all corners, since the first three may lie in a line
  const sum = corners.reduce<[number, number, number]>(([x, y, z], a, i) => {
    const b = corners[(i + 1) % corners.length];
    return [x + (a[1] - b[1]) * (a[2] + b[2]), y + (a[2] - b[2]) * (a[0] + b[0]), z + (a[0] - b[0]) * (a[1] + b[1])];
  }, [0, 0, 0]);
  const long = Math.hypot(...sum) * (sum[2] < 0 ? -1 : 1);
  const N: Point3 = [sum[0] / long, sum[1] / long, sum[2] / long];
  const flat = Math.hypot(N[0], N[1]);
  const X: Point3 = flat < 1e-9 ? [1, 0, 0] : [-N[1] / flat, N[0] / flat, 0];
  const Y: Point3 = [N[1] * X[2] - N[2] * X[1], N[2] * X[0] - N[0] * X[2], N[0] * X[1] - N[1] * X[0]];
  const [o] = corners;
  const profile = corners.map((p): Point => {
    const d = [p[0] - o[0], p[1] - o[1], p[2] - o[2]];
    return [d[0] * X[0] + d[1] * X[1] + d[2] * X[2], d[0] * Y[0] + d[1] * Y[1] + d[2] * Y[2]];
  });
  // upwards in the plane's own axes
  return w.extrudeAt(w.profile(anticlockwise(profile)), w.axisFrame(o, N, X), depth, [X[2], Y[2], N[2]]);
}

function writePlane(w: ModelWriter, plane: RoofPlane, levels: readonly Level[]): boolean {
  const drawn = levels.find(({ guid }) => guid === plane.level);
  const holding = levels.find(({ id }) => id === plane.storey);
  if (!drawn || !holding) return false;
  const { points: outline, pitch, thickness, glazed } = plane;
  const z = drawn.elevation + plane.base - holding.elevation;
  const key = shapeKey(outline, pitch * 1000, thickness, glazed, z);
  if (key === plane.key) return false;
  const map = planMap(w, drawn.id, holding.id);
  const corners = outline.map(map);
  const { o, u, n } = planeFrame(corners);
  const slope = slopeOf(pitch);
  const up = Math.hypot(1, slope);
  const height = (p: Point): number => z + slope * dot(sub(p, o), n);
  if (plane.parts.length) w.dropProduct(plane.parts);
  const panes = glazingOf({ ...plane, points: corners });
  if (panes && !('error' in panes) && glazed) writeGlass(w, plane.id, { o, u, n, z, slope }, panes, glazed);
  else w.setShape(plane.id, [w.rep('body', 'Body', 'SweptSolid', [planarUp(w, corners.map((p): Point3 => [...p, height(p)]), thickness * up)])]);
  const area = Math.abs(polygonArea(outline));
  w.upsertQto(plane.id, 'Qto_RoofBaseQuantities', [['GrossArea', 'area', area * up], ['NetArea', 'area', area * up], ['ProjectedArea', 'area', area]]);
  const { id: _, guid: __, glazed: bars, ...fields } = plane;
  // an empty value would leave the old bars standing
  w.upsertPset(plane.id, PLANE_PSET, fieldRows(w, FIELDS, { ...fields, ...(bars ?? { along: 0, across: 0 }), key }));
  return true;
}

function writeGlass(w: ModelWriter, id: number, { o, u, n, z, slope }: PlaneFrame & { z: number; slope: number }, panes: PlanePanes, { barW, barD }: Bars): void {
  const { cols, rows, paneW, paneH, s0, t0 } = panes;
  const cos = 1 / Math.hypot(1, slope);
  const N: Point3 = [-n[0] * slope * cos, -n[1] * slope * cos, cos];
  /// A box along the eave, up the slope and out of the plane.
  const solid = (s: number, d: number, from: number, wide: number, high: number, deep: number): number => {
    const [x, y] = add(o, add(mul(u, s), mul(n, d * cos)));
    const at: Point3 = [x + N[0] * from, y + N[1] * from, z + d * slope * cos + N[2] * from];
    return w.extrudeAt(w.profile([[0, 0], [wide, 0], [wide, high], [0, high]]), w.axisFrame(at, N, [...u, 0] as Point3), deep);
  };
  const height = rows * paneH + (rows - 1) * barW;
  const bars = [
    ...Array.from({ length: cols - 1 }, (_, i) => solid(s0 + (i + 1) * paneW + i * barW, t0, 0, barW, height, barD)),
    // bars across go from one upright bar to the next
    ...Array.from({ length: rows - 1 }, (_, j) => j).flatMap((j) => Array.from({ length: cols }, (_, i) => solid(s0 + i * (paneW + barW), t0 + (j + 1) * paneH + j * barW, 0, paneW, barW, barD))),
  ];
  const glass = Array.from({ length: rows }, (_, j) => j).flatMap((j) =>
    Array.from({ length: cols }, (_, i) => solid(s0 + i * (paneW + barW), t0 + j * (paneH + barW), barD - PANE, paneW, paneH, PANE)));
  const part = (className: string, name: string, predefined: string, style: 'frame' | 'glass', items: number[]) => {
    if (!items.length) return;
    const made = addPart(w, id, { className, name, predefined });
    const { name: styled, rgb, transparency } = STYLES[style];
    for (const item of items) w.styleItem(item, w.surfaceStyle(t(styled), rgb, transparency));
    w.setShape(made, [w.rep('body', 'Body', 'SweptSolid', items)]);
  };
  // the parts are all that it is made of
  const line = w.touch(id);
  const old = w.read.r(id, 'Representation');
  if (old !== undefined) {
    w.write({ ...line, Representation: null });
    w.dropTree(old);
  }
  part('IFCMEMBER', t('res.rp.bars'), 'MULLION', 'frame', bars);
  part('IFCPLATE', t('res.rp.glass'), 'SHEET', 'glass', glass);
}

/// The highest wall top of a level, above it.
export function wallsTop(w: ModelWriter, { id, height }: Level): number {
  const tops = readWalls(w, id).map((wall) => wall.baseOffset + wall.height);
  return tops.length ? Math.max(...tops) : height;
}

export interface NewRoofPlane extends Partial<RoofPlaneSpec> {
  level: string; // GlobalId
  points: Point[];
  guid?: string;
}

export function placeRoofPlaneIn(w: ModelWriter, { level, guid, ...given }: NewRoofPlane): OpResult & { id: number } {
  const spec = { ...PLANE_DEFAULTS, glazed: null, ...given };
  check(spec);
  const levels = readLevels(w);
  const drawn = levels.find((each) => each.guid === level) ?? refuse('model.err.nolevel');
  const storey = levelAbove(levels, drawn.id)?.id ?? drawn.id;
  const made = addElement(w, { className: 'IFCROOF', storey, guid, name: t('res.roofplane'), objectType: 'Roof plane', predefined: 'FREEFORM' });
  writePlane(w, { ...spec, base: spec.base ?? wallsTop(w, drawn), ...made, level, storey, key: '', parts: [] }, levels);
  return { id: made.id, ids: [made.id] };
}

export const placeRoofPlane = (spec: NewRoofPlane): Operation<OpResult> => op((w) => placeRoofPlaneIn(w, spec));

export type RoofPlaneChanges = Partial<Omit<RoofPlaneSpec, 'glazed'>> & { glazed?: Partial<Bars> | false | null };

const find = (w: ModelWriter, guid: string): RoofPlane => readRoofPlanes(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');

export const changeRoofPlane = (guid: string, { glazed, thickness, ...changes }: RoofPlaneChanges): Operation<OpResult> =>
  op((w) => {
    const id = w.byGuid(guid);
    if (id !== null) pinGuard(w, id);
    const old = find(w, guid);
    const next: RoofPlane = {
      ...old,
      ...changes,
      thickness: thickness && thickness > 0 ? thickness : old.thickness,
      glazed: glazed === undefined ? old.glazed : glazed ? { ...BAR_DEFAULTS, ...old.glazed, ...glazed } : null,
      key: '',
    };
    check(next);
    writePlane(w, next, readLevels(w));
    return { id: old.id, ids: [old.id] };
  });

/// Takes a plane through a motion of the plan. Its first edge stays the eave.
export function xformRoofPlaneIn(w: ModelWriter, guid: string, { pt }: { pt(p: Point): Point }): void {
  const plane = find(w, guid);
  writePlane(w, { ...plane, points: plane.points.map(pt), key: '' }, readLevels(w));
}

/// Draws a plane on another level, inside a run that has put it where that level's planes are held.
export function putPlaneOn(w: ModelWriter, guid: string, level: string, base: number): void {
  writePlane(w, { ...find(w, guid), level, base, key: '' }, readLevels(w));
}

export const removeRoofPlanes = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    const gone = readRoofPlanes(w).filter(({ guid }) => guids.includes(guid));
    for (const { id } of gone) pinGuard(w, id);
    if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [...parts, id]));
    return { id: null, ids: [] };
  });

/// Keeps the planes at their height above the level that they are drawn on.
export function syncRoofPlanes(w: ModelWriter): number {
  const planes = readRoofPlanes(w);
  const levels = planes.length ? readLevels(w) : [];
  return planes.filter((plane) => writePlane(w, plane, levels)).length;
}

hanging.push(syncRoofPlanes);
