/// What each circuit draws, whether its breaker and cable hold, and the schedule of a board.

import { chainDrop, parseAmpacity, parseSize, pickSize, resistancePerM, type Ampacity } from '../../engines/conductors';
import { csvCell } from '../../base/csv';
import type { ModelWriter } from '../write/writer';
import { isBoard } from './device-kinds';
import { ampsOf, cableRoute, phaseLoads, readCircuits, type Circuit, type Phase } from './circuits';
import { readDevices, type Device } from './devices';
import { readElecSettings, type ElecSettings } from './elec-settings';
import { cmpTag, type Listed } from './schedules';

/**
 * Works out load, current, voltage drop and cable capacity for each circuit, judges them and lays
 * out the result as the schedule of a board. checkCircuits goes once through the sorted circuits
 * and collects problems and proposed cable sizes, which are returned and not written to the model.
 * panelSchedule picks one board's circuits from such a result, making one itself if none is given,
 * and scheduleCsv turns a schedule into text.
 */
type Words = (key: string, values?: Record<string, unknown>) => string;
export type Status = 'ok' | 'warn' | 'fail';

export interface Problem {
  key: string; // of its text
  values: Record<string, unknown>;
  status: Exclude<Status, 'ok'>;
  circuit: string; // GlobalId
}

export interface CheckedCircuit extends Omit<Circuit, 'devices'> {
  devices: Device[];
  watts: number;
  amps: number;
  route: number; // m
  dropPct: number;
  ampacity: number | null; // of its conductor; null where no table says
  status: Status;
  problems: Problem[];
}

export interface Proposal {
  guid: string;
  size: string;
  dropPct: number;
  ampacityChecked: boolean;
}

export interface CircuitCheck {
  circuits: CheckedCircuit[];
  unassigned: Device[];
  problems: Problem[];
  proposals: Proposal[];
  notes: string[]; // text keys
  settings: ElecSettings & { ampacityRows: Ampacity };
}

export function checkCircuits(w: ModelWriter, { t }: { units?: string; t: Words }): CircuitCheck {
  const all = readDevices(w);
  const read = readElecSettings(w);
  const ampacityRows = parseAmpacity(read.ampacityText).rows;
  const settings = { ...read, ampacityRows };
  // Serves both the sorting and the texts of problems; a circuit without a known board counts with
  // an empty tag.
  const boards = new Map(all.filter(({ kind }) => isBoard(kind)).map(({ guid, tag }) => [guid, tag]));
  const proposals: Proposal[] = [];
  const circuits = readCircuits(w, all)
    .sort((a, b) => cmpTag(boards.get(a.panel) ?? '', boards.get(b.panel) ?? '') || cmpTag(a.number, b.number))
    .map((circuit): CheckedCircuit => {
      const own = new Set(circuit.devices);
      // Picked from the full list, so a device named twice counts once and a guid that no longer
      // exists drops out.
      const devices = all.filter(({ guid }) => own.has(guid));
      const watts = devices.reduce((sum, { load }) => sum + load, 0);
      const { loadFactor, pf, tempC, factor, xMohmPerM, maxDropPct, sizes } = settings;
      // The load factor goes into the current but not into `watts`: 2000 W at 0.8 gives the
      // current of 1600 W, while the schedule still shows 2000.
      const amps = ampsOf(watts * loadFactor, circuit, pf);
      // The taps use the same factor and power factor as `amps`, so drop and current rest on the
      // same load.
      const { lengthM, taps } = cableRoute(w, circuit, all, { amps: ({ load }) => ampsOf(load * loadFactor, circuit, pf) });
      const size = parseSize(circuit.size);
      const line = { phases: circuit.phases, xPerM: xMohmPerM / 1000, pf };
      // A size that cannot be read, or a voltage of 0, leaves the drop at 0 and so raises no
      // warning. Otherwise 6.9 V lost on 230 V gives 3 %.
      const dropPct = size && circuit.volts ? (chainDrop({ taps, ...line, rPerM: resistancePerM(circuit.material, size.mm2, tempC, factor) }) / circuit.volts) * 100 : 0;
      const ampacity = ampacityRows.get(size?.label ?? '') ?? null;
      // The proposed cable is sized for the breaker's rating, not for the present load. A voltage
      // of 0 goes in as 1.
      const better = pickSize({ system: sizes, ampacity: ampacityRows, minAmps: circuit.rating, material: circuit.material, tempC, factor, taps, ...line, volts: circuit.volts || 1, maxDropPct });
      if (better) proposals.push({ guid: circuit.guid, size: better.size, dropPct: better.dropPct, ampacityChecked: better.ampacityChecked });

      const problems: Problem[] = [];
      // The circuit's own name, tag and number are spread last and win over values of the same
      // key.
      const say = (status: Problem['status'], key: string, values: Record<string, unknown>) =>
        problems.push({ status, key, circuit: circuit.guid, values: { ...values, name: circuit.name, tag: boards.get(circuit.panel) ?? '', number: circuit.number } });
      // For the texts only: 16.26 is shown as 16.3, while the tests below compare the full value.
      const shown = (value: number) => String(Math.round(value * 10) / 10);
      if (amps > circuit.rating) say('fail', 'elc.problem.load', { amps: shown(amps), rating: circuit.rating });
      // Without a table value this test is skipped; checkCircuits adds a note when the whole table
      // is empty.
      if (ampacity !== null && ampacity < circuit.rating) say('fail', 'elc.problem.ampacity', { size: circuit.size, amps: ampacity, rating: circuit.rating });
      if (dropPct > maxDropPct) say('warn', 'elc.problem.drop', { pct: shown(dropPct), most: maxDropPct });
      if (!devices.length) say('warn', 'elc.problem.empty', {});
      // One failure outweighs any number of warnings.
      const status = problems.some((each) => each.status === 'fail') ? 'fail' : problems.length ? 'warn' : 'ok';
      return { ...circuit, devices, watts, amps, route: lengthM, dropPct, ampacity, status, problems };
    });
  // Devices that belong to some circuit; what remains, apart from the boards themselves, is
  // reported as unassigned.
  const taken = new Set(circuits.flatMap(({ devices }) => devices.map(({ guid }) => guid)));
  return {
    circuits,
    unassigned: all.filter(({ guid, kind }) => !isBoard(kind) && !taken.has(guid)),
    problems: circuits.flatMap(({ problems }) => problems),
    proposals,
    notes: circuits.length && !ampacityRows.size ? [t('elc.note.noampacity')] : [],
    settings,
  };
}

export interface PanelSchedule extends Listed {
  keys: string[]; // GlobalId of the circuit in each row
  phases: Record<Phase, number>; // W
}

/**
 * The cells of the rows and of the total below follow this order by position, so a new column
 * needs a cell in all three.
 */
const COLUMNS = ['number', 'name', 'poles', 'phase', 'breaker', 'cable', 'count', 'load', 'amps', 'length', 'drop', 'status', 'note'] as const;

/**
 * Pass `check` when listing several boards, or the whole model is calculated again for each.
 */
export function panelSchedule(w: ModelWriter, panel: string, { t, check = checkCircuits(w, { t }) }: { units?: string; t: Words; check?: CircuitCheck }): PanelSchedule {
  const own = check.circuits.filter((circuit) => circuit.panel === panel);
  const sum = (of: (circuit: CheckedCircuit) => number) => own.reduce((total, circuit) => total + of(circuit), 0);
  return {
    head: COLUMNS.map((column) => t(`elc.sch.${column}`)),
    rows: own.map((circuit) => [
      circuit.number,
      circuit.name,
      String(circuit.poles),
      phaseText(circuit),
      String(circuit.rating),
      cableText(circuit),
      String(circuit.devices.length),
      String(Math.round(circuit.watts)),
      circuit.amps.toFixed(1),
      circuit.route.toFixed(1),
      circuit.dropPct.toFixed(1),
      t(`elc.status.${circuit.status}`),
      circuit.problems.map(({ key, values }) => t(key, values)).join(' '),
    ]),
    total: [t('model.sch.total'), String(own.length), '', '', '', '', String(sum(({ devices }) => devices.length)), String(Math.round(sum(({ watts }) => watts))), '', '', '', '', ''],
    keys: own.map(({ guid }) => guid),
    phases: phaseLoads(own.map((circuit) => ({ ...circuit, devices: circuit.devices.map(({ guid }) => guid) })), own.flatMap(({ devices }) => devices)),
  };
}

export const phaseText = ({ poles, phase }: Pick<Circuit, 'poles' | 'phase'>): string => {
  // The poles take the phases in turn and wrap after L3: 2 poles from L3 give L3 and L1, sorted to
  // "L1 L3".
  const from = Number(phase.slice(1)) - 1;
  return Array.from({ length: poles }, (_, i) => `L${((from + i) % 3) + 1}`).sort().join(' ');
};

/**
 * A makeup text replaces everything else. Only a bare number gets the unit: "2.5" becomes "2.5 mm²
 * Cu", while "12 AWG" becomes "12 AWG Cu".
 */
export const cableText = ({ size, material, makeup }: Pick<Circuit, 'size' | 'material' | 'makeup'>): string => makeup || `${/^[\d.]+$/.test(size) ? `${size} mm²` : size} ${material === 'al' ? 'Al' : 'Cu'}`;

/// A schedule as a file, with further columns behind its own.
export function scheduleCsv({ head, rows, total, extra }: Listed & { extra?: Listed }): string {
  // Further columns are matched by row index, so `extra` must list its rows in the same order.
  const lines = [[...head, ...(extra?.head ?? [])], ...rows.map((row, i) => [...row, ...(extra?.rows[i] ?? [])]), [...total, ...(extra?.total ?? [])]];
  return lines.map((line) => `${line.map((cell) => csvCell(cell)).join(',')}\n`).join('');
}
