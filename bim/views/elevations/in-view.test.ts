/// What a drag in an elevation does to the building.

import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { placeStair, readStairs, STAIR_DEFAULTS, stairHeight } from '../../stairs/stairs';
import { placeBeams, readBeams } from '../../structure/beams';
import { placeColumns } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import { guid } from '../../write/sample-model';
import type { Operation } from '../../write/operation';
import { viewFrameOf } from '../drawings/view-frame';
import { columnEndsInView, levelInView, moveBeamInView, moveOpeningInView, openingInView, stairTopInView, wallInView } from './in-view';
import { figuresOf, levelFigures } from './figures';
import { targetOf, under } from './drag';
import { catchHeight, viewItemsOf, type ViewItem } from './view-items';
import { addViewDim, addViewNote, readViewDims, readViewNotes, removeViewItems, squared } from './view-notes';

/**
 * Runs the operations that drags, drops and typed sizes make on a sample building, then checks
 * what the model holds. Each test starts with a new building, so nothing carries over from one to
 * the next. The helpers are functions that read the model at every call, because a record read
 * before an operation doesn't show what it did. The last tests need little or nothing of the
 * building and check picking and catching on made-up boxes.
 */
let house: SampleBuilding;
const run = (operation: Operation) => house.editor.modelChange(operation);
const [ground] = [guid('level0')];
/**
 * Made anew at each call, since some tests add or move levels.
 */
const south = () => viewFrameOf('elevation:south', { levels: house.levels(), sections: [] })!;
const records = () => ({ walls: readWalls(house.w()), openings: readOpenings(house.w()) });
const items = () => viewItemsOf(house.w(), south(), records());

// The levels stand at 0, 3000 and 6000; the numbers in the tests build on that.
beforeEach(async () => void (house = await openBuilding([0, 3000, 6000])));

test('a column’s top is tied to the level that it meets, and never sinks below its foot', () => {
  run(placeColumns({ storey: ground, points: [[0, 0]], height: 2500 }));
  const column = () => readColumns(house.w())[0];
  run(columnEndsInView(column().guid, { top: 3000 }));
  expect(column()).toMatchObject({ topLevel: guid('level1'), topOffset: 0, h: 3000 });
  // The tie to the level outlasts the move: 2800 is 200 below the level at 3000, so the offset is
  // -200 and not a free height.
  run(columnEndsInView(column().guid, { top: 2800 }));
  expect(column()).toMatchObject({ topLevel: guid('level1'), topOffset: -200, h: 2800 });
  // The foot would meet the top at 2800 and leave no height. The refused change must leave the
  // column as it was.
  expect(() => run(columnEndsInView(column().guid, { base: 2800 }))).toThrow('model.err.length');
  expect(column().h).toBe(2800);
});

test('a stair’s top is put on a level or gets a rise, but never one that it can’t climb', () => {
  run(placeStair({ ...STAIR_DEFAULTS, start: [0, 0], storey: ground }));
  const stair = () => readStairs(house.w())[0];
  const height = () => stairHeight(stair(), stair().storey, house.levels()).height;
  // The change counts from the present top: 3000 - 300 leaves a rise of 2700.
  run(stairTopInView(stair().guid, -300));
  expect([stair().top, height()]).toEqual(['rise', 2700]);
  // From 2700, these would leave rises of 0 and 100. Both are refused, so the stair still stands
  // at 2700 for the next step.
  for (const dz of [-2700, -2600]) expect(() => run(stairTopInView(stair().guid, dz))).toThrow('model.err.ev.stairtop');
  run(stairTopInView(stair().guid, 0, { level: guid('level1') }));
  expect([stair().top, height()]).toEqual(['level', 3000]);
});

// `seen` is the cosine of the angle. At 60° the wall of 8000 covers 4000 in the view, and the
// window of 1000 covers 500.
test.each([[0, 1], [60, 0.5]])('in a wall %i° out of the view, a window goes where it is dropped', (degrees, seen) => {
  const angle = (degrees * Math.PI) / 180;
  run(drawWalls({ storey: ground, typeKey: 'generic-200', segs: [{ a: [0, 0], b: [8000 * Math.cos(angle), 8000 * Math.sin(angle)] as Point }] }));
  const wall = items().items.find(({ kind }) => kind === 'wall')!;
  run(openingInView(south(), records(), wall, house.levels()[0], [2000, 900], { typeKey: 'win-casement', width: 1000, height: 1200 }));
  const opening = () => items().items.find(({ kind }) => kind === 'opening')!;
  // A drop at 2000 in the view means 4000 along the wall at 60°, and the window has to show up
  // again under the pointer.
  expect((opening().x0 + opening().x1) / 2).toBeCloseTo(2000, 0);
  run(moveOpeningInView(south(), records(), opening().guid, 500, 200));
  expect((opening().x0 + opening().x1) / 2).toBeCloseTo(2500, 0);
  expect(opening().x1 - opening().x0).toBeCloseTo(1000 * seen, 0);
  // The window was dropped with its sill at 900 and raised by 200.
  expect(records().openings[0].sill).toBeCloseTo(1100);
  // The moved window is now centred on 2500, so a second one can't go there. The error comes while
  // the operation is made, before anything is run.
  expect(() => openingInView(south(), records(), wall, house.levels()[0], [2500, 1500], { typeKey: 'win-casement', width: 1000, height: 1200 })).toThrow('model.err.nofit');
  // A drag far past the end and the floor is held in the wall: the offset stops at 8000 - 1000 =
  // 7000, and the sill at 0.
  run(moveOpeningInView(south(), records(), opening().guid, 90_000, -9000));
  expect([records().openings[0].offset, records().openings[0].sill].map(Math.round)).toEqual([7000, 0]);
});

test('a beam is moved along the view only where that shows it at its length', () => {
  const slanted = (degrees: number): Point => [4000 * Math.cos((degrees * Math.PI) / 180), 4000 * Math.sin((degrees * Math.PI) / 180)];
  // One beam on each side of the limit: 9° still counts as lying along the view, 11° doesn't.
  run(placeBeams({ storey: ground, segs: [9, 11].map((degrees) => ({ a: [0, 0] as Point, b: slanted(degrees) })) }));
  const [near, far] = readBeams(house.w());
  run(moveBeamInView(south(), near.guid, 500, 0));
  expect(readBeams(house.w())[0].a.map(Math.round)).toEqual([500, 0]);
  expect(() => run(moveBeamInView(south(), far.guid, 500, 0))).toThrow('model.err.ev.beamplane');
  // Up and down needs no such plane, so the beam that was refused sideways can still be raised.
  run(moveBeamInView(south(), far.guid, 0, 200));
  expect(readBeams(house.w())[1].top - far.top).toBeCloseTo(200);
});

test('levels keep 50 mm apart, and a wall needs the plane of a section', () => {
  // 3044 is 44 from the level at 3000 and too near; 3050 is exactly 50 away and allowed.
  expect(() => levelInView(south(), house.levels(), { y: 3044 })).toThrow('model.err.ev.levelnear');
  run(levelInView(south(), house.levels(), { y: 3050 }));
  // The new level splits the storey in which it lands: 50 below it and 2950 above it make up the
  // old 3000.
  expect(house.levels().map(({ elevation, height }) => [elevation, height])).toEqual([[0, 3000], [3000, 50], [3050, 2950], [6000, 3000]]);
  // An elevation has no cutting plane that would say how deep the wall stands.
  expect(() => wallInView(south(), house.levels(), { x0: 0, x1: 2000, y: 0, typeKey: 'generic-200' })).toThrow('model.err.ev.wall');
});

test('typed sizes change a wall, and its top stays tied to its level', () => {
  // Drawn from right to left, so that the length is shown to be free of the wall's direction.
  run(drawWalls({ storey: ground, typeKey: 'generic-200', topLevel: guid('level1'), segs: [{ a: [6000, 0], b: [0, 0] }] }));
  const sizes = () => figuresOf(items().items[0], south(), records(), 'center');
  expect(sizes().map(({ mm }) => Math.round(mm))).toEqual([3000, 6000]);
  run(sizes()[0].set(2700));
  // The sizes are asked for again after the first change, because a `set` works with the wall as
  // it was when the figure was made.
  run(sizes()[1].set(5000));
  expect(sizes().map(({ mm }) => Math.round(mm))).toEqual([2700, 5000]);
  // The height went from 3000 to 2700 by way of the offset: 0 + 2700 - 3000 = -300.
  expect(records().walls[0]).toMatchObject({ topLevel: guid('level1'), topOffset: -300 });
  const levels = () => items().levels;
  const [below, above] = levelFigures(levels()[1], levels(), 0);
  expect([below.mm, above.mm]).toEqual([3000, 3000]);
  // The upper level goes from 6000 to 5500. Then the middle one rises from 3000 to 3300 and takes
  // the upper one along to 5800.
  run(above.set(2500));
  run(levelFigures(levels()[1], levels(), 0)[0].set(3300));
  expect(levels().map(({ elevation }) => elevation)).toEqual([0, 3300, 5800]);
});

test('notes and dimensions keep to their view, and a removed one’s name is free again', () => {
  const view = 'elevation:south';
  for (const text of ['one', 'two', 'three']) run(addViewNote({ view, x: 0.4, y: 0, text }));
  run(removeViewItems({ notes: ['note-2'] }));
  // The new note gets the freed name and is read in its place, between the first and the third.
  run(addViewNote({ view, x: 0, y: 0, text: 'again' }));
  expect(readViewNotes(house.w(), view).map(({ id, text }) => `${id} ${text}`)).toEqual(['note-1 one', 'note-2 again', 'note-3 three']);
  expect(readViewNotes(house.w(), 'elevation:north')).toEqual([]);
  // With both sides equal, the line is made level.
  expect(squared([0, 0], [300, 300])).toEqual([[0, 0], [300, 0]]);
  // A length of 9 is refused, and the 10 further down is taken.
  expect(() => run(addViewDim({ view, a: [0, 0], b: [9, 0] }))).toThrow('model.err.ev.dim');
  expect(() => run(addViewDim({ view: 'plan:x', a: [0, 0], b: [90, 0] }))).toThrow('model.err.ev.view');
  // The slight slant is gone from the result, which is 10 long. No offset is given, so 8 is the
  // default.
  run(addViewDim({ view, a: [0, 0], b: [10, 1] }));
  expect(readViewDims(house.w(), view)).toMatchObject([{ len: 10, off: 8 }]);
  // One operation removes both kinds, and a single missing name stops all of it: the dimension
  // that does exist is still there afterwards.
  expect(() => run(removeViewItems({ dims: ['dim-1'], notes: ['note-9'] }))).toThrow('model.err.gone');
  expect(readViewDims(house.w(), view)).toHaveLength(1);
});

const box = (kind: ViewItem['kind'], guidOf: string, x0: number, y0: number, x1: number, y1: number): ViewItem => ({ kind, guid: guidOf, id: 1, storey: 1, x0, y0, x1, y1 });

test('the smallest comes first under a click, and of equal ones that in front', () => {
  // The order of the list tells what is in front: the beam and the column have the same box, and
  // the later one, the column, comes first.
  const all = [box('wall', 'w', 0, 0, 5000, 3000), box('opening', 'o', 1000, 900, 2000, 2100), box('beam', 'b', 3000, 0, 3300, 3000), box('column', 'c', 3000, 0, 3300, 3000)];
  const at = (p: Point) => under({ items: all }, p).map(({ kind }) => kind);
  // A click may miss by 20 mm: the column ends at 3300, so 3319 still hits it and 3321 finds only
  // the wall.
  expect([at([1500, 1000]), at([3100, 1000]), at([3319, 10]), at([3321, 10])]).toEqual([['opening', 'wall'], ['column', 'beam', 'wall'], ['column', 'beam', 'wall'], ['wall']]);
});

test('a dragged height is caught by levels first, once it has gone some way, unless Alt is held', () => {
  const column = box('column', 'c', 0, 0, 300, 2500);
  // The wall's top at 2995 is put just under the level at 3000, so that both could catch the same
  // height.
  const all = { items: [column, box('wall', 'w', 0, 0, 5000, 2995)], levels: house.levels().map((level) => ({ ...level, y: level.elevation })) };
  const to = (y: number, free = false) => targetOf({ item: column, grip: 'top', from: [150, 2500] }, [150, y], all, 10, free).y;
  // 2950 is nearer to the wall's top, yet the level takes it; with Alt it stays at 2950. 2874 is
  // out of reach of both and is only rounded to 2870. At 2990 the level still wins, though the
  // wall's top is 5 away and the level 10.
  expect([to(2950), to(2950, true), to(2874), catchHeight(all, 2990, 10, '')?.what]).toEqual([3000, 2950, 2870, 'level']);
});
