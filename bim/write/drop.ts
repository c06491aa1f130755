/// Deleting lines with what only they use. Files from other programs share points, directions, profiles
/// and whole shapes between elements, so a line goes only when nothing that stays refers to it.

import { referencesOf } from './line-index';
import type { LineWriter } from './line-writer';
import { LISTERS, release } from './release';

/// Classes that are shared by nature: they are never deleted, and nothing under them is looked at.
const KEEP = new RegExp(
  `^IFC(${[
    '(GEOMETRIC)?REPRESENTATION(SUB)?CONTEXT',
    'REPRESENTATIONMAP',
    'OWNERHISTORY|PERSON|ORGANIZATION|PERSONANDORGANIZATION|ACTORROLE|APPLICATION|(POSTAL|TELECOM)ADDRESS',
    '.*UNIT|DIMENSIONALEXPONENTS|MEASUREWITHUNIT|UNITASSIGNMENT|MONETARYUNIT',
    'MATERIAL.*',
    '.*STYLE|PRESENTATIONSTYLE.*|SURFACESTYLE.*|FILLAREASTYLE.*|CURVESTYLE.*|TEXTSTYLE.*|COLOURRGB|DRAUGHTING.*|EXTERNALLYDEFINED.*',
    'PRESENTATIONLAYER.*',
    'CLASSIFICATION.*|.*(PROJECTED|COORDINATEREFERENCE)SYSTEM|PROJECTEDCRS|MAPCONVERSION.*',
  ].join('|')})$`,
);

/// Whether lines of a class are shared by nature.
export const isShared = (type: string) => KEEP.test(type);

/// Lines that hang on another one and mean nothing without it, by the attribute that names it.
const HANGERS: Record<string, string> = {
  IFCSTYLEDITEM: 'Item',
  IFCSHAPEASPECT: 'PartOfProductDefinitionShape',
  IFCINDEXEDCOLOURMAP: 'MappedTo',
  IFCINDEXEDTRIANGLETEXTUREMAP: 'MappedTo',
  IFCINDEXEDPOLYGONALTEXTUREMAP: 'MappedTo',
  IFCTEXTUREMAP: 'MappedTo',
};

/// Deletes lines and everything under them that only they use, with the styled items, shape aspects and
/// colour maps that hang on it. A line that something else still refers to stays, the given ones too.
export function dropTrees(w: LineWriter, roots: Iterable<number>): void {
  const { file } = w;
  const under = new Map<number, number[]>(); // every line that might go, with what it leads to
  const open = [...roots].filter((id) => file.has(id) && !KEEP.test(file.type(id) ?? ''));
  const given = new Set(open);
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (under.has(id)) continue;
    // an aspect has representations of its own, which show the same items
    const aspects = file.type(id) === 'IFCPRODUCTDEFINITIONSHAPE' ? hangersOf(w, id) : [];
    const next = [...namedBy(w, id), ...aspects].filter((other) => {
      const type = file.type(other);
      return type !== undefined && !KEEP.test(type) && (given.has(other) || !isRootObject(w, type));
    });
    under.set(id, next);
    open.push(...next);
  }

  // what stays keeps everything that it leads to
  const stays = [...under.keys()].filter((id) => usedElsewhere(w, id, under));
  for (let id = stays.pop(); id !== undefined; id = stays.pop()) {
    const next = under.get(id);
    if (!next) continue;
    under.delete(id);
    stays.push(...next);
  }

  const gone = new Set(under.keys());
  const hangers = new Set<number>();
  for (const id of gone) for (const hanger of hangersOf(w, id)) if (!gone.has(hanger)) hangers.add(hanger);
  const theirs = [...hangers].flatMap((id) => namedBy(w, id)).filter((id) => !gone.has(id));
  for (const id of hangers) gone.add(id);
  release(file, gone, (id) => w.remember(id)); // out of the lists
  for (const id of gone) w.remove(id);
  if (theirs.length) dropTrees(w, theirs);
}

/// Deletes rooted lines (elements, types, ports, groups, property sets) with their openings, placements,
/// shapes and own property sets, and takes them out of the relationships that name them.
export function dropRooted(w: LineWriter, ids: Iterable<number>): void {
  const { file, index } = w;
  const gone = new Set([...ids].filter((id) => file.has(id)));
  for (const id of gone) {
    // a set grows while it is walked, so openings of added elements are reached too
    for (const relation of index.users(id)) {
      const feature = featureOf(w, relation, id);
      if (feature !== null) gone.add(feature);
    }
  }
  const left = new Set<number>();
  for (const id of gone) for (const other of namedBy(w, id)) left.add(other);
  const maps = [...gone].flatMap((id) => refs(w, id, 'RepresentationMaps'));

  const named = new Map<number, { type: string; others: number[] }>();
  for (const id of gone) {
    for (const user of index.users(id)) if (!named.has(user)) named.set(user, { type: file.type(user) ?? '', others: namedBy(w, user) });
  }
  for (const relation of release(file, gone, (id) => w.remember(id))) {
    const { type, others } = named.get(relation) ?? { type: '', others: [] };
    for (const other of others) if (ownedThrough(w, type, other)) left.add(other);
  }
  for (const id of gone) w.remove(id);
  dropTrees(w, [...left].filter((id) => !gone.has(id)));

  // what is shared by nature goes when nobody shares it any more
  for (const id of left) if (USAGE.test(file.type(id) ?? '') && !index.someUser(id, () => true)) w.remove(id);
  for (const map of maps) {
    if (!file.has(map) || index.someUser(map, () => true)) continue;
    const shown = namedBy(w, map);
    w.remove(map);
    dropTrees(w, shown);
  }
}

const USAGE = /^IFCMATERIAL(LAYER|PROFILE)SETUSAGE(TAPERING)?$/;

/// Whether what a relationship named beside an object was that object's own: its property sets, the way it
/// uses a layer set, the geometry of a connection. Types, materials and documents stand for themselves.
function ownedThrough(w: LineWriter, relation: string, id: number): boolean {
  const type = w.file.type(id) ?? '';
  if (w.file.schema.isA(relation, 'IFCRELASSOCIATES')) return USAGE.test(type);
  return !isRootObject(w, type);
}

/// The opening or projection that a relation gives an element.
function featureOf(w: LineWriter, relation: number, element: number): number | null {
  const type = w.file.type(relation);
  if (type === 'IFCRELVOIDSELEMENT' && refs(w, relation, 'RelatingBuildingElement')[0] === element) {
    return refs(w, relation, 'RelatedOpeningElement')[0] ?? null;
  }
  if (type === 'IFCRELPROJECTSELEMENT' && refs(w, relation, 'RelatingElement')[0] === element) {
    return refs(w, relation, 'RelatedFeatureElement')[0] ?? null;
  }
  return null;
}

function refs(w: LineWriter, id: number, name: string): number[] {
  return referencesOf([w.read.a(id, name) ?? null]);
}

function namedBy(w: LineWriter, id: number): number[] {
  return referencesOf(w.file.readable(id) ?? []);
}

/// The styled items, aspects and maps that hang on a line. Points, directions and placements have none, and
/// may have very many users.
export function hangersOf(w: LineWriter, id: number): number[] {
  const type = w.file.type(id) ?? '';
  if (/^IFC(CARTESIANPOINT|DIRECTION|VECTOR|AXIS\dPLACEMENT.*)$/.test(type)) return [];
  if (type !== 'IFCPRODUCTDEFINITIONSHAPE' && !w.file.schema.isA(type, 'IFCREPRESENTATIONITEM')) return [];
  return w.index.users(id).filter((user) => hangsOn(w, user, id));
}

function hangsOn(w: LineWriter, user: number, id: number): boolean {
  const name = HANGERS[w.file.type(user) ?? ''];
  return name !== undefined && refs(w, user, name).includes(id);
}

/// Whether a line outside the trees refers to one in them. Lists that own nothing do not count, nor do lines
/// that hang on it.
function usedElsewhere(w: LineWriter, id: number, trees: ReadonlyMap<number, unknown>): boolean {
  return w.index.someUser(id, (user) => !trees.has(user) && !LISTERS.has(w.file.type(user) ?? '') && !hangsOn(w, user, id));
}

/// Property definitions belong to what is dropped; every other object with a GlobalId stands for itself.
function isRootObject(w: LineWriter, type: string): boolean {
  return w.file.schema.isA(type, 'IFCROOT') && !w.file.schema.isA(type, 'IFCPROPERTYSETDEFINITION');
}
