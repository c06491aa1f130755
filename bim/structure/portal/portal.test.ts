/*
 * Checks portal buildings on three levels: the plain layout helpers, the operations on a model,
 * and the structural analysis of a finished hall. The model tests each open their own sample
 * building, commit operations through its editor and read the outcome back from the model.
 * Placing, changing, undoing, releasing and removing form one chain in a single test, so each
 * stage relies on the state left by the one before.
 */
import { expect, test } from 'vitest';
import { checkFrame, cleanDesign, solveFrame } from '../../../engines/structure';
import { openBuilding } from '../../building/sample-building';
import { readGrids } from '../../model/grids';
import { frameOfElements } from '../analysis/frame';
import { readFrameElements } from '../analysis/read-elements';
import { cleanAnalysis, proposedAnalysis } from '../analysis/settings';
import { axes, build, clean, defaults, sectionSpec, startSections } from './portal';
import { changePortal, placePortal, readPortals, releasePortal, removePortal } from './portal-ops';

// Steel takes the first IPE at least span / 60 deep: 19,000 needs 316.7, hence IPE330. At 90,000
// no row reaches 1500, so the last one is used. Timber over 1000 would come out 50 deep, so the
// lower limits decide.
test.each([
  [12_000, 'steel', { frame: 'IPE200', purlin: 'UPN120', brace: 'UPN80' }], [19_000, 'steel', { frame: 'IPE330', purlin: 'UPN160', brace: 'UPN80' }], [90_000, 'steel', { frame: 'IPE600', purlin: 'UPN160', brace: 'UPN80' }],
  [12_000, 'timber', { frame: '240x600', purlin: '60x150', brace: '60x100' }], [1000, 'timber', { frame: '60x100', purlin: '60x100', brace: '60x100' }],
] as const)('sections to start from over %d mm of %s', (span, material, sections) => expect(startSections(span, material)).toEqual(sections));

test('sections are read as they are written', () => {
  for (const text of ['120x300', '120 X 300', '120*300', '120×300']) expect(sectionSpec(text, 'timber')).toMatchObject({ width: 120, depth: 300 });
  // The first is under the least width of 10. The other two do not match the pattern, and their
  // undefined sizes fail the same comparison.
  for (const text of ['9x300', '120x', 'IPE300']) expect(() => sectionSpec(text, 'timber')).toThrow('portal.err.size');
  expect(() => sectionSpec('IPE301', 'steel')).toThrow('portal.err.section');
  // Rounding clears what cos 90° leaves over, and the fallback to 0 turns -0 into 0, which toEqual
  // would tell apart.
  const rounded = ({ u, v }: ReturnType<typeof axes>) => [u, v].map((each) => each.map((value) => Math.round(value) || 0));
  expect(rounded(axes([0, 0, 1]))).toEqual([[0, -1, 0], [1, 0, 0]]);
  expect(rounded(axes([1, 0, 0]))).toEqual([[0, 1, 0], [0, 0, 1]]);
  expect(rounded(axes([1, 0, 0], 90))).toEqual([[0, 0, 1], [0, -1, 0]]);
  expect([clean({ ...defaults(), span: 'x' }), clean({ ...defaults(), bays: 0 }), clean(null), clean({ span: 9000 })?.eave]).toEqual([null, null, null, 4000]);
});

test('a building is placed, changed as one step, and released where it stands', async () => {
  const house = await openBuilding([0]);
  const commit = (operation: Parameters<typeof house.editor.modelChange>[0]) => house.editor.modelChange(operation);
  const storey = house.levels()[0].guid;
  commit(placePortal({ storey, rec: { ...defaults(), angle: 30, origin: [1000, 2000] } }));
  const [first] = readPortals(house.w());
  const { stats } = build(defaults());
  // Seven grid tags fit five frames and two column rows; two bays later leave three and two.
  expect([first.parts.length, first.gridTags.length, house.levels().length]).toEqual([stats.members, 7, 2]);
  const column = first.parts.find(({ key }) => key === 'F1.CL')!;

  commit(changePortal(first.guid, { ...first.rec, span: 15_000, bays: 2 }));
  const [changed] = readPortals(house.w());
  // This column stands at the portal's own zero point whatever the span, so its part must come
  // back equal under the same key.
  expect([changed.guid, changed.rec.span, changed.gridTags.length, changed.parts.find(({ key }) => key === 'F1.CL')]).toEqual([first.guid, 15_000, 5, column]);
  expect(changed.parts.length).toBe(build(changed.rec).stats.members);
  // One undo has to restore both the record and the pieces, which fails if a change takes several
  // steps.
  house.editor.undo();
  expect(readPortals(house.w())[0]).toMatchObject({ rec: first.rec, parts: { length: first.parts.length } });

  const place = (id: number) => house.w().read.placement(house.w().read.r(id, 'ObjectPlacement'));
  const before = first.parts.map(({ id }) => place(id));
  expect(commit(releasePortal(first.guid))).toMatchObject({ released: first.parts.length });
  expect([readPortals(house.w()), first.parts.map(({ id }) => place(id))]).toEqual([[], before]);
  expect(first.parts.every(({ id }) => house.w().containerOf(id) === house.levels()[0].id)).toBe(true);
  // Brings the portal back, so that removal starts from a whole building and not from loose parts.
  house.editor.undo();
  commit(removePortal(first.guid));
  expect([readPortals(house.w()).length, readGrids(house.w()).length, house.levels().length, house.w().index.ofType('IFCCOLUMN').length]).toEqual([0, 0, 1, 0]);
});

// The web and chord of the rafter row have no effect, since only a truss roof reads them.
test.each([['rafter', 'pratt', 'pitched'], ['truss', 'pratt', 'pitched'], ['truss', 'howe', 'parallel'], ['truss', 'warren', 'parallel']] as const)('a hall with a %s roof (%s, %s) carries its load', async (roof, web, chord) => {
  const house = await openBuilding([0]);
  house.editor.modelChange(placePortal({ storey: house.levels()[0].guid, rec: { ...defaults(), roof, web, chord, slope: 8 } }));
  const read = readFrameElements(house.w());
  expect(read.skipped).toEqual([]);
  const names = { dead: 'D', live: 'L', both: 'D + L' };
  const usual = proposedAnalysis(names, 'en');
  const purlins = read.elements.filter(({ name }) => name.startsWith('Purlin')).map(({ gid }) => gid);
  // Keeps the first case as proposed and gives the second one known total, shared among the
  // purlins by length, so the reaction can be foretold.
  const settings = cleanAnalysis({ ...usual, cases: [usual.cases[0], { ...usual.cases[1], loads: [{ type: 'total', members: purlins, dir: 'Z', F: -180_000, share: 'length' }] }] }, names);
  const frame = frameOfElements(read.elements, settings, { name: '' });
  expect([frame.leftOut, frame.notes.filter(({ key }) => key !== 'frame.note.snapped' && key !== 'frame.note.ties')]).toEqual([[], []]);
  const solution = solveFrame(frame.model);
  if (!solution.ok) throw new Error(JSON.stringify(solution.error));
  const { reacted, u } = solution.results['case:L'];
  expect(reacted[2]).toBeCloseTo(180_000, 1);
  // Of each six values the first three are displacements; the rest are rotations and do not belong
  // under a limit in mm.
  expect(Math.max(...u.filter((_, at) => at % 6 < 3).map(Math.abs))).toBeLessThan(60); // mm
  const checked = checkFrame(frame.model, solution, cleanDesign({ code: 'en' }));
  // A failed check yields false here, which is no number and so fails the comparison too.
  expect(checked.ok && checked.counts.checked).toBeGreaterThan(20);
});
