/*
 * Runs dormers, roof windows and gutters through whole model changes and checks the result by
 * element types, stored fields and solid volumes. Most tests start from one rectangular house with
 * a gable roof, while one builds two leaning slabs by hand to stand for a roof made elsewhere.
 * Cuts are measured as the volume that the roof loses, so the boolean kernel has to be loaded
 * before any test runs. Elements are read again after changes, because undo, redo and the
 * follow-up of a change replace what was read before.
 */
import { beforeAll, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { setBooleanKernel } from '../ifc/geometry/booleans';
import { loadBooleanKernel } from '../../base/boolean-kernel';
import { Geometry } from '../ifc/geometry/products';
import { changeDerived, removeDerived } from '../spaces/derived-ops';
import { drawWalls, removeWalls } from '../walls/wall-ops';
import { readWalls } from '../walls/wall-model';
import { addElement } from '../write/elements';
import { op, type Operation, type OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import { changeDormer, placeDormer, readDormers, syncDormers } from './dormers';
import { changeGutters, guttersOf, readGutterElements, saveGuttersWithType } from './gutter-elements';
import { placeRoofWindow, syncRoofWindows } from './roof-windows';
import { placeRoof, readRoofs } from './roofs';

beforeAll(async () => setBooleanKernel(await loadBooleanKernel()));

/**
 * Millimetres, anticlockwise. Edges 0 and 2 are the long sides at y = 0 and y = 7000, and the
 * gutter slots below count on that order.
 */
const corners: Point[] = [[0, 0], [10_000, 0], [10_000, 7000], [0, 7000]];

/**
 * The walls come first, as the roof is found from a seed point inside their closed ring. Its ridge
 * runs over y = 3500, halfway between the long sides.
 */
async function house() {
  const own = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => own.editor.modelChange(operation, { label: 'x' });
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  run(placeRoof({ storey: guid('level0'), seed: [4000, 3000], preset: 'gable-short', pitch: 40, thickness: 250 }));
  // The geometry is built anew for each call, so that it shows the model as it stands after the
  // latest change. Dividing by 1e9 turns cubic millimetres into cubic metres.
  const volumeOf = (id: number) => {
    const geo = new Geometry(own.editor.api.file(own.editor.mid!));
    return geo.pieces(id).reduce((sum, piece) => sum + geo.mesh(piece.geomId)!.volume, 0) / 1e9;
  };
  return { ...own, run, volumeOf, roof: () => readRoofs(own.w())[0] };
}

test('a dormer cuts its roof, follows it, and stays while the walls are open', async () => {
  const { run, w, roof, volumeOf, editor } = await house();
  const before = volumeOf(roof().id);
  run(placeDormer({ roof: roof().guid, at: [5000, 600] }));
  const [dormer] = readDormers(w());
  // The window is there because the default size leaves room: 1600 - 360 - 240 = 1000 wide and
  // 1000 - 300 = 700 high, both at least 300. The openings are not among the parts.
  expect(dormer.parts.map((id) => w().file.type(id)).sort()).toEqual(['IFCSLAB', 'IFCWALL', 'IFCWINDOW']);
  const cut = before - volumeOf(roof().id);
  expect(cut).toBeGreaterThan(0.5);
  // closed: a body with open edges has no right volume
  for (const id of dormer.parts) expect(volumeOf(id)).toBeGreaterThan(0);
  const first = savedText(w());
  editor.undo();
  expect(readDormers(w())).toEqual([]);
  expect(volumeOf(roof().id)).toBeCloseTo(before, 3);
  editor.redo();
  expect(readDormers(w())[0].guid).toBe(dormer.guid);

  // At 40 degrees, 3000 mm of height needs 3000 / 0.839, about 3575 mm of roof inwards, even
  // before the roof's depth is added. From y = 600 that passes the ridge at 3500.
  expect(() => run(changeDormer(dormer.guid, { height: 3000 }))).toThrow();
  // Only the kind is given, so the pitch moves from 30 to the usual 8 of a shed.
  run(changeDormer(dormer.guid, { kind: 'shed' }));
  expect(readDormers(w())[0]).toMatchObject({ kind: 'shed', pitch: 8 });
  expect(savedText(w())).not.toBe(first);

  const wall = readWalls(w())[1];
  // With the ring open the roof has no shape, yet it is still in the file, so syncDormers leaves
  // the dormer as it was.
  run(removeWalls([wall.guid]));
  expect(readDormers(w())).toHaveLength(1);
  editor.undo();
  // Now the roof itself goes, and the dormer has to go with its parts, its cut in the roof and the
  // hole in its wall.
  run(removeDerived([roof().guid]));
  expect(readDormers(w())).toEqual([]);
  expect(w().index.ofType('IFCOPENINGELEMENT')).toEqual([]);
});

test('a dormer and a window stand on a roof of another program, whose slabs lean in axes of their own', async () => {
  const own = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => own.editor.modelChange(operation, { label: 'x' });
  const tilt = (40 * Math.PI) / 180;
  run(op((w) => {
    const storey = w.byGuid(guid('level1'))!;
    // two sides of 250 mm that meet over y = 3500
    const ids = [-1, 1].map((side) => {
      const id = addElement(w, { className: 'IFCSLAB', storey, name: 'Side', predefined: 'ROOF' }).id;
      // Side -1 starts at y = -500 and side 1 at y = 7500. Each has its own x axis along the eaves
      // and its z axis square to the slope, so both climb towards y = 3500.
      const at = w.axisFrame([side < 0 ? 0 : 10_000, 3500 + side * 4000, 0], [0, side * Math.sin(tilt), Math.cos(tilt)], [-side, 0, 0]);
      w.write({ ...w.touch(id), ObjectPlacement: w.H(w.make('IFCLOCALPLACEMENT', w.H(w.read.r(storey, 'ObjectPlacement')!), w.H(at))) });
      // The length along the slope: 4000 / cos 40° is about 5222 mm, which covers 4000 mm in plan.
      const long = 4000 / Math.cos(tilt);
      w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', [w.extrude(w.profile([[0, 0], [10_000, 0], [10_000, long], [0, long]]), 0, 250)])]);
      return id;
    });
    return { id: null, ids };
  }));
  const volumeOf = (id: number) => {
    const geo = new Geometry(own.editor.api.file(own.editor.mid!));
    return geo.pieces(id).reduce((sum, piece) => sum + geo.mesh(piece.geomId)!.volume, 0) / 1e9;
  };
  const { w } = own;
  const [south, north] = w().index.ofType('IFCSLAB');
  // Both slabs are equal, about 10 × 5.22 × 0.25 = 13.05 m³, so this also serves as the measure
  // for the untouched north side.
  const whole = volumeOf(south);
  run(placeDormer({ roof: w().guidOf(south)!, at: [5000, 600] }));
  const [dormer] = readDormers(w());
  // a hole as wide as the dormer, from its front to where its roof meets the side
  const cut = whole - volumeOf(south);
  expect(cut).toBeGreaterThan(0.5);
  // The bound is the dormer's width times 3 m in plan times the upright thickness, about 1.57 m³.
  // A cut placed in the wrong axes or reaching too far would break one of the two limits.
  expect(cut).toBeLessThan(1.6 * 3 * 0.25 / Math.cos(tilt));
  expect(volumeOf(north)).toBeCloseTo(whole, 6);
  for (const id of dormer.parts) expect(volumeOf(id)).toBeGreaterThan(0);

  // At x = 2000 the window is clear of the dormer, which spans 4200 to 5800, so the two cuts add
  // up.
  run(placeRoofWindow({ roof: w().guidOf(south)!, at: [2000, 1500] }));
  expect(volumeOf(south)).toBeLessThan(whole - cut - 0.1);
  // what follows a change finds nothing to do
  expect(own.w().run((each) => ({ id: syncDormers(each) + syncRoofWindows(each) })).id).toBe(0);
  // Only 500 mm are left up to the ridge, while 1000 mm of height alone needs about 1190.
  expect(() => run(placeDormer({ roof: w().guidOf(south)!, at: [5000, 3000] }))).toThrow('comforts.err.dormerhigh');
});

test('gutters hang on the eaves and go with the roof', async () => {
  const { run, w, roof, volumeOf } = await house();
  run(changeGutters(roof().guid, () => ({})));
  const slots = () => readGutterElements(w()).map(({ slot }) => slot).sort();
  // Board, gutter and pipe appear on edges 0 and 2, the eaves, and not on the gable edges 1 and 3.
  expect(slots()).toEqual(['board:0:0', 'board:2:0', 'gutter:0:0', 'gutter:2:0', 'pipe:0:0', 'pipe:2:0']);
  for (const { id } of readGutterElements(w())) expect(volumeOf(id)).toBeGreaterThan(0);
  run(removeDerived([roof().guid]));
  expect(slots()).toEqual([]);
});

test('gutters that are saved with the type of a roof come with the next roof of that type', async () => {
  const { run, w, roof } = await house();
  run(changeGutters(roof().guid, () => ({ width: 150 })));
  // The house's roof was placed without a type, so there is nothing to save to until the next line
  // gives it one.
  expect(() => run(saveGuttersWithType(roof().guid))).toThrow('gutter.notype');
  run(changeDerived([roof().guid], { typeKey: 'roof-tiled' }));
  run(saveGuttersWithType(roof().guid));
  run(removeDerived([roof().guid]));
  run(placeRoof({ storey: guid('level0'), seed: [4000, 3000], preset: 'gable-short', pitch: 30, typeKey: 'roof-tiled' }));
  // The new roof was never given gutters of its own, so the width of 150 can only have come from
  // the type.
  expect(guttersOf(w(), roof())).toMatchObject({ width: 150, edges: 'all' });
  expect(readGutterElements(w())).toHaveLength(6);
});
