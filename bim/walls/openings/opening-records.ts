/// Reading the doors and windows of walls. What no IFC attribute holds stands in a property set on the door or
/// window, so that a saved file reads back to the same record.

import { boxOf, type Point } from '../../../base/plane';
import { ownMark } from '../../write/elements';
import { ownSet, type OwnSet } from '../../write/own-sets';
import { apply } from '../../ifc/geometry/math';
import { profileShapes } from '../../ifc/geometry/sweeps/profiles';
import { PSETS, typeFrame } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { inAxes } from '../foreign-walls';
import type { Head, LibraryRecord, Opening, OpeningDetail, Wall } from '../wall';
import { hostOffset, wallGeom } from '../wall-geometry';
import { readWalls } from '../wall-model';
import { readProject, readShade } from './additions';
import { cleanHead } from './heads';
import { handKind, openingType, openingTypeName } from './opening-types';

/// On the opening element: its size, and what it is for.
export const OPENING_PSET = 'Orvane_WallOpening';
/**
 * On the opening element too: the kind of head with its rise and radius. Without it readHead gives
 * null.
 */
export const SHAPE_PSET = 'Orvane_OpeningShape';
/// On the door or window.
export const FILL_PSET = 'Orvane_DoorWindow';
export const DETAIL_PSET = 'Orvane_OpeningDetail';

export const FILL_KIND = 'fill'; // holds a door or window
export const WALL_OPENING = 'hole'; // holds nothing

/**
 * The words are also the keys of the readers in readDetail, so a new kind needs a reader there.
 */
type ValueKind = 'length' | 'label' | 'number';
/// How the fields of a kind detail are stored.
export const DETAIL_ROWS: readonly (readonly [field: keyof OpeningDetail, name: string, kind: ValueKind])[] = [
  ['barsAcross', 'BarsAcross', 'number'],
  ['barsUp', 'BarsUp', 'number'],
  ['barWidth', 'BarWidth', 'length'],
  ['pivot', 'PivotOffset', 'length'],
  ['wings', 'Wings', 'number'],
  ['blades', 'Blades', 'number'],
  ['pitch', 'BladePitch', 'length'],
  ['fill', 'BladeFill', 'label'],
  ['panels', 'Panels', 'number'],
  ['track', 'TrackBeyond', 'length'],
];

/**
 * Follows the relations from wall to void to fill, so a hole that holds nothing yields no record
 * here. Walls passed in are still filtered by storey.
 */
export function readOpenings(w: ModelWriter, storey: number | null = null, walls: readonly Wall[] = readWalls(w, storey)): Opening[] {
  const { voids, fills } = w.hostIndex();
  return walls
    .filter((wall) => storey === null || wall.storey === storey)
    .flatMap((wall) => (voids.get(wall.id) ?? []).flatMap((opening) => (fills.get(opening) ?? []).flatMap((id) => readOpening(w, id, opening, wall) ?? [])));
}

function readOpening(w: ModelWriter, id: number, openingId: number, wall: Wall): Opening | null {
  const className = w.file.type(id) ?? '';
  // Matching the start of the name takes in the standard-case classes as well.
  const kind = /^IFCDOOR/.test(className) ? 'door' : /^IFCWINDOW/.test(className) ? 'window' : null;
  if (!kind) return null;
  // This set decides the whole reading: with it the place comes from placement and stored size,
  // without it from the body's geometry. If no place can be told, the element is left out.
  const set = ownSet(w, id, FILL_PSET);
  const place = set ? ownPlace(w, openingId, wall) : foreignPlace(w, openingId, wall);
  if (!place) return null;
  const text = (name: string) => w.read.str(w.read.a(id, name)) ?? '';
  const typeId = w.typeOf(id);
  // An own element that names no library item skips the lookup. A foreign one tries its type in
  // any case.
  const library = set && !set.text('Library') ? null : libraryOf(w, typeId);
  const typeKey = set?.text('TypeKey') ?? '';
  const type = openingType(typeKey);
  const typeLine = typeId === null ? '' : (w.read.str(w.read.a(typeId, 'Name')) ?? '');
  const head = readHead(w, openingId);
  const way = set ? null : foreignWay(w, id, typeId, wall, place);
  // For an own element the type decides what flipping the hand means; for a foreign one it is the
  // operation that its file states.
  const turn = set && type ? handKind(type) : (way?.turn ?? null);
  return {
    id,
    guid: text('GlobalId'),
    openingId,
    wall: wall.id,
    wallGuid: wall.guid,
    storey: w.storeyOf(id) ?? wall.storey,
    kind,
    typeKey,
    typeName: library?.name ?? (type ? openingTypeName(type) : typeLine),
    typeId,
    name: text('Name'),
    mark: ownMark(text('Tag'), text('Name')),
    ...place,
    face: way?.face ?? (set?.text('Face') === 'right' ? 'right' : 'left'),
    hand: way?.hand ?? (set?.text('Hand') === 'b' ? 'b' : 'a'),
    ...(turn && { turn }),
    style: set?.text('Style') ?? '',
    detail: readDetail(w, id),
    shade: readShade(w, id),
    project: readProject(w, id),
    family: set?.text('Family') ?? '',
    values: record(set, 'Values'),
    instance: record(set, 'Instance'),
    sizeName: set?.text('SizeName') ?? '',
    library,
    ...(head && { head }),
    ...(!set && { foreign: true as const }),
  };
}

/// How another program's door or window opens. Its own axes tell the sides: x runs along it, and it opens towards y.
function foreignWay(w: ModelWriter, id: number, type: number | null, wall: Wall, { offset, width }: Place): Pick<Opening, 'face' | 'hand' | 'turn'> {
  const { read } = w;
  // The element's own statement goes before that of its type, and NOTDEFINED counts as no
  // statement.
  const stated = [id, ...(type === null ? [] : [type])].map((each) => read.enm(read.a(each, 'OperationType'))).find((word) => word && word !== 'NOTDEFINED') ?? '';
  const storey = read.r(wall.storey, 'ObjectPlacement');
  const lp = read.r(id, 'ObjectPlacement');
  const m = lp === undefined ? null : w.relMatrix(storey ?? lp, lp);
  const u = wallGeom(wall).tan(offset + width / 2);
  // Matrices are stored by columns, so m[0], m[1] is the element's x axis and m[4], m[5] its y
  // axis. `along` is the x axis measured on the wall's direction, `across` the y axis on the
  // wall's left normal. Without a placement both count as agreeing.
  const [along, across] = m ? [m[0] * u[0] + m[1] * u[1], m[5] * u[0] - m[4] * u[1]] : [1, 1];
  const [, kind, side] = /^(SINGLE_SWING|DOUBLE_SWING|SLIDING_TO|FOLDING_TO|SWING_FIXED)_(LEFT|RIGHT)$/.exec(stated) ?? [];
  const turn = !kind ? undefined : kind === 'SLIDING_TO' ? 'slides' : kind === 'FOLDING_TO' ? 'folds' : 'hinges';
  // An element turned half round has both values negative: its face is right, and
  // SINGLE_SWING_LEFT becomes hand b, where the unturned one has a. Seen from the wall, turning
  // swaps the sides.
  return { face: across < 0 ? 'right' : 'left', hand: (side === 'RIGHT') === along > 0 ? 'b' : 'a', ...(turn && { turn }) };
}

type Place = Pick<Opening, 'offset' | 'width' | 'height' | 'sill'>;

export function ownPlace(w: ModelWriter, opening: number, wall: Wall): Place | null {
  const lp = w.read.r(opening, 'ObjectPlacement');
  const size = ownSet(w, opening, OPENING_PSET);
  if (lp === undefined || !size) return null;
  const [width, height] = [size.length('Width', 0), size.length('Height', 0)];
  const m = w.relMatrix(wall.lp, lp);
  // Taken relative to the wall's placement, then brought into the wall's axes by inAxes; the angle
  // is in degrees.
  const stand = inAxes(w, wall, { x: m[12], y: m[13], z: m[14], ang: (Math.atan2(m[1], m[0]) * 180) / Math.PI });
  const tidy = (value: number) => Math.round(value * 1e4) / 1e4;
  // The height above the wall's base plus the base offset gives the sill, as in foreignPlace.
  // Rounding to 1e-4 mm keeps matrix noise out of the record.
  return { offset: tidy(hostOffset(wall, stand, width)), width, height, sill: tidy(stand.z + wall.baseOffset) };
}

/// Where another program's opening lies, from the box round its body.
function foreignPlace(w: ModelWriter, opening: number, wall: Wall): Place | null {
  const corners = boxCorners(w, opening, wall);
  if (!corners) return null;
  // Only the extent counts, so an arched or round body gives the box around it. Heights from 900
  // to 2100 in a wall with a base offset of 100 give a height of 1200 and a sill of 1000.
  const { x0, x1 } = boxOf(corners.map(([x, y]): Point => [x, y]));
  const heights = corners.map(([, , z]) => z);
  const [low, high] = [Math.min(...heights), Math.max(...heights)];
  return { offset: x0, width: x1 - x0, height: high - low, sill: low + wall.baseOffset };
}

/// The corners of an opening's extruded body in its wall's frame (along the wall, across it, up from its base),
/// in mm; null for another kind of body.
export function boxCorners(w: ModelWriter, opening: number, wall: Wall): [number, number, number][] | null {
  const { read, unitMm } = w;
  const lp = read.r(opening, 'ObjectPlacement');
  // Only the first body item is looked at, and below only the outer outline of the first profile
  // shape.
  const [item] = w.bodyItemsOf(opening);
  if (lp === undefined || w.file.type(item ?? 0) !== 'IFCEXTRUDEDAREASOLID') return null;
  const [shape] = profileShapes(read, read.r(item, 'SweptArea'));
  if (!shape) return null;
  const position = read.axis2(read.r(item, 'Position'));
  const d = read.dir(read.r(item, 'ExtrudedDirection'), [0, 0, 1]);
  const depth = read.n(item, 'Depth', 0);
  // a wall of another program may have its placement anywhere: its own record tells where it starts
  const frame = wallFrame(w, wall);
  const m = w.relMatrix(frame.lp, lp);
  // Each outline point is taken at both ends of the extrusion, so a rectangle gives the eight
  // corners that nicheOfBox asks for. A missing depth counts as 0 and makes the ends coincide.
  return shape.outer.flatMap(([x, y]) =>
    [0, depth].map((k): [number, number, number] => {
      // The solid's own position works in file units; the result becomes millimetres before the
      // placement matrix is applied. The extrusion direction may be slanted, so all three of its
      // parts count.
      const [px, py, pz] = apply(position, x + d[0] * k, y + d[1] * k, d[2] * k);
      return frame.local(apply(m, px * unitMm, py * unitMm, pz * unitMm));
    }),
  );
}

/**
 * An own wall's placement is already the frame, so its points pass unchanged. For a foreign wall,
 * points are taken relative to the storey and projected onto the line from `a` to `b`.
 */
function wallFrame(w: ModelWriter, wall: Wall): { lp: number; local: (p: readonly number[]) => [number, number, number] } {
  if (!wall.foreign) return { lp: wall.lp, local: ([x, y, z]) => [x, y, z] };
  const storey = w.read.r(wall.storey, 'ObjectPlacement') ?? wall.lp;
  // The fallback to 1 avoids dividing by zero for a wall without length.
  const [ux, uy] = [(wall.b[0] - wall.a[0]) / (wall.len || 1), (wall.b[1] - wall.a[1]) / (wall.len || 1)];
  return {
    lp: storey,
    local: ([x, y, z]) => {
      const [dx, dy] = [x - wall.a[0], y - wall.a[1]];
      // Along, then across with left positive, then up from the base. For a wall from [1000, 2000]
      // to [1000, 5000] with a base offset of 100, the point [900, 2500, 1100] becomes [500, 100,
      // 1000].
      return [dx * ux + dy * uy, dy * ux - dx * uy, z - wall.baseOffset];
    },
  };
}

const record = (set: OwnSet | null, name: string): Record<string, unknown> => parseRecord(set?.text(name) ?? '') ?? {};

function parseRecord(text: string): Record<string, unknown> | null {
  try {
    // Empty text is parsed as null. Arrays, plain values and broken JSON give null too, which
    // `record` turns into an empty object, so damaged text does not stop the reading.
    const value: unknown = JSON.parse(text || 'null');
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}

export function readHead(w: ModelWriter, opening: number): Head | null {
  const set = ownSet(w, opening, SHAPE_PSET);
  return set && cleanHead({ kind: set.text('Head'), rise: set.length('Rise'), radius: set.length('Radius') });
}

export function readDetail(w: ModelWriter, id: number): OpeningDetail | null {
  const set = ownSet(w, id, DETAIL_PSET);
  if (!set) return null;
  const read = { length: (name: string) => Math.round(set.length(name, 0) * 1e6) / 1e6, label: (name: string) => set.text(name), number: (name: string) => set.number(name, 0) };
  // A row missing from the set stays out of the detail instead of reading as 0. Lengths are
  // rounded to six decimals, so that 45.00000000001 reads back as 45.
  return Object.fromEntries(DETAIL_ROWS.filter(([, name]) => set.has(name)).map(([field, name, kind]) => [field, read[kind](name)]));
}

/// What an IFC door or window type tells of the library item it was made from, or null.
export function libraryOf(w: ModelWriter, type: number | null): LibraryRecord | null {
  const className = type === null ? '' : (w.file.type(type) ?? '');
  if (type === null || !/^IFC(DOOR|WINDOW)(TYPE|STYLE)$/.test(className)) return null;
  // A type without a frame is not treated as a library item, whatever its name or property sets
  // say.
  const frame = typeFrame(w, type);
  if (!frame) return null;
  const { ItemUuid, ItemVersion, ItemSha256 } = w.readPset(type, PSETS.library) ?? {};
  const kind = className.startsWith('IFCDOOR') ? 'door' : 'window';
  // The item's uuid with its version comes first, then its hash. Types with neither share the key
  // "library", so that key does not tell them apart.
  const key = ItemUuid ? `${ItemUuid}@${ItemVersion ?? ''}` : ItemSha256 ? `sha:${ItemSha256}` : 'library';
  const name = w.read.str(w.read.a(type, 'Name')) || (kind === 'door' ? 'Door' : 'Window');
  // A turn other than 90 is read as 0.
  return { typeId: type, kind, name, key, frame: { ...frame, turn: frame.turn === 90 ? 90 : 0 } };
}

/// The next free mark: D or W and one more than the highest such number.
export function nextMark(w: ModelWriter, door: boolean): string {
  const letter = door ? 'D' : 'W';
  const classes = door ? ['IFCDOOR', 'IFCDOORSTANDARDCASE'] : ['IFCWINDOW', 'IFCWINDOWSTANDARDCASE'];
  const numbers = classes.flatMap((name) =>
    w.index.ofType(name).map((id) => {
      const tag = w.read.str(w.read.a(id, 'Tag')) ?? '';
      // Only a single capital followed by digits counts, and tags of another form give 0. With D1,
      // D3 and D7a the next mark is D4: the gap at 2 is not filled. A model without marks starts
      // at 1.
      return /^[A-Z]\d+$/.test(tag) && tag[0] === letter ? Number(tag.slice(1)) : 0;
    }),
  );
  return `${letter}${Math.max(0, ...numbers) + 1}`;
}
