/// The editable form of one open model. Every change passes through it and becomes one step that can be
/// taken back exactly and done again. A redo runs the same work once more: new lines get new numbers, which
/// `now` follows, and the GlobalIds of the first run.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import type { IfcAPI } from '../ifc/api';
import type { LineScalar, LineValue, ValueRecord } from '../ifc/types';
import { GuidTape } from '../write/global-id';
import { addJournal, atomic, openJournal, undoJournal, type Journal } from '../write/journal';
import type { LibraryItem } from '../write/library-item';
import type { EngineModule } from '../write/line-writer';
import { val, type Plain } from '../write/lines';
import { IfcPlacer, type ItemOptions, type Placed, type PlaceOptions, type Swapped } from '../write/placer';
import { ModelWriter } from '../write/writer';
import { numberCreated } from './element-numbers';
import { IfcElements, type ElementsSnapshot, type PasteOptions, type Refused } from './elements';
import { pinGuard } from './pins';
import { restoreDrawnClasses, withReportedClasses } from './report-as';

/// What the editor needs of an open model.
export interface EditedModel {
  api: IfcAPI;
  modelID?: number | null; // absent while the model is closed
}

/// Who made a step; absent for the person's own.
export interface Maker {
  kind: string;
  name?: string;
  id?: string;
}

export interface PropertyRef {
  psetId: number;
  propId: number;
  fromType?: boolean; // the set comes from the element's type
  setName: string;
  propName: string;
  single?: boolean; // it has one value
}

export interface EditorChange {
  kind: string; // "attr", "prop", "place", "swap", "remove", "paste", "model", "group", or what a swap's caller says
  label: string;
  verb?: string;
  by?: Maker;
  id?: number | null;
  ids?: number[];
  /// What undo replays backwards. A group has an empty list; attribute and property edits have none.
  journal?: Journal | readonly never[];
  attr?: string;
  ref?: PropertyRef;
  propName?: string;
  old?: Plain;
  value?: Plain;
  again?: unknown; // what the step was given
  children?: EditorChange[]; // of a group, oldest first
}

export const EDITABLE_ATTRS = ['Name', 'Description', 'ObjectType', 'Tag'] as const;

export const ATTR_TYPE: Record<string, string | undefined> = {
  Name: 'IFCLABEL',
  Description: 'IFCTEXT',
  ObjectType: 'IFCLABEL',
  Tag: 'IFCIDENTIFIER',
};

/// A value that an element gets.
export type ValueEdit = AttributeEdit | PropertyEdit;
interface AttributeEdit {
  id: number;
  attribute: string;
  value: string | null | undefined;
}
interface PropertyEdit {
  id: number;
  ref: PropertyRef;
  text: string;
}

interface PlannedValue {
  write: (w: ModelWriter) => void;
  change: Omit<EditorChange, 'journal'> & { id: number };
}

interface Result {
  journal: Journal;
  id?: number | null;
  ids?: number[];
}

/// What the editor keeps of a step beside its record.
interface Step {
  journal: Journal;
  again: () => Result;
  state: number;
}

interface RecordOption {
  record?: boolean;
}

/// Takes the editor's part where several people work on the model at once: the lines that a step found may have been
/// written by others since, so that putting them back as they were would undo their work.
export interface SharedSteps {
  /// Throws when somebody else works on what a step has just changed, which is then taken back.
  assertFree(): void;
  made(change: EditorChange): void;
  /// Both throw when others have gone on from what the step did; nothing is written then. They give false for a step
  /// that was made alone and whose lines nobody has touched since: the editor takes care of it. `lines` are those
  /// that its journal names.
  undo(change: EditorChange, lines: () => number[]): boolean;
  redo(change: EditorChange, lines: () => number[]): boolean;
}

export class IfcEditor {
  readonly changes: EditorChange[] = [];
  readonly undone: EditorChange[] = []; // newest last
  readonly moved = new Map<number, number>(); // id of an element, or of a line of one, to the id that a redo gave it
  propRefs?: Map<number, number>; // property to the number of sets that list it
  relsByPset?: Map<number, number[]>; // property set to the relations that give it
  lock?: string; // why the model can't be edited now, in words
  /// Brings into step what hangs on the lines of a change, as part of its step. `since` is the file's version
  /// before the change.
  derive?: (w: ModelWriter, journal: Journal, since: number) => void;
  /// Rises with every recorded change, undo, redo and fold. Caches add it to their key: the lengths of the
  /// two lists come back to earlier values.
  revision = 0;
  shared?: SharedSteps;
  /// Counts what others did to the model. Like `state`, it belongs to the contents that a save takes.
  others = 0;

  private steps = new WeakMap<EditorChange, Step>();
  private states = 0; // given out so far; the model as it was opened is state 0
  /// For each state the last one that people would miss: a step that only says how things look keeps the one before.
  private readonly works = [0];
  private savedState = 0;
  private savedOthers = 0;
  private highest = 0; // line number given out so far, also across a reload of the model

  constructor(
    readonly W: EngineModule,
    readonly model: EditedModel,
  ) {
    try {
      if (this.mid !== null) restoreDrawnClasses(W, this.api, this.mid);
    } catch {
      // such elements keep the class that the file says
    }
  }

  get api(): IfcAPI {
    return this.model.api;
  }

  get mid(): number | null {
    return this.model.modelID ?? null;
  }

  // Saving

  /// Names the present contents: undo gives back the state of before, redo that of after.
  get state(): number {
    const last = this.changes.at(-1);
    return last ? (this.steps.get(last)?.state ?? -1) : 0;
  }

  /// Whether the model differs from the file as opened or last saved.
  get dirty(): boolean {
    return this.state !== this.savedState || this.others !== this.savedOthers;
  }

  /// Whether it differs in more than the looks that a project keeps.
  get worked(): boolean {
    return this.others !== this.savedOthers || (this.dirty && this.works[this.state] !== this.works[this.savedState]);
  }

  /// The whole file. Once the bytes are safely written, `saved` is told so.
  save(): Uint8Array {
    const mid = this.openModel();
    return withReportedClasses(this.W, this.api, mid, () => this.api.file(mid).save());
  }

  /// Takes the contents of a state as saved: that of the moment when the bytes were taken.
  saved(state = this.state, others = this.others): void {
    this.savedState = state;
    this.savedOthers = others;
  }

  /// Others have written lines: the model differs from its file, and what was known of it holds no more.
  changedByOthers(): void {
    this.others++;
    this.revision++;
    this.reindex();
  }

  /// Takes a step out of the lists whose lines are already as if it had never been.
  forget(change: EditorChange): void {
    for (const list of [this.changes, this.undone]) {
      for (const step of [...list]) {
        if (step.children?.includes(change)) step.children = step.children.filter((child) => child !== change);
        if (step === change || step.children?.length === 0) list.splice(list.indexOf(step), 1);
      }
    }
    this.revision++;
  }

  // Access

  /// Refuses when the model may not be edited.
  assertOpen(): void {
    if (this.lock) throw new Error(this.lock);
    this.openModel();
  }

  private openModel(): number {
    if (this.mid === null) throw worded('ifcedit.err.closed');
    const file = this.api.file(this.mid);
    // a model that was reloaded must not hand out the numbers of undone lines again
    if (file.maxId < this.highest) file.maxId = this.highest;
    return this.mid;
  }

  private writer(): ModelWriter {
    return new ModelWriter(this.W, this.api, this.openModel());
  }

  placer(): IfcPlacer {
    return this.writer();
  }

  elements(): IfcElements {
    return new IfcElements(this.writer());
  }

  /// The id that an element has now, from any id it had before a redo.
  now(id: number): number {
    let at = id;
    for (let next = this.moved.get(at); next !== undefined; next = this.moved.get(at)) at = next;
    return at;
  }

  /// Builds `propRefs` and `relsByPset`, once until `reindex`.
  index(): void {
    if (this.propRefs && this.relsByPset) return;
    const w = this.writer();
    this.propRefs = new Map();
    this.relsByPset = new Map();
    for (const set of w.index.ofType('IFCPROPERTYSET')) {
      for (const prop of w.read.refs(w.read.a(set, 'HasProperties'))) this.propRefs.set(prop, (this.propRefs.get(prop) ?? 0) + 1);
    }
    for (const relation of w.index.ofType('IFCRELDEFINESBYPROPERTIES')) {
      const set = w.read.r(relation, 'RelatingPropertyDefinition');
      if (set !== undefined) this.relsByPset.set(set, [...(this.relsByPset.get(set) ?? []), relation]);
    }
  }

  reindex(): void {
    this.propRefs = undefined;
    this.relsByPset = undefined;
  }

  // Steps

  /// Does some work as one step. The work may run again, so it reads everything from the model each time.
  private step<R extends Result>(work: () => R, describe: (result: R) => Omit<EditorChange, 'journal'> | null, { record = true }: RecordOption = {}): R {
    this.assertOpen();
    const mid = this.openModel();
    const guids = new GuidTape();
    let result!: R;
    let led = false; // to changes that it did not make itself
    // all runs of the change, also those that the result does not tell of
    const written = () => {
      const journal = openJournal();
      for (const each of this.api.wjTxn ?? []) if (each.mid === (this.mid ?? mid)) addJournal(journal, each.journal);
      addJournal(journal, result.journal);
      return journal;
    };
    const run = () =>
      atomic(this.api, () => {
        const file = this.api.file(this.mid ?? mid);
        const since = file.version;
        guids.play(this.api, () => {
          result = work();
          if (!this.derive) return;
          const { version } = file;
          this.derive(this.writer(), written(), since);
          led = file.version !== version;
        });
        this.shared?.assertFree();
        return { id: result.id, ids: result.ids, journal: written() };
      });
    const { journal } = run();
    this.reindex();
    this.remember();
    const change = record ? describe(result) : null;
    if (change) {
      // without a journal of its own, a change tells the application that its views still stand
      const quiet = !led && (change.kind === 'attr' || change.kind === 'prop');
      this.push(quiet ? change : { ...change, journal }, { journal, again: run, state: this.nextState() });
    }
    return result;
  }

  private push(change: EditorChange, step: Step): void {
    this.steps.set(change, step);
    this.changes.push(change);
    this.undone.length = 0;
    this.revision++;
    this.shared?.made(change);
  }

  private nextState(): number {
    this.works.push(++this.states);
    return this.states;
  }

  private remember(): void {
    if (this.mid !== null) this.highest = Math.max(this.highest, this.api.file(this.mid).maxId);
  }

  /// Commits an operation as one step and gives its result. A refusal records nothing and leaves nothing written.
  modelChange<R extends object>(
    operation: (editor: IfcEditor) => R,
    { label = '', verb = '', by, look = false }: { label?: string; verb?: string; by?: Maker; look?: boolean } = {},
  ): R {
    let given!: R;
    const before = this.works[this.state];
    this.step(
      () => {
        given = operation(this);
        const { journal, id = null, ids = [] } = given as Partial<Result>;
        return { journal: journal ?? openJournal(), id, ids };
      },
      ({ id, ids }) => ({ kind: 'model', id, ids, label, verb, ...(by ? { by } : {}) }),
    );
    if (look) this.works[this.state] = before;
    return given;
  }

  /// Folds the steps since a mark, an earlier length of `changes`, into one.
  group(mark: number, label: string): EditorChange | undefined {
    const children = this.changes.splice(mark);
    if (children.length < 2) {
      this.changes.push(...children);
      return children[0];
    }
    const group: EditorChange = { kind: 'group', label, verb: '', journal: [], children };
    const state = this.steps.get(children[children.length - 1])?.state ?? this.nextState();
    this.steps.set(group, { journal: openJournal(), again: () => ({ journal: openJournal() }), state });
    this.changes.push(group);
    this.revision++;
    return group;
  }

  /// Takes the newest step back. When that fails the model and the lists are as before.
  undo(): EditorChange | undefined {
    const change = this.changes.at(-1);
    if (!change) return undefined;
    this.assertOpen();
    if (!this.shared?.undo(change, () => this.linesOf(change))) this.takeBack(change);
    this.changes.pop();
    this.undone.push(change);
    this.reindex();
    this.revision++;
    return change;
  }

  /// Undoes one step, and gives what takes that back again.
  private takeBack(change: EditorChange): () => void {
    const mid = this.openModel();
    if (!change.children) return undoJournal(this.api, mid, this.stepOf(change).journal);
    const restore: (() => void)[] = [];
    try {
      for (const child of change.children.toReversed()) restore.unshift(this.takeBack(child));
    } catch (error) {
      for (const again of restore) again();
      throw error;
    }
    return () => restore.forEach((again) => again());
  }

  /// Does the newest undone step again. When that fails the model and the lists are as before.
  redo(): EditorChange | undefined {
    const change = this.undone.at(-1);
    if (!change) return undefined;
    this.assertOpen();
    if (!this.shared?.redo(change, () => this.linesOf(change))) atomic(this.api, () => this.doAgain(change));
    this.undone.pop();
    this.changes.push(change);
    this.reindex();
    this.remember();
    this.revision++;
    return change;
  }

  private doAgain(change: EditorChange): void {
    if (change.children) return change.children.forEach((child) => this.doAgain(child));
    const step = this.stepOf(change);
    const before = step.journal.created;
    const { journal, id, ids } = step.again();
    this.follow(before, journal.created);
    step.journal = journal;
    if (change.journal) change.journal = journal;
    if (id !== undefined) change.id = id;
    if (ids !== undefined) change.ids = ids;
  }

  private linesOf(change: EditorChange): number[] {
    if (change.children) return change.children.flatMap((child) => this.linesOf(child));
    const { created, before } = this.stepOf(change).journal;
    return [...created, ...before.keys()];
  }

  /// The same work on the same model makes the same lines in the same order.
  private follow(before: readonly number[], after: readonly number[]): void {
    if (before.length !== after.length || this.mid === null) return;
    before.forEach((id, i) => id !== after[i] && this.moved.set(id, after[i]));
  }

  private stepOf(change: EditorChange): Step {
    const step = this.steps.get(change);
    if (!step) throw new Error(`The step "${change.label}" was not made by this editor.`);
    return step;
  }

  // Attributes and properties

  /// Sets one of the editable attributes; a blank value clears it. False when it was so already.
  setAttribute(id: number, attribute: string, value: string | null | undefined, options: RecordOption = {}): boolean {
    return this.setValues([{ id, attribute, value }], options);
  }

  /// Sets one property value. A set that others use too becomes the element's own first. False when it was so already.
  setProperty(id: number, ref: PropertyRef, text: string, options: RecordOption = {}): boolean {
    return this.setValues([{ id, ref, text }], options);
  }

  /// Sets an attribute or property of several elements as one step, of which nothing is written when one refuses.
  setValues(edits: readonly ValueEdit[], options: RecordOption = {}): boolean {
    const planned = edits.flatMap((edit) => ('ref' in edit ? this.planProperty(edit) : this.planAttribute(edit)) ?? []);
    if (!planned.length) return false;
    const [{ change }] = planned;
    this.step(
      () => this.writer().run((w) => {
        for (const { write } of planned) write(w);
      }),
      () => (planned.length === 1 ? change : { kind: change.kind, label: change.label, ids: planned.map((each) => each.change.id) }),
      options,
    );
    return true;
  }

  private planAttribute({ id, attribute, value }: AttributeEdit): PlannedValue | null {
    const type = Object.hasOwn(ATTR_TYPE, attribute) ? ATTR_TYPE[attribute] : undefined;
    if (!type) throw new Error(`${attribute} cannot be edited.`);
    const next = value === null || value === undefined || !String(value).trim() ? null : String(value);
    const { read, file } = this.writer();
    if (!file.type(this.now(id))) throw worded('ifcedit.err.property');
    const old = read.str(read.a(this.now(id), attribute)) ?? null;
    if (old === next) return null;
    const write = (w: ModelWriter) => {
      const line = w.touch(this.now(id));
      if (!(attribute in line)) throw new Error(`${attribute} cannot be edited.`);
      line[attribute] = next === null ? null : w.T(type, next);
      w.write(line);
    };
    return { write, change: { kind: 'attr', id, attr: attribute, label: attribute, old, value: next } };
  }

  private planProperty({ id, ref, text }: PropertyEdit): PlannedValue | null {
    const w = this.writer();
    const given = this.now(ref.psetId);
    const place = w.read.refs(w.read.a(given, 'HasProperties')).indexOf(ref.propId);
    const found = propertyIn(w, this.setsOf(w, id, ref)[0], ref, place) ?? propertyIn(w, given, ref, place);
    const line = found === undefined ? null : this.api.GetLine(this.openModel(), found);
    // a panel may still show what was just deleted
    if (!line || !('NominalValue' in line) || !this.api.file(this.openModel()).type(this.now(id))) throw worded('ifcedit.err.property');
    const old = val(line.NominalValue);
    const value = val(this.typedValue(line.NominalValue, text));
    if (old === value) return null;
    return { write: (run) => this.writeProperty(run, id, ref, place, text), change: { kind: 'prop', id, ref, propName: ref.propName, label: ref.propName, old, value } };
  }

  /// The element's own sets that a reference may mean, the likeliest first. Other programs write several of
  /// one name.
  private setsOf(w: ModelWriter, id: number, { psetId, setName, propName }: PropertyRef): number[] {
    const given = this.now(psetId);
    const fits = (set: number) => (set === given ? 2 : propertyIn(w, set, { propName }) === undefined ? 0 : 1);
    return w.defsNamed(this.now(id), setName, 'IFCPROPERTYSET').reverse().sort((a, b) => fits(b) - fits(a));
  }

  private writeProperty(w: ModelWriter, id: number, ref: PropertyRef, place: number, text: string): void {
    const element = this.now(id);
    const given = this.now(ref.psetId);
    const valueIn = (property: number | undefined) => JSON.stringify(w.read.a(property, 'NominalValue') ?? null);
    const set = (property: number) => {
      const line = w.touch(property);
      w.write({ ...line, NominalValue: this.typedValue(line.NominalValue, text) });
    };
    const [own, ...others] = this.setsOf(w, id, ref);
    const was = valueIn(propertyIn(w, own, ref, place) ?? propertyIn(w, given, ref, place));
    // sets that say the same say so afterwards, too
    const same = others.filter((other) => propertyIn(w, other, ref) !== undefined && valueIn(propertyIn(w, other, ref)) === was);

    // a set that comes from the type is copied to the element, as a whole or for the property it lacks
    const written = own === undefined ? w.copySet(given) : w.ownSet(element, own).def;
    if (own === undefined) w.relate(element, written);
    let property = propertyIn(w, written, ref, place);
    if (property === undefined) {
      property = w.copyLine(propertyIn(w, given, ref, place) ?? ref.propId);
      w.append(written, 'HasProperties', property);
    }
    set(property);
    for (const other of same) set(propertyIn(w, w.ownSet(element, other).def, ref)!);
  }

  /// A new value of the type that the current one has, from typed text.
  typedValue(current: LineValue, text: string): ValueRecord | null {
    const mid = this.openModel();
    const name = typeof current === 'object' && current !== null && 'name' in current && typeof current.name === 'string' ? current.name : 'IFCLABEL';
    const base = this.api.file(mid).schema.typeCode(name) ?? 's';
    return this.api.CreateIfcType(mid, this.api.GetTypeCodeFromName(name), parse(base, name, text));
  }

  // Elements

  placeItem(item: LibraryItem, options: PlaceOptions & ItemOptions, record: RecordOption = {}): Placed {
    return this.place((w, storey) => w.place(item, { ...options, storey }), item.name, options, { item, options }, record);
  }

  /// Another placement with the type and library data of a placed element.
  placeLike(sourceId: number, options: PlaceOptions, { label, ...record }: RecordOption & { label?: string } = {}) {
    const name = label ?? t('ifcedit.copy.label', { id: sourceId });
    return this.place((w, storey) => w.placeLike(this.now(sourceId), { ...options, storey }), name, options, { id: sourceId, options }, record);
  }

  private place<R extends { id: number; journal: Journal }>(
    place: (w: ModelWriter, storey: number) => R,
    name: string,
    { storey, itemNumber }: PlaceOptions,
    again: unknown,
    record: RecordOption,
  ): R {
    return this.step(
      () => this.writer().run((w) => {
        const placed = place(w, this.now(storey));
        numberCreated(w, placed.journal);
        return placed;
      }),
      ({ id }) => ({
        kind: 'place',
        id,
        label: itemNumber ? t('ifcedit.change.item', { label: name, item: itemNumber }) : name,
        value: name,
        again,
      }),
      record,
    );
  }

  swapItem(id: number, item: LibraryItem, options: ItemOptions & { oldName?: string } = {}, { what = 'swap', ...record }: RecordOption & { what?: string } = {}): Swapped {
    return this.step(
      () => this.writer().run((w) => w.swap(this.now(id), item, options)),
      () => ({
        kind: what,
        id,
        label: item.name,
        old: options.oldName ?? null,
        value: item.version === undefined ? item.name : `${item.name} v${item.version}`,
        again: { item, options, what },
      }),
      record,
    );
  }

  /// Removes elements with their parts, openings and what fills these. A pinned one refuses the whole removal.
  removeElements(ids: readonly number[], { label, ...record }: RecordOption & { label?: string } = {}): { removed: number[]; refused: Refused[]; journal: Journal } {
    return this.step(
      () => this.writer().run((w) => {
        const now = ids.map((id) => this.now(id));
        for (const id of now) pinGuard(w, id);
        return new IfcElements(w).remove(now);
      }),
      ({ removed }) => (removed.length ? { kind: 'remove', id: removed[0], ids: removed, label: label ?? `#${removed[0]}`, again: ids } : null),
      record,
    );
  }

  /// What Copy and Cut keep of elements.
  snapshot(ids: readonly number[]): ElementsSnapshot {
    const w = this.writer();
    const snapshot = new IfcElements(w).snapshot(ids.map((id) => this.now(id)));
    try {
      const storey = w.info().storeys.find(({ id }) => id === snapshot.storey);
      return { ...snapshot, frame: w.elementsFrame(snapshot, { zBase: storey?.elevation ?? 0 }) };
    } catch {
      return snapshot; // without a shape there is no frame
    }
  }

  pasteElements(snapshot: ElementsSnapshot, options: PasteOptions, { label, ...record }: RecordOption & { label?: string } = {}): { ids: number[]; journal: Journal } {
    return this.step(
      () => this.writer().run((w) => {
        const pasted = new IfcElements(w).paste(snapshot, { ...options, storey: this.now(options.storey) }, (id) => this.now(id));
        numberCreated(w, pasted.journal);
        return pasted;
      }),
      ({ ids }) => ({ kind: 'paste', id: ids[0], ids, label: label ?? t('ifcedit.pasted'), again: { snapshot, options } }),
      record,
    );
  }
}

/// A set's property of a name; of several, the one at the place that it had when it was chosen.
function propertyIn(w: ModelWriter, set: number | undefined, { propName }: Pick<PropertyRef, 'propName'>, place = -1): number | undefined {
  const all = w.read.refs(w.read.a(set, 'HasProperties'));
  const named = all.filter((id) => (w.read.str(w.read.a(id, 'Name')) ?? '') === propName);
  return named.includes(all[place]) ? all[place] : named.at(-1);
}

function parse(base: string, name: string, text: string): LineScalar {
  const typed = text.trim().toLowerCase();
  if (base.startsWith('[')) throw worded('ifcedit.err.list');
  if (base === 'b' || base === 'l') {
    if (['yes', 'true', 't', '1'].includes(typed)) return true;
    if (['no', 'false', 'f', '0'].includes(typed)) return false;
    throw worded('ifcedit.err.yesno');
  }
  if (base === 'r' || base === 'n' || base === 'i') {
    const number = Number(typed);
    if (!typed || !Number.isFinite(number)) throw worded('ifcedit.err.number');
    // a count may be any number by its base type, but counts things
    if ((base === 'i' || name.includes('COUNT')) && !Number.isInteger(number)) throw worded('ifcedit.err.whole');
    return number;
  }
  return text;
}

/// A refusal whose message is its text, for callers that show the message.
function worded(key: string): Refusal {
  return Object.assign(new Refusal(key), { message: t(key) });
}
