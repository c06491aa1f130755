/*
 * Checks how a room's sides find their walls, and then how the finishes of one room are saved,
 * measured and kept in step with zones on its walls. The second test is one story on one model:
 * four walls and a door make the room, and later steps build on what earlier ones wrote, so their
 * order matters. Its figures can be worked out from a room of 5 × 4 m, 2.5 m high. At the end the
 * room loses its own set and has to be measured by another path.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { snapshotModel } from '../building/plan/snapshot';
import { openBuilding } from '../building/sample-building';
import { dropSet } from '../model/project/info';
import { ROOM_PSET } from '../spaces/spaces';
import { loopReader } from '../walls/loops/storey-loops';
import { placeOpening } from '../walls/openings/opening-ops';
import { drawWalls } from '../walls/wall-ops';
import { readWalls } from '../walls/wall-model';
import { op, type Operation, type OpResult } from '../write/operation';
import { guid } from '../write/sample-model';
import { casingInputs, finishData, readFinishes, saveFinishesOp, wallOfEdge } from './room-finish-model';
import { cleanFinishes, type FinishesDoc } from './room-finishes';
import { wallFinishOp, wallFinishRows, readWallFinishes } from './wall-finish-model';
import { withType, withZone } from './wall-finishes';
import { typeOfFinish } from './room-finishes';

// The faces lie at 50 and the margin is 5. Along the wall, the middles 4080 and 4120 fall on
// either side of the limit at 4100; the last side is too short to count.
test('a side belongs to the wall whose face it follows', () => {
  const wall = { a: [0, 0] as Point, b: [4000, 0] as Point, t: 100 };
  const at = (y: number, x0 = 0, x1 = 4000) => !!wallOfEdge([x0, y], [x1, y], [wall]);
  expect([at(50), at(54), at(57), at(50, 4030, 4130), at(50, 4070, 4170), at(50, 0, 1)]).toEqual([true, true, false, true, false, false]);
});

test('rooms are measured for their finishes, and zones of their own are left out', async () => {
  const { editor, w } = await openBuilding([0, 2500]);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  const corners: Point[] = [[0, 0], [5200, 0], [5200, 4200], [0, 4200]]; // 5 × 4 m inside
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  const south = readWalls(w())[0].guid;
  run(placeOpening({ wall: south, typeKey: 'door-single', offset: 2000, width: 900, height: 2000, sill: 0 }));
  const data = () => snapshotModel(editor);
  const room = data().derived.spaces[0].guid;
  const { doc, errors } = cleanFinishes({
    finishes: [{ id: 'p', name: 'White', kind: 'paint', coat: { cover: 10, coats: 2, waste: 0 } }, { id: 't', name: 'Floor tiles', kind: 'tile', thickness: 9, tile: { w: 500, h: 500, joint: 0 } }, { id: 'x', name: '', kind: 'paint' }],
    rooms: { [room]: { floor: 't', wall: 'p', ceiling: 'gone' }, bad: { floor: 't' } },
  });
  // The nameless finish is reported by its place in the list; the unknown 'gone' and the room
  // 'bad' go without an error.
  expect(errors).toEqual([{ code: 'name', at: '3' }]);
  run(saveFinishesOp(doc));
  expect(readFinishes(w())).toEqual(doc);
  const rows = (of: FinishesDoc = doc) => finishData(w(), of, data(), loopReader(w())).result;
  const area = () => rows().rows.map(({ surface, area: mm2 }) => `${surface} ${Math.round(mm2 / 1e4) / 100}`);
  // Walls: 18 m × 2.5 m less the door's 0.9 × 2 m is 45 − 1.8.
  expect(area()).toEqual(['floor 20', 'wall 43.2']);
  const [paint, tiles] = rows().totals;
  // 20 m² in tiles of 0.25 m² make 80; 43.2 m² in two coats at 10 m² a litre take 8.64.
  expect([tiles.tiles, paint.paint!.litres]).toEqual([80, expect.closeTo(8.64, 6)]);
  expect(paint.paint!.cans).toEqual([{ size: 10, count: 1 }]);

  const paper = { ...doc, finishes: [...doc.finishes, { id: 'w', name: 'Paper', kind: 'wallpaper' as const, thickness: 0, pattern: 'grid' as const, roll: { width: 500, length: 10_000, repeat: 0, match: 'none' as const, trim: 0 } }], rooms: { [room]: { wall: 'w' } } };
  const { rolls } = rows(paper).totals[0];
  // 18 m round the room: 36 strips of 2.5 m, four from a roll; one of them is short, over the door
  expect([rolls!.cuts.length, rolls!.rolls, Math.min(...rolls!.cuts.map(({ strip }) => strip.length))]).toEqual([36, 9, 500]);

  const zone = { id: 'z', name: '', kind: 'custom' as const, type: 't', anchor: 'a' as const, d0: 3100, d1: 4100, v0: 0, v1: 2000, top: false };
  run(wallFinishOp((walls) => withZone(withType(walls, typeOfFinish(doc.finishes[1])), south, 'left', zone)));
  // The zone of 1 × 2 m stands clear of the door and takes 2 m² from the paint.
  expect(area()).toEqual(['floor 20', 'wall 41.2']);
  run(saveFinishesOp({ ...doc, finishes: doc.finishes.map((each) => (each.id === 't' ? { ...each, name: 'Grey tiles' } : each)) }));
  expect(wallFinishRows(readWallFinishes(w()), w())[0].typeName).toBe('Grey tiles');
  expect(casingInputs(data())[0]).toMatchObject({ kind: 'door', wall: 200, exterior: false });

  // a room of another program is measured by its body
  run(op((own) => {
    const id = own.productByGuid(room)!;
    // Without this set the space no longer counts as derived, and finishData turns to
    // importedRooms.
    dropSet(own, id, ROOM_PSET);
    return { id, ids: [id] };
  }));
  expect(data().derived.spaces).toEqual([]);
  expect(area()).toEqual(['floor 20', 'wall 41.2']);
});
