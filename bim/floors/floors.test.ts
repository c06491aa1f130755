/*
 * Runs the operations on drawn floors, openings, shafts, raised areas and hatches against a real
 * sample building and reads the results back from the model. Each test starts with a fresh
 * building, commits operations through its editor, then compares net areas, mesh volumes or the
 * elements read back. Most sums start from the default slab of 6 by 5 m, which has 30 m² and is
 * 200 mm thick. Refused operations are recognised by the text key they throw.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Point, Polygon } from '../../base/plane';
import { quantity } from '../write/quantities';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { readDrawnFloors } from './drawn-floors';
import { outlineProblem, simplify } from '../plan/geometry/floor-outline';
import { changeFloorArea, placeFloorArea } from './floor-areas';
import { edgeBands } from './floor-area-shape';
import { addFloorOpening, changeDrawnFloor, placeDrawnFloor, removeDrawnFloors, removeFloorOpenings, reshapeDrawnFloor } from './floor-ops';
import { placeHatch, readHatches } from './hatches';
import { changeShaftOp, placeShaft, readShafts, removeShaftsOp } from './shafts';

let house: SampleBuilding;
const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
/**
 * Reads `house` at each call, since a new building replaces it before every test. A method taken
 * from it once would keep writing to the old one.
 */
const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
const floors = () => readDrawnFloors(house.w());
const level = (n: number) => house.levels()[n].guid;
/**
 * One net area for each floor, in the order readDrawnFloors gives them, turned from mm² to m². The
 * expected lists below depend on that order.
 */
const nets = () => floors().map(({ id }) => quantity(house.w(), id, 'Qto_SlabBaseQuantities', 'NetArea', 'area')! / 1e6);
const slab = (n: number, points: Polygon = rect(0, 0, 6000, 5000)) => commit(placeDrawnFloor({ storey: level(n), points, thickness: 200 }));
/// How much solid an element has, from its triangles as the application shows them.
const volume = (id: number) => {
  const { api, mid } = house.w();
  const placed = api.GetFlatMesh(mid, id).geometries;
  // Each triangle and the origin span a tetrahedron with a signed volume of a sixth of the triple
  // product. Over a closed body with its triangles wound one way, the parts outside cancel. A
  // vertex takes six numbers, of which the first three are its position, hence the stride. The
  // placement is left out, as moving or turning a body keeps its volume.
  let sum = 0;
  for (let i = 0; i < placed.size(); i++) {
    const mesh = api.GetGeometry(mid, placed.get(i).geometryExpressID);
    const [v, t] = [mesh.GetVertexData(), mesh.GetIndexData()];
    const p = (k: number) => [v[6 * t[k]], v[6 * t[k] + 1], v[6 * t[k] + 2]];
    for (let k = 0; k < t.length; k += 3) {
      const [a, b, c] = [p(k), p(k + 1), p(k + 2)];
      sum += (a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) + a[2] * (b[0] * c[1] - b[1] * c[0])) / 6;
    }
  }
  return sum / 1e9;
};

beforeEach(async () => {
  house = await openBuilding([0, 3000, 6000]);
});

describe('drawn floors', () => {
  test('openings count against the floor, may not overlap, and stay the same on redo', () => {
    slab(0);
    const [{ guid }] = floors();
    // The opening is 1 by 2 m, so 30 m² becomes 28.
    commit(addFloorOpening(guid, rect(1000, 1000, 2000, 3000)));
    const [opening] = floors()[0].openings;
    expect(nets()).toEqual([28]);
    // crossing like a plus sign, with no corner of one inside the other
    expect(() => commit(addFloorOpening(guid, rect(500, 1500, 2500, 2000)))).toThrow('model.err.fl.hole');
    // Reaches to x = 7000, past the floor's edge at 6000.
    expect(() => commit(addFloorOpening(guid, rect(5000, 1000, 7000, 2000)))).toThrow('model.err.fl.hole');
    house.editor.undo();
    house.editor.redo();
    // Redo must bring back the same guid, because the removal below names the opening by the one
    // read before the undo.
    expect(floors()[0].openings[0].guid).toBe(opening.guid);
    // The new left edge at x = 1500 would run through the opening, which spans 1000 to 2000.
    expect(() => commit(reshapeDrawnFloor(guid, rect(1500, 0, 6000, 5000)))).toThrow('model.err.fl.hole');
    commit(removeFloorOpenings([opening.guid]));
    expect(nets()).toEqual([30]);
  });

  test('an opening goes through the floor wherever that lies and however thick it is', () => {
    slab(0);
    const [{ id, guid }] = floors();
    commit(addFloorOpening(guid, rect(1000, 1000, 2000, 3000)));
    commit(changeDrawnFloor(guid, { offset: 900, thickness: 300 }));
    // 28 m² at the new thickness of 0.3 m makes 8.4 m³. Had the opening kept its old depth or
    // height, some of its 2 m² would be solid again.
    expect(volume(id)).toBeCloseTo(28 * 0.3, 3);
  });

  // The third value is the outline before the change, or null for a new one. It matters for small
  // floors: 60 by 60 passes because it grows from 50 by 50, while 40 by 40 is refused because it
  // shrinks.
  test.each<[string, Polygon, Polygon | null, string | null]>([
    ['two corners', [[0, 0], [1000, 0]], null, 'model.err.fl.corners'],
    ['an edge of half a millimetre', [[0, 0], [1000, 0], [1000, 0.5], [0, 1000]], null, 'model.err.fl.shape'],
    ['a bow tie', [[0, 0], [1000, 1000], [1000, 0], [0, 1000]], null, 'model.err.fl.shape'],
    ['a tiny floor that grows', rect(0, 0, 60, 60), rect(0, 0, 50, 50), null],
    ['a tiny floor that shrinks', rect(0, 0, 40, 40), rect(0, 0, 50, 50), 'model.err.fl.small'],
  ])('an outline with %s', (_, next, prev, problem) => expect(outlineProblem(next, prev)).toBe(problem));

  test('simplifying drops kinks within the tolerance only', () => {
    // The corner at 0.2 is off the straight line by less than the tolerance of 1. The one at y =
    // 30 lies exactly on the right edge, so it goes as well.
    const kinked: Point[] = [[0, 0], [500, 0.2], [1000, 0], [1000, 30], [1000, 1000], [0, 1000]];
    expect(simplify(kinked, 1)).toEqual([[0, 0], [1000, 0], [1000, 1000], [0, 1000]]);
  });
});

describe('shafts', () => {
  test('a shaft through two floors makes holes and lowers the net areas; without it both come back', () => {
    for (const n of [0, 1, 2]) slab(n);
    const solid = () => floors().map(({ id }) => volume(id));
    const whole = solid();
    commit(placeShaft({ storey: level(0), points: rect(1000, 1000, 2000, 3000), top: level(2) }));
    // it starts on the lowest floor and does not cut it
    expect(nets()).toEqual([30, 28, 28]);
    // A hole of 2 m² through 0.2 m takes 0.4 m³ from each of the upper two slabs and nothing from
    // the first.
    solid().forEach((now, i) => expect(whole[i] - now).toBeCloseTo(i ? 0.4 : 0, 3));
    const [{ guid }] = readShafts(house.w());
    // Lowers the shaft's top from 6000 to 3000. The middle slab stays cut and the highest one is
    // whole again.
    commit(changeShaftOp(guid, { topOffset: -3000 }));
    expect(nets()).toEqual([30, 28, 30]);
    commit(removeShaftsOp([guid]));
    expect(nets()).toEqual([30, 30, 30]);
    expect(solid()).toEqual(whole);
    // Takes back only the removal, so the shaft returns with its lowered top.
    house.editor.undo();
    expect(nets()).toEqual([30, 28, 30]);
  });

  test('shafts that overlap take what they share once, and keep doing so when the floor is written again', () => {
    slab(1);
    const shaft = (points: Point[]) => commit(placeShaft({ storey: level(0), points }));
    shaft(rect(1000, 1000, 2000, 2000));
    shaft(rect(1500, 1000, 2500, 2000));
    // Each shaft takes 1 m² and they share 0.5, so 1.5 m² is missing from the 30. Counting the
    // shared part twice would give 28.
    expect(nets()).toEqual([28.5]);
    commit(changeDrawnFloor(floors()[0].guid, { offset: 50 }));
    expect(nets()).toEqual([28.5]);
    // What is left is one full square metre, including the part both shafts had cut.
    commit(removeShaftsOp([readShafts(house.w())[0].guid]));
    expect(nets()).toEqual([29]);
  });
});

describe('areas and hatches in a floor', () => {
  test('a raised area cuts its floor, follows it, and closes the step', () => {
    slab(0);
    const [{ guid }] = floors();
    commit(placeFloorArea({ storey: level(0), points: rect(1000, 1000, 3000, 2000), step: 150, thickness: 50 }));
    // The area of 2 by 1 m is taken out of the floor and stands as a floor of its own, second in
    // the list.
    expect(nets()).toEqual([28, 2]);
    // The area lies from 100 to 150 and its floor from -200 to 0, so the band runs from the
    // floor's underside up to the area's.
    expect(edgeBands(floors()[1])).toEqual([[-200, 100]]);
    commit(changeDrawnFloor(guid, { offset: 100 }));
    // The area's offset is its floor's plus the step: 100 + 150 = 250.
    expect(floors()[1]).toMatchObject({ offset: 250, fa: { hostTop: 100, hostBottom: -100 } });
    commit(changeFloorArea(floors()[1].guid, { step: -100 }));
    // With a step of -100 the area lies from -50 to 0 inside a floor from -100 to 100, so one gap
    // is left below it and one above.
    expect(edgeBands(floors()[1])).toEqual([[-100, -50], [0, 100]]);
    expect(() => commit(changeFloorArea(floors()[1].guid, { step: 0.5 }))).toThrow('model.err.fa.step');
    commit(removeDrawnFloors([floors()[1].guid]));
    expect(nets()).toEqual([30]);
  });

  test('a hatch belongs to the smallest floor it lies on and goes with it', () => {
    slab(0);
    commit(placeFloorArea({ storey: level(0), points: rect(1000, 1000, 3000, 2000), step: 150 }));
    const area = floors()[1].guid;
    commit(placeHatch({ storey: level(0), kind: 'floor', x: 2000, y: 1500, width: 600, length: 800, rot: 90, ladder: true }));
    expect(readHatches(house.w())).toMatchObject([{ host: area, ladder: true }]);
    // The hatch takes 0.6 × 0.8 = 0.48 m² from the area's 2 and nothing from the larger floor
    // around it.
    expect(nets()).toEqual([28, 1.52]);
    expect(() => commit(placeHatch({ storey: level(0), kind: 'floor', x: 0, y: 0, width: 600, length: 800, rot: 0 }))).toThrow('model.err.hatch.host');
    commit(removeDrawnFloors([area]));
    expect(readHatches(house.w())).toEqual([]);
    // No shaft may stay behind once the hatch has gone with its floor, or the full 30 m² would not
    // come back.
    expect(readShafts(house.w())).toEqual([]);
    expect(nets()).toEqual([30]);
  });
});
