/// When a protective device opens, at the latest and at the earliest.

import { IEC_CURVES, relayTime, type TripCurve } from '../../../engines/network';
import type { Device } from './model';
import { eachLine, numbersOf, type LineFault } from './values';

/// Where breakers open at once, in multiples of their rating (IEC 60898-1).
export const MCB_TYPES: Readonly<Record<string, readonly [number, number]>> = { B: [3, 5], C: [5, 10], D: [10, 20] };
export const MCB_GATES = { nonTrip: 1.13, trip: 1.45, mid: 2.55, midFast: 1, midSlowSmall: 60, midSlowLarge: 120, inst: 0.1 } as const;
export const T_INST_FAST = 0.01; // s; none is faster than half a cycle
export const RELAY_CURVES = Object.keys(IEC_CURVES) as (keyof typeof IEC_CURVES)[];
const CONVENTIONAL = 3600; // s
const SMALL = 32; // A

export interface Curves extends TripCurve {
  ok: boolean;
  i2: number; // what surely trips it, A
}

const NEVER: Curves = { ok: false, i2: 0, slow: () => Infinity, fast: () => Infinity };

export function parsePoints(text: string): { ok: boolean; points: [number, number][]; errors: LineFault[] } {
  const points: [number, number][] = [];
  const errors = eachLine(text, {}, (line, first) => {
    const [amps, time] = numbersOf(line);
    if (amps > 0 && time > 0) return points.push([amps, time]) > 0;
    return first && Number.isNaN(amps);
  });
  points.sort(([a], [b]) => a - b);
  return { ok: points.length > 1 && !errors.length, points, errors };
}

/// Between two points both scales are logarithmic, as such curves are drawn.
function between([a, b]: readonly [readonly [number, number], readonly [number, number]], amps: number): number {
  const part = Math.log(amps / a[0]) / Math.log(b[0] / a[0]);
  return a[1] * (b[1] / a[1]) ** part;
}

const along = (points: readonly [number, number][]) => (amps: number): number => {
  if (!points.length || amps < points[0][0]) return Infinity;
  const next = points.findIndex(([at]) => at > amps);
  return next < 0 ? points[points.length - 1][1] : between([points[next - 1], points[next]], amps);
};

export function curves(device: Device): Curves {
  const { kind, ratingA, curve, tms, pickupX, instX, instS, i2x } = device;
  if (kind === 'table') {
    const { ok, points } = parsePoints(device.points);
    if (!ok) return NEVER;
    const early = parsePoints(device.pointsMin);
    return { ok: true, i2: ratingA ? ratingA * (i2x ?? 1.6) : points[0][0], slow: along(points), fast: along(early.ok ? early.points : points) };
  }
  if (!ratingA) return NEVER;
  if (kind === 'relay') {
    const law = RELAY_CURVES.find((each) => each === curve) ?? 'SI';
    const time = (amps: number) => Math.min(relayTime(law, amps / (ratingA * pickupX), tms), instX && amps >= instX * ratingA ? instS : Infinity);
    return { ok: true, i2: ratingA * (i2x ?? pickupX * 1.1), slow: time, fast: time };
  }
  const [low, high] = MCB_TYPES[curve] ?? MCB_TYPES.B;
  const { nonTrip, trip, mid, midFast, midSlowSmall, midSlowLarge, inst } = MCB_GATES;
  /// Between the two gates on the scales of the diagram; from the second one on the same heat trips it.
  const thermal = (from: number, late: number) => (times: number) => (times < from ? Infinity : times < mid ? between([[from, CONVENTIONAL], [mid, late]], times) : late * (mid / times) ** 2);
  const slow = thermal(trip, ratingA <= SMALL ? midSlowSmall : midSlowLarge);
  const fast = thermal(nonTrip, midFast);
  return {
    ok: true,
    i2: ratingA * (i2x ?? trip),
    slow: (amps) => (amps >= high * ratingA ? inst : Math.max(inst, slow(amps / ratingA))),
    fast: (amps) => (amps >= low * ratingA ? T_INST_FAST : Math.max(T_INST_FAST, fast(amps / ratingA))),
  };
}
