/// What the New building dialog starts from: the office's choices where it made some, else what is usual in the
/// unit system in force.

import { fmtLen, isMetric, type DisplayUnit } from '../../../shell/units/display';
import { policy } from '../policies';

export interface Start {
  metric: boolean;
  system: 'metric' | 'imperial';
  units?: DisplayUnit; // absent to keep the page's
  height: number; // mm, of a level
  heightText: string;
  from: { system: boolean; height: boolean }; // what the office decided
}

const HEIGHT = { metric: 3000, imperial: 3048 }; // mm; ten feet
const UNITS: readonly string[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];

export interface StartOptions {
  metricOwn: boolean; // the person's own preference
  unitsNow: DisplayUnit; // of the page
}

export function startSystem({ metricOwn, unitsNow }: StartOptions): Pick<Start, 'metric' | 'units'> & { from: boolean } {
  const units = policy('halvyn.units');
  if (typeof units === 'string' && UNITS.includes(units)) return { metric: isMetric(units), units: units as DisplayUnit, from: true };
  const system = policy('all.system');
  if (system !== 'metric' && system !== 'imperial') return { metric: metricOwn, from: false };
  const metric = system === 'metric';
  return { metric, ...(isMetric(unitsNow) === metric ? {} : { units: metric ? 'mm' : 'ftin' }), from: true };
}

export function startFor(options: StartOptions): Start {
  const { metric, units, from } = startSystem(options);
  const system = metric ? 'metric' : 'imperial';
  const given = policy('halvyn.level.height', { system });
  const own = typeof given === 'number' && given >= 10 && given <= 1e7;
  const height = own ? given : HEIGHT[system];
  return { metric, system, ...(units && { units }), height, heightText: heightText(height, metric), from: { system: from, height: own } };
}

/// The start after the person chose another unit in the dialog. What the office decided stays.
export function startForUnits(start: Start, units: DisplayUnit): Start {
  const metric = isMetric(units);
  if (metric === start.metric) return { ...start, units: start.units ?? units };
  const system = metric ? 'metric' : 'imperial';
  const height = start.from.height ? start.height : HEIGHT[system];
  return { ...start, metric, system, units, height, heightText: heightText(height, metric) };
}

const heightText = (height: number, metric: boolean) => (metric ? `${Number(height.toFixed(3))} mm` : fmtLen(height));
