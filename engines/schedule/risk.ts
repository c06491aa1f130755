/// How sure a finish is: the plan worked out many times with durations drawn from each task's range.

import { method, problem, type Method, type Problem, type Task } from './common';
import { normalise, passes } from './cpm';
import { Stream } from './shared/stream';

export interface ScheduleRisk {
  ok: boolean;
  n: number;
  mean: number; // of the finish, in working days
  sd: number;
  p10: number; // finishes within so many days in 10 % of the runs
  p50: number;
  p80: number;
  p90: number;
  critical: Record<string, number>; // by task: the share of runs in which it was critical
  problems: Problem[];
  method: Method;
}

const MOST_RUNS = 100_000;

export function simulateRisk(tasks: readonly Task[], { n = 1000, seed = 1 }: { n?: number; seed?: number } = {}): ScheduleRisk {
  const statement = method('Schedule risk', 'Monte Carlo over the critical path, triangular durations', [
    'Durations vary independently of each other.',
    'Tasks without a range take their planned duration in every run.',
  ]);
  const { network, problems } = normalise(tasks);
  // NaN and 0 become one run, and larger counts stop at the maximum, so the divisions by `runs`
  // are never by zero.
  const runs = Math.min(Math.max(Math.round(n) || 0, 1), MOST_RUNS);
  // Holds the same array as `problems`, so range errors pushed later show up in it too.
  const none = { ok: false, n: 0, mean: 0, sd: 0, p10: 0, p50: 0, p80: 0, p90: 0, critical: {}, problems, method: statement };
  if (!network) return none;
  for (const { id, dur, range } of network.tasks) {
    if (range && !(range.min >= 0 && range.min <= dur && dur <= range.max && Number.isFinite(range.max))) {
      problems.push(problem('range', 'error', `The range of "${id}" must hold its planned duration of ${dur} days.`, [{ id, kind: 'task' }]));
    }
  }
  if (problems.length) return none;
  if (!network.tasks.some(({ range }) => range)) {
    // Pushed after the check for errors, so this warning doesn't stop the simulation.
    problems.push(problem('no-range', 'warning', 'No task has a range, so every run finishes on the same day.'));
  }

  // Each task draws from a stream of its own, made from the seed and its id rather than its place
  // in the list.
  const streams = network.tasks.map(({ id }) => new Stream(seed, id));
  const counts = network.tasks.map(() => 0);
  const finishes = new Float64Array(runs);
  for (let run = 0; run < runs; run++) {
    const { finish, timings } = passes(network, network.tasks.map((task, i) => drawn(task, streams[i])));
    finishes[run] = finish;
    // Parallel critical paths all count in the same run, so the shares can add up to more than 1.
    timings.forEach(({ critical }, i) => void (counts[i] += critical ? 1 : 0));
  }
  // A typed array sorts by number without a comparison function; the percentiles below rely on
  // this order.
  finishes.sort();
  const mean = finishes.reduce((sum, value) => sum + value, 0) / runs;
  const squares = finishes.reduce((sum, value) => sum + (value - mean) ** 2, 0);
  // The smallest finish that at least this share of the runs keeps to. For 1000 runs, 0.1 picks
  // index 99, the hundredth smallest.
  const within = (share: number) => finishes[Math.min(runs - 1, Math.ceil(share * runs) - 1)] ?? 0;
  return {
    ok: true, n: runs, mean, sd: runs > 1 ? Math.sqrt(squares / (runs - 1)) : 0,
    p10: within(0.1), p50: within(0.5), p80: within(0.8), p90: within(0.9),
    critical: Object.fromEntries(network.tasks.map(({ id }, i) => [id, counts[i] / runs])),
    problems, method: statement,
  };
}

function drawn({ dur, range }: Task, stream: Stream): number {
  if (!range || range.max === range.min) return dur;
  const { min, max } = range;
  // Inverts the triangular distribution, whose rising side holds (dur − min) / (max − min) of the
  // probability. With min 8, dur 10 and max 18, a draw of 0.1 gives u = 1 and 8 + √2 ≈ 9.41; a
  // draw of 0.5 gives u = 5 and 18 − √40 ≈ 11.68.
  const u = stream.next() * (max - min);
  return u < dur - min ? min + Math.sqrt(u * (dur - min)) : max - Math.sqrt((max - min - u) * (max - dur));
}
