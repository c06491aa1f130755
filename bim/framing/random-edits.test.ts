/// Whatever is done to a framed house with a stair, in whatever order: nothing stays without what it belongs to, and
/// undo leads back to the first line.

import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { Refusal } from '../../base/refusal';
import { changeLevel } from '../building/level-changes';
import { openBuilding } from '../building/sample-building';
import { placeFloor } from '../floors/place-floor';
import { readLoopFloors } from '../floors/loop-floors';
import { placeRoof, readRoofs } from '../roofs/roofs';
import { STAIR_KINDS } from '../stairs/stair-layout';
import { changeStair, placeStair, readStairs, removeStairs, STAIR_CUT } from '../stairs/stairs';
import { placeOpening, removeFromWalls } from '../walls/openings/opening-ops';
import { readWalls } from '../walls/wall-model';
import { changeWall, drawWalls } from '../walls/wall-ops';
import { savedText } from '../write/sample-model';
import { frameHosts, readFraming } from './framings';

const ring: Point[] = [[0, 0], [10_000, 0], [10_000, 5000], [6000, 5000], [6000, 9000], [0, 9000]];

// The seed decides every choice below, the kind of edit as well as its measures, so a failing run
// can be repeated from the number in its title.
test.each([3, 11])('40 edits by chance, from %d', async (seed) => {
  const random = randomFrom(seed);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)];
  const { editor, w, levels } = await openBuilding([0, 2800, 5600]);
  const commit: typeof editor.modelChange = (operation) => editor.modelChange(operation);
  const [ground, first, top] = levels();
  for (const [level, above] of [[ground, first], [first, top]]) {
    // The remainder closes the ring: the sixth wall runs from the last corner back to the first.
    // Each storey's walls end at the level above.
    commit(drawWalls({ storey: level.guid, segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % ring.length] })), typeKey: 'int-2x6', topLevel: above.guid }));
    commit(placeFloor({ storey: level.guid, seed: [2500, 2000], mode: 'building' }));
  }
  commit(placeRoof({ storey: first.guid, seed: [3000, 3000], preset: 'hip' }));
  // The hosts are framed last, when walls, floors and the roof all exist, because their guids are
  // read from the model here.
  commit(frameHosts({ hosts: [...readWalls(w()), ...readLoopFloors(w()), ...readRoofs(w())].map(({ guid }) => guid) }));
  // The state that undo has to lead back to. `steps` counts the changes of the setup, so neither
  // the undo edit nor the last loop takes back any of the house itself.
  const [text, steps] = [savedText(w()), editor.changes.length];

  const edits = [
    () => {
      const wall = pick(readWalls(w()));
      // A wall moves only across its own direction, by up to a metre either way: one that runs
      // along x changes its y, any other its x.
      const by: Point = Math.abs(wall.a[1] - wall.b[1]) < 1 ? [0, (random() - 0.5) * 2000] : [(random() - 0.5) * 2000, 0];
      commit(changeWall(wall.guid, { a: [wall.a[0] + by[0], wall.a[1] + by[1]], b: [wall.b[0] + by[0], wall.b[1] + by[1]] }));
    },
    () => commit(placeOpening({ wall: pick(readWalls(w())).guid, typeKey: 'window-double', offset: 300 + random() * 1000, width: 900, height: 1200, sill: 900 })),
    () => random() < 0.3 && commit(removeFromWalls({ walls: [pick(readWalls(w())).guid] })),
    () => commit(changeLevel(pick(levels()).guid, { elevation: pick(levels()).elevation + Math.round((random() - 0.4) * 600), shiftAbove: random() < 0.7 })),
    () => {
      // At most one stair stands at a time. Without one an edit places it; otherwise one in five
      // removes it and the rest change its kind, build or width.
      const [stair] = readStairs(w());
      if (!stair) commit(placeStair({ storey: ground.guid, start: [1500, 1500], kind: pick(STAIR_KINDS) }));
      else if (random() < 0.2) commit(removeStairs([stair.guid]));
      else commit(changeStair(stair.guid, pick([{ kind: pick(STAIR_KINDS) }, { built: pick(['solid', 'strings', 'steel'] as const) }, { width: 700 + random() * 800 }])));
    },
    () => editor.changes.length > steps && editor.undo(),
  ];
  for (let i = 0; i < 40; i++) {
    try {
      pick(edits)();
    } catch (error) {
      // A refusal is a valid outcome and the checks below still run after it, so a refused edit
      // mustn't leave half of its work behind. Any other error fails the test.
      if (!(error instanceof Refusal)) throw error; // what doesn't fit is refused
    }
    const now = w();
    const framings = readFraming(now);
    const pieces = new Set(framings.flatMap(({ parts }) => parts));
    const stairs = new Set(readStairs(now).map(({ guid }) => guid));
    // Openings that a stair cut carry its guid in their property set; openings without that entry,
    // such as windows, drop out here.
    const wells = now.index.ofType('IFCOPENINGELEMENT').flatMap((id) => now.readPset(id, STAIR_CUT)?.Stair ?? []);
    // Three kinds of leftovers are looked for: a frame whose host is gone, a member or beam that
    // belongs to no frame, and a well whose stair is gone.
    expect(framings.every(({ host }) => now.productByGuid(host) !== null)).toBe(true);
    expect([...now.index.ofType('IFCMEMBER'), ...now.index.ofType('IFCBEAM')].filter((id) => !pieces.has(id))).toEqual([]);
    expect(wells.filter((stair) => !stairs.has(String(stair)))).toEqual([]);
  }
  while (editor.changes.length > steps) editor.undo();
  // Lines are compared sorted, since undo has to bring back the same lines but not their order in
  // the file.
  expect(savedText(w()).split('\n').sort()).toEqual(text.split('\n').sort());
});
