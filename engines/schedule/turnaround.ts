/// Maintenance at fixed intervals, and how it fits the days on which the plant stands still.

import { method, problem, type Method, type Problem, type Task } from './common';
import { level } from './resources';

export interface MaintenanceItem {
  id: string;
  name?: string;
  every: number; // working days
  last?: number; // the day it was last done
  dur?: number; // 1 when missing
  res?: Record<string, number>;
  needsShutdown?: boolean;
}

export interface Occurrence {
  id: string; // the item's id, "#" and a number from 1
  item: string;
  name?: string;
  due: number;
  dur: number;
  res?: Record<string, number>;
  overdue: boolean;
  needsShutdown?: boolean;
}

/// Everything that falls due from one day until before another; what was due earlier stands on the first.
export function maintenancePlan(items: readonly MaintenanceItem[], from: number, to: number): { occurrences: Occurrence[]; problems: Problem[]; method: Method } {
  const occurrences: Occurrence[] = [];
  const problems: Problem[] = [];
  for (const { id, name, every, last, dur = 1, res, needsShutdown } of items) {
    if (!(every >= 1)) {
      problems.push(problem('interval', 'error', `"${id}" needs an interval of one working day or more.`, [{ id, kind: 'item' }]));
      continue;
    }
    const shutdown = needsShutdown === undefined ? {} : { needsShutdown };
    for (let due = last === undefined || last === null ? from : last + every, n = 1; due < to; due += every, n++) {
      occurrences.push({ id: `${id}#${n}`, item: id, name, due: Math.max(due, from), dur, res, overdue: due < from, ...shutdown });
    }
  }
  occurrences.sort((a, b) => a.due - b.due || (a.id < b.id ? -1 : 1));
  return {
    occurrences,
    problems,
    method: method('Fixed-interval maintenance plan', 'Due date = last done + interval', [
      "Intervals are the person's numbers; the engine does not choose them (see lib/risk for failure data).",
      'Overdue items are shown at the start of the period.',
    ]),
  };
}

/// Days on which the plant stands still; `end` is the first on which it runs again.
export interface ShutdownWindow {
  start: number;
  end: number;
}

export type Fitted = Occurrence & {
  window: number | null; // the day it is scheduled for, when it needs a shutdown
  usesWindow: boolean; // whether a window that is still open when it is due is long enough
};

/// Puts each occurrence that needs a shutdown into a window; the windows come sorted by start.
export function fitToShutdowns(occurrences: readonly Occurrence[], windows: readonly ShutdownWindow[], grace = 0): { plan: Fitted[]; problems: Problem[]; method: Method } {
  const problems: Problem[] = [];
  const plan = occurrences.map((occurrence): Fitted => {
    const { id, due, dur, needsShutdown } = occurrence;
    const window = windows.find(({ start, end }) => start <= due && due < end) ?? windows.find(({ start }) => start >= due);
    const about = [{ id, kind: 'occurrence' }];
    if (needsShutdown && !window) {
      problems.push(problem('maintenance-nowindow', 'error', `"${id}" needs a shutdown and none is planned after day ${due}.`, about));
    } else if (needsShutdown && window && window.start > due + grace) {
      const text = `"${id}" is due on day ${due} but plant is next down on day ${window.start}.`;
      problems.push(problem('maintenance-late', 'warning', text, about, { found: window.start, req: due }));
    }
    const usesWindow = windows.some(({ start, end }) => end > due && end - start >= dur);
    return { ...occurrence, window: needsShutdown && window ? window.start : null, usesWindow };
  });
  return {
    plan,
    problems,
    method: method('Match due maintenance to planned shutdown windows', 'Next window at or after the due date', [
      'Does not spread the work inside a window: use the turnaround CPM for that.',
    ]),
  };
}

/// Spreads work over one window within the limits of its crews, and says when it takes longer than the window.
export function turnaround(tasks: readonly Task[], window: ShutdownWindow, limits: Readonly<Record<string, number>> = {}): ReturnType<typeof level> & { spare: number } {
  const plan = level(tasks, limits);
  const days = window.end - window.start;
  const moved = Object.entries(plan.tasks).map(([id, { ES, EF, delay }]) => [id, { ES: ES + window.start, EF: EF + window.start, delay }]);
  const result = { ...plan, finish: plan.finish + window.start, tasks: Object.fromEntries(moved), spare: days - plan.finish };
  if (!plan.ok || plan.finish <= days) return result;
  const text = `The work takes ${plan.finish} working days, the shutdown lasts ${days}.`;
  return { ...result, ok: false, problems: [...plan.problems, problem('turnaround-long', 'error', text, [], { found: plan.finish, req: days })] };
}
