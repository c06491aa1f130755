/// Days of plans: whole numbers, counted from 1970-01-01. A task takes up its first day, its last, and all between.

export type Day = number;

const MS = 86_400_000;
const MOST_DAYS = 40_000; // of a task or a cost line: a century

/// "2026-09-22" as a day; nothing for any other text and for days that no calendar has.
export function parseDay(text: unknown): Day | undefined {
  const found = /^(\d{4})-(\d\d)-(\d\d)$/.exec(typeof text === 'string' ? text.trim() : '');
  if (!found) return undefined;
  const time = Date.UTC(Number(found[1]), Number(found[2]) - 1, Number(found[3]));
  const day = Math.round(time / MS);
  return dayText(day) === found[0] ? day : undefined;
}

export const dayText = (day: Day): string => new Date(day * MS).toISOString().slice(0, 10);
export const today = (now = Date.now()): Day => Math.floor(now / MS);

/// From Monday, 0, to Sunday, 6.
export const weekday = (day: Day): number => (((day + 3) % 7) + 7) % 7;
export const isWorkday = (day: Day): boolean => weekday(day) < 5;
export const mondayOf = (day: Day): Day => day - weekday(day);
export const monthOf = (day: Day): string => dayText(day).slice(0, 7);

export function daysOfMonth(day: Day): number {
  const date = new Date(day * MS);
  return new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate();
}

/// The days from one to another; none when they run backwards or longer than any plan.
export const daysBetween = (start: Day, finish: Day): Day[] =>
  finish < start || finish - start >= MOST_DAYS ? [] : Array.from({ length: finish - start + 1 }, (_, i) => start + i);
