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
import { placeRuns } from '../runs/run-ops';
import { readRuns } from '../runs/store';
import { askFor, jobsOf, runsFor, type Piece } from './connect';

const EMPTY = PIPES.split('\n').slice(0, 15).join('\n');

/// Places pieces and joins them as the command does, without anything in the way.
async function joined(...pieces: [kind: string, at: Partial<EquipmentSpec>, values?: Record<string, unknown>][]) {
  const opened = await openIfc(EMPTY);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  for (const [kind, at, values = {}] of pieces) run(placeEquipment({ storey: guid('storey'), kind, values, x: 0, y: 0, z: 0, rot: 0, ...at }));
  const all = readEquipment(w()).map((eq): Piece => ({
    id: eq.id, kind: eq.kind,
    ports: portsAt(eq).map(({ at, axis, name, ...port }): Connector => ({ ...port, mark: [at[0], at[1]], p: at, axis, owner: eq.id, end: { eq: eq.guid, port: name }, label: name })),
  }));
  const jobs = jobsOf(all);
  const rooms = { obstacles: [], crossable: [], low: 0, high: 2700 };
  const routed = routeAll(jobs.map((job) => askFor(job, rooms)));
  const specs = jobs.flatMap((job, i) => runsFor(job, routed[i], rooms, guid('storey'), () => 80));
  run(placeRuns(specs));
  const names = readEquipment(w()).flatMap(({ id, kind }) => portsOfParts(w(), [id]).filter((port) => connectionsOf(w(), port).length).map((port) => `${kind} ${w().read.str(w().read.a(port, 'Name'))}`));
  return { names, runs: readRuns(w()) };
}

test('a manifold gives each radiator a pair of outlets', async () => {
  const { names, runs } = await joined(['manifold', { z: 400 }, { outlets: '4' }], ['radiator', { x: 4000, y: 3000, z: 100 }], ['radiator', { x: -4000, y: 3000, z: 100 }]);
  expect(runs).toHaveLength(4);
  expect(names.filter((name) => name.startsWith('radiator'))).toEqual(['radiator flow', 'radiator return', 'radiator flow', 'radiator return']);
  expect(names.filter((name) => name.startsWith('manifold'))).toHaveLength(4);
});

test('a boiler feeds the main connections of a manifold', async () => {
  const { names } = await joined(['boiler', { x: -5000 }], ['manifold', { z: 400 }]);
  expect(names.sort()).toEqual(['boiler return', 'boiler supply', 'manifold main-flow', 'manifold main-return']);
});

test('a split unit gets its liquid and gas lines, each in the tube that its capacity needs', async () => {
  const { names, runs } = await joined(['split-outdoor', { x: -3000, rot: 90 }], ['split-wall', { x: 3000, y: 2000, z: 2200 }]);
  expect(names.filter((name) => name.includes('ref-'))).toHaveLength(4);
  expect(runs.map(({ system, size }) => `${system} ${size}`).sort()).toEqual(['refg 3/8', 'refl 1/4']);
});

test('ducts get smaller on their way from an air handler', async () => {
  const { names, runs } = await joined(['ahu', {}], ...[5000, 8000, 11_000].map((x): [string, Partial<EquipmentSpec>] => ['diffuser', { x, y: 2000, z: 2000 }]));
  expect(names.filter((name) => name.startsWith('diffuser'))).toHaveLength(3);
  // 240 L/s, then 160 and the last 80 of them
  expect(runs.filter(({ shape }) => shape === 'rect').map(({ w, h }) => [w, h]).sort((a, b) => b[0] - a[0])).toEqual([[600, 400], [250, 200]]);
});
