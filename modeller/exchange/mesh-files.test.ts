import { expect, test, vi } from 'vitest';
import { faceArea, vAdd } from '../geometry/def';
import { addPolygon } from '../geometry/regions';
import { pushPull, solidInfo } from '../geometry/surface';
import { Model } from '../model/model';
import { addFaces, type Triangle } from './flat-faces';
import { addMeshes, readMeshes, statedScale, type MeshScale } from './mesh-files';
import { exportOBJ } from './obj';
import { exportSTL } from './stl';

// the reader of data addresses tells of its progress
vi.stubGlobal('ProgressEvent', class extends Event {});

function box(): Model {
  const model = new Model();
  addPolygon(model.root, [[0, 0, 0], [2, 0, 0], [2, 1, 0], [0, 1, 0]], [0, 0, 1]);
  pushPull(model.root, [...model.root.faces.keys()][0], 3);
  for (const face of model.root.faces.values()) face.color = '#b5533c';
  return model;
}
const bytes = (text: string) => new TextEncoder().encode(text);
const into = async (name: string, data: Uint8Array, scale?: MeshScale) => {
  const model = new Model();
  addMeshes(model, await readMeshes(name, data), 'Thing', scale ?? statedScale(name, data)!);
  return model;
};
const shapes = (model: Model) => [...model.defs.values()].filter((def) => def.faces.size);

test('what Wexlan writes comes back as the same solid', async () => {
  const obj = await into('a.obj', bytes(exportOBJ(box(), 'a.mtl')));
  const stl = await into('a.stl', exportSTL(box()), { metres: 0.001, up: 'z' });
  for (const model of [obj, stl]) {
    const [shape, ...others] = shapes(model);
    expect(others).toEqual([]);
    expect([shape.faces.size, shape.edges.size, solidInfo(shape).closed]).toEqual([6, 12, true]);
    expect(solidInfo(shape).volume).toBeCloseTo(6);
    expect(model.box()!.max.map((value) => Number(value.toFixed(4)))).toEqual([2, 1, 3]);
  }
});

/// One triangle in the plane of x and y, placed by nodes.
const gltf = (nodes: object[], more = {}) => {
  const points = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]);
  const uri = `data:application/octet-stream;base64,${Buffer.from(points.buffer).toString('base64')}`;
  return bytes(JSON.stringify({
    ...{ asset: { version: '2.0' }, scene: 0, scenes: [{ nodes: nodes.map((_, i) => i) }], nodes, buffers: [{ uri, byteLength: 36 }], bufferViews: [{ buffer: 0, byteLength: 36 }] },
    ...{ accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3', min: [0, 0, 0], max: [1, 1, 0] }], materials: [{ pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1] } }] },
    ...{ meshes: [{ name: 'Leaf', primitives: [{ attributes: { POSITION: 0 }, material: 0 }] }], ...more },
  }));
};

test('glTF stands upright, and what it places twice is one component', async () => {
  const model = await into('a.gltf', gltf([{ mesh: 0 }, { mesh: 0, translation: [0, 0, -5] }, { mesh: 0, scale: [2, 2, 2] }]));
  expect(shapes(model).map(({ kind, name, faces }) => [kind, name, [...faces.values()][0].color])).toEqual([['component', 'Leaf', '#ff0000'], ['component', 'Leaf #1', '#ff0000']]);
  expect(model.box()!.max.map((value) => Number(value.toFixed(6)))).toEqual([2, 5, 2]);
  const copies = [...model.defs.values()].flatMap((def) => [...def.insts.values()]).filter(({ def }) => def === shapes(model)[0].id);
  expect(copies).toHaveLength(2);
});

test('what is no mesh, packed or empty is refused, and nothing is fetched', async () => {
  await expect(readMeshes('a.glb', bytes('nonsense'))).rejects.toThrow('m3d.io.unread');
  await expect(into('a.obj', bytes('v 0 0 0'), { metres: 1, up: 'z' })).rejects.toThrow('m3d.io.empty');
  await expect(readMeshes('a.gltf', gltf([{ mesh: 0 }], { buffers: [{ uri: 'beside.bin', byteLength: 36 }] }))).rejects.toThrow('m3d.io.unread');
});

test('triangles round a hole are one face with a hole', () => {
  const model = new Model();
  const { root } = model;
  const at = (x: number, y: number) => vAdd(root, [x, y, 0]);
  const [outer, inner] = [[at(0, 0), at(3, 0), at(3, 3), at(0, 3)], [at(1, 1), at(2, 1), at(2, 2), at(1, 2)]];
  const ring = outer.flatMap((v, i): Triangle[] => {
    const j = (i + 1) % 4;
    return [{ loop: [v, outer[j], inner[i]] }, { loop: [outer[j], inner[j], inner[i]] }];
  });
  addFaces(root, ring);
  expect([...root.faces.values()].map(({ loops }) => loops.map((loop) => loop.length))).toEqual([[4, 4]]);
  expect([root.edges.size, faceArea(root, [...root.faces.values()][0])]).toEqual([8, 8]);
});
