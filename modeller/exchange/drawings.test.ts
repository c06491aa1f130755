/*
 * Checks the way in from CAD drawings. Small DXF texts are put together here, read with
 * `readDrawing` and laid into a fresh model with `addDrawing`, whose result is then looked up in
 * the model. The cases cover units, layers, texts as labels and as letters, drawings far from the
 * origin, empty ones, and dimensions.
 */
import { expect, test } from 'vitest';
import { Model } from '../model/model';
import { addDrawing, readDrawing } from './drawings';

/**
 * The least a DXF needs here: a header with version and units, and the entities, as pairs of a
 * group code and a value. Unit 4 is millimetres, 0 is none.
 */
const dxf = (entities: string, units = 4) => new TextEncoder().encode(`0\nSECTION\n2\nHEADER\n9\n$ACADVER\n1\nAC1015\n9\n$INSUNITS\n70\n${units}\n0\nENDSEC\n0\nSECTION\n2\nENTITIES\n${entities}\n0\nENDSEC\n0\nEOF\n`);
const line = (layer: string, ...[x0, y0, x1, y1]: number[]) => `0\nLINE\n8\n${layer}\n10\n${x0}\n20\n${y0}\n11\n${x1}\n21\n${y1}`;

test('a drawing lies on the ground in metres, by layers, with its texts', async () => {
  const read = await readDrawing('a.dxf', dxf([line('Walls', 0, 0, 4000, 0), line('Walls', 4000, 0, 4000, 3000), line('Axes', 0, 0, 0, 1000), '0\nTEXT\n8\nAxes\n10\n500\n20\n600\n40\n200\n1\nKitchen'].join('\n')));
  // One drawing unit is a millimetre, so 4000 comes out as 4 m below.
  expect(read.metres).toBe(0.001);
  const model = new Model();
  const { item, moved } = addDrawing(model, read, 'Plan', read.metres!);
  const whole = model.def(model.root.insts.get(item.id)!.def)!;
  // Each layer becomes a group of its own. The two walls meet at (4000, 0) and share that corner,
  // hence two edges but three points.
  expect([...whole.insts.values()].map(({ name, def }) => [name, model.def(def)!.edges.size, model.def(def)!.verts.size])).toEqual([['Walls', 2, 3], ['Axes', 1, 2]]);
  expect([model.box()!.max, moved]).toEqual([[4, 3, 0], false]);
  expect([...model.dims.values()]).toMatchObject([{ text: 'Kitchen', a: { p: [0.5, 0.6, 0] } }]);
});

test('its texts come as letters, of lines or of faces, where and as large as they were drawn', async () => {
  // "To" from 1 m, with capitals of 0.9 m, along y
  const read = await readDrawing('a.dxf', dxf([line('Walls', 0, 0, 4000, 0), '0\nTEXT\n8\nNames\n10\n1000\n20\n2000\n40\n900\n50\n90\n1\nTo'].join('\n')));
  // Lays the same drawing into a new model in the given form, and returns the number of loops of
  // each face and the extent in x and y, to the centimetre. At 0.1 m a unit the word is 6 + 2 + 5
  // = 13 units long, so its lines run from 2 to 3.3 along y.
  const boxAs = (form: 'lines' | 'faces') => {
    const model = new Model();
    const { item } = addDrawing(model, read, 'Plan', 0.001, form);
    const names = [...model.def(model.root.insts.get(item.id)!.def)!.insts.values()].find(({ name }) => name === 'Names')!;
    const def = model.def(names.def)!;
    const { min, max } = model.bbox(def)!;
    return { faces: [...def.faces.values()].map(({ loops }) => loops.length).sort(), box: [min[0], max[0], min[1], max[1]].map((value) => Math.round(value * 100) / 100) };
  };
  // the T is 6 wide and the o 5, with 2 between them, for capitals of 9
  expect(boxAs('lines')).toEqual({ faces: [], box: [0.1, 1, 2, 3.3] });
  // bands reach a little further; the o has a hole
  expect(boxAs('faces')).toEqual({ faces: [1, 2], box: [0.06, 1.04, 1.96, 3.34] });
});

test('one that lies far away begins at the origin, and an empty one is refused', async () => {
  const model = new Model();
  const { moved } = addDrawing(model, await readDrawing('a.dxf', dxf(line('0', 4.5e8, 5.2e9, 4.5e8 + 1000, 5.2e9))), 'Site', 0.001);
  // The line starts 450 km out in x and 5200 km in y. It is moved so that its lower corner is the
  // origin, and keeps its length of 1 m.
  expect([moved, model.box()!.min, model.box()!.max[0]]).toEqual([true, [0, 0, 0], 1]);
  // A lone point gives nothing to draw, and unit 0 leaves the scale open, so `metres` is null and
  // the caller must give one.
  const empty = await readDrawing('a.dxf', dxf('0\nPOINT\n8\n0\n10\n1\n20\n1', 0));
  expect(empty.metres).toBeNull();
  expect(() => addDrawing(model, empty, '', 1)).toThrow('m3d.io.empty');
});

test('its lengths become dimensions, across their own direction; typed words stay words', async () => {
  // Both kinds measure from (0, 0) to (3000, 4000). Kind 0 is turned to a given angle, here 0, and
  // so measures along x; kind 1 follows the two points.
  const dimension = (kind: 0 | 1, words: string) => `0\nDIMENSION\n8\n0\n1\n${words}\n70\n${kind}\n10\n3000\n20\n-500\n11\n1500\n21\n-500\n13\n0\n23\n0\n14\n3000\n24\n4000\n${kind ? '' : '50\n0\n'}100\nAcDbDimension`;
  const model = new Model();
  addDrawing(model, await readDrawing('a.dxf', dxf([line('0', 0, 0, 3000, 4000), dimension(0, ''), dimension(1, '<>'), dimension(0, 'as built')].join('\n'))), 'Plan', 0.001);
  // Leaves out the one with typed words. An empty text and "<>" both stand for the measured
  // length, so those two have no text of their own.
  const lines = [...model.dims.values()].filter(({ text }) => !text).map((dim) => [model.dimLine(dim).length, dim.off.map((value) => Math.round(value * 1000) / 1000)]);
  expect(lines).toEqual([[3, [0, -0.5, 0]], [5, expect.any(Array)]]);
});
