/// The nodes that there are: what people set, arithmetic, points and outlines, and what is drawn in the model. Lengths are
/// millimetres. A refusal is a code that the editor puts into words.

import type { Context, Graph, Input, NodeType, Values } from './graph';

export type Category = 'input' | 'math' | 'geometry' | 'model' | 'output';
/**
 * The type makes the compiler turn down a name that Category lacks, but it does not notice a
 * category that is left out of this list.
 */
export const CATEGORIES: readonly Category[] = ['input', 'math', 'geometry', 'model', 'output'];

/// An input as the editor shows it.
export interface LibraryInput extends Input {
  own?: true; // set on the node alone; it takes no link
  unit?: 'mm' | '°';
  choices?: readonly string[] | 'levels' | 'wallTypes'; // of a text
}

/**
 * Narrows the inputs of NodeType, so that own, unit and choices can be read from an entry of
 * LIBRARY without a cast.
 */
export interface LibraryNode extends NodeType {
  category: Category;
  inputs: readonly LibraryInput[];
}

type Point = [x: number, y: number];

/**
 * Caps both series and grid, and is checked before the array is made; a grid counts columns times
 * rows against it.
 */
const LONGEST_SERIES = 1000;
const MOST_SIDES = 200;

/**
 * The return type never lets a refusal stand inside an expression, as in the division of
 * calculate. Thrown inside a run, it rejects the promise that the wrapper in node returns.
 */
const refuse = (code: string): never => {
  throw new Error(code);
};
const number = (value: unknown, otherwise = 0): number => {
  // Number('') and Number(null) would both be 0, so they are made NaN first and take the fallback
  // like any other unreadable value: '12.5' gives 12.5, while 'abc', undefined and Infinity give
  // `otherwise`.
  const found = value === '' || value === null ? Number.NaN : Number(value);
  return Number.isFinite(found) ? found : otherwise;
};
/**
 * An array is handed on as it is, not copied, so callers must not change what they get.
 */
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : value === undefined || value === null ? [] : [value]);
/**
 * Anything but an array of at least two entries becomes the origin, and a coordinate that cannot
 * be read becomes 0.
 */
const point = (value: unknown): Point => (Array.isArray(value) && value.length >= 2 ? [number(value[0]), number(value[1])] : [0, 0]);
/// One point alone counts as a list of one.
const points = (value: unknown): Point[] => {
  const given = list(value);
  // [3, 4] holds no array and so is read as one point, giving [[3, 4]]; [[0, 0], [5, 0]] is read
  // entry by entry. An empty list stays empty, which the model nodes then refuse.
  return given.length && !given.some(Array.isArray) ? [point(given)] : given.map(point);
};
const rounded = (value: number) => Math.round(value * 1000) / 1000 + 0; // + 0 turns -0 into 0
const text = (value: unknown) => (value === undefined || value === null ? '' : String(value).trim());
/// What a tool is told: only what was given.
const given = (args: Record<string, unknown>) => Object.fromEntries(Object.entries(args).filter(([, value]) => value !== undefined));
/**
 * Zero, negative and unreadable sizes become undefined, which `given` then drops, so the tool is
 * called without that key at all.
 */
const above0 = (value: unknown) => (number(value) > 0 ? number(value) : undefined);

const level: LibraryInput = { key: 'level', kind: 'text', default: null, choices: 'levels' };
const outline: LibraryInput = { key: 'points', kind: 'points', default: [] };
const length = (key: string, usual: number | null): LibraryInput => ({ key, kind: 'number', default: usual, unit: 'mm' });
const plain = (key: string, usual: number): LibraryInput => ({ key, kind: 'number', default: usual });
const one = (key: string) => [{ key }];
/**
 * Returns a copy, because `level` is shared: the level node gets an input of its own while walls,
 * floor and the others keep one that can be linked.
 */
const set = (input: LibraryInput): LibraryInput => ({ ...input, own: true });

/**
 * Puts the bare result of run under the node's single output name. The await takes plain values
 * and promises alike, so arithmetic and drawing nodes are written the same way.
 */
const node = (category: Category, type: string, inputs: LibraryInput[], output: string, run: (values: Values, context: Context) => unknown): LibraryNode => ({
  category, type, inputs, outputs: one(output),
  run: async (values, context) => ({ [output]: await run(values, context) }),
});

/**
 * Types, inputs and outputs are known by these strings, and demo below uses them in its nodes and
 * links, so a rename here has to be made there too. Values arrive as unknown, which is why the
 * runs convert them before use.
 */
export const LIBRARY: readonly LibraryNode[] = [
  node('input', 'slider', [set(plain('value', 50)), set(plain('min', 0)), set(plain('max', 100)), set(plain('step', 1))], 'value', ({ value, min, max }) => Math.max(number(min), Math.min(number(max), number(value)))),
  node('input', 'number', [set(plain('value', 0))], 'value', ({ value }) => number(value)),
  node('input', 'text', [set({ key: 'value', kind: 'text', default: '' })], 'value', ({ value }) => text(value)),
  node('input', 'toggle', [set({ key: 'value', kind: 'flag', default: true })], 'value', ({ value }) => value === true),
  node('input', 'level', [set(level)], 'level', ({ level: named }) => text(named) || null),

  node('math', 'calculate', [plain('a', 0), { key: 'how', kind: 'text', default: '+', choices: ['+', '−', '×', '÷'] }, plain('b', 0)], 'result', ({ a, how, b }) => {
    const [left, right] = [number(a), number(b)];
    // An empty or unreadable divisor has already become 0 here, so it is refused as well.
    if (how === '÷') return right ? left / right : refuse('zero');
    // The signs are the typographic − and × from the choices, not a hyphen or an x. Any other text
    // falls through to addition: 7 and 2 with a hyphen give 9.
    return how === '−' ? left - right : how === '×' ? left * right : left + right;
  }),
  node('math', 'series', [plain('start', 0), plain('step', 1000), plain('count', 5)], 'list', ({ start, step, count }) => {
    // Rounding down comes before the check, so 4.9 makes four entries and -0.5 becomes -1 and is
    // refused. A count of 0 gives an empty list.
    const n = Math.floor(number(count));
    if (n < 0 || n > LONGEST_SERIES) refuse('series');
    // Each entry is worked out from the start instead of from the one before, so rounding errors
    // do not add up.
    return Array.from({ length: n }, (_, k) => rounded(number(start) + k * number(step)));
  }),
  node('math', 'item', [{ key: 'list', kind: 'any', default: [] }, plain('index', 0)], 'item', ({ list: of, index }) => {
    // A negative index counts from the end, so -1 is the last entry; 1.7 is rounded down to 1.
    // Past either end the result is undefined, which is refused.
    const item = list(of).at(Math.floor(number(index)));
    return item === undefined ? refuse('item') : item;
  }),
  node('math', 'count', [{ key: 'list', kind: 'any', default: [] }], 'count', ({ list: of }) => list(of).length),

  node('geometry', 'point', [length('x', 0), length('y', 0)], 'point', ({ x, y }) => [number(x), number(y)]),
  node('geometry', 'rectangle', [{ key: 'corner', kind: 'point', default: [0, 0] }, length('width', 5000), length('depth', 4000)], 'points', ({ corner, width, depth }) => {
    const [[x, y], w, d] = [point(corner), number(width), number(depth)];
    if (w <= 0 || d <= 0) refuse('size');
    // The corners run along the width first, and the first is not repeated at the end; walls need
    // `closed` for the last side.
    return [[x, y], [x + w, y], [x + w, y + d], [x, y + d]];
  }),
  node('geometry', 'polygon', [{ key: 'center', kind: 'point', default: [0, 0] }, length('radius', 3000), plain('sides', 6), { ...plain('angle', 0), unit: '°' }], 'points', ({ center, radius, sides, angle }) => {
    const [[x, y], r, n] = [point(center), number(radius), Math.floor(number(sides))];
    if (r <= 0 || n < 3 || n > MOST_SIDES) refuse('size');
    return Array.from({ length: n }, (_, k) => {
      // The first corner lies at `angle` itself. With the defaults, k = 1 is turned by 60° and
      // lands on [1500, 2598.076].
      const turn = ((number(angle) + (360 * k) / n) * Math.PI) / 180;
      return [rounded(x + r * Math.cos(turn)), rounded(y + r * Math.sin(turn))];
    });
  }),
  node('geometry', 'grid', [{ key: 'corner', kind: 'point', default: [0, 0] }, plain('columns', 3), plain('rows', 2), length('stepX', 5000), length('stepY', 5000)], 'points', ({ corner, columns, rows, stepX, stepY }) => {
    const [[x, y], across, up] = [point(corner), Math.floor(number(columns)), Math.floor(number(rows))];
    // The product is what counts: 40 by 25 just passes, 40 by 26 is refused.
    if (across < 1 || up < 1 || across * up > LONGEST_SERIES) refuse('grid');
    // Points run row by row. With three columns, k = 4 is column 1 of row 1, so [5000, 5000] with
    // the default steps.
    return Array.from({ length: across * up }, (_, k) => [rounded(x + (k % across) * number(stepX)), rounded(y + Math.floor(k / across) * number(stepY))]);
  }),
  node('geometry', 'move', [outline, length('x', 0), length('y', 0)], 'points', ({ points: of, x, y }) => points(of).map(([px, py]) => [px + number(x), py + number(y)])),

  node('model', 'walls', [outline, { key: 'closed', kind: 'flag', default: false }, { key: 'type', kind: 'text', default: 'ext-2x6', choices: 'wallTypes' }, level, length('height', null)], 'walls', async (values, { draw }) => {
    const corners = points(values.points);
    if (corners.length < 2) refuse('points');
    // Two corners are never sent as closed, since the way back would lie on the same line.
    const { walls } = await draw('walls_add', given({ points: corners, closed: values.closed === true && corners.length >= 3, type: text(values.type) || 'ext-2x6', level: text(values.level) || undefined, height: above0(values.height) }));
    return walls ?? [];
  }),
  node('model', 'floor', [outline, { key: 'kind', kind: 'text', default: 'concrete', choices: ['concrete', 'wood'] }, level, length('thickness', null)], 'floor', async (values, { draw }) => {
    const corners = points(values.points);
    // An area needs three corners, where a run of walls makes do with two.
    if (corners.length < 3) refuse('points');
    const { floor } = await draw('floor_add', given({ points: corners, kind: text(values.kind) || 'concrete', level: text(values.level) || undefined, thickness: above0(values.thickness) }));
    return floor ?? null;
  }),
  node('model', 'opening', [{ key: 'wall', kind: 'text', default: null }, { key: 'kind', kind: 'text', default: 'door', choices: ['door', 'window'] }, length('offset', 0), length('width', null)], 'opening', async ({ wall, kind: asked, offset, width }, { draw }) => {
    // A whole list would turn into one text joined by commas, so an item node belongs between
    // walls and this input, as in demo.
    if (!text(wall)) refuse('wall');
    // Whatever is not 'window' counts as a door. The name is also the key under which the result
    // is read below, so it must be one of these two.
    const kind = asked === 'window' ? 'window' : 'door';
    const along = number(offset);
    // An offset of 0 is a real place on the wall, so above0 would be wrong here; only a negative
    // one is left out.
    const made = await draw('opening_add', given({ wall: text(wall), kind, offset: along >= 0 ? along : undefined, width: above0(width) }));
    return made[kind] ?? null;
  }),

  node('model', 'columns', [outline, length('width', 300), length('depth', null), level, length('height', null)], 'columns', async (values, { draw }) => {
    const places = points(values.points);
    // A single point is enough here, since `points` makes a list of one from it.
    if (!places.length) refuse('points');
    const { columns } = await draw('columns_add', given({ points: places, width: above0(values.width), depth: above0(values.depth), level: text(values.level) || undefined, height: above0(values.height) }));
    return columns ?? [];
  }),
  node('model', 'stair', [{ key: 'start', kind: 'point', default: [0, 0] }, { ...plain('angle', 0), unit: '°' }, length('width', 1000), { key: 'kind', kind: 'text', default: 'straight', choices: ['straight', 'l', 'u'] }, level], 'stair', async ({ start, angle, width, kind, level: on }, { draw }) => {
    const { stair } = await draw('stair_add', given({ start: point(start), angle: number(angle), width: above0(width), kind: text(kind) || 'straight', level: text(on) || undefined }));
    return stair ?? null;
  }),
  // its walls come by a wire, so that they stand before it
  node('model', 'roof', [{ key: 'walls', kind: 'any', default: null }, { key: 'style', kind: 'text', default: 'hip', choices: ['hip', 'gable-short', 'gable-long', 'shed'] }, { ...plain('pitch', 30), unit: '°' }, level], 'roof', async ({ walls, style, pitch, level: on }, { draw }) => {
    // The walls are only checked for being there and are not passed to roof_add; null or an empty
    // list stops the node.
    if (!list(walls).length) refuse('wall');
    // The pitch goes through `number` and not above0, so a 0 is sent and not dropped.
    const { roof } = await draw('roof_add', given({ style: text(style) || 'hip', pitch: number(pitch), level: text(on) || undefined }));
    return roof ?? null;
  }),

  node('output', 'watch', [{ key: 'value', kind: 'any', default: null }], 'value', ({ value }) => value ?? null),
];

/// A room as wide as a slider says, with a floor and a door in its first wall.
export const demo = (): Graph => ({
  nodes: [
    { id: 'n1', type: 'slider', x: 0, y: 0, v: { value: 5000, min: 2000, max: 12_000, step: 100 } },
    { id: 'n2', type: 'rectangle', x: 200, y: 0, v: {} },
    { id: 'n3', type: 'walls', x: 400, y: 0, v: { closed: true } },
    { id: 'n4', type: 'floor', x: 400, y: 200, v: {} },
    { id: 'n5', type: 'item', x: 600, y: 0, v: {} },
    { id: 'n6', type: 'opening', x: 800, y: 0, v: { offset: 600 } },
  ],
  links: [
    { from: 'n1', out: 'value', to: 'n2', in: 'width' },
    { from: 'n2', out: 'points', to: 'n3', in: 'points' },
    { from: 'n2', out: 'points', to: 'n4', in: 'points' },
    { from: 'n3', out: 'walls', to: 'n5', in: 'list' },
    { from: 'n5', out: 'item', to: 'n6', in: 'wall' },
  ],
});
