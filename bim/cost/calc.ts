/// What the model costs, and when: elements are priced part by part, each task carries what it builds, and the days of
/// the tasks make months. All sums are whole cents.

import { type Day, dayText, daysBetween, mondayOf, monthOf } from '../planning/days';
import type { MatchedTask } from '../planning/matching';
import type { FixedPrice } from '../planning/plan-ifc';
import type { MeasuredElement, MeasuredPart } from '../quantities/measured/elements';
import { matchRow } from '../quantities/measured/match';
import { cents, shareCents } from './money';
import { type PriceRow, UNITS } from './prices';
import { type DayCents, priceTime, type PricedTime, type TimeLine } from './time-lines';

export interface PricedLine {
  id: number;
  guid: string;
  label: string; // what like elements are called alike
  cls: string;
  storey: string;
  material: string;
  price: string; // id of the row, or of the fixed price
  unit: PriceRow['unit'] | '';
  chapter: string;
  /**
   * Null on the lines of fixed prices, which know an amount and no measure; bought is null there
   * too.
   */
  qty: number | null; // in the row's unit
  waste: number;
  bought: number | null;
  mat: number; // cents
  lab: number;
  /**
   * For a row's line this is mat + lab. For a fixed price both of those are 0 and the whole share
   * stands here.
   */
  cents: number;
  fixed?: true;
}

export interface Unpriced {
  id: number;
  guid: string;
  label: string;
  cls: string;
  storey: string;
  material: string;
  part: MeasuredPart;
  /**
   * noprice: no row matched the part. noqty: a row matched, but the measure it needs is absent,
   * negative or not a number; need then names that measure.
   */
  why: 'noprice' | 'noqty';
  need?: keyof Omit<MeasuredPart, 'material'>;
}

export interface Priced {
  lines: PricedLine[];
  byId: Map<number, number>; // element to cents
  unpriced: Unpriced[];
  total: number;
}

/// How much of a part is bought by a row's unit.
export function quantityFor(part: MeasuredPart, { unit, density }: Pick<PriceRow, 'unit' | 'density'>): number | undefined {
  const { of, size } = UNITS[unit];
  // A part without a count is one piece. Mass falls back on volume × density, so 0.5 m³ at 2000 is
  // 1000 kg; without a density the mass stays undefined rather than 0, so the caller can report
  // it.
  const found = of === 'count' ? (part.count ?? 1) : of === 'mass' ? (part.mass ?? (part.volume !== undefined && density ? part.volume * density : undefined)) : part[of];
  // size is how much of the base measure one unit holds: 9.290304 m² come to 100 square feet.
  return found === undefined ? undefined : found / size;
}

export function priceItems(items: readonly MeasuredElement[], rows: readonly PriceRow[]): Priced {
  const priced: Priced = { lines: [], byId: new Map(), unpriced: [], total: 0 };
  const known = new Map<string, PriceRow | null>(); // like parts have the same row
  for (const { id, guid, name, label, cls, storey, parts } of items) {
    for (const part of parts) {
      const { material } = part;
      // The name counts only where there is no material; parts with a material share a row by
      // class and material.
      const key = `${cls}\n${material}\n${material ? '' : name}`;
      let row = known.get(key);
      // undefined means not looked up yet, null means looked up without a match. Testing for
      // undefined keeps the misses in the map too, so they are not matched again.
      if (row === undefined) known.set(key, (row = matchRow(rows, { material, name, cls })));
      const about = { id, guid, label, cls, storey, material };
      if (!row) {
        priced.unpriced.push({ ...about, part, why: 'noprice' });
        continue;
      }
      const qty = quantityFor(part, row);
      // Written as a negation so that NaN fails as well. Zero passes and makes a line of 0 cents.
      if (qty === undefined || !(qty >= 0)) {
        priced.unpriced.push({ ...about, part, why: 'noqty', need: UNITS[row.unit].of });
        continue;
      }
      // Waste raises the material and not the labour: 10 m² at 2 and 3 with waste 0.1 give 2200 +
      // 3000 = 5200 cents. The two are rounded apart and then added as whole cents, so line,
      // element and total agree without further rounding.
      const [mat, lab] = [cents(qty * (1 + row.waste) * row.mat), cents(qty * row.lab)];
      priced.lines.push({ ...about, price: row.id, unit: row.unit, chapter: row.chapter, qty, waste: row.waste, bought: qty * (1 + row.waste), mat, lab, cents: mat + lab });
      priced.byId.set(id, (priced.byId.get(id) ?? 0) + mat + lab);
      priced.total += mat + lab;
    }
  }
  return priced;
}

/// Shares the file's own amounts over the elements that they stand for.
export function priceFixed(items: readonly MeasuredElement[], fixed: readonly FixedPrice[]): Pick<Priced, 'lines' | 'byId' | 'total'> & { loose: number } {
  const byGuid = new Map(items.map((item) => [item.guid, item]));
  const found = { lines: [] as PricedLine[], byId: new Map<number, number>(), total: 0, loose: 0 };
  for (const { id: price, name, amount, guids } of fixed) {
    // Negative, infinite and NaN amounts are left out altogether, of the total as well.
    if (!(amount >= 0 && Number.isFinite(amount))) continue;
    const total = cents(amount);
    // Added before the elements are looked up, so the total also holds what ends up in loose.
    found.total += total;
    // A guid named twice gets one share, and guids that no item has drop out; the others then
    // carry the whole amount.
    const own = [...new Set(guids)].flatMap((guid) => byGuid.get(guid) ?? []);
    if (!own.length) found.loose += total;
    // Equal weights: 10 cents over three elements become 4, 3 and 3, so the shares still add up to
    // the amount.
    shareCents(total, own.map(() => 1)).forEach((share, at) => {
      const { id, guid, label, cls, storey } = own[at];
      found.lines.push({ id, guid, label, cls, storey, material: name, price, unit: '', chapter: '', qty: null, waste: 0, bought: null, mat: 0, lab: 0, cents: share, fixed: true });
      found.byId.set(id, (found.byId.get(id) ?? 0) + share);
    });
  }
  return found;
}

// Tasks

export interface TaskCost {
  name: string;
  stage: string;
  package: string;
  start: Day;
  finish: Day;
  cents: number;
}

/// What tasks share is parted evenly between them; each task is rounded once.
export function taskCosts(tasks: readonly MatchedTask[], byKey: ReadonlyMap<number, number>): { tasks: TaskCost[]; scheduled: number; unscheduled: number } {
  const shared = new Map<number, number>();
  for (const { keys } of tasks) for (const key of keys) shared.set(key, (shared.get(key) ?? 0) + 1);
  const found = tasks.map(({ name, stage, package: pack, start, finish, keys }) => {
    const sum = keys.reduce((total, key) => total + (byKey.get(key) ?? 0) / shared.get(key)!, 0);
    // Cutting to 14 digits removes the noise of the divisions, which could otherwise push a sum
    // that ends in a half to the wrong side.
    return { name, stage, package: pack, start, finish, cents: Math.round(Number(sum.toPrecision(14))) };
  });
  let unscheduled = 0;
  for (const [key, amount] of byKey) if (!shared.has(key)) unscheduled += amount;
  return { tasks: found, scheduled: found.reduce((sum, task) => sum + task.cents, 0), unscheduled };
}

/// How a task's cost lies over its days.
export const PROFILES = ['even', 'early', 'late', 'bell'] as const;
export type Profile = (typeof PROFILES)[number];
/**
 * at counts from 0. Over four days early weighs 4, 3, 2, 1, late 1, 2, 3, 4 and bell 1, 2, 2, 1.
 * No day weighs 0, so the weights never add up to nothing.
 */
const WEIGHTS: Record<Profile, (at: number, days: number) => number> = {
  even: () => 1,
  early: (at, days) => days - at,
  late: (at) => at + 1,
  bell: (at, days) => Math.min(at + 1, days - at),
};

type Spreadable = { start: Day | null; finish: Day | null; cents: number; days?: DayCents[] };

export function spread({ start, finish, cents: total, days }: Spreadable, profile: Profile): DayCents[] {
  // Time lines come with their days worked out, and the profile leaves those as they are.
  if (days) return days;
  if (start === null || finish === null) return [];
  // Both ends count: a task from the 7th to the 13th has seven days.
  const all = daysBetween(start, finish);
  const shares = shareCents(total, all.map((_, at) => WEIGHTS[profile](at, all.length)), true);
  return all.map((day, at) => ({ day, cents: shares[at] }));
}

export const PERIODS = ['day', 'week', 'month'] as const;
export type Period = (typeof PERIODS)[number];

export interface FlowPoint {
  label: string;
  /**
   * The first day of the flow within the period, not the period's own beginning: a flow from
   * Wednesday 2026-01-07 has the week label 2026-01-05 but starts here on the 7th.
   */
  from: Day;
  to: Day;
  cents: number;
  sum: number; // up to its end
}

export function cashFlow(tasks: readonly Spreadable[], { profile = 'even' as Profile, per = 'day' as Period } = {}): { points: FlowPoint[]; total: number; first: Day | null; last: Day | null } {
  const byDay = new Map<Day, number>();
  for (const task of tasks) for (const { day, cents: amount } of spread(task, profile)) byDay.set(day, (byDay.get(day) ?? 0) + amount);
  // Without any day the start values stay, Infinity above -Infinity, which the next line takes as
  // empty.
  const [first, last] = [...byDay.keys()].reduce(([least, most], day) => [Math.min(least, day), Math.max(most, day)], [Infinity, -Infinity]);
  if (first > last) return { points: [], total: 0, first: null, last: null };
  const points: FlowPoint[] = [];
  let sum = 0;
  // Walks through the days without cost too, so a gap between tasks yields points of 0 and the
  // axis has no holes.
  for (let day = first; day <= last; day++) {
    const label = per === 'month' ? monthOf(day) : dayText(per === 'week' ? mondayOf(day) : day);
    const amount = byDay.get(day) ?? 0;
    sum += amount;
    const point = points.at(-1);
    // Days come in order, so those of one period follow each other and comparing with the last
    // point is enough.
    if (point?.label === label) Object.assign(point, { to: day, cents: point.cents + amount, sum });
    else points.push({ label, from: day, to: day, cents: amount, sum });
  }
  return { points, total: sum, first, last };
}

export interface MonthRow {
  month: string; // "2026-09"; "2026-09-21" for a day, or for the week that begins then
  model: number; // cents
  time: number;
  cents: number;
  sum: number;
}

export function monthTable(tasks: readonly Spreadable[], time: readonly Spreadable[], profile: Profile, per: Period = 'month'): MonthRow[] {
  const flow = (of: readonly Spreadable[]) => cashFlow(of, { profile, per }).points;
  const [model, lines] = [tasks, time].map((of) => new Map(flow(of).map((point) => [point.label, point.cents])));
  // The months come from the joint flow, so a month that has tasks alone or time lines alone still
  // gets a row, with 0 for the other.
  return flow([...tasks, ...time]).map(({ label, cents: amount, sum }) => ({ month: label, model: model.get(label) ?? 0, time: lines.get(label) ?? 0, cents: amount, sum }));
}

/// What should have been spent by the end of a day, and what the tasks that are built, running and ahead cost.
export function valueAt(tasks: readonly Spreadable[], day: Day, profile: Profile): { planned: number; built: number; running: number; remaining: number } {
  const value = { planned: 0, built: 0, running: 0, remaining: 0 };
  for (const task of tasks) {
    for (const each of spread(task, profile)) if (each.day <= day) value.planned += each.cents;
    // Without dates a task is neither built, running nor ahead, and spread gave it no planned
    // cents either.
    if (task.start === null || task.finish === null) continue;
    // The last day still counts as running: a task that finishes on the 13th is built from the
    // 14th.
    value[day > task.finish ? 'built' : day >= task.start ? 'running' : 'remaining'] += task.cents;
  }
  return value;
}

// All together

export interface CostOptions {
  /**
   * Added to element ids to make the keys by which tasks name elements; with the wrong base no
   * task finds its cost.
   */
  keyBase?: number;
  profile?: Profile;
  per?: Period;
  time?: readonly TimeLine[];
  fixed?: readonly FixedPrice[];
}

export interface CostResult extends Priced {
  tasks: TaskCost[];
  scheduled: number;
  unscheduled: number;
  flow: FlowPoint[];
  time: PricedTime[];
  timeTotal: number;
  months: MonthRow[];
  grand: number;
  profile: Profile;
}

/// Fixed prices count only where there are no price rows.
export function calcCost(items: readonly MeasuredElement[], rows: readonly PriceRow[], tasks: readonly MatchedTask[], { keyBase = 0, profile = 'even', per = 'week', time = [], fixed = [] }: CostOptions = {}): CostResult {
  const priced = priceItems(items, rows);
  let loose = 0;
  if (!rows.length && fixed.length) {
    const own = priceFixed(items, fixed);
    loose = own.loose;
    // The fixed lines replace the priced ones, and elements that got a share are no longer
    // reported as unpriced.
    Object.assign(priced, { lines: own.lines, byId: own.byId, total: own.total, unpriced: priced.unpriced.filter(({ id }) => !own.byId.has(id)) });
  }
  const costs = taskCosts(tasks, new Map([...priced.byId].map(([id, amount]) => [keyBase + id, amount])));
  const lines = priceTime(time, tasks);
  // Lines without days can't be drawn over time, so they stay out of flow and months; timeTotal
  // counts their cents all the same.
  const dated = lines.filter(({ days }) => days.length);
  const timeTotal = lines.reduce((sum, line) => sum + line.cents, 0);
  // Loose amounts belong to no element, so taskCosts can't see them; added here, they still reach
  // the grand total.
  const unscheduled = costs.unscheduled + loose;
  return {
    ...priced, ...costs, unscheduled, time: lines, timeTotal, profile,
    flow: cashFlow([...costs.tasks, ...dated], { profile, per }).points,
    months: monthTable(costs.tasks, dated, profile),
    grand: costs.scheduled + unscheduled + timeTotal,
  };
}

// Chapters

export interface Chapter {
  code: string;
  title: string;
  levels: string[]; // the code's beginnings, from the first level down
}

/// "03.20-10 Formwork" is the chapter 03.20-10 under 03.20 under 03.
export function chapterParts(given: string): Chapter {
  const text = given.replace(/\s+/g, ' ').trim();
  const [, code = '', title = ''] = /^([A-Za-z0-9]{1,12}(?:[.-][A-Za-z0-9]{1,12}){0,2})(?: (.*))?$/.exec(text) ?? [];
  // A lone word without a digit is a title: "Masonry" has no code, "B12" is one, and "Masonry
  // walls" is the code Masonry with the title walls.
  if (!code || (!title && !/\d/.test(code))) return { code: '', title: text, levels: [] };
  // Cuts at each separator and at the end: 03.20-10 is cut at 2, 5 and 8, which gives 03, 03.20
  // and 03.20-10.
  return { code, title, levels: [...code.matchAll(/[.-]|$/g)].map(({ index }) => code.slice(0, index)) };
}
