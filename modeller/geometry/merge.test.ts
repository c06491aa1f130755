/*
 * Checks on small boxes how one definition is copied into another, and how all but a selected face
 * gets hidden. Each use builds a new box of 2 by 2 by 1, so no copy shares state with its source.
 */
import { expect, test } from 'vitest';
import { Def } from './def';
import { copyInto } from './merge';
import { addPolygon } from './regions';
import { isolateSel } from './selection';
import { pushPull, solidInfo } from './surface';
import { scaling, translation } from './vec';

function box(): Def {
  const def = new Def('root');
  addPolygon(def, [[0, 0, 0], [2, 0, 0], [2, 2, 0], [0, 2, 0]], [0, 0, 1]);
  pushPull(def, [...def.faces.keys()][0], 1);
  return def;
}

test('what arrives beside all else is laid down as it is, also mirrored; what touches is joined', () => {
  const target = box();
  copyInto(target, box(), translation([5, 0, 0]), '#aa0000');
  // Two separate boxes of volume 2 * 2 * 1 = 4 give 8, with 6 faces and 12 edges each.
  expect(solidInfo(target)).toMatchObject({ closed: true, volume: expect.closeTo(8, 9), faces: 12, edges: 24 });
  copyInto(target, box(), scaling([-1, 1, 1], [-2, 0, 0]));
  expect(solidInfo(target)).toMatchObject({ closed: true, volume: expect.closeTo(12, 9) });
  // upon the first: they share a side's border
  copyInto(target, box(), translation([0, 0, 1]));
  // Three separate boxes have 36 edges. The fourth brings 12, of which 4 coincide with the top
  // border of the first, so 8 are new.
  expect(solidInfo(target).edges).toBe(36 + 8);
  expect(new Set([...target.faces.values()].map(({ color }) => color))).toEqual(new Set([undefined, '#aa0000']));
});

test('everything but a face and its border is hidden, once', () => {
  const def = box();
  const [id] = def.faces.keys();
  // A box has 12 edges and 6 faces. One face and its 4 edges stay, so 8 + 5 = 13 get hidden, and a
  // second call finds nothing left.
  expect([1, 2].map(() => isolateSel(def, [{ t: 'f', id }]))).toEqual([13, 0]);
  expect([...def.edges.values()].filter(({ hidden }) => !hidden)).toHaveLength(4);
});
