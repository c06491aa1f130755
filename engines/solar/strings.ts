/// How many modules go in a row on one string, and how the strings of arrays go on inverters.

import type { PvModule } from './module';

export interface Inverter {
  id: string;
  name: string;
  starter: boolean;
  vdcMax: number; // V
  mpptMin: number; // V between which it finds the most power
  mpptMax: number; // 0: no upper end
  pacKw: number;
  inputs: number; // strings that it takes
}

export const STARTER_INVERTER: Inverter = { id: 'starter-10', name: '10 kW', starter: true, vdcMax: 1000, mpptMin: 200, mpptMax: 850, pacKw: 10, inputs: 4 };

/// A beginning: a site has its own record low, and a country its own limits.
export interface StringLimits {
  tMin: number; // °C, the coldest cell
  tHot: number;
  vSys: number; // V
  vocFactor: number;
  dcacMin: number; // of the modules' power to the inverter's
  dcacMax: number;
}

export const DEFAULT_STRING: StringLimits = { tMin: -10, tHot: 70, vSys: 1000, vocFactor: 1, dcacMin: 1, dcacMax: 1.5 };

export const vocAt = ({ voc, betaVoc }: PvModule, t: number): number => voc * (1 + betaVoc * (t - 25));
export const vmpAt = ({ vmp, betaVmp }: PvModule, t: number): number => vmp * (1 + betaVmp * (t - 25));

export interface StringWindow {
  vocCold: number;
  vmpCold: number;
  vmpHot: number;
  vLimit: number;
  nMin: number;
  nMax: number;
}

export function stringWindow(module: PvModule, { vdcMax, mpptMin, mpptMax }: Inverter, { tMin, tHot, vSys, vocFactor }: StringLimits = DEFAULT_STRING): StringWindow {
  const [vocCold, vmpCold, vmpHot] = [vocAt(module, tMin), vmpAt(module, tMin), vmpAt(module, tHot)];
  const vLimit = Math.min(vdcMax, vSys);
  // the small allowances keep an exact quotient on its whole number
  const byVoc = Math.floor(vLimit / (vocCold * vocFactor) + 1e-9);
  const byMppt = mpptMax > 0 ? Math.floor(mpptMax / vmpCold + 1e-9) : Infinity;
  return { vocCold, vmpCold, vmpHot, vLimit, nMin: Math.max(1, Math.ceil(mpptMin / vmpHot - 1e-9)), nMax: Math.min(byVoc, byMppt) };
}

/// As evenly as it goes, the first ones getting one more.
export const distribute = (total: number, bins: number): number[] => Array.from({ length: bins }, (_, i) => Math.floor(total / bins) + (i < total % bins ? 1 : 0));

export interface ArrayStrings {
  n: number; // modules on each string; 0 when there can be none
  count: number;
  leftover: number; // modules without a string
  window: StringWindow;
}

/// Strings of one length that leave the fewest modules over; of several the longest.
export function stringsOf(modules: number, module: PvModule, inverter: Inverter, limits: StringLimits = DEFAULT_STRING): ArrayStrings {
  const window = stringWindow(module, inverter, limits);
  let n = 0;
  for (let each = window.nMin; each <= Math.min(window.nMax, modules); each++) if (!n || modules % each <= modules % n) n = each;
  return { n, count: n && Math.floor(modules / n), leftover: n ? modules % n : modules, window };
}

export interface SystemArray {
  id: string;
  name: string;
  module: PvModule;
  count: number; // modules
}

export interface PvProblem {
  code: 'window' | 'short' | 'leftover' | 'inputs' | 'toomuch' | 'toolittle' | 'over';
  severity: 'error' | 'warning' | 'note';
  part: string; // of an array, an inverter or an edge
  vars: Record<string, string | number>;
}

export interface SystemDesign {
  arrays: (SystemArray & { strings: ArrayStrings; on: { inverter: number; count: number }[] })[];
  inverters: { kwp: number; strings: number; ratio: number }[];
  problems: PvProblem[];
}

/// Arrays take the inverters in turn. Where there are more inverters than arrays, an array's strings are spread over its own.
/// Each inverter is held against all that it carries.
export function designSystem({ arrays, inverter, inverters, limits = DEFAULT_STRING }: { arrays: readonly SystemArray[]; inverter: Inverter; inverters: number; limits?: StringLimits }): SystemDesign {
  const problems: PvProblem[] = [];
  const placed = arrays.map((array, i) => {
    const strings = stringsOf(array.count, array.module, inverter, limits);
    const { window, n, leftover } = strings;
    const own = Array.from({ length: inverters }, (_, each) => each).filter((each) => (arrays.length >= inverters ? each === i % inverters : each % arrays.length === i));
    const shares = distribute(strings.count, own.length);
    const add = (code: PvProblem['code'], severity: PvProblem['severity'], vars: PvProblem['vars']) => problems.push({ code, severity, part: array.id, vars: { name: array.name, ...vars } });
    if (window.nMin > window.nMax) add('window', 'error', { min: window.nMin, max: window.nMax });
    else if (!n) add('short', 'error', { n: array.count, min: window.nMin });
    else if (leftover) add('leftover', 'warning', { n: leftover });
    return { ...array, strings, on: own.map((each, k) => ({ inverter: each, count: shares[k] })).filter(({ count }) => count) };
  });
  const loads = Array.from({ length: inverters }, (_, i) => {
    const own = placed.flatMap(({ on, strings, module }) => on.filter(({ inverter: each }) => each === i).map(({ count }) => ({ count, kwp: (count * strings.n * module.wp) / 1000 })));
    const [strings, kwp] = [own.reduce((sum, { count }) => sum + count, 0), own.reduce((sum, each) => sum + each.kwp, 0)];
    const ratio = kwp / inverter.pacKw;
    const add = (code: PvProblem['code'], severity: PvProblem['severity'], vars: PvProblem['vars']) => problems.push({ code, severity, part: `inverter:${i}`, vars: { n: i + 1, ...vars } });
    if (strings > inverter.inputs) add('inputs', 'error', { have: inverter.inputs, need: strings });
    const figures = { kwp: Math.round(kwp * 100) / 100, kw: inverter.pacKw, ratio: Math.round(ratio * 100) / 100 };
    if (ratio > limits.dcacMax) add('toomuch', 'error', { ...figures, limit: limits.dcacMax });
    else if (ratio < limits.dcacMin) add('toolittle', 'warning', { ...figures, limit: limits.dcacMin });
    return { kwp, strings, ratio };
  });
  return { arrays: placed, inverters: loads, problems };
}
