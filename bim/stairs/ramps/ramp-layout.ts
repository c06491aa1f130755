/// A ramp's way up: flights and landings one after the other along its centre line, straight or round a centre.
/// Heights count from the storey, places are in its plan.

import { add, direction, left, mul, sub, type Point } from '../../../base/plane';
import type { RampRules } from './ramp-rules';

export interface RampShape {
  shape: 'straight' | 'curved';
  start: Point; // the foot, or the centre of the curve
  angle: number; // degrees: the way up, or from the centre to the foot
  radius: number; // mm, of the centre line
  dir: 'cw' | 'ccw';
  sweep: number; // degrees; 0 lets it follow from the run
  width: number; // mm, clear
  mode: 'slope' | 'length' | 'angle';
  slope: number; // run per rise
  length: number; // mm, of the whole run
  kind: 'access' | 'drive'; // for people, or for vehicles without landings
  driveMax: number; // steepest gradient of a drive, run per rise
}

export interface RampPiece {
  s0: number; // mm along the centre line
  s1: number;
  z0: number; // mm above the storey
  z1: number;
}

export interface RampLayout {
  pieces: RampPiece[];
  run: number; // mm, landings included
  rise: number;
  slope: number; // of the flights, run per rise
  steep: boolean; // steeper than the rules allow
  narrow: boolean;
  /// A plan point at a distance along the centre line, so far to its left.
  at(s: number, off: number): Point;
  /// The way up at a distance along the centre line, in radians.
  heading(s: number): number;
}

export const MIN_RUN = 300; // mm
const LEAST_FLIGHT = 100; // mm of run, below which landings don't fit between
/// The inner edge of a curve may be this much steeper than its middle, or than the rules allow.
const INNER = 0.75;

/// The layout, or the text key of what is wrong.
export function rampLayout(ramp: RampShape, rise: number, rules: RampRules): RampLayout | { error: string } {
  if (!(rise >= 10)) return { error: 'model.err.ramp.rise' };
  if (!(ramp.width >= 300)) return { error: 'model.err.ramp.width' };
  const curved = ramp.shape === 'curved';
  if (curved && !(ramp.radius > ramp.width / 2 + 100)) return { error: 'model.err.ramp.radius' };

  const given = ramp.mode === 'length' ? ramp.length : ramp.mode === 'angle' && curved && ramp.sweep ? (ramp.radius * ramp.sweep * Math.PI) / 180 : 0;
  const drive = ramp.kind === 'drive';
  let flights = drive ? 1 : Math.max(1, Math.ceil(rise / rules.flightRise - 1e-6));
  // a short run has no room for landings
  if (given && given - (flights - 1) * rules.landing < flights * LEAST_FLIGHT) flights = 1;
  const landings = (flights - 1) * rules.landing;
  const run = given || rise * ramp.slope + landings;
  if (!(run >= MIN_RUN) || !Number.isFinite(run)) return { error: 'model.err.ramp.run' };
  const slope = (run - landings) / rise;
  const steepest = drive ? ramp.driveMax : rules.slope;
  const inner = curved ? 1 - ramp.width / 2 / ramp.radius : 1;
  if (inner < INNER && inner * slope < INNER * steepest) return { error: 'model.err.ramp.inner' };

  const pieces: RampPiece[] = [];
  let [s, z] = [0, 0];
  for (let i = 0; i < flights; i++) {
    if (i) pieces.push({ s0: s, s1: (s += rules.landing), z0: z, z1: z });
    pieces.push({ s0: s, s1: (s += (run - landings) / flights), z0: z, z1: (z = (rise * (i + 1)) / flights) });
  }

  const turn = (ramp.angle * Math.PI) / 180;
  const way = ramp.dir === 'cw' ? -1 : 1;
  const heading = (at: number) => (curved ? turn + way * (at / ramp.radius + Math.PI / 2) : turn);
  return {
    pieces,
    run,
    rise,
    slope,
    steep: slope < steepest - 1e-6,
    narrow: !drive && ramp.width < rules.width - 0.01,
    heading,
    at(along, off) {
      if (!curved) return add(add(ramp.start, mul(direction(turn), along)), mul(left(direction(turn)), off));
      // left of the way up is towards the centre where the ramp turns left
      return add(ramp.start, mul(direction(turn + (way * along) / ramp.radius), ramp.radius - way * off));
    },
  };
}

/// The height of the surface at a distance along the centre line.
export function heightAt({ pieces }: RampLayout, s: number): number {
  const piece = pieces.find((each) => s <= each.s1 + 1e-6) ?? pieces[pieces.length - 1];
  const { s0, s1, z0, z1 } = piece;
  return z0 + ((z1 - z0) * Math.min(1, Math.max(0, (s - s0) / (s1 - s0))));
}

const STEP = Math.PI / 36; // radians of a curve that are drawn as one line

/// Distances between two others that are close enough to draw the ramp through them.
export function stations({ heading }: RampLayout, s0: number, s1: number): number[] {
  const n = Math.max(1, Math.ceil(Math.abs(heading(s1) - heading(s0)) / STEP));
  return Array.from({ length: n + 1 }, (_, i) => s0 + ((s1 - s0) * i) / n);
}

/// The outline of a stretch of a ramp in plan.
export function stretch(layout: RampLayout, s0: number, s1: number, width: number): Point[] {
  const along = stations(layout, s0, s1);
  return [...along.map((s) => layout.at(s, -width / 2)), ...along.toReversed().map((s) => layout.at(s, width / 2))];
}

/// The walking surface above a height, as outlines in plan.
export function surfaceAbove(layout: RampLayout, width: number, height: number): Point[][] {
  return layout.pieces.flatMap(({ s0, s1, z0, z1 }) => {
    if (z1 <= height) return [];
    const from = z0 >= height ? s0 : s0 + ((height - z0) / (z1 - z0)) * (s1 - s0);
    return s1 - from < 1 ? [] : [stretch(layout, from, s1, width)];
  });
}

// Another shape, and grips

/// A ramp record as far as reshaping needs it.
export interface Ramped extends RampShape {
  runUsed: number;
  riseUsed: number;
}

/// The change that makes a straight ramp curved or a curved one straight. Its foot, its way up there, its gradient
/// and its length stay. One set by its length may hold a gradient that it does not have; with landings, only its
/// layout tells the true one.
export function reshapeRamp(ramp: Ramped, to: string, slope = trueSlope(ramp)): Partial<RampShape> | null {
  if (to === ramp.shape || !(ramp.runUsed > 0)) return null;
  if (to === 'curved') {
    const radius = ramp.runUsed / Math.PI;
    const start = add(ramp.start, mul(left(direction((ramp.angle * Math.PI) / 180)), radius));
    return { shape: 'curved', start, angle: ramp.angle - 90, radius, dir: 'ccw', mode: 'slope', slope, sweep: 0 };
  }
  if (to !== 'straight') return null;
  const way = ramp.dir === 'cw' ? -1 : 1;
  const start = add(ramp.start, mul(direction((ramp.angle * Math.PI) / 180), ramp.radius));
  return { shape: 'straight', start, angle: (((ramp.angle + way * 90) % 360) + 360) % 360, mode: 'slope', slope, radius: 0, sweep: 0, length: ramp.runUsed };
}

const trueSlope = ({ mode, slope, runUsed, riseUsed }: Ramped): number => (mode === 'slope' || !riseUsed ? slope : runUsed / riseUsed);

export type RampGrip = 'move' | 'foot' | 'top' | 'turn';

export function rampGripPoints(layout: RampLayout, behind = 400): Record<RampGrip, Point> {
  return { move: layout.at(layout.run / 2, 0), foot: layout.at(0, 0), top: layout.at(layout.run, 0), turn: layout.at(-behind, 0) };
}

/// What a dragged grip changes. `from` is where the drag began.
export function dragRamp(ramp: Ramped, layout: RampLayout, grip: RampGrip, p: Point, from: Point): Partial<RampShape> {
  const { foot, top } = rampGripPoints(layout);
  const degrees = (d: Point) => (Math.atan2(d[1], d[0]) * 180) / Math.PI;
  const far = (a: Point, b: Point) => Math.max(MIN_RUN, Math.hypot(b[0] - a[0], b[1] - a[1]));
  if (grip === 'move') return { start: add(ramp.start, sub(p, from)) };
  if (ramp.shape === 'straight') {
    if (grip === 'turn') return { angle: degrees(sub(foot, p)) };
    if (grip === 'top') return { angle: degrees(sub(p, foot)), mode: 'length', length: far(foot, p) };
    return { start: p, angle: degrees(sub(top, p)), mode: 'length', length: far(p, top) };
  }
  const spoke = sub(p, ramp.start);
  if (grip === 'foot') return { radius: Math.hypot(...spoke), angle: degrees(spoke) };
  if (grip === 'turn') {
    // the centre goes round the foot
    const by = degrees(sub(foot, p)) - (layout.heading(0) * 180) / Math.PI;
    const turn = (by * Math.PI) / 180;
    const [x, y] = sub(ramp.start, foot);
    return { start: add(foot, [x * Math.cos(turn) - y * Math.sin(turn), x * Math.sin(turn) + y * Math.cos(turn)]), angle: ramp.angle + by };
  }
  const way = ramp.dir === 'cw' ? -1 : 1;
  const sweep = (((way * (degrees(spoke) - ramp.angle)) % 360) + 360) % 360;
  return { mode: 'angle', sweep: Math.max(sweep, (MIN_RUN / ramp.radius) * (180 / Math.PI)) };
}
