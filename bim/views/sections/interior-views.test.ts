/*
 * Checks the views of one L-shaped room: where they cut, how far they reach and what placing them
 * writes. The first two tests call the geometry on bare outlines, without a model. The last one
 * places the views in a sample building and compares its saved text before the change, after it,
 * and after undo and redo.
 */
import { expect, test } from 'vitest';
import { turned, type Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { savedText } from '../../write/sample-model';
import { readProjected } from '../records/projected';
import { interiorViews, placeInteriorViews } from './interior-views';
import { readSectionLines } from './section-lines';

const ell: Point[] = [[0, 0], [6000, 0], [6000, 2000], [2000, 2000], [2000, 4000], [0, 4000]];

test('the views of an L-shaped room cut it in the middle of all of it and reach from wall to wall', () => {
  const views = interiorViews({ poly: ell, height: 2500 });
  // The room's box is 6000 by 4000, so its middle is 3000, 2000. Looking north: 4000 + 50 - 2000 =
  // 2050.
  expect(views.map(({ side, at, depth }) => [side, ...at, Math.round(depth)])).toEqual([['north', 3000, 2000, 2050], ['east', 3000, 2000, 3050], ['south', 3000, 2000, 2050], ['west', 3000, 2000, 3050]]);
  // looking north, x runs east; looking south, it runs west
  expect([views[0].crop, views[2].crop].map((crop) => crop.map(Math.round))).toEqual([[-400, -350, 6400, 2850], [-6400, -350, 400, 2850]]);
  expect(interiorViews({ poly: [], height: 2500 })).toEqual([]);
});

test('a turned room is seen square to its walls', () => {
  const [north] = interiorViews({ poly: ell.map((p) => turned(p, Math.PI / 6)), height: 2500 });
  // Turned by 30 degrees, north points to 120: 1000 times its cosine is -500, times its sine 866.
  expect([north.toward[0] - north.at[0], north.toward[1] - north.at[1]].map(Math.round)).toEqual([-500, 866]);
  expect(Math.round(north.crop[2] - north.crop[0])).toBe(6800);
});

test('the views of a room are one step, which can be done again', async () => {
  const { editor, w, levels } = await openBuilding([0]);
  const before = savedText(w());
  const { sections } = editor.modelChange(placeInteriorViews([{ level: levels()[0].guid, name: 'Kitchen', poly: ell, height: 2500 }]));
  const after = savedText(w());
  expect(readSectionLines(w()).map(({ guid, title, name }) => [guid, title, name])).toEqual(sections.map((guid, i) => [guid, `Kitchen, ${['north', 'east', 'south', 'west'][i]} wall`, String(i + 1)]));
  expect([...readProjected(w()).keys()]).toEqual(sections.map((guid) => `section:${guid}`));
  editor.undo();
  expect(savedText(w())).toBe(before);
  editor.redo();
  // Line numbers may differ after a redo, so they are blanked on both sides.
  expect(savedText(w()).replace(/#\d+/g, '#')).toBe(after.replace(/#\d+/g, '#'));
});
