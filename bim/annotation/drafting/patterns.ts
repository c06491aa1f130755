/// Hatch patterns, and the strokes that fill an area with one. Sizes are millimetres at pattern scale 1.

import { add, boxOf, direction, distance, dot, left, mul, sub, type Point, type Polygon } from '../../../base/plane';
import { clipSegment } from './clip';

export interface LineFamily {
  angle: number; // degrees
  gap: number; // between its lines
  group?: readonly number[]; // further lines after each, at these distances
}

export interface Pattern {
  lines: readonly LineFamily[];
  solid?: true;
  dots?: number; // their size
  zigzag?: number; // the height of its rows
}

export const PATTERNS = {
  solid: { lines: [], solid: true },
  diagonal: { lines: [{ angle: 45, gap: 150 }] },
  cross: { lines: [{ angle: 45, gap: 150 }, { angle: 135, gap: 150 }] },
  concrete: { lines: [{ angle: 45, gap: 600 }], dots: 120 },
  insulation: { lines: [], zigzag: 200 },
  earth: { lines: [{ angle: 45, gap: 450, group: [40, 80] }] },
} as const satisfies Record<string, Pattern>;

export type PatternKey = keyof typeof PATTERNS;
export const PATTERN_KEYS = Object.keys(PATTERNS) as PatternKey[];

export const patternOf = (key: string): Pattern => (Object.hasOwn(PATTERNS, key) ? PATTERNS[key as PatternKey] : PATTERNS.diagonal);

/// The least distance between a pattern's strokes at scale 1, 0 without any.
export function leastGap(key: string): number {
  const { lines, zigzag = 0 } = patternOf(key);
  const gaps = (lines as readonly LineFamily[]).flatMap(({ gap, group = [] }) => [gap, ...group]);
  return gaps.length ? Math.min(...gaps) : zigzag / 2;
}

const MOST = 20_000; // strokes of one area; a finer pattern is drawn coarser
const MOST_DOTS = 50_000;

/// The strokes of a pattern's lines inside an outline and outside its holes, four numbers each. The lines of all areas
/// run through the same places, so that areas beside each other go on.
export function hatchStrokes(rings: readonly Polygon[], pattern: string, scale: number): number[] {
  const segs: number[] = [];
  for (const { angle, gap, group = [] } of patternOf(pattern).lines as readonly LineFamily[]) {
    for (const more of [0, ...group]) acrossRings(rings, angle, gap * scale, more * scale, (p, q) => void segs.push(...p, ...q));
  }
  return segs;
}

/// What a pattern draws beside its lines: dots as small crosses, insulation as rows of a zigzag.
export function patternMarks(rings: readonly Polygon[], pattern: string, scale: number): number[] {
  const { dots, zigzag } = patternOf(pattern);
  const segs: number[] = [];
  if (dots) {
    const { x0: left, y0: low, x1: right, y1: high } = boxOf(rings[0]);
    const size = Math.max(dots * scale, Math.sqrt(((right - left) * (high - low)) / 3 / MOST_DOTS));
    let n = 0;
    acrossRings(rings, 0, size * 1.5, size / 2, ([x0, y], [x1]) => {
      for (let i = Math.ceil(x0 / size / 2); i * size * 2 < x1; i++) {
        // scattered, but the same each time
        const off = (seed: number) => (((Math.sin(i * 12.9898 + y * 0.078233 + seed) * 43758.5453) % 1) * size) / 2;
        const [x, r] = [i * size * 2 + off(1), size / (++n % 3 ? 14 : 8)];
        if (x - r > x0 && x + r < x1) segs.push(x - r, y - r, x + r, y - r, x + r, y - r, x, y + r, x, y + r, x - r, y - r);
      }
    });
  }
  if (zigzag) segs.push(...zigzagRows(rings, zigzag * scale));
  return segs;
}

/// Rows of a zigzag along the longest side. A layer has one from face to face; its size is how steep it is.
function zigzagRows(rings: readonly Polygon[], wanted: number): number[] {
  const [outline] = rings;
  let along: Point = [1, 0];
  let longest = 0;
  outline.forEach((p, i) => {
    const q = outline[(i + 1) % outline.length];
    const length = distance(p, q);
    if (length <= longest) return;
    longest = length;
    along = mul(sub(q, p), 1 / length);
  });
  const n = left(along);
  const { x0, y0, x1, y1 } = boxOf(outline.map((p): Point => [dot(p, along), dot(p, n)]));
  const [long, wide] = [x1 - x0, y1 - y0];
  const isLayer = long > 1.5 * wide;
  const size = Math.max(wanted, 1.1 * (isLayer ? (2 * long) / MOST : Math.sqrt((long * wide) / 2 / MOST)));
  const rows = isLayer ? 1 : Math.max(1, Math.round(wide / size / 4));
  const height = wide / rows;
  const steps = Math.ceil((2 * long) / size);
  if (!(wanted > 0) || !(height > 0)) return [];
  const at = (x: number, y: number): Point => add(mul(along, x), mul(n, y));
  const segs: number[] = [];
  for (let row = 0; row < rows; row++) {
    for (let i = 0; i < steps; i++) {
      const place = (k: number) => at(x0 + (k * size) / 2, y0 + (row + (k % 2)) * height);
      for (const [p, q] of clipSegment(rings, place(i), place(i + 1))) segs.push(...p, ...q);
    }
  }
  return segs;
}

/// Goes over the parts of parallel lines that lie inside an outline and outside its holes.
function acrossRings(rings: readonly Polygon[], angle: number, gap: number, shift: number, found: (p: Point, q: Point) => void): void {
  const u = direction((angle * Math.PI) / 180);
  const n = left(u);
  // the rings in the lines' own axes: along them and across
  const turned = rings.map((ring) => ring.map((p): Point => [dot(p, u), dot(p, n)]));
  const across = turned.flat().map(([, v]) => v);
  const [low, high] = [across.reduce((a, b) => Math.min(a, b), Infinity), across.reduce((a, b) => Math.max(a, b), -Infinity)];
  if (!(gap > 0) || !(high > low)) return;
  const step = gap * Math.max(1, Math.ceil((high - low) / gap / MOST));
  for (let i = Math.ceil((low - shift) / step); i * step + shift < high; i++) {
    const v = i * step + shift;
    const cuts: number[] = [];
    for (const ring of turned) {
      ring.forEach(([x0, y0], at) => {
        const [x1, y1] = ring[(at + 1) % ring.length];
        if (y0 > v !== y1 > v) cuts.push(x0 + ((x1 - x0) * (v - y0)) / (y1 - y0));
      });
    }
    cuts.sort((a, b) => a - b);
    for (let k = 0; k + 1 < cuts.length; k += 2) if (cuts[k + 1] - cuts[k] > 1e-6) found(add(mul(u, cuts[k]), mul(n, v)), add(mul(u, cuts[k + 1]), mul(n, v)));
  }
}
