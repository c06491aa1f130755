/*
 * Cuts small shapes with level planes and checks what capOf gives: triangles for a solid, with its
 * hole left out, and only segments for an open sheet.
 */
import { expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { pushPull } from '../geometry/surface';
import { IDENT, type Vec3 } from '../geometry/vec';
import { Model } from '../model/model';
import { capOf } from './caps';

/**
 * Nine numbers make a triangle. Only x and y are read, which is enough for level cuts, and the
 * sign is dropped so that winding plays no part.
 */
const area = (fill: readonly number[]): number => {
  let sum = 0;
  for (let i = 0; i < fill.length; i += 9) sum += Math.abs((fill[i + 3] - fill[i]) * (fill[i + 7] - fill[i + 1]) - (fill[i + 6] - fill[i]) * (fill[i + 4] - fill[i + 1])) / 2;
  return sum;
};
const square = (x: number, size: number): Vec3[] => [[x, x, 0], [x + size, x, 0], [x + size, x + size, 0], [x, x + size, 0]];

test('a cut through a solid is filled but for its holes, and a surface is only a line', () => {
  const { root } = new Model();
  addPolygon(root, square(0, 4), [0, 0, 1]);
  addPolygon(root, square(1, 2), [0, 0, 1]);
  const ring = [...root.faces].find(([, { loops }]) => loops.length === 2)!;
  pushPull(root, ring[0], 2);
  // Deletes the inner square, whose corners have x 1 or 3, so that no face spans the hole.
  for (const [id, { loops }] of root.faces) if (loops.length === 1 && loops[0].every((v) => root.verts.get(v)![2] === 0 && root.verts.get(v)![0] > 0.5 && root.verts.get(v)![0] < 3.5)) root.faces.delete(id);
  const cut = capOf({ def: root, m: IDENT }, { p: [0, 0, 1], n: [0, 0, 1] }, 0);
  // The outline's 16 less the hole's 4 is 12; four sides each make at least eight segments of six
  // numbers.
  expect([area(cut.fill), cut.lines.length >= 8 * 6]).toEqual([12, true]);
  expect(capOf({ def: root, m: IDENT }, { p: [0, 0, 3], n: [0, 0, 1] }, 0)).toEqual({ fill: [], lines: [] });

  const sheet = new Model().root;
  addPolygon(sheet, [[0, 0, 0], [2, 0, 0], [2, 0, 2], [0, 0, 2]]);
  const line = capOf({ def: sheet, m: IDENT }, { p: [0, 0, 1], n: [0, 0, 1] }, 0);
  expect([line.fill.length, line.lines.length > 0]).toEqual([0, true]);
});
