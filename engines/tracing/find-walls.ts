/// Finds walls with their doors and windows in the lines of a plan.
///
/// Two parallel lines with nothing between them make a strip. Strips as wide as many others are walls; those that lie
/// in a row make one wall, and what stands in a gap between them says what the gap is: the end of another wall, a door
/// (by its swing) or a window (by its panes). At last the walls are led to where they meet. What stays unclear is left
/// out and counted.

import { findArcs, type Arc } from './arcs';
import { curvedWalls, findCurved, isWithin, meetCurved, type CurvedWall, type Straight } from './find-curved';
import { Hatch } from './hatch';
import { Cells, cross, distance, dot, left, sub, type Point } from './plane';
import type { PageText } from './room-labels';
import { straightLines, type Direction, type Line } from './straight-lines';

export interface PlanLines {
  segs: readonly number[]; // four numbers a line, mm
  arcs?: readonly Arc[]; // those that are known already
  texts?: readonly PageText[];
}

export interface FinderOptions {
  tol?: number; // mm that lines meant as one may be apart
  square?: number; // degrees within which walls are meant to be square to each other
  least?: number; // thickness of a wall, mm
  most?: number;
}

export interface FoundOpening {
  kind: 'door' | 'window';
  offset: number; // of its start from the wall's, mm
  width: number;
  leaves: number; // of a door
  hinge: 'a' | 'b'; // the end of the wall that it hangs towards
  side: 'left' | 'right'; // that a door opens to, seen from the wall's start
}

export interface FoundWall {
  a: Point; // ends of its middle line
  b: Point;
  t: number;
  bulge?: number; // of a curved one: the tangent of a quarter of its angle, which runs counter-clockwise
  openings: FoundOpening[];
}

export interface FoundPlan {
  walls: FoundWall[];
  /// What was left out: strips and arcs like walls that stand apart, swings without a wall, gaps without a sign.
  left: { apart: number; curved: number; swings: number; gaps: number };
}

interface Strip {
  at: Direction;
  lo: Line;
  hi: Line;
  s0: number;
  s1: number;
  t: number;
}

interface Gap {
  s0: number;
  s1: number;
  opening: Omit<FoundOpening, 'offset' | 'width'>;
}

interface Run {
  at: Direction;
  d: number; // of its middle line
  t: number;
  s0: number;
  s1: number;
  gaps: Gap[];
  unclear: number; // gaps behind it that nothing explains
  meets: Set<Run>;
  free?: boolean; // it ends somewhere by itself
  scrap?: boolean; // it is no wall
  hatched?: boolean; // where most walls are
}

const WIDEST_GAP = 6000; // mm
const WIDEST_DOOR = 2500;
const SHORTEST = 30;
const WORTH_TELLING = 1000;
const THICK = 450; // from which a strip with a free end is rather a cupboard
const SLIT = 50; // mm that no opening is as narrow as
const HATCHED = 20; // times as likely a wall
const SPARSE = 600; // mm between two lines of a hatch
const NARROWEST = 300; // mm of a window
const LEAF = 65; // mm that it may be thick
const HINGE = 120; // mm that a hinge may stand off the wall's face

const place = ({ u }: Direction, s: number, d: number): Point => {
  const n = left(u);
  return [u[0] * s + n[0] * d, u[1] * s + n[1] * d];
};

export function findWalls({ segs, arcs: known = [], texts = [] }: PlanLines, { tol = 4, square = 0.05, least = 55, most = 800 }: FinderOptions = {}): FoundPlan {
  const { arcs: found, used } = findArcs(segs, tol);
  const arcs = once([...known, ...found], tol);
  const directions = straightLines(segs, used, { tol, square });
  const swings = arcs.filter(({ r, sweep }) => r >= 450 && r <= 1600 && sweep > 0.5 && sweep < 2);
  findLeaves(swings, segs);
  const hatch = new Hatch(segs, used, tol);
  const strips = chosen(directions.flatMap((at) => stripsOf(at, least, most)), hatch, tol, most);
  const near = new Cells<Strip>(2000);
  for (const strip of strips) near.add(strip, boxOf(strip));

  const hung = new Set<Arc>();
  const between = (row: readonly Strip[], run: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number): Gap | 'wall' | null => {
    if (s1 - s0 <= SLIT + 2 * tol) return 'wall';
    const door = doorIn(run, s0, s1, swings, hung, tol);
    if (door) return { s0, s1, opening: door };
    if (endsIn(run, s0, s1, near, row[0].at, tol)) return 'wall';
    if (panesIn(run, s0, s1, tol)) return { s0, s1, opening: { kind: 'window', leaves: 1, hinge: 'a', side: 'left' } };
    return null;
  };
  let runs = withoutBoxes(withoutStairs(withoutInner(rowsOf(strips, tol).flatMap((row) => runsOf(row, between)), tol)), tol).filter((run) => !swings.some((arc) => isLeaf(run, arc, tol)));
  const bare = hatch.bare(runs);
  if (bare) {
    runs = withoutBare(runs, bare, tol);
    // nor is anything hatched an opening
    for (const run of runs) {
      const marks = hatch.marks(run);
      run.gaps = run.gaps.filter(({ s0, s1 }) => !isHatched(marks, s0, s1) && !holdsWall(marks, s0, s1));
    }
  }
  // the swings of what proved to be no door may belong to another
  hung.clear();
  for (const { gaps } of runs) for (const { opening } of gaps) for (const arc of foundBy.get(opening) ?? []) hung.add(arc);
  for (const run of runs) {
    let known: number[] | null = null;
    const jambs = () => (known ??= jambsOf(run, directions, tol));
    if (run.gaps.some(({ opening }) => opening.kind === 'window')) windowsToJambs(run, jambs(), tol);
    doorsInside(run, jambs, swings, hung, bare ? hatch.marks(run) : [], tol);
    if (bare && hatch.marks(run).length) windowsInside(run, [...jambs(), ...facesAcross(run, runs)], hatch.marks(run), tol);
  }
  if (bare) for (const run of runs) run.hatched = hatch.marks(run).length > 0;
  extendToDoors(runs, swings, hung, tol);
  if (bare) extendToWindows(runs, hatch, tol);
  const curved = findCurved(arcs, { segs, swings, hung, tol, least, most });
  if (curved.length) runs = besideCurved(runs, curved, tol);
  meet(runs, tol);
  const beside = runs.filter(({ scrap }) => !scrap).map(asStraight);
  const links = curved.map((wall) => meetCurved(wall, beside, tol).map(({ run }) => run));
  for (const met of links) for (const run of met) for (const other of met) if (other !== run) run.meets.add(other);
  const kept = standing(runs, texts);
  const whole = new Set(kept);
  const round = curved.filter((_, i) => !kept.length || links[i].some((run) => whole.has(run)));
  const walls = [...kept.map(wallOf), ...round.flatMap(curvedWalls)];
  const apart = runs.filter((run) => !whole.has(run) && run.s1 - run.s0 >= WORTH_TELLING).length;
  return { walls, left: { apart, curved: curved.length - round.length, swings: swings.filter((arc) => !hung.has(arc)).length, gaps: [...kept, ...round].reduce((sum, { unclear }) => sum + unclear, 0) } };
}

/// What was drawn twice, as with a line over a wider one, is one arc.
function once(arcs: readonly Arc[], tol: number): Arc[] {
  const near = new Cells<Arc>(1000);
  return arcs.filter((arc) => {
    const same = ({ c, r, ends }: Arc) => distance(c, arc.c) <= 3 * tol && Math.abs(r - arc.r) <= 3 * tol && ends.every((end) => arc.ends.some((other) => distance(end, other) <= 5 * tol));
    if ([...near.near(arc.c, 3 * tol)].some(same)) return false;
    near.add(arc, [...arc.c, ...arc.c]);
    return true;
  });
}

// Strips

const boxOf = ({ at, lo, hi, s0, s1 }: Strip): number[] => {
  const corners = [place(at, s0, lo.d), place(at, s1, lo.d), place(at, s0, hi.d), place(at, s1, hi.d)];
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
};

/// Between each line and the next ones above it.
function stripsOf(at: Direction, least: number, most: number): Strip[] {
  const { lines } = at;
  const strips: Strip[] = [];
  lines.forEach((lo, i) => {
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
function chosen(strips: readonly Strip[], hatch: Hatch, tol: number, most: number): Strip[] {
  const STEP = 5;
  const widths = new Map<number, number>();
  for (const { t, s0, s1 } of strips) widths.set(Math.round(t / STEP), (widths.get(Math.round(t / STEP)) ?? 0) + s1 - s0);
  const usual = ({ t }: Pick<Strip, 't'>) => [-1, 0, 1].reduce((sum, by) => sum + (widths.get(Math.round(t / STEP) + by) ?? 0), 0);
  const taken = new Map<Line, Strip[]>();
  const found: Strip[] = [];
  const isHatched = ({ at, lo, hi, s0, s1, t }: Strip) => s1 - s0 > 2 * SLIT && hatch.marks({ at, d: (lo.d + hi.d) / 2, t, s0, s1 }).length > (s1 - s0 + t) / SPARSE;
  const sorted = strips.map((strip) => ({ strip, usual: usual(strip) * (isHatched(strip) ? HATCHED : 1) })).sort((a, b) => b.usual - a.usual || a.strip.t - b.strip.t);
  const weight = new Map(sorted.map((each) => [each.strip, each.usual]));
  for (const { strip } of sorted) {
    const common = ({ s0, s1 }: Strip) => Math.min(s1, strip.s1) - Math.max(s0, strip.s0);
    const rival = [...(taken.get(strip.lo) ?? []).filter((each) => each.hi === strip.lo), ...(taken.get(strip.hi) ?? []).filter((each) => each.lo === strip.hi)].find((each) => common(each) > 0.3 * (strip.s1 - strip.s0));
    if (rival) {
      // a layer of the same wall runs along all of it, wherever that wall is; where walls of that width stand without it,
      // it is a pane
      const whole = rival.t + strip.t;
      const alike = Math.abs(rival.s0 - strip.s0) <= whole + tol && Math.abs(rival.s1 - strip.s1) <= whole + tol;
      if (!alike || whole > most || strip.t > 250 || weight.get(strip)! < 0.6 * weight.get(rival)! || usual({ t: whole }) > weight.get(strip)!) continue;
      if (rival.hi === strip.lo) rival.hi = strip.hi;
      else rival.lo = strip.lo;
      rival.t = whole;
      for (const line of [strip.lo, strip.hi]) taken.set(line, [...(taken.get(line) ?? []), rival]);
      continue;
    }
    found.push(strip);
    for (const line of [strip.lo, strip.hi]) taken.set(line, [...(taken.get(line) ?? []), strip]);
  }
  return found;
}

// Rows of strips

function rowsOf(strips: readonly Strip[], tol: number): Strip[][] {
  const rows: Strip[][] = [];
  for (const [, own] of groups(strips, ({ at }) => at)) {
    const sorted = own.sort((a, b) => a.lo.d + a.hi.d - b.lo.d - b.hi.d);
    const open: Strip[][] = [];
    for (const strip of sorted) {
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

function groups<T, K>(list: readonly T[], key: (one: T) => K): Map<K, T[]> {
  const found = new Map<K, T[]>();
  for (const one of list) {
    const known = found.get(key(one));
    if (known) known.push(one);
    else found.set(key(one), [one]);
  }
  return found;
}

type Between = (row: readonly Strip[], run: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number) => Gap | 'wall' | null;

function runsOf(row: readonly Strip[], between: Between): Run[] {
  const length = row.reduce((sum, { s0, s1 }) => sum + s1 - s0, 0);
  const mean = (of: (strip: Strip) => number) => row.reduce((sum, strip) => sum + of(strip) * (strip.s1 - strip.s0), 0) / length;
  const [lo, hi] = [mean((strip) => strip.lo.d), mean((strip) => strip.hi.d)];
  const shape = { at: row[0].at, d: (lo + hi) / 2, t: hi - lo };
  const runs: Run[] = [];
  for (const { s0, s1 } of row) {
    const now = runs.at(-1);
    const gap = now && s0 - now.s1 <= WIDEST_GAP ? between(row, now, now.s1, s0) : null;
    if (!now || !gap) {
      if (now && s0 - now.s1 <= WIDEST_DOOR) now.unclear++;
      runs.push({ ...shape, s0, s1, gaps: [], unclear: 0, meets: new Set() });
    } else {
      if (gap !== 'wall') now.gaps.push(gap);
      now.s1 = Math.max(now.s1, s1);
    }
  }
  return runs;
}

// Gaps

/// The swing whose hinge stands at one side of the gap, and which closes at the other; or two that meet in its middle.
function doorIn({ at, d, t }: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number, swings: readonly Arc[], hung: Set<Arc>, tol: number): Gap['opening'] | null {
  const width = s1 - s0;
  const n = left(at.u);
  const reach = t / 2 + HINGE + tol;
  const found: { arc: Arc; hinge: 'a' | 'b'; side: 'left' | 'right'; part: number; misfit: number }[] = [];
  for (const arc of swings) {
    const [s, off] = [dot(arc.c, at.u), dot(arc.c, n) - d];
    if (Math.abs(off) > reach) continue;
    const hinge = Math.abs(s - s0) <= HINGE + tol ? 'a' : Math.abs(s - s1) <= HINGE + tol ? 'b' : null;
    const part = arc.r / width;
    if (!hinge || part > 1.15) continue;
    // one end lies in the wall, the other shows where it opens to
    const ends = arc.ends.map((end) => dot(end, n) - d).sort((a, b) => Math.abs(a) - Math.abs(b));
    const way = hinge === 'a' ? 1 : -1;
    // where a scan lost a piece of it, it points there
    const lost = Math.max(0, Math.PI / 2 - arc.sweep);
    const shut = (end: Point) => {
      const [x, y] = [(dot(end, at.u) - s) * way, dot(end, n) - dot(arc.c, n)];
      return x > 0 && (Math.abs(dot(end, n) - d) <= reach || Math.atan2(Math.abs(y), x) <= lost);
    };
    const closed = arc.ends.some((end) => openEnd.get(arc) !== end && shut(end));
    if (!closed) continue;
    found.push({ arc, hinge, side: ends[1] > 0 ? 'left' : 'right', part, misfit: Math.abs(s - (hinge === 'a' ? s0 : s1)) + Math.abs(width - arc.r) });
  }
  // two doors may meet in a corner: the leaf that fits is the gap's own
  const single = found.filter(({ part }) => part > 0.62).sort((a, b) => a.misfit - b.misfit)[0];
  const pair = ['a', 'b'].map((end) => found.find(({ hinge, part }) => hinge === end && part > 0.2 && part <= 0.62));
  const doors = single ? [single] : pair[0] && pair[1] && pair[0].part + pair[1].part > 0.75 ? [pair[0], pair[1]] : [];
  if (!doors.length) return null;
  for (const { arc } of doors) hung.add(arc);
  const opening: Gap['opening'] = { kind: 'door', leaves: doors.length, hinge: doors[0].hinge, side: doors[0].side };
  foundBy.set(opening, doors.map(({ arc }) => arc));
  return opening;
}

/// Where a swing's leaf is drawn, the door stands open.
const openEnd = new WeakMap<Arc, Point>();

function findLeaves(swings: readonly Arc[], segs: readonly number[]): void {
  const lines = new Cells<readonly [Point, Point]>(1000);
  for (let i = 0; i < segs.length; i += 4) {
    const [a, b]: Point[] = [[segs[i], segs[i + 1]], [segs[i + 2], segs[i + 3]]];
    const length = distance(a, b);
    if (length < 400 || length > 1700) continue;
    const middle = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
    lines.add([a, b], [...middle, ...middle]);
  }
  for (const arc of swings) {
    // a leaf has two edges, a threshold at the hinge's side of the wall only one
    const [one, other] = arc.ends.map((end) => {
      const leaf = ([a, b]: readonly [Point, Point]) => distance(a, arc.c) < LEAF && distance(b, end) < LEAF;
      return [...lines.near([(arc.c[0] + end[0]) / 2, (arc.c[1] + end[1]) / 2], LEAF)].filter(([a, b]) => leaf([a, b]) || leaf([b, a])).length;
    });
    if (one !== other) openEnd.set(arc, arc.ends[one > other ? 0 : 1]);
  }
}

/// The swings that tell of a door.
const foundBy = new WeakMap<Gap['opening'], Arc[]>();

/// Whether another wall ends in the gap, as wide as it, or passes through.
function endsIn({ at, d, t }: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number, near: Cells<Strip>, own: Direction, tol: number): boolean {
  const middle = place(at, (s0 + s1) / 2, d);
  for (const strip of near.near(middle, t / 2 + 2 * tol + (s1 - s0) / 2)) {
    if (strip.at === own) continue;
    const sine = Math.abs(cross(at.u, strip.at.u));
    if (sine < 0.2 || Math.abs(strip.t / sine - (s1 - s0)) > 4 * tol) continue;
    const { u } = strip.at;
    const off = dot(middle, left(u)) - (strip.lo.d + strip.hi.d) / 2;
    const along = dot(middle, u);
    const reach = t / 2 / sine + 4 * tol + (strip.t / 2) * Math.sqrt(1 - sine * sine);
    if (Math.abs(off) <= 4 * tol && along >= strip.s0 - reach && along <= strip.s1 + reach) return true;
  }
  return false;
}

/// Whether lines run along the gap inside the wall: panes, or both edges of a sill.
function panesIn({ at, d, t }: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number, tol: number): boolean {
  const { lines } = at;
  let from = 0;
  for (let to = lines.length; from < to; ) {
    const middle = (from + to) >> 1;
    if (lines[middle].d < d - t / 2 - tol) from = middle + 1;
    else to = middle;
  }
  let [inside, edges] = [0, 0];
  for (let i = from; i < lines.length && lines[i].d <= d + t / 2 + tol; i++) {
    const { d: at2, s0: a, s1: b } = lines[i];
    if (Math.min(b, s1) - Math.max(a, s0) < 0.7 * (s1 - s0)) continue;
    if (Math.abs(at2 - d) < t / 2 - tol) inside++;
    else edges++;
  }
  return inside > 0 || edges > 1;
}

/// Where lines run straight through the wall, from face to face.
function jambsOf({ at, d, t }: Run, directions: readonly Direction[], tol: number): number[] {
  return directions.flatMap((other) => {
    if (Math.abs(dot(other.u, at.u)) > 0.01) return [];
    const sign = Math.sign(dot(left(other.u), at.u));
    const up = Math.sign(dot(other.u, left(at.u)));
    const across = ({ s0, s1 }: Line) => {
      const [lo, hi] = up > 0 ? [s0, s1] : [-s1, -s0];
      return Math.abs(lo - (d - t / 2)) <= SLIT + 3 * tol && Math.abs(hi - (d + t / 2)) <= SLIT + 3 * tol;
    };
    return other.lines.filter(across).map((line) => line.d * sign);
  });
}

/// Panes may be broken, as in a faded scan: a window reaches from jamb to jamb.
function windowsToJambs(run: Run, jambs: readonly number[], tol: number): void {
  const gaps: Gap[] = [];
  for (const gap of run.gaps) {
    const middle = (gap.s0 + gap.s1) / 2;
    const s0 = Math.max(...jambs.filter((s) => s <= middle));
    const s1 = Math.min(...jambs.filter((s) => s > middle));
    const whole = gap.opening.kind === 'window' && s1 - s0 <= WIDEST_GAP && s0 >= run.s0 - tol && s1 <= run.s1 + tol ? { ...gap, s0, s1 } : gap;
    const before = gaps.at(-1);
    if (!before || before.s0 !== whole.s0) gaps.push(whole);
  }
  run.gaps = gaps;
}

/// Where the wall's faces go on below a door, as those of a threshold do, its swing alone tells of it.
function doorsInside(run: Run, jambs: () => readonly number[], swings: readonly Arc[], hung: Set<Arc>, marks: readonly number[], tol: number): void {
  for (const arc of swings) {
    const s = dot(arc.c, run.at.u);
    if (hung.has(arc) || Math.abs(dot(arc.c, left(run.at.u)) - run.d) > run.t / 2 + HINGE + tol || s < run.s0 - HINGE || s > run.s1 + HINGE) continue;
    for (const way of [1, -1]) {
      const far = s + way * arc.r;
      const jamb = (to: number) => jambs().filter((each) => Math.abs(each - to) <= HINGE + tol).sort((a, b) => Math.abs(a - to) - Math.abs(b - to))[0] ?? to;
      const [s0, s1] = [jamb(s), jamb(far)].sort((a, b) => a - b);
      if (s0 < run.s0 - tol || s1 > run.s1 + tol || isHatched(marks, s0, s1) || run.gaps.some((gap) => gap.s0 < s1 - tol && gap.s1 > s0 + tol)) continue;
      const opening = doorIn(run, s0, s1, [arc], hung, tol);
      if (!opening) continue;
      run.gaps.push({ s0, s1, opening });
      break;
    }
  }
}

/// A line or two may stray into a long window.
const isHatched = (marks: readonly number[], s0: number, s1: number) => marks.filter((s) => s > s0 + SLIT && s < s1 - SLIT).length > (s1 - s0) / (2.5 * SPARSE);

/// A wall that joins beside a window has its lines close together.
function holdsWall(marks: readonly number[], s0: number, s1: number): boolean {
  const inside = marks.filter((s) => s > s0 + SLIT && s < s1 - SLIT);
  return inside.length > 1 && inside.at(-1)! - inside[0] < SPARSE;
}

/// Where walls are hatched, what is not is a window if it goes on with one, and else a thing.
function withoutBare(runs: readonly Run[], isBare: (run: Run) => boolean, tol: number): Run[] {
  const bare = new Set(runs.filter((run) => isBare(run) && !run.gaps.some(({ opening }) => opening.kind === 'door')));
  const walls = runs.filter((run) => !bare.has(run));
  const inLine = (run: Run, other: Run) => other !== run && other.at === run.at && Math.abs(other.d - run.d) <= SLIT && Math.abs(other.t - run.t) <= 2 * SLIT;
  const gone = new Set<Run>();
  for (const run of bare) {
    if (!panesIn(run, run.s0, run.s1, tol) || run.s1 - run.s0 > WIDEST_GAP) continue;
    const near = walls.filter((wall) => !gone.has(wall) && inLine(run, wall));
    const before = near.find(({ s0, s1 }) => s0 < run.s0 && s1 >= run.s0 - SLIT - tol && s1 < run.s1 - NARROWEST);
    const after = near.find(({ s0, s1 }) => s1 > run.s1 && s0 <= run.s1 + SLIT + tol && s0 > run.s0 + NARROWEST);
    const wall = before ?? after;
    if (!wall) continue;
    wall.gaps.push({ s0: before?.s1 ?? run.s0, s1: after?.s0 ?? run.s1, opening: { kind: 'window', leaves: 1, hinge: 'a', side: 'left' } });
    if (before && after) {
      before.gaps.push(...after.gaps);
      before.s1 = after.s1;
      before.unclear += after.unclear;
      gone.add(after);
    } else {
      wall.s0 = Math.min(wall.s0, run.s0);
      wall.s1 = Math.max(wall.s1, run.s1);
    }
  }
  return walls.filter((wall) => !gone.has(wall));
}

/// Where the faces of other walls cross one.
const facesAcross = (run: Run, runs: readonly Run[]): number[] =>
  runs.flatMap((other) => {
    const crossing = other.at === run.at || Math.abs(cross(other.at.u, run.at.u)) < 0.9 ? null : crossingOf(run, other);
    return crossing && crossing.other >= other.s0 - run.t && crossing.other <= other.s1 + run.t ? [crossing.own - other.t / 2, crossing.own + other.t / 2] : [];
  });

/// Where the wall's faces go on below a window, its panes and the lack of a hatch tell of it.
function windowsInside(run: Run, jambs: readonly number[], marks: readonly number[], tol: number): void {
  const ends = [...new Set([run.s0, ...jambs, run.s1])].filter((s) => s >= run.s0 - tol && s <= run.s1 + tol).sort((a, b) => a - b);
  // a short piece of a wall may lie between two lines of its hatch
  const least = Math.max(NARROWEST, (1.5 * (run.s1 - run.s0)) / marks.length);
  for (let i = 1; i < ends.length; i++) {
    const [s0, s1] = [ends[i - 1], ends[i]];
    if (s1 - s0 < least || s1 - s0 > WIDEST_GAP || isHatched(marks, s0, s1) || run.gaps.some((gap) => gap.s0 < s1 - tol && gap.s1 > s0 + tol)) continue;
    if (panesIn(run, s0, s1, tol)) run.gaps.push({ s0, s1, opening: { kind: 'window', leaves: 1, hinge: 'a', side: 'left' } });
  }
}

// Walls as a whole

/// Panes are strips too, and so is what is left of a hatch: they lie in a thicker wall from end to end.
function withoutInner(runs: readonly Run[], tol: number): Run[] {
  const near = new Cells<Run>(2000);
  for (const run of runs) near.add(run, [...place(run.at, run.s0, run.d), ...place(run.at, run.s1, run.d)]);
  return runs.filter((run) => {
    const around = (s: number): Run[] => {
      const p = place(run.at, s, run.d);
      const holds = ({ at, d, t, s0, s1 }: Run) => {
        const along = dot(p, at.u);
        return t > run.t + tol && s1 - s0 >= run.s1 - run.s0 && Math.abs(dot(p, left(at.u)) - d) <= t / 2 + tol && along >= s0 - t - tol && along <= s1 + t + tol;
      };
      return [...near.near(p, 700)].filter(holds);
    };
    return ![run.s0, (run.s0 + run.s1) / 2, run.s1].every((s) => around(s).length > 0);
  });
}

const SAME_END = 100; // mm that the ends of treads may be apart

/// Three and more strips side by side, as long as each other, are treads or shelves.
function withoutStairs(runs: readonly Run[]): Run[] {
  const gone = new Set<Run>();
  for (const [, own] of groups(runs, ({ at }) => at)) {
    const sorted = own.sort((a, b) => a.d - b.d);
    const beside = (run: Run, other: Run) => Math.abs(run.s0 - other.s0) <= SAME_END && Math.abs(run.s1 - other.s1) <= SAME_END && other.d - run.d <= 2.2 * Math.max(run.t, other.t);
    sorted.forEach((first, i) => {
      const flight = [first];
      for (let j = i + 1; j < sorted.length && sorted[j].d - flight.at(-1)!.d <= 1000; j++) if (beside(flight.at(-1)!, sorted[j])) flight.push(sorted[j]);
      if (flight.length > 2) for (const run of flight) gone.add(run);
    });
  }
  return runs.filter((run) => !gone.has(run));
}

/// A small rectangle makes a strip each way: it is a column, a shaft or a thing.
function withoutBoxes(runs: readonly Run[], tol: number): Run[] {
  const middle = ({ at, s0, s1, d }: Run) => place(at, (s0 + s1) / 2, d);
  const near = new Cells<Run>(2000);
  for (const run of runs) near.add(run, [...middle(run), ...middle(run)]);
  const twin = (run: Run, other: Run) =>
    other.at !== run.at && distance(middle(run), middle(other)) <= SLIT + tol && Math.abs(other.s1 - other.s0 - run.t) <= SLIT + tol && Math.abs(run.s1 - run.s0 - other.t) <= SLIT + tol;
  return runs.filter((run) => run.gaps.length > 0 || ![...near.near(middle(run), SLIT + tol)].some((other) => twin(run, other)));
}

/// Whether a strip has the open leaf of a door for its face.
function isLeaf({ at, d, t, s0, s1 }: Run, { c, r, ends }: Arc, tol: number): boolean {
  if (s1 - s0 > 1.2 * r) return false;
  const within = (p: Point) => Math.abs(Math.abs(dot(p, left(at.u)) - d) - t / 2) <= SLIT + tol && dot(p, at.u) >= s0 - HINGE - t && dot(p, at.u) <= s1 + HINGE + t;
  return within(c) && ends.some(within);
}

/// A door that stands in a corner has a piece of its wall at one side only.
function extendToDoors(runs: readonly Run[], swings: readonly Arc[], hung: Set<Arc>, tol: number): void {
  for (const arc of swings) {
    if (hung.has(arc)) continue;
    for (const run of runs) {
      const s = dot(arc.c, run.at.u);
      if (Math.abs(dot(arc.c, left(run.at.u)) - run.d) > run.t / 2 + HINGE + tol || s < run.s0 - arc.r * 1.2 - HINGE || s > run.s1 + arc.r * 1.2 + HINGE) continue;
      const facing = runs.filter((other) => other.hatched !== false && Math.abs(cross(other.at.u, run.at.u)) > 0.7);
      const door = [1, -1].some((way) => {
        const end = way > 0 ? run.s1 : run.s0;
        const stop = facing
          .map((other) => {
            const crossing = crossingOf(run, other);
            const inside = crossing && crossing.other >= other.s0 - run.t && crossing.other <= other.s1 + run.t;
            return inside ? (crossing.own - end) * way - other.t / 2 : NaN;
          })
          .find((free) => Math.abs(free - arc.r) < 0.15 * arc.r + HINGE / 2);
        if (stop === undefined) return false;
        const [s0, s1] = way > 0 ? [end, end + stop] : [end - stop, end];
        const opening = doorIn(run, s0, s1, [arc], hung, tol);
        if (!opening) return false;
        run.gaps.push({ s0, s1, opening });
        if (way > 0) run.s1 = s1;
        else run.s0 = s0;
        return true;
      });
      if (door) break;
    }
  }
}

/// So does a window; its panes lead on to the corner.
function extendToWindows(runs: readonly Run[], hatch: Hatch, tol: number): void {
  for (const run of runs) {
    if (!run.hatched || run.s1 - run.s0 < run.t) continue;
    for (const way of [1, -1]) {
      const end = way > 0 ? run.s1 : run.s0;
      const free = runs.flatMap((other) => {
        const crossing = other.hatched && Math.abs(cross(other.at.u, run.at.u)) > 0.7 ? crossingOf(run, other) : null;
        return crossing && crossing.other >= other.s0 - run.t && crossing.other <= other.s1 + run.t ? [(crossing.own - end) * way - other.t / 2] : [];
      });
      const stop = Math.min(...free.filter((each) => each > -SLIT));
      if (!(stop >= NARROWEST && stop <= WIDEST_GAP)) continue;
      const [s0, s1] = way > 0 ? [end, end + stop] : [end - stop, end];
      if (!panesIn(run, s0, s1, tol)) continue;
      if (!isHatched(hatch.marks({ at: run.at, d: run.d, t: run.t, s0, s1 }), s0 - SLIT, s1 + SLIT)) run.gaps.push({ s0, s1, opening: { kind: 'window', leaves: 1, hinge: 'a', side: 'left' } });
      if (way > 0) run.s1 = s1;
      else run.s0 = s0;
    }
  }
}

/// Where the middle lines of two walls cross, along each of them.
function crossingOf(run: Run, other: Run): { own: number; other: number } | null {
  const [u, v] = [run.at.u, other.at.u];
  const sine = cross(u, v);
  if (Math.abs(sine) < 0.1) return null;
  const [p, q] = [place(run.at, 0, run.d), place(other.at, 0, other.d)];
  const own = cross(sub(q, p), v) / sine;
  const at: Point = [p[0] + u[0] * own, p[1] + u[1] * own];
  return { own, other: dot(at, v) };
}

/// Leads the ends of walls to the middle lines of those that they meet.
function meet(runs: readonly Run[], tol: number): void {
  const near = new Cells<Run>(2000);
  for (const run of runs) near.add(run, [...place(run.at, run.s0, run.d), ...place(run.at, run.s1, run.d)]);
  const ends = runs.map((run) => {
    const length = run.s1 - run.s0;
    const led = (end: number, way: number): number => {
      let [best, longest] = [end, 0];
      for (const other of near.near(place(run.at, end, run.d), 1000)) {
        if (other.at === run.at) continue;
        const found = crossingOf(run, other);
        if (!found) continue;
        const sine = Math.abs(cross(run.at.u, other.at.u));
        const lean = Math.sqrt(1 - sine * sine);
        const further = (found.own - end) * way;
        const reach = (other.t / 2 + (run.t / 2) * lean) / sine + SLIT + 3 * tol;
        const beside = (run.t / 2 + (other.t / 2) * lean) / sine + SLIT + 3 * tol;
        if (Math.abs(further) > reach || found.other < other.s0 - beside || found.other > other.s1 + beside) continue;
        run.meets.add(other);
        other.meets.add(run);
        if (other.s1 - other.s0 <= longest) continue; // a scrap of a hatch leads nowhere
        longest = other.s1 - other.s0;
        best = found.own;
      }
      if (!longest) run.free = true;
      return best;
    };
    const met = [led(run.s0, -1), led(run.s1, 1)];
    // a wall that juts out is longer than thick, and not as thick as a cupboard
    const odd = run.hatched === undefined ? length < run.t || run.t > THICK : !run.hatched;
    if (run.free && !run.gaps.some(({ opening }) => opening.kind === 'door') && odd) run.scrap = true;
    return met;
  });
  runs.forEach((run, i) => ([run.s0, run.s1] = ends[i]));
}

/// Walls that hang together. A strip by itself is a row of dimensions, a piece of furniture or a title block.
function standing(runs: readonly Run[], texts: readonly PageText[]): Run[] {
  const written = texts.map(({ x, y, h, w = 0, rot }): Point => [x + (w / 2) * Math.cos(rot) - 0.35 * h * Math.sin(rot), y + (w / 2) * Math.sin(rot) + 0.35 * h * Math.cos(rot)]);
  const words = new Cells<Point>(2000);
  for (const p of written) words.add(p, [...p, ...p]);
  const labelled = ({ at, d, t, s0, s1, gaps }: Run): boolean => {
    if (gaps.length) return false;
    const inside = [...words.near(place(at, (s0 + s1) / 2, d), (s1 - s0) / 2 + t)].filter((p) => Math.abs(dot(p, left(at.u)) - d) < t / 2 && dot(p, at.u) > s0 && dot(p, at.u) < s1);
    return inside.length * 3000 >= s1 - s0;
  };
  const real = new Set(runs.filter((run) => !run.scrap && run.s1 - run.s0 > run.t / 2 && !labelled(run)));
  const parts: { runs: Run[]; length: number }[] = [];
  const seen = new Set<Run>();
  for (const first of real) {
    if (seen.has(first)) continue;
    const part = [first];
    seen.add(first);
    for (const run of part) {
      for (const other of run.meets) {
        if (seen.has(other) || !real.has(other)) continue;
        seen.add(other);
        part.push(other);
      }
    }
    parts.push({ runs: part, length: part.reduce((sum, { s0, s1 }) => sum + s1 - s0, 0) });
  }
  const longest = Math.max(...parts.map(({ length }) => length), 0);
  return parts.filter(({ runs: own, length }) => length === longest || (length > 0.2 * longest && (own.length > 1 || own[0].gaps.length > 0))).flatMap(({ runs: own }) => own);
}

/// Frames of windows in a curved wall are strips, too; and a wall that it ends at goes on behind it.
function besideCurved(runs: readonly Run[], curved: readonly CurvedWall[], tol: number): Run[] {
  const inside = (p: Point, more = 0, longer?: number) => curved.some((wall) => isWithin(wall, p, SLIT + tol + more, longer));
  const found: Run[] = [];
  const holds = (p: Point, run: Run) => runs.some(({ at, d, s0, s1, t }) => t > run.t + tol && Math.abs(dot(p, left(at.u)) - d) <= t / 2 + tol && dot(p, at.u) >= s0 - t && dot(p, at.u) <= s1 + t);
  const free = runs.filter((run) => {
    const [middle, ...ends] = [(run.s0 + run.s1) / 2, run.s0, run.s1].map((s) => place(run.at, s, run.d));
    return run.t > THICK || !inside(middle) || !ends.every((p) => inside(p) || holds(p, run));
  });
  for (const run of [...free].sort((a, b) => a.s0 - b.s0)) {
    const before = found.find((each) => each.at === run.at && Math.abs(each.d - run.d) <= tol && Math.abs(each.t - run.t) <= 2 * tol && run.s0 > each.s1 && run.s0 - each.s1 < WIDEST_DOOR && inside(place(run.at, (each.s1 + run.s0) / 2, run.d), run.t / 2));
    if (!before) {
      found.push(run);
      continue;
    }
    before.s1 = run.s1;
    before.gaps.push(...run.gaps);
    before.unclear = Math.max(0, before.unclear - 1) + run.unclear;
  }
  // where it runs into a corner, it hides how the others meet
  for (const run of found) {
    for (const other of found) {
      const crossing = other === run ? null : crossingOf(run, other);
      if (!crossing || !inside(place(run.at, crossing.own, run.d), run.t, 3 * run.t)) continue;
      for (const end of ['s0', 's1'] as const) {
        const short = (crossing.own - run[end]) * (end === 's1' ? 1 : -1);
        if (short > 0 && short < WIDEST_DOOR / 2 && inside(place(run.at, run[end], run.d), run.t)) run[end] = crossing.own;
      }
    }
  }
  return found;
}

/// As its ends are led to a curved wall.
function asStraight(run: Run): Straight & { run: Run } {
  return {
    run,
    u: run.at.u,
    t: run.t,
    get ends(): [Point, Point] {
      return [place(run.at, run.s0, run.d), place(run.at, run.s1, run.d)];
    },
    lead(end, to) {
      const s = dot(to, run.at.u);
      if (end) run.s1 = s;
      else run.s0 = s;
    },
  };
}

function wallOf({ at, d, t, s0, s1, gaps }: Run): FoundWall {
  const openings = gaps.map(({ s0: from, s1: to, opening }): FoundOpening => ({ ...opening, offset: from - s0, width: to - from })).sort((a, b) => a.offset - b.offset);
  return { a: place(at, s0, d), b: place(at, s1, d), t, openings };
}
