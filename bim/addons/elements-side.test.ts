/*
 * Drives the add-on side of equipment, line sets, fixtures and devices on a sample building and
 * reads the outcome back through the model's own readers. Each test opens a building of its own,
 * so the recorded step labels hold nothing from another test. The commit handed to the side passes
 * the operation and its label straight to the editor, which lets the tests compare undo steps as
 * well as elements.
 */
import { expect, test } from 'vitest';
import type { OwnAddon } from '../../shell/addons/loader';
import { openBuilding } from '../building/sample-building';
import { placeDevices, readDevices } from '../electrical/devices';
import { readEquipment } from '../services/equipment/equipment';
import { readRuns } from '../services/runs/store';
import { placeColumns } from '../structure/column-ops';
import { drawWalls } from '../walls/wall-ops';
import { guid } from '../write/sample-model';
import { elementsSide } from './elements-side';

const storey = guid('level0');
/**
 * The paths tested here read only the manifest's name, which begins each step label.
 */
const own = { manifest: { name: 'Plant' } } as OwnAddon;

async function building() {
  const { editor, w } = await openBuilding([0, 3000]);
  // Reads the editor's list at the time of the call, so it has to be called after the changes in
  // question.
  const steps = () => editor.changes.map(({ label }) => label);
  const side = elementsSide(w, async (_, label, operation) => editor.modelChange(operation, { label }));
  return { editor, w, steps, side };
}

test('equipment is placed, moved and removed, each as a step of the add-on', async () => {
  const { w, steps, side } = await building();
  const { guid: pump, created } = await side.placeEquipment(own, { kind: 'pump', storey, x: 1000, y: 2000, tag: 'P-1' });
  expect(created).toContain(pump);
  // In a change, a text holding a number counts as that number. The fields not named, here y, z
  // and tag, must keep their values.
  await side.changeEquipment(own, pump, { x: '1500' as never, rot: 90 });
  expect(readEquipment(w())).toMatchObject([{ guid: pump, kind: 'pump', x: 1500, y: 2000, z: 0, tag: 'P-1', rot: expect.closeTo(90) }]);
  // No equipment has this GlobalId, so nothing is committed. The list of steps below therefore
  // holds one removal, not two.
  expect(await side.removeEquipment(own, [guid('other')])).toEqual({ n: 0 });
  expect(await side.removeEquipment(own, [pump, guid('other')])).toEqual({ n: 1 });
  expect(steps()).toEqual(['Plant: pump', 'Plant: equipment changed', 'Plant: 1 equipment removed']);

  await expect(side.placeEquipment(own, { kind: 'rocket', storey, x: 0, y: 0 })).rejects.toThrow(/kind is one of .*pump/);
  // Placing is stricter than changing: the text '1' is refused here, though '1500' was taken as a
  // number above.
  await expect(side.placeEquipment(own, { kind: 'pump', storey, x: '1' as never, y: 0 })).rejects.toThrow('x and y in mm');
  await expect(side.changeEquipment(own, pump, { x: 'far' as never })).rejects.toThrow('x is a number');
  await expect(side.changeEquipment(own, pump, {})).rejects.toThrow('(guid, {');
  await expect(side.removeEquipment(own, [])).rejects.toThrow('GlobalIds');
});

test('a line set leads liquid and gas from the outdoor unit to the one in the room', async () => {
  const { w, steps, side } = await building();
  const place = async (kind: string, x: number, z: number, on = storey) => (await side.placeEquipment(own, { kind, storey: on, x, y: 0, z, values: { capacity: 3.5 } })).guid;
  const [indoor, outdoor, above] = [await place('split-wall', 0, 2200), await place('split-outdoor', 6000, 100), await place('split-outdoor', 6000, 0, guid('level1'))];
  await side.placeLineSet(own, indoor, outdoor);
  const runs = readRuns(w());
  // Sorting compares the joined texts, so refg comes before refl in whichever order the two runs
  // were made.
  expect(runs.map(({ system, mat, size }) => [system, mat, size]).sort()).toEqual([['refg', 'acr', '3/8'], ['refl', 'acr', '1/4']]);
  // The indoor unit was given first, yet the runs begin at the outdoor one, because the pair is
  // sorted by role before routing.
  for (const { ends } of runs) expect(ends.map((end) => end?.eq)).toEqual([outdoor, indoor]);
  expect(steps().at(-1)).toBe('Plant: line set');
  await expect(side.placeLineSet(own, indoor, above)).rejects.toThrow('both on one level');
  await expect(side.placeLineSet(own, indoor, outdoor)).rejects.toThrow('mep.placeLineSet'); // no port is free
  // One GlobalId given twice still finds two entries, so it is the comparison of both arguments
  // that refuses it.
  await expect(side.placeLineSet(own, indoor, indoor)).rejects.toThrow('two equipment GlobalIds');
});

test('fixtures come from fixture families alone', async () => {
  const { side } = await building();
  const [family] = side.fixtureFamilies();
  const { guid: made } = await side.placeFixture(own, { family, storey, x: 500, y: 700, rot: 90 });
  expect(side.fixtures()).toMatchObject([{ guid: made, family, storey, x: expect.closeTo(500), y: expect.closeTo(700), rot: expect.closeTo(90) }]);
  await expect(side.placeFixture(own, { family: 'door', storey, x: 0, y: 0 })).rejects.toThrow('fixtures.families()');
});

test('devices change and go; the analysis tells what it sees', async () => {
  const { editor, w, steps, side } = await building();
  editor.modelChange(drawWalls({ storey, typeKey: 'generic-200', segs: [{ a: [0, 0], b: [6000, 0] }], topLevel: guid('level1') }));
  editor.modelChange(placeDevices([{ level: storey, kind: 'luminaire', at: [1000, 1000] }, { level: storey, kind: 'luminaire', at: [2000, 1000] }]));
  const [one, two] = readDevices(w()).map((device) => device.guid);
  await side.changeDevice(own, one, { circuit: 'L1', load: '40' as never, at: [1500, 1200] });
  expect(readDevices(w())[0]).toMatchObject({ circuit: 'L1', load: 40, at: [1500, 1200] });
  // A point with a text in it is dropped as not given. Nothing is then left to change, which
  // brings the usage message.
  await expect(side.changeDevice(own, one, { at: [1, 'x'] as never })).rejects.toThrow('(guid, {');
  expect(await side.removeDevices(own, [one, two])).toEqual({ n: 2 });
  // Drawing the wall and placing the devices left steps too, so only the last two are compared.
  expect(steps().slice(-2)).toEqual(['Plant: device changed', 'Plant: 2 devices removed']);

  editor.modelChange(placeColumns({ storey, points: [[0, 3000]], shape: 'steel', material: 'steel', section: 'HEB200', height: 3000, angle: 0 }));
  // The lengths of arrays must match here, so this also shows that the wall is not among the frame
  // elements.
  expect(await side.analysis()).toMatchObject({ settings: null, elements: [{ cls: 'IFCCOLUMN', type: 'column', section: 'HEB200', size: { width: 200, depth: 200 } }] });
});
