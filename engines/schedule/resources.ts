/// Who is needed when, where that is more than there is, and a plan that keeps to the limits.

import { method, problem, type Method, type Problem, type Starts, type Task } from './common';
import { cpm, earliestBy, normalise } from './cpm';

/// Units needed of each resource on each day before the horizon.
export function usage(tasks: readonly Task[], starts: Starts, horizon: number): Record<string, number[]> {
  const needs: Record<string, number[]> = {};
  for (const { id, res = {} } of tasks) {
    const start = starts[id];
    if (!start) continue;
    for (const [resource, units] of Object.entries(res)) {
      const days = (needs[resource] ??= Array.from({ length: horizon }, () => 0));
      // Days at or past the horizon are dropped instead of lengthening the array. A task with no
      // duration adds nothing, because its ES equals its EF.
      for (let day = start.ES; day < Math.min(start.EF, horizon); day++) days[day] += units;
    }
  }
  return needs;
}

/// One warning for each run of days on which a resource is needed more than its limit.
export function overallocations(tasks: readonly Task[], starts: Starts, limits: Readonly<Record<string, number>>): Problem[] {
  const problems: Problem[] = [];
  const horizon = Object.values(starts).reduce((latest, { EF }) => Math.max(latest, EF), 0);
  for (const [resource, days] of Object.entries(usage(tasks, starts, horizon))) {
    const limit = limits[resource];
    // A resource that is used but has no limit counts as unlimited.
    if (typeof limit !== 'number') continue;
    for (let from = 0; from < horizon; from++) {
      if (days[from] <= limit) continue;
      let [to, peak] = [from, 0];
      // `to` ends on the first day back within the limit, so it is exclusive. Crew loads of 2, 2,
      // 2, 2, 3, 3 against a limit of 2 give `from` 4, `to` 6 and a peak of 3.
      for (; to < horizon && days[to] > limit; to++) peak = Math.max(peak, days[to]);
      const text = `${resource} is needed ${peak} at once from day ${from} to day ${to}, the limit is ${limit}.`;
      problems.push(problem('overallocated', 'warning', text, [{ id: resource, kind: 'resource' }], { found: peak, req: limit, from, to }));
      // Day `to` is either within the limit or past the end, so the loop's own step can skip it.
      from = to;
    }
  }
  return problems;
}

export interface Levelled {
  ok: boolean;
  finish: number;
  tasks: Record<string, { ES: number; EF: number; delay: number }>; // `delay` against the critical path's plan
  problems: Problem[];
  method: Method;
}

/// A plan within the limits: each task starts as soon as its links and resources let it.
export function level(tasks: readonly Task[], limits: Readonly<Record<string, number>>): Levelled {
  const statement = method('Resource levelling', 'Serial schedule generation, least latest start first', [
    'Tasks are not split.',
    'The finish is good, not proven to be the earliest.',
  ]);
  const path = cpm(tasks);
  const { network } = normalise(tasks);
  // The problems array is shared with `path`, so the reasons pushed below join those of the
  // critical path check.
  const result: Levelled = { ok: false, finish: 0, tasks: {}, problems: path.problems, method: statement };
  if (!network) return result;
  for (const { id, res = {}, dur } of network.tasks) {
    for (const [resource, units] of Object.entries(res)) {
      // A missing limit makes the comparison false and so lets the task through. This check also
      // guarantees that the search for a start day below ends: a task that passes fits on days
      // nobody else uses.
      if (dur === 0 || !(units > limits[resource])) continue;
      const text = `"${id}" needs ${units} of ${resource} at once, the limit is ${limits[resource]}.`;
      result.problems.push(problem('over-limit', 'error', text, [{ id, kind: 'task' }], { found: units, req: limits[resource] }));
    }
  }
  if (result.problems.length) return result;

  const durs = network.tasks.map(({ dur }) => dur);
  const starts: number[] = [];
  const needs = new Map<string, number[]>(); // by resource, per day
  // Tests the whole stretch of days at once, since tasks are not split. A resource nobody has
  // booked yet needs no test, as the check above covers the task's own units.
  const fits = ({ res = {}, dur }: Task, start: number) =>
    Object.entries(res).every(([resource, units]) => {
      const days = needs.get(resource);
      for (let day = start; days && day < start + dur; day++) if ((days[day] ?? 0) + units > limits[resource]) return false;
      return true;
    });
  const open = new Set(network.tasks.keys());
  while (open.size) {
    let next = -1;
    for (const i of open) {
      if (network.before[i].some(({ from }) => open.has(from))) continue;
      // Least LS goes first; on a tie the strict comparison keeps the task that comes earlier in
      // the network. With `crew` limited to 2, b and c both have LS 4, so b takes days 4 and 5 and
      // c moves to day 6.
      if (next < 0 || path.tasks[network.tasks[i].id].LS < path.tasks[network.tasks[next].id].LS) next = i;
    }
    open.delete(next);
    const task = network.tasks[next];
    // The links count from the levelled starts of the predecessors, not from their ES, so a delay
    // passes on to the tasks behind. Waiting for all predecessors to be placed ensures these
    // starts exist.
    let start = network.before[next].reduce((day, link) => Math.max(day, earliestBy(link, starts[link.from], durs, next)), 0);
    while (!fits(task, start)) start++;
    starts[next] = start;
    for (const [resource, units] of Object.entries(task.res ?? {})) {
      // Booking beyond the array's end leaves holes, which is why both reads fall back to 0.
      const days = needs.get(resource) ?? [];
      needs.set(resource, days);
      for (let day = start; day < start + task.dur; day++) days[day] = (days[day] ?? 0) + units;
    }
    result.finish = Math.max(result.finish, start + task.dur);
    result.tasks[task.id] = { ES: start, EF: start + task.dur, delay: start - path.tasks[task.id].ES };
  }
  return { ...result, ok: true };
}
