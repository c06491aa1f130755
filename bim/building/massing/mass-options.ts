/// Massing options: studies of a building's volume, kept side by side in named sets. One option of each set is
/// current, and only that one carries a space for every floor, so that whatever counts areas counts one of them.
/// Outlines are world coordinates in millimetres.

import { anticlockwise, polygonArea, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { apply, invert, pointThrough } from '../../ifc/geometry/math';
import { planToSite } from '../../model/site-axes';
import { settleFor } from '../../walls/settle';
import { addWall } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { predefinedType } from '../../write/elements';
import { addDrawnFloor, findFloor, writeFloorShape } from '../../floors/drawn-floors';
import { addLevel, readLevels, type Level } from '../../model/levels';
import { fieldRows, flag, identifier, inUse, label, length, ownSet, points, readFields, real, text } from '../../write/own-sets';
import { bodiesOf, FLOOR_HEIGHT, measure, type Prism } from './mass-faces';
import { addSpaceLine, spacesOf } from '../../write/space-line';

export const MASS_PSET = 'Orvane_Mass';
export const FLOOR_PSET = 'Orvane_MassFloor';
/**
 * One table serves reading and writing, so a field added here is known to both. The number of
 * floors is written as a whole number, with 1 standing in for null.
 */
const FIELDS = {
  option: label('Option'),
  set: label('OptionSet'),
  current: flag('Current'),
  massId: identifier('MassId'),
  pts: points('Points'),
  floors: { ...real('Floors', 1), type: 'IFCINTEGER', write: (n: number | null) => Math.round(n ?? 1) },
  height: length('Height', 0),
  base: length('Base', 0),
  floorAreas: text('FloorAreas'), // m², joined by ";"
  solid: text('Solid'), // of a reshaped mass, as JSON
  use: label('Use'),
  source: label('Source'),
  simplified: flag('Simplified'),
  storeys: text('Storeys'), // GlobalIds, the lowest first
};

export const DEFAULT_SET = 'Options';
/**
 * Too many floors are refused, whereas options beyond the limit in one call are cut off.
 */
export const LIMITS = { floors: 200, options: 50 };

export interface MassOption {
  id: number;
  guid: string;
  option: string;
  current: boolean;
  pts: Point[];
  solid: Prism[] | null; // when it was reshaped
  floors: number;
  height: number; // mm
  base: number; // mm in the world
  /**
   * Entity ids of the levels. The property set keeps their GlobalIds, and those that no longer
   * resolve are left out on reading.
   */
  storeys: number[];
  /**
   * Either one area for each floor or empty.
   */
  floorAreas_m2: number[];
  /**
   * Of the main body; further blocks add nothing to it.
   */
  footprint_m2: number;
  gross_m2: number;
  volume_m3: number;
  envelope_m2: number;
  simplified: boolean;
  /**
   * The option's GlobalId as it was made. Its floor spaces carry the same text, which is how they
   * are found again.
   */
  massId: string;
  spaces: number; // floor spaces that it has now
  use: string;
}

export interface OptionSet {
  set: string;
  options: MassOption[];
}

export interface MassSpec {
  set?: string;
  name?: string;
  pts: readonly Point[];
  floors?: number;
  floorHeight?: number; // mm
  use?: string;
  current?: boolean;
  floorAreas_m2?: readonly number[];
  simplified?: boolean;
  source?: string;
}

const clean = (words: unknown, most = 80): string => String(words ?? '').replace(/\s+/g, ' ').trim().slice(0, most);

// Reading

export function readOptionSets(w: ModelWriter): OptionSet[] {
  if (!inUse(w, MASS_PSET)) return [];
  const spaces = floorSpaces(w);
  const sets = new Map<string, MassOption[]>();
  for (const id of w.index.ofType('IFCBUILDINGELEMENTPROXY')) {
    const set = ownSet(w, id, MASS_PSET);
    if (!set) continue;
    const { option, set: name, current, pts, floors, height, base, massId, simplified, use, ...fields } = readFields(set, FIELDS);
    const solid = readSolid(fields.solid);
    const areas = fields.floorAreas.split(';').filter(Boolean).map(Number);
    // The floor height is taken from the record, so measuring splits the mass into the floors that
    // were stored and not into floors of the default height.
    const measured = measure({ bodies: solid ?? [{ pts, z0: base, h: height }] }, height / floors);
    // Stored areas count as a whole or not at all: a missing or unreadable entry drops the list,
    // and the measured area is used.
    const own = areas.length === floors && areas.every(Number.isFinite) ? areas : [];
    // The measures are spread first, so that the stored number of floors and the gross area chosen
    // below override them.
    const record: MassOption = {
      ...measured,
      id, guid: w.guidOf(id) ?? '', option, current, pts, solid, floors, height, base, massId, simplified, use,
      gross_m2: own.length && !solid ? own.reduce((sum, area) => sum + area, 0) : measured.gross_m2,
      floorAreas_m2: own,
      storeys: fields.storeys.split(';').flatMap((guid) => w.byGuid(guid) ?? []),
      spaces: spaces.get(massId)?.length ?? 0,
    };
    const key = name || DEFAULT_SET;
    sets.set(key, [...(sets.get(key) ?? []), record]);
  }
  return [...sets].map(([set, options]) => ({ set, options }));
}

/**
 * Reads the bodies of a reshaped mass back from JSON. One bad body, such as one with two points or
 * no height, rejects them all, and the caller falls back on the plain outline, base and height.
 */
function readSolid(json: string): Prism[] | null {
  if (!json) return null;
  try {
    const raw: unknown = JSON.parse(json);
    const bodies = (Array.isArray(raw) ? raw : []).map(({ p, z, h }: { p?: unknown; z?: unknown; h?: unknown }): Prism => ({ pts: p as Point[], z0: Number(z), h: Number(h) }));
    const good = ({ pts, z0, h }: Prism) => Array.isArray(pts) && pts.length > 2 && pts.every((q) => Array.isArray(q) && q.length === 2 && q.every(Number.isFinite)) && Number.isFinite(z0) && h > 0;
    return bodies.length && bodies.every(good) ? bodies : null;
  } catch {
    return null;
  }
}

/// The floor spaces of each mass, by the text that names it.
export function floorSpaces(w: ModelWriter): Map<string, number[]> {
  const found = new Map<string, number[]>();
  if (!inUse(w, FLOOR_PSET)) return found;
  for (const { id } of spacesOf(w)) {
    // Spaces without a mass in their property set are ordinary rooms and are passed over.
    const mass = ownSet(w, id, FLOOR_PSET)?.text('Mass');
    if (mass) found.set(mass, [...(found.get(mass) ?? []), id]);
  }
  return found;
}

/**
 * Reads the whole model on every call. The records are snapshots, so operations look an option up
 * again after they have written to it.
 */
const all = (w: ModelWriter): { set: string; option: MassOption }[] => readOptionSets(w).flatMap(({ set, options }) => options.map((option) => ({ set, option })));
const findOption = (w: ModelWriter, guid: string) => all(w).find(({ option }) => option.guid === guid) ?? refuse('model.err.gone');

export const solidOf = ({ solid, pts, base, height }: MassOption): Prism[] => solid ?? [{ pts, z0: base, h: height }];

/**
 * Carries the outline and the overall height, not the separate bodies of a reshaped option.
 */
export const specOf = ({ option, pts, floors, height, use, floorAreas_m2, simplified }: MassOption, set: string): MassSpec => ({
  set, name: option, pts, floors, floorHeight: height / floors, use, floorAreas_m2, simplified,
});

// Writing

export function cleanMass(raw: MassSpec): Required<MassSpec> {
  // Malformed points are dropped first, and what remains must still make an outline of three
  // points or more.
  const pts = raw.pts.filter((p) => Array.isArray(p) && p.length === 2 && p.every(Number.isFinite)).map(([x, y]): Point => [x, y]);
  const floors = Math.round(Number(raw.floors ?? 1));
  const floorHeight = Number(raw.floorHeight ?? FLOOR_HEIGHT);
  // The area is compared without its sign, since a clockwise outline is accepted here and turned
  // round below. NaN fails these comparisons and is refused with the rest.
  const good = pts.length > 2 && Math.abs(polygonArea(pts)) >= 10_000 && floors >= 1 && floors <= LIMITS.floors && floorHeight >= 1000 && floorHeight <= 20_000;
  if (!good) refuse('model.err.mass.shape');
  const areas = raw.floorAreas_m2 ?? [];
  return {
    set: clean(raw.set),
    name: clean(raw.name),
    pts: anticlockwise(pts),
    floors,
    floorHeight,
    use: clean(raw.use),
    current: !!raw.current,
    floorAreas_m2: areas.length === floors && areas.every((area) => Number.isFinite(area) && area >= 0) ? areas : [],
    simplified: !!raw.simplified,
    source: clean(raw.source, 40) || 'Halvyn',
  };
}

/**
 * Writes one extrusion for each body. The option is placed at the world's origin, so outlines and
 * heights go in as world coordinates.
 */
function writeMass(w: ModelWriter, id: number, bodies: readonly Prism[]): void {
  w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', bodies.map(({ pts, z0, h }) => w.extrude(w.profile(pts), z0, h)))]);
}

function addOption(w: ModelWriter, spec: Required<MassSpec>): { id: number; guid: string } {
  const levels = readLevels(w);
  const [base] = levels;
  const taken = new Set(all(w).map(({ option }) => option.option));
  let name = spec.name;
  // An unnamed option gets the first free number above the count of names in all sets: with three
  // names taken it starts at 4 and goes on while that name exists.
  for (let n = taken.size + 1; !name; n++) if (!taken.has(t('mass.name', { n }))) name = t('mass.name', { n });
  const globalId = w.gid();
  const height = spec.floors * spec.floorHeight;
  const id = w.makeNamed('IFCBUILDINGELEMENTPROXY', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    ObjectType: w.L('Mass'),
    ObjectPlacement: w.H(w.placeAt(null, 0, 0, 0)),
    CompositionType: predefinedType(w, 'IFCBUILDINGELEMENTPROXY', 'ELEMENT'),
    PredefinedType: predefinedType(w, 'IFCBUILDINGELEMENTPROXY', 'USERDEFINED'),
  });
  w.noteGuid(globalId, id);
  const guid = w.guidOf(id) ?? '';
  if (base) w.contain(id, base.id);
  // Without any level the mass stands at 0 and is contained in none.
  const elevation = base?.elevation ?? 0;
  writeMass(w, id, [{ pts: spec.pts as Point[], z0: elevation, h: height }]);
  const { name: _, floorHeight: __, set, floorAreas_m2, pts, ...fields } = spec;
  // Written as not current even if the spec asks for it, so that makeCurrent below does the whole
  // switch: it clears the previous option, sets the flag and writes the spaces.
  w.upsertPset(id, MASS_PSET, fieldRows(w, FIELDS, {
    ...fields,
    pts: [...pts],
    option: name,
    set: set || DEFAULT_SET,
    current: false,
    massId: guid,
    height,
    base: elevation,
    floorAreas: floorAreas_m2.join(';'),
    storeys: levels.slice(0, spec.floors).map((level) => level.guid).join(';'),
  }));
  // a set always has one option that counts
  const own = readOptionSets(w).find((each) => each.set === (set || DEFAULT_SET))!;
  if (spec.current || !own.options.some((each) => each.current)) makeCurrent(w, guid);
  return { id, guid };
}

export const addMassOptions = (specs: readonly MassSpec[]) =>
  op((w) => {
    // All specs are checked before the first one is written.
    const cleaned = specs.slice(0, LIMITS.options).map(cleanMass);
    if (!cleaned.length) refuse('model.err.mass.none');
    const made = cleaned.map((spec) => addOption(w, spec));
    return { id: made[0].id, ids: made.map(({ id }) => id), guids: made.map(({ guid }) => guid) };
  });
export const addMassOption = (spec: MassSpec) => addMassOptions([spec]);

/// A space for every floor of an option, in place of those that it has, and how many there are.
export function writeSpaces(w: ModelWriter, option: MassOption): number {
  // The old spaces go first; otherwise the floors would be counted twice.
  dropSpaces(w, option);
  const levels = readLevels(w);
  const own = option.storeys.flatMap((id) => levels.find((level) => level.id === id) ?? []);
  // When none of the option's own storeys is left, all levels of the model serve instead.
  const on = own.length ? own : levels;
  if (!on.length) return 0;
  const height = option.height / option.floors;
  for (let k = 0; k < option.floors; k++) {
    // Floors beyond the last level share it.
    const storey = on[Math.min(k, on.length - 1)];
    const id = addSpaceLine(w, storey.id, { number: `${option.option} ${t('mass.floor')} ${k + 1}`, name: option.option, objectType: 'MassingFloor' });
    const placement = w.read.r(id, 'ObjectPlacement');
    // The offset is relative to the storey. With floors of 3000 from 0 and a last level at 6000,
    // the fourth floor gets 0 + 3 × 3000 - 6000 = 3000.
    if (placement !== undefined) w.movePlacement(placement, 0, 0, on[0].elevation + k * height - storey.elevation);
    // The list has an entry for each floor or none, so either all floors take their own area or
    // all take the footprint. It is turned from m² to mm² for the quantity.
    const area = option.floorAreas_m2[k] ?? option.footprint_m2;
    w.upsertQto(id, 'Qto_SpaceBaseQuantities', [
      ['GrossFloorArea', 'area', area * 1e6],
      ['Height', 'length', height],
    ]);
    w.upsertPset(id, FLOOR_PSET, [
      ['Mass', 'IFCLABEL', option.massId],
      ['Floor', 'IFCINTEGER', k + 1],
    ]);
  }
  return option.floors;
}

function dropSpaces(w: ModelWriter, { massId }: MassOption): void {
  const spaces = floorSpaces(w).get(massId);
  if (spaces?.length) w.dropProduct(spaces);
}

/// Makes an option the one of its set that counts.
export function makeCurrent(w: ModelWriter, guid: string): void {
  // Leaves exactly this option of the set flagged and carrying spaces. Options that already have
  // the right flag are not written again.
  const { set } = findOption(w, guid);
  for (const option of readOptionSets(w).find((each) => each.set === set)!.options) {
    const chosen = option.guid === guid;
    if (option.current !== chosen) w.upsertPset(option.id, MASS_PSET, fieldRows(w, FIELDS, { current: chosen }));
    if (!chosen && option.spaces) dropSpaces(w, option);
    // Spaces are made when their number differs from the floors, so choosing the current option
    // again leaves them alone. A reshape may keep the number but change areas, which is why it
    // rewrites them itself.
    if (chosen && option.spaces !== option.floors) writeSpaces(w, option);
  }
}

/// After an option left its set, the first of the others takes its place.
function fillPlace(w: ModelWriter, set: string): void {
  // Reads the sets afresh, so it has to run after the option was moved or removed. A set that lost
  // its last option is not found, and nothing happens.
  const left = readOptionSets(w).find((each) => each.set === set)?.options ?? [];
  if (left.length && !left.some(({ current }) => current)) makeCurrent(w, left[0].guid);
}

const result = (id: number | null) => ({ id, ids: id === null ? [] : [id] });

export const setCurrentOption = (guid: string) =>
  op((w) => {
    makeCurrent(w, guid);
    return result(w.byGuid(guid));
  });

export const renameOption = (guid: string, changes: { name?: string; set?: string }) =>
  op((w) => {
    const { set, option } = findOption(w, guid);
    // A name left out means no change, while one that is blank after cleaning is refused. A blank
    // set name below falls back to the default set instead.
    const name = changes.name === undefined ? null : clean(changes.name) || refuse('model.err.massopt.name');
    const target = changes.set === undefined ? set : clean(changes.set) || DEFAULT_SET;
    if (name) w.write({ ...w.touch(option.id), Name: w.L(name) });
    const moves = target !== set;
    // An option that moves arrives as not current, so one that already counts in the target set
    // keeps its place.
    w.upsertPset(option.id, MASS_PSET, fieldRows(w, FIELDS, { ...(name ? { option: name } : {}), ...(moves ? { set: target, current: false } : {}) }));
    if (moves) {
      // The spaces must go before the places are filled, or the option would still be counted
      // beside the current one of its new set.
      if (option.current) dropSpaces(w, option);
      fillPlace(w, set);
      // Makes the moved option current if nobody in the target set is, which writes its spaces
      // anew.
      fillPlace(w, target);
    }
    return result(option.id);
  });

export const removeMassOptions = (guids: readonly string[]) =>
  op((w) => {
    for (const guid of guids) {
      // Looked up inside the loop, since removing one option may just have made the next one
      // current. Removing A and B from A, B, C thus passes the place to B and then to C.
      const { set, option } = findOption(w, guid);
      dropSpaces(w, option);
      w.dropProduct([option.id]);
      if (option.current) fillPlace(w, set);
    }
    return result(null);
  });
export const removeMassOption = (guid: string) => removeMassOptions([guid]);

/// Gives an option new bodies, or another number of floors.
export const reshapeOption = (guid: string, { bodies, floors, floorHeight }: { bodies?: readonly Prism[]; floors?: number; floorHeight?: number }) =>
  op((w) => {
    const { option } = findOption(w, guid);
    const each = floorHeight ?? option.height / option.floors;
    const count = Math.round(floors ?? option.floors);
    if (!(count >= 1 && count <= LIMITS.floors && each >= 1000 && each <= 20_000)) refuse('model.err.mass.shape');
    // What the new floors add to the height: from three floors of 3000 to two it is -3000. The
    // main body alone takes up the difference, keeping at least 1 mm; given bodies are used as
    // they are.
    const grown = count * each - option.height;
    const solid = bodies ?? solidOf(option).map((body, i) => (i || !grown ? body : { ...body, h: Math.max(1, body.h + grown) }));
    const [main] = solid;
    // A single body on the old base is fully described by outline, base and height. One whose
    // underside moved is kept as JSON, because the stored base is not rewritten here.
    const plain = solid.length === 1 && main.z0 === option.base;
    writeMass(w, option.id, solid);
    const height = bodies ? Math.max(...solid.map(({ z0, h }) => z0 + h)) - Math.min(...solid.map(({ z0 }) => z0)) : count * each;
    // Given bodies decide the floors by their overall height. With floors of 3000, a mass pulled
    // up to 10,000 keeps 3, and each is then 3333 high.
    const now = bodies ? Math.max(1, Math.round(height / each)) : count;
    w.upsertPset(option.id, MASS_PSET, fieldRows(w, FIELDS, {
      pts: main.pts,
      height,
      floors: now,
      floorAreas: '',
      solid: plain ? '' : JSON.stringify(solid.map(({ pts, z0, h }) => ({ p: pts, z: z0, h }))),
      storeys: readLevels(w).slice(0, now).map((level) => level.guid).join(';'),
    }));
    // The option is read again, as the record from the start still has the old floors and
    // footprint.
    if (option.current) writeSpaces(w, findOption(w, guid).option);
    return result(option.id);
  });

/// Builds an option: outer walls and a floor on every storey, with the levels that are missing. What is built counts
/// by itself, so no option of the set does any more, until one is chosen again.
export const developOption = (guid: string, typeKey = 'generic-200') =>
  op((w) => {
    const { option, set } = findOption(w, guid);
    for (const counted of readOptionSets(w).find((one) => one.set === set)!.options.filter(({ current }) => current)) {
      w.upsertPset(counted.id, MASS_PSET, fieldRows(w, FIELDS, { current: false }));
      dropSpaces(w, counted);
    }
    const each = option.height / option.floors;
    const bodies = bodiesOf({ bodies: solidOf(option) });
    const base = Math.min(...bodies.map(({ z0 }) => z0));
    const levels: Level[] = [];
    // One level more than there are floors, because the walls of the top floor need a level to end
    // at.
    for (let k = 0; k <= option.floors; k++) levels.push(levelAt(w, base + k * each, each));
    const ids: number[] = [];
    for (let k = 0; k < option.floors; k++) {
      const [storey, above] = [levels[k], levels[k + 1]];
      // Walls and floors are drawn in the storey's own axes, so world points go through the
      // inverse of its placement. If there is no inverse they are used unchanged.
      const back = invert(w.storeyWorld(storey.id));
      const plan = ([x, y]: Point): Point => (back ? (apply(back, x, y, 0).slice(0, 2) as Point) : [x, y]);
      const middle = base + (k + 0.5) * each;
      // A body has a floor where the storey's mid-height falls within it, the same rule by which
      // measure counts. A block from 0 to 4500 with storeys of 3000 is met at 1500 and at 4500, so
      // it gets two.
      for (const { pts } of bodies.filter(({ z0, h }) => z0 <= middle && middle <= z0 + h)) {
        const outline = pts.map(plan);
        // Outlines run anticlockwise, so the outside of each wall is on its right.
        outline.forEach((a, i) => ids.push(addWall(w, { storey: storey.id, a, b: outline[(i + 1) % outline.length], typeKey, topLevel: above.guid, extSide: 'right' }).id));
        const floor = addDrawnFloor(w, { storey: storey.id, points: outline });
        writeFloorShape(w, findFloor(w, floor.guid));
        ids.push(floor.id);
      }
    }
    // Settling comes once at the end, when the walls and floors of every storey are there.
    settleFor(w, levels.map(({ id }) => id));
    return { id: ids[0] ?? null, ids };
  });

function levelAt(w: ModelWriter, elevation: number, height: number): Level {
  // A level less than 100 mm away is used instead of a new one. It is searched for again after
  // adding, to return the record as the model now gives it.
  const near = () => readLevels(w).find((level) => Math.abs(level.elevation - elevation) < 100);
  const found = near();
  if (found) return found;
  addLevel(w, { name: t('model.level.name', { n: readLevels(w).length }), elevation, height });
  return near()!;
}

/// The footprints of the options that count, in the site's axes. A model without a site has none.
export function optionFootprints(w: ModelWriter, name: (option: MassOption, set: string) => string = ({ option }) => option): { id: string; label: string; poly: Point[] }[] {
  const lowest = readLevels(w).toSorted((a, b) => a.elevation - b.elevation)[0];
  const toPlan = lowest && invert(w.storeyWorld(lowest.id));
  // Also empty when there is no level or its placement cannot be inverted, since the outlines pass
  // through the lowest storey's axes on their way to the site's.
  if (!toPlan || !w.index.ofType('IFCSITE').length) return [];
  const onSite = (outline: readonly Point[]) => planToSite(w, lowest.id, outline.map(pointThrough(toPlan)));
  return all(w)
    .filter(({ option }) => option.current)
    .flatMap(({ option, set }) => solidOf(option).map(({ pts }) => ({ id: option.guid, label: name(option, set), poly: onSite(pts) })));
}
