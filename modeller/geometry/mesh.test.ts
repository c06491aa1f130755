/*
 * Checks the half-edge mesh on small shapes with known measures, then its undo states, then its
 * stored form. The tests that edit a mesh lean on `sound`, which asserts the links between slots
 * and returns a text of the whole mesh. Two equal texts therefore stand for the same state, which
 * is how random edits, cancels and jumps between states are compared.
 */
import { describe, expect, test } from 'vitest';
import { FL_SHARP, Mesh } from './mesh';
import { meshFromJSON, meshToJSON } from './mesh-form';
import { C_HFL, C_P } from './mesh-journal';
import type { Vec3 } from './vec';

/**
 * The bits of a vertex's number are its coordinates: 5 is 101 in binary, so it lies at x 1, y 0, z
 * 1. Faces wind counter-clockwise seen from outside, which makes the volume positive.
 */
const cube = () =>
  Mesh.fromLists(
    Array.from({ length: 8 }, (_, i): Vec3 => [i & 1, (i >> 1) & 1, i >> 2]),
    [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]],
  );

/// The rules that tie half-edges, faces and vertices together, and the points for comparison.
function sound(mesh: Mesh): string {
  const leaving = new Map<number, number>();
  for (let h = 0; h < mesh.nh; h++) {
    const t = mesh.hTw[h];
    if (mesh.heDead(h)) {
      expect(t).toBe(-1);
      continue;
    }
    leaving.set(mesh.hV[h], (leaving.get(mesh.hV[h]) ?? 0) + 1);
    expect([mesh.hNx[mesh.hPv[h]], mesh.hPv[mesh.hNx[h]]]).toEqual([h, h]);
    if (t >= 0) expect([mesh.hTw[t], mesh.hV[t], mesh.head(t)]).toEqual([h, mesh.head(h), mesh.hV[h]]);
  }
  // `_walk` stops at an open side. A count that falls short means that the vertex has a second
  // fan, or that `vHe` is not at the counter-clockwise end.
  for (let v = 0; v < mesh.nv; v++) {
    // one fan, from its counter-clockwise end
    expect(mesh._walk(v)).toBe(leaving.get(v) ?? 0);
    if (mesh.vertDead(v)) expect(mesh.vHe[v]).toBe(-1);
  }
  return JSON.stringify([meshToJSON(mesh), mesh.info()]);
}

describe('shape', () => {
  test('a cube is closed and measures as it should; an empty mesh measures nothing', () => {
    expect(cube().info()).toEqual({ verts: 8, faces: 6, edges: 12, boundary: 0, loose: 0, closed: true, area: 6, volume: expect.closeTo(1, 9), tris: 12 });
    expect(new Mesh().info()).toMatchObject({ faces: 0, closed: false, volume: null });
    expect(new Mesh().bounds()).toBeNull();
  });

  test('of two squares, the one that stays has an open side', () => {
    const points: Vec3[] = [[0, 0, 0], [1, 0, 0], [2, 0, 0], [0, 1, 0], [1, 1, 0], [2, 1, 0]];
    // Without the second square, vertices 2 and 5 have no face: they die, leaving 4, or stay as 2
    // loose ones of 6. Naming face 1 twice must count once.
    for (const [keepLoose, verts, loose] of [[false, 4, 0], [true, 6, 2]] as const) {
      const mesh = Mesh.fromLists(points, [[0, 1, 4, 3], [1, 2, 5, 4]]);
      expect(mesh.removeFaces([1, 1], { keepLoose })).toEqual([]);
      sound(mesh);
      expect(mesh.info()).toMatchObject({ faces: 1, boundary: 4, closed: false, verts, loose });
    }
  });

  test('faces that touch in one corner only get a corner each', () => {
    // Four triangles surround vertex 0. Without the first and third, the other two share no side,
    // so one keeps vertex 0 and the other gets a copy, weight included.
    const mesh = Mesh.fromLists([[0, 0, 0], [1, 0, 0], [0, 1, 0], [-1, 0, 0], [0, -1, 0]], [[0, 1, 2], [0, 2, 3], [0, 3, 4], [0, 4, 1]]);
    mesh.addAttr('weight', 'vertex');
    mesh.setAttr('weight', 0, [0.5]);
    const [fresh, ...more] = mesh.removeFaces([0, 2]);
    expect([mesh.pos(fresh), more, mesh.attrs.get('weight')!.col.a[fresh]]).toEqual([[0, 0, 0], [], 0.5]);
    sound(mesh);
  });

  test('soft edges shade as one, hard ones do not', () => {
    const mesh = cube();
    expect(Math.abs(mesh.cornerNormals()[0])).toBeCloseTo(1 / Math.sqrt(3), 5);
    for (let h = 0; h < mesh.nh; h++) mesh._w(C_HFL, h, FL_SHARP);
    expect([...mesh.cornerNormals().slice(0, 3)].map(Math.abs)).toEqual([0, 0, 1]);
  });

  test('a corner five micrometres out of the plane is too much', () => {
    // The plane runs through the mean of the corners, so lifting one by z puts each about z/4 off:
    // 0.5e-6 passes the tolerance of 1e-6, 1.25e-6 does not.
    const square = (z: number) => Mesh.fromLists([[0, 0, 0], [1, 0, 0], [1, 1, z], [0, 1, 0]], [[0, 1, 2, 3]]);
    expect([2e-6, 5e-6].map((z) => square(z).facePlanar(0))).toEqual([true, false]);
  });
});

describe('states', () => {
  test('edits at random are undone and done again to the letter, along any branch', () => {
    const mesh = cube();
    const known = new Map([[0, sound(mesh)]]);
    let seed = 7;
    // A fixed seed repeats the same run each time. The products stay below 2^53, so they are
    // exact.
    const random = (n: number) => (seed = (seed * 48271) % 0x7fffffff) % n;
    for (let step = 0; step < 200; step++) {
      mesh.begin();
      const kind = random(4);
      if (kind === 0) mesh.removeFaces([random(mesh.nf)]);
      else if (kind === 1) mesh._w(C_P, random(mesh.nv) * 3, random(100) / 10);
      else if (kind === 2) mesh.paintIndex(`#0000${10 + random(80)}`);
      else {
        const [a, b, c] = [0, 1, 2].map((i) => mesh.addVertex(i, random(5), random(5)));
        mesh.addFaces([3], [a, b, c], () => mesh.paintIndex('#aabbcc'));
      }
      // About two edits in three are kept. After a cancel, or an `end` that found no change,
      // `mesh.v` still names the earlier state, whose text must match.
      if (random(3)) {
        if (mesh.end()) known.set(mesh.v, sound(mesh));
      } else mesh.cancel();
      expect(sound(mesh)).toBe(known.get(mesh.v));
      if (!random(4)) {
        // Going back to an older state makes the next kept edit start a new branch there.
        const [state, text] = [...known][random(known.size)];
        mesh.goto(state);
        expect(sound(mesh)).toBe(text);
      }
    }
  });

  test('only what nobody names any more is let go', () => {
    const mesh = cube();
    const edit = (x: number) => {
      mesh.begin();
      mesh._w(C_P, 0, x);
      return mesh.end();
    };
    mesh.begin();
    expect([mesh.end(), mesh.v]).toEqual([false, 0]);
    [1, 2].forEach(edit);
    // State 3 now branches off state 1, beside state 2. Moving a point leaves `topo` at 0.
    mesh.goto(1);
    edit(3);
    expect([mesh.v, mesh.topo]).toEqual([3, 0]);
    mesh.gc([2]);
    mesh.goto(2);
    expect(mesh.P[0]).toBe(2);
    expect(() => mesh.goto(0)).toThrow('gone');
    mesh.begin();
    expect(() => mesh.goto(3)).toThrow('busy');
  });
});

test('a stored mesh comes back, and a damaged one is refused', () => {
  const mesh = cube();
  mesh.addAttr('weight', 'vertex', 2);
  mesh.setAttr('weight', 3, [1, 2]);
  mesh._w(C_HFL, 5, FL_SHARP);
  mesh.removeFaces([1]);
  const stored = meshToJSON(mesh);
  const read = (record: object) => meshFromJSON(record, { isPaint: (paint) => paint === '#ffffff' });
  expect(meshToJSON(read(stored))).toEqual(stored);
  // Apart from the empty record, each differs from the good one in a single field, so no other
  // field can be the cause of the refusal.
  const bad: object[] = [{}, { ...stored, points: 'AAAA' }, { ...stored, sizes: stored.corners }, { ...stored, corners: stored.cornerFlags.replace(/^..../, '////') }, { ...stored, paints: ['javascript:'] }];
  for (const each of bad) expect(() => read(each)).toThrow();
});
