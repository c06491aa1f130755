/// What assistants build stands in the plan as if it were drawn there, each call as one step.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// Calls the tools inside the page and compares each answer with what the plan and the list of
// changes hold. One house grows through the whole test, so later numbers depend on earlier calls:
// rooms on the walls, costs on the single door, solar modules on the roof. Near the end everything
// is undone in one call, and the last part starts from an empty plan with the right to suggest
// only.
test('an assistant builds a house by the tools alone, and takes it back', async () => {
  const { page, look, press, click } = await site();
  // The tool and its arguments travel into the page as one tuple, since evaluate passes a single
  // argument. The answer is cut down to plain data, with a refusal as a flag and not as an
  // exception.
  const call = <T = Record<string, unknown>>(name: string, args: Record<string, unknown> = {}) =>
    page.evaluate(async ([tool, given]) => {
      const { structuredContent: data, isError = false, content } = await halvynApp.host.control!.call!(tool, given as Record<string, unknown>);
      return { data: data as T, refused: isError, text: String(content[0].text) };
    }, [name, args] as const);
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label }) => label));
  // Counts the walls in the data of the plan, so a change that was recorded as a step but never
  // reached the plan would be noticed.
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.walls.length);
  await page.waitForFunction(() => halvynApp.host.control?.call);
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true, groups: ['read', 'edit'] }));
  await expect.poll(async () => (await call('model_describe')).refused).toBe(false);

  const house = { points: [[0, 0], [8000, 0], [8000, 6000], [0, 6000]], closed: true };
  // a preview leaves nothing, and what the person could redo
  await page.evaluate(() => void halvynApp.edit((editor) => editor.setAttribute(halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCBUILDING')[0], 'Name', 'Mill')));
  await expect.poll(steps).toEqual(['Name']);
  await press('Control+z');
  expect((await call('walls_add', { ...house, preview: true })).data).toMatchObject({ applied: false, summary: 'add 4 walls', level: 'Ground floor' });
  expect(await steps()).toEqual([]);
  // A preview that made its change and then undid it could leave a trace among the steps or among
  // the undone ones. Both lists are checked, and redo must still bring the name back.
  expect(await page.evaluate(() => halvynApp.ST.editor!.undone.map(({ label }) => label))).toEqual(['Name']);
  await press('Control+y');
  expect(await steps()).toEqual(['Name']);
  // Takes the name back once more, so that the list of steps is empty when the walls are added.
  await press('Control+z');

  const { data: made } = await call<{ walls: string[] }>('walls_add', house);
  expect(made).toMatchObject({ level: 'Ground floor', undo: 'Assistant: add 4 walls' });
  expect([await walls(), await steps()]).toEqual([4, ['Assistant: add 4 walls']]);
  const [south] = made.walls;
  // A GlobalId in IFC is always 22 characters long.
  expect((await call('opening_add', { wall: south, kind: 'door', offset: 1000, sill: 500 })).data.door).toMatch(/^.{22}$/);
  const { data: window } = await call('opening_add', { wall: south, kind: 'window', offset: 4000, width: 1500 });
  expect((await call('opening_add', { wall: south, kind: 'door', offset: 100, type: 'win-fixed' })).text).toContain('win-fixed is a window type, not a door.');
  expect((await call('opening_change', { guid: window.window, offset: 5000 })).data).toMatchObject({ kind: 'window', offset: 5000, width: 1500 });
  expect((await call('walls_change', { guid: south })).text).toContain('Say what changes');
  expect((await call('floor_add', { points: house.points })).data.floor).toMatch(/^.{22}$/);
  expect((await call('grid_add', { u: { count: 3, spacing: 4000 }, v: { count: 0 } })).data.lines).toEqual(['1', '2', '3']);
  expect((await call('walls_add', { level: 'Attic', ...house })).text).toContain('No level "Attic". Levels: Ground floor, Upper floor.');

  const { data: listed } = await call<{ walls: { guid: string }[] }>('walls_list');
  // The first wall runs between the first two points of the outline. The window is found at 5000,
  // where the change moved it, which shows that the refused calls in between left the wall alone.
  expect(listed.walls.find(({ guid }) => guid === south)).toMatchObject({ a: [0, 0], b: [8000, 0], height: 2800, openings: [{ kind: 'door', offset: 1000, height: 2100 }, { kind: 'window', offset: 5000 }] });
  const { data: model } = await call<{ levels: { rooms: object[] }[] }>('model_describe');
  // The outline measures 8000 by 6000, and the room loses 100 mm on each side to the walls: 7.8 m
  // × 5.8 m = 45.24 m².
  expect(model.levels[0].rooms).toMatchObject([{ index: 0, area_m2: expect.closeTo(45.24, 0) }]);
  const { data: furnished } = await call<{ placed: object[] }>('room_furnish', { room: 0, kind: 'living' });
  expect(furnished.placed.length).toBeGreaterThan(1);
  expect((await call('elements_find', { class: 'IfcDoor', storey: 'ground floor' })).data).toMatchObject({ total: 1, elements: [{ class: 'IfcDoor' }] });
  await look('assistant-house');
  expect(await page.evaluate(([guid]) => {
    const key = halvynKeys!('Ground floor')!;
    const wall = halvynApp.ST.modelUi!.kit.kb + halvynApp.ST.modelUi!.kit.writer().productByGuid(guid)!;
    halvynApp.select([wall]);
    const { vis, selection } = halvynApp.ST.viewer;
    // The entries are worked out from left to right, so the visibility and the selection are read
    // after the wall was hidden. The unknown id is passed over and not counted, hence 1 for two
    // ids, and hiding the wall also empties the selection.
    const hidden = [halvynSetVisible!([guid, 'unknown'], false), vis.isHidden(wall), selection.size];
    return [halvynApp.nameOf(key), ...hidden, halvynSetVisible!([guid], true), vis.isHidden(wall)];
  }, made.walls)).toEqual(['Ground floor', 1, true, 0, 1, false]);

  // what was placed is listed, in schedules that the project keeps
  expect((await call('columns_add', { points: [[2000, 2000], [6000, 2000]] })).data.columns).toHaveLength(2);
  const { data: listing } = await call<{ schedules: { key: string; rows: number }[] }>('schedule_list');
  // The equipment schedule must have as many rows as the furnishing call said it placed, so the
  // number isn't fixed here.
  expect(listing.schedules.map(({ key, rows }) => [key, rows])).toEqual(expect.arrayContaining([['doors', 1], ['rooms', 1], ['equipment', furnished.placed.length]]));
  const saved = await call('schedule_setup_save', { source: 'Doors', name: 'Doors by level', columns: ['Width', 'Fire rating', 'Type'], group_by: 'storey', totals: 'grand' });
  expect(saved.data).toMatchObject({ id: 'doors-by-level', head: ['Width', 'Fire rating', 'Type'], kinds: ['group', 'row'], rows: [['Ground floor', '', ''], ['900 mm', '', 'Single door L']] });
  const arranged = await call('schedule_arrange', { id: 'doors by level', group_by: 'none', columns: ['Type', 'Opening'], formulas: [{ heading: 'Opening', formula: '[Width] * [Height]' }] });
  // The door is 900 mm wide and 2100 mm high: 0.9 × 2.1 = 1.89 m². The schedule is found by its
  // name here, where the call before returned an id with hyphens.
  expect(arranged.data).toMatchObject({ rows: [['Single door L', '1.89 m²']], undo: 'Assistant: arrange the schedule Doors by level' });
  expect((await call('schedule_read', { source: 'walls', group_by: 'colour' })).text).toContain('Group by one of: type, thickness');
  expect((await call('schedule_read', { source: 'rooms', columns: ['Name', 'Area'], totals: 'grand' })).data).toMatchObject({ head: ['Name', 'Area'], total: ['Total', '45.24 m²'] });
  // The first stretch is the inside of the south wall, 8000 less 100 at each end, with the door
  // and the window in it. The empty objects only ask that three more stretches exist.
  expect((await call('finishes_get')).data.rooms).toMatchObject([{ number: '1', height: 2800, stretches: [{ length: 7800, openings: 2 }, {}, {}, {}] }]);
  expect((await call('schedule_setup_remove', { id: 'doors-by-level' })).data).toMatchObject({ left: 0 });

  // a second storey, reached by a stair, with its rooms named
  const { data: above } = await call<{ walls: string[] }>('walls_add', { level: 'Upper floor', ...house });
  expect((await call('opening_add', { wall: above.walls[0], kind: 'window', offset: 3000 })).refused).toBe(false);
  expect((await call('floor_add', { level: 'Upper floor', points: house.points })).refused).toBe(false);
  expect((await call('stair_add', { start: [1000, 1500], width: 1000 })).data).toMatchObject({ stair: expect.any(String), kind: 'straight' });
  const { data: rooms } = await call<{ rooms: { guid: string; level: string }[] }>('rooms_list');
  expect(rooms.rooms.map(({ level }) => level)).toEqual(['Ground floor', 'Upper floor']);
  expect((await call('room_change', { guid: rooms.rooms[1].guid, name: 'Studio' })).data).toMatchObject({ number: '2', name: 'Studio' });

  // what it costs and causes
  await call('prices_set', { rows: [{ id: 'door', match: ['door'], unit: 'item', mat: 400, lab: 100 }], currency: 'EUR' });
  // The only price row matches doors, and there is one door: 400 for material and 100 for labour
  // make 500.
  expect((await call('cost_calc')).data).toMatchObject({ currency: 'EUR', total: 500, lines: [{ quantity: 1, cost: 500 }] });
  // The floor area is that of the two equal rooms, 2 × 45.24 = 90.48 m².
  expect((await call('carbon_calc')).data).toMatchObject({ totalKgCO2e: expect.toSatisfy((kg: number) => kg > 1000), floorAreaM2: expect.closeTo(90.5, 0) });

  // sunlight on the roof
  expect((await call('roof_add', { level: 'Upper floor', style: 'gable-short', pitch: 35 })).refused).toBe(false);
  const place = { site: { lat: 48 } };
  // The faces may be absent from the first answers after the roof is added, so the length is read
  // with care and asked again until both sides of the gable are there.
  await expect.poll(async () => ((await call('pv_arrays_check', place)).data.faces as object[])?.length).toBe(2);
  const { data: roofs } = await call<{ faces: { id: string; azimuthDeg: number }[] }>('pv_arrays_check', place);
  // An azimuth of 180 degrees picks the side that faces south. The tilt is the pitch that the roof
  // was given, and 14 modules at 6.02 kWp come to 0.43 kWp each.
  expect((await call('pv_array_add', { face: roofs.faces.find(({ azimuthDeg }) => azimuthDeg === 180)!.id, ...place })).data).toMatchObject({ modules: 14, kwp: 6.02, tiltDeg: 35 });
  expect((await call('pv_yield', place)).data).toMatchObject({ total: { kwp: 6.02, shadeLossPct: 0, specificKwhPerKwp: expect.toSatisfy((kwh: number) => kwh > 1500 && kwh < 2200) } }); // a sky that is always clear
  expect((await call('pv_strings')).data).toMatchObject({ ok: true, arrays: [{ modulesPerString: 14, strings: 1 }] });
  expect((await call('pv_oneline', { svg: true })).data).toMatchObject({ totals: { modules: 14 }, svg: expect.stringContaining('</svg>') });

  // what was placed is taken away, as the Delete key does
  const placed = async () => (await call<{ elements: { guid: string; tool: string }[] }>('placed_list')).data.elements;
  const onGround = await placed();
  expect(onGround.map(({ tool }) => tool)).toEqual(expect.arrayContaining(['columns_add', 'columns_add', 'floor_add', 'stair_add']));
  expect((await call('elements_delete', { guids: [rooms.rooms[1].guid] })).text).toContain('room');
  // One call takes away placed elements, a window and a wall together. It has to count as a single
  // step that names the full number.
  const going = [...onGround.map(({ guid }) => guid), window.window, made.walls[2]];
  expect((await call('elements_delete', { guids: going })).data).toMatchObject({ deleted: going.length, undo: `Assistant: delete ${going.length} elements` });
  // Two storeys of four walls are 8, and one was deleted. The list of placed elements is empty,
  // the ones on the upper floor included.
  expect([await placed(), await walls()]).toEqual([[], 7]);
  // The same id a second time is refused with a reason and isn't passed over in silence.
  expect((await call('elements_delete', { guids: going.slice(0, 1) })).text).toContain('No element has the GlobalId');

  // what they did wrong, they are told
  await call('plot_set', { points: [[1000, 1000], [5000, 1000], [5000, 4000], [1000, 4000]] });
  const { data: wrong } = await call<{ problems: { text: string; elements: object[] }[] }>('problems_list', { severity: 'warning' });
  expect(wrong.problems).toContainEqual(expect.objectContaining({ text: expect.stringContaining('plot'), elements: expect.arrayContaining([expect.objectContaining({ guid: made.walls[0] })]) }));

  // while the person draws, nobody comes between
  await press('w');
  // The click sets the start of a wall, so the call below arrives in the middle of a drawing.
  await click(-3000, 0);
  expect((await call('walls_add', house)).text).toContain('drawing walls');
  // The drawing has to be ended before the next changes, as a call that edits is refused while it
  // lasts.
  await press('Escape');
  await press('Escape');

  const study = { program: [{ name: 'Office', count: 12, area_m2: 20 }], width_m: 30, depth_m: 20 };
  const { data: massing } = await call<{ options: object[] }>('massing_describe', study);
  // Twelve offices of 20 m² are 240 m², or 120 on each of two floors. The footprint is larger than
  // that, and the precision of -1 accepts anything within 5 of 160.
  expect(massing.options[1]).toMatchObject({ key: '2-floors', fits: true, footprint_m2: expect.closeTo(160, -1) });
  const before = (await steps()).length;
  expect((await call('massing_build', { ...study, option: '2-floors' })).refused).toBe(false);
  expect(await steps()).toHaveLength(before + 1);
  // Asks for more steps than there are. The undo stops at the first one and reports how many it
  // really took back, and the whole massing counts as one of them.
  const { data: undone } = await call('undo', { steps: 100 });
  expect(undone.undone).toHaveLength(before + 1);
  expect([await walls(), await steps()]).toEqual([0, []]);

  // who may only suggest is answered by the person
  await page.evaluate(() => halvynApp.host.control!.configure!({ groups: ['read', 'suggest'] }));
  expect((await call('walls_add', house)).data).toMatchObject({ suggested: true, would: { summary: 'add 4 walls' } });
  expect(await walls()).toBe(0);
  await page.getByText('suggests: add 4 walls').waitFor();
  await page.getByRole('button', { name: 'Accept' }).click();
  // The walls appear only after the person accepts, and they are the same four that the answer had
  // announced.
  await expect.poll(walls).toBe(4);
});
