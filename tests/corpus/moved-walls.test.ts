/// An outer wall of another program's house is moved by its middle grip: only its own storey changes, the corner where it
/// stopped at the face of its neighbour stays closed, and no room appears where the file has one.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { distance } from '../../base/plane';
import { changeLevel } from '../../bim/building/level-changes';
import { readLevels } from '../../bim/model/levels';
import { moveElements } from '../../bim/edit/transform/transform-ops';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { squareMove } from '../../bim/walls/square';
import { readWalls } from '../../bim/walls/wall-model';
import { changeWall, changeWallsBy } from '../../bim/walls/wall-ops';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

test.skipIf(!hasData)('an outer wall moves alone, with its corners closed and no rooms of its own', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc`)));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const w = () => new ModelWriter(IfcEngine, api, mid);
  const storey = readLevels(w()).find(({ name }) => name === 'Level 1')!;
  const elsewhere = () => readWalls(w()).filter((wall) => wall.storey !== storey.id).map(({ guid, a, b }) => [guid, a, b]);
  const [others, rooms] = [elsewhere(), w().index.ofType('IFCSPACE').length];
  const named = (tag: string) => readWalls(w(), storey.id).find(({ name }) => name.endsWith(tag))!;

  const { guid, a } = named(':138157');
  editor.modelChange(changeWallsBy(guid, (walls) => squareMove(walls, guid, 1000)), { label: 'x' });
  expect(named(':138157').a[0] - a[0]).toBeCloseTo(1000, 3);
  // its neighbour ran past its end to the outer face, and still does
  const neighbour = named(':138062');
  expect(neighbour.b[0] - named(':138157').a[0]).toBeCloseTo(named(':138157').t / 2, 0);
  expect(elsewhere()).toEqual(others);

  editor.modelChange(changeLevel(storey.guid, { height: 3500 }), { label: 'x' });
  expect(w().index.ofType('IFCSPACE')).toHaveLength(rooms);
});

test.skipIf(!hasData)('a wall that gets thinner keeps its corners closed', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/ifc4/Ifc4_SampleHouse.ifc`)));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const named = (tag: string) => readWalls(new ModelWriter(IfcEngine, api, mid)).find(({ name }) => name.endsWith(tag))!;
  editor.modelChange(changeWall(named(':285395').guid, { typeKey: 'generic-150' }), { label: 'x' });
  const { a, t } = named(':285395');
  expect(t).toBeCloseTo(150, 3);
  // one neighbour stops at its inner face, the other one runs to its outer face
  expect(a[0] - named(':285459').a[0]).toBeCloseTo(t / 2, 0);
  expect(named(':285330').b[0] - a[0]).toBeCloseTo(t / 2, 0);
});

test.skipIf(!hasData)('the neighbours of a wall that is moved by hand come along on the faces where they ended', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc`)));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const walls = () => new Map(readWalls(new ModelWriter(IfcEngine, api, mid)).map((wall) => [wall.name.slice(-6), wall]));
  const before = walls();
  editor.modelChange(moveElements([{ guid: before.get('138157')!.guid, dx: 500, dy: 0 }]), { label: 'x' });
  const after = walls();
  expect(after.get('138062')!.b[0] - before.get('138062')!.b[0]).toBeCloseTo(500, 1); // runs to the outer face
  expect(after.get('138237')!.a[0] - before.get('138237')!.a[0]).toBeCloseTo(500, 1); // stops at the inner one
  expect(distance(after.get('138062')!.a, before.get('138062')!.a)).toBeLessThan(0.01);
});
