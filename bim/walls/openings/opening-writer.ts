/// Making and changing doors and windows inside a run. Each fills an opening element that voids its wall; the two
/// are always made, moved and deleted together.

import { checkFit } from './fit';
import { restateOpening } from '../stated';
import { seatIn, seatOf, stretching } from './seats';
import { dot, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { ownSet } from '../../write/own-sets';
import { pinGuard } from '../../model/pins';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import { retype } from '../../write/retype';
import type { LibraryRecord, Opening, OpeningDetail, Wall } from '../wall';
import { lintelOf } from '../wall-edit';
import { readWalls } from '../wall-model';
import { projectItems, shadeItems, thicknessAt, writeProject, writeShade } from './additions';
import { openingParts } from './bodies';
import { cutThrough, makeOpening, placeOpening, voidWall, writeCut } from './cuts';
import { cleanDetail } from './kinds';
import { clampDepth, fitNiche, readNiches, writeNiche } from './niches';
import {
  DETAIL_PSET, DETAIL_ROWS, FILL_KIND, FILL_PSET, libraryOf, nextMark, readOpenings,
} from './opening-records';
import { DOOR_TYPES, openingType, openingTypeName, WINDOW_TYPES, type OpeningType } from './opening-types';
import { solidItems, turnedSolids } from './solids';
import { openingTypeLine, operationAttributes, turnsLeft } from './type-lines';
import { withOtherType } from './types-of-others';

export interface OpeningSpec extends Pick<Opening, 'typeKey' | 'offset' | 'width' | 'height' | 'sill'> {
  wall: string; // GlobalId
  face?: Opening['face'];
  hand?: Opening['hand'];
  family?: string;
  values?: Record<string, unknown>;
  instance?: Record<string, unknown>;
  sizeName?: string;
  detail?: OpeningDetail | null;
  style?: string | null;
  library?: { typeId: number } | null;
  guid?: string;
  openingGuid?: string;
}

export interface OpeningChanges extends Partial<Pick<Opening, 'offset' | 'face' | 'hand' | 'sill' | 'width' | 'height' | 'typeKey' | 'family' | 'values' | 'instance' | 'sizeName' | 'shade' | 'project'>> {
  wall?: string; // another host's GlobalId
  style?: string | null;
  detail?: OpeningDetail | null; // merged into what it has
  otherType?: string; // GlobalId of a type that another program made, for a door or window of one
}

/// Doors and windows that know their sizes: who knows their families says here what one is at its opening's size, and how
/// it is built for its wall. Without an answer, the shape of its type is stretched.
export const openingFamilies: {
  sized: (w: ModelWriter, record: Opening) => Opening;
  shape: (w: ModelWriter, record: Opening, thickness: number) => number[] | null;
} = { sized: (_, record) => record, shape: () => null };

/// Refuses an opening that stands out of its wall.
const LEAST = 50; // mm

function checkSize(opening: Pick<Opening, 'offset' | 'width' | 'height' | 'sill'>, wall: Wall): void {
  if (!(opening.width >= LEAST && opening.height >= LEAST)) refuse('model.err.nofit');
  checkFit(opening, wall);
}

const wallOf = (w: ModelWriter, guid: string): Wall => {
  const id = w.byGuid(guid);
  const storey = id === null ? null : w.storeyOf(id);
  return (storey === null ? [] : readWalls(w, storey)).find((wall) => wall.guid === guid) ?? refuse('model.err.nowall');
};

export function addOpening(w: ModelWriter, spec: OpeningSpec): { id: number; guid: string; opening: string } {
  const wall = wallOf(w, spec.wall);
  checkSize(spec, wall);
  const library = spec.library ? libraryOf(w, spec.library.typeId) : null;
  const type = openingType(spec.typeKey) ?? (library?.kind === 'window' || spec.typeKey.startsWith('win') ? WINDOW_TYPES[0] : DOOR_TYPES[0]);
  const kind = library?.kind ?? type.kind;
  const opening = makeOpening(w, wall, spec, { guid: spec.openingGuid, name: openingTypeName(type) });
  const className = kind === 'door' ? 'IFCDOOR' : 'IFCWINDOW';
  const guid = w.gid(spec.guid);
  const mark = nextMark(w, kind === 'door');
  const id = w.makeNamed(className, {
    GlobalId: guid,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(library?.name ?? openingTypeName(type)),
    ObjectPlacement: w.H(w.placeAt(w.read.r(opening, 'ObjectPlacement') ?? null, 0, 0, 0)),
    Tag: { type: 1, name: 'IFCIDENTIFIER', value: mark },
  });
  w.noteGuid(guid, id);
  w.contain(id, wall.storey);
  w.makeNamed('IFCRELFILLSELEMENT', {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    RelatingOpeningElement: w.H(opening),
    RelatedBuildingElement: w.H(id),
  });
  const record: Opening = {
    ...spec,
    id,
    guid: w.guidOf(id) ?? '',
    openingId: opening,
    wall: wall.id,
    wallGuid: wall.guid,
    storey: wall.storey,
    kind,
    typeKey: type.key,
    typeName: '',
    typeId: library?.typeId ?? null,
    name: '',
    mark,
    face: spec.face ?? 'left',
    hand: spec.hand ?? 'a',
    style: spec.style ?? '',
    detail: cleanDetail(type, spec.detail, true),
    shade: null,
    project: null,
    family: spec.family ?? '',
    values: spec.values ?? {},
    instance: spec.instance ?? {},
    sizeName: spec.sizeName ?? '',
    library,
  };
  writeOpening(w, { id, opening }, record, wall);
  return { id, guid: record.guid, opening: w.guidOf(opening) ?? '' };
}

/// Changes a door or window and gives its host walls, the old one too when it moved to another.
export function updateOpening(w: ModelWriter, guid: string, changes: OpeningChanges): { walls: string[] } {
  const id = w.byGuid(guid);
  const opening = id === null ? undefined : w.hostIndex().filledBy.get(id);
  const host = opening === undefined ? undefined : w.hostIndex().voidHost.get(opening);
  const from = host === undefined ? refuse('model.err.noopening') : wallOf(w, w.guidOf(host) ?? '');
  const old = readOpenings(w, null, [from]).find((each) => each.guid === guid) ?? refuse('model.err.noopening');
  pinGuard(w, old.id);
  const to = changes.wall && changes.wall !== from.guid ? wallOf(w, changes.wall) : from;
  const { wall: _, style, detail, otherType, ...rest } = changes;
  if (otherType) {
    const { next, dress } = withOtherType(w, old, otherType);
    checkSize(next, from);
    resize(w, next, from, dress);
    return { walls: [from.guid] };
  }
  const next: Opening = { ...old, ...defined(rest), wall: to.id, wallGuid: to.guid, ...(style !== undefined && { style: style ?? '' }) };
  const type = openingType(next.typeKey) ?? fallback(next);
  const retyped = next.typeKey !== old.typeKey;
  next.detail = cleanDetail(type, { ...(retyped ? null : old.detail), ...detail }, retyped);
  checkSize(next, to);
  const resized = old.foreign && !remade(changes, SIZES) && (next.width !== old.width || next.height !== old.height);
  const stretch = resized ? stretching(w, old.id, from, old) : null;
  if (stretch) {
    if (to !== from) moveToWall(w, next, to);
    resize(w, next, to, stretch);
    return { walls: [...new Set([from.guid, to.guid])] };
  }
  // a name that only said the type follows it; one that a person gave stays
  const called = openingType(old.typeKey);
  const said = called ? old.name === openingTypeName(called) : !!old.foreign && !!old.typeName && old.name.includes(old.typeName);
  if (retyped && said) {
    for (const each of [next.id, next.openingId]) w.write({ ...w.touch(each), Name: w.L(openingTypeName(type)) });
    if (old.foreign && w.read.str(w.read.a(next.id, 'ObjectType')) === old.typeName) w.write({ ...w.touch(next.id), ObjectType: w.L(openingTypeName(type)) });
  }
  // what another program made keeps its body, whose origin may lie anywhere: it goes where it sat before, further on
  const seat = old.foreign && !remade(changes) ? seatOf(w, old.openingId, from, old) : null;
  if (to !== from) moveToWall(w, next, to);
  if (seat) seatIn(w, next.openingId, seat, to, next, { turned: false, across: false });
  else writeOpening(w, { id: next.id, opening: next.openingId }, next, to);
  return { walls: [...new Set([from.guid, to.guid])] };
}

/// Gives another program's door or window a new size; `shape` makes its body fit.
function resize(w: ModelWriter, next: Opening, wall: Wall, shape: (to: Wall, next: Opening) => void): void {
  placeOpening(w, next.openingId, wall, next);
  writeCut(w, next.openingId, wall, next, FILL_KIND);
  shape(wall, next);
  w.write({ ...w.touch(next.id), OverallHeight: w.round(w.u(next.height)), OverallWidth: w.round(w.u(next.width)) });
  restateOpening(w, next);
}

/// Whether a change asks for another shape than the one that another program made.
const remade = (changes: OpeningChanges, besides: readonly string[] = []): boolean => Object.keys(changes).some((name) => !['offset', 'sill', 'wall', 'style', ...besides].includes(name));
const SIZES = ['width', 'height'];

const defined = <T extends object>(changes: T): Partial<T> => Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined)) as Partial<T>;

const fallback = (opening: Pick<Opening, 'kind'>): OpeningType => (opening.kind === 'window' ? WINDOW_TYPES[0] : DOOR_TYPES[0]);

/// Lets an opening element void another wall instead of its own.
export function rehost(w: ModelWriter, opening: number, wall: Wall): void {
  for (const relation of w.relationsOf(opening, 'IFCRELVOIDSELEMENT', 'RelatedOpeningElement')) w.remove(relation);
  voidWall(w, wall.id, opening);
}

function moveToWall(w: ModelWriter, opening: Opening, wall: Wall): void {
  rehost(w, opening.openingId, wall);
  if (w.storeyOf(opening.id) !== wall.storey) moveContainment(w, opening.id, wall.storey);
}

/// Contains an element in one storey only.
export function moveContainment(w: ModelWriter, id: number, storey: number): void {
  for (const relation of w.relationsOf(id, 'IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatedElements')) w.takeFrom(relation, 'RelatedElements', id);
  w.contain(id, storey);
}

/// Writes a door or window and its opening element as a record has them on a wall: only their place, or the whole.
export function writeOpening(w: ModelWriter, { id, opening }: { id: number; opening: number }, given: Opening, wall: Wall, how: 'place' | 'whole' = 'whole'): void {
  placeOpening(w, opening, wall, given);
  if (how === 'place') return;
  const record = given.family ? openingFamilies.sized(w, given) : given;
  writeCut(w, opening, wall, record, FILL_KIND);

  const type = openingType(record.typeKey) ?? fallback(record);
  const left = turnsLeft(record.hand, record.face);
  const library = record.library;
  const line = w.touch(id);
  const length = (mm: number) => w.round(w.u(mm));
  const className = w.file.type(id) ?? '';
  w.write({
    ...line,
    OverallHeight: length(record.height),
    OverallWidth: length(record.width),
    ...operationAttributes(w, className, type, left),
  });
  const t = thicknessAt(wall, record);
  const turned = turnInOpening(w, id, opening, record);
  // in axes that are turned round, both of its sides are the other way
  const inAxes: Opening = turned ? { ...record, face: 'left', hand: record.hand === 'a' ? 'b' : 'a' } : record;
  const body = (record.family && openingFamilies.shape(w, inAxes, t)) || (library ? libraryShape(w, library, inAxes) : null);
  const parts = () => openingParts(type, record, t);
  const items = () => [...solidItems(w, turned ? turnedSolids(parts(), record.width) : parts()), ...(type.kind === 'window' ? [...projectItems(w, record, wall), ...shadeItems(w, record, wall)] : [])];
  w.setShape(id, body ?? [w.rep('body', 'Body', 'SweptSolid', items())]);
  writeSets(w, id, record, type);
  retype(w, id, library?.typeId ?? openingTypeLine(w, type, record.hand, record.face));
}

/// To others a door opens towards its own y axis, so one that opens to the wall's right stands turned round in its opening.
function turnInOpening(w: ModelWriter, id: number, opening: number, { kind, face, width }: Opening): boolean {
  const turned = kind === 'door' && face === 'right';
  const lp = w.read.r(id, 'ObjectPlacement');
  const from = w.read.r(opening, 'ObjectPlacement');
  if (lp === undefined || from === undefined || w.read.r(lp, 'PlacementRelTo') !== from) return false;
  const m = w.relMatrix(from, lp);
  const x = turned ? width : 0;
  if (Math.abs(m[12] - x) > 1e-3 || m[0] > 0 === turned) w.movePlacement(lp, x, 0, 0, turned ? 180 : 0);
  return turned;
}

/// A library item's shape, stretched to the opening along the axes that its type names, and mirrored as the opening is
/// turned.
function libraryShape(w: ModelWriter, { typeId, frame }: LibraryRecord, { width, height, hand, face }: Opening): number[] | null {
  const maps = w.read.refs(w.read.a(typeId, 'RepresentationMaps'));
  if (!maps.length) return null;
  const scale = { x: frame.stretch.includes('x') ? width / frame.width : 1, y: 1, z: frame.stretch.includes('z') ? height / frame.height : 1 };
  const turned = frame.turn === 90;
  const [mx, my] = [hand === 'b' ? -1 : 1, face === 'right' ? -1 : 1];
  const [a1, a2] = turned ? [w.dir(0, my, 0), w.dir(-mx, 0, 0)] : [w.dir(mx, 0, 0), w.dir(0, my, 0)];
  const origin = w.point3(w.u((mx < 0 ? width : 0) + mx * frame.dx * scale.x), w.u(my * frame.dy * scale.y), w.u(frame.dz * scale.z));
  // the scales belong to the item's own axes, which a quarter turn swaps
  const [s1, s2] = turned ? [scale.y, scale.x] : [scale.x, scale.y];
  return maps.map((map) => {
    const operator = w.makeNamed('IFCCARTESIANTRANSFORMATIONOPERATOR3DNONUNIFORM', {
      Axis1: w.H(a1), Axis2: w.H(a2), LocalOrigin: w.H(origin), Scale: s1, Axis3: w.H(w.dir(0, 0, 1)), Scale2: s2, Scale3: scale.z,
    });
    const shown = w.read.r(map, 'MappedRepresentation');
    const identifier = w.read.str(w.read.a(shown, 'RepresentationIdentifier')) ?? 'Body';
    return w.rep(identifier === 'FootPrint' ? 'foot' : 'body', identifier, 'MappedRepresentation', [w.make('IFCMAPPEDITEM', w.H(map), w.H(operator))]);
  });
}

/// The rows of a door's or window's own set. What is as usual is written only where it was otherwise.
function writeSets(w: ModelWriter, id: number, record: Opening, type: OpeningType): void {
  const known = ownSet(w, id, FILL_PSET);
  const json = (value: Record<string, unknown>) => (Object.keys(value).length ? JSON.stringify(value) : '');
  const rows: Row[] = [
    ['TypeKey', 'IFCIDENTIFIER', type.key],
    ['Face', 'IFCLABEL', record.face],
    ['Hand', 'IFCLABEL', record.hand],
    ['Library', 'IFCLABEL', record.library?.key ?? ''],
    ['Style', 'IFCIDENTIFIER', record.style],
    ['Family', 'IFCIDENTIFIER', record.family],
    ['SizeName', 'IFCLABEL', record.sizeName],
    ['Values', 'IFCTEXT', json(record.values)],
    ['Instance', 'IFCTEXT', json(record.instance)],
  ];
  w.upsertPset(id, FILL_PSET, rows.filter(([name, , value]) => value !== '' || known?.has(name)));
  writeDetail(w, id, record.detail);
  writeShade(w, id, record.shade);
  writeProject(w, id, record.project);
}

export function writeDetail(w: ModelWriter, id: number, detail: OpeningDetail | null): void {
  const known = w.defNamed(id, DETAIL_PSET);
  const rows = DETAIL_ROWS.flatMap(([field, name, kind]): Row[] => {
    const value = detail?.[field];
    if (value === undefined) return [];
    if (kind === 'length') return [[name, 'IFCLENGTHMEASURE', w.round(w.u(Number(value)))]];
    return [[name, kind === 'label' ? 'IFCLABEL' : 'IFCREAL', value]];
  });
  const stored = ownSet(w, id, DETAIL_PSET);
  const stale = DETAIL_ROWS.some(([, name]) => stored?.has(name) && !rows.some((row) => row[0] === name));
  if (known && (stale || !rows.length)) w.dropProduct([known.def]);
  if (rows.length) w.upsertPset(id, DETAIL_PSET, rows);
}

/// Deletes doors and windows with their opening elements and gives their walls.
export function deleteOpenings(w: ModelWriter, guids: Iterable<string>): { walls: string[] } {
  const { filledBy, voidHost } = w.hostIndex();
  const gone: number[] = [];
  const walls = new Set<string>();
  for (const guid of new Set(guids)) {
    const id = w.byGuid(guid);
    const opening = id === null ? undefined : filledBy.get(id);
    const wall = opening === undefined ? undefined : voidHost.get(opening);
    if (id === null || opening === undefined || wall === undefined) continue;
    pinGuard(w, id);
    gone.push(id, opening);
    const lintel = lintelOf(w, opening);
    if (lintel !== null) gone.push(lintel);
    walls.add(w.guidOf(wall) ?? '');
  }
  if (gone.length) w.dropProduct(gone);
  return { walls: [...walls] };
}

/// Writes what stands in a wall again, after the wall's faces changed. It gives how many.
export function regenOpenings(w: ModelWriter, wall: Wall, openings: readonly Opening[] = readOpenings(w, null, [wall])): number {
  let count = 0;
  for (const record of openings) {
    if (record.wall !== wall.id) continue;
    if (record.foreign) cutThrough(w, record.openingId, wall, record);
    else writeOpening(w, { id: record.id, opening: record.openingId }, record, wall);
    count++;
  }
  for (const niche of readNiches(w, null, [wall])) {
    if (niche.foreign) continue;
    try {
      writeNiche(w, niche.id, { ...niche, depth: clampDepth(wall.t, niche.depth).depth }, wall);
      count++;
    } catch {
      // too thin for it now: it stays as it was
    }
  }
  return count;
}

/// Where an opening goes along a wall when the pointer wants it somewhere: clear of the others at its height, else
/// as near as the wall's ends allow.
export function fitOffset(
  opening: Pick<Opening, 'width' | 'height' | 'sill'>,
  wall: Pick<Wall, 'len'>,
  wanted: number,
  others: readonly Pick<Opening, 'offset' | 'width' | 'height' | 'sill'>[] = [],
): number {
  const { width, height, sill } = opening;
  return fitNiche(wall, width, height, sill, wanted, others) ?? Math.max(0, Math.min(wanted, wall.len - width));
}

/// How far a wall's start moved along its old line: what an opening's offset loses to stay in place.
export function keepPlaceOnMove(before: Pick<Wall, 'a' | 'b'>, start: Point): number {
  return dot(sub(start, before.a), unit(sub(before.b, before.a)) ?? [1, 0]);
}

