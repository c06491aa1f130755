/// Vehicles that fetch entities at transport nodes and drive them to the next node over a track. The oldest call
/// gets the nearest free vehicle; a vehicle stays where it unloaded until it is called again.

import type { FleetSpec, TransportSpec } from './model';
import { Line, Node, type Entity } from './node';
import { sample } from './random';
import { Tally, TimeAvg, type Level, type TallyReport } from './stats';

/// The shortest way from each place of a track to each other; what cannot be reached is missing.
export function distances(track: FleetSpec['track']): Map<string, Map<string, number>> {
  // For each place, the places one piece away with the length of that piece.
  const next = new Map<string, [string, number][]>();
  const add = (from: string, to: string, length: number) => next.set(from, [...(next.get(from) ?? []), [to, length]]);
  for (const { from, to, length, oneWay } of track) {
    add(from, to, length);
    // The far end of a one-way piece gets an entry even if nothing leads on from it, because
    // waysFrom looks up every place it settles.
    if (!oneWay) add(to, from, length);
    else if (!next.has(to)) next.set(to, []);
  }
  return new Map([...next.keys()].map((start) => [start, waysFrom(start, next)]));
}

function waysFrom(start: string, next: ReadonlyMap<string, [string, number][]>): Map<string, number> {
  const found = new Map<string, number>(); // settled, nearest first (Dijkstra)
  const open = new Map([[start, 0]]);
  while (open.size) {
    // A plain scan for the nearest open place. Once taken, its way is final, which holds only as
    // long as no length is negative.
    const [place, way] = [...open].reduce((best, each) => (each[1] < best[1] ? each : best));
    open.delete(place);
    found.set(place, way);
    for (const [to, length] of next.get(place)!) {
      if (!found.has(to) && way + length < (open.get(to) ?? Infinity)) open.set(to, way + length);
    }
  }
  return found;
}

/**
 * `load` runs when the vehicle is there, not when it is called, and tells where to go. `arrive`
 * gets a `release` that must be called once the vehicle is empty.
 */
interface Call {
  from: string;
  load: () => { to: string; arrive: (release: () => void) => void };
}

export interface FleetReport {
  type: 'fleet';
  trips: number;
  busy: Level; // vehicles with a call
  utilisation: number;
  loaded: number; // way driven with an entity
  empty: number; // way driven to fetch one
}

export class Fleet extends Node<FleetSpec> {
  readonly #ways = distances(this.spec.track);
  /**
   * Holds places, not vehicles: its length is the number of free ones, and an entry leaves it
   * while a vehicle is under way.
   */
  #idle = Array.from({ length: this.spec.vehicles }, () => this.spec.start); // where each free vehicle stands
  #calls = new Line<Call>();
  #busy = new TimeAvg();
  #trips = 0;
  #loaded = 0;
  #empty = 0;

  call(call: Call): void {
    this.#calls.push(call);
    this.#send();
  }

  /**
   * Runs after each new call and each time a vehicle gets free, the two events that can make a
   * match possible.
   */
  #send(): void {
    while (this.#calls.length && this.#idle.length) {
      const call = this.#calls.shift();
      const way = (place: string) => this.#ways.get(place)?.get(call.from) ?? Infinity;
      // The strict comparison keeps the earlier entry on a tie, which is the vehicle that has been
      // free longer.
      const nearest = this.#idle.reduce((best, place, i) => (way(place) < way(this.#idle[best]) ? i : best), 0);
      const [place] = this.#idle.splice(nearest, 1);
      this.#busy.set(this.#busy.v + 1, this.run.t);
      this.#empty += way(place);
      // A way of 30 at speed 1.5 takes 20, and the handling for loading comes on top.
      this.run.at(way(place) / this.spec.speed + this.#handling(), () => this.#carry(call));
    }
  }

  #carry(call: Call): void {
    const { to, arrive } = call.load();
    const way = this.#ways.get(call.from)?.get(to) ?? 0;
    this.#loaded += way;
    // Given to `arrive` as its release. The vehicle stays busy until the entity is handed over,
    // and only then is the next call looked at.
    const free = () => {
      this.#trips++;
      this.#idle.push(this.#ways.has(to) ? to : call.from); // who has no way on leaves the network there
      this.#busy.set(this.#busy.v - 1, this.run.t);
      this.#send();
    };
    this.run.at(way / this.spec.speed + this.#handling(), () => arrive(free));
  }

  /**
   * Drawn afresh for loading and for unloading, so a trip has two of them.
   */
  #handling(): number {
    return sample(this.spec.handling ?? 0, this.rng);
  }

  put(): void {
    throw new Error(`"${this.name}" is a fleet; entities reach it through a transport node.`);
  }

  /**
   * Only the figures start again. Calls, free vehicles and trips under way stay as they are.
   */
  override resetStats(t: number): void {
    this.#busy.reset(t);
    this.#trips = this.#loaded = this.#empty = 0;
  }

  report(t: number): FleetReport {
    const busy = this.#busy.report(t);
    // With 3 vehicles and 1.5 of them busy on average this gives 0.5.
    return { type: 'fleet', trips: this.#trips, busy, utilisation: busy.average / this.spec.vehicles, loaded: this.#loaded, empty: this.#empty };
  }
}

export interface TransportReport {
  type: 'transport';
  moved: number;
  waiting: Level;
  wait: TallyReport; // until a vehicle has loaded it
}

export class Transport extends Node<TransportSpec> {
  #line = new Line<{ entity: Entity; since: number }>();
  #waiting = new TimeAvg();
  #wait = new Tally();
  #moved = 0;

  put(entity: Entity): void {
    this.#line.push({ entity, since: this.run.t });
    this.#waiting.set(this.#line.length, this.run.t);
    // One call for each entity put in, so the line has an entity for each `load` that follows.
    (this.run.nodes.get(this.spec.fleet) as Fleet).call({ from: this.name, load: () => this.#load() });
  }

  #load(): ReturnType<Call['load']> {
    // Takes the entity that has waited longest, whichever put made the call.
    const { entity, since } = this.#line.shift();
    this.#waiting.set(this.#line.length, this.run.t);
    this.#wait.add(this.run.t - since);
    // The route is decided at loading, so it can follow the state at that time and not the one
    // when the entity came.
    const target = this.next(entity);
    const arrive = (release: () => void) => {
      // A full target keeps the entity on the vehicle, and the vehicle with it. The same step is
      // tried again when the target wakes its waiters, since it may have filled up once more.
      if (!target.canAccept(entity)) {
        target.waiters.add(() => arrive(release));
        return;
      }
      this.#moved++;
      target.put(entity);
      release();
    };
    return { to: target.name, arrive };
  }

  override load(): number {
    return this.#line.length;
  }

  /**
   * Entities still in the line stay, and their wait counts in full when they are loaded later.
   */
  override resetStats(t: number): void {
    this.#waiting.reset(t);
    this.#wait = new Tally();
    this.#moved = 0;
  }

  report(t: number): TransportReport {
    return { type: 'transport', moved: this.#moved, waiting: this.#waiting.report(t), wait: this.#wait.report() };
  }
}
