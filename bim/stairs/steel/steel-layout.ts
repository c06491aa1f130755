/// A steel stair as every other stair is seen: flights and landings with their steps, for plans, wells and checks.

import { along, direction, left, mul, add, type Point } from '../../../base/plane';
import type { StairFlight, StairLanding, StairLayout, StairShape } from '../stair-layout';
import { clean, DEFAULT_RULE, defaults, solve, type SteelLayout, type SteelRecord } from './steel-stair';

/// What a person sets of one; the rest is the rule's.
export type SteelSpec = Pick<StairShape, 'start' | 'angle' | 'width'> & { rule?: string; treadType?: string; rails?: string; railHeight?: number };

/**
 * Starts from the rule's defaults and lays over them only what is really given: a width, height or
 * railing height that is 0, missing or not a number leaves the rule's value. The result passes
 * through clean, which may give null, so callers must check it.
 */
export function steelRecord({ start = [0, 0], angle = 0, width, rule = DEFAULT_RULE, treadType, rails, railHeight }: Partial<SteelSpec>, height?: number): SteelRecord | null {
  return clean({
    ...defaults(rule), x: start[0], y: start[1], z: 0, dir: angle,
    ...(Number(width) > 0 && { width }), ...(Number(height) > 0 && { rise: height }), ...(treadType && { treadType }), ...(rails && { rails }), ...(Number(railHeight) > 0 && { railTop: railHeight }),
  });
}

export function steelStairLayout(stair: SteelSpec, height: number): (StairLayout & { steel: SteelLayout }) | { error: string } {
  const record = steelRecord(stair, height);
  const steel = record && solve(record);
  if (!steel || !steel.parts.length) return { error: 'steel.err.size' };
  const { riser, going, flights, landings } = steel;
  const u = direction((stair.angle * Math.PI) / 180);
  const n = left(u);
  // A point s mm along the climb; side is 1 for the left edge, -1 for the right and 0 for the
  // middle. With a width of 1000 the edges lie 500 mm off the line through the start.
  const at = (s: number, side: number): Point => add(along(stair.start, u, s), mul(n, (side * stair.width) / 2));
  const ring = (from: number, to: number): Point[] => [at(from, -1), at(to, -1), at(to, 1), at(from, 1)];
  // Runs on through all flights, so that step numbers don't begin again after a landing.
  let step = 0;
  const pieces = flights.flatMap(({ start, treads }, i): (StairFlight | StairLanding)[] => {
    const flight: StairFlight = {
      kind: 'flight', from: at(start.along, 0), angle: (stair.angle * Math.PI) / 180, z0: start.up,
      treads: Array.from({ length: treads }, (_, j) => ({ poly: ring(start.along + j * going, start.along + (j + 1) * going), z: start.up + (j + 1) * riser, i: step++ })),
    };
    // Landing i follows flight i. The last flight has none after it and adds only itself.
    const landing = landings[i];
    return [flight, ...(landing ? [{ kind: 'landing' as const, poly: ring(...landing.along), z: landing.up }] : [])];
  });
  // The last flight's end closes the outline and the walking line, landings included.
  const end = flights[flights.length - 1].end.along;
  return { steel, pieces, risers: steel.n, riser, tread: going, height, outline: [ring(0, end)], walk: [stair.start, along(stair.start, u, end)] };
}
