/// Writing lines of one open model with a journal: what the placer and the model writer are built on. Every
/// line made, changed or deleted here is recorded, so that a change stays whole or is taken back whole.
/// A change inside another one of the same model, by this writer or by another, becomes part of it.

import { refuse } from '../../base/refusal';
import type { IfcAPI } from '../ifc/api';
import * as IfcEngine from '../ifc/engine';
import type { GeoCtx } from '../ifc/geometry/context';
import type { IfcFile } from '../ifc/model';
import type { Handle, LineObject, LineScalar, LineValue, StepValue, ValueRecord } from '../ifc/types';
import { newGlobalId } from './global-id';
import { addJournal, keepLine, madeIn, openJournal, undoJournal, type Journal } from './journal';
import { lineIndex, type LineIndex } from './line-index';
import { removeLine, setLine, writeLine } from './lines';

export type EngineModule = typeof IfcEngine;

/// One property: its name, the IFC type of its value in upper case, the value. Lengths are in file units.
export type Row = readonly [name: string, type: string, value: LineScalar];

/// The writers with a change under way, by file, the outermost first.
const underWay = new WeakMap<IfcFile, LineWriter[]>();

export class LineWriter {
  readonly W: EngineModule;
  readonly file: IfcFile;
  readonly index: LineIndex;
  readonly schema: string; // as the file states it: "IFC4X3_ADD2"
  readonly v4: boolean; // IFC4 or later
  readonly x3: boolean; // IFC 4.3
  journal: Journal | null = null;
  private lastMade = 0;

  constructor(
    W: EngineModule | null | undefined, // may be left out for reading
    readonly api: IfcAPI,
    readonly mid: number,
  ) {
    this.W = W ?? IfcEngine;
    this.file = api.file(mid);
    this.index = lineIndex(this.file);
    this.schema = api.GetModelSchema(mid);
    this.v4 = this.file.schemaName !== 'IFC2X3';
    this.x3 = this.file.schemaName === 'IFC4X3';
  }

  /// Reads attributes of lines by name, placements and units.
  get read(): GeoCtx {
    return this.index.read;
  }

  get unitMm(): number {
    return this.read.lengthUnit * 1000;
  }

  fileSchema(): IfcFile['schema'] {
    return this.file.schema;
  }

  // Changes

  /// Opens a journal, for callers that take it themselves.
  begin(): void {
    this.journal = openJournal();
  }

  /// Runs one change: everything `work` writes stays, or nothing does.
  protected change<T>(work: () => T): { result: T; journal: Journal } {
    const stack = underWay.get(this.file) ?? [];
    underWay.set(this.file, stack);
    const aside = this.journal;
    const outer = aside ? this : stack.at(-1);
    const opened = openJournal();
    this.journal = opened;
    stack.push(this);
    let result: T;
    let journal = opened;
    try {
      result = work();
      journal = this.journal ?? opened; // callers may have merged another one in
    } catch (error) {
      undoJournal(this.api, this.mid, this.journal ?? opened);
      throw error;
    } finally {
      stack.pop();
      this.journal = aside;
    }
    if (outer?.journal) addJournal(outer.journal, journal);
    else this.api.wjTxn?.push({ mid: this.mid, journal });
    return { result, journal };
  }

  /// A step that may be refused although the run goes on: what it wrote before the refusal is taken back.
  attempt<T>(step: () => T): T {
    return this.change(step).result;
  }

  private open(): Journal {
    if (!this.journal) throw new Error('The model can only be written inside a run.');
    return this.journal;
  }

  /// Records the first state of a line, before it is changed or deleted.
  remember(id: number): void {
    const journal = this.open();
    if (journal.before.has(id) || madeIn(journal).has(id)) return;
    const line = keepLine(this.api, this.mid, id);
    if (!line) throw new Error(`There is no line #${id} to change.`);
    journal.before.set(id, line);
  }

  // Lines

  /// Makes a new line from its attributes in schema order and gives its id.
  make(className: string, ...attributes: LineValue[]): number {
    const journal = this.open();
    const line = this.api.CreateIfcEntity(this.mid, this.api.GetTypeCodeFromName(className), ...attributes);
    const written = writeLine(this.api, this.mid, line);
    const [id] = written;
    if (!(id > 0) || id === this.lastMade) refuse('place.err.write', { what: className });
    this.lastMade = id;
    for (const each of written) journal.created.push(each);
    return id;
  }

  /// Makes a new line from attributes by name; the others stay empty.
  makeNamed(className: string, attributes: Record<string, LineValue>): number {
    const entity = this.file.schema.entity(className);
    if (!entity) refuse('place.err.write', { what: className });
    return this.make(className, ...entity.attrs.map(({ name }) => attributes[name] ?? null));
  }

  /// Makes a new line from STEP values.
  add(className: string, params: StepValue[]): number {
    const journal = this.open();
    const id = this.file.maxId + 1;
    setLine(this.file, id, className, params);
    journal.created.push(id);
    return id;
  }

  /// A line for changing; `write` puts it back.
  touch(id: number): LineObject {
    if (this.journal) this.remember(id);
    const line = this.api.GetLine(this.mid, id);
    if (!line) throw new Error(`There is no line #${id} to change.`);
    return line;
  }

  write(line: LineObject): void {
    const journal = this.open();
    const id = line.expressID;
    const type = this.api.GetNameFromTypeCode(line.type);
    if (this.file.has(id)) {
      this.remember(id);
      if (this.file.type(id) !== type && !madeIn(journal).has(id)) journal.retyped.push(id);
    }
    const known = this.file.has(id);
    for (const written of writeLine(this.api, this.mid, line)) if (written !== id || !known) journal.created.push(written);
  }

  /// Writes a line's parameters as STEP values.
  rewrite(id: number, params: StepValue[]): void {
    this.remember(id);
    setLine(this.file, id, this.file.type(id) ?? '', params);
  }

  /// Deletes one line, whatever refers to it.
  remove(id: number): void {
    if (!this.file.has(id)) return;
    this.remember(id);
    removeLine(this.file, id);
  }

  /// Appends references to a list attribute, without reading the whole line: lists may be long.
  append(id: number, attribute: string, ...members: number[]): void {
    this.relist(id, attribute, (list) => [...list, ...members.map((ref) => ({ ref }))]);
  }

  /// Takes references out of a list attribute and gives how many members are left.
  strike(id: number, attribute: string, ...members: number[]): number {
    const [first, ...others] = members; // mostly one, out of thousands
    const more = others.length ? new Set(others) : null;
    const goes = (each: StepValue) => typeof each === 'object' && each !== null && 'ref' in each && (each.ref === first || !!more?.has(each.ref));
    return this.relist(id, attribute, (list) => list.filter((each) => !goes(each)));
  }

  private relist(id: number, attribute: string, change: (list: StepValue[]) => StepValue[]): number {
    const at = this.file.schema.entity(this.file.type(id) ?? '')?.index[attribute];
    const params = this.file.params(id);
    if (at === undefined || !params) throw new Error(`Line #${id} has no list ${attribute}.`);
    const list = params[at];
    const changed = change(Array.isArray(list) ? list : []);
    this.rewrite(id, params.with(at, changed));
    return changed.length;
  }

  // Values

  H(id: number): Handle {
    return { type: 5, value: id };
  }

  L(text: string | null | undefined): ValueRecord | null {
    return text === null || text === undefined ? null : { type: 1, name: 'IFCLABEL', value: String(text) };
  }

  X(text: string | null | undefined): ValueRecord | null {
    return text === null || text === undefined ? null : { type: 1, name: 'IFCTEXT', value: String(text) };
  }

  E(word: string): ValueRecord {
    return { type: 3, value: word };
  }

  /// A value of a named IFC type.
  T(type: string, value: LineScalar | LineScalar[]): ValueRecord {
    return this.api.CreateIfcType(this.mid, this.api.GetTypeCodeFromName(type), value);
  }

  /// The value of an attribute that the class derives.
  get derived(): ValueRecord {
    return { type: 0, derived: true };
  }

  /// A new GlobalId. A redo of the same change gets the same ones.
  guid(): ValueRecord {
    return this.gid(this.api.wjGuids?.next() ?? newGlobalId());
  }

  /// A GlobalId value of a text, or a new one.
  gid(text?: string | null): ValueRecord {
    return text ? { type: 1, name: 'IFCGLOBALLYUNIQUEID', value: text } : this.guid();
  }

  /// The owner history for new rooted lines, or null when the file has none.
  ownerHistory(): Handle | null {
    const id = this.read.r(this.index.ofType('IFCPROJECT')[0], 'OwnerHistory') ?? this.index.ofType('IFCOWNERHISTORY')[0];
    return id === undefined ? null : this.H(id);
  }

  /// Millimetres in file units.
  u(mm: number): number {
    return mm / this.unitMm;
  }

  round(value: number, decimals = 6): number {
    const scale = 10 ** decimals;
    return Math.round(value * scale) / scale || 0; // no negative zero
  }

  // Geometry in file units

  point2(x: number, y: number): number {
    return this.make('IFCCARTESIANPOINT', [this.round(x), this.round(y)]);
  }

  point3(x: number, y: number, z: number): number {
    return this.make('IFCCARTESIANPOINT', [this.round(x), this.round(y), this.round(z)]);
  }

  dir(...components: number[]): number {
    return this.make('IFCDIRECTION', components.map((value) => this.round(value, 9)));
  }

  /// A mapping operator that leaves everything where it is.
  operator(): number {
    return this.make('IFCCARTESIANTRANSFORMATIONOPERATOR3D', null, null, this.H(this.point3(0, 0, 0)), null, null);
  }
}
