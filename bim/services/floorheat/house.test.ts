/// Floor heating in the sample house: leads go through doorways and keep to the rooms.

import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { filletPath, layLoops } from '../../../engines/floorheat';
import { inPolygon, type Point } from '../../../base/plane';
import * as IfcEngine from '../../ifc/engine';
import { doorsAndWindows } from '../../spaces/level-rooms';
import { openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { placeEquipment } from '../equipment/equipment';
import { askOf, freeOutlets, manifoldsOn, roomsToHeat } from './layout';
import { loopDefaults } from './loops';

test.each(['6', '8'])('the living room is heated from the hall, by a manifold with %s outlets', async (outlets) => {
  const opened = await openIfc(readFileSync('bim/app/sample/sample-house.ifc', 'utf8'), '');
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  const storey = w().index.withText('IFCBUILDINGSTOREY', 'Name', 'Ground floor')[0];
  placeEquipment({ storey: w().guidOf(storey)!, kind: 'manifold', values: { outlets }, x: 5250, y: 7200, z: 400, rot: 270 })({ W: IfcEngine, ...opened });
  const rooms = roomsToHeat(w(), storey);
  const [manifold] = manifoldsOn(w(), storey);
  const { doors } = doorsAndWindows(w(), storey);
  const inRooms = ([x, y]: readonly number[]) => rooms.some(({ poly }) => inPolygon(poly as Point[], [x, y]));
  const lay = (heated: typeof rooms) => layLoops(askOf(loopDefaults(true), manifold, { rooms: heated, passable: rooms.filter((room) => !heated.includes(room)), doors, blocks: [], pipes: [], outlets: freeOutlets(w(), manifold) }));
  /// Places of all pipes that lie in no room.
  const between = (found: ReturnType<typeof lay>) => found.loops.flatMap(({ points }) => {
    const { pts } = filletPath(points, 80);
    return pts.slice(1).flatMap((b, i) => Array.from({ length: 20 }, (_, k) => pts[i].map((value, c) => value + ((b[c] - value) * k) / 20))).filter((p) => !inRooms(p));
  });
  const living = lay(rooms.filter(({ poly }) => inPolygon(poly as Point[], [2000, 2000])));
  expect([living.missed, living.loops.length]).toEqual([[], 2]);
  // all leads come through the one door to the hall
  expect(between(living).filter(([x, y]) => Math.hypot(x - 5200, y - 1300) > 500)).toEqual([]);
  // the kitchen has no door to the hall, but its leads stay in the house, too
  expect(between(lay(rooms)).filter(([x, y]) => x < 300 || x > 9300 || y < 300 || y > 7500)).toEqual([]);
});
