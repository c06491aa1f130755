/// Pressure lost in water pipes by friction (Hazen and Williams), and in what stands in the way.

/// How smooth a pipe is, in Hazen and Williams' formula.
export const HW_C: Record<string, number> = { copper: 140, steel: 120, pvc: 150, pex: 150, 'pvc-sold': 150, 'pvc-esg': 150 };
const HW_USUAL = 140;

export const smoothness = (mat: string): number => (Object.hasOwn(HW_C, mat) ? HW_C[mat] : HW_USUAL);

/// The head lost over a metre of pipe (m/m) by a flow (m³/s) in a bore (m).
export const hazenWilliams = (Q: number, d: number, C: number): number => (Q > 0 ? (10.67 * Q ** 1.852) / (C ** 1.852 * d ** 4.8704) : 0);

export interface Coefficients {
  elbow90: number;
  elbow90_round?: number; // of round ducts
  tee_branch: number;
  tee_run: number;
  valves: Readonly<Record<string, number>>;
}

/// Usual handbook values, for a first design: makers state those of their own fittings.
export const PIPE_K: Coefficients = {
  elbow90: 0.9, tee_branch: 1.8, tee_run: 0.6,
  valves: { ball: 0.05, gate: 0.2, check: 2.5, balancing: 5, mixing: 6, strainer: 2, meter: 7, regulator: 10 },
};
export const DUCT_K: Coefficients = {
  elbow90: 0.25, elbow90_round: 0.15, tee_branch: 1, tee_run: 0.15,
  valves: { damper: 0.3, fire: 0.2, silencer: 1.5 },
};

const STRAIGHT = 15; // degrees up to which a turn costs nothing

/// A turn loses in proportion to its angle.
export const bendK = (k90: number, degrees: number): number => (degrees > STRAIGHT ? (k90 * degrees) / 90 : 0);

export interface Fitted {
  bends: readonly number[]; // degrees
  valves: readonly string[];
}

/// What the fittings of one piece lose, in Pa. `branch` says how it leaves the junction at its start, if there is one.
export function fittingLoss({ bends, valves }: Fitted, V: number, density: number, K: Coefficients, branch: 'branch' | 'run' | null, round = false): number {
  const elbow = (round && K.elbow90_round) || K.elbow90;
  let k = bends.reduce((sum, degrees) => sum + bendK(elbow, degrees), 0);
  for (const valve of valves) k += Object.hasOwn(K.valves, valve) ? K.valves[valve] : 0;
  if (branch) k += branch === 'branch' ? K.tee_branch : K.tee_run;
  return (k * density * V ** 2) / 2;
}
