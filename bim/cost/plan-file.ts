/// The cost plan as IFC: a copy of the model that carries its tasks, its priced items and the project's cost settings.
/// Opened again, it comes to the same totals. The open model itself is never touched.

import type { EngineModule } from '../write/line-writer';
import type { IfcAPI } from '../ifc/api';
import type { MatchedTask } from '../planning/matching';
import { OWN_ITEM } from '../planning/plan-ifc';
import { rooted, writeSchedule } from '../planning/write-plan';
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

const OLD = ['IFCCOSTITEM', 'IFCCOSTSCHEDULE'];

export function writePlan(w: ModelWriter, { result, tasks, rows, guidOf, currency, now = new Date() }: CostPlan): { costItems: number; tasks: number } {
  // a plan that the file had already is this one, or an older one
  w.dropProduct(OLD.flatMap((type) => w.index.ofType(type)));
  writeSchedule(w, tasks.map((task) => ({ ...task, guids: task.keys.map(guidOf) })), now);
  const control = (id: number, members: readonly number[]) => members.length && rooted(w, 'IFCRELASSIGNSTOCONTROL', null, { RelatedObjects: members.map((each) => w.H(each)), RelatingControl: w.H(id) });

  // costs: like elements with one amount each are one item, whose amount parts evenly again
  const value = (amount: number, name: string) => w.makeNamed('IFCCOSTVALUE', { Name: w.L(name), AppliedValue: w.T('IFCMONETARYMEASURE', amount / 100), CostType: w.L(name) });
  const item = (name: string, amount: number, guids: readonly string[], kind: string | null = null) => {
    const worth = value(amount, 'Total');
    const id = rooted(w, 'IFCCOSTITEM', name, { ObjectType: w.L(kind), CostValues: [w.H(worth)] });
    if (!w.v4) rooted(w, 'IFCRELASSOCIATESAPPLIEDVALUE', null, { RelatedObjects: [w.H(id)], RelatingAppliedValue: w.H(worth) });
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
    control(rooted(w, 'IFCCOSTSCHEDULE', 'Cost plan', w.v4 ? { SubmittedOn: w.T('IFCDATETIME', now.toISOString().slice(0, 19)), PredefinedType: w.E('COSTPLAN') } : { ID: w.T('IFCIDENTIFIER', 'cost-plan'), PredefinedType: w.E('COSTPLAN') }), items);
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
