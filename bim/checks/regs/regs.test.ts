/*
 * Checks the way from measured figures to verdicts, the distances to the exits, the fitting of
 * stairs, the project's stored choice and the search. The verdicts, distances and search run on
 * plain objects made by hand, while fitting and storing work on a sample building that is edited
 * and undone. One small pack serves all tests but that of the distances. The test of the stored
 * choice also adds it to the shared packs store, which the panel uses too.
 */
import { expect, test } from 'vitest';
import { cleanPack, packStore } from '../../../engines/regulations';
import type { Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { readLevels } from '../../model/levels';
import { changeStair, placeStair, readStairs } from '../../stairs/stairs';
import { drawWalls } from '../../walls/wall-ops';
import type { DesignInput, DesignOpening, DesignRoom, DesignWall } from '../design/design-checks';
import { allRows, type Facts } from './measuring';
import { keepPack } from './pack-search';
import { drawingOp, packs, readDrawing } from './regulations-store';
import { planFit } from './stair-fit';
import { travelDistances } from './travel';

/**
 * The tread rule asks for a count, while treads are measured in mm. It is there to show that a
 * rule in another unit is passed over.
 */
const pack = { id: 'town', name: 'Town code', version: 2, jurisdiction: { country: 'XX', name: 'Town' }, rules: {
  'stair.riser.max': { label: 'Riser', op: '<=', unit: 'mm', value: 150, clause: 'S 1' },
  'door.width.min': { label: 'Door', op: '>=', unit: 'mm', value: 800 },
  'stair.tread.min': { label: 'Tread in steps', op: '>=', unit: 'count', value: 3 },
} };

test('each thing is held against the rules that are about it', () => {
  const store = packStore({ bundled: [pack], fallback: 'town' });
  const facts: Facts = { levels: new Map([[1, 'Ground']]), things: [
    { kind: 'stair', guid: 's', name: 'Stair', storey: 1, figures: { 'stair.riser.max': 175, 'stair.tread.min': 270 } },
    { kind: 'stair', guid: 't', name: 'Stair', storey: null, figures: { 'stair.riser.max': null } },
    { kind: 'door', guid: 'd', name: 'Door', storey: 1, figures: { 'door.width.min': 800 } },
  ] };
  // The first stair has a tread of 270 but gets no row for it, because of the unit. The second
  // keeps its row with null, and the door of exactly 800 meets a minimum of 800. The order is by
  // rule first, then by thing.
  expect(allRows(facts, store.profiles()[0]).map(({ where, rule, ok }) => [where, rule.id, ok])).toEqual([['Stair Ground', 'stair.riser.max', false], ['Stair', 'stair.riser.max', null], ['Door Ground', 'door.width.min', true]]);
});

test('the way out leads from door to door', () => {
  const wall = (guid: string, a: Point, b: Point): DesignWall => ({ guid, storey: 1, a, b, bulge: 0, len: Math.hypot(b[0] - a[0], b[1] - a[1]), t: 200, external: false, building: 9, buildingName: '', shaped: false, z0: 0, z1: 2800 });
  // The rooms end 100 mm short of the wall axes, half the thickness of 200.
  const room = (name: string, x0: number, x1: number): DesignRoom => ({ guid: name, name, labels: [], storey: 1, poly: [[x0, 100], [x1, 100], [x1, 2900], [x0, 2900]], holes: [], area: 1e7, walls: [], separated: false });
  // The offset runs to the near edge of the door, so its middle lies at 1000 + 500 = 1500 along
  // the wall.
  const door = (guid: string, offset: number): DesignOpening => ({ guid: `${guid}${offset}`, name: '', wall: guid, kind: 'door', offset, width: 1000, height: 2100, sillAbs: 0 });
  const input: DesignInput = {
    rooms: [room('Hall', 100, 3900), room('Bed', 4100, 7900), room('Closed', 8100, 9900)],
    walls: [wall('south', [0, 0], [10_000, 0]), wall('middle', [4000, 0], [4000, 3000]), wall('east', [8000, 0], [8000, 3000])],
    openings: [door('south', 1000), door('middle', 1000)], doorPoints: [], landings: [], stairs: [], ramps: [], slabs: [], guards: [], levels: [],
  };
  // Null passes through unrounded, so a room without a way out can be told from one at distance 0.
  const [hall, bed, closed] = travelDistances(input).map(({ direct, route }) => [direct, route].map((each) => each && Math.round(each)));
  expect(hall[0]).toBeLessThan(hall[1]!); // the nearest door leads into the bedroom
  const across = Math.hypot(4000 - 1500, 1500); // from the door between the rooms to the one outside
  // The far corner of the bedroom at (7900, 2900) is 3900 and 1400 from the middle of its door at
  // (4000, 1500), about 4144 mm. The way out adds about 2915 mm through the hall, 7059 in all.
  expect(bed).toEqual([Math.round(Math.hypot(3900, 1400)), Math.round(Math.hypot(3900, 1400) + across)]);
  // No door stands in the walls of this room, so neither distance exists.
  expect(closed).toEqual([null, null]);
});

test('a stair is fitted to the rules unless a wall stands in its way', async () => {
  const house = await openBuilding([0, 2800]);
  const ground = readLevels(house.w())[0].guid;
  house.editor.modelChange(placeStair({ storey: ground, start: [0, 0], angle: 0, railings: 'none', well: false }), {});
  const [stair] = readStairs(house.w());
  const profile = packStore({ bundled: [pack], fallback: 'town' }).profiles();
  // 16 risers of 175 mm become 19, and the flight 18 treads of 270 mm long
  const wall = drawWalls({ storey: ground, segs: [{ a: [4600, -2000], b: [4600, 2000] }], typeKey: 'generic-100' });
  // Before fitting, 15 treads of 270 end at 4050, short of the wall at 4600. The fitted flight
  // needs 18 × 270 = 4860 and would run into it.
  house.editor.modelChange(wall, {});
  expect(planFit(house.w(), stair.guid, profile)).toEqual({ reason: 'walls' });
  // Takes back only the wall, the last change, and leaves the stair standing.
  house.editor.undo();
  const fit = planFit(house.w(), stair.guid, profile);
  expect(fit).toEqual({ changes: { riserMax: 150 } });
  if ('changes' in fit) house.editor.modelChange(changeStair(stair.guid, fit.changes), {});
  // Planning again after the change finds nothing left to do, and a guid that belongs to no stair
  // is refused.
  expect([planFit(house.w(), stair.guid, profile), planFit(house.w(), 'nobody', profile)]).toEqual([{ reason: 'same' }, { reason: 'foreign' }]);
});

test("a project's own choice stays in its file, and what a newer version wrote stays as it is", async () => {
  const house = await openBuilding([0, 2800]);
  // The pack must be in the store first, because the version 2 expected below isn't in the choice
  // handed to drawingOp() but comes from the pack.
  packs.addOwnPack(pack);
  house.editor.modelChange(drawingOp({ packs: ['town'], rulesOff: ['town:door.width.min'], mode: null }), {});
  expect(readDrawing(house.w())).toMatchObject({ packs: ['town'], rulesOff: ['town:door.width.min'], versions: { town: 2 } });
  house.editor.undo();
  expect(readDrawing(house.w())).toBeNull();
  // Puts in a record that calls itself version 2. After that even null, which would only clear the
  // choice, has to throw.
  house.w().run((w) => void w.upsertPset(w.index.ofType('IFCPROJECT')[0], 'Orvane_Regulations', [['Record', 'IFCTEXT', '{"format":"wj-regs-drawing","version":2}']]));
  expect(() => house.editor.modelChange(drawingOp(null), {})).toThrow();
});

test('the search shows packs by what they and their rules say', () => {
  const listed = { ...cleanPack(pack).pack!, from: 'own' as const };
  // Boils the answer down to the number of rules shown and whether the pack opens, or null when it
  // is hidden.
  const found = (words: string, trade = '') => {
    const shown = keepPack(listed, { words, trade });
    return shown && [shown.rules.length, shown.open];
  };
  // "town" is found in the pack's own text, so all 3 rules stay and the pack remains closed. For
  // "town riser" the pack supplies one word and a rule the other, which leaves 1 rule and opens
  // it. In "s 1" both words must be met, and only the riser rule has the 1 in its clause.
  expect([found(''), found('town'), found('s 1'), found('town riser'), found('bridge'), found('', 'egress'), found('', 'energy')]).toEqual([[3, false], [3, false], [1, true], [1, true], null, [1, true], null]);
});
