/// The language in which edits travel: whole lines of the model as they are after the edit, or their removal.
///
/// Relations are the exception. Whoever places a wall adds it to the list of its storey, and two people who place
/// walls at once would always meet there. Such a line says which members came and went instead, and these are
/// added to what stands there when the edit has its turn.

import type { Packed } from '../../formats/msgpack/msgpack';
import type { IfcFile, WrittenLine } from '../ifc/model';
import { DERIVED } from '../ifc/step';
import type { StepValue } from '../ifc/types';
import { lineIndex } from '../write/line-index';
import { removeLine, restoreLine, setLine } from '../write/lines';

export interface GroupOp {
  o: 'g';
  g: string; // "s" and a number that counts the edits of one client
}

export interface LineOp {
  o: 'line';
  id: number;
  t: string; // upper case
  p: StepValue[];
  n?: 1; // the edit makes it
  m?: MembersChange;
}

export interface GoneOp {
  o: 'gone';
  id: number;
}

export type Op = GroupOp | LineOp | GoneOp;

/// The only thing that an edit did to a relation.
export interface MembersChange {
  i: number; // which parameter
  add: number[];
  cut: number[];
}

/// What an edit touches, as the host orders edits by it.
export interface TouchedItem {
  k: string;
  m: 'c' | 'p' | 'd' | 'r'; // created, a field changed, deleted, only named
  f?: string; // with "p": "line" for a whole line, "members" where others may write, too
}

export const keyOf = (id: number): string => `e:${id}`;

/// How a line stands: nothing when there is none. A record of several classes has no parameters to send.
export type LineState = WrittenLine | undefined;

export function stateOf(file: IfcFile, id: number): LineState {
  const type = file.type(id);
  const params = type ? file.readable(id) : null;
  return type && params ? { type, params } : undefined;
}

// ---- what an edit did

/// The operation that makes a line from what it was to what it is, and the one that takes that back.
export function opsBetween(file: IfcFile, id: number, before: LineState, now: LineState): { op: Op; inverse: Op } | null {
  if (!before && !now) return null;
  if (before && now && before.type === now.type) {
    const differing = now.params.flatMap((value, i) => (sameValue(value, before.params[i]) ? [] : i));
    if (!differing.length && now.params.length === before.params.length) return null;
    const m = before.params.length === now.params.length && differing.length === 1 ? membersChange(file, now.type, differing[0], before.params, now.params) : null;
    if (m) return { op: lineOp(id, now, { m }), inverse: lineOp(id, before, { m: { i: m.i, add: m.cut, cut: m.add } }) };
  }
  return {
    op: now ? lineOp(id, now, before ? {} : { n: 1 }) : { o: 'gone', id },
    inverse: before ? lineOp(id, before, now ? {} : { n: 1 }) : { o: 'gone', id },
  };
}

const lineOp = (id: number, { type, params }: WrittenLine, more: Pick<LineOp, 'n' | 'm'>): LineOp => ({ o: 'line', id, t: type, p: params, ...more });

function membersChange(file: IfcFile, type: string, i: number, before: StepValue[], now: StepValue[]): MembersChange | null {
  if (!file.schema.isA(type, 'IFCRELATIONSHIP') && type !== 'IFCPROPERTYSET') return null;
  const [was, is] = [refsIn(before[i]), refsIn(now[i])];
  if (!was || !is) return null;
  const add = is.filter((id) => !was.includes(id));
  const kept = was.filter((id) => is.includes(id));
  // an order that changed is something else than members that came
  if (!kept.every((id, at) => id === is[at]) || kept.length + add.length !== is.length) return null;
  return { i, add, cut: was.filter((id) => !is.includes(id)) };
}

function refsIn(value: StepValue): number[] | null {
  if (!Array.isArray(value)) return null;
  const refs = value.map((each) => (typeof each === 'object' && each !== null && 'ref' in each ? each.ref : -1));
  return refs.includes(-1) ? null : refs;
}

export function sameValue(a: StepValue | undefined, b: StepValue | undefined): boolean {
  if (a === b) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false;
  if (Array.isArray(a)) return Array.isArray(b) && a.length === b.length && a.every((value, i) => sameValue(value, b[i]));
  if (Array.isArray(b)) return false;
  if ('ref' in a) return 'ref' in b && a.ref === b.ref;
  if ('enum' in a) return 'enum' in b && a.enum === b.enum;
  if ('bin' in a) return 'bin' in b && a.bin === b.bin;
  if ('typed' in a) return 'typed' in b && a.typed === b.typed && sameValue(a.value, b.value);
  return 'derived' in a && 'derived' in b;
}

// ---- doing it elsewhere

/// The line that an operation leaves behind, given what stands there.
function result(op: LineOp | GoneOp, now: LineState): LineState {
  if (op.o === 'gone') return undefined;
  const { t: type, p, m } = op;
  if (!m) return { type, params: p };
  const here = now?.type === type ? refsIn(now.params[m.i]) : null;
  const members = [...new Set([...(here ?? []), ...m.add])].filter((id) => !m.cut.includes(id));
  // a relation without members is none
  if (!members.length) return undefined;
  // where nobody else has written, the list also gets its order back
  const meant = refsIn(p[m.i])!;
  if (meant.length === members.length && meant.every((id) => members.includes(id))) return { type, params: here ? now!.params.with(m.i, p[m.i]) : p };
  return { type, params: (here ? now! : { params: p }).params.with(m.i, members.map((ref) => ({ ref }))) };
}

export function applyOp(file: IfcFile, op: Op): void {
  if (op.o === 'g') return;
  putLine(file, op.id, result(op, stateOf(file, op.id)));
}

/// Writes a line. One that comes back to what the file said gets its own bytes again.
function putLine(file: IfcFile, id: number, line: LineState): void {
  if (!line) {
    if (file.has(id)) removeLine(file, id);
    return;
  }
  const { type, params } = line;
  if (file.record(id) >= 0 && (file.edits.has(id) || file.gone.has(id))) {
    restoreLine(file, id);
    const read = stateOf(file, id);
    if (read?.type === type && sameValue(read.params, params)) return;
  }
  setLine(file, id, type, params);
}

/// What takes an operation back, worked out before it is applied.
export function invertOp(file: IfcFile, op: Op): Op {
  if (op.o === 'g') return op;
  const now = stateOf(file, op.id);
  return opsBetween(file, op.id, now, result(op, now))?.inverse ?? (now ? lineOp(op.id, now, {}) : { o: 'gone', id: op.id });
}

/// The group marker stands first in both directions.
export const reversed = (ops: readonly Op[]): Op[] => [...ops.filter(({ o }) => o === 'g'), ...ops.filter(({ o }) => o !== 'g').reverse()];

export function touchedBy(ops: readonly Op[]): TouchedItem[] {
  const items = new Map<string, TouchedItem>();
  for (const op of ops) {
    if (op.o === 'g') continue;
    const k = keyOf(op.id);
    const item: TouchedItem = op.o === 'gone' ? { k, m: 'd' } : op.n ? { k, m: 'c' } : { k, m: 'p', f: op.m ? 'members' : 'line' };
    if (!items.has(k + item.m)) items.set(k + item.m, item);
  }
  return [...items.values()];
}

// ---- reading what others send

const DEEPEST = 40;

/// The operations in a message, or null when one of them is none that a file could hold. Names and binaries go
/// into the file as they are, so nothing else than their letters may stand in them.
export function readOps(value: unknown): Op[] | null {
  if (!Array.isArray(value)) return null;
  const ops = value.map(readOp);
  return ops.includes(null) ? null : (ops as Op[]);
}

const isId = (id: unknown): id is number => Number.isInteger(id) && (id as number) > 0 && (id as number) < 2 ** 32;

function readOp(value: Record<string, unknown> | null): Op | null {
  if (!value || typeof value !== 'object') return null;
  const { o, id, t, p, n, m } = value;
  if (o === 'g') return typeof value.g === 'string' ? { o, g: value.g.slice(0, 40) } : null;
  if (!isId(id)) return null;
  if (o === 'gone') return { o, id };
  if (o !== 'line' || typeof t !== 'string' || !/^IFC[A-Z0-9]+$/.test(t) || !Array.isArray(p)) return null;
  const params = readValue(p as Packed[], 0);
  if (!Array.isArray(params)) return null;
  const members = m === undefined ? undefined : readMembers(m, params);
  if (members === null) return null;
  return { o, id, t, p: params, ...(n === 1 && { n }), ...(members && { m: members }) };
}

function readMembers(value: unknown, params: StepValue[]): MembersChange | null {
  const { i, add, cut } = (value ?? {}) as Record<string, unknown>;
  const ids = (list: unknown): list is number[] => Array.isArray(list) && list.every(isId);
  if (!Number.isInteger(i) || !ids(add) || !ids(cut) || !refsIn(params[i as number])) return null;
  return { i: i as number, add, cut };
}

/// Undefined for what no file can hold.
function readValue(value: Packed, depth: number): StepValue | undefined {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  if (typeof value !== 'object' || value instanceof Uint8Array || depth > DEEPEST) return undefined;
  if (Array.isArray(value)) {
    const members = value.map((member) => readValue(member, depth + 1));
    return members.includes(undefined) ? undefined : (members as StepValue[]);
  }
  const { ref, enum: item, bin, typed, value: inner, derived } = value as Record<string, Packed>;
  if (ref !== undefined) return isId(ref) ? { ref } : undefined;
  if (item !== undefined) return isName(item) ? { enum: item } : undefined;
  if (bin !== undefined) return typeof bin === 'string' && /^[0-3][\dA-F]*$/.test(bin) ? { bin } : undefined;
  if (typed !== undefined) {
    const held = readValue(inner, depth + 1);
    return isName(typed) && held !== undefined ? { typed, value: held } : undefined;
  }
  return derived === true ? DERIVED : undefined;
}

const isName = (value: unknown): value is string => typeof value === 'string' && /^\w{1,100}$/.test(value);

/// What would break the file: a class that the schema doesn't have, a reference to a line that isn't there, a line
/// taken away that others still need.
export function faultIn(file: IfcFile, ops: readonly Op[]): 'invalid' | null {
  const written = new Map(ops.flatMap((op) => (op.o === 'line' ? [[op.id, op]] : [])));
  const gone = new Set(ops.flatMap((op) => (op.o === 'gone' ? op.id : [])));
  const there = (id: number) => !gone.has(id) && (written.has(id) || file.has(id));
  for (const op of written.values()) {
    if (!file.schema.has(op.t)) return 'invalid';
    // of a list that others write as well, only what this edit adds is its own
    const refs = op.m ? [...op.m.add, ...op.p.flatMap((value, i) => (i === op.m!.i ? [] : refsWithin(value)))] : refsWithin(op.p);
    if (!refs.every(there)) return 'invalid';
  }
  return leftBehind(file, gone, written).length ? 'invalid' : null;
}

/// Lines that would still refer to removed ones.
export function leftBehind(file: IfcFile, gone: ReadonlySet<number>, written: ReadonlyMap<number, LineOp> = new Map()): number[] {
  if (!gone.size) return [];
  const index = lineIndex(file);
  const left = new Set<number>();
  for (const id of gone) {
    for (const user of index.users(id)) {
      if (gone.has(user)) continue;
      const rewritten = written.get(user);
      if (!rewritten || (rewritten.m && !rewritten.m.cut.includes(id))) left.add(user);
    }
  }
  return [...left];
}

/// Every line that a value refers to, at any depth.
export function refsWithin(value: StepValue): number[] {
  if (typeof value !== 'object' || value === null) return [];
  if (Array.isArray(value)) return value.flatMap(refsWithin);
  if ('ref' in value) return [value.ref];
  return 'typed' in value ? refsWithin(value.value) : [];
}
