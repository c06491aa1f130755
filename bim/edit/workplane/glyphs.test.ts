/*
 * Reads the Inter fonts from the installed package and checks the polygons that `textPolygons`
 * makes of them: size, holes, advance and the list of missing characters.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { parse } from 'opentype.js';
import { expect, test } from 'vitest';
import { boxOf } from '../../../base/plane';
import { textPolygons } from './glyphs';

const require = createRequire(import.meta.url);
const font = (name: string) => {
  // Node may hand out a small buffer as a view into a shared pool, so only the bytes of this file
  // are cut out.
  const { buffer, byteOffset, length } = readFileSync(require.resolve(`@fontsource/inter/files/inter-${name}-400-normal.woff`));
  return parse(buffer.slice(byteOffset, byteOffset + length));
};

test('letters are as high as asked, keep their holes, and name what no font has', () => {
  const latin = font('latin');
  const { polys, width, missing } = textPolygons(latin, 'HB i', { height: 100 });
  // The space adds no polygon, so what follows H and B are the stem and the dot of the i.
  const [h, b, ...i] = polys;
  expect([h.holes.length, b.holes.length, i.length, missing]).toEqual([0, 2, 2, []]);
  const { x0, y0, y1 } = boxOf(h.poly);
  expect([Math.round(y0), Math.round(y1), x0 > 0, width > boxOf(i[0].poly).x1]).toEqual([0, 100, true, true]);
  expect(textPolygons(latin, 'ł漢漢', { height: 10 }).missing).toEqual(['ł', '漢']);
  expect(textPolygons([latin, font('latin-ext')], 'ł', { height: 10 }).missing).toEqual([]);
});
