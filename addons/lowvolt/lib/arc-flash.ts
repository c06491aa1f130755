/// The heat of an arc in a board, by the equations of IEEE 1584-2002 for boards of up to 1 kV with an earthed supply.

export interface ArcFlash {
  iaKA: number | null; // null outside the range that was measured
  timeS: number | null;
  cal: number | null; // cal/cm²
  boundaryMm: number | null; // where 1.2 cal/cm² are left
}

const GAP = 25; // mm between the bars of a board
const EXPONENT = 1.641; // with the distance
const LONGEST = 2; // s; by then people have got away
const BURNS = 5; // J/cm²
const J = 4.184;
const CF = 1.5; // up to 1 kV

export function arcFlash({ volts, ikKA, distanceMm, opens }: { volts: number; ikKA: number; distanceMm: number; opens(amps: number): number }): ArcFlash {
  if (volts < 208 || volts > 1000 || ikKA < 0.7 || ikKA > 106) return { iaKA: null, timeS: null, cal: null, boundaryMm: null };
  const lg = Math.log10(ikKA);
  const kV = volts / 1000;
  const iaKA = 10 ** (-0.097 + 0.662 * lg + 0.0966 * kV + 0.000526 * GAP + 0.5588 * kV * lg - 0.00304 * GAP * lg);
  /// J/cm² of a second's fifth at 610 mm, with the time and the distance taken in after it.
  const heat = (kA: number, time: number) => J * CF * 10 ** (-0.555 - 0.113 + 1.081 * Math.log10(kA) + 0.0011 * GAP) * (time / 0.2);
  // a weaker arc may burn longer, so both are tried
  const cases = [iaKA, 0.85 * iaKA].map((kA) => {
    const timeS = Math.min(LONGEST, opens(kA * 1000));
    return { kA, timeS, heat: heat(kA, timeS) };
  });
  const worst = cases[1].heat > cases[0].heat ? cases[1] : cases[0];
  return { iaKA: worst.kA, timeS: worst.timeS, cal: (worst.heat * (610 / distanceMm) ** EXPONENT) / J, boundaryMm: 610 * (worst.heat / BURNS) ** (1 / EXPONENT) };
}
