/*
 * Follows members from a drawing or from plain literals through frameOfElements to solveFrame, and
 * holds the results against statics, published figures and a textbook plate. One helper draws a
 * small portal in a real building and reads it back, for tests that need the reader or the project
 * file; another writes elements directly where only the geometry matters. Tests that look into a
 * solution first throw when it is not ok, which also narrows its type for the lines after. Forces
 * are in N and lengths in mm, so moments come out in Nmm.
 */
import { expect, test } from 'vitest';
import { memberExtremes, solveFrame, type Vec3 } from '../../../engines/structure';
import { openBuilding } from '../../building/sample-building';
import { placeBeams } from '../beams';
import { placeColumns } from '../column-ops';
import { frameFromFile, readAnalyticalIfc, settingsFromFile } from './analytical-ifc';
import { frameOfElements, type FrameRecord } from './frame';
import { withLateral, withLateralCases } from './lateral';
import { writeAnalyticalIfc } from './write-analytical';
import { readFrameElements } from './read-elements';
import { cleanAnalysis, defaultAnalysis, readAnalysis, writeAnalysis, type AnalysisSettings } from './settings';

const names = { dead: 'Dead', live: 'Live', both: 'Both' };
const usual = defaultAnalysis(names);
const steel = { shape: 'steel' as const, material: 'steel' };

/**
 * The columns and the beam are committed before the elements are read, so the reader sees the
 * finished portal. The house and its commit are handed back so that a test can write more into the
 * same building.
 */
async function portal(settings: Partial<AnalysisSettings> = {}) {
  const house = await openBuilding([0, 4000]);
  const [storey] = house.levels().map(({ guid }) => guid);
  const commit = (operation: Parameters<typeof house.editor.modelChange>[0]) => house.editor.modelChange(operation);
  commit(placeColumns({ storey, points: [[0, 0], [6000, 0]], ...steel, section: 'HEB200', height: 4000, angle: 90 }));
  commit(placeBeams({ storey, segs: [{ a: [0, 0], b: [6000, 0] }], ...steel, section: 'IPE300', height: 4000 }));
  const read = readFrameElements(house.w());
  return { house, commit, read, frame: frameOfElements(read.elements, { ...usual, ...settings }, { name: 'Portal', walls: read.walls }) };
}

/**
 * Sorting by x and then z makes the list independent of the order in which nodes were made; y is
 * left out because the portal lies in one plane. The "|| 0" turns -0 into 0, which toEqual would
 * otherwise tell apart.
 */
const places = ({ model }: FrameRecord) => model.nodes.map(({ x, y, z }) => [x, y, z].map((value) => Math.round(value) || 0)).sort((a, b) => a[0] - b[0] || a[2] - b[2]);

test('a drawn portal becomes four nodes and three members with the sections of the tables', async () => {
  const { read, frame } = await portal();
  expect(read.skipped).toEqual([]);
  expect(read.elements.map(({ type, sec, material }) => [type, sec.name, material])).toEqual([['column', 'HEB200', 'steel'], ['column', 'HEB200', 'steel'], ['beam', 'IPE300', 'steel']]);
  // The second column is skipped as it repeats the first. Section figures are in mm⁴, so a table
  // value in cm⁴ is multiplied by 1e4, and 2 % is allowed.
  const [heb, , ipe] = read.elements.map(({ sec }) => sec);
  // published: HEB200 Iy 5696 cm⁴, Iz 2003 cm⁴, IT 59.3 cm⁴; IPE300 Iy 8356 cm⁴, IT 20.1 cm⁴
  for (const [value, table] of [[heb.Iy, 5696e4], [heb.Iz, 2003e4], [heb.J, 59.3e4], [ipe.Iy, 8356e4], [ipe.J, 20.1e4], [ipe.A, 5381]]) expect(Math.abs(value / table - 1)).toBeLessThan(0.02);
  expect(places(frame)).toEqual([[0, 0, 0], [0, 0, 4000], [6000, 0, 0], [6000, 0, 4000]]);
  expect(frame.model.supports.map(({ fix }) => fix.every(Boolean))).toEqual([true, true]);
  expect([frame.snapped, frame.leftOut]).toEqual([2, []]);
});

test('the frame stands in its strong direction, and the reactions carry what was entered', async () => {
  const { read } = await portal();
  const [left, , beam] = read.elements;
  const loads = [
    { type: 'udl', member: beam.gid, dir: 'Z', w: -10 },
    { type: 'total', members: [beam.gid], dir: 'Z', F: -12_000, share: 'length' },
    { type: 'node', at: [0, 0, 4000], F: [5000, 0, 0, 0, 0, 0] },
    { type: 'point', member: left.gid, dir: 'X', P: 700, a: 4000.5 }, // typed a little past its end
  ] as const;
  // Without self-weight and combinations, the reactions can come from nothing but the four loads
  // above.
  const frame = frameOfElements(read.elements, { ...usual, cases: [{ id: 'L', name: '', kind: 'live', selfWeight: 0, loads }], combos: [] }, { name: '' });
  // Snapping is the one note expected, so the point load typed at 4000.5 on a column of 4000 must
  // not be counted as dropped.
  expect(frame.notes.map(({ key }) => key)).toEqual(['frame.note.snapped']);
  const solution = solveFrame(frame.model);
  if (!solution.ok) throw new Error(solution.error.message);
  const set = solution.results['case:L'];
  // Reactions oppose the loads. Along x, 5000 + 700 gives -5700; upwards, 10 × 6000 from the line
  // load and 12,000 from the total give 72,000.
  expect([...set.reacted].slice(0, 3).map((value) => Math.round(value) || 0)).toEqual([-5700, 0, 72_000]);
  // the columns bend about their strong axis in the frame's plane
  const column = memberExtremes(solution.prep, set, frame.parts.get(left.gid)![0].k);
  // More than 10 kNm about the strong axis and next to nothing about the weak one: a column turned
  // the wrong way would swap the two.
  expect(column.My.abs).toBeGreaterThan(1e7);
  expect(column.Mz.abs).toBeLessThan(1);
});

test('loads without a place are counted', async () => {
  const { read } = await portal();
  // One load sits at a point where the frame has no node, and two name a member that does not
  // exist, which makes the three dropped ones.
  const loads = [{ type: 'node', at: [500, 500, 500], F: [1, 0, 0, 0, 0, 0] }, { type: 'udl', member: 'gone', dir: 'Z', w: -1 }, { type: 'total', members: ['gone'], dir: 'Z', F: -1, share: 'equal' }] as const;
  const frame = frameOfElements(read.elements, { ...usual, cases: [{ ...usual.cases[0], loads }] }, { name: '' });
  expect(frame.notes).toContainEqual({ key: 'frame.note.dropped', n: 3 });
});

/// An element as the reader gives it, for frames that are quicker written than drawn.
const bar = (gid: string, type: 'beam' | 'column' | 'brace', a: Vec3, b: Vec3, depth = 200) => ({
  id: 0, gid, cls: '', name: gid, type, a, b, size: { width: 100, depth }, up: (type === 'column' ? [0, 1, 0] : [0, 0, 1]) as Vec3, material: 'steel' as const,
  sec: { name: 'x', A: 5000, Iy: 5e7, Iz: 5e6, J: 1e5 },
});

// Each row gives the elements, the pieces each member is cut into and the number of nodes. In the
// first, beam e starts 50 mm beside beam c and still joins it, so c has two pieces, and the nodes
// are four for columns a and b, one at the joint and two for column d. Beams that cross are joined
// where they meet, but braces are not, so those keep four nodes. A beam that touches nothing gets
// no parts at all, hence the undefined.
test.each([
  ['a beam on another', [bar('a', 'column', [0, 0, 0], [0, 0, 3000]), bar('b', 'column', [6000, 0, 0], [6000, 0, 3000]), bar('c', 'beam', [0, 0, 2900], [6000, 0, 2900]), bar('d', 'column', [3000, 4000, 0], [3000, 4000, 3000]), bar('e', 'beam', [3000, 50, 2950], [3000, 4000, 2950])], { a: 1, c: 2, e: 1 }, 7],
  ['a column on a beam', [bar('a', 'column', [0, 0, 0], [0, 0, 3000]), bar('b', 'column', [6000, 0, 0], [6000, 0, 3000]), bar('c', 'beam', [0, 0, 2900], [6000, 0, 2900]), bar('d', 'column', [3000, 0, 3000], [3000, 0, 6000])], { c: 2, d: 1 }, 6],
  ['beams that cross', [bar('a', 'column', [0, 0, 0], [0, 0, 3000]), bar('b', 'column', [6000, 0, 0], [6000, 0, 3000]), bar('c', 'beam', [0, 0, 2900], [6000, 0, 2900]), bar('d', 'beam', [3000, -2000, 2900], [3000, 2000, 2900])], { c: 2, d: 2 }, 7],
  ['braces that pass each other', [bar('a', 'column', [0, 0, 0], [0, 0, 3000]), bar('b', 'column', [6000, 0, 0], [6000, 0, 3000]), bar('c', 'brace', [0, 0, 0], [6000, 0, 3000]), bar('d', 'brace', [6000, 0, 0], [0, 0, 3000])], { c: 1, d: 1 }, 4],
  ['a continuous column', [bar('a', 'column', [0, 0, 0], [0, 0, 6000]), bar('b', 'beam', [100, 0, 2900], [5000, 0, 2900])], { a: 2, b: 1 }, 4],
  ['something that hangs in the air', [bar('a', 'column', [0, 0, 0], [0, 0, 3000]), bar('b', 'beam', [9000, 0, 2900], [12_000, 0, 2900])], { a: 1, b: undefined }, 2],
] as const)('%s', (_, elements, pieces, nodes) => {
  const frame = frameOfElements(elements, usual, { name: '' });
  for (const [gid, count] of Object.entries(pieces)) expect(frame.parts.get(gid)?.length, gid).toBe(count);
  expect(frame.model.nodes).toHaveLength(nodes);
  // The counts alone would not show a loose piece; a frame that solves is also held together and
  // supported.
  expect(solveFrame(frame.model).ok).toBe(true);
});

test('what is assumed and loaded is kept with the project', async () => {
  const { house, commit } = await portal();
  expect(readAnalysis(house.w(), names)).toBeNull();
  const next = { ...usual, bases: 'pinned' as const, cases: [...usual.cases, { id: 'W', name: 'Wind', kind: 'wind' as const, selfWeight: 0, loads: [{ type: 'node' as const, at: [0, 0, 4000] as const, F: [1, 0, 0, 0, 0, 0] }] }] };
  commit(writeAnalysis(JSON.stringify(next)));
  expect(readAnalysis(house.w(), names)).toEqual(next);
  // Unusable cases and bases fall back to the defaults. The combination goes because its only
  // factor names a case that is not there, and the list stays empty instead of taking the default
  // ones.
  expect(cleanAnalysis({ cases: 'x', bases: 7, combos: [{ id: 'C', factors: [{ case: 'gone', f: 1 }] }] }, names)).toEqual({ ...usual, combos: [] });
});

test('a slab on columns and beams carries its load to the ground, and beams take their part of it', () => {
  const corners = [[0, 0], [6000, 0], [6000, 5000], [0, 5000]] as const;
  const elements = [
    ...corners.map(([x, y], at) => bar(`c${at}`, 'column', [x, y, 0], [x, y, 3000])),
    bar('b', 'beam', [0, 0, 2900], [6000, 0, 2900]),
  ];
  // The slab reaches 100 past the column lines on every side, so it measures 6200 × 5200 and not
  // 6000 × 5000.
  const slab = { id: 0, gid: 's', name: 'Slab', outline: [[-100, -100], [6100, -100], [6100, 5100], [-100, 5100]] as [number, number][], holes: [], z: 2900, t: 200, material: 'concrete' as const };
  const settings = { ...usual, slabs: true, cases: [{ id: 'D', name: '', kind: 'dead' as const, selfWeight: 1, loads: [] }, { id: 'L', name: '', kind: 'live' as const, selfWeight: 0, loads: [{ type: 'floor' as const, p: -0.003 }] }], combos: [] };
  const frame = frameOfElements(elements, settings, { name: '', slabs: [slab] });
  // No other member meets the beam between its ends, yet it has twelve pieces: it is cut along the
  // slab so that the two can share load.
  expect([frame.slabs.length, frame.leftOut, frame.parts.get('b')!.length]).toEqual([1, [], 12]);
  const solution = solveFrame(frame.model);
  if (!solution.ok) throw new Error(solution.error.message);
  const { reacted } = solution.results['case:L'];
  // 0.003 N/mm² on 6200 × 5200 is 96,720 N, and all of it has to arrive at the supports.
  expect(reacted[2]).toBeCloseTo(0.003 * 6200 * 5200, 0);
  const beam = frame.parts.get('b')!.map(({ k }) => memberExtremes(solution.prep, solution.results['case:L'], k).My.max);
  expect(Math.max(...beam)).toBeGreaterThan(1e6);
});

test('a slab on walls needs no frame', () => {
  const slab = { id: 0, gid: 's', name: '', outline: [[0, 0], [4000, 0], [4000, 4000], [0, 4000]] as [number, number][], holes: [], z: 2900, t: 200, material: 'concrete' as const };
  // The matrix is the identity, so min and max can be given straight in the building's
  // coordinates. The walls are 200 thick and centred on the slab's edges, with tops 100 below its
  // z, half its thickness.
  const wall = (x0: number, y0: number, x1: number, y1: number) => ({ gid: '', toWall: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1], min: [x0, y0, 0] as Vec3, max: [x1, y1, 2800] as Vec3 });
  const walls = [wall(-100, -100, 4100, 100), wall(-100, 3900, 4100, 4100), wall(-100, -100, 100, 4100), wall(3900, -100, 4100, 4100)];
  const frame = frameOfElements([], { ...usual, slabs: true, cases: [{ id: 'L', name: '', kind: 'live', selfWeight: 0, loads: [{ type: 'floor', p: -0.005 }] }], combos: [] }, { name: '', slabs: [slab], walls });
  const solution = solveFrame(frame.model);
  if (!solution.ok) throw new Error(solution.error.message);
  // simply supported: 0.00406·q·a⁴/D (Timoshenko and Woinowsky-Krieger, table 8), a little more with its shear
  const D = (33_000 * 200 ** 3) / (12 * (1 - 0.04));
  // Each node has six displacements in a row and the third is the vertical one. Sinking is
  // negative, so the sign is turned before the largest is taken.
  const middle = Math.max(...solution.results['case:L'].u.filter((_, at) => at % 6 === 2).map((value) => -value));
  // The formula gives about 0.227 mm here, so the middle may sink between roughly 0.220 and 0.240
  // mm.
  expect(middle / ((0.00406 * 0.005 * 4000 ** 4) / D)).toBeGreaterThan(0.97);
  expect(middle / ((0.00406 * 0.005 * 4000 ** 4) / D)).toBeLessThan(1.06);
});

test('the analysis model goes into the file, once, and is read back as it was', async () => {
  const { house, commit, read } = await portal();
  const beam = read.elements[2].gid;
  const loads = [{ type: 'udl', member: beam, dir: 'Z', w: -10 }, { type: 'point', member: beam, dir: 'Z', P: -5000, a: 2000 }, { type: 'node', at: [0, 0, 4000], F: [3000, 0, 0, 0, 0, 0] }] as const;
  const settings = { ...usual, beamEnds: 'pinned' as const, cases: [usual.cases[0], { ...usual.cases[1], loads }] };
  const frame = frameOfElements(read.elements, settings, { name: 'Portal' });
  commit(writeAnalyticalIfc(frame));
  // Writing a second time has to replace the first model; if it added to it, the file would hold
  // six curve members instead of three.
  commit(writeAnalyticalIfc(frame));
  expect(house.w().index.ofType('IFCSTRUCTURALCURVEMEMBER')).toHaveLength(3);
  const file = readAnalyticalIfc(house.w())!;
  expect([file.leftOut, file.members[2].gid]).toEqual([0, beam]);
  // This frame is built from what the file holds, without the drawn elements, so anything the
  // writer lost would show in the results.
  const again = frameFromFile(file, settingsFromFile(file, usual), '');
  const [one, two] = [frame, again].map(({ model }) => {
    const solution = solveFrame(model);
    if (!solution.ok) throw new Error(solution.error.message);
    return Object.values(solution.results).map(({ reacted, u }) => [...reacted, Math.max(...u.map(Math.abs))]);
  });
  expect(two).toHaveLength(one.length);
  // The allowance is a thousandth of the largest figure in the same set, and at least 0.001, so
  // that rounding noise in a reaction that should be zero does not fail the test.
  two.forEach((set, at) => set.forEach((value, k) => expect(Math.abs(value - one[at][k])).toBeLessThan(1e-3 * Math.max(1, ...one[at].map(Math.abs)))));
});

test.each([true, false])('earthquake and wind act on the floors of a building whole, and end with the values of the site (slabs as plates: %s)', (slabs) => {
  const corners = [[0, 0], [6000, 0], [6000, 5000], [0, 5000]] as const;
  // Two storeys of four columns, each with a beam to the next corner; the remainder by 4 leads the
  // last corner back to the first and closes the ring.
  const elements = [0, 3000].flatMap((z) => corners.flatMap(([x, y], at) => {
    const [X, Y] = corners[(at + 1) % 4];
    return [bar(`c${at} ${z}`, 'column', [x, y, z], [x, y, z + 3000]), bar(`b${at} ${z}`, 'beam', [x, y, z + 3000], [X, Y, z + 3000])];
  })).map((each) => ({ ...each, cls: each.type === 'beam' ? 'IFCBEAM' : 'IFCCOLUMN' }));
  const floors = [3000, 6000].map((z) => ({ id: 0, gid: `s${z}`, name: '', outline: corners.map(([x, y]) => [x, y] as [number, number]), holes: [], z, t: 200, material: 'concrete' as const }));
  const before = { ...usual, slabs };
  const settings = withLateralCases(before, { ...before, lateral: { ...usual.lateral, rigid: true, SDS: 1, SD1: 0.6, speed: 25 } }, (made) => made);
  expect(settings.cases).toHaveLength(10);
  // The lateral step works on a finished frame and takes the same settings that already hold the
  // generated cases. One rigid diaphragm is expected for each of the two floors.
  const { model, storeys } = withLateral(frameOfElements(elements, settings, { name: '', slabs: floors }), settings);
  expect([storeys!.floors.map(({ z }) => z), model.diaphragms?.length]).toEqual([[3000, 6000], 2]);
  const { V, W, Cs } = storeys!.quake!.X;
  // Two floors of 6 × 5 m, 0.2 m thick at 24,000 N/m³, weigh 288,000 N; the seismic weight must
  // exceed that.
  if (slabs) expect(W).toBeGreaterThan(2 * 6 * 5 * 0.2 * 24_000);
  const solution = solveFrame(model);
  if (!solution.ok) throw new Error(solution.error.message);
  // Turned in sign and divided by V, a reaction of 1 means the whole base shear reached the
  // ground. V is the one for X, so the Y cases pass only if both directions have the same shear.
  const reacted = (id: string, axis: number) => -solution.results[`case:${id}`].reacted[axis] / V;
  for (const [id, axis] of [['EX1', 0], ['EX2', 0], ['EY1', 1], ['EY2', 1]] as const) expect(reacted(id, axis)).toBeCloseTo(1, 5);
  expect(V).toBeCloseTo(Cs * W, 6);
  // The two wind cases along x must push equally hard in opposite directions.
  expect(reacted('WX1', 0)).toBeCloseTo(-reacted('WX2', 0), 6);
  // Going back to the usual lateral settings has to take out every generated case and leave the
  // usual ones as they were.
  expect(withLateralCases(settings, { ...settings, lateral: usual.lateral }, (made) => made).cases).toEqual(usual.cases);
});
