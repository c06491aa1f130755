/// The views of a project as records in its file: made, saved, read again and undone, each as one step.

import { beforeEach, describe, expect, test } from 'vitest';
import * as engine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { saveWallDimension } from '../../walls/dimensions';
import type { Operation } from '../../write/operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { changeSectionLine, placeElevationMarker, placeSectionLine, readSectionLines } from '../sections/section-lines';
import { calloutRoot, deleteCallout, readCallouts, saveCallout, type Callout } from './callouts';
import { annotationKey, copyRoot, deleteCopy, duplicateView, makeOwn, readCopies, readViewRecords, saveCopy, type ViewCopy } from './copies';
import { deleteTemplate } from './delete-template';
import { addFolder, deleteFolder, folderTree, moveFolder, moveView, readFolders } from './folders';
import { cropOf } from './plan-settings';
import { effectiveView, readPlanViews, setPlanView, UNCHANGED } from './plan-views';
import { addReadyMade, groupViews, readSchemes, saveScheme, setViewProps, sheetRecords, sortViews } from './schemes';
import { deleteSheet, moveSheetViews, readSheetPositions, readSheets, saveSheet, saveSheetPositions, sheetsOfView } from './sheets';
import { shownPlan } from './shown';
import { readTemplates, saveTemplate } from './templates';
import { deleteNoteSet, readNoteSets, saveNoteSet } from './text-sets';
import { readTrueNorth, setTrueNorth } from '../../plan/scene/true-north';

/**
 * Both are replaced by open(), which runs before each test and a second time inside some of them.
 * Helpers must therefore look them up at the moment of the call and never keep a copy.
 */
let model: Opened;
let editor: IfcEditor;
/**
 * The plan's key is its kind and the storey's GlobalId. The number of the storey in the file, 12,
 * appears only where a test reads a property set or a map by entity.
 */
const level = guid('storey');
const plan = `plan:${level}`;

async function open(data = HOUSE) {
  model = await openIfc(data);
  editor = new IfcEditor(engine, { api: model.api, modelID: model.mid });
}
/**
 * Made anew for each read, since a writer kept from before a second open() would still point at
 * the earlier model.
 */
const w = () => new ModelWriter(engine, model.api, model.mid);
/**
 * Goes through the editor, not straight to the operation, so that each call is recorded as a
 * change that can be undone. The operation gets the current model at call time. The cast is needed
 * because the result of modelChange is not typed as R.
 */
const run = <R extends object>(operation: Operation<R>): R => editor.modelChange(() => operation({ W: engine, api: model.api, mid: model.mid })) as unknown as R;
/**
 * Returns the message of the refusal, which is the text key itself. It also checks that a refused
 * step left the file as it was, character for character. An operation that goes through gives '',
 * so a comparison with a key then fails.
 */
const refusal = (operation: Operation<object>): string => {
  const before = savedText(model);
  try {
    run(operation);
  } catch (error) {
    expect(savedText(model)).toBe(before);
    return (error as Error).message;
  }
  return '';
};
/**
 * Only builds the operation; nothing is drawn until it is passed to run or step. The crop is 2000
 * by 1000 mm, well over the least size of 100 mm.
 */
const callout = (parent = plan, name = 'Stairs') => saveCallout({ name, parent, crop: [0, 0, 2000, 1000], scale: 20 });

beforeEach(() => open());

test('a template, a callout, an own copy, a folder and an arrangement come back from the saved file, and each is one step', async () => {
  // states[0] is the file before any step and states[i] the file after step i, so there is one
  // more state than there are changes: here 8 states for 7 steps.
  const states = [savedText(model)];
  const step = <R extends object>(operation: Operation<R>) => {
    const result = run(operation);
    states.push(savedText(model));
    return result;
  };
  step(saveTemplate('Working plans', { cut: 1000, hiddenClasses: ['IfcFurniture'], scale: 50, detail: 'fine', turnBy: 'wall', turnDeg: -12.5 }));
  // The corners are given the wrong way round on purpose; this crop is kept as [100, 200, 500,
  // 800]. The template set here must exist first, so the order of these steps matters.
  step(setPlanView(level, { template: 'Working plans', crop: [500, 800, 100, 200], hiddenGuids: [guid('wallA')] }));
  const drawn = step(callout());
  const { copy } = step(duplicateView({ of: `callout:${drawn.callout}`, name: 'Stairs, built', mode: 'own' }));
  const { folder } = step(addFolder({ name: 'Site' }));
  step(moveView(`callout:${copy}`, folder));
  step(saveScheme({ name: 'Mine', groupBy: ['discipline', 'level'], filter: { prop: 'tag', equals: 'x' } }));
  // A function, not a value: it reads through w() each time, so the same call serves for the model
  // before saving and for the one opened from the saved text.
  const all = () => ({ ...readViewRecords(w()), folders: readFolders(w()), ...readSchemes(w()), shown: shownPlan(readViewRecords(w()), `callout:${copy}`) });
  const before = all();
  // The values come from two places. Cut, turn and detail reach the copy from the template of the
  // plan below it, while scale 20 and the crop are the callout's and win over the template's scale
  // of 50.
  expect(before.shown).toMatchObject({ cut: 1000, scale: 20, crop: [0, 0, 2000, 1000], turnDeg: -12.5, detail: 'fine' });
  expect(before.folders).toEqual([{ id: folder, name: 'Site', parent: null, order: 0, views: [`callout:${copy}`] }]);

  const changes = editor.changes.length;
  expect(changes).toBe(states.length - 1);
  // Compares first and undoes after, so i = 7 checks the file after the last step and i = 1 the
  // file after the first. The untouched state is left for the line below the loop.
  for (let i = changes; i > 0; i--) {
    expect(savedText(model)).toBe(states[i]);
    editor.undo();
  }
  expect(savedText(model)).toBe(states[0]);
  // All steps are made again before saving; without this the reopened file would be the one with
  // none of the records in it.
  for (let i = 0; i < changes; i++) editor.redo();

  const saved = savedText(model);
  // Cuts out the lines of the data section, which is what open() takes; 5 is the length of
  // 'DATA;'. The end is sought together with the following END because the header closes with
  // ENDSEC; too, and that one stands before the data.
  await open(saved.slice(saved.indexOf('DATA;') + 5, saved.indexOf('ENDSEC;\nEND')));
  expect(all()).toEqual(before);
});

describe('plan views', () => {
  test('lengths stand in the file in its own unit, to the millimetre', () => {
    run(setPlanView(level, { cut: 1250, depth: 50, crop: [-1, 0, 2500.5, 900] }));
    // The sample's unit is the metre: 1250 mm is written as 1.25, 50 as 0.05 and 2500.5 as 2.5005.
    // Reading multiplies back, and the half millimetre must survive both ways.
    expect(w().readPset(12, 'Orvane_PlanView')).toMatchObject({ Cut: 1.25, Depth: 0.05, CropX1: 2.5005 });
    expect(readPlanViews(w()).get(12)).toMatchObject({ cut: 1250, depth: 50, top: 0, crop: [-1, 0, 2500.5, 900], detail: 'coarse', scale: 0, kind: 'plan', level });
  });

  // A first record made without UNCHANGED has the detail 'coarse', as the test above shows.
  // Passing it makes a change of scale alone keep the 'medium' that the untouched plan was
  // showing, so wall layers do not vanish with the first edit.
  test('a plan that nobody changed shows the layers of its walls, and goes on showing them after the first change', () => {
    const shown = () => shownPlan(readViewRecords(w()), `plan:${level}`)?.detail;
    expect(shown()).toBe('medium');
    run(setPlanView(level, { scale: 50 }, 'plan', UNCHANGED));
    expect(shown()).toBe('medium');
    run(setPlanView(level, { detail: 'fine' }, 'plan', UNCHANGED));
    expect(shown()).toBe('fine');
  });

  // Corners are put in order before the size is judged, so the second row is kept while 99.9 mm
  // falls short of the 100 needed. A missing or unreadable number drops the whole crop, not just
  // that side.
  test.each([
    [[0, 0, 0, 0], null],
    [[500, 800, 100, 200], [100, 200, 500, 800]],
    [[0, 0, 99.9, 500], null],
    [[0, 0, 500], null],
    [[0, 0, NaN, 500], null],
  ])('the crop of %j is %j', (given, crop) => expect(cropOf(given)).toEqual(crop));

  test('a template gives its range, classes, scale and turn; elements, crop and underlay stay the view’s own', () => {
    run(saveTemplate('T', { cut: 900, top: 2000, hiddenClasses: ['IfcDoor', 'Door'], scale: 100, display: { byElement: { a: { halftone: true, seeThrough: 0 } }, byCategory: { IfcWall: { halftone: true, seeThrough: 0 } } } }));
    const templates = readTemplates(w());
    // Sets values that clash with the template's on purpose: cut 1500 against 900, scale 20
    // against 100, IfcSlab against IfcDoor. What comes out shows which side wins for each.
    const own = { template: 'T', cut: 1500, scale: 20, hiddenClasses: ['IfcSlab'], hiddenGuids: ['g'], underlay: 'u', display: { byElement: { b: { halftone: false, seeThrough: 50 } }, byCategory: {} } };
    const shown = effectiveView(own, templates);
    // The template's classes replace the view's own instead of joining them, so IfcSlab is gone.
    // 'Door' is not a class name that is kept, which leaves IfcDoor alone in the set.
    expect(shown).toMatchObject({ cut: 900, top: 2000, scale: 100, template: 'T', underlay: 'u', hiddenClasses: new Set(['IfcDoor']), hiddenGuids: new Set(['g']) });
    // The display is split: rules by element come from the view, so the template's rule for 'a' is
    // dropped, and rules by category come from the template.
    expect(shown.display).toEqual({ byElement: own.display.byElement, byCategory: { IfcWall: { halftone: true, seeThrough: 0 } } });
    // For a ceiling plan the template counts for nothing and its name comes back empty, so the own
    // cut of 1500 holds. The top, which the view does not state, is the height passed in, 2700.
    expect(effectiveView(own, templates, 2700, 'rcp')).toMatchObject({ cut: 1500, scale: 20, top: 2700, template: '' });
    // A name with no template behind it is treated as none: the view falls back to its own values,
    // and to a top of 3000 when no height is passed.
    expect(effectiveView({ ...own, template: 'gone' }, templates)).toMatchObject({ cut: 1500, template: '', top: 3000 });
    expect(effectiveView(null, [], 2500, 'rcp')).toMatchObject({ cut: 2300, depth: 0, top: 2500 });
  });

  test('after its template is deleted, a view and an own copy of it look as they did', () => {
    run(saveTemplate('T', { cut: 900, scale: 100, detail: 'medium', phase: 'new', turnBy: 'wall', turnDeg: 30, hand: { hand: 'pencil', strength: 0.4 } }));
    run(setPlanView(level, { template: 'T', cut: 1500 }));
    const { copy } = run(duplicateView({ of: plan, name: 'Copy', mode: 'own' }));
    // The template's name is blanked on both sides of the comparison, since it must change when
    // the template goes; everything else has to stay equal.
    const shown = () => [plan, `callout:${copy}`].map((key) => ({ ...shownPlan(readViewRecords(w()), key), template: '' }));
    const before = shown();
    // Makes sure the template was really in force, with 900 and not the plan's own 1500. Otherwise
    // the comparison after the deletion would prove nothing.
    expect(before.map(({ cut, phase }) => [cut, phase])).toEqual([[900, 'new'], [900, 'new']]);
    run(deleteTemplate('T'));
    expect(readTemplates(w())).toEqual([]);
    expect(shown()).toEqual(before);
    // The pen settings are kept apart from the ranges, in a set on the project, under the key of
    // each view. Both views must get their own row, as the template that held the values is no
    // longer there to be read.
    const pens = w().readPset(1, 'Orvane_ViewPens') ?? {};
    expect(Object.keys(pens)).toEqual([plan, `callout:${copy}`]);
    expect(refusal(deleteTemplate('T'))).toBe('model.err.vr.template');
  });

  test('true north is kept by the contexts that can state it', () => {
    expect(readTrueNorth(w())).toEqual({ north: [0, 1], set: false });
    run(setTrueNorth(30));
    // The direction is [sin, cos] of the angle: 30 degrees gives 0.5 and 0.866, while an unset
    // north is [0, 1].
    expect(readTrueNorth(w()).north.map((value) => value.toFixed(3))).toEqual(['0.500', '0.866']);
    expect(readTrueNorth(w()).set).toBe(true);
    // A subcontext takes its north from its parent, and the format writes such derived values as
    // *. A direction put here would break the line, so it must read as before.
    expect(savedText(model)).toContain("#3=IFCGEOMETRICREPRESENTATIONSUBCONTEXT('Body','Model',*,*,*,*,#2,$,.MODEL_VIEW.,$);");
    expect(refusal(setTrueNorth(NaN))).toBe('model.err.vr.turn');
  });
});

describe('callouts and copies', () => {
  // Each callout lies inside the one before it and the first lies on the plan: chain(3) gives
  // callout-0 on the plan, callout-1 in callout-0 and callout-2 in callout-1.
  const chain = (count: number): Callout[] =>
    Array.from({ length: count }, (_, i) => ({ id: `callout-${i}`, name: '', parent: i ? `callout:callout-${i - 1}` : plan, crop: [0, 0, 100, 100], scale: 0 }));
  const levels = new Set([level]);

  test('a callout stands on a level, unless the way there is broken, goes round or is too long', () => {
    expect(calloutRoot(chain(3), 'callout-2', levels)).toEqual({ kind: 'plan', level, chain: ['callout-0', 'callout-1', 'callout-2'] });
    // Fifty callouts, counting the one asked for, is the longest way followed; with 51 the answer
    // is null, as it is for an unknown level or a ring.
    expect(calloutRoot(chain(50), 'callout-49', levels)?.chain).toHaveLength(50);
    expect(calloutRoot(chain(51), 'callout-50', levels)).toBeNull();
    expect(calloutRoot(chain(2), 'callout-1', new Set())).toBeNull();
    const [a, b] = chain(2);
    expect(calloutRoot([{ ...a, parent: 'callout:callout-1' }, b], 'callout-0', levels)).toBeNull();
  });

  test('a callout drawn on an own copy goes back to the level through the copy', () => {
    const { copy } = run(duplicateView({ of: plan, name: 'Copy', mode: 'own' }));
    const drawn = run(callout(`callout:${copy}`));
    const [copies, callouts] = [readCopies(w()), readCallouts(w())];
    // The chain runs from the outermost view to the one asked for. Copies and callouts share the
    // callout: prefix, so the way down must be looked up in both lists.
    expect(copyRoot(copies, callouts, drawn.callout, { levels: (id) => id === level })).toEqual({ kind: 'plan', ref: level, chain: [copy, drawn.callout] });
    // With n = 1 and 2, 3 - n makes each copy the source of the other. Their base is a good plan,
    // yet the ring still gives null.
    const loop = [1, 2].map((n): ViewCopy => ({ id: `callout-${n}`, name: '', of: `callout:callout-${3 - n}`, base: plan, mode: 'own', range: null }));
    expect(copyRoot(loop, [], 'callout-1', { levels: () => true })).toBeNull();
  });

  test('an own copy outlives the callout that it was made from', () => {
    const source = run(callout());
    const { copy } = run(duplicateView({ of: `callout:${source.callout}`, name: 'Copy', mode: 'own' }));
    run(deleteCallout(source.callout));
    // With the source gone the copy stands on its level by itself, so the chain holds only the
    // copy.
    expect(copyRoot(readCopies(w()), readCallouts(w()), copy, { levels: (id) => id === level })).toEqual({ kind: 'plan', ref: level, chain: [copy] });
  });

  test('deleting a callout takes those inside it, their dimensions and their place in folders; its number stays taken', () => {
    const outer = run(callout());
    const inner = run(callout(`callout:${outer.callout}`, 'Inner'));
    const { folder } = run(addFolder({ name: 'F' }));
    run(moveView(`callout:${inner.callout}`, folder));
    const ref = { wall: guid('wallA'), reference: 'center' as const };
    // The dimension is put on the inner callout while the outer one is deleted, which shows that
    // the clearing reaches every view that goes, not just the one named.
    run(saveWallDimension({ guid: '', refs: [{ ...ref, station: 0 }, { ...ref, station: 1 }], axis: 'aligned', offset: 0, view: `callout:${inner.callout}`, level }));
    expect(run(deleteCallout(outer.callout))).toMatchObject({ callouts: ['callout-1', 'callout-2'], drafting: 1 });
    expect([readCallouts(w()), readFolders(w())[0].views, w().index.ofType('IFCANNOTATION')]).toEqual([[], [], []]);
    // Numbers are not given out again, though no callout is left: a key that still points at
    // callout-1 can then never land on a different view.
    expect(run(callout()).callout).toBe('callout-3');
    expect(refusal(deleteCallout('callout-1'))).toBe('model.err.co.gone');
  });

  test('a linked copy keeps its annotations with its source until it is made an own one', () => {
    const linked = run(duplicateView({ of: plan, name: 'One', mode: 'linked' }));
    const second = run(duplicateView({ of: `callout:${linked.copy}`, name: 'Two', mode: 'linked' }));
    // The key is followed through both linked copies, from the second to the first to the plan, so
    // one set of annotations serves all three.
    expect(annotationKey(readCopies(w()), second.copy)).toBe(plan);
    expect(refusal(saveCopy(second.copy, { range: { cut: 800 } }))).toBe('model.err.copy.linked');
    const ref = { wall: guid('wallA'), reference: 'center' as const };
    run(saveWallDimension({ guid: '', refs: [{ ...ref, station: 0 }, { ...ref, station: 1 }], axis: 'aligned', offset: 0, view: plan, level }));
    // The order matters: 700 is set before the copy becomes an own one and 1100 after. The copy
    // keeps 700, because its settings are taken over at that moment and no longer follow the plan.
    run(setPlanView(level, { cut: 700 }));
    expect(run(makeOwn(second.copy)).copied).toBe(1);
    run(setPlanView(level, { cut: 1100 }));
    expect(shownPlan(readViewRecords(w()), `callout:${second.copy}`)?.cut).toBe(700);
    expect(annotationKey(readCopies(w()), second.copy)).toBe(`callout:${second.copy}`);
    // Only the turn is given, and the cut of 700 stays: a change is laid over the saved range and
    // does not start again from the defaults.
    run(saveCopy(second.copy, { range: { turnBy: 'wall', turnDeg: 20 } }));
    expect(shownPlan(readViewRecords(w()), `callout:${second.copy}`)).toMatchObject({ cut: 700, turnDeg: 20 });
    expect(run(deleteCopy(second.copy)).removed).toBe(1);
    expect(readCopies(w()).map(({ id }) => id)).toEqual([linked.copy]);
  });
});

describe('sheets', () => {
  const view = { kind: 'plan', ref: level, x: 100, y: 80, ratio: 50 };

  test('views move to hundredths of a millimetre; places without a view are passed over', () => {
    const { sheet } = run(saveSheet({ number: 'A-101', title: 'Ground', views: [view, { ...view, ref: 'other' }] }));
    // Only the first move counts: x goes from 100 to 101.234 and is kept as 101.23, and the
    // unreadable dy leaves y at 80. Index 7 and sheet-9 do not exist and are skipped without a
    // refusal. Locking is saved but not counted as moved.
    expect(run(moveSheetViews([{ sheet, i: 0, dx: 1.234, dy: NaN }, { sheet, i: 7, dx: 1, dy: 1 }, { sheet: 'sheet-9', i: 0, dx: 1, dy: 1 }], [{ sheet, i: 1, locked: true }])).moved).toBe(1);
    const [saved] = readSheets(w());
    expect(saved.views).toEqual([{ ...view, x: 101.23 }, { ...view, ref: 'other', locked: true }]);
    expect(sheetsOfView([saved], plan)).toEqual([{ sheetId: sheet, number: 'A-101', name: 'Ground', placedId: 0 }]);
    run(deleteSheet(sheet));
    // The number of a deleted sheet is not used again, even when no sheet is left. Notes, in the
    // next test, do the opposite.
    expect(run(saveSheet({ title: 'New' })).sheet).toBe('sheet-2');
  });

  test('notes take the lowest free number; deleting them clears their blocks on every sheet in one step', () => {
    for (let i = 0; i < 3; i++) run(saveNoteSet({ name: `Notes ${i}`, text: 'x' }));
    const block = (set: string) => ({ set, columns: 2, x: 1, y: 2 });
    run(saveSheet({ title: 'One', ownNotes: [block('notes-2')] }));
    run(saveSheet({ title: 'Two', ownNotes: [block('notes-2'), block('notes-3')] }));
    run(saveSheetPositions([{ name: 'Corner', slots: [{ x: 1, y: 2, ratio: 0 }] }]));
    const steps = editor.changes.length;
    run(deleteNoteSet('notes-2'));
    // Three records change here, the set and both sheets, yet one undo must bring them all back
    // together.
    expect(editor.changes).toHaveLength(steps + 1);
    // A sheet whose last block goes loses the property altogether and does not keep an empty list.
    expect(readSheets(w()).map(({ ownNotes }) => ownNotes)).toEqual([undefined, [block('notes-3')]]);
    expect(readSheetPositions(w())).toEqual([{ id: 'pos-1', name: 'Corner', slots: [{ x: 1, y: 2, ratio: 0 }] }]);
    expect(run(saveNoteSet({ name: 'Again', text: '' })).noteSet).toBe('notes-2');
    // The list does not follow the numbers: the order fits the names Again, Notes 0, Notes 2.
    expect(readNoteSets(w()).map(({ id }) => id)).toEqual(['notes-2', 'notes-1', 'notes-3']);
    expect(refusal(saveNoteSet({ name: ' ', text: '' }))).toBe('model.err.ns.name');
  });
});

describe('folders', () => {
  const ids = () => readFolders(w()).map(({ id, parent, order }) => [id, parent, order]);
  const add = (name: string, parent: string | null = null) => run(addFolder({ name, parent })).folder;

  test('a folder goes with all below it, and its siblings close up', () => {
    const [a, b, c] = ['a', 'b', 'c'].map((name) => add(name));
    const deep = add('deep', add('sub', b));
    run(moveView(plan, deep));
    // Deep lies two levels below b, so the view in it is found by going all the way down; it is
    // handed back as freed. The order of c then drops from 2 to 1, leaving no gap.
    expect(run(deleteFolder(b)).freed).toEqual([plan]);
    expect(ids()).toEqual([[a, null, 0], [c, null, 1]]);
  });

  test('views and folders move to places held within the list, never below themselves', () => {
    const [a, b] = ['a', 'b'].map((name) => add(name));
    const sub = add('sub', a);
    const views = () => readFolders(w())[0].views;
    for (const key of ['plan:1', 'plan:2', 'plan:3']) run(moveView(key, a));
    // Places outside the list are held to its ends: -5 puts plan:3 first, giving 3, 1, 2, and 9
    // then puts plan:1 last, giving 3, 2, 1.
    run(moveView('plan:3', a, -5));
    run(moveView('plan:1', a, 9));
    expect(views()).toEqual(['plan:3', 'plan:2', 'plan:1']);
    expect(refusal(moveView('sheet:1', a))).toBe('model.err.vf.view');
    expect(refusal(moveFolder(a, sub))).toBe('model.err.vf.depth');
    run(moveFolder(sub, null, 0));
    // The list itself keeps its sequence; the place among siblings is in the order field. Sub
    // takes 0 at the top level and pushes a and b to 1 and 2.
    expect(ids()).toEqual([[a, null, 1], [b, null, 2], [sub, null, 0]]);
    let parent: string | null = null;
    // Six folders inside one another are accepted, d0 to d5; the seventh is refused.
    for (let depth = 0; depth < 6; depth++) parent = add(`d${depth}`, parent);
    expect(refusal(addFolder({ name: 'x', parent }))).toBe('model.err.vf.depth');
  });

  test('folders that hold each other are still shown once', () => {
    const folder = (id: string, parent: string | null) => ({ id, name: id, parent, order: 0, views: ['plan:1', 'gone'] });
    // A folder whose parent is missing rises to the top. In the ring of a and b, a is taken as the
    // root with b below it, after the proper roots, so neither is lost or repeated. Views that no
    // longer exist are left out.
    const { roots, unfiled } = folderTree([folder('a', 'b'), folder('b', 'a'), folder('c', 'missing')], new Set(['plan:1', 'plan:2']));
    expect(roots.map(({ id, children, views }) => [id, children.map((each) => each.id), views])).toEqual([['c', [], ['plan:1']], ['a', ['b'], ['plan:1']]]);
    expect(unfiled(['plan:1', 'plan:2'])).toEqual(['plan:2']);
  });
});

describe('arrangements', () => {
  test('names are told apart without case, and the ready-made ones come once', () => {
    // Wrong values are mended, not refused: the repeated level and the fourth field fall away, an
    // unknown sort field becomes name, and 'DESC' in capitals is not read as a direction, so it
    // becomes asc.
    const { scheme } = run(saveScheme({ name: 'plans', groupBy: ['level', 'level', 'scale', 'tag', 'stage'], sort: { by: 'x', dir: 'DESC' } as never }));
    expect(readSchemes(w()).schemes[0]).toEqual({ id: scheme, name: 'plans', groupBy: ['level', 'scale', 'tag'], sort: { by: 'name', dir: 'asc' }, filter: 'all' });
    expect(refusal(saveScheme({ name: 'Plans' }))).toBe('model.err.vs.dup');
    // The same new name is accepted when the id is given, since an arrangement is not a duplicate
    // of itself.
    run(saveScheme({ id: scheme, name: 'Plans' }));
    run(addReadyMade());
    const { schemes, offered } = readSchemes(w());
    expect([schemes.length > 2, offered, new Set(schemes.map(({ id }) => id)).size]).toEqual([true, true, schemes.length]);
  });

  test('an empty text takes one property away; a wrong key refuses the whole step', () => {
    run(setViewProps([plan, 'sheet:sheet-1'], { discipline: 'Structure', tag: 'x' }));
    run(setViewProps([plan], { tag: ' ' }));
    expect(readSchemes(w()).props).toEqual({ [plan]: { discipline: 'Structure' }, 'sheet:sheet-1': { discipline: 'Structure', tag: 'x' } });
    // The plan's key is good, but refusal also checks that nothing was written for it: all keys
    // must pass before any is changed.
    expect(refusal(setViewProps([plan, 'nonsense'], { tag: 'y' }))).toBe('model.err.vs.view');
  });

  test('headings follow the levels upwards, and what has none comes last either way', () => {
    const rows = [
      { key: 'a', name: 'Plan 10', level: 'Upper', elevation: 2800, scale: '100' },
      { key: 'b', name: 'Plan 2', level: 'Ground', elevation: 0, scale: '50' },
      { key: 'c', name: 'Site' },
      { key: 'd', name: 'Plan 1', level: 'Upper', elevation: 2800 },
    ];
    // The descending sort acts within a heading only. Headings go by elevation, 0 before 2800, and
    // the view without a level comes last.
    const { nodes, total } = groupViews(rows, { groupBy: ['level', 'discipline'], filter: 'all', sort: { by: 'name', dir: 'desc' } });
    expect([total, nodes.map(({ value, views }) => [value, views.map(({ key }) => key)])]).toEqual([4, [['Ground', ['b']], ['Upper', ['a', 'd']], ['', ['c']]]]);
    // Scales are compared as numbers: as text, '50' would come before '100' when descending. Rows
    // without a scale go to the end, by name upwards even here, so Plan 1 stands before Site.
    expect(sortViews(rows, { by: 'scale', dir: 'desc' }).map(({ key }) => key)).toEqual(['a', 'b', 'd', 'c']);
    expect(sheetRecords([{ id: 'sheet-1', number: 'A-101', title: 'T' }, { id: 'sheet-2', number: '12', title: 'U' }], {}).map(({ prefix, name }) => [prefix, name])).toEqual([['A', 'A-101 T'], ['12', '12 U']]);
  });
});

test('section lines keep their place in the file’s unit; a marker looks to the left of its line', () => {
  const { section } = run(placeSectionLine({ level, a: [0, 1000], b: [5000, 1000], look: 'right', depth: 3000 }));
  // The marker looks up the y axis from [1000, 1000], and its line reaches 500 mm to each side,
  // from x 500 to 1500. Going from a to b, up is on the left, hence look 'left'.
  run(placeElevationMarker({ level, at: [1000, 1000], toward: [1000, 3000] }));
  const [first, marker] = readSectionLines(w());
  expect(first).toMatchObject({ guid: section, storey: 12, level, name: 'A', a: [0, 1000], b: [5000, 1000], look: 'right', depth: 3000, kind: 'section' });
  expect(marker).toMatchObject({ name: '1', a: [500, 1000], b: [1500, 1000], look: 'left', kind: 'elevation' });
  run(changeSectionLine(section, { points: [[0, 0], [2000, 0], [2000, 500], [4000, 500]] }));
  // Once a line has bends, a and b are the first and last of its points, so code that knows only
  // the two ends still works.
  expect(readSectionLines(w())[0]).toMatchObject({ a: [0, 0], b: [4000, 500], points: [[0, 0], [2000, 0], [2000, 500], [4000, 500]] });
  expect(refusal(placeElevationMarker({ level, at: [0, 0], toward: [99, 0] }))).toBe('res.err.elevationshort');
});

test('a file edited by hand gives what reads and nothing else', async () => {
  // One row for each way to be wrong: broken JSON, a key without a number, a parent that cannot
  // hold callouts, and a copy whose base is not a plan. Callout-3 is sound but has no name, and
  // callout-5 has values that can be mended.
  const rows = { 'callout-1': '{', 'callout-x': '{}', 'callout-2': '{"parent":"section:1","crop":[0,0,900,900]}', 'callout-3': `{"parent":"${plan}","crop":[0,0,900,900]}`, 'callout-4': `{"copy":{"of":"${plan}","base":"callout:callout-3"}}`, 'callout-5': `{"copy":{"of":"${plan}","base":"${plan}","mode":"LINKED"},"range":{"hiddenClasses":["IfcWall","Wall"],"scale":123.4}}` };
  const lines = Object.entries(rows).map(([name, text], i) => `#${200 + i}=IFCPROPERTYSINGLEVALUE('${name}',$,IFCTEXT('${text}'),$);`);
  const refs = lines.map((_, i) => `#${200 + i}`).join();
  await open(`${HOUSE}\n${lines.join('\n')}\n#300=IFCPROPERTYSET('${guid('set')}',$,'Orvane_Callouts',$,(${refs}));\n#301=IFCRELDEFINESBYPROPERTIES('${guid('rel')}',$,$,$,(#1),#300);`);
  expect(readCallouts(w())).toEqual([{ id: 'callout-3', name: 'callout-3', parent: plan, crop: [0, 0, 900, 900], scale: 0 }]);
  // 'LINKED' in capitals is not the word linked, so the copy counts as an own one. Its scale of
  // 123.4 is rounded to 123, the class 'Wall' is dropped, and the cut it lacks is the default
  // 1200.
  expect(readCopies(w())).toMatchObject([{ id: 'callout-5', mode: 'own', range: { hiddenClasses: ['IfcWall'], scale: 123, cut: 1200 } }]);
});
