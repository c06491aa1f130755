/*
 * Builds boxes and a strip of squares with chosen faces reversed, then checks the volume and
 * normals `outward` leaves.
 */
import { expect, it } from 'vitest';
import { boxMesh, Mesh } from '../mesh';
import { outward } from './outward';

/// A box of 1 × 2 × 3 with some of its six faces looking inward.
function box(inward: (face: number) => boolean): Mesh {
  const { pos, idx } = boxMesh([5, 5, 5], [6, 7, 8]);
  const mesh = new Mesh();
  for (let k = 0; k < idx.length; k += 3) {
    const ring = [0, 1, 2].map((i) => [...pos.slice(idx[k + i] * 3, idx[k + i] * 3 + 3)]);
    // Six indices make one face, so both its triangles turn together.
    mesh.polygon([inward(Math.floor(k / 6)) ? ring.reverse() : ring]);
  }
  return mesh;
}

// With two opposite faces turned the normals still cancel; only the volumes per axis, one -6
// against two of 6, show the fault.
it.each([
  ['a sound solid', () => false],
  ['a solid inside out', () => true],
  ['one face turned', (face: number) => face === 0],
  ['two opposite faces turned', (face: number) => face < 2],
  ['most faces turned', (face: number) => face > 0],
])('turns outward, normals too: %s', (_, inward) => {
  const mesh = outward(box(inward));
  expect(mesh.volume).toBeCloseTo(6, 9);
  const { pos, nrm } = mesh;
  for (let k = 0; k < pos.length; k += 3) {
    // Measured from the box's centre, (5.5, 6, 6.5), an outward normal gives a positive product.
    expect((pos[k] - 5.5) * nrm[k] + (pos[k + 1] - 6) * nrm[k + 1] + (pos[k + 2] - 6.5) * nrm[k + 2]).toBeGreaterThan(0);
  }
});

it('leaves an open surface facing as most of it does', () => {
  const sheet = new Mesh();
  for (let i = 0; i < 5; i++) {
    const ring = [[i, 0, 0], [i + 1, 0, 0], [i + 1, 1, 0], [i, 1, 0]];
    sheet.polygon([i === 2 ? ring.reverse() : ring]);
  }
  outward(sheet);
  // Area decides, four squares to one; 5 squares of 4 corners give 20 normals.
  expect([...sheet.nrm].filter((_, k) => k % 3 === 2)).toEqual(new Array(20).fill(1));
});
