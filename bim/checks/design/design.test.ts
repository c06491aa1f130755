/*
 * Runs the design checks on made-up and on real input. Some tests build a two-room house by hand,
 * change one thing in it and compare the kinds of findings that come back; others call single
 * helpers directly. The last test loads the sample IFC file, edits it and undoes the edits, so its
 * steps depend on their order. Lengths are in millimetres, and the wanted results rest on the
 * start values of the limits.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { addFinishWalls } from '../../finishes/linings';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { IfcModel } from '../../model/ifc-model';
import { readRooms } from '../../spaces/spaces';
import { placeColumns } from '../../structure/column-ops';
import { readWalls } from '../../walls/wall-model';
import { cornerAt, type DesignInput, type DesignOpening, type DesignRoom, type DesignWall, headroomOf, isBedroomName, outsideWalls, roomHasWayIn, runDesignChecks, wallPoint } from './design-checks';
import { cleanBasis, designProblems, type ShownFinding } from './design-findings';
import { readDesignInput } from './design-input';
import { cleanLimits, DESIGN_START } from './limits';

test('limits', () => {
  // Empty and null mean the start value and are no problem. The text '190' is read as a number
  // within 100 to 300, while 149 is one under the lowest tread of 150 and 'high' gives NaN, which
  // fails both comparisons.
  const { values, from, problems } = cleanLimits({ roomMin: '', doorWidth: null, riserMax: '190', treadMin: 149, headroom: 'high' });
  expect([values.riserMax, from.riserMax, values.treadMin, values.roomMin]).toEqual([190, 'yours', DESIGN_START.treadMin, DESIGN_START.roomMin]);
  expect(problems.map(({ field }) => field)).toEqual(['treadMin', 'headroom']);
  expect(cleanLimits(7).values).toEqual(DESIGN_START);
});

// The pairs fix how far the short forms go: BR-3 is a bedroom, but not with WIC behind it, while
// the full word still counts beside closet. Embedded shows that the letters alone inside another
// word are not enough.
test.each([
  ['Master bedroom closet', true], ['Master bath', false], ['bed 2', true], ['BR-3', true], ['BR-3 WIC', false], ['Bed-room', true], ['BDRM', true], ['Kitchen', false], ['Embedded', false], ['Garage br 2', false], ['', false],
])('"%s" is a bedroom: %s', (name, is) => expect(isBedroomName(name)).toBe(is));

// two rooms side by side, 4 by 3 m each, with walls of 200 mm

const wall = (guid: string, a: Point, b: Point, more: Partial<DesignWall> = {}): DesignWall => ({ guid, storey: 1, a, b, bulge: 0, len: Math.hypot(b[0] - a[0], b[1] - a[1]), t: 200, external: false, building: 9, buildingName: 'House', shaped: false, z0: 0, z1: 2800, ...more });
/**
 * Offsets run from a wall's first point. South starts at x = 0, so an opening at 500 belongs to
 * the living room and one at 5500 to the bedroom; the middle wall at x = 4000 parts the two.
 */
const WALLS = [wall('south', [0, 0], [8000, 0]), wall('east', [8000, 0], [8000, 3000]), wall('north', [8000, 3000], [0, 3000]), wall('west', [0, 3000], [0, 0]), wall('middle', [4000, 0], [4000, 3000])];
const room = (name: string, x0: number, x1: number, more: Partial<DesignRoom> = {}): DesignRoom => ({
  guid: name, name, labels: [name], storey: 1, poly: [[x0, 100], [x1, 100], [x1, 2900], [x0, 2900]], holes: [], area: (x1 - x0) * 2800, walls: [], separated: false, ...more,
});
/**
 * The offset is where an opening begins: a door at 500 reaches to 1400. The guid is made of wall
 * and offset, so two openings of one wall need different offsets.
 */
const opening = (in_: string, kind: DesignOpening['kind'], offset: number, more: Partial<DesignOpening> = {}): DesignOpening => ({ guid: `${in_}${offset}`, name: kind, wall: in_, kind, offset, width: 900, height: 2100, sillAbs: kind === 'window' ? 900 : 0, ...more });
const house = (openings: DesignOpening[], more: Partial<DesignInput> = {}): DesignInput => ({
  rooms: [room('Living', 100, 3900), room('Bedroom', 4100, 7900)], walls: WALLS, openings, doorPoints: [], landings: [], stairs: [], ramps: [], slabs: [], guards: [], levels: [{ id: 1, elevation: 0 }], ...more,
});
const kinds = (input: DesignInput, limits = {}) => runDesignChecks(input, limits).findings.map(({ kind, vars }) => [kind, vars.name].filter(Boolean).join(' '));

test('rooms without a way in, bedrooms without a window, a house without a door', () => {
  const [front, between, lit] = [opening('south', 'door', 500), opening('middle', 'door', 1000), opening('south', 'window', 5500)];
  expect(kinds(house([front, between, lit]))).toEqual([]);
  expect(kinds(house([front, lit]))).toEqual(['nodoor Bedroom']);
  // A window in the middle wall only looks into the living room, so the bedroom still counts as
  // having none. It begins at 2000, clear of the door that ends at 1900.
  expect(kinds(house([front, between, opening('middle', 'window', 2000, { width: 500 })]))).toEqual(['bedwindow Bedroom']);
  expect(kinds(house([between, lit]))).toEqual(['nodoorin House']);
  // nothing was opened yet: only the house itself counts
  expect(kinds(house([]))).toEqual(['nodoorin House', 'bedwindow Bedroom']);
  // 1.9 m² is under the smallest room of 2 m², so the store is not asked for a door.
  expect(kinds(house([front, lit], { rooms: [room('Living', 100, 3900), room('Store', 4100, 7900, { area: 1.9e6 })] }))).toEqual([]);
});

// A gap is a way in with its sill at most 50 mm above the floor and a height of at least 1800 mm.
// One millimetre beyond either bound and it no longer counts.
test.each([
  ['a passage', opening('middle', 'gap', 1000, { sillAbs: 50, height: 1800 }), true],
  ['a hatch', opening('middle', 'gap', 1000, { sillAbs: 51 }), false],
  ['a low passage', opening('middle', 'gap', 1000, { height: 1799 }), false],
  ['a window', opening('middle', 'window', 1000), false],
])('%s is a way in: %s', (_, one, is) => expect(roomHasWayIn(room('Bedroom', 4100, 7900), house([one]))).toBe(is));

test('along walls', () => {
  const half = { a: [0, 0] as Point, b: [2000, 0] as Point, bulge: 1 };
  expect(wallPoint({ ...half, bulge: 0 }, 500)).toEqual([500, 0]);
  // A bulge of 1 makes a half circle of radius 1000 over the chord of 2000. Half its length, about
  // 1571 mm, leads to its furthest point, on the right when going from a to b.
  expect(wallPoint(half, (Math.PI * 1000) / 2).map(Math.round)).toEqual([1000, -1000]);
  expect([cornerAt(WALLS[0], WALLS, 'a'), cornerAt(wall('free', [0, 9000], [3000, 9000]), WALLS, 'a')]).toEqual([100, 0]);
  // the faces of a bay's front and its slanted side meet 100 · tan 22.5° inside the corner of their lines
  const bay = [wall('front', [0, 0], [1200, 0]), wall('side', [0, 0], [-900, 900])];
  expect([cornerAt(bay[0], bay, 'a'), cornerAt(bay[1], bay, 'a')].map(Math.round)).toEqual([41, 41]);
  expect(outsideWalls(house([])).map(({ guid }) => guid)).toEqual(['south', 'east', 'north', 'west']);
});

test('openings against the limits', () => {
  const near = opening('south', 'door', 120);
  expect(kinds(house([near, opening('middle', 'door', 1000, { width: 600, height: 1900 }), opening('south', 'window', 5500)]))).toEqual(['corner door', 'doornarrow door', 'doorlow door']);
  // The corner covers the first 100 mm of the wall, so a door at 50 begins inside it. The first
  // window runs from 5500 to 6400 and thus past the start of the second at 6200.
  expect(kinds(house([opening('south', 'door', 50), opening('middle', 'door', 1000), opening('south', 'window', 5500), opening('south', 'window', 6200)]))).toEqual(['incorner door', 'overlap window']);
  const upstairs = { levels: [{ id: 0, elevation: 0 }, { id: 1, elevation: 3000 }] };
  expect(kinds(house([opening('south', 'door', 500), opening('middle', 'door', 1000), opening('south', 'window', 5500, { sillAbs: 300 })], upstairs))).toEqual(['silllow window']);
});

test('headroom counts the lowest floor over a stair, not its own landing', () => {
  const slab = (guid: string, z0: number) => ({ guid, name: '', storey: 1, poly: [[0, 0], [1000, 0], [1000, 1000], [0, 1000]] as Point[], holes: [], z0, z1: z0 + 200, edge: false });
  const flight = { walk: [{ p: [500, 500] as Point, z: 1000 }, { p: [1500, 500] as Point, z: 1200 }], parts: new Set(['own']) };
  // 'own' is a part of the stair and 'at' lies only 1 mm over the step at 1000, so neither counts.
  // Of the other two, 'low' leaves 1900 mm and 'high' 2200.
  expect(headroomOf(flight, [slab('own', 1500), slab('high', 3200), slab('low', 2900), slab('at', 1001)])?.slab.guid).toBe('low');
  expect(headroomOf(flight, [])).toBeNull();
});

test('a wall across a stair', () => {
  // The steps follow y = 2000 and cross the middle wall at x = 4000, between a step at 1140 and
  // one at 1330 mm height. A door from 1000 to 1900 misses that line, one from 1600 to 2500 holds
  // it.
  const up = { guid: 'stair', name: 'Stair', storey: 1, ends: [], width: 900, parts: new Set<string>(), walk: Array.from({ length: 14 }, (_, i) => ({ p: [2500 + i * 270, 2000] as Point, z: 190 * (i + 1) })) };
  const [front, between, lit] = [opening('south', 'door', 500), opening('middle', 'door', 1000), opening('south', 'window', 5500)];
  expect(kinds(house([front, between, lit], { stairs: [up] }))).toEqual(['blocked Stair']);
  expect(kinds(house([front, opening('middle', 'door', 1600), lit], { stairs: [up] }))).toEqual([]);
  // one that ends under the steps carries them
  expect(kinds(house([front, between, lit], { stairs: [up], walls: WALLS.map((one) => (one.guid === 'middle' ? { ...one, z1: 1100 } : one)) }))).toEqual([]);
});

test('what a provider says a finding rests on', () => {
  expect([{ kind: 'clause', doc: 'Code', clause: '4.2' }, { kind: 'method', doc: 'Code' }, { kind: 'odd', text: 'x' }, null].map((each) => cleanBasis(each)?.text)).toEqual(['Code, 4.2', undefined, undefined, undefined]);
});

test('findings become problems once each', () => {
  const one: ShownFinding = { id: 'rooms.nodoor:1', level: 'act', title: 'No way in', why: 'Why.', figures: ['Area: 4'], guids: ['a', 'a', ''], basis: null };
  // The repeated finding and the ok one drop out. The code keeps the start of the id, here up to
  // the dot and at most 40 characters; doubled and empty guids go, and 60 are cut to 50.
  const list = designProblems([one, one, { ...one, id: 'x', level: 'ok' }, { ...one, id: 'y'.repeat(45), guids: Array.from({ length: 60 }, (_, n) => `g${n}`) }], { t: (key) => key, label: () => '' });
  expect(list.map(({ code, text, about }) => [code, text, about?.length])).toEqual([
    ['design.rooms', 'dc.level.act: No way in. Why. Area: 4. dc.basis.none.', 1],
    [`design.${'y'.repeat(40)}`, 'dc.level.act: No way in. Why. Area: 4. dc.basis.none.', 50],
  ]);
});

test('the sample house is fine, until a room loses its door', async () => {
  const ifc = await IfcModel.create(IfcEngine);
  const model = await ifc.load(new Uint8Array(readFileSync(new URL('../../app/sample/sample-house.ifc', import.meta.url))));
  const editor = new IfcEditor(IfcEngine, { api: ifc.api, modelID: ifc.mid });
  const entry = { mi: 0, name: '', size: 0, tag: '', ifc, model, editor } satisfies ModelEntry;
  const found = () => runDesignChecks(readDesignInput(entry, { room: 'Room', floor: 'Floor', stair: 'Stair', ramp: 'Ramp' }), {});
  const before = found();
  // More than five rooms must be counted, or the empty list could come from a house that was not
  // read.
  expect([before.findings, before.counted.rooms > 5]).toEqual([[], true]);
  const doors = [...model.classOf].filter(([, cls]) => /^IfcDoor/.test(cls)).map(([id]) => id);
  editor.removeElements(doors);
  expect(found().findings.map(({ kind }) => kind)).toContain('nodoorin');
  expect(found().findings.filter(({ kind }) => kind === 'nodoor').length).toBeGreaterThan(3);

  const [level] = readRooms(writerOf(entry));
  // A column 50 mm deep and 900 mm high falls under both limits, 80 across and 1500 high. The undo
  // after it takes away the column alone; the doors stay removed.
  editor.modelChange(placeColumns({ storey: writerOf(entry).guidOf(level.storey!)!, points: [[2000, 2000]], width: 400, depth: 50, height: 900 }), { label: 'x' });
  expect(found().findings.filter(({ group }) => group === 'columns').map(({ kind, figures }) => [kind, figures[0].value])).toEqual([['thin', 50], ['short', 900]]);
  editor.undo();

  // linings are no outer walls
  const outer = () => found().findings.find(({ kind }) => kind === 'nodoorin')?.figures[0].value;
  // The figure reported for the missing outer door is noted before the lining is added. The number
  // of walls must then grow, which proves that the lining is read as a wall, while the figure must
  // stay.
  const [count, w] = [outer(), writerOf(entry)];
  const { guid, seed, storey } = readRooms(w)[0];
  const walls = readWalls(w).length;
  editor.modelChange(addFinishWalls({ storey: w.guidOf(storey!)!, room: guid, seed }), { label: 'x' });
  expect([readWalls(w).length > walls, outer()]).toEqual([true, count]);
  editor.undo();
  // The undo before took the lining away; this one brings the doors back.
  editor.undo();
  expect(found().findings).toEqual([]);
});
