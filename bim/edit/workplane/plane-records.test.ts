/*
 * Runs the operations on planes, lines and texts against a sample building and reads the results
 * back from the model. Every test begins with a new building, and changes go through the editor,
 * so undo, redo and refusals take the same path as in use. The frames at the top are shared: one
 * level above the upper storey and one upright wall.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { Vector } from '../../../base/plane-frame';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { reflection } from '../../model/moving/motions';
import { xformElements } from '../transform/transform-ops';
import {
  addModelLine, addModelText, addRefPlane, changeModelText, changeRefPlane, LINE_PSET, moveModelLines, readModelLines, readModelTexts, readRefPlanes, readWorkPlane, removeModelTexts, setWorkPlane, WP_PSET,
} from './plane-records';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const text = () => savedText({ api: house.editor.api, mid: house.editor.mid! });
/**
 * No x axis is given, so `frameOf` has to choose one. For a normal along z it takes the model's x.
 */
const level = { o: [0, 0, 3200] as Vector, n: [0, 0, 1] as Vector };
/**
 * Faces towards negative y. Its second axis comes out as the model's z, so v is a height.
 */
const wall = { o: [1000, 0, 0] as Vector, n: [0, -1, 0] as Vector, x: [1, 0, 0] as Vector };
/**
 * A square of 100 with a hole of 50, which leaves 10000 - 2500 = 7500 mm² of face.
 */
const square = [{ poly: [[0, 0], [100, 0], [100, 100], [0, 100]] as Point[], holes: [[[25, 25], [25, 75], [75, 75], [75, 25]]] as Point[][] }];

beforeEach(async () => {
  // Storeys at 0 and 3000.
  house = await openBuilding([0, 3000]);
});

test('the work plane follows the reference plane that it is', () => {
  expect(readWorkPlane(house.w())).toBeNull();
  // 'plane' is not one of the known kinds and is stored as 'face', the long label is cut to 250
  // characters, and the absent reference becomes a dash.
  run(setWorkPlane({ kind: 'plane', label: 'x'.repeat(300), frame: level }));
  expect(readWorkPlane(house.w())).toMatchObject({ kind: 'face', ref: '-', label: 'x'.repeat(250), frame: { o: [0, 0, 3200] } });
  // A height of 0 counts as not given and becomes 3000.
  const made = run(addRefPlane({ storey: guid('level0'), frame: wall, length: 4000, height: 0 }));
  const second = run(addRefPlane({ storey: guid('level0'), frame: wall, length: 4000, base: -200 }));
  expect(readRefPlanes(house.w()).map(({ name, height, base }) => [name, height, base])).toEqual([['Reference plane 1', 3000, 0], ['Reference plane 2', 3000, -200]]);
  run(setWorkPlane({ kind: 'reference', ref: made.guid, label: made.name, frame: wall }));
  // The work plane refers to this plane by GlobalId, so the new name and origin must reach it as
  // well.
  run(changeRefPlane(made.guid, { name: 'Axis', frame: { ...wall, o: [0, 500, 0] } }));
  expect(readWorkPlane(house.w())).toMatchObject({ label: 'Axis', frame: { o: [0, 500, 0] } });
  // A blank name keeps the old one.
  run(changeRefPlane(made.guid, { name: '  ' }));
  expect(readRefPlanes(house.w())[0].name).toBe('Axis');
  expect(() => run(changeRefPlane(second.guid, { name: 'Axis' }))).toThrow(expect.objectContaining({ key: 'model.err.wp.name' }));
});

test('lines and texts stand on the storey below them, and keep their GlobalIds on redo', () => {
  run(addModelLine({ frame: level, kind: 'polyline', pts: [[0, 0], [1000, 0], [1000, 500]], closed: true }));
  run(addModelLine({ frame: wall, kind: 'arc', pts: [[0, 0], [1000, 1000], [2000, 0]] }));
  run(addModelLine({ frame: wall, kind: 'polyline', pts: [[0, 0], [10, 0]], closed: true }));
  const [first, arc, open] = readModelLines(house.w());
  // The level at 3200 belongs to the storey at 3000, and the arc reaches down to 0. The third line
  // has only two points and therefore can't be closed.
  expect([first.storey, arc.storey, first.closed, open.closed]).toEqual([house.levels()[1].id, house.levels()[0].id, true, false]);
  // The three points lie on a half circle with a radius of 1000.
  expect(arc.length).toBeCloseTo(Math.PI * 1000);
  run(moveModelLines([first.guid], 100, 50));
  expect(readModelLines(house.w())[0].pts[0]).toEqual([100, 50]);
  run(addModelText({ frame: wall, at: [500, 2000], text: ' Café ', polys: square, width: 100 }));
  const [sign] = readModelTexts(house.w());
  expect(sign).toMatchObject({ text: 'Café', depth: 20, faceArea: expect.closeTo(7500) });
  const triangles = house.w().trianglesOf(sign.id);
  // `|| 0` turns a rounded -0 into 0, which toEqual tells apart.
  const range = (axis: number) => [Math.min, Math.max].map((pick) => Math.round(pick(...triangles.filter((_, i) => i % 3 === axis))) || 0);
  // In x the text begins at the wall's 1000 plus its own 500. It is extruded by 20 along the
  // normal, towards negative y.
  expect([range(0), range(1), range(2)]).toEqual([[1500, 1600], [-20, 0], [2000, 2100]]);
  house.editor.undo();
  house.editor.redo();
  expect(readModelTexts(house.w())[0].guid).toBe(sign.guid);

  // a mirrored text still reads from left to right
  run(xformElements([sign.guid], reflection([0, 0], [0, 1])));
  const [other] = readModelTexts(house.w());
  // The wall's origin goes to -1000. The letters took up 500 to 600 along the axis, so mirrored
  // they begin at -600, and -1000 - 600 gives the -1600 below.
  expect([other.frame.x.map((v) => Math.round(v) || 0), other.at]).toEqual([[1, 0, 0], [-600, 2000]]);
  const moved = house.w().trianglesOf(other.id).filter((_, i) => i % 3 === 0);
  expect([Math.min(...moved), Math.max(...moved)].map(Math.round)).toEqual([-1600, -1500]);
  // Without polygons a new wording is refused.
  expect(() => run(changeModelText(other.guid, { text: 'Bar' }))).toThrow('model.err.wp.text');
  run(removeModelTexts([other.guid]));
  expect(readModelTexts(house.w())).toEqual([]);
});

test('refusals change nothing; rows that don’t read are left out', () => {
  const before = text();
  for (const [key, refused] of [
    ['model.err.wp.plane', setWorkPlane({ kind: 'face', frame: { o: [0, 0, 0], n: [0, 0, 0] } })],
    ['model.err.wp.short', addRefPlane({ storey: guid('level0'), frame: wall, length: 0.5 })],
    ['model.err.wp.inline', addModelLine({ frame: wall, kind: 'arc', pts: [[0, 0], [1, 0], [2, 0]] })],
    ['model.err.wp.short', addModelLine({ frame: wall, kind: 'line', pts: [[0, 0], [0.5, 0]] })],
    ['model.err.wp.text', addModelText({ frame: wall, at: [0, 0], text: ' ', polys: [] })],
    ['model.err.wp.gone', moveModelLines(['x'], 1, 1)],
  ] as const) expect(() => run(refused)).toThrow(key);
  // The saved text is the same to the letter, so a refused operation leaves no trace, not even an
  // unused entity.
  expect(text()).toBe(before);
  run(addModelLine({ frame: wall, kind: 'line', pts: [[0, 0], [10, 0]] }));
  const [{ id }] = readModelLines(house.w());
  // The points are no longer valid JSON and read as an empty list, which is too few for a line.
  run(op((w) => void w.upsertPset(id, LINE_PSET, [['Points', 'IFCTEXT', '[[0']])));
  // A kind alone is no work plane, as origin and normal are absent.
  run(op((w) => void w.upsertPset(w.index.ofType('IFCPROJECT')[0], WP_PSET, [['Kind', 'IFCLABEL', 'level']])));
  expect([readModelLines(house.w()), readWorkPlane(house.w())]).toEqual([[], null]);
});
