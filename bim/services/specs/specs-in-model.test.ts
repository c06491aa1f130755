/*
 * Takes a pipe specification through its life in one small IFC model: it is saved, used for a
 * drawn run, changed, and at last refused removal. Results are checked on the saved text as well
 * as on the runs read back. Every step works on the same opened model and on the specifications
 * held in memory, so the order of the steps matters and none can be run alone.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import type { Operation } from '../../write/operation';
import { guid, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { PIPES } from '../fixture';
import { placeRun, runDefaults } from '../runs/run-ops';
import { readRuns } from '../runs/store';
import { cleanSpec, type PipeSpec } from './spec';
import { modelSpecs, saveSpecs, specUse } from './specs-in-model';

/**
 * The added type already bears the name that a specification called "Press" gives its size 22, so
 * a clash of names is there before any pipe is drawn.
 */
const EMPTY = `${PIPES.split('\n').slice(0, 15).join('\n')}
#99=IFCPIPESEGMENTTYPE('${guid('foreign')}',$,'Press 22',$,$,$,$,$,$,.RIGIDSEGMENT.);`;
const press = (wall: number): PipeSpec => {
  const made = cleanSpec({ id: 'press', name: 'Press', insulation: 13, sizes: [{ name: '22', dn: 20, od: 22, wall }, { name: '15', dn: 12, od: 15, wall }] });
  if (made.error) throw new Error(made.error.key);
  return made.spec;
};

test('pipes are drawn in the specification of their system, and follow its changes', async () => {
  const opened = await openIfc(EMPTY);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  const count = (text: string) => savedText(opened).split(text).length - 1;
  run(saveSpecs({ specs: [press(1.2)], bySystem: { cw: 'press' } }));
  // runDefaults gets no writer and answers from the specifications read last, so the model is read
  // here first.
  modelSpecs(w());
  const usual = runDefaults('pipe', 'cw');
  expect(usual).toMatchObject({ mat: 'spec:press', size: '22', insulation: 13 });
  run(placeRun({ storey: guid('storey'), kind: 'pipe', ...usual, points: [[0, 0, 0], [2000, 0, 0], [2000, 2000, 0]] }));
  // a type of its own beside the other program's of the same name
  expect([count('=IFCPIPESEGMENTTYPE('), count("Pset_PipeSegmentTypeCommon"), count("IFCCIRCLEHOLLOWPROFILEDEF(.AREA.,'22',#")]).toEqual([2, 1, 3]);
  expect(specUse(w()).get('press')?.runs).toBe(1);
  run(saveSpecs({ specs: [press(1.5)], bySystem: {} }));
  // The outer diameter 22 gives the radius 11., and the new wall of 1.5 reaches the profile
  // although the run itself was never edited.
  expect(savedText(opened)).toMatch(/IFCCIRCLEHOLLOWPROFILEDEF\(\.AREA\.,'22',#\d+,11\.,1\.5\)/);
  expect(count('=IFCPIPESEGMENTTYPE(')).toBe(2);
  expect(readRuns(w())[0].parts).toHaveLength(3);
  // The run is still built in "press", so a list without it must be refused.
  expect(() => run(saveSpecs({ specs: [], bySystem: {} }))).toThrow('mep.spec.err.inuse');
});
