/*
 * Checks that elements drawn along lines are divided and offset correctly, and that undo and redo
 * restore them. Beams and separators are placed in a sample building, changed through the editor
 * and read back by their own readers. The last test needs no building, as it measures points on
 * bare paths.
 */
import { expect, test } from 'vitest';
import { drawBounds } from '../../spaces/room-ops';
import { readBounds } from '../../walls/loops/bounds';
import { openBuilding } from '../../building/sample-building';
import { readLineElements, setLines } from './line-elements';
import { placeBeams, readBeams } from '../../structure/beams';
import { savedText } from '../../write/sample-model';
import { divideLine, offsetLine, pointAlong } from './divide-line';

test('a beam and a separator are divided into pieces end to end, in one step', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const storey = levels()[0].guid;
  editor.modelChange(placeBeams({ storey, segs: [{ a: [0, 0], b: [3000, 0] }] }));
  editor.modelChange(drawBounds({ storey, lines: [{ a: [0, 500], b: [0, 2900] }] }));
  // Sorted, so that a different order of lines in the saved text doesn't count as a difference.
  const lines = () => savedText({ api: editor.api, mid: editor.mid! }).split('\n').sort();
  const before = lines();
  const [beam, separator] = readLineElements(w(), levels()[0].id);
  editor.modelChange(divideLine(beam, { mode: 'length', panel: 1200, remainder: 'end' }));
  // Panels of 1200 fit twice into 3000, and the remaining 600 lies at the end.
  expect(readBeams(w()).map(({ a, b }) => [a[0], b[0]].map(Math.round))).toEqual([[0, 1200], [1200, 2400], [2400, 3000]]);
  editor.modelChange(divideLine(separator, { mode: 'count', n: 2 }));
  // The length is 2900 - 500 = 2400, so the cut falls at 500 + 1200 = 1700.
  expect(readBounds(w()).map(({ a, b }) => [a[1], b[1]].map(Math.round))).toEqual([[500, 1700], [1700, 2900]]);
  expect(() => editor.modelChange(divideLine(beam, { mode: 'courses' }))).toThrow(expect.objectContaining({ key: 'walls.err.div.other' }));
  // Two undos reach the start, so each division is one step and the refused one left none.
  editor.undo();
  editor.undo();
  expect(lines()).toEqual(before);
});

test('what was drawn, moved, offset and divided is so again after undoing and redoing all of it', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const storey = levels()[0].guid;
  const beam = () => readLineElements(w(), levels()[0].id)[0];
  editor.modelChange(placeBeams({ storey, segs: [{ a: [0, 0], b: [3000, 0] }] }));
  editor.modelChange(setLines([{ el: beam(), pts: [[0, 0], [4000, 0]] }]));
  editor.modelChange(offsetLine(beam(), 500));
  editor.modelChange(divideLine(beam(), { mode: 'count', n: 2 }));
  const beams = () => readBeams(w()).map(({ guid, a, b }) => [guid, ...a, ...b].join()).sort();
  const made = beams();
  for (let round = 0; round < 2; round++) {
    while (editor.undo());
    while (editor.redo());
  }
  // The offset copy and the two halves of the divided beam.
  expect(made).toHaveLength(3);
  expect(beams()).toEqual(made);
});

test('a rising path is measured in space', () => {
  // The first leg is 500 long (300 across, 400 up), so 250 is its middle.
  expect(pointAlong({ pts: [[0, 0, 0], [300, 0, 400], [300, 100, 400]] }, 250)).toEqual({ p: [150, 0, 200], leg: 0 });
  // The path is 600 long; a distance beyond it stops at the last point.
  expect(pointAlong({ pts: [[0, 0, 0], [300, 0, 400], [300, 100, 400]] }, 900).p).toEqual([300, 100, 400]);
});
