/// How often a redundant safety function fails dangerously: the simplified equations of IEC 61508-6, Annex B.

export interface SafetyFunction {
  arch?: '1oo1' | '1oo2' | '2oo2' | '2oo3'; // how many channels must act, out of how many
  lambdaDU: number; // dangerous failures per hour of one channel that no diagnosis finds
  lambdaDD?: number; // and those that it finds
  T1: number; // hours between proof tests
  mttr?: number; // mean time to restoration, hours
  mrt?: number; // mean repair time, hours; as `mttr` when left out
  beta?: number; // share of the undetected failures that hit all channels at once
  betaD?: number; // and of the detected ones
}

/// Average probability of failure on demand; NaN when the function gives none.
export function pfdAvg({ arch = '1oo1', lambdaDU: du, lambdaDD: dd = 0, T1, mttr = 0, mrt = mttr, beta = 0, betaD = 0 }: SafetyFunction): number {
  const lambda = du + dd;
  if (!(lambda > 0) || !(T1 > 0)) return lambda === 0 && T1 > 0 ? 0 : NaN;
  const channelDown = (du / lambda) * (T1 / 2 + mrt) + (dd / lambda) * mttr;
  const groupDown = (du / lambda) * (T1 / 3 + mrt) + (dd / lambda) * mttr;
  const alone = (1 - betaD) * dd + (1 - beta) * du;
  const together = betaD * dd * mttr + beta * du * (T1 / 2 + mrt);
  switch (arch) {
    case '1oo1': return lambda * channelDown;
    case '2oo2': return 2 * lambda * channelDown;
    case '1oo2': return 2 * alone ** 2 * channelDown * groupDown + together;
    case '2oo3': return 6 * alone ** 2 * channelDown * groupDown + together;
    default: return NaN;
  }
}

/// Average frequency of dangerous failures per hour; NaN when the function gives none.
export function pfh({ arch = '1oo1', lambdaDU: du, lambdaDD: dd = 0, T1, mttr = 0, mrt = mttr, beta = 0, betaD = 0 }: SafetyFunction): number {
  const failing = (rate: number, time: number) => -Math.expm1(-rate * time); // 1 − e^(−rate·time), exact for small ones
  if (arch === '1oo1') return T1 > 0 && du > 0 ? failing(du, T1) / T1 : du;
  const lambda = du + dd;
  if (!(lambda > 0) || !(T1 > 0)) return NaN;
  const channelDown = (du / lambda) * (T1 / 2 + mrt) + (dd / lambda) * mttr;
  const alone = (1 - beta) * du + (1 - betaD) * dd;
  switch (arch) {
    case '2oo2': return failing(2 * du, T1) / T1; // either channel can keep the function from acting
    case '1oo2': return 2 * alone * failing((1 - beta) * du, channelDown) + beta * du;
    case '2oo3': return 3 * alone * failing(2 * (1 - beta) * du, channelDown) + beta * du;
    default: return NaN;
  }
}
