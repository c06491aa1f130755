/// Crews, machines and materials that tasks need: how many there are, and on which days there are too few. They are
/// the construction resources of the IFC file.

import { readCsvCell } from '../../base/csv';
import { csvRecords } from '../../base/csv-records';
import { typedNumber } from '../../base/typed-number';
import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import { line } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import type { Day } from './days';
import { sameName, type Need, type Task } from './tasks';

export const KINDS = ['crew', 'equipment', 'material'] as const;
export const MAX_RESOURCES = 500;
const MOST = 1_000_000;

export interface Resource {
  name: string;
  kind: (typeof KINDS)[number];
  count: number;
  cost: number; // of one, a day
}

const CLASSES: Readonly<Record<Resource['kind'], string>> = { crew: 'IFCCREWRESOURCE', equipment: 'IFCCONSTRUCTIONEQUIPMENTRESOURCE', material: 'IFCCONSTRUCTIONMATERIALRESOURCE' };
const PSET = 'Orvane_Resource';

/// Names are free of what separates them in tables, and each is there once.
export function cleanResources(given: readonly { [K in keyof Resource]?: unknown }[]): Resource[] {
  const found = new Map<string, Resource>();
  for (const { name: words, kind, count, cost } of given) {
    const name = line(typeof words === 'string' ? words.replace(/[:|;]/g, ' ') : '', 80);
    if (!name || found.has(sameName(name)) || found.size >= MAX_RESOURCES) continue;
    found.set(sameName(name), {
      name,
      kind: KINDS.find((each) => each === kind) ?? 'crew',
      count: Number.isFinite(Number(count)) ? Math.min(MOST, Math.max(0, Math.round(Number(count)))) : 1,
      cost: Number(cost) > 0 && Number(cost) <= 1e9 ? Math.round(Number(cost) * 100) / 100 : 0,
    });
  }
  return [...found.values()];
}

/// A table with the column Name, and Kind, Count and Cost where it has them.
export function readResourceTable(text: string): Resource[] {
  const [first = ''] = text.split(/[\r\n]/, 1);
  const [head, ...records] = csvRecords(text, first.includes(';') ? ';' : ',');
  const titles = head?.cells.map((cell) => cell.trim().toLowerCase()) ?? [];
  const column = (...names: string[]) => titles.findIndex((title) => names.includes(title));
  const [name, kind, count, cost] = [column('name', 'resource'), column('kind', 'type'), column('count', 'number', 'available'), column('cost', 'rate')];
  if (name < 0) return [];
  const number = (cell: string | undefined) => (cell?.trim() ? typedNumber(cell) : undefined);
  return cleanResources(records.map(({ cells }) => ({ name: readCsvCell(cells[name] ?? ''), kind: cells[kind]?.trim().toLowerCase(), count: number(cells[count]) ?? 1, cost: number(cells[cost]) })));
}

// ---- in the file

const linesOf = (w: ModelWriter): number[] => w.file.ofType('IFCCONSTRUCTIONRESOURCE', true);

export function readResources(w: ModelWriter): Resource[] {
  return cleanResources(linesOf(w).map((id) => {
    const type = w.file.type(id);
    const set = w.readPset(id, PSET);
    return { name: w.read.str(w.read.a(id, 'Name')), kind: KINDS.find((kind) => CLASSES[kind] === type), count: set?.Count ?? 1, cost: set?.Cost };
  }));
}

/// Inside a run: the line of a resource, found by its name or made.
export function resourceLine(w: ModelWriter, name: string, kind: Resource['kind'] = 'crew'): number {
  const known = linesOf(w).find((id) => sameName(w.read.str(w.read.a(id, 'Name')) ?? '') === sameName(name));
  return known ?? w.makeNamed(CLASSES[kind], { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name) });
}

/// These are all the project has: others go, with what tasks need of them.
export const saveResources = (given: readonly Resource[]) => {
  const clean = cleanResources(given);
  return op((w) => {
    if (!w.index.ofType('IFCPROJECT').length) refuse('fd.err.noproject');
    const kept = new Set<number>();
    for (const { name, kind, count, cost } of clean) {
      let id = resourceLine(w, name, kind);
      if (w.file.type(id) !== CLASSES[kind]) {
        const old = id;
        id = w.makeNamed(CLASSES[kind], { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name) });
        for (const relation of w.index.users(old)) if (w.file.type(relation) === 'IFCRELASSIGNSTOPROCESS') w.write({ ...w.touch(relation), RelatedObjects: w.read.refs(w.read.a(relation, 'RelatedObjects')).map((each) => w.H(each === old ? id : each)) });
      }
      w.upsertPset(id, PSET, [['Count', 'IFCINTEGER', count], ['Cost', 'IFCREAL', cost]]);
      kept.add(id);
    }
    const gone = linesOf(w).filter((id) => !kept.has(id));
    if (gone.length) w.dropProduct(gone);
    return { id: w.index.ofType('IFCPROJECT')[0], ids: [] };
  });
};

// ---- days

export interface Demand {
  name: string;
  count: number;
  days: { day: Day; need: number; over: boolean }[]; // on which it is needed at all, in their order
}

export function demandOf(tasks: readonly Pick<Task, 'start' | 'finish' | 'needs'>[], resources: readonly Pick<Resource, 'name' | 'count'>[]): Demand[] {
  return resources.map(({ name, count }) => {
    const days = new Map<Day, number>();
    for (const { start, finish, needs } of tasks) {
      const need = needs.find((each) => sameName(each.name) === sameName(name));
      if (need) for (let day = start; day <= finish; day++) days.set(day, (days.get(day) ?? 0) + need.n);
    }
    return { name, count, days: [...days].sort(([a], [b]) => a - b).map(([day, need]) => ({ day, need, over: need > count })) };
  });
}

export interface Shortage {
  name: string;
  from: Day;
  to: Day;
  need: number; // the most
  count: number;
  tasks: string[];
}

/// Runs of days on which more is needed than there is, with the tasks that need it then.
export function shortages(demand: readonly Demand[], tasks: readonly Pick<Task, 'name' | 'start' | 'finish' | 'needs'>[]): Shortage[] {
  return demand.flatMap(({ name, count, days }) => {
    const runs: Shortage[] = [];
    for (const { day, need, over } of days) {
      if (!over) continue;
      const last = runs.at(-1);
      if (last?.to === day - 1) Object.assign(last, { to: day, need: Math.max(last.need, need) });
      else runs.push({ name, from: day, to: day, need, count, tasks: [] });
    }
    const needing = tasks.filter(({ needs }) => needs.some((each) => sameName(each.name) === sameName(name)));
    return runs.map((run) => ({ ...run, tasks: needing.filter(({ start, finish }) => start <= run.to && finish >= run.from).map((task) => task.name) }));
  });
}

/// Resources that tasks name and nobody has listed yet.
export const unlisted = (tasks: readonly { needs: readonly Need[] }[], resources: readonly Resource[]): string[] => {
  const known = new Set(resources.map(({ name }) => sameName(name)));
  return [...new Map(tasks.flatMap(({ needs }) => needs.map(({ name }) => [sameName(name), name] as const))).entries()].flatMap(([key, name]) => (known.has(key) ? [] : [name]));
};
