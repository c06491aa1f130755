/*
 * Writes boards to fabrication files, reads them back and checks that the two agree, then damages
 * the files on purpose to see that each change is noticed. Most of it goes through writeGerber and
 * compareFab, with the board as the truth and the files as what is judged. Two boards serve
 * throughout: a crowded one made here for odd shapes and names, and the example enclosure board,
 * whose coordinates the expected values quote. A change to that example therefore breaks
 * expectations here.
 */
import { expect, test } from 'vitest';
import type { Point } from '../geometry/plane';
import { Board, type Pad } from '../board/board';
import { footprint } from '../board/footprints';
import { exampleEnclosureBoard } from '../body/example';
import { compareFab, match, type Found } from './compare';
import { readDrill, writeDrill } from './drill';
import { uuidFor, writeGerber, type FileSet } from './gerber';
import { readGerber } from './gerber-read';

/// Something of everything: both sides, slanted pads, a zone with a hole, names that need escaping.
function busy(): Board {
  // The comma and percent sign have meaning in Gerber attributes and are escaped there; in file
  // names the same text becomes Busy-100.
  const board = new Board({ name: 'Busy, 100%' });
  const pads: Pad[] = [
    { num: '1', shape: 'oval', x: -3, y: 0, w: 3, h: 1.2 },
    { num: '2', shape: 'roundrect', x: 3, y: 0, w: 3, h: 1.2, rot: 15 },
    { num: '3', shape: 'oval', x: 0, y: 4, w: 1.2, h: 2.4, drill: 0.8 },
    { num: '4', shape: 'circle', x: 0, y: -4, w: 2, h: 2, drill: 1, plated: false },
  ];
  const made = { name: 'odd', pads, courtyard: [-5, -5, 5, 5] as [number, number, number, number] };
  // An asterisk ends a Gerber statement, so this reference and this net read back whole only if
  // they are escaped.
  board.addPart('A*1', made, { x: 10, y: 10, padNets: { 1: 'A*B', 2: 'GND' } });
  board.addPart('A2', made, { x: 25, y: 10, rot: 30, side: 'bottom', padNets: { 1: 'GND' } });
  board.addPart('A3', made, { x: 40, y: 10, rot: 90 });
  board.addTrack('GND', 'F.Cu', 0.25, [[13, 10], [13, 20], [0.15875 * 30, 0.15875 * 31]]);
  // This track of another net lies wholly within the GND zone added below, so the zone's copper
  // has to go round it.
  board.addTrack('X', 'F.Cu', 0.25, [[20, 30], [30, 30]]);
  board.addVia('GND', 13, 20, 0.3, 0.6);
  board.zones.push({ net: 'GND', layer: 'F.Cu', poly: [[5, 18], [45, 18], [45, 38], [5, 38]], clearance: 0.3 });
  // 0.15875 * 33 is 5.23875 mm, or 52387.5 tenths of a micrometre: a half, where a stray last bit
  // could tip the rounding. Going through millionths first gives 52388 both for the board and for
  // the file.
  board.addHole(0.15875 * 200, 0.15875 * 33, 3.2);
  return board;
}

test('what is written reads back without differences, each time the same', () => {
  for (const board of [busy(), exampleEnclosureBoard(), new Board({ copper: 1 })]) {
    const { files } = writeGerber(board);
    expect(writeGerber(board).files).toEqual(files);
    // The job file is not compared, hence one file less than was written.
    expect(compareFab(board, files)).toMatchObject({ ok: true, problems: [], totals: { files: Object.keys(files).length - 1, differences: 0 } });
  }
});

/**
 * A string, or a pattern without the g flag, replaces only its first match in a file, so most of
 * the cases below change a single spot.
 */
const changed = (files: FileSet, ending: string, from: string | RegExp, to: string): FileSet =>
  Object.fromEntries(Object.entries(files).map(([name, text]) => [name, name.endsWith(ending) ? text.replace(from, to) : text]));

// Keys of places count tenths of a micrometre, so 56.5001 mm is 565001. A moved hole counts twice,
// once as missing and once as extra. In the slanted pad's case '$15555Y' is group 1 followed by
// 5555, since the pattern has no group 15.
test.each<[string, string, string | RegExp, string, object]>([
  ['a moved hole', 'NPTH.drl', 'X56.5000Y3.5000', 'X56.5001Y3.5000', { kind: 'holes', differences: 2, missing: [{ k: '565000,35000' }], extra: [{ k: '565001,35000' }] }],
  ['a missing hole', 'NPTH.drl', 'X56.5000Y3.5000\n', '', { kind: 'holes', expected: 4, found: 3, differences: 1 }],
  ['a wider drill', 'PTH.drl', 'C1.000', 'C1.100', { kind: 'holes', differences: 6 }],
  ['a smaller pad', 'F_Cu.gbr', 'C,1.700000', 'C,1.699000', { kind: 'pads', differences: 5 }],
  ['another net’s name', 'F_Cu.gbr', '%TO.P,U1,1*%', '%TO.P,U1,2*%', { kind: 'pads', differences: 1 }],
  ['a bent slanted pad', 'F_Cu.gbr', /(G36\*\nX\d+)\d{4}Y/, '$15555Y', { kind: 'pads' }],
  ['a cut outline', 'Profile.gbr', 'X60000000Y0D01*\n', '', { kind: 'lines' }],
])('%s is reported', (_, ending, from, to, row) => {
  const board = exampleEnclosureBoard();
  const { files } = writeGerber(board);
  const tampered = changed(files, ending, from, to);
  // Guards against a pattern that finds nothing, which would leave the files intact and the case
  // without meaning.
  expect(tampered).not.toEqual(files);
  const { ok, layers } = compareFab(board, tampered);
  expect(ok).toBe(false);
  // The expected list has one row, so a difference that also showed up in a second layer would
  // fail here.
  expect(layers.filter(({ differences }) => differences)).toMatchObject([row]);
});

test('files that are gone or not understood are problems', () => {
  const board = exampleEnclosureBoard();
  const { files } = writeGerber(board);
  // The hyphen before PTH matters: without it the NPTH file would be dropped as well.
  const without = Object.fromEntries(Object.entries(files).filter(([name]) => !/F_Mask|-PTH/.test(name)));
  expect(compareFab(board, without).problems.map(({ code, file }) => [code, file])).toEqual([['fab.missing', 'F.Mask'], ['fab.missing', 'PTH.drl']]);
  // The reader accepts G75 but not G74, which falls through to the pattern for moves, fails there
  // and is listed as unknown.
  expect(compareFab(board, changed(files, 'F_Cu.gbr', 'G75*', 'G74*')).problems).toMatchObject([{ code: 'fab.unread', found: 'G74' }]);
});

test('objects are matched by place, like ones first', () => {
  const at = (k: string, size: number): Found => ({ k, sizes: [size], form: 'hole' });
  // Two objects share the place 1,1 and come in opposite order, so pairing them by order alone
  // would report two wrong sizes. A difference of 0.0001 is let pass here, one of 0.001 below is
  // not.
  expect(match([at('1,1', 1), at('1,1', 2), at('5,5', 1)], [at('1,1', 2), at('1,1', 1.0001), at('9,9', 1)])).toEqual({ missing: [at('5,5', 1)], extra: [at('9,9', 1)], wrong: [] });
  expect(match([at('1,1', 1)], [at('1,1', 1.001)]).wrong).toHaveLength(1);
});

test('only the first twenty of many differences are listed', () => {
  const board = new Board();
  for (let i = 0; i < 30; i++) board.addHole(1 + i, 5, 0.8);
  // A board without holes gets no drill file, so the whole file is the problem here and not its
  // thirty holes.
  const row = compareFab(board, writeGerber(new Board({ rules: {} })).files);
  expect(row.problems.map(({ file }) => file)).toEqual(['NPTH.drl']);
  const { files } = writeGerber(board);
  // With the g and m flags every hole line goes while the header stays, so the file is read
  // without complaint but holds no holes.
  const [holes] = compareFab(board, changed(files, 'NPTH.drl', /^X.*\n/gm, '')).layers.filter(({ kind }) => kind === 'holes');
  expect([holes.missing.length, holes.differences, holes.notes.length]).toEqual([20, 30, 1]);
});

test('pads at right angles are flashed, slanted ones drawn', () => {
  const { files } = writeGerber(busy());
  const pads = readGerber(files[Object.keys(files).find((name) => name.endsWith('F_Cu.gbr'))!]).objects.filter(({ pin }) => pin);
  const shape = (pin: string) => pads.filter((pad) => pad.pin === pin).map(({ k, shape: letter, sizes, arcs }) => [k, letter, sizes, arcs]);
  expect([shape('A*1.1'), shape('A3.1'), shape('A*1.2'), shape('A2.3'), shape('A*1.4')]).toEqual([
    [['flash', 'O', [3, 1.2], 0]], [['flash', 'O', [1.2, 3], 0]], [['region', '', [], 0]], [['region', '', [], 2]], [['flash', 'C', [2], 0]],
  ]);
});

test('a slanted oval pad stays within its outline', () => {
  const board = busy();
  const { files } = writeGerber(board);
  const [pad] = readGerber(files['Busy-100-F_Cu.gbr']).objects.filter(({ pin }) => pin === 'A2.3');
  const { prim } = board.items().find(({ id }) => id === 'A2.3')!;
  // An oval is a capsule between two centres. Should the pad be anything else, NaN makes the
  // expectation below fail.
  const to = (p: Point) => (prim.k === 'cap' ? Math.min(Math.hypot(p[0] - prim.a[0], p[1] - prim.a[1]), Math.hypot(p[0] - prim.b[0], p[1] - prim.b[1])) : NaN);
  // The points are where the straight sides meet the half circles, so each lies half the pad's
  // width of 1.2 from the nearer centre.
  for (const p of pad.pts) expect(to(p)).toBeCloseTo(0.6, 5);
});

test('drill files have a tool for each size and keep every place', () => {
  const board = exampleEnclosureBoard();
  board.addHole(10, 30, 0.8);
  board.addHole(12, 30, 0.8004);
  const { files, counts } = writeDrill(board);
  expect(counts).toEqual({ plated: 6, nonplated: 6 });
  expect(files['NPTH.drl'].match(/^T\dC.*$/gm)).toEqual(['T1C0.800', 'T2C0.800', 'T3C3.200']);
  // Files with Windows line ends must read the same, which rests on the reader trimming each line.
  const { tools, holes, attrs, problems } = readDrill(files['PTH.drl'].replaceAll('\n', '\r\n'));
  expect([tools, holes[0], attrs.length, problems]).toEqual([{ T1: 1 }, { x: 8, y: 26.35, dia: 1 }, 3, []]);
  expect(writeDrill(new Board()).files).toEqual({});
  // The first hole comes before T1 is picked and METRIC is absent, which gives the error and the
  // warning.
  expect(readDrill('M48\nT1C0.8\n%\nX1.0Y2.0\nT1\nX1.0Y-2.0\nM30')).toMatchObject({
    holes: [{ dia: null }, { y: -2, dia: 0.8 }], problems: [{ id: 'pcb:drill.read.no-tool', severity: 'error' }, { id: 'pcb:drill.read.units', severity: 'warning' }],
  });
});

test('the job names every file and repeats its identifier', () => {
  const { files } = writeGerber(exampleEnclosureBoard(), { date: '2024-05-06T07:08:09+00:00' });
  const job = JSON.parse(files['Example-board-job.gbrjob']);
  expect(job.Header.CreationDate).toBe('2024-05-06T07:08:09+00:00');
  expect(job.GeneralSpecs).toMatchObject({ Size: { X: 60, Y: 40 }, LayerNumber: 2, BoardThickness: 1.6, ProjectId: { Revision: 'A' } });
  expect(job.FilesAttributes.map(({ Path }: { Path: string }) => Path).sort()).toEqual(Object.keys(files).filter((name) => !name.endsWith('job.gbrjob')).sort());
  // Pins the result for a known name, so that a change to the hash cannot quietly give existing
  // boards new identifiers.
  expect(uuidFor('abc')).toBe('9a3427e1-2322-5c47-a08c-276143a134f3');
  expect(footprint('nothing')).toBeNull();
});
