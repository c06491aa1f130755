/*
 * Places equipment in a small IFC model, joins it and reads the model back to see which ports are
 * connected and with what sizes. The helper takes the path of the command: ports become
 * connectors, jobsOf decides which piece serves which, routeAll finds the ways, and these become
 * runs or, for refrigerant with several ends, kits and runs. Order matters there: equipment is
 * placed before its ports are read, and kits before the runs that join them. The test of branches
 * from an existing run needs no model and looks at the specs themselves.
 */
import { expect, test } from 'vitest';
import { routeAll } from '../../../engines/route';
import * as IfcEngine from '../../ifc/engine';
import type { Operation } from '../../write/operation';
import { guid, openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { placeEquipment, portsAt, readEquipment, type EquipmentSpec } from '../equipment/equipment';
import { PIPES } from '../fixture';
import type { Connector } from '../runs/drawn-line';
import { connectionsOf, portsOfParts } from '../runs/ports';
import type { Run } from '../runs/run';
import { placeRuns, runDefaults } from '../runs/run-ops';
import { readRuns, RUN_DEFAULTS } from '../runs/store';
import { asksFor, jobsOf, kitted, refrigerantFor, runsFor, trunkJob, type Piece } from './connect';

/**
 * The run counts below hold only while no run is among these lines of the fixture.
 */
const EMPTY = PIPES.split('\n').slice(0, 15).join('\n');

/// Places pieces and joins them as the command does, without anything in the way.
async function joined(...pieces: [kind: string, at: Partial<EquipmentSpec>, values?: Record<string, unknown>][]) {
  const opened = await openIfc(EMPTY);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  // Since `at` is spread last, it overrides the zeros; a piece without a position stands at the
  // origin.
  for (const [kind, at, values = {}] of pieces) run(placeEquipment({ storey: guid('storey'), kind, values, x: 0, y: 0, z: 0, rot: 0, ...at }));
  // The port's name goes into `end`, where jobsOf tells numbered outlets such as flow-1 from main
  // connections.
  const all = readEquipment(w()).map((eq): Piece => ({
    id: eq.id, kind: eq.kind,
    ports: portsAt(eq).map(({ at, axis, name, ...port }): Connector => ({ ...port, mark: [at[0], at[1]], p: at, axis, owner: eq.id, end: { eq: eq.guid, port: name }, label: name })),
  }));
  const jobs = jobsOf(all);
  const rooms = { obstacles: [], crossable: [], low: 0, high: 2700 };
  const routed = routeAll(asksFor(jobs, rooms));
  // Counted across all jobs, so that the kits of the liquid and the gas line don't share a guid.
  let kits = 0;
  const specs = jobs.flatMap((job, i) => {
    // routed[i] answers jobs[i]. Every air terminal takes 80 L/s here.
    if (!kitted(job)) return runsFor(job, routed[i], rooms, guid('storey'), () => 80);
    const network = refrigerantFor(job, routed[i], guid('storey'), ({ owner }) => Number(readEquipment(w()).find(({ id }) => id === owner)!.values.capacity), () => guid(`kit${kits++}`));
    for (const kit of network.kits) run(placeEquipment(kit));
    return network.runs;
  });
  run(placeRuns(specs));
  // Ports without a connection drop out, and one with several connections is still listed once.
  const names = readEquipment(w()).flatMap(({ id, kind }) => portsOfParts(w(), [id]).filter((port) => connectionsOf(w(), port).length).map((port) => `${kind} ${w().read.str(w().read.a(port, 'Name'))}`));
  return { names, runs: readRuns(w()) };
}

// A pair is taken off the free ones once a radiator has it, so two radiators with two ports each
// need four different outlets.
test('a manifold gives each radiator a pair of outlets', async () => {
  const { names, runs } = await joined(['manifold', { z: 400 }, { outlets: '4' }], ['radiator', { x: 4000, y: 3000, z: 100 }], ['radiator', { x: -4000, y: 3000, z: 100 }]);
  expect(runs).toHaveLength(4);
  expect(names.filter((name) => name.startsWith('radiator'))).toEqual(['radiator flow', 'radiator return', 'radiator flow', 'radiator return']);
  expect(names.filter((name) => name.startsWith('manifold'))).toHaveLength(4);
});

// The boiler ranks before the manifold and is the one that serves, so the numbered outlets are
// passed over.
test('a boiler feeds the main connections of a manifold', async () => {
  const { names } = await joined(['boiler', { x: -5000 }], ['manifold', { z: 400 }]);
  expect(names.sort()).toEqual(['boiler return', 'boiler supply', 'manifold main-flow', 'manifold main-return']);
});

// Boilers rank first, but each finds just one end for its gas while another boiler has the same
// port, so it yields. The meter then leads its one outlet to both.
test('one gas meter feeds two boilers, which don’t heat each other', async () => {
  const { names } = await joined(['boiler', { x: -5000 }], ['boiler', { x: -3000 }], ['gas-meter', {}]);
  expect(names.sort()).toEqual(['boiler gas', 'boiler gas', 'gas-meter outlet']);
});

test('fixtures branch off from a run that is there', () => {
  const port = (x: number): Connector => ({ mark: [x, 0], p: [x, 2300, 550], axis: [0, 1, 0], kind: 'pipe', system: 'cw', shape: 'round', size: 21.3, nominal: '1/2', direction: 'in', owner: x, end: { eq: `${x}`, port: 'cold' }, label: '' });
  const main: Run = { ...RUN_DEFAULTS, ...runDefaults('pipe', 'cw'), kind: 'pipe', system: 'cw', size: '3/4', storey: 1, id: 1, guid: 'main', parts: [], keys: [], points: [[-2000, 2400, 2500], [6000, 2400, 2500]], ends: [null, null] };
  // The second port of each piece is for another system than the run's, so trunkJob has to leave
  // it out.
  const jobs = trunkJob(main, [1000, 3000].map((x) => ({ id: x, kind: '', ports: [port(x), { ...port(x), system: 'san' }] })));
  const rooms = { obstacles: [], crossable: [], low: 0, high: 2700 };
  const [found] = routeAll(asksFor(jobs, rooms));
  const runs = runsFor(jobs[0], found, rooms, guid('storey'), () => 0);
  // Each branch has to start on the main's line, at y 2400 and z 2500; x is left to the search,
  // and so is the order of the branches.
  expect([found.missed, runs.map(({ points }) => points[0].slice(1)), runs.map(({ ends }) => ends![1])]).toEqual([[], [[2400, 2500], [2400, 2500]], expect.arrayContaining([{ eq: '1000', port: 'cold' }, { eq: '3000', port: 'cold' }])]);
});

// One indoor unit means one end per line, so no kits are used and each tube takes the size of the
// outdoor unit's connection.
test('a split unit gets its liquid and gas lines, each in the tube that its capacity needs', async () => {
  const { names, runs } = await joined(['split-outdoor', { x: -3000, rot: 90 }], ['split-wall', { x: 3000, y: 2000, z: 2200 }]);
  expect(names.filter((name) => name.includes('ref-'))).toHaveLength(4);
  expect(runs.map(({ system, size }) => `${system} ${size}`).sort()).toEqual(['refg 3/8', 'refl 1/4']);
});

// The line is parted where branches leave it. After the first, 160 L/s fit 250 × 200, far below 85
// % of the area of 600 × 400, so a reducer is worth it.
test('ducts get smaller on their way from an air handler', async () => {
  const { names, runs } = await joined(['ahu', {}], ...[5000, 8000, 11_000].map((x): [string, Partial<EquipmentSpec>] => ['diffuser', { x, y: 2000, z: 2000 }]));
  expect(names.filter((name) => name.startsWith('diffuser'))).toHaveLength(3);
  // 240 L/s, then 160 and the last 80 of them
  expect(runs.filter(({ shape }) => shape === 'rect').map(({ w, h }) => [w, h]).sort((a, b) => b[0] - a[0])).toEqual([[600, 400], [250, 200]]);
});

test('refrigerant parts in kits on its way to several units, and its tubes get smaller', async () => {
  const units = [4000, 7000, 10_000].map((x): [string, Partial<EquipmentSpec>, Record<string, unknown>] => ['split-cassette', { x, y: 3000, z: 2300 }, { capacity: 5 }]);
  const { names, runs } = await joined(['vrf-outdoor', { x: -2000, rot: 90 }, { capacity: 15 }], ...units);
  // two branches on each of two lines, all three ends of every kit joined
  expect(names.filter((name) => name.startsWith('refnet')).sort()).toEqual(['branch', 'inlet', 'outlet'].flatMap((end) => Array<string>(4).fill(`refnet ${end}`)));
  expect(names.filter((name) => name.startsWith('split-cassette'))).toHaveLength(6);
  // Two kits part the gas line into five runs: one to the first kit, one between the kits and
  // three to the units.
  const gas = runs.filter(({ system }) => system === 'refg').map(({ size }) => size).sort();
  expect(gas).toEqual(['1/2', '1/2', '1/2', '5/8', '5/8']); // 15 and 10 kW, then 5 each
});
