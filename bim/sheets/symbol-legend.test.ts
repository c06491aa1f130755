/// A sheet explains the symbols of its own plans, each once.

import { expect, test } from 'vitest';
import { placePlanSymbol } from '../annotation/symbols/plan-symbols';
import { openBuilding } from '../building/sample-building';
import { guid } from '../write/sample-model';
import { legendSymbols, symbolLegend } from './symbol-legend';

// Places two toilets on one level and a basin on another, then builds the legend for different
// sets of levels. The texts of the items show which symbols are named and in which order, and the
// line ends show how wide the picture is.
test('the legend names each symbol of the levels that a sheet shows, at most as large as on a plan', async () => {
  const house = await openBuilding([0, 3000]);
  const place = (level: string, key: string, name: string, x: number) => house.editor.modelChange(placePlanSymbol({ level: guid(level), set: 'plumbing', key, name, tag: '', at: [x, 0], angle: 1, spot: null }));
  place('level0', 'wc', 'Toilet', 0);
  // The same symbol again on the same level, which must not add a second row.
  place('level0', 'wc', 'Toilet', 2000);
  place('level1', 'basin', 'Basin', 0);
  const all = legendSymbols(house.w(), 'mm');
  const words = (...levels: string[]) => symbolLegend(all, new Set(levels.map(guid)))?.items.flatMap((item) => (item.t === 'text' ? item.s : []));
  expect(words('level0')).toEqual(['Symbols', 'Toilet']);
  // Basin comes first although it was placed last: rows are sorted by name.
  expect(words('level0', 'level1')).toEqual(['Symbols', 'Basin', 'Toilet']);
  expect(words()).toBeUndefined();
  const xs = symbolLegend(all, new Set([guid('level0')]))!.items.flatMap((item) => (item.t === 'line' ? item.pts.map(([x]) => x) : []));
  // Pictures keep within their column, 12 mm wide.
  expect([Math.min(...xs) >= 0, Math.max(...xs) <= 12]).toEqual([true, true]);
});
