/// What it costs to move a wall of a two-storey house with its sockets and circuits, foundation, tiles and a lined room,
/// against the same house without.

import type { SampleBuilding } from '../bim/building/sample-building';
import { circuitsFromLabels } from '../bim/electrical/circuits';
import '../bim/electrical/device-motions';
import { placeDevices, readDevices, type DeviceSpec } from '../bim/electrical/devices';
import { addFinishWalls } from '../bim/finishes/linings';
import { wallFinishOp } from '../bim/finishes/wall-finish-model';
import { withType, withZone } from '../bim/finishes/wall-finishes';
import { readRooms } from '../bim/spaces/spaces';
import { placeFoundation } from '../bim/structure/foundations';
import { readWalls } from '../bim/walls/wall-model';
import { house, movedWall } from './tools/moved-wall';

const OUTLETS = 6; // on each wall

export default async function fitted(): Promise<Record<string, number>> {
  // Two houses of their own, because fitting out changes the model it is given.
  const [bare, full] = [await house(), await house()];
  fitOut(full);
  return { [`move a wall among ${readDevices(full.w()).length} devices with circuits and finishes, against none`]: movedWall(bare, full) };
}

function fitOut({ editor, w, levels }: SampleBuilding): void {
  const walls = readWalls(w());
  // Walls name their storey by id, while the device specs want its guid.
  const storeys = new Map(levels().map(({ id, guid }) => [id, guid]));
  // The six sockets of a wall sit at offsets 400, 900 and so on to 2900, on alternating sides.
  // Circuit labels repeat after 20 walls, so walls 0 and 20 share label '0'.
  const specs = walls.flatMap((wall, n) =>
    Array.from({ length: OUTLETS }, (_, k): DeviceSpec => ({ level: storeys.get(wall.storey)!, kind: 'socket', wall: wall.guid, side: k % 2 ? 1 : -1, offset: 400 + k * 500, at: wall.a, circuit: String(n % 20) })));
  // The board goes in ahead of the sockets, and the next step takes the first device that is read.
  editor.modelChange(placeDevices([{ level: levels()[0].guid, kind: 'board', at: [1000, 1000] }, ...specs]));
  editor.modelChange(circuitsFromLabels(readDevices(w())[0].guid));
  editor.modelChange(placeFoundation({ level: levels()[0].guid, seed: [1000, 1000], kind: 'crawl' }));
  // Only the first room is lined. A house without rooms would fail on the next line.
  const [room] = readRooms(w());
  editor.modelChange(addFinishWalls({ storey: levels()[0].guid, room: room.guid, seed: room.seed }));
  // The start value adds the type 't' before any zone refers to it. The reduction then carries one
  // document through all the walls, so the tiles are a single change to the model.
  editor.modelChange(wallFinishOp((doc) => walls.reduce(
    (all, { guid }) => withZone(all, guid, 'left', { id: `z${guid}`, name: '', kind: 'custom', type: 't', anchor: 'a', d0: 500, d1: 2500, v0: 0, v1: 1500, top: false }),
    withType(doc, { id: 't', name: 'Tiles', kind: 'tile', layers: [{ role: 'finish', material: 'Tile', thickness: 8 }], tile: { w: 200, h: 200, joint: 2 } }),
  )));
}
