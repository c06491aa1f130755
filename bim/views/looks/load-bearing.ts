/// What carries load. An element says so in the common property set of its class. A type can have a default on the
/// project, which its elements follow until a person says otherwise of one.

import { refuse } from '../../../base/refusal';
import { dropSet } from '../../model/project/info';
import { typesOfElements } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { typeKeyOf } from './type-keys';

const CLASSES: Readonly<Record<string, { kind: string; set: string }>> = Object.fromEntries(
  Object.entries({
    wall: ['IFCWALL', 'IFCWALLSTANDARDCASE', 'IFCWALLELEMENTEDCASE'],
    column: ['IFCCOLUMN', 'IFCCOLUMNSTANDARDCASE'],
    beam: ['IFCBEAM', 'IFCBEAMSTANDARDCASE'],
    slab: ['IFCSLAB', 'IFCSLABSTANDARDCASE', 'IFCSLABELEMENTEDCASE'],
    roof: ['IFCROOF'],
    stair: ['IFCSTAIR'],
    ramp: ['IFCRAMP'],
    member: ['IFCMEMBER', 'IFCMEMBERSTANDARDCASE'],
    plate: ['IFCPLATE', 'IFCPLATESTANDARDCASE'],
    footing: ['IFCFOOTING'],
    pile: ['IFCPILE'],
  }).flatMap(([kind, classes]) => classes.map((cls) => [cls, { kind, set: `Pset_${kind[0].toUpperCase()}${kind.slice(1)}Common` }])),
);
export const LB_KINDS: readonly string[] = [...new Set(Object.values(CLASSES).map(({ kind }) => kind))];
export const LB_PSET = 'Orvane_LoadBearing';

export interface LoadBearing {
  value: boolean | null;
  source: 'type' | 'own' | 'file' | 'unset';
  typeKey: string; // of its type, or empty
  kind: string;
}

export type TypeDefaults = ReadonlyMap<string, boolean>; // by the name that `typeProp` gives

export const typeProp = (kind: string, typeKey: string): string => `${kind}:${typeKey}`;

const projectOf = (w: ModelWriter): number | undefined => w.index.ofType('IFCPROJECT')[0];

export function typeDefaults(w: ModelWriter): TypeDefaults {
  const project = projectOf(w);
  const rows = Object.entries((project !== undefined && w.readPset(project, LB_PSET)) || {});
  return new Map(rows.filter((row): row is [string, boolean] => typeof row[1] === 'boolean'));
}

/// Nothing for an element of a class that has no such flag.
export function readOne(w: ModelWriter, id: number, defaults: TypeDefaults = typeDefaults(w)): LoadBearing | null {
  const about = CLASSES[w.file.type(id) ?? ''];
  if (!about) return null;
  const { kind, set } = about;
  const typeKey = typeKeyOf(w, id);
  const stated = statedOf(w, id, set);
  const own = w.readPset(id, LB_PSET)?.Own === true;
  const byType = typeKey ? defaults.get(typeProp(kind, typeKey)) : undefined;
  if (byType !== undefined && !(own && stated !== null)) return { value: byType, source: 'type', typeKey, kind };
  if (stated === null) return { value: null, source: 'unset', typeKey, kind };
  return { value: stated, source: own ? 'own' : 'file', typeKey, kind };
}

/// What the file states of an element: itself, or its type.
function statedOf(w: ModelWriter, id: number, set: string): boolean | null {
  const type = typesOfElements(w).get(id);
  const values = [id, ...(type === undefined ? [] : [type])].map((each) => w.readPset(each, set)?.LoadBearing);
  return values.find((value) => typeof value === 'boolean') ?? null;
}

export interface LoadDiffers {
  id: number;
  guid: string;
  kind: string;
  typeKey: string;
  value: boolean;
  typeValue: boolean;
}

/// Elements that a person set against their type.
export function loadBearingDiffers(w: ModelWriter): readonly LoadDiffers[] {
  const defaults = typeDefaults(w);
  if (!defaults.size) return [];
  const known = differing.get(w.index);
  if (known?.version === w.file.version) return known.found;
  const found = Object.keys(CLASSES).flatMap((cls) => w.index.ofType(cls)).flatMap((id) => {
    const found = readOne(w, id, defaults);
    const typeValue = found?.typeKey ? defaults.get(typeProp(found.kind, found.typeKey)) : undefined;
    return found?.source === 'own' && found.value !== null && typeValue !== undefined && typeValue !== found.value ? [{ id, guid: w.guidOf(id) ?? '', kind: found.kind, typeKey: found.typeKey, value: found.value, typeValue }] : [];
  });
  differing.set(w.index, { version: w.file.version, found });
  return found;
}
/// Asked with each selection, and the same until something is written.
const differing = new WeakMap<ModelWriter['index'], { version: number; found: readonly LoadDiffers[] }>();

export const loadBearingOf = (w: ModelWriter, id: number): boolean | null => readOne(w, id)?.value ?? null;

/// Inside a running change: sets an element's value, or gives it back to its type with null. False when its class has none.
export function writeLoadBearingIn(w: ModelWriter, id: number, value: boolean | null): boolean {
  const about = CLASSES[w.file.type(id) ?? ''];
  if (!about) return false;
  const typeKey = typeKeyOf(w, id);
  const byType = typeKey ? typeDefaults(w).get(typeProp(about.kind, typeKey)) : undefined;
  const next = value ?? byType;
  if (next === undefined) return true; // what the file says stays
  const own = value !== null && value !== byType;
  w.upsertPset(id, about.set, [['LoadBearing', 'IFCBOOLEAN', next]]);
  if (own || w.readPset(id, LB_PSET)) w.upsertPset(id, LB_PSET, [['Own', 'IFCBOOLEAN', own]]);
  return true;
}

/// The same for several elements, as a step of its own.
export const setLoadBearing = (guids: readonly string[], value: boolean | null) =>
  op((w) => ({ ids: guids.flatMap((guid) => w.productByGuid(guid) ?? []).filter((id) => writeLoadBearingIn(w, id, value)) }));

/// Sets or removes what the elements of a type follow. Those that a person set stay as they are.
export const setTypeDefault = (kind: string, typeKey: string, value: boolean | null) =>
  op((w) => {
    const project = projectOf(w);
    if (!LB_KINDS.includes(kind) || !typeKey || project === undefined) return refuse('model.err.nolbtype');
    const name = typeProp(kind, typeKey);
    if (value === null) {
      clearTypeDefault(w, project, name);
      return { id: project, ids: [] };
    }
    w.upsertPset(project, LB_PSET, [[name, 'IFCBOOLEAN', value]]);
    const ids: number[] = [];
    for (const [cls, about] of Object.entries(CLASSES)) {
      if (about.kind !== kind) continue;
      for (const id of w.index.ofType(cls)) {
        if (typeKeyOf(w, id) !== typeKey || w.readPset(id, LB_PSET)?.Own === true) continue;
        w.upsertPset(id, about.set, [['LoadBearing', 'IFCBOOLEAN', value]]);
        ids.push(id);
      }
    }
    return { id: project, ids };
  });

/// Takes a type's default away inside a running change. The elements keep the values that they carry.
export function clearTypeDefault(w: ModelWriter, project: number, name: string): void {
  const set = w.own(project, LB_PSET);
  if (!set) return;
  const rows = w.read.refs(w.read.a(set.def, 'HasProperties'));
  const nameOf = (id: number) => w.read.str(w.read.a(id, 'Name'));
  const left = rows.filter((id) => nameOf(id) && nameOf(id) !== name);
  if (left.length === rows.length) return;
  if (!left.length) return void dropSet(w, project, LB_PSET);
  w.write({ ...w.touch(set.def), HasProperties: left.map((id) => w.H(id)) });
  for (const id of rows) if (!left.includes(id)) w.dropTree(id);
}

/// The element in which a door, window or opening sits.
export function hostWallOf(w: ModelWriter, id: number): number | null {
  try {
    const hostOf = (opening: number): number | null => {
      for (const relation of w.relationsOf(opening, 'IFCRELVOIDSELEMENT', 'RelatedOpeningElement')) {
        const host = w.read.r(relation, 'RelatingBuildingElement');
        if (host !== undefined) return host;
      }
      return null;
    };
    for (const relation of w.relationsOf(id, 'IFCRELFILLSELEMENT', 'RelatedBuildingElement')) {
      const opening = w.read.r(relation, 'RelatingOpeningElement');
      const host = opening === undefined ? null : hostOf(opening);
      if (host !== null) return host;
    }
    return hostOf(id);
  } catch {
    return null;
  }
}

export const HOSTED = ['IFCDOOR', 'IFCDOORSTANDARDCASE', 'IFCWINDOW', 'IFCWINDOWSTANDARDCASE', 'IFCOPENINGELEMENT', 'IFCOPENINGSTANDARDCASE'];

/// The GlobalIds of what carries load, with the doors, windows and openings in it.
export function structureSet(w: ModelWriter): Set<string> {
  const defaults = typeDefaults(w);
  const bearing = new Set<number>();
  for (const cls of Object.keys(CLASSES)) for (const id of w.index.ofType(cls)) if (readOne(w, id, defaults)?.value) bearing.add(id);
  const guids = new Set([...bearing].map((id) => w.guidOf(id) ?? ''));
  for (const cls of HOSTED) {
    for (const id of w.index.ofType(cls)) {
      const host = hostWallOf(w, id);
      if (host !== null && bearing.has(host)) guids.add(w.guidOf(id) ?? '');
    }
  }
  return guids;
}
