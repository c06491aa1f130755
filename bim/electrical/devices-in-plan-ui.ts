/// Devices in the plan and in the properties panel.

import { add, inPolygon, left, mul, sub, type Point } from '../../base/plane';
import { h } from '../../shell/look/h';
import { lenMark } from '../core/units';
import type { SectionContent } from '../core/state';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { OwnKind } from '../plan/tools/owned-ui';
import { reading } from '../plan/tools/reading-ui';
import { changeAll, rowsOf } from '../plan/tools/rows-ui';
import { spotGrip } from '../roofs/roofs-here-ui';
import { readRooms, roomOutline } from '../spaces/spaces';
import type { Schedules } from '../plan/schedules/schedules';
import { inUse } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';
import { checkCircuits, panelSchedule } from './circuit-check';
import { CIRCUIT_PSET, setCircuitOf } from './circuits';
import { isBoard, isSwitch, kindOf, voltsOf } from './device-kinds';
import { changeDevice, CLASSES, ELEC_PSET, readDevices, removeDevices, type Device, type DeviceChanges } from './devices';
import { linkedWalls, showDevice, showDistance, spotNear } from './device-tools-ui';
import { circuitGroups, circuitSchedule, deviceSchedule } from './schedules';
import { symbolOf } from './symbols';

/**
 * The level goes through to readDevices, which keeps that storey alone; allDevices leaves it out,
 * and the null default then takes every storey.
 */
export const devicesHere = (kit: () => DrawKit) => reading(kit, (w, level): Device[] => readDevices(w, level), []);

/// Of all storeys, as the properties panel and Delete know them.
export const allDevices = (kit: () => DrawKit) => reading(kit, (w): Device[] => readDevices(w), []);
/**
 * CLASSES holds each IFC class once, so several device kinds written as the same class share an
 * entry. Deleting goes through removeDevices, which also takes removed lights out of the switches
 * that stay.
 */
export const deviceKinds: OwnKind[] = CLASSES.map((className) => ({ kind: 'device', className, pset: ELEC_PSET, label: 'res.el.section', remove: removeDevices }));

/**
 * Scene keys are kb plus the element's id, and the grip subtracts kb again to find its device.
 * Both must use the same base.
 */
export function devicePicture(kit: () => DrawKit, devices: () => readonly Device[]): DrawExtension {
  // An rcp plan draws only kinds mounted on the ceiling. The other methods read devices() itself,
  // so a device that is not drawn there still has its key registered.
  const shown = () => (kit().S.kind === 'rcp' ? devices().filter(({ kind }) => kindOf(kind).mount === 'ceiling') : devices());
  return {
    tools: [],
    ownKeys(keys, kb) {
      for (const { id } of devices()) keys.add(kb + id);
    },
    scene(scene) {
      const { kb, units } = kit();
      const here = shown();
      // Holds the drawn devices by guid, not only lights. A controlled light that is on another
      // storey or filtered out is not found here and gets no line.
      const lights = new Map(here.map(({ guid, at }) => [guid, at]));
      for (const { id, guid, kind, at, angle, controls } of here) {
        const dashed = controls.flatMap((light) => (lights.has(light) ? [wire(at, lights.get(light)!)] : []));
        scene.symbols.push({ key: kb + id, guid, ...symbolOf(kind, at, angle, units), ...(dashed.length && { dashed }) });
      }
    },
    ...spotGrip(kit, () => {
      const keys = kit().selectedKeys();
      // Only a single selection has a grip. A selected key that belongs to some other element
      // matches no id, and the result is null.
      const own = keys.length === 1 ? devices().find(({ id }) => id === keys[0] - kit().kb) : undefined;
      if (!own) return null;
      return {
        at: own.at,
        show(overlay, to) {
          // A device on a wall must land on a wall, so without a spot only the message is shown. A
          // free device follows the pointer and keeps its own angle.
          const spot = own.wall ? spotNear(kit(), to) : null;
          if (own.wall && !spot) return void (overlay.hud = { p: to, text: kit().t('res.el.hud.wall') });
          showDevice(kit(), overlay, own.kind, spot?.at ?? to, spot?.angle ?? own.angle);
          if (spot) showDistance(kit(), overlay, spot);
          return undefined;
        },
        // The drop hands over the raw point, not the previewed spot; changeDevice looks for the
        // wall face again. Linked walls go along so that the device may land on one of them too.
        drop: (to) => void kit().commit(changeDevice(own.guid, { at: to, linked: linkedWalls(kit()) }), { label: nameOf(own), verb: kit().t('model.verb.moved'), select: keys }),
      };
    }),
  };
}

const nameOf = ({ name, tag }: Device): string => `${name} ${tag}`.trim();

/// The line from a switch to its light, bent as it is drawn by hand, so that it is no wall and no pipe.
function wire(from: Point, to: Point): number[] {
  const way = sub(to, from);
  const middle = add(add(from, mul(way, 0.5)), mul(left(way), 0.2));
  const points = Array.from({ length: 13 }, (_, i): Point => {
    const k = i / 12;
    return add(add(mul(from, (1 - k) ** 2), mul(middle, 2 * k * (1 - k))), mul(to, k * k));
  });
  // Turns 13 points into 12 separate segments of four numbers each. Because of the slice, index i
  // is the point before p: the first round joins points[0] to points[1].
  return points.slice(1).flatMap((p, i) => [...points[i], ...p]);
}

/// The names of the rooms that devices stand in. One on a wall is in the room that it faces.
function roomNames(w: ModelWriter): (device: Device) => string {
  // Outlines are read once for each storey and kept as long as the returned function. A new one is
  // made for each schedule run, so later changes to rooms are seen.
  const rooms = new Map<number, { label: string; outline: Point[] }[]>();
  return ({ storey, at, angle, wall }) => {
    let here = rooms.get(storey);
    if (!here) rooms.set(storey, (here = readRooms(w, storey).map(({ id, number, name }) => ({ label: `${number} ${name}`.trim(), outline: roomOutline(w, id) }))));
    // The angle points out of the wall, so this steps 20 mm into the room. A device at [500, 100]
    // facing up is tested at [500, 120], clear of the face where a room's outline may run.
    const p: Point = wall ? [at[0] + Math.cos(angle) * 20, at[1] + Math.sin(angle) * 20] : at;
    return here.find(({ outline }) => outline.length > 2 && inPolygon(outline, p))?.label ?? '';
  };
}

export const electricalSchedules = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  schedules() {
    const { t, units, writer, S } = kit();
    const w = writer();
    const all = readDevices(w);
    if (!all.length) return {};
    const devices = deviceSchedule(all, S.levels, { t, fmtLen: (mm) => lenMark(mm, units), roomOf: roomNames(w) });
    const groups = circuitGroups(all, units);
    // The nums and ids have one entry for each device in the order of `all`, and for each circuit
    // in the order of `groups`.
    return {
      devices: { title: t('res.el.sch.title'), ...devices, nums: all.map(({ load, height }) => ({ load, height })), ids: all.map(({ id }) => [id]) },
      ...(groups.length && {
        circuits: { title: t('res.el.sch.circuits'), ...circuitSchedule(all, { t, units }), nums: groups.map(({ devices: own, load, amps, volts }) => ({ count: own.length, load, amps, volts })), ids: groups.map(({ devices: own }) => own.map(({ id }) => id)) },
      }),
      ...elPanelSchedule(w, all, t),
    };
  },
});

/// One table for the boards' circuits; a row stands for the devices of its circuit.
function elPanelSchedule(w: ModelWriter, all: readonly Device[], t: DrawKit['t']): Schedules {
  if (!inUse(w, CIRCUIT_PSET)) return {};
  const check = checkCircuits(w, { t });
  const idsOf = new Map(check.circuits.map(({ guid, devices }) => [guid, devices.map(({ id }) => id)]));
  const tables = all.filter(({ kind }) => isBoard(kind)).map(({ guid, tag }) => ({ tag, ...panelSchedule(w, guid, { t, check }) }));
  // Circuit numbers can repeat from board to board, so the tag goes in front: circuit 3 of board
  // P1 reads P1-3.
  const rows = tables.flatMap((table) => table.rows.map(([number, ...rest]) => [`${table.tag}-${number}`, ...rest]));
  if (!rows.length) return {};
  // Adds the boards' total cells as numbers and rounds once at the end: 12.4 and 12.4 give 25, not
  // 24. The cells must therefore hold plain numerals.
  const sum = (column: number) => String(Math.round(tables.reduce((total, { total: own }) => total + Number(own[column]), 0)));
  // Having rows means there is at least one table, so tables[0] exists. The total row is filled by
  // position: sum(6) and sum(7) must stay at indexes 6 and 7, under the columns they add up.
  return {
    panels: {
      title: t('elc.panels'),
      head: tables[0].head,
      rows,
      ids: tables.flatMap(({ keys }) => keys.map((guid) => idsOf.get(guid) ?? [])),
      total: [t('model.sch.total'), String(rows.length), '', '', '', '', sum(6), sum(7), '', '', '', '', ''],
      ...(check.notes.length && { note: check.notes.join(' ') }),
    },
  };
}

export function deviceSection(kit: DrawKit, devices: readonly Device[], ids: ReadonlySet<number>, link: (guid: string) => void): SectionContent[] | null {
  const found = devices.filter(({ id }) => ids.has(id));
  // A selection that also holds something other than these devices gets no section at all.
  if (!found.length || found.length !== ids.size) return null;
  const { t, units } = kit;
  const [first] = found;
  const rows = rowsOf<Device, DeviceChanges>(kit, found, nameOf(first), ({ guid }, changes) => changeDevice(guid, changes));
  // Taken from all devices given, not just the selected ones, since a switch's lights are usually
  // not selected with it. A guid without a device here is dropped from the list.
  const tags = new Map(devices.map(({ guid, tag }) => [guid, tag]));
  const switches = found.length === 1 && isSwitch(first.kind);
  // The tag can be edited for one device only, because changeDeviceIn refuses a tag already in
  // use. Circuit edits replace the row's usual edit and hand all guids to setCircuitOf together.
  // Differing voltages are listed once each, as in 230, 400.
  return [{
    id: ELEC_PSET,
    title: t('res.el.section'),
    rows: [
      ...(found.length === 1 ? [rows.text('res.el.sch.tag', ({ tag }) => tag, (tag) => ({ tag }))] : []),
      ...(found.some(({ kind }) => kind === 'board') ? [] : [{ ...rows.text('res.el.sch.circuit', ({ circuit }) => circuit), edit: (text: string) => void changeAll(kit, found, nameOf(first), setCircuitOf(found.map(({ guid }) => guid), text)) }, rows.number('res.el.sch.load', ({ load }) => load, (load) => ({ load }), [0, 1e6], 'W')]),
      rows.length('res.el.sch.height', ({ height }) => height, (height) => ({ height }), -Infinity),
      ...(found.every(({ kind }) => voltsOf(kind, units)) ? [{ label: t('res.el.sch.volts'), value: [...new Set(found.map(({ kind }) => String(voltsOf(kind, units))))].join(', '), unit: 'V' }] : []),
      ...(switches ? [{ label: t('res.el.sch.controls'), value: first.controls.flatMap((guid) => tags.get(guid) ?? []).join(', ') || '–' }] : []),
    ],
    ...(switches && { element: h('div', { class: 'line' }, h('button', { type: 'button', class: 'button small', onclick: () => link(first.guid) }, t('res.el.link'))) }),
  }];
}
