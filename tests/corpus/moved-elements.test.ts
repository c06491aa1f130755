/// Elements of other programs go through turns and mirrors as they are: their shapes stay the same, at the place
/// where the motion takes them.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newLevel } from '../../bim/building/level-changes';
import { readLevels } from '../../bim/model/levels';
import { copyToLevels } from '../../bim/edit/levels/copy-to-levels';
import { moveToLevel } from '../../bim/edit/levels/relevel-ops';
import { standOf } from '../../bim/edit/transform/hosted';
import { reflection, rotation, shift, type Motion } from '../../bim/model/moving/motions';
import { wholeOf } from '../../bim/model/moving/placed';
import { xformElements } from '../../bim/edit/transform/transform-ops';
import * as engine from '../../bim/ifc/engine';
import { cross, dot, len, sub, type Vec3 } from '../../bim/ifc/geometry/math';
import { IfcEditor } from '../../bim/model/editor';
import { readOpenings } from '../../bim/walls/openings/opening-records';
import { readWalls } from '../../bim/walls/wall-model';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

/**
 * Each call of w makes a new writer, so what is measured after an edit never goes through a writer
 * that was made before it.
 */
async function open(path: string) {
  const api = new engine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const modelID = api.OpenModel(new Uint8Array(await readFile(join(dataFolder, path))));
  const editor = new IfcEditor(engine, { api, modelID });
  return { editor, w: () => new ModelWriter(engine, api, modelID) };
}

/// How large an element is and where: its surface, its volume and the box round it. How its faces are divided into
/// triangles may change.
function measure(w: ModelWriter, id: number, motion?: Motion): number[] {
  // Nine numbers make one triangle: three corners with x, y and z in millimetres. With a motion
  // the corners are moved in plan before they are measured and keep their z, so the result says
  // what the element must measure once the model itself has gone through that motion.
  const triangles = w.trianglesOf(id);
  const box = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
  let [surface, volume] = [0, 0];
  for (let i = 0; i < triangles.length; i += 9) {
    const [a, b, c] = [0, 3, 6].map((k): Vec3 => {
      const [x, y, z] = triangles.slice(i + k, i + k + 3);
      const [px, py] = motion ? motion.pt([x, y]) : [x, y];
      return [px, py, z].map((mm) => mm / 1000) as Vec3;
    });
    for (const p of [a, b, c]) for (const k of [0, 1, 2]) [box[k], box[k + 3]] = [Math.min(box[k], p[k]), Math.max(box[k + 3], p[k])];
    surface += len(cross(sub(b, a), sub(c, a))) / 2;
    // Each triangle adds the signed volume of the tetrahedron it makes with the origin, and over a
    // closed surface these sum to what it encloses. The corners (1,0,0), (0,1,0) and (0,0,1) add
    // 1/6, and the same corners in the opposite order add -1/6.
    volume += dot(a, cross(b, c)) / 6;
  }
  // Mirrored corners run the other way round, which turns the sign of the sum, so it is turned
  // back to compare with an element that was mirrored in the model. An element without triangles
  // gives an empty list instead of an infinite box.
  return triangles.length ? [surface, motion?.flip ? -volume : volume, ...box] : [];
}

test.skipIf(!hasData).each([
  ['models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 'IFCWALLSTANDARDCASE'],
  ['models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 'IFCFURNISHINGELEMENT'],
  ['models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 'IFCSTAIR'],
  ['models/ifc4/Ifc4_SampleHouse.ifc', 'IFCWALL'],
  ['models/ifc4/Ifc4_SampleHouse.ifc', 'IFCCURTAINWALL'],
  ['models/ifc4/Ifc4_SampleHouse.ifc', 'IFCFURNITURE'],
])('%s: every %s', async (path, className) => {
  const { editor, w } = await open(path);
  const ids = w().file.ofType(className, true);
  expect(ids.length).toBeGreaterThan(0);
  // The motion is asked for the elements of the class alone, but all that wholeOf gives for them
  // is measured, apart from the openings.
  const all = wholeOf(w(), ids).filter((id) => !w().read.is(id, 'IFCOPENINGELEMENT'));
  const guids = ids.map((id) => w().guidOf(id)!);
  // Nothing is undone between the two motions: the mirror starts from the turned model. That is
  // why the expected measures are taken anew inside the loop, before each edit.
  for (const motion of [rotation([1000, 2000], 30), reflection([0, 0], [1000, 300])]) {
    const expected = all.map((id) => measure(w(), id, motion));
    editor.modelChange(xformElements(guids, motion));
    const wrong = all.filter((id, i) => off(measure(w(), id), expected[i]));
    expect(wrong.map((id) => `${w().file.type(id)} #${id}`)).toEqual([]);
  }
});

/**
 * The tolerance is 0.002 plus a five-thousandth of the value, in metres, square metres or cubic
 * metres alike: a coordinate of 10 may be off by 0.004, one near zero by 0.002.
 */
const off = (now: readonly number[], expected: readonly number[]) => now.some((value, k) => Math.abs(value - expected[k]) > 0.002 + Math.abs(value) / 5000);

test.skipIf(!hasData).each(['models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 'models/ifc4/Ifc4_SampleHouse.ifc'])('%s: doors and windows in their walls', async (path) => {
  const { editor, w } = await open(path);
  const walls = readWalls(w());
  const openings = readOpenings(w(), null, walls);
  expect(openings.length).toBeGreaterThan(1);
  for (const { id, guid, openingId, wall: host, offset, width } of openings) {
    const wall = walls.find((each) => each.id === host)!;
    const { at, u } = standOf(wall, { offset, width });
    // How far the opening can slide along its wall without leaving it. At an offset of 200 it goes
    // back by 50; at an offset of 30 with a width of 900 in a wall of 4000 there are 3070 left
    // beyond it, so it goes on by 50; with no more than 50 at either end it stays.
    const room = offset > 50 ? -50 : wall.len - offset - width > 50 ? 50 : 0;
    for (const motion of [shift(u[0] * room, u[1] * room), rotation(at, 180), reflection(at, [at[0] + u[0], at[1] + u[1]])]) {
      const expected = [id, openingId].map((each) => measure(w(), each, motion));
      editor.modelChange(xformElements([guid], motion));
      expect([id, openingId].filter((each, i) => off(measure(w(), each), expected[i]))).toEqual([]);
      // Each motion starts from where the file has the opening, because at, u and room were worked
      // out from that place before the loop.
      editor.undo();
    }
  }
});

test.skipIf(!hasData)('walls, doors and furniture of another program go to other levels as they are', async () => {
  const { editor, w } = await open('models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc');
  editor.modelChange(newLevel({ name: 'New', elevation: 20_000 }));
  const levels = readLevels(w());
  // Both are read after the new level is in the model, so the last entry takes it into account.
  const [ground, roof] = [levels[1], levels.at(-1)!];
  const on = (className: string) => w().file.ofType(className, true).filter((id) => w().storeyOfId(id) === ground.id);
  const guids = (ids: readonly number[]) => ids.map((id) => w().guidOf(id)!);
  const walls = on('IFCWALLSTANDARDCASE');
  const rise = roof.elevation - ground.elevation;
  // A measure holds surface, volume, then the least x, y, z and the greatest x, y, z, so 4 and 7
  // are the bottom and top of the box. The rise is in millimetres and the box in metres: a rise of
  // 20000 adds 20 to both and leaves the rest alone.
  const raised = (id: number) => measure(w(), id).map((value, i) => (i === 4 || i === 7 ? value + rise / 1000 : value));
  // Compares by position, so ids must come in the order in which the expected measures were taken.
  // The ids that are off are listed, and a failure names them.
  const close = (ids: readonly number[], expected: readonly number[][]) => expect(ids.filter((id, i) => off(measure(w(), id), expected[i]))).toEqual([]);

  // Measured before the copy is made, so the edit cannot influence what it is held against.
  const expected = walls.map(raised);
  const copied = editor.modelChange(copyToLevels({ walls: guids(walls), openings: [], floors: [], ceilings: [], columns: [], beams: [] }, [roof.guid]));
  expect(copied.perLevel[0].walls).toBe(walls.length);
  close(copied.ids, expected);

  const furniture = on('IFCFURNISHINGELEMENT');
  const before = furniture.map(raised);
  const moved = editor.modelChange(moveToLevel({ guids: guids(furniture), level: roof.guid, keep: 'offset' }));
  expect([moved.moved.length, moved.skipped]).toEqual([furniture.length, []]);
  close(furniture, before);
  // With 'offset' the furniture went up along with its level; with 'height' it changes its level
  // but must stay where it is, so the measures taken here, up at the other level, have to hold
  // after the way back.
  const still = furniture.map((id) => measure(w(), id));
  editor.modelChange(moveToLevel({ guids: guids(furniture), level: ground.guid, keep: 'height' }));
  close(furniture, still);
});
