/*
 * These tests pin down how rules for element marks are repaired, how patterns are read and
 * rendered, and how elements are ordered and then given marks. Most of them work on plain objects:
 * a helper builds a door from a few coordinates, and the expected order or mark follows from those
 * numbers. The last test goes through a small IFC text instead, writing marks and rules with the
 * operations and reading them back from the same open model. The tests share no state, so they can
 * run in any order.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import type { Point } from '../../../base/plane';
import { ModelWriter } from '../../write/writer';
import { openIfc, savedText } from '../../write/sample-model';
import { parsePattern, planMarks } from './number-plan';
import { cleanRule, cleanRules, gridLabel, indexOfOld, nearestRooms, orderElements, render, type FoundElement } from './number-rules';
import { marksOp, readRules, saveRulesOp } from './number-rules-model';

const door = (guid: string, x = 0, y = 0, more: Partial<FoundElement> = {}): FoundElement => ({ guid, x, y, levelId: 1, levelName: 'Ground', elevation: 0, room: '', roomTo: '', typeName: '', grid: '', props: {}, mark: '', ...more });
const marks = (...args: Parameters<typeof planMarks>) => planMarks(...args).rows.map(({ guid, mark }) => `${guid}=${mark}`);

test('a rule from anywhere is made whole', () => {
  // Each field falls back by itself: the class loses its hyphen and space, a row depth of 0 isn't
  // above zero and becomes 500, 1 isn't strictly true, and 'Width' lacks the p:Set.Property form.
  expect(cleanRule({ cls: 'ifc-door 2', rowTol: 0, restart: 'often', keepExisting: 1, orderProp: 'Width' })).toMatchObject({ cls: 'IFCDOOR2', rowTol: 500, restart: 'never', keepExisting: false, orderProp: '' });
  expect(cleanRule({ cls: '-- ' }).cls).toBe('IFCDOOR');
  expect(cleanRule({ rowTol: 100_001 }).rowTol).toBe(500);
  // 'doors' goes because names are compared without case, and the empty name and null go because
  // they have no name. Doors loses its level "x" since its scope is the model.
  const rules = cleanRules('{"rules":[{"name":" Doors ","scope":"model","level":"x"},{"name":"doors"},{"name":""},null,{"name":"W"}]}');
  expect(rules.map(({ name, level }) => [name, level])).toEqual([['Doors', ''], ['W', '']]);
  expect(cleanRules('{nothing')).toEqual([]);
});

test.each([
  ['D-{001}', 'D-007', 6],
  ['D-{001}', 'D-7', -1],
  ['D-{000+2}', 'D-007', -1],
  ['D-{000+2}', 'D-008', 4],
  ['{room}{A}', 'R.1C', 2],
  ['{room}{A}', 'Rx1C', -1], // the room's name is plain text
  ['{level}', 'Ground', 0],
])('%s reads the old mark %s as number %i', (pattern, old, index) => {
  // The index counts steps from the start: D-008 under {000+2} gives (8 − 0) / 2 = 4, while 007
  // gives 3.5 and so −1. D-7 fails earlier, because {001} asks for at least three digits.
  expect(indexOfOld(parsePattern(pattern).pieces, door('a', 0, 0, { room: 'R.1' }), old)).toBe(index);
});

test('patterns say what they don’t understand', () => {
  const keys = (pattern: string) => parsePattern(pattern).errors.map(({ key }) => key);
  expect(keys('D-{001')).toEqual(['nr.err.brace']);
  expect(keys('D-{what?}')).toEqual(['nr.err.piece']);
  expect(keys(' ')).toEqual(['nr.err.empty']);
  const { pieces } = parsePattern('{Pset_DoorCommon.FireRating}/{z}{010+10}');
  // Index 1 is the second element: one step after z is aa, and 10 + 1 × 10 is padded to 020.
  expect(render(pieces, door('a', 0, 0, { props: { 'p:Pset_DoorCommon.FireRating': 'EI30' } }), 1)).toBe('EI30/aa020');
});

test('elements are numbered in rows, columns or by a property, from the lowest level up', () => {
  const all = [door('up', 0, 0, { levelId: 2, elevation: 3000 }), door('b', 5000, 0), door('a', 0, 400), door('c', 0, 600, { props: { w: 'M10' } })];
  const order = (options: Parameters<typeof orderElements>[1]) => orderElements(all, options).map(({ guid }) => guid).join(' ');
  // With the default depth of 500 the first row starts at y = 0 and takes in a at 400 but not c at
  // 600. Within that row x decides, so a comes before b.
  expect(order({})).toBe('a b c up');
  expect(order({ by: 'across' })).toBe('a c b up');
  expect(order({ by: 'prop', prop: 'w' })).toBe('a b c up');
});

test('the plan keeps what fits, passes over taken marks and finds doubles', () => {
  const doors = [door('a', 0), door('b', 1, 0, { mark: 'D-2' }), door('c', 2), door('d', 3)];
  expect(marks({ pattern: 'D-{1}' }, doors)).toEqual(['a=D-1', 'b=D-2', 'c=D-3', 'd=D-4']);
  // b holds on to D-2 and D-3 is taken outside the list, so c moves on to D-4.
  expect(marks({ pattern: 'D-{1}', keepExisting: true }, doors, new Set(['D-3']))).toEqual(['a=D-1', 'b=D-2', 'c=D-4', 'd=D-5']);
  expect(planMarks({ pattern: 'D-{1}' }, doors, new Set(['D-3']))).toMatchObject({ dups: ['D-3'], counts: { total: 4, changed: 3, dup: 1, kept: 1 } });
  expect(planMarks({ pattern: 'D' }, doors).dups).toEqual(['D']);
  const two = doors.map((each, at) => ({ ...each, typeName: at < 2 ? 'Oak' : '', levelName: at % 2 ? 'Up' : 'Ground', levelId: at % 2 }));
  expect(marks({ pattern: '{level}{1}', restart: 'text' }, two)).toEqual(['a=Ground1', 'c=Ground2', 'b=Up1', 'd=Up2']);
  // The rows run a, c, b, d, level by level. Both Oak doors share D1 without counting as doubles,
  // while doors without a type name each get a number of their own.
  expect(planMarks({ pattern: 'D{1}', sameForLike: true }, two)).toMatchObject({ dups: [], rows: [{ mark: 'D1' }, { mark: 'D2' }, { mark: 'D1' }, { mark: 'D3' }] });
});

test('rooms and grid lines near a door', () => {
  const room = (number: string, x: number) => ({ number, poly: [[x, 0], [x + 1000, 0], [x + 1000, 1000], [x, 1000]] as Point[] });
  // The point lies inside room 1 and 600 from room 2. The last room is 1301 away, beyond the
  // default reach of 1200.
  expect(nearestRooms([500, 500], [room('2', 1100), room('1', 0), room('far', 1801)])).toEqual([{ number: '1', d: 0 }, { number: '2', d: 600 }]);
  const axes = [{ tag: 'A', a: [0, 0], b: [9, 0] }, { tag: 'B', a: [0, 50], b: [9, 50] }, { tag: '3', a: [20, 0], b: [20, 9] }] as { tag: string; a: Point; b: Point }[];
  // Axes count as endless lines: the point is past the ends of B and 3, yet lies 10 from each,
  // against 40 from A.
  expect(gridLabel([10, 40], axes)).toBe('B-3');
  expect(gridLabel([10, 40], axes.slice(2))).toBe('3');
});

test('marks go where there is a place for them; the rules are kept in the project', async () => {
  const guid = (name: string) => name.padEnd(22, '0');
  const { api, mid } = await openIfc(`#1=IFCPROJECT('${guid('p')}',$,'P',$,$,$,$,$,$);
    #2=IFCDOOR('${guid('a')}',$,'A',$,$,$,$,'old',2.,1.,$,$,$);
    #3=IFCDOOR('${guid('b')}',$,'B',$,$,$,$,'gone',2.,1.,$,$,$);
    #4=IFCSPACE('${guid('s')}',$,'1',$,$,$,$,$,$,$,$);`);
  const editor = { W: IfcEngine, api, mid };
  const rows = [['a', 'D-1'], ['b', ''], ['s', 'D-2'], ['missing', 'D-3']].map(([name, mark]) => ({ guid: guid(name), mark, old: 'x' }));
  // A space has no Tag attribute and the last GlobalId isn't in the model, so those two rows are
  // passed over; if nothing else is left, the operation throws.
  expect(marksOp(rows)(editor).ids).toEqual([2, 3]);
  const text = savedText({ api, mid });
  expect(text).toContain(`'A',$,$,$,$,'D-1',2.,1.`);
  expect(text).toContain(`'B',$,$,$,$,$,2.,1.`);
  expect(() => marksOp(rows.slice(2))(editor)).toThrow('nr.err.nothing');
  saveRulesOp([{ name: 'Doors', ...cleanRule({ pattern: 'D-{1}' }) }])(editor);
  expect(readRules(new ModelWriter(null, api, mid))).toMatchObject([{ name: 'Doors', pattern: 'D-{1}' }]);
});
