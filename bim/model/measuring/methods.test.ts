/*
 * Checks how a method of measuring decides which openings, junctions and reveals count, and how it
 * is stored in a model. Raw records are cleaned into a method, methodRule turns that into a rule
 * for one quantity, and the area functions apply the rule. Most areas are in square millimetres,
 * hence the `m2: 1e6` handed to methodRule. The last test takes a method through the editor, the
 * model and back by undo.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { savedText } from '../../write/sample-model';
import { builtinMethods, cleanMethod, deducts, DEFAULT_METHOD, methodRule, openingsMethod, outlineArea, readMethodFile, revealsOf } from './methods';
import { setMethod } from '../../quantities/set-method';
import { measureCtx, readMethodSetting } from './setting';

const own = openingsMethod({ id: 'office', name: 'Office', minArea: 0.5, clause: '3.1' });
/**
 * Puts the values into the text, so a test can look for a method's name in a translated line.
 */
const t = (key: string, values?: Record<string, unknown>) => `${key} ${JSON.stringify(values ?? {})}`;

test('openings stay in up to the size that a method states', () => {
  const rule = methodRule(own, 'wall.side', { m2: 1e6 });
  // The limit is 0.5 × 1e6 = 500,000, and an opening of exactly that size stays in.
  expect([400_000, 500_000, 500_001].map((area) => deducts(area, rule))).toEqual([false, false, true]);
  expect(outlineArea(12_500_000, [1_000_000, 40_000], rule)).toEqual({ gross: 12_500_000, deducted: 1_000_000, net: 11_500_000 });
  // Without a rule all holes come off, the small one of 40,000 too.
  expect(outlineArea(12_500_000, [1_000_000, 40_000]).net).toBe(11_460_000);
  const feet = openingsMethod({ id: 'ft', name: 'Feet', minArea: 10, unit: 'ft2', clause: 'a' });
  // 10 ft² × 0.09290304 × 1e6.
  expect(methodRule(feet, 'finish.ceiling', { m2: 1e6 }).minArea).toBeCloseTo(929_030.4);
});

test('clauses that are not stated, or can not be followed, change nothing and are named', () => {
  const { method } = cleanMethod({
    id: 'a', name: 'A',
    quantities: { 'finish.wall': { openings: { state: 'not-confirmed', clause: '', minArea: 3 }, junctions: { state: 'stated', clause: '2', mode: 'outer' } }, 'wall.side': { junctions: { state: 'stated', clause: '2', mode: 'clear' } } },
  });
  // The 3 of an unconfirmed clause is never read, so the limit is 0. "outer" is no known mode: it
  // is measured as "centre" and named in `unheld`.
  expect(methodRule(method!, 'finish.wall')).toMatchObject({ minArea: 0, junction: 'centre', fallback: ['openings'], unheld: ['junctions'] });
  expect(methodRule(method!, 'wall.side')).toMatchObject({ junction: 'clear', unheld: [] });
});

test('reveals are measured as areas, or as lengths where they are narrow', () => {
  const reveals = { state: 'stated', clause: '5', measured: true, linearUpTo: 150 };
  const { method } = cleanMethod({ id: 'a', name: 'A', quantities: { 'finish.wall': { reveals, openings: { state: 'stated', clause: '5', minArea: 0.5 } } } });
  const rule = methodRule(method!, 'finish.wall', { m2: 1e6 });
  const of = (depth: number, window: boolean, width = 900) => revealsOf([{ width, height: 2100, depth, window }], rule);
  // A door has two sides and a head, 2 × 2100 + 900 = 5100; a window adds its sill for 6000. At
  // 200 deep the door gives 5100 × 200. The window 200 wide has 420,000, stays in, and so has no
  // reveals.
  expect([of(100, false), of(100, true), of(200, false), of(200, true, 200)]).toEqual([{ area: 0, length: 5100, n: 1 }, { area: 0, length: 6000, n: 1 }, { area: 1_020_000, length: 0, n: 1 }, { area: 0, length: 0, n: 0 }]);
  expect(revealsOf([{ width: 900, height: 2100, depth: 200, window: true }], methodRule(own, 'finish.wall')).n).toBe(0);
});

// An error is the path of the field at fault. The size is checked before parsing, so the blank
// file says "size" and not "json".
test.each([
  ['{', 'json'], ['[]', 'method'], ['{"id":"x y","name":"A"}', 'id'], [JSON.stringify({ ...own, id: DEFAULT_METHOD }), 'id.taken'], [' '.repeat(300_000), 'size'],
  [JSON.stringify({ id: 'a', name: 'A', quantities: { 'wall.side': { openings: { state: 'stated', minArea: 1 } } } }), 'quantities.wall.side.openings.clause'],
  [JSON.stringify({ id: 'a', name: 'A', masonry: { waste: { state: 'maybe' } } }), 'masonry.waste.state'],
])('the method file %.40s is refused', (file, error) => expect(readMethodFile(file)).toEqual({ method: null, errors: [error] }));

test('the method is kept in the model, and undone without a trace', async () => {
  const { editor, w } = await openBuilding([0]);
  const before = savedText(w());
  const choose = (method = own) => editor.modelChange(setMethod(method), { label: 'Method' });
  // Choosing the default where nothing is stored must leave the saved text as it was.
  choose(builtinMethods()[0]);
  expect(savedText(w())).toBe(before);
  choose();
  const { method, own: kept, missing } = readMethodSetting(w());
  expect([method, kept, missing]).toEqual([own, own, false]);
  const measure = measureCtx(null, method, t)!;
  expect(measure.line).toContain('Office');
  // The opening of 400,000 is under the limit and stays in, so just 1,000,000 comes off.
  expect(measure.net(5_000_000, [400_000, 1_000_000])).toBe(4_000_000);
  choose(builtinMethods()[0]);
  expect(measureCtx(null, readMethodSetting(w()).method, t)).toBeNull();
  // Runs until undo reports that nothing is left to take back.
  while (editor.undo());
  expect(savedText(w())).toBe(before);
});
