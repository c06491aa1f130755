/// The body of a wall in the model: its joined outline in the wall's own axes, extruded to its height. It is
/// read back to tell whether it still fits, so that only walls whose corners changed are written again.

import { arcMid, flatPoly, type PathPoint } from '../../base/arcs';
import type { Point } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { arcAxisCurve, profileCurve } from './arc-curves';
import type { Outline } from './outlines';
import { perFile, readingOf, Readings } from '../write/readings';
import type { Wall } from './wall';
import { toLocal } from './wall-geometry';

/// Bodies that differ by less are as they should be. Files in metres round to a thousandth of a millimetre.
const TOLERANCE = 0.05; // mm

/// The closed profiles of a wall in its own axes; several where another wall runs through it.
function profilesOf(wall: Wall, outline: Outline): PathPoint[][] {
  const profiles: readonly (readonly PathPoint[])[] = outline.bulged ? [outline.bulged] : (outline.pieces ?? [outline]);
  return profiles.map((profile) => toLocal(wall, profile));
}

/// The corners and arc middles that stand for a profile in the file.
function marksOf(w: ModelWriter, profile: readonly PathPoint[]): Point[] {
  if (!w.v4) return flatPoly(profile);
  return profile.flatMap(([x, y, bulge], i): Point[] => {
    const [nx, ny] = profile[(i + 1) % profile.length];
    return bulge ? [[x, y], arcMid([x, y], [nx, ny], bulge)] : [[x, y]];
  });
}

/// Whether a wall's stored body is its outline at its height. A body of another kind is not. One that did fit is
/// looked at again only when its lines, its outline or its place changed.
export function bodyFits(w: ModelWriter, wall: Wall, outline: Outline): boolean {
  const known = fitting(w.file);
  const old = known.get(wall.id);
  if (old?.outline === outline && sameBase(old.wall, wall)) return true;
  const fits = fitsNow(w, wall, outline);
  if (fits) known.set(wall.id, { outline, wall }, readingOf(w, [wall.id, ...linesTo(w, wall.id)], 0));
  else known.delete(wall.id);
  return fits;
}
const fitting = perFile((file) => new Readings<{ outline: Outline; wall: Wall }>(file));

const sameBase = (v: Wall, w: Wall): boolean =>
  v.a[0] === w.a[0] && v.a[1] === w.a[1] && v.b[0] === w.b[0] && v.b[1] === w.b[1] && v.bulge === w.bulge && v.height === w.height;

/// The lines from a product to the points of its body.
function linesTo(w: ModelWriter, product: number): number[] {
  const { read } = w;
  const shape = read.r(product, 'Representation');
  const items = w.bodyItemsOf(product);
  const profiles = items.flatMap((item) => read.r(item, 'SweptArea') ?? []);
  const curves = profiles.flatMap((profile) => read.r(profile, 'OuterCurve') ?? []);
  const points = curves.flatMap((curve) => [read.r(curve, 'Points') ?? [], read.refs(read.a(curve, 'Points'))].flat());
  return [...new Set([...(shape === undefined ? [] : [shape]), ...read.refs(read.a(shape, 'Representations')), ...items, ...profiles, ...curves, ...points])];
}

function fitsNow(w: ModelWriter, wall: Wall, outline: Outline): boolean {
  const items = w.bodyItemsOf(wall.id);
  const profiles = profilesOf(wall, outline);
  const { read, unitMm } = w;
  const near = (a: number, b: number) => Math.abs(a - b) < TOLERANCE;
  return (
    items.length === profiles.length &&
    items.every((item, i) => {
      if (w.file.type(item) !== 'IFCEXTRUDEDAREASOLID' || !near(read.n(item, 'Depth', 0) * unitMm, wall.height)) return false;
      const stored = storedMarks(w, read.r(read.r(item, 'SweptArea'), 'OuterCurve'));
      const marks = marksOf(w, profiles[i]);
      return stored?.length === marks.length && marks.every(([x, y], k) => near(x, stored[k][0]) && near(y, stored[k][1]));
    })
  );
}

function storedMarks(w: ModelWriter, curve: number | undefined): Point[] | null {
  const { read, unitMm } = w;
  const type = w.file.type(curve ?? 0);
  if (type === 'IFCPOLYLINE') {
    const points = read.refs(read.a(curve, 'Points')).slice(0, -1); // closed
    return points.map((id): Point => {
      const [x, y] = read.point(id);
      return [x * unitMm, y * unitMm];
    });
  }
  if (type !== 'IFCINDEXEDPOLYCURVE') return null;
  const list = read.a(read.r(curve, 'Points'), 'CoordList');
  if (!Array.isArray(list)) return null;
  return list.map((pair): Point => (Array.isArray(pair) ? [read.num(pair[0], 0) * unitMm, read.num(pair[1], 0) * unitMm] : [0, 0]));
}

export function writeBody(w: ModelWriter, wall: Wall, outline: Outline): void {
  const solids = profilesOf(wall, outline).map((points) => {
    const profile = w.make('IFCARBITRARYCLOSEDPROFILEDEF', w.E('AREA'), null, w.H(profileCurve(w, points)));
    return w.extrude(profile, 0, wall.height);
  });
  dress(w, wall.id, solids);
  w.setShape(wall.id, [w.rep('axis', 'Axis', 'Curve2D', [axisCurve(w, wall)]), w.rep('body', 'Body', 'SweptSolid', solids)]);
}

/// Gives items the look that the body of a product has of its own: other programs colour the body, not the material.
export function dress(w: ModelWriter, like: number, items: readonly number[]): void {
  const [styled] = w.bodyItemsOf(like).flatMap((item) => w.styledOf(item));
  const styles = styled === undefined ? [] : w.read.refs(w.read.a(styled, 'Styles'));
  if (styles.length) for (const item of items) w.make('IFCSTYLEDITEM', w.H(item), styles.map((style) => w.H(style)), null);
}

/// Takes that look off, so that a body shows its material.
export function undress(w: ModelWriter, product: number): void {
  if (w.paintStyleOf(product) !== null) return;
  for (const styled of w.bodyItemsOf(product).flatMap((item) => w.styledOf(item))) w.dropTree(styled);
}

export function axisCurve(w: ModelWriter, wall: Wall): number {
  return wall.bulge ? arcAxisCurve(w, wall) : w.polyline2([[0, 0], [wall.len, 0]]);
}
