import { expect, test } from 'vitest';
import { fitted, freePlace, short, showing, zoomed } from './canvas';
import { cleaned, connect, type Graph, type Kept, readGraph, runGraph } from './graph';
import { demo, LIBRARY } from './nodes';

/// Runs a graph of nodes, written as [type, values], and links, written as "0.value > 1.width".
async function run(nodes: [type: string, v?: Record<string, Kept>][], links: string[] = []) {
  const calls: [string, Record<string, unknown>][] = [];
  // Ids are the positions in the array, so "0" in a link, a key in errors and the argument of out
  // all mean the first node.
  const graph: Graph = {
    nodes: nodes.map(([type, v = {}], i) => ({ id: `${i}`, type, v, x: 0, y: 0 })),
    links: links.map((link) => {
      // Splits at " > " and at dots: "0.value > 1.width" gives 0, value, 1, width. A port name
      // with a dot in it would break this.
      const [from, out, to, into] = link.split(/ > |\./);
      return { from, out, to, in: into };
    }),
  };
  const { out, errors } = await runGraph(graph, LIBRARY, {
    async draw(tool, args) {
      // Recorded before the throw below, so a call that fails is still in the list.
      calls.push([tool, args]);
      if (args.level === 'Attic') throw new Error('No level "Attic".');
      return { walls: ['w1', 'w2'], floor: 'f', door: 'd', window: 'w' };
    },
  });
  return { out: (i: number) => out.get(`${i}`), errors: Object.fromEntries(errors), calls };
}

test('the example draws its room in the order of its wires', async () => {
  const tools: string[] = [];
  // The arguments are compared as JSON text, so the order of their keys counts here too.
  const { errors, out } = await runGraph(demo(), LIBRARY, { draw: async (tool, args) => (tools.push(`${tool} ${JSON.stringify(args)}`), { walls: ['a', 'b'], floor: 'f', door: 'd' }) });
  expect([...errors]).toEqual([]);
  expect(out.get('n6')).toEqual({ opening: 'd' });
  expect(tools).toEqual([
    'walls_add {"points":[[0,0],[5000,0],[5000,4000],[0,4000]],"closed":true,"type":"ext-2x6"}',
    'floor_add {"points":[[0,0],[5000,0],[5000,4000],[0,4000]],"kind":"concrete"}',
    'opening_add {"wall":"a","kind":"door","offset":600}',
  ]);
});

test('a list where one value is taken runs the node for each item, and shorter lists repeat their last', async () => {
  const series = ['series', { start: 1000, step: 1000, count: 3 }] as [string, Record<string, Kept>];
  // Three widths and one depth make three runs, with 500 repeated. The rectangles then come out as
  // a list of outlines, one level deeper than walls takes, so walls runs three times as well.
  const rooms = await run([series, ['series', { start: 500, step: 0, count: 1 }], ['rectangle'], ['walls', { closed: true }]], ['0.list > 2.width', '1.list > 2.depth', '2.points > 3.points']);
  expect(rooms.calls.map(([, { points }]) => (points as number[][])[2])).toEqual([[1000, 500], [2000, 500], [3000, 500]]);
  expect(rooms.out(3)).toEqual({ walls: [['w1', 'w2'], ['w1', 'w2'], ['w1', 'w2']] });

  // An empty list beside a longer one doesn't stop the runs: the count is still 3, and b arrives
  // as undefined each time, not as its default.
  const nothing = await run([series, ['series', { count: 0 }], ['calculate']], ['0.list > 2.a', '1.list > 2.b']);
  expect(nothing.out(2)).toEqual({ result: [1000, 2000, 3000] });
  // The limit of 5000 runs is shared by the whole graph. The series takes 1 and four calculate
  // nodes take 4000, so node 5 passes the limit on its last item and node 6 on its first.
  const many = await run([['series', { count: 1000 }], ...Array.from({ length: 6 }, () => ['calculate'] as [string])], Array.from({ length: 6 }, (_, i) => `0.list > ${i + 1}.a`));
  expect(many.errors).toEqual({ 5: 'too-many', 6: 'too-many' });
});

test('what fails stops only what needs it', async () => {
  // Node 2 needs only node 1, which itself never ran: "upstream" is handed on along the chain.
  // Nodes 3 to 5 have no links, so each succeeds or fails by itself.
  const { errors, out } = await run([['rectangle', { width: 0 }], ['walls'], ['item'], ['number', { value: 7 }], ['walls', { points: [[0, 0], [9, 0]], level: 'Attic' }], ['gone']], ['0.points > 1.points', '1.walls > 2.list']);
  expect(errors).toEqual({ 0: 'size', 1: 'upstream', 2: 'upstream', 4: 'No level "Attic".', 5: 'unknown' });
  expect(out(3)).toEqual({ value: 7 });
});

// Each row is a title, a node type, its values and what is expected: an object stands for the
// outputs, a string for the error code.
test.each<[string, string, Record<string, Kept>, unknown]>([
  ['a hexagon', 'polygon', { radius: 1000 }, { points: [[1000, 0], [500, 866.025], [-500, 866.025], [-1000, 0], [-500, -866.025], [500, -866.025]] }],
  ['two sides and a bit', 'polygon', { sides: 2.9 }, 'size'],
  ['no radius', 'polygon', { radius: 0 }, 'size'],
  ['points in columns and rows', 'grid', { columns: 2, rows: 2, stepX: 4000, stepY: 3000 }, { points: [[0, 0], [4000, 0], [0, 3000], [4000, 3000]] }],
  ['no rows', 'grid', { rows: 0 }, 'grid'],
  ['one point as an outline', 'move', { points: [1, 2], x: 10 }, { points: [[11, 2]] }],
  ['the last of a list', 'item', { list: [1, 2, 3], index: -1 }, { item: 3 }],
  ['past the end of a list', 'item', { list: [1], index: 1 }, 'item'],
  ['division by 0', 'calculate', { a: 1, how: '÷' }, 'zero'],
  ['a wall of one point', 'walls', { points: [[0, 0]] }, 'points'],
  ['a door in no wall', 'opening', {}, 'wall'],
  ['a roof on no walls', 'roof', {}, 'wall'],
])('%s', async (_, type, values, expected) => {
  const { out, errors } = await run([[type, values]]);
  expect(errors[0] ?? out(0)).toEqual(expected);
});

test('openings and walls tell the tools only what was given', async () => {
  const { calls } = await run([
    ['opening', { wall: 'w' }], ['opening', { wall: 'w', kind: 'window', offset: -1, width: 900 }], ['walls', { points: [[0, 0], [1, 0]], closed: true, level: 'Roof', height: 0 }],
    ['columns', { points: [[0, 0]] }], ['stair', { start: [1, 2] }], ['roof', { walls: ['w'], style: 'shed', level: 'Roof' }],
  ]);
  // Offset -1, height 0 and a closed outline of two points don't reach the tools as they were set.
  // toEqual passes over undefined keys, so an argument left out and one that is undefined count as
  // the same.
  expect(calls).toEqual([
    ['opening_add', { wall: 'w', kind: 'door', offset: 0 }],
    ['opening_add', { wall: 'w', kind: 'window', width: 900 }],
    ['walls_add', { points: [[0, 0], [1, 0]], closed: false, type: 'ext-2x6', level: 'Roof' }],
    ['columns_add', { points: [[0, 0]], width: 300 }],
    ['stair_add', { start: [1, 2], angle: 0, width: 1000, kind: 'straight' }],
    ['roof_add', { style: 'shed', pitch: 30, level: 'Roof' }],
  ]);
});

test('a wire that closes a circle is refused, and a graph that has one does not run', async () => {
  const graph = demo();
  // connect changes the graph it is given, so a copy is needed to show that a refusal leaves it
  // alone.
  const before = structuredClone(graph);
  expect(connect(graph, 'n3', 'walls', 'n2', 'corner')).toBe(false);
  expect(graph).toEqual(before);
  expect(connect(graph, 'n1', 'value', 'n3', 'points')).toBe(true); // in the place of the rectangle
  expect(graph.links.filter(({ to }) => to === 'n3')).toEqual([{ from: 'n1', out: 'value', to: 'n3', in: 'points' }]);
  // Pushed straight into the links, since connect would refuse the one that closes the circle.
  graph.links.push({ from: 'n3', out: 'walls', to: 'n2', in: 'corner' }, { from: 'n2', out: 'points', to: 'n3', in: 'height' });
  // The order is worked out before the first node runs, so "loop" rejects the whole run. An error
  // from draw would only be noted for its node.
  await expect(runGraph(graph, LIBRARY, { draw: () => Promise.reject(new Error('drawn')) })).rejects.toThrow('loop');
});

test('a new node covers no other, and is seen', () => {
  const others = [[0, 0, 100, 100], [120, 0, 220, 100]] as const;
  expect(freePlace([500, 0], [100, 50], others)).toEqual([500, 0]);
  // The box would span 90 to 190 across and 70 to 120 down, over both others. It moves straight
  // down to 120, which is 20 below their lower edge.
  expect(freePlace([90, 70], [100, 50], others)).toEqual([90, 120]);
  expect(freePlace([110, 40], [100, 400], others)).toEqual([110, 120]);
  const view = { x: 0, y: 0, s: 1 };
  expect(showing(view, [30, 30, 130, 80], [400, 300])).toEqual(view);
  // Moves just far enough to leave 20 at the edges: 450 - 70 = 380 of 400 on the right, -50 + 70 =
  // 20 at the top.
  expect(showing(view, [350, -50, 450, 50], [400, 300])).toEqual({ x: -70, y: 70, s: 1 });
  expect(showing(view, [30, 30, 130, 900], [400, 300])).toEqual({ x: 0, y: -10, s: 1 }); // its head counts
});

test('a file is taken without what it can’t hold', () => {
  expect(readGraph(JSON.parse(JSON.stringify(demo())))).toEqual(demo());
  expect(readGraph({ nodes: 5 })).toBeNull();
  // The second "a" is dropped as a duplicate and null for want of an id. The link goes because no
  // node "b" exists.
  expect(readGraph({ nodes: [{ id: 'a', type: 'number', x: 1.6, v: { value: 'x'.repeat(3000) } }, { id: 'a', type: 'text' }, null], links: [{ from: 'a', out: 'value', to: 'b', in: 'x' }] })).toEqual({
    nodes: [{ id: 'a', type: 'number', x: 2, y: 0, v: { value: 'x'.repeat(2000) } }], links: [],
  });
  // Too many items, a number that isn't finite, lists four deep and a plain object. One item that
  // can't be kept makes the whole list null. The arrow function matters: map would otherwise pass
  // the index as the depth.
  expect([Array(1001).fill(0), [1, Infinity], [[[[1]]]], {}].map((value) => cleaned(value))).toEqual([null, null, null, null]);
  expect(cleaned([[[1]], 'a', true])).toEqual([[[1]], 'a', true]);
});

test('the place under the pointer stays when the zoom changes', () => {
  const view = { x: 10, y: 20, s: 1 };
  // A point on the canvas is (screen - offset) / scale, so 110 and 220 lie over 100 and 200 before
  // the zoom and must do so after it.
  const closer = zoomed(view, 1.1, [110, 220]);
  expect((110 - closer.x) / closer.s).toBeCloseTo(100);
  expect((220 - closer.y) / closer.s).toBeCloseTo(200);
  expect([zoomed(view, 9, [0, 0]).s, zoomed(view, 0.01, [0, 0]).s]).toEqual([2, 0.3]);
  const all = fitted({ x0: -100, y0: 0, x1: 900, y1: 200 }, [532, 300]);
  // (532 - 32) / 1000 gives the scale 0.5, with 16 free on the left and right. The height would
  // allow more, so the middle, 100, lands at 150 of 300.
  expect(all).toEqual({ x: 66, y: 100, s: 0.5 });
  // At 0.8 the width no longer fits, so the left edge is held at 16: -100 * 0.8 + 96.
  expect(fitted({ x0: -100, y0: 0, x1: 900, y1: 200 }, [532, 300], 0.8)).toEqual({ x: 96, y: 70, s: 0.8 });
});

// Text of 24 characters stays whole, and longer text is cut to 22 and an ellipsis. Lists show six
// items and then their length; a list at the third level shows only its length, so [1, 2] becomes
// [2].
test.each([
  [undefined, '—'],
  [1 / 3, '0.333'],
  ['a'.repeat(24), 'a'.repeat(24)],
  ['a'.repeat(30), `${'a'.repeat(22)}…`],
  [[1, 2, 3, 4, 5, 6, 7, 8], '[1, 2, 3, 4, 5, 6, … (8)]'],
  [[[[1, 2], 3], true], '[[[2], 3], ✓]'],
  [{}, '{…}'],
])('%j is shown as %s', (value, text) => expect(short(value)).toBe(text));
