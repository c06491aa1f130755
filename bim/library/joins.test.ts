/*
 * Checks how pieces find each other, meet and stay joined at their connectors. The first tests
 * feed plain objects to the functions that clean connectors, work out where an item goes and keep
 * the list of joins. The last one does the same with a desk from the library in a sample building,
 * where joins are read back from the model after each change. Its steps build on each other and
 * can't be reordered.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { xformElements } from '../edit/transform/transform-ops';
import { shift } from '../model/moving/motions';
import { joinOp, pullFor, readBlocks } from './blocks';
import { heldOf, MODELS } from './furniture';
import { addJoin, cleanConnectors, joinsFromText, meet, pull, rowOf, type Connector } from './joins';
import { placeItem } from './placed';

/**
 * The right and left ends of a piece 1200 wide. Kinds pair by their sign, row+ with row-.
 */
const connector = (more: Partial<Connector> = {}): Connector => ({ name: 'Right', x: 600, y: 0, dir: 0, kind: 'row+', mode: 'end', ...more });
const left = connector({ name: 'Left', x: -600, dir: 180, kind: 'row-' });

test('connectors from a file are cleaned: no name twice, no point without a number', () => {
  // The second entry repeats the first but for case and spaces, C has a text for x, and null is no
  // connector. The changed left end stays but is put right: -180 becomes 180, the unknown mode
  // becomes end and up is dropped.
  const raw = [connector(), connector({ name: ' right ' }), { ...left, dir: -180, mode: 'odd', up: 1 }, { ...left, name: 'C', x: '3' }, null, { ...left, name: 'D', kind: '' }];
  expect(cleanConnectors(raw)).toEqual([connector(), left]);
  expect(cleanConnectors({ length: 2 })).toEqual([]);
});

test.each([0, 90, 180, 270])('an item meets one that is turned by %i degrees without a gap', (rot) => {
  const at = meet(left, connector(), { x: 100, y: 200, rot });
  // The turn divided by 90 picks the step, which is two half widths of 600 along the turned axis.
  // At 90 degrees the other's right end is at y = 800, so the middle of the new item comes to
  // 1400.
  const [dx, dy] = [[1200, 0], [0, 1200], [-1200, 0], [0, -1200]][rot / 90];
  expect(at).toEqual({ x: 100 + dx, y: 200 + dy, rot });
});

test('the nearest free connector within reach pulls, and only one that fits', () => {
  // The left end is at 1300 - 600 = 700 and the other's right end at 600, so they are 100 apart. A
  // reach of 100 still pulls, 99 doesn't.
  const moving = { item: 'm', connectors: [left], placement: { x: 1300, y: 0, rot: 0 } };
  const other = { item: 'o', connectors: [connector()], placement: { x: 0, y: 0, rot: 0 } };
  expect(pull(moving, [other], 100)).toMatchObject({ connector: 'Left', to: { item: 'o', connector: 'Right' }, placement: { x: 1200, y: 0, rot: 0 }, distance: 100 });
  expect(pull(moving, [other], 99)).toBeNull();
  // Ends that are taken are named by item and connector with a line break between them.
  expect(pull(moving, [other], 100, new Set(['o\nRight']))).toBeNull();
  expect(pull(moving, [{ ...other, connectors: [connector({ kind: 'other+' })] }], 100)).toBeNull();
});

test('an end is joined once, and a row goes through all of them', () => {
  const end = (item: string, name: string) => ({ item, connector: name });
  const first = addJoin([], end('a', 'R'), end('b', 'L'));
  expect(addJoin(first.joins, end('b', 'L'), end('c', 'R'))).toMatchObject({ ok: false, error: 'taken' });
  expect(addJoin([], end('a', 'R'), end('a', 'L'))).toMatchObject({ ok: false, error: 'self' });
  const both = addJoin(first.joins, end('b', 'R'), end('c', 'L')).joins;
  // The row starts from the item asked for, and one without joins is a row by itself.
  expect([rowOf(both, 'c'), rowOf(both, 'd')]).toEqual([['c', 'b', 'a'], ['d']]);
  expect(joinsFromText('[["a","R","b"],["a","","b","L"],["a","R","b","L"]]')).toHaveLength(1);
  expect(joinsFromText('{')).toEqual([]);
});

test('desks join in the model, part when one is moved away, and join again when that is undone', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const storey = levels()[0];
  const desk = MODELS.find(({ key }) => key === 'desk')!;
  const held = heldOf(desk, desk.sizes[0]);
  const change = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation, { label: 'Desk', verb: 'placed' });
  change(placeItem(held, { storey: storey.guid, x: 1000, y: 1000, z: 0, rot: 30 }));
  // 1300 along the axis of the first desk, which is 100 more than its width. The new desk isn't
  // turned yet, so the facing ends are about 350 apart while the backs are 1300 apart; both are
  // within 1500, and the nearer pair wins.
  const near = { x: 1000 + 1300 * Math.cos(Math.PI / 6), y: 1000 + 1300 * Math.sin(Math.PI / 6), rot: 0 };
  const found = pullFor(readBlocks(w()), { connectors: cleanConnectors(held.item.ports), storey: storey.id, at: near }, 1500)!;
  expect(found.targetName).toBe('Desk');
  const { x, y, rot } = found.placement;
  // Passing on what was found makes the join part of the same change as the placing.
  change(placeItem(held, { storey: storey.guid, x, y, z: 0, rot }, found));
  const joins = () => readBlocks(w()).joins.length;
  expect(joins()).toBe(1);
  const second = readBlocks(w()).items[1].item;
  // Moving one desk by 500 parts the ends, and the join goes with that change, so a single undo
  // brings back both.
  change(xformElements([second], shift(500, 0)));
  expect(joins()).toBe(0);
  await editor.undo();
  expect(joins()).toBe(1);
  // Two ends of the same desk make no join, so the count stays at the one from before.
  change(joinOp([{ a: { item: second, connector: 'Left' }, b: { item: second, connector: 'Right' } }]));
  expect(joins()).toBe(1);
});
