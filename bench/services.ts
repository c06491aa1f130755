/// What changing one pipe of a storey writes and takes as the storey fills: 1,000 runs against 100.

import * as IfcEngine from '../bim/ifc/engine';
import { PIPES } from '../bim/services/fixture';
import { changeRun, placeRunIn } from '../bim/services/runs/run-ops';
import { makeRunElement, readRuns } from '../bim/services/runs/store';
import { guid, openIfc } from '../bim/write/sample-model';
import { ModelWriter } from '../bim/write/writer';

const PLAN = 100; // ms in which the plan shows a change

export default async function services(): Promise<Record<string, number>> {
  const [small, large] = [await changing(100), await changing(1000)];
  return {
    'lines written by changing a pipe, of 1,000 against 100': large.lines / small.lines,
    'changing a pipe of 1,000, against the 100 ms in which the plan follows': large.time / PLAN,
  };
}

async function changing(count: number): Promise<{ lines: number; time: number }> {
  const opened = await openIfc(PIPES.split('\n').slice(0, 15).join('\n'));
  const handle = { W: IfcEngine, ...opened };
  const w = new ModelWriter(IfcEngine, opened.api, opened.mid);
  const spec = (i: number) => ({
    storey: guid('storey'), kind: 'pipe' as const, system: 'cw', mat: 'steel', cls: '40', size: '2',
    points: [[0, i * 400, 2500], [3000, i * 400, 2500], [3000, i * 400, 3500]] as [number, number, number][],
  });
  w.run(() => {
    for (let i = 1; i < count; i++) makeRunElement(w, w.byGuid(guid('storey'))!, spec(i));
    placeRunIn(w, spec(0)); // brings the parts of all
  });
  const run = readRuns(w)[Math.floor(count / 2)];
  const times: number[] = [];
  let lines = 0;
  for (let round = 0; round < 9; round++) {
    const start = performance.now();
    const { journal } = changeRun(run.guid, { size: round % 2 ? '2' : '3' })(handle);
    times.push(performance.now() - start);
    lines = journal.created.length + journal.before.size;
  }
  return { lines, time: times.sort((a, b) => a - b)[4] };
}
