/// One run of a model from time 0 to its end, and several runs for an interval around each measure. A run makes
/// fresh nodes and random streams, so one model and one seed always give one result.

import { Fleet, Transport, type FleetReport, type TransportReport } from './agv';
import { checkModel } from './check';
import { Events } from './events';
import { Burst, Delay, Junction, Sink, Source, type BurstReport, type DelayReport, type JunctionReport, type SinkReport, type SourceReport } from './flow';
import type { Model, NodeSpec } from './model';
import { Entity, Node, type Run } from './node';
import { problem, type Problem } from './problem';
import { tQuantile } from './stats';
import { Conveyor, Queue, Resource, Server, type ConveyorReport, type QueueReport, type ResourceReport, type ServerReport } from './work';

export type NodeReport =
  | SourceReport | BurstReport | JunctionReport | DelayReport | SinkReport
  | QueueReport | ServerReport | ResourceReport | ConveyorReport | FleetReport | TransportReport;

/**
 * The end is inclusive: an event at exactly `until` still runs. One at exactly `warmup` runs after
 * the reset and so counts in the statistics.
 */
export interface RunOptions {
  until: number;
  warmup?: number; // statistics start here
  seed?: number;
}

export interface RunResult {
  until: number;
  warmup: number;
  seed: number;
  /**
   * Counts the whole run, warm-up included.
   */
  events: number;
  inSystem: number; // entities inside the network at the end
  nodes: Record<string, NodeReport>;
  /**
   * Those met while running; `Simulated.problems` also holds what the check of the model found.
   */
  problems: Problem[];
}

/**
 * `ok` is true exactly when `result` is not null.
 */
export interface Simulated {
  ok: boolean;
  result: RunResult | null;
  problems: Problem[];
}

export function simulate(model: Model, options: Partial<RunOptions> = {}): Simulated {
  const { until, warmup = 0, seed = 1 } = options;
  const problems = checkModel(model);
  // A function, so that the answer is built after a problem has been pushed.
  const refused = () => ({ ok: false, result: null, problems });
  // Lesser problems do not stop the run; they are handed back with its result.
  if (problems.some(({ severity }) => severity === 'error')) return refused();
  if (typeof until !== 'number' || !(until > 0 && until < Infinity)) {
    problems.push(problem('until', 'error', 'The run needs an end time > 0.'));
    return refused();
  }
  // Written as a negation so that NaN is refused as well.
  if (!(warmup < until)) {
    problems.push(problem('warmup', 'error', 'The warm-up must be shorter than the run.'));
    return refused();
  }
  const run = new Simulation(model, seed);
  const finished = run.to(until, warmup);
  const all = [...problems, ...run.problems];
  return finished ? { ok: true, result: run.result(until, warmup), problems: all } : { ok: false, result: null, problems: all };
}

/// More events than this at one instant mean that time stands still.
const STANDSTILL = 2_000_000;

/**
 * Clock, event list and directory of nodes in one. Nodes get it as their `Run`: they schedule work
 * through `at` and find each other by name in `nodes`.
 */
class Simulation implements Run {
  t = 0;
  /**
   * `entity` raises it and nothing in this class lowers it, so whatever takes an entity out must
   * do so.
   */
  inSystem = 0;
  readonly seed: number;
  readonly nodes: ReadonlyMap<string, Node>;
  readonly problems: Problem[] = [];
  /**
   * Kept out of `nodes`, so it is not started, reset or reported with them.
   */
  readonly nowhere: Node;
  #events = new Events();
  #count = 0;

  constructor(model: Model, seed: number) {
    this.seed = seed;
    // Constructors get `this` before the map is assigned, so a node may look up others only from
    // `start` on.
    this.nodes = new Map(model.nodes.map((spec) => [spec.name, makeNode(this, spec)]));
    this.nowhere = new Sink(this, { type: 'sink', name: '' });
  }

  /**
   * `dt` counts from now: at time 3, a `dt` of 2 means 5. With 0 the function runs at the same
   * instant, but after the present event has returned.
   */
  at(dt: number, fn: () => void): void {
    this.#events.push(this.t + dt, fn);
  }

  entity(spec: { name: string; kind?: string; attrs?: Record<string, unknown> }): Entity {
    this.inSystem++;
    return new Entity(this.t, spec.kind ?? spec.name, spec.attrs ?? {});
  }

  /// Whether the run came to its end.
  to(until: number, warmup: number): boolean {
    // Needs all nodes to exist, as a start may already send work on to others.
    for (const node of this.nodes.values()) node.start();
    if (warmup > 0) {
      // Leaves events at `warmup` itself in the list for the second stretch.
      if (!this.#advance((t) => t < warmup)) return false;
      // The last event may lie earlier; the clock must match the time at which the statistics
      // restart.
      this.t = warmup;
      for (const node of this.nodes.values()) node.resetStats(warmup);
    }
    const finished = this.#advance((t) => t <= until);
    this.t = until;
    return finished;
  }

  /**
   * Runs events in turn while `due` accepts their time. It looks before it takes, so the first one
   * not due stays for the next call, and it looks anew each time because an event may add earlier
   * ones.
   */
  #advance(due: (t: number) => boolean): boolean {
    const events = this.#events;
    let sameTime = 0;
    for (let next = events.peek(); next && due(next.t); next = events.peek()) {
      events.pop();
      // Events at 5, 5, 5 and 6 after a clock of 4 give 0, 1, 2 and 0: only a step forward in time
      // clears the count.
      sameTime = next.t > this.t ? 0 : sameTime + 1;
      if (sameTime > STANDSTILL) {
        this.problems.push(problem('standstill', 'error', `The run does not get past time ${this.t}: entities go round without taking any time.`));
        return false;
      }
      // Must come before the event runs, since `at` adds to this time.
      this.t = next.t;
      this.#count++;
      next.run();
    }
    return true;
  }

  result(until: number, warmup: number): RunResult {
    // Passing `until` lets time averages include the stretch since their last change.
    const nodes = [...this.nodes].map(([name, node]) => [name, node.report(until)]);
    const { seed, inSystem, problems } = this;
    return { until, warmup, seed, events: this.#count, inSystem, nodes: Object.fromEntries(nodes), problems };
  }
}

/**
 * There is no default on purpose of the types: a kind of node added to `NodeSpec` without a case
 * here fails strict type checking, as the function could end without a return.
 */
function makeNode(run: Run, spec: NodeSpec): Node {
  switch (spec.type) {
    case 'source':
      return new Source(run, spec);
    case 'burst':
      return new Burst(run, spec);
    case 'junction':
      return new Junction(run, spec);
    case 'delay':
      return new Delay(run, spec);
    case 'queue':
      return new Queue(run, spec);
    case 'server':
      return new Server(run, spec);
    case 'resource':
      return new Resource(run, spec);
    case 'conveyor':
      return new Conveyor(run, spec);
    case 'fleet':
      return new Fleet(run, spec);
    case 'transport':
      return new Transport(run, spec);
    case 'sink':
      return new Sink(run, spec);
  }
}

export interface Estimate {
  mean: number;
  sd: number;
  half: number; // half the width of the 95 % confidence interval
  low: number;
  high: number;
}

export interface Replicated {
  /**
   * 0 when a run failed, else the number asked for.
   */
  runs: number;
  metrics: Record<string, Estimate>;
  results: RunResult[];
  problems: Problem[]; // of the first run, or of the one that failed
}

/// The same model under consecutive seeds, with a 95 % confidence interval for each measure.
export function replicate(
  model: Model,
  options: RunOptions & { runs?: number },
  metrics: Record<string, (result: RunResult) => number>,
): Replicated {
  const { runs = 10, seed = 1 } = options;
  const results: RunResult[] = [];
  let problems: Problem[] = [];
  for (let r = 0; r < runs; r++) {
    // Seed 1 with 8 runs uses 1 to 8. Batches meant to be independent need first seeds at least
    // `runs` apart, or they share runs.
    const run = simulate(model, { ...options, seed: seed + r });
    // One failure discards the runs before it too, so no estimate rests on fewer runs than asked
    // for.
    if (!run.ok || !run.result) return { runs: 0, metrics: {}, results: [], problems: run.problems };
    results.push(run.result);
    if (r === 0) problems = run.problems;
  }
  const estimates = Object.entries(metrics).map(([name, measure]) => [name, estimate(results.map(measure))]);
  return { runs, metrics: Object.fromEntries(estimates), results, problems };
}

/**
 * Values 1, 2 and 3 have mean 2 and sd 1; with 2 degrees of freedom `half` is 4.303 / √3 ≈ 2.48. A
 * single value gives a width of 0, which means an unknown spread, not a precise result.
 */
function estimate(values: readonly number[]): Estimate {
  const n = values.length;
  const mean = values.reduce((sum, value) => sum + value, 0) / n;
  const sd = n > 1 ? Math.sqrt(values.reduce((sum, value) => sum + (value - mean) ** 2, 0) / (n - 1)) : 0;
  const half = n > 1 ? (tQuantile(n - 1) * sd) / Math.sqrt(n) : 0;
  return { mean, sd, half, low: mean - half, high: mean + half };
}
