/*
 * Builds small shapes with known measures, gives them modifiers or a cage, and compares the result
 * with numbers that can be worked out by hand. Most shapes start as a unit cube wrapped in a
 * MeshDef, whose shown shape is measured while its own mesh must stay as it was. The cage tests
 * need just a box of bounds and ask how far a place in it is carried. Two tests feed broken lists,
 * as a damaged file might hold them, and the last one goes the other way, from a place on the
 * shown shape back to the mesh.
 */
import { expect, test } from 'vitest';
import { cageAround, cagePoints, cageWay, latticeOf, pullCage, withPoints } from './lattice';
import { FL_SHARP, Mesh } from './mesh';
import { MeshDef } from './mesh-def';
import { C_HFL } from './mesh-journal';
import { type Modifier, type ModifierKind, modsOf, startOf } from './modifiers';
import { below } from './sculpt';
import { add, type Vec3 } from './vec';

/**
 * The bits of the index are the coordinates, x lowest: 5 is [1, 0, 1]. The faces below and the
 * slope of the cage test count on this order.
 */
const CORNERS: Vec3[] = Array.from({ length: 8 }, (_, i) => [i & 1, (i >> 1) & 1, i >> 2]);
/**
 * Corners run counterclockwise seen from outside, so normals point outwards and thickening by a
 * positive length goes into the cube.
 */
const BOX = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]];
const mod = (kind: ModifierKind, values = {}): Modifier => ({ kind, values: { ...startOf(kind).values, ...values } });
const cube = (...mods: Modifier[]) => {
  const mesh = Mesh.fromLists(CORNERS, BOX);
  // Every edge is marked hard, which changes a rounding only when keep is 1.
  for (let h = 0; h < mesh.nh; h++) mesh._w(C_HFL, h, FL_SHARP);
  return new MeshDef('d1', 'Cube', mesh, { mods });
};
/**
 * Adding 0 turns -0 into 0, which toEqual would tell apart.
 */
const round = (value: number) => Math.round(value * 1e6) / 1e6 + 0;

// The mirrored cube has 10 faces, not 12, since the side in the plane is dropped from both halves.
// In the chain, the row fills x from 0 to 1 and 3 to 4, and the mirror at 4 carries it on to 8.
test.each<[string, Modifier[], { faces?: number; closed?: boolean; volume?: number; max?: Vec3 }]>([
  ['rounded with its hard edges kept, it stays as it is', [mod('round', { times: 2, keep: 1 })], { faces: 96, volume: 1, max: [1, 1, 1] }],
  ['mirrored at its side, it is one solid twice as long', [mod('mirror', { axis: 0, at: 1 })], { faces: 10, closed: true, volume: 2, max: [2, 1, 1] }],
  ['in a row, it is there several times', [mod('row', { count: 3, x: 0, y: 2 })], { faces: 18, volume: 3, max: [1, 5, 1] }],
  ['thickened inwards, it is hollow', [mod('thick', { by: 0.1 })], { faces: 12, closed: true, volume: round(1 - 0.8 ** 3), max: [1, 1, 1] }],
  ['thickened outwards, it is as thick in its corners', [mod('thick', { by: -0.1 })], { closed: true, volume: round(1.2 ** 3 - 1), max: [1.1, 1.1, 1.1] }],
  ['tapered to a point, it is a pyramid', [mod('taper', { factor: 0 })], { max: [1, 1, 1], volume: round(1 / 3) }],
  ['twisted half round, its top is turned', [mod('twist', { angle: 180 })], { max: [1, 1, 1], closed: true }],
  ['bent to a right angle, its end stands upright', [mod('bend', { axis: 0, angle: 90 })], { max: [round(2 / Math.PI + 0.5), 1, round(0.5 + 2 / Math.PI)] }],
  ['one modifier after the other', [mod('row', { count: 2, x: 3 }), mod('mirror', { axis: 0, at: 4 })], { volume: 4, max: [8, 1, 1] }],
  ['switched off, it changes nothing', [{ ...mod('row'), off: true }], { faces: 6, max: [1, 1, 1] }],
])('a cube: %s', (_, mods, expected) => {
  const def = cube(...mods);
  const { volume, ...info } = def.shown.info();
  expect({ ...info, volume: volume === null ? null : round(volume), max: def.shown.bounds()!.max.map(round) }).toMatchObject(expected);
  // The mesh keeps its 6 faces whatever is shown, while the faces of the definition are those of
  // the shown shape.
  expect([def.mesh.faceCount, def.faces.size]).toEqual([6, def.shown.faceCount]);
});

test('a rounded cube keeps the middles of its faces and draws its corners in', () => {
  const { shown } = cube(mod('round', { times: 1 }));
  // The largest sum of x, y and z belongs to the corner near [1, 1, 1]: three times 7/9 is
  // 2.333333, above 2.25 at an edge and 2 at the middle of a face.
  expect(shown.info()).toMatchObject({ faces: 24, closed: true });
  // a corner goes to the mean of its faces' middles and twice that of its edges: 7/9
  expect([shown.bounds()!.max, round(Math.max(...Array.from({ length: shown.nv }, (_, v) => shown.pos(v)[0] + shown.pos(v)[1] + shown.pos(v)[2])))]).toEqual([[1, 1, 1], 2.333333]);
});

test('an open sheet becomes a plate with walls around it', () => {
  // One square gets a second skin and four walls, thus 6 faces.
  const sheet = new MeshDef('d1', '', Mesh.fromLists(CORNERS.slice(0, 4), [[0, 1, 3, 2]]), { mods: [mod('thick', { by: 0.25 })] });
  const { faces, closed, volume } = sheet.shown.info();
  expect([faces, closed, round(volume!)]).toEqual([6, true, 0.25]);
});

test('a modifier that would make too many triangles doesn’t count, and says so', () => {
  // Rounding leaves 1536 quads or 3072 triangles. 200 of these would be 614400, above FINEST, so
  // index 1 is reported, and the mirror after it still runs.
  const def = cube(mod('round', { times: 4 }), mod('row', { count: 200 }), mod('mirror', { at: 1 }));
  expect([def.tooFine, def.shown.faceCount > 1536]).toEqual([[1], true]);
});

test('the list of a file is taken as far as it is one', () => {
  // A name that every object inherits is no kind, 99 is cut to the most allowed, and a value of
  // the wrong type falls back to its start.
  const given = [{ kind: 'constructor' }, null, { kind: 'round', values: { times: 99, keep: 'yes' }, off: true }, { kind: 'twist' }];
  expect(modsOf(given)).toEqual([{ kind: 'round', off: true, values: { times: 4, keep: 0 } }, startOf('twist')]);
  expect(modsOf('x')).toEqual([]);
});

// ---- cages

const BOUNDS = { min: [0, 0, 0] as Vec3, max: [1, 1, 1] as Vec3 };

test('a cage takes along what lies near its points, and moves as a whole without bending', () => {
  const cage = pullCage(cageAround(BOUNDS, 3), [26], [0, 0, 0.3]);
  expect(cageWay(cage, [1, 1, 1])).toEqual([0, 0, 0.3]);
  expect(cageWay(cage, [0.5, 0.5, 0.5]).map(round)).toEqual([0, 0, 0]);
  const whole = pullCage(cageAround(BOUNDS, 4), Array.from({ length: 64 }, (_, i) => i), [1, 2, 3]);
  expect(cageWay(whole, [0.37, 0.1, 0.9]).map(round)).toEqual([1, 2, 3]);
  // a slope stays one with more points
  const slope = pullCage(cageAround(BOUNDS, 2), [1, 3, 5, 7], [0, 0, 1]);
  // The points with x = 1 were pulled up by 1, so at x = 0.3 the way is 0.3, also after the cage
  // got 5 points a side.
  expect(cageWay(withPoints(slope, 5), [0.3, 0.5, 0.5]).map(round)).toEqual([0, 0, 0.3]);
  expect(cagePoints(pullCage(slope, [1, 3, 5, 7], [0, 0, -1]))).toEqual(CORNERS);
});

test('the cage of a file is taken as far as it is one', () => {
  const mesh = { bounds: () => BOUNDS };
  // With 3 points a side the indices end at 26, so 27 goes, as do a way with a text in it and an
  // entry that is no pair.
  expect(latticeOf({ n: 3, moved: [[26, [0, 0, 1]], [27, [0, 0, 1]], [1, [0, 'up', 0]], 7] }, mesh)).toEqual({ ...BOUNDS, n: 3, moved: [[26, [0, 0, 1]]] });
  for (const wrong of [null, { n: 1e9 }, { n: 2.5 }]) expect(latticeOf(wrong, mesh)).toBeNull();
});

test('a place on the shown shape is found on the mesh, also on a mirrored copy', () => {
  const def = cube(mod('mirror', { axis: 0, at: 1 }), mod('row', { count: 2, x: 0, z: 5 }));
  // Looks for the top of the upper copy, at z = 6, on the mirrored half where x is 1 or more.
  // below is given the key of the face less one.
  const top = [...def.faces].find(([, { loops: [loop] }]) => loop.every((v) => def.verts.get(v)![2] === 6 && def.verts.get(v)![0] >= 1))![0] - 1;
  const { p, n, way } = below(def, top, [1.75, 0.5, 6], [0, 0, 1]);
  // The mirror at 1 takes 1.75 back to 0.25 and the row takes 6 back to 1. A direction turns round
  // in x only.
  expect([p, n, way([0.1, 0.2, 0.3])].map((each) => each.map(round))).toEqual([[0.25, 0.5, 1], [0, 0, 1], [-0.1, 0.2, 0.3]]);
  expect(add(p, n)).toEqual([0.25, 0.5, 2]);
});
