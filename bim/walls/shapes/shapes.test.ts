/*
 * Checks that wall bodies with sloping, stepped, leaning or curved shapes come out as closed
 * meshes, and that walls keep to the roof or ground they are tied to. The first test feeds made-up
 * cells straight to the mesher; the others open a fresh two-level house with four walls before
 * each run and change it through operations. Results are read back from the model after each
 * change, because a wall read earlier does not show it. The ground lookup in `terrain` is shared
 * by the whole module, so a test that replaces it has to put it back.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { polygonArea, type Point } from '../../../base/plane';
import { randomFrom } from '../../../base/random';
import { changeDerived, removeDerived } from '../../spaces/derived-ops';
import { placeRoof, readRoofs } from '../../roofs/roofs';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import type { Operation, OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { outlinesOf } from '../outlines';
import type { ProfilePoint, Wall } from '../wall';
import { readWalls } from '../wall-model';
import type { ModelWriter } from '../../write/writer';
import { changeWall, drawWalls } from '../wall-ops';
import { cellMesh, type Cell, type CellMesh } from './cell-mesh';
import { followGround, rebuildWallBasesOnGround, setWallBaseOnGround, terrain } from './ground';
import { heightsFor } from './heights';
import { setWallShape } from './shape-ops';
import { shapedMesh, wallCells } from './shaped-body';
import { attachChoices, attachedTop, attachTargets } from './surfaces';

/// Volume, and how many edges of triangles have no partner that runs the other way.
function solidOf({ positions, indices }: CellMesh): { volume: number; open: number } {
  // Each triangle adds the signed volume of the tetrahedron it forms with the origin. The sum is
  // the body's volume only if the mesh is closed, and it is positive only if the triangles face
  // outwards.
  let volume = 0;
  const edges = new Map<string, number>();
  for (let i = 0; i < indices.length; i += 3) {
    const [a, b, c] = [0, 1, 2].map((k) => positions[indices[i + k]]);
    volume += (a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) + a[2] * (b[0] * c[1] - b[1] * c[0])) / 6;
    for (let k = 0; k < 3; k++) {
      const [p, q] = [indices[i + k], indices[i + ((k + 1) % 3)]];
      // Both directions of an edge share one key, lower index first: 4 to 7 adds 1 to "4 7", and 7
      // to 4 takes 1 away. A closed body leaves 0 everywhere. Edges match by index, not by
      // position, so two vertices at the same place would count as open.
      const [key, by] = p < q ? [`${p} ${q}`, 1] : [`${q} ${p}`, -1];
      edges.set(key, (edges.get(key) ?? 0) + by);
    }
  }
  return { volume, open: [...edges.values()].filter(Boolean).length };
}

test('cells of any heights make one closed body', () => {
  const random = randomFrom(3);
  for (let round = 0; round < 300; round++) {
    // columns of unequal pieces, so that corners lie on the edges of neighbours
    const cells: Cell[] = [];
    let expected = 0;
    for (let x = 0; x < 3; x++) {
      const rows = 1 + Math.floor(random() * 3);
      // Each column splits its 300 mm on its own: two rows put a corner at 150, while three rows
      // next door put theirs at 100 and 200.
      for (let y = 0; y < rows; y++) {
        // Gaps give cells free sides, and a round may even end up with no cells at all.
        if (random() < 0.15) continue;
        const poly: Point[] = [[x * 100, (y * 300) / rows], [x * 100 + 100, (y * 300) / rows], [x * 100 + 100, ((y + 1) * 300) / rows], [x * 100, ((y + 1) * 300) / rows]];
        // Every third round has the same top offset for its cells, and odd rounds share one base
        // plane, so that flush and stepped neighbours both occur. The top is never below 700 - 150
        // - 150 = 400 and the base never above 40 + 15 = 55, so no cell turns inside out.
        const [p, q, r, s] = [random() - 0.5, random() - 0.5, round % 3 ? random() * 500 : 250, round % 2 ? 0 : random() * 40];
        const cell = { poly, base: ([px]: Point) => s + px / 20, top: ([px, py]: Point) => 700 + r + p * px + q * py };
        cells.push(cell);
        // For a plane over a rectangle, the mean of the four corner heights times the area is
        // exact.
        expected += poly.reduce((sum, corner) => sum + (cell.top(corner) - cell.base(corner)) / 4, 0) * polygonArea(poly);
      }
    }
    const { volume, open } = solidOf(cellMesh(cells));
    expect(open, String(round)).toBe(0);
    // The ratio keeps the tolerance relative to the size of the body. With no cells, the divisor
    // becomes 1 and the volume itself must be 0.
    expect(volume / (expected || 1), String(round)).toBeCloseTo(expected ? 1 : 0, 6);
  }
});

describe('in a model', () => {
  let house: SampleBuilding;
  let storey: number;
  // Sorted, so that two states compare equal even if the saved lines come in another order.
  const lines = () => savedText(house.w()).split('\n').sort();
  const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
  const walls = () => readWalls(house.w(), storey);
  const solid = (wall: Wall) => {
    const outline = outlinesOf(walls()).get(wall.guid)!;
    // The empty cache matters: a kept one would still hold the roof as it was before a change.
    return solidOf(shapedMesh(wall, wallCells(house.w(), wall, outline, {}).cells));
  };
  const bodyType = (wall: Wall) => house.w().file.type(house.w().bodyItemsOf(wall.id)[0]);

  beforeEach(async () => {
    house = await openBuilding([0, 3000]);
    storey = house.levels()[0].id;
    const corners: Point[] = [[0, 0], [8000, 0], [8000, 6000], [0, 6000]];
    run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  });

  test('a gable wall goes up to its roof, follows its pitch and falls back when the roof goes', () => {
    run(placeRoof({ storey: guid('level0'), seed: [4000, 3000], preset: 'gable-short', pitch: 30 }));
    const [roof] = readRoofs(house.w());
    // Taken after the roof is placed, so the three undos below must take back exactly the
    // attaching, the new pitch and the removal.
    const before = lines();
    const gable = walls().find(({ a, b }) => Math.abs(a[0] - b[0]) < 1)!;
    const plain = solid(gable);
    run(setWallShape(gable.guid, { attachTop: roof.guid }));
    const attached = () => walls().find((wall) => wall.guid === gable.guid)!;
    const heights = () => {
      const { topAt } = heightsFor(house.w(), attached());
      // Station 0 will do for every point, since this wall has no profile line and only the plan
      // point counts. The ends are read 1 mm inside the wall.
      return [1, 3000, 5999].map((y) => Math.round(topAt([gable.a[0], y], 0)));
    };
    const [low, ridge, end] = heights();
    expect(low).toBe(end);
    // From y = 1 to y = 3000 the roof climbs 2999 × tan 30°, about 1731. At 45° below, the climb
    // equals the run, 2999.
    expect(ridge - low).toBe(Math.round(2999 * Math.tan(Math.PI / 6)));
    expect(solid(attached())).toMatchObject({ open: 0 });
    expect(solid(attached()).volume).toBeGreaterThan(plain.volume);
    expect(bodyType(attached())).not.toBe('IFCEXTRUDEDAREASOLID');

    const body = () => JSON.stringify(house.w().file.params(house.w().bodyItemsOf(gable.id)[0]));
    const first = body();
    run(changeDerived(roof.guid, { pitch: 45 }));
    expect(heights()[1] - heights()[0]).toBe(2999);
    expect(body()).not.toBe(first);

    run(removeDerived([roof.guid]));
    // The wall still names the roof that is gone, so the state is 'gone' and not 'none'. With no
    // surface to cover it, its body is a plain extrusion again.
    expect(attachedTop(house.w(), attached())).toEqual({ kind: 'gone' });
    expect(bodyType(attached())).toBe('IFCEXTRUDEDAREASOLID');
    for (let i = 0; i < 3; i++) house.editor.undo();
    expect(lines()).toEqual(before);
  });

  test('walls with profile lines, leans and curves stay closed', () => {
    run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [10_000, 0], b: [14_000, 0], bulge: 0.4 }] }));
    const random = randomFrom(5);
    for (const wall of walls()) {
      for (let round = 0; round < 8; round++) {
        const line = (z: number): ProfilePoint[] => [0, 0.3, 0.5, 1].map((part) => [part * wall.len, z + random() * 900]);
        const slant = round % 2 ? [random() * 10 - 5, random() * 10 - 5] : null;
        // In round 4 the top runs between 100 and 1000 and the bottom between 0 and 900, so they
        // may cross; pieces whose top lies below their base are dropped, and what remains must
        // still be closed. Rounds 0, 3 and 6 have no bottom line.
        run(setWallShape(wall.guid, { profile: { top: line(round === 4 ? 100 : 2000), bottom: round % 3 ? line(0) : null }, slant }));
        const now = walls().find(({ guid }) => guid === wall.guid)!;
        const { volume, open } = solid(now);
        expect(open, `${wall.bulge} ${round}`).toBe(0);
        expect(volume).toBeGreaterThan(0);
      }
    }
    // A station beyond the wall's length is refused.
    expect(() => run(setWallShape(walls()[0].guid, { profile: { top: [[0, 0], [99_999, 1]], bottom: null } }))).toThrow('wshape.err.profile');
  });

  test('a wall on the ground follows it in steps, and again when it changes', () => {
    const [wall] = walls();
    expect(() => run(setWallBaseOnGround(wall.guid))).toThrow('wshape.err.noground');
    // A bad step is refused even when the wall is not to stand on the ground.
    expect(() => run(setWallBaseOnGround(wall.guid, { onGround: false, step: 19 }))).toThrow('wshape.err.step');
    const before = terrain.groundOf;
    try {
      terrain.groundOf = () => ([x]) => -x / 10;
      run(setWallBaseOnGround(wall.guid, { step: 1000 }));
      // Steps of 1000 along 8000 mm give nine points, both ends included. At the far end the
      // ground is at -8000 / 10 = -800.
      expect(walls()[0].shape!.profile!.bottom).toHaveLength(9);
      expect(heightsFor(house.w(), walls()[0]).baseAt([0, 0], 8000)).toBeCloseTo(-800, 6);
      terrain.groundOf = () => () => -250;
      // Only one of the four walls stands on the ground, hence the count of 1.
      expect(house.w().run((w) => ({ count: rebuildWallBasesOnGround(w) }))).toMatchObject({ count: 1 });
      expect(heightsFor(house.w(), walls()[0]).baseAt([0, 0], 4000)).toBeCloseTo(-250, 6);
    } finally {
      // Put back even when an expectation fails, or later tests would read the made-up ground.
      terrain.groundOf = before;
    }
  });

  test('the model brings its own ground: the surface of its site', () => {
    expect(terrain.groundOf(house.w(), house.levels()[0].id)).toBeNull();
    // falls by a tenth towards x, under a storey that stands 1 m up
    house.w().run((w) => {
      const storey = w.storeyWorld(house.levels()[0].id);
      const point = (x: number, y: number, z: number) => [w.u(x), w.u(y), w.u(z)];
      // Height drops from 100 to -900 over 10,000 mm, so it passes 0 at x = 0 and reaches -500 at
      // x = 5000. The surface starts at x = -1000, which is why x = -2000 gives null.
      const list = w.make('IFCCARTESIANPOINTLIST3D', [point(-1000, -9000, 100), point(9000, -9000, -900), point(9000, 9000, -900), point(-1000, 9000, 100)]);
      const surface = w.make('IFCTRIANGULATEDFACESET', w.H(list), null, null, [[1, 2, 3], [1, 3, 4]], null);
      const site = w.makeNamed('IFCSITE', { GlobalId: w.guid(), ObjectPlacement: w.H(w.placeAt(null, storey[12], storey[13], storey[14])) });
      w.setShape(site, [w.rep('body', 'Body', 'Tessellation', [surface])]);
    });
    const ground = terrain.groundOf(house.w(), house.levels()[0].id)!;
    expect(ground([0, 0])).toBeCloseTo(0, 6);
    expect(ground([5000, 2000])).toBeCloseTo(-500, 6);
    expect(ground([-2000, 0])).toBeNull();

    // a wall on it comes along when one of them moves
    const { guid: wall, a, b } = walls()[0];
    const low = () => Math.round(Math.min(...walls()[0].shape!.profile!.bottom!.map(([, z]) => z)));
    // The walls follow the ground inside the same run, after the work; `edit(() => 0)` changes
    // nothing itself and just lets them catch up.
    const edit = (work: (w: ModelWriter) => unknown) => house.w().run((w) => ({ done: [work(w), followGround(w)] }));
    run(setWallBaseOnGround(wall));
    edit(() => 0);
    const before = low();
    run(changeWall(wall, { a: [a[0] + 500, a[1]], b: [b[0] + 500, b[1]] }, { carryJoined: false }));
    edit(() => 0);
    // 500 mm further along a slope of one in ten lies 50 mm lower.
    expect(low()).toBe(before - 50);
    edit((w) => w.movePlacement(w.read.r(w.index.ofType('IFCSITE').at(-1)!, 'ObjectPlacement')!, 0, 0, -3000, 0));
    expect(low()).toBeLessThan(before - 1000);
  });

  test('what there is to attach to, with its heights', () => {
    run(placeRoof({ storey: guid('level0'), seed: [4000, 3000], preset: 'hip', pitch: 45, overhang: 0 }));
    // A roof offers itself to wall tops but not to wall bases.
    expect(attachChoices(house.w()).map(({ kind, top, base }) => [kind, top, base])).toEqual([['roof', true, false]]);
    const [{ z0, z1 }] = attachTargets(house.w());
    expect(z1 - 3000).toBeGreaterThan(1000);
    expect(z0).toBeLessThan(3000);
  });
});
