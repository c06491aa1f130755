/// The lists of devices and of circuits.

import { naturally } from '../write/rows';
import { voltsOf, isBoard, type Kind } from './device-kinds';
import type { Device } from './devices';

export interface Listed {
  head: string[];
  rows: string[][];
  total: string[];
}

type Words = (key: string, values?: Record<string, unknown>) => string;

/// The order of tags and of circuit names: 2 before 10.
export const cmpTag = naturally;

/**
 * A device without load gets an empty cell instead of a 0.
 */
const watts = (load: number): string => (load > 0 ? String(Math.round(load)) : '');
/**
 * Adds the unrounded loads, so a total can differ from the sum of the rows shown: two devices of
 * 10.4 W are listed as 10 each, with a total of 21.
 */
const sum = (all: readonly Pick<Device, 'load'>[]): number => all.reduce((total, { load }) => total + load, 0);

export interface DeviceListing {
  t: Words;
  fmtLen?: (mm: number) => string;
  roomOf?: (device: Device) => string;
}

export function deviceSchedule(devices: readonly Device[], levels: readonly { guid: string; name: string }[], { t, fmtLen = (mm) => String(Math.round(mm)), roomOf = () => '' }: DeviceListing): Listed {
  const names = new Map(levels.map(({ guid, name }) => [guid, name]));
  // Controls are stored as guids and shown as tags. A guid that isn't among the given devices is
  // dropped, so pass the full list if every controlled device should be named.
  const tags = new Map(devices.map(({ guid, tag }) => [guid, tag]));
  return {
    head: ['tag', 'device', 'level', 'circuit', 'load', 'height', 'controls', 'room'].map((key) => t(`res.el.sch.${key}`)),
    rows: devices.map((device) => [
      device.tag,
      t(`res.el.kind.${device.kind}`),
      names.get(device.level) ?? '',
      device.circuit,
      watts(device.load),
      fmtLen(device.height),
      device.controls.flatMap((guid) => tags.get(guid) ?? []).join(', '),
      roomOf(device),
    ]),
    total: [t('model.sch.total'), String(devices.length), '', '', String(Math.round(sum(devices))), '', '', ''],
  };
}

export interface CircuitGroup {
  circuit: string; // empty for the devices without one
  devices: Device[];
  load: number; // W
  volts: number;
  amps: number;
}

/// The devices by circuit, in the order of their names; those without one come last. Boards feed circuits and are on none.
export function circuitGroups(devices: readonly Device[], units = 'in'): CircuitGroup[] {
  const groups = new Map<string, Device[]>();
  // Devices without a circuit gather under the empty name. A group comes into being with its first
  // device, so the maximum taken below never runs over an empty list.
  for (const device of devices) if (!isBoard(device.kind)) groups.set(device.circuit, [...(groups.get(device.circuit) ?? []), device]);
  // An empty name counts as 1 and any other as 0, which puts the group without a circuit last
  // before names are compared at all.
  return [...groups]
    .sort(([a], [b]) => Number(!a) - Number(!b) || cmpTag(a, b))
    .map(([circuit, own]) => {
      const load = sum(own);
      // The highest voltage among the devices holds for the whole group.
      const volts = Math.max(...own.map(({ kind }) => voltsOf(kind, units)));
      // the load of three phases is shared by three conductors
      const phases = own.some(({ kind }) => kind === 'socket.3ph') ? Math.sqrt(3) : 1;
      // At 230 V, 2300 W give 10 A. With a three-phase socket in the group and 400 V, 6928 W are
      // divided by 400 × 1.732 and give 10 A as well. Zero volts give 0 A rather than a division
      // by zero.
      return { circuit, devices: own, load, volts, amps: volts ? load / (volts * phases) : 0 };
    });
}

export function circuitSchedule(devices: readonly Device[], { t, units }: { t: Words; units?: string }): Listed {
  const groups = circuitGroups(devices, units);
  return {
    head: ['circuit', 'count', 'devices', 'load', 'amps', 'volts'].map((key) => t(`res.el.sch.${key}`)),
    rows: groups.map(({ circuit, devices: own, load, amps, volts }) => {
      // Counts the devices of each kind in the order in which kinds first appear, for a cell such
      // as "2 × socket, 1 × switch" in the words of `t`.
      const kinds = new Map<Kind, number>();
      for (const { kind } of own) kinds.set(kind, (kinds.get(kind) ?? 0) + 1);
      const listed = [...kinds].map(([kind, n]) => `${n} × ${t(`res.el.kind.${kind}`)}`).join(', ');
      return [circuit || t('res.el.nocircuit'), String(own.length), listed, String(Math.round(load)), amps.toFixed(1), String(volts)];
    }),
    total: [t('model.sch.total'), String(groups.reduce((n, { devices: own }) => n + own.length, 0)), '', String(Math.round(groups.reduce((all, { load }) => all + load, 0))), '', ''],
  };
}
