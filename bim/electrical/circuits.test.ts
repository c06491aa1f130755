/*
 * Runs the circuit operations on a small building and reads the outcome back through the readers,
 * the entity index or the saved text. wired gives every test a building of its own with the same
 * six devices. Its run commits an operation through the editor, and its devices and circuits read
 * afresh at each call, so an assertion sees the state after the last operation. Indexes count on
 * order: devices come as they were placed, and circuits made from labels come as 1, 2, 10.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import type { Operation, OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import { checkCircuits, panelSchedule } from './circuit-check';
import { addCircuit, assignDevices, cableRoute, changeCircuit, circuitsFromLabels, placeOnCircuit, readCircuits, removeCircuits, setCircuitOf, setMakeup, setMakeups } from './circuits';
import type { Kind } from './device-kinds';
import { changeDevice, placeDevices, readDevices, removeDevices, type DeviceSpec } from './devices';
import { makeupShort, readElecSettings, readMakeups, setElecSettings, type Makeup } from './elec-settings';

const level = guid('level0');
/**
 * Gives the key back, so that checks and schedules can be compared without regard to language.
 */
const t = (key: string) => key;
/**
 * Devices stand on one line at one height, so a distance between two of them is the difference of
 * x. The load is left out of the spec when none is given, rather than passed as undefined.
 */
const at = (kind: Kind, x: number, circuit = '', load?: number): DeviceSpec => ({ level, kind, at: [x, 0], height: 1000, circuit, ...(load !== undefined && { load }) });

async function wired(schema = 'IFC4') {
  const own = await openBuilding([0, 3000], { schema });
  const run = <R extends OpResult>(operation: Operation<R>) => own.editor.modelChange(operation, { label: 'x' });
  // The farther socket of circuit 2 is placed before the nearer one, so a route in the order of
  // placing would be too long. The last socket carries no label and stays loose.
  run(placeDevices([at('board', 0), at('socket', 4000, '2'), at('socket', 2000, '2'), at('luminaire', 3000, '10'), at('socket.3ph', 9000, '1'), at('socket', 1000)]));
  const devices = () => readDevices(own.w());
  const [board] = devices();
  const circuits = () => readCircuits(own.w());
  const listed = () => circuits().map((circuit) => [circuit.number, circuit.devices.length, circuit.poles, circuit.rating, circuit.size]);
  return { ...own, run, devices, board, circuits, listed };
}

test.each(['IFC4', 'IFC2X3'])('circuits are made of the names that devices carry, and a redo makes the same ones (%s)', async (schema) => {
  const { run, board, circuits, listed, editor, w, devices } = await wired(schema);
  run(circuitsFromLabels(board.guid));
  // Sorted as tags: as plain text, 10 would come before 2. Circuit 2 draws just 1.7 A but holds
  // sockets, so it starts at 16 A rather than 10 A. The lamp on circuit 10 gets the smallest
  // breaker.
  expect(listed()).toEqual([['1', 1, 3, 16, '2.5'], ['2', 2, 1, 16, '2.5'], ['10', 1, 1, 10, '1.5']]);
  const guids = circuits().map((circuit) => circuit.guid);
  const text = savedText(w());
  // One joint between breaker and cable for each of three circuits, but a single system for the
  // board, linked to the building once.
  for (const [word, n] of [['IFCRELCONNECTSPORTS(', 3], ["'Orvane_PanelSystem'", 1], ['IFCRELSERVICESBUILDINGS(', 1]] as const) expect(text.split(word).length - 1).toBe(n);
  editor.undo();
  expect(circuits()).toEqual([]);
  editor.redo();
  // The panel and later operations hold circuits by GlobalId, so a redo must not give new ones.
  expect(circuits().map((circuit) => circuit.guid)).toEqual(guids);
  // The labelled devices are on circuits by now, and the one still loose has no label. The call
  // after it names a socket where a board is needed.
  expect(() => run(circuitsFromLabels(board.guid))).toThrow('elc.err.nolabels');
  expect(() => run(circuitsFromLabels(devices()[1].guid))).toThrow('elc.err.panel');
});

test('a device is on one circuit, and cables are as long as the way between the devices', async () => {
  const { run, board, circuits, devices, w } = await wired();
  run(circuitsFromLabels(board.guid));
  const [, first, , light, , loose] = devices();
  const route = (number: string) => cableRoute(w(), circuits().find((circuit) => circuit.number === number)!, devices()).lengthM;
  const stated = () => [...savedText(w()).matchAll(/IFCQUANTITYLENGTH\('Length',\$,\$,(\d+)/g)].map(([, long]) => Number(long));
  // From the board to 2000 and on to 4000 makes 4 m. In the order of placing it would be 4 m out
  // and 2 m back.
  expect(route('2')).toBe(4);
  run(assignDevices(circuits()[1].guid, [light.guid, loose.guid]));
  // The lamp left circuit 10, which stays behind empty; the loose socket joined as well, so
  // circuit 2 now has four devices.
  expect(circuits().map(({ devices: own }) => own.length)).toEqual([1, 4, 0]);
  expect(devices().find(({ guid: each }) => each === light.guid)!.circuit).toBe('2');
  run(changeDevice(first.guid, { at: [6000, 0] }));
  expect(route('2')).toBe(6);
  // The route above is worked out on the spot; the number here is the quantity stored with the
  // cable, which has to follow a moved device too.
  expect(stated()).toContain(6000);
  expect(() => run(assignDevices(circuits()[0].guid, [board.guid]))).toThrow('elc.err.device');
  run(changeCircuit(circuits()[1].guid, { lengthM: 25 }));
  // A typed length gives one tap at the far end that carries the whole load: four devices of 2 A
  // make 8 A.
  expect(cableRoute(w(), circuits()[1], devices(), { amps: () => 2 })).toEqual({ lengthM: 25, typed: true, taps: [{ atM: 25, amps: 8 }] });
});

test('numbers are unique on a board, devices follow them, and a removed circuit leaves nothing behind', async () => {
  const { run, board, circuits, devices, w } = await wired();
  // Counted before there are circuits, since the building may have ports of its own.
  const before = w().index.ofType('IFCDISTRIBUTIONPORT').length;
  run(circuitsFromLabels(board.guid));
  const [one, two] = circuits();
  expect(() => run(changeCircuit(two.guid, { number: '1' }))).toThrow('elc.err.number');
  run(changeCircuit(two.guid, { number: '7', rating: 20 }));
  expect(devices().filter(({ circuit }) => circuit === '7')).toHaveLength(2);
  run(placeOnCircuit(at('socket', 5000, '7')));
  expect(circuits()[1].devices).toHaveLength(3);
  run(setCircuitOf([devices().at(-1)!.guid], ''));
  expect(circuits()[1].devices).toHaveLength(2);
  // One unknown circuit refuses the whole call, though the other one exists.
  expect(() => run(removeCircuits([one.guid, 'gone']))).toThrow('elc.err.gone');
  run(removeCircuits(circuits().map((circuit) => circuit.guid)));
  expect(w().index.ofType('IFCDISTRIBUTIONPORT')).toHaveLength(before);
  expect(w().index.ofType('IFCCABLESEGMENT')).toEqual([]);
  // Had the labels stayed, circuitsFromLabels could make the removed circuits again.
  expect(devices().every(({ circuit }) => !circuit)).toBe(true);
  run(addCircuit({ panel: board.guid, devices: [devices()[1].guid] }));
  run(removeDevices([board.guid]));
  // Removing the board takes the circuit, its breaker and the board's system along.
  expect([circuits(), w().index.ofType('IFCPROTECTIVEDEVICE'), w().index.ofType('IFCDISTRIBUTIONSYSTEM')]).toEqual([[], [], []]);
});

test('a board lists its circuits with what is wrong with them', async () => {
  const { run, board, circuits, w } = await wired();
  run(circuitsFromLabels(board.guid));
  run(changeCircuit(circuits()[1].guid, { rating: 1, lengthM: 400 }));
  const { rows, total, keys, phases } = panelSchedule(w(), board.guid, { t });
  expect(rows.map((row) => [row[0], row[3], row[6], row[7], row[8], row[11]])).toEqual([
    ['1', 'L1 L2 L3', '1', '11000', '15.9', 'elc.status.ok'],
    ['2', 'L1', '2', '400', '1.7', 'elc.status.fail'],
    ['10', 'L2', '1', '20', '0.1', 'elc.status.ok'],
  ]);
  expect([rows[0].length, total[6], total[7], keys.length]).toEqual([13, '4', '11420', 3]);
  // The three-phase load of 11000 W puts 3667 on each phase. Circuit 2 adds its 400 to L1, and
  // circuit 10 then goes to L2 with its 20, as L1 is no longer among the least loaded.
  expect(Object.values(phases).map(Math.round)).toEqual([4067, 3687, 3667]);
  const check = checkCircuits(w(), { t });
  expect(check.problems.map(({ key }) => key)).toEqual(['elc.problem.load', 'elc.problem.drop']);
  expect(check.unassigned).toHaveLength(1);
  expect(check.notes).toEqual(['elc.note.noampacity']);
  // Size 2.5, written here with a decimal comma, now carries 15 A. Circuit 1 draws 15.9 A behind a
  // 16 A breaker, so an ampacity problem appears.
  run(setElecSettings({ ampacityText: '1.5;15\n2,5;15\n4;26' }));
  expect(checkCircuits(w(), { t }).proposals[0]).toMatchObject({ size: '4', ampacityChecked: true });
  expect(checkCircuits(w(), { t }).problems.map(({ key }) => key)).toContain('elc.problem.ampacity');
});

test('settings out of range change nothing', async () => {
  const { run, w } = await wired();
  for (const change of [{ maxDropPct: 0.05 }, { maxDropPct: 60 }, { pf: 1.2 }]) expect(() => run(setElecSettings(change))).toThrow('elc.err.setting');
  expect(() => run(setElecSettings({ ampacityText: 'size;amps' }))).toThrow('elc.err.ampacity');
  run(setElecSettings({ tempC: -10, ampacityText: '2.5;24' }));
  run(setElecSettings({ ampacityText: '' }));
  // The temperature outlives the change of the table, and the drop limit is still 3 because the
  // refused changes wrote nothing.
  expect(readElecSettings(w())).toMatchObject({ tempC: -10, maxDropPct: 3 });
  expect(readElecSettings(w()).ampacityText.trim()).toBe('');
});

test('makeups give circuits their conductors and can’t be taken from them', async () => {
  const { run, board, circuits, w } = await wired();
  const makeup = (name: string, size: string) => ({ name, phase: { count: 3, size }, neutral: { size }, earth: { size: '1.5' } });
  run(circuitsFromLabels(board.guid));
  run(setMakeups([makeup('A', '2.5')]));
  run(setMakeup([circuits()[0].guid], 'A'));
  expect(() => run(setMakeups([]))).toThrow('elc.err.mk.inuse');
  expect(() => run(setMakeups([makeup('A', '4'), makeup('A', '6')]))).toThrow('elc.err.mk.dup');
  run(setMakeups([makeup('B', '4')], { renames: { A: 'B' } }));
  // The circuit follows the rename and also takes the new size, since it keeps a copy of its
  // makeup's conductor.
  expect(circuits()[0]).toMatchObject({ makeup: 'B', size: '4' });
  expect(makeupShort(readMakeups(w())[0], t)).toBe('3 × 4 mm² + N + PE 1.5 mm² Cu');
  // Phases that must be refused: four conductors, an unknown metal, no phase at all and a blank
  // size. B stays in the list so that the refusal can't come from a makeup in use.
  for (const [phase, key] of [[{ count: 4, size: '4' }, 'elc.err.mk.count'], [{ count: 1, size: '4', material: 'fe' }, 'elc.err.material'], [undefined, 'elc.err.mk.count'], [{ count: 1, size: ' ' }, 'elc.err.mk.phase']] as const) {
    expect(() => run(setMakeups([makeup('B', '4'), { name: 'C', phase } as unknown as Makeup]))).toThrow(key);
  }
  // Cuts the stored list short. Reading then gives no makeups, while writing is refused, so the
  // damaged text is not overwritten.
  w().run((own) => void own.upsertPset(own.index.ofType('IFCPROJECT')[0], 'Orvane_CableMakeups', [['Makeups', 'IFCTEXT', '[{"name":']]));
  expect(readMakeups(w())).toEqual([]);
  expect(() => run(setMakeups([makeup('B', '6')], { renames: {} }))).toThrow('elc.err.damaged');
});
