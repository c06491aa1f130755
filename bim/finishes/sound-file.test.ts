/// Whatever a house is made of is written as its schema asks for it, in each of the schemas.

import { expect, test } from 'vitest';
import { placePlanSymbol } from '../annotation/symbols/plan-symbols';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { circuitsFromLabels } from '../electrical/circuits';
import { placeDevices, readDevices } from '../electrical/devices';
import { placeFloor } from '../floors/place-floor';
import { readLoopFloors } from '../floors/loop-floors';
import { frameHosts } from '../framing/framings';
import { heldOf, MODELS } from '../library/furniture';
import { placeItem } from '../library/placed';
import { placeDormer } from '../roofs/dormers';
import { changeGutters } from '../roofs/gutter-elements';
import { placeRoofPlane } from '../roofs/roof-planes';
import { placeRoof, readRoofs } from '../roofs/roofs';
import { readRooms } from '../spaces/spaces';
import { placeRailing } from '../stairs/railings/railings';
import { STAIR_KINDS } from '../stairs/stair-layout';
import { placeStair } from '../stairs/stairs';
import { placeFoundation } from '../structure/foundations';
import { placeOpening } from '../walls/openings/opening-ops';
import { readWalls } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import { guid } from '../write/sample-model';
import { unsoundLines } from '../write/sound-lines';
import { addFinishWalls } from './linings';
import { wallFinishOp } from './wall-finish-model';
import { withType, withZone } from './wall-finishes';

/**
 * The corners of an 11 by 8 m house. What is not part of it is placed beyond these bounds, such as
 * the lean-to roof from x = 12 000 and the stairs from y = 15 000.
 */
const CORNERS: Point[] = [[0, 0], [11_000, 0], [11_000, 8000], [0, 8000]];

// Each schema gets a building of its own, filled step by step and checked once at the end. The
// order matters, as later steps look up walls, roofs, floors and rooms made by earlier ones.
test.each(['IFC2X3', 'IFC4', 'IFC4X3_ADD2'])('all that belongs to a house is sound in %s', async (schema) => {
  const { editor, w, levels } = await openBuilding([0, 2800, 5600], { schema });
  // Passes on the operation alone, so the steps below need no label.
  const run: typeof editor.modelChange = (operation) => editor.modelChange(operation);
  const [ground, first] = levels().map((level) => level.guid);
  // The walls of each storey reach up to the next level. The third level carries no walls here and
  // serves only as the top of the second storey.
  for (const [storey, topLevel] of [[ground, first], [first, guid('level2')]]) {
    // The remainder joins the fourth corner to the first. Without it the ring would stay open and
    // the floor would have no closed outline to fill.
    run(drawWalls({ storey, typeKey: 'int-2x6', topLevel, segs: CORNERS.map((a, i) => ({ a, b: CORNERS[(i + 1) % 4] })) }));
    run(placeFloor({ storey, seed: [2500, 2000], mode: 'building' }));
  }
  // Taken before any lining exists, so the framing further down gets only the walls of the house.
  const walls = readWalls(w()).map((wall) => wall.guid);
  // One opening for each of the first four walls. From 1500 to 2700 it fits the shorter sides of
  // 8000 as well.
  for (const [i, typeKey] of ['door-single', 'window-double', 'door-sliding', 'win-louvred'].entries()) run(placeOpening({ wall: walls[i], typeKey, offset: 1500, width: 1200, height: 1200, sill: 300 }));
  run(placeRoof({ storey: first, seed: [3000, 3000], preset: 'hip', pitch: 40 }));
  // Read back for its guid, which the dormer and the gutters need.
  const [roof] = readRoofs(w());
  run(placeDormer({ roof: roof.guid, at: [4000, 600] }));
  run(changeGutters(roof.guid, () => ({})));
  run(placeRoofPlane({ level: ground, points: [[12_000, 0], [15_000, 0], [15_000, 4000], [12_000, 4000]], pitch: 5 }));
  // Starts lie 5000 apart for the kinds, and the row of differently built stairs stands 10 000
  // further out.
  for (const [i, kind] of STAIR_KINDS.entries()) run(placeStair({ storey: ground, start: [i * 5000, 15_000], kind }));
  for (const [i, built] of (['steel', 'strings', 'plates'] as const).entries()) run(placeStair({ storey: ground, start: [i * 6000, 25_000], kind: 'straight', built }));
  run(placeRailing({ level: first, points: [[7000, 1000], [9000, 1000], [9000, 3000]] }));
  run(placeFoundation({ level: ground, seed: [1000, 1000], kind: 'crawl' }));
  // Offsets run from 3000 to 4200 in steps of 300, past the opening in the same wall, which ends
  // at 2700.
  const devices = (['socket', 'switch', 'luminaire', 'cooker', 'socket.3ph'] as const).map((kind, i) => ({ level: ground, kind, wall: walls[0], side: 1 as const, offset: 3000 + i * 300, at: [2000, 2000] as Point, circuit: '1' }));
  run(placeDevices([{ level: ground, kind: 'board', at: [1000, 1000] }, ...devices]));
  // The circuits are made from the label '1' given to the devices, so board and devices have to be
  // there first.
  run(circuitsFromLabels(readDevices(w()).find(({ kind }) => kind === 'board')!.guid));
  run(frameHosts({ hosts: [...walls, ...[...readLoopFloors(w()), ...readRoofs(w())].map((host) => host.guid)] }));
  // The inner call adds type 't' before the zone that refers to it by that id.
  run(wallFinishOp((doc) => withZone(withType(doc, { id: 't', name: 'Tiles', kind: 'tile', layers: [{ role: 'finish', material: 'Tile', thickness: 8 }], tile: { w: 200, h: 200, joint: 2 } }), walls[0], 'left', { id: 'z', name: '', kind: 'full', type: 't', anchor: 'fill', d0: 0, d1: 0, v0: 0, v1: 0, top: true })));
  // The slice takes one room, and would quietly take none if the model had no room.
  for (const room of readRooms(w()).slice(0, 1)) run(addFinishWalls({ storey: ground, room: room.guid, seed: room.seed }));
  // Every sixth model in its first size keeps the run short; with x = i × 500 they stand 3000
  // apart.
  for (const [i, model] of MODELS.entries()) if (i % 6 === 0) run(placeItem(heldOf(model, model.sizes[0]), { storey: ground, x: i * 500, y: 50_000, z: 0, rot: 0 }));
  run(placePlanSymbol({ level: ground, set: 'plumbing', key: 'wc', name: 'Toilet', at: [0, 0], angle: 0 }));
  // the sample says nothing of who made it, which the oldest schema asks for
  const unsound = unsoundLines(editor.api.file(editor.mid!)).filter((each) => !each.includes('.OwnerHistory null'));
  // A single unsound line fails the test; the slice only limits how many are printed.
  expect(unsound.slice(0, 20)).toEqual([]);
});
