/*
 * Places one unit box 300 times and checks that chunksOf cuts the list into pieces, keeps winding
 * and normals in agreement for mirrored boxes, and hands back the same piece objects where nothing
 * changed.
 */
import { expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { pushPull } from '../geometry/surface';
import { cross, dot, scaling, sub, translation, type Vec3 } from '../geometry/vec';
import { Model } from '../model/model';
import { chunksOf, type Part } from './chunks';

test('shapes are drawn together, facing out also when mirrored, and only what changed is made anew', () => {
  const model = new Model();
  const box = model.newDef('group');
  addPolygon(box, [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]], [0, 0, 1]);
  pushPull(box, [...box.faces.keys()][0], 1);
  const parts = Array.from({ length: 300 }, (_, i): Part => ({ def: box, rev: box.rev, m: i % 2 ? translation([i * 2, 0, 0]) : scaling([-1, 2, 1]), plain: '#ffffff' }));
  const chunks = chunksOf(parts, []);
  expect(chunks.map(({ parts: own }) => own.length)).toEqual([64, 64, 64, 64, 44]);
  const [p, n] = ['position', 'normal'].map((name) => chunks[0].faces!.getAttribute(name));
  const of = (from: typeof p, i: number): Vec3 => [from.getX(i), from.getY(i), from.getZ(i)];
  for (let i = 0; i < p.count; i += 3) {
    const [a, b, c] = [0, 1, 2].map((k) => of(p, i + k));
    // The cross product follows the order of the corners, so it would point against the normal if
    // a mirrored box kept its order.
    expect(dot(cross(sub(b, a), sub(c, a)), of(n, i))).toBeGreaterThan(0.5);
  }
  const moved = parts.with(200, { ...parts[200], m: translation([0, 9, 0]) });
  const next = chunksOf(moved, chunks);
  // Shape 200 lies in the fourth piece, which holds 192 to 255.
  expect(next.map((chunk, i) => chunk === chunks[i])).toEqual([true, true, true, false, true]);
});
