import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { IfcAPI } from '../../bim/ifc/api';
import * as W from '../../bim/ifc/engine';
import { readOpenings } from '../../bim/walls/openings/opening-records';
import { updateOpening } from '../../bim/walls/openings/opening-writer';
import { readWalls } from '../../bim/walls/wall-model';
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
