/// Frames read from the files of other programs: extruded, mapped and faceted members, in metres and millimetres.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { solveFrame } from '../../engines/structure';
import { frameOfElements } from '../../bim/structure/analysis/frame';
import { readFrameElements } from '../../bim/structure/analysis/read-elements';
import { defaultAnalysis } from '../../bim/structure/analysis/settings';
import { IfcAPI } from '../../bim/ifc/api';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

interface Found {
  read: number;
  skipped: Record<string, number>;
  sections: string[]; // some that must be among them
  members: number;
}

test.skipIf(!hasData).each<[string, Found]>([
  ['ifc2x3/steel-parts.ifc', { read: 67, skipped: { short: 7, curved: 3 }, sections: ['HEB220', 'HEA180', 'EA100x100x10'], members: 50 }],
  ['ifc2x3/Ifc2x3_Duplex_Architecture.ifc', { read: 8, skipped: {}, sections: ['W12x40'], members: 10 }],
  ['ifc4x3/grid-placement.ifc', { read: 35, skipped: {}, sections: ['300 × 300'], members: 65 }],
  ['ifc4x3/beam-parametric-cross-section.ifc', { read: 18, skipped: {}, sections: ['IPE220', '1/2IPE300'], members: 0 }],
  ['ifc4x3/beam-revolved-solid.ifc', { read: 0, skipped: { curved: 1 }, sections: [], members: 0 }],
  ['ifc4x3/beam-varying-extrusion-paths.ifc', { read: 1, skipped: { curved: 1 }, sections: ['IPE200'], members: 0 }],
  ['ifc4x3/column-straight-rectangle-tessellation.ifc', { read: 1, skipped: {}, sections: ['203 × 203'], members: 1 }],
])('%s', async (name, { read: count, skipped, sections, members }) => {
  const api = await new IfcAPI().Init();
  const mid = api.OpenModel(await readFile(join(dataFolder, 'models', name)));
  const read = readFrameElements(new ModelWriter(null, api, mid));
  const why: Record<string, number> = {};
  for (const each of read.skipped) why[each.why] = (why[each.why] ?? 0) + 1;
  expect([read.elements.length, why]).toEqual([count, skipped]);
  const names = read.elements.map(({ sec }) => sec.name);
  for (const section of sections) expect(names).toContain(section);
  const { model } = frameOfElements(read.elements, defaultAnalysis({ dead: '', live: '', both: '' }), { name: '', walls: read.walls });
  expect(model.members).toHaveLength(members);
  if (!members) return;
  const solved = solveFrame(model);
  if (!solved.ok) throw new Error(solved.error.message);
  const { applied, reacted } = solved.results['case:D'];
  expect(applied[2]).toBeLessThan(0);
  expect(Math.abs(applied[2] + reacted[2])).toBeLessThan(-1e-6 * applied[2]);
});
