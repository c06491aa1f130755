/*
 * Checks the parametric blocks from their trigonometry up to the finished drawing. One sample
 * block is shared by the tests of values, states, tables, grips and drawing, which work out its
 * values first and pass them on, as the functions expect. The remaining tests check how single
 * values are fitted to their limits and how aligned text is split into placed lines. The expected
 * numbers can be worked out by hand from the inputs.
 */
import { expect, test } from 'vitest';
import { alignedToPlan, atan2, blockDrawing, dynamicFields, dynamicStates, dynamicValues, dynUses, fitValue, gripList, gripValue, sinCos, sinCosDeg, tableChoice, tableRow, valueSetProblem, type DynamicBlock } from './index';

test('angles come out as they must, quarter turns exactly', () => {
  expect([90, 180, -90, 270, 0].map(sinCosDeg)).toEqual([[1, 0], [0, -1], [-1, 0], [-1, 0], [0, 1]]);
  expect([atan2(-0, -1), atan2(0, -1), atan2(3, 0), atan2(NaN, 1)]).toEqual([-Math.PI, Math.PI, Math.PI / 2, NaN]);
  expect([sinCos(2e5), sinCosDeg(NaN)]).toEqual([[NaN, NaN], [NaN, NaN]]);
  // An absolute bound of 2^-52, the spacing of doubles just above 1.
  const last = (a: number, b: number) => Math.abs(a - b) <= 2 ** -52;
  for (let x = -50; x < 50; x += 0.0371) {
    const [s, c] = sinCos(x);
    expect(last(s, Math.sin(x)) && last(c, Math.cos(x)), `${x}`).toBe(true);
    expect(Math.abs(atan2(x, 1.7) - Math.atan2(x, 1.7)) + Math.abs(atan2(x, -0.3) - Math.atan2(x, -0.3))).toBeLessThan(1e-15);
  }
});

/**
 * Length stands before the parameters it reads, and Loop and Pool read each other, so neither gets
 * a value. The second grip sits at Pool and therefore drops out of the grip list.
 */
const block: DynamicBlock = {
  params: [{ name: 'Length', expr: 'Bays * Width', kind: 'length' }, { name: 'Bays', expr: 3, kind: 'count', min: 1 }, { name: 'Width', expr: 2500, min: 2000, step: 50 }, { name: 'Loop', expr: 'Pool' }, { name: 'Pool', expr: 'Loop' }],
  vis: [{ name: 'End', states: [{ name: 'Open' }, { name: 'Closed' }], def: 'Open' }, { name: 'Many', expr: 'Bays', states: [{ name: 'One' }, { name: 'Two' }, { name: 'More' }], def: 'One' }],
  tables: [{ name: 'Size', cols: ['Width'], rows: [{ name: 'Usual', vals: [2500] }, { name: 'Wide', vals: ['Width + 1000'] }] }],
  grips: [{ t: 'linear', param: 'Bays', x: 'Length', y: 0, m: '1 / Width' }, { t: 'linear', param: 'Width', x: 'Pool', y: 0 }],
  acts: [{ t: 'line', f: { x1: 0, y1: 0, x2: 0, y2: 5000 }, n: 'Bays + 1', dx: 'Width' }, { t: 'line', f: { x1: 0, y1: 5000, x2: 'Length', y2: 5000 }, state: ['End', 'Closed'] }, { t: 'text', f: { x: 'Width / 2', y: 100 }, text: 'P{i} of {Bays}', n: 1 }],
};

test('values follow each other, whatever their order, and rings are told', () => {
  // 'Nothing' names no parameter, so this override is refused and Width keeps its default of 2500.
  const { values, errors } = dynamicValues(block, { Bays: 2, Width: 'Nothing * 2' });
  expect([Object.fromEntries(values), errors]).toEqual([{ Bays: 2, Width: 2500, Length: 5000 }, ['Loop', 'Pool']]);
  expect(dynamicStates(block, values, { End: 'Closed' })).toEqual({ End: 'Closed', Many: 'Two' });
  // 2.5 is no whole position in the list of states, so Many falls back to its default.
  expect(dynamicStates(block, new Map([['Bays', 2.5]]))).toEqual({ End: 'Open', Many: 'One' });
  expect([tableChoice(block, 'Size', 'Wide'), tableRow(block.tables![0], values)?.name]).toEqual([{ Width: 3500 }, 'Usual']);
  expect(dynamicFields(block).slice(0, 4)).toMatchObject([{ kind: 'table', value: 'Usual' }, { kind: 'state', name: 'End' }, { name: 'Length', worked: true, value: 7500 }, { name: 'Bays', type: 'count', worked: false }]);
  // The formulas of the parameters themselves are not counted: Length reads Bays and Width, yet
  // adds nothing to their 3 and 6.
  expect([...dynUses(block)].filter(([name]) => name !== 'i')).toEqual([['Bays', 3], ['Width', 6], ['Length', 2], ['Pool', 1]]);
});

test('a drag adds bays, and the drawing follows', () => {
  const { values } = dynamicValues(block);
  const [grip, ...none] = gripList(block, values);
  expect([grip, none]).toMatchObject([{ param: 'Bays', x: 7500, drag: true }, []]);
  // The drag covers 5100 along x, and 5100 / 2500 = 2.04 bays. 3 + 2.04 is rounded to 5 because
  // Bays is a count; the 900 across the grip's direction has no effect.
  expect(gripValue(block, values, grip, [12_600, 900])).toBe(5);
  const { lines, texts } = blockDrawing(block, values, { End: 'Open' });
  expect([lines.length, lines[3][0], texts]).toEqual([4, [7500, 0], [{ x: 1250, y: 100, text: 'P1 of 3' }]]);
  expect(blockDrawing(block, values, { End: 'Closed' }).lines).toHaveLength(5);
});

// Columns are the rule set, the value, the fitted value and the broken rule. 700 lies equally far
// from 600 and 800, and the earlier entry wins; the min of 900 is ignored beside a list.
test.each<[Parameters<typeof fitValue>[0], number, number, string | null]>([
  [{ min: 100, step: 50 }, 1234, 1250, 'step'],
  [{ min: 100, step: 50, max: 1220 }, 1234, 1200, 'max'],
  [{ list: [600, 800, 1000], min: 900 }, 700, 600, 'list'],
  [{ min: 100 }, 100 - 1e-9, 100, null],
  [{ kind: 'count' }, -2, 0, null],
])('%j takes %d as %d', (param, value, fitted, problem) => {
  expect([fitValue(param, value), valueSetProblem(param, value)]).toEqual([fitted, problem]);
});

test('an aligned text becomes single lines on their baselines', () => {
  const text = { x: 10, y: 20, h: 100, value: 'one two\n\nthree' };
  const at = (align: object, rot = 0) => alignedToPlan({ ...text, rot, align }, (line) => line.length * 50).map(({ x, y, value }) => [Math.round(x), Math.round(y), value]);
  expect(at({ va: 'bottom', ls: 1.2 })).toEqual([[10, 420, 'one two'], [10, 20, 'three']]);
  // The width of 100 was meant for letters 50 high, so at 100 it becomes 200. 'one two' measures
  // 350 and breaks; the empty line gives no output but still takes up a row, hence 500 down to
  // 'three'.
  expect(at({ ww: 100, h0: 50, ha: 'right' })).toEqual([[-140, 20, 'one'], [-140, -147, 'two'], [-240, -480, 'three']]);
  expect(at({ ha: 'center' }, 90)[0]).toEqual([10, -155, 'one two']);
});
