/// A construction schedule as IFC: tasks under their stages and packages, with their days, the elements that they build
/// and what they wait for. `readPlanIfc` reads it back. IFC2X3 keeps the days in other classes.

import type { LineValue } from '../ifc/types';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { type Day, dayText, today } from './days';
import type { MatchedTask } from './matching';
import { OWN_PACKAGE, OWN_STAGE } from './plan-ifc';
import { resourceLine } from './resources';

/**
 * The classes of a schedule written before. The last one holds the days of tasks in IFC2X3.
 */
const OLD = ['IFCTASK', 'IFCWORKSCHEDULE', 'IFCSCHEDULETIMECONTROL'];

export type BuildingTask = Omit<MatchedTask, 'keys' | 'unmatched'> & { guids: string[] }; // of what it builds

/// What every rooted line begins with.
export const rooted = (w: ModelWriter, type: string, name: string | null, more: Record<string, LineValue> = {}): number =>
  w.makeNamed(type, { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), ...more });

/// Inside a run: takes the place of the schedule that the file had.
export function writeSchedule(w: ModelWriter, tasks: readonly BuildingTask[], now = new Date()): number {
  // Gathered before the drop, since the relations through which these quantities are found may be
  // gone after it.
  const amounts = w.index.ofType('IFCRELASSIGNSTOPROCESS').flatMap((relation) => w.read.r(relation, 'QuantityInProcess') ?? []);
  w.dropProduct(OLD.flatMap((type) => w.index.ofType(type)));
  // A quantity that another line still uses stays.
  for (const amount of amounts) if (!w.index.someUser(amount, () => true)) w.remove(amount);
  // An empty list clears the old schedule and stops here, before the fold below could yield
  // Infinity as a day.
  if (!tasks.length) return 0;
  const refs = (ids: readonly number[]) => ids.map((id) => w.H(id));
  const time = (text: string) => w.T('IFCDATETIME', text);
  const date = (day: Day): LineValue => {
    const [year, month, date] = dayText(day).split('-').map(Number);
    return w.H(w.makeNamed('IFCCALENDARDATE', { DayComponent: date, MonthComponent: month, YearComponent: year }));
  };
  // Earliest start and latest finish, whatever the order of the tasks: days 10 to 14 and 8 to 12
  // give 8 and 14.
  const [first, last] = tasks.reduce(([least, most], { start, finish }) => [Math.min(least, start), Math.max(most, finish)], [Infinity, -Infinity]);
  const schedule = rooted(w, 'IFCWORKSCHEDULE', 'Construction', w.v4
    ? { CreationDate: time(now.toISOString().slice(0, 19)), StartTime: time(`${dayText(first)}T08:00:00`), FinishTime: time(`${dayText(last)}T17:00:00`), PredefinedType: w.E('PLANNED') }
    : { Identifier: w.T('IFCIDENTIFIER', 'plan'), CreationDate: date(today(now.getTime())), StartTime: date(first), FinishTime: date(last), WorkControlType: w.E('PLANNED') });

  let number = 0;
  // Numbers run through heads and tasks alike: the first task under a stage and a package gets 3,
  // after their 1 and 2. `Identification` is the IFC4 name of the attribute and `TaskId` that of
  // IFC2X3, so `makeNamed` has to cope with the one that the schema lacks. `more` comes last,
  // which lets a head clear PredefinedType.
  const task = (name: string, more: Record<string, LineValue>) => {
    const id = w.T('IFCIDENTIFIER', String(++number));
    return rooted(w, 'IFCTASK', name, { Identification: id, TaskId: id, IsMilestone: false, PredefinedType: w.E('CONSTRUCTION'), ...more });
  };
  const heads = new Map<string, { id: number; members: number[] }>();
  const tops: number[] = [];
  // Finds or makes the summary task of a stage or package and returns its live member list, into
  // which the caller pushes. `into` gets the head just once, when it is made.
  const head = (key: string, name: string, kind: string, into: number[]) => {
    let found = heads.get(key);
    if (!found) {
      heads.set(key, (found = { id: task(name, { ObjectType: w.L(kind), PredefinedType: null }), members: [] }));
      into.push(found.id);
    }
    return found.members;
  };
  const ids: number[] = [];
  const made = new Map<string, number>(); // by UID
  const built = new Map<string, number[]>(); // element to its tasks
  for (const { uid, name, start, finish, stage, package: pack, guids } of tasks) {
    const inStage = stage ? head(`s ${stage}`, stage, OWN_STAGE, tops) : tops;
    // The key holds the stage too, so a package "Walls" in two stages becomes two heads. Without a
    // stage the package stands at the top.
    const siblings = pack ? head(`p ${stage}\n${pack}`, pack, OWN_PACKAGE, inStage) : inStage;
    const times = w.v4
      ? w.makeNamed('IFCTASKTIME', { ScheduleStart: time(`${dayText(start)}T08:00:00`), ScheduleFinish: time(`${dayText(finish)}T17:00:00`) })
      : rooted(w, 'IFCSCHEDULETIMECONTROL', name, { ScheduleStart: date(start), ScheduleFinish: date(finish) });
    const id = task(name, w.v4 ? { TaskTime: w.H(times) } : {});
    // IFC2X3 ties each task to the schedule by a relation that also carries its times. In IFC4 the
    // top ones are tied together further down, and the rest hang below them by nesting.
    if (!w.v4) rooted(w, 'IFCRELASSIGNSTASKS', null, { RelatedObjects: [w.H(id)], RelatingControl: w.H(schedule), TimeForTask: w.H(times) });
    siblings.push(id);
    ids.push(id);
    if (uid) made.set(uid, id);
    for (const guid of guids) {
      const own = built.get(guid);
      if (own) own.push(id);
      else built.set(guid, [id]);
    }
  }
  // Has to wait until the loop is over, when the member lists are full. None is empty, as a head
  // is made just before something goes under it.
  for (const { id, members } of heads.values()) rooted(w, 'IFCRELNESTS', null, { RelatingObject: w.H(id), RelatedObjects: refs(members) });
  if (w.v4) rooted(w, 'IFCRELASSIGNSTOCONTROL', null, { RelatedObjects: refs(tops), RelatingControl: w.H(schedule) });
  for (const [guid, own] of built) {
    const product = w.productByGuid(guid);
    // One relation for each element with the tasks that build it. An element that the model no
    // longer has is passed over, while its tasks stay.
    if (product !== null) rooted(w, 'IFCRELASSIGNSTOPRODUCT', null, { RelatedObjects: refs(own), RelatingProduct: w.H(product) });
  }
  let piece: number | undefined = w.index.withText('IFCCONTEXTDEPENDENTUNIT', 'Name', 'piece')[0];
  // Made at the first need, so a schedule without resources adds no unit.
  const pieces = () => (piece ??= w.makeNamed('IFCCONTEXTDEPENDENTUNIT', {
    Dimensions: w.H(w.makeNamed('IFCDIMENSIONALEXPONENTS', Object.fromEntries(['Length', 'Mass', 'Time', 'ElectricCurrent', 'ThermodynamicTemperature', 'AmountOfSubstance', 'LuminousIntensity'].map((each) => [`${each}Exponent`, 0])))),
    UnitType: w.E('USERDEFINED'), Name: w.L('piece'),
  }));
  tasks.forEach(({ needs }, at) => {
    for (const { name, n } of needs) {
      const quantity = w.makeNamed('IFCMEASUREWITHUNIT', { ValueComponent: w.T('IFCCOUNTMEASURE', n), UnitComponent: w.H(pieces()) });
      rooted(w, 'IFCRELASSIGNSTOPROCESS', null, { RelatedObjects: [w.H(resourceLine(w, name))], RelatingProcess: w.H(ids[at]), QuantityInProcess: w.H(quantity) });
    }
  });
  // The first letter is the end of the task waited for, the second that of the waiting one: "SF"
  // becomes START_FINISH.
  const ends: Record<string, string> = { F: 'FINISH', S: 'START' };
  for (const { uid, preds } of tasks) {
    for (const { uid: before, type, lag } of preds) {
      const [from, to] = [made.get(before), made.get(uid)];
      // Both ends need a UID among these tasks, otherwise the link is left out.
      if (from === undefined || to === undefined) continue;
      // A lag of -2 days is -172800 seconds in IFC2X3 and "-P2D" in IFC4, where no lag means no
      // line.
      const wait = !w.v4 ? w.T('IFCTIMEMEASURE', lag * 86_400) : lag ? w.H(w.makeNamed('IFCLAGTIME', { LagValue: w.T('IFCDURATION', `${lag < 0 ? '-' : ''}P${Math.abs(lag)}D`), DurationType: w.E('ELAPSEDTIME') })) : null;
      rooted(w, 'IFCRELSEQUENCE', null, { RelatingProcess: w.H(from), RelatedProcess: w.H(to), TimeLag: wait, SequenceType: w.E(`${ends[type[0]]}_${ends[type[1]]}`) });
    }
  }
  // Heads of stages and packages aren't counted.
  return tasks.length;
}

/// Makes a schedule the project's own.
export const keepSchedule = (tasks: readonly BuildingTask[]) => {
  // Copied when the operation is made, so later changes to the caller's tasks don't reach the run,
  // and a repeated run has the same creation time.
  const [given, now] = [structuredClone(tasks), new Date()];
  return op((w) => {
    writeSchedule(w, given, now);
    return { id: w.index.ofType('IFCPROJECT')[0] ?? null, ids: [] };
  });
};
