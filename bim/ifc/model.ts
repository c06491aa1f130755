/// The line model of one IFC file: the bytes as read with their scan index, and over them the lines written
/// and removed since. A record is parsed when somebody asks for it. Saving copies every untouched record
/// byte for byte.

import { joinBytes } from '../../base/bytes';
import { schemaFor, type Schema, type SchemaKey } from './schema';
import { formatValue, hasParameter, parseComplex, parseParams, refsAt, scanStep, StepError, type ComplexPart, type ScanIndex, type ScanProblem, type StepHeader } from './step';
import type { StepValue } from './types';

export interface WrittenLine {
  type: string; // upper case
  params: StepValue[];
}

export interface SaveOptions {
  stamp?: string; // FILE_NAME's time stamp; the time of saving when absent
  chunk?: number; // bytes gathered for one write
}

/// Who refers to a line. Lists hold a line once for every reference it makes.
export interface RefIndex {
  get(id: number): readonly number[] | undefined;
  has(id: number): boolean;
}

/// What makes the records of a scan quick to find, in flat arrays, so that one thread can make them for others.
export interface LineTables {
  /// Whether every id is above the one before, as most programs write them: none stands twice then.
  rising: boolean;
  slots?: Int32Array; // record by id, -1 where there is none; absent where ids are sparse
  sorted: Uint32Array; // ids, type after type
  typeStarts: Uint32Array; // where a type begins in `sorted`, and the end
}

export function tablesOf({ count, ids, types, names, maxId }: ScanIndex): LineTables {
  let rising = true;
  for (let i = 1; rising && i < count; i++) rising = ids[i] > ids[i - 1];
  // the later of two records of one id counts
  let slots: Int32Array | undefined;
  if (maxId <= 4 * count + 1_000_000) {
    slots = new Int32Array(maxId + 1).fill(-1);
    for (let i = 0; i < count; i++) slots[ids[i]] = i;
  }
  const last = rising || slots ? undefined : sparseSlots(ids, count);
  const counts = (i: number) => rising || (slots ? slots[ids[i]] : last!.get(ids[i])) === i;
  const next = new Uint32Array(names.length + 1); // where the next id of a type goes
  for (let i = 0; i < count; i++) if (counts(i)) next[types[i] + 1]++;
  for (let type = 0; type < names.length; type++) next[type + 1] += next[type];
  const typeStarts = next.slice();
  const sorted = new Uint32Array(next[names.length]);
  for (let i = 0; i < count; i++) if (counts(i)) sorted[next[types[i]]++] = ids[i];
  return { rising, slots, sorted, typeStarts };
}

function sparseSlots(ids: Uint32Array, count: number): Map<number, number> {
  const slots = new Map<number, number>();
  for (let i = 0; i < count; i++) slots.set(ids[i], i);
  return slots;
}

const MOST_CACHED = 100_000;
const MOST_TOLD = 1000; // problems

export class IfcFile {
  readonly header: StepHeader;
  readonly schema: Schema;
  readonly schemaName: SchemaKey;
  readonly fileSchema: string;
  readonly errors: ScanProblem[];
  maxId: number;
  readonly edits = new Map<number, WrittenLine>();
  readonly gone = new Set<number>();
  readonly cache = new Map<number, StepValue[]>();
  version = 0;
  /// Hears of each line before it changes.
  watch?: (id: number) => void;
  /// Where the numbers of other people's new lines begin: writing those leaves `maxId` as it is.
  othersFrom = Infinity;

  private readonly slots: Int32Array | Map<number, number>;
  /// Scanned ids of every type, in file order: views of one array.
  private readonly byType: Map<string, Uint32Array>;
  private readonly unread = new Set<number>(); // scanned lines that turned out not to read
  private references: References | undefined;
  private readonly inverses = new Map<string, Inverse>();
  private readonly building = new Set<Inverse>();
  private readonly rising: boolean;
  /// Where all records lie, once saving found that the untouched ones are a single run.
  private whole: [from: number, to: number] | undefined;

  constructor(
    readonly bytes: Uint8Array,
    readonly ix: ScanIndex = scanStep(bytes),
    readonly tables: LineTables = tablesOf(ix),
  ) {
    this.header = ix.header;
    this.schema = schemaFor(ix.schema);
    this.schemaName = this.schema.name;
    this.fileSchema = ix.schema;
    this.errors = ix.errors ?? [];
    this.maxId = ix.maxId;
    const { rising, slots, sorted, typeStarts } = tables;
    this.rising = rising;
    this.slots = slots ?? sparseSlots(ix.ids, ix.count);
    this.byType = new Map(ix.names.map((name, type) => [name, sorted.subarray(typeStarts[type], typeStarts[type + 1])]));
  }

  /// The index of a line's scanned record, or -1.
  record(id: number): number {
    if (this.slots instanceof Map) return this.slots.get(id) ?? -1;
    return this.slots[id] ?? -1;
  }

  /// Whether a record counts, or a later one of the same id does.
  private counts(i: number): boolean {
    return this.rising || this.record(this.ix.ids[i]) === i;
  }

  has(id: number): boolean {
    return this.edits.has(id) || (this.record(id) >= 0 && !this.gone.has(id));
  }

  type(id: number): string | undefined {
    const written = this.edits.get(id);
    if (written) return written.type;
    const at = this.record(id);
    return at < 0 || this.gone.has(id) ? undefined : this.ix.names[this.ix.types[at]];
  }

  /// The list is the model's own: whoever changes a line writes a new one.
  params(id: number): StepValue[] | null {
    const written = this.edits.get(id);
    if (written) return written.params;
    const cached = this.cache.get(id);
    if (cached) return cached;
    const at = this.record(id);
    if (at < 0 || this.gone.has(id) || this.ix.types[at] === 0) return null;
    const params = parseParams(this.bytes, this.ix.starts[at], this.ix.ends[at]);
    if (this.cache.size >= MOST_CACHED) this.cache.clear();
    this.cache.set(id, params);
    return params;
  }

  complex(id: number): ComplexPart[] | null {
    const at = this.record(id);
    if (at < 0 || this.gone.has(id) || this.edits.has(id) || this.ix.types[at] !== 0) return null;
    return parseComplex(this.bytes, this.ix.starts[at], this.ix.ends[at]);
  }

  /// The same, but a line that does not read counts as one that isn't there: a single one must not keep people
  /// from the rest of their model. It is told in `errors`, and keeps its bytes when the file is saved.
  readable(id: number): StepValue[] | null {
    if (this.unread.has(id) && this.scanned(id) >= 0) return null;
    try {
      return this.params(id);
    } catch (error) {
      if (!(error instanceof StepError)) throw error;
      this.unread.add(id);
      if (this.errors.length < MOST_TOLD) this.errors.push({ at: this.ix.starts[this.record(id)], text: `#${id} (${this.type(id)}): ${error.message}` });
      return null;
    }
  }

  /// The value of an attribute by name: null when unset or not readable, undefined when there is no such line or
  /// attribute.
  attr(id: number, name: string): StepValue | undefined {
    const type = this.type(id);
    const place = type ? this.schema.entity(type)?.index[name] : undefined;
    if (place === undefined) return undefined;
    return this.readable(id)?.[place] ?? null;
  }

  /// Whether an attribute has a value. Like `refs`, it doesn't read the line: these two are for questions to
  /// very many lines.
  isSet(id: number, name: string): boolean {
    const at = this.scanned(id);
    if (at < 0) return (this.attr(id, name) ?? null) !== null;
    const place = this.placeOf(at, name);
    return place !== undefined && hasParameter(this.bytes, this.ix.starts[at], this.ix.ends[at], place);
  }

  /// The lines that an attribute refers to, itself or as members of its list.
  refs(id: number, name: string): number[] {
    const at = this.scanned(id);
    if (at >= 0) {
      const place = this.placeOf(at, name);
      return place === undefined ? [] : refsAt(this.bytes, this.ix.starts[at], this.ix.ends[at], place);
    }
    const value = this.attr(id, name);
    return (Array.isArray(value) ? value : [value]).map(refOf).filter((ref) => ref !== undefined);
  }

  /// The record of a line that stands as it was read, or -1.
  private scanned(id: number): number {
    return this.edits.has(id) || this.gone.has(id) ? -1 : this.record(id);
  }

  private placeOf(record: number, name: string): number | undefined {
    return this.schema.entity(this.ix.names[this.ix.types[record]])?.index[name];
  }

  ids(): number[] {
    const ids: number[] = [];
    this.eachScanned((id) => ids.push(id));
    for (const id of this.edits.keys()) ids.push(id);
    return ids;
  }

  ofType(type: string, inherited = false): number[] {
    const wanted = inherited ? this.schema.subtypes(type) : [type];
    const ids: number[] = [];
    const touched = this.edits.size > 0 || this.gone.size > 0;
    for (const one of wanted) {
      const scanned = this.byType.get(one);
      if (!scanned) continue;
      for (const id of scanned) if (!touched || (!this.gone.has(id) && !this.edits.has(id))) ids.push(id);
    }
    if (this.edits.size) {
      const set = wanted.length > 4 ? new Set(wanted) : null;
      for (const [id, line] of this.edits) if (set ? set.has(line.type) : wanted.includes(line.type)) ids.push(id);
    }
    if (wanted.length > 1 || this.edits.size) ids.sort((a, b) => a - b);
    return ids;
  }

  typesPresent(): Map<string, number> {
    const present = new Map<string, number>();
    for (const [type, ids] of this.byType) {
      if (!type) continue;
      let count = ids.length;
      if (this.edits.size || this.gone.size) count = ids.reduce((sum, id) => (this.gone.has(id) || this.edits.has(id) ? sum - 1 : sum), count);
      if (count) present.set(type, count);
    }
    for (const line of this.edits.values()) present.set(line.type, (present.get(line.type) ?? 0) + 1);
    return present;
  }

  /// Who refers to whom. Built once, then kept up to date by every write.
  refIndex(): RefIndex {
    return (this.references ??= new References(this));
  }

  /// Target id to the relations whose attribute points at it. Built once for each attribute, then kept up to
  /// date by every write: the answer is always what building it afresh would give.
  inverse(relation: string, name: string, inherited = true): Map<number, number[]> {
    const key = `${relation}.${name}${inherited ? '+' : ''}`;
    let found = this.inverses.get(key);
    if (!found) {
      found = new Inverse(new Set(inherited ? this.schema.subtypes(relation) : [relation]), name);
      for (const id of this.ofType(relation, inherited)) found.add(this, id);
      this.inverses.set(key, found);
    }
    return found.map;
  }

  /// The same map, built in slices so that the page stays answerable. Lines may be written meanwhile.
  async inverseAsync(relation: string, name: string, { yieldFn, sliceMs = 12 }: { yieldFn?: () => Promise<unknown>; sliceMs?: number } = {}): Promise<Map<number, number[]>> {
    const key = `${relation}.${name}+`;
    if (!this.inverses.has(key)) {
      const building = new Inverse(new Set(this.schema.subtypes(relation)), name);
      this.building.add(building);
      try {
        let slice = performance.now();
        for (const id of this.ofType(relation, true)) {
          if (!building.written.has(id)) building.add(this, id);
          if (performance.now() - slice < sliceMs) continue;
          await (yieldFn?.() ?? new Promise((resolve) => setTimeout(resolve)));
          slice = performance.now();
        }
        if (this.building.has(building) && !this.inverses.has(key)) this.inverses.set(key, building);
      } finally {
        this.building.delete(building);
      }
    }
    return this.inverse(relation, name);
  }

  set(id: number | string, type: string, params: StepValue[]): number {
    const line = Number(id);
    if (!Number.isInteger(line) || line <= 0) throw new Error('A line id must be a positive whole number.');
    const written = { type: type.toUpperCase(), params };
    this.change(line, written.type, () => {
      this.gone.delete(line);
      this.edits.set(line, written);
      this.cache.delete(line);
      if (line > this.maxId && (line < this.othersFrom || line === this.maxId + 1)) this.maxId = line;
    });
    return line;
  }

  remove(id: number): void {
    this.change(id, undefined, () => {
      this.gone.add(id);
      this.edits.delete(id);
      this.cache.delete(id);
    });
  }

  /// Gives a line back as it was read, so that saving copies its own bytes again. One that was not read goes.
  restore(id: number): void {
    const at = this.record(id);
    this.change(id, at < 0 ? undefined : this.ix.names[this.ix.types[at]], () => {
      this.edits.delete(id);
      this.gone.delete(id);
      this.cache.delete(id);
    });
  }

  /// Brings the derived indexes in step with a line that changes, and is of a type afterwards. Relations may name
  /// thousands of others, and mostly win or lose a few; most lines are no relations at all.
  private change(id: number, type: string | undefined, write: () => void): void {
    this.watch?.(id);
    // the first edit turns file order into id order; a file whose ids do not rise is indexed anew
    if (!this.edits.size && !this.rising) {
      this.inverses.clear();
      this.building.clear();
    }
    const was = this.type(id);
    const inverses: { inverse: Inverse; before: number[] }[] = [];
    for (const inverse of this.inverses.values()) if (inverse.takes(was) || inverse.takes(type)) inverses.push({ inverse, before: inverse.targets(this, id) });
    const named = this.references?.targets(this, id) ?? [];
    for (const inverse of this.building) inverse.drop(id, inverse.targets(this, id));
    write();
    this.version++;
    for (const { inverse, before } of inverses) {
      const { lost, won } = changed(before, inverse.targets(this, id));
      inverse.drop(id, lost);
      inverse.add(this, id, won);
    }
    for (const inverse of this.building) {
      inverse.add(this, id);
      inverse.written.add(id);
    }
    if (this.references) {
      const { lost, won } = changed(named, this.references.targets(this, id));
      this.references.drop(id, lost);
      this.references.add(id, won);
    }
  }

  private eachScanned(visit: (id: number, record: number) => void): void {
    const { ids, count } = this.ix;
    const untouched = !this.edits.size && !this.gone.size;
    for (let i = 0; i < count; i++) {
      const id = ids[i];
      if (this.counts(i) && (untouched || (!this.gone.has(id) && !this.edits.has(id)))) visit(id, i);
    }
  }

  headerText(stamp?: string): string {
    const entries: Record<string, StepValue[]> = {
      FILE_DESCRIPTION: [['ViewDefinition [CoordinationView]'], '2;1'],
      FILE_NAME: ['', '', [''], [''], '', '', ''],
      FILE_SCHEMA: [[this.fileSchema || this.schemaName]],
      ...this.header.raw,
    };
    if (stamp !== undefined) {
      const [name = '', , ...others] = entries.FILE_NAME;
      entries.FILE_NAME = [name, stamp, ...others];
    }
    return Object.entries(entries)
      .map(([keyword, params]) => `${keyword}(${params.map((one) => formatValue(one)).join(',')});\n`)
      .join('');
  }

  /// The header as it is saved: an entry that nobody changed keeps its spelling, but for the time stamp.
  private savedHeader(stamp: string): string {
    const { text = {}, raw } = this.header;
    const spelt = (keyword: string, params: StepValue[]): string | null => {
      const old = text[keyword];
      if (!old || !/^[\t-~]*$/.test(old)) return null;
      const read = new TextEncoder().encode(old);
      const same = parseParams(read, old.indexOf('('), read.length - 1).map((one) => formatValue(one)).join() === params.map((one) => formatValue(one)).join();
      return same ? old : null;
    };
    const lines = this.headerText(stamp).split(/(?<=;\n)(?=[A-Z_]+\()/);
    const at = Object.keys({ FILE_DESCRIPTION: 0, FILE_NAME: 0, FILE_SCHEMA: 0, ...raw });
    return at
      .map((keyword, i) => {
        const old = raw[keyword] && spelt(keyword, raw[keyword]);
        if (!old) return lines[i];
        if (keyword !== 'FILE_NAME') return `${old}\n`;
        const stamped = old.replace(/^(FILE_NAME\s*\(\s*'(?:[^']|'')*'\s*,\s*)'(?:[^']|'')*'/i, `$1'${stamp}'`);
        return stamped === old && !old.includes(`'${stamp}'`) ? lines[i] : `${stamped}\n`;
      })
      .join('');
  }

  save(options: SaveOptions = {}): Uint8Array {
    return joinBytes([...this.parts(options)]);
  }

  /// Writes the file piece by piece; no buffer ever holds the whole of it.
  async saveTo(write: (bytes: Uint8Array) => unknown, options: SaveOptions = {}): Promise<number> {
    const chunk = options.chunk ?? 8 * 1024 * 1024;
    let waiting: Uint8Array[] = [];
    let size = 0;
    let total = 0;
    const flush = async () => {
      if (!size) return;
      const joined = joinBytes(waiting);
      waiting = [];
      size = 0;
      await write(joined);
    };
    for (const part of this.parts(options)) {
      total += part.length;
      if (part.length >= chunk) {
        await flush();
        await write(part.slice());
        continue;
      }
      waiting.push(part);
      size += part.length;
      if (size >= chunk) await flush();
    }
    await flush();
    return total;
  }

  /// The file in pieces. Runs of untouched records in the usual form are views of the bytes as read.
  private *parts(options: SaveOptions): Generator<Uint8Array> {
    const text = new Gathered();
    text.add(`ISO-10303-21;\nHEADER;\n${this.savedHeader(options.stamp ?? now())}ENDSEC;\nDATA;\n`);
    const { bytes, ix } = this;
    const untouched = !this.edits.size && !this.gone.size;
    const known = untouched ? this.whole : undefined;
    let [from, to] = known ?? [-1, -1]; // the run of bytes being copied
    let runs = 0;
    for (let i = known ? ix.count : 0; i < ix.count; i++) {
      const id = ix.ids[i];
      if (!this.counts(i)) continue;
      if (!untouched) {
        if (this.gone.has(id)) continue;
        const written = this.edits.get(id);
        if (written) {
          if (from >= 0) {
            yield* text.flush();
            yield bytes.subarray(from, to);
            from = -1;
          }
          text.add(this.lineText(id, written));
          if (text.full) yield* text.flush();
          continue;
        }
      }
      const begin = this.exactFrom(i);
      if (begin >= 0) {
        if (from >= 0 && begin !== to) {
          yield* text.flush();
          yield bytes.subarray(from, to);
          from = -1;
        }
        if (from < 0) {
          from = begin;
          runs++;
        }
        to = ix.ends[i] + 2;
        continue;
      }
      runs++;
      if (from >= 0) {
        yield* text.flush();
        yield bytes.subarray(from, to);
        from = -1;
      }
      text.add(`#${id}=${ix.names[ix.types[i]]}`);
      text.copy(bytes.subarray(ix.starts[i], ix.ends[i] + 1));
      text.add('\n');
      if (text.full) yield* text.flush();
    }
    if (untouched && runs === 1 && from >= 0) this.whole = [from, to];
    if (from >= 0) {
      yield* text.flush();
      yield bytes.subarray(from, to);
    }
    for (const [id, line] of this.edits) {
      if (this.record(id) >= 0) continue;
      text.add(this.lineText(id, line));
      if (text.full) yield* text.flush();
    }
    text.add('ENDSEC;\nEND-ISO-10303-21;\n');
    yield* text.flush();
  }

  private lineText(id: number, { type, params }: WrittenLine): string {
    const attrs = this.schema.entity(type)?.attrs;
    const realType = (name: string) => isReal(this.schema.typeCode(name));
    const texts = params.map((value, i) => {
      const real = isReal(attrs?.[i]?.t.base);
      return formatValue(value, () => real, realType);
    });
    return `#${id}=${type}(${texts.join(',')});\n`;
  }

  /// Whether saving gives some lines another form: the file has spaces in them, or line ends of another system.
  get hasOtherLines(): boolean {
    for (let i = 0; i < this.ix.count; i++) if (this.counts(i) && this.exactFrom(i) < 0) return true;
    return false;
  }

  /// Where a record in the usual form begins, or -1: "#12=IFCX(" without spaces and a line feed after its ";".
  private exactFrom(i: number): number {
    const { bytes, ix } = this;
    if (bytes[ix.ends[i] + 1] !== 10) return -1;
    const id = ix.ids[i];
    let digits = 1;
    for (let power = 10; id >= power; power *= 10) digits++;
    const name = ix.names[ix.types[i]];
    const start = ix.starts[i];
    const from = start - name.length - digits - 2;
    // id, "=" and keyword all stand between here and the "(", so nothing else has room
    if (bytes[from] !== 35 || bytes[from - 1] === 35 || bytes[start - name.length - 1] !== 61) return -1;
    if (ix.lower) for (let k = 0; k < name.length; k++) if (bytes[start - name.length + k] !== name.charCodeAt(k)) return -1;
    return from;
  }
}

const isReal = (code: string | undefined): boolean => {
  const base = code?.[code.length - 1];
  return base === 'r' || base === 'n';
};

function now(): string {
  const at = new Date();
  const two = (value: number) => String(value).padStart(2, '0');
  return `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}T${two(at.getHours())}:${two(at.getMinutes())}:${two(at.getSeconds())}`;
}

/// Short pieces of text and bytes, joined before they are handed on.
class Gathered {
  private readonly encoder = new TextEncoder();
  private data = new Uint8Array(64 * 1024);
  private size = 0;
  private room(more: number): void {
    if (this.size + more <= this.data.length) return;
    const wider = new Uint8Array(Math.max(this.data.length * 2, this.size + more));
    wider.set(this.data.subarray(0, this.size));
    this.data = wider;
  }
  add(text: string): void {
    this.room(text.length * 3);
    this.size += this.encoder.encodeInto(text, this.data.subarray(this.size)).written;
  }
  copy(bytes: Uint8Array): void {
    this.room(bytes.length);
    this.data.set(bytes, this.size);
    this.size += bytes.length;
  }
  get full(): boolean {
    return this.size > 1024 * 1024;
  }
  *flush(): Generator<Uint8Array> {
    if (!this.size) return;
    yield this.data.slice(0, this.size);
    this.size = 0;
  }
}

class Inverse {
  readonly map = new Map<number, number[]>();
  readonly written = new Set<number>(); // lines that changed while the index was being built, and are in it
  constructor(
    private readonly types: Set<string>,
    private readonly name: string,
  ) {}

  takes = (type: string | undefined): boolean => type !== undefined && this.types.has(type);

  targets(file: IfcFile, id: number): number[] {
    return this.takes(file.type(id)) ? file.refs(id, this.name) : [];
  }

  add(file: IfcFile, id: number, targets = this.targets(file, id)): void {
    for (const target of targets) {
      const list = this.map.get(target);
      if (!list) this.map.set(target, [id]);
      else if (list[list.length - 1] <= id || !file.edits.size) list.push(id);
      else list.splice(placeIn(list, id), 0, id);
    }
  }

  drop(id: number, targets: readonly number[]): void {
    for (const target of targets) {
      const list = this.map.get(target);
      if (!list) continue;
      const at = placeIn(list, id) - 1;
      if (list[at] === id) list.splice(at, 1);
      if (!list.length) this.map.delete(target);
    }
  }
}

const refOf = (value: StepValue | undefined): number | undefined =>
  value !== null && typeof value === 'object' && 'ref' in value ? value.ref : undefined;

/// Where a number goes in a rising list, after those equal to it.
function placeIn(list: readonly number[], id: number): number {
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (list[middle] <= id) low = middle + 1;
    else high = middle;
  }
  return low;
}

/// References as scanned lie in two flat arrays, found without parsing; what was written since lies over them.
class References implements RefIndex {
  private readonly starts: Uint32Array; // by record: where those who refer to it begin in `from`
  private readonly from: Uint32Array;
  private readonly changed = new Map<number, number[]>();

  constructor(private readonly file: IfcFile) {
    const { ix } = file;
    const starts = new Uint32Array(ix.count + 1);
    this.eachScanned((_, to) => to >= 0 && starts[to + 1]++);
    for (let i = 1; i < starts.length; i++) starts[i] += starts[i - 1];
    this.starts = starts;
    this.from = new Uint32Array(starts[ix.count]);
    const next = starts.slice();
    this.eachScanned((id, to, target) => {
      if (to >= 0) this.from[next[to]++] = id;
      else this.list(target).push(id); // a line that isn't there, or not yet
    });
    for (const id of file.edits.keys()) this.add(id, this.targets(file, id));
  }

  private eachScanned(visit: (id: number, to: number, target: number) => void): void {
    const { bytes, ix, gone, edits } = this.file;
    for (let i = 0; i < ix.count; i++) {
      const id = ix.ids[i];
      if (this.file.record(id) !== i || gone.has(id) || edits.has(id)) continue;
      eachRef(bytes, ix.starts[i], ix.ends[i], (target) => visit(id, this.file.record(target), target));
    }
  }

  get(id: number): readonly number[] | undefined {
    const list = this.changed.get(id) ?? this.scanned(id);
    return list.length ? list : undefined;
  }
  has(id: number): boolean {
    return this.get(id) !== undefined;
  }

  private scanned(id: number): number[] {
    const record = this.file.record(id);
    return record < 0 ? [] : Array.from(this.from.subarray(this.starts[record], this.starts[record + 1]));
  }
  private list(id: number): number[] {
    let list = this.changed.get(id);
    if (!list) this.changed.set(id, (list = this.scanned(id)));
    return list;
  }

  add(id: number, targets: readonly number[]): void {
    for (const to of targets) this.list(to).push(id);
  }
  drop(id: number, targets: readonly number[]): void {
    for (const to of targets) {
      const list = this.list(to);
      const at = list.lastIndexOf(id);
      if (at >= 0) list.splice(at, 1);
    }
  }

  targets(file: IfcFile, id: number): number[] {
    const found: number[] = [];
    const visit = (to: number) => void found.push(to);
    const written = file.edits.get(id);
    const record = file.record(id);
    if (written) refsIn(written.params, visit);
    else if (record >= 0 && !file.gone.has(id)) eachRef(file.bytes, file.ix.starts[record], file.ix.ends[record], visit);
    return found;
  }
}

/// What stands between the parts at both ends that two lists have in common.
function changed(before: readonly number[], after: readonly number[]): { lost: number[]; won: number[] } {
  const least = Math.min(before.length, after.length);
  let start = 0;
  while (start < least && before[start] === after[start]) start++;
  let end = 0;
  while (end < least - start && before[before.length - 1 - end] === after[after.length - 1 - end]) end++;
  return { lost: before.slice(start, before.length - end), won: after.slice(start, after.length - end) };
}

function refsIn(value: StepValue, visit: (to: number) => void): void {
  if (Array.isArray(value)) for (const one of value) refsIn(one, visit);
  else if (value && typeof value === 'object') {
    if ('ref' in value) visit(value.ref);
    else if ('typed' in value) refsIn(value.value, visit);
  }
}

function eachRef(bytes: Uint8Array, from: number, to: number, visit: (id: number) => void): void {
  for (let at = from; at < to; at++) {
    const c = bytes[at];
    if (c === 39 || c === 34) {
      for (at++; at < to && bytes[at] !== c; at++);
    } else if (c === 47 && bytes[at + 1] === 42) {
      for (at += 2; at < to && !(bytes[at] === 42 && bytes[at + 1] === 47); at++);
      at++;
    } else if (c === 35) {
      let id = 0;
      for (at++; bytes[at] >= 48 && bytes[at] <= 57; at++) id = id * 10 + bytes[at] - 48;
      at--;
      visit(id);
    }
  }
}

