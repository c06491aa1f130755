/// Who refers to a line, and which lines carry a GlobalId: what an edit must know so that its cost grows
/// with the change and not with the file. One index serves a file for its whole life. What the file held
/// when it was read is indexed once, in typed arrays, since those bytes never change; the lines written
/// since lie over it and follow every write. Writes that reach the file by another road are noticed by its
/// version and caught up with on the next question.

import { runInSlices } from '../../base/slices';
import { GeoCtx } from '../ifc/geometry/context';
import type { IfcFile } from '../ifc/model';
import { parseParams } from '../ifc/step';
import type { StepValue } from '../ifc/types';

const indexes = new WeakMap<IfcFile, LineIndex>();

export function lineIndex(file: IfcFile): LineIndex {
  let index = indexes.get(file);
  if (!index) indexes.set(file, (index = new LineIndex(file)));
  return index;
}

const preparing = new WeakMap<IfcFile, Promise<void>>();

/// Builds the index ahead, in slices, so that the first edit of a large model does not wait for it.
export function prepareLineIndex(file: IfcFile, giveBack: () => Promise<unknown>, sliceMs?: number): Promise<void> {
  let ready = preparing.get(file);
  if (!ready) preparing.set(file, (ready = runInSlices(lineIndex(file).build(), giveBack, sliceMs)));
  return ready;
}

/// What the index keeps of one written line.
interface Written {
  type: string;
  params: StepValue[]; // the list in the file's edits, by which a later write is recognised
  guid: string | null;
}

/// What a file's units are read from.
const UNIT_CLASSES = new Set(['IFCPROJECT', 'IFCUNITASSIGNMENT', 'IFCSIUNIT', 'IFCCONVERSIONBASEDUNIT', 'IFCMEASUREWITHUNIT']);

/// Whose names every part of the application asks for: its own records lie in such sets.
const NAMED_OFTEN = ['IFCPROPERTYSET', 'IFCPROPERTYSINGLEVALUE'];

const MANY = 64; // users of one line
const SLICE = 1024; // records between two looks at the clock
const MOST_LOGGED = 20_000; // written lines that are remembered, up to twice as many

export class LineIndex {
  private seen: number; // the file's version that `written` belongs to
  private log: { id: number; version: number }[] = []; // lines written, with the file's version after it
  private logged: number; // the version since which the log knows every line
  private written = new Map<number, Written>();
  /// Line to the written lines that refer to it, and how often: mostly one does, and once.
  private namedBy = new Map<number, number | Map<number, number>>();
  private writtenOf = new Map<string, Set<number>>(); // by class
  private guids = new Map<string, Set<number>>(); // of written lines
  private named = new Map<string, WrittenTexts[]>(); // of written lines, by class: those that were asked for
  private records = new Map<string, Uint32Array>(); // of the file as read, by class
  private texts = new Map<string, ScannedTexts>(); // by class and attribute
  private references: ScannedReferences | null = null;
  private scannedGuids: ScannedGuids | null = null;
  private stamps = new Map<string, number>(); // class to the count of changes to its lines
  private kept = new Map<string, { stamp: number; value: unknown }>();
  private reader: GeoCtx | null = null;
  private strays = 0; // catch-ups that could not tell which classes had changed

  constructor(readonly file: IfcFile) {
    this.logged = file.version;
    this.seen = file.edits.size || file.gone.size ? -1 : file.version;
  }

  /// Reads attributes of lines by name, placements and units.
  get read(): GeoCtx {
    this.catchUp();
    return (this.reader ??= new GeoCtx(this.file));
  }

  /// The live lines that refer to a line, each once, in rising order.
  users(id: number): number[] {
    const found = new Set<number>();
    this.someUser(id, (user) => (found.add(user), false));
    return [...found].sort((a, b) => a - b);
  }

  /// Those of one class.
  usersOf(id: number, type: string): number[] {
    this.catchUp();
    const { edits, gone, ix } = this.file;
    const found = new Set<number>();
    if (id <= ix.maxId) {
      this.references ??= finish(new ScannedReferences(this.file));
      for (const user of this.references.usersOf(id, type)) if (!edits.has(user) && !gone.has(user)) found.add(user);
    }
    const written = this.namedBy.get(id);
    if (written !== undefined) for (const user of usersIn(written)) if (edits.get(user)?.type === type) found.add(user);
    return found.size > 1 ? [...found].sort((a, b) => a - b) : [...found];
  }

  /// Whether some live line that refers to a line passes a test. It stops at the first.
  someUser(id: number, test: (user: number) => boolean): boolean {
    this.catchUp();
    const { edits, gone, ix } = this.file;
    // lines made since the file was read are named by others of their kind only
    if (id <= ix.maxId) {
      this.references ??= finish(new ScannedReferences(this.file));
      const scanned = this.references.users(id);
      for (let i = 0; i < scanned.length; i++) if (!edits.has(scanned[i]) && !gone.has(scanned[i]) && test(scanned[i])) return true;
    }
    const written = this.namedBy.get(id);
    if (written !== undefined) for (const user of usersIn(written)) if (test(user)) return true;
    return false;
  }

  /// The live lines with a GlobalId, in rising order. Files may hold one twice.
  withGuid(guid: string): number[] {
    this.catchUp();
    this.scannedGuids ??= finish(new ScannedGuids(this.file));
    const { edits, gone } = this.file;
    const scanned = this.scannedGuids.find(guid).filter((id) => !edits.has(id) && !gone.has(id));
    return [...scanned, ...(this.guids.get(guid) ?? [])].sort((a, b) => a - b);
  }

  /// The live lines of one class, subtypes left out: first those that the file was read with, in its order.
  ofType(type: string): number[] {
    this.catchUp();
    return [...this.untouched(this.recordsOf(type)), ...(this.writtenOf.get(type) ?? [])];
  }

  /// The live lines of one class that have a text in an attribute, in the same order.
  withText(type: string, attribute: string, text: string): number[] {
    this.catchUp();
    const at = this.file.schema.entity(type)?.index[attribute];
    if (at === undefined) return [];
    const records = finish(this.textsOf(type, attribute, at)).find(text);
    return [...this.untouched(records), ...(this.writtenTexts(type, at).get(text) ?? [])];
  }

  /// Whether some live line of a class has a text in an attribute.
  hasText(type: string, attribute: string, text: string): boolean {
    this.catchUp();
    const at = this.file.schema.entity(type)?.index[attribute];
    if (at === undefined) return false;
    if (this.writtenTexts(type, at).get(text)?.size) return true;
    const { edits, gone, ix } = this.file;
    return finish(this.textsOf(type, attribute, at)).find(text).some((record) => !edits.has(ix.ids[record]) && !gone.has(ix.ids[record]));
  }

  private writtenTexts(type: string, at: number): ReadonlyMap<string, Set<number>> {
    const all = this.named.get(type) ?? [];
    let found = all.find((each) => each.at === at);
    if (!found) {
      found = { at, lines: new Map() };
      this.named.set(type, [...all, found]);
      for (const id of this.writtenOf.get(type) ?? []) addText(found, id, textOf(this.file.params(id)?.[at]));
    }
    return found.lines;
  }

  private textsOf(type: string, attribute: string, at: number): ScannedTexts {
    const key = `${type}.${attribute}`;
    let texts = this.texts.get(key);
    if (!texts) this.texts.set(key, (texts = new ScannedTexts(this.file, this.recordsOf(type), at)));
    return texts;
  }

  /// The lines of some scanned records that stand as they were read.
  private untouched(records: Iterable<number>): number[] {
    const { edits, gone, ix } = this.file;
    const found: number[] = [];
    for (const record of records) {
      const id = ix.ids[record];
      if (!edits.has(id) && !gone.has(id)) found.push(id);
    }
    return found;
  }

  private recordsOf(type: string): Uint32Array {
    let records = this.records.get(type);
    if (!records) {
      const { ix, tables } = this.file;
      const at = ix.names.indexOf(type);
      const ids = tables.sorted.subarray(...(at > 0 ? [tables.typeStarts[at], tables.typeStarts[at + 1]] : [0, 0]));
      this.records.set(type, (records = new Uint32Array(ids.length)));
      for (let i = 0; i < ids.length; i++) records[i] = this.file.record(ids[i]);
    }
    return records;
  }

  /// Something worked out from all lines of some classes, kept until a line of one of them changes. Names
  /// are upper case and matched as they are: subtypes are classes of their own.
  derive<T>(name: string, classes: readonly string[], work: () => T): T {
    this.catchUp();
    const stamp = this.stampOf(classes);
    const kept = this.kept.get(name);
    if (kept?.stamp === stamp) return kept.value as T; // the name stands for one type of answer
    const value = work();
    this.kept.set(name, { stamp, value });
    return value;
  }

  /// The lines written, made or deleted since the file had a version, by undo and redo too. Null when that
  /// is not known any more: then everything may have changed.
  changedSince(version: number): ReadonlySet<number> | null {
    this.catchUp();
    if (version < this.logged) return null;
    const changed = new Set<number>();
    for (let at = this.log.length - 1; at >= 0 && this.log[at].version > version; at--) changed.add(this.log[at].id);
    return changed;
  }

  /// Counts only rise, so the same sum means that none has changed.
  private stampOf(classes: readonly string[]): number {
    let sum = this.strays;
    for (const type of classes) sum += this.stamps.get(type) ?? 0;
    return sum;
  }

  /// Tells the index of a write: the lines, the class that the first had before, and the file's version then.
  wrote(ids: number[], wasType: string | undefined, wasVersion: number): void {
    if (this.seen !== wasVersion) return; // something else came before it; the next question catches up
    if (wasType) this.stamp(wasType);
    const { version } = this.file;
    for (const id of ids) {
      this.follow(id);
      this.log.push({ id, version });
    }
    if (this.log.length > 2 * MOST_LOGGED) this.logged = this.log.splice(0, this.log.length - MOST_LOGGED).at(-1)!.version;
    this.seen = version;
  }

  /// Builds what is not there yet, in short steps.
  *build(): Generator<void> {
    if (!this.references) {
      const references = new ScannedReferences(this.file);
      yield* references.build();
      this.references = references;
    }
    if (!this.scannedGuids) {
      const guids = new ScannedGuids(this.file);
      yield* guids.build();
      this.scannedGuids = guids;
    }
    for (const type of NAMED_OFTEN) {
      const at = this.file.schema.entity(type)?.index.Name;
      if (at === undefined) continue;
      const texts = this.textsOf(type, 'Name', at);
      yield;
      yield* texts.build();
    }
  }

  private catchUp(): void {
    if (this.seen === this.file.version) return;
    for (const id of this.written.keys()) if (!this.file.edits.has(id)) this.follow(id);
    for (const [id, line] of this.file.edits) if (this.written.get(id)?.params !== line.params) this.follow(id);
    this.reader = null;
    this.strays++; // scanned lines may have been removed, which leaves no trace
    this.log = [];
    this.logged = this.seen = this.file.version;
  }

  /// Brings what is kept of one line in step with the file.
  private follow(id: number): void {
    const old = this.written.get(id);
    const line = this.file.edits.get(id);
    if (old) this.stamp(old.type);
    if (line) this.stamp(line.type);
    if (old?.type !== line?.type) {
      if (old) this.writtenOf.get(old.type)?.delete(id);
      if (line) this.writtenOf.set(line.type, (this.writtenOf.get(line.type) ?? new Set()).add(id));
    }
    const guid = line && isRooted(this.file, line.type) && typeof line.params[0] === 'string' ? line.params[0] : null;

    this.recount(id, old?.params ?? [], line?.params ?? []);
    this.rename(id, old, line);

    if (old?.guid !== guid) {
      if (old?.guid) this.guids.get(old.guid)?.delete(id);
      if (guid) {
        const ids = this.guids.get(guid) ?? new Set();
        this.guids.set(guid, ids.add(id));
      }
    }
    if (line) this.written.set(id, { type: line.type, params: line.params, guid });
    else this.written.delete(id);
  }

  private rename(id: number, old: Written | undefined, line: Omit<Written, 'guid'> | undefined): void {
    if (old) this.renameIn(old.type, id, old, line);
    if (line && line.type !== old?.type) this.renameIn(line.type, id, old, line);
  }

  private renameIn(type: string, id: number, old: Written | undefined, line: Omit<Written, 'guid'> | undefined): void {
    for (const texts of this.named.get(type) ?? []) {
      const before = old?.type === type ? textOf(old.params[texts.at]) : null;
      const now = line?.type === type ? textOf(line.params[texts.at]) : null;
      if (before === now) continue;
      if (before !== null) texts.lines.get(before)?.delete(id);
      addText(texts, id, now);
    }
  }

  /// Counts the references that a list of values lost and won. Long lists mostly win or lose single members
  /// and keep the others.
  private recount(user: number, before: readonly StepValue[], after: readonly StepValue[]): void {
    const least = Math.min(before.length, after.length);
    let same = 0; // members at the end that stay
    while (same < least && before[before.length - 1 - same] === after[after.length - 1 - same]) same++;
    const most = Math.max(before.length, after.length) - same;
    for (let i = 0; i < most; i++) {
      const old = i < before.length - same ? before[i] : undefined;
      const value = i < after.length - same ? after[i] : undefined;
      if (old === value) continue;
      if (Array.isArray(old) && Array.isArray(value)) {
        this.recount(user, old, value);
      } else {
        this.tally(user, old, -1);
        this.tally(user, value, 1);
      }
    }
  }

  private tally(user: number, value: StepValue | undefined, step: 1 | -1): void {
    if (typeof value !== 'object' || value === null) return;
    if (Array.isArray(value)) for (const member of value) this.tally(user, member, step);
    else if ('ref' in value) this.count(value.ref, user, step);
    else if ('typed' in value) this.tally(user, value.value, step);
  }

  private count(target: number, user: number, step: 1 | -1): void {
    let users = this.namedBy.get(target);
    if (users === undefined) return void (step > 0 && this.namedBy.set(target, user));
    if (typeof users === 'number') {
      if (users === user && step < 0) return void this.namedBy.delete(target);
      this.namedBy.set(target, (users = new Map([[users, 1]])));
    }
    const places = (users.get(user) ?? 0) + step;
    if (places) users.set(user, places);
    else users.delete(user);
    if (!users.size) this.namedBy.delete(target);
  }

  private stamp(type: string): void {
    this.stamps.set(type, (this.stamps.get(type) ?? 0) + 1);
    if (UNIT_CLASSES.has(type)) this.reader = null;
  }
}

const usersIn = (users: number | Map<number, number>): Iterable<number> => (typeof users === 'number' ? [users] : users.keys());

/// The texts that written lines of one class have in one attribute.
interface WrittenTexts {
  at: number;
  lines: Map<string, Set<number>>;
}

function addText({ lines }: WrittenTexts, id: number, text: string | null): void {
  if (text === null) return;
  const same = lines.get(text);
  if (same) same.add(id);
  else lines.set(text, new Set([id]));
}

function textOf(value: StepValue | undefined): string | null {
  if (typeof value === 'object' && value !== null && 'typed' in value) return textOf(value.value);
  return typeof value === 'string' ? value : null;
}

/// Every reference in some parameters, lists and typed values included.
export function referencesOf(params: readonly StepValue[], found: number[] = []): number[] {
  for (const value of params) {
    if (value === null || typeof value !== 'object') continue;
    if (Array.isArray(value)) referencesOf(value, found);
    else if ('ref' in value) found.push(value.ref);
    else if ('typed' in value) referencesOf([value.value], found);
  }
  return found;
}

function isRooted(file: IfcFile, type: string): boolean {
  return file.schema.entity(type)?.attrs[0]?.name === 'GlobalId';
}

function finish<T extends { build(): Iterator<void> }>(part: T): T {
  const steps = part.build();
  while (!steps.next().done);
  return part;
}

const HASH = 35; // #
const QUOTE = 39; // '
const DOUBLE_QUOTE = 34;
const SLASH = 47;
const OPEN = 40;
const COMMA = 44;
const STAR = 42;

/// The references of the file as read, read straight from its bytes: for each record, the lines that name it.
class ScannedReferences {
  private first: Uint32Array; // where a record's users begin; they end where the next one's begin
  private user = new Uint32Array(0);
  private readonly sorted = new Map<number, Map<string, number[]>>(); // users by class, of lines that have many

  constructor(private file: IfcFile) {
    this.first = new Uint32Array(file.ix.count + 2);
  }

  users(id: number): Uint32Array {
    const record = this.file.record(id);
    return record < 0 ? this.user.subarray(0, 0) : this.user.subarray(this.first[record], this.first[record + 1]);
  }

  /// Those that were read as lines of a class. Thousands of elements may share a shape, and ask one after the other who
  /// else uses it.
  usersOf(id: number, type: string): readonly number[] {
    const { ix } = this.file;
    const classOf = (user: number) => ix.names[ix.types[this.file.record(user)]];
    const users = this.users(id);
    if (users.length <= MANY) return Array.from(users).filter((user) => classOf(user) === type);
    let sorted = this.sorted.get(id);
    if (!sorted) {
      this.sorted.set(id, (sorted = new Map()));
      for (const user of users) {
        const same = sorted.get(classOf(user));
        if (same) same.push(user);
        else sorted.set(classOf(user), [user]);
      }
    }
    return sorted.get(type) ?? [];
  }

  *build(): Generator<void> {
    const { file, first } = this;
    // counted two places ahead and summed up; filling then moves each start one place back
    yield* this.walk((_user, target) => {
      const record = file.record(target);
      if (record >= 0) first[record + 2]++;
    });
    for (let i = 1; i < first.length; i++) {
      first[i] += first[i - 1];
      if (i % (100 * SLICE) === 0) yield;
    }
    yield;
    const users = new Uint32Array(first[first.length - 1]);
    yield* this.walk((user, target) => {
      const record = file.record(target);
      if (record >= 0) users[first[record + 1]++] = user;
    });
    this.user = users;
  }

  private *walk(visit: (user: number, target: number) => void): Generator<void> {
    const { bytes, ix } = this.file;
    for (let record = 0; record < ix.count; record++) {
      if (record % SLICE === SLICE - 1) yield;
      const user = ix.ids[record];
      if (this.file.record(user) !== record) continue; // a later record of the same number counts
      const end = ix.ends[record];
      for (let at = ix.starts[record]; at < end; at++) {
        const byte = bytes[at];
        if (byte === HASH) {
          let id = 0;
          for (let digit = bytes[at + 1] - 48; digit >= 0 && digit <= 9; digit = bytes[++at + 1] - 48) id = id * 10 + digit;
          visit(user, id);
        } else if (byte === QUOTE || byte === DOUBLE_QUOTE) {
          // a doubled quote ends one text and begins the next, which comes to the same
          for (at++; at < end && bytes[at] !== byte; at++);
        } else if (byte === SLASH && bytes[at + 1] === STAR) {
          for (at += 2; at < end && !(bytes[at] === STAR && bytes[at + 1] === SLASH); at++);
          at++;
        }
      }
    }
  }
}

/// The GlobalIds of the file as read, in a hash table of record numbers; the texts stay in the bytes.
class ScannedGuids {
  private slots = new Int32Array(2); // record number + 1, or 0
  private unusual = new Map<string, number[]>(); // those not written as plain text

  constructor(private file: IfcFile) {}

  find(guid: string): number[] {
    const { bytes, ix } = this.file;
    const found = [...(this.unusual.get(guid) ?? [])];
    const code = Uint8Array.from(guid, (letter) => letter.charCodeAt(0));
    const mask = this.slots.length - 1;
    for (let slot = hash(code, 0, code.length) & mask; this.slots[slot]; slot = (slot + 1) & mask) {
      const record = this.slots[slot] - 1;
      const start = ix.starts[record] + 2;
      if (bytes[start + code.length] === QUOTE && code.every((byte, i) => byte === bytes[start + i])) found.push(ix.ids[record]);
    }
    return found;
  }

  *build(): Generator<void> {
    const { bytes, ix } = this.file;
    const rooted = ix.names.map((type) => type !== '' && isRooted(this.file, type));
    let count = 0;
    for (let record = 0; record < ix.count; record++) if (rooted[ix.types[record]]) count++;
    const slots = new Int32Array(2 ** Math.ceil(Math.log2(2 * count + 2)));
    const mask = slots.length - 1;
    for (let record = 0; record < ix.count; record++) {
      if (record % SLICE === SLICE - 1) yield;
      if (!rooted[ix.types[record]]) continue;
      const start = ix.starts[record] + 2;
      let end = start;
      while (isPlain(bytes[end])) end++;
      if (bytes[start - 1] === QUOTE && bytes[end] === QUOTE && bytes[end + 1] !== QUOTE) {
        let slot = hash(bytes, start, end) & mask;
        while (slots[slot]) slot = (slot + 1) & mask;
        slots[slot] = record + 1;
      } else {
        this.addUnusual(ix.ids[record]);
      }
    }
    this.slots = slots;
  }

  private addUnusual(id: number): void {
    let guid: StepValue | undefined;
    try {
      guid = this.file.params(id)?.[0];
    } catch {
      return; // a line that does not read has no GlobalId
    }
    if (typeof guid === 'string') this.unusual.set(guid, [...(this.unusual.get(guid) ?? []), id]);
  }
}

const LONG = 1000; // characters that a text is put together from at once

/// The texts that the records of one class have in one attribute, as they were read.
class ScannedTexts {
  private readonly found = new Map<string, number[]>();
  private next = 0; // of the records, so that building can be taken up anywhere

  constructor(
    private file: IfcFile,
    private records: Uint32Array,
    private place: number,
  ) {}

  find(text: string): readonly number[] {
    return this.found.get(text) ?? [];
  }

  *build(): Generator<void> {
    while (this.next < this.records.length) {
      const record = this.records[this.next++];
      const text = this.read(record);
      if (text !== null) {
        const same = this.found.get(text);
        if (same) same.push(record);
        else this.found.set(text, [record]);
      }
      if (this.next % SLICE === 0) yield;
    }
  }

  /// Plain texts are read where they stand. Whatever is written in another way is left to the parser.
  private read(record: number): string | null {
    const { bytes, ix } = this.file;
    const end = ix.ends[record];
    let at = ix.starts[record] + 1;
    for (let place = 0; place < this.place; at++) {
      const byte = bytes[at];
      if (byte === QUOTE) for (at++; at < end && bytes[at] !== QUOTE; at++);
      else if (byte === COMMA) place++;
      else if (byte === OPEN || byte === SLASH || at >= end) return this.parse(record);
    }
    if (bytes[at] !== QUOTE) return this.parse(record);
    const start = ++at;
    while (isPlain(bytes[at])) at++;
    const ends = bytes[at] === QUOTE && bytes[at + 1] !== QUOTE;
    return ends && at - start < LONG ? String.fromCharCode(...bytes.subarray(start, at)) : this.parse(record);
  }

  private parse(record: number): string | null {
    const { bytes, ix } = this.file;
    try {
      return textOf(parseParams(bytes, ix.starts[record], ix.ends[record])[this.place]);
    } catch {
      return null; // a line that does not read has no text
    }
  }
}

/// The characters of GlobalIds, and all others that stand for themselves in a STEP text.
const isPlain = (byte: number) => byte >= 32 && byte < 127 && byte !== QUOTE && byte !== 92;

/// FNV-1a.
function hash(bytes: Uint8Array, start: number, end: number): number {
  let value = 0x811c9dc5;
  for (let i = start; i < end; i++) value = Math.imul(value ^ bytes[i], 0x01000193);
  return value >>> 0;
}
