/*
 * Checks the reading of whole drawings by building tiny ones: each test lists records with a
 * writer for their data, smallDrawing packs them, and readDwg turns them into the model that is
 * compared. A writer must put its fields in exactly the order in which the reader takes them,
 * since one bit too many or too few shifts the rest. References stand apart from the data, in
 * handles, as pairs of a code and a handle. The last test needs no drawing and calls its function
 * directly.
 */
import { describe, expect, test } from 'vitest';
import type { BitWriter } from './bits/writer';
import { multiLineAttribute } from './build';
import type { AttributeFields, Entity } from './entities';
import type { DrawingModel } from './model';
import { readDwg } from './read';
import { smallDrawing, type SmallRecord } from './small-drawing';

/**
 * The fields that begin a table entry, used for both the layer and the block headers. It returns a
 * writer, hence the second pair of brackets at the calls.
 */
const entry = (name: string) => (w: BitWriter) => {
  w.TV(name);
  w.B(0);
  w.BS(0);
  w.B(0);
};

const LAYER: SmallRecord = {
  type: 'LAYER',
  handle: 0x10,
  write(w) {
    entry('Walls')(w);
    // 0x3f2 is 0x3e0 + 0x10 + 0x02: the weight bits are all set, which reads as -3, then come the
    // plot bit and the off bit.
    w.BS(0x3f2); // off, plotted, default weight
    w.CMC(3);
  },
  handles: [[5, 0], [5, 0], [5, 0]],
};

/// A block with the entities of a chain.
const block = (name: string, handle: number, first: number, last: number): SmallRecord => ({
  type: 'BLOCK_HEADER',
  handle,
  // The data say nothing about the entities; the first and the last of the chain are the third and
  // fourth handles.
  write(w) {
    entry(name)(w);
    w.bits(0, 5);
    w.BD3({ x: 0, y: 0, z: 0 });
    w.TV('');
    w.RC(0);
    w.TV('');
    w.BL(0);
  },
  handles: [[5, 0], [3, 0], [4, first], [4, last], [3, 0], [5, 0]],
});

/**
 * The centre's x equals the handle, so no two circles are alike. Fields in the last argument
 * replace the default ones, such as a link to the next entity.
 */
const circle = (handle: number, more: Partial<SmallRecord> = {}): SmallRecord => ({
  type: 'CIRCLE',
  handle,
  entity: true,
  layer: 0x10,
  write(w) {
    w.BD3({ x: handle, y: 0, z: 0 });
    w.BD(2);
    w.BT(0);
    w.BE({ x: 0, y: 0, z: 1 });
  },
  ...more,
});

const read = (records: SmallRecord[]) => readDwg(smallDrawing(records));
/**
 * Throws when no block has the name, so a missing block fails the test at once.
 */
const found = (model: DrawingModel, name = '*Model_Space') => model.blocks.find((block) => block.name === name)!.entities;
const handles = (entities: readonly Entity[]) => entities.map((entity) => entity.handle);

describe('blocks', () => {
  test('entities without links follow each other by handle, the others as they say', () => {
    // 0x30 has no link, so 0x31 follows as the next handle; that one links to 0x40. The link from
    // 0x40 back to 0x30 adds nothing, as 0x40 is the last of the chain.
    const model = read([LAYER, block('*Model_Space', 0x1f, 0x30, 0x40), circle(0x30), circle(0x31, { next: 0x40 }), circle(0x40, { next: 0x30 })]);
    expect(handles(found(model))).toEqual(['30', '31', '40']);
    expect(found(model)[0]).toMatchObject({ type: 'CIRCLE', layer: 'Walls', owner: '1F', radius: 2 });
    expect(model.tables.layers).toMatchObject([{ name: 'Walls', off: true, plot: true, lineweight: -3, color: { index: 3 } }]);
    expect(model.report.counts).toEqual({ CIRCLE: 3 });
  });

  test('a chain that loops ends, and what it misses is still found', () => {
    // No object has the handle 0x99, so the chain never meets its end and runs from 0x31 back to
    // 0x30. The circle 0x50 is in no chain; it still lands in the model space, and a note tells of
    // it.
    const model = read([block('*Model_Space', 0x1f, 0x30, 0x99), circle(0x30, { next: 0x31 }), circle(0x31, { next: 0x30 }), circle(0x50)]);
    expect(handles(found(model))).toEqual(['30', '31', '50']);
    expect(model.report.notes.join()).toContain('1 object belonged to no block');
  });
});

describe('records', () => {
  test('a record that fails is counted; the others are read', () => {
    const model = read([
      block('*Model_Space', 0x1f, 0x30, 0x31),
      { type: 'LWPOLYLINE', handle: 0x30, entity: true, write: (w) => [w.BS(0), w.BL(1_000_000)] },
      circle(0x31),
      { type: 'DICTIONARY', handle: 0x60, write: (w) => w.BL(10_000_001) },
    ]);
    // The polyline claims a million points that are not there. It keeps its place as UNKNOWN, so
    // the circle after it is still reached. The dictionary fails on its count and makes the second
    // object of the note.
    expect(found(model)).toMatchObject([{ type: 'UNKNOWN', dxfName: 'LWPOLYLINE' }, { type: 'CIRCLE' }]);
    expect(model.report.notes.join()).toContain('2 objects could not be read in full');
  });

  test('free data keeps what stands before an unknown code, and what comes behind the data', () => {
    const model = read([
      {
        type: 'XRECORD',
        handle: 0x60,
        write(w) {
          // The length of the free data in bytes: a code and a double, a code and a short, a code
          // and one byte, 17 in all. With it the reader can go on behind the data although it does
          // not know code 85.
          w.BL(2 + 8 + 2 + 2 + 2 + 1);
          w.RS(40);
          w.RD(1.5);
          w.RS(70);
          w.RS(-3);
          w.RS(85);
          w.RC(1);
          w.BS(1);
        },
      },
    ]);
    expect(model.objects).toMatchObject([{ type: 'XRECORD', data: [[40, 1.5], [70, -3]], cloning: 1 }]);
  });

  test('an entry named __proto__ is an entry', () => {
    const dictionary: SmallRecord = { type: 'DICTIONARY', handle: 0x60, write: (w) => [w.BL(1), w.BS(1), w.RC(1), w.TV('__proto__')], handles: [[3, 0x61]] };
    const [object] = read([dictionary]).objects;
    // Plain assignment to this key would set the object's prototype, and Object.entries, which
    // lists own keys, would come back empty.
    expect(Object.entries((object as { entries: object }).entries)).toEqual([['__proto__', '61']]);
  });
});

/// Types that no sample drawing holds.
describe('rare types', () => {
  const P = { x: 1, y: 2, z: 3 };

  test('a field with its value and its child', () => {
    // The data hold only the number of children; their handles come with the record.
    const field = (child: number[]) => (w: BitWriter) => {
      w.TV('AcVar');
      w.TV('\\AcVar Date');
      w.BL(child.length);
      w.BL(0);
      w.TV('%tc1');
      // The third of these values is the state, 13.
      for (const value of [63, 0, 13, 2, 0]) w.BL(value);
      w.TV('');
      w.BL(1);
      w.BL(42);
      w.TV('42');
      w.BL(2);
      w.BL(0);
    };
    const model = read([
      { type: 'FIELD', handle: 0x60, write: field([0x61]), handles: [[3, 0x61]] },
      { type: 'FIELD', handle: 0x61, write: field([]) },
    ]);
    expect(model.objects).toMatchObject([
      { type: 'FIELD', code: '\\AcVar Date', format: '%tc1', state: 13, value: { dataType: 1, value: 42 }, valueString: '42', children: ['61'] },
      { type: 'FIELD', handle: '61' },
    ]);
  });

  test('a place on the earth', () => {
    const model = read([
      {
        type: 'GEODATA',
        handle: 0x60,
        write(w) {
          w.BL(3);
          w.BS(2);
          w.BD3(P);
          w.BD3(P);
          w.BD(1);
          w.BL(6);
          w.BD(1);
          w.BL(6);
          w.BD3({ x: 0, y: 0, z: 1 });
          w.RD2({ x: 0, y: 1 });
          w.BL(1);
          w.BD(1);
          w.B(0);
          w.BD(0);
          w.BD(6378137);
          for (const text of ['EPSG:25832', '', '', '', '']) w.TV(text);
          // One mesh point follows, as a pair of source and destination.
          w.BL(1);
          w.RD2({ x: 5, y: 6 });
          w.RD2({ x: 7, y: 8 });
          w.BL(0);
        },
        handles: [[4, 0x1f]],
      },
    ]);
    expect(model.objects).toMatchObject([
      { type: 'GEODATA', host: '1F', coordType: 2, designPoint: P, north: { x: 0, y: 1 }, csDef: 'EPSG:25832', meshPoints: [{ source: { x: 5, y: 6 }, dest: { x: 7, y: 8 } }] },
    ]);
  });

  test('lights, embedded documents and proxies', () => {
    const model = read([
      block('*Model_Space', 0x1f, 0x30, 0x32),
      {
        type: 'LIGHT',
        handle: 0x30,
        entity: true,
        write(w) {
          w.BL(1);
          w.TV('Lamp');
          w.BS(3);
          w.B(1);
          w.CMC(7);
          w.B(0);
          w.BD(0.5);
          w.BD3(P);
          w.BD3({ x: 0, y: 0, z: 0 });
          w.BS(0);
          w.B(0);
          // The last of the four is the falloff angle, 0.8.
          for (const value of [0, 10, 0.7, 0.8]) w.BD(value);
          w.B(1);
          w.BS(0);
          w.BS(256);
          w.RC(1);
        },
      },
      { type: 'OLE2FRAME', handle: 0x31, entity: true, write: (w) => [w.BS(2), w.BS(0), w.BL(3), w.RC(7), w.RC(8), w.RC(9), w.RC(0)] },
      { type: 'ACAD_PROXY_ENTITY', handle: 0x32, entity: true, write: (w) => [w.BL(500), w.BL(23), w.B(1), w.RC(0xab)], handles: [[4, 0x1f]] },
    ]);
    // The byte behind the three of the embedded document is not part of its data. The proxy's type
    // number is 498, the fixed one of its record type, and not the 500 in its data.
    expect(found(model)).toMatchObject([
      { type: 'LIGHT', name: 'Lamp', lightType: 3, status: true, position: P, falloff: 0.8, shadowMapSize: 256 },
      { type: 'OLE2FRAME', flags: 2, dataLength: 3, data: Uint8Array.of(7, 8, 9) },
      { type: 'ACAD_PROXY_ENTITY', typeNum: 498, raw: { ver: 15, h: [[4, '1F']] } },
    ]);
    // The proxy is in the block and is counted as unknown all the same.
    expect(model.report.unknown).toEqual({ ACAD_PROXY_ENTITY: 1 });
  });
});

test('the paragraph of a multi-line attribute takes the place of its single line', () => {
  const attribute = { tag: 'OLD', value: 'x', attType: 1 } as AttributeFields;
  // Changes the attribute in place. Codes before 'Embedded Object' belong to the attribute, those
  // after it to the paragraph, so the second code 1 is text. The old tag and value move to
  // storedTag and storedValue.
  multiLineAttribute(attribute, [[70, 2], [2, 'A'], [1, 'Embedded Object'], [40, 2.5], [1, 'line one']]);
  expect(attribute).toEqual({ attType: 2, tag: 'A', storedTag: 'OLD', value: 'line one', storedValue: 'x', mtext: { height: 2.5, value: 'line one' } });
});
