/// Pens, hands, structure and phases as records of a file: each change is one step, and a saved file brings them back.

import { beforeEach, describe, expect, test } from 'vitest';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { placeOpening } from '../../walls/openings/opening-ops';
import type { Wall } from '../../walls/wall';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, openIfc, savedText } from '../../write/sample-model';
import * as engine from '../../ifc/engine';
import { ModelWriter } from '../../write/writer';
import { saveCallout } from '../records/callouts';
import { duplicateView } from '../records/copies';
import { setPlanView } from '../records/plan-views';
import { saveTemplate } from '../records/templates';
import { handContext } from './hand-views';
import { loadBearingDiffers, readOne, setLoadBearing, setTypeDefault, structureSet } from './load-bearing';
import { cleanOverride, effectiveHand, penFor, readViewHands, readViewPens, setViewHand, setViewPens, type PenOverride } from './pens';
import { phasedElements, phaseOp, PHASE_VIEWS, phaseShows, readPhase, type Phase } from './phases';
import { applyStructureView, setStructureMode, structureMode, type StructureMode } from './structure-view';

/**
 * Shared by the tests of this file and built anew before each of them, so no test sees another's
 * changes.
 */
let house: SampleBuilding;
/**
 * Read once after the walls are drawn. The tests use their id and guid as handles and read values
 * from the model again, since these objects don't follow later changes.
 */
let [one, two]: Wall[] = [];
/**
 * Each call is one undo step, which the tests below count on when they undo a fixed number of
 * times.
 */
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const saved = () => savedText({ api: house.editor.api, mid: house.editor.mid! });
const lines = () => saved().split('\n').sort(); // what comes back after an undo may stand elsewhere
const plan = `plan:${guid('level0')}`;
/**
 * Gives the message of a refused operation, or an empty string when it went through. In that case
 * the change stays in the model.
 */
const refusal = (operation: Operation<OpResult>): string => {
  const before = saved();
  try {
    run(operation);
  } catch (error) {
    // The whole saved text is compared, so an operation that wrote something before it refused
    // would fail here.
    expect(saved()).toBe(before);
    return (error as Error).message;
  }
  return '';
};

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', height: 3000, segs: [{ a: [0, 0], b: [6000, 0] }, { a: [0, 4000], b: [6000, 4000] }] }));
  [one, two] = readWalls(house.w());
});

describe('pens', () => {
  // On its own this pen says nothing: no weight, a solid line, no colour. Cleaning drops it unless
  // a case adds something to it.
  const pen = (more: object) => ({ id: 'a', scope: { by: 'category', value: 'wall' }, weight: null, dash: 'solid', color: '', ...more });

  // The last column is the weight after cleaning, and undefined means that the whole override was
  // dropped. A weight of 20 is held to 8 and 0.2 is raised to 0.5, but 0 isn't above zero, so it
  // counts as no weight at all.
  test.each([
    ['a heavy one is limited', { weight: 20 }, 8],
    ['a light one too', { weight: 0.2 }, 0.5],
    ['one that says nothing goes', { weight: 0 }, undefined],
    ['words are no weight', { weight: 'x' }, undefined],
    ['an unknown category goes', { weight: 2, scope: { by: 'category', value: 'IfcDragon' } }, undefined],
    ['an unknown dash and colour are left out', { weight: 2, dash: 'wavy', color: 'red; }' }, 2],
  ])('%s', (_, more, weight) => {
    const clean = cleanOverride(pen(more));
    expect(clean?.weight).toBe(weight);
    if (clean) expect([clean.dash, clean.color]).toEqual(['solid', '']);
  });

  test('what fits best wins, then the later one; a class covers its variants', () => {
    // The element's pen stands first on purpose: it must win by rank, although every pen after it
    // comes later in the list.
    const pens = [
      pen({ weight: 5, scope: { by: 'element', value: 'W1' } }), pen({ weight: 1 }), pen({ weight: 2 }), pen({ weight: 3, scope: { by: 'category', value: 'IfcSlab' } }),
      pen({ weight: 4, scope: { by: 'type', value: 'generic-200' } }),
    ] as PenOverride[];
    // Weights 1 and 2 both fit by category. Ranks are equal, so the later one replaces the
    // earlier.
    expect(penFor(pens, { kind: 'wall' })?.w).toBe(2);
    expect(penFor(pens, { kind: 'wall', typeKey: 'generic-200' })?.w).toBe(4);
    expect(penFor(pens, { kind: 'wall', typeKey: 'generic-200', guid: 'W1' })?.w).toBe(5);
    // A class is compared by its beginning, without regard to case, so IfcSlab also takes in
    // IfcSlabStandardCase.
    expect(penFor(pens, { kind: '', cls: 'IfcSlabStandardCase' })?.w).toBe(3);
    expect(penFor(pens, { kind: 'door', cls: 'IfcDoor' })).toBeNull();
  });

  test('the pens and the hand of a view are kept side by side, and undone one by one', async () => {
    const before = saved();
    run(setViewPens(plan, [pen({ weight: 3 }), pen({})]));
    run(setViewHand(plan, { hand: 'pencil', strength: 0.6 }));
    // The last ENDSEC; is needed because the header before the data closes with one too; the first
    // would end the slice before it began. The 5 skips the word DATA; itself.
    const again = await openIfc(saved().slice(saved().indexOf('DATA;') + 5, saved().lastIndexOf('ENDSEC;')));
    const w = new ModelWriter(engine, again.api, again.mid);
    // Two pens were given, but the empty one is dropped before the record is written.
    expect(readViewPens(w).get(plan)?.map(({ weight }) => weight)).toEqual([3]);
    expect(readViewHands(w).get(plan)).toEqual({ hand: 'pencil', strength: 0.6 });
    // With no pens left the row is still written, because the view has a hand. It would go only if
    // both were missing.
    run(setViewPens(plan, []));
    expect([readViewPens(house.w()).size, readViewHands(house.w()).size]).toEqual([0, 1]);
    // One undo for each of the three changes above: pens, hand, and the emptied pens.
    for (let step = 0; step < 3; step++) house.editor.undo();
    expect(saved()).toBe(before);
    expect(refusal(setViewPens('3d', [pen({ weight: 3 })]))).toBe('model.err.pens.view');
  });
});

test('a template’s hand comes before the view’s own; callouts follow the view that they lie in, until they have their own', () => {
  const hand = (key: string) => {
    const found = effectiveHand(key, handContext(house.w()));
    return found && [found.hand, found.from];
  };
  run(saveCallout({ name: 'Stairs', parent: plan, crop: [0, 0, 2000, 2000], scale: 20 }));
  run(duplicateView({ of: plan, name: 'Twin', mode: 'linked' }));
  run(setViewHand(plan, { hand: 'ink', strength: 0.5 }));
  // The hand was set on the plan alone. The callout takes it from its parent, while the linked
  // twin resolves to the plan's own key and so reports it as its own.
  expect([hand(plan), hand('callout:callout-1'), hand('callout:callout-2')]).toEqual([['ink', 'own'], ['ink', 'parent'], ['ink', 'own']]);
  run(saveTemplate('Sketch', { hand: { hand: 'pencil', strength: 1 } }));
  run(setPlanView(guid('level0'), { template: 'Sketch' }));
  // What a callout takes over from a template stays marked as the template's, not the parent's.
  expect([hand(plan), hand('callout:callout-1')]).toEqual([['pencil', 'template'], ['pencil', 'template']]);
  // A callout with its own hand doesn't ask its parent, so the template of the plan no longer
  // reaches it.
  run(setViewHand('callout:callout-1', { hand: 'marker', strength: 1 }));
  expect(hand('callout:callout-1')).toEqual(['marker', 'own']);
  // parents that lead in a circle, as a file edited by hand can hold
  const circle = { ...handContext(house.w()), hands: new Map(), callouts: [{ id: 'a', parent: 'callout:b' }, { id: 'b', parent: 'callout:a' }] };
  // With no hands, neither callout ends the search. It goes from a to b and back until the depth
  // passes 60, then gives null all the way up.
  expect(effectiveHand('callout:a', circle)).toBeNull();
});

describe('what carries load', () => {
  const value = ({ id }: Wall) => {
    const read = readOne(house.w(), id);
    return [read?.value, read?.source];
  };

  test('elements follow their type until a person says otherwise, and again when they are given back', () => {
    expect(value(one)).toEqual([null, 'unset']);
    run(setTypeDefault('wall', 'generic-200', true));
    run(setLoadBearing([two.guid], false));
    // The second wall was set against its type, so the value is its own; the first only follows.
    expect([value(one), value(two)]).toEqual([[true, 'type'], [false, 'own']]);
    run(setTypeDefault('wall', 'generic-200', false)); // which moves only those that follow
    run(setLoadBearing([one.guid], false)); // the same as the type: no value of its own
    run(setTypeDefault('wall', 'generic-200', true));
    // The first wall turned true again, which shows that setting it to the type's value left
    // nothing of its own. The second kept its false even while its type said the same.
    expect([value(one), value(two)]).toEqual([[true, 'type'], [false, 'own']]);
    expect(loadBearingDiffers(house.w())).toEqual([{ id: expect.any(Number), guid: two.guid, kind: 'wall', typeKey: 'generic-200', value: false, typeValue: true }]);
    run(setLoadBearing([two.guid], null));
    expect(loadBearingDiffers(house.w())).toEqual([]);
    expect(value(two)).toEqual([true, 'type']);
    run(setTypeDefault('wall', 'generic-200', null));
    // Without a default the value last written to the wall remains, now credited to the file.
    expect(value(one)).toEqual([true, 'file']);
    expect(refusal(setTypeDefault('door', 'door-single', true))).toBe('model.err.nolbtype');
  });

  test('a door belongs to the structure with its wall', () => {
    const doors = [one, two].map(({ guid: wall }) => run(placeOpening({ wall, typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 })).id);
    run(setLoadBearing([one.guid], true));
    const set = structureSet(house.w());
    // Only the first wall was marked, yet its door is in the set too; the second wall and its door
    // are not.
    expect([one.guid, two.guid, ...doors.map((id) => house.w().guidOf(id!)!)].map((each) => set.has(each))).toEqual([true, false, true, false]);
  });

  test('a view keeps its mode, and lines of no element stay in it', () => {
    run(setStructureMode(plan, 'fade'));
    expect([structureMode(house.w(), plan), structureMode(house.w(), 'constructor')]).toEqual(['fade', 'off']);
    expect(refusal(setStructureMode(plan, 'ghost' as StructureMode))).toBe('model.err.pens.view');
    // The fifth number of a line is the id of its element. The third line has none.
    const view = { lines: [[0, 0, 1, 0, 7], [0, 1, 1, 1, 8], [0, 2, 1, 2]], cuts: [], bounds: null, n: 3, seen: [] } as unknown as Parameters<typeof applyStructureView>[0];
    const faded = applyStructureView(view, 'fade', new Set([7]));
    expect([faded.lines.length, faded.fadedLines]).toEqual([2, [[0, 1, 1, 1, 8]]]);
    // When off, the very same view object comes back, not a copy.
    expect(applyStructureView(view, 'off', new Set([7]))).toBe(view);
  });
});

describe('phases', () => {
  test('a set that another program shares between elements stays with the others', () => {
    // One set is related to both walls, so writing into it for one wall would change the other as
    // well.
    run(op((w) => {
      const set = w.pset('Orvane_Phase', [['Status', 'IFCLABEL', 'existing']]);
      for (const { id } of [one, two]) w.relateDef(id, set);
    }));
    expect([...phasedElements(house.w())]).toEqual([[one.id, 'existing'], [two.id, 'existing']]);
    // Taken after the shared set was made: the three undos below take back the phase changes but
    // not that set.
    const before = lines();
    run(phaseOp([one.guid], 'demolish'));
    expect([one, two].map(({ id }) => readPhase(house.w(), id))).toEqual(['demolish', 'existing']);
    run(phaseOp([one.guid], null));
    expect([one, two].map(({ id }) => readPhase(house.w(), id))).toEqual([undefined, 'existing']);
    run(phaseOp([two.guid], null));
    expect(phasedElements(house.w()).size).toBe(0);
    for (let step = 0; step < 3; step++) house.editor.undo();
    expect(lines()).toEqual(before);
  });

  test('what each view shows', () => {
    const phases: (Phase | undefined)[] = ['existing', 'demolish', 'new', undefined];
    // Each row is a view followed by what it does with the phases in the order above. An element
    // without a phase is treated like a new one, except in the existing view, where new is ghosted
    // and it is hidden.
    expect(PHASE_VIEWS.map((view) => [view, ...phases.map((phase) => phaseShows(phase, view))].join(' '))).toEqual([
      'all show show show show',
      'existing show show ghost hide',
      'demo ghost show hide hide',
      'new show ghost show show',
      'result show hide show show',
    ]);
  });
});
