/// The construction schedule that a model is looked at with: one that was opened, or the one that its file carries.

import type { ModelEntry } from '../core/state';
import { indexOf } from '../inspect/index/entry-index';
import { type MatchedTask, matchTasks } from './matching';
import { readPlanIfc } from './plan-ifc';
import type { Task, TaskError } from './tasks';

export interface Schedule {
  tasks: Task[];
  errors: TaskError[]; // of its table
  file: string; // name; the model's for its own
  own?: true; // out of the model's file
}

const opened = new WeakMap<ModelEntry, Schedule>();
const carried = new WeakMap<ModelEntry, { version: number; schedule: Schedule | null }>();
const EVENT = 'halvyn-schedule';

export function scheduleOf(entry: ModelEntry): Schedule | null {
  const loaded = opened.get(entry);
  if (loaded) return loaded;
  const { api, mid } = entry.ifc;
  const { version } = api.file(mid);
  const known = carried.get(entry);
  if (known?.version === version) return known.schedule;
  const { tasks } = readPlanIfc(api, mid);
  const schedule: Schedule | null = tasks.length ? { tasks, errors: [], file: entry.name, own: true } : null;
  carried.set(entry, { version, schedule });
  return schedule;
}

/// Takes the place of the schedule that was there; without one, the file's own is back.
export function setSchedule(entry: ModelEntry, schedule: Schedule | null): void {
  if (schedule) opened.set(entry, schedule);
  else opened.delete(entry);
  dispatchEvent(new Event(EVENT));
}

export function onSchedule(heard: () => void): () => void {
  addEventListener(EVENT, heard);
  return () => removeEventListener(EVENT, heard);
}

/// The tasks with the elements that they build, as the model is now.
export function matchedTasks(entry: ModelEntry): MatchedTask[] {
  const schedule = scheduleOf(entry);
  return schedule ? matchTasks(indexOf(entry), schedule.tasks) : [];
}
