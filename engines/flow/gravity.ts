/// Drains sloped again from their outlet. The way up from there decides every height: each run rises at its own fall,
/// and where one ends on another, both are at one height. Risers take up what is left, so that what stands above them
/// stays. Points are millimetres in the world; only heights change.

import { project, type Point3 } from './network';

export interface DrainRun {
  guid: string;
  od: number;
  slope: number; // fall by length in plan, from the first corner on
  min: number; // the least that its size needs
  points: readonly Point3[]; // without the fall
}

export interface DrainOutlet {
  p: Point3;
  size: number;
}

export interface SlopeRequest {
  runs: readonly DrainRun[];
  fixtures: readonly DrainOutlet[];
  outlet?: string | null; // the run that leads out, when it can't be told
  useMin?: boolean; // give every run its least fall
}

export interface SlopeProblem {
  guid: string;
  need: number; // mm of fall
  have: number;
}

export interface SlopedRun {
  guid: string;
  slope: number;
  points: Point3[];
}

export type SlopePlan =
  | { ask: true; outlets: string[] }
  | { ask?: undefined; ok: boolean; problems: SlopeProblem[]; runs: SlopedRun[]; changed: string[]; count: number; moved: number };

const MEETING = 2; // mm
const SAME = 0.05; // mm of height that count as none
const LOWEST = 5; // mm by which an outlet lies below all other open ends

interface Line extends DrainRun {
  verts: [number, number, number][]; // with the fall
  far: number[]; // length in plan from the first corner to each
}

interface Joint {
  run: Line;
  end: 0 | 1;
  host: Line;
  leg: number;
  t: number; // along the leg
}

const flat = (a: Point3, b: Point3) => Math.hypot(b[0] - a[0], b[1] - a[1]);
const apart = (a: Point3, b: Point3) => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
const endOf = ({ verts }: Line, end: 0 | 1) => verts[end ? verts.length - 1 : 0];

/// By height, when they clearly differ.
const lower = (a: { line: Line; end: 0 | 1 }, b: { line: Line; end: 0 | 1 }): number => {
  const by = endOf(a.line, a.end)[2] - endOf(b.line, b.end)[2];
  return Math.abs(by) > LOWEST ? by : 0;
};

function lineOf(run: DrainRun): Line {
  let far = 0;
  const all = run.points.map((p, i) => (far += i ? flat(run.points[i - 1], p) : 0));
  return { ...run, far: all, verts: run.points.map(([x, y, z], i) => [x, y, z - run.slope * all[i]]) };
}

function footOn({ verts }: Line, p: Point3): { leg: number; t: number; d: number } {
  let best = { leg: 0, t: 0, d: Infinity };
  for (let leg = 0; leg + 1 < verts.length; leg++) {
    const [a, b] = [verts[leg], verts[leg + 1]];
    const long = apart(a, b);
    const { s, d } = project([a, b], p);
    if (d < best.d) best = { leg, t: long ? s / long : 0, d };
  }
  return best;
}

export function reslope({ runs, fixtures, outlet = null, useMin = false }: SlopeRequest): SlopePlan {
  const lines = runs.filter(({ points }) => points.length > 1).map(lineOf);
  const joints: Joint[] = [];
  const open: { line: Line; end: 0 | 1 }[] = [];
  const fixtureAt = (p: Point3) => fixtures.find((one) => apart(one.p, p) <= MEETING);
  for (const run of lines) {
    for (const end of [0, 1] as const) {
      const p = endOf(run, end);
      const hosts = lines.filter((host) => host !== run).map((host) => ({ host, ...footOn(host, p) })).filter(({ host, d }) => d <= Math.max(MEETING, host.od / 2 + 1));
      for (const { host, leg, t } of hosts) joints.push({ run, end, host, leg, t });
      if (!hosts.length && !fixtureAt(p)) open.push({ line: run, end });
    }
  }

  // one outlet for each set of joined drains
  const done = new Set<Line>();
  const starts: { line: Line; end: 0 | 1 }[] = [];
  for (const line of lines) {
    if (done.has(line)) continue;
    const all = new Set([line]);
    for (const each of all) for (const { run, host } of joints) if (run === each || host === each) all.add(run).add(host); // a set grows while it is walked
    for (const each of all) done.add(each);
    const ends = open.filter((one) => all.has(one.line));
    const chosen = ends.filter((one) => one.line.guid === outlet);
    const mine = (chosen.length ? chosen : ends).toSorted((a, b) => lower(a, b) || b.end - a.end); // drains are drawn the way that they fall
    const [first] = mine;
    if (!first) continue; // it leads nowhere: nothing is known of its heights
    const others = mine.filter((one) => one.line !== first.line);
    const widest = Math.max(...mine.map((one) => one.line.od));
    const wide = mine.filter((one) => one.line.od === widest);
    if (chosen.length || !others.length || lower(first, others[0])) starts.push(first);
    else if (wide.every((one) => one.line === wide[0].line)) starts.push(wide[0]);
    else return { ask: true, outlets: [...new Set(mine.map((one) => one.line.guid))] };
  }

  const heights = new Map<Line, number[]>();
  const problems: SlopeProblem[] = [];
  // it grows while it is walked
  const queue: { line: Line; leg: number; t: number; h: number }[] = starts.map(({ line, end }) => ({ line, leg: end ? line.verts.length - 2 : 0, t: end, h: endOf(line, end)[2] }));
  for (const { line, leg, t, h } of queue) {
    if (heights.has(line)) continue;
    const slope = useMin ? line.min : Math.max(line.min, line.slope || steepness(line));
    const found: number[] = new Array<number>(line.verts.length).fill(NaN);
    const at = line.far[leg] + t * (line.far[leg + 1] - line.far[leg]);
    const z = line.verts[leg][2] + t * (line.verts[leg + 1][2] - line.verts[leg][2]);
    climb(line, found, { from: leg + 1, step: 1, at, h, z, slope }, fixtureAt, problems);
    climb(line, found, { from: leg, step: -1, at, h, z, slope }, fixtureAt, problems);
    heights.set(line, found);
    const heightAt = (on: number, where: number) => found[on] + where * (found[on + 1] - found[on]);
    for (const joint of joints) {
      if (joint.host === line && !heights.has(joint.run)) queue.push({ line: joint.run, leg: joint.end ? joint.run.verts.length - 2 : 0, t: joint.end, h: heightAt(joint.leg, joint.t) });
      if (joint.run === line && !heights.has(joint.host)) queue.push({ line: joint.host, leg: joint.leg, t: joint.t, h: found[joint.end ? found.length - 1 : 0] });
    }
  }

  const planned = [...heights].map(([line, found]) => sloped(line, found));
  const changed = planned.filter(({ guid, slope, points }) => {
    const line = lines.find((one) => one.guid === guid)!;
    return Math.abs(slope - line.slope) > 1e-9 || points.some((p, i) => Math.abs(p[2] - line.points[i][2]) > SAME);
  });
  return { ok: !problems.length, problems, runs: planned, changed: changed.map(({ guid }) => guid), count: planned.length, moved: changed.length };
}

/// The fall that a run has by its corners.
function steepness({ verts, far }: Line): number {
  let fall = 0;
  for (let i = 1; i < verts.length; i++) if (far[i] - far[i - 1] > 1) fall += Math.abs(verts[i][2] - verts[i - 1][2]);
  const long = far[far.length - 1];
  const found = long > 1 ? fall / long : 0;
  return found < 0.2 ? found : 0; // what leans more was drawn so
}

interface Climb {
  from: number; // the first corner
  step: 1 | -1;
  at: number; // in plan
  h: number;
  z: number; // what h was before
  slope: number;
}

/// Heights of the corners on the way up. At a fixture the last stretch takes the fall that leads to it.
function climb({ guid, verts, far }: Line, found: number[], { from, step, at, h, z, slope }: Climb, fixtureAt: (p: Point3) => DrainOutlet | undefined, problems: SlopeProblem[]): void {
  let stretch = { corners: [] as number[], at, h }; // since the last riser
  /// The top of a riser under a fixture: as much lower as the way between them falls.
  const above = (i: number): number | null => {
    for (let next = i + step; next >= 0 && next < verts.length; next += step) {
      if (Math.abs(far[next] - far[next - step]) < 1) return null;
      const fixture = next + step < 0 || next + step >= verts.length ? fixtureAt(verts[next]) : undefined;
      if (fixture) return fixture.p[2] - slope * Math.abs(far[next] - far[i]);
    }
    return null;
  };
  for (let i = from; i >= 0 && i < verts.length; i += step) {
    const before = i === from ? at : far[i - step];
    const upright = Math.abs(far[i] - before) < 1 && Math.abs(verts[i][2] - (i === from ? z : verts[i - step][2])) > 1;
    const last = i + step < 0 || i + step >= verts.length;
    const fixture = last ? fixtureAt(verts[i]) : undefined;
    const level = i === from ? h : found[i - step];
    if (upright) {
      found[i] = fixture ? fixture.p[2] : Math.max(level, above(i) ?? verts[i][2]);
      if (fixture && fixture.p[2] < level - SAME) problems.push({ guid, need: level - stretch.h, have: Math.max(0, fixture.p[2] - stretch.h) });
      stretch = { corners: [], at: far[i], h: found[i] };
      continue;
    }
    found[i] = stretch.h + slope * Math.abs(far[i] - stretch.at);
    stretch.corners.push(i);
    if (!fixture) continue;
    const long = Math.abs(far[i] - stretch.at);
    const have = fixture.p[2] - stretch.h;
    if (have < slope * long - 0.5) problems.push({ guid, need: slope * long, have: Math.max(0, have) });
    else for (const corner of stretch.corners) found[corner] = stretch.h + (long ? (have * Math.abs(far[corner] - stretch.at)) / long : 0);
  }
}

/// A run whose legs all fall alike from its first corner on keeps that as its slope; others have it in their corners.
function sloped({ guid, points, far }: Line, found: readonly number[]): SlopedRun {
  const falls = found.slice(1).flatMap((h, i) => (far[i + 1] - far[i] > 1 ? [(found[i] - h) / (far[i + 1] - far[i])] : []));
  const slope = falls.length && falls.every((fall) => fall > 0 && Math.abs(fall - falls[0]) < 1e-6) ? falls[0] : 0;
  return { guid, slope, points: points.map(([x, y], i) => [x, y, found[i] + slope * far[i]]) };
}
