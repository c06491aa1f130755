/*
 * Runs products through a small real model, from saving them to the pipes that meet them. Each
 * test opens its own model with site(), changes it by operations passed to run, and reads it back
 * through a new writer from w(). One test swaps a pump for a product and looks at the joined pipe;
 * the other changes the length of a product within a run and takes that back by its journal.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { boxMesh } from '../../write/item-frames';
import { undoJournal } from '../../write/journal';
import type { Operation } from '../../write/operation';
import { guid, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { changeEquipment, placeEquipment, portsAt, readEquipment } from '../equipment/equipment';
import { PIPES } from '../fixture';
import { connectionsOf, portsOfParts } from '../runs/ports';
import { addValve, placeRun } from '../runs/run-ops';
import { readRuns } from '../runs/store';
import { cleanFamily, type Family } from './family';
import { modelFamilies, removeFamily, saveFamily } from './families-in-model';

const EMPTY = PIPES.split('\n').slice(0, 15).join('\n');
/**
 * The axis follows the sign of x, so -100 faces [-1, 0, 0] and 100 faces [1, 0, 0]; an x of 0
 * would leave it without a direction.
 */
const port = (name: string, x: number, direction: string) => ({ name, kind: 'pipe', system: 'hhw', direction, size: 42.2, nominal: '1-1/4', x, y: 0, z: 100, axis: [Math.sign(x), 0, 0] });
/**
 * `more` is spread last, so a test can replace the ports while the 200 mm box stays as it is.
 */
const family = (id: string, more: object): Family => {
  const { indices, positions } = boxMesh({ x: -100, y: -50, z: 0, w: 200, d: 100, h: 200 });
  const made = cleanFamily({ id, name: id, ports: [port('suction', -100, 'in'), port('pressure', 100, 'out')], body: { positions, indices }, ...more });
  if (made.error) throw new Error(made.error.key);
  return made.family;
};

async function site() {
  const opened = await openIfc(EMPTY);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  return { ...opened, run, w };
}

test('a pump gives way to a product, and its pipe finds the connection that does the same', async () => {
  const { run, w } = await site();
  run(placeEquipment({ storey: guid('storey'), kind: 'pump', values: {}, x: 0, y: 0, z: 0, rot: 0 }));
  const [pump] = readEquipment(w());
  // The pipe starts exactly on the pump's second connection, which is what joins the two.
  const out = portsAt(pump)[1].at;
  run(placeRun({ storey: guid('storey'), kind: 'pipe', system: 'hhw', mat: 'steel', cls: '40', size: '1-1/4', points: [out, [3000, 0, out[2]]] }));
  run(saveFamily(family('quiet', {})));
  run(changeEquipment(pump.guid, { kind: 'oem', values: { family: 'quiet' }, name: 'Quiet 32' }));
  const [now] = readEquipment(w());
  // The element is changed in place: it keeps its guid and stays an IFCPUMP, although the kind is
  // now `oem`.
  expect([now.guid, now.name, w().file.type(now.id)]).toEqual([pump.guid, 'Quiet 32', 'IFCPUMP']);
  expect(readRuns(w())[0].ends[0]).toEqual({ eq: pump.guid, port: 'pressure' });
  // The pump stands at the origin unturned, so the pipe's end moves to the product's own port at x
  // 100, z 100.
  expect(readRuns(w())[0].points[0]).toEqual([100, 0, 100]);
  const joined = portsOfParts(w(), [now.id]).filter((id) => connectionsOf(w(), id).length);
  expect(joined).toHaveLength(1);
  expect(() => run(removeFamily('quiet'))).toThrow('mep.oem.err.inuse');
});

test('a product in a run takes its own length, also when it changes, and undo brings the old one back', async () => {
  const { run, w, api, mid } = await site();
  run(saveFamily(family('meter', { role: 'inline', base: 'meter' })));
  run(placeRun({ storey: guid('storey'), kind: 'pipe', system: 'hhw', mat: 'steel', cls: '40', size: '1-1/4', points: [[0, 0, 0], [2000, 0, 0]] }));
  run(addValve(readRuns(w())[0].guid, 1000, 'oem', 'meter'));
  // The run lies along x, so the distance between the part's ports is the difference of element
  // 12, the x shift in each placement matrix.
  const long = () => {
    const ends = portsOfParts(w(), [readRuns(w())[0].parts[1]]).map((id) => w().read.placement(w().read.r(id, 'ObjectPlacement'))[12]);
    return Math.round(ends[1] - ends[0]);
  };
  expect([long(), w().file.type(readRuns(w())[0].parts[1])]).toEqual([200, 'IFCFLOWMETER']);
  // Sorted, because undo may bring lines back in another order.
  const lines = () => savedText({ api, mid }).split('\n').sort();
  const before = lines();
  // Ports at -200 and 200 make the length 400, and saving under the same id raises the revision to
  // 2.
  const longer = run(saveFamily(family('meter', { role: 'inline', base: 'meter', ports: [port('suction', -200, 'in'), port('pressure', 200, 'out')] })));
  expect([long(), modelFamilies(w()).get('meter')?.rev]).toEqual([400, 2]);
  undoJournal(api, mid, longer.journal);
  expect(lines()).toEqual(before);
  expect(modelFamilies(w()).get('meter')?.ports[1].x).toBe(100);
});
