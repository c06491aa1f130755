/// Random edits of walls in other programs' houses: what stands in a wall stays where it is, undoing all of it gives the
/// original file, and doing it again the same walls.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { distance } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { Refusal } from '../../base/refusal';
import { deriveAfter } from '../../bim/building/rederive';
import { moveElements } from '../../bim/edit/transform/transform-ops';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { deleteWallSegment, divideWall, rejoinPieces, splitWall } from '../../bim/walls/cut-ops';
import { placeNiche } from '../../bim/walls/openings/niches';
import { addWallOpening, changeOpening, placeOpening } from '../../bim/walls/openings/opening-ops';
import { readOpenings } from '../../bim/walls/openings/opening-records';
import { setWallShape } from '../../bim/walls/shapes/shape-ops';
import { setLengthGrow } from '../../bim/walls/square';
import { swapWallType } from '../../bim/walls/type-swap';
import { wallGeom } from '../../bim/walls/wall-geometry';
import { readWalls } from '../../bim/walls/wall-model';
import { changeWall, changeWallsBy } from '../../bim/walls/wall-ops';
import type { Operation, OpResult } from '../../bim/write/operation';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

/**
 * The bound for a shift in plan and, separately, for a change of width, height or sill.
 */
const STILL = 0.7; // mm

test.skipIf(!hasData).each([
  ['ifc4/Ifc4_SampleHouse.ifc', 1],
  ['ifc4/Ifc4_SampleHouse.ifc', 2],
  ['ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 1],
  ['ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 2],
])('%s, run %i', async (name, seed) => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/${name}`)));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  // Set before the first edit, so that every change in the run goes through the same derivation.
  editor.derive = deriveAfter;
  const w = () => new ModelWriter(IfcEngine, api, mid);
  // the header tells when it was written
  const text = () => Buffer.from(api.file(mid).save()).toString('latin1').replace(/FILE_NAME.*/, '');
  const before = text();
  // The same seed gives the same edits, so a failing run can be repeated.
  const random = randomFrom(seed);
  // Needs a list that is not empty. With 10 entries a draw of 0.57 takes index 5.
  const any = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)];
  // Gives each opening by the plan position of its middle, not by its offset: when a wall is
  // split, the offset may count from another start while the window has not moved. An offset of
  // 1000 and a width of 900 are measured at 1450 along the wall.
  const standing = () => {
    const walls = new Map(readWalls(w()).map((wall) => [wall.guid, wall]));
    return readOpenings(w(), null, [...walls.values()]).map(({ guid, wallGuid, offset, width, height, sill }) => ({ guid, at: wallGeom(walls.get(wallGuid)!).at(offset + width / 2), size: [width, height, sill] }));
  };

  /// Walls with what stands in them, by their GlobalIds.
  const state = () => {
    // Numbers are rounded to a tenth at any depth, 2399.96 to 2400, so that noise from calculating
    // does not count as a difference.
    const rounded = (value: unknown) => JSON.stringify(value, (_, each) => (typeof each === 'number' ? Math.round(each * 10) / 10 || 0 : each));
    const walls = readWalls(w()).map(({ guid, a, b, t, height, shape, typeName }) => rounded([guid, a, b, t, height, shape, typeName]));
    // Sorted, since the order in which walls and openings are read says nothing about the
    // building.
    return [...walls, ...standing().map(rounded)].sort();
  };

  let done = 0;
  for (let i = 0; i < 40; i++) {
    const walls = readWalls(w());
    const wall = any(walls);
    // Undefined when the wall has no opening; the edit that needs one is then left out of the draw
    // below.
    const [opening] = readOpenings(w(), null, [wall]);
    const { guid, len, height, baseOffset } = wall;
    // The offset may fall close to the wall's end, where the box of 400 no longer fits.
    const box = { wall: guid, offset: random() * len, width: 400, height: 500, sill: baseOffset + 500 };
    // Edits after which every opening that stood before must still stand in its place. They are
    // functions so that only the drawn one is built, and so that a refusal while building it is
    // caught as well.
    const still: (() => Operation<OpResult>)[] = [
      () => splitWall(guid, { s: random() * len }),
      () => divideWall(guid, { mode: 'count', n: 3 }),
      () => deleteWallSegment(guid, 0, 150),
      () => rejoinPieces([guid, walls[walls.length - 1].guid]),
      () => addWallOpening(box),
      () => placeNiche({ ...box, depth: 30, face: 'left' }),
      () => placeOpening({ ...box, typeKey: 'win-fixed' }),
      () => setWallShape(guid, { slant: [4] }),
      () => changeWall(guid, { height: height + 100 }),
      () => moveElements([{ guid, dx: 0, dy: 9000 }], { copy: true }),
    ];
    // These may shift openings by intent: they change a length, a wall type or an offset. They are
    // only tested through undo and redo.
    const moving: (() => Operation<OpResult>)[] = [
      () => changeWallsBy(guid, (all) => setLengthGrow(all, guid, len + 300)),
      () => swapWallType([guid], 'concrete-200'),
      ...(opening ? [() => changeOpening(opening.guid, { offset: opening.offset + 50 })] : []),
    ];
    const edit = any([...still, ...moving]);
    const old = standing();
    try {
      editor.modelChange(edit(), { label: 'x' });
      done++;
    } catch (error) {
      // A refusal is a proper answer to a random edit and the round just does not count. Any other
      // error fails the test.
      if (!(error instanceof Refusal)) throw error;
      continue;
    }
    // Found by identity, since the lists hold the very functions that were drawn.
    if (!still.includes(edit)) continue;
    const now = new Map(standing().map((each) => [each.guid, each]));
    // Matched by GlobalId, whichever wall now holds the opening. One that has disappeared does not
    // stay; one that the edit added is not asked for.
    const stays = ({ guid: own, at, size }: (typeof old)[number]) => {
      const there = now.get(own);
      return !!there && distance(at, there.at) < STILL && size.every((mm, k) => Math.abs(mm - there.size[k]) < STILL);
    };
    // The message is the source text of the drawn function, which names the edit that moved
    // something.
    expect(old.filter((each) => !stays(each)), `${edit}`).toEqual([]);
  }
  // Without this the test would also pass if nearly all 40 edits were refused.
  expect(done).toBeGreaterThan(15);
  const last = state();
  while (editor.undo()) { /* all of it */ }
  // Undo must bring back the file's text itself, apart from the header line that `text` takes out.
  expect(text() === before).toBe(true);
  while (editor.redo()) { /* and again */ }
  // After redo the walls and openings are compared, not the text of the file.
  expect(state()).toEqual(last);
});
