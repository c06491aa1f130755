/// Tools for electrical devices and the circuits that feed them: sockets, switches, lights and boards on a level, circuits
/// with their breakers and cables, and the schedule of a board. Lengths are millimetres in the level's plan, angles degrees.
/// Each change is one undo step.

import type { JsonSchema } from '../../../base/json-schema';
import { polygonArea, type Point } from '../../../base/plane';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import { addCircuit, assignDevices, changeCircuit, placeOnCircuit, PHASES, readCircuits, removeCircuits, type Circuit, type CircuitChange } from '../../electrical/circuits';
import { checkCircuits, panelSchedule, phaseText, scheduleCsv, type CheckedCircuit, type CircuitCheck } from '../../electrical/circuit-check';
import { isBoard, isLight, isSwitch, KINDS, kindOf, type Kind } from '../../electrical/device-kinds';
import { changeDevice, hostSpot, readDevices, removeDevices, type Device, type DeviceSpec } from '../../electrical/devices';
import { setElecSettings, type ElecSettings } from '../../electrical/elec-settings';
import { readLevels } from '../../model/levels';
import { isWithin, roomsFor } from '../../services/calc/rooms-for';
import { REACH } from '../../walls/wall-spot';
import { readWalls } from '../../walls/wall-model';
import { together } from '../../write/together';
import type { ModelWriter } from '../../write/writer';
import { linkedRooms, linkedWallsOn, linksLoaded, roomsFrom } from './link-tools';
import type { Doer } from './steps';
import { at as rounded, guid, input, level, levelRef, m2, mm, point, round, toolHands } from './tool-parts';

/**
 * How far loads_check steps from a device, in the direction it faces, before it asks which room
 * holds it. A socket at [2000, 100] that faces along y is looked for at [2000, 110].
 */
const BESIDE = 10; // mm
/**
 * The bounds of what one call takes and answers. listed limits the ids of a call and the size of a
 * page, others is the usual size of a page and also cuts the problems and the unassigned devices,
 * and csv counts characters.
 */
const MOST = { listed: 1000, placed: 500, rows: 500, others: 200, csv: 60_000 };

/**
 * At least one id is needed; circuit_add lifts this, since a circuit may start without devices.
 */
const guids = (description: string): JsonSchema => ({ type: 'array', items: guid, minItems: 1, maxItems: MOST.listed, description });
const text = (maxLength: number, description: string): JsonSchema => ({ type: 'string', maxLength, description });
const number = (minimum: number, maximum: number, description: string): JsonSchema => ({ type: 'number', minimum, maximum, description });
const offset: JsonSchema = { type: 'integer', minimum: 0, description: 'How many to pass over, to go on where an answer ended' };
/**
 * 0 is allowed and gives the totals without any entries.
 */
const limit: JsonSchema = { type: 'integer', minimum: 0, maximum: MOST.listed, description: 'How many at once; 200 without it' };
const units: JsonSchema = { type: 'string', enum: ['mm', 'in'], description: 'in = voltages and sizes as in North America' };
const angle = number(-3600, 3600, 'Which way it faces, in degrees anticlockwise from the x axis. One on a wall faces out of it.');
/**
 * Shared by devices_add and device_change. Both runs take these fields by name, so a new one here
 * also has to be read in each of them.
 */
const deviceFields = { circuit: text(20, 'Number of its circuit'), load_w: number(0, 1e6, 'Load in watts'), height_mm: mm('Of its middle above the level; as usual for its kind without it'), tag: text(20, 'Its mark; the next free one without it') };
/**
 * Shared by circuit_add and circuit_change. changeFrom turns the names into those of a circuit,
 * and a field that it does not know would be accepted and then dropped.
 */
const circuitFields = {
  name: text(80, 'Its name'), number: text(20, 'Unique on its board; the next free one without it'), poles: { type: 'integer', minimum: 1, maximum: 3 } satisfies JsonSchema, phase: { type: 'string', enum: [...PHASES], description: 'The first phase that it takes' } satisfies JsonSchema,
  volts: number(1, 100_000, 'Voltage'), breaker_a: number(0.1, 10_000, 'Rating of its breaker in amperes'), material: { type: 'string', enum: ['cu', 'al'] } satisfies JsonSchema, size: text(20, 'Of its conductors: 2.5 for mm², or 12 AWG'), length_m: number(0, 100_000, 'Length of its cable in metres; 0 measures it between the devices'),
};
/**
 * Pairs each name that the tool shows with its field in ElecSettings and its schema. The input of
 * circuit_settings_set, the change it makes and the settings told in answers are all derived from
 * this table, so a new setting needs just one entry.
 */
const settingFields = {
  max_drop_pct: ['maxDropPct', number(0.1, 50, 'The most voltage that a cable may lose, in percent')], conductor_temp_c: ['tempC', number(-50, 250, 'Temperature of the conductors in °C')], load_factor: ['loadFactor', number(0.1, 1, 'How much of the load is drawn at once')],
  power_factor: ['pf', number(0.1, 1, 'Power factor')], resistance_factor: ['factor', number(0.5, 3, '1 for solid conductors')], reactance_mohm_per_m: ['xMohmPerM', number(0, 10, 'Reactance of the cables')],
  sizes: ['sizes', { type: 'string', enum: ['metric', 'awg'] }], capacity_name: ['ampacityName', text(120, 'Where the capacity table is from')], capacity_table: ['ampacityText', text(20_000, 'What conductors carry: a size, a comma and its amperes in each line, such as “2.5, 21”. An empty text clears it.')],
} satisfies Record<string, [keyof ElecSettings, JsonSchema]>;

/**
 * The factor is a power of ten: 10 keeps one decimal, so 2.609 becomes 2.6, and 100 keeps two.
 */
const decimals = (value: number, factor: number) => Math.round(value * factor) / factor;
/// From 0 up to 360, also after rounding.
const degrees = (radians: number): number => decimals(((round((radians * 180) / Math.PI) % 360) + 360) % 360, 10) % 360;
const many = (n: number, one: string) => `${n} ${one}${n > 1 ? 's' : ''}`;
/**
 * Drops fields that are undefined but keeps 0, false and empty texts. The tools rely on this
 * difference: an absent field leaves things as they are, while a length of 0 or an empty capacity
 * table is a value of its own.
 */
const given = (values: Fields): Fields => Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined));
/// The English of a board's schedule, whatever the person's language.
const word = (key: string, values?: Record<string, unknown>): string => ({ 'model.sch.total': 'Total', 'elc.status.ok': 'ok', 'elc.status.warn': 'check', 'elc.status.fail': 'fails' })[key] ?? (key.startsWith('elc.sch.') ? key.slice(8) : t(key, values));

/**
 * Builds the error without throwing it. The second argument only fits the hint to what was looked
 * for, such as switches or lights.
 */
const NO_DEVICE = (of: unknown, what = 'devices') => new ToolError('not_found', `No device with GlobalId ${of}.`, { next: [`Call devices_list to get the ${what}’ ids.`] });

/**
 * Tools that only read are plain entries, and those that change the model are wrapped in edits. A
 * changing run checks everything first, makes one step, and then opens the model again for its
 * answer, because tags, numbers and ids may be settled during the step.
 */
export function electricalTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  // Finds a device by its GlobalId or refuses the call. It reads all devices each time, so with a
  // newly opened model it also serves to fetch what a step has stored.
  const deviceOf = (w: ModelWriter, of: unknown, what?: string): Device => {
    const found = readDevices(w).find((device) => device.guid === of);
    if (!found) throw NO_DEVICE(of, what);
    return found;
  };
  const circuitOf = (w: ModelWriter, of: unknown): Circuit => {
    const found = readCircuits(w).find((circuit) => circuit.guid === of);
    if (!found) throw new ToolError('not_found', `No circuit with GlobalId ${of}.`, { next: ['Call circuits_list to get the circuits’ ids.'] });
    return found;
  };
  // A known device that is no board is refused just like an unknown id, so a socket cannot be
  // given as a panel.
  const panelOf = (w: ModelWriter, of: unknown): Device => {
    const found = readDevices(w).find((device) => device.guid === of && isBoard(device.kind));
    if (!found) throw new ToolError('not_found', `No panel with GlobalId ${of}.`, { next: ['Call devices_list with kind board to get the panels, or add one with devices_add.'] });
    return found;
  };
  // Cuts one page from a list and says where it lies. With 3 entries, offset 1 and limit 1 it
  // shows the second and tells "offset: 2" as next. At the end next is left out, and an offset
  // beyond the end gives an empty page with the full total.
  const page = <T>(all: readonly T[], from: unknown, most: unknown) => {
    const start = (from as number) ?? 0;
    const shown = all.slice(start, start + ((most as number) ?? MOST.others));
    return { shown, told: { total: all.length, offset: start, returned: shown.length, ...(start + shown.length < all.length && { next: `offset: ${start + shown.length}` }) } };
  };

  return [
    {
      name: 'devices_list',
      title: 'List electrical devices',
      description: 'Sockets, switches, lights, sensors and boards, of one level or of all.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ level: { ...level, description: 'Name or GlobalId of a level; all levels without it' }, kind: { type: 'string', enum: [...KINDS] }, circuit: text(20, 'Number of a circuit'), offset, limit }),
      run({ level: named, kind, circuit, offset: from, limit: most }) {
        const { w } = open();
        // No level means all levels here, so levelRef is asked only when one was named.
        const on = named === undefined ? null : levelRef(w, named);
        const all = readDevices(w);
        // Made from all devices and not from the ones found, because a switch may control lights
        // that the filters leave out.
        const tags = new Map(all.map((device) => [device.guid, device.tag]));
        const levels = new Map(readLevels(w).map(({ id, name }) => [id, name]));
        // Filters that were not given let everything through. The circuit is compared by its
        // number alone, and numbers are unique per board, so devices from several boards can
        // match.
        const found = all.filter((device) => (!on || device.storey === on.id) && (kind === undefined || device.kind === kind) && (circuit === undefined || device.circuit === circuit));
        const { shown, told } = page(found, from, most);
        return {
          untrusted: true, level: on?.name ?? 'all levels', ...told,
          devices: shown.map((device) => ({
            guid: device.guid, tag: device.tag, kind: device.kind, level: levels.get(device.storey) ?? '', circuit: device.circuit, load_w: decimals(device.load, 10), height_mm: round(device.height), at: rounded(device.at), angle_deg: degrees(device.angle),
            ...(device.wall && { wall: device.wall }), ...(isSwitch(device.kind) && { controls: device.controls.map((light) => ({ guid: light, tag: tags.get(light) ?? '' })) }),
          })),
        };
      },
    },
    edits({
      name: 'devices_add',
      title: 'Add electrical devices',
      description: `Places devices. Sockets, switches and boards go to the nearest wall face within ${REACH} mm of their point, also of linked models, lights and smoke detectors under what is overhead.`,
      after: ['walls_list'],
      inputSchema: input({ level, devices: { type: 'array', minItems: 1, maxItems: MOST.placed, items: input({ kind: { type: 'string', enum: [...KINDS] }, at: point, angle_deg: angle, ...deviceFields }, ['kind', 'at']) }, units }, ['devices']),
      async run({ level: named, devices, units: country = 'mm' }) {
        const { app, w } = open();
        const on = levelRef(w, named);
        const walls = readWalls(w, on.id);
        // Walls of linked models can hold devices as well, so they are offered to hostSpot beside
        // the model's own.
        const linked = linkedWallsOn(app, on.id);
        // All descriptions are worked out before the step, so a single point without a wall nearby
        // refuses the whole call.
        const specs = (devices as Fields[]).map((device): DeviceSpec => {
          const kind = device.kind as Kind;
          const at = device.at as Point;
          // Null when no wall is in reach. Kinds that are not mounted on a wall skip the search
          // and keep the point as asked.
          const spot = kindOf(kind).mount === 'wall' ? hostSpot(walls, linked, at) : null;
          if (kindOf(kind).mount === 'wall' && !spot) throw new ToolError('invalid_argument', `No wall on ${on.name} is within ${REACH} mm of ${JSON.stringify(at)}, where a ${kind} would sit. Nothing was placed.`, { next: ['Call walls_list for the walls, and give a point beside one.'] });
          // dist is taken off because it is no part of a device. The rest goes last into the
          // description, so what the wall spot says wins over what was asked; without a wall it
          // holds the point alone, and a given angle stands.
          const { dist: _, ...place } = spot ?? { dist: 0, at };
          return {
            level: on.guid, kind, units: country as string,
            ...given({ circuit: device.circuit, load: device.load_w, height: device.height_mm, tag: device.tag, angle: device.angle_deg === undefined ? undefined : ((device.angle_deg as number) * Math.PI) / 180 }), ...place,
          };
        });
        // The step does not say here which devices it made, so the ones from before are noted and
        // the new ones are found by comparison.
        const before = new Set(readDevices(w).map((device) => device.guid));
        // together joins the placings into one change, so one undo takes all of them back.
        const { undo } = await step(app, `add ${many(specs.length, 'device')}`, together(specs.map(placeOnCircuit)));
        return { level: on.name, devices: readDevices(open().w).flatMap(({ guid: own, tag, kind, at }) => (before.has(own) ? [] : [{ guid: own, tag, kind, at: rounded(at) }])), undo };
      },
    }),
    edits({
      name: 'device_change',
      title: 'Change an electrical device',
      description: 'Gives a device another tag, circuit, load or height, or moves it. One on a wall goes to the nearest wall face.',
      after: ['devices_list'],
      inputSchema: input({ guid, ...deviceFields, at: point, angle_deg: angle }, ['guid']),
      async run({ guid: of, tag, circuit, load_w: load, height_mm: height, at, angle_deg: turn }) {
        const { app, w } = open();
        const device = deviceOf(w, of);
        // The linked walls are passed only along with a new point. Otherwise they would count as a
        // change by themselves, and the check below would no longer notice a call that asks for
        // nothing. Degrees become radians here.
        const change = given({ tag, circuit, load, height, at, linked: at === undefined ? undefined : linkedWallsOn(app, device.storey), angle: turn === undefined ? undefined : ((turn as number) * Math.PI) / 180 });
        if (!Object.keys(change).length) throw new ToolError('invalid_argument', 'Give at least one of tag, circuit, load_w, height_mm, at, angle_deg.');
        // The device itself is left out, so it may be given its own tag again. The last condition
        // lets several devices have an empty tag.
        if (tag !== undefined && readDevices(w).some((other) => other.guid !== of && other.tag === String(tag).trim() && other.tag)) throw new ToolError('invalid_argument', `The tag "${tag}" is used by another device.`);
        // The label uses the tag from before the change, by which the person knows the device.
        const { undo } = await step(app, `change ${device.tag}`, changeDevice(device.guid, change));
        // The tag is read back because it may be stored differently from what was sent: " H1 " is
        // answered as "H1".
        return { guid: device.guid, tag: deviceOf(open().w, of).tag, undo };
      },
    }),
    edits({
      name: 'lights_link',
      title: 'Link lights to a switch',
      description: 'Says which lights a switch, push button or sensor controls.',
      after: ['devices_list'],
      inputSchema: input({ switch: guid, lights: guids('GlobalIds of the lights'), unlink: { type: 'boolean', description: 'true = the switch no longer controls them' } }, ['switch', 'lights']),
      async run({ switch: of, lights, unlink }) {
        const { app, w } = open();
        const device = deviceOf(w, of, 'switches');
        if (!isSwitch(device.kind)) throw new ToolError('invalid_argument', `${device.tag} is a ${device.kind}, not a switch, push button or sensor.`, { next: ['Pick a device of kind switch, switch.2way, switch.dimmer, pushbutton or sensor.'] });
        // Each light is checked before anything changes, so one wrong id or a socket among them
        // refuses the whole call.
        for (const light of lights as string[]) {
          const { tag, kind } = deviceOf(w, light, 'lights');
          if (!isLight(kind)) throw new ToolError('invalid_argument', `${tag} is a ${kind}, not a light (luminaire or downlight).`);
        }
        const wanted = new Set(lights as string[]);
        const others = device.controls.filter((light) => !wanted.has(light));
        // The list of controlled lights is written as a whole, so the ones not named have to be
        // carried along. With A and B linked, linking B and C gives A, B, C without a double, and
        // unlinking B and C leaves A.
        const { undo } = await step(app, `${unlink ? 'unlink lights from' : 'link lights to'} ${device.tag}`, changeDevice(device.guid, { controls: unlink ? others : [...others, ...wanted] }));
        // linked is how many lights the switch controls now, not how many this call added.
        return { switch: device.guid, linked: deviceOf(open().w, of).controls.length, undo };
      },
    }),
    edits({
      name: 'devices_remove',
      title: 'Remove electrical devices',
      description: 'Removes devices. A board takes its circuits along.',
      after: ['devices_list'],
      inputSchema: input({ guids: guids('GlobalIds of the devices') }, ['guids']),
      async run({ guids: of }) {
        const { app, w } = open();
        const wanted = [...new Set(of as string[])];
        const known = new Set(readDevices(w).map((device) => device.guid));
        const missing = wanted.filter((each) => !known.has(each));
        // Names the first missing device and counts the others: x and y give "x (and 1 more)".
        // Nothing has been touched at this point.
        if (missing.length) throw new ToolError('not_found', `No device with GlobalId ${missing[0]}${missing.length > 1 ? ` (and ${missing.length - 1} more)` : ''}. Nothing was removed.`, { next: ['Call devices_list to get the devices’ ids.'] });
        const { undo } = await step(app, `delete ${many(wanted.length, 'device')}`, removeDevices(wanted));
        // Counts the devices named, each once. Circuits that go with a board are not in the
        // number.
        return { removed: wanted.length, undo };
      },
    }),

    {
      name: 'loads_check',
      title: 'Add up loads by room',
      description: 'What the electrical devices in each room draw, also by circuit and for each m².',
      group: 'read',
      untrusted: true,
      after: ['devices_list'],
      inputSchema: input({ rooms_from: roomsFrom, limit }),
      run({ rooms_from: asked = 'auto', limit: most = MOST.others }) {
        const { app, w } = open();
        const found = roomsFor(w, asked as string, linkedRooms(app));
        // Boards are left out, so a load on a board appears neither in the rooms nor in the
        // totals.
        const devices = readDevices(w).filter(({ kind }) => !isBoard(kind));
        // Holds the devices that no room has claimed yet. It shrinks from room to room, which
        // keeps a device from counting twice where outlines overlap: the first room takes it. What
        // remains is told as not in a room.
        const left = new Set(devices);
        // Takes any iterable, since it adds up both lists and the set of devices left.
        const sum = (all: Iterable<Device>) => decimals([...all].reduce((total, { load }) => total + load, 0), 10);
        const rooms = found.rooms.map((room) => {
          const { name, level: on, link, poly, holes } = room;
          // one on a wall sits on the room's very edge
          const own = devices.filter((device) => left.has(device) && isWithin(room, device.storey, [device.at[0] + BESIDE * Math.cos(device.angle), device.at[1] + BESIDE * Math.sin(device.angle)]));
          for (const device of own) left.delete(device);
          // The sign of polygonArea depends on which way an outline runs, hence the absolute
          // values. Holes are taken off, and 1e6 turns mm² into m²: 3800 by 3800 gives 14.44.
          const area = (Math.abs(polygonArea(poly)) - holes.reduce((all, hole) => all + Math.abs(polygonArea(hole)), 0)) / 1e6;
          // Groups by circuit number in order of first appearance. Devices on no circuit form a
          // group under the empty number.
          const circuits = [...new Set(own.map(({ circuit }) => circuit))].map((circuit) => ({ circuit, devices: own.filter((each) => each.circuit === circuit) }));
          // The load per m² is worked out with the unrounded area; rounding comes last.
          return { name, level: on || null, link: link || null, area_m2: m2(area), devices: own.length, load_w: sum(own), w_per_m2: m2(sum(own) / area), by_circuit: circuits.map(({ circuit, devices: some }) => ({ circuit, devices: some.length, load_w: sum(some) })) };
        });
        // The message says whether linked models are loaded, because the remedy differs: load one,
        // or draw closed walls.
        if (!rooms.length) throw new ToolError('not_found', `There is no room to add loads up in: the open model has no room outline${linksLoaded(app) ? ' and the loaded linked models give none.' : ' and no linked model is loaded.'}`, { next: ['Load the linked architecture in the Linked models section, or draw closed walls; then call loads_check again.', 'Call links_list to see what is loaded.'] });
        // The limit cuts the list of rooms only here, so the totals also cover rooms that are not
        // shown. The total load includes devices outside the rooms.
        return { untrusted: true, rooms_from: found.from, links: found.links, total: { devices: devices.length, load_w: sum(devices), area_m2: m2(rooms.reduce((all, room) => all + room.area_m2, 0)) }, not_in_a_room: { devices: left.size, load_w: sum(left) }, rooms: rooms.slice(0, most as number) };
      },
    },
    {
      name: 'circuits_list',
      title: 'List circuits',
      description: 'The boards, their circuits with what they draw, and the devices on no circuit.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ panel: { ...guid, description: 'GlobalId of a board; all without it' }, offset, limit }),
      run({ panel, offset: from, limit: most }) {
        const { w } = open();
        // The check runs over the whole model, whichever board is asked for.
        const check = checkCircuits(w, { t: word });
        const { shown, told } = page(check.circuits.filter((circuit) => panel === undefined || circuit.panel === panel), from, most);
        const panels = readDevices(w).filter(({ kind }) => isBoard(kind)).map(({ guid: own, tag, kind }) => ({ guid: own, tag, kind }));
        // The panel narrows the circuits alone; the boards and the unassigned devices are those of
        // the whole model, the latter up to the limit.
        return { untrusted: true, panels, ...told, circuits: shown.map(circuitRow), unassigned: check.unassigned.slice(0, MOST.others).map(({ guid: own, tag, kind }) => ({ guid: own, tag, kind })), settings: settingsTold(check) };
      },
    },
    {
      name: 'circuits_check',
      title: 'Check circuits',
      description: 'Whether breakers and cables hold what the circuits draw, and conductor sizes that would.',
      group: 'read',
      kind: 'check',
      untrusted: true,
      inputSchema: input({}),
      run() {
        const check = checkCircuits(open().w, { t: word });
        // A problem's code is its text key without the prefix, so "elc.problem.load" is told as
        // "load", and any status other than fail becomes a warning. The notes tell what the result
        // rests on: without a capacity table sizes are judged on voltage drop alone, and a
        // resistance factor of 1 stands for solid conductors.
        return {
          untrusted: true, circuits: check.circuits.slice(0, MOST.rows).map(circuitRow),
          problems: check.problems.slice(0, MOST.others).map(({ key, values, status, circuit }) => ({ code: key.replace('elc.problem.', ''), severity: status === 'fail' ? 'error' : 'warning', text: t(key, values), about: [circuit] })),
          proposals: check.proposals.map(({ guid: circuit, size, dropPct, ampacityChecked }) => ({ circuit, size, drop_pct: decimals(dropPct, 100), capacity_checked: ampacityChecked })),
          settings: settingsTold(check),
          notes: [
            ...(check.settings.ampacityRows.size ? [] : ['No current-carrying capacity table is entered: sizes are judged on voltage drop only. Enter the table of the code in force with circuit_settings_set.']),
            ...(check.settings.factor === 1 ? ['Resistance is that of a solid conductor of the nominal area (resistance factor 1); stranding adds a few percent.'] : []),
          ],
        };
      },
    },
    {
      name: 'panel_schedule',
      title: 'Read a panel schedule',
      description: 'The circuits of a board with their breakers, cables, loads and the load on each phase.',
      group: 'read',
      untrusted: true,
      after: ['circuits_list'],
      inputSchema: input({ panel: { ...guid, description: 'GlobalId of a board' } }, ['panel']),
      run({ panel }) {
        const { w } = open();
        const { guid: own, tag } = panelOf(w, panel);
        const schedule = panelSchedule(w, own, { t: word });
        // Made from the full schedule, so it can hold rows that the answer's own list cuts off.
        // When the text itself is longer than allowed it is cut at a character, possibly within a
        // row, and truncated says so.
        const csv = scheduleCsv(schedule);
        const phases = Object.fromEntries(Object.entries(schedule.phases).map(([phase, load]) => [phase, decimals(load, 10)]));
        return { untrusted: true, panel: { guid: own, tag }, head: schedule.head, rows: schedule.rows.slice(0, MOST.rows), total: schedule.total, phase_load_w: phases, csv: csv.slice(0, MOST.csv), ...(csv.length > MOST.csv && { truncated: true }) };
      },
    },
    edits({
      name: 'circuit_add',
      title: 'Add a circuit',
      description: 'Feeds devices from a board. Breaker and cable follow from what they draw where nothing is said of them.',
      after: ['devices_list'],
      inputSchema: input({ panel: { ...guid, description: 'GlobalId of a board' }, ...circuitFields, devices: { ...guids('GlobalIds of the devices on it'), minItems: 0 }, units }, ['panel']),
      // Fields other than the panel, the devices and the units are gathered in description and
      // pass through changeFrom.
      async run({ panel, devices = [], units: country = 'mm', ...description }) {
        const { app, w } = open();
        // Details that were not given are absent from the description, which leaves addCircuit to
        // settle number, breaker and cable.
        const { result, undo } = await step(app, 'add circuit', addCircuit({ panel: panelOf(w, panel).guid, devices: devices as string[], ...changeFrom(description) }, { units: country as string }));
        // The step gives an id in the model, so the circuit is looked up again to answer its
        // GlobalId and the number that it got.
        const made = readCircuits(open().w).find(({ id }) => id === result.id);
        return { circuit: made?.guid ?? '', number: made?.number ?? '', undo };
      },
    }),
    edits({
      name: 'circuit_change',
      title: 'Change a circuit',
      description: 'Gives a circuit another name, number, phase, breaker or cable.',
      after: ['circuits_list'],
      inputSchema: input({ circuit: guid, ...circuitFields }, ['circuit']),
      async run({ circuit: of, ...description }) {
        const { app, w } = open();
        const circuit = circuitOf(w, of);
        const change = changeFrom(description);
        // A length_m of 0 is a change and passes, as it asks for the cable to be measured between
        // the devices.
        if (!Object.keys(change).length) throw new ToolError('invalid_argument', 'Give at least one of name, number, poles, phase, volts, breaker_a, material, size, length_m.');
        // The label has the number from before, even if the change gives another.
        const { undo } = await step(app, `change circuit ${circuit.number}`, changeCircuit(circuit.guid, change));
        return { circuit: circuit.guid, undo };
      },
    }),
    edits({
      name: 'circuit_assign',
      title: 'Put devices on a circuit',
      description: 'Puts devices on a circuit, or takes them off theirs when none is named.',
      after: ['circuits_list'],
      inputSchema: input({ circuit: { ...guid, description: 'GlobalId of a circuit; none takes them off' }, devices: guids('GlobalIds of the devices') }, ['devices']),
      async run({ circuit: of, devices }) {
        const { app, w } = open();
        // An absent circuit means taking the devices off, whereas an id that matches none is
        // refused. A mistyped id therefore cannot take devices off by accident.
        const circuit = of === undefined ? null : circuitOf(w, of);
        // An empty GlobalId tells assignDevices to take the devices off.
        const { undo } = await step(app, circuit ? 'put devices on a circuit' : 'take devices off their circuits', assignDevices(circuit?.guid ?? '', devices as string[]));
        // Counts all devices on the circuit after the step: a light put on a circuit with three
        // sockets answers 4. Taken off, the count is 0.
        return { circuit: circuit?.guid ?? '', devices: circuit ? circuitOf(open().w, circuit.guid).devices.length : 0, undo };
      },
    }),
    edits({
      name: 'circuits_remove',
      title: 'Remove circuits',
      description: 'Removes circuits with their breakers and cables. The devices stay.',
      after: ['circuits_list'],
      inputSchema: input({ circuits: guids('GlobalIds of the circuits') }, ['circuits']),
      async run({ circuits }) {
        const { app, w } = open();
        // Repeated ids are dropped first, so that the label and the number answered count each
        // circuit once.
        const wanted = [...new Set(circuits as string[])];
        const known = new Set(readCircuits(w).map((circuit) => circuit.guid));
        const missing = wanted.find((each) => !known.has(each));
        // One unknown id refuses the whole call, and the first such id is named.
        if (missing !== undefined) throw new ToolError('not_found', `No circuit with GlobalId ${missing}. Nothing was removed.`, { next: ['Call circuits_list to get the circuits’ ids.'] });
        const { undo } = await step(app, `delete ${many(wanted.length, 'circuit')}`, removeCircuits(wanted));
        return { removed: wanted.length, undo };
      },
    }),
    edits({
      name: 'circuit_settings_set',
      title: 'Set what cables are worked out with',
      description: 'Limits and factors of the circuit check, and the table of what conductors carry, for the whole project.',
      after: ['circuits_check'],
      inputSchema: input(Object.fromEntries(Object.entries(settingFields).map(([key, [, schema]]) => [key, schema]))),
      async run(args) {
        const { app } = open();
        // Goes through the table and not through the arguments, so each value lands under its
        // ElecSettings name. An empty capacity_table stays in the change, which is how the table
        // gets cleared.
        const change = given(Object.fromEntries(Object.entries(settingFields).map(([key, [field]]) => [field, args[key]]))) as Partial<ElecSettings>;
        if (!Object.keys(change).length) throw new ToolError('invalid_argument', 'Give at least one setting.');
        const { undo } = await step(app, 'circuit settings', setElecSettings(change));
        // Answers the rows as they were read from the text, so the caller can compare them with
        // what was sent: "2.5, 21" comes back as size 2.5 with 21 amperes.
        return { capacity_rows: [...checkCircuits(open().w, { t: word }).settings.ampacityRows].map(([size, amps]) => ({ size, amps })), undo };
      },
    }),
  ];
}

/**
 * Translates the tools' field names into those of a circuit, breaker_a into rating and length_m
 * into lengthM. Only given fields are kept, so an empty result means that nothing was asked, which
 * circuit_change tests for.
 */
const changeFrom = ({ name, number: own, poles, phase, volts, breaker_a: rating, material, size, length_m: lengthM }: Fields): CircuitChange => given({ name, number: own, poles, phase, volts, rating, material, size, lengthM });

/**
 * The form of a circuit in circuits_list and circuits_check. Lengths, watts and amperes keep one
 * decimal and the voltage drop two, so small drops stay apart. length_m is the route that the
 * check worked with, and the status is told in the English words of word.
 */
const circuitRow = (circuit: CheckedCircuit): Fields => ({
  guid: circuit.guid, panel: circuit.panel, number: circuit.number, name: circuit.name, poles: circuit.poles, phase: phaseText(circuit), volts: circuit.volts, breaker_a: circuit.rating, material: circuit.material, size: circuit.size,
  length_m: decimals(circuit.route, 10), load_w: decimals(circuit.watts, 10), amps: decimals(circuit.amps, 10), drop_pct: decimals(circuit.dropPct, 100), capacity_a: circuit.ampacity, status: word(`elc.status.${circuit.status}`),
  devices: circuit.devices.map(({ guid: own, tag }) => ({ guid: own, tag })),
});

/**
 * Turns the settings back into the tool's names by the same table that sets them. The capacity
 * table's text is left out, since it may run to 20,000 characters.
 */
const settingsTold = ({ settings }: CircuitCheck): Fields => Object.fromEntries(Object.entries(settingFields).flatMap(([key, [field]]) => (field === 'ampacityText' ? [] : [[key, settings[field]]])));
