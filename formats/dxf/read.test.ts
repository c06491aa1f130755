/*
 * Runs readDxfModel on small DXF texts built in the tests and compares parts of the model that
 * comes back. The helpers build on each other: one turns short "code value" strings into pairs of
 * lines, the next wraps them in a section with its end marks, and the last returns the entities of
 * model space. The cases go from single values over tables and records that belong together to
 * texts that must be refused. No test needs another to run first.
 */
import { describe, expect, test } from 'vitest';
import type { Entity, Insert, Polyline } from '../dwg/entities';
import { readDxfModel } from './read';

/// Groups as "code value" lines, which is easier to read than pairs of lines.
const dxf = (...groups: string[]) => groups.flatMap((group) => [/^\S+/.exec(group)![0], group.replace(/^\S+ ?/, '')]).join('\n');
const section = (name: string, ...groups: string[]) => dxf('0 SECTION', `2 ${name}`, ...groups, '0 ENDSEC', '0 EOF');
/**
 * The block is there even though no BLOCKS section is given, because the reader makes model space
 * itself. Entities of paper space do not show up here.
 */
const entities = (...groups: string[]): Entity[] => readDxfModel(section('ENTITIES', ...groups)).blocks.find(({ name }) => name === '*Model_Space')!.entities;

describe('values', () => {
  test('numbers are read as far as they go', () => {
    // The second blank after 10 stays in the value, which must still give 1500. "x" has no digits
    // and gives 0, and 1.9 counts as 1, which hides the line.
    const [line] = entities('0 LINE', '10  1.5E3', '20 x', '11 2', '60 1.9') as [Entity & { type: 'LINE' }];
    expect(line.start).toEqual({ x: 1500, y: 0, z: 0 });
    expect(line.invisible).toBe(true);
  });

  test('handles lose their blanks and leading zeros', () => {
    // The handle also comes out in capitals, and a handle of 0 means none, so the owner is empty.
    expect(entities('0 POINT', '5  001a ', '330 0')[0]).toMatchObject({ handle: '1A', owner: '' });
  });

  test('carets and character numbers in texts are undone', () => {
    // "^J" is a line feed, and a caret followed by a blank is the caret itself.
    expect(entities('0 TEXT', '1 A^JB^ C\\U+00E9')[0]).toMatchObject({ value: 'A\nB^Cé' });
  });

  test('extended data is listed by application', () => {
    // Application A comes twice and its values are joined in file order. Groups 1010 and 1020 make
    // one point, with z 0 as no 1030 follows.
    const [point] = entities('0 POINT', '1001 A', '1000 x', '1010 1', '1020 2', '1001 B', '1070 5', '1001 A', '1040 0.5');
    expect(point.xdata).toEqual({ A: [[1000, 'x'], [1010, { x: 1, y: 2, z: 0 }], [1040, 0.5]], B: [[1070, 5]] });
  });
});

test('header variables are points or plain values', () => {
  // LIMMIN has no group 30, so its point must have no z at all rather than a 0.
  const { header, version } = readDxfModel(section('HEADER', '9 $ACADVER', '1 AC1015', '9 $EXTMIN', '10 1', '20 2', '30 3', '9 $LIMMIN', '10 4', '20 5', '9 $INSUNITS', '70 4'));
  expect(version).toBe('AC1015');
  expect(header).toEqual({ ACADVER: 'AC1015', EXTMIN: { x: 1, y: 2, z: 3 }, LIMMIN: { x: 4, y: 5 }, INSUNITS: 4 });
});

test('a layer with a negative colour is off, and strange entries of a table are stepped over', () => {
  // The LTYPE entry stands in the LAYER table and must end up in neither list. Colour -3 is index
  // 3 switched off, and flag 4 is the lock.
  const { tables } = readDxfModel(section('TABLES', '0 TABLE', '2 LAYER', '0 LTYPE', '2 DASHED', '0 LAYER', '2 Walls', '62 -3', '70 4', '0 ENDTAB'));
  expect(tables.linetypes).toEqual([]);
  expect(tables.layers).toMatchObject([{ name: 'Walls', color: { index: 3 }, off: true, locked: true, frozen: false }]);
});

describe('records that belong together', () => {
  // No vertex has a 20 or 30, so just x tells them apart. Without SEQEND, the POINT that follows
  // has to end the polyline.
  const vertices = [0, 1, 2].flatMap((x) => ['0 VERTEX', `10 ${x}`]);
  test.each([
    ['with its end mark', ['0 SEQEND']],
    ['without', []],
  ])('a polyline takes its vertices %s', (_, end) => {
    const [polyline, point] = entities('0 POLYLINE', '70 8', ...vertices, ...end, '0 POINT') as [Polyline, Entity];
    expect(polyline.type).toBe('POLYLINE_3D');
    expect(polyline.vertices.map(({ x }) => x)).toEqual([0, 1, 2]);
    expect(point.type).toBe('POINT');
  });

  test('a reference takes attributes only when it says that they follow', () => {
    const attribs = ['0 ATTRIB', '2 NO', '1 7', '0 ATTRIB', '2 BY', '1 me'];
    const [whole] = entities('0 INSERT', '2 Door', '66 1', ...attribs, '0 SEQEND') as [Insert];
    expect(whole.attribs.map(({ tag, value }) => [tag, value])).toEqual([['NO', '7'], ['BY', 'me']]);
    // Without 66 the attributes are not gathered into the reference.
    const [bare] = entities('0 INSERT', '2 Door', ...attribs) as [Insert];
    expect(bare.attribs).toEqual([]);
  });

  test('each polyline is typed by its flags', () => {
    // 80 is 64 + 16, and the polyface bit wins over the mesh bit.
    expect([0, 8, 16, 64, 80].map((flags) => entities('0 POLYLINE', `70 ${flags}`)[0].type)).toEqual(['POLYLINE_2D', 'POLYLINE_3D', 'POLYLINE_MESH', 'POLYLINE_PFACE', 'POLYLINE_PFACE']);
  });

  test('entities of paper space go to its block', () => {
    // Neither space has a block in this text, so the reader makes both.
    const { blocks } = readDxfModel(section('ENTITIES', '0 POINT', '67 1', '0 LINE'));
    expect(Object.fromEntries(blocks.map(({ name, entities: own }) => [name, own.map(({ type }) => type)]))).toEqual({ '*Model_Space': ['LINE'], '*Paper_Space': ['POINT'] });
  });
});

test('layer and colour count wherever they stand, but for colours of parts', () => {
  // The line's layer and colour stand behind its AcDbLine marker and still count. The 420 behind
  // AcDbMText belongs to a part of the text and must not become its colour.
  const [line, text] = entities('0 LINE', '100 AcDbEntity', '100 AcDbLine', '8 Walls', '62 1', '370 50', '0 MTEXT', '100 AcDbEntity', '8 Notes', '100 AcDbMText', '420 255');
  expect(line).toMatchObject({ layer: 'Walls', color: { index: 1 }, lineweight: 50 });
  expect(text).toMatchObject({ layer: 'Notes' });
  expect(text.color).toBeUndefined();
});

test('what is not read is told', () => {
  // Two records of one type make one note with a count. The solid is read as an entity, but
  // nothing gives it a body.
  const { report } = readDxfModel(section('ENTITIES', '0 MESH', '91 3', '0 MESH', '91 3', '0 3DSOLID', '5 A'));
  expect(report.notes).toEqual(['2 objects could not be read: MESH.', 'One solid came without its body.']);
});

test('dimensions are typed by their kind without its flags', () => {
  // The kind is in the low bits: 33 is 32 + 1 and gives 1, while 160 is 128 + 32 and gives 0.
  expect([33, 6, 160].map((kind) => entities('0 DIMENSION', `70 ${kind}`)[0].type)).toEqual(['DIMENSION_ALIGNED', 'DIMENSION_ORDINATE', 'DIMENSION_LINEAR']);
});

test('a hatch keeps its edges in order', () => {
  // 92 opens the loop and 93 announces two edges; each 72 then begins one, 1 for a line and 2 for
  // an arc. The arc's 180 degrees come out as π.
  const edges = ['92 1', '93 2', '72 1', '10 0', '20 0', '11 4', '21 0', '72 2', '10 2', '20 0', '40 2', '50 0', '51 180', '73 1', '97 0'];
  const [hatch] = entities('0 HATCH', '10 0', '20 0', '30 0', '2 SOLID', '70 1', '71 0', '91 1', ...edges, '75 1', '76 1') as [Entity & { type: 'HATCH' }];
  expect(hatch).toMatchObject({ solid: true, style: 1, patternType: 1 });
  expect(hatch.loops[0].edges).toEqual([
    { type: 'line', start: { x: 0, y: 0 }, end: { x: 4, y: 0 } },
    { type: 'arc', center: { x: 2, y: 0 }, radius: 2, startAngle: 0, endAngle: Math.PI, ccw: true },
  ]);
});

describe('text that is no drawing', () => {
  test.each([
    ['a binary DXF', 'AutoCAD Binary DXF\r\n\u001a\0', 'binary DXF'],
    ['bytes', '0\n\0\0', 'read as text'],
    ['something else', '0\nSECTION\nname\nHEADER', 'line 3'],
    ['nothing', '', 'read as text'],
  ])('%s is refused', (_, text, said) => expect(() => readDxfModel(text)).toThrow(said));

  test('a file that was cut off gives what came', () => {
    // The last code, 20, has no value behind it; the line must come through all the same.
    expect(readDxfModel('0\nSECTION\n2\nENTITIES\n0\nLINE\n10\n5\n20').blocks[0].entities).toHaveLength(1);
  });
});
