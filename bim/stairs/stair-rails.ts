/// Where a stair's railings run: up each flight a little inside its edge, and round the landing between them. Flights
/// and landings meet at posts that carry the rails of both.

import { add, along, direction, distance, dot, inPolygon, left, mul, sub, unit, type Point } from '../../base/plane';
import type { Point3 } from '../write/writer';
import { RAIL_DEFAULTS, railingParts, type RailingParts } from './railings/railing-parts';
import type { StairFlight, StairLanding, StairLayout, StairShape } from './stair-layout';

const INSET = 40; // mm from a flight's edge to its railing
const POSTS = 1500; // mm between them at most
const OFF_EDGE = 25; // mm that a post keeps from the edge of its step

/// The railing on one side, as one goes up.
export function stairRailing(layout: StairLayout, stair: Pick<StairShape, 'width' | 'turn' | 'kind'>, side: 'left' | 'right', height: number): { parts: RailingParts[]; foot: (p: Point3) => number } {
  const off = (side === 'left' ? 1 : -1) * (stair.width / 2 - INSET);
  const inner = side === stair.turn;
  const runs: Point3[][] = [];
  const flights = layout.pieces.filter((piece): piece is StairFlight => piece.kind === 'flight');
  const landing = layout.pieces.find((piece): piece is StairLanding => piece.kind === 'landing');
  const turn = flights.find(({ wound }) => wound);
  const lines = flights.map((flight) => (flight.wound ? [] : flight.spiral ? wedgeLine(flight, layout, side, stair) : flightLine(flight, layout, off)));
  if (turn) runs.push(...(inner ? innerTurn : outerTurn)(lines[0], lines[2], flights));
  else if (!landing) runs.push(...lines);
  else if (stair.kind === 'straight') runs.push(...lines, ...layout.pieces.flatMap((piece) => (piece.kind === 'landing' ? [beside(piece, side)] : [])));
  else {
    const [low, high] = lines;
    const [u, v] = flights.map(({ angle }) => direction(angle));
    const corner = inner && stair.kind === 'l' ? meeting(low, u, high) : null;
    const { z } = landing;
    const pitch = layout.riser / layout.tread;
    const [top, bottom] = [low[low.length - 1], high[0]];
    const end = corner ?? along(flat(top), u, 3 * OFF_EDGE);
    const begin = corner ?? along(flat(bottom), v, -3 * OFF_EDGE);
    // both go on to their posts on the landing, as steep as they are
    runs.push([...low.slice(0, -1), [...end, top[2] + distance(end, flat(top)) * pitch]]);
    runs.push([[...begin, bottom[2] - distance(begin, flat(bottom)) * pitch], ...high.slice(1)]);
    if (!inner) runs.push(round([...end, z], u, [...begin, z], v, stair.width));
    else if (!corner && distance(end, begin) > RAIL_DEFAULTS.gap + RAIL_DEFAULTS.post) runs.push([[...end, z], [...begin, z]]);
  }
  const steps = layout.pieces.flatMap((piece): { poly: Point[]; z: number }[] => (piece.kind === 'landing' ? [piece] : piece.treads));
  /// The line runs over the noses, so what stands under it reaches down to the step.
  const foot = ([x, y, walk]: Point3): number => {
    const on = steps.filter(({ poly, z }) => z <= walk + 1 && inPolygon(poly, [x, y])).map(({ z }) => z);
    return on.length ? Math.max(...on) : walk - layout.riser / 2;
  };
  const post = flights[0].spiral ? { post: 25 } : {};
  return { parts: runs.map((run) => railingParts(run, { height, ...post })), foot };
}

const flat = ([x, y]: Point3): Point => [x, y];

/// Along the noses of a straight flight, with posts that stand on steps.
function flightLine({ from, angle, treads, z0 }: StairFlight, { riser, tread }: StairLayout, off: number): Point3[] {
  const u = direction(angle);
  const foot = add(from, mul(left(u), off));
  const long = treads.length * tread;
  const count = Math.max(1, Math.ceil(long / POSTS));
  return Array.from({ length: count + 1 }, (_, i): Point3 => {
    const s = i === 0 ? OFF_EDGE : i === count ? long - OFF_EDGE : (Math.round((i * treads.length) / count) + 0.5) * tread;
    return [...along(foot, u, s), z0 + riser + (s / tread) * riser];
  });
}

/// Along the edge of wedges, one post on each.
function wedgeLine({ treads }: StairFlight, { centre, riser }: StairLayout, side: 'left' | 'right', { turn }: Pick<StairShape, 'turn'>): Point3[] {
  if (!centre) return [];
  const radii = treads[0].poly.map((p) => distance(p, centre));
  const [near, far] = [Math.min(...radii), Math.max(...radii)];
  const radius = side === turn ? near + INSET : far - INSET;
  return treads.map(({ poly, z }): Point3 => {
    const middle = mul(poly.reduce((sum, p) => add(sum, p), [0, 0] as Point), 1 / poly.length);
    return [...along(centre, unit(sub(middle, centre)) ?? [1, 0], radius), z + riser / 2];
  });
}

/// Past winders on their inner side: both flights end at posts by the corner, where the steps come together.
function innerTurn(low: readonly Point3[], high: readonly Point3[], [first, turn, last]: readonly StairFlight[]): Point3[][] {
  const [u, v] = [direction(first.angle), direction(last.angle)];
  const [top, bottom] = [low[low.length - 1], high[0]];
  const back = u[0] * v[0] + u[1] * v[1] < -0.5;
  const corner = back ? null : meeting(low, u, high);
  const [end, begin] = [corner ?? along(flat(top), u, 2 * OFF_EDGE), corner ?? along(flat(bottom), v, -2 * OFF_EDGE)];
  const steps = turn.treads.map(({ z }) => z);
  return [[...low.slice(0, -1), [...end, steps[0]]], [[...begin, steps[steps.length - 1]], ...high.slice(1)]];
}

/// One rail up the outer side, round the corners that it turns.
function outerTurn(low: readonly Point3[], high: readonly Point3[], [first, turn, last]: readonly StairFlight[]): Point3[][] {
  const { treads } = turn;
  const rise = treads[1].z - treads[0].z;
  const u = direction(first.angle);
  const deep = Math.max(...treads.flatMap(({ poly }) => poly.map((p) => dot(sub(p, turn.from), u))));
  const [, ...corners] = round(low[low.length - 1], u, high[0], direction(last.angle), deep);
  // each corner lies in the middle step of its quarter
  const bends = corners.slice(0, -1).map(([x, y], i): Point3 => [x, y, treads[3 * i + 1].z + rise / 2]);
  return [[...low, ...bends, ...high]];
}

/// Along a landing that one goes straight over.
function beside({ poly, z }: StairLanding, side: 'left' | 'right'): Point3[] {
  const [a, b, other] = side === 'left' ? [poly[3], poly[2], poly[0]] : [poly[0], poly[1], poly[3]];
  const inward = unit(sub(other, a)) ?? [0, 0];
  return [a, b].map((p): Point3 => [...along(p, inward, INSET), z]);
}

/// Where the lines of two flights at a right angle cross.
function meeting(low: readonly Point3[], u: Point, high: readonly Point3[]): Point {
  const [p, q] = [flat(low[0]), flat(high[0])];
  const ahead = (q[0] - p[0]) * u[0] + (q[1] - p[1]) * u[1];
  return along(p, u, ahead);
}

/// Round the outer corners of a landing, from the end of one flight to the beginning of the next.
function round(end: Point3, u: Point, begin: Point3, v: Point, width: number): Point3[] {
  const [z, a, b] = [end[2], flat(end), flat(begin)];
  const back = u[0] * v[0] + u[1] * v[1] < -0.5;
  if (!back) return [end, [...meeting([end], u, [begin]), z], begin];
  const deep = width - INSET - 2 * OFF_EDGE;
  return [end, [...along(a, u, deep), z], [...along(b, u, deep), z], begin];
}
