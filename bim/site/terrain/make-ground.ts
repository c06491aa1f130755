/// Puts a survey into the model: from the map to the building, thinned to what a person wants to carry, as triangles
/// where it has breaklines.

import { buildSurface, clampDetail, groundCell, joinLines, strays, thinned, thinReport, type Corner, type GroundPoint } from '../../../engines/terrain';
import type { Point } from '../../../base/plane';
import { mapUnitOf, readConversion, readModelCrs } from '../georef/georef-model';
import type { ModelWriter } from '../../write/writer';
import type { Survey } from './survey';
import type { TerrainSpec } from './terrain';

export interface GroundPlace {
  /// From the survey's coordinates, in its unit, into the model's world in mm.
  to(p: GroundPoint): GroundPoint;
  offset: Point; // mm taken off in the plan
  datum: number; // mm taken off the heights
  how: 'map' | 'moved' | 'same';
}

const FAR = 2_000_000; // mm from the building, beyond which coordinates are those of a map

/// Coordinates of the survey's own system in those of the model's, where both are known and differ.
export type Reproject = (x: number, y: number) => readonly [number, number];

/// The survey without the points that have no place in the model's system. Null for triangles, which can't do without.
export function within(survey: Survey, reproject: Reproject): Survey | null {
  const has = ({ x, y }: GroundPoint) => reproject(x, y).every(Number.isFinite);
  const pts = survey.pts.filter(has);
  if (survey.faces.length) return pts.length === survey.pts.length ? survey : null;
  return { ...survey, pts, lines: survey.lines.map((line) => line.filter(has)).filter(({ length }) => length > 1) };
}

/// The survey without the points that lie far beyond all others, and without the triangles that reach there.
export function withoutStrays(survey: Survey): Survey {
  const far = strays([...survey.pts, ...survey.lines.flat()]);
  if (!far.size) return survey;
  const number = new Int32Array(survey.pts.length).fill(-1);
  const pts = survey.pts.filter((p) => !far.has(p));
  for (let i = 0, at = 0; i < survey.pts.length; i++) if (!far.has(survey.pts[i])) number[i] = at++;
  const faces: number[] = [];
  for (let i = 0; i + 2 < survey.faces.length; i += 3) {
    const corners = [0, 1, 2].map((k) => number[survey.faces[i + k]]);
    if (corners.every((v) => v >= 0)) faces.push(...corners);
  }
  return { ...survey, pts, faces, lines: survey.lines.map((line) => line.filter((p) => !far.has(p))).filter(({ length }) => length > 1) };
}

/// Where a survey lies in the model. A model on the map knows it. Else ground whose coordinates lie far away comes to
/// the building: its middle to `to`, and its height there to zero.
export function placeOf(w: ModelWriter, survey: Survey, unitMm: number, to: Point, reproject: Reproject | null): GroundPlace {
  const all = [...survey.pts, ...survey.lines.flat()];
  const box = all.reduce(({ x0, y0, x1, y1 }, { x, y }) => ({ x0: Math.min(x0, x), y0: Math.min(y0, y), x1: Math.max(x1, x), y1: Math.max(y1, y) }), { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity });
  const middle: Point = [((box.x0 + box.x1) / 2) * unitMm, ((box.y0 + box.y1) / 2) * unitMm];
  const same: GroundPlace = { to: ({ x, y, z }) => ({ x: x * unitMm, y: y * unitMm, z: z * unitMm }), offset: [0, 0], datum: 0, how: 'same' };
  if (Math.hypot(middle[0] - to[0], middle[1] - to[1]) <= FAR) return same;

  const stated = readConversion(w.api, w.mid);
  if (stated) {
    const { conv } = stated;
    const mapMm = mapUnitOf(w, stated) * 1000;
    const long = Math.hypot(conv.XAxisAbscissa, conv.XAxisOrdinate) || 1;
    const [c, s] = [conv.XAxisAbscissa / long, conv.XAxisOrdinate / long];
    // files in millimetres on a map in metres may state the reciprocal of their scale
    const wanted = w.unitMm / mapMm;
    const scale = Math.abs(conv.Scale * wanted - 1) < 1e-6 && Math.abs(wanted - 1) > 1e-6 ? wanted : conv.Scale;
    const place = (p: GroundPoint): GroundPoint => {
      const [e, n] = reproject ? reproject(p.x, p.y) : [(p.x * unitMm) / mapMm, (p.y * unitMm) / mapMm];
      const [dx, dy] = [(e - conv.Eastings) / scale, (n - conv.Northings) / scale];
      return { x: (dx * c + dy * s) * w.unitMm, y: (dy * c - dx * s) * w.unitMm, z: (((p.z * unitMm) / mapMm - conv.OrthogonalHeight) / scale) * w.unitMm };
    };
    const there = place({ x: middle[0] / unitMm, y: middle[1] / unitMm, z: 0 });
    if (Math.hypot(there.x, there.y) < 10 * FAR) return { to: place, offset: [0, 0], datum: 0, how: 'map' };
  }
  const offset: Point = [middle[0] - to[0], middle[1] - to[1]];
  const near = all.reduce((best, p) => (Math.hypot(p.x * unitMm - middle[0], p.y * unitMm - middle[1]) < Math.hypot(best.x * unitMm - middle[0], best.y * unitMm - middle[1]) ? p : best), all[0]);
  const datum = Math.round((near.z * unitMm) / 10) * 10;
  return { to: ({ x, y, z }) => ({ x: x * unitMm - offset[0], y: y * unitMm - offset[1], z: z * unitMm - datum }), offset, datum, how: 'moved' };
}

/// The survey's system where it isn't the model's.
export const foreignCode = (w: ModelWriter, { code }: Pick<Survey, 'code'>): { from: number; to: number } | null => {
  const own = Number(readModelCrs(w)?.Code ?? String(readConversion(w.api, w.mid)?.fields.Name ?? '').replace(/^EPSG:/i, ''));
  return code && own && own !== code ? { from: code, to: own } : null;
};

const flat = (points: readonly GroundPoint[]): number[] => points.flatMap(({ x, y, z }) => [x, y, z]);
const corner = ({ x, y, z }: GroundPoint): Corner => [x, y, z];

export function groundSpec(survey: Survey, place: GroundPlace, unitMm: number, detail: number, interval: number): TerrainSpec {
  const { offset, datum } = place;
  const more = { source: survey.source, unit: unitMm === 1 ? 'mm' : unitMm === 1000 ? 'm' : 'ft', datum: datum / unitMm, offset, interval, detail };
  const pts = survey.pts.map(place.to);
  if (survey.faces.length) return { ...more, points: flat(pts), faces: survey.faces, read: pts.length, kept: pts.length };
  const most = clampDetail(detail);
  const lines = survey.lines.map((line) => line.map(place.to));
  const kept = thinned(pts, groundCell(pts, detail, 1).cell, most);
  if (lines.length) {
    // contours of a drawing have far more vertices than their shape needs
    const joined = joinLines(kept.map(corner), lines.map((line) => straightened(line, lines.length > 50 ? 50 : 5).map(corner)));
    const surface = buildSurface(joined.points, { lines: joined.lines });
    const all = pts.length + lines.reduce((sum, line) => sum + line.length, 0);
    return { ...more, points: joined.points, faces: [...surface.tris], read: all, kept: joined.points.length / 3 };
  }
  const points = flat(kept);
  const report = thinReport(pts, buildSurface(points));
  return { ...more, points, read: report.read, kept: report.kept, thinRms: report.rms, thinMax: report.max };
}

/// A line without the points that lie within a tolerance of the way between their neighbours.
function straightened(line: readonly GroundPoint[], within: number): GroundPoint[] {
  const keep = new Uint8Array(line.length);
  const open: [number, number][] = [[0, line.length - 1]];
  keep[0] = keep[line.length - 1] = 1;
  while (open.length) {
    const [from, to] = open.pop()!;
    const [a, b] = [line[from], line[to]];
    const d = [b.x - a.x, b.y - a.y, b.z - a.z];
    const long = d[0] ** 2 + d[1] ** 2 + d[2] ** 2;
    let [far, at] = [within, -1];
    for (let i = from + 1; i < to; i++) {
      const p = line[i];
      const t = long ? Math.min(1, Math.max(0, ((p.x - a.x) * d[0] + (p.y - a.y) * d[1] + (p.z - a.z) * d[2]) / long)) : 0;
      const off = Math.hypot(p.x - a.x - d[0] * t, p.y - a.y - d[1] * t, p.z - a.z - d[2] * t);
      if (off > far) [far, at] = [off, i];
    }
    if (at < 0) continue;
    keep[at] = 1;
    open.push([from, at], [at, to]);
  }
  return line.filter((_, i) => keep[i]);
}
