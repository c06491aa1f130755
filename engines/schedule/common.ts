/// What every unit here works on: tasks in whole working days, counted from day 0, the project's first. A task
/// that starts on day ES and takes `dur` days takes up the days ES … EF − 1.

import { problemsOf } from './shared/problem';

export type { About, Problem, ProblemFacts, Severity } from './shared/problem';
export { method, type Method, type Worded } from './shared/method';

export const NAME = 'wj-schedule';

export const problem = problemsOf(NAME);

/// From the predecessor's start or finish to the task's: "FS" is finish to start.
export type LinkType = 'FS' | 'SS' | 'FF' | 'SF';

export interface Link {
  id: string; // the predecessor
  type?: LinkType;
  lag?: number; // working days, below 0 for a lead
}

export interface Task {
  id: string;
  name?: string;
  dur: number;
  deps?: (string | Link)[];
  res?: Record<string, number>; // units needed on each working day
  cost?: number; // fixed, beside what the resources cost
  crash?: { min: number; perDay: number }; // how short it can get, at what extra cost per day
  range?: { min: number; max: number }; // how short or long it may turn out; `dur` is the likeliest
  elements?: string[]; // of the building model, for the 4D view
}

/// Where a task stands in a plan, by task id.
export type Starts = Readonly<Record<string, { ES: number; EF: number }>>;

/// Monday to Friday without the holidays: the date of a working day, "YYYY-MM-DD" like `start`.
export function dateOf(start: string, day: number, holidays: readonly string[] = []): string | null {
  const date = new Date(`${start}T00:00:00Z`);
  if (!Number.isFinite(date.getTime()) || !(Math.abs(day) < 1e6)) return null;
  const text = () => date.toISOString().slice(0, 10);
  const free = new Set(holidays);
  const works = () => date.getUTCDay() % 6 !== 0 && !free.has(text());
  let left = day;
  // without holidays, five working days are a week
  if (!free.size && left > 5) {
    date.setUTCDate(date.getUTCDate() + Math.floor(left / 5) * 7);
    left %= 5;
  }
  for (; !works() || left > 0; date.setUTCDate(date.getUTCDate() + 1)) if (works()) left--;
  return text();
}

export const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);

/// A record with nothing but numbers.
export const isNumbers = (value: unknown): value is Record<string, number> => isRecord(value) && Object.values(value).every(Number.isFinite);
