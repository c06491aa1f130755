/// Finds the strips between the lines of a plan, and those that lie in a row.

import type { Hatch } from './hatch';
import { place, SLIT, SPARSE, WIDEST_DOOR, WIDEST_GAP, type Gap, type Run, type Strip } from './runs';
import type { Direction, Line } from './straight-lines';

const SHORTEST = 30;
const HATCHED = 20; // times as likely a wall

/**
 * The direction may be slanted, so the box needs all four corners. Its numbers come in the order
 * that Cells.add reads.
 */
export const boxOf = ({ at, lo, hi, s0, s1 }: Strip): number[] => {
  const corners = [place(at, s0, lo.d), place(at, s1, lo.d), place(at, s0, hi.d), place(at, s1, hi.d)];
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
};

/// Between each line and the next ones above it.
export function stripsOf(at: Direction, least: number, most: number): Strip[] {
  const { lines } = at;
  const strips: Strip[] = [];
  lines.forEach((lo, i) => {
    // The parts of `lo` that no line above has covered yet. With `lo` from 0 to 1000 and `hi` from
    // 300 to 600, the strip takes the middle, and 0 to 300 and 600 to 1000 stay open for lines
    // further up.
    let open: [number, number][] = [[lo.s0, lo.s1]];
    for (let j = i + 1; j < lines.length && open.length && lines[j].d - lo.d <= most; j++) {
      const hi = lines[j];
      if (hi.s0 >= lo.s1 || hi.s1 <= lo.s0) continue;
      const rest: [number, number][] = [];
      for (const [from, to] of open) {
        const [s0, s1] = [Math.max(from, hi.s0), Math.min(to, hi.s1)];
        if (s1 <= s0) {
          rest.push([from, to]);
          continue;
        }
        // A line nearer than `least` makes no strip, yet it still covers its stretch and hides the
        // lines behind it.
        if (hi.d - lo.d >= least && s1 - s0 >= SHORTEST) strips.push({ at, lo, hi, s0, s1, t: hi.d - lo.d });
        if (s0 - from > 1) rest.push([from, s0]);
        if (to - s1 > 1) rest.push([s1, to]);
      }
      open = rest;
    }
  });
  return strips;
}

/// A line is the face of one wall only: of two strips that share it, the hatched one stays, or the one whose
/// width is the more usual.
export function chosen(strips: readonly Strip[], hatch: Hatch, tol: number, most: number): Strip[] {
  const STEP = 5;
  const widths = new Map<number, number>();
  for (const { t, s0, s1 } of strips) widths.set(Math.round(t / STEP), (widths.get(Math.round(t / STEP)) ?? 0) + s1 - s0);
  // Neighbouring classes count in, so widths of 199 and 203, in classes 40 and 41, support each
  // other.
  const usual = ({ t }: Pick<Strip, 't'>) => [-1, 0, 1].reduce((sum, by) => sum + (widths.get(Math.round(t / STEP) + by) ?? 0), 0);
  const taken = new Map<Line, Strip[]>();
  const found: Strip[] = [];
  // For a strip of 2000 by 200 mm the limit is 2200 / 600, so four marks are enough.
  const isHatched = ({ at, lo, hi, s0, s1, t }: Strip) => s1 - s0 > 2 * SLIT && hatch.marks({ at, d: (lo.d + hi.d) / 2, t, s0, s1 }).length > (s1 - s0 + t) / SPARSE;
  // The likeliest come first, since a strip once taken can shut out those after it; of equals, the
  // thinner goes first.
  const sorted = strips.map((strip) => ({ strip, usual: usual(strip) * (isHatched(strip) ? HATCHED : 1) })).sort((a, b) => b.usual - a.usual || a.strip.t - b.strip.t);
  const weight = new Map(sorted.map((each) => [each.strip, each.usual]));
  for (const { strip } of sorted) {
    const common = ({ s0, s1 }: Strip) => Math.min(s1, strip.s1) - Math.max(s0, strip.s0);
    // A rival lies on the other side of a shared line and overlaps more than 30% of this strip's
    // length. Its faces are compared as they are now, because it may have grown since it was
    // entered.
    const rival = [...(taken.get(strip.lo) ?? []).filter((each) => each.hi === strip.lo), ...(taken.get(strip.hi) ?? []).filter((each) => each.lo === strip.hi)].find((each) => common(each) > 0.3 * (strip.s1 - strip.s0));
    if (rival) {
      // a layer of the same wall runs along all of it, wherever that wall is; where walls of that width stand without it,
      // it is a pane
      const whole = rival.t + strip.t;
      const alike = Math.abs(rival.s0 - strip.s0) <= whole + tol && Math.abs(rival.s1 - strip.s1) <= whole + tol;
      // Strips of 200 and 100 mm may have ends 300 mm plus `tol` apart and still be joined. The
      // weights include the bonus for hatching, while the joint width is judged by bare length.
      if (!alike || whole > most || strip.t > 250 || weight.get(strip)! < 0.6 * weight.get(rival)! || usual({ t: whole }) > weight.get(strip)!) continue;
      if (rival.hi === strip.lo) rival.hi = strip.hi;
      else rival.lo = strip.lo;
      rival.t = whole;
      // The grown rival must be found by its new outer face too, or a strip beyond that face would
      // miss it.
      for (const line of [strip.lo, strip.hi]) taken.set(line, [...(taken.get(line) ?? []), rival]);
      continue;
    }
    found.push(strip);
    for (const line of [strip.lo, strip.hi]) taken.set(line, [...(taken.get(line) ?? []), strip]);
  }
  return found;
}

export function rowsOf(strips: readonly Strip[], tol: number): Strip[][] {
  const rows: Strip[][] = [];
  for (const [, own] of groups(strips, ({ at }) => at)) {
    const sorted = own.sort((a, b) => a.lo.d + a.hi.d - b.lo.d - b.hi.d);
    const open: Strip[][] = [];
    for (const strip of sorted) {
      // The sums are twice the middle lines and only rise. Strips of one row differ by at most 2 *
      // `tol` in them, so a row left this far behind can gain nothing more.
      while (open.length && strip.lo.d + strip.hi.d - open[0][0].lo.d - open[0][0].hi.d > 4 * tol) open.shift();
      const row = open.find(([first]) => Math.abs(first.lo.d - strip.lo.d) <= tol && Math.abs(first.hi.d - strip.hi.d) <= tol);
      if (row) row.push(strip);
      else {
        const made = [strip];
        open.push(made);
        rows.push(made);
      }
    }
  }
  return rows.map((row) => row.sort((a, b) => a.s0 - b.s0));
}

/**
 * Objects as keys match by identity. The lists are new ones, so rowsOf can sort them without
 * touching its input.
 */
export function groups<T, K>(list: readonly T[], key: (one: T) => K): Map<K, T[]> {
  const found = new Map<K, T[]>();
  for (const one of list) {
    const known = found.get(key(one));
    if (known) known.push(one);
    else found.set(key(one), [one]);
  }
  return found;
}

/**
 * A Gap carries the wall on and is noted in it, 'wall' carries it on without a note, and null ends
 * it.
 */
type Between = (row: readonly Strip[], run: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number) => Gap | 'wall' | null;

/**
 * Needs at least one strip, and the strips in order of `s0`. The faces are means weighted by
 * length, so the runs of a row share one middle line and thickness: 3000 mm at 0 and 1000 mm at 4
 * give 1.
 */
export function runsOf(row: readonly Strip[], between: Between): Run[] {
  const length = row.reduce((sum, { s0, s1 }) => sum + s1 - s0, 0);
  const mean = (of: (strip: Strip) => number) => row.reduce((sum, strip) => sum + of(strip) * (strip.s1 - strip.s0), 0) / length;
  const [lo, hi] = [mean((strip) => strip.lo.d), mean((strip) => strip.hi.d)];
  const shape = { at: row[0].at, d: (lo + hi) / 2, t: hi - lo };
  const runs: Run[] = [];
  for (const { s0, s1 } of row) {
    const now = runs.at(-1);
    const gap = now && s0 - now.s1 <= WIDEST_GAP ? between(row, now, now.s1, s0) : null;
    if (!now || !gap) {
      // Only a break no wider than a door counts as unclear, and it counts for the run before it.
      if (now && s0 - now.s1 <= WIDEST_DOOR) now.unclear++;
      runs.push({ ...shape, s0, s1, gaps: [], unclear: 0, meets: new Set() });
    } else {
      if (gap !== 'wall') now.gaps.push(gap);
      // A strip that ends within the stretch already covered must not shorten the run.
      now.s1 = Math.max(now.s1, s1);
    }
  }
  return runs;
}
