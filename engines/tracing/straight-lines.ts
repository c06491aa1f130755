/// The straight lines of a plan, by their directions. Pieces on one line are one, and lines at equal steps (hatches,
/// treads, tiles) are left out.

import { dot, left, type Point } from './plane';

/// A line of a direction: how far it lies to the left of the origin, and from where to where it runs along it.
export interface Line {
  d: number;
  s0: number;
  s1: number;
}

export interface Direction {
  u: Point;
  lines: Line[]; // by d
}

export interface Straightness {
  tol: number; // mm that points of one line may be apart
  square: number; // degrees within which a direction is meant to be level, or square to the main one
}

const BIN = 0.25; // degrees
const BINS = 180 / BIN;
const MOST = 60; // directions
const RAD = Math.PI / 180;

/**
 * Takes the heaviest direction, gives it the pieces that fit and goes on with the rest, until the
 * best bin and its neighbours hold under 300 mm or there are MOST directions. Pieces marked in
 * `used` keep a length of 0 and so drop out.
 */
export function straightLines(segs: readonly number[], used: Uint8Array, { tol, square }: Straightness): Direction[] {
  const count = segs.length >> 2;
  const angles = new Float64Array(count);
  const lengths = new Float64Array(count);
  const weights = new Float64Array(BINS);
  for (let i = 0; i < count; i++) {
    const [x, y] = [segs[i * 4 + 2] - segs[i * 4], segs[i * 4 + 3] - segs[i * 4 + 1]];
    if (used[i]) continue;
    lengths[i] = Math.hypot(x, y);
    angles[i] = (((Math.atan2(y, x) / RAD) % 180) + 180) % 180;
    weights[Math.floor(angles[i] / BIN) % BINS] += lengths[i];
  }
  // The difference in degrees, wrapped to between -90 and 90, since a line has no front: 179.9
  // against 0.1 gives -0.2, not 179.8.
  const off = (i: number, angle: number) => ((angles[i] - angle + 270) % 180) - 90;
  const free = Array.from({ length: count }, (_, i) => i).filter((i) => lengths[i] > 0);
  let rest = free;
  const directions: Direction[] = [];
  let main: number | null = null;
  while (directions.length < MOST && rest.length) {
    let [best, most] = [0, 0];
    for (let bin = 0; bin < BINS; bin++) {
      // The neighbours count in, so that a direction on the border of two bins is not split; bin
      // 719 adjoins bin 0.
      const sum = weights[(bin + BINS - 1) % BINS] + weights[bin] + weights[(bin + 1) % BINS];
      if (sum > most) [best, most] = [bin, sum];
    }
    if (most < 300) break;
    const rough = (best + 0.5) * BIN;
    // long lines say best where a direction points
    let [sum, weight] = [0, 0];
    for (const i of rest) {
      const delta = off(i, rough);
      if (Math.abs(delta) > BIN * 2) continue;
      sum += delta * lengths[i] ** 2;
      weight += lengths[i] ** 2;
    }
    let angle = weight ? rough + sum / weight : rough;
    // Until there is a main direction, the angle is drawn to 0 or 90, and afterwards to the main
    // one or square to it. With `square` at 0.3, 89.8 becomes 90.
    const to = [main ?? 0, (main ?? 0) + 90, (main ?? 0) + 180].map((each) => each % 180).find((each) => Math.abs(((angle - each + 270) % 180) - 90) <= square);
    angle = to ?? angle;
    main ??= angle;
    const u: Point = [Math.cos(angle * RAD), Math.sin(angle * RAD)];
    const members: number[] = [];
    const others: number[] = [];
    for (const i of rest) {
      const delta = Math.abs(off(i, angle));
      // Short pieces may point further off: 50 mm at 3° stray by 2.6 mm, which passes if `tol` is
      // 3.
      const fits = delta <= BIN * 2 || (delta < 12 && lengths[i] * Math.sin(delta * RAD) <= tol);
      (fits ? members : others).push(i);
      // The bins must lose what is taken, or the next round would find the same direction again.
      if (fits) weights[Math.floor(angles[i] / BIN) % BINS] -= lengths[i];
    }
    // Drawing the angle to the main direction can leave no piece that fits. If these bins were not
    // emptied, the loop would pick the same peak for ever.
    if (!members.length) weights[best] = weights[(best + 1) % BINS] = weights[(best + BINS - 1) % BINS] = 0;
    else directions.push({ u, lines: withoutSteps(joined(members, segs, u, tol), tol) });
    rest = others;
  }
  return directions;
}

function joined(members: readonly number[], segs: readonly number[], u: Point, tol: number): Line[] {
  const n = left(u);
  const lines = members.map((i): Line => {
    const [a, b]: Point[] = [[segs[i * 4], segs[i * 4 + 1]], [segs[i * 4 + 2], segs[i * 4 + 3]]];
    const [s, e] = [dot(a, u), dot(b, u)];
    return { d: (dot(a, n) + dot(b, n)) / 2, s0: Math.min(s, e), s1: Math.max(s, e) };
  });
  lines.sort((a, b) => a.d - b.d);
  const found: Line[] = [];
  for (let from = 0; from < lines.length; ) {
    let to = from;
    // Measured from the first line of the band, not the latest, so that small steps do not add up:
    // with `tol` at 4, lines at 0 and 3 go together and 6 begins a new band.
    while (to < lines.length && lines[to].d - lines[from].d <= tol) to++;
    const level = lines.slice(from, to).sort((a, b) => a.s0 - b.s0);
    let now: Line | null = null;
    let weight = 0;
    for (const { d, s0, s1 } of level) {
      // The tiny addition keeps the divisor of the mean above zero.
      const length = s1 - s0 + 1e-6;
      if (now && s0 <= now.s1 + tol) {
        now.d = (now.d * weight + d * length) / (weight + length);
        now.s1 = Math.max(now.s1, s1);
        weight += length;
      } else {
        found.push((now = { d, s0, s1 }));
        weight = length;
      }
    }
    from = to;
  }
  // Within a band the pieces were pushed by `s0`, and joining moved their `d`. The order by `d`
  // must be made again, as withoutSteps and stripsOf stop at the first line that is too far off.
  return found.sort((a, b) => a.d - b.d);
}

const WIDEST_STEP = 400; // mm
const EQUAL_STEPS = 4;

function withoutSteps(lines: Line[], tol: number): Line[] {
  const next = new Int32Array(lines.length).fill(-1);
  const run = new Int32Array(lines.length);
  const step = (i: number) => lines[next[i]].d - lines[i].d;
  // Runs from the last line down, as `run[i]` builds on that of a line above it. Equally long
  // lines at 0, 250, 500, 750 and 1000 get 4, 3, 2, 1 and 0, so four equal steps take out five
  // lines.
  for (let i = lines.length - 1; i >= 0; i--) {
    const { d, s0, s1 } = lines[i];
    for (let j = i + 1; j < lines.length && lines[j].d - d <= WIDEST_STEP; j++) {
      const other = lines[j];
      const common = Math.min(s1, other.s1) - Math.max(s0, other.s0);
      if (common <= 0.3 * Math.min(s1 - s0, other.s1 - other.s0) || other.d - d < tol) continue;
      next[i] = j;
      break;
    }
    if (next[i] < 0) continue;
    const j = next[i];
    run[i] = next[j] >= 0 && Math.abs(step(i) - step(j)) <= Math.max(tol / 2, step(i) * 0.02) ? run[j] + 1 : 1;
  }
  const gone = new Uint8Array(lines.length);
  for (let i = 0; i < lines.length; i++) {
    if (run[i] < EQUAL_STEPS || gone[i]) continue;
    const members = [i];
    for (let k = 0, at = i; k < run[i]; k++) members.push((at = next[at]));
    const lengths = members.map((each) => lines[each].s1 - lines[each].s0).sort((a, b) => a - b);
    const usual = lengths[lengths.length >> 1];
    // a wall that they end at is longer than they are
    for (const each of members) if (lines[each].s1 - lines[each].s0 <= 1.7 * usual) gone[each] = 1;
  }
  return lines.filter((_, i) => !gone[i]);
}
