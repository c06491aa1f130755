/// The cost plan as IFC: a copy of the model that carries its tasks, its priced items and the project's cost settings.
/// Opened again, it comes to the same totals. The open model itself is never touched.

import type { EngineModule } from '../write/line-writer';
import type { IfcAPI } from '../ifc/api';
import type { LineValue } from '../ifc/types';
import { type Day, dayText } from '../planning/days';
import type { MatchedTask } from '../planning/matching';
import { OWN_ITEM, OWN_PACKAGE, OWN_STAGE } from '../planning/plan-ifc';
import { ModelWriter } from '../write/writer';
import type { CostResult, PricedLine } from './calc';
import type { PriceRow } from './prices';
import { readCostSettings, writeCostSettings } from './settings';
import type { TimeLine } from './time-lines';

export interface CostPlan {
  result: CostResult;
  rows: readonly PriceRow[];
  time: readonly TimeLine[];
  tasks: readonly MatchedTask[];
  guidOf(key: number): string; // of an element key
  currency: string;
  now?: Date;
}

export interface PlanFile {
  bytes: Uint8Array;
  costItems: number;
  tasks: number;
}

/// Writes the plan into a copy made of a model's saved bytes.
export function planFile(engine: EngineModule | null, api: IfcAPI, saved: Uint8Array, plan: CostPlan): PlanFile {
  const mid = api.OpenModel(saved);
  try {
    const w = new ModelWriter(engine, api, mid);
    let counts = { costItems: 0, tasks: 0 };
    w.run(() => {
      counts = writePlan(w, plan);
      // saved versions stay with the model; the copy is one plan
      const versions = readCostSettings(w).versions.length ? [] : undefined;
      writeCostSettings(w, { rows: plan.rows.length ? [...plan.rows] : undefined, time: [...plan.time], profile: plan.result.profile, currency: plan.currency || undefined, versions, baseline: '' });
    });
    return { bytes: api.file(mid).save(), ...counts };
  } finally {
    api.CloseModel(mid);
  }
}

const OLD = ['IFCTASK', 'IFCCOSTITEM', 'IFCCOSTSCHEDULE', 'IFCWORKSCHEDULE', 'IFCSCHEDULETIMECONTROL'];

export function writePlan(w: ModelWriter, { result, tasks, rows, guidOf, currency, now = new Date() }: CostPlan): { costItems: number; tasks: number } {
  // a plan that the file had already is this one, or an older one
  w.dropProduct(OLD.flatMap((type) => w.index.ofType(type)));
  const refs = (ids: readonly number[]) => ids.map((id) => w.H(id));
  const rooted = (type: string, name: string, more: Record<string, LineValue> = {}) => w.makeNamed(type, { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), ...more });
  const nest = (head: number, members: readonly number[]) => members.length && w.makeNamed('IFCRELNESTS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingObject: w.H(head), RelatedObjects: refs(members) });
  const control = (id: number, members: readonly number[]) => members.length && w.makeNamed('IFCRELASSIGNSTOCONTROL', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: refs(members), RelatingControl: w.H(id) });
  const time = (text: string) => w.T('IFCDATETIME', text);
  const date = (day: Day): LineValue => {
    const [year, month, date] = dayText(day).split('-').map(Number);
    return w.H(w.makeNamed('IFCCALENDARDATE', { DayComponent: date, MonthComponent: month, YearComponent: year }));
  };
  const stamp = now.toISOString().slice(0, 19);
  const days = tasks.flatMap(({ start, finish }) => [start, finish]);
  const [first, last] = [Math.min(...days), Math.max(...days)];

  // tasks, under their stages and packages
  let number = 0;
  const task = (name: string, more: Record<string, LineValue>) => {
    const id = w.T('IFCIDENTIFIER', String(++number));
    return rooted('IFCTASK', name, { Identification: id, TaskId: id, IsMilestone: false, PredefinedType: w.E('CONSTRUCTION'), ...more });
  };
  const heads = new Map<string, { id: number; members: number[] }>();
  const tops: number[] = [];
  const head = (key: string, name: string, kind: string, into: number[]) => {
    let found = heads.get(key);
    if (!found) {
      heads.set(key, (found = { id: task(name, { ObjectType: w.L(kind), PredefinedType: null }), members: [] }));
      into.push(found.id);
    }
    return found.members;
  };
  const schedule = tasks.length
    ? rooted('IFCWORKSCHEDULE', 'Construction', w.v4
        ? { CreationDate: time(stamp), StartTime: time(`${dayText(first)}T08:00:00`), FinishTime: time(`${dayText(last)}T17:00:00`), PredefinedType: w.E('PLANNED') }
        : { Identifier: w.T('IFCIDENTIFIER', 'plan'), CreationDate: date(Math.floor(now.getTime() / 86_400_000)), StartTime: date(first), FinishTime: date(last), WorkControlType: w.E('PLANNED') })
    : null;
  const made = new Map<string, number>(); // by UID
  const built = new Map<string, number[]>(); // element to its tasks
  for (const { uid, name, start, finish, stage, package: pack, keys } of tasks) {
    const inStage = stage ? head(`s ${stage}`, stage, OWN_STAGE, tops) : tops;
    const siblings = pack ? head(`p ${stage}\n${pack}`, pack, OWN_PACKAGE, inStage) : inStage;
    const span = { ScheduleStart: `${dayText(start)}T08:00:00`, ScheduleFinish: `${dayText(finish)}T17:00:00` };
    const times = w.v4 ? w.makeNamed('IFCTASKTIME', { ScheduleStart: time(span.ScheduleStart), ScheduleFinish: time(span.ScheduleFinish) }) : rooted('IFCSCHEDULETIMECONTROL', name, { ScheduleStart: date(start), ScheduleFinish: date(finish) });
    const id = task(name, w.v4 ? { TaskTime: w.H(times) } : {});
    if (!w.v4) w.makeNamed('IFCRELASSIGNSTASKS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: [w.H(id)], RelatingControl: w.H(schedule!), TimeForTask: w.H(times) });
    siblings.push(id);
    if (uid) made.set(uid, id);
    for (const key of keys) built.set(guidOf(key), [...(built.get(guidOf(key)) ?? []), id]);
  }
  for (const { id, members } of heads.values()) nest(id, members);
  if (schedule !== null && w.v4) control(schedule, tops);
  for (const [guid, own] of built) {
    const product = w.productByGuid(guid);
    if (product !== null) w.makeNamed('IFCRELASSIGNSTOPRODUCT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: refs(own), RelatingProduct: w.H(product) });
  }
  const sequence = { F: 'FINISH', S: 'START' } as Record<string, string>;
  for (const { uid, preds } of tasks) {
    for (const { uid: before, type, lag } of preds) {
      const [from, to] = [made.get(before), made.get(uid)];
      if (from === undefined || to === undefined) continue;
      const lagTime = () => (w.v4 ? (lag ? w.H(w.makeNamed('IFCLAGTIME', { LagValue: w.T('IFCDURATION', `${lag < 0 ? '-' : ''}P${Math.abs(lag)}D`), DurationType: w.E('ELAPSEDTIME') })) : null) : w.T('IFCTIMEMEASURE', lag * 86_400));
      w.makeNamed('IFCRELSEQUENCE', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingProcess: w.H(from), RelatedProcess: w.H(to), TimeLag: lagTime(), SequenceType: w.E(`${sequence[type[0]]}_${sequence[type[1]]}`) });
    }
  }

  // costs: like elements with one amount each are one item, whose amount parts evenly again
  const value = (amount: number, name: string) => w.makeNamed('IFCCOSTVALUE', { Name: w.L(name), AppliedValue: w.T('IFCMONETARYMEASURE', amount / 100), CostType: w.L(name) });
  const item = (name: string, amount: number, guids: readonly string[], kind: string | null = null) => {
    const worth = value(amount, 'Total');
    const id = rooted('IFCCOSTITEM', name, { ObjectType: w.L(kind), CostValues: [w.H(worth)] });
    if (!w.v4) w.makeNamed('IFCRELASSOCIATESAPPLIEDVALUE', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: [w.H(id)], RelatingAppliedValue: w.H(worth) });
    control(id, guids.flatMap((guid) => w.productByGuid(guid) ?? []));
    return id;
  };
  const names = new Map(rows.map((row) => [row.id, row.name || row.match[0]]));
  const groups = new Map<string, { line: PricedLine; guids: string[] }>();
  for (const line of result.lines) {
    const key = `${line.price}\n${line.label}\n${line.cents}`;
    const group = groups.get(key);
    if (group) group.guids.push(line.guid);
    else groups.set(key, { line, guids: [line.guid] });
  }
  const items = [...groups.values()].map(({ line, guids }) => item([names.get(line.price), line.label].filter(Boolean).join(': ') || line.material, line.cents * guids.length, guids));
  items.push(...result.time.filter(({ cents }) => cents).map(({ name, cents }) => item(name, cents, [], OWN_ITEM)));
  if (items.length) {
    const at = now.toISOString().slice(0, 19);
    control(rooted('IFCCOSTSCHEDULE', 'Cost plan', w.v4 ? { SubmittedOn: time(at), PredefinedType: w.E('COSTPLAN') } : { ID: w.T('IFCIDENTIFIER', 'cost-plan'), PredefinedType: w.E('COSTPLAN') }), items);
  }
  if (currency) stateCurrency(w, currency);
  return { costItems: items.length, tasks: tasks.length };
}

function stateCurrency(w: ModelWriter, currency: string): void {
  const unit = w.v4 ? w.L(currency) : w.E(currency);
  const [known] = w.index.ofType('IFCMONETARYUNIT');
  if (known !== undefined) return w.write({ ...w.touch(known), Currency: unit });
  const assignment = w.read.r(w.index.ofType('IFCPROJECT')[0], 'UnitsInContext');
  if (assignment !== undefined) w.append(assignment, 'Units', w.makeNamed('IFCMONETARYUNIT', { Currency: unit }));
}
