/*
 * Runs the drawing code from raw bytes to screen coordinates: recognising and decoding files,
 * filling in linked drawings, listing equipment, building 3D shapes and aiming the camera. Many of
 * the tests skip the file formats and build a small model with `drawing`, hand it to a compile or
 * list function, and compare plain numbers and texts with values worked out by hand. The reading
 * tests start from bytes instead, and the linking tests use a folder held in memory. Fixtures in a
 * describe body are built once and shared by its tests, so a test must not change them.
 */
import { describe, expect, test } from 'vitest';
import type { Entity } from '../../formats/dwg/entities';
import { type DrawingModel, newModel } from '../../formats/dwg/model';
import { compileDrawing } from '../../shell/drawing/compile';
import { fromFile } from '../../shell/files/host-file';
import { Camera, type Vec3, VIEWS } from '../../shell/view/camera';
import { csvName, equipmentCsv, equipmentList } from './equipment';
import { fillLinked, findFile, findLinked, indexFolder } from './linked';
import { decodeDxf, readDrawingModel } from '../../shell/drawing/read/read-drawing';
import { drawingKind, parseDrawing } from './read-drawing';
import { compileScene, ocsMatrix, spline3 } from './scene3d';

const at = (x: number, y: number, z = 0) => ({ x, y, z });
/**
 * Defaults are spread first, so whatever a test states wins: an entity without a layer lands on
 * '0'. Model space is put before the extra blocks. The cast to Entity silences the type checker,
 * so a field that a test forgets shows up only when the code under test reads it.
 */
const drawing = (entities: object[], more: Partial<DrawingModel['blocks'][number]>[] = []): DrawingModel => ({
  ...newModel(),
  blocks: [{ name: '*Model_Space', entities }, ...more].map((block) => ({ handle: '', record: '', name: '', base: at(0, 0), flags: 0, xrefPath: '', description: '', ...block, entities: (block.entities ?? []).map((entity) => ({ handle: '', layer: '0', ...entity }) as Entity) })),
});

/**
 * One byte for each character code, so '\xcf' becomes the byte CF. Codes above 255 would wrap,
 * which is why Cyrillic text goes through TextEncoder instead.
 */
const bytesOf = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));

describe('reading', () => {
  const bytes = bytesOf;

  test('a drawing is known by its name or its first bytes', () => {
    // The three cases are an extension in capitals, a name without extension that is settled by
    // its leading bytes, and a name of another format that gives null.
    expect([drawingKind('Plan.DWG'), drawingKind('plan', bytes('AC1027')), drawingKind('house.ifc')]).toEqual(['dwg', 'dwg', null]);
  });

  test('text that is no UTF-8 is read in the code page that the file names', () => {
    // Group code 9 names a header variable and code 3 carries its value. The last four bytes
    // cannot be UTF-8, because CF must be followed by a byte from 80 to BF and EB is not one, so
    // the decoder has to turn to the named page.
    const page = (name: string) => bytes(`  9\r\n$DWGCODEPAGE\r\n  3\r\n${name}\r\n\xcf\xeb\xe0\xed`);
    expect(decodeDxf(page('ANSI_1251'))).toContain('План');
    // An unknown page does not fail: the same four bytes come out as Western letters.
    expect(decodeDxf(page('ANSI_9999'))).toContain('Ïëàí');
    expect(decodeDxf(new TextEncoder().encode('План'))).toBe('План');
  });

  test('a binary DXF is refused under any name, another damaged file names its format', async () => {
    // The caller says 'dwg', yet the content decides and the promise rejects.
    await expect(readDrawingModel(bytes('AutoCAD Binary DXF\r\n'), 'dwg')).rejects.toThrow();
    const damaged = fromFile(new File(['AC1018 and nothing more'], 'Plan.dwg'));
    await expect(parseDrawing(damaged, 'dwg')).rejects.toMatchObject({ userFacing: true });
  });
});

describe('linked drawings', () => {
  const file = (name: string) => fromFile(new File([], name));
  // Both hits sit under one file name and differ only in their path, so the stored path alone can
  // choose between them.
  const hits = ['base.dwg', 'xrefs/base.dwg'].map((path) => ({ file: file('base.dwg'), path }));
  const folder = { index: { byName: new Map([['base.dwg', hits]]) } };

  // Slash direction and case do not matter, so XREFS\base.dwg reaches the second hit. With a
  // leading `..` the path equals neither hit, and the first one is taken.
  test.each([
    ['xrefs/base.dwg', 1],
    ['..\\XREFS\\base.dwg', 0], // another folder: the first
    ['XREFS\\base.dwg', 1],
    ['base.dwg', 0],
  ])('of two files of one name, %s is number %i', (path, wanted) => {
    expect(findLinked('Base', path, new Map(), folder)?.where).toBe(hits[wanted].path);
  });

  test('a folder gives its drawings and pictures, by names of any case', async () => {
    const paths = ['Base.DWG', 'notes.txt', 'pics/Site.png'];
    // The stub answers a read with the path itself as content, so the text of the found file
    // proves which path was read.
    const index = await indexFolder({ name: 'job', path: null, handle: null, writable: false, list: async () => paths, read: async (path) => bytesOf(path), write: async () => {} });
    expect([...index.byName.keys()]).toEqual(['base.dwg', 'site.png']);
    const found = findFile('site.PNG', '', new Map(), { index });
    expect([found?.where, await found?.file.text()]).toEqual(['pics/Site.png', 'pics/Site.png']);
  });

  test('a file that the person added wins', () => {
    // The folder also has hits for this name, so getting the very same object back shows that the
    // added files are consulted first. Their map is keyed in lower case, whatever the file is
    // called.
    const own = file('BASE.dwg');
    expect(findLinked('base', 'base.dwg', new Map([['base.dwg', own]]), folder)?.file).toBe(own);
    expect(findLinked('site', 'site.dwg', new Map(), folder)).toBeNull();
  });

  test('what a linked drawing shows keeps its own layers', () => {
    const model = drawing([{ type: 'INSERT', block: 'Site', insert: at(10, 0), scale: at(1, 1, 1), rotation: 0, attribs: [] }], [{ name: 'Site', flags: 4 }]);
    const { spaces, layers } = compileDrawing(fillLinked(model, 'Site', drawing([{ type: 'POINT', layer: 'Trees', position: at(1, 1) }])));
    // The reference stands at x = 10, so the point at (1, 1) moves to (11, 1). A point is drawn as
    // a line without length, hence the same pair twice.
    expect(spaces[0].batches[0]).toMatchObject({ layer: 'Site|Trees', lines: [[11, 1, 11, 1]] });
    expect(layers.map(({ name }) => name)).toContain('Site|Trees');
  });
});

describe('equipment', () => {
  // `more` is spread last, so a test can blank or replace a default attribute.
  const oven = (no: string, x: number, more: Record<string, string> = {}) => ({
    type: 'INSERT',
    block: 'Oven',
    insert: at(x, 0),
    scale: at(1, 1, 1),
    rotation: 0,
    attribs: Object.entries({ 'ITEM NO': no, MAKER: 'Nordkitchen', VOLTS: '400', ...more }).map(([tag, value]) => ({ type: 'ATTRIB', layer: '0', tag, value, flags: 1, insert: at(x, 0), height: 0 })),
  });
  // The two K2 differ only in position and must merge. The fourth oven has neither number nor
  // maker, so its voltage alone must not make it equipment.
  const model = drawing([oven('K10', 1), oven('K2', 2), oven('K2', 3), { ...oven('', 4, { MAKER: '' }) }, oven('K3', 5, { REMARKS: '=1+1' })]);
  const rows = equipmentList(model, compileDrawing(model));

  test('equal references are one item, in the order of their numbers', () => {
    // Comparing the numbers as plain text would put K10 before K2.
    expect(rows.map(({ no, qty, elecText }) => [no, qty, elecText])).toEqual([['K2', 2, '400 V'], ['K3', 1, '400 V'], ['K10', 1, '400 V']]);
  });

  test('the list for spreadsheets holds no formula', () => {
    const lines = equipmentCsv([{ ...rows[1], sheets: ['a', 'b'] }], (key) => `Sheet ${key}`).split('\r\n');
    expect(lines[0]).toBe('Item,Qty,Category,Manufacturer,Model,Electrical,Plumbing,Remarks,Electrical remarks,Plumbing remarks,Sheets,Placed');
    // The apostrophe makes a spreadsheet take =1+1 as text, and the cell that holds a semicolon is
    // quoted.
    expect(lines[1]).toBe(`K3,1,,Nordkitchen,,400 V,,'=1+1,,,"Sheet a; Sheet b",1`);
  });

  test('its file is named by the drawing and the choice', () => {
    expect([csvName('Kitchen.dwg', 'Hot: line 1', 'category:x'), csvName('Kitchen.DXF', 'All', 'all')]).toEqual(['Kitchen equipment (Hot line 1).csv', 'Kitchen equipment.csv']);
  });
});

describe('in space', () => {
  // Points are flat x, y, z triples, so a third of the length is the number of corners.
  const corners = (points: Iterable<{ points: number[] }>) => [...points].reduce((sum, each) => sum + each.points.length / 3, 0);

  test('a circle with a thickness is a closed body', () => {
    const { lines, faces } = compileScene(drawing([{ type: 'CIRCLE', center: at(0, 0, 1), radius: 2, thickness: 10 }]));
    const chords = corners(lines.values()) / 4; // a segment has two ends, and there are two outlines
    expect(corners(faces.values()) / 3).toBe(chords * 4); // two triangles for each side, one for each end
    // Every third number is a z: the circle lies at 1 and its thickness of 10 lifts the other end
    // to 11.
    const heights = [...faces.values()][0].points.filter((_, i) => i % 3 === 2);
    expect([Math.min(...heights), Math.max(...heights)]).toEqual([1, 11]);
  });

  test('a plane that faces down mirrors its x', () => {
    // The result is three rows of four numbers, the last of each row being the shift. Adding 0
    // turns -0 into 0, which toEqual would otherwise tell apart.
    expect(ocsMatrix(at(0, 0, -1)).map((value) => value + 0)).toEqual([-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0]);
  });

  test('texts and tables stand as they were turned', () => {
    const block = { name: '*T1', entities: [{ type: 'LINE', start: at(0, 0), end: at(1, 0) }] } as object;
    const { texts, lines } = compileScene(
      drawing(
        [
          { type: 'MTEXT', value: 'Up the wall', insert: at(1, 2, 3), xAxis: at(1, 0, 0), extrusion: at(0, -1, 0), height: 2, width: 0, attach: 7 },
          { type: 'ACAD_TABLE', block: '*T1', insert: at(5, 0), scale: at(2, 2, 2), rotation: Math.PI / 2 },
          { type: 'INSERT', block: 'None', insert: at(0, 0), scale: at(1, 1, 1), rotation: 0, attribs: [{ type: 'ATTRIB', layer: '0', tag: 'A', flags: 0, value: '', insert: at(0, 0), height: 1, mtext: { value: 'Two\\PLines', insert: at(0, 0), height: 1 } }] },
        ],
        [block],
      ),
    );
    expect(texts.map(({ s }) => s)).toEqual(['Up the wall', 'Two', 'Lines']);
    // Up is the extrusion crossed with the x axis: (0, -1, 0) × (1, 0, 0) = (0, 0, 1). Times the
    // height of 2 this gives (0, 0, 2).
    expect([texts[0].at, texts[0].v].map(({ x, y, z }) => [x, y, z].map((value) => Math.round(value) + 0))).toEqual([[1, 2, 3], [0, 0, 2]]);
    // The end (1, 0) is scaled to (2, 0), turned a quarter to (0, 2) and moved by 5 to (5, 2).
    expect([...lines.values()][0].points.map((value) => Math.round(value) + 0)).toEqual([5, 0, 0, 5, 2, 0]);
  });

  test('a spline follows its knots, and its control points where these do not fit', () => {
    const control = [at(0, 0), at(1, 2), at(3, 2), at(4, 0)];
    expect(spline3({ fit: [at(0, 0), at(5, 5)], control })).toHaveLength(2);
    // A cubic with four control points needs 4 + 3 + 1 = 8 knots. The next case has seven, so the
    // control points come back unchanged.
    expect(spline3({ control, knots: [0, 0, 0, 0, 1, 1, 1, 1] })).toHaveLength(33);
    expect(spline3({ control, knots: [0, 0, 0, 1, 1, 1, 1] })).toEqual(control);
  });

  test('the camera keeps what lies under the pointer while it zooms, and sees a whole box', () => {
    const cam = new Camera();
    const box = { min: [-5, -5, 0] as Vec3, max: [5, 5, 3] as Vec3 };
    // Projects a point independently of the camera's own ray code. The matrices are stored column
    // by column, division by w gives -1 to 1, and y is flipped because canvas rows count
    // downwards.
    const onCanvas = ([x, y, z]: Vec3) => {
      const times = (m: number[], v: number[]) => [0, 1, 2, 3].map((r) => m[r] * v[0] + m[4 + r] * v[1] + m[8 + r] * v[2] + m[12 + r] * v[3]);
      const [a, b, , w] = times(cam.proj(), times(cam.view(), [x, y, z, 1]));
      return [((a / w + 1) / 2) * cam.w, ((1 - b / w) / 2) * cam.h];
    };
    for (const persp of [true, false]) {
      cam.persp = persp;
      cam.fit(box, VIEWS.iso);
      for (const corner of [box.min, box.max]) expect(onCanvas(corner).every((px, i) => px > 0 && px < [cam.w, cam.h][i])).toBe(true);
      const pivot: Vec3 = [1, 2, 1];
      const [x, y] = onCanvas(pivot);
      cam.zoomAt(0.5, x, y, pivot);
      expect(onCanvas(pivot).map((px) => px.toFixed(6))).toEqual([x.toFixed(6), y.toFixed(6)]);
      const { o, d } = cam.ray(x, y);
      // Finds how far along the ray the pivot's x is reached; the height there must be the pivot's
      // as well. This needs a ray that also moves in x.
      const along = (pivot[0] - o[0]) / d[0];
      expect(o[2] + d[2] * along).toBeCloseTo(pivot[2]);
    }
  });
});
