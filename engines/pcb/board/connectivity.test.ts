/*
 * Checks which pads count as joined as copper is added step by step, and how far poured zones keep
 * away from other things. Most tests place single pads through `pads` and ask for the open nets
 * again after each change, since connections are worked out anew at every call.
 */
import { expect, test } from 'vitest';
import { sizeOf } from '../geometry/areas';
import type { Point } from '../geometry/plane';
import { Board } from './board';
import { connectivity, ratsnest } from './connectivity';
import { disc, toPrimitive } from './copper';
import { fillPours } from './pours';

/// Pads of a net at places, each a part of its own.
function pads(board: Board, net: string, places: readonly Point[], drill = 0): void {
  for (const [x, y] of places) {
    const pad = { num: '1', shape: 'circle', x: 0, y: 0, w: 1, h: 1, drill } as const;
    // Numbering goes on from the parts already there, so repeated calls never clash over a
    // reference.
    board.addPart(`P${board.parts.length + 1}`, { name: 'pad', pads: [pad], courtyard: [0, 0, 0, 0] }, { x, y, padNets: { 1: net } });
  }
}

test('the ratsnest joins each piece from the nearest one', () => {
  const board = new Board();
  pads(board, 'A', [[0, 5], [10, 5], [11.5, 5]]);
  // The third pad is joined from the second, 1.5 away, rather than from the first at 11.5.
  expect(ratsnest(board)).toEqual([[[0, 5], [10, 5]], [[10, 5], [11.5, 5]]]);
});

test('tracks join on their layer, vias and pins with holes between layers', () => {
  const board = new Board();
  pads(board, 'A', [[5, 5], [15, 5], [25, 5]]);
  pads(board, 'A', [[35, 5]], 0.6);
  const groups = () => connectivity(board).unconnected.flatMap((net) => net.groups);
  board.addTrack('A', 'F.Cu', 0.2, [[5, 5], [15, 5]]);
  board.addTrack('A', 'B.Cu', 0.2, [[15, 5], [25, 5], [35, 5]]);
  // The bottom track passes under P2 and P3 without touching their top pads; only the drilled P4
  // reaches it.
  expect(groups()).toEqual([['P1.1', 'P2.1'], ['P3.1'], ['P4.1']]);
  board.addVia('A', 25, 5, 0.3, 0.6);
  board.addVia('B', 15, 5, 0.3, 0.6); // another net's copper joins nothing
  expect(groups()).toEqual([['P1.1', 'P2.1'], ['P3.1', 'P4.1']]);
});

test('a zone joins what it still reaches after foreign copper cut it', () => {
  const board = new Board();
  pads(board, 'GND', [[10, 20], [40, 20]]);
  pads(board, 'X', [[25, 20]]);
  const open = () => connectivity(board).unconnected.length;
  expect(open()).toBe(1);
  board.zones.push({ net: 'GND', layer: 'F.Cu', poly: [[5, 5], [45, 5], [45, 35], [5, 35]], clearance: 0.5 });
  expect(open()).toBe(0);
  // The track runs past the zone at both ends, from 2 to 38 against 5 to 35, and so splits the
  // pour in two with one pad on each side.
  board.addTrack('X', 'F.Cu', 0.2, [[25, 2], [25, 38]]);
  expect(open()).toBe(1);
});

test('a zone keeps its distances', () => {
  const board = new Board({ rules: { edgeClearance: 0.4 } });
  // Drawn larger than the board, so that the edge rule decides where it ends.
  board.zones.push({ net: 'GND', layer: 'F.Cu', poly: [[-5, -5], [60, -5], [60, 50], [-5, 50]], clearance: 0.5 });
  board.zones.push({ net: 'VCC', layer: 'F.Cu', poly: [[10, 10], [20, 10], [20, 20], [10, 20]], clearance: 0.2 });
  board.zones.push({ net: 'VCC', layer: 'B.Cu', poly: [[10, 10], [20, 10], [20, 20], [10, 20]], clearance: 0.2 });
  pads(board, 'X', [[30, 20]]);
  board.addHole(40, 30, 3);
  const [ground, under, below] = fillPours(board);
  const nearest = (at: Point) => Math.min(...ground.flatMap(({ outer, holes }) => [outer, ...holes].flat()).map((p) => toPrimitive(p, disc(at, 0))));
  // Pad radius 0.5 plus the zone's clearance 0.5; the upper bound shows that no more copper is
  // lost than needed.
  expect(nearest([30, 20])).toBeGreaterThanOrEqual(1 - 1e-4);
  expect(nearest([30, 20])).toBeLessThan(1.05);
  // Hole radius 1.5 plus the `holeToCopper` rule of 0.2.
  expect(nearest([40, 30])).toBeGreaterThanOrEqual(1.7 - 1e-4);
  expect(Math.min(...ground[0].outer.map(([x]) => x))).toBeCloseTo(0.4, 4);
  expect([under.length, sizeOf(below[0])]).toEqual([0, expect.closeTo(100, 0)]); // the first zone goes before the second
});
