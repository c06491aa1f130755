/*
 * Runs the device operations on a small sample building and checks the model that results. Most
 * tests start from house(), which draws one wall and gives helpers that place devices through the
 * same wallSpot search and read them back. Edits go through the editor's modelChange, so the steps
 * that follow a wall change run as well, and the tests see devices moved or deleted that they
 * never touched directly. The circuit test needs no building and feeds plain objects to the
 * schedule.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { xformElements } from '../edit/transform/transform-ops';
import { reflection, rotation, shift } from '../model/moving/motions';
import { changeWallsBy, drawWalls, removeWalls } from '../walls/wall-ops';
import { readWalls } from '../walls/wall-model';
import type { Operation, OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import './device-motions';
import type { Kind } from './device-kinds';
import { changeDevice, linkLight, placeDevice, placeDevices, readDevices, removeDevices } from './devices';
import { circuitSchedule, deviceSchedule } from './schedules';
import { wallSpot } from '../walls/wall-spot';

const level = guid('level0');
/**
 * Gives back the key itself, so expected schedule texts don't depend on a language.
 */
const t = (key: string) => key;

/// Two walls in a line and one across, with a board, sockets, a light and its switch.
async function house(options?: Parameters<typeof openBuilding>[1]) {
  // Only one wall stands at the start, from [0, 0] to [6000, 0], and no devices; each test adds
  // what it needs.
  const own = await openBuilding([0, 3000], options);
  const run = <R extends OpResult>(operation: Operation<R>) => own.editor.modelChange(operation, { label: 'x' });
  const draw = (a: Point, b: Point) => run(drawWalls({ storey: level, typeKey: 'generic-200', segs: [{ a, b }], topLevel: guid('level1') }));
  draw([0, 0], [6000, 0]);
  const walls = () => readWalls(own.w());
  const put = (kind: Kind, p: Point) => {
    // The distance is no part of a device's spec and is dropped. The point must be within reach of
    // a wall, or there is no spot to take apart.
    const { dist: _, ...spot } = wallSpot(walls(), p)!;
    run(placeDevice({ level, kind, ...spot }));
    // readDevices sorts by element id, so the device just placed is the last one.
    return readDevices(own.w()).at(-1)!;
  };
  const devices = () => readDevices(own.w());
  const at = () => devices().map((device) => device.at.map(Math.round));
  return { ...own, run, draw, walls, put, devices, at };
}

test('devices sit on the face that was pointed at and go where the wall goes', async () => {
  const { run, put, walls, devices, at, w, editor } = await house();
  put('board', [500, 150]);
  put('socket', [2000, 400]);
  put('socket', [3000, -300]);
  run(placeDevice({ level, kind: 'luminaire', at: [3000, 2000] }));
  // The wall is 200 thick about y = 0, so its faces are at 100 and -100. A point at y = -300 lands
  // on the far face, while the light stands free and keeps its point.
  expect(at()).toEqual([[500, 100], [2000, 100], [3000, -100], [3000, 2000]]);
  // The light is given no height and hangs at the full storey height of 3000, as nothing lower
  // lies over it.
  expect(devices().map(({ tag, height }) => [tag, height])).toEqual([['P1', 1500], ['S1', 300], ['S2', 300], ['L1', 3000]]);
  // Sorted, so that the comparison after undo doesn't depend on the order of lines.
  const lines = () => savedText(w()).split('\n').sort();
  const before = lines();

  run(xformElements([walls()[0].guid], shift(0, 1000)));
  // Only the wall was moved. Its devices follow by 1000 and the free light stays.
  expect(at()).toEqual([[500, 1100], [2000, 1100], [3000, 900], [3000, 2000]]);
  editor.undo();
  expect(lines()).toEqual(before);

  // the axis is mirrored, so what faced the room still does
  run(xformElements([walls()[0].guid], reflection([0, 500], [1000, 500])));
  // Mirrored in y = 500, the face at 100 comes to 900 and the one at -100 to 1100.
  expect(at()).toEqual([[500, 900], [2000, 900], [3000, 1100], [3000, 2000]]);
  editor.undo();

  // all of it together, and each device only once
  run(xformElements([walls()[0].guid, ...devices().map((device) => device.guid)], rotation([0, 0], 90)));
  // A quarter turn takes [x, y] to [-y, x], so [500, 100] becomes [-100, 500]. Moved once with the
  // wall and again by itself, it would end at [-500, -100].
  expect(at()).toEqual([[-100, 500], [-100, 2000], [100, 3000], [-2000, 3000]]);
});

test('a wall that gets longer or shorter leaves devices in their place, as far as it reaches', async () => {
  const { run, put, walls, at, devices } = await house();
  put('socket', [2000, 300]);
  put('socket', [5500, 300]);
  const [wall] = walls();
  run(changeWallsBy(wall.guid, () => new Map([[wall.guid, { a: [1000, 0], b: [6000, 0] }]])));
  expect(at()).toEqual([[2000, 100], [5500, 100]]);
  // The place stays but the wall now starts at 1000, so the stored offset drops from 2000 to 1000.
  expect(Math.round(devices()[0].offset)).toBe(1000);
  run(changeWallsBy(wall.guid, () => new Map([[wall.guid, { a: [1000, 0], b: [5000, 0] }]])));
  // The wall ends at 5000 and no longer reaches 5500, so the second socket is held at its end.
  expect(at()).toEqual([[2000, 100], [5000, 100]]);
  run(removeWalls([wall.guid]));
  expect(devices()).toEqual([]);
});

test('a device that is moved slides along its wall or goes to another one, and copies get tags of their own', async () => {
  const { run, put, draw, devices, at } = await house();
  const socket = put('socket', [2000, 300]);
  draw([0, 4000], [6000, 4000]);
  run(xformElements([socket.guid], shift(1000, 200)));
  // The shift leads to [3000, 300], off the wall, and the socket goes back onto the face at 100.
  expect(at()).toEqual([[3000, 100]]);
  run(changeDevice(socket.guid, { at: [4000, 3700] }));
  expect(at()).toEqual([[4000, 3900]]);
  // Halfway between the walls the nearest face is 1900 away, which is out of reach.
  expect(() => run(changeDevice(socket.guid, { at: [4000, 2000] }))).toThrow('res.err.elwall');
  // The turn would take the socket to about [1514, 5377]. A turned device needs a wall within 1 mm
  // of its new point, and there is none.
  expect(() => run(xformElements([socket.guid], rotation([0, 0], 30)))).toThrow('model.xform.err.walldevice');
  run(xformElements([socket.guid], shift(-1000, 0), { copy: true }));
  expect(at()).toEqual([[4000, 3900], [3000, 3900]]);
  // The copy comes without a tag and is given the next free one.
  expect(new Set(devices().map(({ tag }) => tag)).size).toBe(2);
  expect(() => run(changeDevice(socket.guid, { tag: devices()[1].tag }))).toThrow('res.err.eltag');
});

test('switches remember their lights and forget removed ones', async () => {
  const { run, put, devices } = await house();
  const own = put('switch', [2000, 300]);
  run(placeDevices([1000, 2000].map((x) => ({ level, kind: 'downlight', at: [x, 2000] }))));
  const [, first, second] = devices();
  run(linkLight(own.guid, first.guid));
  run(linkLight(own.guid, second.guid));
  const listed = () => deviceSchedule(devices(), [{ guid: level, name: 'Ground' }], { t }).rows[0];
  // No roomOf is passed, so the room cell stays empty. The lights appear by tag, though the switch
  // stores their guids.
  expect(listed()).toEqual(['W1', 'res.el.kind.switch', 'Ground', '', '', '1050', 'L1, L2', '']);
  run(removeDevices([first.guid]));
  expect(listed()[6]).toBe('L2');
  // Linking a light that is already linked takes it out again.
  run(linkLight(own.guid, second.guid));
  expect(devices()[0].controls).toEqual([]);
});

test('circuits add up their loads; three phases share theirs', () => {
  // The schedule is given just these three fields, hence the cast.
  const device = (kind: Kind, circuit: string, load: number) => ({ kind, circuit, load }) as Parameters<typeof circuitSchedule>[0][number];
  const all = [device('luminaire', '10', 100), device('socket', '2', 100), device('socket', '2', 1500), device('socket.3ph', '3', 11_000), device('board', '', 0), device('socket', '', 0)];
  // Circuit 2 carries 100 + 1500 = 1600 W, which at 120 V makes 13.3 A.
  expect(circuitSchedule(all, { t, units: 'in' }).rows[0]).toEqual(['2', '2', '2 × res.el.kind.socket', '1600', '13.3', '120']);
  const { rows, total } = circuitSchedule(all, { t, units: 'mm' });
  // Circuits sort as numbers, 10 after 3, with the devices that have none at the end. Three phases
  // divide by √3 × 400, so 11000 W gives 15.9 A; 1600 W at 230 V gives 7.0 A.
  expect(rows.map(([name, , , load, amps, volts]) => [name, load, amps, volts])).toEqual([['2', '1600', '7.0', '230'], ['3', '11000', '15.9', '400'], ['10', '100', '0.4', '230'], ['res.el.nocircuit', '0', '0.0', '230']]);
  // The board is not counted, which leaves five of the six devices.
  expect(total).toEqual(['model.sch.total', '5', '', '12700', '', '']);
});

test.each([
  ['IFC4', ['IFCELECTRICDISTRIBUTIONBOARD', 'IFCOUTLET', 'IFCLIGHTFIXTURE'], /IFCOUTLETTYPE\(.*\.POWEROUTLET\./],
  ['IFC2X3', ['IFCELECTRICDISTRIBUTIONPOINT', 'IFCFLOWTERMINAL', 'IFCFLOWTERMINAL'], /IFCLIGHTFIXTURETYPE\(.*\.POINTSOURCE\./],
] as const)('devices are written as what they are in %s', async (schema, classes, type) => {
  const { run, put, devices, w } = await house({ schema, unit: '$' });
  put('board', [500, 150]);
  put('socket', [2000, 400]);
  run(placeDevice({ level, kind: 'luminaire', at: [3000, 2000] }));
  // placeDeviceIn takes the first of a kind's classes that the schema knows. In IFC2X3 the socket
  // and the light share one class, and the type object tells them apart.
  expect(devices().map(({ id }) => w().file.type(id))).toEqual(classes);
  expect(savedText(w())).toMatch(type);
  expect(devices().map(({ height }) => height)).toEqual([1500, 300, 3000]);
});
