/*
 * Checks the path of a surveyor's points: numbering, writing to text, reading back, and holding
 * shots against the design. Most tests work on plain points from the `point` helper, with x as
 * east and y as north, and need no model. The last one draws walls in a sample building and
 * follows their corners through numbering and onto a map. Results are compared as whole rows, so a
 * change in the order of columns or points fails here too.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { drawWalls } from '../../walls/wall-ops';
import { fieldPoints, inUnits } from './field-points';
import { comparePoints, compareTable, formatFromHeader, formatPoints, numberPoints, parsePoints, planOrder, type FieldPoint } from './point-files';

const point = (n: string, x: number, y: number, z = 0, d = ''): FieldPoint => ({ n, x, y, z, d });

test('a point file has its columns in order, and no cell that a spreadsheet would run', () => {
  const points = [point('1', 0.0004, -2, NaN, '=SUM(A1)'), point('2', 1000.5, 2, 3, 'east, by the door'), point('3', 1, 2, 3, '-12,5')];
  // North comes first, so y is written before x. 0.0004 rounds to 0.000, and NaN leaves its cell
  // empty. The formula gets an apostrophe, while `-12,5` starts with a minus but is a number, so
  // it is only quoted for its comma.
  expect(formatPoints(points)).toBe('1,-2.000,0.000,,\'=SUM(A1)\r\n2,2.000,1000.500,3.000,"east, by the door"\r\n3,2.000,1.000,3.000,"-12,5"\r\n');
  expect(formatPoints(points.slice(1, 2), { format: 'PENZD', delimiter: '\t', dec: 1 })).toBe('2\t1000.5\t2.0\t3.0\teast, by the door\r\n');
  expect(formatPoints([])).toBe('');
  const again = parsePoints(formatPoints(points));
  expect(again).toMatchObject({ format: 'PNEZD', badCount: 0 });
  // Reading takes the apostrophe off again, so the descriptions survive the round trip.
  expect(again.points.map(({ d }) => d)).toEqual(points.map(({ d }) => d));
});

test.each([
  ['Pt,Northing,Easting,Elev.,Code\nA1,5,2,1,rim', 'PNEZD'],
  ['Punkt;Rechtswert;Hochwert;Höhe\nA1;2,0;5,0;1,0', 'PENZ'],
  ['A1 5 2 1 rim of the well\r\rremark', 'PNEZD'],
  ['5 2 1', 'NEZ'],
])('shots are read from "%s"', (text, format) => {
  const { points, format: found, badCount } = parsePoints(text);
  // Each text holds east 2, north 5 and height 1 in its own order, so one expectation serves them
  // all. The line `remark` has no coordinates and counts as bad.
  expect([found, points[0].x, points[0].y, points[0].z, badCount]).toEqual([format, 2, 5, 1, text.includes('remark') ? 1 : 0]);
});

test('a first row is a header only when all of it is one', () => {
  expect([formatFromHeader(['P', 'E', 'N', 'Z']), formatFromHeader(['P', 'E', 'N', 'Colour']), formatFromHeader(['P', 'Z', 'D'])]).toEqual(['PENZ', null, null]);
});

test('what was built is held against what was set out', () => {
  const design = [point('1', 0, 0), point('2', 5, 0), point('3', 9, 0), point('4', 20, 0)];
  // Against a tolerance of 0.01, point 2 is off by 0.02 in plan and point 3 by 0.5 in height
  // alone. Point 1 lies √(0.003² + 0.004²) = 0.005 away and passes.
  const shots = [point('2', 5, 0.02), point('1', 0.003, 0.004, 0.004), point('3', 9, 0, 0.5), point('x', 50, 0)];
  const rows = comparePoints(design, shots, { tol: 0.01, match: 'name' });
  expect(rows.map(({ n, status }) => [n, status])).toEqual([['1', 'ok'], ['2', 'off'], ['3', 'off'], ['4', 'missing'], ['', 'extra']]);
  expect(rows[0].dh).toBeCloseTo(0.005);
  // shots that somebody numbered otherwise
  const near = comparePoints(design, shots.map((shot, i) => ({ ...shot, n: `s${i}` })), { tol: 0.01, match: 'near' });
  expect(near.map(({ n, built }) => [n, built])).toEqual([['1', 's1'], ['2', 's0'], ['3', 's2'], ['4', ''], ['', 's3']]);
  expect(compareTable(rows, { head: ['P'], status: { ok: 'fine' } }).slice(0, 2)).toEqual([['P'], ['1', '1', 'fine', '', '0.000', '0.000', '0.000', '0.004', '0.003', '0.004', '0.003', '0.004', '0.004', '0.005']]);
});

test('the walls of a model give each corner once, numbered as a plan is read, also on the map', async () => {
  const { editor, w, levels } = await openBuilding([500]);
  const ring = [[0, 0], [6000, 0], [6000, 4000], [0, 4000]] as [number, number][];
  editor.modelChange(drawWalls({ storey: levels()[0].guid, typeKey: 'ext-300', segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % 4] })), height: 2800 }));
  const { points, counts } = fieldPoints(w(), { kinds: ['wall', 'column'], words: (kind) => kind });
  const named = numberPoints(points, { start: 101, prefix: 'W' });
  // The northern corners come first, each row from west to east. The height of 500 is that of the
  // level.
  expect(named.map(({ n, x, y, z }) => [n, x, y, z].map((each) => (typeof each === 'number' ? Math.round(each) : each)))).toEqual([['W101', 0, 4000, 500], ['W102', 6000, 4000, 500], ['W103', 0, 0, 500], ['W104', 6000, 0, 500]]);
  expect(counts).toMatchObject({ wall: 4, column: 0 });
  expect(inUnits([{ x: 304.8, y: 0, z: 609.6 }], { unit: 'ft' })[0]).toEqual({ x: 1, y: 0, z: 2 });
  // The matrix is stored by columns, so east is 500 000 - 0.001 · y and north is 5 000 000 + 0.001
  // · x. The first corner (0, 4000, 500) lands at 499 996, 5 000 000 and 400.5.
  const matrix = [0, 0.001, 0, 0, -0.001, 0, 0, 0, 0, 0, 0.001, 0, 500_000, 5_000_000, 400, 1]; // a quarter turn
  const [first] = inUnits(named, { coords: 'survey', georef: { kind: 'map', crs: { name: '', code: null, record: null }, matrix, mapUnitM: 1, fileUnitM: 0.001 }, unitMm: 1, unit: 'm' });
  expect([first.x, first.y, first.z].map((each) => Math.round(each * 1000) / 1000)).toEqual([499_996, 5_000_000, 400.5]);
  expect(planOrder([{ x: 5, y: 0 }, { x: 0, y: 100 }, { x: 0, y: 2000 }]).map(({ x, y }) => [x, y])).toEqual([[0, 2000], [0, 100], [5, 0]]);
});
