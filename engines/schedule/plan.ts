/// A whole plan from one record, as a panel hands it over: dates, loads, cost, standing and risk together.

import { dateOf, isNumbers, isRecord, problem, type Problem, type Task } from './common';
import { costCurve, earnedValue, type EarnedValue, type Rates, type Status } from './cost';
import { cpm, type Timing } from './cpm';
import { level, overallocations, type Levelled } from './resources';
import { simulateRisk, type ScheduleRisk } from './risk';

export interface ScheduleInput {
  start?: string; // the date of day 0, "YYYY-MM-DD"
  tasks: Task[];
  rates?: Rates;
  limits?: Record<string, number>; // most units of each resource at once
  status?: Status;
  simulate?: { n?: number; seed?: number };
}

export interface Schedule {
  ok: boolean;
  finish: number;
  tasks: Record<string, Timing & { from: string | null; to: string | null }>; // first and last date of work
  levelled: Levelled | null; // where limits are given
  cost: number[]; // planned cost before each day begins
  earned: EarnedValue | null;
  risk: ScheduleRisk | null;
  problems: Problem[];
}

export function schedule(input: ScheduleInput): Schedule {
  const { start, tasks, rates = {}, limits, status, simulate } = input ?? {};
  const path = cpm(tasks);
  const problems = [...path.problems, ...unsound({ rates, limits, status, simulate })];
  if (problems.length) return { ok: false, finish: 0, tasks: {}, levelled: null, cost: [], earned: null, risk: null, problems };
  const date = (day: number) => (start === undefined ? null : dateOf(start, day));
  const dated = Object.entries(path.tasks).map(([id, timing]) => {
    return [id, { ...timing, from: date(timing.ES), to: date(Math.max(timing.EF - 1, timing.ES)) }];
  });
  const levelled = limits ? level(tasks, limits) : null;
  const risk = simulate ? simulateRisk(tasks, simulate) : null;
  return {
    ok: true,
    finish: path.finish,
    tasks: Object.fromEntries(dated),
    levelled,
    cost: costCurve(tasks, path.tasks, rates),
    earned: status ? earnedValue(tasks, path.tasks, rates, status) : null,
    risk,
    problems: [...overallocations(tasks, path.tasks, limits ?? {}), ...(levelled?.problems ?? []), ...(risk?.problems ?? [])],
  };
}

/// What a typed record has beside its tasks that can't be reckoned with.
function unsound({ rates, limits, status, simulate }: Partial<ScheduleInput>): Problem[] {
  const report = (code: string, text: string) => [problem(code, 'error', text)];
  const progress = status && isRecord(status) && isRecord(status.progress) ? Object.values(status.progress) : null;
  return [
    ...(isNumbers(rates) ? [] : report('rates', 'The rates need a number for each resource.')),
    ...(limits === undefined || isNumbers(limits) ? [] : report('limits', 'The limits need a number for each resource.')),
    ...(status === undefined || (Number.isFinite(status?.day) && progress?.every(isNumbers)) ? [] : report('status', 'The status needs its day, and the progress of the tasks with "pct" and "ac".')),
    ...(simulate === undefined || isNumbers(simulate) ? [] : report('simulate', 'The simulation needs numbers for "n" and "seed".')),
  ];
}
