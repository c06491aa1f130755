/// Surveyed points as they come: read from text files, thinned to what a model can carry, and brought near the
/// building when their coordinates are those of a whole country.

import type { Surface } from './surface';

export interface GroundPoint {
  x: number;
  y: number;
  z: number;
}

/// Columns of easting, northing and height. P is the point's number, D its description.
const COLUMNS: Record<string, readonly [x: number, y: number, z: number] | undefined> = {
  PNEZD: [2, 1, 3], PNEZ: [2, 1, 3],
  PENZD: [1, 2, 3], PENZ: [1, 2, 3],
  NEZ: [1, 0, 2], NEZD: [1, 0, 2],
  ENZ: [0, 1, 2], ENZD: [0, 1, 2], XYZ: [0, 1, 2],
};

/// Points of a text file, one a line. With "auto" each line tells by itself how it is meant; the northing comes first.
export function parsePointText(text: string, format = 'auto'): GroundPoint[] {
  const points: GroundPoint[] = [];
  for (const raw of text.split(/\r?\n/)) {
    const line = raw.trim();
    if (!line || line.startsWith('#')) continue;
    const fields = line.split(line.includes(',') ? ',' : line.includes('\t') ? '\t' : /\s+/).map((field) => field.trim());
    const numbers = fields.map((field) => (field ? Number(field) : NaN));
    const read = (count: number) => numbers.length >= count && numbers.slice(0, count).every(Number.isFinite);
    const columns = COLUMNS[format !== 'auto' ? format : read(4) && Number.isInteger(numbers[0]) ? 'PNEZ' : read(3) ? 'NEZ' : ''];
    if (!columns) continue;
    const [x, y, z] = columns.map((column) => numbers[column]);
    if ([x, y, z].every(Number.isFinite)) points.push({ x, y, z });
  }
  return points;
}

export const DETAILS = [10_000, 50_000, 200_000, 1_000_000] as const;
export const clampDetail = (value: unknown): number => DETAILS.find((each) => each >= Number(value)) ?? (Number(value) > 0 ? DETAILS[DETAILS.length - 1] : DETAILS[1]);

function boxOf(points: readonly GroundPoint[]) {
  const box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  for (const { x, y } of points) {
    if (x < box.x0) box.x0 = x;
    if (x > box.x1) box.x1 = x;
    if (y < box.y0) box.y0 = y;
    if (y > box.y1) box.y1 = y;
  }
  return box;
}

/// The side of the cells in which one point is kept each, in metres and in the points' own unit.
export function groundCell(points: readonly GroundPoint[], detail: number, unitMm = 1000): { m: number; cell: number } {
  const { x0, y0, x1, y1 } = boxOf(points);
  const side = (long: number) => Math.max(0, (long * unitMm) / 1000);
  const wanted = Math.sqrt((side(x1 - x0) * side(y1 - y0)) / clampDetail(detail));
  const m = Number.isFinite(wanted) ? Math.min(1, Math.max(0.05, wanted)) : 1;
  return { m, cell: (m * 1000) / unitMm };
}

const LONELY = 10; // times as far from the middle as all the others
const FEW = 0.05; // of all points

/// The points that lie far beyond all others, such as a zero that a station left among coordinates of a country. They
/// would pull the ground away from its place.
export function strays(points: readonly GroundPoint[]): Set<GroundPoint> {
  if (points.length < 4) return new Set();
  const step = Math.ceil(points.length / 10_000);
  const median = (of: (p: GroundPoint) => number) => {
    const some = Float64Array.from({ length: Math.ceil(points.length / step) }, (_, i) => of(points[i * step])).sort();
    return some[some.length >> 1];
  };
  const [x, y] = [median((p) => p.x), median((p) => p.y)];
  const away = (p: GroundPoint) => Math.hypot(p.x - x, p.y - y);
  const sorted = Float64Array.from(points, away).sort();
  for (let i = sorted.length - Math.max(1, Math.floor(sorted.length * FEW)); i < sorted.length; i++) {
    const near = sorted[i - 1];
    if (near > 0 && sorted[i] > LONELY * near) return new Set(points.filter((p) => away(p) > near));
  }
  return new Set();
}

const FAR = 2_000_000; // mm

/// By how much to shift ground that lies far from the building; its middle then lies at `to`.
export function autoOffset(points: readonly GroundPoint[], unitMm: number, to: readonly [number, number] = [0, 0]): [number, number] {
  if (!points.length) return [0, 0];
  const { x0, y0, x1, y1 } = boxOf(points);
  const [x, y] = [((x0 + x1) / 2) * unitMm, ((y0 + y1) / 2) * unitMm];
  return Math.hypot(x, y) > FAR ? [x - to[0], y - to[1]] : [0, 0];
}

/// One point of each cell, that nearest to its middle, and never more than `most`.
export function thinned(points: readonly GroundPoint[], cell: number, most: number): GroundPoint[] {
  if (points.length <= most) return [...points];
  const { x0, y0 } = boxOf(points);
  for (let size = cell; ; size *= 1.25) {
    const kept = new Map<string, { point: GroundPoint; off: number }>();
    for (const point of points) {
      const [u, v] = [(point.x - x0) / size, (point.y - y0) / size];
      const [i, j] = [Math.floor(u), Math.floor(v)];
      const off = (u - i - 0.5) ** 2 + (v - j - 0.5) ** 2;
      const key = `${i},${j}`;
      const known = kept.get(key);
      if (!known || off < known.off) kept.set(key, { point, off });
      if (kept.size > most) break;
    }
    if (kept.size <= most) return [...kept.values()].map(({ point }) => point);
  }
}

const LOOKED_AT = [40_000, 20_000] as const; // of all points, and of the dropped ones

/// What thinning cost: how far the dropped points lie off the surface made from the others.
export function thinReport(all: readonly GroundPoint[], surface: Surface): { read: number; kept: number; rms: number; max: number } {
  const keyOf = (x: number, y: number) => `${x.toFixed(3)},${y.toFixed(3)}`;
  const kept = new Set<string>();
  const { pos } = surface.toMesh();
  for (let i = 0; i < pos.length; i += 3) kept.add(keyOf(pos[i], pos[i + 1]));
  const every = <T>(list: readonly T[], most: number) => {
    const step = Math.max(1, Math.ceil(list.length / most));
    return step === 1 ? list : list.filter((_, i) => i % step === 0);
  };
  const dropped = every(all, LOOKED_AT[0]).filter(({ x, y }) => !kept.has(keyOf(x, y)));
  let [sum, count, max] = [0, 0, 0];
  for (const { x, y, z } of every(dropped, LOOKED_AT[1])) {
    const on = surface.elevationAt(x, y);
    if (on === null) continue;
    const d = Math.abs(z - on);
    sum += d * d;
    count++;
    max = Math.max(max, d);
  }
  return { read: all.length, kept: pos.length / 3, rms: count ? Math.sqrt(sum / count) : 0, max };
}
