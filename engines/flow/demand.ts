/// How much water many taps ask for at once: a curve from fixture units, of which each fixture counts some, to a flow.

import { GPM } from './sizing';

export interface DemandCurve {
  key: string; // of a curve that comes with the application, else empty
  label: string;
  unit: 'gpm' | 'lps';
  points: [units: number, demand: number][];
}

/// Hunter's curves for buildings whose toilets flush from a tank or by a valve (US National Bureau of Standards, BMS 65,
/// 1940), as tables round them. They are starting values: the code that holds on the site decides.
const TANK: [number, number][] = [
  [1, 3], [2, 5], [3, 6.5], [4, 8], [5, 9.4], [6, 10.7], [8, 12.8], [10, 14.6], [12, 16], [14, 17], [16, 18], [20, 19.6], [25, 21.5], [30, 23.3], [40, 26.3], [50, 29.1],
  [60, 32], [80, 38], [100, 43.5], [120, 48], [140, 52.5], [160, 57], [200, 65], [250, 75], [300, 85], [400, 105], [500, 124], [750, 170], [1000, 208], [1500, 269], [2000, 325], [3000, 433], [5000, 593],
];
const VALVE: [number, number][] = [
  [5, 15], [6, 17.4], [8, 22.2], [10, 27], [12, 28.6], [16, 31.8], [20, 35], [25, 38], [30, 42], [40, 46], [50, 50],
  [60, 54], [80, 61.2], [100, 67.5], [120, 73], [140, 77], [160, 81], [200, 90], [250, 101], [300, 108], [400, 127], [500, 143], [750, 177], [1000, 208], [1500, 269], [2000, 325], [3000, 433], [5000, 593],
];

export const CURVES: Record<string, DemandCurve> = {
  tank: { key: 'tank', label: 'Flush tanks', unit: 'gpm', points: TANK },
  valve: { key: 'valve', label: 'Flush valves', unit: 'gpm', points: VALVE },
};
export const DEFAULT_CURVE = CURVES.tank;

/// A curve in order, or null when it can't be one.
export function cleanCurve({ key, label, unit, points }: DemandCurve): DemandCurve | null {
  const sound = points.filter(([units, demand]) => units > 0 && demand > 0 && Number.isFinite(units) && Number.isFinite(demand)).sort((a, b) => a[0] - b[0]);
  if (sound.length < 2 || sound.some(([units, demand], i) => i > 0 && (units === sound[i - 1][0] || demand < sound[i - 1][1]))) return null;
  return { key: Object.hasOwn(CURVES, key) ? key : '', label: label.slice(0, 120) || 'Typed curve', unit: unit === 'lps' ? 'lps' : 'gpm', points: sound };
}

const LINES = 200;

/// A typed table: two numbers a line. Comments and a heading are passed over. A line with a semicolon or a tab is parted
/// there only, so that a comma in it is a decimal one.
export function parseCurveText(text: string, unit: 'gpm' | 'lps' = 'gpm', label = 'Typed table'): { curve: DemandCurve; error?: undefined } | { error: string; line?: number } {
  const points: [number, number][] = [];
  for (const [i, raw] of text.split(/\r?\n/).slice(0, LINES).entries()) {
    const line = raw.trim();
    if (!line || /^[#/a-z]/i.test(line)) continue;
    const parted = /[;\t]/.test(line) ? line.replace(/,/g, '.').split(/\s*[;\t]\s*/) : line.split(/\s*,\s*|\s+/);
    if (parted.length !== 2 || !parted.every((part) => /^(\d+\.?\d*|\.\d+)$/.test(part))) return { error: 'calc.curve.line', line: i + 1 };
    points.push([Number(parted[0]), Number(parted[1])]);
  }
  if (points.length < 2) return { error: 'calc.curve.few' };
  const curve = cleanCurve({ key: '', label, unit, points });
  return curve ? { curve } : { error: 'calc.curve.order' };
}

/// The flow (m³/s) for some fixture units. Between the points of the curve it follows a power law.
export function demandFor(units: number, given: DemandCurve = DEFAULT_CURVE): { q: number; beyond: boolean } {
  const { points, unit } = cleanCurve(given) ?? DEFAULT_CURVE;
  const factor = unit === 'lps' ? 1e-3 : GPM;
  if (!(units > 0)) return { q: 0, beyond: false };
  const [x, y] = points[0];
  if (units <= x) return { q: ((y * units) / x) * factor, beyond: false };
  const at = points.findIndex(([each]) => each >= units);
  const end = at < 0 ? points.length - 1 : at;
  const [[x0, y0], [x1, y1]] = [points[end - 1], points[end]];
  const s = Math.log(y1 / y0) / Math.log(x1 / x0);
  return { q: y0 * (units / x0) ** s * factor, beyond: at < 0 };
}
