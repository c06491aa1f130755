/*
 * Checks grids, columns, beams and foundations against a real sample building that is opened
 * afresh for each test, with storeys at 0, 3000 and 6000. Most tests commit operations through the
 * editor and read the model back with the same readers the tools use. Where the shape matters,
 * bounds measures the generated mesh, so a wrong body shows even if the stored properties are
 * right. Layout and naming rules are tested as plain functions without a commit. Lengths are in mm
 * throughout.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { ARC_STEP } from '../../base/arcs';
import { boxOf, type Point } from '../../base/plane';
import { setPinned } from '../model/pins';
import { op } from '../write/operation';
import { changeLevel } from '../building/level-changes';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { columnsAt, changeBeam, piecesOf, placeBeams, readBeams, setBeamCuts, shapeOf, topOf } from './beams';
import { changeColumn, placeColumns, removeColumns } from './column-ops';
import { readColumns } from './columns';
import { capSize, changeFooting, pileLayout, placeFootings, placePiles, readFootings, readPiles, removeFootings } from './footings';
import { familyFor, freeCrossings, gridLayout, gridSpacing, gridSpacingMove, nextTag, type GridAxis } from '../model/grid-lines';
import { changeGridAxis, moveGridAxes, placeGrid, readGrids, removeGridAxes, toPlan } from '../model/grids';

let house: SampleBuilding;
/**
 * Each commit is one model change of its own, so a single undo in a test takes back exactly the
 * last one.
 */
const commit = (operation: Parameters<SampleBuilding['editor']['modelChange']>[0]) => house.editor.modelChange(operation);
const level = (n: number) => house.levels()[n].guid;
/**
 * Reads the model again at each call, so it follows commits and undo; it is undefined once the
 * grid is gone.
 */
const own = () => readGrids(house.w()).find((grid) => grid.own);
const line = (tag: string, x: number): GridAxis => ({ tag, a: [x, 0], b: [x, 5000], fam: 'u' });

/// The box of an element's body in the world, in mm.
function bounds(id: number) {
  const { api, mid } = house.w();
  const placed = api.GetFlatMesh(mid, id).geometries;
  const points: [number, number, number][] = [];
  for (let i = 0; i < placed.size(); i++) {
    const { geometryExpressID, flatTransformation: m } = placed.get(i);
    const v = api.GetGeometry(mid, geometryExpressID).GetVertexData();
    // Each vertex takes six numbers, its position and then its normal; only the first three are
    // read.
    for (let k = 0; k < v.length; k += 6) {
      // The placement matrix is stored by columns: the entries for one row lie 4 apart, and the
      // shift starts at index 12.
      const at = (row: number) => m[row] * v[k] + m[row + 4] * v[k + 1] + m[row + 8] * v[k + 2] + m[row + 12];
      // The mesh is in metres with y up. The model's y is the mesh's negative z and its height is
      // the mesh's y, both times 1000 for mm.
      points.push([at(0) * 1000, -at(2) * 1000, at(1) * 1000]);
    }
  }
  const { x0, y0, x1, y1 } = boxOf(points.map(([x, y]): Point => [x, y]));
  const z = points.map((p) => p[2]);
  // Adding || 0 turns a rounded -0 into 0, because toEqual tells the two apart.
  return [x0, y0, Math.min(...z), x1, y1, Math.max(...z)].map((value) => Math.round(value) || 0);
}

beforeEach(async () => {
  house = await openBuilding([0, 3000, 6000]);
});

describe('grid lines', () => {
  test.each([['1', '2'], ['9', '10'], ['A', 'B'], ['Z', 'AA'], ['AZ', 'BA'], ['A01', 'A2'], ['B-3', 'B-4'], ['H', 'J'], ['x', 'x1'], ['', '1']])(
    'after %j comes %j',
    (tag, next) => expect(nextTag(tag)).toBe(next),
  );

  test('a layout lays numbered lines up and lettered lines across', () => {
    // The last spacing repeats: 0, 5000, 12000, then 7000 more to 19000. Without a spacing the
    // lines are 6000 apart. Each line runs 1500 past the outermost crossing, hence -1500 to 7500
    // and -1500 to 20500.
    const axes = gridLayout({ u: { count: 4, spacing: [5000, 7000] }, v: { count: 2 } });
    expect(axes.map(({ tag, a, b }) => [tag, a, b])).toEqual([
      ['1', [0, -1500], [0, 7500]],
      ['2', [5000, -1500], [5000, 7500]],
      ['3', [12000, -1500], [12000, 7500]],
      ['4', [19000, -1500], [19000, 7500]],
      ['A', [-1500, 0], [20500, 0]],
      ['B', [-1500, 6000], [20500, 6000]],
    ]);
  });

  test('a line measures from the one whose name comes before, whatever the distance', () => {
    const axes = [line('1', 0), line('2', 5000), line('3', 6000)];
    expect(gridSpacing(axes, '2')).toEqual({ from: '1', gap: 5000, n: [1, -0] });
    expect(gridSpacingMove(axes, '2', 4500)).toEqual({ a: [4500, 0], b: [4500, 5000] });
    // The first line has none before it and measures from the second, so its direction is
    // reversed.
    expect(gridSpacing(axes, '1')).toMatchObject({ from: '2', n: [-1, 0] });
    expect(gridSpacingMove(axes, '2', 0.5)).toBeNull();
  });

  // Lines that run mainly along y are of family u, those along x of family v; an exact diagonal
  // counts as u.
  test.each<[Point, 'u' | 'v']>([[[0, 1000], 'u'], [[1000, 0], 'v'], [[1000, 1000], 'u']])('a line to %j is of family %s', (b, fam) =>
    expect(familyFor([], [0, 0], b)).toBe(fam),
  );
});

describe('the own grid', () => {
  test('lines are added, renamed, copied and removed; the grid goes with the last one', () => {
    // Both lines ask for the tag 1. Placing them doesn't fail: the second one gets the next tag,
    // 2.
    commit(placeGrid({ axes: [{ a: [0, 0], b: [0, 5000], tag: '1' }, { a: [3000, 0], b: [3000, 5000], tag: '1' }] }));
    expect(own()?.axes.map(({ tag, fam }) => [tag, fam])).toEqual([['1', 'u'], ['2', 'u']]);
    // IFC wants axes both ways
    const { w } = house;
    // Both lines run the same way, yet each list in the file holds one of them. Read back, both
    // are still of family u, as checked above.
    expect(['UAxes', 'VAxes'].map((list) => w().read.refs(w().read.a(own()!.id, list)).length)).toEqual([1, 1]);
    // Unlike placing, renaming to a tag in use is refused.
    expect(() => commit(changeGridAxis('2', { tag: '1' }))).toThrow('model.err.grid.tag');
    commit(changeGridAxis('2', { tag: 'X' }));
    commit(moveGridAxes([{ tag: 'X', d: [1000, 0] }], { copy: true }));
    // X stays at 3000 and its copy lands 1000 further on. The copy takes the tag 2, which the
    // renaming has set free.
    expect(own()?.axes.map(({ tag, a }) => [tag, a[0]])).toEqual([['1', 0], ['X', 3000], ['2', 4000]]);
    commit(removeGridAxes(['1', '2', 'X']));
    expect(own()).toBeUndefined();
    expect(w().index.ofType('IFCGRIDAXIS')).toEqual([]);
    house.editor.undo();
    expect(own()?.axes).toHaveLength(3);
  });

  test('points come from and go back to the plan of a storey that is turned', () => {
    const { w } = house;
    const storey = house.levels()[0];
    // The storey is shifted by 10,000 in x and turned by 90 degrees, so its plan point [5000, 0]
    // lies at [10000, 5000] in the world. Without the turn, a mix-up of plan and world would show
    // only as a shift.
    w().run((run) => run.movePlacement(run.read.r(storey.id, 'ObjectPlacement')!, 10_000, 0, 0, 90));
    commit(placeGrid({ storey: storey.guid, axes: [{ a: [0, 0], b: [5000, 0] }] }));
    const round = (points: Point[]) => points.map((p) => p.map((value) => Math.round(value) || 0));
    expect(round([own()!.axes[0].a, own()!.axes[0].b])).toEqual([[10_000, 0], [10_000, 5000]]);
    const [{ axes: [axis] }] = toPlan(w(), storey.id, [own()!]);
    expect(round([axis.a, axis.b])).toEqual([[0, 0], [5000, 0]]);
  });
});

describe('columns', () => {
  test('six stand at the crossings of a 3 by 2 grid and grow with the level above', () => {
    commit(placeGrid({ storey: level(0), axes: gridLayout({ u: { count: 3 }, v: { count: 2 } }) }));
    const columns = () => readColumns(house.w());
    commit(placeColumns({ storey: level(0), points: freeCrossings(own()!.axes, columns()), topLevel: level(1) }));
    expect(columns()).toHaveLength(6);
    // A crossing with a column on it is no longer free, so placing again would add no second
    // column.
    expect(freeCrossings(own()!.axes, columns())).toEqual([]);
    expect(columns().map(({ id }) => bounds(id)[5])).toEqual(Array(6).fill(3000));
    // The last column stands at [12000, 6000] and is 300 square by default, which gives 150 to
    // each side.
    expect(bounds(columns()[5].id)).toEqual([11_850, 5850, 0, 12_150, 6150, 3000]);
    commit(changeLevel(level(1), { elevation: 3600 }));
    expect(columns().map(({ id }) => bounds(id)[5])).toEqual(Array(6).fill(3600));
    house.editor.undo();
    expect(bounds(columns()[0].id)[5]).toBe(3000);
  });

  test('a pinned column neither moves nor changes its height', () => {
    commit(placeColumns({ storey: level(0), points: [[0, 0]], shape: 'steel', section: 'HEA200', topLevel: level(1), baseOffset: -500 }));
    const [{ guid, id }] = readColumns(house.w());
    // HEA200 is 200 wide and 190 high. The foot is 500 below the storey and the top at the level
    // above.
    expect(bounds(id)).toEqual([-100, -95, -500, 100, 95, 3000]);
    commit(op((w) => void setPinned(w, [guid], true)));
    expect(() => commit(changeColumn(guid, { angle: 0 }))).toThrow('model.pin.err.prop');
    expect(() => commit(changeColumn(guid, { topOffset: 10 }))).toThrow('model.pin.err.prop');
    // The section may still change on a pinned column. The topOffset of 0 passes because it is
    // already 0, as the top at 3000 above shows; only a different value is refused.
    commit(changeColumn(guid, { section: 'HEB200', topOffset: 0 }));
    expect(readColumns(house.w())[0].section).toBe('HEB200');
  });
});

describe('beams', () => {
  // Heights count from the beam's own storey: 3000 - 200 = 2800, and 2600 + 100 = 2700 where the
  // index -1 finds no level. A top level below the storey can't hold the beam, and there the
  // height of 2500 stands alone, without the offset.
  test.each([
    ['below the level above', { topLevel: 1, topOffset: -200 }, 2800],
    ['at a fixed height', { topLevel: -1, height: 2600, topOffset: 100 }, 2700],
    ['bound to a level below', { from: 1, topLevel: 0, height: 2500, topOffset: 100 }, 2500],
  ])('the top of one %s', (_, { from = 0, topLevel, height = 0, topOffset }: { from?: number; topLevel: number; height?: number; topOffset: number }, top) => {
    const levels = house.levels();
    expect(topOf(levels, { storey: levels[from].id, topLevel: levels[topLevel]?.guid ?? '', height, topOffset })).toBe(top);
  });

  test('columns cut it when asked to, with a gap, and free it when they go', () => {
    commit(placeBeams({ storey: level(0), segs: [{ a: [0, 0], b: [6000, 0] }], topLevel: level(1), depth: 500 }));
    commit(placeColumns({ storey: level(0), points: [[0, 0], [3000, 0]], topLevel: level(1) }));
    const pieces = () => readBeams(house.w())[0].pieces;
    expect(pieces()).toEqual([[0, 6000]]);
    commit(setBeamCuts({ cut: true, gap: 10 }));
    // Half a column of 150 plus the gap of 10 takes 160 on each side of a column's centre. No
    // column stands at 6000, so that end stays whole.
    expect(pieces()).toEqual([[160, 2840], [3160, 6000]]);
    expect(bounds(readBeams(house.w())[0].id)).toEqual([160, -100, 2500, 6000, 100, 3000]);
    expect(() => commit(setBeamCuts({ gap: 1000.5 }))).toThrow('struct.err.beam.gap');
    // The column at 3000 goes and the two pieces join again, while the one at 0 still cuts.
    commit(removeColumns([readColumns(house.w())[1].guid]));
    expect(pieces()).toEqual([[160, 6000]]);
    // one that ends under the beam leaves it whole
    const [beam] = readBeams(house.w());
    // The beam's underside is at 2500, so this column reaches half a millimetre into it, which is
    // too little to cut. It is handed to columnsAt directly and never written to the model.
    const short = { ...readColumns(house.w())[0], h: 2500.5 };
    expect(piecesOf(house.w(), beam, { cut: true, gap: 0 }, (each) => columnsAt(house.w(), each, [short]))).toEqual([[0, 6000]]);
  });

  test.each([1, -1])('a curved one sweeps its section along the arc (bulge %i)', (bulge) => {
    commit(placeBeams({ storey: level(0), segs: [{ a: [0, 0], b: [4000, 0], bulge }], height: 3000, depth: 400 }));
    const [{ id, guid, a, b }] = readBeams(house.w());
    // a half circle that bows out to the right of the line, or to its left
    const outline = boxOf(shapeOf(a, b, bulge, 200));
    const [x0, y0, z0, x1, y1, z1] = bounds(id);
    // The mesh follows the arc in straight steps, so its box can fall a little short of the true
    // outline. The outer edge has a radius of 2000 plus half the width of 200, which is the 2100
    // used for the tolerance.
    const sag = 2100 * (1 - Math.cos(ARC_STEP));
    expect([z0, z1]).toEqual([2600, 3000]);
    for (const [is, should] of [[x0, outline.x0], [y0, outline.y0], [x1, outline.x1], [y1, outline.y1]]) expect(Math.abs(is - should)).toBeLessThan(2 * sag + 1);
    commit(changeBeam(guid, { height: 3200 }));
    expect(bounds(id)[5]).toBe(3200);
  });
});

describe('foundations', () => {
  test('the piles of a cap stand in their pattern and go with it; a lone pile stays', () => {
    const round = (points: Point[]) => points.map((p) => p.map((value) => Math.round(value * 100) / 100));
    // Three piles form an equal-sided triangle around the centre: the tip is 1000 / √3 = 577.35
    // away, the base half of that on the other side.
    expect(round(pileLayout(3, 1000))).toEqual([[0, 577.35], [-500, -288.68], [500, -288.68]]);
    // One spacing of 1200, one diameter of 300 and an edge of 150 on both sides make 1800.
    expect(capSize(4, 1200, 300)).toEqual({ width: 1800, length: 1800 });
    commit(placeFootings({ storey: level(0), points: [[0, 0]], kind: 'pilecap', piles: 3, pileSpacing: 1000 }));
    commit(placePiles({ storey: level(0), points: [[5000, 0]] }));
    // The index counts within a cap, so the lone pile starts at 0 again.
    expect(readPiles(house.w()).map(({ index }) => index)).toEqual([0, 1, 2, 0]);
    commit(removeFootings([readFootings(house.w())[0].guid]));
    expect(readPiles(house.w()).map(({ at }) => at)).toEqual([[5000, 0]]);
  });

  test('a larger cap keeps its GlobalId and gets its piles anew; the column on it goes along', () => {
    commit(placeColumns({ storey: level(0), points: [[0, 0]] }));
    commit(placeFootings({ storey: level(0), points: [[0, 0]], kind: 'pilecap', piles: 4, lowerColumns: true, top: -500 }));
    const [{ guid }] = readFootings(house.w());
    commit(changeFooting(guid, { piles: 6, top: -800 }));
    const [cap] = readFootings(house.w());
    // Six piles stand three by two at the default spacing of 900, which gives a width of 2400.
    // Their tops are at the underside of the cap, 400 below its top at -800, and the column's foot
    // has followed the cap from -500.
    expect([cap.guid, cap.width, readPiles(house.w()).map((pile) => [pile.cap, pile.top]), readColumns(house.w())[0].baseOffset]).toEqual([
      guid,
      2 * 900 + 300 + 2 * 150,
      Array(6).fill([guid, -800 - 400]),
      -800,
    ]);
    // The length has one spacing less than the width: 900 + 300 + 300 = 1500, so 750 to each side.
    expect(bounds(cap.id)).toEqual([-1200, -750, -1200, 1200, 750, -800]);
  });

  test('columns come down onto a new footing', () => {
    commit(placeColumns({ storey: level(0), points: [[0, 0], [4000, 0]], topLevel: level(1) }));
    commit(placeFootings({ storey: level(0), points: [[100, 0]], top: -600, lowerColumns: true }));
    // The first column stands 100 off the footing's centre but still on it and comes down to -600.
    // The one at 4000 is beside it and keeps its foot.
    expect(readColumns(house.w()).map(({ baseOffset }) => baseOffset)).toEqual([-600, 0]);
  });
});
