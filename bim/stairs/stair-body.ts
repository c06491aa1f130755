/// The solids of a flight: cast as one, of treads between two strings, of plates that a wall holds, or round a post.

import { add, along, direction, left, mul, type Point } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { flightSide, type StairFlight, type StairLayout, type StairShape } from './stair-layout';

export const WAIST = 150; // mm
const SPIRAL_TREAD = 50; // mm
const STRING = 40; // mm wide
const STRING_DEEP = 280; // mm
const NOSE = 30; // mm that a wooden tread stands out

export interface Built extends Pick<StairShape, 'width' | 'post'> {
  built: 'solid' | 'strings' | 'plates';
  plate: number;
  embed: number;
  wallSide: 'left' | 'right';
}

export function flightSolids(w: ModelWriter, flight: StairFlight, layout: StairLayout, stair: Built): number[] {
  if (flight.spiral && !flight.curved) return spiralSolids(w, flight, layout, stair.post);
  if (flight.curved) {
    // each step is a block that stands on the one before it
    const thick = stair.built === 'solid' ? layout.riser + WAIST : stair.plate;
    return flight.treads.map(({ poly, z }) => w.extrude(w.profile(poly), Math.max(0, z - thick), Math.min(z, thick)));
  }
  if (stair.built === 'strings') return stringSolids(w, flight, layout, stair);
  if (stair.built === 'plates') return plateSolids(w, flight, layout, stair);
  return [fromSide(w, flight, flightSide(flight, layout, WAIST), stair.width / 2, stair.width)];
}

/// A side view made as thick as it is wide, from `off` to the left of the walk line to the right.
function fromSide(w: ModelWriter, { from, angle, z0 }: StairFlight, side: readonly Point[], off: number, wide: number): number {
  const u = direction(angle);
  const [x, y] = add(from, mul(left(u), off));
  return w.extrudeAt(w.profile(side), w.axisFrame([x, y, z0], [u[1], -u[0], 0], [u[0], u[1], 0]), wide);
}

function stringSolids(w: ModelWriter, flight: StairFlight, { riser, tread }: StairLayout, { width, plate }: Built): number[] {
  const count = flight.treads.length;
  const u = direction(flight.angle);
  const n = left(u);
  const steps = flight.treads.map(({ z }, i) => {
    const at = (s: number, off: number): Point => add(along(flight.from, u, s), mul(n, off));
    const [a, b, off] = [i * tread - NOSE, (i + 1) * tread, width / 2 - STRING];
    return w.extrude(w.profile([at(a, -off), at(b, -off), at(b, off), at(a, off)]), z - plate, plate);
  });
  // the string's upper edge runs a little above the noses, its ends are upright, its foot stands on the floor
  const pitch = riser / tread;
  const deep = (STRING_DEEP * Math.hypot(riser, tread)) / tread;
  const [s0, s1] = [-NOSE, count * tread];
  const top = (s: number): number => riser + s * pitch + NOSE;
  const low = (s: number): number => (flight.z0 > 0 ? top(s) - deep : Math.max(0, top(s) - deep));
  const knee = (deep - riser - NOSE) / pitch;
  const side: Point[] = [[s0, low(s0)], ...(flight.z0 > 0 || knee <= s0 || knee >= s1 ? [] : [[knee, 0] as Point]), [s1, low(s1)], [s1, top(s1)], [s0, top(s0)]];
  return [...steps, fromSide(w, flight, side, width / 2, STRING), fromSide(w, flight, side, STRING - width / 2, STRING)];
}

function plateSolids(w: ModelWriter, flight: StairFlight, { tread }: StairLayout, { width, plate, embed, wallSide }: Built): number[] {
  const u = direction(flight.angle);
  const n = left(u);
  const [low, high] = wallSide === 'left' ? [-width / 2, width / 2 + embed] : [-width / 2 - embed, width / 2];
  return flight.treads.map(({ z }, i) => {
    const at = (s: number, off: number): Point => add(along(flight.from, u, s), mul(n, off));
    const [a, b] = [i * tread, (i + 1) * tread];
    return w.extrude(w.profile([at(a, low), at(b, low), at(b, high), at(a, high)]), z - plate, plate);
  });
}

function spiralSolids(w: ModelWriter, { treads }: StairFlight, { centre, height }: StairLayout, post: number): number[] {
  const steps = treads.map(({ poly, z }) => w.extrude(w.profile(poly), z - SPIRAL_TREAD, SPIRAL_TREAD));
  if (!(post > 0) || !centre) return steps;
  const round = Array.from({ length: 16 }, (_, i) => add(centre, mul(direction((i * Math.PI) / 8), post / 2)));
  return [w.extrude(w.profile(round), 0, height), ...steps];
}
