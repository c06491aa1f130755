/// What else limits a site: how high the water may stand, and what water, power, gas and data the mains bring. Both are
/// annotations of the site with property sets of their own, kept in the site's axes and read in the world's.

import { refuse } from '../../../base/refusal';
import { polygonArea, type Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { I4, invert, pointThrough } from '../../ifc/geometry/math';
import { op } from '../../write/operation';
import { choice, fieldRows, label, length, ownSet, points, readFields, real, text, type ValuesOf } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { addToSite, markedWith } from '../terrain/marked';
import { siteMap } from '../terrain/ground-body';

/**
 * Reads, checks and writes flood levels and supply connections, and compares supply with demand.
 * Records outside the model hold world coordinates: writing turns points into the site's axes and
 * reading turns them back, so callers never handle site axes. Changes find their record by guid,
 * lay the change over what was read and write the whole record again, which puts it through the
 * same checks as a new one. The move functions take a writer directly and work inside an operation
 * already under way.
 */
export const FLOOD_PSET = 'Orvane_FloodLevel';
/**
 * Stored in the model and used to find the annotations again. Under another name, connections
 * already saved would no longer be read.
 */
export const UTILITY_PSET = 'Orvane_UtilityConnection';

/**
 * These strings are stored as the `Kind` of a connection, so renaming one affects saved models.
 * Their order is also the order in which shortages are listed.
 */
export const UTILITY_KINDS = ['water', 'sewer', 'power', 'gas', 'data'] as const;
export type UtilityKind = (typeof UTILITY_KINDS)[number];
/// The first unit is the usual one.
export const UTILITY_UNITS: Readonly<Record<UtilityKind, readonly string[]>> = { water: ['L/s', 'm³/h'], sewer: ['L/s', 'm³/h'], power: ['kW', 'A'], gas: ['kW', 'm³/h'], data: [] };
/**
 * The largest capacity accepted when a connection is written, in whichever unit it has.
 */
const MOST = 1e9;

/**
 * A missing level reads as NaN rather than 0, because 0 is a valid height; `readFloods` uses this
 * to drop sets that state no level.
 */
const FLOOD = { level: length('Level', NaN), freeboard: length('Freeboard', 0), area: points('Path'), reference: label('Reference') };
/**
 * The one table for both reading and writing, and the source of the types in `Utility`: a field
 * added here appears in the interface as well.
 */
const UTILITY = { kind: choice('Kind', ...UTILITY_KINDS), at: points('At'), capacity: real('Capacity'), unit: label('Unit'), reference: label('Reference'), note: text('Note') };

interface OnSite {
  id: number;
  guid: string;
  name: string;
}

export interface Flood extends OnSite {
  level: number; // mm
  freeboard: number; // mm above it that stay clear
  area: Point[] | null; // of the whole site when null
  reference: string;
}

/**
 * The table holds the position as a list of points, while a record has a single point or null, so
 * that field is taken out and declared anew.
 */
export interface Utility extends OnSite, Omit<ValuesOf<typeof UTILITY>, 'at'> {
  at: Point | null;
}

/**
 * World to site by default, as needed for writing; `back` inverts the map for reading. The two
 * directions must stay a pair, or a record would shift each time it is read and written again. A
 * map without an inverse falls back to the identity.
 */
const siteAxes = (w: ModelWriter, list: readonly Point[], back = false): Point[] => {
  const m = back ? (invert(siteMap(w)) ?? I4) : siteMap(w);
  return list.map(pointThrough(m));
};
const named = (w: ModelWriter, id: number): OnSite => ({ id, guid: w.guidOf(id) ?? '', name: (w.read.str(w.read.a(id, 'Name')) ?? '').trim() });

export function readFloods(w: ModelWriter): Flood[] {
  return markedWith(w, FLOOD_PSET, 'IFCANNOTATION').flatMap((id) => {
    const { level, freeboard, area, reference } = readFields(ownSet(w, id, FLOOD_PSET)!, FLOOD);
    // Fewer than three stored points are no ring, so the flood counts as one of the whole site,
    // with a null area. A negative or unreadable freeboard becomes 0.
    return Number.isFinite(level) ? [{ ...named(w, id), level: Number(level), freeboard: Math.max(0, freeboard || 0), area: area.length > 2 ? siteAxes(w, area, true) : null, reference }] : [];
  });
}

export function readUtilities(w: ModelWriter): Utility[] {
  return markedWith(w, UTILITY_PSET, 'IFCANNOTATION').flatMap((id) => {
    // An annotation that carries both property sets is left to the floods, so it isn't listed
    // twice.
    if (ownSet(w, id, FLOOD_PSET)) return [];
    const { at, ...fields } = readFields(ownSet(w, id, UTILITY_PSET)!, UTILITY);
    // Stored values are brought into range: a negative capacity becomes 0, a unit foreign to the
    // kind, such as kW for water, becomes empty, and only the first stored point counts as the
    // position. With no point the position is null.
    return [{ ...named(w, id), ...fields, capacity: Math.max(0, fields.capacity || 0), unit: UTILITY_UNITS[fields.kind].includes(fields.unit) ? fields.unit : '', at: siteAxes(w, at.slice(0, 1), true)[0] ?? null }];
  });
}

// Writing

const floodRows = (w: ModelWriter, { level, freeboard, area, reference }: Omit<Flood, keyof OnSite>) => fieldRows(w, FLOOD, { level, freeboard, area: siteAxes(w, area ?? []), reference });

/// The water level of the whole site; null takes it away. Floods of a part of the site stay as they are.
export const setFloodLevel = (change: { level?: number | null; freeboard?: number }) =>
  op((w) => {
    // A flood without an area is the one for the whole site; those with an area are not considered
    // here.
    const known = readFloods(w).find(({ area }) => !area);
    // Undefined means "leave as it is", null means "take away". A change of `{ freeboard: 300 }`
    // on a level of 1200 keeps the 1200; where no level exists yet it comes out null and nothing
    // is created.
    const level = change.level === undefined ? (known?.level ?? null) : change.level;
    if (level === null) {
      if (known) w.dropProduct([known.id]);
      return { id: null, ids: [] };
    }
    const freeboard = change.freeboard ?? known?.freeboard ?? 0;
    // Written as a negated comparison so that NaN is refused along with negative numbers;
    // `freeboard < 0` would let NaN through.
    if (!Number.isFinite(level) || !(freeboard >= 0)) refuse('model.err.length');
    // The existing annotation is used again, so setting the level repeatedly doesn't pile up
    // annotations.
    const id = known?.id ?? addToSite(w, { className: 'IFCANNOTATION', name: t('flood.name'), objectType: 'FloodLevel', predefined: 'USERDEFINED' }).id;
    w.upsertPset(id, FLOOD_PSET, floodRows(w, { level, freeboard, area: null, reference: known?.reference ?? '' }));
    return { id, ids: [id] };
  });

/**
 * Shared by placing, changing and moving. All checks come before the first write to the set or the
 * shape.
 */
function writeFlood(w: ModelWriter, id: number, flood: Omit<Flood, keyof OnSite>): void {
  const { level, freeboard, area } = flood;
  if (!Number.isFinite(level) || !(freeboard >= 0)) refuse('model.err.length');
  // The smallest area is 10 000 square units: a square of 100 by 100 just passes, one of 90 by 100
  // is refused. The absolute value makes either ring direction acceptable.
  if (area && (area.length < 3 || Math.abs(polygonArea(area)) < 1e4)) refuse('flood.err.area');
  w.upsertPset(id, FLOOD_PSET, floodRows(w, flood));
  // The outline is stored twice, as the path in the set and as the drawn curve. Reading uses the
  // path alone, so both must be written from the same ring to agree.
  if (area) w.setShape(id, [w.rep('annotation', 'Annotation', 'GeometricCurveSet', [w.make('IFCGEOMETRICCURVESET', [w.H(w.polyline2(siteAxes(w, area), true))])])]);
}

/// Water that stands on a part of the site only.
export const placeFloodArea = ({ points: area, level, freeboard = 0 }: { points: readonly Point[]; level: number; freeboard?: number }) =>
  op((w) => {
    // Adds a new annotation on every call, unlike the level of the whole site, so several parts
    // can have water levels of their own.
    const { id } = addToSite(w, { className: 'IFCANNOTATION', name: t('flood.part'), objectType: 'FloodLevel', predefined: 'USERDEFINED' });
    writeFlood(w, id, { level, freeboard, area: [...area], reference: '' });
    return { id, ids: [id] };
  });

export const changeFlood = (guid: string, change: Partial<Omit<Flood, keyof OnSite>>) =>
  op((w) => {
    const known = readFloods(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    // The change is spread last, so its fields win and the rest stay as read. A key present with
    // the value undefined would override too; leave out what shouldn't change.
    writeFlood(w, known.id, { ...known, ...change });
    return { id: known.id, ids: [known.id] };
  });

export const removeFloods = (guids: readonly string[]) =>
  op((w) => {
    // Guids are matched against the floods read, so a guid of another element is ignored instead
    // of removing that element.
    w.dropProduct(readFloods(w).flatMap(({ id, guid }) => (guids.includes(guid) ? [id] : [])));
    return { id: null, ids: [] };
  });

export function moveFloodsIn(w: ModelWriter, ids: ReadonlySet<number>, to: (p: Point) => Point): void {
  // A level for the whole site has no outline to move and is passed over. `to` receives and
  // returns world points.
  for (const flood of readFloods(w)) if (ids.has(flood.id) && flood.area) writeFlood(w, flood.id, { ...flood, area: flood.area.map(to) });
}

/**
 * The gate for every connection written. Data has no units, so its capacity and unit are reset
 * rather than refused. For the other kinds the unit must be one of the kind's own, and the
 * capacity lies from 0 to `MOST`; the negated test refuses NaN as well.
 */
function checked(record: Omit<Utility, keyof OnSite>): typeof record {
  if (record.kind === 'data') return { ...record, capacity: 0, unit: '' };
  if (!UTILITY_UNITS[record.kind].includes(record.unit)) refuse('utility.err.unit');
  if (!(record.capacity >= 0 && record.capacity <= MOST)) refuse('utility.err.capacity');
  return record;
}

function writeUtility(w: ModelWriter, id: number, record: Omit<Utility, keyof OnSite>): void {
  const { at, ...fields } = checked(record);
  // A null position is stored as an empty list, which reads back as null.
  w.upsertPset(id, UTILITY_PSET, fieldRows(w, UTILITY, { ...fields, at: siteAxes(w, at ? [at] : []) }));
}

/**
 * Without a unit the kind's usual one is taken, which works because `kind` is unpacked before that
 * default is evaluated. Capacity 0 stands for "not stated": the label omits it and the shortages
 * don't count it.
 */
export const addUtility = ({ kind, at, capacity = 0, unit = UTILITY_UNITS[kind][0] ?? '' }: { kind: UtilityKind; at: Point | null; capacity?: number; unit?: string }) =>
  op((w) => {
    const { id } = addToSite(w, { className: 'IFCANNOTATION', name: t(`utility.${kind}`), objectType: 'UtilityConnection', predefined: 'USERDEFINED' });
    writeUtility(w, id, { kind, at, capacity, unit, reference: '', note: '' });
    return { id, ids: [id] };
  });

/**
 * Id, guid and name are excluded, so a change can't alter which element it applies to.
 */
export type UtilityChange = Partial<Omit<Utility, keyof OnSite>>;

/// Another kind is measured in its own usual unit.
export const changeUtility = (guid: string, change: UtilityChange) =>
  op((w) => {
    const known = readUtilities(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const kind = change.kind ?? known.kind;
    // The order of the spreads matters: the new kind's usual unit replaces the old, and a unit
    // given in the change replaces that. Turning power of 100 A into gas gives 100 kW; the number
    // is carried over, not converted. The name is then set to the new kind's.
    writeUtility(w, known.id, { ...known, ...(kind !== known.kind && { unit: UTILITY_UNITS[kind][0] ?? '' }), ...change });
    if (kind !== known.kind) w.write({ ...w.touch(known.id), Name: w.L(t(`utility.${kind}`)) });
    return { id: known.id, ids: [known.id] };
  });

export function moveUtilitiesIn(w: ModelWriter, ids: ReadonlySet<number>, to: (p: Point) => Point): void {
  // Connections without a position have nothing to move and are skipped.
  for (const each of readUtilities(w)) if (ids.has(each.id) && each.at) writeUtility(w, each.id, { ...each, at: to(each.at) });
}

export const removeUtilities = (guids: readonly string[]) =>
  op((w) => {
    w.dropProduct(readUtilities(w).flatMap(({ id, guid }) => (guids.includes(guid) ? [id] : [])));
    return { id: null, ids: [] };
  });

// What the model needs

export type Needs = Partial<Record<UtilityKind, { value: number; unit: string }>>;

/**
 * One kind that falls short. Capacity and demand are both in `unit`, and the guids are those of
 * the connections that were counted.
 */
export interface Short {
  kind: UtilityKind;
  guids: string[];
  capacity: number;
  demand: number;
  unit: string;
}

/// The kinds of which the model needs more than all its connections bring. What is measured otherwise isn't compared.
export function shortages(utilities: readonly Utility[], needs: Needs): Short[] {
  return UTILITY_KINDS.flatMap((kind) => {
    const need = needs[kind];
    // Only connections with a stated capacity in the very unit of the need are added up. Without a
    // need for this kind the unit compared is undefined, which matches none.
    const own = utilities.filter((each) => each.kind === kind && each.capacity > 0 && each.unit === need?.unit);
    const capacity = own.reduce((sum, each) => sum + each.capacity, 0);
    // With no comparable connection the supply is unknown, not zero, so nothing is reported.
    // Connections of 1.5 and 2 L/s against a need of 4 report 3.5 of 4. The small margin absorbs
    // rounding: 0.1 + 0.7 comes out just under 0.8 and must still meet a need of 0.8.
    return need && own.length && need.value > capacity + 1e-9 ? [{ kind, guids: own.map(({ guid }) => guid), capacity, demand: need.value, unit: need.unit }] : [];
  });
}
