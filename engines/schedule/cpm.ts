/// The critical path method: the earliest and latest days of each task by its links, and what it can slip.

import { isNumbers, problem, type Link, type LinkType, type Problem, type Task } from './common';

export interface Timing {
  ES: number;
  EF: number;
  LS: number;
  LF: number;
  float: number; // days it can slip without moving the finish
  free: number; // days it can slip without moving any other task
  critical: boolean;
}

export interface CriticalPath {
  ok: boolean;
  problems: Problem[];
  finish: number;
  tasks: Record<string, Timing>;
}

/// Longer plans than this are typing mistakes, and would only cost memory.
const MOST_DAYS = 100_000;

/// The tasks as the passes need them: in an order in which predecessors come first, links by position.
export interface Network {
  tasks: Task[];
  before: { from: number; type: LinkType; lag: number }[][]; // the links into each task
}

export function cpm(tasks: readonly Task[]): CriticalPath {
  const { network, problems } = normalise(tasks);
  if (!network) return { ok: false, problems, finish: 0, tasks: {} };
  const { finish, timings } = passes(network, network.tasks.map(({ dur }) => dur));
  return { ok: true, problems, finish, tasks: Object.fromEntries(network.tasks.map(({ id }, i) => [id, timings[i]])) };
}

/// Checks a list of tasks, whose form may be anything, and puts it in order; null with the reasons when it can't be.
export function normalise(tasks: unknown): { network: Network | null; problems: Problem[] } {
  const problems: Problem[] = [];
  const report = (code: string, text: string, id?: string) =>
    void problems.push(problem(code, 'error', text, id === undefined ? [] : [{ id, kind: 'task' }]));
  if (!Array.isArray(tasks)) {
    report('tasks', 'The schedule needs a list of tasks.');
    return { network: null, problems };
  }
  const byId = new Map<string, Task>();
  tasks.forEach((task: Partial<Task> | null, i) => {
    if (typeof task?.id !== 'string' || !task.id) report('id', `Task ${i + 1} has no id.`);
    else if (byId.has(task.id)) report('duplicate', `Two tasks have the id "${task.id}".`, task.id);
    else {
      byId.set(task.id, task as Task);
      if (!isDays(task.dur) || task.dur < 0) report('duration', `"${task.id}" needs a duration in whole working days.`, task.id);
      if (task.res !== undefined && !isNumbers(task.res)) report('resources', `"${task.id}" needs a number for each of its resources.`, task.id);
      if (task.cost !== undefined && !Number.isFinite(task.cost)) report('cost', `The cost of "${task.id}" is no number.`, task.id);
    }
  });
  const links = new Map<string, Required<Link>[]>();
  for (const [id, { deps }] of byId) {
    const list = (Array.isArray(deps) ? deps : []).map((dep) => ({ type: 'FS' as const, lag: 0, ...(typeof dep === 'string' ? { id: dep } : (dep ?? { id: '' })) }));
    links.set(id, list);
    for (const link of list) {
      if (!byId.has(link.id)) report('predecessor', `"${id}" waits for "${link.id}", which there is not.`, id);
      else if (!['FS', 'SS', 'FF', 'SF'].includes(link.type) || !isDays(link.lag)) {
        report('link', `"${id}" needs a link to "${link.id}" of type FS, SS, FF or SF, with a lag in whole days.`, id);
      }
    }
  }
  if (problems.length) return { network: null, problems };

  const { order, cycle } = topo([...byId.keys()], [...links].flatMap(([to, list]) => list.map(({ id }) => ({ from: id, to }))));
  if (cycle.length) {
    problems.push(problem('cycle', 'error', `These tasks wait for each other: ${cycle.join(', ')}.`, cycle.map((id) => ({ id, kind: 'task' }))));
    return { network: null, problems };
  }
  const at = new Map(order.map((id, i) => [id, i]));
  const before = order.map((id) => links.get(id)!.map((link) => ({ from: at.get(link.id)!, type: link.type, lag: link.lag })));
  return { network: { tasks: order.map((id) => byId.get(id)!), before }, problems };
}

const isDays = (value: unknown): value is number => Number.isInteger(value) && Math.abs(value as number) <= MOST_DAYS;

/// The ids in an order in which every link runs forward, first come first served, and those caught in a circle
/// or behind one.
export function topo(ids: readonly string[], rels: readonly { from: string; to: string }[]): { order: string[]; cycle: string[] } {
  const waits = new Map(ids.map((id) => [id, 0]));
  const next = new Map<string, string[]>(ids.map((id) => [id, []]));
  for (const { from, to } of rels) {
    if (!waits.has(from) || !waits.has(to)) continue;
    waits.set(to, waits.get(to)! + 1);
    next.get(from)!.push(to);
  }
  const order = ids.filter((id) => waits.get(id) === 0);
  for (const id of order) {
    for (const to of next.get(id)!) {
      waits.set(to, waits.get(to)! - 1);
      if (waits.get(to) === 0) order.push(to);
    }
  }
  const taken = new Set(order);
  return { order, cycle: ids.filter((id) => !taken.has(id)) };
}

/// Earliest days forward, latest days backward, for durations that need not be the tasks' own.
export function passes({ before }: Network, durs: readonly number[]): { finish: number; timings: Timing[] } {
  const early = earliest({ before }, durs);
  const finish = early.reduce((latest, start, i) => Math.max(latest, start + durs[i]), 0);
  const late = durs.map((dur) => finish - dur);
  const free = early.map((start, i) => finish - start - durs[i]);
  for (let i = before.length - 1; i >= 0; i--) {
    for (const { from, type, lag } of before[i]) {
      // the link holds start(i) ≥ start(from) + distance
      const distance = lag + (type[0] === 'F' ? durs[from] : 0) - (type[1] === 'F' ? durs[i] : 0);
      late[from] = Math.min(late[from], late[i] - distance);
      free[from] = Math.min(free[from], early[i] - early[from] - distance);
    }
  }
  const timings = early.map((ES, i) => {
    const float = late[i] - ES;
    return { ES, EF: ES + durs[i], LS: late[i], LF: late[i] + durs[i], float, free: free[i], critical: float <= 1e-9 };
  });
  return { finish, timings };
}

export function earliest({ before }: Pick<Network, 'before'>, durs: readonly number[]): number[] {
  const early: number[] = [];
  before.forEach((links, i) => {
    early[i] = links.reduce((start, link) => Math.max(start, earliestBy(link, early[link.from], durs, i)), 0);
  });
  return early;
}

/// The first day on which one link lets a task start.
export function earliestBy({ from, type, lag }: Network['before'][number][number], start: number, durs: readonly number[], i: number): number {
  return start + lag + (type[0] === 'F' ? durs[from] : 0) - (type[1] === 'F' ? durs[i] : 0);
}

/// No plan within these limits can finish sooner: the critical path, or the work of the scarcest resource.
export function lowerBound(tasks: readonly Task[], limits: Readonly<Record<string, number>> = {}): number {
  const { ok, finish } = cpm(tasks);
  if (!ok) return 0;
  const work = (resource: string) => tasks.reduce((sum, { dur, res }) => sum + dur * (res?.[resource] ?? 0), 0);
  return Math.max(finish, ...Object.entries(limits).map(([resource, limit]) => (limit > 0 ? Math.ceil(work(resource) / limit) : 0)));
}
