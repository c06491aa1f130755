/// Nodes where entities are worked on or wait for it: queues, servers, the resources that servers need, conveyors.

import type { ConveyorSpec, QueueSpec, ResourceSpec, ServerSpec, Working } from './model';
import { Junction } from './flow';
import { Line, Node, type Entity, type Run } from './node';
import { meanOf, sample } from './random';
import { Stream } from './shared/stream';
import { Tally, TimeAvg, type Level, type TallyReport } from './stats';

/// Follows the shifts and breakdowns of one node. A shift's end lets work in hand finish, a breakdown stops it.
class Duty {
  broken = false;
  #shifts: number; // how many run now

  /// `begun` is called when a shift begins, `turned` when the node fails and when it is repaired.
  constructor(run: Run, { name, shifts, breakdowns }: Working & { name: string }, begun: () => void, turned = begun) {
    this.#shifts = shifts ? 0 : 1;
    for (const [from, to] of shifts?.on ?? []) {
      const begin = () => {
        this.#shifts++;
        run.at(to - from, () => void this.#shifts--);
        run.at(shifts!.period, begin);
        begun();
      };
      if (from > 0) run.at(from, begin);
      else begin();
    }
    if (!breakdowns) return;
    const stream = new Stream(run.seed, `${name}/breakdowns`);
    const fail = () => {
      this.broken = true;
      turned();
      run.at(sample(breakdowns.repair, stream), () => {
        this.broken = false;
        turned();
        run.at(sample(breakdowns.every, stream), fail);
      });
    };
    run.at(sample(breakdowns.every, stream), fail);
  }

  get ready(): boolean {
    return this.#shifts > 0 && !this.broken;
  }
}

interface Waiting {
  entity: Entity;
  since: number;
}

export interface QueueReport {
  type: 'queue';
  entered: number;
  waiting: Level;
  wait: TallyReport;
}

export class Queue extends Node<QueueSpec> {
  #line = new Line<Waiting>();
  #level = new TimeAvg();
  #wait = new Tally();
  #entered = 0;

  override canAccept(): boolean {
    return this.#line.length < (this.spec.capacity ?? Infinity);
  }

  put(entity: Entity): void {
    this.#entered++;
    this.#line.push({ entity, since: this.run.t });
    this.#level.set(this.#line.length, this.run.t);
    if (this.#line.length === 1) this.#flush(); // else the first one is waiting for room already
  }

  #flush = (): void => {
    while (this.#line.length) {
      const target = this.admitted(this.#line.first.entity, this.#flush);
      if (!target) return;
      const { entity, since } = this.#line.shift();
      this.#level.set(this.#line.length, this.run.t);
      this.#wait.add(this.run.t - since);
      target.put(entity);
      this.freed();
    }
  };

  override load(): number {
    return this.#line.length;
  }

  override resetStats(t: number): void {
    this.#level.reset(t);
    this.#wait = new Tally();
    this.#entered = 0;
  }

  report(t: number): QueueReport {
    return { type: 'queue', entered: this.#entered, waiting: this.#level.report(t), wait: this.#wait.report() };
  }
}

export interface ResourceReport {
  type: 'resource';
  taken: Level;
  waiting: Level; // for units, not counting those behind them in another line
  utilisation: number;
}

export class Resource extends Node<ResourceSpec> {
  #taken = new TimeAvg();
  #waiting = new TimeAvg();
  #line = new Line<{ units: number; start: () => void }>();
  #duty: Duty | null = null;

  override start(): void {
    this.#duty = new Duty(this.run, this.spec, () => this.#serve());
  }

  take(units: number, start: () => void): void {
    this.#line.push({ units, start });
    this.#waiting.set(this.#line.length, this.run.t);
    this.#serve();
  }

  give(units: number): void {
    this.#taken.set(this.#taken.v - units, this.run.t);
    this.#serve();
  }

  #serve(): void {
    while (this.#line.length && this.#duty?.ready && this.#taken.v + this.#line.first.units <= this.spec.units) {
      const { units, start } = this.#line.shift();
      this.#waiting.set(this.#line.length, this.run.t);
      this.#taken.set(this.#taken.v + units, this.run.t);
      start();
    }
  }

  put(): void {
    throw new Error(`"${this.name}" is a resource and takes nothing in.`);
  }

  override resetStats(t: number): void {
    this.#taken.reset(t);
    this.#waiting.reset(t);
  }

  report(t: number): ResourceReport {
    const taken = this.#taken.report(t);
    return { type: 'resource', taken, waiting: this.#waiting.report(t), utilisation: taken.average / this.spec.units };
  }
}

export interface ServerReport {
  type: 'server';
  served: number;
  waiting: Level;
  wait: TallyReport; // until work starts
  working: Level; // units at work
  blocked: Level; // units whose finished entity finds no room ahead
  utilisation: number;
}

interface Job {
  entity: Entity;
  left: number; // work still to do when it last went on
  since: number; // when it last went on
  round: number; // counts the interruptions, so that an outdated end is passed over
}

export class Server extends Node<ServerSpec> {
  readonly #units = this.spec.units ?? 1;
  readonly #meanService = meanOf(this.spec.service) / this.#units;
  /// Sorted, so that no two servers each hold what the other waits for.
  readonly #needs = Object.entries(this.spec.needs ?? {}).sort(([a], [b]) => (a < b ? -1 : 1));
  #line = new Line<Waiting>();
  #taken = 0; // units that hold an entity
  #finished = new Line<Entity>();
  #jobs = new Set<Job>(); // only where breakdowns may stop them
  #duty: Duty | null = null;
  #served = 0;
  #waiting = new TimeAvg();
  #working = new TimeAvg();
  #blocked = new TimeAvg();
  #wait = new Tally();

  override start(): void {
    const { shifts, breakdowns } = this.spec;
    if (shifts || breakdowns) this.#duty = new Duty(this.run, this.spec, () => this.#goAhead(), () => this.#turned());
  }

  override canAccept(): boolean {
    const free = this.#line.length === 0 && this.#taken < this.#units && this.#ready();
    return free || this.#line.length < (this.spec.line ?? 0);
  }

  put(entity: Entity): void {
    this.#line.push({ entity, since: this.run.t });
    this.#waiting.set(this.#line.length, this.run.t);
    this.#begin();
  }

  #ready(): boolean {
    return this.#duty === null || this.#duty.ready;
  }

  #begin(): void {
    while (this.#line.length && this.#taken < this.#units && this.#ready()) {
      const first = this.#line.shift();
      this.#waiting.set(this.#line.length, this.run.t);
      this.#taken++;
      if (this.#needs.length) this.#seize(first, 0);
      else this.#work(first);
    }
  }

  #seize(first: Waiting, index: number): void {
    if (index === this.#needs.length) {
      this.#work(first);
      return;
    }
    const [name, units] = this.#needs[index];
    (this.run.nodes.get(name) as Resource).take(units, () => this.#seize(first, index + 1));
  }

  #work({ entity, since }: Waiting): void {
    this.#wait.add(this.run.t - since);
    const time = sample(this.spec.service, this.rng);
    const job = { entity, left: time, since: this.run.t, round: 0 };
    if (this.spec.breakdowns) this.#jobs.add(job);
    this.#working.set(this.#working.v + 1, this.run.t);
    if (!this.#duty?.broken) this.#goOn(job);
    if (this.spec.leaves !== undefined) (this.run.nodes.get(this.spec.leaves) as Junction).depart();
  }

  #goOn(job: Job): void {
    const { round } = job;
    job.since = this.run.t;
    this.run.at(job.left, () => {
      if (job.round === round) this.#end(job);
    });
  }

  #turned(): void {
    for (const job of this.#jobs) {
      if (this.#duty!.broken) {
        job.left -= this.run.t - job.since;
        job.round++;
      } else this.#goOn(job);
    }
    this.#goAhead();
  }

  #goAhead(): void {
    this.#begin();
    this.freed();
  }

  #end(job: Job): void {
    this.#jobs.delete(job);
    this.#served++;
    this.#working.set(this.#working.v - 1, this.run.t);
    for (const [name, units] of this.#needs) (this.run.nodes.get(name) as Resource).give(units);
    this.#finished.push(job.entity);
    this.#flush();
  }

  #flush = (): void => {
    while (this.#finished.length) {
      const target = this.admitted(this.#finished.first, this.#flush);
      if (!target) break;
      const entity = this.#finished.shift();
      this.#taken--;
      target.put(entity);
      this.#begin();
      this.freed();
    }
    this.#blocked.set(this.#finished.length, this.run.t);
  };

  override load(): number {
    return this.#line.length + this.#taken;
  }

  override meanService(): number {
    return this.#meanService;
  }

  override resetStats(t: number): void {
    for (const level of [this.#waiting, this.#working, this.#blocked]) level.reset(t);
    this.#wait = new Tally();
    this.#served = 0;
  }

  report(t: number): ServerReport {
    const working = this.#working.report(t);
    return {
      type: 'server',
      served: this.#served,
      waiting: this.#waiting.report(t),
      wait: this.#wait.report(),
      working,
      blocked: this.#blocked.report(t),
      utilisation: working.average / this.#units,
    };
  }
}

export interface ConveyorReport {
  type: 'conveyor';
  moved: number;
  inside: Level;
}

/// A conveyor on which entities close up behind a stopped one.
export class Conveyor extends Node<ConveyorSpec> {
  readonly #gap = this.spec.spacing / this.spec.speed; // from one entity to the next, in time
  readonly #places = Math.floor(this.spec.length / this.spec.spacing + 1e-9) + 1; // the fronts that fit, one at each end
  readonly #freeing = Math.max(0, this.#places * this.spec.spacing - this.spec.length) / this.spec.speed; // until a full belt has room again
  #outside = new Line<Entity>(); // what was put here without asking
  #belt = new Line<Entity>();
  #taken = 0; // places, also one whose room has not come back to the start yet
  #arrived = 0; // entities that reached the end, or the one that stands there
  #entering = false; // the last one still stands in the way
  #closing = false; // the next one still moves up to the end
  #inside = new TimeAvg();
  #moved = 0;

  override canAccept(): boolean {
    return this.#outside.length === 0 && this.#room();
  }

  #room(): boolean {
    return !this.#entering && this.#taken < this.#places;
  }

  put(entity: Entity): void {
    this.#outside.push(entity);
    this.#enter();
  }

  #enter(): void {
    while (this.#outside.length && this.#room()) {
      this.#belt.push(this.#outside.shift());
      this.#inside.set(this.#belt.length, this.run.t);
      this.#taken++;
      this.#entering = true;
      this.run.at(this.#gap, () => {
        this.#entering = false;
        this.#opened();
      });
      this.run.at(this.spec.length / this.spec.speed, () => {
        this.#arrived++;
        this.#flush();
      });
    }
  }

  #opened(): void {
    this.#enter();
    if (this.canAccept()) this.freed();
  }

  #flush = (): void => {
    if (!this.#arrived || this.#closing) return;
    const target = this.admitted(this.#belt.first, this.#flush);
    if (!target) return;
    const entity = this.#belt.shift();
    this.#inside.set(this.#belt.length, this.run.t);
    this.#arrived--;
    this.#moved++;
    this.#closing = true;
    this.run.at(this.#freeing, () => {
      this.#taken--;
      this.#opened();
    });
    this.run.at(this.#gap, () => {
      this.#closing = false;
      this.#flush();
    });
    target.put(entity);
  };

  override load(): number {
    return this.#belt.length + this.#outside.length;
  }

  override meanService(): number {
    return this.#gap;
  }

  override resetStats(t: number): void {
    this.#inside.reset(t);
    this.#moved = 0;
  }

  report(t: number): ConveyorReport {
    return { type: 'conveyor', moved: this.#moved, inside: this.#inside.report(t) };
  }
}
