/*
 * Runs IfcEditor on a small sample house and checks what its edits, undo and redo leave in the
 * file. The open function fills the module variables before each test, and tests that need more
 * lines call it again with a longer text. After an undo the saved text is compared with the text
 * at the start, byte for byte. After a redo, lines may have other numbers, so there the tests
 * compare contents or single values instead. Random edits at the end drive the same checks over
 * long runs.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { Refusal, refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import * as IfcEngine from '../ifc/engine';
import { baseItem } from '../write/library-item';
import { op } from '../write/operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../write/sample-model';
import { IfcEditor, type PropertyRef } from './editor';
import { NUMBER_PSET } from './element-numbers';
import { setPinned } from './pins';
import { contentsOf, dangling, randomEdit, randomFrom } from './random-edits';

let model: Opened;
let editor: IfcEditor;
let original: string;
/**
 * These helpers look up `model` and its `mid` when called, so they follow a test that opens
 * another file or reads the model anew.
 */
const text = () => savedText(model);
const file = () => model.api.file(model.mid);
const name = (id: number) => file().attr(id, 'Name');

async function open(data = HOUSE, schema = 'IFC4') {
  model = await openIfc(data, schema);
  editor = new IfcEditor(IfcEngine, { api: model.api, modelID: model.mid });
  // Taken from the model's own save and not from the input, so later comparisons are between two
  // texts of the same writer.
  original = text();
}
// The arrow matters: vitest hands its context to the hook, and `open` would take that for its
// data.
beforeEach(() => open());

/**
 * Walls 30 and 35 share this set, which is what the tests on copying rely on.
 */
const rating: PropertyRef = { psetId: 54, propId: 50, setName: 'Pset_WallCommon', propName: 'FireRating', single: true };
const prop = (propId: number, propName: string) => ({ ...rating, propId, propName });

describe('attributes', () => {
  test('a rename changes one line; undo gives back the bytes', () => {
    expect(editor.setAttribute(30, 'Name', 'Wall ä')).toBe(true);
    const [before, after] = [original.split('\n'), text().split('\n')];
    // Lines are compared by position, so a line added or lost in the middle would show up as many
    // changes. The ä is written in the \X2\ form of STEP, as hexadecimal 00E4.
    expect(after.filter((line, i) => line !== before[i])).toEqual([expect.stringContaining("'Wall \\X2\\00E4\\X0\\'")]);
    expect(editor.changes.at(-1)).toMatchObject({ kind: 'attr', id: 30, attr: 'Name', old: 'A', value: 'Wall ä' });
    // An attribute step keeps its old and new value, which is enough to go both ways without a
    // journal.
    expect(editor.changes.at(-1)).not.toHaveProperty('journal');
    editor.undo();
    expect(text()).toBe(original);
    editor.redo();
    expect(name(30)).toBe('Wall ä');
  });

  test('an equal value is no step, a blank one clears, and others are refused', () => {
    expect(editor.setAttribute(30, 'Name', 'A')).toBe(false);
    expect(editor.changes).toEqual([]);
    // Two blanks count as no value: the attribute becomes null and not an empty text.
    editor.setAttribute(30, 'Name', '  ');
    expect(name(30)).toBeNull();
    expect(() => editor.setAttribute(30, 'GlobalId', 'x')).toThrow('GlobalId cannot be edited.');
  });
});

describe('properties', () => {
  test('an edit of a shared set stays with its element, and undo takes the copy back', () => {
    editor.setProperty(30, rating, 'F90');
    const w = editor.placer();
    expect([w.psetsOf(30), w.psetsOf(35)].map((sets) => sets.Pset_WallCommon.props.FireRating.value)).toEqual(['F90', 'F30']);
    // The ref is the one from before the wall got its own set, and still has to lead to the wall's
    // present value. The step therefore notes F90 as old, not F30.
    editor.setProperty(30, rating, 'F120');
    expect(editor.changes.map(({ old, value }) => [old, value])).toEqual([['F30', 'F90'], ['F90', 'F120']]);
    editor.undo();
    editor.undo();
    expect(text()).toBe(original);
    editor.redo();
    expect(editor.placer().psetsOf(30).Pset_WallCommon.props.FireRating.value).toBe('F90');
  });

  test('values of several elements are one step, after which all that hangs on them follows once', () => {
    let followed = 0;
    // `derive` is called once for the whole step: two walls change, yet `followed` is 1.
    editor.derive = () => void followed++;
    editor.setValues([30, 35].map((id) => ({ id, ref: rating, text: 'F90' })));
    const ratings = () => [30, 35].map((id) => editor.placer().psetsOf(id).Pset_WallCommon.props.FireRating.value);
    expect([ratings(), editor.changes.length, followed]).toEqual([['F90', 'F90'], 1, 1]);
    editor.undo();
    expect(text()).toBe(original);
    editor.redo();
    expect(ratings()).toEqual(['F90', 'F90']);
    editor.undo();
    // The first entry is valid and the second names no element. The throw must also take back the
    // rename of 30, or the text would differ.
    expect(() => editor.setValues([{ id: 30, attribute: 'Name', value: 'B' }, { id: 999, attribute: 'Name', value: 'B' }])).toThrow();
    expect(text()).toBe(original);
  });

  test('a deleted element takes no values any more', () => {
    editor.removeElements([30]);
    const left = text();
    // The ref still names its set and property, but the element is gone; the edit must fail before
    // it writes anything.
    expect(() => editor.setProperty(30, rating, 'F90')).toThrow(t('ifcedit.err.property'));
    expect(() => editor.setAttribute(30, 'Name', 'B')).toThrow();
    expect(text()).toBe(left);
  });

  test('an unknown logical and an old text survive the undo exactly', () => {
    // The typed text is trimmed and read as yes, and the value keeps its type: IFCLOGICAL, not
    // IFCBOOLEAN.
    editor.setProperty(30, prop(51, 'LoadBearing'), ' Yes ');
    expect(text()).toContain('IFCLOGICAL(.T.)');
    editor.undo();
    expect(text()).toBe(original);
  });

  test('a set of the type is copied to the element', async () => {
    await open(`${HOUSE}
      #60=IFCPROPERTYSINGLEVALUE('Cost',$,IFCREAL(5.),$);
      #61=IFCPROPERTYSET('${guid('typeset')}',$,'Costs',$,(#60));
      #62=IFCWALLTYPE('${guid('type')}',$,'T',$,$,(#61),$,$,$,.NOTDEFINED.);
      #63=IFCRELDEFINESBYTYPE('${guid('typed')}',$,$,$,(#30,#35),#62);`);
    editor.setProperty(30, { psetId: 61, propId: 60, setName: 'Costs', propName: 'Cost', fromType: true }, '7');
    const w = editor.placer();
    // The wall gets 7 in a set of its own. The type keeps 5, and wall 35, which has the same type,
    // gets no set.
    expect([w.psetsOf(30).Costs.props.Cost.value, w.typePsets(62).Costs.props.Cost.value, w.psetsOf(35).Costs]).toEqual([7, 5, undefined]);
    editor.undo();
    expect(text()).toBe(original);
    // an own set of that name takes the property in
    editor.modelChange(op((each) => void each.upsertPset(30, 'Costs', [['Other', 'IFCREAL', 1]])));
    // Here the wall already has a set called Costs, so Cost must join Other there; a second set or
    // a replaced one would lose Other from the result.
    editor.setProperty(30, { psetId: 61, propId: 60, setName: 'Costs', propName: 'Cost', fromType: true }, '8');
    expect(editor.placer().psetsOf(30).Costs.props).toMatchObject({ Other: { value: 1 }, Cost: { value: 8 } });
    expect(() => editor.setProperty(30, prop(53, 'Status'), 'NEW')).toThrow(t('ifcedit.err.property'));
  });

  test('of several sets of one name, an edit reaches those that say the same', async () => {
    await open(`${HOUSE}
      #60=IFCPROPERTYSINGLEVALUE('Level',$,IFCLABEL('L1'),$);
      #61=IFCPROPERTYSINGLEVALUE('Category',$,IFCLABEL('Walls'),$);
      #62=IFCPROPERTYSINGLEVALUE('Phase',$,IFCLABEL('New'),$);
      #63=IFCPROPERTYSET('${guid('other1')}',$,'Other',$,(#60,#61));
      #64=IFCPROPERTYSET('${guid('other2')}',$,'Other',$,(#61,#62));
      #65=IFCRELDEFINESBYPROPERTIES('${guid('others1')}',$,$,$,(#30,#35),#63);
      #66=IFCRELDEFINESBYPROPERTIES('${guid('others2')}',$,$,$,(#30,#35),#64);`);
    // Gives the sets as plain records of name and value. They are looked up by content below,
    // since an edit may replace a set and change their order.
    const sets = (id: number) => {
      const w = editor.elements().w;
      return w.defsNamed(id, 'Other').map((set) => Object.fromEntries(Object.entries(w.propsOf(set)).map(([each, { value }]) => [each, value])));
    };
    const before = sets(30);
    editor.setProperty(30, { psetId: 63, propId: 60, setName: 'Other', propName: 'Level' }, 'L2');
    expect(sets(30)).toContainEqual({ Level: 'L2', Category: 'Walls' });
    expect(sets(30)).toContainEqual({ Category: 'Walls', Phase: 'New' });
    // Category is in both sets with the same value, so an edit that names set 64 changes it in 63
    // as well. Level and Phase are in one set each and leave the other alone.
    editor.setProperty(30, { psetId: 64, propId: 61, setName: 'Other', propName: 'Category' }, 'Screens');
    editor.modelChange(op((w) => void w.upsertPset(30, 'Other', [['Phase', 'IFCLABEL', 'Old']])));
    expect(sets(30)).toContainEqual({ Level: 'L2', Category: 'Screens' });
    expect(sets(30)).toContainEqual({ Category: 'Screens', Phase: 'Old' });
    expect(sets(35)).toEqual(before);
    // `undo` gives something falsy once no step is left, which ends the loop. The loops on `redo`
    // work alike.
    while (editor.undo());
    expect(text()).toBe(original);
  });

  // An expected text that starts with `ifcedit.` is the key of a refusal; others are the value. An
  // empty number is refused although JavaScript's Number('') is 0, and so is Infinity, which
  // Number also accepts.
  test.each([
    ['IFCLABEL', 'F 30', 'F 30'],
    ['IFCDESCRIPTIVEMEASURE', 'thick', 'thick'],
    ['IFCBOOLEAN', ' No ', false],
    ['IFCLOGICAL', 'maybe', 'ifcedit.err.yesno'],
    ['IFCREAL', ' 2.5 ', 2.5],
    ['IFCREAL', '', 'ifcedit.err.number'],
    ['IFCLENGTHMEASURE', 'Infinity', 'ifcedit.err.number'],
    ['IFCINTEGER', '2.5', 'ifcedit.err.whole'],
    ['IFCCOUNTMEASURE', '2.5', 'ifcedit.err.whole'],
    ['IFCTIMESTAMP', '12', 12],
    ['IFCCOMPOUNDPLANEANGLEMEASURE', '12', 'ifcedit.err.list'],
  ])('%s takes %j as %j', (type, typed, expected) => {
    const current = { type: 1, name: type, value: 'x' };
    if (typeof expected === 'string' && expected.startsWith('ifcedit.')) {
      expect(() => editor.typedValue(current, typed)).toThrow(t(expected));
    } else {
      expect(editor.typedValue(current, typed)).toMatchObject({ name: type, value: expected });
    }
  });
});

describe('steps', () => {
  test('a paste that is done again shares what it shared before', () => {
    editor.setProperty(30, rating, 'F90'); // gives the wall a set of its own, which its copies share
    const place = { storey: 12, from: { x: 0, y: 0 }, to: { x: 9000, y: 0 } };
    const { ids } = editor.pasteElements(editor.snapshot([30]), place);
    editor.setAttribute(ids[0], 'Name', 'Copy');
    // The same map goes into both calls of `contentsOf`, before the undo and after the redo, so
    // that the two results can be compared.
    const known = new Map<string, number>();
    const end = contentsOf(file(), known);
    while (editor.undo());
    expect(text()).toBe(original);
    while (editor.redo());
    expect(contentsOf(file(), known)).toEqual(end);
  });

  // Gives a function of the editor's handle, so a test can pass it to `modelChange` or call it
  // inside a larger operation.
  const rename = (to: string) => op((w) => (w.write({ ...w.touch(30), Name: w.L(to) }), { id: 30, ids: [30] }));

  test('a refused operation leaves model and lists as they were', () => {
    const operation = (handle: IfcEditor) => {
      // The rename has already written when the refusal comes, so this fails unless finished parts
      // of an operation are taken back too.
      rename('x')(handle);
      return op(() => refuse('model.err.x', { n: 1 }))(handle);
    };
    expect(() => editor.modelChange(operation)).toThrow(Refusal);
    expect([text(), editor.changes, editor.revision]).toEqual([original, [], 0]);
  });

  test('an operation of several runs is undone whole, whatever journal it returns', () => {
    editor.modelChange((handle) => {
      rename('x')(handle);
      op((w) => w.dropProduct([43]))(handle);
      // Just the result of the last run is returned. An undo that relied on it would leave the
      // rename and the removal of the door in place.
      return op((w) => ({ id: w.material('New') }))(handle);
    });
    editor.undo();
    expect(text()).toBe(original);
  });

  test('steps fold into one; one alone stays itself', () => {
    editor.modelChange(rename('1'));
    // With a single step from index 0 on, `group` gives back that step, so its kind is still
    // `model` and not that of a group.
    expect(editor.group(0, 'Script')?.kind).toBe('model');
    editor.modelChange(rename('2'));
    editor.modelChange(rename('3'));
    // Now three steps lie from index 0 on, the first rename included. They become one entry, and
    // the same group moves between the two lists.
    const group = editor.group(0, 'Script');
    expect([editor.changes, group?.journal]).toEqual([[group], []]);
    editor.undo();
    expect([text(), editor.undone]).toEqual([original, [group]]);
    editor.redo();
    expect([name(30), editor.changes]).toEqual(['3', [group]]);
    editor.undo();
    expect(text()).toBe(original);
  });

  test('every state has a revision of its own, and a new step ends the redo list', () => {
    const seen = [editor.revision];
    const note = () => seen.push(editor.revision);
    editor.modelChange(rename('1'));
    note();
    editor.undo();
    note();
    editor.modelChange(rename('2'));
    note();
    expect(editor.undone).toEqual([]);
    expect(editor.redo()).toBeUndefined();
    // The undo returns to the first text but gets a new revision all the same, so all four numbers
    // differ. A revision tells that something happened, not which text is there.
    expect(new Set(seen).size).toBe(seen.length);
  });

  // After the save the marked state lies one step up: undo makes the model dirty and redo makes it
  // clean again. Counting edits or comparing revisions would not give this sequence.
  test('unsaved means different from the saved file', () => {
    const dirty: boolean[] = [editor.dirty];
    const then = (work: () => unknown) => {
      work();
      dirty.push(editor.dirty);
    };
    then(() => editor.modelChange(rename('1')));
    then(() => editor.undo());
    then(() => editor.redo());
    then(() => editor.saved());
    then(() => editor.undo());
    then(() => editor.redo());
    then(() => editor.modelChange(rename('2')));
    expect(dirty).toEqual([false, true, false, true, false, true, false, true]);
  });

  test('a locked or closed model takes no edit of any kind', () => {
    // Leaves one step in the list, so that the undo among the edits has something it could take
    // back.
    editor.modelChange(rename('1'));
    const edits = [
      () => editor.modelChange(rename('2')),
      () => editor.setAttribute(30, 'Name', 'x'),
      () => editor.setProperty(30, rating, 'x'),
      () => editor.removeElements([30]),
      () => editor.undo(),
    ];
    editor.lock = 'Exploded';
    for (const edit of edits) expect(edit).toThrow('Exploded');
    // A lock stops edits, but the model can still be saved.
    expect(editor.save().length).toBeGreaterThan(0);
    // The lock is lifted first, so that the error below can come from the closed model alone.
    editor.lock = undefined;
    editor.model.modelID = undefined;
    for (const edit of edits) expect(edit).toThrow(t('ifcedit.err.closed'));
    editor.model.modelID = model.mid;
    expect([name(30), editor.changes.length]).toEqual(['1', 1]);
  });

  test('a redo that fails leaves the step where it was', () => {
    let fails = false;
    editor.modelChange(op((w) => {
      w.material('New');
      // The flag is read when the operation runs. Redo runs it again, so it fails after the
      // material was written, which must then vanish, while the step stays in the redo list.
      if (fails) refuse('model.err.x');
    }));
    editor.undo();
    fails = true;
    expect(() => editor.redo()).toThrow();
    expect([text(), editor.changes.length, editor.undone.length]).toEqual([original, 0, 1]);
  });

  test('steps can be undone and done again after the model was read anew', () => {
    const known = new Map<string, number>();
    const start = contentsOf(file(), known);
    for (let i = 0; i < 100; i++) {
      try {
        editor.modelChange(randomEdit(i));
      } catch {
        // refused on purpose
      }
    }
    const end = contentsOf(file(), known);
    // Saves, opens the result as a new model and points both the editor and the test helpers to
    // it. The steps in the lists were made on the old one and must work on this one.
    const reload = () => (editor.model.modelID = model.mid = model.api.OpenModel(file().save()));
    reload();
    while (editor.undo());
    expect(contentsOf(file(), known)).toEqual(start);
    reload();
    while (editor.redo());
    expect(contentsOf(file(), known)).toEqual(end);
  });

  test('numbers of lines stay used after the model was read anew', async () => {
    const { id } = editor.modelChange(op((w) => ({ id: w.material('New') })));
    editor.undo();
    const reopened = model.api.OpenModel(file().save());
    editor.model.modelID = reopened;
    // The undone material is not in the saved file, so its number looks free there. The editor
    // must still go past it, or one number would have stood for two lines.
    expect(editor.modelChange(op((w) => ({ id: w.material('Other') }))).id).toBeGreaterThan(id);
  });
});

describe('elements', () => {
  test('a wall goes with its opening and door, storeys stay', () => {
    const { removed, refused } = editor.removeElements([30, 12, 54]);
    // The storey and the property set are listed with a reason and do not stop the wall from
    // going. Opening and door follow the wall unasked.
    expect([removed, refused]).toEqual([[30, 41, 43], [{ id: 12, why: 'spatial' }, { id: 54, why: 'not-element' }]]);
    expect(dangling(file())).toEqual([]);
    editor.undo();
    expect(text()).toBe(original);
    expect(editor.removeElements([12]).removed).toEqual([]);
    // When everything was refused there is no step, so undo will not seem to do nothing.
    expect(editor.changes).toEqual([]);
  });

  test('a door alone takes the opening it leaves empty', () => {
    expect(editor.removeElements([43]).removed).toEqual([43, 41]);
  });

  test('a pinned element refuses the whole removal', () => {
    editor.modelChange(op((w) => void setPinned(w, [guid('wallB')], true)));
    // Unlike a storey, a pinned element throws, and wall 30, which could have gone, stays as well.
    expect(() => editor.removeElements([30, 35])).toThrow('model.pin.err.prop');
    expect(file().has(30)).toBe(true);
  });

  test('a cut wall is pasted with its door, moved and turned, with its number the first time', () => {
    editor.modelChange(op((w) => void w.upsertPset(30, NUMBER_PSET, [['Number', 'IFCINTEGER', 7]])));
    // Must come before the removal: both pastes work from this snapshot when the wall is no longer
    // in the model.
    const snapshot = editor.snapshot([30]);
    editor.removeElements([30]);
    const move = { storey: 12, from: { x: 0, y: 0 }, to: { x: 5000, y: 1000, rot: 90 } };
    const first = editor.pasteElements(snapshot, { ...move, keepNumbers: true });
    const second = editor.pasteElements(snapshot, move);
    const w = editor.placer();
    const number = (id: number) => w.psetsOf(id)[NUMBER_PSET]?.props.Number.value;
    expect([first, second].map(({ ids }) => number(ids[0]))).toEqual([7, 9]); // 8 went to the first door
    const [wall, opening, door] = second.ids;
    expect([wall, opening, door].map((id) => file().type(id))).toEqual(['IFCWALL', 'IFCOPENINGELEMENT', 'IFCDOOR']);
    const { voids, fills } = editor.elements().relations();
    expect([voids.get(wall), fills.get(opening)]).toEqual([[opening], [door]]);
    const placed = w.read.placement(w.read.r(door, 'ObjectPlacement'));
    // Entries 12 and 13 are the shift and entry 1 is the sine of the turn. The target of 5000 and
    // 1000 reads back as 5 and 1, and 90 degrees as 1; rounding to three places removes noise.
    expect([placed[12], placed[13], placed[1]].map((value) => Math.round(value * 1000) / 1000)).toEqual([5, 1, 1]);
    expect(w.psetsOf(wall).Pset_WallCommon.props.FireRating.value).toBe('F30');
    expect(dangling(file())).toEqual([]);
    // Four steps: the number, the removal and two pastes. Taking the snapshot is none.
    for (let i = 0; i < 4; i++) editor.undo();
    expect(text()).toBe(original);
  });

  test('a redo places the same element, and its old number leads to it', () => {
    const placed = editor.placeItem({ ...baseItem('Chair'), body: { type: 'box', x: 0, y: -500, z: 0, w: 400, d: 500, h: 900 } }, { storey: 12, x: 1000, y: 2000 });
    const made = file().attr(placed.id, 'GlobalId');
    editor.setAttribute(placed.id, 'Name', 'Stool');
    editor.undo();
    editor.undo();
    expect(text()).toBe(original);
    editor.redo();
    editor.redo();
    // Redo makes the chair under a new line number but with its old GlobalId. The rename had noted
    // the old number, so it reaches the chair only if that is translated, as `now` does.
    expect(editor.now(placed.id)).not.toBe(placed.id);
    expect([file().attr(editor.now(placed.id), 'GlobalId'), name(editor.now(placed.id))]).toEqual([made, 'Stool']);
  });
});

test('a long random run goes back to the same bytes, and forward to the same model each time', () => {
  const random = randomFrom(1);
  let refused = 0;
  for (let i = 0; i < 2000; i++) {
    try {
      editor.modelChange(randomEdit(random() * 2 ** 32));
    } catch (error) {
      // Refusals are part of the run; any other error is a failure and ends the test. The count
      // below makes sure that refused edits, which must leave no trace, were really among the
      // 2000.
      if (!(error instanceof Refusal)) throw error;
      refused++;
    }
  }
  expect(refused).toBeGreaterThan(50);
  expect(dangling(file())).toEqual([]);
  const known = new Map<string, number>();
  const end = contentsOf(file(), known);
  // The second round starts from a model that redo has built, with steps that were already undone
  // and redone once, so errors that build up from round to round show here.
  for (let round = 0; round < 2; round++) {
    while (editor.undo());
    expect(text()).toBe(original);
    while (editor.redo());
    expect(contentsOf(file(), known)).toEqual(end);
  }
  while (editor.undo());
  expect(text()).toBe(original);
}, 120_000);
