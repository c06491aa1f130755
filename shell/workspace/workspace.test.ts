/*
 * Checks two pieces of the workspace as plain data: a ribbon built from tab descriptions that
 * takes in further tools later, and the reading of an arrangement whose shape can't be relied on.
 * The ribbon tests write a group back as one string, with a star for a big tool, so one comparison
 * covers order, size and place at once.
 */
import { expect, test } from 'vitest';
import { cleanArrangement } from './arrangement';
import { createRibbon } from './ribbon-content';

test('a feature adds its tool to every group of that name and takes it away again', () => {
  const ribbon = createRibbon([
    { id: 'build', label: 'Build', groups: [{ id: 'walls', label: 'Walls', tools: ['wall*', 'door'] }] },
    { id: 'modify', label: 'Modify', groups: [{ id: 'walls', label: 'Walls', tools: ['door'], more: ['wall.split'] }] },
  ]);
  // Reads the ribbon anew at each call, one string per tab from its first group. An empty "more"
  // list leaves the bar at the end, as in "wall* door |".
  const tools = () => ribbon.tabs.map(({ groups: [group] }) => [...group.tools.map(({ id, big }) => (big ? `${id}*` : id)), '|', ...group.more].join(' '));
  let changes = 0;
  ribbon.onChange(() => changes++);

  // Only the first tab has a wall to follow; in the second, niche goes to the end.
  const remove = [ribbon.add({ id: 'niche', group: 'walls', after: 'wall' }), ribbon.add({ id: 'wall.join', group: 'walls', more: true })];
  expect(tools()).toEqual(['wall* niche door | wall.join', 'door niche | wall.split wall.join']);
  for (const each of remove) each();
  expect(tools()).toEqual(['wall* door |', 'door | wall.split']);
  // Two additions and two removals make four changes, though each of them touches two groups.
  expect(changes).toBe(4);
  expect(() => ribbon.add({ id: 'niche', group: 'wals' })).toThrow('wals');
});

test('tools stand in their group’s order, whichever comes first', () => {
  const ribbon = createRibbon([{ id: 'modify', label: 'Modify', groups: [{ id: 'modify', label: 'Modify', tools: [], order: ['move*', 'copy', 'mirror'] }] }]);
  for (const id of ['split', 'mirror', 'move', 'trim']) ribbon.add({ id, group: 'modify' });
  const remove = ribbon.add({ id: 'copy', group: 'modify', big: true });
  const tools = () => ribbon.tabs[0].groups[0].tools.map(({ id, big }) => (big ? `${id}*` : id)).join(' ');
  // Split and trim aren't in the group's order, so they follow the named ones as they were added.
  // Copy comes last and still lands before mirror.
  expect(tools()).toBe('move* copy mirror split trim');
  remove();
  expect(tools()).toBe('move* mirror split trim');
});

test('a damaged arrangement keeps what is sound in it', () => {
  const fresh = { left: {}, right: {}, bottom: { shut: true } };
  expect(cleanArrangement(null)).toEqual(fresh);
  // Wrong values go one by one: "unpinned: 1" and "views: 'x'" are dropped while the size and the
  // model's share beside them stay.
  expect(cleanArrangement({ layout: 'none', plan: 400, left: { size: 30, unpinned: 1, shares: { model: 2, views: 'x' } }, right: [] })).toEqual({
    ...fresh,
    left: { size: 30, shares: { model: 2 } },
  });
});
