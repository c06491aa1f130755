/// No drawing of these versions was at hand: the files here are made by the layout that the reader knows.

import { describe, expect, test } from 'vitest';
import { ByteWriter } from '../bits/writer';
import type { DrawingModel } from '../model';
import { readDwg } from '../read';

/**
 * The return type is void, so writers may return an array: its elements run from left to right,
 * and that is the order of the fields in the file.
 */
type Write = (w: ByteWriter) => void;

const real = (w: ByteWriter, ...values: number[]) => w.raw(new Uint8Array(Float64Array.from(values).buffer));
/**
 * Past the end of the text charCodeAt gives NaN, which becomes 0: 'DOOR' is four letters and 28
 * zero bytes.
 */
const name = (w: ByteWriter, text: string, size = 32) => w.raw(Uint8Array.from({ length: size }, (_, i) => text.charCodeAt(i) || 0));
/**
 * Text inside an entity has no padding and no closing zero; a 16-bit length stands before it.
 */
const text = (w: ByteWriter, value: string) => {
  w.RS(value.length);
  name(w, value, value.length);
};

/// An entity record; the options say which of its fields follow.
function record(type: number, options: number, write: Write, flags = 0, common: Write = () => undefined): Uint8Array {
  // The body is written first, since the frame before it holds the length of the whole record.
  // That length counts the four frame bytes too: a line has 2 + 2 + 48 bytes of body and says 56.
  const body = new ByteWriter();
  body.RS(1); // the second layer
  body.RS(options);
  common(body);
  write(body);
  const w = new ByteWriter();
  w.RC(type);
  w.RC(flags);
  w.RS(body.pos + 4);
  w.raw(body.bytes());
  return w.bytes();
}

function table(size: number, entries: readonly Write[]): { size: number; count: number; bytes: Uint8Array } {
  const w = new ByteWriter();
  entries.forEach((write, i) => {
    write(w);
    // Fills the entry up to its fixed size, so entry i begins at i * size. A writer must not go
    // beyond that size.
    w.zeros((i + 1) * size - w.pos);
  });
  return { size, count: entries.length, bytes: w.bytes() };
}

function drawing(entities: Uint8Array[], blocks: Uint8Array[] = []): DrawingModel {
  const tables = [
    table(40, [(w) => [w.RC(0), name(w, 'DOOR'), w.RS(0)]]),
    table(39, [
      (w) => [w.RC(0), name(w, '0'), w.RS(0), w.RS(0), w.RS(0)],
      (w) => [w.RC(1 | 128), name(w, 'WALLS'), w.RS(0), w.RS(-5), w.RS(1)],
    ]),
    table(196, [(w) => [w.RC(0), name(w, 'STANDARD'), w.RS(0), real(w, 0, 1, 0), w.RC(0), real(w, 0.2), name(w, 'txt', 64)]]),
    table(189, [
      (w) => [w.RC(0), name(w, 'CONTINUOUS'), w.RS(0), name(w, 'Solid line', 48), w.RC(65), w.RC(0), real(w, 0)],
      (w) => [w.RC(0), name(w, 'DASHED'), w.RS(0), name(w, '__ __', 48), w.RC(65), w.RC(20), real(w, 0.75, 0.5, -0.25)],
    ]),
  ];
  const file = new ByteWriter();
  name(file, 'AC1009', 6);
  // The zeros up to 0x700 also cover the places of the application and dimension style tables.
  // Their counts read as 0, so both tables are empty.
  file.zeros(0x700 - 6);
  const put = (parts: readonly Uint8Array[]) => {
    const start = file.pos;
    for (const part of parts) file.raw(part);
    return [start, file.pos];
  };
  const [entityArea, blockArea] = [put(entities), put(blocks)];
  const places = tables.map(({ bytes }) => put([bytes])[0]);
  const bytes = file.bytes();
  // The view shares its memory with the bytes, so the header can be filled in after all addresses
  // are known.
  const view = new DataView(bytes.buffer);
  // The two areas are described differently: the entities by start and end, the blocks by start
  // and size.
  [...entityArea, blockArea[0], blockArea[1] - blockArea[0]].forEach((value, i) => view.setUint32(0x14 + i * 4, value, true));
  tables.forEach(({ size, count }, i) => {
    view.setUint16(0x2c + i * 10, size, true);
    view.setUint16(0x2e + i * 10, count, true);
    view.setUint32(0x32 + i * 10, places[i], true);
  });
  return readDwg(bytes);
}

const line = record(1, 0, (w) => real(w, 0, 0, 1, 5, 0, 1));

describe('drawings of R11 and R12', () => {
  test('tables', () => {
    const { tables } = drawing([line]);
    // The entry holds colour -5: the sign turns the layer off and 5 is the index. Bit 1 of the
    // flags freezes it, and linetype number 1 is the second entry, DASHED.
    expect(tables.layers[1]).toMatchObject({ name: 'WALLS', color: { index: 5 }, off: true, frozen: true, linetypeName: 'DASHED' });
    expect(tables.layers[0].color).toEqual({ index: 7 });
    // The entry claims 20 dashes, but has room for 12.
    expect(tables.linetypes[1].elements).toHaveLength(12); // no more, whatever it says
    expect(tables.linetypes[1].elements.slice(0, 2)).toMatchObject([{ length: 0.5 }, { length: -0.25 }]);
    expect(tables.styles).toMatchObject([{ name: 'STANDARD', font: 'txt', lastHeight: 0.2 }]);
  });

  test('entities, with vertices and attributes inside the one that holds them', () => {
    const model = drawing(
      [
        line,
        record(129, 0, (w) => real(w, 0, 0, 0, 0, 0, 0)), // erased
        record(7, 1, (w) => [real(w, 1, 2, 0.5), text(w, 'Hall'), real(w, Math.PI)]),
        record(19, 1, (w) => w.RC(1), 4, (w) => real(w, 3)),
        record(20, 4, (w) => real(w, 0, 0, 1)),
        record(20, 0, (w) => real(w, 4, 0)),
        record(17, 0, () => undefined),
        record(19, 1, (w) => w.RC(64)),
        record(20, 8, (w) => [real(w, 1, 1), w.RC(192)]),
        record(20, 0x4000 | 8 | 32 | 64 | 128, (w) => [w.RC(128), w.RS(1), w.RS(2), w.RS(3)]),
        record(17, 0, () => undefined),
        record(14, 16, (w) => [w.RS(0), real(w, 7, 8), w.RS(3)], 128),
        record(16, 0, (w) => [real(w, 7, 8, 0.2), text(w, 'D1'), text(w, 'MARK'), w.RC(0)]),
        record(17, 0, () => undefined),
      ],
      [record(12, 0, (w) => real(w, 1, 1)), line, record(13, 0, () => undefined)],
    );
    // The two spaces come before the blocks of the table, so DOOR is third.
    const [space, , door] = model.blocks;
    // An array must match in length too, so this also shows that the erased line is gone and that
    // no vertex, attribute or SEQEND stands as an entity of its own. In the mesh, the vertex with
    // flags 192 gives a point and the one with 128 a face, whose absent fourth corner is 0.
    expect(space.entities).toMatchObject([
      { type: 'LINE', layer: 'WALLS', start: { z: 1 }, end: { x: 5 } },
      { type: 'TEXT', value: 'Hall', rotation: Math.PI, style: 'STANDARD' },
      { type: 'POLYLINE_2D', closed: true, elevation: 3, vertices: [{ z: 3, bulge: 1 }, { x: 4, bulge: 0 }] },
      { type: 'POLYLINE_PFACE', vertices: [{ x: 1 }], faces: [[1, 2, 3, 0]] },
      { type: 'MINSERT', block: 'DOOR', blockRecord: door.record, cols: 3, rows: 1, attribs: [{ tag: 'MARK', value: 'D1' }] },
    ]);
    expect(door).toMatchObject({ name: 'DOOR', base: { x: 1, y: 1, z: 0 }, entities: [{ type: 'LINE' }] });
    expect(model.report.notes).toEqual([]);
  });

  test('a dimension has the fields that its mode bits name', () => {
    const model = drawing([
      record(23, 0x02 | 0x04 | 0x08 | 0x1000, (w) => [w.RS(0), real(w, 1, 2, 3, 4, 5, 6, 7), w.RC(0x81), text(w, '<>'), real(w, 8, 9, 10)]),
    ]);
    // The numbers were written as 1 to 10 in order. A field read with the wrong size would shift
    // every later one, and x 4, x 6 or x 8 would no longer fit.
    expect(model.blocks[0].entities).toMatchObject([
      { type: 'DIMENSION_ALIGNED', block: 'DOOR', defPoint: { z: 3 }, textMid: { x: 4 }, insert: { x: 6 }, flags1: 0, text: '<>', xline1: { x: 8 } },
    ]);
    expect(model.report.notes.join()).toContain('dimension mode bits 1000');
  });

  test('a broken record ends its area; what stands before it is read', () => {
    // The second record gives its length as 6, while type, flags, length, layer and options alone
    // take 8 bytes.
    const model = drawing([line, Uint8Array.of(1, 0, 6, 0, 0, 0)]);
    expect(model.blocks[0].entities).toHaveLength(1);
    expect(model.report.notes.join()).toContain('record frame at the end of an area');
  });
});
