/// What it costs to move a wall of a two-storey house with its floors, roof, dormers, gutters and devices, framed down to
/// more than 3,000 pieces, against the 100 ms in which the drawing should follow. An upper outer wall takes the roof with it.

import '../bim/electrical/device-motions';
import { placeDevices, type DeviceSpec } from '../bim/electrical/devices';
import { readLoopFloors } from '../bim/floors/loop-floors';
import { placeFloor } from '../bim/floors/place-floor';
import { frameHosts, readFraming } from '../bim/framing/framings';
import { placeDormer } from '../bim/roofs/dormers';
import { changeGutters } from '../bim/roofs/gutter-elements';
import { placeRoof, readRoofs } from '../bim/roofs/roofs';
import { placeOpening } from '../bim/walls/openings/opening-ops';
import { readWalls } from '../bim/walls/wall-model';
import { changeWall } from '../bim/walls/wall-ops';
import { house } from './tools/moved-wall';

const SOON = 100; // ms
const ROUNDS = 31;
const OUTLETS = 3; // on each wall
const WALLS = { 'an inner wall': 7, 'an outer wall': 0, 'an outer wall under the roof': 38 };

export default async function wholeHouse(): Promise<Record<string, number>> {
  const { editor, w, levels } = await house();
  const run: typeof editor.modelChange = (operation) => editor.modelChange(operation);
  const [ground, upper] = levels();
  for (const { guid } of readWalls(w())) run(placeOpening({ wall: guid, typeKey: 'door-single', offset: 1500, width: 900, height: 2100, sill: 0 }));
  for (const { guid } of [ground, upper]) run(placeFloor({ storey: guid, seed: [2000, 2000], mode: 'building' }));
  run(placeRoof({ storey: upper.guid, seed: [2000, 2000], preset: 'hip', pitch: 40 }));
  const [roof] = readRoofs(w());
  for (const x of [5000, 9000, 13_000]) run(placeDormer({ roof: roof.guid, at: [x, 800] }));
  run(changeGutters(roof.guid, () => ({})));
  const outlets = readWalls(w()).flatMap(({ guid, storey, a }) =>
    Array.from({ length: OUTLETS }, (_, k): DeviceSpec => ({ level: storey === ground.id ? ground.guid : upper.guid, kind: 'socket', wall: guid, side: k % 2 ? 1 : -1, offset: 400 + k * 500, at: a })));
  run(placeDevices([{ level: ground.guid, kind: 'board', at: [1000, 1000] }, ...outlets]));
  run(frameHosts({ spacing: 300, hosts: [...readWalls(w()), ...readLoopFloors(w()), ...readRoofs(w())].map(({ guid }) => guid) }));
  const pieces = readFraming(w()).reduce((sum, { parts }) => sum + parts.length, 0);

  const move = (at: number, way: number): number => {
    const { guid, a, b } = readWalls(w())[at];
    const start = performance.now();
    run(changeWall(guid, { a: [a[0], a[1] + way], b: [b[0], b[1] + way] }));
    return performance.now() - start;
  };
  return Object.fromEntries(Object.entries(WALLS).map(([name, at]) => {
    // the shortest is what it takes when nothing else disturbs it
    const times = Array.from({ length: ROUNDS }, (_, round) => move(at, round % 2 ? 50 : -50));
    return [`move ${name} among ${pieces} pieces, against ${SOON} ms`, Math.min(...times) / SOON];
  }));
}
