/// How bright it is at points over an area, from the luminaires above it and without what walls and ceilings give back.
/// Lengths are millimetres; within the sum they are metres, so that candela make lux.

import { candela, type Photo } from './photo';

type Vector = readonly [x: number, y: number, z: number];
type Point = readonly [x: number, y: number];

export interface Luminaire {
  p: Vector;
  aim?: Vector; // straight down when left out
  rot?: number; // degrees about the aim
  photo: Photo;
  scale?: number | null;
  /**
   * Once set, it is used as it is, so a new aim or rot has no effect until this is cleared.
   */
  f?: Frame; // kept from its first use
}

/// Its axis, and where its planes C0 and C90 lie.
export interface Frame {
  n: Vector;
  r: Vector;
  s: Vector;
}

/// What is left of the light when lamps age and dust settles.
export const DEFAULT_LLF = { value: 0.8 } as const;

const dot = (a: Vector, b: Vector): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
const cross = (a: Vector, b: Vector): Vector => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
/**
 * The vector must have some length, or the division gives NaN.
 */
const unit = (v: Vector): Vector => {
  const long = Math.hypot(...v);
  return [v[0] / long, v[1] / long, v[2] / long];
};

export function frame(aim: Vector = [0, 0, -1], rotDeg = 0): Frame {
  const n = unit(aim);
  // The starting axis must not lie close to the aim, since hardly anything would be left of it
  // once its part along the aim is taken away.
  const start: Vector = Math.abs(n[0]) < 0.9 ? [1, 0, 0] : [0, 1, 0];
  const along = dot(start, n);
  const c0 = unit([start[0] - along * n[0], start[1] - along * n[1], start[2] - along * n[2]]);
  // For a lamp aimed straight down, c0 is +x and c90 comes out as -y, so a positive rotation turns
  // clockwise when seen from above.
  const c90 = cross(n, c0);
  const [cos, sin] = [Math.cos((rotDeg * Math.PI) / 180), Math.sin((rotDeg * Math.PI) / 180)];
  const r = unit([c0[0] * cos + c90[0] * sin, c0[1] * cos + c90[1] * sin, c0[2] * cos + c90[2] * sin]);
  return { n, r, s: cross(n, r) };
}

const DEGREES = 180 / Math.PI;

export function illuminanceAt(luminaires: readonly Luminaire[], p: Vector, normal: Vector = [0, 0, 1], llf: number = DEFAULT_LLF.value): number {
  let sum = 0;
  for (const luminaire of luminaires) {
    const { n, r, s } = (luminaire.f ??= frame(luminaire.aim, luminaire.rot));
    const from = luminaire.p;
    const v: Vector = [(p[0] - from[0]) / 1000, (p[1] - from[1]) / 1000, (p[2] - from[2]) / 1000];
    const square = dot(v, v);
    // Within a millimetre of the lamp the inverse square would run towards infinity, so that lamp
    // adds nothing to the point.
    if (square < 1e-6) continue;
    const long = Math.sqrt(square);
    const u: Vector = [v[0] / long, v[1] / long, v[2] / long];
    // The ray runs from lamp to point, against the normal, hence the minus. Zero or less means
    // that light arrives edge-on or from behind the surface.
    const cosine = -dot(u, normal);
    if (cosine <= 0) continue;
    // Rounding can carry the product slightly past 1, for which acos would return NaN.
    const gamma = Math.acos(Math.min(1, Math.max(-1, dot(u, n)))) * DEGREES;
    // Straight below a lamp of 1000 cd at 2 m this adds 1000 / 4 = 250 lux, which the default loss
    // factor brings down to 200. The C angle is passed on as atan2 gives it, from -180 to 180
    // degrees.
    sum += (candela(luminaire.photo, gamma, Math.atan2(dot(u, s), dot(u, r)) * DEGREES) * (luminaire.scale ?? 1) * cosine) / square;
  }
  return sum * llf;
}

const MOST = 40_000;

export interface GridOptions {
  spacing?: number;
  height?: number;
  margin?: number;
}

export function gridPoints(polygon: readonly Point[], { spacing = 500, height = 800, margin = 0 }: GridOptions = {}): { points: Vector[]; nx: number; ny: number; tooMany: boolean } {
  const [xs, ys] = [polygon.map(([x]) => x), polygon.map(([, y]) => y)];
  const [x0, y0] = [Math.min(...xs), Math.min(...ys)];
  const [wide, deep] = [Math.max(...xs) - x0, Math.max(...ys) - y0];
  // The spacing is fitted to whole cells: 2600 mm at 500 gives 5 cells of 520 mm. Even a narrow
  // area has one cell each way.
  const [nx, ny] = [wide, deep].map((long) => Math.max(1, Math.round(long / spacing)));
  // The limit holds for the cells of the bounding box, before the outline drops any, so a thin
  // slanting area can reach it with few points inside.
  if (nx * ny > MOST) return { points: [], nx, ny, tooMany: true };
  const points: Vector[] = [];
  for (let i = 0; i < nx; i++) {
    for (let j = 0; j < ny; j++) {
      // Points sit in the middle of their cells, so the first of those 520 mm cells has its point
      // 260 mm from the edge.
      const p: Point = [x0 + (wide / nx) * (i + 0.5), y0 + (deep / ny) * (j + 0.5)];
      if (inside(polygon, p) && (margin <= 0 || toOutline(polygon, p) >= margin)) points.push([p[0], p[1], height]);
    }
  }
  return { points, nx, ny, tooMany: false };
}

function inside(polygon: readonly Point[], [x, y]: Point): boolean {
  let found = false;
  polygon.forEach(([bx, by], i) => {
    // The corner before this one; for the first corner that is the last, which closes the outline.
    const [ax, ay] = polygon[(i || polygon.length) - 1];
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) found = !found;
  });
  return found;
}

const toOutline = (polygon: readonly Point[], [x, y]: Point): number =>
  Math.min(...polygon.map(([bx, by], i) => {
    const [ax, ay] = polygon[(i || polygon.length) - 1];
    const [dx, dy] = [bx - ax, by - ay];
    const square = dx * dx + dy * dy;
    // For two equal corners the part stays 0, and the distance is taken to the corner itself.
    const part = square ? Math.min(1, Math.max(0, ((x - ax) * dx + (y - ay) * dy) / square)) : 0;
    return Math.hypot(x - ax - part * dx, y - ay - part * dy);
  }));

export interface Stats {
  n: number;
  min: number;
  max: number;
  avg: number;
  minAvg: number;
  minMax: number;
}

export function stats(values: readonly number[]): Stats {
  // Without values the minimum and maximum would stay infinite, so an empty grid reports zeros.
  if (!values.length) return { n: 0, min: 0, max: 0, avg: 0, minAvg: 0, minMax: 0 };
  let [min, max, sum] = [Infinity, -Infinity, 0];
  for (const value of values) {
    min = Math.min(min, value);
    max = Math.max(max, value);
    sum += value;
  }
  const avg = sum / values.length;
  return { n: values.length, min, max, avg, minAvg: avg > 0 ? min / avg : 0, minMax: max > 0 ? min / max : 0 };
}

export interface Grid {
  points: Vector[];
  /**
   * Each value belongs to the point with the same index, and the report pairs them that way.
   */
  values: number[]; // lux
  stats: Stats;
  /**
   * When true, points and values are empty and the stats are zeros, while area, lumens and watts
   * are still worked out.
   */
  tooMany: boolean;
  /**
   * The spacing asked for, which can differ from the fitted size of the cells.
   */
  spacing: number;
  areaM2: number;
  lumens: number;
  watts: number;
  lpd: number; // W/m²
  nx: number;
  ny: number;
}

export function computeGrid({ luminaires, polygon, normal = [0, 0, 1], llf = DEFAULT_LLF.value, ...options }: GridOptions & { luminaires: readonly Luminaire[]; polygon: readonly Point[]; normal?: Vector; llf?: number }): Grid {
  const { points, nx, ny, tooMany } = gridPoints(polygon, options);
  const values = points.map((p) => illuminanceAt(luminaires, p, normal, llf));
  // Shoelace sum, twice the area in mm² and signed by the direction of the outline. A room of 4000
  // by 3000 gives 24,000,000 either way round once the sign is dropped, and dividing by 2e6 makes
  // 12 m².
  const twice = polygon.reduce((sum, [bx, by], i) => {
    const [ax, ay] = polygon[(i || polygon.length) - 1];
    return sum + ax * by - bx * ay;
  }, 0);
  const areaM2 = Math.abs(twice) / 2e6;
  // Every luminaire passed in counts in full, wherever it hangs. Its scale applies to watts as
  // well as lumens, but the loss factor to neither.
  const sum = (of: 'lumens' | 'watts') => luminaires.reduce((total, { photo, scale }) => total + (photo[of] || 0) * (scale ?? 1), 0);
  const watts = sum('watts');
  return { points, values, spacing: options.spacing ?? 500, stats: stats(values), tooMany, areaM2, lumens: sum('lumens'), watts, lpd: areaM2 > 0 ? watts / areaM2 : 0, nx, ny };
}

export interface Targets {
  avgLux?: number;
  minLux?: number;
  uniformity?: number;
  lpd?: number;
}

export interface TargetCheck {
  key: 'avg' | 'min' | 'uniformity' | 'lpd';
  op: '>=' | '<=';
  req: number;
  found: number;
  ok: boolean;
}

/**
 * A target that is missing or zero yields no check at all, so an empty result means that nothing
 * was asked, not that something passed. The power limit also needs an area above zero.
 */
export function checkTargets({ stats: { avg, min, minAvg }, lpd, areaM2 }: Grid, targets: Targets): TargetCheck[] {
  const least = (key: TargetCheck['key'], req: number | undefined, found: number): TargetCheck[] => (req && req > 0 ? [{ key, op: '>=', req, found, ok: found >= req }] : []);
  return [
    ...least('avg', targets.avgLux, avg), ...least('min', targets.minLux, min), ...least('uniformity', targets.uniformity, minAvg),
    ...(targets.lpd && targets.lpd > 0 && areaM2 > 0 ? [{ key: 'lpd' as const, op: '<=' as const, req: targets.lpd, found: lpd, ok: lpd <= targets.lpd }] : []),
  ];
}

/// A cell that a spreadsheet takes as a text.
const cell = (value: string): string => {
  // A text that starts like a formula, even behind apostrophes, gets an apostrophe in front so
  // that a spreadsheet shows it instead of working it out. Plain numbers such as -12.5 stay as
  // they are.
  const safe = /^'*[=+\-@\t\r]/.test(value) && !/^-?[\d.]+$/.test(value) ? `'${value}` : value;
  // Quoting comes after the apostrophe, so that the apostrophe ends up inside the quotes.
  return /[",;\r\n]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
};

/**
 * Two tables share one text: a row for each area, an empty line, then a row for each point. The
 * area's name is repeated in the point rows to link them.
 */
export function lightingReportCsv(areas: readonly { name: string; luminaires: number; res: Grid; checks?: readonly TargetCheck[] }[]): string {
  // A value that isn't finite becomes an empty cell.
  const n = (value: number, digits: number) => (Number.isFinite(value) ? value.toFixed(digits) : '');
  const rows = [
    ['area', 'luminaires', 'area_m2', 'lumens', 'watts', 'w_per_m2', 'min_lux', 'avg_lux', 'max_lux', 'min_over_avg', 'targets'],
    ...areas.map(({ name, luminaires, res, checks = [] }) => [name, String(luminaires), n(res.areaM2, 1), n(res.lumens, 0), n(res.watts, 0), n(res.lpd, 2), n(res.stats.min, 1), n(res.stats.avg, 1), n(res.stats.max, 1), n(res.stats.minAvg, 2), checks.map(({ key, ok }) => `${key} ${ok ? 'ok' : 'FAILS'}`).join('; ')]),
    [],
    ['area', 'x_mm', 'y_mm', 'z_mm', 'lux'],
    ...areas.flatMap(({ name, res }) => res.points.map((p, i) => [name, ...p.map((value) => String(Math.round(value))), n(res.values[i], 1)])),
  ];
  return rows.map((row) => `${row.map(cell).join(',')}\n`).join('');
}
