/// Finishes on wall faces: rectangular zones of a finish type on the left or right face of a wall, placed from one end of
/// the face. All of them are one document of the project. Lengths are millimetres.

import { distance, left, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import type { Side, WallPlan } from '../walls/wall';
import { line, listOf, recordOf } from '../write/rows';
import type { FaceRect, LaidTiles, Setout, SetoutStart, Tile, TileMaterials } from './tiles';

export const ROLE_LIST = ['substrate', 'waterproofing', 'adhesive', 'finish'] as const;
export type Role = (typeof ROLE_LIST)[number];
export const TYPE_KINDS = ['tile', 'paint', 'plaster', 'wallpaper', 'panel', 'wood', 'carpet', 'other'] as const;
export const ZONE_KINDS = ['custom', 'full', 'splashback', 'wainscot', 'shower'] as const;
/**
 * size bounds stations and heights, overrun is how far a zone may begin before its anchor end.
 * Zones per face and layers per type beyond their number are dropped without an error.
 */
export const LIMITS = { size: 100_000, overrun: 2000, zones: 500, layers: 12 };
export const DEFAULTS = { shift: 0.5 };
export const COVERING_FORMAT = 'orvane-wall-finishes 1';
/**
 * Spans up to this length count as nothing, so rounding noise neither makes a zone nor marks one
 * as clipped.
 */
const EPS = 1e-6;

export interface FinishLayer {
  role: Role;
  material: string;
  thickness: number;
}

export interface FinishType {
  id: string;
  name: string;
  kind: (typeof TYPE_KINDS)[number];
  layers: FinishLayer[];
  color?: string; // "#rrggbb"
  tile?: Tile;
}

export interface Zone {
  id: string;
  name: string;
  kind: (typeof ZONE_KINDS)[number];
  type: string; // id of a finish type
  anchor: 'a' | 'b' | 'fill'; // the end that it is measured from
  /**
   * d0 and d1 are distances from the anchor end into the face, d0 the smaller, also for "b". They
   * are negative where the zone runs out past that end, and unused for "fill".
   */
  d0: number;
  d1: number;
  v0: number;
  /**
   * Not used for the geometry while top is set.
   */
  v1: number;
  top: boolean; // up to the top of the face, whatever its height
  setout?: Setout;
}

export interface WallFinishesDoc {
  types: FinishType[];
  /**
   * The order of the zones is their stacking: a later one lies over those before it.
   */
  faces: { wall: string; face: Side; zones: Zone[] }[];
}

export const emptyDoc = (): WallFinishesDoc => ({ types: [], faces: [] });

// Cleaning

export interface DocError {
  code: string;
  /**
   * Path into the raw document, such as "faces.0.zones.2", counted before anything is left out.
   */
  at: string;
}

/**
 * Only undefined and null take the default. Anything else that is no finite number, the text "5"
 * included, becomes NaN, and the range checks below are phrased so that NaN fails them.
 */
const number = (value: unknown, missing = NaN): number => (value === undefined || value === null ? missing : typeof value === 'number' && Number.isFinite(value) ? value : NaN);

/**
 * Undefined only when there is no object at all. A faulty field inside one falls back to a default
 * and raises no error, so a bad setout never costs the zone.
 */
export function cleanSetout(raw: unknown): Setout | undefined {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return undefined;
  const { start: given, direction, pattern, shift } = recordOf(raw);
  const { kind, corner, opening, edge, s, v } = recordOf(given);
  const plain: SetoutStart = { kind: 'corner', corner: ['bl', 'br', 'tl', 'tr'].find((each) => each === corner) ?? 'bl' };
  let start = plain;
  if (kind === 'centre') start = { kind };
  else if (kind === 'opening') start = typeof opening === 'string' && opening ? { kind, opening, edge: (['left', 'right', 'bottom', 'top'] as const).find((each) => each === edge) ?? 'right' } : { kind: 'corner', corner: 'bl' };
  else if (kind === 'point') start = Number.isFinite(number(s)) && Number.isFinite(number(v)) ? { kind, s: number(s), v: number(v) } : { kind: 'corner', corner: 'bl' };
  // NaN fails both comparisons, so a missing or wrong shift ends at the default too.
  const by = number(shift);
  return {
    start,
    direction: direction === 'vertical' ? 'vertical' : 'horizontal',
    pattern: pattern === 'brick' || pattern === 'diagonal' ? pattern : 'grid',
    shift: by >= 0 && by <= 1 ? by : DEFAULTS.shift,
  };
}

export function cleanTile(raw: unknown): Tile | null {
  const given = recordOf(raw);
  const [w, h, joint] = [number(given.w), number(given.h), number(given.joint, 2)];
  // Negated as a whole so that NaN lands here as well: a missing width fails, while a missing
  // joint has already become 2.
  if (!(w >= 5 && w <= 5000 && h >= 5 && h <= 5000 && joint >= 0 && joint <= 100)) return null;
  // The key is left out, not set to zero, when the value is missing or not positive.
  const positive = (key: 'adhesive' | 'density' | 'pack') => (number(given[key]) > 0 ? { [key]: number(given[key]) } : {});
  return { w, h, joint, ...positive('adhesive'), ...positive('density'), ...positive('pack'), ...(given.offcuts === true && { offcuts: true }), ...(given.directed === true && { directed: true }) };
}

/// Null where a layer is thinner than nothing.
export function cleanLayers(raw: unknown): FinishLayer[] | null {
  const layers = listOf(raw).slice(0, LIMITS.layers).map((each): FinishLayer => {
    const { role, material, thickness } = recordOf(each);
    // A missing thickness counts as 0, but one of the wrong type is NaN and makes the whole list
    // null below. An unknown role turns into "finish".
    return { role: ROLE_LIST.find((one) => one === role) ?? 'finish', material: line(material), thickness: number(thickness, 0) };
  });
  // An empty list passes, so a type may have no layers.
  return layers.every(({ thickness }) => thickness >= 0) ? layers : null;
}

function cleanType(raw: unknown, at: string, errors: DocError[]): FinishType | null {
  const given = recordOf(raw);
  // Records the error and yields null, so a caller can return it directly. Only the first fault of
  // a type is reported.
  const fail = (code: string) => (errors.push({ code, at }), null);
  const [id, name] = [line(given.id, 64), line(given.name)];
  if (!id) return fail('type');
  if (!name) return fail('type.name');
  const kind = TYPE_KINDS.find((each) => each === given.kind) ?? 'other';
  const layers = cleanLayers(given.layers);
  if (!layers) return fail('layer');
  // Undefined means that the kind has no tile, null that its tile is bad. Tile data on any other
  // kind is dropped in silence.
  const tile = kind === 'tile' ? cleanTile(given.tile) : undefined;
  if (tile === null) return fail('type.tile');
  return { id, name, kind, layers, ...(typeof given.color === 'string' && /^#[\da-f]{6}$/i.test(given.color) && { color: given.color }), ...(tile && { tile }) };
}

function cleanZone(raw: unknown, types: ReadonlySet<string>, at: string, errors: DocError[]): Zone | null {
  const fail = (code: string) => (errors.push({ code, at }), null);
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return fail('zone');
  const given = recordOf(raw);
  const id = line(given.id, 64);
  // types holds only those that passed cleaning, so a zone goes together with a rejected type. A
  // missing id shares this code.
  if (!id || !types.has(String(given.type))) return fail('zone.type');
  const kind = ZONE_KINDS.find((each) => each === given.kind) ?? 'custom';
  const [v0, v1] = [number(given.v0, 0), number(given.v1, 0)];
  // Stays as it is for "fill", and for the kind "full" whatever anchor was given.
  let zone: Pick<Zone, 'anchor' | 'd0' | 'd1'> = { anchor: 'fill', d0: 0, d1: 0 };
  if (given.anchor !== 'fill' && kind !== 'full') {
    // No default here: a missing distance is NaN and fails the span check.
    const [d0, d1] = [number(given.d0), number(given.d1)];
    // an outer face runs on past the wall's own ends
    if ((given.anchor !== 'a' && given.anchor !== 'b') || !(d0 >= -LIMITS.overrun && d0 < d1 && d1 <= LIMITS.size)) return fail('zone.span');
    zone = { anchor: given.anchor, d0, d1 };
  }
  const top = given.top === true;
  // With top set v1 may be missing or even NaN, since "v1 || 0" turns it into 0; without top it
  // must lie above v0.
  if (!(v0 >= 0) || (!top && !(v1 > v0)) || Math.max(v0, v1 || 0) > LIMITS.size) return fail('zone.height');
  const setout = cleanSetout(given.setout);
  // A top zone with v0 900 and no v1 is stored with v1 900, so v1 is never below v0.
  return { id, name: line(given.name), kind, type: String(given.type), ...zone, v0, v1: top ? Math.max(v0, v1 || 0) : v1, top, ...(setout && { setout }) };
}

/// A document with what is wrong in it left out. It never throws.
export function cleanDoc(raw: unknown): { doc: WallFinishesDoc; errors: DocError[] } {
  const given = recordOf(raw);
  const errors: DocError[] = [];
  const doc = emptyDoc();
  listOf(given.types).forEach((each, i) => {
    const type = cleanType(each, `types.${i}`, errors);
    // The first type with an id wins; a later one is reported and left out.
    if (type && doc.types.some(({ id }) => id === type.id)) errors.push({ code: 'type.twice', at: `types.${i}` });
    else if (type) doc.types.push(type);
  });
  // Taken after the types are cleaned, since the zones are checked against it.
  const types = new Set(doc.types.map(({ id }) => id));
  listOf(given.faces).forEach((each, i) => {
    const { wall, face, zones } = recordOf(each);
    if (typeof wall !== 'string' || !wall || (face !== 'left' && face !== 'right')) return void errors.push({ code: 'face', at: `faces.${i}` });
    // A null from cleanZone becomes an empty list, which flatMap removes; the rest keep their
    // order and so their stacking.
    const clean = listOf(zones).slice(0, LIMITS.zones).flatMap((zone, j) => cleanZone(zone, types, `faces.${i}.zones.${j}`, errors) ?? []);
    // A face whose zones are all gone is not kept, and that by itself is no error.
    if (clean.length) doc.faces.push({ wall, face, zones: clean });
    return undefined;
  });
  return { doc, errors };
}

// Changing a document: each gives a new one

export function withZone(doc: WallFinishesDoc, wall: string, face: Side, zone: Zone): WallFinishesDoc {
  // An entry is added first where the face has none, so that one map below serves both cases.
  const known = doc.faces.some((each) => each.wall === wall && each.face === face);
  const faces = known ? doc.faces : [...doc.faces, { wall, face, zones: [] }];
  // A zone with the same id is taken out and the new one put last. Changing a zone this way
  // therefore lays it on top: [low, high] with low changed gives [high, low].
  return { ...doc, faces: faces.map((each) => (each.wall === wall && each.face === face ? { ...each, zones: [...each.zones.filter(({ id }) => id !== zone.id), zone] } : each)) };
}

/**
 * Looks through every face, as the id alone is given, and drops the faces that end up without
 * zones. An unknown id changes nothing.
 */
export const withoutZone = (doc: WallFinishesDoc, id: string): WallFinishesDoc => ({
  ...doc,
  faces: doc.faces.map((each) => ({ ...each, zones: each.zones.filter((zone) => zone.id !== id) })).filter(({ zones }) => zones.length),
});

/**
 * A known id is replaced in its place, so the order of the types holds and the zones that refer to
 * it take the new definition.
 */
export const withType = (doc: WallFinishesDoc, type: FinishType): WallFinishesDoc => ({
  ...doc,
  types: doc.types.some(({ id }) => id === type.id) ? doc.types.map((each) => (each.id === type.id ? type : each)) : [...doc.types, type],
});

/// "up" lays a zone over the next one, "down" under the one before.
export function withZoneMoved(doc: WallFinishesDoc, wall: string, face: Side, id: string, way: 'up' | 'down'): WallFinishesDoc {
  const zones = doc.faces.find((each) => each.wall === wall && each.face === face)?.zones ?? [];
  const at = zones.findIndex((zone) => zone.id === id);
  if (at < 0) refuse('finishes.err.nozone');
  const to = at + (way === 'up' ? 1 : -1);
  // Already at the end of the stack: the same document comes back, not a refusal.
  if (to < 0 || to >= zones.length) return doc;
  // Both values are read from the old list and "with" copies, so this swaps without touching the
  // given document.
  const next = zones.with(at, zones[to]).with(to, zones[at]);
  return { ...doc, faces: doc.faces.map((each) => (each.wall === wall && each.face === face ? { ...each, zones: next } : each)) };
}

// Geometry of a face

export interface FaceFrame {
  face: Side;
  /**
   * The point at the wall's start, moved out to the face. Stations count from here along dir,
   * which runs from a to b on both faces.
   */
  origin: Point;
  dir: Point;
  normal: Point;
  len: number;
  h: number;
}

export function faceFrame(wall: WallPlan, face: Side): FaceFrame {
  if (face !== 'left' && face !== 'right') refuse('finishes.err.face');
  if (wall.bulge) refuse('finishes.err.curved');
  const dir = unit(sub(wall.b, wall.a));
  // A wall without length has no direction.
  if (!dir) return refuse('finishes.err.short');
  const side = face === 'left' ? 1 : -1;
  const normal: Point = [left(dir)[0] * side, left(dir)[1] * side];
  const h = wall.t / 2;
  // For a wall from (0, 0) to (5000, 0) with t 200, the left origin is (0, 100) and the right one
  // (0, -100).
  return { face, origin: [wall.a[0] + normal[0] * h, wall.a[1] + normal[1] * h], dir, normal, len: distance(wall.a, wall.b), h };
}

export interface FaceInfo {
  len: number;
  height: number;
  /**
   * May start below 0 and end beyond len, as where an outer face goes round its corners.
   */
  extent?: readonly [number, number]; // that zones may cover, as stations
}

const extentOf = ({ len, extent }: FaceInfo): readonly [number, number] => extent ?? [0, len];

/// A zone over a rectangle. It is held by the end of the face that it is nearer to, and stays there when the other moves.
export function spanZone(kind: Zone['kind'], s0: number, s1: number, v0: number, v1: number, len: number, extra: Partial<Zone> = {}): Omit<Zone, 'id' | 'type'> & Partial<Zone> {
  if (!(s1 - s0 > EPS && v1 - v0 > EPS)) refuse('finishes.err.emptyzone');
  // A tie goes to end a: 500 to 3500 on 4000 leaves 500 on either side.
  const nearStart = s0 <= len - s1;
  // At end b the two swap roles: 3100 to 3700 on 4000 gives d0 = 300 and d1 = 900.
  const place = nearStart ? { anchor: 'a' as const, d0: s0, d1: s1 } : { anchor: 'b' as const, d0: len - s1, d1: len - s0 };
  return { name: '', kind, ...place, v0, v1, top: false, ...extra };
}

/// A zone from two opposite corners, or from all four of a rectangle.
export function zoneFromCorners(corners: readonly unknown[], face: FaceInfo): ReturnType<typeof spanZone> {
  // Entries that are no points are dropped before the count, so one bad corner among four leaves
  // three and is refused.
  const points = corners.filter((p): p is Point => Array.isArray(p) && p.length === 2 && p.every(Number.isFinite));
  if (points.length !== 2 && points.length !== 4) refuse('finishes.err.corners');
  // Rounded to a thousandth of a millimetre, so that float noise doesn't make two stations out of
  // one.
  const [stations, heights] = [0, 1].map((axis) => new Set(points.map((p) => Math.round(p[axis] * 1000))));
  if (points.length === 4 && (stations.size !== 2 || heights.size !== 2)) refuse('finishes.err.notrect');
  const [e0, e1] = extentOf(face);
  const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));
  // The smallest and largest value are cut to the extent, whatever the order of the corners. A
  // rectangle wholly off the face shrinks to nothing, and spanZone refuses it.
  const [s0, s1] = [Math.min, Math.max].map((pick) => within(pick(...points.map(([s]) => s)), e0, e1));
  const [v0, v1] = [Math.min, Math.max].map((pick) => within(pick(...points.map(([, v]) => v)), 0, face.height));
  return spanZone('custom', s0, s1, v0, v1, face.len);
}

export interface ResolvedZone {
  rect: FaceRect;
  clipped: boolean;
  lost: boolean;
}

export function resolveZone({ anchor, d0, d1, v0, v1, top }: Pick<Zone, 'anchor' | 'd0' | 'd1' | 'v0' | 'v1' | 'top'>, face: FaceInfo): ResolvedZone {
  const [e0, e1] = extentOf(face);
  // Measured from end b, the larger distance gives the lower station.
  const [s0, s1] = anchor === 'fill' ? [e0, e1] : anchor === 'a' ? [d0, d1] : [face.len - d1, face.len - d0];
  const high = top ? face.height : v1;
  const rect = { s0: Math.max(s0, e0), s1: Math.min(s1, e1), v0: Math.max(v0, 0), v1: Math.min(high, face.height) };
  // The zone itself stays in the document: it is lost only for this size of face and comes back
  // when the face grows.
  if (!(rect.s1 - rect.s0 > EPS && rect.v1 - rect.v0 > EPS)) return { rect: { s0: 0, s1: 0, v0: 0, v1: 0 }, clipped: false, lost: true };
  // Clipped when any side had to give way by more than EPS. A top zone can't be cut above, nor a
  // fill zone at its ends.
  return { rect, clipped: [rect.s0 - s0, s1 - rect.s1, rect.v0 - v0, high - rect.v1].some((cut) => cut > EPS), lost: false };
}

// Schedules

export interface FinishRow {
  zone: string;
  type: string;
  typeName: string;
  finishKind: FinishType['kind'];
  room: string; // number and name of the one that the face looks into; empty outside
  space: string; // its GlobalId
  wall: string;
  wallName: string;
  face: Side;
  net: number; // mm²
  volume: number; // mm³
  thickness: number;
  layers: (FinishLayer & { volume: number })[];
  tiles: LaidTiles | null;
  materials: TileMaterials | null;
  lost: boolean;
}

export interface ByFinish {
  type: string;
  name: string;
  kind: FinishType['kind'];
  net: number;
  volume: number;
  count: number;
  tiles: number;
  rooms: string[];
  layers: FinishRow['layers'];
  rows: FinishRow[];
}

/**
 * Leaves out lost zones. The groups come in the order of their first row, and none is empty, so
 * the callers may read the first row of each.
 */
const grouped = <K>(rows: readonly FinishRow[], keyOf: (row: FinishRow) => K): [K, FinishRow[]][] => {
  const groups = new Map<K, FinishRow[]>();
  for (const row of rows) if (!row.lost) groups.set(keyOf(row), [...(groups.get(keyOf(row)) ?? []), row]);
  return [...groups];
};
const total = (rows: readonly FinishRow[], of: (row: FinishRow) => number): number => rows.reduce((sum, row) => sum + of(row), 0);
const tilesOf = ({ tiles }: FinishRow): number => tiles?.tiles ?? 0;

export const byFinish = (rows: readonly FinishRow[]): ByFinish[] =>
  grouped(rows, ({ type }) => type).map(([type, own]) => {
    const layers: FinishRow['layers'] = [];
    for (const layer of own.flatMap((row) => row.layers)) {
      // All three must agree: the same material at 8 and at 10 mm stays two layers.
      const same = layers.find(({ role, material, thickness }) => role === layer.role && material === layer.material && thickness === layer.thickness);
      // The sum goes into the copy pushed below, so the layers of the rows themselves don't
      // change.
      if (same) same.volume += layer.volume;
      else layers.push({ ...layer });
    }
    const [{ typeName, finishKind }] = own;
    return { type, name: typeName, kind: finishKind, net: total(own, ({ net }) => net), volume: total(own, ({ volume }) => volume), count: own.length, tiles: total(own, tilesOf), rooms: [...new Set(own.map(({ room }) => room))], layers, rows: own };
  });

/**
 * Grouped by the room's text, not by its space: two spaces with the same text share an entry, and
 * faces outside come together under the empty one.
 */
export const byRoom = (rows: readonly FinishRow[]) =>
  grouped(rows, ({ room }) => room).map(([room, own]) => ({
    room,
    net: total(own, ({ net }) => net),
    count: own.length,
    finishes: grouped(own, ({ type }) => type).map(([type, some]) => ({ type, name: some[0].typeName, net: total(some, ({ net }) => net), volume: total(some, ({ volume }) => volume), tiles: total(some, tilesOf) })),
    rows: own,
  }));

export const byWall = (rows: readonly FinishRow[]) =>
  grouped(rows, ({ wall }) => wall).map(([wall, own]) => {
    // The thickest zone counts, not the sum; 0 for a face without rows.
    const thickest = (face: Side) => Math.max(0, ...own.filter((row) => row.face === face).map(({ thickness }) => thickness));
    return { wall, wallName: own[0].wallName, net: total(own, ({ net }) => net), count: own.length, left: thickest('left'), right: thickest('right') };
  });
