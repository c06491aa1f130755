/// Walls, doors and windows of other programs' files, as the wall tools read them.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { planLoops } from '../../base/loops';
import { distance } from '../../base/plane';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { divideWall } from '../../bim/walls/cut-ops';
import { readOpenings } from '../../bim/walls/openings/opening-records';
import { outlinesOf } from '../../bim/walls/outlines';
import { staleWallStoreys } from '../../bim/walls/regen';
import type { Opening } from '../../bim/walls/wall';
import { wallGeom } from '../../bim/walls/wall-geometry';
import { readWalls } from '../../bim/walls/wall-model';
import { changeWall } from '../../bim/walls/wall-ops';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

test.skipIf(!hasData)('a house of another program: its walls close its rooms and are left as they are', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const w = new ModelWriter(IfcEngine, api, api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc`))));
  const walls = readWalls(w);
  expect(walls).toHaveLength(57);
  expect(readOpenings(w, null, walls).length).toBeGreaterThan(30);
  // No storey may count as stale right after opening, before anything has been edited.
  expect(staleWallStoreys(w)).toEqual([]);
  // A wall holds its storey as an id, so the name has to be looked up in the model.
  const ground = walls.filter(({ storey }) => w.read.str(w.read.a(storey, 'Name')) === 'Level 1');
  // two mirrored homes of three closed rooms each
  const areas = planLoops([...outlinesOf(ground).values()]).rooms.map(({ area }) => Math.round(area / 1e5)).sort((a, b) => a - b);
  expect(areas).toHaveLength(6);
  // Areas are in tenths of a square metre, 12,340,000 mm² giving 123. Sorted, the two rooms of a
  // mirrored pair stand side by side, so the entries at even and odd positions must be the same
  // three numbers.
  expect(areas.filter((_, i) => i % 2)).toEqual(areas.filter((_, i) => i % 2 === 0));
});

test.skipIf(!hasData)('a wall of another program is divided: its pieces keep type, layers and windows', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc`)));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const w = () => new ModelWriter(IfcEngine, api, mid);
  const wall = readWalls(w()).find(({ guid }) => guid === '2O2Fr$t4X7Zf8NOew3FLOH')!;
  // Where the middle of each opening in the given walls lies in plan. Sorting by GlobalId lets the
  // lists before and after be compared entry by entry.
  const standing = (guids: readonly string[]) => {
    const walls = readWalls(w()).filter(({ guid }) => guids.includes(guid));
    // The opening's `wall` is the id of its host, while the walls were picked by GlobalId; the
    // host is always among them because only their openings are read.
    const at = ({ offset, width, wall: id }: Opening) => wallGeom(walls.find((each) => each.id === id)!).at(offset + width / 2);
    return readOpenings(w(), null, walls).map((each) => ({ guid: each.guid, p: at(each) })).sort((a, b) => a.guid.localeCompare(b.guid));
  };
  const before = standing([wall.guid]);
  const { pieces } = editor.modelChange(divideWall(wall.guid, { mode: 'count', n: 2 }), { label: 'x' });
  expect(pieces).toHaveLength(2);
  // With fewer than two windows the comparison below would say little.
  expect(before.length).toBeGreaterThan(1);
  // The same GlobalIds must come back in the same order, each within 1 mm of its old place,
  // although they now stand in two pieces.
  expect(standing(pieces).map(({ guid, p }, i) => [guid, distance(p, before[i].p) < 1])).toEqual(before.map(({ guid }) => [guid, true]));
  const layers = (id: number) => w().materialRel(id)?.def;
  const walls = readWalls(w()).filter(({ guid }) => pieces.includes(guid));
  // Each item of a piece's body must carry exactly one style: none would lose its look, two would
  // contradict each other.
  expect(walls.map(({ id }) => w().bodyItemsOf(id).every((item) => w().styledOf(item).length === 1))).toEqual([true, true]);
  // Material definition, type and thickness are joined into one text per piece; a set of size 1
  // means that both pieces agree.
  expect(new Set(walls.map(({ id, typeName, t }) => `${layers(id)} ${typeName} ${Math.round(t)}`)).size).toBe(1);
});

test.skipIf(!hasData)('walls with bodies of faces under an arched roof: their windows are theirs, and the arch stays when they get longer', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/ifc4/Ifc4_SampleHouse.ifc`)));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  // Read anew at each call, so that the walls after the change are not those from before it.
  const walls = () => readWalls(new ModelWriter(IfcEngine, api, mid));
  // `sort` without a comparison orders numbers as text, which is why 290 comes before 95.
  expect(walls().map(({ t }) => Math.round(t)).sort()).toEqual([290, 290, 290, 95, 95]);
  expect(readOpenings(new ModelWriter(IfcEngine, api, mid), null, walls())).toHaveLength(7);
  const { guid, a, b } = walls().find(({ len }) => Math.round(len) === 5800)!;
  // Moves the end by a tenth of the wall's length in its own direction, so 5800 becomes 6380 and
  // the axis keeps its line.
  editor.modelChange(changeWall(guid, { b: [b[0] + (b[0] - a[0]) / 10, b[1] + (b[1] - a[1]) / 10] }), { label: 'x' });
  const top = walls().find((wall) => wall.guid === guid)!.shape!.profile!.top!.map(([, z]) => z);
  // The arch must still rise more than 800 above the lower of its two ends; a top flattened by the
  // change would give about 0.
  expect(Math.max(...top) - Math.min(top[0], top[top.length - 1])).toBeGreaterThan(800);
});
