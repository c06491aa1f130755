/// How a loaded cloud is shown: its colours, and the point nearest to a place on the screen.

import { runThrough, type Steps } from '../../base/slices';
import type { LoadedCloud } from './cloud';

export type ColorMode = 'rgb' | 'single' | 'class' | 'intensity' | 'height';

export interface Coloring {
  color?: readonly number[]; // of "single"
  /// The height of a point as a sum of its offsets times the first three numbers; its third coordinate when absent.
  up?: readonly number[];
}

const PLAIN = [200, 200, 200];
const SLICE = 65536; // points between two pauses
const SAMPLE = 50_000; // points that quantiles are taken of; the order is mixed, so the first ones serve

/// Colours of the standard point classes.
export const CLASS_COLORS: Readonly<Record<number, readonly [number, number, number]>> = {
  0: [176, 180, 186], // never classified
  1: [200, 203, 208], // unassigned
  2: [176, 132, 88], // ground
  3: [150, 200, 110], // low, medium and high vegetation
  4: [96, 176, 84],
  5: [44, 138, 70],
  6: [224, 112, 76], // building
  7: [214, 60, 140], // noise
  8: [150, 140, 230],
  9: [70, 140, 220], // water
  10: [140, 120, 110], // rail
  11: [120, 124, 132], // road
  13: [240, 200, 70], // wires and their towers
  14: [240, 176, 50],
  15: [220, 150, 60],
  16: [250, 220, 120],
  17: [150, 170, 190], // bridge
  18: [214, 60, 140],
};

const RAMP = [
  [0.2, 0.36, 0.76],
  [0.16, 0.62, 0.78],
  [0.36, 0.76, 0.5],
  [0.93, 0.78, 0.3],
  [0.86, 0.32, 0.22],
];

/// Whether the points were sorted into classes: codes 0 and 1 say that they weren't.
export const classified = ({ classes }: Pick<LoadedCloud, 'classes'>): boolean => !!classes?.some(([code]) => code > 1);

/// Three bytes a point.
export function colorize(cloud: LoadedCloud, mode: ColorMode = 'rgb', coloring: Coloring = {}): Uint8Array {
  return runThrough(colorSteps(cloud, mode, coloring));
}

export function* colorSteps({ n, pos, rgb, cls, inten }: LoadedCloud, mode: ColorMode, { color = PLAIN, up = [0, 0, 1] }: Coloring = {}): Steps<Uint8Array> {
  if (mode === 'rgb' && rgb) return rgb;
  const out = new Uint8Array(n * 3);
  const put = (at: number, [red, green, blue]: readonly number[]) => {
    out[at * 3] = red;
    out[at * 3 + 1] = green;
    out[at * 3 + 2] = blue;
  };
  let paint: (at: number) => void;
  if (mode === 'single') paint = (at) => put(at, color);
  else if (mode === 'class' && cls) paint = (at) => put(at, CLASS_COLORS[cls[at]] ?? PLAIN);
  else if (mode === 'intensity' && inten) {
    const low = quantile(n, (at) => inten[at], 0.02);
    const high = quantile(n, (at) => inten[at], 0.98) || 1;
    paint = (at) => {
      const level = Math.round(40 + 215 * part((inten[at] - low) / Math.max(1, high - low)));
      out[at * 3] = out[at * 3 + 1] = out[at * 3 + 2] = level;
    };
  } else {
    const height = (at: number) => pos[at * 3] * up[0] + pos[at * 3 + 1] * up[1] + pos[at * 3 + 2] * up[2];
    const low = quantile(n, height, 0.01);
    const span = quantile(n, height, 0.99) - low || 1;
    paint = (at) => rampAt((height(at) - low) / span, out, at * 3);
  }
  for (let at = 0; at < n; at++) {
    if (at % SLICE === SLICE - 1) yield;
    paint(at);
  }
  return out;
}

/// Writes the ramp's colour at a fraction.
export function rampAt(fraction: number, out: Uint8Array, at: number): void {
  const place = part(fraction) * (RAMP.length - 1);
  const first = Math.min(Math.floor(place), RAMP.length - 2);
  for (let k = 0; k < 3; k++) out[at + k] = Math.round((RAMP[first][k] + (RAMP[first + 1][k] - RAMP[first][k]) * (place - first)) * 255);
}

const part = (fraction: number): number => Math.max(0, Math.min(1, fraction));

function quantile(n: number, value: (at: number) => number, share: number): number {
  const sample = Float64Array.from({ length: Math.min(n, SAMPLE) }, (_, at) => value(at)).sort();
  return sample[Math.round(share * (sample.length - 1))];
}

/// The kept point nearest to a place on the screen, or −1. `toScreen` takes file coordinates.
export function nearestOnScreen(
  { n, pos, origin }: Pick<LoadedCloud, 'n' | 'pos' | 'origin'>,
  indices: ArrayLike<number> | null,
  toScreen: (x: number, y: number, z: number) => { x: number; y: number } | null,
  sx: number,
  sy: number,
  tol: number,
): number {
  let best = -1;
  let least = tol * tol;
  for (let k = 0, many = indices?.length ?? n; k < many; k++) {
    const at = indices ? indices[k] : k;
    const seen = toScreen(pos[at * 3] + origin[0], pos[at * 3 + 1] + origin[1], pos[at * 3 + 2] + origin[2]);
    if (!seen) continue;
    const away = (seen.x - sx) ** 2 + (seen.y - sy) ** 2;
    if (away > least) continue;
    least = away;
    best = at;
  }
  return best;
}
