/*
 * Follows statecharts from source text through running them to the C text made from them. One
 * shared scope holds two whole variables, a real one and a truth value; the helper `actions` reads
 * source against it and returns either the list or the error, so it serves the tables of results
 * as well as that of refusals. The later tests share the chart `door`, whose output `log` gathers
 * digits as actions run, and run it, read it from JSON, break it on purpose and ask for C.
 */
import { expect, test } from 'vitest';
import { cExpr, emptyChart, fromJSON, generateChartC, parseActions, runActions, runChart, type Action, type Chart, type Vars, type VarType } from '../index';

const scope = new Map<string, VarType>([['x', 'int'], ['y', 'int'], ['r', 'real'], ['b', 'bool']]);
const actions = (src: string, assignable?: Set<string>) => {
  const read = parseActions(src, scope, assignable);
  return read.ok ? read.list : read.error;
};

// `runActions` changes the record it is given, so `vars` is both input and result. For `x *= x`,
// 65537 squared is 4295098369, and 2^32 less is 131073. Reals are cut towards zero: -3.5 leaves -3
// in x, from which y gets -2.
test.each<[string, Vars, Vars]>([
  ['x += 1', { x: 2147483647 }, { x: -2147483648 }],
  ['x = x + 1', { x: 2147483647 }, { x: -2147483648 }],
  ['x /= 0', { x: 5 }, { x: 0 }],
  ['x = x % 0', { x: 5 }, { x: 0 }],
  ['x /= 2', { x: -7 }, { x: -3 }],
  ['x /= -1', { x: -2147483648 }, { x: -2147483648 }],
  ['x = x / -1', { x: -2147483648 }, { x: -2147483648 }],
  ['x *= x', { x: 65537 }, { x: 131073 }],
  ['r /= 0', { r: 1 }, { r: Infinity }],
  ['x = r * 2; y = x + 1; b = y', { r: -1.75, x: 0, y: 0, b: false }, { r: -1.75, x: -3, y: -2, b: true }],
  ['x = r; b = b && r', { r: 1e30, x: 0, b: true }, { r: 1e30, x: 2147483647, b: true }],
  ['x = 2 + 3 * 4 > 13 ? max(x, -x) : 0', { x: -9 }, { x: 9 }],
])('%s', (src, vars, after) => {
  runActions(actions(src) as Action[], vars, scope);
  expect(vars).toEqual(after);
});

// The scope is asked before the assignable names, so `z = 1` is unknown rather than readonly. The
// 5000 brackets already fail at the limit of 1000 tokens, before the parser descends.
test.each([
  ['x++', 'action'],
  ['3 = x', 'action'],
  ['x == 3', 'action'],
  ['z = 1', 'unknown'],
  ['x = z', 'unknown'],
  ['y = 1', 'readonly'],
  ['x = x % 2.5', 'modreal'],
  ['x = (1', 'expected'],
  ['x = 1 2', 'unexpected'],
  ['x = 10µ', 'unexpected'],
  ['x = max(1)', 'arguments'],
  [`x = ${'('.repeat(5000)}`, 'deep'],
])('%.20s is refused', (src, code) => {
  expect(actions(src, new Set(['x']))).toMatchObject({ code });
});

test.each([
  ['7 / 2', '(2 != 0 ? (7 / 2) : 0)'],
  ['x % y', '(Y != 0 ? (X % Y) : 0)'],
  ['r / 2', '(R / 2)'],
  ['3000000000', '3000000000LL'],
  ['abs(x) + abs(r)', '((X < 0 ? (-X) : X) + fabs(R))'],
  ['!b ? 0.5 : min(x, 1)', '((!B) ? 0.5 : (X < 1 ? X : 1))'],
])('%s in C', (text, c) => {
  const [{ ast }] = actions(`r = ${text}`) as Action[];
  expect(cExpr(ast, scope, { v: (name) => name.toUpperCase() })).toBe(c);
});

test('a written negative number has brackets', () => {
  expect(cExpr({ t: 'num', v: -5, real: false }, scope, { v: String })).toBe('(-5)');
});

/**
 * The digits in `log` tell which action ran: 1 enters shut, 2 enters ajar, 3 stays in ajar, 4
 * leaves ajar, 9 leaves on.
 */
const door: Chart = {
  ...emptyChart('door'),
  vars: [{ name: 'speed', type: 'real', kind: 'input' }, { name: 'log', type: 'int', kind: 'output' }],
  events: ['open', 'close', 'fail'],
  states: [
    { name: 'on', initial: true, exit: 'log = log * 10 + 9' },
    { name: 'shut', parent: 'on', initial: true, entry: 'log = log * 10 + 1' },
    { name: 'ajar', parent: 'on', entry: 'log = log * 10 + 2', during: 'log = log * 10 + 3', exit: 'log = log * 10 + 4' },
    { name: 'off' },
  ],
  transitions: [
    { from: 'on', to: 'off', event: 'fail' },
    { from: 'shut', to: 'ajar', event: 'open', guard: 'speed < 1', action: 'log = 5' },
    { from: 'ajar', to: 'ajar', event: 'close', guard: 'speed > 0' },
    { from: 'ajar', to: 'on', event: 'close' },
  ],
};

test('a chart leaves, acts and enters in order; inner states go first', () => {
  // A missing input counts as 0, so the second `open` passes `speed < 1`. The second `close` fails
  // `speed > 0` and takes the way to on, which leaves ajar and on and enters shut: 52342 becomes
  // 52342491.
  const run = runChart(door, [{ event: 'open', speed: 2 }, { event: 'open' }, {}, { event: 'close', speed: 1 }, { event: 'close' }, { event: 'fail' }, { event: 'open' }]);
  expect(run.steps.map(({ state, vars }) => `${state} ${vars.log}`)).toEqual(['shut 1', 'ajar 52', 'ajar 523', 'ajar 52342', 'shut 52342491', 'off 523424919', 'off 523424919']);
  expect(run.rows[1]).toEqual([1, 52]);
});

test('charts are read from JSON and checked', () => {
  expect([fromJSON('{').problems[0].code, fromJSON({ format: 'x' }).problems[0].code, fromJSON(null).ok]).toEqual(['json', 'format', false]);
  const { transitions: _, ...rest } = door;
  expect(fromJSON(JSON.stringify(rest))).toMatchObject({ ok: true, chart: { name: 'door', transitions: [] }, problems: [] });
  const broken: Chart = {
    ...door,
    vars: [...door.vars, { name: 'int', type: 'int' }, { name: 'x;}', type: 'int' }, { name: 'log', type: 'int' }, { name: 'odd', type: 'text' as 'int' }],
    states: [...door.states, { name: 'lost', parent: 'lost' }, { name: 'late', entry: 'speed = 1' }],
    transitions: [{ from: 'on', to: 'gone', event: 'knock', guard: '1 +' }],
  };
  // Problems come in the order of the checks. `lost` appears twice: it is its own parent, and so
  // also holds a state without an initial one.
  expect(fromJSON(broken).problems.map(({ code, about }) => `${code} ${about[0].id}`)).toEqual([
    'name int', 'name x;}', 'twice log', 'variable odd', 'text.readonly late', 'parent lost', 'initial lost',
    'ends on → gone', 'event on → gone', 'text.end on → gone',
  ]);
  expect(generateChartC({ ...door, name: 'switch' }).problems[0].code).toBe('cgen.name');
});
