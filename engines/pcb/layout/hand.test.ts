/*
 * Tests of hand routing and of length groups, on small boards whose distances can be worked out on
 * paper. The routing tests follow a run as a drawing tool would: find a start, bend the track,
 * check the piece with copper that is still pending, commit it, then pick and remove it. The
 * length tests feed raw input through the cleaning and compare the reported errors with lengths
 * known from straight tracks.
 */
import { expect, test } from 'vitest';
import type { Point } from '../geometry/plane';
import { Board, type Via } from '../board/board';
import { commit, dogleg, endAt, endsNear, pickAt, removeTrack, removeVia, segment, startAt, viaCheck } from './hand';
import { checkGroups, cleanGroup } from './length-match';

/**
 * Each test gets a board of its own, as commit and the removals write to it. The drilled P1 is
 * reached on B.Cu too, P2 on F.Cu alone, and P3 carries an empty net. The only track becomes
 * track0 and touches no pad.
 */
function board(): Board {
  const made = new Board();
  const add = (ref: string, x: number, y: number, net: string, drill = 0) =>
    made.addPart(ref, { name: 'pad', pads: [{ num: '1', shape: 'circle', x: 0, y: 0, w: 1, h: 1, drill }], courtyard: [0, 0, 0, 0] }, { x, y, padNets: { 1: net } });
  add('P1', 5, 5, 'A', 0.6);
  add('P2', 15, 5, 'B');
  add('P3', 25, 5, '');
  made.addTrack('A', 'B.Cu', 0.2, [[5, 15], [15, 15]]);
  return made;
}

// The straight leg goes first when it is at least as long as the slanted one. To [10, 3] they
// measure 7 and 3 * 1.414 = 4.24, so the bend is at [7, 0]; to [4, 3] it is 1 against 4.24, so the
// slant leads to [3, 3].
test.each<[Point, boolean, Point[]]>([
  [[10, 3], false, [[0, 0], [7, 0], [10, 3]]],
  [[4, 3], false, [[0, 0], [3, 3], [4, 3]]],
  [[-3, -10], false, [[0, 0], [0, -7], [-3, -10]]],
  [[5, 0], false, [[0, 0], [5, 0]]],
  [[5, 5], false, [[0, 0], [5, 5]]],
  [[10, 3], true, [[0, 0], [10, 3]]],
  [[0, 0], false, [[0, 0]]],
])('a track to %o, free %s', (to, free, points) => {
  expect(dogleg([0, 0], to, free)).toEqual(points);
});

test('a run starts and ends at what is near', () => {
  const made = board();
  // The pad's copper ends 0.5 from its middle, so this point is 0.2 outside, within the default
  // reach of 0.3. The run still starts at the middle.
  expect(startAt(made, [5.7, 5], 'B.Cu')).toMatchObject({ ok: true, net: 'A', kind: 'pad', id: 'P1.1', at: [5, 5], layer: 'B.Cu' });
  expect(startAt(made, [15, 5], 'B.Cu')).toMatchObject({ ok: true, layer: 'F.Cu' }); // a surface pad has but one
  expect(startAt(made, [25, 5])).toEqual({ ok: false, why: 'nonet', id: 'P3.1' });
  expect(startAt(made, [35, 5])).toEqual({ ok: false, why: 'nothing' });
  const ends = (y: number) => endsNear(made, [15, y], 'B.Cu', 0.3).map(({ kind }) => kind);
  // Half the track width is taken off first: 0.3 - 0.1 = 0.2 is within reach, 0.5 - 0.1 = 0.4 is
  // not.
  expect([ends(15.3), ends(15.5)]).toEqual([['end'], []]);
  expect(endAt(made, [10, 15.2], 'A', 'B.Cu')).toMatchObject({ kind: 'track', id: 'track0', at: [10, 15], onLayer: true });
  // No track of A lies on F.Cu, so the end on B.Cu is given as a fallback, marked as off the
  // layer.
  expect(endAt(made, [15, 15], 'A', 'F.Cu')).toMatchObject({ kind: 'end', onLayer: false });
  expect(endAt(made, [10, 15.2], 'B', 'B.Cu')).toBeNull();
});

test('a piece is checked before it is on the board', () => {
  const made = board();
  const before = JSON.stringify(made);
  // The bend is at [20, 5], so the first leg runs right through P2 at [15, 5]. The trial numbers
  // the new track after the board's single one, hence track1, piece 0.
  expect(segment(made, [5, 5], [25, 10], { net: 'A', layer: 'F.Cu' })).toMatchObject({ ok: false, problems: [{ id: 'pcb:drc.clearance', objects: ['P2.1', 'track1.0'] }] });
  expect(segment(made, [5, 5], [25, 10], { net: 'A', layer: 'B.Cu' })).toMatchObject({ ok: true, pieces: [{ a: [5, 5], b: [20, 5] }, { a: [20, 5], b: [25, 10] }] });
  const pending: Via[] = [{ net: 'C', x: 20, y: 5, drill: 0.3, dia: 0.6 }];
  // The pending via of another net sits on the bend and blocks a piece that passed without it.
  expect(segment(made, [5, 5], [25, 10], { net: 'A', layer: 'B.Cu', pending }).ok).toBe(false);
  // The plated drill of P1 already joins the layers, so no via is needed there.
  expect(viaCheck(made, [5, 5], { net: 'A' })).toEqual({ via: null, problems: [], ok: true, needed: false });
  expect(viaCheck(made, [20, 5], { net: 'C', pending })).toMatchObject({ needed: false });
  expect(viaCheck(made, [15.5, 5], { net: 'A' })).toMatchObject({ ok: false, needed: true });
  expect(viaCheck(made, [15.5, 8], { net: 'A' })).toMatchObject({ ok: true, via: { x: 15.5, drill: 0.3, dia: 0.6 } });
  // The trial works on a copy with its own lists of tracks and vias, so the board must read the
  // same as before.
  expect(JSON.stringify(made)).toBe(before);
});

test('a run becomes tracks, and what is on the board can be taken off', () => {
  const made = board();
  const piece = (a: Point, b: Point, layer = 'F.Cu') => ({ a, b, layer, width: 0.2 });
  const pieces = [piece([5, 5], [5, 9]), piece([5, 9], [8, 12]), piece([8, 12], [20, 12]), piece([20, 12], [30, 12], 'B.Cu')];
  // The first three pieces share layer and width and each starts where the last ended, so they
  // merge; the change to B.Cu opens a second track.
  expect(commit(made, { net: 'A', pieces, vias: [{ net: 'A', x: 20, y: 12, drill: 0.3, dia: 0.6 }] })).toEqual({ tracks: 2, vias: 1 });
  expect(made.tracks[1]).toEqual({ net: 'A', layer: 'F.Cu', width: 0.2, pts: [[5, 5], [5, 9], [8, 12], [20, 12]], hand: true });
  // Both tracks also end here at distance 0. Vias are tried first and only a smaller distance
  // replaces the best, so the via wins.
  expect(pickAt(made, [20, 12])).toEqual({ kind: 'via', index: 0, net: 'A', d: 0 });
  expect(pickAt(made, [25, 12.3])).toMatchObject({ kind: 'track', index: 2 });
  expect(removeVia(made, 0)).toMatchObject({ net: 'A' });
  // Indexes outside the list must remove nothing; a bare splice at -1 would take the last track.
  expect([removeVia(made, 0), removeTrack(made, 9), removeTrack(made, -1), made.tracks.length]).toEqual([null, null, null, 3]);
});

test('length groups are cleaned', () => {
  // Blank limits count as not given, while -1 and text that is no number are reported. Both limits
  // of pairSkew share one key, so they give a single problem.
  const { group, problems } = cleanGroup({ nets: [' CLK', 'D0', 'CLK', ''], match: { tolerance: -1, toleranceDelay: '' }, pairs: [['A', 'A'], ['A', ''], ['A', 'B']], pairSkew: { mm: 'x', ps: 'y' }, max: '80', min: ' ' });
  expect(group).toMatchObject({ name: 'group', nets: ['CLK', 'D0'], match: { ref: '' }, pairs: [['A', 'B']], min: undefined, max: 80 });
  expect(problems).toEqual([{ code: 'group.number', key: 'tolerance' }, { code: 'group.number', key: 'pairSkew' }]);
});

test('every broken limit of a length group is an error', () => {
  const made = new Board({ thickness: 1 });
  [['CLK', 20], ['D0', 19], ['D1', 15]].forEach(([net, length], i) => made.addTrack(net as string, 'F.Cu', 0.2, [[1, i], [1 + (length as number), i]]));
  made.addVia('D1', 16, 2, 0.3, 0.6); // the way through the board counts: 16
  // The slice cuts the leading "pcb:length." off each id.
  const errors = (group: object) => checkGroups(made, [{ name: 'bus', nets: ['CLK', 'D0', 'D1'], ...group }], { epsEff: 4 }).problems.map(({ id, net, found }) => [id.slice(11), net, found]);
  // Without a ref the longest net, 20, is the measure: D0 is off by 1 and D1 by 4. With D0 as ref
  // the measure is 19 and D1 is off by 3.
  expect(errors({ match: { tolerance: 2 } })).toEqual([['match', 'D1', 4]]);
  expect(errors({ match: { tolerance: 2, ref: 'D0' } })).toEqual([['match', 'D1', 3]]);
  // 1 mm takes 2 / 0.2998 = 6.67 ps
  expect(errors({ match: { toleranceDelay: 20 }, pairs: [['CLK', 'D0']], pairSkew: { ps: 5 } })).toEqual([['match-delay', 'D1', 26.685], ['pair-delay', 'CLK, D0', 6.671]]);
  expect(errors({ min: 18, max: 19.5 })).toEqual([['long', 'CLK', 20], ['short', 'D1', 16]]);
  expect(errors({ match: { tolerance: 5 } })).toEqual([]);
  // the net that the others follow may stand outside the group, but must be there; and a limit must be a number
  expect(errors({ nets: ['D0', 'D1'], match: { tolerance: 2, ref: 'CLK' } })).toEqual([['match', 'D1', 4]]);
  // An unknown ref gives one problem, and the longest net takes over as measure; D1 is then off by
  // 4, within 5.
  expect(errors({ match: { tolerance: 5, ref: 'CKL' } })).toEqual([['ref', 'CKL', undefined]]);
  expect(errors({ match: { tolerance: '0,5' } })).toEqual([['limit', undefined, undefined]]);
});
