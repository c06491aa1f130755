/// The installation that is worked out: one supply, boards, circuits with their device and cable, and loads. Every
/// record passes through the cleaners here, whoever it comes from.

import { cleanRoutes, type Routes } from './trayfill';
import { atLeast0, fieldsOf, listOf, num, oneOf, positive, text } from './values';

export const LOAD_KINDS = ['general', 'light', 'socket', 'heating', 'motor', 'ev', 'it'] as const;
export const EARTHINGS = ['TN-S', 'TN-C-S', 'TT'] as const;

/**
 * Holds the fields of all three kinds at once. Those that the present kind doesn't use are kept,
 * so switching the kind and back loses nothing.
 */
export interface Device {
  kind: 'mcb' | 'relay' | 'table';
  ratingA: number | null;
  curve: string; // B, C, D of a breaker; SI, VI, EI, LTI of a relay
  tms: number;
  /**
   * A multiple of `ratingA`: the current from which the relay's curve is reckoned.
   */
  pickupX: number;
  /**
   * Also a multiple of `ratingA`; null means that the relay has no instantaneous step.
   */
  instX: number | null;
  instS: number; // s
  points: string; // amperes and seconds, a pair in each line
  pointsMin: string;
  /**
   * Multiple of the rating that surely trips the device. With null, `curves` takes 1.6 for a
   * table, 1.1 times the pickup for a relay and 1.45 for a breaker.
   */
  i2x: number | null;
  icuKA: number | null;
  i2t: number | null; // A²s
  curveName: string;
}

export interface Cable {
  /**
   * Null where no id was given; an exchange document then uses one derived from the circuit.
   */
  id: string | null;
  material: 'cu' | 'al';
  insulation: 'pvc' | 'xlpe';
  sizeMm2: number | null; // null: the calculation picks it
  peMm2: number | null; // null: as the line
  lengthM: number;
  table: string;
  ambientC: number | null;
  kGroup: number;
  kOther: number;
  parallel: number;
  xMohmPerM: number | null;
  method: string;
  /**
   * Ids of route segments, in the order in which they were ticked in the panel.
   */
  route: string[];
  odMm: number | null;
  cores: number | null;
  extraM: number;
  kFromRoute: boolean;
}

export interface Load {
  id: string;
  name: string;
  kind: (typeof LOAD_KINDS)[number];
  watts: number;
  pf: number;
  qty: number;
  factor: number;
  managedW: number | null; // what a controller lets all of them draw
  tag: string;
  /**
   * The id of a preset or lines of order and percent, as `parseSpectrum` reads them; empty for a
   * load without harmonics.
   */
  harm: string;
}

export interface Source {
  id: string;
  name: string;
  kind: 'transformer' | 'network';
  volts: number; // between lines; of a single phase to neutral
  phases: 1 | 3;
  earthing: (typeof EARTHINGS)[number];
  kva: number;
  ukPct: number;
  lossKW: number | null;
  ikKA: number; // what the network declares at the origin
  xr: number;
  zeOhm: number | null; // the earth-fault loop outside, where it is declared
  ra: number;
  rb: number;
  device: Device | null;
}

export interface Board {
  id: string;
  name: string;
  tag: string;
}

export interface Circuit {
  id: string;
  board: string;
  number: string;
  name: string;
  poles: number;
  phase: string; // A, B, C or several
  volts: number | null;
  /**
   * Empty if the circuit feeds no board. This is the only place where the tree of boards is kept.
   */
  feeds: string; // the board behind it, for a feeder
  device: Device;
  cable: Cable;
  loads: string[];
  rcdMA: number | null;
  diversity: number;
}

export interface CapacityTable {
  name: string;
  text: string;
  cite: string;
}

export interface Project {
  source: Source;
  boards: Board[];
  circuits: Circuit[];
  loads: Load[];
  /**
   * By the key of a requirement. A key that is missing here shows the requirement's own value in
   * the panel.
   */
  settings: Record<string, number>;
  tables: CapacityTable[];
  routes: Routes;
}

export const newId = (): string => `lv-${crypto.randomUUID()}`;

/**
 * Takes anything and fills the gaps, so callers may pass a part: `{ ratingA: 16 }` becomes a
 * breaker of 16 A with curve B.
 */
export function cleanDevice(given: unknown): Device {
  const { kind, ratingA, curve, tms, pickupX, instX, instS, points, pointsMin, i2x, icuKA, i2t, curveName } = fieldsOf(given);
  // Points arrive as text from the panel or as pairs from an exchange document: [[10, 5], [20, 1]]
  // becomes the lines "10, 5" and "20, 1". The outer cut is for the joined pairs, which don't pass
  // through `text`.
  const lines = (value: unknown) => (Array.isArray(value) ? value.map((pair) => (Array.isArray(pair) ? `${pair[0]}, ${pair[1]}` : '')).filter(Boolean).join('\n') : text(value, 4000)).slice(0, 4000);
  return {
    kind: oneOf(kind, ['mcb', 'relay', 'table'], 'mcb'),
    ratingA: positive(ratingA, null),
    curve: text(curve, 4).toUpperCase() || 'B',
    tms: positive(tms, 0.1),
    pickupX: positive(pickupX, 1),
    instX: positive(instX, null),
    instS: positive(instS, 0.05),
    points: lines(points),
    pointsMin: lines(pointsMin),
    i2x: positive(i2x, null),
    icuKA: positive(icuKA, null),
    i2t: positive(i2t, null),
    curveName: text(curveName, 80),
  };
}

/**
 * Counts end up whole and at least 1: 0.4 parallel cables round to 0 and are raised to 1.
 */
export function cleanCable(given: unknown): Cable {
  const { id, material, insulation, sizeMm2, peMm2, lengthM, table, ambientC, kGroup, kOther, parallel, xMohmPerM, method, route, odMm, cores, extraM, kFromRoute } = fieldsOf(given);
  // Kept apart because null, for an unknown number of cores, must get past the rounding.
  const count = positive(cores, null);
  return {
    id: text(id) || null,
    material: oneOf(material, ['cu', 'al'], 'cu'),
    insulation: oneOf(insulation, ['pvc', 'xlpe'], 'pvc'),
    sizeMm2: positive(sizeMm2, null),
    peMm2: positive(peMm2, null),
    lengthM: atLeast0(lengthM),
    table: text(table, 60),
    ambientC: num(ambientC, null),
    kGroup: positive(kGroup, 1),
    kOther: positive(kOther, 1),
    parallel: Math.max(1, Math.round(positive(parallel, 1))),
    xMohmPerM: num(xMohmPerM, null),
    method: text(method, 20),
    route: listOf(route).map((each) => text(each, 40)).filter(Boolean).slice(0, 60),
    odMm: positive(odMm, null),
    cores: count && Math.max(1, Math.round(count)),
    extraM: atLeast0(extraM),
    kFromRoute: kFromRoute === true,
  };
}

/**
 * `pf` ends above 0 and at most 1, which the harmonic study needs because it divides by it. A
 * quantity of 0 is allowed; a missing one becomes 1.
 */
export function cleanLoad(given: unknown): Load {
  const { id, name, kind, watts, pf, qty, factor, managedW, tag, harm } = fieldsOf(given);
  return {
    id: text(id) || newId(),
    name: text(name),
    kind: oneOf(kind, LOAD_KINDS, 'general'),
    watts: atLeast0(watts),
    pf: Math.min(1, positive(pf, 1)),
    qty: atLeast0(qty, 1),
    factor: Math.min(1, positive(factor, 1)),
    managedW: positive(managedW, null),
    tag: text(tag, 60),
    harm: text(harm, 800),
  };
}

function cleanSource(given: unknown): Source {
  const { id, name, kind, volts, phases, earthing, kva, ukPct, lossKW, ikKA, xr, zeOhm, ra, rb, device } = fieldsOf(given);
  // Only the number 1 means single phase, the text "1" doesn't. The default voltage follows from
  // it, 230 or 400 V.
  const single = phases === 1;
  return {
    id: text(id) || 'supply',
    name: text(name, 120),
    kind: oneOf(kind, ['transformer', 'network'], 'network'),
    volts: positive(volts, single ? 230 : 400),
    phases: single ? 1 : 3,
    earthing: oneOf(earthing, EARTHINGS, 'TN-S'),
    kva: positive(kva, 400),
    ukPct: positive(ukPct, 4),
    lossKW: positive(lossKW, null),
    ikKA: positive(ikKA, 6),
    xr: atLeast0(xr, 0.5),
    zeOhm: positive(zeOhm, null),
    ra: positive(ra, 100),
    rb: positive(rb, 1),
    device: device ? cleanDevice(device) : null,
  };
}

/**
 * Builds all records anew, so objects taken from an earlier project are no longer part of the
 * result; hold on to ids instead. Boards and loads come first because circuits are checked against
 * them.
 */
export function cleanProject(given: unknown): Project {
  const { source, boards, circuits, loads, settings, tables, routes } = fieldsOf(given);
  // Of records with the same id the last one wins, at the place of the first, as a Map keeps its
  // keys in order of insertion.
  const once = <T extends { id: string }>(list: T[]): T[] => [...new Map(list.map((each) => [each.id, each])).values()];
  const allBoards = once(listOf(boards).map((each): Board => {
    const { id, name, tag } = fieldsOf(each);
    return { id: text(id) || newId(), name: text(name), tag: text(tag, 60) };
  }));
  const allLoads = once(listOf(loads).map(cleanLoad));
  // The ids that circuits may refer to.
  const known = { boards: new Set(allBoards.map(({ id }) => id)), loads: new Set(allLoads.map(({ id }) => id)) };
  return {
    source: cleanSource(source),
    boards: allBoards,
    circuits: once(listOf(circuits).map((each): Circuit => {
      const { id, board, number, name, poles, phase, volts, feeds, device, cable, loads: own, rcdMA, diversity } = fieldsOf(each);
      // A feeder to an unknown board stays as a circuit that feeds nothing, while a circuit on an
      // unknown board is dropped by the filter at the end.
      const target = text(feeds);
      return {
        id: text(id) || newId(),
        board: text(board),
        number: text(number, 20),
        name: text(name),
        poles: Math.min(4, Math.max(1, Math.round(positive(poles, 1)))),
        phase: text(phase, 3),
        volts: positive(volts, null),
        feeds: known.boards.has(target) ? target : '',
        device: cleanDevice(device),
        cable: cleanCable(cable),
        loads: listOf(own).map((load) => text(load)).filter((load) => known.loads.has(load)),
        rcdMA: positive(rcdMA, null),
        diversity: Math.min(1, positive(diversity, 1)),
      };
    })).filter(({ board }) => known.boards.has(board)),
    loads: allLoads,
    settings: Object.fromEntries(Object.entries(fieldsOf(settings)).filter((pair): pair is [string, number] => typeof pair[1] === 'number' && Number.isFinite(pair[1]))),
    tables: listOf(tables).slice(0, 40).map((each) => {
      // Cables refer to a table by its name, so one without a name is dropped.
      const table = fieldsOf(each);
      return { name: text(table.name, 60), text: text(table.text, 20_000), cite: text(table.cite, 300) };
    }).filter(({ name }) => name),
    routes: cleanRoutes(routes),
  };
}
