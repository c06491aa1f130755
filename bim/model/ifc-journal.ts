/// The recovery copy of an open IFC model: the whole file once, then rows of the lines that changed since.

import type { IfcFile } from '../ifc/model';
import { DERIVED } from '../ifc/step';
import type { StepValue } from '../ifc/types';

/// A changed line: its id, its class and its parameters; null for both when it was removed.
export type DeltaRow = [id: number, type: string | null, params: StepValue[] | null];

export interface IfcWhole {
  kind: 'ifc-whole';
  bytes: Uint8Array;
  name: string;
  changes: number;
}

export interface IfcDelta {
  kind: 'ifc-delta';
  set: DeltaRow[];
  bytes: number; // about as much as the rows take
  name: string;
  changes: number;
}

export interface IfcJournalSource {
  file(): IfcFile | null | undefined; // absent while the model is reloaded
  whole(): Promise<Uint8Array> | Uint8Array; // as the model stands, without reported classes
  meta(): { name: string; changes: number };
}

export interface IfcJournal {
  /// Rises when rows can't go on from the last base: a new base must be written then.
  epoch(): number;
  base(): Promise<IfcWhole | undefined>;
  delta(): Promise<IfcDelta | undefined>;
}

/// How a line stood at the last write: its parameters, null when removed, undefined when as read.
type Seen = Map<number, StepValue[] | null>;

export function ifcJournal({ file, whole, meta }: IfcJournalSource): IfcJournal {
  let epoch = 0;
  let last: { file: IfcFile; seen: Seen } | null = null;

  const check = (now: IfcFile) => {
    if (last && last.file !== now) {
      last = null;
      epoch++;
    }
  };

  return {
    epoch() {
      const now = file();
      if (now) check(now);
      return epoch;
    },
    async base() {
      const now = file();
      if (!now) return undefined;
      // what changes while the bytes are gathered comes with the next rows
      const seen = look(now);
      const bytes = await whole();
      last = { file: now, seen };
      return { kind: 'ifc-whole', bytes, ...meta() };
    },
    async delta() {
      const now = file();
      if (!now) return undefined;
      check(now);
      if (!last) return undefined;
      const seen = look(now);
      const set: DeltaRow[] = [];
      for (const id of new Set([...last.seen.keys(), ...seen.keys()])) {
        if (last.seen.get(id) === seen.get(id) && last.seen.has(id) === seen.has(id)) continue;
        if (!now.has(id)) {
          set.push([id, null, null]);
          continue;
        }
        // a line of several classes, or one that does not read, may be back after an undo: only its bytes hold it
        const type = now.type(id);
        const params = now.readable(id);
        if (!type || !params || !isPlain(params)) {
          last = null;
          epoch++;
          return undefined;
        }
        set.push([id, type, params]);
      }
      if (!set.length) return undefined;
      last.seen = seen;
      const bytes = set.reduce((sum, [, type, params]) => sum + 24 + (type?.length ?? 0) + (params ? JSON.stringify(params).length : 0), 0);
      return { kind: 'ifc-delta', set, bytes, ...meta() };
    },
  };
}

function look(file: IfcFile): Seen {
  const seen: Seen = new Map([...file.edits].map(([id, { params }]) => [id, params]));
  for (const id of file.gone) seen.set(id, null);
  return seen;
}

/// Whether a value comes back the same from a store.
export function isPlain(value: unknown, depth = 0): boolean {
  if (value === null || value === undefined || typeof value === 'string' || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value !== 'object' || depth >= 40) return false;
  if (Array.isArray(value)) return value.every((member) => isPlain(member, depth + 1));
  const prototype: unknown = Object.getPrototypeOf(value);
  return (prototype === Object.prototype || prototype === null) && Object.values(value).every((member) => isPlain(member, depth + 1));
}

/// The file of a copy: its base with every segment applied, oldest first.
export function readIfcCopy(base: Uint8Array, segments: readonly Pick<IfcDelta, 'set'>[], open: (bytes: Uint8Array) => IfcFile): Uint8Array {
  if (!segments.length) return base;
  const file = open(base);
  for (const { set } of segments) {
    for (const [id, type, params] of set) {
      if (type && params) file.set(id, type, params.map(revive));
      else file.remove(id);
    }
  }
  return file.save();
}

/// The derived marker is known by its identity, which no store keeps.
function revive(value: StepValue): StepValue {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(revive);
  if ('derived' in value) return DERIVED;
  return 'typed' in value ? { ...value, value: revive(value.value) } : value;
}
