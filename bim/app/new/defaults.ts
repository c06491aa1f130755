/// What the New building dialog starts from: the office's choices where it made some, else what is usual in the
/// unit system in force.

import { fmtLen, isMetric, type DisplayUnit } from '../../../shell/units/display';
import { WALL_TYPES } from '../../walls/starter-types';
import { policy } from '../../core/policies';
import { firstSheet, PAPERS, readSheet, type StartSheet } from '../../write/first-sheet';

export interface Start {
  metric: boolean;
  system: 'metric' | 'imperial';
  units?: DisplayUnit; // absent to keep the page's
  wallType: string; // key of the type that the first walls take
  sheet: StartSheet | null; // the first one
  height: number; // mm, of a level
  heightText: string;
  from: { system: boolean; wallType: boolean; sheet: boolean; height: boolean }; // what the office decided
}

const USUAL = {
  metric: { height: 3000, wallType: 'generic-200' },
  imperial: { height: 3048, wallType: 'ext-2x6' }, // ten feet
};
const UNITS: readonly string[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];

export interface StartOptions {
  metricOwn: boolean; // the person's own preference
  unitsNow: DisplayUnit; // of the page
  paper?: string; // of the office's title block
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
  const height = policy('halvyn.level.height', { system });
  const wallType = policy('halvyn.wall.type', { system });
  const sheet = readSheet(policy('halvyn.sheet', { system }));
  const paper = Object.hasOwn(PAPERS, options.paper ?? '') ? options.paper : undefined;
  const own = {
    height: typeof height === 'number' && height >= 10 && height <= 1e7,
    wallType: WALL_TYPES.some(({ key }) => key === wallType),
    sheet: sheet !== undefined || !!paper,
  };
  const start = {
    height: own.height ? (height as number) : USUAL[system].height,
    wallType: own.wallType ? (wallType as string) : USUAL[system].wallType,
    sheet: sheet === undefined ? { ...firstSheet({ metric }), ...(paper && { paper }) } : sheet,
  };
  return { metric, system, ...(units && { units }), ...start, heightText: heightText(start.height, metric), from: { system: from, ...own } };
}

/// The start after the person chose another unit in the dialog. What the office decided stays.
export function startForUnits(start: Start, units: DisplayUnit): Start {
  const metric = isMetric(units);
  if (metric === start.metric) return { ...start, units: start.units ?? units };
  const system = metric ? 'metric' : 'imperial';
  const { from } = start;
  const height = from.height ? start.height : USUAL[system].height;
  const wallType = from.wallType ? start.wallType : USUAL[system].wallType;
  const sheet = from.sheet ? start.sheet : firstSheet({ metric, title: start.sheet?.title });
  return { ...start, metric, system, units, height, wallType, sheet, heightText: heightText(height, metric) };
}

const heightText = (height: number, metric: boolean) => (metric ? `${Number(height.toFixed(3))} mm` : fmtLen(height));
