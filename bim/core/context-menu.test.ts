/*
 * Checks which command ids the right-click menu offers and in what order. The second argument of
 * rclickIds says whether a command exists.
 */
import { expect, test } from 'vitest';
import { rclickIds } from './context-menu';

const all = () => true;

test('a wall whose selection is pinned can be split and let loose, and what is not there is not offered', () => {
  const ids = rclickIds({ onObject: true, wall: true, allPinned: true, extra: ['show.hide', 'door.swap'] }, (id) => id !== 'modify.array');
  // Extra ids come first, but those of view, show and plan are moved below the rest, so door.swap
  // leads and show.hide ends the list.
  expect(ids[0]).toBe('door.swap');
  expect(ids.at(-1)).toBe('show.hide');
  expect(ids).toEqual(expect.arrayContaining(['modify.split', 'modify.unpin']));
  expect(ids).not.toEqual(expect.arrayContaining(['modify.array']));
  expect(ids).not.toContain('modify.pin');
});

test('on nothing there is pasting, and the whole of the view', () => {
  expect(rclickIds({ onObject: false, where: 'model' }, all)).toEqual(['edit.paste', 'edit.paste-in-place', 'edit.select-all', 'view.fit']);
  expect(rclickIds({ onObject: false }, all).at(-1)).toBe('view.planfit');
});
