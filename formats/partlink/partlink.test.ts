/*
 * Checks how part shapes are exchanged: encoding, hashing and welding of meshes, then whole
 * updates, exact solids and the choice of neighbours. The box helper supplies most of the meshes,
 * so expected figures follow from its sides by hand. Refusals are told apart by the key on the
 * thrown error, while a damaged solid gives null instead of throwing. Fixtures shared within a
 * block are spread into altered copies and stay unchanged themselves.
 */
import { describe, expect, test } from 'vitest';
import { contextMeshes } from './context';
import { compareMeshes, decodeMesh, encodeMesh, localMesh, type Mesh, meshHash, meshStats } from './mesh';
import { cleanSolid, type SolidStep } from './solid';
import { makeUpdate, readUpdate } from './update';

const LINK = '0123456789abcdef0123456789abcdef';

/// A box from the origin, facing out.
function box(w: number, d: number, h: number): Mesh {
  const positions = [0, h].flatMap((z) => [[0, 0, z], [w, 0, z], [w, d, z], [0, d, z]]).flat();
  // Neighbouring faces must run along their shared edge in opposite directions (1 to 0 below, 0 to
  // 1 in front), because meshStats counts a mesh as closed only when these cancel out.
  const quads = [[3, 2, 1, 0], [4, 5, 6, 7], [0, 1, 5, 4], [1, 2, 6, 5], [2, 3, 7, 6], [3, 0, 4, 7]];
  return { positions: Float64Array.from(positions), indices: Uint32Array.from(quads.flatMap(([a, b, c, e]) => [a, b, c, a, c, e])) };
}

describe('meshes', () => {
  test('a mesh comes back as it was, or rounded to 32 bits', () => {
    const mesh = box(1000.1, 200, 3000);
    expect(decodeMesh(encodeMesh(mesh))).toEqual(mesh);
    expect(decodeMesh(encodeMesh(mesh, { f32: true })).positions[3]).toBe(Math.fround(1000.1));
  });

  const good = encodeMesh(box(1, 1, 1));
  // Cutting four characters leaves valid base64 but three bytes too few. The altered indices keep
  // their length, so only the check against nv can refuse them.
  test.each([[{ ...good, v: 'abc' }], [{ ...good, v: good.v.slice(4) }], [{ ...good, f: 16 }], [{ ...good, nv: 7 }], [{ ...good, i: `${good.i.slice(0, -4)}/v//` }], [null]])('a damaged one is refused', (raw) => {
    expect(() => decodeMesh(raw)).toThrow(expect.objectContaining({ key: 'partlink.err.mesh' }));
  });

  test('the hash is that of the shape, whatever the order', () => {
    const { positions, indices } = box(1000, 200, 3000);
    const hash = meshHash({ positions, indices });
    // Moves the first triangle to the end and reverses its corners: the hash sorts corners and
    // adds up triangles, so neither counts.
    const turned = Uint32Array.from([...indices.slice(3), indices[2], indices[1], indices[0]]);
    expect(meshHash({ positions, indices: turned })).toBe(hash);
    // Reversing the flat array also turns each x, y, z into z, y, x; the loop below turns every
    // triple back.
    const renamed = { positions: positions.slice().reverse(), indices: indices.map((i) => 7 - i) };
    for (let i = 0; i < 24; i += 3) renamed.positions.subarray(i, i + 3).reverse();
    expect(meshHash(renamed)).toBe(hash);
    const moved = (by: number) => meshHash({ positions: positions.map((value, i) => (i === 0 ? value + by : value)), indices });
    // Coordinates round to steps of 0.01: 0.004 still gives step 0, 0.02 gives step 2.
    expect([moved(0.004) === hash, moved(0.02) === hash]).toEqual([true, false]);
    expect(meshHash({ positions: new Float64Array(), indices: new Uint32Array() })).toBe('0'.repeat(16));
  });

  test('corners a thousandth apart become one, also across the cells of the grid', () => {
    // Six corners become four: 1.001 joins 1, and 0.9995 joins 1 although it falls into the
    // neighbouring cell.
    const soup = [0, 0, 0, 1, 0, 0, 0, 1, 0, 1.001, 0, 0, 1, 1, 0, 0, 0.9995, 0];
    expect(localMesh(soup).positions.length / 3).toBe(4);
    expect(() => localMesh([0, 0])).toThrow(expect.objectContaining({ key: 'partlink.err.mesh' }));
  });

  test('a comparison says how much a shape has grown', () => {
    const { same, percent, after } = compareMeshes(box(1000, 200, 2000), box(1000, 200, 3000));
    expect([same, percent, after.closed]).toEqual([false, 50, true]);
    expect(meshStats(box(1, 2, 3))).toEqual({ triangles: 12, volume: 6, closed: true, box: [0, 0, 0, 1, 2, 3] });
  });
});

describe('updates', () => {
  const update = makeUpdate({ link: LINK, rev: 2, mesh: box(1, 1, 1), note: 'x'.repeat(500), from: { app: 'Wexlan' } });
  test('one is read from its text as well', () => {
    const read = readUpdate(JSON.stringify(update));
    expect(read).toMatchObject({ link: LINK, rev: 2, from: { app: 'Wexlan', part: '' }, hash: update.geometry.hash });
    expect(read.note).toHaveLength(400);
  });
  // Each case spoils one thing only, since readUpdate stops at the first check that fails. The
  // version case holds while VERSION is below 2.
  test.each([
    [{ ...update, format: 'other' }, 'format'],
    ['{', 'format'],
    [{ ...update, version: 2 }, 'version'],
    [{ ...update, link: '../x' }, 'link'],
    [{ ...update, rev: 0 }, 'rev'],
    [{ ...update, geometry: {} }, 'mesh'],
  ])('a bad one is refused by its reason (%#)', (raw, reason) => {
    expect(() => readUpdate(raw)).toThrow(expect.objectContaining({ key: `partlink.err.${reason}` }));
  });
});

describe('solids', () => {
  const frame = { origin: [0, 0, 0], n: [0, 0, 2], x: [3, 0, 1], depth: 3000 };
  const base = { op: 'base', ...frame, outer: [[0, 0], [0, 200], [4000, 200], [4000, 0], [0, 0]], holes: [] };
  const drill = { op: 'cut', ...frame, circle: { c: [500, 100], r: 50 } };
  const solid = (...steps: object[]) => ({ kind: 'csg', steps });

  test('a clean one has unit axes at right angles and outlines that run anticlockwise', () => {
    // The part of x along n is taken off, [3, 0, 1] becoming [3, 0, 0], before it is scaled to 1.
    // The repeated corner goes, and the clockwise outline is reversed.
    const [first, second] = cleanSolid(solid(base, drill))!.steps as (SolidStep & { outer: unknown })[];
    expect(first).toMatchObject({ op: 'base', n: [0, 0, 1], x: [1, 0, 0], outer: [[0, 0], [4000, 0], [4000, 200], [0, 200]] });
    expect(second).toMatchObject({ op: 'cut', circle: { c: [500, 100], r: 50 } });
  });

  test.each([
    ['no step', solid()],
    ['no base', solid(drill)],
    ['two bases', solid(base, base)],
    ['an unknown step', solid(base, { ...drill, op: 'melt' })],
    ['a flat outline', solid({ ...base, outer: [[0, 0], [1, 0], [2, 0]] })],
    ['no depth', solid({ ...base, depth: 0 })],
    ['axes along each other', solid({ ...base, x: [0, 0, 1] })],
    ['too many corners', solid({ ...base, outer: Array.from({ length: 2001 }, (_, i) => [Math.cos(i / 400), Math.sin(i / 400)]) })],
  ])('one with %s is left out, and its mesh stands', (_, raw) => {
    expect(cleanSolid(raw)).toBeNull();
    // The raw solid is put in afterwards because makeUpdate would itself drop a damaged one.
    const update = { ...makeUpdate({ link: LINK, rev: 1, mesh: box(1, 1, 1) }), solid: raw };
    expect(readUpdate(update)).toMatchObject({ solid: null, mesh: { indices: { length: 36 } } });
  });
});

test('what stands near a part goes along, the nearest first, as far as there is room', () => {
  const at = (id: string, x: number, count = 1) => ({ about: () => ({ id, name: id, cls: 'IfcWall' }), box: { min: [x, 0, 0], max: [x + 1, 1, 1] }, triangles: () => Array.from({ length: count }, (_, i) => [x + i, 0, 0, x + i + 1, 0, 0, x + i, 1, 0]).flat() });
  // The gaps are 1, 2, 19, 3000 and 3001. After two triangles the nine of "big" exceed the budget,
  // yet "edge" still fits, exactly on the radius.
  const found = contextMeshes([at('far', 3002), at('edge', 3001), at('big', 20, 9), at('near', 2), at('next', 3)], { min: [0, 0, 0], max: [1, 1, 1] }, { radius: 3000, budget: 4 });
  expect([found.meshes.map(({ id }) => id), found.omitted, found.outside, found.triangles]).toEqual([['near', 'next', 'edge'], 1, 1, 3]);
});
