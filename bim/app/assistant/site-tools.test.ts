/*
 * Runs the site tools in order against one sample model, since later calls need what earlier ones
 * made: walls before a pad, ground before paving. The calls go through toolSite, which hands back
 * call for running a tool and steps for counting the edits made. A refusal comes back as a refused
 * text rather than as a throw, so the tests match on its words.
 */
import { expect, test } from 'vitest';
import { siteTools } from './site-tools';
import { toolSite, type Answer } from './sample-tools';

/**
 * A GlobalId in IFC's compressed form has 22 characters.
 */
const guid = expect.stringMatching(/^.{22}$/);
const around = (x0: number, y0: number, x1: number, y1: number) => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

test('a house gets its ground, plot, drive, fence and trees', async () => {
  const { call, steps } = await toolSite(siteTools);
  expect((await call('paving_add', { points: around(0, -9000, 3000, 0), kind: 'drive' })).refused).toMatch(/ground|terrain/i);
  expect((await call('pad_add')).refused).toContain('There are no closed walls on Level 0');
  await call('walls_add', { points: around(0, 0, 8000, 6000), closed: true });
  // rises by 1 m over 40 m
  expect(await call('ground_add', { points: around(-20_000, -20_000, 20_000, 20_000).map(([x, y]) => [x, y, x / 40]) })).toMatchObject({ ground: guid });
  expect(await call('pad_add', { margin: 1000, depth: 0 })).toMatchObject({ level: 'Level 0', pad: guid });
  expect(await call('paving_add', { points: around(-6000, -9000, -3000, 0), kind: 'drive' })).toMatchObject({ paving: guid });
  // The gate's middle lies 11 m along the first side of 30 m, so it opens from 9.5 m to 12.5 m.
  expect(await call('fence_add', { points: around(-15_000, -15_000, 15_000, 15_000), closed: true, style: 'pickets', height: 1200, gates: [{ at: 11_000, width: 3000 }] })).toMatchObject({ fence: guid });
  expect(await call('plot_set', { points: around(-15_000, -15_000, 15_000, 15_000), setback: 10_000 })).toMatchObject({ plot: 4 });

  expect((await call('plants_find', { words: 'birch' })).plants).toContainEqual(expect.objectContaining({ key: 'betula-pendula', kind: 'tree' }));
  expect((await call('trees_add', { points: [[-9000, 9000]], plant: 'birc' })).refused).toMatch(/No plant is called "birc".*birch.*plants_find/is);
  expect(await call('trees_add', { points: [[-9000, 9000], [-5000, 9000]], plant: 'betula-pendula', height: 8000 })).toMatchObject({ trees: [guid, guid] });
  // The line is 28 m long, which at 4 m spacing gives 7 plants.
  expect(await call('planting_add', { points: [[-14_000, 14_000], [14_000, 14_000]], mode: 'line', plants: ['betula-pendula'], spacing: 4000 })).toMatchObject({ planting: guid, plants: 7 });

  const site = (await call('site_describe')) as Record<string, Answer & Answer[]>;
  // z is x / 40, so x of ±20,000 gives ±500, and 40 m by 40 m gives 1600 m².
  expect(site.ground).toMatchObject({ lowest: -500, highest: 500, area_m2: 1600 });
  // The 9 plants are the 2 single trees and the 7 in the row.
  expect([site.fences[0], site.paving[0], site.plants]).toMatchObject([{ closed: true, style: 'pickets', height: 1200 }, { kind: 'drive', thickness: 120 }, { total: 9 }]);
  expect(site.problems.map(({ text }) => text)).toEqual([expect.stringContaining('Level 0')]); // 3 m past the setback
  // Seven site edits and walls_add make 8; the refused calls and the read tools add no step.
  expect(steps()).toHaveLength(8);
});

test('walls that get another type tell what moved', async () => {
  const { call } = await toolSite(siteTools);
  const { walls } = (await call('walls_add', { points: around(0, 0, 8000, 6000), closed: true, type: 'ext-300' })) as { walls: string[] };
  // The unknown 'gone' does not stop the call and is not counted in changed.
  expect(await call('walls_retype', { walls: [...walls, 'gone'], type: 'generic-200' })).toMatchObject({ changed: 4, report: expect.arrayContaining([expect.stringContaining('200')]) });
  expect((await call('walls_retype', { walls, type: 'none' })).refused).toBeTruthy();
});
