/*
 * Checks the screed mesh, the falls stored with a floor and the motion that carries drains along.
 * The mesh cases use shapes whose thickness, area and ridge can be worked out by hand. The floor
 * cases commit operations to a sample building and read the falls back from the model, never
 * calling the step that follows the floor themselves, so they also show that it runs with an edit.
 * Steps within such a case build on each other and must keep their order. The table at the end
 * tries rigidMap alone.
 */
import { describe, expect, test } from 'vitest';
import { turned, type Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { readDrawnFloors, xformDrawnFloor } from '../drawn-floors';
import { op } from '../../write/operation';
import { addFloorOpening, placeDrawnFloor, removeDrawnFloors, reshapeDrawnFloor } from '../floor-ops';
import { quantity } from '../../write/quantities';
import { placeShaft, readShafts, removeShaftsOp } from '../shafts';
import { drainOnFloor, drainsOf, readFalls, rigidMap, setFalls, type FallsRecord } from './falls';
import { fallsMesh } from './falls-mesh';

const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

describe('the falls mesh', () => {
  test('rises from the drain and closes round an opening', () => {
    // one channel along a whole side: a plain wedge, less the opening's part of it
    const drains = [{ kind: 'channel' as const, a: [0, 0] as Point, b: [6000, 0] as Point }];
    // The far side lies 4000 mm from the channel, so the top reaches 20 + 0.01 * 4000 = 60. The
    // area is 24e6 less 2e6. Floor and opening are both centred on y = 2000, so the mean thickness
    // stays 40 with the opening cut out.
    const { closed, stats } = fallsMesh(rect(0, 0, 6000, 4000), [rect(1000, 1000, 2000, 3000)], { fall: 0.01, least: 20, grid: 100, drains });
    expect(stats).toMatchObject({ atDrain: 20, thickest: 60 });
    expect(stats.area).toBeCloseTo(22e6, 0);
    expect(stats.volume).toBeCloseTo(22e6 * 40, -2);
    const edges = new Map<string, number>();
    for (let i = 0; i < closed.tris.length; i += 3) {
      const t = closed.tris.slice(i, i + 3);
      for (let k = 0; k < 3; k++) edges.set(`${t[k]},${t[(k + 1) % 3]}`, (edges.get(`${t[k]},${t[(k + 1) % 3]}`) ?? 0) + 1);
    }
    // In a closed mesh with one winding, each directed edge occurs once and so does its reverse. A
    // gap leaves a reverse undefined, and a triangle wound the wrong way gives a count of 2.
    for (const [edge, count] of edges) expect([count, edges.get(edge.split(',').reverse().join())]).toEqual([1, 1]);
  });

  test('a ridge runs halfway between two drains, which is as thick as it gets at its far end', () => {
    const drains = [[1000, 1000], [5000, 1000]].map((at) => ({ kind: 'point' as const, at: at as Point }));
    const { ridges, stats } = fallsMesh(rect(0, 0, 6000, 4000), [], { fall: 0.02, least: 10, grid: 50, drains });
    expect(ridges).toHaveLength(1);
    for (const [x] of ridges[0]) expect(x).toBeCloseTo(3000, 1);
    // The ridge may run either way, hence the sorting.
    expect(ridges[0].map(([, y]) => Math.round(y)).sort((a, b) => a - b)).toEqual([0, 4000]);
    expect(stats.thickest).toBeCloseTo(10 + 0.02 * Math.hypot(2000, 3000), 1);
  });
});

describe('falls of a floor', () => {
  // Gives each case a house of its own with one floor of 4000 by 3000. The falls function reads
  // the model anew at each call, so it shows the state after the latest commit.
  const start = async () => {
    const house = await openBuilding([0]);
    const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
    commit(placeDrawnFloor({ storey: house.levels()[0].guid, points: rect(0, 0, 4000, 3000) }));
    const { guid } = readDrawnFloors(house.w())[0];
    return { house, commit, guid, falls: (): FallsRecord | undefined => readFalls(house.w())[0] };
  };

  test('drains go along with a turned floor; those that a new outline leaves out go', async () => {
    const { house, commit, guid, falls } = await start();
    const point = (x: number, y: number) => ({ kind: 'point' as const, at: [x, y] as Point });
    commit(setFalls(guid, { drains: [point(1000, 1000)] }));
    const covering = falls()!.guid;
    commit(setFalls(guid, { drains: [point(1000, 1000), point(3500, 500)] }));
    // Setting falls again rewrites the same covering and keeps its GlobalId.
    expect(falls()!.guid).toBe(covering);
    commit(op((w) => xformDrawnFloor(w, readDrawnFloors(w)[0], (p) => turned(p, Math.PI / 2))));
    expect(falls()!.falls.drains.map((drain) => drain.kind === 'point' && drain.at.map(Math.round))).toEqual([[-1000, 1000], [-500, 3500]]);
    // The turned floor reached up to y = 4000 and the new outline ends at 3000. The shape differs,
    // so the drains stay put, and the one at (-500, 3500) is left outside.
    commit(reshapeDrawnFloor(guid, rect(-3000, 0, 0, 3000)));
    expect(falls()!.falls.drains).toHaveLength(1);
    commit(removeDrawnFloors([guid]));
    expect(falls()).toBeUndefined();
    house.editor.undo();
    expect(falls()!.falls.drains).toHaveLength(1);
  });

  test('a shaft through the floor is open in its falls too, and takes a drain that it swallows', async () => {
    const { house, commit, guid, falls } = await start();
    const point = (x: number, y: number) => ({ kind: 'point' as const, at: [x, y] as Point });
    const area = () => quantity(house.w(), falls()!.id, 'Qto_CoveringBaseQuantities', 'NetArea', 'area');
    const shaft = (outline: Point[]) => placeShaft({ storey: house.levels()[0].guid, points: outline, baseOffset: -500 });
    commit(setFalls(guid, { drains: [point(1000, 1000), point(3000, 2000)] }));
    commit(shaft(rect(1500, 500, 2500, 1500)));
    expect(area()).toBeCloseTo(11e6, 0);
    // This shaft covers the drain at (3000, 2000) and takes another 1e6 from the area, which is
    // read from the stored quantity and so shows that the covering was written again.
    commit(shaft(rect(2700, 1700, 3700, 2700)));
    expect([Math.round(area()!), falls()!.falls.drains.length]).toEqual([10e6, 1]);
    commit(removeShaftsOp(readShafts(house.w()).map((each) => each.guid)));
    expect(area()).toBeCloseTo(12e6, 0);
  });

  test('settings are refused with their own reason', async () => {
    const { commit, guid } = await start();
    commit(addFloorOpening(guid, rect(1000, 1000, 2000, 2000)));
    const drain = (x: number, y: number) => [{ kind: 'point' as const, at: [x, y] as Point }];
    expect(() => commit(setFalls(guid, { limit: 2500, drains: drain(500, 500) }))).toThrow('model.err.falls.limit');
    expect(() => commit(setFalls(guid, { limit: 100, drains: drain(1500, 1500) }))).toThrow('model.err.falls.drain');
    expect(() => commit(setFalls(guid, { fall: 0.2, drains: drain(500, 500) }))).toThrow('model.err.falls.fall');
  });

  test('stored drains in metres read in mm, and bad ones are left out', async () => {
    const { w } = await openBuilding([0], { unit: '$' });
    expect(drainsOf(w(), 'p:1.5,2;c:0,0,3,0;q:5,5;p:7')).toEqual([{ kind: 'point', at: [1500, 2000] }, { kind: 'channel', a: [0, 0], b: [3000, 0] }]);
  });

  test('a channel over an opening is not on the floor', () => {
    const channel = { kind: 'channel' as const, a: [500, 1500] as Point, b: [2500, 1500] as Point };
    expect(drainOnFloor(channel, rect(0, 0, 4000, 3000))).toBe(true);
    // The channel is tested every 25 mm, so several of its points fall within the opening, which
    // is 100 mm wide.
    expect(drainOnFloor(channel, rect(0, 0, 4000, 3000), [rect(1400, 1000, 1500, 2000)])).toBe(false);
  });
});

// Turning about a corner leaves exactly one corner in place, which rigidMap must still take as a
// motion.
test.each<[string, (p: Point) => Point, boolean]>([
  ['shifted', ([x, y]) => [x + 500, y], true],
  ['turned about a corner', (p) => turned(p, Math.PI / 2), true],
  ['mirrored', ([x, y]) => [-x - 100, y], true],
  ['stretched', ([x, y]) => [x * 2, y + 900], false],
])('a floor that is %s', (_, move, rigid) => {
  const before = [[[0, 0], [4000, 0], [4000, 1000], [2000, 3000], [0, 3000]] as Point[], rect(500, 500, 1000, 900)];
  const mirrors = move([1, 0])[0] < move([0, 0])[0] && move([0, 1])[1] > move([0, 0])[1];
  // A mirrored ring is reversed to keep its winding, as rigidMap expects of a floor that was
  // mirrored.
  const after = before.map((ring) => (mirrors ? ring.map(move).reverse() : ring.map(move)));
  const map = rigidMap(before, after);
  expect(map !== null).toBe(rigid);
  if (map) for (const p of [[700, 2000], [123, 45]] as Point[]) map(p).forEach((value, i) => expect(value).toBeCloseTo(move(p)[i], 3));
});
