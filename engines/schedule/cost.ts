/// What a plan costs from day to day, how the work done compares with it, and what it costs to finish sooner.

import { method, problem, type Method, type Problem, type Starts, type Task } from './common';
import { normalise, passes } from './cpm';

/// Cost of one unit of each resource per working day.
export type Rates = Readonly<Record<string, number>>;

export function budgetOf({ dur, cost = 0, res = {} }: Task, rates: Rates = {}): number {
  return Object.entries(res).reduce((sum, [resource, units]) => sum + units * dur * (rates[resource] ?? 0), cost);
}

/// The share of a task that the plan has done before a day begins. A milestone is done on its day.
function planned({ ES, EF }: { ES: number; EF: number }, day: number): number {
  return EF > ES ? Math.min(Math.max((day - ES) / (EF - ES), 0), 1) : day >= ES ? 1 : 0;
}

/// The planned cost before each day begins, from day 0 to the finish.
export function costCurve(tasks: readonly Task[], starts: Starts, rates: Rates = {}): number[] {
  const finish = Object.values(starts).reduce((latest, { EF }) => Math.max(latest, EF), 0);
  const spent: number[] = Array.from({ length: finish + 1 }, () => 0);
  for (const task of tasks) {
    const start = starts[task.id];
    if (!start) continue;
    const budget = budgetOf(task, rates);
    if (start.EF === start.ES) spent[start.ES] += budget;
    for (let day = start.ES; day < start.EF; day++) spent[day + 1] += budget / (start.EF - start.ES);
  }
  for (let day = 1; day <= finish; day++) spent[day] += spent[day - 1];
  return spent;
}

export interface Status {
  day: number; // the work of the days before it counts
  progress: Record<string, { pct: number; ac: number }>; // by task: share done from 0 to 1, cost so far
}

export interface EarnedValue {
  bac: number; // budget at completion
  pv: number; // planned value
  ev: number; // earned value
  ac: number; // actual cost
  sv: number; // schedule and cost variance
  cv: number;
  spi: number | null; // performance indexes; null where there is nothing to divide by
  cpi: number | null;
  eac: number | null; // estimate at completion
  method: Method;
}

export function earnedValue(tasks: readonly Task[], starts: Starts, rates: Rates, { day, progress }: Status): EarnedValue {
  let [bac, pv, ev, ac] = [0, 0, 0, 0];
  for (const task of tasks) {
    const budget = budgetOf(task, rates);
    bac += budget;
    if (starts[task.id]) pv += budget * planned(starts[task.id], day);
    ev += budget * Math.min(Math.max(progress[task.id]?.pct ?? 0, 0), 1);
    ac += progress[task.id]?.ac ?? 0;
  }
  const cpi = ac > 0 ? ev / ac : null;
  return {
    bac, pv, ev, ac, sv: ev - pv, cv: ev - ac, spi: pv > 0 ? ev / pv : null, cpi, eac: cpi ? bac / cpi : null,
    method: method('Earned value', 'EAC = BAC / CPI', ['Planned value grows evenly over each task.']),
  };
}

export interface Crashed {
  ok: boolean;
  finish: number;
  extraCost: number;
  steps: { task: string; dur: number; cost: number }[]; // one day each: the new duration, what the day cost
  tasks: Task[]; // shortened
  problems: Problem[];
  method: Method;
}

const CRASHING = method('Crashing', 'Shorten the cheapest critical task by one day at a time', [
  'Where several critical paths run side by side, a day paid for on one of them gains nothing until the others are shortened too.',
  'The extra cost is therefore not always the least possible.',
]);

const MOST_ROUNDS = 10_000;

/// Shortens tasks until the plan finishes within the target.
export function crash(tasks: readonly Task[], target: number): Crashed {
  const copies = Array.isArray(tasks) ? tasks.map((task) => ({ ...task })) : [];
  const { network, problems } = normalise(Array.isArray(tasks) ? copies : tasks);
  const result: Crashed = { ok: false, finish: 0, extraCost: 0, steps: [], tasks: copies, problems, method: CRASHING };
  if (!network) return result;
  const place = new Map(copies.map((task, i) => [task, i]));
  const shortest = ({ crash: limits }: Task) => Math.max(Math.ceil(limits?.min ?? 0), 0);
  const price = (i: number) => network.tasks[i].crash?.perDay ?? 0;
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const { finish, timings } = passes(network, network.tasks.map(({ dur }) => dur));
    result.finish = finish;
    if (finish <= target) return { ...result, ok: true };
    const [first] = timings
      .flatMap(({ critical }, i) => (critical && network.tasks[i].crash && network.tasks[i].dur > shortest(network.tasks[i]) ? [i] : []))
      .sort((a, b) => price(a) - price(b) || place.get(network.tasks[a])! - place.get(network.tasks[b])!);
    if (first === undefined) {
      const text = `No critical task can be shortened further; the shortest this plan gets is ${finish} working days, not ${target}.`;
      problems.push(problem('crash-limit', 'error', text, [], { found: finish, req: target }));
      return result;
    }
    const task = network.tasks[first];
    task.dur--;
    result.extraCost += price(first);
    result.steps.push({ task: task.id, dur: task.dur, cost: price(first) });
  }
  problems.push(problem('crash-guard', 'error', 'Crashing did not settle.'));
  return result;
}
