/*
 * Runs the tools of `placingTools` on sample sites and checks both what they answer and what then
 * stands in the model. Each test makes a new site, so levels, walls and undo steps do not leak
 * from one test to another. Inside a test the calls build on each other: a roof or a room needs
 * the walls drawn before it. A call that a tool turns down gives an answer with `refused`, and its
 * text is checked. The last test draws a whole level again from the list that the tools give of
 * it.
 */
import { expect, test } from 'vitest';
import { readColumns } from '../../structure/columns';
import { readFootings, readPiles } from '../../structure/footings';
import { placingTools } from './placing-tools';
import { toolSite, type Answer } from './sample-tools';

/**
 * Its `call` also reaches `walls_add`, `grid_add` and `floor_add`, which `placingTools` does not
 * define but the tests need for their surroundings.
 */
const site = () => toolSite(placingTools);
/**
 * An IFC GlobalId is 22 characters long. New elements get new ones, so only the length can be
 * compared.
 */
const guid = expect.stringMatching(/^.{22}$/);
const house = { points: [[0, 0], [8000, 0], [8000, 6000], [0, 6000]], closed: true };

test('columns, beams and foundations are placed by points, as high as their storey', async () => {
  const { call, steps, w } = await site();
  expect(await call('columns_add', { points: [[0, 0], [6000, 0]], shape: 'steel', section: 'heb200' })).toMatchObject({ level: 'Level 0', columns: [guid, guid] });
  // Level 1 has no level above it, and a height of 0 counts as not given, so these columns take
  // their height from their own level. Depth is left out to show that it follows the width.
  expect(await call('columns_add', { level: 'Level 1', points: [[0, 0], [1, 1], [9, 9]], width: 250, height: 0 })).toMatchObject({ columns: [guid, guid, guid] });
  const columns = readColumns(w());
  // The section was asked for as `heb200` but is stored as the table spells it. The first two
  // columns reach from Level 0 to the next level, 3000 mm up.
  expect(columns.map(({ section, material, h }) => [section, material, h]).slice(0, 3)).toEqual([['HEB200', 'steel', 3000], ['HEB200', 'steel', 3000], ['', 'concrete', expect.any(Number)]]);
  expect(columns[2]).toMatchObject({ width: 250, depth: 250 });
  expect((await call('columns_add', { points: [[0, 0]], shape: 'steel' })).refused).toContain('(none given)');

  expect(await call('beams_add', { segments: [{ a: [0, 0], b: [6000, 0] }] })).toMatchObject({ beams: [guid] });
  // One segment of 99 mm refuses the whole call, so the good one beside it is not drawn either and
  // no step is recorded.
  expect((await call('beams_add', { segments: [{ a: [0, 0], b: [6000, 0] }, { a: [0, 0], b: [99, 0] }] })).refused).toContain('at least 100 mm long');
  expect(await call('footings_add', { points: [[0, 0]], kind: 'pilecap', pile_diameter: 600, top: -500, columns_onto: true })).toMatchObject({ footings: [guid] });
  // Spacing is three pile diameters where that is more than the usual: 3 · 600 = 1800.
  expect(readFootings(w())[0]).toMatchObject({ pileSpacing: 1800, piles: 4, top: -500 });
  // The first column stands over the cap, so `columns_onto` brings its foot down to the cap's top.
  expect(readColumns(w())[0].baseOffset).toBe(-500);
  expect(await call('piles_add', { points: [[9000, 0]] })).toMatchObject({ piles: [guid] });
  // Four piles under the cap and the single one.
  expect(readPiles(w())).toHaveLength(5);
  // Refused calls leave no step, and a cap and its piles share one.
  expect(steps()).toEqual(['add 2 columns', 'add 3 columns', 'add 1 beam', 'add 1 pile cap', 'add 1 pile']);
});

test('walls curve through a point, and grid lines lie where they are wanted', async () => {
  const { call } = await site();
  // Walls are counted from 0, so this bends the second. Its ends are 4000 apart and the point lies
  // 2000 out from their middle, which gives a radius of 2000 and a length of π · 2000.
  await call('walls_add', { points: [[0, 0], [4000, 0], [4000, 4000]], curves: [{ wall: 1, through: [6000, 2000] }], exterior: 'left' });
  expect((await call('walls_list')).walls).toMatchObject([{ exterior: 'left' }, { a: [4000, 0], b: [4000, 4000], curved: true, through: [6000, 2000], length: 6283.2 }]); // half a circle
  expect(await call('grid_add', { lines: [{ tag: 'X', a: [0, 0], b: [3000, 3000] }] })).toMatchObject({ lines: ['X'] });
});

test('a roof needs closed walls, and gables two ends', async () => {
  const { call } = await site();
  expect((await call('roof_add', {})).refused).toContain('There are no closed walls on Level 0');
  await call('walls_add', house);
  expect((await call('roof_add', { at: [20_000, 0] })).refused).toContain('The point [20000,0] is not inside');
  expect(await call('roof_add', { style: 'gable-short', pitch: 35 })).toMatchObject({ level: 'Level 0', roof: guid });
  expect(await call('roof_plane_add', { points: [[0, -3000], [4000, -3000], [4000, -1000], [0, -1000]], pitch: 10 })).toMatchObject({ roofPlane: guid });

  // An L with six corners: it has no two short or long ends for gables, but a shed roof fits.
  await call('walls_add', { level: 'Level 1', points: [[0, 0], [9000, 0], [9000, 4000], [4000, 4000], [4000, 9000], [0, 9000]], closed: true });
  expect((await call('roof_add', { level: 'Level 1', style: 'gable-long' })).refused).toContain('Gable styles');
  expect(await call('roof_add', { level: 'Level 1', style: 'shed', pitch: 15 })).toMatchObject({ roof: guid });
});

test('stairs and ramps climb to the next level, or as high as asked', async () => {
  const { call } = await site();
  expect(await call('stair_add', { start: [0, 0], kind: 'u', width: 1100 })).toMatchObject({ stair: guid, kind: 'u', width: 1100 });
  // Run is rise times slope: 300 · 10 = 3000.
  expect(await call('ramp_add', { start: [9000, 0], rise: 300, slope: 10 })).toMatchObject({ ramp: guid, rise: 300, run: 3000, steep: true });
  expect(await call('ramp_add', { start: [9000, 5000] })).toMatchObject({ rise: 3000 });
  expect((await call('ramp_add', { level: 'Level 1', start: [0, 0] })).refused).toContain('There is no level above Level 1');
  expect(await call('railing_add', { points: [[0, 9000], [4000, 9000]], height: 1100 })).toMatchObject({ railing: guid });
});

test('a portal frame building is laid out anew with other numbers', async () => {
  const { call } = await site();
  const { portal, ridge_height: ridge, pieces } = await call('portal_add', { span: 20_000, eave: 5000, slope: 10, bays: 3 });
  expect([portal, ridge]).toEqual([guid, 6763.3]); // 5000 + 10 000 · tan 10°
  // The GlobalId and the ridge stay, because span, eave and slope are kept from the first call;
  // only the extra bay adds pieces.
  expect(await call('portal_change', { portal, bays: 4 })).toMatchObject({ portal, ridge_height: 6763.3, pieces: expect.toSatisfy((n: number) => n > (pieces as number)) });
  expect((await call('portal_change', { portal: 'x', bays: 4 })).refused).toBe('No portal frame building has the GlobalId x.');
  expect((await call('portal_change', { portal })).refused).toContain('Say what changes');
});

test('equipment tells its ports, and rooms take names', async () => {
  const { call } = await site();
  expect(await call('equipment_add', { kind: 'split-wall', at: [1000, 1000], z: 2200, values: { capacity: 5 } })).toMatchObject({ equipment: guid, kind: 'split-wall', ports: ['ref-liquid', 'ref-gas', 'drain'] });
  expect((await call('equipment_add', { kind: 'rocket', at: [0, 0] })).refused).toContain('Kinds: ');
  await call('walls_add', house);
  const { rooms, total } = await call('rooms_list', { level: 'Level 0' });
  // The wall lines enclose 48 m², the room itself less. With 0 digits `closeTo` accepts a
  // difference below half a square metre.
  expect([total, rooms]).toEqual([1, [{ guid, level: 'Level 0', number: '1', name: null, area_m2: expect.closeTo(45.2, 0) }]]);
  const [room] = rooms as Answer[];
  expect(await call('room_change', { guid: room.guid, name: 'Hall' })).toMatchObject({ number: '1', name: 'Hall' });
  expect((await call('room_change', { guid: room.guid })).refused).toContain('name and / or number');
});

test('what stands on a level comes with the calls that draw it again', async () => {
  const { call } = await site();
  await call('walls_add', house);
  await call('columns_add', { points: [[1000, 1000], [3000, 1000]], shape: 'round', width: 300, angle: 15 });
  await call('columns_add', { points: [[5000, 1000]], shape: 'steel', section: 'HEB200', height: 2500, base_offset: -100 });
  await call('beams_add', { segments: [{ a: [0, 3000], b: [8000, 3000] }], section: 'IPE300', top_offset: -200 });
  await call('footings_add', { points: [[1000, 1000]], kind: 'pilecap', piles: 2, top: -500 });
  await call('piles_add', { points: [[20_000, 0]], kind: 'driven' });
  await call('floor_add', { points: [[0, 0], [8000, 0], [8000, 6000], [0, 6000]], thickness: 180, offset: -20 });
  await call('stair_add', { start: [1500, 2000], kind: 'u', turn: 'right', width: 1000 });
  await call('ramp_add', { start: [12_000, 0], angle: 90, rise: 300 });
  await call('railing_add', { points: [[0, 9000], [4000, 9000]], kind: 'handrail' });
  await call('roof_plane_add', { points: [[0, -3000], [4000, -3000], [4000, -1000], [0, -1000]], pitch: 10 });
  await call('roof_add', { style: 'gable-short', pitch: 35, overhang: 0, fascia: false });
  await call('equipment_add', { kind: 'ahu', at: [6000, 4000], rotation: 90, tag: 'A1' });

  const { elements, total } = (await call('placed_list')) as unknown as { elements: { tool: string; class: string; args: Answer }[]; total: number };
  // Two round columns, one of steel and ten other elements make 13, drawn by 11 tools. The house
  // walls are not in the list.
  expect([total, new Set(elements.map(({ tool }) => tool)).size]).toEqual([13, 11]);
  // Two columns came from one call, but each is told with its own point. Depth is filled in from
  // the width.
  expect(elements[0]).toEqual({ guid, class: 'IFCCOLUMN', tool: 'columns_add', args: { points: [[1000, 1000]], shape: 'round', width: 300, depth: 300, material: 'concrete', angle: 15 } });
  expect((await call('placed_list', { offset: 12 })).elements).toHaveLength(1);

  const again = await site();
  // The list leaves walls out, and `roof_add` is refused without them, so they come first.
  await again.call('walls_add', house);
  for (const { tool, args } of elements) expect(await again.call(tool, args)).not.toHaveProperty('refused');
  const drawn = (await again.call('placed_list')) as unknown as { elements: { tool: string; args: Answer }[] };
  // GlobalIds differ between the two sites, so only tools and arguments are compared, in order.
  expect(drawn.elements.map(({ tool, args }) => [tool, args])).toEqual(elements.map(({ tool, args }) => [tool, args]));
});
