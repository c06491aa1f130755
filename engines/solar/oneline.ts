/// The system in one line: arrays, inverters, the board and the grid, with the wire and the protection between them.

import type { Inverter, PvProblem, SystemDesign } from './strings';

/// Factors and tables that a country's code gives. These are a beginning, not a statement of any code.
export interface WireCode {
  /**
   * Array circuits take this times `contFactor`, with the default code 1.25 × 1.25 = 1.5625.
   */
  iscFactor: number; // more sun than at standard conditions
  contFactor: number; // current that flows for hours
  /**
   * Used alone on the circuits from the inverters to the board and on to the grid.
   */
  acFactor: number;
  /**
   * The first entry that is large enough wins, so a list out of order would give a needlessly
   * thick wire.
   */
  wire: { size: string; amps: number }[]; // the smallest first
  /**
   * Ascending as well, for the same reason.
   */
  ocpd: number[]; // A
}

export const DEFAULT_CODE: WireCode = {
  iscFactor: 1.25, contFactor: 1.25, acFactor: 1.25,
  wire: [[4, 34], [6, 44], [10, 61], [16, 82], [25, 108], [35, 135], [50, 168], [70, 207], [95, 250], [120, 292]].map(([mm2, amps]) => ({ size: `${mm2} mm²`, amps })),
  ocpd: [10, 15, 20, 25, 32, 40, 50, 63, 80, 100, 125, 160, 200, 250],
};

export interface OnelinePlan {
  name: string;
  design: SystemDesign;
  /**
   * One type for the whole system: its power is applied to every inverter of the design.
   */
  inverter: Inverter;
  /**
   * With three phases this is the voltage between lines, as the current is divided by √3.
   */
  ac: { voltage: number; phases: 1 | 3 };
  panel: string;
  code: WireCode;
  words: { inverter: string; grid: string }; // what they are called
}

export interface OnelineNode {
  id: string;
  kind: 'array' | 'inverter' | 'panel' | 'grid';
  label: string;
  col: number;
  /**
   * May be a fraction, as shorter columns are centred on the longest.
   */
  row: number;
  rating: string;
}

export interface OnelineEdge {
  id: string;
  from: string;
  to: string;
  circuit: string;
  current: number; // A
  /**
   * Null when no size in the table carries the current; `ocpd` is null likewise.
   */
  wire: string | null;
  ocpd: number | null;
  label: string;
  over: boolean; // beyond the tables
  /**
   * The current after its factors, rounded for display; wire and device are chosen by the
   * unrounded value.
   */
  required: number; // A
}

export interface OnelineDiagram {
  name: string;
  nodes: OnelineNode[];
  edges: OnelineEdge[];
  notes: { key: string }[];
  code: WireCode;
  totals: { modules: number; strings: number; inverters: number; kwp: number; acKw: number };
}

const to = (value: number, digits: number) => Math.round(value * 10 ** digits) / 10 ** digits;

export function buildOneline({ name, design, inverter, ac, panel, code, words }: OnelinePlan): OnelineDiagram {
  const { arrays, inverters } = design;
  // Sizes one circuit: the factored current picks the device, and the device's rating picks the
  // wire. With the default code a module of 14 A gives 14 × 1.5625 = 21.875 A, so a 25 A device
  // and the 4 mm² wire, which carries 34 A.
  const edge = (from: string, into: string, circuit: string, current: number, factor: number): OnelineEdge => {
    const required = current * factor;
    const ocpd = code.ocpd.find((amps) => amps >= required) ?? null;
    // the device protects the wire too
    const wire = code.wire.find(({ amps }) => amps >= (ocpd ?? required))?.size ?? null;
    // The label leaves out whatever was not found. At 260 A the default code has no device but
    // still a 120 mm² wire, and the edge counts as `over` because one of the two is missing.
    return { id: `${from}-${into}`, from, to: into, circuit, current: to(current, 2), wire, ocpd, label: [circuit, wire, ocpd && `${ocpd} A`].filter(Boolean).join(' · '), over: !wire || !ocpd, required: to(required, 2) };
  };
  // Current of one inverter at full power, taking volts times amps as watts: 10 kW at 400 V on
  // three phases is about 14.4 A.
  const acAmps = (inverter.pacKw * 1000) / (ac.voltage * (ac.phases === 3 ? Math.sqrt(3) : 1));
  const volts = `${ac.phases === 3 ? '3~' : '1~'} ${ac.voltage} V`;
  // Row at the centre of the taller column, shared by the board and the grid. Three arrays and one
  // inverter give 1, so the arrays stand on rows 0, 1 and 2 and the inverter on 1.
  const middle = (Math.max(arrays.length, inverters.length) - 1) / 2;
  const rowOf = (count: number, i: number) => middle + i - (count - 1) / 2;
  // Node ids count from 1 by position and the edges rebuild the same ids, so both must keep the
  // order of `design`. An array's `on` refers to inverters from 0, hence the 1 added there.
  return {
    name,
    nodes: [
      ...arrays.map(({ name: label, count, module }, i): OnelineNode => ({ id: `array${i + 1}`, kind: 'array', label, col: 0, row: rowOf(arrays.length, i), rating: `${count} × ${module.wp} W` })),
      ...inverters.map((_, i): OnelineNode => ({ id: `inverter${i + 1}`, kind: 'inverter', label: `${words.inverter} ${i + 1}`, col: 1, row: rowOf(inverters.length, i), rating: `${inverter.pacKw} kW` })),
      { id: 'panel', kind: 'panel', label: panel, col: 2, row: middle, rating: volts },
      { id: 'grid', kind: 'grid', label: words.grid, col: 3, row: middle, rating: volts },
    ],
    edges: [
      ...arrays.flatMap(({ on, strings, module }, i) => on.map(({ inverter: at, count }) => edge(`array${i + 1}`, `inverter${at + 1}`, `${count} × ${strings.n}`, module.isc, code.iscFactor * code.contFactor))),
      ...inverters.map((_, i) => edge(`inverter${i + 1}`, 'panel', volts, acAmps, code.acFactor)),
      edge('panel', 'grid', volts, acAmps * inverters.length, code.acFactor),
    ],
    notes: [{ key: 'pv.note.code' }],
    code,
    totals: {
      modules: arrays.reduce((sum, { strings }) => sum + strings.n * strings.count, 0), strings: arrays.reduce((sum, { strings }) => sum + strings.count, 0), inverters: inverters.length,
      kwp: to(inverters.reduce((sum, { kwp }) => sum + kwp, 0), 2), acKw: to(inverter.pacKw * inverters.length, 2),
    },
  };
}

/**
 * Turns each edge beyond the tables into an error whose `part` is the edge's id, so a caller can
 * find it in the diagram. An end without a node is named by its id.
 */
export const onelineProblems = ({ nodes, edges }: OnelineDiagram): PvProblem[] => {
  const labelOf = (id: string) => nodes.find((node) => node.id === id)?.label ?? id;
  return edges.filter(({ over }) => over).map(({ id, from, to: into, required }) => ({ code: 'over', severity: 'error', part: id, vars: { from: labelOf(from), to: labelOf(into), amps: to(required, 1) } }));
};

/**
 * Typed by every node kind, so a new kind does not compile until it has a symbol here.
 */
const SYMBOL: Record<OnelineNode['kind'], string> = { array: 'pv.array', inverter: 'pv.inverter', panel: 'panel.board', grid: 'utility' };

/// The record by which the drafting tools draw the same diagram on a sheet.
export const onelineRecord = ({ name, nodes, edges, notes, code, totals }: OnelineDiagram) => ({
  format: 'orvane-pv-oneline',
  version: 1,
  name,
  units: { current: 'A', voltage: 'V', power: 'kW' },
  nodes: nodes.map(({ id, kind, label, col, row, rating }) => ({ id, kind, symbol: SYMBOL[kind], label, col, row, rating })),
  edges: edges.map(({ id, from, to: into, circuit, current, wire, ocpd, label }) => ({ id, from, to: into, circuit, current, wire, ocpd, label })),
  notes: notes.map(({ key }) => key),
  code,
  totals,
});
