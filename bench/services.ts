/// What changing one pipe of a storey writes and takes as the storey fills: 1,000 runs against 100. And how soon the
/// connections among 3,000 pipes of another program are known again after an edit.

import * as IfcEngine from '../bim/ifc/engine';
import { PIPES } from '../bim/services/fixture';
import { openEnds } from '../bim/services/fixtures/open-ends';
import { changeRun, placeRunIn } from '../bim/services/runs/run-ops';
import { makeRunElement, readRuns } from '../bim/services/runs/store';
import { guid, openIfc } from '../bim/write/sample-model';
import { ModelWriter } from '../bim/write/writer';

/**
 * Builds pipe models in memory, edits them and returns ratios of lines and times. One path fills a
 * storey with runs and changes the size of the middle one, for 100 and then 1,000 runs. The other
 * writes 3,000 pipes as plain IFC text and compares reading their open ends after an edit with the
 * first reading. The parts run one after another, so no timing overlaps another.
 */
const PLAN = 100; // ms in which the plan shows a change

export default async function services(): Promise<Record<string, number>> {
  const [small, large] = [await changing(100), await changing(1000)];
  return {
    'lines written by changing a pipe, of 1,000 against 100': large.lines / small.lines,
    'changing a pipe of 1,000, against the 100 ms in which the plan follows': large.time / PLAN,
    'open ends of 3,000 pipes after an edit, against reading them first': await endsAgain(3000),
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
    // Run 0 is left for the last step, which places it through placeRunIn, so the loop starts at 1
    // and the storey ends up with count runs.
    for (let i = 1; i < count; i++) makeRunElement(w, w.byGuid(guid('storey'))!, spec(i));
    placeRunIn(w, spec(0)); // brings the parts of all
  });
  const run = readRuns(w)[Math.floor(count / 2)];
  const times: number[] = [];
  let lines = 0;
  for (let round = 0; round < 9; round++) {
    const start = performance.now();
    // Round 0 asks for '3' while the runs were made with '2', and the rounds then alternate, so
    // each one asks for a size other than the current one.
    const { journal } = changeRun(run.guid, { size: round % 2 ? '2' : '3' })(handle);
    times.push(performance.now() - start);
    lines = journal.created.length + journal.before.size;
  }
  // The fifth of nine sorted times is the median, so a single slow round doesn't count.
  return { lines, time: times.sort((a, b) => a - b)[4] };
}

async function endsAgain(count: number): Promise<number> {
  const pipes = Array.from({ length: count }, (_, i) => {
    // Each pipe takes four ids: pipe 10 has its point at #140, its placement at #142 and its
    // segment at #143.
    const n = 100 + i * 4;
    return `#${n}=IFCCARTESIANPOINT((${(i % 50) * 2000}.,${Math.floor(i / 50) * 500}.,2700.));
      #${n + 1}=IFCAXIS2PLACEMENT3D(#${n},#9,#8);
      #${n + 2}=IFCLOCALPLACEMENT(#11,#${n + 1});
      #${n + 3}=IFCPIPESEGMENT('${guid(`other${i}`)}',$,'Pipe',$,$,#${n + 2},#36,$,.RIGIDSEGMENT.);`;
  });
  const all = pipes.map((_, i) => `#${103 + i * 4}`).join();
  const { api, mid } = await openIfc(`${PIPES}\n${pipes.join('\n')}\n#99=IFCRELCONTAINEDINSPATIALSTRUCTURE('${guid('others')}',$,$,$,(${all}),#12);`);
  const w = new ModelWriter(IfcEngine, api, mid);
  const read = () => {
    const start = performance.now();
    openEnds(w, 12);
    return performance.now() - start;
  };
  w.storeyOf();
  const first = read();
  const times = Array.from({ length: 9 }, (_, i) => {
    // Steps of 40 ids reach the placement of every tenth pipe, such as #142 for i = 1, so each
    // round edits another pipe. The edit itself stays outside the measured time.
    w.run(() => void w.movePlacement(102 + i * 40, i, -5000, 2700, 0));
    return read();
  });
  return times.sort((a, b) => a - b)[4] / first;
}
