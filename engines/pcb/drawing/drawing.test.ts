/*
 * Builds one small board and checks on it how drawn entities are tagged, how tree ids turn into
 * boxes, and how a search cuts the tree down. The tests share no state, since each makes its own
 * board. Their expected indices and coordinates follow from the order and the positions in that
 * board, so a change to it moves the numbers in several tests at once.
 */
import { expect, test } from 'vitest';
import { Board } from '../board/board';
import { drc } from '../checks/drc';
import { boardEnts, extentOf as extentOfEnts } from './ents';
import { browseTree, entitiesOf, extentOf, extentOfProblem, filterTree, idOfEntity, netId, tagEnts } from './browse';

function board(): Board {
  const made = new Board();
  // One drilled pad and one surface pad, so that both the doubled and the single entity of a pad
  // occur. Placed at x = 10, pad 2 lands at x = 13, where the track starts.
  const pads = [{ num: '1', shape: 'circle', x: 0, y: 0, w: 1.6, h: 1.6, drill: 0.8 }, { num: '2', shape: 'rect', x: 3, y: 0, w: 1, h: 2 }] as const;
  // The colon in the net name "A:B" checks that ids split at the first colon only.
  made.addPart('U1', { name: 'DIP', pads: [...pads], courtyard: [-1, -1, 4, 1] }, { x: 10, y: 10, value: 'Amp', padNets: { 1: 'GND', 2: 'A:B' } });
  made.addPart('R1', { name: 'R', pads: [...pads], courtyard: [-1, -1, 4, 1] }, { x: 10, y: 20, padNets: { 1: 'VCC', 2: 'A:B' } });
  made.addKeepout('via', [[1, 1], [2, 1], [2, 2]]);
  made.addKeepout('via', [[3, 1], [4, 1], [4, 2]]);
  made.zones.push({ net: 'GND', layer: 'B.Cu', poly: [[5, 5], [9, 5], [9, 9]], clearance: 0.2 });
  made.addTrack('A:B', 'F.Cu', 0.4, [[13, 10], [20, 10], [20, 15]]);
  made.addVia('A:B', 20, 15, 0.3, 0.6);
  made.addHole(40, 30, 3);
  return made;
}

test('entities come in a fixed order and know what they stand for', () => {
  const tagged = tagEnts(board());
  // By index: outline 0, keep-outs 1 and 2, zone 3, two track segments 4 and 5, via 6 and 7, U1
  // from 8 to 12, R1 from 13 to 17, mounting hole 18, ratsnest 19.
  expect(tagged.map(({ net, ref, pad }) => [ref, pad, net].filter((tag) => tag !== undefined).join(' '))).toEqual([
    '', '', '', 'GND', 'A:B', 'A:B', 'A:B', 'A:B',
    'U1 1 GND', 'U1 1 GND', 'U1 2 A:B', 'U1', 'U1', 'R1 1 VCC', 'R1 1 VCC', 'R1 2 A:B', 'R1', 'R1', '', '',
  ]);
  expect(tagged.slice(-2).map(({ type, layer }) => [type, layer])).toEqual([['circle', 'PCB-HOLES'], ['line', 'PCB-RATS']]);
  expect(entitiesOf(tagged, 'part:U1')).toEqual([8, 9, 10, 11, 12]);
  expect(entitiesOf(tagged, netId('A:B'))).toEqual([4, 5, 6, 7, 10, 15]);
  expect([idOfEntity(tagged, 0), idOfEntity(tagged, 6), idOfEntity(tagged, 8), idOfEntity(tagged, 99)]).toEqual([null, 'net:A:B', 'part:U1', null]);
});

test('boxes of tree lines', () => {
  const made = board();
  // One problem for each way to a box: by its place, by the objects that the check names, and by a
  // part's reference.
  const tree = browseTree(made, { problems: [{ id: 'pcb:x', message: 'there', at: [10, 20] }, ...drc(made, { only: ['open'] }).problems, { id: 'pcb:y', ref: 'U1', message: '' }] });
  expect([extentOf(made, 'part:U1'), extentOf(made, 'part:U9'), extentOf(made, 'net:VCC'), extentOf(made, 'net:none'), extentOf(made, 'sheet:1')]).toEqual([
    [9, 9, 14, 11], null, [8.4, 18.4, 11.6, 21.6], null, null,
  ]);
  // Pad 2 is 1 by 2, so its box reaches 2 from the centres (13, 10) and (13, 20). The right edge
  // is the via's, 20 plus its radius of 0.3.
  expect(extentOf(made, 'net:A:B')).toEqual([11, 8, 20.3, 22]);
  expect(extentOf(made, 'layer:PCB-OUTLINE')).toEqual([0, 0, 50, 40]);
  expect(tree.problems.map(({ id }) => extentOfProblem(made, tree, id))).toEqual([[9, 19, 11, 21], [9, 8, 20.3, 22], [9, 9, 14, 11]]);
  expect(extentOfProblem(made, tree, 'problem:9')).toBeNull();
  expect(extentOfEnts(boardEnts(made))).toEqual([0, 0, 50, 40]);
});

test('a search keeps what belongs to what it finds', () => {
  const circuit = { name: 'Main', symbols: [{ tag: 'U1' }, { tag: 'R1' }] };
  const groups = [{ name: 'bus', nets: ['GND', 'VCC'] }, { name: 'other', nets: ['A:B'] }];
  const tree = browseTree(board(), { circuit, groups, problems: [{ id: 'pcb:drc.edge', message: 'near the edge', objects: ['U1.1'] }, { id: 'pcb:x', message: '', objects: ['R1.1'] }] });
  expect(tree.counts).toMatchObject({ sheets: 1, parts: 2, nets: 3, groups: 2, problems: 2 });
  expect(filterTree(tree, '  ')).toBe(tree);
  const found = filterTree(tree, ' gnd ');
  expect(found.parts.map(({ ref }) => ref)).toEqual(['U1']);
  expect(found.nets.map(({ name }) => name)).toEqual(['GND']);
  // The group and the sheet stay but lose VCC and R1. The problem matches through U1, as its own
  // text does not hold "gnd".
  expect([found.groups, found.sheets, found.problems.map(({ key }) => key)]).toEqual([[{ id: 'group:1:bus', name: 'bus', nets: ['GND'] }], [{ id: 'sheet:1', name: 'Main', parts: ['part:U1'] }], ['drc.edge']]);
  expect(found.counts).toEqual({ sheets: 1, parts: 1, nets: 1, groups: 1, layers: 0, problems: 1 });
});
