/// Elements of other programs go through turns and mirrors as they are: their shapes stay the same, at the place
/// where the motion takes them.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { reflection, rotation, type Motion } from '../../bim/edit/transform/motions';
import { wholeOf } from '../../bim/edit/transform/placed';
import { xformElements } from '../../bim/edit/transform/transform-ops';
import * as engine from '../../bim/ifc/engine';
import { cross, dot, len, sub, type Vec3 } from '../../bim/ifc/geometry/math';
import { IfcEditor } from '../../bim/model/editor';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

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
    volume += dot(a, cross(b, c)) / 6;
  }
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
  const all = wholeOf(w(), ids).filter((id) => !w().read.is(id, 'IFCOPENINGELEMENT'));
  const guids = ids.map((id) => w().guidOf(id)!);
  for (const motion of [rotation([1000, 2000], 30), reflection([0, 0], [1000, 300])]) {
    const expected = all.map((id) => measure(w(), id, motion));
    editor.modelChange(xformElements(guids, motion));
    const off = all.filter((id, i) => measure(w(), id).some((value, k) => Math.abs(value - expected[i][k]) > 0.002 + Math.abs(value) / 5000));
    expect(off.map((id) => `${w().file.type(id)} #${id}`)).toEqual([]);
  }
});
