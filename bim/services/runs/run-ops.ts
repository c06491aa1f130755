/// Drawing and changing runs. Each operation is one undo step: it writes definitions and brings the parts of the
/// storeys concerned into step. What cannot be laid out is refused, and nothing of it stays.

import type { Vector } from '../../../base/plane-frame';
import { op, refuse, type OpResult } from '../../write/operation';
import { storeyId } from '../../write/elements';
import type { ModelWriter } from '../../write/writer';
import { portsOfParts } from './ports';
import { regenMep } from './regen';
import { pipeRow, pipeRows, pipeSources, runVertices, sectionOf, type Run, type RunEnd, type RunFields, type ValveRecord } from './run';
import { findRun, makeRunElement, readRuns, relabel, writeDef, type RunSpec } from './store';
import { DEFAULT_CLASS, DUCT_SYSTEMS, isCarrier, PIPE_SYSTEMS, SYSTEM_MATERIALS, type RunKind } from './systems';
import { INLINE, OEM_KIND, products } from './valves';

// Drawing

const corner = ([x, y, z]: readonly number[]): Vector => [x, y, z || 0];

/// The first of a run's parts, else the run itself.
export const namesOf = ({ id, parts }: Pick<Run, 'id' | 'parts'>): OpResult => ({ id: parts[0] ?? id, ids: parts.length ? [...parts] : [id] });

/// What a run's end is tied to where it begins or ends on a connection. Equipment answers.
export const tieOf: ((w: ModelWriter, storey: number, kind: RunKind, p: Vector) => RunEnd)[] = [];

/// What has to be there before a run is joined to a connection.
export const readyEnd: ((w: ModelWriter, end: NonNullable<RunEnd>) => void)[] = [];

/// Writes a run without its parts.
function makeRun(w: ModelWriter, given: RunSpec): { id: number; guid: string; storey: number } {
  // Points and valves are copied along with the spec, because the ends are filled in below and the
  // caller's record must stay as it was. A corner without a height gets 0.
  const spec: RunSpec = { ...given, points: given.points.map(corner), valves: (given.valves ?? []).map((valve) => ({ ...valve })) };
  const storey = storeyId(w, spec.storey);
  // Ends are tied at the fallen vertices, not at the given points: over 8000 mm at a slope of 0.01
  // the far end lies 80 mm lower, and a connection has to be looked for there.
  const verts = runVertices({ points: spec.points, slope: spec.slope ?? 0 });
  const tie = (p: Vector | undefined) => (p ? (tieOf.map((ask) => ask(w, storey, spec.kind ?? 'pipe', p)).find((end) => end) ?? null) : null);
  // An end that the spec names wins; a null or absent one is looked up, and the first asker in
  // tieOf with an answer decides.
  spec.ends = [spec.ends?.[0] ?? tie(verts[0]), spec.ends?.[1] ?? tie(verts.at(-1))];
  for (const end of spec.ends) if (end) for (const ready of readyEnd) ready(w, end);
  const id = makeRunElement(w, storey, spec);
  // Callers find the run again by this guid, so it has to be set by the time makeRunElement
  // returns.
  return { id, guid: spec.guid!, storey };
}

/**
 * For use inside an operation that is already open; placeRun wraps it in one of its own. The run
 * is read again after regenMep, since its parts are made there, and without parts the run's own id
 * is returned.
 */
export function placeRunIn(w: ModelWriter, spec: RunSpec): OpResult & { made: Map<string, number> } {
  const { id, guid, storey } = makeRun(w, spec);
  regenMep(w, storey);
  return { ...namesOf(findRun(w, guid) ?? { id, parts: [] }), made: new Map([[guid, id]]) };
}

/// Runs that belong together, such as a network: their joints are made when all of them are there.
export const placeRuns = (specs: readonly RunSpec[]) =>
  op((w) => {
    const made = specs.map((spec) => makeRun(w, spec));
    // The set lays out a storey once, however many of the new runs stand on it.
    for (const storey of new Set(made.map((one) => one.storey))) regenMep(w, storey);
    // Unlike namesOf, a run without parts adds nothing here, so the id is null when no run got
    // any.
    const ids = made.flatMap(({ guid }) => findRun(w, guid)?.parts ?? []);
    return { id: ids[0] ?? null, ids };
  });

export const placeRun = (spec: RunSpec) => op((w) => placeRunIn(w, spec));

/// What a new run of a system starts with.
export function runDefaults(kind: RunKind, system: string, size = '', standard = 'us'): Partial<RunFields> & { system: string; slope: number } {
  // An unknown system falls back to 'supply', as it does to 'cw' for pipes below. Object.hasOwn
  // keeps inherited names such as 'toString' from passing as systems.
  if (kind === 'duct') return { system: Object.hasOwn(DUCT_SYSTEMS, system) ? system : 'supply', shape: 'rect', w: 300, h: 200, slope: 0 };
  const key = Object.hasOwn(PIPE_SYSTEMS, system) ? system : 'cw';
  const { mat: usual, drain } = PIPE_SYSTEMS[key];
  // The first pipe source that has a usual material for the system goes before the standard
  // tables.
  const own = pipeSources.map((source) => source.usual(key)).find((found) => found);
  if (own) {
    const rows = pipeRows(own.mat, '');
    // Takes the size asked for, else the first row at least 20 mm across (od is in inches), else
    // the first row. With no rows the size stays empty.
    const row = rows.find((each) => each.size === size) ?? rows.find(({ od }) => od * 25.4 >= 20) ?? rows[0];
    return { system: key, mat: own.mat, cls: '', size: row?.size ?? '', slope: drain ? leastSlope(row?.size ?? '') : 0, insulation: own.insulation };
  }
  // An unknown standard counts as 'us', and a system that the standard does not list gets its
  // usual material.
  const mat = (Object.hasOwn(SYSTEM_MATERIALS, standard) ? SYSTEM_MATERIALS[standard] : SYSTEM_MATERIALS.us)[key] ?? usual;
  const cls = DEFAULT_CLASS[mat] ?? '';
  const first = mat === 'pvc-esg' ? '100' : mat === 'pvc-sold' ? '25' : drain ? '3' : '3/4';
  // A wish counts only if the table has that size. Without one, a drain in a material other than
  // the two named above tries '3', other pipes '3/4', and then the first row of the table is
  // taken.
  const found = [size, first].find((each) => each && pipeRow(mat, cls, each)) ?? pipeRows(mat, cls)[0]?.size ?? '';
  return { system: key, mat, cls, size: found, slope: drain ? leastSlope(found) : 0, insulation: 0 };
}

/// The least fall of a drain by its size: a quarter inch a foot up to 2 1/2", an eighth up to 6", then a sixteenth.
export function leastSlope(size: string): number {
  const row = pipeRow('steel', '40', size) ?? pipeRow('pvc-esg', 'SN', size);
  // A size in neither table counts as 3 inches and so gets 1/96. An nps of 2 gives 1/48, 6 still
  // gives 1/96, and 8 gives 1/192.
  const inches = row?.nps ?? 3;
  return inches < 3 ? 1 / 48 : inches <= 6 ? 1 / 96 : 1 / 192;
}

// Changing

const found = (w: ModelWriter, guid: string): Run => findRun(w, guid) ?? refuse('mep.err.none');

/// Writes runs anew and brings their storeys into step.
function write(w: ModelWriter, runs: readonly Run[], named = true): void {
  // All definitions are written before any storey is laid out, so runs that meet are joined by
  // their new state. Changes to in-line items pass named as false and skip the relabelling.
  for (const run of runs) {
    writeDef(w, run.id, run);
    if (named) relabel(w, run.id, run);
  }
  for (const storey of new Set(runs.map((run) => run.storey))) regenMep(w, storey);
}

export const changeRun = (guid: string, changes: Partial<RunFields>) =>
  op((w) => {
    const run = found(w, guid);
    const next = { ...run, ...changes, ...(changes.points && { points: changes.points.map(corner) }) };
    // Refused before anything is written, when kind, material and size together give no section.
    if (!sectionOf(next)) refuse('mep.err.size');
    write(w, [next]);
    // Read again, because regenMep may have given the run other parts than the record in hand
    // lists.
    return namesOf(found(w, guid));
  });

export const removeRuns = (guids: readonly string[]) =>
  op((w) => {
    // Guids without a run are passed over; if none is left, the model is not touched.
    const gone = readRuns(w).filter(({ guid }) => guids.includes(guid));
    if (!gone.length) return { id: null, ids: [] };
    const parts = gone.flatMap((run) => run.parts);
    // The ports are looked up from the parts while these still exist, and go with them. The
    // storeys are then laid out again for the runs that remain.
    w.dropProduct([...portsOfParts(w, parts), ...parts, ...gone.map(({ id }) => id)]);
    for (const storey of new Set(gone.map((run) => run.storey))) regenMep(w, storey);
    return { id: null, ids: [] };
  });

/**
 * One run's new size: size is a name from the tables, w and h are sides in mm and count only for
 * ducts. Put both sides of a run in one entry, since each entry starts from the stored run and a
 * later one would replace the earlier.
 */
export interface SizeChange {
  guid: string;
  size?: string;
  w?: number;
  h?: number;
}

export function setRunSizesIn(w: ModelWriter, changes: readonly SizeChange[]): void {
  // The whole list is worked out before the first write, so one refused size stops them all. A
  // guid without a run is skipped.
  const next = changes.flatMap(({ guid, size, w: wide, h: high }): Run[] => {
    const run = findRun(w, guid);
    if (!run) return [];
    const sides = run.kind === 'duct' ? { ...(Number.isFinite(wide) && { w: wide }), ...(Number.isFinite(high) && { h: high }) } : {};
    const to = { ...run, ...(size !== undefined && { size: String(size) }), ...sides };
    // A conduit is kept as a duct with equal sides, so its trade size also sets them: '1' in 'emt'
    // gives w = h = 29.5.
    if (run.system === 'conduit' && size !== undefined) to.w = to.h = conduitOd(run.mat, String(size)) ?? refuse('mep.err.size');
    return sectionOf(to) ? [to] : refuse('mep.err.size');
  });
  write(w, next);
}

export const setRunSizes = (changes: readonly SizeChange[]) =>
  op((w) => {
    setRunSizesIn(w, changes);
    return { id: null, ids: [] };
  });

/// Outside diameters of conduits in mm by trade size: thin-walled (ANSI C80.3), and rigid as steel pipe.
const EMT: Record<string, number> = { '1/2': 17.9, '3/4': 23.4, '1': 29.5, '1-1/4': 38.4, '1-1/2': 44.2, '2': 55.8, '2-1/2': 73, '3': 88.9, '3-1/2': 101.6, '4': 114.3 };
export const CONDUIT_SIZES = Object.keys(EMT);
export function conduitOd(type: string, size: string): number | null {
  if (!Object.hasOwn(EMT, size)) return null;
  // An empty type counts as thin-walled. For other types a size missing from the steel table comes
  // out as 0, which becomes null so that callers refuse it.
  return type === 'emt' || !type ? EMT[size] : (pipeRow('steel', '40', size)?.od ?? 0) * 25.4 || null;
}

// In-line items

function fitting(run: Run, valve: ValveRecord): ValveRecord {
  // A product is judged by the kind it is based on, yet the valve returned keeps OEM_KIND and its
  // fam.
  const kind = valve.kind === OEM_KIND ? (products.of(valve.fam)?.base ?? refuse('mep.oem.err.gone')) : valve.kind;
  const on = Object.hasOwn(INLINE, kind) ? INLINE[kind].on : null;
  // A known item on the wrong kind of run gets a message of its own; unknown kinds and carriers
  // get the general one below.
  if (on && on !== run.kind) refuse(run.kind === 'duct' ? 'mep.err.valve.duct' : 'mep.err.valve.pipe');
  if (!on || isCarrier(run.system)) refuse('mep.err.valve');
  return valve;
}

export const addValve = (guid: string, s: number, kind: string, fam?: string, kpa?: number) =>
  op((w) => {
    const run = found(w, guid);
    // A regulator without a pressure above zero starts at 1.75.
    const more = kind === OEM_KIND ? { fam: fam ?? '' } : kind === 'regulator' ? { kpa: kpa && kpa > 0 ? kpa : 1.75 } : {};
    const valve = fitting(run, { s, kind, ...more });
    // Valves stay sorted by their distance along the run, and the other operations address them by
    // index in that order.
    write(w, [{ ...run, valves: [...run.valves, valve].sort((a, b) => a.s - b.s) }], false);
    return { id: null, ids: [] };
  });

export const replaceValve = (guid: string, index: number, kind: string, fam?: string) =>
  op((w) => {
    const run = found(w, guid);
    const old = run.valves[index] ?? refuse('mep.err.none');
    // Only the place is taken over from the old item, so the order holds without sorting; its fam
    // or kpa does not carry over.
    const valve = fitting(run, { s: old.s, kind, ...(kind === OEM_KIND && { fam: fam ?? '' }) });
    write(w, [{ ...run, valves: run.valves.with(index, valve) }], false);
    return { id: null, ids: [] };
  });

export const removeValve = (guid: string, index: number) =>
  op((w) => {
    const run = found(w, guid);
    // Needed before toSpliced, which would take the last valve for an index of -1 and pass
    // silently over one that is too large.
    if (!run.valves[index]) refuse('mep.err.none');
    write(w, [{ ...run, valves: run.valves.toSpliced(index, 1) }], false);
    return { id: null, ids: [] };
  });

export const setRegulatorKpa = (guid: string, index: number, kpa: number) =>
  op((w) => {
    const run = found(w, guid);
    const valve = run.valves[index] ?? refuse('mep.err.none');
    if (valve.kind !== 'regulator' || !(kpa > 0)) refuse('mep.err.valve');
    // Only the definition is written: the storey is not laid out again for a pressure. The test
    // above also refuses NaN.
    writeDef(w, run.id, { ...run, valves: run.valves.with(index, { ...valve, kpa }) });
    return { id: null, ids: [] };
  });

