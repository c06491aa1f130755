/// Saved versions of a cost plan: frozen months and totals, to compare later ones with. Nothing is ever converted
/// between currencies.

import { refuse } from '../../base/refusal';
import { dayText, today } from '../planning/days';
import type { CostResult } from './calc';
import { cleanCurrency, DEFAULT_CURRENCY } from './money';

export const VERSIONS_FORMAT = 'orvane-cost-versions';
export const VERSION_LIMIT = 50;

export interface Version {
  id: string; // "v3"
  name: string;
  date: string; // "2026-09-22"
  currency: string;
  months: { month: string; cents: number }[];
  unscheduled: number; // cents without a month
  grand: number;
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * Anything but a safe integer counts as 0, also a number in quotes or a fraction of a cent.
 */
const whole = (value: unknown): number => (Number.isSafeInteger(value) ? (value as number) : 0);

/**
 * Returns null when the id or the name is unusable, as a version can't be chosen without them.
 * Other fields are mended: bad months are dropped and bad amounts become 0.
 */
function cleanVersion(raw: unknown): Version | null {
  if (!isRecord(raw) || typeof raw.id !== 'string' || !/^v\d{1,6}$/.test(raw.id) || typeof raw.name !== 'string' || !raw.name.trim()) return null;
  const months = (Array.isArray(raw.months) ? raw.months : []).filter(isRecord).flatMap(({ month, cents }) => (typeof month === 'string' && /^\d{4}-\d\d$/.test(month) ? [{ month, cents: whole(cents) }] : []));
  return { id: raw.id, name: raw.name.trim().slice(0, 200), date: String(raw.date ?? '').slice(0, 10), currency: cleanCurrency(raw.currency), months, unscheduled: whole(raw.unscheduled), grand: whole(raw.grand) };
}

/**
 * Reads leniently: missing text, broken JSON or a wrong shape gives an empty list instead of an
 * error. Unusable entries are passed over, the first of a repeated id stays, and what exceeds the
 * limit is left out.
 */
export function readVersions(text: unknown): { list: Version[]; baseline: string } {
  let found: unknown;
  try {
    found = JSON.parse(String(text ?? '{}'));
  } catch {
    found = null;
  }
  const list = new Map<string, Version>();
  for (const each of isRecord(found) && Array.isArray(found.list) ? found.list : []) {
    const version = cleanVersion(each);
    if (version && !list.has(version.id) && list.size < VERSION_LIMIT) list.set(version.id, version);
  }
  // A baseline has to point to a version that was kept; otherwise it is empty, which means none.
  const baseline = isRecord(found) && typeof found.baseline === 'string' && list.has(found.baseline) ? found.baseline : '';
  return { list: [...list.values()], baseline };
}

/**
 * Writes strictly where readVersions is lenient: an unusable version, too many of them or a
 * repeated id is refused, so that nothing is dropped silently on the next reading.
 */
export function versionsJson(given: readonly Version[], baseline = ''): string {
  const list = given.map((each) => cleanVersion(each) ?? refuse('cost5d.err.version'));
  if (list.length > VERSION_LIMIT) refuse('cost5d.err.versions.limit', { n: VERSION_LIMIT });
  if (new Set(list.map(({ id }) => id)).size < list.length) refuse('cost5d.err.duplicate');
  // A baseline whose version has been removed is stored as empty.
  return JSON.stringify({ format: VERSIONS_FORMAT, version: 1, baseline: list.some(({ id }) => id === baseline) ? baseline : '', list });
}

export function makeVersion({ months, unscheduled, grand }: Pick<CostResult, 'months' | 'unscheduled' | 'grand'>, { name, currency, taken }: { name: string; currency: string; taken: readonly Version[] }): Version {
  let n = taken.length + 1;
  // Counting from the length alone could hit an id in use once versions have been removed: with v2
  // and v3 left, it starts at v3 and moves on to v4.
  while (taken.some(({ id }) => id === `v${n}`)) n++;
  // The months are copied into new objects, so later changes to the result don't reach the saved
  // version.
  return { id: `v${n}`, name, date: dayText(today()), currency, months: months.map(({ month, cents }) => ({ month, cents })), unscheduled, grand };
}

export interface Difference {
  month: string; // empty for what has no month, "total" for all
  cents: number;
  before: number;
  diff: number;
}

/// Month by month, what the second costs more than the first; a refusal between currencies.
export function compareVersions(before: Version, after: Version): { rows: Difference[] } | { from: string; to: string } {
  // A version without a currency counts as one in the default currency.
  const [from, to] = [before, after].map(({ currency }) => currency || DEFAULT_CURRENCY);
  if (from !== to) return { from, to };
  // Takes the months of both sides once each. Written as year and month with fixed digits, they
  // sort by time as plain text.
  const months = [...new Set([...before.months, ...after.months].map(({ month }) => month))].sort();
  // A month that one side lacks counts as 0 there, so its whole cost shows up as the difference.
  const of = ({ months: own }: Version, month: string) => own.find((each) => each.month === month)?.cents ?? 0;
  const row = (month: string, was: number, is: number): Difference => ({ month, cents: is, before: was, diff: is - was });
  // The rows for unscheduled costs and for the total come last, also when they are 0. A total of
  // 1000 before and 1200 after gives a diff of 200.
  return { rows: [...months.map((month) => row(month, of(before, month), of(after, month))), row('', before.unscheduled, after.unscheduled), row('total', before.grand, after.grand)] };
}
