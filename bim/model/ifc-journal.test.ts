/*
 * Runs the journal against a real editor and model: a base is written first, then each delta must
 * hold just what changed since the last write. Replaying the deltas on the base has to give the
 * edited file again, and where rows can't do that, the epoch has to rise.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../ifc/engine';
import { IfcFile } from '../ifc/model';
import { op } from '../write/operation';
import { HOUSE, openIfc, savedText } from '../write/sample-model';
import { IfcEditor } from './editor';
import { ifcJournal, isPlain, readIfcCopy, type IfcDelta } from './ifc-journal';
import { contentsOf, randomEdit } from './random-edits';

async function setUp(more = '') {
  const { api, mid } = await openIfc(HOUSE + more);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  // Kept apart from the fixed mid so that a test can make the journal see no file, or another one,
  // as during a reload.
  const state = { mid: mid as number | null };
  const journal = ifcJournal({
    file: () => (state.mid === null ? null : api.file(state.mid)),
    whole: async () => api.file(mid).save(),
    meta: () => ({ name: 'a.ifc', changes: editor.changes.length }),
  });
  return { api, editor, state, journal, file: api.file(mid) };
}

test('a copy holds every change since its base, undone ones and removed lines too', async () => {
  const { editor, journal, file } = await setUp();
  // Edited before the base, so this change lies in the base's bytes and the rows need only carry
  // what follows.
  editor.modelChange(randomEdit(3));
  const base = await journal.base();
  expect(base).toMatchObject({ kind: 'ifc-whole', name: 'a.ifc', changes: 1 });
  const segments: IfcDelta[] = [];
  const write = async () => {
    const delta = await journal.delta();
    // what a store gives back
    if (delta) segments.push(structuredClone(delta));
  };
  const steps = [
    () => editor.setAttribute(35, 'Name', 'New'),
    () => editor.removeElements([30]),
    () => editor.undo(),
    () => editor.undo(),
    () => editor.undo(),
    () => editor.setProperty(35, { psetId: 54, propId: 51, setName: 'Pset_WallCommon', propName: 'LoadBearing' }, 'yes'),
  ];
  for (const step of steps) {
    step();
    await write();
  }
  // The last write already took everything in, so without a new edit there is no delta.
  expect(await journal.delta()).toBeUndefined();
  // Undo steps yield rows as well: an edit taken back still differs from the state last written.
  expect(segments).toHaveLength(steps.length);
  const copy = readIfcCopy(base?.bytes ?? new Uint8Array(), segments, (bytes) => new IfcFile(bytes));
  const known = new Map<string, number>();
  expect(contentsOf(new IfcFile(copy), known)).toEqual(contentsOf(file, known));
});

test.each(["#900=IFCPERSON('a',,'b');", "#900=(IFCLENGTHMEASURE(1.)IFCNAMEDUNIT(*,.LENGTHUNIT.));"])('%s is removed and comes back, in the copy too', async (line) => {
  const { api, editor, journal, file } = await setUp(`\n${line}`);
  await journal.base();
  editor.modelChange(op((w) => w.remove(900)));
  expect((await journal.delta())?.set).toEqual([[900, null, null]]);
  editor.undo();
  expect(savedText({ api, mid: editor.mid! })).toContain(line);
  // rows can't hold it, so a new base must
  expect([await journal.delta(), journal.epoch(), file.has(900)]).toEqual([undefined, 1, true]);
});

test('a model that was read anew starts with a new base', async () => {
  const { api, state, journal, file } = await setUp();
  await journal.base();
  state.mid = null;
  // Without a file both calls give nothing and the epoch stays, since a missing file alone doesn't
  // end the base.
  expect([await journal.delta(), await journal.base(), journal.epoch()]).toEqual([undefined, undefined, 0]);
  state.mid = api.OpenModel(file.save());
  // The reopened model is another file object, which is what delta compares, even with the same
  // content.
  expect([await journal.delta(), journal.epoch()]).toEqual([undefined, 1]);
});

test('only plain values go into rows', () => {
  let deep: unknown = 1;
  for (let i = 0; i < 50; i++) deep = [deep];
  // The last value nests 50 arrays, past the limit of 40 levels.
  expect([{ ref: 1 }, [null, 'a', { typed: 'X', value: [true] }], NaN, new Date(), deep].map((value) => isPlain(value))).toEqual([true, true, false, false, false]);
});
