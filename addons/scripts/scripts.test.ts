/*
 * Checks how tools are spelt for Python and Lua, what a script's header asks, which scripts are
 * kept, what is saved for offline, and how changes to a model are written down as a script. The
 * page, the store, the clock and the model are plain objects and functions made inside the tests.
 * Most recorder tests answer the recorder's questions from a variable that changes between start
 * and stop, which plays the person's edits. One test measures the files of the installed pyodide
 * package, so it needs that package on disk. The tests keep no changing state between them, so
 * their order does not matter.
 */
import { statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { freeId, readPluginFolder, scriptStore, type StoredScript } from './folders';
import { coerceInputs, parseHeader, setHeaderLine } from './headers';
import { paced } from './output';
import { createRecorder } from './record';
import { keepList, PYTHON_MB } from './runtimes';
import { describeTools, fitEmpty, template } from './tools';

// ---- tools

const [tool] = describeTools([{
  name: 'rooms_add', title: 'Add rooms', description: 'Adds rooms.', group: 'edit',
  inputSchema: { properties: { class: { enum: [true, 'a, b'] }, end: { type: 'number' }, names: { type: 'array' }, note: { type: ['string', 'null'] }, any: {} }, required: ['class', 'end', 'names', 'note'] },
}]);

test('a call is written as each language wants it', () => {
  // An enum wins over a type, and its words are written as JSON, so the comma inside "a, b" stays
  // readable. A list of types keeps the schema's own words, hence "string" and not "str".
  expect(tool.args.map(({ type }) => type)).toEqual(['one of true, "a, b"', 'float', 'list', 'string or null', 'any']);
  // `any` is not required and so is left out. `class` has an enum and starts with its first value,
  // while "string or null" has no blank of its own and falls back to None.
  expect(template(tool, 'python')).toBe('wj.rooms_add(class_=True, end=0, names=[], note=None)');
  // `end` is a word of Lua and needs the bracket form; `class` is one of Python alone and stays
  // bare here.
  expect(template(tool, 'lua')).toBe('wj.rooms_add{ class = true, ["end"] = 0, names = {}, note = nil }');
  expect(template({ ...tool, args: [] }, 'lua')).toBe('wj.rooms_add()');
});

test('empty containers become what the tool wants', () => {
  const schema = { type: 'object', properties: { points: { type: 'array', items: { type: 'object' } }, options: { type: 'object' }, both: { type: ['array', 'object'] } } };
  // `points` may be a list and not a record, so {} turns into []; `options` is the reverse. `both`
  // allows either, so the value stays as it came.
  expect(fitEmpty(schema, { points: {}, options: [], both: [] })).toEqual({ points: [], options: {}, both: [] });
  // The schema of the items is followed too: the inner [] is an item that must be an object.
  expect(fitEmpty(schema, { points: [[]] })).toEqual({ points: [{}] });
});

// ---- headers

test('a script says what it is called and what it asks', () => {
  // The source mixes line endings, starts with empty lines and has a plain note among the headers,
  // none of which may end the header. The import does end it, so the command after it must come
  // out empty.
  const { button, command, inputs, errors } = parseHeader(
    '\n\n# button: Draw a room\r\n# input: width (number 1000 to 20000) = 5000: Width | in mm\n# input: kind (choice door, window) = window\n# input: floor (bool) = YES\n# input: label (text) = "a: b": Label\n# a note\n# input: n (integer from 1)\n# input: x (colour)\nimport orvane\n# command: LATE',
    'python',
  );
  expect([button, command]).toEqual(['Draw a room', '']);
  // Without a default, `n` takes 1, its lower limit. Without a label, the id serves as one, and
  // what follows the bar in a label becomes the hint. The colon inside the quoted default of
  // `label` must not split it.
  expect(inputs.map(({ id, type, def, min, max, label, hint }) => [id, type, def, min, max, label, hint])).toEqual([
    ['width', 'number', 5000, 1000, 20000, 'Width', 'in mm'],
    ['kind', 'choice', 'window', null, null, 'kind', ''],
    ['floor', 'bool', true, null, null, 'floor', ''],
    ['label', 'text', 'a: b', null, null, 'Label', ''],
    ['n', 'integer', 1, 1, null, 'n', ''],
  ]);
  // Lines count from 1 and include the two empty ones at the top: button on 3, width on 4, and so
  // on to x on 10. The bad input is reported and does not appear among the inputs.
  expect(errors).toEqual([{ key: 'header.input', values: { line: 10, text: 'x (colour)' }, input: true }]);
  expect(parseHeader('x = 1\n# button: No', 'python').button).toBe('');
  expect(parseHeader('-- button: Ja', 'lua').button).toBe('Ja');
});

// In order: a new line goes on top; an old one is replaced where it stands, with its \r\n kept and
// the line break in the value turned into a space; one below code does not count as a header; null
// removes the line, or does nothing where there is none.
test.each([
  ['x = 1\n', 'A', '# button: A\nx = 1\n'],
  ['# note\r\n# button : Old\r\nx = 1', 'New\nline', '# note\r\n# button: New line\r\nx = 1'],
  ['x = 1\n# button: Old', 'A', '# button: A\nx = 1\n# button: Old'],
  ['# button: Old\nx = 1', null, 'x = 1'],
  ['x = 1', null, 'x = 1'],
])('%j with the button %j', (source, value, expected) => {
  expect(setHeaderLine(source, 'button', value, 'python')).toBe(expected);
});

test('answers are checked, one fault for a field', () => {
  const { inputs } = parseHeader('# input: n (integer 1 to 9) = 3\n# input: b (bool) = yes\n# input: c (choice a, b)\n# input: d (number)', 'python');
  // Answers may come as text: spaces around a number are dropped and a decimal comma is read, so '
  // 2,5 ' gives 2.5.
  expect(coerceInputs(inputs, { n: '4', b: 'no', c: 'b', d: ' 2,5 ' })).toEqual({ values: { n: 4, b: false, c: 'b', d: 2.5 }, errors: [] });
  // Missing answers are no fault. They take the default, or else the first choice for `c` and 0
  // for `d`.
  expect(coerceInputs(inputs, {}).values).toEqual({ n: 3, b: true, c: 'a', d: 0 });
  // An empty text, unlike a missing answer, is a fault for the number `d`. Varying `n` alone shows
  // which of its checks comes up.
  const faults = (n: unknown) => coerceInputs(inputs, { n, c: 'x', d: '' }).errors.map(({ id, key, values }) => [id, key, values?.n]);
  expect(faults(2.5)).toEqual([['n', 'answer.whole', undefined], ['c', 'answer.choice', undefined], ['d', 'answer.number', undefined]]);
  // The fault carries the limit that was broken: 0 is below 1, and 10 is above 9.
  expect([faults(0)[0], faults(10)[0]]).toEqual([['n', 'answer.min', 1], ['n', 'answer.max', 9]]);
});

// ---- kept scripts

test('a folder gives its scripts, not its helpers', () => {
  // One file for each reason to be passed over: no header, another extension, a hidden folder, a
  // cache folder, and a null character that marks what is not text. The ending .PY in capitals
  // still counts as Python.
  const files = ['b/wall.py', 'helper.py', 'notes.txt', '.git/x.py', '__pycache__/y.py', 'bad.py', 'a.PY'].map((path) => ({ path, text: path === 'bad.py' ? '\0' : path === 'helper.py' ? 'x = 1' : `# button: ${path}` }));
  // The id that a.PY would get is taken already, so it must come back with -2.
  const { plugins, skipped } = readPluginFolder('My tools', files, ['my-tools-a-py']);
  expect(plugins).toEqual([{ id: 'my-tools-a-py-2', name: 'a.PY', source: '# button: a.PY', plugin: 'My tools' }, { id: 'my-tools-b-wall-py', name: 'b/wall.py', source: '# button: b/wall.py', plugin: 'My tools' }]);
  expect(skipped.filter(({ key }) => key !== 'plugin.not-python').map(({ name, key }) => [name, key])).toEqual([['bad.py', 'plugin.not-text'], ['helper.py', 'plugin.helper']]);
  // A name without a letter that an id can hold falls back to "script", which is taken here, so
  // the number is added.
  expect(freeId('Стены', new Set(['script']))).toBe('script-2');
});

test('a store without room says so', () => {
  // What was kept is no list at first, and the store must treat that as empty.
  let kept: unknown = 'odd';
  // Refuses a list of three or more by returning false and keeping the old one. The comma
  // expression stores a shorter list and then gives true.
  const store = scriptStore({ get: () => kept, set: (list: StoredScript[]) => list.length < 3 && ((kept = list), true) });
  const script = (id: string, plugin?: string) => ({ id, name: id, source: '', ...(plugin && { plugin }) });
  expect([store.put(script('a')), store.put(script('b', 'F')), store.put(script('c'))]).toEqual([{ ok: true }, { ok: true }, { error: { key: 'store.full' } }]);
  // `c` was never stored, so once the plugin's `b` is gone, `a` alone is left.
  store.removePlugin('F');
  expect(store.list().map(({ id }) => id)).toEqual(['a']);
});

// ---- what is kept for offline

test('the interpreter joins what is saved for offline, and leaves it', () => {
  const page = { location: { href: 'https://h/app/', origin: 'https://h' }, wjOfflineExtra: (() => ['/x']) as (() => string[]) | undefined } as { location: { href: string; origin: string }; wjOfflineExtra?: () => string[] };
  const first = page.wjOfflineExtra;
  // One address relative to the page, one of the same origin, one of another origin and one that
  // cannot be parsed. The last two must be dropped, and the others are given as paths.
  const off = keepList(['py/a.wasm', 'https://h/b', 'https://else/c', 'http://['], page);
  expect(page.wjOfflineExtra!()).toEqual(['/x', '/app/py/a.wasm', '/b']);
  const other = keepList(['z'], page);
  off();
  // The three entries from before and the one for `z`: the first `off` could not take its own out,
  // because another wrapper lay over it.
  expect(page.wjOfflineExtra!()).toHaveLength(4); // wrapped since: left alone
  // Undone from the outside in. After `other`, the first wrapper is on top again, so calling `off`
  // a second time works and brings back the very same function.
  other();
  off();
  expect(page.wjOfflineExtra).toBe(first);
});

test('the size that people are told is that of the interpreter', () => {
  const folder = dirname(createRequire(import.meta.url).resolve('pyodide/package.json'));
  // Counts the five files at their size on disk. Should an update of the package move the sum past
  // a whole megabyte of 1,000,000 bytes, rounded up, PYTHON_MB has to follow.
  const bytes = ['pyodide.asm.wasm', 'pyodide.asm.mjs', 'python_stdlib.zip', 'pyodide.mjs', 'pyodide-lock.json'].reduce((sum, file) => sum + statSync(join(folder, file)).size, 0);
  expect(Math.ceil(bytes / 1e6)).toBe(PYTHON_MB);
});

// ---- the recorder

type Opening = { guid: string; kind: string; type: string; offset: number; width: number; height: number };
/**
 * The length is a fixed 1 whatever the ends are, so a test must not rest on it.
 */
const wall = (guid: string, a: [number, number], b: [number, number], openings: Opening[] = [], type = 'ext') => ({ guid, a, b, type, thickness: 200, height: 3000, length: 1, openings });
const door = (guid: string, offset = 500): Opening => ({ guid, kind: 'door', type: 'door', offset, width: 900, height: 2100 });

/**
 * Plays one recording, from the walls before to the walls after, and gives the script's text. The
 * answers do not depend on the level asked for, so with more than one level the same walls would
 * appear on each.
 */
async function recorded(before: ReturnType<typeof wall>[], after: ReturnType<typeof wall>[], levels = [{ name: 'Ground', guid: 'g', elevation: 0, height: 3000 }]) {
  let now = before;
  const recorder = createRecorder(async (tool) => (tool === 'model_describe' ? { levels, types: {}, grids: [] } : tool === 'placed_list' ? { elements: [], total: 0 } : { walls: now, total: now.length }));
  // Stopping before a start must give an empty result and not throw.
  expect(await recorder.stop()).toEqual({ text: '', steps: 0, comments: 0, calls: [] });
  await recorder.start();
  now = after;
  // Counted while recording is still on: the number must agree with the steps that stop then
  // reports.
  const n = await recorder.count();
  const result = await recorder.stop();
  expect([result.steps, recorder.active]).toEqual([n, false]);
  return result.text;
}

test('four walls and a door become two calls', async () => {
  // Wall 2 ends at 3000.25 and wall 3 starts at 3000. The quarter of a millimetre must not break
  // the chain, and the corner takes the end of wall 2. Wall 4 ends where wall 1 starts, which
  // makes the chain closed.
  const room = [wall('1', [0, 0], [4000, 0], [door('d')]), wall('2', [4000, 0], [4000, 3000.25]), wall('3', [4000, 3000], [0, 3000]), wall('4', [0, 3000], [0, 0])];
  expect(await recorded([], room)).toBe(`import orvane as wj

walls1 = wj.walls_add(level="Ground", points=[[0, 0], [4000, 0], [4000, 3000.25], [0, 3000]], closed=True, type="ext")["walls"]
wj.opening_add(wall=walls1[0], kind="door", offset=500, width=900, height=2100, type="door")
`);
  // One call has one type, so an inner wall among outer ones splits the ring in two, and neither
  // part is closed.
  const mixed = await recorded([], [...room.slice(0, 3), wall('4', [0, 3000], [0, 0], [], 'int')]);
  expect(mixed.match(/walls_add/g)).toHaveLength(2);
  expect(mixed).not.toContain('closed');
});

test('curved walls, their outer side and grid lines are drawn again', async () => {
  let drawn = false;
  const recorder = createRecorder(async (tool) => {
    if (tool === 'model_describe') return { levels: [{ name: 'Ground', guid: 'g', elevation: 0, height: 3000 }], types: {} };
    if (tool === 'line_elements_list') return { elements: drawn ? [{ guid: 'x', tag: 'A', a: [0, 0], b: [9000, 0] }] : [] };
    // The second wall passes through a point off its straight line. In the expected call it is
    // named by its place in the chain, counted from 0, hence `wall: 1`.
    const walls = drawn ? [{ ...wall('1', [0, 0], [4000, 0]), exterior: 'left' }, { ...wall('2', [4000, 0], [4000, 4000]), exterior: 'left', through: [6000, 2000] }] : [];
    return { walls, elements: [], total: walls.length };
  });
  await recorder.start();
  drawn = true;
  expect((await recorder.stop()).calls).toEqual([
    { tool: 'grid_add', args: { level: 'Ground', lines: [{ tag: 'A', a: [0, 0], b: [9000, 0] }] } },
    { tool: 'walls_add', args: { level: 'Ground', points: [[0, 0], [4000, 0], [4000, 4000]], type: 'ext', exterior: 'left', curves: [{ wall: 1, through: [6000, 2000] }] } },
  ]);
});

test('what was there before is found again by its place', async () => {
  const old = [wall('1', [0, 0], [4000, 0]), wall('2', [0, 0], [0, 4000], [door('x')])];
  // The first wall is untouched and must leave no trace in the text. On the second, door x moves
  // from 500 to 700 and door y is new.
  const text = await recorded(old, [old[0], wall('2', [0, 0], [0, 4000], [door('x', 700), door('y', 2000)])]);
  expect(text).toBe(`import orvane as wj

# Elements that were there before Record, found again by their place in the lists.
old1_w = wj.walls_list(level="Ground")["walls"][1]
old1 = old1_w["guid"]  # wall 2 on Ground
old2 = old1_w["openings"][0]["guid"]  # the door on wall 2 on Ground

wj.opening_change(guid=old2, offset=700)
wj.opening_add(wall=old1, kind="door", offset=2000, width=900, height=2100, type="door")
`);
  // Wall 2 is gone and the end of wall 1 has moved. The deletion comes first and so takes the name
  // old1, which leaves old2 for the wall that is changed.
  expect(await recorded(old, [wall('1', [0, 0], [5000, 0])])).toContain('wj.elements_delete(guids=[old1])\nwj.walls_change(guid=old2, b=[5000, 0])\n');
});

test('elements that a tool places are placed again, alike ones by one call', async () => {
  const levels = [{ name: 'Ground', guid: 'g', elevation: 0, height: 3000 }];
  const column = (guid: string, x: number, width = 300) => ({ guid, class: 'IfcColumn', tool: 'columns_add', args: { points: [[x, 0]], width } });
  const stair = { guid: 's', class: 'IfcStair', tool: 'stair_add', args: { start: [0, 0] } };
  // Starts with two columns that the recorder finds through placed_list, and a count by class that
  // agrees with them.
  let elements: unknown[] = [column('1', 0), column('2', 1)];
  let types: Record<string, number> = { IfcColumn: 2 };
  const recorder = createRecorder(async (tool) => (tool === 'model_describe' ? { levels, types, grids: [] } : tool === 'placed_list' ? { elements, total: elements.length } : { walls: [], total: 0 }));
  await recorder.start();
  // Column 1 has other arguments now, so it is deleted and placed again at 5, while column 2 is
  // just deleted. Columns at 5, 10 and 20 share their width and fit in one call; the one of width
  // 400 needs its own.
  elements = [column('1', 5), column('3', 10), column('4', 20), column('5', 30, 400), stair];
  // The count of columns grew by 3, from 2 to 5, but the listed ones by 2, from 2 to 4. The
  // difference is the 1 that the closing remark of the script reports.
  types = { IfcColumn: 5, IfcStair: 1, IfcStairFlight: 2, IfcSlab: 1 }; // one column by another program
  expect((await recorder.stop()).text).toBe(`import orvane as wj

# Elements that were there before Record, found again by their place in the lists.
old1 = wj.placed_list(level="Ground")["elements"][0]["guid"]  # IfcColumn
old2 = wj.placed_list(level="Ground")["elements"][1]["guid"]  # IfcColumn

wj.elements_delete(guids=[old1, old2])
wj.columns_add(level="Ground", points=[[5, 0], [10, 0], [20, 0]], width=300)
wj.columns_add(level="Ground", points=[[30, 0]], width=400)
wj.stair_add(level="Ground", start=[0, 0])

# 1 IfcColumn more than before.
`);
});

test('levels are added and changed before what stands on them', async () => {
  let levels = [{ name: 'Ground', guid: 'g', elevation: 0, height: 3000 }, { name: 'Shed', guid: 's', elevation: 3000, height: 2000 }];
  const recorder = createRecorder(async (tool, { level }) => {
    if (tool === 'model_describe') return { levels, types: {}, grids: [] };
    // The walls are asked for by the level's guid, "a", while the recorded calls name the level
    // "Attic".
    const walls = level === 'a' ? [wall('1', [0, 0], [4000, 0])] : [];
    return tool === 'placed_list' ? { elements: [], total: 0 } : { walls, total: walls.length };
  });
  await recorder.start();
  // Ground keeps its guid and so counts as changed, although its name differs. Shed has gone and
  // Attic is new.
  levels = [{ name: 'Ground floor', guid: 'g', elevation: 0, height: 2800 }, { name: 'Attic', guid: 'a', elevation: 2800, height: 3000 }];
  // The new level must exist before its walls are drawn, and the rename comes before both. The old
  // level is removed at the end.
  expect((await recorder.stop()).calls).toEqual([
    { tool: 'level_change', args: { level: 'Ground', name: 'Ground floor', above: 'stay' } },
    { tool: 'level_add', args: { name: 'Attic', elevation: 2800, height: 3000 } },
    { tool: 'walls_add', args: { level: 'Attic', points: [[0, 0], [4000, 0]], type: 'ext' } },
    { tool: 'level_remove', args: { level: 'Shed' } },
  ]);
});

test('no name of the model goes on as code', async () => {
  // The line break would put the rest of the name on a line of its own, where Python would run it
  // as an import.
  const levels = [{ name: 'A\nimport os', guid: 'g', elevation: 0, height: 3000 }];
  const old = wall('1', [0, 0], [4000, 0]);
  const text = await recorded([old], [wall('1', [0, 0], [4000, 0], [door('d')])], levels);
  expect(text.split('\n').filter((line) => /^import/.test(line))).toEqual(['import orvane as wj']);
});

test('a flood of lines comes in few pieces, with the latest of it', () => {
  const said: string[] = [];
  let now = 0;
  // The clock is passed in, so the test decides when time goes by and needs no waiting.
  const { print, flush } = paced((text) => said.push(text), () => now);
  for (let i = 0; i < 10_000; i++) print(`${i}`);
  expect(said).toHaveLength(20); // at once
  now = 100;
  print('later');
  expect(said[20].split('\n')).toEqual(['… (9480)', ...Array.from({ length: 500 }, (_, i) => `${9500 + i}`)]);
  expect(said.slice(21)).toEqual(['later']);
  // The number of lines is not the sole limit: a few very long ones must be cut as well, to about
  // 100,000 characters a piece.
  for (let i = 0; i < 25; i++) print('x'.repeat(150_000));
  flush();
  expect(said.at(-1)!.length).toBeLessThan(100_020);
});
