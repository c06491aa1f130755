/*
 * Checks how heights get from files into a survey: from the lines, points and texts of drawings,
 * from tables of points, from grids and from LandXML. Small inputs are written out in place, and
 * the expected points can be worked out by hand. Two more cases cover what is taken out of a
 * survey afterwards, namely far strays and points that the map can't show. The cases share no
 * state and can run in any order.
 */
import { expect, test } from 'vitest';
import { landXml, readLandXml } from './landxml';
import { within, withoutStrays } from './make-ground';
import { drawingContours, levelFromText, surveyFromDrawing, surveyFromGrid, surveyFromText } from './survey';
import { buildSurface } from '../../../engines/terrain';

test('contours and spots of a drawing', () => {
  const vertices = [{ x: 0, y: 0 }, { x: 1, y: 0 }, { x: 1, y: 1 }, { x: 0, y: 1 }];
  const entities = [
    { type: 'LWPOLYLINE', elevation: 5, closed: true, flags: 1, vertices },
    { type: 'LWPOLYLINE', elevation: 0, closed: false, flags: 0, vertices },
    { type: 'LINE', start: { x: 0, y: 0, z: 0 }, end: { x: 1, y: 0, z: 2 } },
    { type: 'POINT', position: { x: 3, y: 3, z: 7 } },
    { type: 'POINT', position: { x: 3, y: 3, z: 0 } },
  ];
  const found = drawingContours({ blocks: [{ name: '*MODEL_SPACE', entities }] } as never);
  // The closed contour at height 5 has its first corner repeated, which makes five points of four.
  // The line from 0 to 2 stays because one end has a height; the flat polyline and the point at 0
  // are left out.
  expect([found.lines.map((line) => line.length), found.points]).toEqual([[5, 2], [{ x: 3, y: 3, z: 7 }]]);
  expect(drawingContours({ blocks: [] })).toEqual({ lines: [], points: [] });
});

// The whole text must be a height: "12" may be a point's number, and "12.50 x 3" has something
// left over. A prefix such as RL makes a whole number acceptable.
test.each([
  ['12.50', 12.5], ['-3,25 m', -3.25], ['+ 4.0ft', 4], ['%%p0.00', 0], ['RL = 103', 103], ['12', null], ['12.50 x 3', null], ['Room 1.04', null],
])('the text "%s" states the height %s', (text, level) => expect(levelFromText(text)).toBe(level));

test('a survey whose heights are only written is read by its texts', () => {
  const entities = [
    { type: 'TEXT', value: '12.50', insert: { x: 1, y: 2 } },
    { type: 'MTEXT', value: '\\fArial|b0;13,25', insert: { x: 3, y: 4 } },
    { type: 'INSERT', insert: { x: 5, y: 6 }, attribs: [{ tag: 'NO', value: '17' }, { tag: 'H', value: '14.10' }] },
    { type: 'TEXT', value: 'Mill Lane', insert: { x: 7, y: 8 } },
  ];
  // The block's attributes are tried in turn: "17" is no height, so "14.10" is taken.
  const read = (more: object[]) => surveyFromDrawing('a.dxf', { blocks: [{ name: '*Model_Space', entities: [...entities, ...more] }], header: { INSUNITS: 6 } } as never);
  expect(read([]).pts).toEqual([{ x: 1, y: 2, z: 12.5 }, { x: 3, y: 4, z: 13.25 }, { x: 5, y: 6, z: 14.1 }]);
  expect(read([{ type: 'POINT', position: { x: 9, y: 9, z: 7 } }]).pts).toHaveLength(1); // points say it better
});

test.each([
  ['names, semicolons and decimal commas', 'Nr;Rechtswert;Hochwert;Höhe;Code\n1;3512340,55;5405210,11;412,30;GEL\n2;10;20;;GEL'],
  ['marks between the thousands', 'Punkt;X;Y;Z\n1;3.512.340,55;5 405 210,11;412.3'],
  ['names in another order', '"Elevation (m)","Northing","Easting"\n412.3,5405210.11,3512340.55'],
  ['blanks and decimal commas, northing first', '1 5405210,11 3512340,55 412,3'],
  ['commas alone, northing first', 'P,N,E,Z,D\n1,5405210.11,3512340.55,412.3,rim'],
])('points with %s', (_, text) => {
  // Every layout must give the same point, with the easting as x. The second row of the first
  // table has no height and yields nothing.
  expect(surveyFromText('a.csv', text).pts).toEqual([{ x: 3512340.55, y: 5405210.11, z: 412.3 }]);
});

test('triangles that reach to a point far from all others go with it', () => {
  // The first point lies some 700 km from the others. Its triangle goes with it, and the indices
  // of the other two move down by one, from 1, 2, 3 to 0, 1, 2.
  const pts = [[0, 0], [500_010, 500_000], [500_020, 500_000], [500_020, 500_010], [500_010, 500_010]].map(([x, y], z) => ({ x, y, z }));
  const survey = { name: 'a', pts, faces: [0, 1, 2, 1, 2, 3, 1, 3, 4], lines: [], source: 'landxml', unitMm: 1000, code: null };
  expect(withoutStrays(survey)).toMatchObject({ pts: pts.slice(1), faces: [0, 1, 2, 0, 2, 3] });
});

test('a grid of heights from the north down, without its gaps', () => {
  const { pts } = surveyFromGrid('a.asc', 'ncols 3\nnrows 2\nxllcorner 100\nyllcorner 200\ncellsize 10\nNODATA_value -9999\n1 2 3\n4 -9999 6\n');
  // The corner at 100, 200 becomes the cell centre 105, 205. The first row of the file is the
  // northern one, at 215, and the cell with -9999 gives no point.
  expect(pts).toEqual([{ x: 105, y: 215, z: 1 }, { x: 115, y: 215, z: 2 }, { x: 125, y: 215, z: 3 }, { x: 105, y: 205, z: 4 }, { x: 125, y: 205, z: 6 }]);
});

test('what is written as LandXML reads back, northing first', () => {
  const surface = buildSurface([0, 0, 100, 10_000, 0, 200, 0, 20_000, 300]);
  const text = landXml([{ name: 'A & B', ...surface.toMesh() }], { project: 'P', unit: 'm' });
  // Millimetres go out as metres. The third point has x 0 and y 20,000, so its northing of 20 is
  // written first.
  expect(text).toContain('<P id="3">20.0000 0.0000 0.3000</P>');
  const { surfaces, unitMm } = readLandXml(text);
  expect([unitMm, surfaces]).toEqual([1000, [{ name: 'A & B', pts: [{ x: 0, y: 0, z: 0.1 }, { x: 10, y: 0, z: 0.2 }, { x: 0, y: 20, z: 0.3 }], faces: [0, 1, 2], lines: [] }]]);
  expect(() => readLandXml('<a/>')).toThrow();
});

test('points that the model’s map cannot show are left out, but triangles are refused', () => {
  const pts = [{ x: 1, y: 2, z: 3 }, { x: 1e9, y: 2, z: 3 }, { x: 4, y: 5, z: 6 }];
  const survey = { name: 'a', pts, lines: [pts, pts.slice(0, 2)], faces: [] as number[], source: 'points', unitMm: 1000, code: 25832 };
  const show = (x: number, y: number) => [x > 1e8 ? NaN : x, y] as const;
  // The first line loses its middle point and stays; the second keeps a single point and is
  // dropped.
  expect(within(survey, show)).toEqual({ ...survey, pts: [pts[0], pts[2]], lines: [[pts[0], pts[2]]] });
  // Triangles name their corners by index, so here a lost point refuses the whole survey.
  expect(within({ ...survey, faces: [0, 1, 2] }, show)).toBeNull();
});
