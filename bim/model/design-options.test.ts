/*
 * Runs design options against a small building through the editor, so that undo, redo and the pass
 * after a change take part. The setup draws four walls and puts the last three into options A, B
 * and C of one set, leaving the first in the main model. The tests then check what a view hides,
 * how renaming and removing carry elements along, what is refused, and where newly drawn walls go.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { steps } from '../model/following';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { readPlanViews, setPlanView } from '../views/records/plan-views';
import { readWalls } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import { op, type Operation, type OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import { acceptPrimary, addOption, addSet, hiddenFor, markMade, membership, options, readSets, removeOption, renameOption, SETS_PSET, toMain, toOption } from './design-options';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const sets = () => readSets(house.w());
const walls = () => readWalls(house.w()).map((wall) => wall.guid);
const draw = (...ys: number[]) => run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: ys.map((y) => ({ a: [0, y] as Point, b: [3000, y] as Point })), height: 2500 }));

beforeEach(async () => {
  // Both this hook and the option being edited are shared by the whole page. The option must be
  // cleared before drawing, or a value left by an earlier test could claim the first walls.
  steps.groups = markMade;
  options.editing = null;
  house = await openBuilding([0]);
  draw(0, 2000, 4000, 6000);
  // The first option, A, becomes the primary one, which later expectations rely on.
  run(addSet('Stairs', 'A'));
  run(addOption('Stairs', 'B'));
  run(addOption('Stairs', 'C'));
  const [, a, b, c] = walls();
  run(toOption([a], 'Stairs', 'A'));
  run(toOption([b], 'Stairs', 'B'));
  run(toOption([c], 'Stairs', 'C'));
});

test('a view shows one option of each set, the primary one when it names none that exists', () => {
  const [, a, b, c] = walls();
  // Z is not an option, so the set falls back to A and hides b and c; Other names no set and has
  // no effect.
  for (const [choice, gone] of [[{}, [b, c]], [{ Stairs: 'B' }, [a, c]], [{ Stairs: 'Z', Other: 'B' }, [b, c]]] as const) expect([...hiddenFor(house.w(), choice)]).toEqual(gone);
  // The two choices are separate objects with equal text, so getting the same Set back shows that
  // the result was cached by file version and choice.
  expect(hiddenFor(house.w(), { Stairs: 'C' })).toBe(hiddenFor(house.w(), { Stairs: 'C' }));
});

test('a renamed option keeps its place, its elements and the views that show it', () => {
  run(setPlanView(guid('level0'), { designChoice: { Stairs: 'B' } }));
  run(renameOption('Stairs', 'B', ' Spiral  stair '));
  expect(sets()[0].options.map(({ name, count }) => [name, count])).toEqual([['A', 1], ['Spiral stair', 1], ['C', 1]]);
  expect([...readPlanViews(house.w(), 'plan').values()][0].designChoice).toEqual({ Stairs: 'Spiral stair' });
  const before = savedText({ api: house.editor.api, mid: house.editor.mid! });
  // An option's own name does not count as taken, and the operation returns before it writes, so
  // the saved text must stay identical.
  run(renameOption('Stairs', 'A', 'A'));
  expect(savedText({ api: house.editor.api, mid: house.editor.mid! })).toBe(before);
});

test('removing an option frees its elements; accepting the primary deletes those of the others', () => {
  run(removeOption('Stairs', 'A'));
  // B takes over as primary because it is first of those left, and the count falls from 3 to 2 as
  // the wall of A goes back to the main model.
  expect(sets()[0]).toMatchObject({ primary: 'B', count: 2 });
  run(toMain([walls()[2]]));
  run(toOption([walls()[0]], 'Stairs', 'B'));
  // By now B holds only the first wall and C its own, so one is kept, one is deleted and three of
  // four walls remain.
  expect(run(acceptPrimary('Stairs'))).toMatchObject({ kept: 1, deleted: 1 });
  expect([sets(), walls().length, membership(house.w()).size]).toEqual([[], 3, 0]);
});

test('refusals, and records that don’t read', () => {
  for (const [key, refused] of [
    ['model.err.do.name', addSet('  ')],
    ['model.err.do.dup', addSet('Stairs')],
    ['model.err.do.dup', addOption('Stairs', 'B')],
    ['model.err.do.dup', renameOption('Stairs', 'A', 'B')],
    ['model.err.do.gone', removeOption('Stairs', 'Z')],
  ] as const) expect(() => run(refused)).toThrow(key);
  // Written directly, past the checks of addSet. The broken row yields no options and is skipped;
  // the doubled A collapses to one, which also replaces the unknown primary Z.
  run(op((w) => void w.upsertPset(w.index.ofType('IFCPROJECT')[0], SETS_PSET, [['Broken', 'IFCTEXT', '{'], ['Twice', 'IFCTEXT', '{"options":["A","A"],"primary":"Z"}']])));
  expect(sets().map(({ set, options: all }) => [set, all.map(({ name, primary }) => [name, primary])])).toEqual([['Stairs', [['A', true], ['B', false], ['C', false]]], ['Twice', [['A', true]]]]);
  expect(() => run(removeOption('Twice', 'A'))).toThrow('model.err.do.last');
});

// The option is remembered by GlobalId when an element is first seen, so a redo ignores what is
// being edited by then.
test('what is drawn while an option is edited belongs to it, also when it is redone later', () => {
  options.editing = { set: 'Stairs', option: 'B' };
  draw(8000);
  expect(sets()[0].options.map(({ count }) => count)).toEqual([1, 2, 1]);
  house.editor.undo();
  options.editing = null;
  house.editor.redo();
  expect(sets()[0].options.map(({ count }) => count)).toEqual([1, 2, 1]);
  draw(9000);
  house.editor.undo();
  options.editing = { set: 'Stairs', option: 'B' };
  house.editor.redo();
  // The wall at 9000 was first drawn with no option being edited, and that is remembered too. The
  // count is the three from the setup plus the wall at 8000.
  expect(sets()[0].count).toBe(4);
});
