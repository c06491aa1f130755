/// Says what a gap in a wall is: the end of another wall, a door by its swing, a window by its panes. Where walls are
/// hatched, a stretch without a hatch tells of a window, too.

import type { Arc } from './arcs';
import type { Hatch } from './hatch';
import { Cells, cross, distance, dot, left, type Point } from './plane';
import { crossingOf, HINGE, NARROWEST, place, SLIT, SPARSE, WIDEST_GAP, type Gap, type Run, type Strip } from './runs';
import type { Direction, Line } from './straight-lines';

const LEAF = 65; // mm that it may be thick

/// The swing whose hinge stands at one side of the gap, and which closes at the other; or two that meet in its middle.
export function doorIn({ at, d, t }: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number, swings: readonly Arc[], hung: Set<Arc>, tol: number): Gap['opening'] | null {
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

export function findLeaves(swings: readonly Arc[], segs: readonly number[]): void {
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
export const foundBy = new WeakMap<Gap['opening'], Arc[]>();

/// Whether another wall ends in the gap, as wide as it, or passes through.
export function endsIn({ at, d, t }: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number, near: Cells<Strip>, own: Direction, tol: number): boolean {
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

/// The lines that run along between the faces, or on them.
function linesIn({ at, d, t }: Pick<Run, 'at' | 'd' | 't'>, tol: number): Line[] {
  const { lines } = at;
  let from = 0;
  for (let to = lines.length; from < to; ) {
    const middle = (from + to) >> 1;
    if (lines[middle].d < d - t / 2 - tol) from = middle + 1;
    else to = middle;
  }
  let end = from;
  while (end < lines.length && lines[end].d <= d + t / 2 + tol) end++;
  return lines.slice(from, end);
}

/// Whether lines run along the gap inside the wall: panes, or both edges of a sill.
export function panesIn(run: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number, tol: number): boolean {
  const along = linesIn(run, tol).filter(({ s0: a, s1: b }) => Math.min(b, s1) - Math.max(a, s0) >= 0.7 * (s1 - s0));
  return along.length > 1 || along.some(({ d }) => Math.abs(d - run.d) < run.t / 2 - tol);
}

/// Whether two leaves stand in the gap one beside the other, each before a half of it: they slide.
export function slidesIn(run: Pick<Run, 'at' | 'd' | 't'>, s0: number, s1: number, tol: number): boolean {
  const width = s1 - s0;
  const halves = linesIn(run, tol).filter(({ d, s0: a, s1: b }) => Math.abs(d - run.d) < run.t / 2 - tol && a >= s0 - SLIT && b <= s1 + SLIT && b - a >= 0.4 * width && b - a <= 0.65 * width);
  return width >= 2 * NARROWEST && halves.some(({ d, s0: a }) => a <= s0 + SLIT && halves.some((other) => other.s1 >= s1 - SLIT && Math.abs(other.d - d) > tol));
}

/// Where lines run straight through the wall, from face to face.
export function jambsOf({ at, d, t }: Run, directions: readonly Direction[], tol: number): number[] {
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
export function windowsToJambs(run: Run, jambs: readonly number[], tol: number): void {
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
export function doorsInside(run: Run, jambs: () => readonly number[], swings: readonly Arc[], hung: Set<Arc>, marks: readonly number[], tol: number): void {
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
export const isHatched = (marks: readonly number[], s0: number, s1: number) => marks.filter((s) => s > s0 + SLIT && s < s1 - SLIT).length > (s1 - s0) / (2.5 * SPARSE);

/// A wall that joins beside a window has its lines close together.
export function holdsWall(marks: readonly number[], s0: number, s1: number): boolean {
  const inside = marks.filter((s) => s > s0 + SLIT && s < s1 - SLIT);
  return inside.length > 1 && inside.at(-1)! - inside[0] < SPARSE;
}

/// Where walls are hatched, what is not is a window if it goes on with one, and else a thing.
export function withoutBare(runs: readonly Run[], isBare: (run: Run) => boolean, tol: number): Run[] {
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
export const facesAcross = (run: Run, runs: readonly Run[]): number[] =>
  runs.flatMap((other) => {
    const crossing = other.at === run.at || Math.abs(cross(other.at.u, run.at.u)) < 0.9 ? null : crossingOf(run, other);
    return crossing && crossing.other >= other.s0 - run.t && crossing.other <= other.s1 + run.t ? [crossing.own - other.t / 2, crossing.own + other.t / 2] : [];
  });

/// Where the wall's faces go on below a window, its panes and the lack of a hatch tell of it.
export function windowsInside(run: Run, jambs: readonly number[], marks: readonly number[], tol: number): void {
  const ends = [...new Set([run.s0, ...jambs, run.s1])].filter((s) => s >= run.s0 - tol && s <= run.s1 + tol).sort((a, b) => a - b);
  // a short piece of a wall may lie between two lines of its hatch
  const least = Math.max(NARROWEST, (1.5 * (run.s1 - run.s0)) / marks.length);
  for (let i = 1; i < ends.length; i++) {
    const [s0, s1] = [ends[i - 1], ends[i]];
    if (s1 - s0 < least || s1 - s0 > WIDEST_GAP || isHatched(marks, s0, s1) || run.gaps.some((gap) => gap.s0 < s1 - tol && gap.s1 > s0 + tol)) continue;
    if (panesIn(run, s0, s1, tol)) run.gaps.push({ s0, s1, opening: { kind: 'window', leaves: 1, hinge: 'a', side: 'left' } });
  }
}

/// A door that stands in a corner has a piece of its wall at one side only.
export function extendToDoors(runs: readonly Run[], swings: readonly Arc[], hung: Set<Arc>, tol: number): void {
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
export function extendToWindows(runs: readonly Run[], hatch: Hatch, tol: number): void {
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
