/// Costs that run with time: a crane, site cover, a site manager. A line has a rate and covers the span of some tasks.

import { type Day, daysBetween, daysOfMonth, isWorkday } from '../planning/days';
import type { Task } from '../planning/tasks';
import { cents, shareCents } from './money';
import { idOf, LIMIT } from './prices';

export const TIME_UNITS = ['day', 'workday', 'week', 'month'] as const;
export type TimeUnit = (typeof TIME_UNITS)[number];
const MOST_TASKS = 500;

export interface TimeLine {
  id: string;
  kind: 'time';
  name: string;
  rate: number;
  per: TimeUnit;
  source: string;
  note: string;
  tasks: string[]; // names; with none, all tasks of the stage and package
  stage: string;
  package: string;
}

export type TimeError = 'row' | 'bad-id' | 'name' | 'rate' | 'per';

/**
 * Turns unknown input into a line, or into null with the list of what is wrong. The checks run
 * side by side, so a line with no name and no rate reports both. Overlong texts are cut, not
 * refused.
 */
export function cleanTimeLine(raw: unknown): { row: TimeLine | null; errors: TimeError[] } {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return { row: null, errors: ['row'] };
  const given = raw as Record<string, unknown>;
  // A value that is not a string counts as empty. Runs of white space shrink to one space before
  // the cut, so they don't use up the length.
  const text = (name: string, most: number) => (typeof given[name] === 'string' ? given[name].replace(/\s+/g, ' ').trim().slice(0, most) : '');
  const name = text('name', 200);
  const id = text('id', 64).toLowerCase() || idOf(name);
  // Text such as "12.5" is accepted. Missing input gives NaN, which fails both comparisons below
  // and so ends as a 'rate' error.
  const rate = Number(given.rate);
  const per = TIME_UNITS.find((each) => each === given.per);
  // Blank and non-text entries are dropped and duplicates merged before the cap is applied, so
  // repeats don't push out other names.
  const tasks = Array.isArray(given.tasks) ? [...new Set(given.tasks.flatMap((each) => (typeof each === 'string' && each.trim() ? [each.trim().slice(0, 200)] : [])))].slice(0, MOST_TASKS) : [];
  const errors: TimeError[] = [
    ...(/^[\p{L}\p{N}][\p{L}\p{N}._-]*$/u.test(id) ? [] : ['bad-id' as const]),
    ...(name ? [] : ['name' as const]),
    ...(rate > 0 && rate <= LIMIT.price ? [] : ['rate' as const]),
    ...(per ? [] : ['per' as const]),
  ];
  // A missing unit is already among the errors; testing it again lets the compiler know that per
  // is set below.
  if (errors.length || !per) return { row: null, errors };
  // Named tasks win over stage and package, which are then stored empty, so a line has one way of
  // choosing its tasks.
  const scope = tasks.length ? { stage: '', package: '' } : { stage: text('stage', 200), package: text('package', 200) };
  return { row: { id, kind: 'time', name, rate, per, source: text('source', 200) || 'yours', note: text('note', 300), tasks, ...scope }, errors };
}

export function cleanTimeLines(raw: unknown): TimeLine[] {
  const lines = new Map<string, TimeLine>();
  for (const each of Array.isArray(raw) ? raw : []) {
    const { row } = cleanTimeLine(each);
    // The first line with an id is kept; later ones with the same id are dropped.
    if (row && !lines.has(row.id)) lines.set(row.id, row);
  }
  return [...lines.values()];
}

export interface PricedTime extends TimeLine {
  start: Day | null;
  finish: Day | null;
  duration: number; // in its unit
  cents: number;
  missing: string[]; // tasks that are named but not there
  problem: '' | 'missing' | 'noduration' | 'notasks';
  days: DayCents[];
}

export interface DayCents {
  day: Day;
  cents: number;
}

type Span = Pick<Task, 'name' | 'stage' | 'package' | 'start' | 'finish'>;

/**
 * Picks the tasks that a line runs with. An empty stage or package matches everything, and a name
 * shared by several tasks brings in all of them.
 */
function covered(line: TimeLine, tasks: readonly Span[]): { tasks: Span[]; missing: string[] } {
  if (!line.tasks.length) return { tasks: tasks.filter((task) => (!line.stage || task.stage === line.stage) && (!line.package || task.package === line.package)), missing: [] };
  const names = new Set(tasks.map(({ name }) => name));
  return { tasks: tasks.filter(({ name }) => line.tasks.includes(name)), missing: line.tasks.filter((name) => !names.has(name)) };
}

/// What a day counts in a unit; over a span these add up to its duration.
const WEIGHT: Record<TimeUnit, (day: Day) => number> = {
  day: () => 1,
  workday: (day) => Number(isWorkday(day)),
  week: () => 1 / 7,
  // A whole calendar month adds up to 1 whatever its length: 14 days of a 28-day February count
  // 0.5.
  month: (day) => 1 / daysOfMonth(day),
};

/**
 * Weeks are divided once instead of summed, so 14 days give exactly 2. The other units add up the
 * weight of each day.
 */
export function duration(start: Day, finish: Day, per: TimeUnit): number {
  const days = daysBetween(start, finish);
  if (per === 'week') return days.length / 7;
  // sums of fractions end a hair beside the whole month
  return Number(days.reduce((sum, day) => sum + WEIGHT[per](day), 0).toPrecision(12));
}

/**
 * Prices lines over one unbroken span, from the earliest start to the latest finish of their
 * tasks. Gaps between the tasks are paid for too, as a crane stays on site between two lifts.
 */
export function priceTime(lines: readonly TimeLine[], tasks: readonly Span[]): PricedTime[] {
  return lines.map((line) => {
    const { tasks: own, missing } = covered(line, tasks);
    // Without tasks the reductions below would give infinite days, so this case has to leave
    // first.
    if (!own.length) return { ...line, start: null, finish: null, duration: 0, cents: 0, missing, problem: 'notasks', days: [] };
    const start = own.reduce((least, task) => Math.min(least, task.start), Infinity);
    const finish = own.reduce((most, task) => Math.max(most, task.finish), -Infinity);
    const length = duration(start, finish, line.per);
    // The limit is in money and the total in cents, hence the factor of 100.
    const total = Math.min(cents(line.rate * length), LIMIT.price * 100);
    // A span can weigh nothing, such as a weekend counted in workdays; it then has no days to
    // share the cost among.
    const all = length > 0 ? daysBetween(start, finish) : [];
    // Shares are matched to days by position, so both lists must keep the same order.
    const shares = shareCents(total, all.map(WEIGHT[line.per]));
    // A missing duration is reported before missing tasks. With some names missing, the line is
    // still priced over the tasks that were found.
    return { ...line, start, finish, duration: length, cents: total, missing, problem: !length ? 'noduration' : missing.length ? 'missing' : '', days: all.map((day, at) => ({ day, cents: shares[at] })) };
  });
}
