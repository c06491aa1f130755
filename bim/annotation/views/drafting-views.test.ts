/// Drafting views with all that is drawn in them: made, renamed, copied and deleted, each as one step.

import { beforeEach, expect, test } from 'vitest';
import * as engine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { addFolder, moveView, readFolders } from '../../views/records/folders';
import type { Operation } from '../../write/operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { addDrafting, readDrafting } from '../drafting/items';
import { readPlanAnnos, savePlanAnnos } from '../notes/plan-annos';
import { draftingKey, parseScale, readDraftingViews } from '../../views/records/draft-records';
import { savePiece, placePiece } from '../drafting/pieces';
import { addPacked, packViews } from './pack';
import { copyToDraftingView, deleteDraftingView, duplicateDraftingView, saveDraftingView } from './drafting-views';

/**
 * Both are opened anew before each test, and the last test replaces them halfway to play a second
 * project.
 */
let model: Opened;
let editor: IfcEditor;
const level = guid('storey');
beforeEach(async () => {
  model = await openIfc(HOUSE);
  editor = new IfcEditor(engine, { api: model.api, modelID: model.mid });
});
/**
 * A function because the model gets replaced: each call reads the one that is current.
 */
const w = () => new ModelWriter(engine, model.api, model.mid);
/**
 * Runs an operation as one step of the editor, so one undo takes back one run.
 */
const run = <R extends object>(operation: Operation<R>): R => editor.modelChange(() => operation({ W: engine, api: model.api, mid: model.mid })) as unknown as R;
const make = (name: string, scale = 10) => run(saveDraftingView({ name, scale, level })).view;
/**
 * Draws one drafting item and two annotations. The spot level depends on the model and is dropped
 * by copying, so a filled view counts [1, 2] and its copy [1, 1].
 */
const fill = (view: string) => {
  run(addDrafting({ kind: 'circle', center: [0, 0], radius: 5, view, level }));
  run(savePlanAnnos([{ kind: 'text', text: 'Steel', p: [10, 0], view, level }, { kind: 'spot', ref: { k: 'p', p: [0, 0] }, view, level }]));
};
/**
 * Counts drafting items first, then annotations, under one view key.
 */
const drawnIn = (key: string) => [readDrafting(w()).filter(({ view }) => view === key).length, readPlanAnnos(w()).filter(({ view }) => view === key).length];

test('two views never share a name, and a bad scale is refused', () => {
  const eaves = make('Eaves');
  make('Sill');
  // Names are compared without regard to case: "sill" meets "Sill" and gets a number. The view's
  // own old name does not count as taken.
  expect(run(saveDraftingView({ id: eaves, name: 'sill', scale: 5 }))).toMatchObject({ view: eaves, name: 'sill 2' });
  // No level was given when renaming, so the view keeps the one it was made with.
  expect(readDraftingViews(w())).toEqual([
    { id: eaves, name: 'sill 2', scale: 5, level },
    { id: 'draft-2', name: 'Sill', scale: 10, level },
  ]);
  expect(() => make('Ridge', 0)).toThrow('model.err.dv.scale');
  expect(() => make(' ')).toThrow('model.err.dv.name');
  // Spaces and a decimal comma are accepted, as is a bare number; a scale that divides by zero
  // gives null.
  expect([parseScale('1:20'), parseScale('1 : 2,5'), parseScale('20'), parseScale('1/0')]).toEqual([20, 2.5, 20, null]);
});

test('a copy has what needs no model and stands beside its source; deleted, a view takes everything along', () => {
  const from = make('Eaves');
  fill(draftingKey(from));
  const { folder } = run(addFolder({ name: 'Details' }));
  run(moveView(draftingKey(from), folder));
  const { view: copy } = run(duplicateDraftingView(from, 'Eaves'));
  expect(readDraftingViews(w()).map(({ name }) => name)).toEqual(['Eaves', 'Eaves 2']);
  expect(drawnIn(draftingKey(copy))).toEqual([1, 1]);
  // The copy joins the folder of its source, directly after it.
  expect(readFolders(w())[0].views).toEqual([draftingKey(from), draftingKey(copy)]);

  const lines = () => savedText(model).split('\n').sort(); // lines that come back stand in another order
  const before = lines();
  run(deleteDraftingView(from));
  expect(drawnIn(draftingKey(from))).toEqual([0, 0]);
  expect(readFolders(w())[0].views).toEqual([draftingKey(copy)]);
  expect(() => run(deleteDraftingView(from))).toThrow('model.err.dv.gone');
  expect(make('Ridge')).toBe('draft-3'); // sheets may still name the one that is gone
  // The first undo takes back Ridge, the second the deletion. The refused deletion in between left
  // no step.
  editor.undo();
  editor.undo();
  expect(lines()).toEqual(before);
});

test('what is drawn on a plan is copied into a new view or one that is there', () => {
  fill(`plan:${level}`);
  // Three guids in order: circle, text, spot level. Two can be copied and the last is skipped.
  const guids = [...readDrafting(w()), ...readPlanAnnos(w())].map((each) => each.guid);
  const made = run(copyToDraftingView({ guids, name: 'Post', scale: 5, level }));
  expect(made).toMatchObject({ copied: 2, skipped: 1 });
  // Only the circle goes in again, which makes two items beside the one text. An existing target
  // needs no name.
  run(copyToDraftingView({ guids: guids.slice(0, 1), target: made.view }));
  expect(drawnIn(draftingKey(made.view))).toEqual([2, 1]);
  // Refused before a view is made, as no guid matches.
  expect(() => run(copyToDraftingView({ guids: ['none'], name: 'Post' }))).toThrow('model.err.dv.nothing');
});

test('a view whose level is gone is still copied and filled', () => {
  // No storey has this level, so copying falls back to the first level of the model.
  const { view } = run(saveDraftingView({ name: 'Eaves', scale: 10, level: 'gone' }));
  fill(draftingKey(view)); // what is drawn there stands on the level that it is shown on
  const { view: copy } = run(duplicateDraftingView(view, 'Sill'));
  expect(drawnIn(draftingKey(copy))).toEqual([1, 1]);
  // Takes the circles of both views. Copied into the first, they make 1 + 2 = 3 items there, while
  // its two annotations stay as they were.
  const guids = readDrafting(w()).map((item) => item.guid);
  run(copyToDraftingView({ guids, target: view }));
  expect(drawnIn(draftingKey(view))).toEqual([3, 2]);
});

test('a detail goes into another project with its notes and what its pieces draw', async () => {
  const view = make('Eaves', 5);
  const key = draftingKey(view);
  fill(key);
  const items = [{ kind: 'lines', pts: [[0, 0], [10, 0]] }];
  const { piece } = run(savePiece({ name: 'Bolt', base: [0, 0], items }));
  run(placePiece({ piece, view: key, level, at: [100, 0], angle: 90 }));
  // An id without a view is passed over, so two ids give one pack.
  const [pack] = packViews(w(), [view, 'draft-9']);
  expect(pack).toMatchObject({ name: 'Eaves', scale: 5, skipped: 1 }); // a spot level means nothing there

  // From here on everything runs in a second project. The pack is plain data and outlives the
  // first one.
  model = await openIfc(HOUSE);
  editor = new IfcEditor(engine, { api: model.api, modelID: model.mid });
  // Takes the name and the first number, so the view brought in has to become "Eaves 2" and
  // draft-2.
  make('Eaves');
  const pieces = [{ name: 'Bolt', base: [0, 0] as [number, number], items: [{ kind: 'lines' as const, pts: [[0, 0], [10, 0]] as [number, number][], closed: false }] }];
  const { views, pieces: added } = run(addPacked({ views: [pack], pieces }, { level }));
  expect([views, added]).toEqual([[{ id: 'draft-2', name: 'Eaves 2', from: 'Eaves' }], 1]);
  // The circle and the line out of the placed piece make two items; the text is the one
  // annotation.
  expect(drawnIn(draftingKey('draft-2'))).toEqual([2, 1]);
  const [bolt] = readDrafting(w()).filter(({ kind }) => kind === 'lines');
  // Turned by 90 degrees, [10, 0] becomes [0, 10], and moved by [100, 0] it ends at [100, 10].
  // Rounding removes what the turn leaves in the last digits.
  expect(bolt.pts.flat().map(Math.round)).toEqual([100, 0, 100, 10]);
  // A piece with the same base and items is here already, so nothing is added, yet this is no
  // refusal. Only a call without views and pieces is refused.
  expect(run(addPacked({ views: [], pieces }, { level })).pieces).toBe(0);
  expect(() => run(addPacked({ views: [] }, { level }))).toThrow('model.err.dv.nothing');
});
