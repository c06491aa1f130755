/// Frames read from the files of other programs: extruded, mapped and faceted members, in metres and millimetres.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { solveFrame } from '../../engines/structure';
import { frameOfElements } from '../../bim/structure/analysis/frame';
import { frameFromFile, readAnalyticalIfc, settingsFromFile } from '../../bim/structure/analysis/analytical-ifc';
import { readFrameElements } from '../../bim/structure/analysis/read-elements';
import { defaultAnalysis } from '../../bim/structure/analysis/settings';
import { IfcAPI } from '../../bim/ifc/api';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

/**
 * Takes models from disk through reading, frame building and solving, and checks the counts, some
 * section names and the balance of forces. Each table row pairs a path with one of these records,
 * and its elements go through frameOfElements into solveFrame. The second test starts from a file
 * that holds an analysis model already, so it goes through readAnalyticalIfc and frameFromFile
 * instead, and compares support reactions with known figures.
 */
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
  // Counts the skipped elements by reason, so seven short and three curved ones give { short: 7,
  // curved: 3 }. The comparison below is exact: a reason that the row doesn't name fails the test.
  for (const each of read.skipped) why[each.why] = (why[each.why] ?? 0) + 1;
  expect([read.elements.length, why]).toEqual([count, skipped]);
  const names = read.elements.map(({ sec }) => sec.name);
  for (const section of sections) expect(names).toContain(section);
  const { model } = frameOfElements(read.elements, defaultAnalysis({ dead: '', live: '', both: '' }), { name: '', walls: read.walls });
  expect(model.members).toHaveLength(members);
  // Elements may be read and still give no member, as in the row with 18 read and 0 members; there
  // is nothing to solve then.
  if (!members) return;
  const solved = solveFrame(model);
  if (!solved.ok) throw new Error(solved.error.message);
  const { applied, reacted } = solved.results['case:D'];
  // The next line leans on this sign: its tolerance is positive only while the load is negative. A
  // load of -50000 allows a difference below 0.05.
  expect(applied[2]).toBeLessThan(0);
  expect(Math.abs(applied[2] + reacted[2])).toBeLessThan(-1e-6 * applied[2]);
});

test.skipIf(!hasData)('the analysis model of another program gives the reactions that it kept beside it', async () => {
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const mid = api.OpenModel(await readFile(join(dataFolder, 'models/ifc4x3/structural-curve-member.ifc')));
  const file = readAnalyticalIfc(new ModelWriter(null, api, mid))!;
  expect([file.members.length, file.supports.length, file.cases.length, file.leftOut, file.elements[0].sec.name]).toEqual([3, 2, 1, 0, 'W10x30']);
  const frame = frameFromFile(file, settingsFromFile(file, defaultAnalysis({ dead: '', live: '', both: '' })), '');
  // Combinations are left out because only the result of a single load case is looked up below.
  const solved = solveFrame({ ...frame.model, combos: [] });
  if (!solved.ok) throw new Error(solved.error.message);
  const [pound, inch] = [4.4482216, 25.4];
  const { reactions } = solved.results[`case:${file.cases[0].id}`];
  const at = (x: number) => {
    const node = frame.model.nodes.findIndex((each) => Math.abs(each.x - x) < 1 && Math.abs(each.z) < 1);
    // Each node has six values, so node 2 starts at index 12. Offsets 0 and 2 are forces and 4 is
    // a moment, which is divided by 25.4 as well to get from millimetres to inches.
    return [0, 2, 4].map((k) => reactions[6 * node + k] / pound / (k > 3 ? inch : 1));
  };
  // its results, in pounds and inches; it counts how webs give way in shear, which slender members here don't
  const theirs = [[1422.663, 2278.529, 66694.855], [-1422.735, 7321.471, -43375.447]];
  // Deviations are relative: 2278.529 pounds may be off by about 57. The ratio keeps the sign, so
  // a reaction that points the wrong way fails too.
  [at(0), at(192 * inch)].forEach((own, k) => own.forEach((value, axis) => expect(Math.abs(value / theirs[k][axis] - 1), `${value} for ${theirs[k][axis]}`).toBeLessThan(axis < 2 ? 0.025 : 0.065)));
});
