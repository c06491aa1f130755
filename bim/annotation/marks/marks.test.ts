/// Tags stand where their elements have them, say what these say, and keep out of the way.

import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { Opening, Wall } from '../../walls/wall';
import { angleSweep, refPoint } from '../notes/references';
import { chainDims } from '../notes/plan-annos';
import { wallChain } from '../notes/chains';
import { NOTHING, type PlanContext } from '../notes/plan-context';
import { defaultOffset, markPicture, wallMaterialText, type BareMark, type MarkLook, type MarkSpec } from './marks';
import { markClashes, markNudge, overlaps } from './placing';
import { DEFAULT_STYLES, fillFields, framePoints, secondText } from './tag-styles';

/**
 * `len` comes from the ends given here, before `more` is spread over it. The mark is the guid, so
 * a tag always has a word to show.
 */
const wall = (guid: string, a: Point, b: Point, more: Partial<Wall> = {}): Wall => ({
  id: 1, guid, storey: 1, name: '', mark: guid, a, b, bulge: 0, len: Math.hypot(b[0] - a[0], b[1] - a[1]), t: 200, typeKey: '', typeName: '', extSide: 'right',
  justification: 'center', baseOffset: 0, topLevel: '', topOffset: 0, fixedHeight: 0, height: 3000, lp: 1, ...more,
});
/**
 * `offset` is where the opening starts along its wall: at 1000, with a width of 1000, its middle
 * is at 1500.
 */
const opening = (guid: string, wallGuid: string, offset: number, more: Partial<Opening> = {}): Opening => ({
  id: 2, guid, wallGuid, storey: 1, kind: 'door', mark: guid, typeName: '', name: '', offset, width: 1000, height: 2000, sill: 0, face: 'left', hand: 'a', ...more,
} as Opening);
/**
 * Walls and openings are found by guid, so these must differ within one context; the ids, which
 * are alike by default, don't matter for that.
 */
const context = (walls: Wall[], openings: Opening[] = []): PlanContext => ({
  ...NOTHING, storey: 1, wallsHere: walls, walls: new Map(walls.map((each) => [each.guid, each])), openings: new Map(openings.map((each) => [each.guid, each])),
});
const look: MarkLook = { styles: DEFAULT_STYLES, units: 'mm', height: 200, turn: 0 };
/**
 * Refers to the opening D1: a context without it gives this tag no picture.
 */
const bare: BareMark = { kind: 'mark', view: '', level: '', of: 'door', ref: { k: 'o', open: 'D1' }, src: 'mark', shape: 'box', leader: false };
const tag = (offset: Point, more: Partial<MarkSpec> = {}): MarkSpec => ({ ...bare, offset, ...more });

// a room of 6 by 4 m, measured on the axes, anticlockwise with its outer faces on the right
const room = [wall('s', [0, 0], [6000, 0]), wall('e', [6000, 0], [6000, 4000]), wall('n', [6000, 4000], [0, 4000]), wall('w', [0, 4000], [0, 0])];

// The wall is 200 thick, so its outer face runs from -100 to 6100 and its inner one from 100 to
// 5900. With the door from 1000 to 2000, that leaves 1100 and 4100 outside, 900 and 3900 inside.
test.each([
  ['outside', [3000, -500], 'exterior', [1100, 1000, 4100]],
  ['inside', [3000, 500], 'interior', [900, 1000, 3900]],
] as const)('a chain %s a wall ends at the corners that are seen there', (_, clicked, face, figures) => {
  const own = context(room, [opening('D1', 's', 1000)]);
  const chain = wallChain(room[0], [...clicked], own, { view: '', level: '' }, { openings: true, overall: false });
  expect(chain.refs!.map(({ reference }) => reference)).toEqual([face, face, face, face]);
  expect(chainDims(chain.refs!.map((ref) => refPoint(ref, own)!.p), 'aligned', 0).map(({ value }) => Math.round(value))).toEqual(figures);
});

// With a model the missing opening counts, and the stored point `c` isn't used; without one, `c`
// is all there is to go by.
test('a reference to what is gone gives nothing, and the point that it had without the model', () => {
  const ref = { k: 'o', open: 'D9', edge: 's', reference: 'center', c: [1, 2] as Point };
  expect([refPoint(ref, context(room)), refPoint(ref)]).toEqual([null, { p: [1, 2] }]);
});

test.each([
  [[1, 1], 90], [[1, -1], 90], // signs choose the quarter, which is as large here
] as const)('the angle between two walls, arms %j', (signs, degrees) => {
  expect(angleSweep({ mode: 'walls', walls: ['s', 'e'], signs }, context(room))?.degrees).toBeCloseTo(degrees);
});
// The two walls are drawn in opposite directions, which counts as parallel too.
test('parallel walls have no angle', () => expect(angleSweep({ mode: 'walls', walls: ['s', 'n'], signs: [1, 1] }, context(room))).toBeNull());

// The door's middle is at 1500, and the tag is kept 200 along and 300 across. Hinges on the other
// side turn the first round, 1500 - 200 = 1300, and the other face turns the second, to -300.
test('a tag goes to the other side with the hinges and with the face of its door', () => {
  const at = (more: Partial<Opening>) => markPicture(tag([200, 300]), context(room, [opening('D1', 's', 1000, more)]), look)!.at.map(Math.round);
  expect([at({}), at({ hand: 'b' }), at({ face: 'right' })]).toEqual([[1700, 300], [1300, 300], [1700, -300]]);
});

test('a new tag stands clear of its wall, a door’s away from its leaf and a window’s outside', () => {
  // Gives the side of the wall on which the tag lands: 1 is inside the room, -1 outside. A door's
  // side changes with its face, while a window's stays outside.
  const y = (more: Partial<Opening>) => {
    const own = context(room, [opening('D1', 's', 1000, more)]);
    const offset = defaultOffset(bare, own, look, 50);
    // The walls and the swing of the leaf are in the way here, so an offset on the leaf's side
    // would fail.
    expect(markClashes([tag(offset)], [], own, look).size).toBe(0);
    return Math.sign(markPicture(tag(offset), own, look)!.at[1]);
  };
  expect([y({}), y({ face: 'right' }), y({ kind: 'window' }), y({ kind: 'window', face: 'right' })]).toEqual([-1, 1, -1, -1]);
});

test('a tag on a wall or on another tag goes to the nearest free place', () => {
  // A sliding door sweeps over nothing, so that only the other tag is in the way at 400.
  const own = context(room, [opening('D1', 's', 1000, { turn: 'slides' })]);
  // The door is in the middle of 60 m of wall, so that the steps to both sides don't get past its
  // ends.
  const long = context([wall('s', [0, 0], [60_000, 0])], [opening('D1', 's', 30_000)]);
  const inWall = markNudge([tag([0, 0])], [], long, look); // its mirror is itself, and along the wall there is only wall
  expect([inWall.list[0].offset, inWall.stuck.size]).toEqual([[0, 0], 1]);
  // The second list is fixed: its tag takes up its place but isn't moved. The mirrored place is
  // tried first, hence -400.
  const doubled = markNudge([tag([0, 400])], [tag([0, 400])], own, look);
  expect(doubled.list[0].offset).toEqual([0, -400]);
  // These triangles share the edge from [1, 0] to [1, 1] and nothing more.
  expect(overlaps([[0, 0], [1, 0], [1, 1]], [[1, 0], [2, 0], [1, 1]])).toBe(false);
});

test('a wall says its core, else its first solid layer', () => {
  // An empty material name makes a cavity, which has neither a material nor a core.
  const layers = (...all: [string, boolean][]) => wall('x', [0, 0], [1, 0], { assembly: { layers: all.map(([mat, core]) => (mat ? { t: 1, kind: 'material', mat, core } : { t: 1, kind: 'cavity' })) } as unknown as Wall['assembly'] });
  // Neighbours of the same name are said once, and the plaster is left out because there is a
  // core.
  expect(wallMaterialText(layers(['plaster', false], ['brick', true], ['brick', true], ['block', true]), [], 'core')).toBe('brick / block');
  // No layer is core here, so the first one that isn't a cavity speaks for the wall.
  expect(wallMaterialText(layers(['', false], ['board', false]), [], 'core')).toBe('board');
});

test.each([
  ['size', '900 × 2100'], ['type', 'Fire door'], ['p:Pset.Rating', 'T30'], ['f:width * height', '1.89 m²'], ['f:nonsense(', ''], ['', ''],
])('the second line %j says %j', (second, line) => {
  // The formula gives 0.9 m * 2.1 m = 1.89 m², and the line break in the type's name becomes a
  // single space.
  const door = { width: 900, height: 2100, sill: 0, mark: 'D1', typeName: ' Fire \n door' };
  expect(secondText(door, { second }, (path) => (path === 'Pset.Rating' ? 'T30' : ''))).toBe(line);
});

test('codes are filled by the element, and by a dash where it says nothing', () => {
  const element = { id: 1, name: '', type: 'Oak', mark: 'D1', width: 900, level: '', props: (path: string) => (path === 'A.B' ? 'yes' : '') };
  // A known code without a value gives a dash, whereas an unknown one stays as written.
  expect(fillFields('{mark} {type} {width} {p:A.B} {level} {other}', element, 'mm')).toBe('D1 Oak 900 mm yes – {other}');
  expect(fillFields('{mark}', null, 'mm')).toBe('–');
});

test('the points of a hexagon stand out by half the width at most', () => {
  // The sizes passed are half the width and half the height. The point stands out by 5, half of
  // the 10.
  expect(framePoints('hex', [0, 0], 10, 30)![0]).toEqual([-15, 0]);
  // Here half of 40 would allow 20, yet the point stands out by only 10.
  expect(framePoints('hex', [0, 0], 40, 10)![0]).toEqual([-50, 0]);
});
