/*
 * Checks the matrix helpers and the mesh by outcomes that can be worked out by hand: round trips,
 * right angles, volumes and counts. The mesh cases share one 1 × 2 × 3 box, so they change only
 * copies of it or append it to another mesh. Signed volume shows which way the triangles face, and
 * a separate comparison holds the stored normals to them.
 */
import { describe, expect, it } from 'vitest';
import { apply, frame, invert, I4, mul, norm, perp, rotation, scaling, translation, dot, len } from './math';
import { boxMesh, Mesh } from './mesh';

describe('matrices', () => {
  it('invert what they do, in any unit', () => {
    const m = mul(translation(5e6, -3, 2), mul(rotation(norm([1, 2, 3]), 0.7), scaling(1e-6, 2e-6, 3e-6)));
    // Multiplying the matrices first lets the 5e6 shift cancel; a point sent through `m` alone
    // would be rounded by up to about 5e-10 there, which the inverse scale of 1e6 magnifies.
    const back = apply(mul(invert(m)!, m), 7, 8, 9);
    expect(back[0]).toBeCloseTo(7, 3);
    expect(back[2]).toBeCloseTo(9, 3);
    expect(invert(scaling(1, 1, 0))).toBeUndefined();
    // No axis is zero here, but the first two are parallel, so the determinant is 0.
    expect(invert(frame([0, 0, 0], [1, 1, 0], [2, 2, 0], [0, 0, 1]))).toBeUndefined();
  });

  it('turn counter-clockwise seen from the tip of the axis', () => {
    const [x, y] = apply(rotation([0, 0, 1], Math.PI / 2), 1, 0, 0);
    expect([x, y].map((v) => Math.round(v * 1e9) / 1e9)).toEqual([0, 1]);
  });

  it('find a perpendicular for every direction', () => {
    for (const v of [[1, 0, 0], [0, -1, 0], [0, 0, 5], [1, 1, 1], [1e-9, 0, 1]]) {
      expect(dot(perp(v), v)).toBeCloseTo(0, 12);
      expect(len(perp(v))).toBeCloseTo(1, 12);
    }
    expect(norm([0, 0, 0])).toEqual([0, 0, 0]);
  });
});

describe('Mesh', () => {
  const box = boxMesh([0, 0, 0], [1, 2, 3]);

  it('measures a solid far from the origin', () => {
    expect(box.volume).toBeCloseTo(6, 12);
    // `transform` and `flip` work in place, hence the copies.
    expect(box.copy().transform(translation(5e9, 5e9, 0)).volume).toBeCloseTo(6, 4);
    expect(box.copy().flip().volume).toBeCloseTo(-6, 12);
    expect(new Mesh().bounds).toBeUndefined();
  });

  it.each([
    ['mirrored', scaling(-1, 1, 1), 6],
    ['stretched', scaling(1, 5, 1), 30],
    ['mirrored and stretched', scaling(2, -3, 1), 36],
  ])('faces outward when %s, triangles and normals alike', (_name, m, volume) => {
    // The unit box already there must stay as it is: were its triangles turned over too, it would
    // count as -1 instead of 1.
    const mesh = new Mesh().append(boxMesh([9, 9, 9], [10, 10, 10])).append(box, m);
    expect(mesh.volume).toBeCloseTo(1 + volume, 9);
    const { pos, nrm, idx } = mesh;
    for (let k = 0; k < idx.length; k += 3) {
      const at = (v: number, from: ArrayLike<number>): number[] => [from[v * 3], from[v * 3 + 1], from[v * 3 + 2]];
      const [a, b, c] = [0, 1, 2].map((j) => at(idx[k + j], pos));
      const u = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
      const v = [c[0] - a[0], c[1] - a[1], c[2] - a[2]];
      const side = norm([u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]]);
      expect(dot(side, at(idx[k], nrm))).toBeCloseTo(1, 5);
    }
  });

  it('welds what lies together, wherever it stands', () => {
    const near = box.welded(1e-6);
    expect([near.pos.length / 3, near.idx.length / 3]).toEqual([8, 12]);
    const far = box.copy().transform(translation(5e9, 1e9, -4e9)).welded(1e-6);
    expect([far.pos.length / 3, far.idx.length / 3]).toEqual([8, 12]);
    // across the border between two cells, and a triangle that loses a corner
    const mesh = new Mesh();
    // The first two points lie about 2.6e-7 apart, within the tolerance, so triangle 0, 1, 2
    // collapses and only 1, 2, 3 remains.
    for (const x of [0.3999999, 0.4000001, 0.7, 0.9]) mesh.put(x, x * x, 0, 0, 0, 1);
    mesh.triangle(0, 1, 2);
    mesh.triangle(1, 2, 3);
    expect(mesh.welded(1e-6).idx).toHaveLength(3);
    expect(I4).toHaveLength(16);
  });

  it('leaves as 32-bit positions and normals', () => {
    const { vertices, indices } = box.interleaved();
    expect(vertices).toHaveLength(24 * 6);
    expect(indices).toEqual(new Uint32Array(box.idx));
    // The first face is the bottom one, starting at the minimum corner and facing down.
    expect(Array.from(vertices.subarray(0, 6))).toEqual([0, 0, 0, 0, 0, -1]);
  });
});
