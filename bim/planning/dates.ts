/// The earliest days of tasks by what they wait for. Durations are the working days that each has now.

import { cpm, dateOf } from '../../engines/schedule';
import { dayText, daysBetween, isWorkday, parseDay } from './days';
import type { Task } from './tasks';

const START = '\u0000'; // an own task that the others are counted from

/// Nothing when tasks wait for each other in a circle, or can't be told apart.
export function planDates<T extends Task>(tasks: readonly T[]): { tasks: T[]; critical: Set<string> } | null {
  const known = new Set(tasks.map(({ uid }) => uid));
  if (!tasks.length || known.size < tasks.length || known.has('')) return null;
  const first = tasks.reduce((least, { start }) => Math.min(least, start), Infinity);
  const workdays = (from: number, to: number) => daysBetween(from, to).filter(isWorkday).length;
  const network = tasks.map(({ uid, start, finish, preds }) => {
    const own = preds.filter((pred) => known.has(pred.uid)).map((pred) => ({ id: pred.uid, type: pred.type, lag: pred.lag }));
    // what waits for nothing stays where it is
    return { id: uid, dur: Math.max(1, workdays(start, finish)), deps: own.length ? own : [{ id: START, lag: workdays(first, start - 1) }] };
  });
  const path = cpm([{ id: START, dur: 0 }, ...network]);
  if (!path.ok) return null;
  const date = (day: number) => parseDay(dateOf(dayText(first), day)) ?? first;
  return {
    tasks: tasks.map((task) => {
      const { ES, EF } = path.tasks[task.uid];
      return { ...task, start: date(ES), finish: date(Math.max(ES, EF - 1)) };
    }),
    critical: new Set(tasks.flatMap(({ uid }) => (path.tasks[uid].critical ? [uid] : []))),
  };
}
