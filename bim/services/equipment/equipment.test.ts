/*
 * Places, changes and removes equipment in a small model and checks what the file then holds:
 * ports, joined runs, shared types and stored values. Most tests open their own model through
 * site(), whose helpers run operations on it and read it back with a new writer, so what is
 * compared comes from the file and not from the call. Two schemas are covered where class names or
 * ports could differ. The remaining tests call buildEquipment and equipmentValues without a model,
 * for sizes, ports and refusals.
 */
import { describe, expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { undoJournal } from '../../write/journal';
import type { Operation } from '../../write/operation';
import { guid, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { PIPES } from '../fixture';
import { connectionsOf, portsOfParts } from '../runs/ports';
import { placeRun } from '../runs/run-ops';
import { readRuns } from '../runs/store';
import { changeEquipment, equipmentSchedule, placeEquipment, portsAt, readEquipment, removeEquipment, type EquipmentSpec } from './equipment';
import { compareProduct } from './compare-product';
import { buildEquipment, EQUIPMENT, equipmentValues } from './kinds';

/**
 * The first 15 lines of the fixture are the model that site() opens, so their number and order
 * matter to the tests that use it.
 */
const EMPTY = PIPES.split('\n').slice(0, 15).join('\n');

async function site(schema = 'IFC4') {
  const opened = await openIfc(EMPTY, schema);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  // `at` is spread last, so a test can override the position or another part of the spec.
  const place = (kind: string, values = {}, at: Partial<EquipmentSpec> = {}) => run(placeEquipment({ storey: guid('storey'), kind, values, x: 0, y: 0, z: 0, rot: 0, ...at }));
  return { ...opened, run, w, place, text: () => savedText(opened) };
}
/**
 * Splitting gives one piece more than there are hits. The "=" and "(" keep longer class names and
 * mere references out of the count.
 */
const count = (text: string, cls: string) => text.split(`=${cls}(`).length - 1;

describe('a manifold with twelve outlets', () => {
  test.each(['IFC4', 'IFC2X3'])('has 26 ports, and a pipe on its main flow is joined and follows it (%s)', async (schema) => {
    const { run, w, place, text, api, mid } = await site(schema);
    const before = text();
    const placed = place('manifold', { outlets: '12' }, { x: 5000, y: 2000, z: 400, rot: 90 });
    const [manifold] = readEquipment(w());
    const ports = portsOfParts(w(), [manifold.id]);
    expect(ports).toHaveLength(26);
    const main = portsAt(manifold).find(({ name }) => name === 'main-flow')!;
    // In the manifold's own frame the port is at -415, 60, 90. A turn of 90 degrees makes that
    // -60, -415, so it stands at 5000 - 60 = 4940, 2000 - 415 = 1585 and 400 + 90 = 490.
    expect(main.at.map(Math.round)).toEqual([4940, 2000 - (11 * 50 + 160) / 2 - 60, 490]);
    run(placeRun({ storey: guid('storey'), kind: 'pipe', system: 'hhw', mat: 'steel', cls: '40', size: '1', points: [[main.at[0], main.at[1], main.at[2]], [main.at[0], -1000, main.at[2]], [0, -1000, main.at[2]]] }));
    const joined = () => portsOfParts(w(), [manifold.id]).filter((port) => connectionsOf(w(), port).length).map((port) => w().read.str(w().read.a(port, 'Name')));
    expect(joined()).toEqual(['main-flow']);
    expect(readRuns(w())[0].ends[0]).toEqual({ eq: manifold.guid, port: 'main-flow' });

    run(changeEquipment(manifold.guid, { x: 5500, values: { outlets: '10' } }));
    expect(joined()).toEqual(['main-flow']);
    // Two main ports and two for each of ten outlets; the four others have gone while the joined
    // one kept its pipe.
    expect(portsOfParts(w(), [manifold.id])).toHaveLength(22);
    // The manifold moved by 500, so the start goes from 4940 to 5440. The second point goes along,
    // which keeps the first leg straight, and the far end stays at 0.
    const [[x0], [x1], [x2]] = readRuns(w())[0].points;
    expect([x0, x1, x2].map(Math.round)).toEqual([5440, 5440, 0]);

    run(removeEquipment([manifold.guid]));
    // The run outlives the manifold with both ends free.
    expect(readRuns(w())[0].ends).toEqual([null, null]);
    expect(count(text(), 'IFCPIPEFITTINGTYPE')).toBe(0);
    undoJournal(api, mid, placed.journal);
    expect(text().length).toBeGreaterThan(before.length); // the run is still there
  });
});

test('a connection keeps the material of its pipes until it is taken back', async () => {
  const { run, w, place, text } = await site();
  place('pump');
  const mats = () => portsAt(readEquipment(w())[0]).map(({ mat }) => mat);
  const [pump] = readEquipment(w());
  run(changeEquipment(pump.guid, { x: 10 }));
  // A move alone must not write an empty PortMaterials row for a piece on which nobody chose a
  // material.
  expect([mats(), text().includes('PortMaterials')]).toEqual([[undefined, undefined], false]);
  run(changeEquipment(pump.guid, { portMats: { [portsAt(pump)[1].name]: 'copper' } }));
  // This second move shows that a change without portMats carries the chosen ones on.
  run(changeEquipment(pump.guid, { x: 20 }));
  expect(mats()).toEqual([undefined, 'copper']);
  run(changeEquipment(pump.guid, { portMats: { [portsAt(pump)[1].name]: '' } }));
  expect(mats()).toEqual([undefined, undefined]);
});

test('a product is compared by its size and connections before it takes a place', () => {
  const build = (values = {}) => buildEquipment('pump', equipmentValues('pump', values));
  const before = build();
  expect(compareProduct(before, before, new Set())).toEqual([]);
  // The width differs by 100, the first port has another size and the second is absent, which
  // gives one difference of each sort.
  const other = { ...build(), w: before.w + 100, ports: build({ size: '2' }).ports.slice(0, 1) };
  expect(compareProduct(before, other, new Set([before.ports[1].name])).map(({ what }) => what)).toEqual(['size', 'port', 'missing']);
});

test('every kind is built with its usual values in both schemas, and reads back', async () => {
  for (const schema of ['IFC4', 'IFC2X3']) {
    const { w, place, text } = await site(schema);
    // A product is built from a family, which this test has none of.
    const kinds = Object.keys(EQUIPMENT).filter((kind) => kind !== 'oem');
    for (const kind of kinds) place(kind);
    expect(readEquipment(w()).map(({ kind }) => kind).sort()).toEqual(kinds.sort());
    // A missing field or a failed sum would reach the file as one of these words.
    expect(text()).not.toMatch(/undefined|NaN/);
  }
});

test('pieces of the same values share a type, which goes with the last of them', async () => {
  const { run, w, place, text } = await site();
  for (const x of [0, 1000]) place('pump', {}, { x });
  place('pump', { size: '2' }, { x: 2000 });
  expect(count(text(), 'IFCPUMPTYPE')).toBe(2);
  // The first row has two pieces and the second one; both kinds of pump have two ports.
  expect(equipmentSchedule(w()).map(({ n, ports }) => [n, ports])).toEqual([[2, 2], [1, 2]]);
  const [one, two] = readEquipment(w());
  run(removeEquipment([one.guid]));
  // The second pump still uses the type, so it stays until that one goes as well.
  expect(count(text(), 'IFCPUMPTYPE')).toBe(2);
  run(removeEquipment([two.guid]));
  expect(count(text(), 'IFCPUMPTYPE')).toBe(1);
});

// The two heights lie just outside the range on either side, 13 outlets are not among the choices,
// and the last kind does not exist.
test.each([
  ['heater', { height: 9.99 }, 'mep.eq.err.value'],
  ['heater', { height: 20_000.001 }, 'mep.eq.err.value'],
  ['manifold', { outlets: '13' }, 'mep.eq.err.value'],
  ['teapot', {}, 'mep.eq.err.kind'],
])('%s with %o is refused', (kind, values, error) => expect(() => equipmentValues(kind, values)).toThrow(error));

test('sizes that do not go together are refused, and the rest has the size of its parts', () => {
  const build = (kind: string, values = {}) => buildEquipment(kind, equipmentValues(kind, values));
  // The pitch passes as a length on its own and is refused by the build, where the parts have to
  // fit together.
  expect(() => build('manifold', { pitch: 30 })).toThrow('mep.eq.err.fit');
  expect(build('manifold', { outlets: '4' })).toMatchObject({ w: 370, d: 180, h: 172, z0: -60 });
  expect(build('manifold', { outlets: '4' }).ports[0].at).toEqual([-215, 60, 90]);
  // Gas as fuel adds two connections to the three of the usual heater.
  expect([build('heater', { fuel: 'gas' }).ports.length, build('heater').ports.length]).toEqual([5, 3]);
  // Directions are seen from the piece: supply air goes into the grille from its duct, exhaust air
  // leaves it.
  expect(['supply', 'exhaust'].map((system) => build('grille', { system }).ports[0].direction)).toEqual(['in', 'out']);
});
