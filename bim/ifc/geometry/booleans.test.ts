/*
 * Checks the openings, booleans and plane cuts on small solids whose remaining volume can be
 * worked out by hand. Most tests build boxes, cut them, then compare the volume and ask `isClosed`
 * whether the result is still watertight; `areaOf` and `nearest` serve where volume says too
 * little. The kernel is loaded once and handed to the booleans module, which holds it as shared
 * state. Tests that take it away rely on the hook after each test to put it back.
 */
import Module from 'manifold-3d';
import { afterEach, beforeAll, describe, expect, it } from 'vitest';
import { boolean, convexCut, convexPlanes, setBooleanKernel, splitPoly, subtractAll } from './booleans';
import { cutByPlane } from './cuts/plane-cut';
import { mul, rotation, translation, type Vec3 } from './math';
import { boxMesh, Mesh } from './mesh';

type Kernel = Awaited<ReturnType<typeof Module>>;
let kernel: Kernel;
// `setup` has to run before the kernel's classes can be used, so it comes before the kernel is
// handed over.
beforeAll(async () => {
  kernel = await Module();
  kernel.setup();
  setBooleanKernel(kernel);
});
afterEach(() => setBooleanKernel(kernel));

/// Every edge of a closed mesh is met once in each direction.
function isClosed(mesh: Mesh): boolean {
  // Edges are matched by vertex index, so corners at the same place must first be merged into one.
  const { idx } = mesh.welded(1e-6);
  const edges = new Map<string, number>();
  for (let k = 0; k < idx.length; k += 3) {
    for (let i = 0; i < 3; i++) {
      const [a, b] = [idx[k + i], idx[k + ((i + 1) % 3)]];
      // The key puts the lower index first, so both directions of an edge share one entry and
      // cancel out as +1 and -1.
      const [key, way] = a < b ? [`${a} ${b}`, 1] : [`${b} ${a}`, -1];
      edges.set(key, (edges.get(key) ?? 0) + way);
    }
  }
  // An edge used by four triangles still passes if its directions balance, which openings that
  // touch along a line need. A mesh without triangles passes too.
  return [...edges.values()].every((sum) => sum === 0);
}

// a wall 5 × 0.2 × 3, turned and far away
const far = mul(translation(5_000_000, 4_000_000, 120), rotation([0, 0, 1], 0.7));
const wall = boxMesh([0, 0, 0], [5, 0.2, 3]);
const door = boxMesh([1, 0, 0], [2, 0.2, 2.1]); // ends exactly in the wall's faces
const niche = boxMesh([3, 0.1, 1], [4, 0.3, 2]);

describe('openings', () => {
  // The columns are name, cutters, volume left and whether the cut must also succeed without a
  // kernel. The wall holds 5 × 0.2 × 3 = 3 and the door takes 1 × 0.2 × 2.1 = 0.42. The second
  // overlapping opening adds only the part beyond x = 2, 0.5 × 0.2 × 1 = 0.1. Half of the niche
  // lies outside the wall, so it takes 1 × 0.1 × 1 = 0.1.
  it.each([
    ['a door through the wall', [door], 3 - 0.42, true],
    ['a door that reaches beyond it', [boxMesh([1, -1, -1], [2, 1, 2.1])], 3 - 0.42, true],
    ['two overlapping openings', [door, boxMesh([1.5, -1, 1], [2.5, 1, 2])], 3 - 0.42 - 0.1, true],
    ['a niche', [niche], 3 - 0.1, false],
    ['a door and a niche', [door, niche], 3 - 0.42 - 0.1, false],
    ['two openings that touch along a line, and a niche', [boxMesh([1, -1, 0.5], [2, 1, 1]), boxMesh([2, -1, 1], [3, 1, 2]), boxMesh([4, 0.1, 1], [4.5, 0.3, 2])], 3 - 0.3 - 0.05, false],
    ['an opening beside the wall', [boxMesh([1, 0.2, 0], [2, 0.4, 2])], 3, true],
  ])('cuts %s to the volume that is left, near the origin and far from it', (_, cutters, volume, withoutKernel) => {
    // At 5,000,000 neighbouring 32-bit floats are 0.5 apart, more than the wall's thickness, so
    // the far case fails unless the cut is made near the origin.
    for (const place of [undefined, far]) {
      const placed = (mesh: Mesh): Mesh => (place ? mesh.copy().transform(place) : mesh);
      for (const k of withoutKernel ? [kernel, undefined] : [kernel]) {
        setBooleanKernel(k);
        const cut = subtractAll(placed(wall), cutters.map(placed));
        expect(cut.volume).toBeCloseTo(volume, 4);
        expect(isClosed(cut)).toBe(true);
      }
    }
  });

  // These two bodies are made while the tests are being collected, before `beforeAll` has run, so
  // they are cut without a kernel.
  const tube = subtractAll(boxMesh([0, 0, 0], [1, 1, 4]), [boxMesh([0.1, 0.1, -1], [0.9, 0.9, 5])]);
  const mitred = cutByPlane(wall, [Math.SQRT1_2, -Math.SQRT1_2, 0], 0.1);
  // The last column is the volume taken away. Each hole in the tube passes one wall 0.1 thick with
  // a section of 0.2 × 0.2, and both cases make two such holes.
  it.each([
    ['windows in a wall with a mitred end', mitred, [boxMesh([1, 0, 1], [2, 0.2, 2]), boxMesh([3, -1, 1], [4, 1, 2])], 0.4],
    ['a hole through both walls of a tube', tube, [boxMesh([-1, 0.4, 1], [2, 0.6, 1.2])], 2 * 0.1 * 0.2 * 0.2],
    ['holes from two sides of it', tube, [boxMesh([-1, 0.4, 1], [0.5, 0.6, 1.2]), boxMesh([0.4, 0.5, 3], [0.6, 2, 3.2])], 2 * 0.1 * 0.2 * 0.2],
  ])('cuts %s without a kernel, and closes them', (_, body, cutters, volume) => {
    setBooleanKernel(undefined);
    for (const place of [translation(0, 0, 0), far]) {
      const placed = (mesh: Mesh): Mesh => mesh.copy().transform(place);
      const cut = subtractAll(placed(body), cutters.map(placed));
      expect(cut.volume).toBeCloseTo(body.volume - volume, 5);
      expect(isClosed(cut)).toBe(true);
    }
  });

  it('cuts through a turned wall without leaving a skin, whatever the angle', () => {
    for (let i = 0; i < 60; i++) {
      // Sixty steps of 0.107 radians make about one full turn, and the shift along the wall varies
      // the rounding as well.
      const turn = mul(rotation([0, 0, 1], i * 0.107), translation(i * 1.3, 0, 0));
      // the sloped top keeps it from being a plain prism
      const gable = cutByPlane(wall, [0, -0.6, -0.8], -2.3).copy().transform(turn);
      const window = boxMesh([1, 0, 1], [2, 0.2, 2]).transform(turn);
      const cut = subtractAll(gable, [window]);
      expect(cut.volume).toBeCloseTo(gable.volume - 0.2, 4);
      // the middle of the window is open: no triangle is left there, not even without a kernel
      const [x, y] = [turn[0] * 1.5 + turn[12], turn[1] * 1.5 + turn[13]];
      // The point lies in the wall's face at the window's middle, 0.5 from its edges. A skin over
      // the hole would bring the distance close to 0, though it would hardly change the volume.
      expect(nearest(cut, [x, y, 1.5])).toBeGreaterThan(0.4);
      setBooleanKernel(undefined);
      expect(nearest(subtractAll(gable, [window]), [x, y, 1.5])).toBeGreaterThan(0.4);
      setBooleanKernel(kernel);
    }
  });

  it('still shows the hole where the kernel refuses the wall', () => {
    // A single sheet encloses nothing, so the area is measured: 5 × 3 = 15 less a hole of 1 × 1.
    const open = new Mesh();
    open.polygon([[[0, 0, 0], [5, 0, 0], [5, 0, 3], [0, 0, 3]]]);
    const cut = subtractAll(open, [boxMesh([1, -1, 1], [2, 1, 2])]);
    expect(areaOf(cut)).toBeCloseTo(15 - 1, 9);
  });

  it('notes an opening that nothing can cut', () => {
    const notes: string[] = [];
    const flat = new Mesh();
    flat.polygon([[[1, 0.1, 1], [2, 0.1, 1], [2, 0.1, 2]]]);
    flat.polygon([[[1, 0.1, 1], [2, 0.2, 1], [2, 0, 2]]]);
    // Only `note` is needed of the context. The whole list is compared, so a second note would
    // fail the test.
    const cut = subtractAll(wall, [flat], { note: (text: string) => notes.push(text) } as never);
    expect(cut.volume).toBeCloseTo(3, 9);
    expect(notes).toEqual(['An opening could not be cut (neither the element nor the opening is a closed convex solid)']);
  });
});

// Each box holds 8 and they share a cube of 1, which gives 8 - 1 = 7, 8 + 8 - 1 = 15 and 1.
describe('booleans', () => {
  const a = boxMesh([0, 0, 0], [2, 2, 2]);
  const b = boxMesh([1, 1, 1], [3, 3, 3]);
  it.each([
    ['DIFFERENCE', 7],
    ['UNION', 15],
    ['INTERSECTION', 1],
  ] as const)('%s of two boxes, also when one is inside out', (op, volume) => {
    expect(boolean(op, a, b)?.volume).toBeCloseTo(volume, 4);
    expect(boolean(op, a, b.copy().flip())?.volume).toBeCloseTo(volume, 4);
  });

  it('has an answer for empty operands and for a missing kernel', () => {
    const none = new Mesh();
    // The operand itself comes back here, not a copy, so changing the result in place would change
    // `a`.
    expect(boolean('DIFFERENCE', a, none)).toBe(a);
    expect(boolean('INTERSECTION', a, none)?.isEmpty).toBe(true);
    setBooleanKernel(undefined);
    // Without a kernel a union only puts the meshes together, so the shared cube counts twice: 8 +
    // 8 = 16.
    expect(boolean('UNION', a, b)?.volume).toBeCloseTo(16, 9);
    expect(boolean('INTERSECTION', a, b)).toBeUndefined();
  });
});

describe('planes', () => {
  it('cuts a mesh with a plane and closes it, also through corners and along faces', () => {
    const ring = boolean('DIFFERENCE', boxMesh([0, 0, 0], [4, 4, 4]), boxMesh([1, 1, -1], [3, 3, 5]))!;
    // Each case gives mesh, normal, distance and the volume left; the side the normal points to is
    // kept. The ring's section is 16 - 4 = 12, so above z = 1 there remain 12 × 3 = 36.
    const cases: [Mesh, Vec3, number, number][] = [
      [wall, [0, 0, -1], -2, 2],
      [wall, [0, 0, 1], 0, 3], // along the bottom: nothing is taken
      [wall, [0, 0, -1], 0, 0], // and everything
      [boxMesh([0, 0, 0], [2, 2, 2]), [Math.SQRT1_2, Math.SQRT1_2, 0], Math.SQRT2, 4], // through two edges
      [ring, [0, 0, 1], 1, 36],
      [ring, [1, 0, 0], 2, 24],
    ];
    for (const [mesh, n, d, volume] of cases) {
      const cut = cutByPlane(mesh, n, d);
      expect(cut.volume).toBeCloseTo(volume, 4);
      expect(isClosed(cut)).toBe(true);
    }
  });

  it('tells convex solids from others', () => {
    expect(convexPlanes(wall)).toHaveLength(6);
    // The door leaves a notch, so some corners lie in front of the planes of its sides. The sheet
    // below fails for having fewer than four planes.
    expect(convexPlanes(subtractAll(wall, [door]))).toBeUndefined();
    const sheet = new Mesh();
    sheet.polygon([[[0, 0, 0], [1, 0, 0], [1, 1, 0]]]);
    expect(convexPlanes(sheet)).toBeUndefined();
  });

  it('copies a triangle that lies on the outside of a cutter whole', () => {
    const floor = new Mesh();
    floor.polygon([[[0, 0, 0], [9, 0, 0], [0, 9, 0]]]);
    // The triangle lies in the plane of the cutter's top, so it is kept as one piece with 3
    // indices instead of being split along the other planes.
    expect(convexCut(floor, boxMesh([1, 1, -1], [2, 2, 0])).indexCount).toBe(3);
  });

  it('splits a polygon at a plane, points on it in front', () => {
    // Both crossings, at x = 1, belong to both halves, so the pieces share that edge without a
    // gap.
    const { front, back } = splitPoly([[0, 0, 0], [2, 0, 0], [2, 2, 0], [0, 2, 0]], { n: [1, 0, 0], d: 1 });
    expect(front).toEqual([[1, 0, 0], [2, 0, 0], [2, 2, 0], [1, 2, 0]]);
    expect(back).toEqual([[0, 0, 0], [1, 0, 0], [1, 2, 0], [0, 2, 0]]);
  });
});

function areaOf(mesh: Mesh): number {
  const { pos, idx } = mesh;
  let sum = 0;
  for (let k = 0; k < idx.length; k += 3) {
    const [a, b, c] = [idx[k] * 3, idx[k + 1] * 3, idx[k + 2] * 3];
    const u = [0, 1, 2].map((i) => pos[b + i] - pos[a + i]);
    const v = [0, 1, 2].map((i) => pos[c + i] - pos[a + i]);
    // Half the length of the cross product of two sides is the triangle's area.
    sum += Math.hypot(u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]) / 2;
  }
  return sum;
}

/// The distance from a point to the triangles' surface, by sampling each of them.
function nearest(mesh: Mesh, p: Vec3): number {
  const { pos, idx } = mesh;
  let best = Infinity;
  for (let k = 0; k < idx.length; k += 3) {
    for (let i = 0; i <= 12; i++) {
      for (let j = 0; i + j <= 12; j++) {
        // The three weights add up to 1, so each sample lies on the triangle, its edges and
        // corners included. The result can therefore be larger than the true distance but,
        // rounding aside, not smaller.
        const w = [i / 12, j / 12, (12 - i - j) / 12];
        const q = [0, 1, 2].map((c) => w.reduce((sum, f, n) => sum + f * pos[idx[k + n] * 3 + c], 0));
        best = Math.min(best, Math.hypot(q[0] - p[0], q[1] - p[1], q[2] - p[2]));
      }
    }
  }
  return best;
}
