/// How protective devices follow each other: the one nearer to the fault should open alone.

/// Inverse-time relays of IEC 60255-151: t = tms · k / ((I / pickup)^alpha − 1).
export const IEC_CURVES = {
  SI: { k: 0.14, alpha: 0.02 },
  VI: { k: 13.5, alpha: 1 },
  EI: { k: 80, alpha: 2 },
  LTI: { k: 120, alpha: 1 },
} as const;

export function relayTime(curve: keyof typeof IEC_CURVES, multiple: number, tms: number): number {
  const { k, alpha } = IEC_CURVES[curve];
  return multiple > 1 ? (tms * k) / (multiple ** alpha - 1) : Infinity;
}

/// The latest and the earliest time in which a device opens, in seconds by amperes.
export interface TripCurve {
  slow(amps: number): number;
  fast(amps: number): number;
}

export interface Selectivity {
  verdict: 'full' | 'partial' | 'none';
  limitA?: number; // up to this current the lower device opens alone
}

/// `from` is the current that the lower device lets pass for good, `upTo` the largest fault current behind it.
export function coordinate(down: TripCurve, up: TripCurve, { from, upTo }: { from: number; upTo: number }): Selectivity {
  if (!(upTo > from)) return { verdict: 'full' };
  const apart = (amps: number) => up.fast(amps) === Infinity || down.slow(amps) < up.fast(amps);
  const STEPS = 400;
  let good = from;
  for (let step = 0; step <= STEPS; step++) {
    const amps = from * (upTo / from) ** (step / STEPS);
    if (apart(amps)) {
      good = amps;
      continue;
    }
    if (step === 0) return { verdict: 'none' };
    let bad = amps;
    while (bad - good > 0.5) {
      const middle = (good + bad) / 2;
      if (apart(middle)) good = middle;
      else bad = middle;
    }
    return { verdict: 'partial', limitA: good };
  }
  return { verdict: 'full' };
}
