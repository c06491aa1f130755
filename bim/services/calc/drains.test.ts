/*
 * Builds a bathroom with a toilet, a washbasin and a shower, then pipes it twice: once with
 * drains, once with cold water. The drain test sizes the pipes first and slopes them after, and
 * checks that the fixtures stay joined through both and through a move. The water test reads flow,
 * speed and the worst tap from the calculation, then raises one load to see the flow follow. Runs
 * are picked by their place in readRuns, with the main placed first.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { xformElements } from '../../edit/transform/transform-ops';
import { shift } from '../../model/moving/motions';
import '../fixtures/move-fixtures';
import { itemOf, MODELS } from '../../library/furniture';
import { placeItem } from '../../library/placed';
import type { Operation } from '../../write/operation';
import { guid, openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { PIPES } from '../fixture';
import { readFixturePorts } from '../fixtures/ports-in-file';
import { placeRun } from '../runs/run-ops';
import { runVertices } from '../runs/run';
import { readRuns } from '../runs/store';
import { calcPipes } from './checks';
import { drainPlan, planReslope, reslopeDrains, sizeDrains } from './drains';
import { setLoad } from './loads';

const EMPTY = PIPES.split('\n').slice(0, 15).join('\n');

async function bathroom() {
  const opened = await openIfc(EMPTY);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  const place = (key: string, x: number) => {
    const model = MODELS.find((each) => each.key === key)!;
    run(placeItem({ item: itemOf(model, model.sizes[0]), meta: {} }, { storey: guid('storey'), x, y: 0, z: 0, rot: 0 }));
  };
  place('toilet', 1000);
  place('washbasin', 2000);
  place('shower', 3000);
  return { run, w };
}

test('a thin, flat drain under a bathroom grows and falls to its outlet', async () => {
  const { run, w } = await bathroom();
  const drain = { storey: guid('storey'), kind: 'pipe' as const, system: 'san', mat: 'pvc', cls: '40', size: '1-1/2', slope: 0 };
  run(placeRun({ ...drain, points: [[4000, 400, -300], [-2000, 400, -300]] }));
  const wastes = readFixturePorts(w()).filter(({ name }) => name === 'waste');
  // Each branch starts on a waste port, drops to the main's height and ends on the main's axis at
  // y 400. All have the main's thin size, so any difference after sizing comes from the plan.
  for (const { p: [x, y, z] } of wastes) run(placeRun({ ...drain, points: [[x, y, z], [x, 200, z], [x, 200, -300], [x, 400, -300]] }));
  expect(readFixturePorts(w()).filter(({ connected }) => connected).map(({ fixture, name }) => `${fixture} ${name}`).sort()).toEqual(['lavatory waste', 'shower waste', 'wc waste']);

  // by hand: 3 + 1 + 2 units; the toilet asks for 3", and so does what it flows into
  const [main, ...branches] = readRuns(w());
  const plan = drainPlan(w());
  expect(plan.get(main.guid)).toMatchObject({ units: 6, grow: true, need: '3', toobig: false });
  expect(branches.map(({ guid: id }) => plan.get(id)!.need).sort()).toEqual(['1-1/2', '2', '3']);
  run(sizeDrains());
  // The main takes 3" from the toilet's branch, hence two of that size.
  expect(readRuns(w()).map(({ size }) => size).sort()).toEqual(['1-1/2', '2', '3', '3']);
  // One pass is enough: with the new sizes in place the plan asks for nothing more.
  expect([...drainPlan(w()).values()].some(({ grow }) => grow)).toBe(false);

  expect(planReslope(w(), {})).toMatchObject({ ok: true, problems: [], count: 4 });
  run(reslopeDrains({}));
  const now = readRuns(w());
  // The main goes from x 4000 to -2000, so its first point must end up 6000 / 96 = 62.5 mm above
  // its last.
  const ends = runVertices(now[0]);
  // 1/8" a foot over 6 m
  expect(ends[0][2] - ends[1][2]).toBeCloseTo(6000 / 96, 1);
  const joined = () => readFixturePorts(w()).filter(({ connected }) => connected);
  expect(joined()).toHaveLength(3); // all joined still

  // a toilet that moves takes its pipe along
  const [{ ownerGuid, p }] = joined().filter(({ fixture }) => fixture === 'wc');
  run(xformElements([ownerGuid], shift(-600, 0)));
  expect(joined()).toHaveLength(3);
  const branch = readRuns(w()).find(({ ends }) => ends[0]?.eq === ownerGuid)!;
  // The branch was drawn from the fixture outward, so its first point is the joined one. It is
  // held against p, which was read before the move.
  expect(branch.points[0][0]).toBeCloseTo(p[0] - 600, 3);
});

test('water pipes say what pressure is left at each tap', async () => {
  const { run, w } = await bathroom();
  const cold = readFixturePorts(w()).filter(({ name }) => name === 'cold');
  const pipe = { storey: guid('storey'), kind: 'pipe' as const, system: 'cw', mat: 'copper', cls: 'L', size: '1/2' };
  run(placeRun({ ...pipe, points: [[-2000, 500, 250], [5000, 500, 250]] }));
  // The main lies at z 250. Ports above 400 come out to y 200 and drop to that height first; lower
  // ones go to the main in one slanting piece.
  for (const { p: [x, y, z] } of cold) run(placeRun({ ...pipe, points: z > 400 ? [[x, y, z], [x, 200, z], [x, 200, 250], [x, 500, 250]] : [[x, y, z], [x, 500, 250]] }));
  const opts = { vmax: 2.4, availKpa: 300, minKpa: 100 };
  const check = calcPipes(w(), { system: 'cw', opts });
  if (!check.ok) throw new Error(check.key);
  // 2.2 + 0.5 + 1 fixture units: Hunter's curve gives 7.5 gal/min for 3.7
  expect(check.res.segs[0].flow * 60_000 / 3.785).toBeCloseTo(7.5, 0);
  expect(check.res.worst?.label).toBe('Shower');
  // The limit given in opts is 2.4 m/s.
  expect(check.res.segs[0].fast).toBe(true); // 3.1 m/s in 1/2"
  expect(check.proposals).toContainEqual({ guid: readRuns(w())[0].guid, size: '5/8' });
  run(setLoad(w().guidOf(cold[0].owner)!, { flowLps: 1 }));
  const more = calcPipes(w(), { system: 'cw', opts });
  // Flows are in m³/s, so the 1 L/s set on one fixture is 1e-3. The first piece feeds the other
  // taps too and must carry more; before, it carried about 0.47 L/s.
  expect(more.ok && more.res.segs[0].flow).toBeGreaterThan(1e-3);
});
