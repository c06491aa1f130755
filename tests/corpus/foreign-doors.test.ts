import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { IfcAPI } from '../../bim/ifc/api';
import * as W from '../../bim/ifc/engine';
import { boxCorners, readOpenings } from '../../bim/walls/openings/opening-records';
import { updateOpening } from '../../bim/walls/openings/opening-writer';
import { wallGeom } from '../../bim/walls/wall-geometry';
import { readWalls } from '../../bim/walls/wall-model';
import { changeWall } from '../../bim/walls/wall-ops';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

it.skipIf(!hasData).each(['ifc4/Ifc4_SampleHouse.ifc', 'ifc2x3/Ifc2x3_Duplex_Architecture.ifc'])('doors and windows of %s move as far as they are told, and no further', async (name) => {
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(readFileSync(join(dataFolder, 'models', name))));
  const writer = () => new ModelWriter(W, api, mid);
  const all = readOpenings(writer(), null, readWalls(writer())).filter((each) => each.foreign);
  expect(all.length).toBeGreaterThan(0);
  const at = (id: number) => {
    const matrix = writer().read.placement(writer().read.r(id, 'ObjectPlacement'));
    return [12, 13, 14].map((k) => matrix[k] * writer().unitMm);
  };
  const far = (a: number[], b: number[]) => Math.hypot(...a.map((each, k) => each - b[k]));
  for (const { guid, id, offset } of all) {
    const before = at(id);
    writer().run((w) => void updateOpening(w, guid, { offset }));
    expect(far(at(id), before)).toBeLessThan(0.1);
    try {
      writer().run((w) => void updateOpening(w, guid, { offset: offset + 20 }));
    } catch {
      continue; // no room there
    }
    expect(far(at(id), before)).toBeCloseTo(20, 1);
  }
});

it.skipIf(!hasData).each(['ifc4/Ifc4_SampleHouse.ifc', 'ifc2x3/Ifc2x3_Duplex_Architecture.ifc'])('doors and windows of %s stay while their walls get longer and thicker, and are cut right through', async (name) => {
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(readFileSync(join(dataFolder, 'models', name))));
  const writer = () => new ModelWriter(W, api, mid);
  const at = (id: number) => {
    const matrix = writer().read.placement(writer().read.r(id, 'ObjectPlacement'));
    return [12, 13, 14].map((k) => matrix[k] * writer().unitMm);
  };
  const walls = readWalls(writer()).filter(({ bulge }) => !bulge);
  const hosts = walls.filter((wall) => readOpenings(writer(), null, [wall]).length);
  expect(hosts.length).toBeGreaterThan(0);
  for (const { guid } of hosts) {
    const now = () => readWalls(writer()).find((wall) => wall.guid === guid)!;
    const before = readOpenings(writer(), null, [now()]).map(({ id, openingId }) => ({ id, openingId, place: at(id) }));
    for (const end of ['a', 'b'] as const) {
      const wall = now();
      const [x, y] = wallGeom(wall).at(end === 'a' ? -300 : wall.len + 300);
      changeWall(guid, { [end]: [x, y] }, { carryJoined: false })({ W, api, mid });
    }
    changeWall(guid, { typeKey: 'generic-300' })({ W, api, mid });
    const w = writer();
    for (const { id, openingId, place } of before) {
      expect(Math.hypot(...at(id).map((value, k) => value - place[k]))).toBeLessThan(0.5);
      const across = boxCorners(w, openingId, now())!.map(([, y]) => y);
      expect([Math.min(...across) < -149, Math.max(...across) > 149]).toEqual([true, true]);
    }
  }
});
