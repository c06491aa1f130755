/// The storeys of a model as levels: sorted from the lowest up, each with a height. Everything that is drawn
/// stands on one. The list is read anew after every write, so a storey written earlier in the same run is in it.

import { refuse } from '../../base/refusal';
import { lineIndex, referencesOf } from '../write/line-index';
import type { ModelWriter } from '../write/writer';

export interface Level {
  id: number; // express id
  guid: string;
  name: string;
  title?: string; // with its building, where several levels have one name
  elevation: number; // mm, where the storey's placement really is; its Elevation attribute is not read
  height: number; // mm, always above 0
  own: boolean; // the storey carries the level property set
  building?: number; // express id; absent for a storey outside any
}

export interface LevelOptions {
  name: string;
  elevation: number; // mm, in the world
  height?: number; // mm
  guid?: string;
  building?: number; // express id; the first one when left out
}

export const LEVEL_PSET = 'Orvane_Level';
export const DEFAULT_HEIGHT = 3000; // mm

/// The least height that follows from the gap to the next storey.
const LEAST_GAP = 1000; // mm

/// The list is asked for after every write, and most writes are about something else: it is read again when a line
/// changed that it was read from, or a relation came that names a storey. Kept by index, as some readers know of a few
/// lines only.
interface Known {
  version: number; // of the file
  levels: readonly Level[];
  lines: ReadonlySet<number>;
}
const lists = new WeakMap<ModelWriter['index'], Known>();

export function readLevels(w: ModelWriter): Level[] {
  let known = lists.get(w.index);
  if (!known || !stands(w, known)) {
    const levels = levelsNow(w);
    lists.set(w.index, (known = { version: w.file.version, levels, lines: linesOf(w, levels) }));
  }
  return [...known.levels];
}

const UNITS = /^IFC(PROJECT|UNITASSIGNMENT|SIUNIT|CONVERSIONBASEDUNIT|MEASUREWITHUNIT)$/;
const RELATIONS = /^IFCREL(AGGREGATES|DEFINESBYPROPERTIES)$/;

function stands({ file, index }: ModelWriter, known: Known): boolean {
  if (known.version === file.version) return true;
  const changed = index === lineIndex(file) ? index.changedSince(known.version) : null;
  if (!changed) return false;
  for (const line of changed) {
    const type = file.type(line) ?? '';
    if (known.lines.has(line) || type === 'IFCBUILDINGSTOREY' || UNITS.test(type)) return false;
    if (RELATIONS.test(type) && index.read.refs(index.read.a(line, 'RelatedObjects')).some((id) => known.lines.has(id))) return false;
  }
  known.version = file.version;
  return true;
}

/// The storeys with where they stand, what their sets say, and what they are parts of.
function linesOf({ file, index, read }: ModelWriter, levels: readonly Level[]): Set<number> {
  const found = new Set<number>();
  const follow = (id: number | undefined) => {
    // every relation names the owner
    if (id === undefined || found.has(id) || file.type(id) === 'IFCOWNERHISTORY') return;
    found.add(id);
    for (const other of referencesOf(file.readable(id) ?? [])) follow(other);
  };
  const above = (id: number) => {
    if (found.has(id)) return;
    found.add(id);
    follow(read.r(id, 'ObjectPlacement'));
    for (const relation of index.usersOf(id, 'IFCRELDEFINESBYPROPERTIES')) {
      found.add(relation);
      follow(read.r(relation, 'RelatingPropertyDefinition'));
    }
    for (const relation of index.usersOf(id, 'IFCRELAGGREGATES')) {
      const whole = read.r(relation, 'RelatingObject');
      if (whole === undefined || whole === id) continue; // its own parts: rooms come and go
      found.add(relation);
      above(whole);
    }
  };
  for (const { id } of levels) above(id);
  return found;
}

/// For a reader that knows of fewer lines but of the same storeys: they need not be read again.
export function shareLevels(from: ModelWriter, to: ModelWriter): void {
  lists.set(to.index, { version: from.file.version, levels: readLevels(from), lines: new Set() });
}

function levelsNow(w: ModelWriter): Level[] {
  const levels = w.index.ofType('IFCBUILDINGSTOREY').map((id): Level => {
    const text = (attribute: string) => w.read.str(w.read.a(id, attribute)) || undefined;
    const set = w.readPset(id, LEVEL_PSET);
    const height = set?.Height;
    return {
      id,
      guid: text('GlobalId') ?? '',
      name: text('Name') ?? text('LongName') ?? `#${id}`,
      elevation: w.storeyWorld(id)[14],
      height: typeof height === 'number' && height > 0 ? height * w.unitMm : 0,
      own: set !== null,
      building: buildingAbove(w, id),
    };
  });
  levels.sort((a, b) => a.elevation - b.elevation || a.id - b.id);
  const named = new Map<string, number>();
  for (const { name } of levels) named.set(name, (named.get(name) ?? 0) + 1);
  for (const level of levels) {
    const building = named.get(level.name)! > 1 && w.read.str(w.read.a(level.building, 'Name'));
    if (building) level.title = `${level.name}, ${building}`;
  }

  for (const level of levels) {
    if (level.height) continue;
    const stack = levelsBeside(levels, level.id);
    const at = stack.indexOf(level);
    const next = stack[at + 1];
    if (next) level.height = Math.max(LEAST_GAP, next.elevation - level.elevation);
    else level.height = stack[at - 1]?.height ?? DEFAULT_HEIGHT;
  }
  return levels;
}

/// The building that a storey is a part of.
function buildingAbove(w: ModelWriter, storey: number): number | undefined {
  const seen = new Set<number>();
  for (let at: number | undefined = storey; at !== undefined && !seen.has(at); ) {
    if (w.file.type(at) === 'IFCBUILDING') return at;
    seen.add(at);
    const [relation] = w.relationsOf(at, 'IFCRELAGGREGATES', 'RelatedObjects');
    at = w.read.r(relation, 'RelatingObject');
  }
  return undefined;
}

/// The levels of the building that one stands in, itself included. Those of other buildings neither lie over it nor
/// move with it.
export function levelsBeside(levels: readonly Level[], id: number): Level[] {
  const level = levels.find((each) => each.id === id);
  return level ? levels.filter(({ building }) => building === level.building) : [];
}

/// The level after one in its building, or null.
export function levelAbove(levels: readonly Level[], id: number): Level | null {
  const stack = levelsBeside(levels, id);
  return stack[stack.findIndex((level) => level.id === id) + 1] ?? null;
}

/// The next level that really lies higher: two storeys may share an elevation.
export function levelHigher(levels: readonly Level[], id: number): Level | null {
  const stack = levelsBeside(levels, id);
  const level = stack.find((each) => each.id === id);
  return (level && stack.find(({ elevation }) => elevation > level.elevation)) ?? null;
}

/// The levels above a storey in its building, the next one first.
export function topLevelChoices(levels: readonly Level[], storey: number): Level[] {
  const stack = levelsBeside(levels, storey);
  return stack.slice(stack.findIndex(({ id }) => id === storey) + 1);
}

/// Writes a storey under a building.
export function addLevel(w: ModelWriter, { name, elevation, height = DEFAULT_HEIGHT, guid, building: wanted }: LevelOptions): { id: number; guid: string } {
  const building = buildingOf(w, wanted) ?? refuse('model.err.nobuilding');
  const parent = w.read.r(building.id, 'ObjectPlacement') ?? null;
  const base = parent === null ? 0 : w.relWorldZ(parent);
  const globalId = w.gid(guid);
  const id = w.makeNamed('IFCBUILDINGSTOREY', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    ObjectPlacement: w.H(w.placeAt(parent, 0, 0, elevation - base)),
    CompositionType: w.E('ELEMENT'),
    Elevation: w.round(w.u(elevation)),
  });
  w.noteGuid(globalId, id);
  if (building.rel !== null) w.append(building.rel, 'RelatedObjects', id);
  else w.joinRelation('IFCRELAGGREGATES', 'RelatedObjects', id, 'RelatingObject', building.id);
  w.upsertPset(id, LEVEL_PSET, [['Height', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(height))]]);
  return { id, guid: w.guidOf(id) ?? '' };
}

/// The building that new storeys go under, the first one unless another is wanted, with the relation that lists its
/// storeys, or null.
export function buildingOf(w: ModelWriter, wanted?: number): { id: number; rel: number | null } | null {
  for (const rel of w.index.ofType('IFCRELAGGREGATES')) {
    const whole = w.read.r(rel, 'RelatingObject');
    if (whole !== undefined && w.file.type(whole) === 'IFCBUILDING' && (wanted ?? whole) === whole) return { id: whole, rel };
  }
  if (wanted !== undefined && w.file.type(wanted) === 'IFCBUILDING') return { id: wanted, rel: null };
  const [id] = w.index.ofType('IFCBUILDING');
  return id === undefined ? null : { id, rel: null };
}
