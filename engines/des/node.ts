/// What all nodes of a simulation share: routing, and the way a full node makes others wait. Whoever is refused
/// leaves a callback in the node's `waiters`; when room opens, `freed` calls each once, and who still cannot go
/// on adds itself again.

import type { NodeSpec, Routing } from './model';
import { problem, type Problem } from './problem';
import { Stream } from './shared/stream';

export class Entity {
  born: number; // the time it counts from
  kind: string;
  attrs: Readonly<Record<string, unknown>>;
  drawn: Node | null = null; // a drawn route that still has to let it in

  constructor(born: number, kind: string, attrs: Readonly<Record<string, unknown>>) {
    this.born = born;
    this.kind = kind;
    this.attrs = attrs;
  }
}

/// The run that nodes live in.
export interface Run {
  t: number;
  seed: number;
  inSystem: number; // entities inside the network
  readonly nodes: ReadonlyMap<string, Node>;
  readonly problems: Problem[];
  readonly nowhere: Node; // takes what no route leads on
  at(dt: number, fn: () => void): void;
  entity(spec: { name: string; kind?: string; attrs?: Record<string, unknown> }): Entity;
}

export abstract class Node<Spec extends { name: string; to?: Routing } = NodeSpec> {
  readonly name: string;
  readonly waiters = new Set<() => void>();
  readonly rng: Stream;
  protected readonly run: Run;
  protected readonly spec: Spec;
  #astray = false;

  constructor(run: Run, spec: Spec) {
    this.run = run;
    this.spec = spec;
    this.name = spec.name;
    this.rng = new Stream(run.seed, spec.name);
  }

  abstract put(entity: Entity): void;
  abstract report(t: number): object;

  start(): void {}
  resetStats(_t: number): void {}

  canAccept(_entity: Entity): boolean {
    return true;
  }

  load(): number {
    return 0;
  }

  meanService(): number {
    return 0;
  }

  freed(): void {
    if (this.waiters.size === 0) return;
    if (this.waiters.size === 1) {
      const [retry] = this.waiters;
      this.waiters.delete(retry);
      retry();
      return;
    }
    const waiting = [...this.waiters];
    this.waiters.clear();
    for (const retry of waiting) retry();
  }

  /// The node an entity goes to next, or null when its route leads nowhere.
  pick(entity: Entity): Node | null {
    const { to } = this.spec;
    if (typeof to === 'string') return this.#named(to);
    if (Array.isArray(to)) {
      let u = this.rng.next() * to.reduce((sum, { p }) => sum + p, 0);
      return this.#named((to.find(({ p }) => (u -= p) <= 0) ?? to.at(-1))?.to);
    }
    if (to && 'by' in to) {
      const value = String(entity.attrs[to.key]);
      const mapped = to.map && Object.hasOwn(to.map, value) ? to.map[value] : null;
      return this.#named(mapped ?? to.default);
    }
    if (to && 'least' in to) {
      let best: Node | null = null;
      let least = Infinity;
      for (const { to: name, extra = 0 } of to.least) {
        const node = this.#named(name);
        const cost = node ? node.load() * Math.max(node.meanService(), 1e-9) + extra : Infinity;
        if (cost < least) [best, least] = [node, cost];
      }
      return best;
    }
    return null;
  }

  /// As `pick`, but what has no route leaves the network, and the run says so.
  protected next(entity: Entity): Node {
    const target = this.pick(entity);
    if (!target && !this.#astray) {
      this.#astray = true;
      const about = [{ id: this.name, kind: 'node' }];
      this.run.problems.push(problem('no-route', 'warning', `"${this.name}" has no way on for some entities. They left the network there.`, about));
    }
    return target ?? this.run.nowhere;
  }

  /// The node that takes an entity now. When it refuses, null, and `retry` is called once there may be room.
  protected admitted(entity: Entity, retry: () => void): Node | null {
    // drawing again at each try would favour the targets that are free
    const target = entity.drawn ?? this.next(entity);
    if (target.canAccept(entity)) {
      entity.drawn = null;
      return target;
    }
    target.waiters.add(retry);
    const { to } = this.spec;
    if (Array.isArray(to)) entity.drawn = target;
    // with a choice of targets, any of them may be the first to have room
    if (to && typeof to === 'object' && 'least' in to) for (const option of to.least) this.#named(option.to)?.waiters.add(retry);
    return null;
  }

  #named(name: string | undefined): Node | null {
    return (name !== undefined && this.run.nodes.get(name)) || null;
  }
}

/// First in, first out, without moving what waits.
export class Line<T> {
  #items: T[] = [];
  #head = 0;

  get length(): number {
    return this.#items.length - this.#head;
  }

  get first(): T {
    return this.#items[this.#head];
  }

  push(item: T): void {
    this.#items.push(item);
  }

  shift(): T {
    if (this.#items.length === 1) return this.#items.pop()!; // a line that is often empty keeps its array
    const item = this.#items[this.#head++];
    if (this.#head > 1000 && this.#head * 2 > this.#items.length) {
      this.#items = this.#items.slice(this.#head);
      this.#head = 0;
    } else if (this.#head === this.#items.length) {
      this.#items.length = this.#head = 0;
    }
    return item;
  }
}
