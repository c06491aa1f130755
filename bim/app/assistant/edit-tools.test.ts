/*
 * These tests call the level and element tools by name on the site that toolSite sets up, and read
 * back what each call answers. Calls that ought to fail are checked through the refused text of
 * the answer. The model is checked through later calls, through readWalls and through the list of
 * steps, so the order of the calls within a test matters.
 */
import { expect, test } from 'vitest';
import { readWalls } from '../../walls/wall-model';
import { editTools } from './edit-tools';
import { placingTools } from './placing-tools';
import { toolSite } from './sample-tools';

const guid = expect.stringMatching(/^.{22}$/);

test('levels are added, changed and removed', async () => {
  const { call, steps } = await toolSite(editTools);
  expect(await call('level_add', { name: 'Attic', elevation: 6000, height: 2500 })).toMatchObject({ name: 'Attic', guid, elevation: 6000, height: 2500 });
  expect((await call('level_add', { name: 'attic', elevation: 9000 })).refused).toContain('There is a level attic already');
  expect(await call('level_change', { level: 'Level 1', elevation: 3500 })).toMatchObject({ elevation: 3500 });
  // The Attic lay at 6000 and rose by the same 500 as Level 1, from 3000 to 3500, so it answers
  // 6500 although only its name changes here.
  expect(await call('level_change', { level: 'Attic', name: 'Roof' })).toMatchObject({ name: 'Roof', elevation: 6500 });
  // With stay the level above keeps its 6500, so the height of Level 1 becomes 6500 - 3000 = 3500.
  expect(await call('level_change', { level: 'Level 1', elevation: 3000, above: 'stay' })).toMatchObject({ elevation: 3000, height: 3500 });
  expect((await call('level_change', { level: 'Roof' })).refused).toContain('Say what changes');
  await call('walls_add', { level: 'Roof', points: [[0, 0], [4000, 0]] });
  expect((await call('level_remove', { level: 'Roof' })).refused).toBeTruthy();
  expect(await call('level_remove', { level: 'Level 1' })).toMatchObject({ removed: 'Level 1' });
  // Two adds or removals, three changes and the wall make six; the refused calls leave no step.
  expect(steps()).toHaveLength(6);
});

test('elements move, turn and mirror, or copies of them', async () => {
  const { call, w } = await toolSite(editTools, placingTools);
  const { walls } = (await call('walls_add', { points: [[0, 0], [4000, 0]] })) as { walls: string[] };
  const ends = () => readWalls(w()).map(({ a, b }) => [...a, ...b].map(Math.round));
  expect(await call('elements_move', { guids: walls, by: [0, 1000] })).toMatchObject({ moved: 1 });
  expect(await call('elements_move', { guids: walls, by: [0, 2000], copies: 2 })).toMatchObject({ copies: [guid, guid] });
  expect(ends()).toEqual([[0, 1000, 4000, 1000], [0, 3000, 4000, 3000], [0, 5000, 4000, 5000]]);
  await call('elements_move', { guids: walls, angle: 90, about: [0, 1000] });
  // The wall turns about its own start, so its end goes from [4000, 1000] to [0, 5000].
  expect(ends()[0]).toEqual([0, 1000, 0, 5000]);
  expect(await call('elements_mirror', { guids: walls, line: [[-1000, 0], [-1000, 1]], copy: true })).toMatchObject({ copies: [guid] });
  expect(ends()[3].slice(0, 1)).toEqual([-2000]);
  expect((await call('elements_move', { guids: walls })).refused).toContain('Say either by');
  expect((await call('elements_move', { guids: ['x'], by: [1, 0] })).refused).toContain('GlobalId x');
});
