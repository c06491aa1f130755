/*
 * Checks that rooms follow a change to the walls around them, and that a change without bearing on
 * rooms leaves the other lines alone. Each test builds its own house, edits it through the editor,
 * and compares room counts or the sorted lines of the saved text.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { readDerived } from '../spaces/derive';
import { openBuilding } from './sample-building';
import { readWalls, WALL_PSET } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import { op } from '../write/operation';
import { savedText } from '../write/sample-model';

/// Two rooms of 5 by 4 m with a wall between them.
async function twoRooms() {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const corners: Point[] = [[0, 0], [5000, 0], [10000, 0], [10000, 4000], [5000, 4000], [0, 4000]];
  // Six walls close the ring, the last by `% 6` back to the first corner. The seventh, from corner
  // 1 to corner 4, is the only one with both ends at x = 5000.
  const segs = [...corners.map((a, i) => ({ a, b: corners[(i + 1) % 6] })), { a: corners[1], b: corners[4] }];
  editor.modelChange(drawWalls({ storey: levels()[0].guid, segs, typeKey: 'generic-200', height: 2700 }));
  const walls = () => readWalls(w());
  const rooms = () => readDerived(w()).spaces.length;
  const lines = () => savedText(w()).split('\n').sort();
  return { editor, w, walls, rooms, lines, between: () => walls().find(({ a, b }) => a[0] === 5000 && b[0] === 5000)! };
}

test('a wall that is deleted by whatever means joins the rooms beside it, in one step', async () => {
  const { editor, rooms, lines, between } = await twoRooms();
  expect(rooms()).toBe(2);
  const before = lines();
  const steps = editor.changes.length;
  editor.removeElements([between().id]);
  expect([rooms(), editor.changes.length]).toEqual([1, steps + 1]);
  const after = lines();
  editor.undo();
  expect(lines()).toEqual(before);
  editor.redo();
  // Redoing may number new lines differently, so the numbers are blanked, and the lines sorted
  // again without them.
  expect(lines().map((line) => line.replace(/#\d+/g, '#')).sort()).toEqual(after.map((line) => line.replace(/#\d+/g, '#')).sort());
});

test('a size changed in the properties moves the corners with it', async () => {
  const { editor, w, walls, rooms } = await twoRooms();
  // Both walls along y = 4000 pass and the first is taken; the wall between starts at 0 and
  // doesn't. Cut from 5000 to 3000, it leaves a gap.
  const wall = walls().find(({ a, b }) => Math.min(a[1], b[1]) > 3999)!;
  const set = w().own(wall.id, WALL_PSET)!.def;
  const propId = w().propsOf(set).Length.id;
  editor.setProperty(wall.id, { psetId: set, propId, setName: WALL_PSET, propName: 'Length' }, '3000');
  expect(rooms()).toBe(1); // the wall no longer closes its room
  expect(editor.changes.at(-1)!.journal).toBeDefined(); // so the views are drawn anew
});

test('a new name, or a thing that stands about, changes its own lines only', async () => {
  const { editor, lines, walls } = await twoRooms();
  const before = new Set(lines());
  editor.setAttribute(walls()[0].id, 'Name', 'South');
  expect(lines().filter((line) => !before.has(line))).toEqual([expect.stringContaining("'South'")]);
  const count = lines().length;
  editor.modelChange(op((w) => void w.makeNamed('IFCFURNITURE', { GlobalId: w.guid(), Name: w.L('Chair') })));
  expect(lines().length).toBe(count + 1);
});
