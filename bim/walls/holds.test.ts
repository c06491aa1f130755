/*
 * Checks that locks between walls hold while walls and grid lines move, and that dimensions
 * between walls measure and survive cuts as they should. Each test draws upright walls into a
 * fresh building, adds holds or dimensions by operations, moves something and reads the resulting
 * x positions back. The pure helpers alignDistance and chainOf are also tried on plain numbers
 * without a model. A wall must be read again after a change, since the records taken earlier keep
 * their old places.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { changeGridAxis, placeGrid, removeGridAxes } from '../model/grids';
import type { Operation, OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import { splitWall } from './cut-ops';
import { readWallDimensions, resolveDimension, saveWallDimension, squareDimension, validateReferences, type DimensionRecord, type WallReference } from './dimensions';
import { alignDistance, chainOf, type MeasuredDimension } from './hold';
import type { LocationLine, Wall } from './wall';
import { addHold, alignRun, liveHolds, makeEqual, readHolds, removeHolds } from './wall-holds';
import { readWalls } from './wall-model';
import { changeWall, changeWallsBy, drawWalls } from './wall-ops';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const walls = () => readWalls(house.w());
/**
 * The x of the start point says enough, because the walls drawn here are upright. The list follows
 * the order in which the walls are read.
 */
const xs = () => walls().map(({ a }) => Math.round(a[0]));
const upright = (x: number): { a: Point; b: Point } => ({ a: [x, 0], b: [x, 4000] });
const draw = (...at: number[]) => run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', height: 3000, segs: at.map(upright) }));
const ref = (wall: Wall, station = 0.5, reference: LocationLine = 'center'): WallReference => ({ wall: wall.guid, reference, station });
const dimension = (one: Wall, two: Wall): string => {
  const record: DimensionRecord = { guid: '', refs: [ref(one), ref(two)], axis: 'aligned', offset: 300, view: 'plan:0', level: guid('level0') };
  const { id } = run(saveWallDimension(record));
  return house.w().guidOf(id!)!;
};
/**
 * Matches a refusal by its key alone, whatever else the error carries.
 */
const refused = (key: string) => expect.objectContaining({ key });

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
});

describe('locks', () => {
  test('a wall locked to a grid line follows it, reads so in its dimension, and cannot be dragged off', () => {
    run(placeGrid({ storey: guid('level0'), axes: [{ a: [1000, -500], b: [1000, 5000], tag: 'A' }] }));
    draw(1200, 5000);
    const [wall, other] = walls();
    const measured = dimension(wall, other);
    const value = () => resolveDimension(readWallDimensions(house.w()).find((each) => each.guid === measured)!, walls()).value;
    // Distances count to the left of the line's direction. For an upward line left is towards
    // smaller x, so going from 1200 to 1000 gives +200.
    const distance = alignDistance({ p: wall.a, u: [0, 1] }, { p: [1000, 0], u: [0, 1] })!;
    run(alignRun(wall.guid, distance, { kind: 'line', wall: wall.guid, ref: 'center', to: { grid: 'A' }, off: 0 }, changeWallsBy)!);
    expect([xs(), value()]).toEqual([[1000, 5000], 4000]);

    // The grid line moves by 500 and takes the locked wall along. The other wall stays at 5000, so
    // the dimension shrinks from 4000 to 3500.
    run(changeGridAxis('A', { a: [1500, -500], b: [1500, 5000], storey: guid('level0') }));
    expect([xs(), value()]).toEqual([[1500, 5000], 3500]);
    // The saved lines are sorted so that only their content is compared, not their order. A
    // refused move must leave none of them changed.
    const lines = () => savedText({ api: house.editor.api, mid: house.editor.mid! }).split('\n').sort();
    const before = lines();
    // The wall being changed may not be moved back by the solver, and a grid line is no wall that
    // could follow instead, so the hold can only be refused.
    expect(() => run(changeWall(wall.guid, upright(1700)))).toThrow(refused('walls.err.hold'));
    expect(lines()).toEqual(before);
    run(changeWall(wall.guid, { a: [1500, -900] })); // along the line it may go

    // The hold names its grid line by tag, so a new tag must be written into it, and removing the
    // line must remove the hold.
    run(changeGridAxis('A', { tag: 'Q' }));
    expect(readHolds(house.w())).toMatchObject([{ to: { grid: 'Q' } }]);
    run(removeGridAxes(['Q']));
    expect(readHolds(house.w())).toEqual([]);
  });

  test('a wall held to another one follows it, whichever of the two moves', () => {
    draw(0, 600);
    const [one, two] = walls();
    // The offset is signed to the left of the target's direction. Wall two lies 600 to the right
    // of wall one, hence -600.
    run(addHold({ kind: 'line', wall: two.guid, ref: 'center', to: { wall: one.guid, ref: 'center' }, off: -600 }));
    // Adding the same hold again must leave a single live one. Its id from this second call is the
    // one removed below.
    const { hold } = run(addHold({ kind: 'line', wall: two.guid, ref: 'center', to: { wall: one.guid, ref: 'center' }, off: -600 }));
    expect(liveHolds(house.w())).toHaveLength(1);
    run(changeWall(one.guid, upright(300)));
    expect(xs()).toEqual([300, 900]);
    // Now wall two is the one that was moved, so wall one has to follow: 1000 - 600 = 400.
    run(changeWall(two.guid, upright(1000)));
    expect(xs()).toEqual([400, 1000]);
    run(removeHolds([hold.id]));
    run(changeWall(two.guid, upright(1500)));
    expect(xs()).toEqual([400, 1500]);
  });

  test('an end stays where it is held', () => {
    draw(0);
    const [wall] = walls();
    // No point is given for the end, so the place it has now is what gets held.
    run(addHold({ kind: 'end', wall: wall.guid, end: 'a' }));
    // A held end has no wall that could follow to mend it, so even 10 mm is refused. The other end
    // stays free.
    expect(() => run(changeWall(wall.guid, { a: [0, 10] }))).toThrow(refused('walls.err.hold'));
    run(changeWall(wall.guid, { b: [0, 5000] }));
  });

  test('dimensions made equal move the walls between, and stay equal', () => {
    draw(0, 1000, 4000, 6000);
    const [a, b, c, d] = walls();
    // The dimensions are handed over out of their order in the row. Their values 1000, 3000 and
    // 2000 average 2000, so the inner walls go to 2000 and 4000 while the outer ones stay.
    run(makeEqual([dimension(a, b), dimension(c, d), dimension(b, c)]));
    expect(xs()).toEqual([0, 2000, 4000, 6000]);
    // With the last wall at 9000 the even share becomes 3000, and both walls between must move
    // again.
    run(changeWall(d.guid, upright(9000)));
    expect(xs()).toEqual([0, 3000, 6000, 9000]);
  });

  test('lines half a degree apart still align; there may be nothing to do', () => {
    // The target runs the opposite way, which must not turn the sign: the line still has to go 50
    // to its own left.
    const at = (degrees: number) => alignDistance({ p: [0, 0], u: [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)] }, { p: [0, 50], u: [-1, 0] });
    expect([at(0), at(0.4) !== null, at(0.6)]).toEqual([50, true, null]);
    expect(alignRun('x', 0.005, null, changeWallsBy)).toBeNull();
  });

  test('a chain has one wall more than dimensions, in a row', () => {
    const dim = (id: string, x0: number, x1: number, ...names: [string, string]) => ({ id, r: { value: x1 - x0, a: [x0, 0], b: [x1, 0], walls: names } as MeasuredDimension });
    // The walk starts at the first wall met that has only one dimension. Here that is C, as
    // dimension 2 comes first, so the chain reads from C to A.
    expect(chainOf([dim('2', 5, 9, 'B', 'C'), dim('1', 0, 5, 'A', 'B')])).toEqual({ dims: ['2', '1'], walls: ['C', 'B', 'A'] });
    // Two dimensions between the same pair leave no wall with just one, so there is no end to
    // start from.
    expect(chainOf([dim('1', 0, 5, 'A', 'B'), dim('2', 0, 5, 'B', 'A')])).toBeNull();
    // Four walls for three dimensions would pass the count, but B has three dimensions and the row
    // forks there.
    expect(chainOf([dim('1', 0, 5, 'A', 'B'), dim('2', 5, 9, 'B', 'C'), dim('3', 5, 8, 'B', 'D')])).toBeNull();
  });
});

describe('wall dimensions', () => {
  test('they are measured square between parallel walls', () => {
    draw(0, 3000);
    const [one, two] = walls();
    const squared = squareDimension([ref(one, 0.2), ref(two, 0.9)], 'aligned', walls());
    // Stations are fractions of a wall's length. The walls are parallel and equally long, so the
    // point square across from 0.2 is 0.2 again, whatever was picked.
    expect(squared.refs[1].station).toBeCloseTo(0.2, 9);
    // Walls that stand side by side along x have no distance to measure along y, so the axis is
    // changed.
    expect(squareDimension([ref(one), ref(two)], 'y', walls()).axis).toBe('x');
    const value = (refs: [WallReference, WallReference], more = {}) => resolveDimension({ guid: '', refs, axis: 'aligned', offset: 0, view: '', level: '', storey: one.storey, ...more }, walls());
    expect(value(squared.refs)).toMatchObject({ status: 'ok', value: 3000 });
    // The facing sides are measured here: 100 comes off at each 200 thick wall, and 3000 becomes
    // 2800.
    expect(value([ref(one, 0, 'right'), ref(two, 0, 'left')])).toMatchObject({ value: 2800 });
    // Both references may lie on one wall as long as the points differ. Its two ends give its
    // length, while the same point twice is coincident.
    expect(value([ref(one, 0), ref(one, 1)])).toMatchObject({ value: 4000 });
    expect(value([ref(one), { ...ref(two), wall: 'gone' }]).status).toBe('missing');
    expect(value([ref(one), ref(one)]).status).toBe('coincident');
    expect(value([ref(one), ref(two)], { offset: 2e7 }).status).toBe('invalid');
    expect(() => validateReferences({ refs: [ref(one), { ...ref(two), station: 2 }], axis: 'x', offset: 0 })).toThrow();
  });

  test('after a cut a dimension measures to the piece that has its place', () => {
    draw(0, 3000);
    const [one, two] = walls();
    run(saveWallDimension({ guid: '', refs: [ref(one, 0.75), ref(two)], axis: 'x', offset: 0, view: '', level: guid('level0') }));
    // Station 0.75 of 4000 is 3000 along the wall. After the cut at 2000 that lies 1000 into the
    // second piece of 2000, which makes station 0.5.
    const { parts } = run(splitWall(one.guid, { s: 2000 }));
    const [dim] = readWallDimensions(house.w());
    expect(dim).toMatchObject({ refs: [{ wall: parts[1], station: 0.5 }, { wall: two.guid }] });
  });
});
