/*
 * These tests write runs into a small model and check the result in three ways: as read back by
 * readRuns, as ports and connections, and as saved text. Each test opens a model of its own
 * through site, so no state passes between them. Comparing the whole text before and after shows
 * that an undo or a refusal leaves nothing behind.
 */
import { describe, expect, test } from 'vitest';
import { openIfc, savedText, guid, type Opened } from '../../write/sample-model';
import { undoJournal } from '../../write/journal';
import * as IfcEngine from '../../ifc/engine';
import { ModelWriter } from '../../write/writer';
import type { Operation } from '../../write/operation';
import type { Vector } from '../../../base/plane-frame';
import { changeRun, placeRun, removeRuns } from './run-ops';
import { readRuns, type RunSpec } from './store';
import { connectionsOf, portsOfParts } from './ports';
import { mepLayout } from './layout';
import { PIPES } from '../fixture';

const EMPTY = PIPES.split('\n').slice(0, 15).join('\n');

const pipe = (points: Vector[], more: Partial<RunSpec> = {}): RunSpec => ({ storey: guid('storey'), kind: 'pipe', system: 'cw', mat: 'steel', cls: '40', size: '2', points, ...more });

/**
 * A new writer is made at each call of w, while all of them work on the one opened model.
 */
async function site(schema = 'IFC4') {
  const opened: Opened = await openIfc(EMPTY, schema);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  return { ...opened, run, w, text: () => savedText(opened) };
}
/**
 * The equals sign and the bracket hold the match to a whole class name: IFCSYSTEM does not count
 * longer names that begin with it.
 */
const count = (text: string, cls: string) => text.split(`=${cls}(`).length - 1;

describe('a run with two bends and another one that ends on it', () => {
  test.each(['IFC4', 'IFC2X3'])('are bends and a tee, joined, in one system (%s)', async (schema) => {
    const { run, w, text, api, mid } = await site(schema);
    const before = text();
    const first = run(placeRun(pipe([[0, 0, 2500], [4000, 0, 2500], [4000, 3000, 2500], [8000, 3000, 2500]])));
    const second = run(placeRun(pipe([[2000, -2000, 2500], [2000, 0, 2500]])));
    const [a, b] = readRuns(w());
    const kinds = (mepLayout(readRuns(w())) as { runs: Map<string, { parts: { kind: string }[] }> }).runs;
    // Four corners make three legs and two bends. The second run ends at x 2000 on the first leg,
    // so a tee cuts that leg in two: seven parts.
    expect(kinds.get(a.guid)!.parts.map(({ kind }) => kind)).toEqual(['segment', 'tee', 'segment', 'bend', 'segment', 'bend', 'segment']);
    expect([a.parts.length, b.parts.length]).toEqual([7, 1]);
    // every port but the three open ends is joined
    const ports = portsOfParts(w(), [...a.parts, ...b.parts]);
    // Five segments and two bends have two ports each and the tee has three: 10 + 4 + 3 = 17. Open
    // are both ends of the first run and the far end of the second.
    expect([ports.length, ports.filter((port) => !connectionsOf(w(), port).length).length]).toEqual([17, 3]);
    const file = text();
    // The 14 joined ports make 7 connections.
    expect([count(file, 'IFCELEMENTASSEMBLY'), count(file, schema === 'IFC4' ? 'IFCDISTRIBUTIONSYSTEM' : 'IFCSYSTEM'), count(file, 'IFCRELCONNECTSPORTS')]).toEqual([2, 1, 7]);
    // Undone last first, since the second run also changed parts of the first.
    undoJournal(api, mid, second.journal);
    undoJournal(api, mid, first.journal);
    expect(text()).toBe(before);
  });
});

test('a change writes the run and its joints only, and what hangs on its parts stays', async () => {
  const { run, w } = await site();
  for (let i = 0; i < 30; i++) run(placeRun(pipe([[0, i * 500, 2500], [3000, i * 500, 2500], [3000, i * 500, 3500]])));
  run(placeRun(pipe([[1500, -1000, 2500], [1500, 0, 2500]])));
  const [first, next] = readRuns(w());
  const result = run(changeRun(first.guid, { size: '3' }));
  const now = readRuns(w());
  expect(now[0].parts).toEqual(first.parts);
  expect(now[1]).toBe(next); // not even read again
  // nothing of the others was touched: their definitions, parts and ports
  const others = new Set([...now.slice(1, 30).flatMap(({ id, parts }) => [id, ...parts, ...portsOfParts(w(), parts)])]);
  expect([...result.journal.before.keys()].filter((id) => others.has(id))).toEqual([]);
});

test('a leg without room for its fittings is refused, and nothing is written', async () => {
  const { run, text } = await site();
  const before = text();
  // The middle leg is 60 mm long and has a bend at both ends.
  expect(() => run(placeRun(pipe([[0, 0, 0], [1000, 0, 0], [1000, 60, 0], [2000, 60, 0]])))).toThrow('mep.err.short.at');
  expect(() => run(placeRun(pipe([[0, 0, 0], [1000, 0, 0]], { storey: guid('nowhere') })))).toThrow('model.err.nolevel');
  expect(text()).toBe(before);
});

test('a removed branch leaves a plain pipe, and the last run takes its system along', async () => {
  const { run, w, text } = await site();
  run(placeRun(pipe([[0, 0, 0], [4000, 0, 0]])));
  const branch = run(placeRun(pipe([[2000, -2000, 0], [2000, 0, 0]])));
  const [main] = readRuns(w());
  expect(main.parts).toHaveLength(3);
  run(removeRuns([...branch.made.keys()]));
  // With the tee gone, the two segments beside it are one again.
  expect(readRuns(w())[0].parts).toHaveLength(1);
  run(removeRuns([main.guid]));
  // Counts are never below zero, so a sum of zero means that each is zero.
  expect(count(text(), 'IFCDISTRIBUTIONSYSTEM') + count(text(), 'IFCDISTRIBUTIONPORT') + count(text(), 'IFCPIPESEGMENT')).toBe(0);
});
