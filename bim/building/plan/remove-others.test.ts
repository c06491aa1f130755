/*
 * Places a chair, removes it, and takes both steps back and forward again to see that the removal
 * still finds it.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../sample-building';
import { guid } from '../../write/sample-model';
import { baseItem } from '../../write/library-item';
import { removeOthers } from './remove-others';

test('a placed thing that was deleted is gone again after undoing and redoing both steps', async () => {
  const house = await openBuilding([0]);
  const { editor } = house;
  const chair = editor.placeItem({ ...baseItem('Chair'), body: { type: 'box', x: 0, y: -500, z: 0, w: 400, d: 500, h: 900 } }, { storey: house.w().byGuid(guid('level0'))!, x: 1000, y: 2000 });
  const made = house.w().guidOf(chair.id);
  const there = () => house.w().productByGuid(made) !== null;
  editor.modelChange(removeOthers([chair.id]));
  expect(there()).toBe(false);
  editor.undo();
  editor.undo();
  // The first redo makes the chair again, perhaps under another line number; the second must then
  // find it by its GlobalId.
  editor.redo();
  expect(there()).toBe(true);
  editor.redo();
  expect(there()).toBe(false);
});
