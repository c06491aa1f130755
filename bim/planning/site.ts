/// What was really built: elements that were marked on site, the plan as it was agreed, and how far each task is behind
/// or ahead.

import { csvText } from '../../base/csv';
import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { type Day, dayText, parseDay } from './days';
import type { MatchedTask } from './matching';
import type { Task } from './tasks';

export const SITE_PSET = 'Orvane_SiteProgress';

type Plan = Pick<Task, 'name' | 'start' | 'finish'>;

export interface SiteRecord {
  baseline: { day: Day; tasks: Plan[] } | null;
  done: Map<string, Day>; // GlobalId of what stands to the day it was marked
}

const parse = (text: unknown): unknown => {
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
};
const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
const stored = (w: ModelWriter) => {
  const [project] = w.index.ofType('IFCPROJECT');
  return (project === undefined ? null : w.readPset(project, SITE_PSET)) ?? {};
};

export function readSite(w: ModelWriter): SiteRecord {
  const set = stored(w);
  const [baseline, done] = [parse(set.Baseline), parse(set.Done)];
  const day = isRecord(baseline) ? parseDay(baseline.date) : undefined;
  const tasks = isRecord(baseline) && Array.isArray(baseline.tasks) ? baseline.tasks.filter(isRecord).flatMap((task): Plan[] => {
    const [start, finish] = [parseDay(task.start), parseDay(task.finish)];
    return typeof task.name === 'string' && start !== undefined && finish !== undefined ? [{ name: task.name, start, finish }] : [];
  }) : [];
  const marks = Object.entries(isRecord(done) ? done : {}).flatMap(([guid, date]) => {
    const marked = parseDay(date);
    return marked === undefined ? [] : [[guid, marked] as const];
  });
  return { baseline: day === undefined ? null : { day, tasks }, done: new Map(marks) };
}

function write(w: ModelWriter, name: 'Baseline' | 'Done', value: unknown): void {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) refuse('fd.err.noproject');
  const before = stored(w)[name];
  if (before && parse(before) === undefined) refuse('fd.err.damaged');
  w.upsertPset(project, SITE_PSET, [[name, 'IFCTEXT', JSON.stringify(value)]]);
}

export const keepBaseline = (tasks: readonly Plan[], day: Day) => {
  const plan = { date: dayText(day), tasks: tasks.map(({ name, start, finish }) => ({ name, start: dayText(start), finish: dayText(finish) })) };
  return op((w) => write(w, 'Baseline', plan));
};

/// Marks elements as standing since a day, or as not there after all.
export const markBuilt = (guids: readonly string[], day: Day | null) =>
  op((w) => {
    const { done } = readSite(w);
    for (const guid of guids) {
      if (day === null) done.delete(guid);
      else done.set(guid, day);
    }
    write(w, 'Done', Object.fromEntries([...done].map(([guid, at]) => [guid, dayText(at)])));
    return { id: null, ids: guids.flatMap((guid) => w.productByGuid(guid) ?? []) };
  });

export interface TaskProgress {
  name: string;
  n: number; // elements
  done: number;
  flag: '' | 'behind' | 'ahead';
  days: number;
}

/// How far tasks are on a day, by the share of their elements that stands; `weight` counts large ones more.
export function progressAt(tasks: readonly MatchedTask[], day: Day, standing: (key: number) => boolean, weight: (key: number) => number = () => 1): TaskProgress[] {
  return tasks.map(({ name, start, finish, keys }) => {
    const built = keys.filter(standing);
    const sum = (of: readonly number[]) => of.reduce((total, key) => total + (weight(key) || 1), 0);
    const share = keys.length ? sum(built) / sum(keys) : 0;
    // the day at whose end so much should have stood
    const reached = share ? start - 1 + Math.round(share * (finish - start + 1)) : start - 1;
    const late = Math.min(day, finish) - reached + (share < 1 ? Math.max(0, day - finish) : 0);
    const [behind, ahead] = [day >= start && share < 1 && late > 0, built.length > 0 && reached > day];
    return { name, n: keys.length, done: built.length, flag: behind ? 'behind' : ahead ? 'ahead' : '', days: behind ? late : ahead ? reached - day : 0 };
  });
}

/// Plan, agreed plan and site side by side. Tasks of one name are paired in their order.
export function siteCsv(tasks: readonly Plan[], baseline: readonly Plan[] | null, progress: readonly (TaskProgress | undefined)[]): string {
  const left = new Map<string, Plan[]>();
  for (const task of baseline ?? []) left.set(task.name, [...(left.get(task.name) ?? []), task]);
  return csvText([
    ['Task', 'Planned start', 'Planned finish', 'Baseline start', 'Baseline finish', 'Recorded state', 'Days behind or ahead'],
    ...tasks.map(({ name, start, finish }, at) => {
      const agreed = left.get(name)?.shift();
      const row = progress[at];
      const state = !row ? '' : row.n && row.done === row.n ? 'done' : row.done ? 'started' : 'notstarted';
      return [name, dayText(start), dayText(finish), agreed ? dayText(agreed.start) : '', agreed ? dayText(agreed.finish) : '', state, row ? (row.flag === 'behind' ? -row.days : row.days) : ''];
    }),
  ]);
}
