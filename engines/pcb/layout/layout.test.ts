/*
 * Tests of the automatic layout, from single steps such as the heap and the wire length to whole
 * boards built from a netlist. Most routing cases set up obstacles, run the router and then let
 * the rule check judge the copper, so they hold for any path that is legal rather than for one
 * fixed path. Several compare boards as JSON text or part by part, which requires placing and
 * routing to give the same result for the same input.
 */
import { expect, test } from 'vitest';
import type { Point } from '../geometry/plane';
import { Board } from '../board/board';
import { connectivity } from '../board/connectivity';
import { footprint } from '../board/footprints';
import { readBoard } from '../board/read';
import { drc } from '../checks/drc';
import { readNetlistText } from '../netlist/text';
import { buildBoard } from './build';
import { Heap } from './heap';
import { hpwl, place } from './place';
import { route } from './route';

/**
 * A netlist of 20 parts and 16 nets, each net with at least two pins. The counts in the report
 * below depend on it, so a part or net added here changes them too.
 */
const BLINKER = `name Blinker
part U1 SOIC-8 NE555
part U2 SOIC-14 4017
part J1 HDR-1x2 9V
part J2 HDR-1x4
part Q1 SOT-23 BC847
part D5 SOD-123 1N4148
part R1 R0805 10k
part R2 R0805 47k
part R3 R0805 1k
part R4 R0805 1k
part R5 R0805 1k
part R6 R0805 1k
part R7 R0805 4k7
part C1 C0805 10u
part C2 C0805 100n
part C3 C0805 100n
part D1 LED0805 red
part D2 LED0805 red
part D3 LED0805 red
part D4 LED0805 red
net VCC J1:1 U1:8 U1:4 R1:1 C2:1 U2:14 C3:1 J2:1 D5:1
net GND J1:2 U1:1 C1:2 C2:2 C3:2 U2:7 U2:13 D1:1 D2:1 D3:1 D4:1 Q1:2 J2:4
net DIS U1:7 R1:2 R2:1
net THR U1:6 U1:2 R2:2 C1:1
net CLK U1:3 U2:12 J2:2
net Q0 U2:3 R3:1
net Q1N U2:2 R4:1
net Q2 U2:4 R5:1
net Q3 U2:1 R6:1
net L0 R3:2 D1:2
net L1 R4:2 D2:2
net L2 R5:2 D3:2
net L3 R6:2 D4:2
net CO U2:5 R7:1
net B R7:2 Q1:1
net COIL Q1:3 D5:2 J2:3`;

test('a netlist of 20 parts becomes a board without open nets and rule errors', () => {
  const { netlist, problems } = readNetlistText(BLINKER);
  expect(problems).toEqual([]);
  const { board, report } = buildBoard(netlist!);
  expect(report).toEqual({ placed: 20, nets: 16, routed: 16, failed: [], problems: [] });
  expect(drc(board).problems).toEqual([]);
  const text = JSON.stringify(board);
  // Reading the text back and writing it again must lose nothing, not even the order of the
  // entries.
  expect(JSON.stringify(readBoard(text).board)).toBe(text);
  // A second build from the same netlist must match to the last character, so any unseeded
  // randomness in placing or routing would fail here.
  expect(JSON.stringify(buildBoard(netlist!).board)).toBe(text);
});

test('parts and pins without a footprint are reported, the rest is built', () => {
  const { netlist } = readNetlistText('part R1 R0805\npart R2 R0805\npart X1 ODD-7\nnet A R1:1 R2:1 X1:1\nnet B R1:9 R2:2');
  const { report } = buildBoard(netlist!, { width: 20, height: 10 });
  // X1 is left out for want of a footprint, and R1 has no pad 9. Net A keeps two pads and net B
  // only R2:2, yet both still count as routed.
  expect(report.problems.map(({ id, key }) => [id, key])).toEqual([['pcb:build.footprint', 'ODD-7'], ['pcb:build.pad', 'R1:9']]);
  expect(report).toMatchObject({ placed: 2, nets: 2, routed: 2 });
});

test('the heap gives values in the order of their keys', () => {
  const heap = new Heap();
  // Each value holds its key and its place of insertion: 30, 11, 22, 13. For the equal keys 11
  // comes out before 13, because an entry does not climb past a parent with the same key. The
  // fifth pop finds the heap empty and gives -1.
  [3, 1, 2, 1].forEach((key, i) => heap.push(key, 10 * key + i));
  expect(Array.from({ length: 5 }, () => heap.pop())).toEqual([11, 13, 22, 30, -1]);
});

/// One pad for each place, the net's name behind it.
function pads(board: Board, ...places: [x: number, y: number, net: string][]): void {
  // Refs count up from the parts already on the board, so calls can be repeated. The pads have no
  // drill and thus lie on one layer, which forces a via wherever a track must reach them from the
  // other side.
  for (const [x, y, net] of places) {
    const pad = { num: '1', shape: 'rect', x: 0, y: 0, w: 1, h: 1 } as const;
    board.addPart(`P${board.parts.length + 1}`, { name: 'pad', pads: [pad], courtyard: [-0.5, -0.5, 0.5, 0.5] }, { x, y, padNets: { 1: net } });
  }
}

test('wire length is half the rim of each net’s box', () => {
  const board = new Board();
  pads(board, [0, 0, 'A'], [10, 0, 'A'], [10, 5, 'A'], [30, 30, 'B'], [0, 30, '']);
  // The box of A is 10 by 5, which gives 15. B has a single pad and so no extent, and the pad
  // without a net adds nothing.
  expect(hpwl(board)).toBe(15);
});

test('placing shortens the wires, keeps parts apart and leaves locked ones', () => {
  // The outline is an L: the corner beyond x = 20 and y = 20 is missing, so a test against the
  // bounding box alone would let parts stand outside.
  const board = new Board({ outline: [[0, 0], [40, 0], [40, 20], [20, 20], [20, 30], [0, 30]] });
  board.addHole(5, 5, 3.2);
  // All parts start on the same spot, and their nets form a ring, as pad 2 of the last part shares
  // N0 with pad 1 of the first.
  for (let i = 0; i < 12; i++) board.addPart(`R${i}`, footprint('R1206')!, { x: 20, y: 10, padNets: { 1: `N${i}`, 2: `N${(i + 1) % 12}` } });
  Object.assign(board.parts[0], { locked: true, x: 30, y: 5 });
  // The copy must be taken before placing, since place moves the parts of the board it is given.
  // Placed with the same options later, it has to end up identical.
  const again = readBoard(JSON.stringify(board)).board!;
  const result = place(board, { iterations: 20_000, gap: 0.5 });
  expect(result).toMatchObject({ overlaps: 0, outside: 0, moved: 11, problems: [] });
  expect([board.parts[0].x, board.parts[0].y]).toEqual([30, 5]);
  expect(result.after).toBeLessThan(110);
  expect(drc(board, { only: ['courtyard', 'edge', 'hole-copper'] }).problems).toEqual([]);
  place(again, { iterations: 20_000, gap: 0.5 });
  expect(again.parts).toEqual(board.parts);
  for (const part of board.parts) part.locked = true;
  // With every part locked nothing may move, so the wire length before and after equals the result
  // of the first run.
  expect(place(board)).toMatchObject({ before: result.after, after: result.after, moved: 0 });
});

test('a board that is smaller than its parts is told at once', () => {
  const board = new Board({ outline: [[0, 0], [100, 0], [100, 80], [0, 80]] });
  // Each courtyard is 5.5 by 5.2, so 300 of them cover 8580 mm² while the board has 8000. No
  // arrangement can avoid an overlap.
  for (let i = 0; i < 300; i++) board.addPart(`U${i}`, { name: 'part', pads: [], courtyard: [-2.75, -2.6, 2.75, 2.6] }, { x: 20, y: 10 });
  const began = process.cpuUsage();
  expect(place(board).problems.map(({ id }) => id)).toContain('pcb:place.overlap');
  // cpuUsage counts microseconds, so this allows 3000 ms. Processor time is measured instead of
  // the clock, so waiting for other processes does not count.
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(3000);
});

test('tracks keep off everything that is in the way', () => {
  const board = new Board({ outline: [[0, 0], [30, 0], [30, 20], [0, 20]] });
  pads(board, [3, 10, 'A'], [27, 10, 'A'], [3, 14, 'B'], [27, 14, 'B'], [15, 17, '']);
  board.cutouts.push([[14, 0.5], [16, 0.5], [16, 8], [14, 8]]);
  // The hole stands on the straight line between the pads of A, and the keepout below lies across
  // that of B, so neither net can take the direct way on the top side.
  board.addHole(15, 10, 2);
  board.addKeepout('route', [[13, 12], [17, 12], [17, 16], [13, 16]], { side: 'top' });
  board.addKeepout('via', [[0, 0], [12, 0], [12, 12], [0, 12]]);
  expect(route(board)).toEqual({ routed: ['A', 'B'], failed: [], problems: [] });
  expect(drc(board).problems).toEqual([]);
});

test('a net that nothing can reach is reported, the others are routed', () => {
  // A single copper layer leaves no way out through a via.
  const board = new Board({ copper: 1, outline: [[0, 0], [30, 0], [30, 20], [0, 20]] });
  pads(board, [3, 10, 'A'], [27, 10, 'A'], [3, 14, 'B'], [27, 14, 'B']);
  board.addKeepout('route', [[1, 8], [5, 8], [5, 9], [2, 9], [2, 11], [5, 11], [5, 12], [1, 12]]);
  // The first keepout is a C around the left pad of A, open to the right between y = 9 and 11.
  // This strip closes the opening.
  board.addKeepout('route', [[4.5, 8], [5.5, 8], [5.5, 12], [4.5, 12]]);
  expect(route(board)).toMatchObject({ routed: ['B'], failed: ['A'], problems: [{ id: 'pcb:route.open', net: 'A' }] });
  // The open net is the only finding, so the failed attempt may not leave copper that breaks
  // another rule.
  expect(drc(board).problems.map(({ id }) => id)).toEqual(['pcb:drc.open']);
});

test('what was drawn by hand stays, and the rest with keep', () => {
  const board = new Board();
  pads(board, [5, 10, 'A'], [25, 10, 'A'], [5, 20, 'B'], [25, 20, 'B']);
  const wall: Point[] = [[15, 1], [15, 39]];
  // The wall crosses F.Cu between the pads of both nets, so A and B have to get past it in some
  // other way.
  board.addTrack('X', 'F.Cu', 0.3, wall).hand = true;
  route(board);
  const before = JSON.stringify(board);
  expect(route(board, { keep: true }).routed).toEqual([]);
  expect(JSON.stringify(board)).toBe(before);
  board.tracks = board.tracks.filter(({ net }) => net !== 'B');
  board.vias = board.vias.filter(({ net }) => net !== 'B');
  expect(route(board, { keep: true }).routed).toEqual(['B']);
  // B alone was taken off and routed again. The text also covers the order of the lists, so the
  // new copper must take the same path and the same places as the old.
  expect(JSON.stringify(board)).toBe(before);
  expect(board.tracks[0].pts).toEqual(wall);
  expect(drc(board).problems).toEqual([]);
});

test('a zone serves its net, from the other side too, and closes its layer to none', () => {
  const board = new Board();
  pads(board, [5, 10, 'GND'], [45, 10, 'GND'], [25, 5, 'A'], [25, 35, 'A']);
  board.addKeepout('route', [[5, 19], [45, 19], [45, 21], [5, 21]], { side: 'top' }); // sends A through the zone
  board.zones.push({ net: 'GND', layer: 'B.Cu', poly: [[1, 1], [49, 1], [49, 39], [1, 39]], clearance: 0.3 });
  expect(route(board).failed).toEqual([]);
  expect(connectivity(board).unconnected).toEqual([]);
  // The GND pads lie on the top and the zone on B.Cu, so each pad goes down through one via and
  // needs no track across the board.
  expect(board.vias.filter(({ net }) => net === 'GND')).toHaveLength(2);
  expect(drc(board).problems).toEqual([]);
});

test('pins finer than the raster are reached', () => {
  const board = new Board({ outline: [[0, 0], [30, 0], [30, 30], [0, 30]] });
  // The shift takes two adjacent numbers to one net, so pins 1 and 2 share N0 and pins 3 and 4
  // share N1: 24 nets whose neighbours must stay apart. The odd position keeps the pads off round
  // coordinates, and the rotation makes their axes differ from those of the footprint.
  board.addPart('U1', footprint('QFP-48')!, { x: 15.07, y: 15.04, rot: 90, padNets: Object.fromEntries(Array.from({ length: 48 }, (_, i) => [i + 1, `N${i >> 1}`])) });
  expect(route(board).failed).toEqual([]);
  expect(drc(board).problems).toEqual([]);
});
