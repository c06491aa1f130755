/*
 * Places one unit cube under several matrices, tags and colours, and checks the sums against
 * figures worked out by hand. The first test goes through the report by tag and by colour, with
 * hidden things left out or counted; the second through the figures of a single group, where one
 * part that isn't solid takes away the volume of the whole.
 */
import { expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { pushPull } from '../geometry/surface';
import { Model } from './model';
import { vAdd, eAdd } from '../geometry/def';
import { IDENT, scaling } from '../geometry/vec';
import { buildReport, figuresOf } from './report';

test('a report measures what is placed, by tag and by colour', () => {
  const model = new Model();
  const cube = model.newDef('component');
  addPolygon(cube, [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]]);
  pushPull(cube, [...cube.faces.keys()][0], 1);
  // The matrix only scales along the axes, so the cubes overlap at the origin; each placement is
  // summed by itself, and overlaps aren't taken off.
  const put = (x: number, y: number, z: number, more = {}) => model.root.insts.set(model.root.next++, { def: cube.id, m: [x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1], ...more });
  put(2, 2, 2, { tag: 'Walls', color: '#aa0000' }); // 24 m², 8 m³
  // A mirrored cube has a negative determinant and still counts as 1 m³.
  put(-1, 1, 1, { tag: 'Walls' }); // 6 m², 1 m³
  // Uneven scale, so the faces are measured one by one: two of 1 m² and four of 2 m².
  put(2, 1, 1, { color: '#aa0000' }); // 10 m², 2 m³
  put(1, 1, 1, { hidden: true });
  // A loose face of 3 m² in the root: it adds area but no volume.
  addPolygon(model.root, [[9, 0, 0], [12, 0, 0], [12, 1, 0], [9, 1, 0]]);
  const close = (report: ReturnType<typeof buildReport>) => report.rows.map(({ key, area, volume, solids }) => [key, +area.toFixed(6), +volume.toFixed(6), solids]);
  // The untagged row is the stretched cube and the loose face: 10 + 3 = 13 m².
  expect(close(buildReport(model, 'tag'))).toEqual([['Walls', 30, 9, 2], ['', 13, 2, 1]]);
  expect(close(buildReport(model, 'colour'))).toEqual([['#aa0000', 34, 10, 2], ['', 9, 1, 1]]);
  expect(buildReport(model, 'tag')).toMatchObject({ solids: 3, loose: 1 });
  // The root's own faces are taken before its placements, hence the f ahead of the i.
  expect(buildReport(model, 'tag').rows.map(({ items }) => items.map(({ t }) => t).join(''))).toEqual(['ii', 'fi']);
  // With the hidden cube: 8 + 1 + 2 + 1 = 12.
  expect(buildReport(model, 'tag', true).volume).toBeCloseTo(12);
  model.tags = [{ name: 'Walls', hidden: true }];
  expect(buildReport(model, 'tag').volume).toBeCloseTo(2);
});

test('a group measures what is placed in it, and has a volume only when all of it is solid', () => {
  const model = new Model();
  const cube = model.newDef('component');
  addPolygon(cube, [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]]);
  pushPull(cube, [...cube.faces.keys()][0], 1);
  const group = model.newDef('group');
  for (const m of [scaling(2), scaling([-1, 1, 1]), scaling([2, 1, 1])]) group.insts.set(group.next++, { def: cube.id, m });
  // A volume of null passes through as null, where rounding would make it 0.
  const close = ({ area, volume, ...rest }: ReturnType<typeof figuresOf>) => ({ area: Math.round(area * 1e6) / 1e6, volume: volume && Math.round(volume * 1e6) / 1e6, ...rest });
  expect(close(figuresOf(model, group, IDENT))).toEqual({ area: 24 + 6 + 10, volume: 11, closed: true, parts: 3 });
  const wire = model.newDef('group');
  // An edge without faces is no part, so the count stays 3, but it leaves the group open and its
  // volume null.
  eAdd(wire, vAdd(wire, [0, 0, 0]), vAdd(wire, [1, 0, 0]));
  group.insts.set(group.next++, { def: wire.id, m: scaling(1) });
  expect(close(figuresOf(model, group, IDENT))).toEqual({ area: 40, volume: null, closed: false, parts: 3 });
});
