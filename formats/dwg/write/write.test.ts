/*
 * Builds small drawing models, sends them through `writeDwg` and back through `readDwg`, and
 * compares what comes out with what went in. The first group runs for each version in `VERSIONS`;
 * the tests after it pick versions where an object has to be renamed, wrapped in a proxy or
 * dropped, and there the writer's report is checked too. The last groups skip the whole file and
 * test its layers by themselves: numbers in bits, the two compressors, and single sections. Most
 * comparisons name a part of the fields, because writing hands out handles and fills in defaults.
 * The tests share no changing state, so each can run alone.
 */
import { describe, expect, test } from 'vitest';
import { crc16, CRC_SEED } from '../bits/crc';
import { BitReader } from '../bits/reader';
import type { Entity } from '../entities';
import { decompress } from '../file/lz';
import { decompress2007 } from '../file/lz2007';
import { type Block, type DrawingModel, newModel } from '../model';
import type { DrawingObject } from '../objects';
import { readDwg } from '../read';
import { controlOfFit } from '../splines';
import { BitWriter } from '../bits/writer';
import { compress } from './lz';
import { compress2007 } from './lz2007';
import { auxHeader, objectMap, previewSection, summaryInfo } from './sections';
import { parseGuid, satEncrypt } from './solids';
import { segment, storageSection } from './storage';
import { storedRecords } from '../storage';
import { writeDwg } from './write';

const VERSIONS = ['AC1015', 'AC1018', 'AC1021', 'AC1024', 'AC1027', 'AC1032'];
const at = (x: number, y: number, z = 0) => ({ x, y, z });
/**
 * The empty handle and layer "0" stand before the spread, so an entity that brings its own keeps
 * them. The cast hides fields that are left out, and the compiler will not tell when a test
 * forgets one. `record` matters where a header variable or another block has to point at this
 * block.
 */
const block = (name: string, entities: Partial<Entity>[], record = ''): Block => ({
  name,
  handle: '',
  record,
  base: at(0, 0),
  flags: 0,
  xrefPath: '',
  description: '',
  entities: entities.map((entity) => ({ handle: '', layer: '0', ...entity }) as Entity),
});
/**
 * `blocks` is set after `more` is spread, so a test's blocks come behind the model space instead
 * of replacing it. Any other key in `more` replaces the whole value of `newModel()`, which is why
 * tests that change the layers spread `newModel().tables` first.
 */
const drawing = (entities: Partial<Entity>[], more: Partial<DrawingModel> = {}): DrawingModel => ({ ...newModel(), ...more, blocks: [block('*Model_Space', entities), ...(more.blocks ?? [])] });
const space = ({ blocks }: DrawingModel) => blocks.find(({ name }) => name === '*Model_Space')!.entities;

describe.each(VERSIONS)('a drawing written as %s', (version) => {
  // Each use also demands that the reader has nothing to note, so a file that is readable but odd
  // fails here, before a test looks at its own values.
  const back = (model: DrawingModel) => {
    const { bytes, report } = writeDwg(model, { version });
    const read = readDwg(bytes);
    expect(read.report.notes).toEqual([]);
    return { read, report };
  };

  test('keeps its entities', () => {
    const entities: Partial<Entity>[] = [
      { type: 'LINE', start: at(1, 2, 3), end: at(4, 5, 6), layer: 'Walls', color: { index: 3 }, lineweight: 50 },
      { type: 'LWPOLYLINE', flags: 0, closed: true, plinegen: false, constantWidth: 0, elevation: 2, vertices: [{ x: 0, y: 0, bulge: 0.5 }, { x: 0.1, y: 0 }] },
      { type: 'TEXT', insert: at(1, 1), align: at(3, 1), elevation: 0, height: 2, rotation: 0.5, value: 'Büro 12 m²', hAlign: 1, vAlign: 0 },
      { type: 'POLYLINE_3D', flags: 8, closed: false, vertices: [at(0, 0, 1), at(1, 0, 2)].map((point) => ({ ...point, flags: 32 })) },
      { type: 'HATCH', pattern: 'ANSI31', solid: false, patternType: 1, style: 0, elevation: 0, angle: 0, scale: 1, lines: [{ angle: 1, base: at(0, 0), offset: at(0, 2), dashes: [1, -1] }], loops: [{ flags: 3, polyline: { closed: true, vertices: [{ x: 0, y: 0 }, { x: 1, y: 0 }, { x: 1, y: 1 }] } }] },
    ];
    // The layer has colour 5 and lineweight 35 where the line on it has 3 and 50, so a value taken
    // from the wrong one of them shows.
    const { read } = back(drawing(entities, { tables: { ...newModel().tables, layers: [{ handle: '', name: 'Walls', flags: 0, color: { index: 5 }, off: true, frozen: false, frozenInNewViewports: false, locked: false, plot: true, lineweight: 35 }] } }));
    const [line, lw, text, polyline, hatch] = space(read);
    expect(line).toMatchObject({ type: 'LINE', start: at(1, 2, 3), end: at(4, 5, 6), layer: 'Walls', color: { index: 3 }, lineweight: 50 });
    // The second vertex was given without a bulge and comes back with 0.
    expect(lw).toMatchObject({ closed: true, elevation: 2, vertices: [{ x: 0, y: 0, bulge: 0.5 }, { x: 0.1, y: 0, bulge: 0 }] });
    expect(text).toMatchObject({ value: 'Büro 12 m²', align: at(3, 1), rotation: 0.5, hAlign: 1, style: 'Standard' });
    // If the entity came back without vertices, the expression would be `false` and the comparison
    // would fail, so the check on `in` serves the types and hides nothing.
    expect('vertices' in polyline && polyline.vertices.map((vertex) => ('z' in vertex ? vertex.z : 0))).toEqual([1, 2]);
    expect(hatch).toMatchObject({ pattern: 'ANSI31', lines: [{ dashes: [1, -1] }], loops: [{ polyline: { vertices: [{ x: 0 }, { x: 1 }, { x: 1 }] } }] });
    expect(read.tables.layers.find(({ name }) => name === 'Walls')).toMatchObject({ color: { index: 5 }, off: true, lineweight: 35 });
  });

  test('keeps a block, its reference and the attributes of it', () => {
    const attrib = { type: 'ATTRIB', handle: '', layer: '0', insert: at(1, 1), align: at(1, 1), elevation: 0, height: 1, rotation: 0, value: 'K1', hAlign: 0, vAlign: 0, tag: 'NO', flags: 0 } as const;
    const insert: Partial<Entity> = { type: 'INSERT', block: 'Oven', insert: at(5, 5), scale: at(2, 2, 2), rotation: 0, attribs: [attrib] };
    // The same object goes in twice, so both references share one attribute with an empty handle.
    // The writer has to give each copy a handle of its own; otherwise two records of the file
    // would have the same one.
    const { read } = back(drawing([insert, insert], { blocks: [block('Oven', [{ type: 'CIRCLE', center: at(0, 0), radius: 4 }])] }));
    const [first, second] = space(read) as (Entity & { type: 'INSERT' })[];
    expect(first).toMatchObject({ block: 'Oven', scale: at(2, 2, 2), attribs: [{ tag: 'NO', value: 'K1' }] });
    expect(second.attribs[0].handle).not.toBe(first.attribs[0].handle);
    expect(read.blocks.find(({ name }) => name === 'Oven')!.entities).toMatchObject([{ radius: 4 }]);
  });

  test('keeps the curve of a spline, however it runs through its points', () => {
    const fit = [at(0, 0), at(1, 5), at(9, 5), at(10, 0)];
    for (const knotParameter of [0, 2]) {
      // The control points are worked out from the fit points before writing and are the measure
      // afterwards. The curve has to stay the same for both knot parameters, so `control` is
      // compared and not the fit points.
      const { control, knots } = controlOfFit(fit, undefined, undefined, knotParameter);
      const { read } = back(drawing([{ type: 'SPLINE', degree: 3, fit, fitTolerance: 0, knotParameter, control, knots }]));
      expect(space(read)[0]).toMatchObject({ control });
    }
  });

  test('has what no drawing can lack', () => {
    const { read } = back(newModel());
    expect(read.blocks.map(({ name }) => name)).toEqual(['*Model_Space', '*Paper_Space']);
    expect(read.layouts.map(({ name }) => name)).toEqual(['Model', 'Layout1']);
    expect(read.tables.layers.map(({ name }) => name)).toEqual(['0']);
    // The root dictionary is reached through the header variable, as its handle is not known
    // beforehand. This also proves that the variable points at a written object. `arrayContaining`
    // leaves room for further entries.
    const root = read.objects.find((object) => object.handle === read.header.DICTIONARY_NAMED_OBJECTS);
    expect(Object.keys((root as DrawingObject & { type: 'DICTIONARY' }).entries)).toEqual(expect.arrayContaining(['ACAD_GROUP', 'ACAD_LAYOUT', 'ACAD_MLINESTYLE', 'ACAD_PLOTSTYLENAME']));
  });

  test('keeps free data and extended data with the handles in them', () => {
    const record: DrawingObject = { type: 'XRECORD', handle: 'A1', owner: 'A0', cloning: 1, data: [[1, 'text'], [40, 2.5], [90, -7], [330, 'B0'], [10, at(1, 2, 3)]] };
    const dictionary: DrawingObject = { type: 'DICTIONARY', handle: 'A0', owner: '', entries: { OURS: 'A1' }, cloning: 1, hardOwner: 1 };
    const point: Partial<Entity> = { type: 'POINT', handle: 'B0', position: at(0, 0), xdata: { OURS: [[1000, 'x'], [1005, 'B0'], [1070, -3], [1023, 5], [1010, at(1, 2, 3)]] } };
    const { read } = back(drawing([point], { objects: [dictionary, record] }));
    // The point may get another handle than B0 in the file, so the expected references use the one
    // it was read with. Both the 330 in the record and the 1005 in the extended data have to
    // follow it.
    const handle = space(read)[0].handle;
    // `toEqual` is exact here: the value under 1023, a single number where a point belongs, is
    // gone, and its neighbours stay in order.
    expect(space(read)[0].xdata).toEqual({ OURS: [[1000, 'x'], [1005, handle], [1070, -3], [1010, at(1, 2, 3)]] });
    expect(read.objects.find(({ type }) => type === 'XRECORD')).toMatchObject({ data: [[1, 'text'], [40, 2.5], [90, -7], [330, handle], [10, at(1, 2, 3)]] });
  });
});

test('names in other scripts stay, however often and in whatever version a drawing is saved', () => {
  const layer = { handle: '', name: 'Стены 壁', flags: 0, color: { index: 5 }, off: false, frozen: false, frozenInNewViewports: false, locked: false, plot: true, lineweight: 35 };
  let model = drawing([], { tables: { ...newModel().tables, layers: [layer] } });
  // Each result is the input of the next round, twelve in all, and the second pass steps from
  // AC1032 back to AC1015. An escape that one version writes and the reader does not undo would
  // pile up in the name.
  for (const version of [...VERSIONS, ...VERSIONS]) model = readDwg(writeDwg(model, { version }).bytes);
  expect(model.tables.layers.map(({ name }) => name)).toContain(layer.name);
});

test('objects of an add-on travel in a proxy where the version cannot hold them', () => {
  const style = { num: 500, proxy: 0, app: 'WallAddon|www', cpp: 'AwWallStyle', dxf: 'AW_WALL_STYLE', entity: false, count: 1 };
  const raw = { ver: 27, n: 17, data: 'q80A', h: [] as [number, string][] };
  const object: DrawingObject = { type: 'UNKNOWN', handle: 'A1', owner: 'A0', typeNum: 500, dxfName: style.dxf, raw };
  const dictionary: DrawingObject = { type: 'DICTIONARY', handle: 'A0', owner: '', entries: { OURS: 'A1' }, cloning: 1, hardOwner: 1 };
  // The raw data is of version 27 and the target is AC1018, so the bits cannot be copied as they
  // are. The class in the model is what lets them travel in a proxy.
  const closed = readDwg(writeDwg(drawing([], { classes: [style], objects: [dictionary, object] }), { version: 'AC1018' }).bytes);
  expect(closed.objects).toContainEqual(expect.objectContaining({ type: 'ACAD_PROXY_OBJECT', handle: 'A1' }));
  // Writing the proxy in the version of its data takes the object out again with the same bits.
  const open = readDwg(writeDwg(closed, { version: 'AC1027' }).bytes);
  expect(open.objects).toContainEqual(expect.objectContaining({ type: 'UNKNOWN', dxfName: style.dxf, raw: expect.objectContaining({ data: 'q80A' }) }));
});

test('a drawing whose plot styles are no dictionary any more is saved all the same', () => {
  // The data has the version that is written below, so it is the missing class 501 and not the
  // version that keeps this object out.
  const lost: DrawingObject = { type: 'UNKNOWN', handle: 'A1', owner: 'A0', typeNum: 501, raw: { ver: 32, n: 8, data: 'AA==' } }; // its class is gone
  const root: DrawingObject = { type: 'DICTIONARY', handle: 'A0', owner: '', entries: { ACAD_GROUP: 'A2', ACAD_PLOTSTYLENAME: 'A1' }, cloning: 1, hardOwner: 1 };
  // The root also names a group dictionary A2 that the model does not have, and the paper space
  // variable points at the record of "Door". Neither may stop the writing or add to the count of
  // skipped items.
  const { bytes, report } = writeDwg(drawing([], { objects: [root, lost], header: { DICTIONARY_NAMED_OBJECTS: 'A0', BLOCK_PAPER_SPACE: 'B1' }, blocks: [block('Door', [], 'B1')] }), { version: 'AC1032' });
  expect(report.skipped).toBe(1);
  // The lost plot styles are replaced by a new dictionary whose one entry is "Normal".
  expect(readDwg(bytes).objects).toContainEqual(expect.objectContaining({ type: 'DICTIONARYWDFLT', entries: { Normal: expect.any(String) } }));
});

test('names that a table cannot hold are changed, and told', () => {
  // The records get the handles 50 to 55, which keep the two blocks named "*U5" apart although
  // their names are equal.
  const blocks = ['Door', 'DOOR', 'A|B', '*U5', '*U5', '*U'].map((name, i) => block(name, [], (0x50 + i).toString(16)));
  const { bytes, report } = writeDwg(drawing([], { blocks }));
  // Names are compared without regard to case, so "DOOR" clashes with "Door" and gets a number.
  // The bar in "A|B" becomes "$0$". The first holder of a name keeps it, and "*U" clashes with
  // nothing.
  expect(readDwg(bytes).blocks.map(({ name }) => name)).toEqual(expect.arrayContaining(['Door', 'DOOR_2', 'A$0$B', '*U5', '*U5_2', '*U']));
  // The keys are the model's names, so "*U5" is listed for its second block while the first one is
  // still written as "*U5".
  expect(report.renamed.blocks).toEqual({ DOOR: 'DOOR_2', 'A|B': 'A$0$B', '*U5': '*U5_2' });
});

test('an entity that only its own version can hold is left out and told', () => {
  // The data is of version 15, and unlike in the proxy tests the model has no class for type 510,
  // so there is nothing to build a proxy from.
  const unknown = { type: 'UNKNOWN', typeNum: 510, dxfName: 'GEAR', raw: { ver: 15, n: 8, data: 'AA==' } } as const;
  const { report } = writeDwg(drawing([unknown]), { version: 'AC1032' });
  expect(report.skipped).toBe(1);
  expect(report.notes.join()).toContain('GEAR (kept only when the drawing is written in its own version)');
  // A version below 15, or one the table does not know and which counts as 0, is refused with an
  // error that names it.
  expect(() => writeDwg(newModel(), { version: 'AC1009' })).toThrow('AC1009');
});

test('what a version cannot hold travels in a proxy, and comes out of it again', () => {
  const gear = { num: 500, proxy: 0, app: 'GEARS', cpp: 'AcDbGear', dxf: 'GEAR', entity: true, count: 1 };
  const raw = { ver: 27, n: 17, data: 'q80A', h: [[5, '10']] as [number, string][] }; // two bytes, and no texts
  const own = { type: 'UNKNOWN', typeNum: 500, dxfName: 'GEAR', raw } as const;
  // AC1027 is missing from the list because it is the version of the data itself, where the entity
  // needs no proxy.
  for (const between of ['AC1015', 'AC1018', 'AC1021', 'AC1024', 'AC1032']) {
    const { bytes, report } = writeDwg(drawing([own], { classes: [gear] }), { version: between });
    // The entity is not lost, yet the report has to mention it, since its form in the file has
    // changed.
    expect(report.notes.join()).toContain('GEAR');
    const closed = readDwg(bytes);
    expect(space(closed)).toMatchObject([{ type: 'ACAD_PROXY_ENTITY' }]);
    const open = space(readDwg(writeDwg(closed, { version: 'AC1027' }).bytes));
    // The handles in `h` are not compared: "10" belongs to nothing in this model. The second
    // argument of `expect` names the version in between when a round fails.
    expect(open, between).toMatchObject([{ type: 'UNKNOWN', dxfName: 'GEAR', raw: { n: 17, data: 'q80A' } }]);
  }
});

test('mesh points without a place are left out, and the faces count those that are there', () => {
  const pair = (x: number) => ({ source: { x, y: 0 }, dest: { x, y: 1 } });
  const geo = { type: 'GEODATA', handle: 'A0', owner: '', meshPoints: [pair(0), pair(NaN), pair(2), pair(3), pair(4)], meshFaces: [[0, 1, 2], [0, 2, 3], [0, 2, 4]] } as unknown as DrawingObject;
  const read = readDwg(writeDwg(drawing([], { objects: [geo] }), { version: 'AC1027' }).bytes).objects.find(({ type }) => type === 'GEODATA');
  expect(read).toMatchObject({ meshPoints: [pair(0), pair(2), pair(3), pair(4)], meshFaces: [[0, 1, 2]] });
});

test('pictures and sheets that come without a dictionary are found by their file names', () => {
  const picture = (handle: string, fileName: string) => ({ type: 'IMAGEDEF', handle, owner: '', fileName, size: { x: 1, y: 1 } }) as unknown as DrawingObject;
  const sheet = (handle: string, file: string, page?: string) => ({ type: 'PDFDEFINITION', handle, owner: '', file, page }) as unknown as DrawingObject;
  // The first two paths differ in folder, separator, case and ending but have the same base name.
  // B0 and B1 agree in file and page, and A2 and B2 have no name at all.
  const objects = [picture('A0', 'C:\\pics\\site.png'), picture('A1', '/other/Site.jpg'), picture('A2', ''), sheet('B0', 'plan.pdf', '3'), sheet('B1', 'plan.pdf', '3'), sheet('B2', '')];
  const read = readDwg(writeDwg(drawing([], { objects }), { version: 'AC1024' }).bytes);
  expect(read.report.notes).toEqual([]);
  const dictionary = (handle?: string) => (read.objects.find((each) => each.handle === handle) as DrawingObject & { type: 'DICTIONARY' }).entries;
  const root = dictionary(read.header.DICTIONARY_NAMED_OBJECTS as string);
  // Folder and ending are cut off, and "Site" clashes with "site" but keeps its capital: "Site_2".
  // An empty file name falls back to "image".
  expect(Object.keys(dictionary(root.ACAD_IMAGE_DICT))).toEqual(['site', 'Site_2', 'image']);
  // The key of a sheet is its file name and page, so the second page 3 of the plan becomes
  // "plan|3_2". Without a name and a page it is "pdf|1".
  expect(Object.keys(dictionary(root.ACAD_PDFDEFINITIONS))).toEqual(['plan|3', 'plan|3_2', 'pdf|1']);
  expect(read.objects.find(({ handle }) => handle === 'A0')).toMatchObject({ owner: root.ACAD_IMAGE_DICT });
});

describe('numbers in bits', () => {
  test('each comes back', () => {
    // The values have no marks between them, so the reader must ask for the same kinds in the same
    // order, starting with the single bit. A wrong length in one value spoils all that follow.
    const w = new BitWriter(15);
    const doubles = [0, 1, -0.5, 1e300, Math.PI];
    // 255 is the last value that fits the one-byte form of a BL and 256 the first that needs the
    // long one; -1 shows that the sign survives.
    const longs = [0, 5, 255, 256, -1, 2 ** 31 - 1];
    w.B(1); // nothing begins on a byte
    doubles.forEach((value) => w.BD(value));
    longs.forEach((value) => w.BL(value));
    // A DD is stored against a default, and the reader must be given the same one. 1 differs from
    // 1.0000001 by about 4.5e8 units of the last place, less than 2^32, so the upper four bytes
    // agree and a short form is possible. The other values differ in more.
    doubles.forEach((value) => w.DD(value, 1.0000001));
    // A byte of an MC has seven bits of data, and the last byte gives one of them to the sign. 63
    // therefore fits in one byte, and 64 needs a second.
    [0, 63, 64, -64, -70000].forEach((value) => w.MC(value));
    w.H(3, '1FF');
    const r = new BitReader(w.bytes());
    r.B();
    expect(doubles.map(() => r.BD())).toEqual(doubles);
    expect(longs.map(() => r.BL())).toEqual(longs);
    expect(doubles.map(() => r.DD(1.0000001))).toEqual(doubles);
    expect([0, 0, 0, 0, 0].map(() => r.MC())).toEqual([0, 63, 64, -64, -70000]);
    // `hcode` belongs to the handle read last, so `H()` has to stand first in the array.
    expect([r.H(), r.hcode]).toEqual([0x1ff, 3]);
  });
});

test.each([
  ['nothing', 0, 1],
  ['one value', 5000, 1],
  ['a short pattern', 29696, 7],
  ['noise', 29696, 251],
  ['few values', 29696, 3],
  ['a few bytes', 5, 251],
])('compressed data comes back: %s', (_, size, values) => {
  // The multiplication scatters the bits of the index, so the bytes look random but are the same
  // in each run. `values` is the number of different bytes: for i = 1 the shift gives 324027, and
  // modulo 251 that is 237. With 1 all bytes are 0.
  const data = Uint8Array.from({ length: size }, (_value, i) => (Math.imul(i, 2654435761) >>> 13) % values);
  const packed2007 = compress2007(data);
  expect([...decompress2007(packed2007, 0, packed2007.length, size)]).toEqual([...data]);
  const packed = compress(data);
  // The target has at least four bytes even for empty data, and `subarray` cuts the result back to
  // the real size before comparing.
  expect([...decompress(packed, 0, packed.length, Math.max(4, size)).subarray(0, size)]).toEqual([...data]);
});

describe('sections', () => {
  const now = { day: 2459000, ms: 5 };
  test('an object map without objects is one empty page with its checksum', () => {
    // The size comes high byte first and counts its own two bytes but not the checksum, hence 0,
    // 2. The checksum covers these two bytes and is also written high byte first.
    const sum = crc16(CRC_SEED, Uint8Array.of(0, 2), 0, 2);
    expect([...objectMap([], [])]).toEqual([0, 2, sum >> 8, sum & 255]);
  });
  test('a preview says where in the file it lies', () => {
    const view = new DataView(previewSection({ code: 6, data: new Uint8Array(1000) }, 0x1c0).buffer);
    // The addresses count from the start of the file, not of the section. The second entry ends at
    // byte 39, so the first block lies at 0x1c0 + 39 = 0x1e7. The picture follows 80 bytes later,
    // at 0x237.
    expect([view.getUint32(22, true), view.getUint32(31, true)]).toEqual([0x1e7, 0x237]);
  });
  test('the summary has a byte for each character in R2004 and two later', () => {
    expect(summaryInfo(24, now, now, { title: 'Plan' }).length - summaryInfo(18, now, now, { title: 'Plan' }).length).toBe(4 + 6 + 8); // and the zeros
    // The omega has no place in a text of single bytes, so it is written as an escape of seven
    // plain characters.
    expect(new TextDecoder().decode(summaryInfo(18, now, now, { title: 'Ω' }))).toContain('\\U+03A9');
  });
  test('the second header has room for a longer version in R2018', () => {
    expect(auxHeader(32, now, now, 1).length - auxHeader(27, now, now, 1).length).toBe(6);
  });
  test('stored kernel data is found by its handle, large data too', () => {
    const [small, large] = [Uint8Array.of(1, 2, 3), new Uint8Array(0x250000).fill(7)];
    const stored = storedRecords(storageSection(new Map([[0x65, small], [0x70, large]])));
    expect([...stored.get(0x65)!]).toEqual([1, 2, 3]);
    expect(stored.get(0x70)).toHaveLength(large.length);
    expect(segment('_data_', 1, new Uint8Array(100))).toHaveLength(192);
  });
  test('kernel text is mirrored, and a text that is no GUID is zeros', () => {
    // Each character becomes 0x9f minus its code: "a" is 0x61 and gives 0x3e, "b" gives 0x3d. The
    // space stays as it is.
    expect([...satEncrypt('a b')]).toEqual([0x3e, 0x20, 0x3d]);
    expect(parseGuid('00000001-0002-0003-0405-060708090A0B').slice(0, 3)).toEqual([1, 2, 3]);
    expect(parseGuid('GUID')[0]).toBe(0);
  });
});
