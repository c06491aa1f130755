/// Tasks and the elements that they build: who finds whom, and how far each element is on a day.

import type { Field, IndexValue } from '../model/index/property-index';
import type { Day } from './days';
import type { Task, TaskLink } from './tasks';

/// What a property index offers.
export interface FieldIndex {
  keyBase: number;
  fields: readonly Field[];
  values(field: string): ReadonlyMap<number, IndexValue>;
}

export interface MatchedTask extends Task {
  keys: number[]; // of elements
  unmatched: (TaskLink & { unknownField: boolean })[];
}

export type Status = 'waiting' | 'progress' | 'built';

/// By what tables call them.
const NAMES: Record<string, string | undefined> = {
  storey: 'storey', level: 'storey', floor: 'storey',
  class: 'cls', ifcclass: 'cls', 'ifc class': 'cls',
  name: 'name', type: 'type', material: 'material', mark: 'tag', tag: 'tag', guid: 'guid', globalid: 'guid', 'object type': 'objtype', objecttype: 'objtype',
};

/// The field of the index that a name stands for: "Storey", "GlobalId", "Phase" or "Pset_WallCommon.Status".
export function fieldId(fields: readonly Field[], name: string): string | undefined {
  const wanted = name.trim().toLowerCase();
  return NAMES[wanted] ?? fields.find(({ id, group, label }) => id.toLowerCase() === wanted || (group && `${group}.${label}`.toLowerCase() === wanted))?.id ?? fields.find(({ group, label }) => group && label.toLowerCase() === wanted)?.id;
}

export function matchTasks<T extends Task>(index: FieldIndex, tasks: readonly T[]): (T & MatchedTask)[] {
  const known = new Map<string, Map<string, number[]> | null>(); // by the name of a field
  // the case of GlobalIds tells them apart
  const fold = (field: string, value: string) => (field === 'guid' ? value.trim() : value.trim().toLowerCase());
  const columnOf = (name: string): { field: string; column: Map<string, number[]> } | null => {
    const field = fieldId(index.fields, name);
    if (!field) return null;
    let column = known.get(field);
    if (!column) {
      column = new Map();
      for (const [id, value] of index.values(field)) {
        const key = fold(field, String(value));
        const list = column.get(key);
        if (list) list.push(index.keyBase + id);
        else column.set(key, [index.keyBase + id]);
      }
      known.set(field, column);
    }
    return { field, column };
  };
  return tasks.map((task) => {
    const keys = new Set<number>();
    const unmatched: MatchedTask['unmatched'] = [];
    for (const link of task.rows) {
      const found = columnOf(link.field);
      const elements = found?.column.get(fold(found.field, link.value));
      if (elements) for (const key of elements) keys.add(key);
      else unmatched.push({ ...link, unknownField: !found });
    }
    return { ...task, keys: [...keys], unmatched };
  });
}

/// How far each element is that some task builds. Between two of its tasks an element is in progress.
export function statusAt(tasks: readonly Pick<MatchedTask, 'start' | 'finish' | 'keys'>[], day: Day): Map<number, Status> {
  const found = new Map<number, Status>();
  for (const { start, finish, keys } of tasks) {
    const own: Status = day > finish ? 'built' : day >= start ? 'progress' : 'waiting';
    for (const key of keys) {
      const before = found.get(key);
      found.set(key, before === undefined || before === own ? own : 'progress');
    }
  }
  return found;
}

const SEP = '\u001f';

export interface TaskGroup {
  key: string;
  kind: 'stage' | 'package';
  name: string;
  stage: string;
  start: Day;
  finish: Day;
  tasks: number;
}

const collator = new Intl.Collator(undefined, { numeric: true });

/// The stages, each with its packages behind it, then the packages of no stage; in the order of their days.
export function groupsOf(tasks: readonly Task[]): TaskGroup[] {
  const groups = new Map<string, TaskGroup>();
  const add = (key: string, kind: TaskGroup['kind'], name: string, stage: string, { start, finish }: Task) => {
    const group = groups.get(key);
    if (!group) groups.set(key, { key, kind, name, stage, start, finish, tasks: 1 });
    else Object.assign(group, { start: Math.min(group.start, start), finish: Math.max(group.finish, finish), tasks: group.tasks + 1 });
  };
  for (const task of tasks) {
    if (task.stage) add(`s:${task.stage}`, 'stage', task.stage, task.stage, task);
    if (task.package) add(`p:${task.stage}${SEP}${task.package}`, 'package', task.package, task.stage, task);
  }
  const sorted = [...groups.values()].sort((a, b) => a.start - b.start || a.finish - b.finish || collator.compare(a.name, b.name));
  const packages = (stage: string) => sorted.filter((group) => group.kind === 'package' && group.stage === stage);
  return [...sorted.filter(({ kind }) => kind === 'stage').flatMap((group) => [group, ...packages(group.name)]), ...packages('')];
}

export function inGroup<T extends Task>(tasks: readonly T[], key: string): T[] {
  if (!key) return [...tasks];
  const [kind, rest] = [key.slice(0, 2), key.slice(2)];
  return tasks.filter((task) => (kind === 's:' ? task.stage === rest : kind === 'p:' && `${task.stage}${SEP}${task.package}` === rest));
}
