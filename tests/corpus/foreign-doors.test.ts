import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { IfcAPI } from '../../bim/ifc/api';
import * as W from '../../bim/ifc/engine';
import { boxCorners, readOpenings } from '../../bim/walls/openings/opening-records';
import { typesOfOthers } from '../../bim/walls/openings/types-of-others';
import { apply, invert } from '../../bim/ifc/geometry/math';
import type { Opening } from '../../bim/walls/wall';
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

it.skipIf(!hasData).each(['ifc4/Ifc4_SampleHouse.ifc', 'ifc2x3/Ifc2x3_Duplex_Architecture.ifc'])('doors and windows of %s keep their look in another size', async (name) => {
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(readFileSync(join(dataFolder, 'models', name))));
  const writer = () => new ModelWriter(W, api, mid);
  /// Its corners in the world, in mm, and how many there are.
  const box = (id: number) => {
    const low = [Infinity, Infinity, Infinity];
    const high = [-Infinity, -Infinity, -Infinity];
    let count = 0;
    const { geometries } = api.GetFlatMesh(mid, id);
    for (let i = 0; i < geometries.size(); i++) {
      const { geometryExpressID, flatTransformation: m } = geometries.get(i);
      const geometry = api.GetGeometry(mid, geometryExpressID);
      const points = api.GetVertexArray(geometry.GetVertexData(), geometry.GetVertexDataSize());
      count += points.length;
      for (let k = 0; k < points.length; k += 6) {
        for (let axis = 0; axis < 3; axis++) {
          const value = (m[axis] * points[k] + m[4 + axis] * points[k + 1] + m[8 + axis] * points[k + 2] + m[12 + axis]) * 1000;
          low[axis] = Math.min(low[axis], value);
          high[axis] = Math.max(high[axis], value);
        }
      }
    }
    return { size: high.map((value, axis) => value - low[axis]), count };
  };
  const all = readOpenings(writer(), null, readWalls(writer())).filter((each) => each.foreign && each.sill + each.height < 2500);
  let stretched = 0;
  for (const { guid, id, width, height, typeId } of all) {
    const before = box(id);
    try {
      writer().run((w) => void updateOpening(w, guid, { width: width * 1.05 }));
      writer().run((w) => void updateOpening(w, guid, { width: width * 1.1, height: height * 0.9 }));
    } catch {
      continue; // no room there
    }
    const after = box(id);
    const now = readOpenings(writer(), null, readWalls(writer())).find((each) => each.id === id)!;
    expect([now.width, now.height, now.typeId, now.foreign]).toEqual([expect.closeTo(width * 1.1, 0), expect.closeTo(height * 0.9, 0), typeId, true]);
    expect([after.count, after.size[1] / before.size[1]]).toEqual([before.count, expect.closeTo(0.9, 3)]);
    const along = before.size[0] > before.size[2] ? 0 : 2;
    expect(after.size[along] / before.size[along]).toBeCloseTo(1.1, 3);
    stretched++;
  }
  expect(stretched).toBeGreaterThan(3);
});

it.skipIf(!hasData).each(['ifc4/Ifc4_SampleHouse.ifc', 'ifc2x3/Ifc2x3_Duplex_Architecture.ifc'])('doors and windows of %s take the other types of their file, as those stand in their walls', async (name) => {
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(readFileSync(join(dataFolder, 'models', name))));
  const writer = () => new ModelWriter(W, api, mid);
  const all = () => readOpenings(writer(), null, readWalls(writer())).filter((each) => each.foreign);
  /// Its body in its wall, in mm: how long, how far out on either side, and its foot and head over the sill.
  const standing = ({ id, wallGuid, sill, face }: Opening) => {
    const w = writer();
    const wall = readWalls(w).find(({ guid }) => guid === wallGuid)!;
    const back = invert(w.storeyWorld(wall.storey))!;
    const corners = w.trianglesOf(id);
    const points = Array.from({ length: corners.length / 3 }, (_, i) => apply(back, corners[i * 3], corners[i * 3 + 1], corners[i * 3 + 2]));
    const g = wallGeom(wall);
    const places = points.map(([x, y, z]) => ({ ...g.param([x, y]), z }));
    const range = (values: number[], sign = 1) => [Math.min(...values.map((value) => value * sign)), Math.max(...values.map((value) => value * sign))];
    const [from, to] = range(places.map(({ s }) => s));
    return [to - from, ...range(places.map(({ off }) => off), face === 'left' ? 1 : -1), ...range(places.map(({ z }) => z - sill))];
  };
  let taken = 0;
  for (const kind of ['door', 'window'] as const) {
    for (const { id: type, guid } of typesOfOthers(writer(), kind)) {
      const like = all().find((each) => each.typeId === type);
      const one = all().find((each) => each.kind === kind && each.typeId !== type);
      if (!like || !one) continue;
      const wanted = standing(like);
      try {
        writer().run((w) => void updateOpening(w, one.guid, { otherType: guid }));
      } catch {
        continue; // no room there
      }
      const now = all().find((each) => each.guid === one.guid)!;
      expect([now.typeId, now.width, now.height, now.sill]).toEqual([type, expect.closeTo(like.width, 0), expect.closeTo(like.height, 0), expect.closeTo(one.sill, 0)]);
      expect(now.offset + now.width / 2).toBeCloseTo(one.offset + one.width / 2, 0);
      standing(now).forEach((value, i) => expect(value).toBeCloseTo(wanted[i], 0));
      // its name tells the new type, and its own number
      expect(now.name).toBe(like.name.replace(/\d+$/, '') + /\d+$/.exec(one.name)![0]);
      taken++;
    }
  }
  expect(taken).toBeGreaterThan(0);
});
