/// Walls in the model: reading them as records, and writing what a record says. An own wall stands on its
/// storey at its start, turned along its chord, and keeps in a property set what no IFC attribute holds.
/// Bodies and joins follow from the records: `regen.ts` writes them.

import { arcLength } from '../../base/arcs';
import { angleOf, direction, along, distance, dot, sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { ownMark, predefinedType } from '../write/elements';
import { readLevels, type Level } from '../model/levels';
import { fieldRows, flag, identifier, length, ownSet, readFields, size, type OwnSet } from '../write/own-sets';
import { pinGuard } from '../model/pins';
import type { Row } from '../write/line-writer';
import { lineIndex } from '../write/line-index';
import type { ModelWriter } from '../write/writer';
import { keepCuts } from './foreign-cuts';
import { foreignPlan, foreignProfile } from './foreign-walls';
import { joinsIn, readJoins } from './join-records';
import { isLocationLine, typeThickness } from './location-line';
import { perFile, readingOf, Readings } from '../write/readings';
import { hasShape, parseShape, partOfProfile, type Profile } from './shape';
import type { Taper } from './taper';
import type { End, HalfWall, LocationLine, Side, Wall, WallShape } from './wall';
import { assemblyOf, readTypeLine, setUsage, wallType, wallTypeLine, type TypeLine } from './wall-types';
import { noteWalls } from './walls-before';

export const WALL_PSET = 'Orvane_Wall';
export const WALL_CLASSES = ['IFCWALL', 'IFCWALLSTANDARDCASE', 'IFCWALLELEMENTEDCASE'];
export const DEFAULT_WALL_HEIGHT = 2438.4; // mm

// Heights

/// The height of a wall: up to the level that its top is bound to, else the height asked for.
export function wallHeight(
  wall: Pick<Wall, 'storey' | 'baseOffset' | 'topLevel' | 'topOffset' | 'fixedHeight'>,
  levels: readonly Level[],
  base = levels.find(({ id }) => id === wall.storey),
): number {
  const top = wall.topLevel ? levels.find(({ guid }) => guid === wall.topLevel) : undefined;
  const height = base && top ? top.elevation + wall.topOffset - (base.elevation + wall.baseOffset) : 0;
  if (height > 1) return height;
  return wall.fixedHeight > 0 ? wall.fixedHeight : DEFAULT_WALL_HEIGHT;
}

/// The walls of other storeys that a level's plan cuts, at a height above the level.
export function wallsThrough(walls: readonly Wall[], levels: readonly Level[], storey: number, cutHeight: number): Wall[] {
  const elevations = new Map(levels.map(({ id, elevation }) => [id, elevation]));
  const level = elevations.get(storey);
  if (level === undefined) return [];
  const cut = level + cutHeight;
  return walls.filter((wall) => {
    const base = (elevations.get(wall.storey) ?? Number.NaN) + wall.baseOffset;
    return wall.storey !== storey && base + 1 < cut && cut < base + wall.height - 1;
  });
}

// Reading

/// The walls of a storey, or of the model, in the order in which they were made. A wall of which nothing changed is
/// the same object as before, so nobody writes into one.
export function readWalls(w: ModelWriter, storey: number | null = null): Wall[] {
  let known = lists.get(w.index);
  if (!known) lists.set(w.index, (known = new Map()));
  const context = contextOf(w);
  let list = known.get(storey);
  if (!list || !stands(w, list, context)) known.set(storey, (list = listNow(w, storey, context)));
  return [...list.walls];
}

/// The walls of a storey with all that they were told by. One edit asks for the same walls many times, and most
/// edits leave those of the other storeys alone. Kept by index, since some readers are given one that knows of a few
/// lines only.
interface WallList {
  walls: readonly Wall[];
  ids: ReadonlySet<number>;
  version: number; // of the file
  context: Context;
  types: ReadonlyMap<number, KeyedType>; // by the IFC type
}
const lists = new WeakMap<ModelWriter['index'], Map<number | null, WallList>>();

/// What every wall hangs on beyond its own lines: objects that stay the same ones until something in them changes.
interface Context {
  levels: readonly Level[];
  elevations: string;
  storeys: ReadonlyMap<number, number>;
  types: ReadonlyMap<number, number>;
  joins: number; // how often joins have changed
}
function contextOf(w: ModelWriter): Context {
  const levels = readLevels(w);
  return { levels, elevations: levels.map(({ id, guid, elevation }) => `${id} ${guid} ${elevation}`).join(), storeys: w.storeyOf(), types: typesOfElements(w), joins: joinsIn(w).changes };
}

function stands(w: ModelWriter, list: WallList, context: Context): boolean {
  if (list.version === w.file.version) return true;
  const changed = lineIndex(w.file).changedSince(list.version);
  if (!changed || keptWalls(w.file).anyReadFrom(changed, list.ids)) return false;
  const joins = readJoins(w);
  const same =
    context.storeys === list.context.storeys &&
    context.types === list.context.types &&
    context.elevations === list.context.elevations &&
    [...list.types].every(([line, { key }]) => keyedType(w, line).key === key) &&
    (context.joins === list.context.joins || list.walls.every((wall) => joins.get(wall.guid) === wall.joins));
  if (same) Object.assign(list, { version: w.file.version, context });
  return same;
}

function keyedType(w: ModelWriter, line: number): KeyedType {
  const type = readTypeLine(w, line);
  return { type, key: [type.id, type.key, type.name, type.thickness, type.recipe].join(' ') };
}

function listNow(w: ModelWriter, storey: number | null, context: Context): WallList {
  const { storeys } = context;
  const levels = new Map(context.levels.map((level) => [level.id, level]));
  const joinsOf = readJoins(w);
  const lines = typesOfElements(w);
  const types = new Map<number, KeyedType>();
  const typeOf = (id: number): KeyedType | null => {
    const line = lines.get(id);
    if (line === undefined) return null;
    let known = types.get(line);
    if (!known) types.set(line, (known = keyedType(w, line)));
    return known;
  };
  const found: Wall[] = [];
  const ids = wallLines(w, storey);
  for (const id of ids) {
    const level = levels.get(storeys.get(id) ?? 0);
    const wall = level && wholeWall(readWall(w, id, level.id, typeOf(id)), context.levels, joinsOf);
    if (wall) found.push(wall);
  }
  return { walls: found, ids: new Set(ids), version: w.file.version, context, types };
}

/// A wall as its own lines tell it, with its height and joins.
function wholeWall(kept: Kept, levels: readonly Level[], joinsOf: ReturnType<typeof readJoins>): Wall | null {
  if (!kept.wall) return null;
  const height = kept.wall.height || wallHeight(kept.wall, levels);
  const joins = joinsOf.get(kept.wall.guid);
  if (kept.whole?.height !== height || kept.whole.joins !== joins) kept.whole = { ...kept.wall, height, ...(joins && { joins }) };
  return kept.whole;
}

/// A wall as it is now, in the middle of a change of many: the others of its storey are not looked at.
export function wallNow(w: ModelWriter, { id, storey }: Pick<Wall, 'id' | 'storey'>): Wall | null {
  const type = w.typeOf(id);
  return wholeWall(readWall(w, id, storey, type === null ? null : keyedType(w, type)), readLevels(w), readJoins(w));
}

/// The lines of walls in rising order. A storey's elements are looked through once for all classes.
function wallLines(w: ModelWriter, storey: number | null): number[] {
  if (storey === null) return WALL_CLASSES.flatMap((name) => w.index.ofType(name)).sort((a, b) => a - b);
  return w.relationsOf(storey, 'IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure')
    .flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedElements')))
    .filter((id) => WALL_CLASSES.includes(w.file.type(id) ?? ''))
    .sort((a, b) => a - b);
}

/// A type with all that its walls take from it.
interface KeyedType {
  type: TypeLine;
  key: string;
}

/// A wall as it was last read.
interface Kept {
  wall: Wall | null; // as its own lines tell it
  whole?: Wall; // with its height and joins
  storey: number;
  type: string;
}
const keptWalls = perFile((file) => new Readings<Kept>(file));

function readWall(w: ModelWriter, id: number, storey: number, keyed: KeyedType | null): Kept {
  const known = keptWalls(w.file);
  const [type, typeKey] = [keyed?.type ?? null, keyed?.key ?? ''];
  const old = known.get(id);
  if (old && old.storey === storey && old.type === typeKey) return old;

  const lp = w.read.r(id, 'ObjectPlacement');
  const def = w.defs(id).findLast((each) => w.read.str(w.read.a(each.def, 'Name')) === WALL_PSET)?.def;
  const set = def === undefined ? null : ownSet(w, id, WALL_PSET);
  const wall = lp === undefined ? null : set ? ownWall(w, id, storey, lp, set, type) : foreignWall(w, id, storey, lp, type);
  const there = (lines: readonly (number | undefined)[]) => lines.filter((line) => line !== undefined);
  // an own wall mostly stands right on its storey, and then hangs on nothing above its placement
  const half = set?.yes('Half') ? w.defNamed(id, HALF_PSET)?.def : undefined;
  const material = w.materialRel(id); // its relation may name thousands of walls: it stands alone
  const onStorey = set && w.read.r(lp, 'PlacementRelTo') === w.read.r(storey, 'ObjectPlacement');
  const reading = onStorey
    ? readingOf(w, there([w.read.r(lp, 'RelativePlacement'), def, half]), 1, there([id, lp, storey]))
    : readingOf(w, there([id, lp, def, w.read.r(id, 'Representation'), material?.def]), 4, there([material?.rel]));
  const kept: Kept = { wall, storey, type: typeKey };
  known.set(id, kept, reading);
  return kept;
}

/// The IFC type of each element that has one. Asking element by element would walk through long lists each time.
export const typesOfElements = (w: ModelWriter): ReadonlyMap<number, number> =>
  w.index.derive('types of elements', ['IFCRELDEFINESBYTYPE'], () => {
    const found = new Map<number, number>();
    for (const relation of w.index.ofType('IFCRELDEFINESBYTYPE')) {
      const type = w.read.r(relation, 'RelatingType');
      if (type !== undefined) for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) found.set(id, type);
    }
    return found;
  });

/// What every wall has, whoever made it.
function basics(w: ModelWriter, id: number, storey: number, lp: number, type: TypeLine | null) {
  const text = (name: string) => w.read.str(w.read.a(id, name)) ?? '';
  return { id, guid: text('GlobalId'), storey, name: text('Name'), mark: ownMark(text('Tag'), text('Name')), typeKey: type?.key ?? '', typeName: type?.name || layersOf(w, id), lp };
}

/// The name of a wall's layers: with many programs it is that of the type.
function layersOf(w: ModelWriter, id: number): string {
  const { read, file } = w;
  const def = w.materialRel(id)?.def;
  const set = def !== undefined && file.type(def) === 'IFCMATERIALLAYERSETUSAGE' ? read.r(def, 'ForLayerSet') : def;
  return set !== undefined && file.type(set) === 'IFCMATERIALLAYERSET' ? (read.str(read.a(set, 'LayerSetName')) ?? '') : '';
}

function ownWall(w: ModelWriter, id: number, storey: number, lp: number, set: OwnSet, type: TypeLine | null): Wall {
  const place = placeOf(w, storey, lp);
  const len = set.length('Length', 0);
  const bulge = set.number('Bulge', 0);
  const half = 2 * Math.atan(bulge); // half the arc's angle
  const chord = bulge ? (len * Math.sin(half)) / half : len;
  const assembly = type ? assemblyOf(type) : undefined;
  const [ts, te] = [set.length('TaperStart', 0), set.length('TaperEnd', 0)];
  const taper = ts > 0 && te > 0 && !bulge ? ({ ts, te, fix: set.text('TaperFixed') === 'right' ? 'right' : 'left' } satisfies Taper) : null;
  const justification = set.text('LocationLine');
  const off = { a: set.yes('FreeStart'), b: set.yes('FreeEnd') };
  const shape = readShape(set);
  return {
    ...basics(w, id, storey, lp, type),
    a: place.at,
    b: along(place.at, direction(place.angle), chord),
    bulge,
    len,
    t: taper ? (ts + te) / 2 : (type?.thickness ?? 0) || set.length('Thickness', 200),
    ...taper,
    ...(assembly && { assembly }),
    extSide: set.text('Exterior') === 'right' ? 'right' : 'left',
    justification: isLocationLine(justification) ? justification : 'center',
    ...((off.a || off.b) && { joinOff: off }),
    baseOffset: place.z,
    topLevel: set.text('TopLevel'),
    topOffset: set.length('TopOffset', 0),
    fixedHeight: set.length('FixedHeight', 0),
    height: 0,
    ...(hasShape(shape) && { shape }),
    ...(set.yes('Half') && { half: readHalf(w, id) }),
    ...(set.text('Lining') && { lining: set.text('Lining') }),
  };
}

/// What a wall of part height keeps beside its own set.
export const HALF_PSET = 'Orvane_HalfWall';
export const HALF_FIELDS = {
  run: identifier('Run'),
  bounds: flag('RoomBounding'),
  cap: flag('Cap'),
  capThickness: size('CapThickness', 0),
  capOverhang: length('CapOverhang', 0),
};

function readHalf(w: ModelWriter, id: number): HalfWall {
  const set = ownSet(w, id, HALF_PSET);
  return set ? readFields(set, HALF_FIELDS) : { bounds: true };
}

/// The profile row holds the lines alone, in millimetres whatever the file's unit.
function readShape(set: OwnSet): WallShape | null {
  if (!['Profile', 'Slant', 'AttachTop', 'AttachBase'].some((name) => set.has(name))) return null;
  const part = (name: string) => set.text(name) || 'null';
  const attached = { attachTop: set.text('AttachTop'), attachBase: set.text('AttachBase') };
  return { ...parseShape(`{"profile":${part('Profile')},"slant":${part('Slant')}}`), ...attached };
}

function foreignWall(w: ModelWriter, id: number, storey: number, lp: number, type: TypeLine | null): Wall | null {
  const plan = foreignPlan(w, id);
  if (!plan || !(plan.t > 0)) return null;
  const { at, angle, z } = placeOf(w, storey, lp);
  const place = ([x, y]: Point): Point => along(along(at, direction(angle), x), direction(angle + Math.PI / 2), y);
  const [a, b] = [place(plan.a), place(plan.b)];
  return {
    ...basics(w, id, storey, lp, type),
    a,
    b,
    bulge: plan.bulge,
    len: arcLength(a, b, plan.bulge),
    t: plan.t,
    extSide: 'left',
    justification: 'center',
    baseOffset: z + plan.base,
    topLevel: '',
    topOffset: 0,
    fixedHeight: plan.height,
    height: plan.height,
    foreign: true,
  };
}

/// Where a placement stands in its storey's plan.
function placeOf(w: ModelWriter, storey: number, lp: number): { at: Point; z: number; angle: number } {
  const { read, unitMm } = w;
  const parent = read.r(storey, 'ObjectPlacement');
  if (parent !== undefined && read.r(lp, 'PlacementRelTo') === parent) {
    const axis = read.r(lp, 'RelativePlacement');
    const up = read.r(axis, 'Axis');
    if (up === undefined || read.dir(up, [0, 0, 1])[2] > 1 - 1e-12) {
      const [x, y, z = 0] = read.point(read.r(axis, 'Location'));
      const [dx, dy] = read.dir(read.r(axis, 'RefDirection'), [1, 0, 0]);
      return { at: [x * unitMm, y * unitMm], z: z * unitMm, angle: Math.atan2(dy, dx) };
    }
  }
  const m = parent === undefined ? w.relMatrix(lp, lp) : w.relMatrix(parent, lp);
  return { at: [m[12], m[13]], z: m[14], angle: Math.atan2(m[1], m[0]) };
}

// Writing

export interface WallSpec {
  storey: number; // express id
  a: Point;
  b: Point;
  typeKey: string;
  bulge?: number;
  baseOffset?: number;
  topLevel?: string;
  topOffset?: number;
  height?: number;
  extSide?: Side;
  justification?: LocationLine;
  guid?: string;
  like?: Wall; // a wall whose type and material it takes where the key names none, as those of other programs do
  half?: HalfWall;
  lining?: string;
}

export function addWall(w: ModelWriter, spec: WallSpec): { id: number; guid: string } {
  const { storey, a, b, bulge = 0, baseOffset = 0, extSide = 'left', like } = spec;
  if (!(arcLength(a, b, bulge) >= 1)) refuse('walls.err.small');
  noteStorey(w, storey);
  const type = like && !wallType(spec.typeKey, w) ? null : wallTypeLine(w, spec.typeKey);
  const guid = w.gid(spec.guid);
  const id = w.makeNamed('IFCWALL', {
    GlobalId: guid,
    OwnerHistory: w.ownerHistory(),
    ObjectPlacement: w.H(w.placeAt(w.read.r(storey, 'ObjectPlacement') ?? null, a[0], a[1], baseOffset, turnOf(a, b))),
    PredefinedType: predefinedType(w, 'IFCWALL', 'STANDARD'),
  });
  w.noteGuid(guid, id);
  w.contain(id, storey);
  const typeLine = type?.id ?? (like && typesOfElements(w).get(like.id));
  if (typeLine !== undefined) w.relateType(id, typeLine);
  writeSet(w, id, {
    length: arcLength(a, b, bulge),
    bulge,
    extSide,
    justification: spec.justification,
    topLevel: spec.topLevel,
    topOffset: spec.topOffset,
    fixedHeight: spec.height,
    half: spec.half,
    lining: spec.lining,
  });
  if (type) setUsage(w, id, type.set, typeThickness(type.type), extSide);
  else if (like) {
    const material = w.materialRel(like.id);
    if (material) w.associateMaterial(id, material.def);
    w.upsertPset(id, WALL_PSET, [['Thickness', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(like.t))]]);
  }
  return { id, guid: w.guidOf(id) ?? '' };
}

export interface WallSettings {
  length?: number;
  bulge?: number;
  extSide?: Side;
  justification?: LocationLine;
  topLevel?: string;
  topOffset?: number;
  fixedHeight?: number;
  free?: Partial<Record<End, boolean>>;
  taper?: Taper | null;
  shape?: WallShape;
  ground?: { on: boolean; step: number }; // the base follows the ground, looked at in steps
  half?: HalfWall;
  lining?: string;
}

/// Writes the wall's own set. What has its usual value is written only where it had another one.
function writeSet(w: ModelWriter, id: number, values: WallSettings): void {
  const known = ownSet(w, id, WALL_PSET);
  const rows: Row[] = [];
  const row = (name: string, type: string, value: string | number | boolean | undefined, usual?: string | number | boolean) => {
    if (value !== undefined && (value !== usual || known?.has(name))) rows.push([name, type, value]);
  };
  const length = (mm: number | undefined) => (mm === undefined ? undefined : w.round(w.u(mm)));
  const { taper, free, shape, ground, half } = values;
  row('Length', 'IFCPOSITIVELENGTHMEASURE', length(values.length));
  row('Bulge', 'IFCREAL', values.bulge === undefined ? undefined : w.round(values.bulge, 9), 0);
  row('Exterior', 'IFCLABEL', values.extSide, 'left');
  row('LocationLine', 'IFCLABEL', values.justification, 'center');
  row('TopLevel', 'IFCIDENTIFIER', values.topLevel, '');
  row('TopOffset', 'IFCLENGTHMEASURE', length(values.topOffset), 0);
  row('FixedHeight', 'IFCLENGTHMEASURE', length(values.fixedHeight), 0);
  row('FreeStart', 'IFCBOOLEAN', free?.a, false);
  row('FreeEnd', 'IFCBOOLEAN', free?.b, false);
  if (taper !== undefined) {
    row('TaperStart', 'IFCLENGTHMEASURE', length(taper?.ts ?? 0), 0);
    row('TaperEnd', 'IFCLENGTHMEASURE', length(taper?.te ?? 0), 0);
    row('TaperFixed', 'IFCLABEL', taper?.fix ?? 'left', 'left');
  }
  if (shape) {
    const { profile, slant, attachTop, attachBase } = shape;
    const lines = profile && { top: profile.top ?? undefined, bottom: profile.bottom ?? null, lean: profile.lean ?? undefined };
    row('Profile', 'IFCTEXT', lines ? JSON.stringify(lines) : '', '');
    row('Slant', 'IFCTEXT', slant ? JSON.stringify(slant) : '', '');
    row('AttachTop', 'IFCIDENTIFIER', attachTop, '');
    row('AttachBase', 'IFCIDENTIFIER', attachBase, '');
    row('ShapeKey', 'IFCIDENTIFIER', '', '');
  }
  row('GroundBase', 'IFCBOOLEAN', ground?.on, false);
  row('GroundStep', 'IFCLENGTHMEASURE', length(ground?.step));
  row('Half', 'IFCBOOLEAN', half && true, false);
  row('Lining', 'IFCIDENTIFIER', values.lining, '');
  if (half) w.upsertPset(id, HALF_PSET, fieldRows(w, HALF_FIELDS, half));
  if (rows.length) w.upsertPset(id, WALL_PSET, rows);
}

/// Notes the walls of a storey before one of them is written, for what follows them by how they moved.
export const noteStorey = (w: ModelWriter, storey: number): void => noteWalls(w, storey, () => readWalls(w, storey));

/// Writes what a wall is told beyond its place.
export function writeSettings(w: ModelWriter, wall: Wall, values: WallSettings): void {
  if (Object.values(values).every((value) => value === undefined)) return;
  const { profile: taken } = takeOver(w, wall);
  const { shape } = values;
  const profile = taken && shape?.attachTop ? taken.bottom && { ...taken, top: null } : taken; // the new roof gives the wall its top
  writeSet(w, wall.id, wall.foreign && shape && !shape.profile && profile ? { ...values, shape: { ...shape, profile } } : values);
}

/// Moves a wall to new ends. Its height above the storey stays, unless its base was lifted.
export function setGeom(w: ModelWriter, wall: Wall, a: Point, b: Point, bulge = wall.bulge, lifted = false): void {
  pinGuard(w, wall.id);
  if (!(arcLength(a, b, bulge) >= 1)) refuse('walls.err.small');
  const { lp, profile: old } = takeOver(w, wall);
  if (lifted || distance(a, wall.a) > 1e-4 || distance(b, wall.b) > 1e-4) w.movePlacement(lp, a[0], a[1], wall.baseOffset, turnOf(a, b));
  const length = arcLength(a, b, bulge);
  const profile = old && profileAfter(wall, old, a, b, length);
  writeSet(w, wall.id, { length, bulge, ...(profile !== old && { shape: { slant: null, attachTop: '', attachBase: '', ...wall.shape, profile } }) });
}

/// The profile of a wall that got longer or shorter: what it showed stays where it was in plan.
function profileAfter(wall: Wall, profile: Profile, a: Point, b: Point, length: number): Profile {
  if (Math.abs(length - wall.len) < 0.01) return profile;
  const still = (p: Point, q: Point) => distance(p, q) < 0.01;
  const u = sub(wall.b, wall.a);
  const moved = still(a, wall.a) ? 0 : still(b, wall.b) || wall.bulge ? wall.len - length : dot(sub(a, wall.a), u) / distance(wall.a, wall.b);
  return partOfProfile(profile, moved, moved + length);
}

/// The placement and the profile of a wall that is being changed. A wall of another program becomes an own one on a
/// placement of its own; what stands in it stays where it is, and a top that was cut to a roof stays so.
function takeOver(w: ModelWriter, wall: Wall): { lp: number; profile: Profile | null } {
  noteStorey(w, wall.storey);
  if (!wall.foreign) return { lp: wall.lp, profile: wall.shape?.profile ?? null };
  const set = ownSet(w, wall.id, WALL_PSET);
  if (set) return { lp: w.read.r(wall.id, 'ObjectPlacement') ?? wall.lp, profile: readShape(set)?.profile ?? null };
  const profile = foreignProfile(w, wall);
  const plan = foreignPlan(w, wall.id);
  const parent = w.read.r(wall.storey, 'ObjectPlacement') ?? null;
  const placement = w.placeAt(parent, wall.a[0], wall.a[1], wall.baseOffset, turnOf(wall.a, wall.b));
  for (const opening of w.hostIndex().voids.get(wall.id) ?? []) {
    const lp = w.read.r(opening, 'ObjectPlacement');
    if (lp === undefined || w.read.r(lp, 'PlacementRelTo') !== wall.lp) continue;
    const m = w.relMatrix(placement, lp);
    const place = w.axis3(m[12], m[13], m[14], (Math.atan2(m[1], m[0]) * 180) / Math.PI);
    w.write({ ...w.touch(lp), PlacementRelTo: w.H(placement), RelativePlacement: w.H(place) });
  }
  if (plan) keepCuts(w, wall, plan, placement, () => readWalls(w, wall.storey));
  w.write({ ...w.touch(wall.id), ObjectPlacement: w.H(placement) });
  const length = (mm: number) => w.round(w.u(mm));
  w.upsertPset(wall.id, WALL_PSET, [
    ['Length', 'IFCPOSITIVELENGTHMEASURE', length(wall.len)],
    ['Bulge', 'IFCREAL', wall.bulge || null],
    ['Thickness', 'IFCPOSITIVELENGTHMEASURE', length(wall.t)],
    ['FixedHeight', 'IFCLENGTHMEASURE', length(wall.height)],
    ['Profile', 'IFCTEXT', profile && JSON.stringify(profile)],
  ]);
  return { lp: placement, profile };
}

const turnOf = (a: Point, b: Point): number => (angleOf(sub(b, a)) * 180) / Math.PI;
