/// Which elements the 3D view draws, and how: every element key is solid, ghosted (see-through) or
/// hidden. `batchIndex` and `edgeIndex` turn that into what is drawn of one batch: the solid elements
/// first, the ghosted ones after them, the hidden ones left out.

import type { BatchEdges } from './edges';
import type { ElementRuns, ModelBatch } from './types';

export const HIDDEN = 0;
export const GHOST = 1;
export const SOLID = 2;
export type ElementState = typeof HIDDEN | typeof GHOST | typeof SOLID;

/// What a visibility state is kept as: plain data that `load` takes back.
export interface StoredVisibility {
  hidden: number[];
  only: number[] | null; // the isolated keys
  ghost: boolean; // whether the others are ghosted instead of hidden
}

/// The view's visibility state. What is hidden one by one stays hidden while others are isolated.
export class Visibility {
  readonly hidden = new Set<number>();
  private only: Set<number> | null = null;
  private ghost = false;
  private changed: Set<number> | 'all' = new Set();

  get plain(): boolean {
    return !this.hidden.size && !this.only;
  }

  state(key: number): ElementState {
    if (this.hidden.has(key)) return HIDDEN;
    if (!this.only || this.only.has(key)) return SOLID;
    return this.ghost ? GHOST : HIDDEN;
  }

  isHidden(key: number): boolean {
    return this.state(key) === HIDDEN;
  }

  /// Gives the number of keys whose state changed, as `unhide` does.
  hide(keys: Iterable<number>): number {
    return this.change(keys, (key) => this.hidden.add(key));
  }

  unhide(keys: Iterable<number>): number {
    return this.change(keys, (key) => this.hidden.delete(key));
  }

  /// Only these keys stay solid, also those that were hidden before.
  isolate(keys: Iterable<number>, { ghost = false } = {}): void {
    this.only = new Set(keys);
    this.ghost = ghost;
    for (const key of this.only) this.hidden.delete(key);
    this.changed = 'all';
  }

  showAll(): void {
    if (this.plain) return;
    this.hidden.clear();
    this.only = null;
    this.changed = 'all';
  }

  /// Forgets the keys that pass the test: those of a model that is closed.
  prune(gone: (key: number) => boolean): void {
    for (const key of this.hidden) if (gone(key)) this.hidden.delete(key);
    if (!this.only) return;
    const before = this.only.size;
    for (const key of this.only) if (gone(key)) this.only.delete(key);
    // when all that was isolated is closed, the rest must not stay hidden for nothing
    if (before && !this.only.size) this.only = null;
    this.changed = 'all';
  }

  toJSON(): StoredVisibility {
    return { hidden: [...this.hidden], only: this.only && [...this.only], ghost: this.ghost };
  }

  /// Puts a stored state back. Anything that isn't one counts as "all shown".
  load(stored: Partial<StoredVisibility> | null | undefined): void {
    this.hidden.clear();
    for (const key of numbers(stored?.hidden)) this.hidden.add(key);
    this.only = Array.isArray(stored?.only) ? new Set(numbers(stored.only)) : null;
    this.ghost = stored?.ghost === true;
    this.changed = 'all';
  }

  /// The keys whose state may have changed since the last call, so that drawing renews only what they
  /// touch. "all" after an isolation.
  takeChanged(): ReadonlySet<number> | 'all' {
    const { changed } = this;
    this.changed = new Set();
    return changed;
  }

  private change(keys: Iterable<number>, apply: (key: number) => unknown): number {
    let count = 0;
    for (const key of keys) {
      const before = this.state(key);
      apply(key);
      if (this.state(key) === before) continue;
      count++;
      if (this.changed !== 'all') this.changed.add(key);
    }
    return count;
  }
}

function numbers(value: unknown): number[] {
  return Array.isArray(value) ? value.filter((one) => Number.isSafeInteger(one) && one >= 0) : [];
}

/// What these functions ask of a visibility state.
export interface States {
  readonly plain: boolean;
  state(key: number): ElementState;
}

export interface DrawIndex {
  index: Uint32Array; // three vertices per drawn triangle
  triIds: Uint32Array; // element key per drawn triangle
  nSolid: number; // triangles drawn solid, which come first
  nGhost: number;
}

export interface EdgeDrawIndex {
  index: Uint32Array; // two vertices per drawn segment
  nSolid: number; // segments
  nGhost: number;
  all: number; // segments of the batch, drawn or not
}

export function batchIndex(batch: ModelBatch, vis?: States | null): DrawIndex {
  const whole = { index: batch.indices, triIds: batch.triIds, nSolid: batch.triIds.length, nGhost: 0 };
  if (!vis || vis.plain) return whole;
  const { states, solid, ghost } = readStates(batch.elems.ids, batch.elems.tn, vis);
  if (solid === batch.triIds.length) return whole;

  const { ids, t0, tn } = batch.elems;
  const index = new Uint32Array((solid + ghost) * 3);
  const triIds = new Uint32Array(solid + ghost);
  let at = 0;
  for (const wanted of [SOLID, GHOST]) {
    for (let run = 0; run < ids.length; run++) {
      if (states[run] !== wanted) continue;
      index.set(batch.indices.subarray(t0[run] * 3, (t0[run] + tn[run]) * 3), at * 3);
      triIds.fill(ids[run], at, at + tn[run]);
      at += tn[run];
    }
  }
  return { index, triIds, nSolid: solid, nGhost: ghost };
}

export function edgeIndex(edges: BatchEdges, vis?: States | null): EdgeDrawIndex {
  const { ids, s0, sn } = edges;
  const { states, solid, ghost } = readStates(ids, sn, vis);
  const index = new Uint32Array((solid + ghost) * 2);
  let at = 0;
  for (const wanted of [SOLID, GHOST]) {
    for (let run = 0; run < ids.length; run++) {
      if (states[run] !== wanted) continue;
      for (let vertex = s0[run] * 2, end = vertex + sn[run] * 2; vertex < end; vertex++) index[at++] = vertex;
    }
  }
  return { index, nSolid: solid, nGhost: ghost, all: edges.positions.length / 6 };
}

/// The state of every run, read once each, and how much the solid and the ghosted ones add up to.
function readStates(ids: ElementRuns['ids'], counts: Uint32Array, vis: States | null | undefined) {
  const states = new Uint8Array(ids.length);
  let solid = 0;
  let ghost = 0;
  for (let run = 0; run < ids.length; run++) {
    const state = vis ? vis.state(ids[run]) : SOLID;
    states[run] = state;
    if (state === SOLID) solid += counts[run];
    else if (state === GHOST) ghost += counts[run];
  }
  return { states, solid, ghost };
}
