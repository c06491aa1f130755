/// The construction plan that an IFC file carries, whoever wrote it: its tasks with their days and elements, and its
/// cost items with their amounts. IFC2X3 keeps both in other classes than the later schemas.

import type { IfcAPI } from '../ifc/api';
import type { GeoCtx, Value } from '../ifc/geometry/context';
import type { IfcFile } from '../ifc/model';
import { lineIndex } from '../write/line-index';
import { type Day, parseDay } from './days';
import { type LinkType, type Need, newTask, type Task } from './tasks';

/// An amount of money on some elements.
export interface FixedPrice {
  id: string;
  name: string;
  amount: number; // in the file's currency
  guids: string[];
}

export interface FilePlan {
  hasSchedule: boolean;
  tasks: Task[];
  items: FixedPrice[];
  currency: string;
}

/// Marks what is worked out again from the project's own cost settings, so that it never counts twice.
export const OWN_ITEM = 'Orvane_TimeLine';
/// Headings of tasks that were written here.
export const [OWN_STAGE, OWN_PACKAGE] = ['Orvane_Stage', 'Orvane_Package'];

/// What relations of a class lead to: by each relating line, the lines it relates, in the order of the file.
export function relMap(api: IfcAPI, mid: number, type: string, relating: string, related = 'RelatedObjects'): { of: Map<number, number[]>; rels: Map<number, number[]> } {
  const file = api.file(mid);
  const { read } = lineIndex(file);
  const [of, rels] = [new Map<number, number[]>(), new Map<number, number[]>()];
  for (const relation of file.ofType(type)) {
    const from = read.r(relation, relating);
    if (from === undefined) continue;
    of.set(from, [...(of.get(from) ?? []), ...read.refs(read.a(relation, related))]);
    rels.set(from, [...(rels.get(from) ?? []), relation]);
  }
  return { of, rels };
}

export function readPlanIfc(api: IfcAPI, mid: number): FilePlan {
  const file = api.file(mid);
  const { read } = lineIndex(file);
  const tasks = readTasks(api, mid, read);
  const unit = file.ofType('IFCMONETARYUNIT')[0];
  const currency = read.str(read.a(unit, 'Currency')) ?? read.enm(read.a(unit, 'Currency')) ?? '';
  return { hasSchedule: tasks.length > 0, tasks, items: readCosts(api, mid, read), currency: /^[A-Z]{3}$/.test(currency) ? currency : '' };
}

// Tasks

function readTasks(api: IfcAPI, mid: number, read: GeoCtx): Task[] {
  const file = api.file(mid);
  const lines = file.ofType('IFCTASK');
  if (!lines.length) return [];
  const text = (id: number, name: string) => read.str(read.a(id, name)) ?? '';
  const parents = new Map<number, number>();
  for (const type of ['IFCRELNESTS', 'IFCRELAGGREGATES']) {
    for (const [parent, children] of relMap(api, mid, type, 'RelatingObject').of) {
      if (file.type(parent) === 'IFCTASK') for (const child of children) if (file.type(child) === 'IFCTASK') parents.set(child, parent);
    }
  }
  const heads = new Set(parents.values());
  const built = new Map<number, number[]>(); // task to what it builds
  const note = (task: number, product: number) => built.set(task, [...(built.get(task) ?? []), product]);
  for (const [product, related] of relMap(api, mid, 'IFCRELASSIGNSTOPRODUCT', 'RelatingProduct').of) for (const task of related) note(task, product);
  const needs = new Map<number, Need[]>();
  for (const relation of file.ofType('IFCRELASSIGNSTOPROCESS')) {
    const task = read.r(relation, 'RelatingProcess');
    if (task === undefined) continue;
    const n = read.n(read.r(relation, 'QuantityInProcess'), 'ValueComponent') ?? 1;
    for (const related of read.refs(read.a(relation, 'RelatedObjects'))) {
      if (!read.is(related, 'IFCRESOURCE')) note(task, related);
      else if (text(related, 'Name')) needs.set(task, [...(needs.get(task) ?? []), { name: text(related, 'Name'), n: Math.max(1, Math.round(n)) }]);
    }
  }

  const controls = new Map<number, number>(); // IFC2X3: task to its times
  for (const relation of file.ofType('IFCRELASSIGNSTASKS')) {
    const time = read.r(relation, 'TimeForTask');
    if (time !== undefined) for (const task of read.refs(read.a(relation, 'RelatedObjects'))) controls.set(task, time);
  }
  const given = new Map<string, number>();
  for (const id of lines) {
    const number = text(id, 'Identification') || text(id, 'TaskId');
    given.set(number, (given.get(number) ?? 0) + 1);
  }
  const uids = new Map(lines.map((id, at) => {
    const number = text(id, 'Identification') || text(id, 'TaskId');
    return [id, /^[^\s:|;]+$/.test(number) && given.get(number) === 1 ? number : `T${at + 1}`];
  }));

  const found = new Map<number, Task>();
  for (const id of lines) {
    // a heading's days are those of its tasks
    if (heads.has(id)) continue;
    const span = daysOf(read, read.r(id, 'TaskTime') ?? controls.get(id));
    if (!span) continue;
    const above: string[] = [];
    // the highest heading is the stage, the nearest the package, unless a heading says what it is
    for (let at = parents.get(id), depth = 0; at !== undefined && depth < 20; at = parents.get(at), depth++) {
      above.unshift(text(at, 'Name'));
      if (text(at, 'ObjectType') === OWN_PACKAGE && !parents.has(at)) above.unshift('');
    }
    const rows = (built.get(id) ?? []).flatMap((product) => {
      if (read.is(product, 'IFCSPATIALSTRUCTUREELEMENT')) return text(product, 'Name') ? [{ field: 'Storey', value: text(product, 'Name') }] : [];
      const guid = text(product, 'GlobalId');
      return guid ? [{ field: 'GlobalId', value: guid }] : [];
    });
    const [stage = '', ...packages] = above;
    found.set(id, newTask({ uid: uids.get(id)!, name: text(id, 'Name') || text(id, 'LongDescription') || uids.get(id)!, ...span, stage, package: packages.at(-1) ?? '', needs: needs.get(id) ?? [], rows }));
  }
  for (const relation of file.ofType('IFCRELSEQUENCE')) {
    const [from, to] = [read.r(relation, 'RelatingProcess'), read.r(relation, 'RelatedProcess')];
    const task = found.get(to ?? -1);
    if (from === undefined || !task || !found.has(from)) continue;
    const [, first = 'F', second = 'S'] = /^(START|FINISH)_(START|FINISH)$/.exec(read.enm(read.a(relation, 'SequenceType')) ?? '')?.map((word) => word[0]) ?? [];
    const lag = lagOf(read, read.a(relation, 'TimeLag'));
    task.preds.push({ uid: uids.get(from)!, type: `${first}${second}` as LinkType, lag });
  }
  return [...found.values()];
}

const KINDS = ['Schedule', 'Early', 'Actual', 'Late'];

/// The days that a task's times state; some files give the early or actual ones alone.
function daysOf(read: GeoCtx, time: number | undefined): { start: Day; finish: Day } | null {
  if (time === undefined) return null;
  for (const kind of KINDS) {
    const start = dayOf(read, read.a(time, `${kind}Start`));
    const finish = dayOf(read, read.a(time, `${kind}Finish`));
    if (start === undefined && finish === undefined) continue;
    const length = durationOf(read.str(read.a(time, 'ScheduleDuration')) ?? '') ?? 1;
    const from = start ?? finish! - Math.max(0, length - 1);
    return { start: from, finish: Math.max(from, finish ?? from + Math.max(0, length - 1)) };
  }
  return null;
}

/// A date as text, or as the lines that IFC2X3 makes of one.
function dayOf(read: GeoCtx, value: Value): Day | undefined {
  const text = read.str(value);
  if (text) return parseDay(text.slice(0, 10));
  const id = read.ref(value);
  if (id === undefined) return undefined;
  const date = read.r(id, 'DateComponent') ?? id;
  const [year, month, day] = ['YearComponent', 'MonthComponent', 'DayComponent'].map((name) => read.n(date, name) ?? 0);
  return parseDay([String(year).padStart(4, '0'), String(month).padStart(2, '0'), String(day).padStart(2, '0')].join('-'));
}

/// Days of a duration such as "P3D", "P2W" or "PT16H" of work.
function durationOf(text: string): number | undefined {
  const found = /^(-)?P(?:(\d+(?:\.\d+)?)Y)?(?:(\d+(?:\.\d+)?)M)?(?:(\d+(?:\.\d+)?)W)?(?:(\d+(?:\.\d+)?)D)?(?:T(?:(\d+(?:\.\d+)?)H)?.*)?$/.exec(text);
  if (!found) return undefined;
  const [years, months, weeks, days, hours] = found.slice(2).map((part) => Number(part ?? 0));
  return (found[1] ? -1 : 1) * Math.ceil(years * 365 + months * 30 + weeks * 7 + days + hours / 8);
}

function lagOf(read: GeoCtx, value: Value): number {
  const seconds = read.num(value); // IFC2X3
  if (seconds !== undefined) return Math.round(seconds / 86_400);
  const id = read.ref(value);
  return id === undefined ? 0 : (durationOf(read.str(read.a(id, 'LagValue')) ?? '') ?? 0);
}

// Costs

const DEEPEST = 8;

function readCosts(api: IfcAPI, mid: number, read: GeoCtx): FixedPrice[] {
  const file = api.file(mid);
  const lines = file.ofType('IFCCOSTITEM');
  if (!lines.length) return [];
  const nested = relMap(api, mid, 'IFCRELNESTS', 'RelatingObject').of;
  const assigned = relMap(api, mid, 'IFCRELASSIGNSTOCONTROL', 'RelatingControl').of;
  const values = new Map<number, number[]>(); // IFC2X3: what values a cost item has
  for (const [value, related] of relMap(api, mid, 'IFCRELASSOCIATESAPPLIEDVALUE', 'RelatingAppliedValue').of) for (const item of related) values.set(item, [...(values.get(item) ?? []), value]);
  return lines.flatMap((id): FixedPrice[] => {
    // a chapter's amount is that of its items
    if (nested.get(id)?.some((child) => file.type(child) === 'IFCCOSTITEM') || read.str(read.a(id, 'ObjectType')) === OWN_ITEM) return [];
    const own = [...read.refs(read.a(id, 'CostValues')), ...(values.get(id) ?? [])].map((value) => amountOf(read, file, value));
    if (!own.length || own.some((amount) => amount === undefined)) return [];
    // with quantities, the values are those of one unit
    const quantities = read.refs(read.a(id, 'CostQuantities')).map((each) => QUANTITIES.map((name) => read.n(each, name)).find((value) => value !== undefined) ?? 0);
    const amount = own.reduce<number>((sum, value) => sum + value!, 0) * (quantities.length ? quantities.reduce((sum, value) => sum + value, 0) : 1);
    const products = (assigned.get(id) ?? []).filter((each) => read.is(each, 'IFCPRODUCT'));
    const guids = products.map((each) => read.str(read.a(each, 'GlobalId')) ?? '').filter(Boolean);
    return Number.isFinite(amount) ? [{ id: read.str(read.a(id, 'GlobalId')) ?? String(id), name: read.str(read.a(id, 'Name')) ?? '', amount, guids }] : [];
  });
}
const QUANTITIES = ['LengthValue', 'AreaValue', 'VolumeValue', 'CountValue', 'WeightValue', 'TimeValue', 'NumberValue'];

/// The amount that a cost value states or that its components make up; nothing when it can't be worked out.
export function amountOf(read: GeoCtx, file: IfcFile, value: number | undefined, depth = 0): number | undefined {
  if (value === undefined || depth > DEEPEST) return undefined;
  const applied = read.a(value, 'AppliedValue');
  const stated = read.num(applied) ?? read.n(read.ref(applied), 'ValueComponent');
  if (stated !== undefined) return stated;
  const relation = file.ofType('IFCAPPLIEDVALUERELATIONSHIP').find((each) => read.r(each, 'ComponentOfTotal') === value);
  const components = read.refs(read.a(relation ?? value, 'Components'));
  const amounts = components.map((each) => amountOf(read, file, each, depth + 1));
  if (!amounts.length || amounts.some((amount) => amount === undefined)) return undefined;
  const operator = read.enm(read.a(relation ?? value, 'ArithmeticOperator'));
  const total = (amounts as number[]).reduce((a, b) => (operator === 'MULTIPLY' ? a * b : operator === 'SUBTRACT' ? a - b : operator === 'DIVIDE' ? a / b : a + b));
  return Number.isFinite(total) ? total : undefined;
}
