/// What the project keeps of its costs in its own file: the price table, the costs that run with time, how costs spread
/// over tasks, the currency, and saved versions of the plan.

import { refuse } from '../../base/refusal';
import { readPlanIfc, type FixedPrice } from '../planning/plan-ifc';
import { op } from '../write/operation';
import type { Row } from '../write/line-writer';
import type { ModelWriter } from '../write/writer';
import { PROFILES, type Profile } from './calc';
import { cleanCurrency, DEFAULT_CURRENCY } from './money';
import { cleanPriceRow, priceJson, type PriceRow, readPriceJson } from './prices';
import { cleanTimeLines, type TimeLine } from './time-lines';
import { readVersions, type Version, versionsJson } from './versions';

export const COST_PSET = 'Orvane_Cost';

export interface CostSettings {
  rows: PriceRow[];
  time: TimeLine[];
  hasTime: boolean;
  versions: Version[];
  baseline: string;
  profile: Profile;
  currency: string; // empty when none is chosen
}

const stored = (w: ModelWriter): Record<string, unknown> => {
  const [project] = w.index.ofType('IFCPROJECT');
  return (project === undefined ? null : w.readPset(project, COST_PSET)) ?? {};
};

const parse = (text: unknown): unknown => {
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
};

export function readCostSettings(w: ModelWriter): CostSettings {
  const set = stored(w);
  const versions = readVersions(set.Versions);
  return {
    rows: set.Table ? readPriceJson(String(set.Table)).rows : [],
    time: cleanTimeLines(parse(set.TimeLines ?? '[]')),
    hasTime: set.TimeLines !== undefined,
    versions: versions.list,
    baseline: versions.baseline,
    profile: PROFILES.find((each) => each === set.Profile) ?? 'even',
    currency: cleanCurrency(set.Currency),
  };
}

/// The settings in use: the project's own, and where it has none, what another program's plan in the file says.
export function costPlan(w: ModelWriter): CostSettings & { fixed: FixedPrice[]; shownIn: string } {
  const settings = readCostSettings(w);
  const file = settings.rows.length ? null : readPlanIfc(w.api, w.mid);
  const currency = settings.currency || (file?.currency ?? '');
  return { ...settings, currency, fixed: file?.items ?? [], shownIn: currency || DEFAULT_CURRENCY };
}

export type CostChanges = Partial<Pick<CostSettings, 'rows' | 'time' | 'profile' | 'currency' | 'versions' | 'baseline'>>;

/// Inside a run: writes what is given and leaves the rest.
export function writeCostSettings(w: ModelWriter, { rows, time, profile, currency, versions, baseline }: CostChanges): number {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) refuse('cost5d.err.noproject');
  const set = stored(w);
  const own: Row[] = [];
  // what can't be read must not be written over
  const put = (name: string, value: string, type = 'IFCTEXT') => {
    if (type === 'IFCTEXT' && set[name] && parse(set[name]) === undefined) refuse('cost5d.err.damaged');
    own.push([name, type, value]);
  };
  if (rows) {
    if (set.Table && readPriceJson(String(set.Table)).errors.some(({ line }) => line < 0)) refuse('cost5d.err.damaged');
    const clean = rows.map((row) => cleanPriceRow(row).row ?? refuse('cost5d.err.row'));
    put('Table', priceJson(clean));
  }
  if (time) put('TimeLines', JSON.stringify(cleanTimeLines(time)));
  if (profile) put('Profile', profile, 'IFCLABEL');
  if (currency !== undefined) put('Currency', cleanCurrency(currency), 'IFCLABEL');
  if (versions) put('Versions', versionsJson(versions, baseline ?? readVersions(set.Versions).baseline));
  w.upsertPset(project, COST_PSET, own);
  return project;
}

export const setCostSettings = (changes: CostChanges) => {
  const given = structuredClone(changes);
  return op((w) => {
    const id = writeCostSettings(w, given);
    return { id, ids: [id] };
  });
};
