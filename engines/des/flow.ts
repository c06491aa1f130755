/// Nodes that make entities, lead them on and take them out.

import type { BurstSpec, DelaySpec, JunctionSpec, SinkSpec, SourceSpec } from './model';
import { Line, Node, type Entity } from './node';
import { sample } from './random';
import { Tally, TimeAvg, type Level, type TallyReport } from './stats';

export interface SourceReport {
  type: 'source';
  made: number;
  lost: number;
  blocked: 0 | 1; // whether an entity is held back now
}

/**
 * One arrival schedules the next, so a source has at most one pending. While an entity is held
 * back nothing is scheduled, and the arrivals pause until `#release` gets it in.
 */
export class Source extends Node<SourceSpec> {
  #made = 0;
  #lost = 0;
  #total = 0; // for `max`: what was made before the warm-up counts too
  #held: { entity: Entity; target: Node } | null = null;

  override start(): void {
    // The first arrival takes a draw of its own after `start`: with `start` 10 and a fixed
    // `arrival` of 4 the delay is 14.
    this.run.at((this.spec.start ?? 0) + sample(this.spec.arrival, this.rng), this.#arrive);
  }

  #arrive = (): void => {
    const { stop, max, batch, onFull } = this.spec;
    // An arrival exactly at `stop` still counts. Returning here schedules nothing more, which ends
    // the source for good.
    if (this.run.t > (stop ?? Infinity) || this.#total >= (max ?? Infinity)) return;
    for (let i = 0; i < (batch ?? 1); i++) {
      const entity = this.run.entity(this.spec);
      this.#made++;
      this.#total++;
      const target = this.next(entity);
      if (target.canAccept(entity)) {
        target.put(entity);
        continue;
      }
      // A refused entity is not inside the network; `#release` counts it again once it gets in.
      this.run.inSystem--;
      if (onFull === 'block') {
        this.#held = { entity, target };
        target.waiters.add(this.#release);
        return;
      }
      this.#lost++;
    }
    this.#again();
  };

  /**
   * Called from the target's `freed`, which has already taken it out of `waiters`, so it must add
   * itself again if another waiter took the room first. The target chosen at arrival stays; no new
   * route is drawn.
   */
  #release = (): void => {
    if (!this.#held) return;
    const { entity, target } = this.#held;
    if (!target.canAccept(entity)) {
      target.waiters.add(this.#release);
      return;
    }
    this.#held = null;
    this.run.inSystem++;
    // Time spent held back does not count in the sink's cycle time: made at 5, let in at 8 and out
    // at 12 gives 4.
    entity.born = this.run.t;
    target.put(entity);
    this.#again();
  };

  #again(): void {
    this.run.at(sample(this.spec.arrival, this.rng), this.#arrive);
  }

  put(): void {
    throw new Error(`"${this.name}" is a source and takes nothing in.`);
  }

  override resetStats(): void {
    this.#made = this.#lost = 0;
  }

  report(): SourceReport {
    return { type: 'source', made: this.#made, lost: this.#lost, blocked: this.#held ? 1 : 0 };
  }
}

export interface BurstReport {
  type: 'burst';
  made: number;
  waiting: number;
}

/**
 * Entities set out independently of each other, and those refused wait outside the network in a
 * line for the target they chose, so a full target does not hold up entities bound for another.
 */
export class Burst extends Node<BurstSpec> {
  #made = 0;
  #waiting = new Map<Node, { line: Line<Entity>; retry: () => void }>(); // by the target that each one chose

  override start(): void {
    for (let i = 0; i < this.spec.count; i++) this.run.at(sample(this.spec.at, this.rng), this.#emit);
  }

  #emit = (): void => {
    const entity = this.run.entity(this.spec);
    // Counts from time 0, so the time before setting out and the time spent waiting are both part
    // of the cycle time.
    entity.born = 0;
    this.#made++;
    const target = this.next(entity);
    if (target.canAccept(entity)) {
      target.put(entity);
      return;
    }
    this.run.inSystem--;
    let waiting = this.#waiting.get(target);
    // One callback per target, kept with its line: `waiters` is a set, so it holds this callback
    // once however many entities wait.
    if (!waiting) this.#waiting.set(target, (waiting = { line: new Line(), retry: () => this.#retry(target) }));
    waiting.line.push(entity);
    target.waiters.add(waiting.retry);
  };

  #retry(target: Node): void {
    const { line, retry } = this.#waiting.get(target)!;
    // Room is asked for again before each entity, as the `put` before it may have used up the last
    // of it.
    while (line.length && target.canAccept(line.first)) {
      // Counted in before `put`, since the entity may run on to a sink, which counts it out,
      // within the same call.
      this.run.inSystem++;
      target.put(line.shift());
    }
    if (line.length) target.waiters.add(retry);
  }

  put(): void {
    throw new Error(`"${this.name}" is a burst and takes nothing in.`);
  }

  override resetStats(): void {
    // The lines stay, as their entities still have to get in; `waiting` in the report is the state
    // at that moment.
    this.#made = 0;
  }

  report(): BurstReport {
    let waiting = 0;
    for (const { line } of this.#waiting.values()) waiting += line.length;
    return { type: 'burst', made: this.#made, waiting };
  }
}

export interface JunctionReport {
  type: 'junction';
  entered: number;
  inside: Level;
}

/// A place that entities stand in while the next node, told by its `leaves`, has not begun with them.
export class Junction extends Node<JunctionSpec> {
  #inside = new TimeAvg();
  #entered = 0;

  put(entity: Entity): void {
    this.#entered++;
    // Raised before the entity is handed on, as the next node may begin with it at once and call
    // `depart`. The next node is not asked whether it accepts.
    this.#inside.set(this.#inside.v + 1, this.run.t);
    this.next(entity).put(entity);
  }

  depart(): void {
    this.#inside.set(this.#inside.v - 1, this.run.t);
  }

  /**
   * `meanService` stays 0 here, so `pick` weighs each entity at 1e-9: 200 inside add 2e-7 to the
   * cost, enough only to decide between routes that are otherwise about equal.
   */
  override load(): number {
    return this.#inside.v;
  }

  override resetStats(t: number): void {
    this.#inside.reset(t);
    this.#entered = 0;
  }

  report(t: number): JunctionReport {
    return { type: 'junction', entered: this.#entered, inside: this.#inside.report(t) };
  }
}

export interface DelayReport {
  type: 'delay';
  inside: Level;
  time: TallyReport; // the holding times drawn
}

/**
 * Holds each entity for its own drawn time, any number at once. Those done line up in the order
 * they finish, and a refused first one holds up the ones behind it, whatever their targets.
 */
export class Delay extends Node<DelaySpec> {
  #inside = new TimeAvg();
  #time = new Tally();
  #finished = new Line<Entity>();

  put(entity: Entity): void {
    this.#inside.set(this.#inside.v + 1, this.run.t);
    const time = sample(this.spec.time, this.rng);
    // Only the drawn time is recorded. An entity drawn 5 but refused until 8 adds 5 here, while
    // `#inside` counts it for all 8.
    this.#time.add(time);
    this.run.at(time, () => {
      this.#finished.push(entity);
      this.#flush();
    });
  }

  #flush = (): void => {
    while (this.#finished.length) {
      // On refusal `admitted` has already left `#flush` with the target, so returning is enough;
      // the entity stays first in line.
      const target = this.admitted(this.#finished.first, this.#flush);
      if (!target) return;
      // Taken out of the line and the count before `put`, so that whatever `put` sets off sees
      // this node without it.
      const entity = this.#finished.shift();
      this.#inside.set(this.#inside.v - 1, this.run.t);
      target.put(entity);
    }
  };

  override load(): number {
    return this.#inside.v;
  }

  override resetStats(t: number): void {
    this.#inside.reset(t);
    this.#time = new Tally();
  }

  report(t: number): DelayReport {
    return { type: 'delay', inside: this.#inside.report(t), time: this.#time.report() };
  }
}

export interface SinkReport {
  type: 'sink';
  count: number;
  first: number | null;
  last: number | null;
  throughput: number;
  cycle: TallyReport; // times in the system
  kinds: Record<string, { count: number; cycle: TallyReport }>;
}

export class Sink extends Node<SinkSpec> {
  #since = 0;
  #first: number | null = null;
  #last: number | null = null;
  #cycle = new Tally();
  #kinds = new Map<string, Tally>();

  put(entity: Entity): void {
    const { t } = this.run;
    // `??=` keeps a first arrival at time 0, which `||=` would overwrite.
    this.#first ??= t;
    this.#last = t;
    // `born` need not be when the entity was made: a burst sets it to 0, and a blocked source to
    // the time of entry.
    this.#cycle.add(t - entity.born);
    let kind = this.#kinds.get(entity.kind);
    if (!kind) this.#kinds.set(entity.kind, (kind = new Tally()));
    kind.add(t - entity.born);
    this.run.inSystem--;
  }

  override resetStats(t: number): void {
    this.#since = t;
    this.#first = this.#last = null;
    this.#cycle = new Tally();
    this.#kinds.clear();
  }

  report(t: number): SinkReport {
    const kinds = [...this.#kinds].map(([kind, tally]) => [kind, { count: tally.n, cycle: tally.report() }]);
    // Throughput runs from the last reset, not from time 0: reset at 100 and asked at 160, 30
    // entities give 30 / 60 = 0.5. A span of 0 reports 0 rather than dividing by it.
    const span = t - this.#since;
    return {
      type: 'sink',
      count: this.#cycle.n,
      first: this.#first,
      last: this.#last,
      throughput: span > 0 ? this.#cycle.n / span : 0,
      cycle: this.#cycle.report(),
      kinds: Object.fromEntries(kinds),
    };
  }
}
