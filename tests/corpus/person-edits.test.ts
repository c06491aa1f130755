/// What a person does with the data of a model, at random, in files of other programs. An edit changes what it is
/// about and nothing else; undoing gives back the file's bytes, redoing the same model, and what is saved is there
/// when the file is opened again.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { Refusal } from '../../base/refusal';
import { deriveAfter } from '../../bim/building/rederive';
import { elementSections } from '../../bim/core/element-rows';
import type { HalvynContext, ModelEntry } from '../../bim/core/state';
import { followLines } from '../../bim/edit/clipboard/kept-lines';
import { pasteTaken } from '../../bim/edit/clipboard/paste-op';
import { groupOp, placeInstanceOp, removeGroupsOp, ungroupOp } from '../../bim/edit/groups/group-ops';
import { readGroups } from '../../bim/edit/groups/groups';
import { takeCopy } from '../../bim/edit/transform/copies';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { IfcModel } from '../../bim/model/ifc-model';
import { propertyIndex } from '../../bim/model/index/property-index';
import { indexValue } from '../../bim/model/index/values';
import { setPinned } from '../../bim/model/pins';
import { clearValuesOp, INFO_KINDS, readProjectInfo, saveInfoOp } from '../../bim/model/project/info';
import { addField, infoCsv, moveField, readInfoCsv, readValue, removeField, stepField, withValue } from '../../bim/project/info-table';
import { readMaterials, removeMaterial, saveMaterial } from '../../bim/model/project/materials';
import { readReports, saveReportsOp } from '../../bim/inspect/query/reports';
import { contentsOf, dangling, randomFrom } from '../../bim/model/random-edits';
import { classesFor, readReportAs, setReportAs } from '../../bim/model/report-as';
import { applyChanges, planChanges } from '../../bim/tables/spreadsheets/changes';
import { factReader } from '../../bim/tables/spreadsheets/facts';
import { elementsTable, kindsOf, readPropsTable, tableToCsv, tableToXlsx } from '../../bim/tables/spreadsheets/table';
import { baseItem } from '../../bim/write/library-item';
import { op, type Operation } from '../../bim/write/operation';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

/**
 * Values that are easily misread on their way through the file, CSV or a spreadsheet: quotes and
 * backslashes, text that looks like a truth value, a number or a formula, decimal commas, 300
 * characters at once, a line break, letters beyond Latin, blanks and nothing at all.
 */
const WORDS = ["Ä 'x' \\ y", 'T', 'F', '.T.', '', '12,5', '3.5', '=1+1', 'yes', 'long '.repeat(60), 'line\nbreak', '«日本»', '  '];

async function open(bytes: Uint8Array) {
  const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  const model = await ifc.load(bytes);
  const editor = new IfcEditor(IfcEngine, ifc);
  editor.derive = deriveAfter;
  editor.derive = deriveAfter;
  const file = ifc.api.file(ifc.mid);
  const w = () => new ModelWriter(IfcEngine, ifc.api, ifc.mid);
  /// All that the file says of each element, by GlobalId.
  const facts = () => {
    const index = propertyIndex(null, ifc.api, ifc.mid, model, { spaces: true });
    // The storey and the fields that start with p:Orvane_ stay out of the comparison, so a change
    // in them does not count as a change to an element. The rest is sorted by the caller below, so
    // the order of the fields does not count either.
    const said = (id: number) => [...index.valuesOf(id)].flatMap(([field, value]) => (/^(storey|p:Orvane_)/.test(field) ? [] : [`${field}: ${value}`]));
    return new Map(index.ids.map((id) => [String(index.value('guid', id)), said(id).sort().join('\n')]));
  };
  return { ifc, model, editor, file, w, facts };
}

type Opened = Awaited<ReturnType<typeof open>>;

/// What a person can do. Each gives the GlobalIds of the elements it was about, or null when others may follow.
function deeds({ ifc, model, editor, file, w }: Opened, random: () => number): Record<string, () => string[] | null | Promise<string[]>> {
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)];
  const word = () => pick(WORDS);
  // Sorted by id, so that the same seed picks the same elements whatever order the file lists them
  // in. Openings and other feature elements are left out.
  const elements = () => file.ofType('IFCELEMENT', true).filter((id) => !file.schema.isA(file.type(id)!, 'IFCFEATUREELEMENT')).sort((a, b) => a - b);
  const some = () => {
    const all = elements();
    // Draws one to three times and drops repeats, so an element drawn twice is edited once.
    return [...new Set(Array.from({ length: 1 + Math.floor(random() * 3) }, () => pick(all)))];
  };
  const guids = (ids: readonly number[]) => ids.map((id) => String(file.attr(id, 'GlobalId')));
  const storey = () => pick(file.ofType('IFCBUILDINGSTOREY'));
  const entry = { ifc, model, editor } as unknown as ModelEntry;
  // The work runs before edit returns, and a Refusal thrown in it is thrown by edit itself, not
  // handed over as a rejected promise. The catch in property() depends on that.
  const app = { edit: (work: (editor: IfcEditor) => unknown) => Promise.resolve(work(editor)) } as unknown as HalvynContext;
  const report = (id: number, chosen: Parameters<typeof setReportAs>[2]) => editor.modelChange(op((run) => setReportAs(run, editor.now(id), chosen)));
  const pinned = (names: string[], on: boolean) => (editor.modelChange(op((run) => void setPinned(run, names, on))), []);

  return {
    attribute() {
      const ids = some();
      // The number of changes so far marks where this deed begins; group then takes together what
      // was set from there on, for up to three elements.
      const [mark, name] = [editor.changes.length, pick(['Name', 'Description', 'ObjectType', 'Tag'])];
      for (const id of ids) editor.setAttribute(id, name, word());
      editor.group(mark, name);
      return guids(ids);
    },
    property() {
      const ids = some();
      const sets = () => elementSections(app, { entry, ids, keys: [], cls: '' }).sets;
      // Set, label and value make one text, so a changed value shows up as a text that was not
      // there before.
      const shown = () => sets().flatMap(({ id, rows }) => rows!.map(({ label, value, mixed }) => `${id}.${label}: ${mixed ? 'mixed' : value}`));
      const rows = sets().flatMap((set) => set.rows!.filter(({ edit }) => edit));
      if (!rows.length) return [];
      const before = shown();
      const row = pick(rows);
      try {
        row.edit!(row.choices ? pick(row.choices).value : word());
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
      }
      const now = shown();
      // One edit may change one shown row at most and must not add or drop rows. A refused edit
      // changes none, which passes as well.
      expect([now.length, now.filter((each) => !before.includes(each)).length < 2]).toEqual([before.length, true]);
      return guids(ids);
    },
    report() {
      const [id] = some();
      // When classesFor gives an empty list, pick gives undefined, and the report is cleared with
      // null instead of set.
      const target = pick(classesFor(file.schema.entity(file.type(id)!)!.name, file.fileSchema));
      const type = target?.types.length ? pick(target.types) : '';
      report(id, target ? { cls: target.cls, type, name: type === 'USERDEFINED' ? 'Mine' : '' } : null);
      // The empty list means that no element's facts may change, not even those of the element
      // reported as another class.
      return [];
    },
    unreport: () => (report(some()[0], null), []),
    pin: () => pinned(guids(some()), true),
    unpin: () => pinned(guids(elements()), false),
    material() {
      const material = pick(readMaterials(w()));
      // In about seven of ten cases the material gets new texts; otherwise next is false and the
      // material is removed.
      const next = random() < 0.7 && { ...material, name: word(), notes: word() };
      editor.modelChange(op((run) => void (next ? saveMaterial(run, next) : removeMaterial(run, material.id))));
      return null;
    },
    info() {
      const info = readProjectInfo(w());
      // A table written out and read in again untouched must count as no change, whatever earlier
      // edits have put into it.
      expect(readInfoCsv(infoCsv(info), info)).toMatchObject({ changed: 0, errors: [] });
      const groups = info.groups.filter(({ foreign }) => !foreign);
      const field = pick(groups.flatMap(({ fields }) => fields));
      // The list holds functions and only the picked one is called, so the others neither run nor
      // use up random numbers. The last one gives null, which stands for clearing the values.
      const next = pick([
        () => withValue(info, field.key, readValue(field, word())),
        () => moveField(info, field.key, pick(groups).id),
        () => stepField(info, field.key, pick([-1, 1])),
        () => addField(info, pick(['Client', 'New', 'Pset_X', groups[0].name]), `f${Math.floor(random() * 9)}`, pick(INFO_KINDS)).info,
        () => removeField(info, field.key),
        () => null,
      ])();
      editor.modelChange(next ? saveInfoOp(next) : clearValuesOp());
      // Read back from the model, the groups must have the same fields in the same order with the
      // same values as what was saved.
      if (next) expect(readProjectInfo(w()).groups.map(({ fields }) => fields.map(({ name, value }) => [name, value]))).toEqual(next.groups.map(({ fields }) => fields.map(({ name, value }) => [name, value])));
      return [];
    },
    query: () => (editor.modelChange(saveReportsOp([...readReports(w()), { name: `q${random()}`, text: `select name where tag = "${word()}"` }])), []),
    async sheet() {
      const table = elementsTable(editor, pick(kindsOf(editor)).guids.slice(0, 30));
      // A column the sheet may not have yet: in a set of its own, in the base quantities, or in
      // the set of the last column with a dot, where 'A.B' leads to 'A.Added'.
      const extra = pick(['Mine.New', 'BaseQuantities.Note', `${table.head.findLast((title) => title.includes('.'))?.split('.')[0]}.Added`]);
      if (random() < 0.3 && !table.head.includes(extra)) {
        table.head.push(extra);
        table.kinds.push('text');
      }
      // Writes up to six cells: a start of 2.4 runs through 2.4, 1.4 and 0.4, so three. The column
      // index starts at 1, which keeps the first column as it was.
      for (let i = random() * 6; i > 0; i--) pick(table.rows)[1 + Math.floor(random() * (table.head.length - 1))] = word();
      const xlsx = random() < 0.5;
      const read = await readPropsTable(xlsx ? await tableToXlsx(table) : new TextEncoder().encode(tableToCsv(table)), xlsx ? 'a.xlsx' : 'a.csv');
      const { guids: changed } = applyChanges(editor, planChanges(editor, read));
      // Once applied, the same sheet must have nothing left to change.
      expect(planChanges(editor, read).changes).toEqual([]);
      return changed;
    },
    // Removes only while more than six elements are there, so that later deeds still find some to
    // pick.
    remove: () => (elements().length > 6 && editor.removeElements(some()), null),
    cut() {
      const ids = some();
      // Taken before the elements may be removed, so the paste has its content even when the
      // originals are gone.
      const snapshot = editor.snapshot(ids);
      if (random() < 0.3 && elements().length > 6) editor.removeElements(ids);
      editor.pasteElements(snapshot, { storey: storey(), from: { x: 0, y: 0 }, to: { x: 5000 * random(), y: 100, rot: pick([0, 90]) } });
      return null;
    },
    copy() {
      const taken = followLines(takeCopy(w(), some()), { now: (id) => editor.now(id) });
      editor.modelChange(pasteTaken(taken, { storey: guids([storey()])[0] }));
      return null;
    },
    group() {
      const group = pick(readGroups(w()));
      const make: Operation = groupOp({ name: 'G', members: guids(some()) });
      // Without a group in the model, making one is the only choice; the others need an existing
      // guid.
      const more = group ? [placeInstanceOp({ group: group.guid, dx: 1000, dy: 0 }), ungroupOp([group.guid]), removeGroupsOp([group.guid])] : [];
      editor.modelChange(pick([make, ...more]));
      return null;
    },
    item() {
      // Two uuids are enough for the same item to come back later and for a swap to meet both the
      // same and another item.
      const item = { ...baseItem('Chair'), uuid: pick(['a', 'b']), version: 1, body: { type: 'box' as const, x: 0, y: 0, z: 0, w: 400, d: 500, h: 900 } };
      const placed = pick(w().placements());
      // With nothing placed yet there is nothing to swap or repeat, so a new item is placed.
      // Otherwise that happens in four of ten cases, and the rest is split evenly between swapping
      // and placing another like it.
      if (!placed || random() < 0.4) editor.placeItem(item, { storey: storey(), x: 100, y: 200, itemNumber: '7' });
      else if (random() < 0.5) editor.swapItem(placed.id, item);
      else editor.placeLike(placed.id, { storey: storey(), x: 1, y: 2 });
      return null;
    },
    undo() {
      // Goes back up to five steps: 4.2 gives five, 0.5 gives one.
      for (let i = random() * 5; i > 0; i--) editor.undo();
      return null;
    },
    redo() {
      // Goes on with a chance of 0.8 at each step and ends early when there is nothing left to
      // redo.
      while (random() < 0.8 && editor.redo());
      return null;
    },
  };
}

// Gives crypto its own getRandomValues back, which the test below replaces.
afterEach(() => void vi.restoreAllMocks());

test.skipIf(!hasData).each([
  ['ifc4/Ifc4_SampleHouse.ifc', 1],
  ['ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 2],
  ['ifc2x3/Ifc2x3_Duplex_Electrical.ifc', 3],
  ['ifc4/Ifc4_WallElementedCase.ifc', 4],
  ['ifc4x3/grid-placement.ifc', 5],
])('%s outlives 60 random edits', async (name, seed) => {
  const random = randomFrom(seed);
  // Random bytes get a generator of their own, so the number of bytes drawn does not shift the
  // sequence that picks the deeds.
  const bits = randomFrom(seed);
  // Fills the array it is given, as the real function does, and returns an equal copy. Each value
  // is cut to a whole byte when it is stored: 0.5 becomes 128. With the seed this makes a run
  // repeatable.
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((bytes) => (bytes as unknown as Uint8Array).map((_, at, all) => (all[at] = bits() * 256)) as never);
  const opened = await open(new Uint8Array(readFileSync(join(dataFolder, 'models', name))));
  const { ifc, model, editor, file, w, facts } = opened;
  // With a fixed stamp, two saves of the same content can be compared byte by byte.
  const saved = () => Buffer.from(file.save({ stamp: 'x' }));
  const original = saved();
  // The file may come with references that lead nowhere; the edits must not add to their number.
  const broken = dangling(file).length;
  const all = Object.entries(deeds(opened, random));

  let before = facts();
  for (let i = 0; i < 60; i++) {
    const [what, act] = all[Math.floor(random() * all.length)];
    // Kept to tell a refusal before anything changed, after which all facts must be as before,
    // from one after a first step, after which others may differ.
    const { revision } = editor;
    let about: string[] | null = [];
    try {
      about = await act();
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      if (editor.revision !== revision) about = null; // refused after a first step
    }
    const now = facts();
    // An element that has disappeared counts as changed too, since its facts are then undefined.
    // Elements that are new are not looked at, and null switches the comparison off for this deed.
    const others = about && [...before].flatMap(([guid, said]) => (about!.includes(guid) || now.get(guid) === said ? [] : [{ guid, said, now: now.get(guid) }]));
    // The number and name of the deed stand on both sides, so a failure says which step of the
    // sixty it was.
    expect({ i, what, others: others?.slice(0, 2) ?? [], dangling: dangling(file).length - broken > 0 }).toEqual({ i, what, others: [], dangling: false });
    before = now;
  }

  const index = propertyIndex(null, ifc.api, ifc.mid, model);
  // Titles with a dot are values from sets. For each of them the facts that go into sheets and the
  // index that is searched must say the same.
  const read = factReader(w());
  for (const id of index.ids) {
    for (const [title, { value }] of read(id)) if (title.includes('.')) expect([id, title, index.value(`p:${title}`, id)]).toEqual([id, title, indexValue(value)]);
  }

  // saved and opened again, first with classes that only the file says
  expect((await open(editor.save())).facts()).toEqual(before);
  // Taking these back is an edit as well, so it belongs to the end state, and the redo below has
  // to arrive at it too.
  editor.modelChange(op((run) => [...readReportAs(ifc.api, ifc.mid).keys()].forEach((id) => setReportAs(run, id, null))));
  // One map goes through all the calls of contentsOf, so that their results can be compared with
  // each other.
  const known = new Map<string, number>();
  const end = contentsOf(file, known);
  expect(contentsOf((await open(editor.save())).file, known)).toEqual(end);

  // All the way back, forward and back again: the second way back shows that redone edits can be
  // undone just as exactly as the first ones.
  while (editor.undo());
  expect(saved().equals(original)).toBe(true);
  while (editor.redo());
  expect(contentsOf(file, known)).toEqual(end);
  while (editor.undo());
  expect(saved().equals(original)).toBe(true);
}, 120_000);
