/// How a stair goes up: flights of equal steps with landings between them, along an arc, or round a post. Heights count
/// from its storey, places are in its plan. Every surface that is stepped on is one riser above the one before it.

import { arcOf, bulgeThrough, pointOfArc } from '../../base/arcs';
import { add, along, angleOf, anticlockwise, direction, left, mul, sub, withoutRepeats, type Point } from '../../base/plane';
import { steelStairLayout } from './steel/steel-layout';

export const STAIR_KINDS = ['straight', 'l', 'u', 'curved', 'spiral'] as const;
export type StairKind = (typeof STAIR_KINDS)[number];

export interface StairShape {
  kind: StairKind;
  turn: 'left' | 'right';
  start: Point; // where the walk line begins
  angle: number; // degrees
  width: number; // mm, clear
  riserMax: number;
  tread: number; // mm; of a spiral stair on its walk line
  split: number; // steps before the landing; 0 divides them evenly
  gap: number; // mm between parallel flights
  land?: 'landing' | 'winders'; // how a quarter or half turn is made
  post: number; // mm across, of a spiral stair
  built?: string; // "steel" stairs are laid out by their rule
  rule?: string;
  treadType?: string;
  railings?: string;
  railHeight?: number;
  through?: Point | null; // of a curved stair: where its walk line passes and ends
  end?: Point | null;
}

export interface StairTread {
  poly: Point[];
  z: number;
  i: number; // from 0, landings left out
  gap?: Point[]; // what lies between it and the flight beside it
}
export interface StairFlight {
  kind: 'flight';
  from: Point; // middle of its first riser
  angle: number; // radians
  z0: number; // of what it begins on
  treads: StairTread[];
  spiral?: true; // its steps are wedges
  curved?: true;
  wound?: true; // the winders of a turn
}
export interface StairLanding {
  kind: 'landing';
  poly: Point[];
  z: number;
}

export interface StairLayout {
  pieces: (StairFlight | StairLanding)[];
  risers: number;
  riser: number; // mm
  tread: number;
  height: number;
  outline: Point[][];
  walk: Point[];
  centre?: Point; // of a spiral or curved stair
}

export const STAIR_LIMITS = { riserMax: 220, treadMin: 200, widthMin: 500, headroom: 2000 };
const MOST = 60; // steps

/// Only straight stairs are made of steel.
export const isSteel = ({ kind, built }: Pick<StairShape, 'kind' | 'built'>): boolean => kind === 'straight' && built === 'steel';
const LEAST_INNER = 100; // mm between a curved stair and the centre of its bend
const DEEPEST = 450; // mm

/// The layout, or the text key of what is wrong.
export function stairLayout(stair: StairShape, height: number): StairLayout | { error: string } {
  const { kind, width, riserMax, tread, turn, start } = stair;
  if (!(height >= 50)) return { error: 'res.err.stair.height' };
  if (!(width >= STAIR_LIMITS.widthMin)) return { error: 'res.err.stair.width' };
  if (isSteel(stair)) return steelStairLayout({ ...stair, rails: stair.railings }, height);
  if (!(riserMax >= 50 && riserMax <= 300) || !(tread >= 100)) return { error: 'res.err.stair.step' };
  const risers = Math.max(2, Math.ceil(height / riserMax - 1e-6));
  if (risers > MOST) return { error: 'res.err.stair.long' };
  const riser = height / risers;
  const way = turn === 'left' ? 1 : -1;
  const angle = (stair.angle * Math.PI) / 180;
  const base = { risers, riser, tread, height };
  if (kind === 'spiral') return spiral(stair, base, angle, way);
  if (kind === 'curved') return curved(stair, base);

  let step = 0;
  const flight = (from: Point, heading: number, z0: number, count: number): StairFlight => {
    const u = direction(heading);
    const side = mul(left(u), width / 2);
    const corner = (s: number, sign: number) => add(along(from, u, s), mul(side, sign));
    const treads = Array.from({ length: count }, (_, j): StairTread => ({
      poly: [corner(j * tread, -1), corner((j + 1) * tread, -1), corner((j + 1) * tread, 1), corner(j * tread, 1)],
      z: z0 + (j + 1) * riser,
      i: step++,
    }));
    return { kind: 'flight', from, angle: heading, z0, treads };
  };
  if (kind === 'straight') {
    const only = flight(start, angle, 0, risers - 1);
    return done(base, [only], [start, along(start, direction(angle), (risers - 1) * tread)]);
  }

  if (stair.land === 'winders') return winding(stair, base, flight);
  if (risers < 4) return { error: 'res.err.stair.few' };
  const first = Math.min(risers - 3, Math.max(1, stair.split || Math.round((risers - 2) / 2)));
  const second = risers - 2 - first;
  const z = (first + 1) * riser;
  const u = direction(angle);
  const n = mul(left(u), way);
  const at = (s: number, off: number): Point => add(along(start, u, s), mul(n, off));
  const run = first * tread;
  const low = flight(start, angle, 0, first);
  // the landing is as deep as the stair is wide
  const across = kind === 'l' ? width / 2 : width * 1.5 + stair.gap;
  const corners = [at(run, -width / 2), at(run + width, -width / 2), at(run + width, across), at(run, across)];
  const landing: StairLanding = { kind: 'landing', poly: way > 0 ? corners : corners.toReversed(), z };
  const begin = kind === 'l' ? at(run + width / 2, width / 2) : at(run, width + stair.gap);
  const heading = kind === 'l' ? angle + (way * Math.PI) / 2 : angle + Math.PI;
  const high = flight(begin, heading, z, second);
  const middle = at(run + width / 2, 0);
  const turnAt = kind === 'l' ? [middle] : [middle, at(run + width / 2, width + stair.gap)];
  if (kind === 'u' && stair.gap > 0) {
    const back = mul(n, -stair.gap);
    for (const step of high.treads) {
      const [a, b] = way > 0 ? [step.poly[3], step.poly[2]] : [step.poly[0], step.poly[1]];
      step.gap = anticlockwise([a, b, add(b, back), add(a, back)]);
    }
  }
  return done(base, [low, landing, high], [start, ...turnAt, along(begin, direction(heading), second * tread)]);
}

const WINDERS = 3; // of a quarter turn
const SLANT = Math.tan(Math.PI / 6); // between two of them
const NEWEL = 90; // mm from the inner corner of a quarter turn to where its steps would come to a point

/// A turn of wedges in place of a landing, each a step further up. They come to a point beyond the inner corner, so that
/// there is something to step on there too.
function winding({ kind, width, turn, start, gap, split, ...stair }: StairShape, base: Pick<StairLayout, 'risers' | 'riser' | 'tread' | 'height'>, flight: (from: Point, heading: number, z0: number, count: number) => StairFlight): StairLayout | { error: string } {
  const { risers, riser, tread } = base;
  const quarters = kind === 'l' ? 1 : 2;
  const straight = risers - 1 - quarters * WINDERS;
  if (straight < 2) return { error: 'res.err.stair.fewwinders' };
  const first = Math.min(straight - 1, Math.max(1, split || Math.round(straight / 2)));
  const way = turn === 'left' ? 1 : -1;
  const angle = (stair.angle * Math.PI) / 180;
  const u = direction(angle);
  const n = mul(left(u), way);
  const run = first * tread;
  const at = (s: number, off: number): Point => add(along(start, u, run + s), mul(n, off));
  const half = width / 2;
  const away = kind === 'l' ? NEWEL : gap / 2;
  const [inner, outer] = [away * SLANT, (width + away) * SLANT]; // where the lines between the steps end
  const [end, far] = [half + away, width + away];
  const near = [
    [at(0, half), at(0, -half), at(outer, -half), at(inner, half)],
    [at(inner, half), at(outer, -half), at(far, -half), at(far, end - outer), at(away, end - inner), at(away, half)],
    [at(away, end - inner), at(far, end - outer), at(far, end), at(away, end)],
  ].map((poly) => withoutRepeats(poly));
  // the other quarter of a half turn mirrors the first about the middle between the flights
  const mirror = (p: Point): Point => add(p, mul(n, 2 * (end - ((p[0] - start[0]) * n[0] + (p[1] - start[1]) * n[1]))));
  const wedges = quarters > 1 ? [...near, ...near.toReversed().map((poly) => poly.map(mirror).reverse())] : near;
  const low = flight(start, angle, 0, first);
  const z = first * riser;
  const turned: StairFlight = {
    kind: 'flight', from: at(0, 0), angle, z0: z, spiral: true, curved: true, wound: true,
    treads: wedges.map((poly, i) => ({ poly: anticlockwise(poly), z: z + (i + 1) * riser, i: first + i })),
  };
  const begin = kind === 'l' ? at(end, end) : at(0, width + gap);
  const heading = kind === 'l' ? angle + (way * Math.PI) / 2 : angle + Math.PI;
  const last = flight(begin, heading, z + wedges.length * riser, straight - first);
  for (const [i, step] of last.treads.entries()) step.i = first + wedges.length + i;
  const bend = Array.from({ length: 5 }, (_, i): Point => at(end * Math.sin((i * Math.PI) / 8), end - end * Math.cos((i * Math.PI) / 8)));
  const walk = quarters > 1 ? [...bend, ...bend.toReversed().map(mirror)] : bend;
  return done(base, [low, turned, last], [start, ...walk, along(begin, direction(heading), last.treads.length * tread)]);
}

const USUAL_RADIUS = 1800; // mm

/// The walk line of a curved stair that nobody bent: a sixth of a circle to its middle, as much again to its end.
export function defaultArc({ start, angle, turn }: Pick<StairShape, 'start' | 'angle' | 'turn'>): { through: Point; end: Point } {
  const way = turn === 'left' ? 1 : -1;
  const facing = (angle * Math.PI) / 180;
  const centre = along(start, mul(left(direction(facing)), way), USUAL_RADIUS);
  const at = (turned: number): Point => along(centre, direction(facing - (way * Math.PI) / 2 + way * turned), USUAL_RADIUS).map(Math.round) as Point;
  return { through: at(Math.PI / 3), end: at((2 * Math.PI) / 3) };
}

/// Its ends are given, so its steps are as deep as they come out.
function curved(stair: StairShape, base: Pick<StairLayout, 'risers' | 'riser' | 'height'>): StairLayout | { error: string } {
  const { start, width } = stair;
  const { through, end } = stair.through && stair.end ? { through: stair.through, end: stair.end } : defaultArc(stair);
  const arc = arcOf(start, end, bulgeThrough(start, through, end));
  if (!arc || arc.R < width / 2 + LEAST_INNER) return { error: 'res.err.stair.bend' };
  const count = base.risers - 1;
  const tread = arc.len / count;
  if (tread < STAIR_LIMITS.treadMin / 2 || tread > 2 * DEEPEST) return { error: 'res.err.stair.arc' };
  const at = (step: number, off: number): Point => pointOfArc({ C: arc.C, R: arc.R + off }, arc.a0 + (arc.theta * step) / count);
  const treads = Array.from({ length: count }, (_, i): StairTread => {
    const poly = [at(i, -width / 2), at(i, width / 2), at(i + 0.5, width / 2), at(i + 1, width / 2), at(i + 1, -width / 2), at(i + 0.5, -width / 2)];
    return { poly: arc.sg > 0 ? poly : poly.toReversed(), z: (i + 1) * base.riser, i };
  });
  const walk = Array.from({ length: count * 2 + 1 }, (_, i) => at(i / 2, 0));
  const heading = angleOf(mul(left(sub(start, arc.C)), arc.sg));
  return { ...done({ ...base, tread }, [{ kind: 'flight', from: start, angle: heading, z0: 0, treads, spiral: true, curved: true }], walk), centre: arc.C };
}

function spiral({ width, post, start, tread }: StairShape, base: Pick<StairLayout, 'risers' | 'riser' | 'tread' | 'height'>, angle: number, way: number): StairLayout | { error: string } {
  const inner = post / 2;
  const outer = inner + width;
  const walk = inner + (width * 2) / 3;
  const centre = add(start, mul(left(direction(angle)), way * walk));
  const each = tread / walk; // radians
  if (base.risers * each > 4 * Math.PI) return { error: 'res.err.stair.long' };
  const from = angle - (way * Math.PI) / 2; // from the centre to the start
  const spot = (step: number, r: number): Point => add(centre, mul(direction(from + way * step * each), r));
  const count = base.risers - 1;
  const treads = Array.from({ length: count }, (_, i): StairTread => {
    const poly = [spot(i, inner), spot(i, outer), spot(i + 0.5, outer), spot(i + 1, outer), spot(i + 1, inner)];
    return { poly: way > 0 ? poly : poly.toReversed(), z: (i + 1) * base.riser, i };
  });
  const line = Array.from({ length: count * 2 + 1 }, (_, i) => spot(i / 2, walk));
  return { ...done(base, [{ kind: 'flight', from: start, angle, z0: 0, treads, spiral: true }], line), centre };
}

function done(base: Pick<StairLayout, 'risers' | 'riser' | 'tread' | 'height'>, pieces: StairLayout['pieces'], walk: Point[]): StairLayout {
  const outline = pieces.flatMap((piece): Point[][] => {
    if (piece.kind === 'landing') return [piece.poly];
    const { treads } = piece;
    if (piece.spiral) return treads.map(({ poly }) => poly);
    const [first, last] = [treads[0].poly, treads[treads.length - 1].poly];
    return [[first[0], last[1], last[2], first[3]]];
  });
  return { ...base, pieces, outline, walk };
}

/// What is walked on above a height, and up to another one, as outlines in plan. The space between two flights goes
/// with them: no floor is left standing in it.
export const surfacesAbove = ({ pieces }: StairLayout, height: number, most = Infinity): Point[][] =>
  pieces
    .flatMap((piece): { poly: Point[]; z: number; gap?: Point[] }[] => (piece.kind === 'landing' ? [piece] : piece.treads))
    .flatMap(({ poly, z, gap }) => (z > height && z <= most ? [poly, ...(gap ? [gap] : [])] : []));

/// A flight from its side: the steps, and the underside of an even thickness. x runs along it, y up.
export function flightSide({ treads, z0 }: StairFlight, { riser, tread }: StairLayout, waist: number): Point[] {
  const n = treads.length;
  const steps = treads.flatMap((_, j): Point[] => [[j * tread, (j + 1) * riser], [(j + 1) * tread, (j + 1) * riser]]);
  const deep = (waist * Math.hypot(riser, tread)) / tread; // upright thickness
  const end: Point = [n * tread, n * riser - deep];
  // what begins on the floor ends there, what begins on a landing runs into it
  const foot: Point[] = z0 > 0 ? [[0, -deep]] : end[1] <= 0 ? [[n * tread, 0]] : [end, [(deep * tread) / riser, 0]];
  const under = z0 > 0 ? [end, ...foot] : foot;
  const ring: Point[] = [[0, 0], ...steps, ...under];
  return ring.filter((p, i) => Math.hypot(p[0] - ring[(i + 1) % ring.length][0], p[1] - ring[(i + 1) % ring.length][1]) > 1e-6);
}
