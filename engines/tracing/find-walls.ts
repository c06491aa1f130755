/// Finds walls with their doors and windows in the lines of a plan.
///
/// Two parallel lines with nothing between them make a strip. Strips as wide as many others are walls; those that lie
/// in a row make one wall, and what stands in a gap between them says what the gap is: the end of another wall, a door
/// (by its swing) or a window (by its panes). At last the walls are led to where they meet. What stays unclear is left
/// out and counted.

import { findArcs, type Arc } from './arcs';
import { curvedWalls, findCurved, isWithin, meetCurved, type CurvedWall, type Straight } from './find-curved';
import { doorIn, doorsInside, endsIn, extendToDoors, extendToWindows, facesAcross, findLeaves, foundBy, holdsWall, isHatched, jambsOf, panesIn, slidesIn, windowsInside, windowsToJambs, withoutBare } from './gaps';
import { Hatch } from './hatch';
import { Cells, cross, distance, dot, left, type Point } from './plane';
import type { PageText } from './room-labels';
import { crossingOf, HINGE, place, SLIT, WIDEST_DOOR, type FoundOpening, type Gap, type Run, type Strip } from './runs';
import { straightLines } from './straight-lines';
import { boxOf, chosen, groups, rowsOf, runsOf, stripsOf } from './strips';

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

const WORTH_TELLING = 1000;
const THICK = 450; // from which a strip with a free end is rather a cupboard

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
    if (slidesIn(run, s0, s1, tol)) return { s0, s1, opening: { kind: 'door', leaves: 2, slides: true, hinge: 'a', side: 'left' } };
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
