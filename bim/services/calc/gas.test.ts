/*
 * Runs one gas pipe from a meter to a boiler and follows it through the calculation: too thin at
 * first, wide enough once the proposals are applied, then split into two pressure zones by a
 * regulator. Each step changes the same model, and check calculates anew from it, throwing when
 * the calculation gives no result.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import type { Operation } from '../../write/operation';
import { guid, openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { placeEquipment, portsAt, readEquipment } from '../equipment/equipment';
import { PIPES } from '../fixture';
import { addValve, placeRun } from '../runs/run-ops';
import { readRuns } from '../runs/store';
import { applyProposals, calcGas } from './checks';
import { setLoad } from './loads';

test('a gas pipe that is too thin for its boiler gets the size that leaves enough pressure', async () => {
  const opened = await openIfc(PIPES.split('\n').slice(0, 15).join('\n'));
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  const place = (kind: string, x: number) => run(placeEquipment({ storey: guid('storey'), kind, values: {}, x, y: 0, z: 0, rot: 0 }));
  place('gas-meter', 0);
  place('boiler', 20_000);
  const [meter, boiler] = readEquipment(w());
  const port = (eq: typeof meter) => portsAt(eq).find(({ system }) => system === 'gas')!;
  const [a, b] = [port(meter).at, port(boiler).at];
  // Lets the pipe cross overhead at 2500, come down 1000 mm in front of the boiler's port and
  // enter it level.
  const y = b[1] + 1000;
  run(placeRun({ storey: guid('storey'), kind: 'pipe', system: 'gas', mat: 'steel', cls: '40', size: '1/2', slope: 0, points: [[...a], [a[0], a[1], 2500], [a[0], y, 2500], [b[0], y, 2500], [b[0], y, b[2]], [...b]] }));
  const opts = { gas: 'natural' as const, supplyKpa: 2, minKpa: 1.8 };
  const check = () => {
    const found = calcGas(w(), { opts });
    if (!found.ok) throw new Error(found.key);
    return found;
  };
  const first = check();
  // Short means that less than the 1.8 kPa asked for is left at the boiler.
  expect(first.res.loads).toMatchObject([{ reached: true, short: true, kw: 24 }]);
  expect(first.assumed).toHaveLength(1);
  // 82 cubic feet an hour over some 90 feet: 3/4" carries 110 of them by the code's table
  run(applyProposals(first.proposals));
  expect(readRuns(w())[0].size).toBe('3/4');
  expect(check().res.loads[0].short).toBe(false);

  // it says itself what it burns, and the meter what it gives; a regulator brings that down
  run(setLoad(boiler.guid, { gasInputKw: 30 }));
  run(setLoad(meter.guid, { deliveryKpa: 14 }));
  run(addValve(readRuns(w())[0].guid, 15_000, 'regulator', undefined, 2));
  // With the boiler's input and the meter's pressure both set, nothing has to be assumed any more.
  expect(check().assumed).toEqual([]);
  // The regulator sits 15 m along the pipe: no appliance draws at 14 kPa before it, and the
  // boiler's 30 kW all lie in the 2 kPa zone behind it.
  expect(check().res.zones).toEqual([{ kpa: 14, kw: 0 }, { kpa: 2, kw: 30 }]);
});
