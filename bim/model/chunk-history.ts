/// Undo for documents whose state is a plain data record. The state is cut into text chunks, one for each
/// member and for each record of a list, and a step keeps only the chunks that changed. Autosave asks the
/// same table what has changed since its last write.

/// The chunk that lists the names of the state's members, in order.
export const KEYS = 'keys';

/// Pictures and other data kept outside the state. They go into autosave copies, never into undo steps.
const EXTRA = 'x:';

type State = Record<string, unknown>;

export interface HistorySpec {
  /// Members that are lists of records, with the member of each record that holds its id.
  lists?: Record<string, string>;
  /// The record that is cut, when it is not the state itself. Steps are put back into it.
  view?(state: State): State;
}

/// Chunk texts by key; null for a chunk that is not there.
export type Texts = Map<string, string | null>;

export interface Captured {
  undo: Texts;
  redo: Texts;
  bytes: number;
}

export interface HistoryStep extends Captured {
  label: string;
}

export type StepList = HistoryStep[] & { history: ChunkHistory };

export interface Difference {
  set: Map<string, string>;
  del: string[];
}

export interface DirtyChunks {
  set: [key: string, text: string][];
  del: string[];
  bytes: number;
  commit(): void; // once they are written
}

let histories = 0;

export class ChunkHistory {
  readonly spec: HistorySpec;
  limit: number; // undo steps
  maxBytes: number; // of all undo steps, but `minSteps` are always kept
  minSteps: number;
  readonly cur = new Map<string, string>(); // the state as of the last commit
  readonly undoStack: StepList;
  readonly redoStack: StepList;
  rev = 0; // rises with every change to `cur`
  readonly dirty = new Map<string, number>(); // chunks changed since autosave took them, with the `rev` of the change
  allDirty = true; // until the first write, which is a base
  readonly uid = ++histories;
  resets = 0;
  extras = 0;

  constructor({ spec = {}, limit = 200, maxBytes = 96_000_000, minSteps = 20 }: Partial<Pick<ChunkHistory, 'spec' | 'limit' | 'maxBytes' | 'minSteps'>> = {}) {
    this.spec = spec;
    this.limit = limit;
    this.maxBytes = maxBytes;
    this.minSteps = minSteps;
    this.undoStack = Object.assign([], { history: this });
    this.redoStack = Object.assign([], { history: this });
  }

  /// What differs from the last commit. `keys` names the chunks that can have changed.
  diff(state: State, keys?: Iterable<string>): Difference {
    const set = new Map<string, string>();
    const del: string[] = [];
    if (keys) {
      const now = cutSome(state, this.spec, keys);
      for (const [key, text] of now) {
        if (text === null) {
          if (this.cur.has(key)) del.push(key);
        } else if (this.cur.get(key) !== text) {
          set.set(key, text);
        }
      }
      return { set, del };
    }
    const present = new Set<string>();
    eachChunk(state, this.spec, (key, text) => {
      const before = this.cur.get(key);
      if (before !== undefined) present.add(key);
      if (before !== text) set.set(key, text);
    });
    if (present.size < this.cur.size - this.extras) {
      for (const key of this.cur.keys()) if (!present.has(key) && !key.startsWith(EXTRA)) del.push(key);
    }
    return { set, del };
  }

  /// Records a step, or nothing when nothing changed.
  commit(state: State, label: string, options: { keys?: Iterable<string>; verify?: boolean } = {}): HistoryStep | undefined {
    const captured = this.capture(state, { ...options, label });
    if (!captured) return undefined;
    const step = { label, ...captured };
    this.undoStack.push(step);
    this.redoStack.length = 0;
    this.trim();
    return step;
  }

  /// The same as a record for an application that keeps its own stacks.
  capture(state: State, { keys, verify = false, label = '' }: { keys?: Iterable<string>; verify?: boolean; label?: string } = {}): Captured | undefined {
    const hint = keys && [...keys];
    const change = this.diff(state, hint);
    if (verify && hint) this.checkHint(state, change, label);
    if (!change.set.size && !change.del.length) return undefined;
    const undo: Texts = new Map();
    const redo: Texts = new Map();
    for (const key of change.set.keys()) undo.set(key, this.cur.get(key) ?? null);
    for (const key of change.del) undo.set(key, this.cur.get(key) ?? null);
    for (const [key, text] of change.set) redo.set(key, text);
    for (const key of change.del) redo.set(key, null);
    this.take(redo);
    return { undo, redo, bytes: sizeOf(undo) + sizeOf(redo) };
  }

  private checkHint(state: State, change: Difference, label: string): void {
    const full = this.diff(state);
    const missed = [...full.set.keys(), ...full.del].filter((key) => !change.set.has(key) && !change.del.includes(key));
    if (!missed.length) return;
    throw new Error(`history hint missed ${missed.slice(0, 5).join(', ')}${missed.length > 5 ? ' …' : ''} (${label})`);
  }

  /// Folds a further edit into the newest step: a drag followed by a typed value stays one.
  amend(state: State, options: { keys?: Iterable<string>; verify?: boolean } = {}): HistoryStep | undefined {
    const step = this.undoStack.at(-1);
    if (!step) return this.commit(state, '', options);
    const more = this.capture(state, { ...options, label: step.label });
    if (!more) return step;
    for (const [key, text] of more.undo) if (!step.undo.has(key)) step.undo.set(key, text);
    for (const [key, text] of more.redo) step.redo.set(key, text);
    step.bytes = sizeOf(step.undo) + sizeOf(step.redo);
    this.redoStack.length = 0;
    return step;
  }

  undo(state: State): HistoryStep | undefined {
    const step = this.undoStack.pop();
    if (!step) return undefined;
    this.restore(state, step.undo);
    this.redoStack.push(step);
    return step;
  }

  redo(state: State): HistoryStep | undefined {
    const step = this.redoStack.pop();
    if (!step) return undefined;
    this.restore(state, step.redo);
    this.undoStack.push(step);
    return step;
  }

  /// Puts chunk texts into the table and into the state, in place.
  restore(state: State, texts: Texts): void {
    this.take(texts);
    putBack(this.viewed(state), texts.keys(), this.cur, this.spec);
  }

  /// Gives a state that a failed edit left half-way back as it was at the last commit.
  rollback(state: State): boolean {
    const { set, del } = this.diff(state);
    if (!set.size && !del.length) return false;
    putBack(this.viewed(state), [...set.keys(), ...del], this.cur, this.spec);
    return true;
  }

  /// Starts anew with another document's state, or with none.
  reset(state?: State): void {
    this.cur.clear();
    this.dirty.clear();
    this.undoStack.length = 0;
    this.redoStack.length = 0;
    this.extras = 0;
    this.allDirty = true;
    this.rev++;
    this.resets++;
    if (state) eachChunk(state, this.spec, (key, text) => this.cur.set(key, text));
  }

  setExtra(key: string, text?: string): boolean {
    if (!key.startsWith(EXTRA)) throw new Error(`An extra chunk key starts with x:, not ${key}.`);
    if (this.cur.get(key) === text) return false;
    this.take(new Map([[key, text ?? null]]));
    return true;
  }

  /// What autosave has to write. A chunk that changes again before `commit` stays dirty.
  takeDirty(): DirtyChunks | undefined {
    const whole = this.allDirty;
    const taken = new Map(whole ? [...this.cur.keys()].map((key) => [key, this.dirty.get(key) ?? 0]) : this.dirty);
    if (!taken.size) return undefined;
    const set: [string, string][] = [];
    const del: string[] = [];
    for (const key of taken.keys()) {
      const text = this.cur.get(key);
      if (text === undefined) del.push(key);
      else set.push([key, text]);
    }
    const { resets } = this;
    return {
      set,
      del,
      bytes: set.reduce((sum, [, text]) => sum + text.length, 0),
      commit: () => {
        if (resets !== this.resets) return;
        if (whole) this.allDirty = false;
        for (const [key, rev] of taken) if (this.dirty.get(key) === rev) this.dirty.delete(key);
      },
    };
  }

  private viewed(state: State): State {
    return this.spec.view?.(state) ?? state;
  }

  private take(texts: Texts): void {
    this.rev++;
    for (const [key, text] of texts) {
      if (key.startsWith(EXTRA)) this.extras += Number(text !== null) - Number(this.cur.has(key));
      if (text === null) this.cur.delete(key);
      else this.cur.set(key, text);
      this.dirty.set(key, this.rev);
    }
  }

  private trim(): void {
    let bytes = this.undoStack.reduce((sum, step) => sum + step.bytes, 0);
    let drop = 0;
    const over = (left: number) => left > this.limit || (bytes > this.maxBytes && left > this.minSteps);
    for (; over(this.undoStack.length - drop); drop++) bytes -= this.undoStack[drop].bytes;
    this.undoStack.splice(0, drop);
    this.redoStack.splice(0, Math.max(0, this.redoStack.length - this.limit));
  }
}

const sizeOf = (texts: Texts) => [...texts.values()].reduce((sum, text) => sum + (text?.length ?? 0), 0);

/// Hands every chunk of a state to a receiver.
export function eachChunk(state: State, spec: HistorySpec, receive: (key: string, text: string) => void): void {
  cut(state, spec, (key, write) => {
    const text = write();
    if (text !== undefined) receive(key, text);
  });
}

/// Some chunks of a state; null for those that it does not have. Only they are written out.
function cutSome(state: State, spec: HistorySpec, keys: Iterable<string>): Texts {
  const found: Texts = new Map([...keys].map((key) => [key, null]));
  cut(state, spec, (key, write) => {
    if (found.has(key)) found.set(key, write() ?? null);
  });
  return found;
}

/// A value without JSON text gives undefined.
function cut(state: State, spec: HistorySpec, receive: (key: string, write: () => string | undefined) => void): void {
  const record = spec.view?.(state) ?? state;
  receive(KEYS, () => JSON.stringify(Object.keys(record)));
  for (const [name, value] of Object.entries(record)) {
    const ids = idsOf(value, spec.lists?.[name]);
    if (ids) {
      receive(`o:${name}`, () => JSON.stringify(ids));
      (value as State[]).forEach((each, i) => receive(`e:${name}:${ids[i]}`, () => JSON.stringify(each)));
    } else {
      receive(`k:${name}`, () => JSON.stringify(value));
    }
  }
}

/// The ids of a list of records, or null when the value is no such list or an id stands in it twice.
function idsOf(value: unknown, idName: string | undefined): (string | number)[] | null {
  if (!idName || !Array.isArray(value)) return null;
  const ids = value.map((each: unknown) => (typeof each === 'object' && each !== null ? (each as State)[idName] : undefined));
  const usable = ids.every((id): id is string | number => typeof id === 'string' || typeof id === 'number');
  return usable && new Set(ids.map(String)).size === ids.length ? ids : null;
}

/// A state from its chunks.
export function join(table: ReadonlyMap<string, string>, spec: HistorySpec = {}): State {
  const state: State = {};
  putBack(state, table.keys(), table, spec);
  return state;
}

/// Brings the members that some chunks belong to in step with a table. Records whose chunk did not change
/// stay the objects they were.
function putBack(record: State, changed: Iterable<string>, table: ReadonlyMap<string, string>, spec: HistorySpec): void {
  const keys = new Set(changed);
  const names: string[] = JSON.parse(table.get(KEYS) ?? '[]');
  for (const name of Object.keys(record)) if (!names.includes(name)) delete record[name];
  for (const name of names) {
    const whole = table.get(`k:${name}`);
    const order = table.get(`o:${name}`);
    const prefix = `e:${name}:`;
    const touched = keys.has(`k:${name}`) || keys.has(`o:${name}`) || [...keys].some((key) => key.startsWith(prefix));
    if (!touched) continue;
    if (whole !== undefined) {
      record[name] = JSON.parse(whole);
    } else if (order !== undefined) {
      const idName = spec.lists?.[name] ?? '';
      const old: State[] = Array.isArray(record[name]) ? record[name] : [];
      const known = new Map(old.map((each) => [`${prefix}${each?.[idName]}`, each]));
      const ids: (string | number)[] = JSON.parse(order);
      const list = ids.flatMap((id): State[] => {
        const key = prefix + id;
        const kept = keys.has(key) ? undefined : known.get(key);
        const text = table.get(key);
        return kept ? [kept] : text === undefined ? [] : [JSON.parse(text)];
      });
      old.splice(0, old.length, ...list);
      record[name] = old;
    } else {
      delete record[name];
    }
  }
  // the order of members is part of the state
  const order = names.filter((name) => name in record);
  if (Object.keys(record).join('\n') !== order.join('\n')) {
    for (const name of order) {
      const value = record[name];
      delete record[name];
      record[name] = value;
    }
  }
}
