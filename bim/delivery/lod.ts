/// How far each element is developed: its own level, that of its type, or the highest once it was measured on site.

import { refuse } from '../../base/refusal';
import type { LoadedModel } from '../model/types';
import type { Codes } from '../project/classify/classify';
import { classificationIndex, codesOf } from '../project/classify/classify-model';
import { isLod, LODS } from '../walls/type-swap';
import { readWalls } from '../walls/wall-model';
import { elementType } from '../assemblies/element-types';
import { laidElements } from '../assemblies/laid';
import { op } from '../write/operation';
import type { Row } from '../write/line-writer';
import type { ModelWriter } from '../write/writer';
import { dropProperties } from './tags';
import { FIELD_LOD, readRecord, type Verification } from './verify';

export { isLod, LODS };
export const LOD_PSET = 'Orvane_Development';
/**
 * Searched in this order, and the first set with a readable level wins.
 */
const TYPE_PSETS = [LOD_PSET, 'LOD', 'Pset_LOD'];
/// What is developed apart from one another.
export const PARTS = ['geometry', 'information', 'documentation'] as const;
export type Part = (typeof PARTS)[number];
/**
 * Reading and writing both take their property names from here, so the two can't drift apart.
 */
const PROPERTY: Record<'lod' | Part, string> = { lod: 'LOD', geometry: 'LODGeometry', information: 'LODInformation', documentation: 'LODDocumentation' };

/// "300", "LOD 300" or 300 as a level.
export function parseLod(value: unknown): number | null {
  // Exactly three digits are accepted, with or without the prefix and in either case: "lod350"
  // gives 350, while "35" and "3000" give null.
  const number = Number(/^\s*(?:LOD\s*)?(\d{3})\s*$/i.exec(String(value ?? ''))?.[1] ?? NaN);
  return isLod(number) ? number : null;
}

export interface LodRecord {
  lod: number | null;
  parts: Record<Part, number | null>;
}

/**
 * An element without the set is read as an empty one, so all four levels come back null.
 */
export function readLod(w: ModelWriter, id: number): LodRecord {
  const set = w.readPset(id, LOD_PSET) ?? {};
  const level = (name: keyof typeof PROPERTY) => parseLod(set[PROPERTY[name]]);
  return { lod: level('lod'), parts: { geometry: level('geometry'), information: level('information'), documentation: level('documentation') } };
}

/// Sets levels; null takes one off, and what is left out stays.
export function setLod(guids: readonly string[], patch: Partial<Record<'lod' | Part, number | null>>) {
  const given = Object.entries(patch) as ['lod' | Part, number | null][];
  // Checked before the operation is built, so one bad level refuses the whole patch.
  if (given.some(([, level]) => level !== null && !isLod(level))) refuse('lod.err.level');
  return op((w) => {
    // Repeated GlobalIds are folded into one. All are resolved before the first write, so a
    // missing element refuses the change while nothing has been altered.
    const ids = [...new Set(guids)].map((guid) => w.productByGuid(guid) ?? refuse('model.err.gone'));
    if (!ids.length) refuse('model.err.gone');
    // The patch is split in two: { lod: 300, geometry: null } writes LOD and takes LODGeometry
    // off. Properties it doesn't name are in neither group and stay as they are.
    const rows = given.flatMap(([name, level]): Row[] => (level === null ? [] : [[PROPERTY[name], 'IFCINTEGER', level]]));
    const off = new Set(given.flatMap(([name, level]) => (level === null ? [PROPERTY[name]] : [])));
    for (const id of ids) {
      if (off.size) dropProperties(w, id, LOD_PSET, off);
      if (rows.length) w.upsertPset(id, LOD_PSET, rows);
    }
    return { id: ids[0], ids };
  });
}

/// The level that a type states in the file.
function typeLod(w: ModelWriter, type: number): number | null {
  for (const name of TYPE_PSETS) {
    // A set that exists but holds no readable level doesn't end the search; the next name is
    // tried.
    const level = parseLod(w.readPset(type, name)?.LOD);
    if (level !== null) return level;
  }
  return null;
}

/// The levels that the application's own types give their elements, by GlobalId.
function ownTypeLods(w: ModelWriter): Map<string, number> {
  const found = new Map<string, number>();
  // Walls carry the level on their assembly. The laid elements follow and would replace an entry
  // with the same GlobalId.
  for (const { guid, assembly } of readWalls(w)) if (isLod(assembly?.lod)) found.set(guid, assembly.lod);
  const types = new Map<string, unknown>();
  for (const { kind, guid, typeKey } of laidElements(w)) {
    if (kind === 'room' || !typeKey) continue;
    const key = `${kind} ${typeKey}`;
    // Tested with has, so a type without a level is remembered too and isn't looked up again for
    // each of its elements.
    if (!types.has(key)) types.set(key, elementType(kind, typeKey, w)?.lod);
    const lod = types.get(key);
    if (isLod(lod)) found.set(guid, lod);
  }
  return found;
}

/**
 * The level here is the one that holds after all sources are weighed, while record keeps what the
 * element itself states. The two differ when the level comes from a type or from a check on site.
 */
export interface LodEntry {
  id: number;
  guid: string;
  cls: string; // "IfcWall"
  name: string;
  level: string; // storey
  lod: number | null;
  from: 'verified' | 'element' | 'type' | '';
  record: LodRecord;
  verification: Verification | null;
  codes: Codes;
}

/**
 * Building is closed with $ so that classes such as IfcBuildingElementProxy stay in the list,
 * which is why the storey has to be named separately. IfcSpace isn't matched, so rooms are listed.
 */
const SKIPPED = /^Ifc(Project|Site|Building$|BuildingStorey|Opening|Annotation|Grid|Virtual|Group|Zone|System|Spatial|External|.*Port$)/;

/// Every element and room, with how far it is developed and by what.
export function lodList(w: ModelWriter, model: Pick<LoadedModel, 'classOf' | 'storeys' | 'storeyOf'>): LodEntry[] {
  // These lookups are built once for the whole list; types fills up as the elements are walked.
  const [index, types, ofTypes] = [classificationIndex(w), new Map<number, number | null>(), ownTypeLods(w)];
  const storeys = new Map(model.storeys.map(({ id, name }) => [id, name]));
  const text = (id: number, name: string) => w.read.str(w.read.a(id, name)) ?? '';
  return [...model.classOf].filter(([, cls]) => !SKIPPED.test(cls)).sort(([a], [b]) => a - b).map(([id, cls]): LodEntry => {
    const [record, verification, { effective, typeId }] = [readLod(w, id), readRecord(w, id), codesOf(w, id, index)];
    const guid = w.guidOf(id) ?? '';
    if (typeId !== null && !types.has(typeId)) types.set(typeId, typeLod(w, typeId));
    // The type in the file comes before the application's own type, and a null from the first lets
    // the second speak.
    const byType = (typeId === null ? null : types.get(typeId)) ?? ofTypes.get(guid) ?? null;
    // The order of the tests is the rank: a check on site, then the element, then its type. An
    // element at 300 with a type at 200 gives 300 from 'element'; once its state is
    // 'field-verified' it gets FIELD_LOD whatever either says.
    const [lod, from]: [number | null, LodEntry['from']] = verification?.state === 'field-verified' ? [FIELD_LOD, 'verified'] : record.lod !== null ? [record.lod, 'element'] : byType !== null ? [byType, 'type'] : [null, ''];
    return { id, guid, cls, name: text(id, 'LongName') || text(id, 'Name'), level: storeys.get(model.storeyOf.get(id) ?? -1) ?? '', lod, from, record, verification, codes: effective };
  });
}
