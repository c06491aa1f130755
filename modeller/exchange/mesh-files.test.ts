/*
 * Runs small meshes through the importers and checks the model that comes out. Helpers write glTF,
 * COLLADA, OBJ or STL in memory; a reader turns that into a scene, `addMeshes` puts the scene into
 * a fresh `Model`, and the test looks at the definitions that hold faces, at how they are placed,
 * and at the notes of what was left out. The glTF and COLLADA helpers give a whole valid file
 * around one shape, so a case states just what differs. The last test goes past the readers and
 * gives triangles straight to `addFaces`.
 */
import { expect, test } from 'vitest';
import { faceArea, vAdd } from '../geometry/def';
import { addPolygon } from '../geometry/regions';
import { pushPull, solidInfo } from '../geometry/surface';
import { Model } from '../model/model';
import { addFaces, type Triangle } from './flat-faces';
import { addMeshes, importDAE, importGLTF, readMeshes } from './mesh-files';
import { exportOBJ } from './obj';
import { exportSTL } from './stl';

/**
 * A plate of 2 by 1 pulled up by 3, so its volume is 6 and its far corner (2, 1, 3). The colour is
 * given after the pull, as the sides don't exist before it.
 */
function box(): Model {
  const model = new Model();
  addPolygon(model.root, [[0, 0, 0], [2, 0, 0], [2, 1, 0], [0, 1, 0]], [0, 0, 1]);
  pushPull(model.root, [...model.root.faces.keys()][0], 3);
  for (const face of model.root.faces.values()) face.color = '#b5533c';
  return model;
}
const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * The ending of the name picks the reader. `metres` counts only where the reader found no unit: an
 * OBJ that begins with "# Wexlan" already has 1 and keeps it.
 */
const into = async (name: string, data: Uint8Array, metres = 1) => {
  const model = new Model();
  const scene = await readMeshes(name, data);
  scene.metres ??= metres;
  addMeshes(model, scene, 'Thing');
  return model;
};
/**
 * Groups hold instances and no faces, so they drop out, as does a definition of mere lines. The
 * order is that in which definitions were made, which several tests rely on.
 */
const shapes = (model: Model) => [...model.defs.values()].filter((def) => def.faces.size);

test('what Wexlan writes comes back as the same solid', async () => {
  const obj = await into('a.obj', bytes(exportOBJ(box(), 'a.mtl')));
  const stl = await into('a.stl', exportSTL(box()), 0.001);
  for (const model of [obj, stl]) {
    const [shape, ...others] = shapes(model);
    expect(others).toEqual([]);
    // Both loaders give loose triangles, each with three corners of its own. The solid closes only
    // because `fill` joins corners at the same place, and 6 faces with 12 edges show that no
    // diagonal is left within a side.
    expect([shape.faces.size, shape.edges.size, solidInfo(shape).closed]).toEqual([6, 12, true]);
    expect(solidInfo(shape).volume).toBeCloseTo(6);
    // The loaders hold places as 32-bit floats, so they are compared to four digits.
    expect(model.box()!.max.map((value) => Number(value.toFixed(4)))).toEqual([2, 1, 3]);
  }
});

/**
 * Rounds to four digits. The `+ 0` turns -0 into 0, which `toEqual` would tell apart: -0.00001
 * would otherwise round to -0.
 */
const round = (values: readonly number[]) => values.map((value) => Math.round(value * 1e4) / 1e4 + 0);

/// One triangle in the plane of x and y, placed by nodes.
const gltf = (nodes: object[], more = {}) => {
  // Three corners of three floats of four bytes are the 36 bytes that the buffer and its view
  // state below.
  const points = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]);
  const uri = `data:application/octet-stream;base64,${Buffer.from(points.buffer).toString('base64')}`;
  // Later spreads win, and `more` comes last. It replaces a whole key and merges nothing within
  // it, so a test that gives `bufferViews` or `accessors` must repeat those it still needs. Each
  // node is a root of the scene unless `more` brings its own `scenes`.
  return bytes(JSON.stringify({
    ...{ asset: { version: '2.0' }, scenes: [{ nodes: nodes.map((_, i) => i) }], nodes, buffers: [{ uri, byteLength: 36 }], bufferViews: [{ buffer: 0, byteLength: 36 }] },
    ...{ accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }], materials: [{ pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1] } }] },
    ...{ meshes: [{ name: 'Leaf', primitives: [{ attributes: { POSITION: 0 }, material: 0 }] }], ...more },
  }));
};

test('glTF stands upright, and what it places several times is one component', () => {
  const model = new Model();
  importGLTF(model, gltf([{ mesh: 0, scale: [2, 2, 2] }, { mesh: 0, translation: [0, 0, -5], scale: [2, 2, 2] }, { mesh: 0, name: 'Small' }]), 'tree');
  const [leaf, ...others] = shapes(model);
  // The three nodes share one mesh, and `made` is keyed by the shape, so one definition serves
  // them.
  expect([others.length, leaf.kind, leaf.name, [...leaf.faces.values()][0].color]).toEqual([0, 'component', 'Leaf', '#ff0000']);
  // as large as it first stands, so that lengths within it are true
  expect(round(model.bbox(leaf)!.max)).toEqual([2, 0, 2]);
  // The axes turn (x, y, z) into (x, -z, y), so the second leaf, moved to z = -5, stands at y = 5.
  expect(round(model.box()!.max)).toEqual([2, 5, 2]);
  const placed = [...model.defs.values()].flatMap((def) => [...def.insts.values()]).filter(({ def }) => def === leaf.id);
  // Matrices run by columns: m[0] is the scale along x, m[13] the move along y. The definition has
  // the first node's size of 2, so the first two instances have scale 1 and the third, of size 1,
  // has 1 / 2 = 0.5.
  expect(placed.map(({ name, m }) => [name, round([m[0], m[13]])])).toEqual([[undefined, [1, 0]], [undefined, [1, 5]], ['Small', [0.5, 0]]]);
});

test('nodes of several things become groups, which may turn, shrink and mirror what they hold', () => {
  const model = new Model();
  const pair = [{ mesh: 0 }, { mesh: 0, translation: [3, 0, 0] }];
  // Nodes 1 and 2 are the pair within node 0, and node 3 stands beside it. The scene must
  // therefore name 0 and 3 itself, or the pair would also stand there a second time as roots.
  const nodes = [{ name: 'Pair', children: [1, 2], scale: [-0.01, 0.01, 0.01], rotation: [0, 0, Math.SQRT1_2, Math.SQRT1_2] }, ...pair, { mesh: 0, translation: [0, 0, -1] }];
  importGLTF(model, gltf(nodes, { scenes: [{ nodes: [0, 3] }] }), 'tree');
  const [whole] = model.root.insts.values();
  const [group, leaf] = model.def(whole.def)!.insts.values();
  expect([whole.name, group.name, model.def(group.def)!.insts.size]).toEqual(['tree', 'Pair', 2]);
  // The pair reaches over x 0 to 4 and y 0 to 1. Scale and quarter turn take (x, y) to (-0.01y,
  // -0.01x), and the turn upright makes the second value the height: x from -0.01 to 0, z from
  // -0.04 to 0.
  expect(round([...model.bbox(model.def(group.def), group.m)!.min, ...model.bbox(model.def(group.def), group.m)!.max])).toEqual([-0.01, 0, -0.04, 0, 0, 0]);
  // The leaf was first made within the pair, at a hundredth of its size, so this instance enlarges
  // it by 100. Its place isn't touched by that: z = -1 becomes y = 1.
  expect(round(leaf.m.slice(12, 15))).toEqual([0, 1, 0]);
});

test('glTF meshes are read as strips, thinned lists and in whole numbers', () => {
  const data = new Uint8Array(64);
  data.set([0, 0, 0, 0, 255, 0, 0, 0, 0, 255, 0, 0, 255, 255, 0, 0]); // corners of a square, each in four bytes
  data.set([3, 0], 16); // the place of another corner, and where it is
  // Read as parts of 255, this moves corner 3 from (1, 1, 0) to (1, 128/255, 0).
  data.set([255, 128, 0], 20);
  const more = {
    ...{ buffers: [{ uri: `data:;base64,${Buffer.from(data).toString('base64')}` }], bufferViews: [{ buffer: 0, byteLength: 16, byteStride: 4 }, { buffer: 0, byteOffset: 16, byteLength: 2 }, { buffer: 0, byteOffset: 20, byteLength: 3 }] },
    accessors: [{ bufferView: 0, componentType: 5121, normalized: true, count: 4, type: 'VEC3', sparse: { count: 1, indices: { bufferView: 1, componentType: 5123 }, values: { bufferView: 2 } } }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 }, mode: 5 }] }],
  };
  const model = new Model();
  importGLTF(model, gltf([{ mesh: 0 }], more));
  const [shape] = shapes(model);
  // The strip gives two triangles in one plane, hence one face. The first has area 0.5; the second
  // has the moved corner and area (128/255) / 2, about 0.251. Without the replaced corner the sum
  // would be 1.
  expect([shape.faces.size, Math.round(faceArea(shape, [...shape.faces.values()][0]) * 1e4)]).toEqual([1, Math.round((0.5 + (128 / 255) / 2) * 1e4)]);
});

/**
 * Begins as a PNG does and goes on with filler, `length` bytes in all. `length` must be at least
 * 4, as an array can't have a negative length.
 */
const picture = (length: number) => `data:image/png;base64,${Buffer.from([0x89, 0x50, 0x4e, 0x47, ...Array<number>(length - 4).fill(7)]).toString('base64')}`;
// Each row gives what replaces the default parts, how many pictures the model keeps and how many
// are left out. In the third, the view begins at byte 30 and takes 7, so it ends at 37 of 36.
test.each<[string, object, number, number]>([
  ['one that two materials show is kept once', { images: [{ uri: picture(40) }, { uri: picture(40) }] }, 1, 0],
  ['one of twelve bytes is none', { images: [{ uri: picture(12) }, { uri: picture(40) }] }, 1, 1],
  ['one beyond its data is none', { images: [{ bufferView: 1 }, { bufferView: 1 }], bufferViews: [{ buffer: 0, byteLength: 36 }, { buffer: 0, byteOffset: 30, byteLength: 7 }] }, 0, 2],
  ['one elsewhere is not fetched', { images: [{ uri: 'https://example.org/a.png' }, { uri: 'wood.png' }] }, 0, 2],
])('pictures of glTF: %s', (_, more, kept, left) => {
  const model = new Model();
  const show = (index: number) => ({ pbrMetallicRoughness: { baseColorTexture: { index } } });
  const part = (material: number) => ({ attributes: { POSITION: 0, TEXCOORD_0: 1 }, material });
  // The texture coordinates are read from the same bytes as the corners: three pairs need 24 of
  // the 36. They come out as (0, 0), (0, 1), (0, 0), which span no area, so this test looks at
  // what is kept and not at how it lies on a face.
  const given = { accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }, { bufferView: 0, componentType: 5126, count: 3, type: 'VEC2' }], textures: [{ source: 0 }, { source: 1 }], materials: [show(0), show(1)], meshes: [{ primitives: [part(0)] }, { primitives: [part(1)] }], ...more };
  const { notes } = importGLTF(model, gltf([{ mesh: 0 }, { mesh: 1, translation: [2, 0, 0] }], given));
  expect(model.images.size).toBe(kept);
  // Losses of one kind are one note with a count, so two lost pictures give n = 2 and not two
  // notes.
  expect(notes).toEqual(left ? [{ key: 'm3d.io.textures_faces_keep_no_colour', fill: { n: left } }] : []);
});

// Some rows fail by their numbers. Four corners need 48 of 36 bytes; "AAA" holds two bytes. The
// nine indices do fit, but they are floats read as whole numbers, and 1.0 becomes 1065353216, far
// beyond three corners. Thirty nodes that each name the next twice place the triangle 2^30 times,
// which `counted` finds by totalling each node once, before any definition is made.
test.each<[string, Uint8Array, string]>([
  ['what is no mesh', bytes('nonsense'), 'm3d.io.unread'],
  ['an older glTF', bytes('{"asset":{"version":"1.0"}}'), 'm3d.io.unread'],
  ['data that lie beside it', gltf([{ mesh: 0 }], { buffers: [{ uri: 'beside.bin' }] }), 'm3d.io.unread'],
  ['data that were cut off', gltf([{ mesh: 0 }], { buffers: [{ uri: 'data:;base64,AAA' }] }), 'm3d.io.unread'],
  ['a list that is longer than its data', gltf([{ mesh: 0 }], { accessors: [{ bufferView: 0, componentType: 5126, count: 4, type: 'VEC3' }] }), 'm3d.io.unread'],
  ['a corner that is missing', gltf([{ mesh: 0 }], { meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1 }] }], accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }, { bufferView: 0, componentType: 5125, count: 9, type: 'SCALAR' }] }), 'm3d.io.unread'],
  ['a compressed mesh', gltf([{ mesh: 0 }], { extensionsRequired: ['KHR_draco_mesh_compression'] }), 'm3d.io.packed'],
  ['a node that stands nowhere', gltf([{ mesh: 0, translation: [0, 'far', 0] }]), 'm3d.io.a_node_transform_is_not_a'],
  ['a node within itself', gltf([{ children: [0] }]), 'm3d.io.empty'],
  ['a billion triangles by thirty nodes', gltf(Array.from({ length: 31 }, (_, i) => (i < 30 ? { children: [i + 1, i + 1] } : { mesh: 0 })), { scenes: [{ nodes: [0] }] }), 'm3d.io.too_large'],
])('glTF: %s is refused', (_, data, key) => {
  // The import is synchronous, so it must be called within a function for `toThrow` to catch it. A
  // text given there need only be part of the message.
  expect(() => importGLTF(new Model(), data)).toThrow(key);
});

// A lone corner can be read but yields no `Mesh`, so the refusal comes from `addMeshes` and not
// from the reader. The promise is returned so that the test waits for it.
test('an OBJ without a mesh is refused', () => expect(into('a.obj', bytes('v 0 0 0'))).rejects.toThrow('m3d.io.empty'));

// ---- COLLADA

const input = '<input semantic="VERTEX" source="#v" offset="0"/>';
const SQUARE = `<polylist count="1" material="skin">${input}<vcount>4</vcount><p>0 1 2 3</p></polylist>`;
const effect = (id: string, look: string) => `<effect id="e${id}"><profile_COMMON><technique>${look}</technique></profile_COMMON></effect>`;
/**
 * Corners 0 to 3 are a unit square, and 4 to 6 a triangle within it that serves as a hole or as
 * lines.
 */
const geometry = (inside: string) => `<geometry id="g" name="Plate"><mesh><source id="p"><float_array id="a">0 0 0 1 0 0 1 1 0 0 1 0 .3 .3 0 .6 .3 0 .6 .6 0</float_array><technique_common><accessor source="#a" count="7" stride="3"/></technique_common></source><vertices id="v"><input semantic="POSITION" source="#p"/></vertices>${inside}</mesh></geometry>`;
const dae = (nodes: string, { shape = geometry(SQUARE), effects = '', asset = '<up_axis>Z_UP</up_axis>' } = {}) => {
  // Makes a material for each effect by its id: effect "ered" gives material "red". The pattern
  // takes letters, digits and underscores, so an id with a hyphen would get no material.
  const materials = [...effects.matchAll(/effect id="e(\w+)"/g)].map(([, id]) => `<material id="${id}"><instance_effect url="#e${id}"/></material>`);
  return `<COLLADA><asset>${asset}</asset><library_effects>${effects}</library_effects><library_materials>${materials.join('')}</library_materials><library_geometries>${shape}</library_geometries><library_visual_scenes><visual_scene id="s">${nodes}</visual_scene></library_visual_scenes><scene><instance_visual_scene url="#s"/></scene></COLLADA>`;
};
/**
 * Binds the symbol "skin", which `SQUARE` names, to a material. Without one nothing is bound and
 * the plate has no colour.
 */
const plate = (material = '') => `<instance_geometry url="#g">${material && `<bind_material><technique_common><instance_material symbol="skin" target="#${material}"/></technique_common></bind_material>`}</instance_geometry>`;

test('a COLLADA geometry is one component for each set of colours', () => {
  const effects = effect('red', '<phong><diffuse><color>1.2 0.5 -1 1</color></diffuse></phong>') + effect('blue', '<constant><emission><color>0 0 1 1</color></emission></constant>') + effect('wood', '<lambert><diffuse><texture texture="t"/></diffuse></lambert>');
  const model = new Model();
  const { notes, defs } = importDAE(model, dae(['red', 'red', 'blue', 'red', 'wood'].map((id, i) => `<node><translate>${i * 2} 0 0</translate>${plate(id)}</node>`).join(''), { effects }));
  // The three red plates share a definition though a blue one stands between them. Colour parts
  // are held within 0 and 1: 1.2 becomes ff, 0.5 becomes 80 and -1 becomes 00. The texture leaves
  // its face without a colour and is counted in the notes.
  expect(shapes(model).map(({ kind, faces }) => [kind, [...faces.values()].map(({ color }) => color)])).toEqual([['component', ['#ff8000']], ['component', ['#0000ff']], ['component', [undefined]]]);
  expect([defs.length, notes]).toEqual([3, [{ key: 'm3d.io.textures_faces_keep_no_colour', fill: { n: 1 } }]]);
});

// Boxes are given as least then greatest corner of the unit square. Transforms work from the last
// to the first: the quarter turn takes x to -1 to 0, then the move brings it back to 0 to 1; the
// other way round x would end at -1 to 0 and y at 1 to 2. With x up, (x, y, z) becomes (-y, -z,
// x).
test.each<[string, string, string, number[]]>([
  ['by its rows', '<matrix>1 0 0 5 0 1 0 0 0 0 1 0 0 0 0 1</matrix>', '', [5, 0, 0, 6, 1, 0]],
  ['a quarter turn after a move', '<translate>1 0 0</translate><rotate>0 0 1 90</rotate>', '', [0, 0, 0, 1, 1, 0]],
  ['but not round an axis without a length', '<rotate>0 0 0 90</rotate>', '', [0, 0, 0, 1, 1, 0]],
  ['from centimetres with y up', '<scale>2 2 1</scale>', '<unit meter="0.01"/><up_axis>Y_UP</up_axis>', [0, 0, 0, 0.02, 0, 0.02]],
  ['from x up', '', '<up_axis>X_UP</up_axis>', [-1, 0, 0, 0, 0, 1]],
])('a COLLADA node is placed %s', (_, transforms, asset, box) => {
  const model = new Model();
  importDAE(model, dae(`<node>${transforms}${plate()}</node>`, { asset: asset || '<up_axis>Z_UP</up_axis>' }));
  const { min, max } = model.box()!;
  expect(round([...min, ...max])).toEqual(box);
});

// The id "v" does exist, but on the vertices and not on a geometry, so it counts as missing. The
// two missing things differ in kind and so stay two notes under one key.
test.each<[string, string, string[], { n: number } & Record<string, unknown>]>([
  ['references into other files', `<instance_geometry url="b.dae#g"/>`, ['m3d.io.references_to_other_files'], { n: 1 }],
  ['what is missing', `<instance_geometry url="#v"/><instance_node url="#no"/>`, ['m3d.io.missing', 'm3d.io.missing'], { kind: 'geometry', n: 1 }],
  ['a transform that it can’t follow', `<lookat>0 0 1 0 0 0 0 1 0</lookat>`, ['m3d.io.transforms'], { name: 'lookat', n: 1 }],
  ['a node within itself', `<instance_node url="#n"/>`, [], { n: 0 }],
])('COLLADA leaves out and tells %s', (_, inside, keys, first) => {
  // The plate beside the faulty part shows that the rest of the node still comes in. The id lets
  // the last row refer to the node that holds it.
  const model = new Model();
  const { notes } = importDAE(model, dae(`<node id="n">${inside}${plate()}</node>`));
  expect(notes.map(({ key }) => key)).toEqual(keys);
  // The row without notes has a filler in `first`, which must not be compared.
  if (keys.length) expect(notes[0].fill).toEqual(first);
  expect(shapes(model)).toHaveLength(1);
});

test('COLLADA polygons keep their holes and lines stay lines', () => {
  const model = new Model();
  importDAE(model, dae(`<node>${plate()}</node>`, { shape: geometry(`<polygons>${input}<ph><p>0 1 2 3</p><h>4 5 6</h></ph></polygons><linestrips>${input}<p>4 5 6</p></linestrips>`) }));
  const [shape] = shapes(model);
  expect([...shape.faces.values()].map(({ loops }) => loops.map((loop) => loop.length))).toEqual([[4, 3]]);
  // Four edges of the square and three of the hole. The line strip runs along two of the hole's
  // edges, and these are shared and not doubled.
  expect(shape.edges.size).toBe(7);
});

// Unlike `lookat`, which is noted and left out, a transform with bad values stops the whole
// import.
test.each([
  ['<translate>1 2</translate>', 'a <translate> has the wrong number of values'],
  ['<matrix>1 0 0 none</matrix>', 'm3d.io.a_node_transform_is_not_a'],
])('a COLLADA node with %s ends the import', (transform, message) => expect(() => importDAE(new Model(), dae(`<node>${transform}${plate()}</node>`))).toThrow(message));

test('triangles round a hole are one face with a hole', () => {
  const model = new Model();
  const { root } = model;
  const at = (x: number, y: number) => vAdd(root, [x, y, 0]);
  const [outer, inner] = [[at(0, 0), at(3, 0), at(3, 3), at(0, 3)], [at(1, 1), at(2, 1), at(2, 2), at(1, 2)]];
  // Each side of the ring is a quad between the squares, cut from `outer[j]` to `inner[i]`, which
  // gives eight triangles that turn the same way. The remainder by 4 leads the last side back to
  // the first corner.
  const ring = outer.flatMap((v, i): Triangle[] => {
    const j = (i + 1) % 4;
    return [{ loop: [v, outer[j], inner[i]] }, { loop: [outer[j], inner[j], inner[i]] }];
  });
  addFaces(root, ring);
  expect([...root.faces.values()].map(({ loops }) => loops.map((loop) => loop.length))).toEqual([[4, 4]]);
  // The eight edges are the two outlines, so the spokes and diagonals are gone. The area is 9 - 1
  // = 8; a face that had lost its hole would give 9.
  expect([root.edges.size, faceArea(root, [...root.faces.values()][0])]).toEqual([8, 8]);
});
