/*
 * Checks wall finishes from plain data up to the written model. The first tests call pure
 * functions with hand-made faces and need no building: they place, resolve, cut and clean zones.
 * The later ones draw a room through an editor, put zones on its south wall and read them back as
 * schedule rows, covering elements and quantities. Each of these opens its own building, but the
 * steps inside a test build on one another, so an expected area holds only after the edits above
 * it.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { writeMethodSetting } from '../model/measuring/setting';
import { changeOpening, placeOpening } from '../walls/openings/opening-ops';
import { readOpenings } from '../walls/openings/opening-records';
import { squareMove } from '../walls/square';
import { changeWallsBy, drawWalls, removeWalls } from '../walls/wall-ops';
import { readWalls } from '../walls/wall-model';
import { quantity } from '../write/quantities';
import type { Operation, OpResult } from '../write/operation';
import { guid } from '../write/sample-model';
import { coverings, readWallFinishes, wallFaceInfo, wallFinishOp, wallFinishRows } from './wall-finish-model';
import { byFinish, cleanDoc, resolveZone, spanZone, withType, withZone, withZoneMoved, zoneFromCorners, type FinishType, type Zone } from './wall-finishes';

const face = { len: 4000, height: 2500 };
const tiles: FinishType = { id: 't', name: 'White tiles', kind: 'tile', layers: [{ role: 'finish', material: 'Tile', thickness: 8 }], tile: { w: 200, h: 200, joint: 2 } };
const zone = (id: string, more: Partial<Zone>): Zone => ({ id, name: id, kind: 'custom', type: 't', anchor: 'a', d0: 0, d1: 1000, v0: 0, v1: 1000, top: false, ...more });

test('a zone stays with the end of the wall that it is nearer to', () => {
  expect(spanZone('custom', 300, 900, 0, 500, 4000)).toMatchObject({ anchor: 'a', d0: 300, d1: 900 });
  const far = spanZone('custom', 3100, 3700, 0, 500, 4000);
  expect(far).toMatchObject({ anchor: 'b', d0: 300, d1: 900 });
  // Held by end b, 300 to 900 becomes 5000 - 900 = 4100 to 5000 - 300 = 4700. On a face of 250 the
  // same distances give -650 to -50, which is off the face altogether.
  expect(resolveZone({ ...zone('z', {}), ...far }, { ...face, len: 5000 }).rect).toMatchObject({ s0: 4100, s1: 4700 });
  expect(resolveZone({ ...zone('z', {}), ...far }, { ...face, len: 250 }).lost).toBe(true);
  // With top set the stored v1 of 900 gives way to the face height of 2500, and fill takes its
  // stations from the extent.
  expect(resolveZone(zone('z', { anchor: 'fill', top: true, v0: 900, v1: 900 }), { ...face, extent: [200, 3800] })).toEqual({ rect: { s0: 200, s1: 3800, v0: 900, v1: 2500 }, clipped: false, lost: false });
});

test('corners are cut to the face, and only rectangles are taken', () => {
  expect(zoneFromCorners([[3500, 2000], [9000, -50]], face)).toMatchObject({ anchor: 'b', d0: 0, d1: 500, v0: 0, v1: 2000 });
  // an outer face goes round its corner
  const round = zoneFromCorners([[-100, 0], [500, 500]], { ...face, extent: [-100, 4100] });
  // Here d0 is -100, so cleaning must accept a start before the wall's own end.
  expect(cleanDoc({ types: [tiles], faces: [{ wall: 'w', face: 'left', zones: [{ ...zone('z', {}), ...round }] }] }).errors).toEqual([]);
  expect(() => zoneFromCorners([[0, 0], [10, 0], [0, 10]], face)).toThrow('finishes.err.corners');
  // Three different stations, 0, 10 and 20, rule out a rectangle.
  expect(() => zoneFromCorners([[0, 0], [10, 0], [20, 10], [0, 10]], face)).toThrow('finishes.err.notrect');
  expect(() => zoneFromCorners([[0, 100], [500, 100]], face)).toThrow('finishes.err.emptyzone');
});

test.each([
  [{ zones: [{ id: 'z', type: 'gone' }] }, 'zone.type'],
  [{ zones: [null] }, 'zone'],
  [{ zones: [zone('z', { d0: 900, d1: 300 })] }, 'zone.span'],
  [{ zones: [zone('z', { v1: 0 })] }, 'zone.height'],
  [{ face: 'top', zones: [] }, 'face'],
])('a damaged face is said to be wrong (%#)', (more, code) => {
  expect(cleanDoc({ types: [tiles], faces: [{ wall: 'w', face: 'left', ...more }] }).errors[0]?.code).toBe(code);
});

async function room() {
  const own = await openBuilding([0, 2500]);
  const run = <R extends OpResult>(operation: Operation<R>) => own.editor.modelChange(operation, { label: 'x' });
  // The corners run anticlockwise, which puts the room on the left of each wall.
  const corners: Point[] = [[0, 0], [5000, 0], [5000, 4000], [0, 4000]];
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  const south = readWalls(own.w())[0].guid;
  const put = (each: Zone, side: 'left' | 'right' = 'left') => run(wallFinishOp((doc) => withZone(withType(doc, tiles), south, side, each)));
  // From mm² to m² with two decimals.
  const net = () => wallFinishRows(readWallFinishes(own.w()), own.w()).map((row) => Math.round(row.net / 1e4) / 100);
  return { ...own, run, south, put, net };
}

test('a tiled zone is listed with its net area, covers its wall, and follows it', async () => {
  const { run, south, put, net, w, editor } = await room();
  run(placeOpening({ wall: south, typeKey: 'door-single', offset: 2000, width: 900, height: 2100, sill: 0 }));
  // 4.8 m by 1.2 m is 5.76 m²; the door takes 0.9 by 1.2 of it, leaving 4.68.
  put(zone('bath', { anchor: 'fill', v1: 1200 }));
  // the face is 4.8 m long between its neighbours
  expect(net()).toEqual([4.68]);
  expect(wallFaceInfo(w(), south, 'right')!.extent).toEqual([-100, 5100]);
  const [row] = byFinish(wallFinishRows(readWallFinishes(w()), w()));
  expect([row.name, row.count, row.rooms]).toEqual(['White tiles', 1, ['1']]);
  // The bare area holds 4.68 / 0.04 = 117 tiles.
  expect(row.tiles).toBeGreaterThan(117);
  const covering = () => coverings(w()).get('bath')!.id;
  const area = () => quantity(w(), covering(), 'Qto_CoveringBaseQuantities', 'NetArea', 'area')! / 1e6;
  expect(area()).toBeCloseTo(4.68, 3);
  const [first] = [covering()];

  // The door now takes 1.0 by 1.2, so 5.76 - 1.2 = 4.56.
  run(changeOpening(readOpenings(w())[0].guid, { width: 1000 }));
  expect(area()).toBeCloseTo(4.56, 3);
  const east = readWalls(w())[1].guid;
  // A negative way pushes the east wall outwards. The face grows to 5.8 m, and 6.96 - 1.2 = 5.76;
  // the covering must keep its id.
  run(changeWallsBy(east, (all) => squareMove(all, east, -1000)));
  expect([covering(), area()]).toEqual([first, expect.closeTo(5.76, 3)]);
  const corners = w().trianglesOf(covering());
  // Across the wall the body runs from its face at 100 to 108, one tile thickness; upwards it
  // fills the zone.
  expect([1, 2].map((axis) => [Math.min, Math.max].map((pick) => Math.round(pick(...corners.filter((_, i) => i % 3 === axis)))))).toEqual([[100, 108], [0, 1200]]);

  run(removeWalls([south]));
  expect([coverings(w()).size, net()]).toEqual([0, []]);
  editor.undo();
  expect(net()).toEqual([5.76]);
});

test('of two zones that overlap the later one is seen; small openings count as the project measures', async () => {
  const { run, south, put, net, w } = await room();
  put(zone('low', { d0: 1000, d1: 3000 }));
  put(zone('high', { d0: 2000, d1: 4000, v0: 500, v1: 1500 }));
  // Each zone is 2 m²; the lower one loses the overlap of 1.0 by 0.5.
  expect(net()).toEqual([1.5, 2]);
  run(wallFinishOp((doc) => withZoneMoved(doc, south, 'left', 'low', 'up')));
  expect(net()).toEqual([1.5, 2]);
  expect(readWallFinishes(w()).faces[0].zones.map(({ id }) => id)).toEqual(['high', 'low']);
  // The window of 0.5 by 0.4 lies in the low zone only, hence 2 - 0.2 = 1.8.
  run(placeOpening({ wall: south, typeKey: 'win-casement', offset: 1200, width: 500, height: 400, sill: 100 }));
  expect(net()[1]).toBe(1.8);
  w().run((own) => void writeMethodSetting(own, 'vob-c'));
  expect(net()[1]).toBe(2);
});

test('a document that can’t be read is not written over', async () => {
  const { w, put } = await room();
  // The text breaks off inside its JSON. Reading gives an empty document, but a change must be
  // refused, since saving it would wipe the stored text.
  w().run((own) => void own.upsertPset(own.index.ofType('IFCPROJECT')[0], 'Orvane_WallFinishes', [['Finishes', 'IFCTEXT', '{"types":[']]));
  expect(readWallFinishes(w()).types).toEqual([]);
  expect(() => put(zone('z', {}))).toThrow('finishes.err.damaged');
});
