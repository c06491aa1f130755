/*
 * Checks the way out to CAD drawings in two steps. Single matrices go through `insertOf`, with
 * null expected where no insert can stand for them. Then a small model with a box placed twice is
 * turned into a drawing, written as DWG and as DXF, and read back, so that both formats must give
 * the same blocks, layers, colours and sizes.
 */
import { expect, test } from 'vitest';
import { readDwg } from '../../formats/dwg/read';
import { writeDwg } from '../../formats/dwg/write/write';
import { readDxfModel } from '../../formats/dxf/read';
import { modelDxf } from '../../formats/dxf/write';
import { addPolygon } from '../geometry/regions';
import { pushPull } from '../geometry/surface';
import { mmul, rotation, scaling, translation } from '../geometry/vec';
import { Model } from '../model/model';
import { insertOf, modelDrawing } from './drawing-out';

/**
 * Rounds to six places. Adding 0 turns -0 into 0, which `toEqual` would tell apart.
 */
const tidy = (values: readonly number[]) => values.map((value) => Math.round(value * 1e6) / 1e6 + 0);

// The numbers expected are three for the point, three for the scale, the rotation, and three for
// the normal.
test.each<[string, readonly number[], number[] | null]>([
  ['turned and moved', mmul(translation([1, 2, 3]), rotation([0, 0, 1], Math.PI / 2)), [1000, 2000, 3000, 1, 1, 1, Math.PI / 2, 0, 0, 1]],
  ['mirrored in x', scaling([-1, 1, 1]), [0, 0, 0, 1, 1, -1, 0, 0, 0, -1]],
  ['lying', mmul(translation([0, 0, 1]), rotation([1, 0, 0], Math.PI / 2)), [0, 1000, 0, 1, 1, 1, 0, 0, -1, 0]],
  ['sheared', [1, 0, 0, 0, 1, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1], null],
  ['flat', scaling([1, 1, 0]), null],
])('a placement that is %s, as an insert', (_, m, expected) => {
  const found = insertOf(m, 1000);
  expect(found && tidy([...found.ins, ...found.scale, found.rot, ...found.n])).toEqual(expected && tidy(expected));
});

test('groups are blocks, on the layers of their tags, in DWG and DXF alike', () => {
  const model = new Model();
  const box = model.newDef('component', 'Box/1');
  addPolygon(box, [[0, 0, 0], [1, 0, 0], [1, 2, 0], [0, 2, 0]], [0, 0, 1]);
  // Pulls the 1 by 2 rectangle up by 3, which makes the box of six faces counted below.
  pushPull(box, [...box.faces.keys()][0], 3);
  addPolygon(model.root, [[5, 0, 0], [6, 0, 0], [6, 1, 0]]);
  model.tags = [{ name: 'Walls', hidden: true }];
  for (const x of [0, 2]) model.root.insts.set(model.root.next++, { def: box.id, m: translation([x, 0, 0]), tag: 'Walls', color: '#ff0000' });
  const drawing = modelDrawing(model);
  for (const read of [readDwg(writeDwg(drawing, { version: 'AC1024' }).bytes), readDxfModel(modelDxf(drawing).text)]) {
    const inserts = read.blocks.flatMap(({ entities }) => entities).flatMap((entity) => (entity.type === 'INSERT' ? [entity] : []));
    // The slash in the name has become an underscore, and the second box, 2 m along x, stands at
    // 2000 mm.
    expect(inserts.map(({ block, layer, insert, color }) => [block, layer, insert.x, color?.rgb ?? color?.index])).toEqual([['Box_1', 'Walls', 0, 0xff0000], ['Box_1', 'Walls', 2000, 0xff0000]]);
    const faces = read.blocks.find(({ name }) => name === 'Box_1')!.entities.flatMap((entity) => (entity.type === '3DFACE' ? [entity] : []));
    // Six faces, not twelve triangles: each side goes out as one piece with all its edges visible.
    expect([faces.length, Math.max(...faces.flatMap(({ points }) => points.map(({ z }) => z))), faces.every(({ invisibleEdges }) => !invisibleEdges)]).toEqual([6, 3000, true]);
    expect(read.tables.layers.find(({ name }) => name === 'Walls')?.off).toBe(true);
    expect(read.header.INSUNITS).toBe(4);
  }
});
