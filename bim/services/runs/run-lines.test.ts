/*
 * Checks that changing the line of a sloped pipe leaves the pipe and its valves where they were in
 * the building. A case places one run, reads it back as a line element, applies one line operation
 * and compares the run heights and valve distances that are then in the store.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { divideLine, offsetLine } from '../../edit/lines/divide-line';
import { lineKinds, moveLines, readLineElements, setLines, type LineElement } from '../../edit/lines/line-elements';
import type { Operation } from '../../write/operation';
import { runVertices } from './run';
import { runLines } from './run-lines';
import { placeRun } from './run-ops';
import './runs-ui';
import { readRuns } from './store';

// The list is shared, and the test later looks for an element of kind 'run' among the lines read,
// so this comes first.
lineKinds.push(runLines);

test.each<[string, (line: LineElement) => Operation, unknown]>([
  ['aligned', (el) => moveLines([{ el, dx: 0, dy: 300 }]), [[[[0, 300, 2500], [8000, 300, 2420]], [1000, 6000]]]],
  ['extended', (el) => setLines([{ el, pts: [[-2000, 0], [8000, 0]] }]), [[[[-2000, 0, 2520], [8000, 0, 2420]], [3000, 8000]]]],
  ['trimmed', (el) => setLines([{ el, pts: [[2000, 0], [8000, 0]] }]), [[[[2000, 0, 2480], [8000, 0, 2420]], [4000]]]],
  ['divided', (el) => divideLine(el, { mode: 'count', n: 2 }), [[[[0, 0, 2500], [4000, 0, 2460]], [1000]], [[[4000, 0, 2460], [8000, 0, 2420]], [2000]]]],
  ['offset', (el) => offsetLine(el, 500), [[[[0, 0, 2500], [8000, 0, 2420]], [1000, 6000]], [[[0, 500, 2500], [8000, 500, 2420]], [1000, 6000]]]],
])('a drain that is %s keeps its fall, and its valves their places', async (_, change, runs) => {
  const { editor, levels, w } = await openBuilding([0, 3000]);
  const [{ id, guid: storey }] = levels();
  const valves = [1000, 6000].map((s) => ({ s, kind: 'gate' }));
  // Both points are given at 2500; the slope lowers the end by 0.01 × 8000 = 80, hence the 2420
  // expected above.
  editor.modelChange(placeRun({ storey, kind: 'pipe', system: 'cw', mat: 'steel', cls: '40', size: '2', slope: 0.01, points: [[0, 0, 2500], [8000, 0, 2500]], valves }));
  editor.modelChange(change(readLineElements(w(), id).find(({ kind }) => kind === 'run')!));
  expect(readRuns(w()).map((run) => [runVertices(run), run.valves.map(({ s }) => s)])).toEqual(runs);
});
