/// Curves with arcs as IFC lines: a curved wall's axis, and closed outlines.

import { arcMid, arcOf, flatPoly, type PathPoint } from '../../base/arcs';
import { refuse } from '../../base/refusal';
import type { LineValue } from '../ifc/types';
import type { ModelWriter } from '../write/writer';
import type { WallPlan } from './wall';
import { wallAxes } from './wall-geometry';

/// The axis of a curved wall in the wall's own axes.
export function arcAxisCurve(w: ModelWriter, wall: Pick<WallPlan, 'a' | 'b' | 'bulge'>): number {
  const arc = arcOf(wall.a, wall.b, wall.bulge) ?? refuse('walls.err.small');
  const [x, y] = wallAxes(wall).toLocal(arc.C);
  const place = w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2mm(x, y)), null);
  const circle = w.make('IFCCIRCLE', w.H(place), w.round(w.u(arc.R)));
  const trim = (at: number) => [w.H(w.point2mm(at, 0))];
  return w.make('IFCTRIMMEDCURVE', w.H(circle), trim(0), trim(arc.chord), arc.sg > 0, w.E('CARTESIAN'));
}

/// A closed outline. IFC2X3 has no curve of points and arcs, so there the arcs are polygons.
export function profileCurve(w: ModelWriter, points: readonly PathPoint[]): number {
  if (!w.v4 || !points.some(([, , bulge]) => bulge)) return w.polyline2(flatPoly(points), true);
  const list: number[][] = [];
  const enter = (x: number, y: number) => list.push([w.round(w.u(x)), w.round(w.u(y))]);
  const segments: LineValue[] = [];
  let at = enter(points[0][0], points[0][1]);
  points.forEach(([x, y, bulge], i) => {
    const last = i === points.length - 1;
    const [nx, ny] = points[last ? 0 : i + 1];
    const middle = bulge ? enter(...arcMid([x, y], [nx, ny], bulge)) : 0;
    const end = last ? 1 : enter(nx, ny);
    segments.push(middle ? w.T('IFCARCINDEX', [at, middle, end]) : w.T('IFCLINEINDEX', [at, end]));
    at = end;
  });
  const coordinates = w.makeNamed('IFCCARTESIANPOINTLIST2D', { CoordList: list });
  return w.makeNamed('IFCINDEXEDPOLYCURVE', { Points: w.H(coordinates), Segments: segments, SelfIntersect: false });
}
