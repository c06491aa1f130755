import { expect, test } from 'vitest';
import { buildLegend } from './legend';

test('a legend numbers each key once, classifications first, in the order in which people count', () => {
  const offers = [
    { kind: 'layer', key: 'A-WALL', count: 3 },
    { kind: 'classification', key: 'DIN 10', code: '10', text: 'Roofs', count: 2.4 },
    { kind: 'classification', key: 'DIN 2', code: '2', text: 'Walls' },
    { kind: 'classification', key: 'din 2', text: 'Twice' },
    { kind: 'classification', key: ' ' },
  ];
  const notes = new Map([['10', 'Pitched roofs'], ['a-wall', 'Walls drawn']]);
  expect(buildLegend(offers, { notes })).toEqual([
    { n: 1, kind: 'classification', key: 'DIN 2', text: 'Walls', count: 0 },
    { n: 2, kind: 'classification', key: 'DIN 10', text: 'Pitched roofs', count: 2 },
    { n: 3, kind: 'layer', key: 'A-WALL', text: 'Walls drawn', count: 3 },
  ]);
  expect(buildLegend(offers, { skip: (kind) => kind === 'layer', max: 1 })).toHaveLength(1);
});
