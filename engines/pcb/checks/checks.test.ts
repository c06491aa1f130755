/*
 * Checks the design rules, the manufacturing limits and the probe access on small boards whose
 * distances can be worked out by hand. Each board is built from a callback on a fresh `Board`, so
 * no test sees another's copper. The boards keep the default rules, and many expected numbers rest
 * on those and on the example limits. Most comparisons are of whole lists or counts, so one
 * finding too many fails a test just as a missing one does.
 */
import { expect, test } from 'vitest';
import { overlap, type Point } from '../geometry/plane';
import { Board, type Footprint, type PartOptions } from '../board/board';
import { footprint } from '../board/footprints';
import { drc } from './drc';
import { CAPABILITY_KEYS, cleanCapability, EXAMPLE_CAPABILITY, fabCheck } from './fab';
import { accessCsv, cleanProbe, testAccess } from './probe';

/**
 * The courtyard has no area, so the courtyard rule skips this part. With no drill the ring counts
 * as half the pad, 0.5 mm, and the annular rule stays quiet too.
 */
const pad = (drill = 0, plated = true): Footprint => ({ name: 'pad', pads: [{ num: '1', shape: 'circle', x: 0, y: 0, w: 1, h: 1, drill, plated }], courtyard: [0, 0, 0, 0] });
/**
 * What `build` returns is dropped, which lets the rows below line up several calls in an array.
 */
function board(build: (board: Board) => void): Board {
  const made = new Board();
  build(made);
  return made;
}
/**
 * An empty net never counts as shared: two such pads are still checked against each other for
 * clearance.
 */
const at = (x: number, y: number, net = ''): PartOptions => ({ x, y, padNets: { 1: net } });

// every board breaks one rule, by its number
test.each<[string, (board: Board) => void, object]>([
  ['clearance', (b) => [b.addTrack('A', 'F.Cu', 0.2, [[5, 5], [9, 5]]), b.addTrack('B', 'F.Cu', 0.2, [[5, 5.3], [9, 5.3]])], { objects: ['track0.0', 'track1.0'], found: 0.1, req: 0.2, layer: 'F.Cu' }],
  ['clearance', (b) => [b.addPart('P1', pad(), at(5, 5)), b.addPart('P2', pad(), at(6.1, 5))], { found: 0.1 }], // no net is nobody's net
  ['holes', (b) => [b.addVia('A', 5, 5, 0.3, 0.6), b.addVia('A', 5.5, 5, 0.3, 0.6)], { found: 0.2, req: 0.25 }],
  ['hole-copper', (b) => [b.addHole(5, 5, 3), b.addTrack('A', 'B.Cu', 0.2, [[6.7, 2], [6.7, 9]])], { objects: ['hole0', 'track0.0'], found: 0.1 }],
  ['edge', (b) => b.addTrack('A', 'F.Cu', 0.2, [[5, 0.2], [9, 5]]), { found: 0.1, req: 0.3 }],
  ['edge', (b) => [b.addVia('A', 5, 5, 0.3, 0.6), b.cutouts.push([[4, 4], [6, 4], [6, 6], [4, 6]])], { found: 0 }],
  ['width', (b) => b.addTrack('A', 'F.Cu', 0.1, [[5, 5], [9, 5]]), { found: 0.1, req: 0.15 }],
  ['annular', (b) => b.addVia('A', 5, 5, 0.5, 0.6), { found: 0.05, req: 0.13 }],
  ['keepout', (b) => [b.addKeepout('via', [[1, 1], [9, 1], [9, 9]]), b.addTrack('A', 'F.Cu', 0.2, [[2, 2], [8, 3]]), b.addVia('A', 8, 3, 0.3, 0.6)], { objects: ['via0', 'K1'] }],
  ['keepout', (b) => [b.addKeepout('place', [[1, 1], [9, 1], [9, 9]], { height: 3 }), b.addPart('J1', footprint('HDR-1x2')!, { x: 7, y: 4 }), b.addPart('R1', footprint('R0402')!, { x: 4, y: 2 })], { objects: ['J1', 'K1'] }],
  ['courtyard', (b) => [b.addPart('R1', footprint('R1206')!, { x: 9, y: 9 }), b.addPart('R2', footprint('R0402')!, { x: 9, y: 9, side: 'bottom' }), b.addPart('C1', footprint('C0402')!, { x: 9, y: 9.8 })], { objects: ['R1', 'C1'] }],
  ['open', (b) => [b.addPart('P1', pad(), at(5, 5, 'A')), b.addPart('P2', pad(), at(9, 5, 'A'))], { net: 'A', islands: 2 }],
])('the rule check finds %s', (code, build, facts) => {
  // The other boards run through all rules and may break just one. Parts placed this close could
  // break more, so here the courtyard rule runs alone.
  const only = code === 'courtyard' ? ['courtyard'] : undefined;
  // `found` can be compared exactly because the check rounds it to four decimals. For the two vias
  // it is 0.5 between centres less two radii of 0.15, so 0.2.
  expect(drc(board(build), { only }).problems).toEqual([expect.objectContaining({ id: `pcb:drc.${code}`, ...facts })]);
});

// The four tracks form two pairs far apart, each with a gap of 0.3 - 0.2 = 0.1. Naming one track
// keeps its own pair, with both partners listed, and drops the other pair.
test('a check can be narrowed to what some copper takes part in', () => {
  const busy = board((b) => [5, 5.3, 20, 20.3].forEach((y) => b.addTrack(`${y}`, 'F.Cu', 0.2, [[5, y], [9, y]])));
  expect(drc(busy).problems).toHaveLength(2);
  expect(drc(busy, { involving: new Set(['track3.0']) }).problems.map(({ objects }) => objects)).toEqual([['track2.0', 'track3.0']]);
});

const box = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
// In the plus no corner lies within the other box, and in the case after it neither middle does,
// so a test of corners or middles alone would miss them. Mere contact is no overlap.
test.each<[string, Point[], Point[], boolean]>([
  ['equal', box(0, 0, 4, 4), box(0, 0, 4, 4), true],
  ['crossing like a plus', box(0, 4, 10, 5), box(4, 0, 5, 10), true],
  ['crossing away from their middles', box(0, 0, 10, 1), box(1, -1, 2, 9), true],
  ['one within the other', box(0, 0, 9, 9), box(3, 3, 4, 4), true],
  ['edge to edge', box(0, 0, 4, 4), box(4, 1, 8, 3), false],
  ['corner to corner', box(0, 0, 4, 4), box(4, 4, 8, 8), false],
])('courtyards %s', (_, a, b, expected) => {
  // Both orders are tried, since the answer must not depend on which part comes first.
  expect([overlap(a, b), overlap(b, a)]).toEqual([expected, expected]);
});

test('a maker’s limits are taken where they are numbers', () => {
  // The blank counts as left out and raises no problem. The empty array is refused by its type, as
  // `Number([])` would give 0.
  const { cap, problems } = cleanCapability({ minDrill: '0.2', maxAspect: 2000, minTrack: ' ', minClearance: [] });
  expect([cap.minDrill, cap.maxAspect, cap.own, cap.example]).toEqual([0.2, 8, 1, true]);
  // Problems come in the order of the example's keys, not in that of the input.
  expect(problems).toEqual([{ code: 'fab.cap', key: 'minClearance' }, { code: 'fab.cap', key: 'maxAspect' }]);
  // What counts is that all limits were given, not that they differ from the example.
  expect(cleanCapability(EXAMPLE_CAPABILITY).cap.example).toBe(false);
});

test('the manufacturing check counts by limit', () => {
  const { counts, checked } = fabCheck(
    board((b) => {
      // Its ring is (0.45 - 0.15) / 2 = 0.15, enough for the limit of 0.13, so only the two drill
      // limits fail.
      b.addVia('A', 5, 5, 0.15, 0.45); // small, and more than eight times as deep as wide
      // The long pieces are 0.26 apart between centre lines, which leaves 0.26 - 0.2 = 0.06 of the
      // 0.1 required.
      b.addTrack('A', 'F.Cu', 0.2, [[10, 5], [20, 5], [20, 5.26], [10, 5.26]]); // a slit within one net
      b.addTrack('A', 'F.Cu', 0.2, [[30, 5], [31, 5], [31.1, 5.1], [32, 5.1]]); // no slit: the middle piece fills it
      b.addPart('P1', pad(), at(5, 20));
      // The pads are 0.18 apart, enough for the clearance of 0.15. Two mask margins of 0.05 leave
      // a web of 0.08, below 0.1.
      b.addPart('P2', pad(), at(6.18, 20));
    }),
  );
  expect(counts).toEqual({ minDrill: 1, maxAspect: 1, minCopperGap: 1, minMaskWeb: 1 });
  // Tracks are counted by piece: two tracks of three pieces each make six.
  expect(checked).toMatchObject({ holes: 1, pads: 2, tracks: 6 });
  expect(CAPABILITY_KEYS).toHaveLength(11);
});

test('every net gets a point that a probe can reach', () => {
  const made = board((b) => {
    b.addPart('J1', footprint('HDR-1x2')!, { x: 10, y: 10, padNets: { 1: 'A', 2: 'B' } });
    b.addPart('R1', footprint('R0805')!, { x: 20, y: 10, padNets: { 1: 'B', 2: 'C' } });
    b.addPart('P1', pad(), at(0.8, 20, 'D')); // too near the edge
  });
  const { points, missing } = testAccess(made);
  expect(points.map(({ net, side, ref, pad: num }) => [net, side, ref, num])).toEqual([
    ['A', 'bottom', 'J1', '1'], ['B', 'bottom', 'J1', '2'], ['C', 'top', 'R1', '2'],
  ]);
  expect(missing).toEqual(['D']);
  // A has no pad but its header pin and drops out, while B is still reached at R1.
  expect(testAccess(made, { sides: 'top' }).points.map(({ net }) => net)).toEqual(['B', 'C']); // the header covers its pins
  expect(testAccess(made, { mode: 'fixture', spacing: 3 }).missing).toEqual(['C', 'D']); // B moves to its other pad, beside that of C
});

// The unknown side falls back to `both` without a problem; only the negative target is reported.
test('probe settings and test points as text', () => {
  expect(cleanProbe({ target: -1, sides: 'left', mode: 'fixture', tentedVias: false })).toMatchObject({
    probe: { target: 0.5, sides: 'both', mode: 'fixture', tentedVias: false, example: true }, problems: [{ code: 'probe.value', key: 'target' }],
  });
  // The apostrophe keeps a spreadsheet from reading `=A` as a formula; the negative coordinate
  // goes without one and stays a number.
  expect(accessCsv([{ net: '=A', x: 1.5, y: -2, side: 'top', kind: 'via', ref: '', pad: '' }])).toBe("net,x,y,side,kind,ref,pad\r\n'=A,1.5000,-2.0000,top,via,,\r\n");
});
