/*
 * Builds a small model with a manifold, joins two pipes to it and lays a flexible duct, then looks
 * at what checkConnections says after each step. The steps add to one opened model, so every
 * expectation depends on the pipes placed before it. A new ModelWriter is made for each reading.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import type { Operation } from '../../write/operation';
import { guid, openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { placeEquipment, portsAt, readEquipment } from '../equipment/equipment';
import { PIPES } from '../fixture';
import { placeRun } from '../runs/run-ops';
import { checkConnections } from './connections';

test('pipes that don’t fit the connection they end on are named, and what is left open', async () => {
  const opened = await openIfc(PIPES.split('\n').slice(0, 15).join('\n'));
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  run(placeEquipment({ storey: guid('storey'), kind: 'manifold', values: { outlets: '2' }, x: 0, y: 0, z: 400, rot: 0 }));
  const ports = portsAt(readEquipment(w())[0]);
  const pipe = (name: string, more: object) => {
    const { at, axis } = ports.find((port) => port.name === name)!;
    run(placeRun({ storey: guid('storey'), kind: 'pipe', system: 'hhw', mat: 'steel', cls: '40', size: '1', slope: 0, points: [[...at], [at[0] + axis[0] * 3000, at[1] + axis[1] * 3000, at[2] + axis[2] * 3000]], ...more }));
  };
  pipe('main-flow', {});
  // One of the manifold's connections is taken, so the rest are counted in a single finding, and
  // the pipe's far end gives the other.
  expect(checkConnections(w()).map(({ code, vars }) => [code, vars.n])).toEqual([['free', ports.length - 1], ['open', 1]]);
  pipe('main-return', { size: '2', system: 'cw' });
  // One end breaks both rules at once, and the size is told before the system.
  expect(checkConnections(w()).map(({ code }) => code).filter((code) => code !== 'open' && code !== 'free')).toEqual(['size', 'system']);
  run(placeRun({ storey: guid('storey'), kind: 'duct', system: 'supply', shape: 'round', w: 200, flex: true, points: [[0, 9000, 2500], [4000, 9000, 2500]] }));
  // The duct is straight, 0 to 4000 in x, well over the 1500 mm limit.
  expect(checkConnections(w()).find(({ code }) => code === 'flex')!.vars.mm).toBeCloseTo(4000);
});
