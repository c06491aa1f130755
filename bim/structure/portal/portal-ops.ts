/// Portal frame buildings in the model: an assembly that carries its record, with the pieces that follow from it.

import { turned, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { mergeGridAxesIn } from '../../model/grids';
import { addLevel, readLevels } from '../../model/levels';
import { addElement, predefinedType, setBody, storeyId } from '../../write/elements';
import { inUse, ownSet } from '../../write/own-sets';
import { op } from '../../write/operation';
import { parsed } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { writeMemberData } from '../members';
import { writeSection } from '../sections';
import { axes, build, clean, sectionSpec, type MemberSpec, type Piece, type PieceKind, type Portal, type PortalRecord, type Vec3 } from './portal';

/**
 * The set on the assembly is the building's memory: its record as JSON, and the grid tags and
 * level GlobalIds it made. Under another name, buildings already in a model would no longer be
 * found.
 */
export const PORTAL_PSET = 'Orvane_Portal';
export const MEMBER_PSET = 'Orvane_PortalMember';

export interface PortalPart {
  id: number;
  guid: string;
  key: string;
}

export interface PortalBuilding {
  id: number; // of the assembly
  guid: string;
  storey: number | null;
  rec: PortalRecord;
  parts: PortalPart[];
  gridTags: string[];
  levelGuids: string[];
}

/**
 * Splitting an empty text gives one empty entry; the filter drops it, so a building without grid
 * lines or levels gets an empty list.
 */
const splitList = (text: string): string[] => text.split(';').filter(Boolean);

export const partsOf = (w: ModelWriter, id: number): PortalPart[] =>
  w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatingObject').flatMap((relation) =>
    w.read.refs(w.read.a(relation, 'RelatedObjects')).flatMap((part) => {
      // A part that is gone from the file is passed over, and so is one without the set that holds
      // its key. Elements that were added to the assembly in another way are therefore neither
      // rewritten nor removed with it.
      const set = w.file.has(part) ? ownSet(w, part, MEMBER_PSET) : null;
      return set ? [{ id: part, guid: w.guidOf(part) ?? '', key: set.text('Key') }] : [];
    }),
  );

export function readPortals(w: ModelWriter): PortalBuilding[] {
  if (!inUse(w, PORTAL_PSET)) return [];
  return w.index.ofType('IFCELEMENTASSEMBLY').flatMap((id): PortalBuilding[] => {
    const set = ownSet(w, id, PORTAL_PSET);
    const rec = set && clean(parsed(set.text('Record')));
    return rec ? [{ id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id), rec, parts: partsOf(w, id), gridTags: splitList(set.text('GridTags')), levelGuids: splitList(set.text('LevelGuids')) }] : [];
  });
}

/**
 * A piece is kept on a change only if its class in the file equals the one given here. Giving a
 * kind another class makes the next change replace its pieces, with new GlobalIds.
 */
const CLASSES: Record<PieceKind, readonly [className: string, predefined: string]> = {
  column: ['IFCCOLUMN', 'COLUMN'], rafter: ['IFCBEAM', 'BEAM'], chord: ['IFCMEMBER', 'CHORD'], web: ['IFCMEMBER', 'BRACE'], purlin: ['IFCMEMBER', 'PURLIN'], girt: ['IFCMEMBER', 'MEMBER'],
  brace: ['IFCMEMBER', 'BRACE'], haunch: ['IFCPLATE', 'NOTDEFINED'], footing: ['IFCFOOTING', 'PAD_FOOTING'],
};

/**
 * Looks the building up inside the operation, so that the parts and tags come from the model as it
 * is then, not from what the dialog read earlier.
 */
const named = (guid: string) => (w: ModelWriter): PortalBuilding => readPortals(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
const recordOrRefuse = (rec: unknown): PortalRecord => clean(rec) ?? refuse('portal.err.record');

export const placePortal = ({ storey, rec }: { storey: string; rec: unknown }) => {
  // Checked before the operation is made, so an unusable record is refused before anything is
  // written.
  const record = recordOrRefuse(rec);
  return op((w) => {
    const on = storeyId(w, storey);
    const { id } = addElement(w, { className: 'IFCELEMENTASSEMBLY', storey: on, name: t('portal.name'), predefined: 'RIGID_FRAME' });
    // Empty lists make every piece, grid line and level count as new, so placing and changing go
    // through the same steps.
    const portal = write(w, { id, storey: on, parts: [], gridTags: [], levelGuids: [] }, record);
    return { id, ids: [id], portal };
  });
};

/// Pieces that stay keep their line and GlobalId, so that what names them goes on to do so.
export const changePortal = (guid: string, rec: unknown) => {
  const record = recordOrRefuse(rec);
  return op((w) => {
    const old = named(guid)(w);
    const portal = write(w, old, record);
    return { id: old.id, ids: [old.id], portal };
  });
};

/// The pieces become ordinary elements of the level, where they stand.
export const releasePortal = (guid: string) =>
  op((w) => {
    const { id, storey, parts } = named(guid)(w);
    // The parts' placements hang on the assembly, which is about to go, so they are hung on the
    // level's instead. Without a level, or without a placement of it, they get null and stand on
    // their own.
    const place = storey === null ? undefined : w.read.r(storey, 'ObjectPlacement');
    for (const part of parts) {
      const own = w.read.r(part.id, 'ObjectPlacement');
      // the assembly stands at its level's origin
      if (own !== undefined) w.write({ ...w.touch(own), PlacementRelTo: place === undefined ? null : w.H(place) });
    }
    // In IFC an element has one place in the tree, so the parts leave the assembly before the
    // level takes them in.
    for (const relation of w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatingObject')) w.remove(relation);
    // without a place in the building they would be in no plan and no tree
    if (storey !== null) for (const part of parts) w.contain(part.id, storey);
    // Only the assembly is dropped. Unlike in removePortal, the grid lines and the eaves level
    // stay in the model.
    w.dropProduct([id]);
    return { id: null, ids: [], released: parts.length };
  });

export const removePortal = (guid: string) =>
  op((w) => {
    const { id, storey, parts, gridTags, levelGuids } = named(guid)(w);
    w.dropProduct([...parts.map((part) => part.id), id]);
    if (storey !== null && gridTags.length) mergeGridAxesIn(w, storey, { remove: gridTags });
    dropLevels(w, levelGuids);
    return { id: null, ids: [] };
  });

/**
 * Brings the model in line with the record: pieces are matched by key and rewritten, made or
 * dropped, then grid lines and level follow. The record is saved last because the tags and level
 * GlobalIds stored beside it are known only then.
 */
function write(w: ModelWriter, old: Pick<PortalBuilding, 'id' | 'parts' | 'gridTags' | 'levelGuids'> & { storey: number | null }, record: PortalRecord): Portal {
  const portal = build(record);
  const { id, storey } = old;
  // Each piece that stays is taken out of this map, so what is left after the loop has no place in
  // the new building. Going from 5 bays to 4 leaves the surplus pieces here to be dropped.
  const before = new Map(old.parts.map((part) => [part.key, part]));
  const sections = new Map<string, { spec: MemberSpec; profile: number }>();
  // Many pieces share a section, so its profile is written once for each text and used again
  // within this run.
  const sectionOf = (text: string) => {
    let section = sections.get(text);
    if (!section) {
      const spec = sectionSpec(text, record.material);
      sections.set(text, (section = { spec, profile: writeSection(w, spec) }));
    }
    return section;
  };
  const turn = (record.angle * Math.PI) / 180;
  // Turned about the building's own origin first and moved to its place afterwards. The other way
  // round, the whole building would swing about the origin of its level.
  const place = ([x, y, z]: Vec3): Vec3 => {
    const [px, py] = turned([x, y], turn);
    return [px + record.origin[0], py + record.origin[1], z];
  };
  for (const piece of portal.pieces) {
    const known = before.get(piece.key);
    const [className] = CLASSES[piece.kind];
    // The key alone isn't enough: a piece whose class has changed stays in the map, is dropped
    // below, and a new one is made under the same key.
    const stays = known && w.file.type(known.id) === className;
    if (stays) before.delete(piece.key);
    const part = stays ? known.id : addPiece(w, id, piece);
    writePiece(w, part, piece, record, place, turn, sectionOf);
  }
  if (before.size) w.dropProduct([...before.values()].map((part) => part.id));

  // The old lines go out and the new ones come in within one merge. With the grid switched off
  // nothing is added, and the building's earlier lines disappear.
  const tags = storey === null ? [] : mergeGridAxesIn(w, storey, { remove: old.gridTags, add: record.grid ? gridLines(record, place) : [] });
  const levels = levelsFor(w, storey, old.levelGuids, record);
  w.upsertPset(id, PORTAL_PSET, [['Record', 'IFCTEXT', JSON.stringify(record)], ['GridTags', 'IFCTEXT', tags.join(';')], ['LevelGuids', 'IFCTEXT', levels.join(';')]]);
  return portal;
}

/**
 * The placement is the assembly's own origin for every piece, as writePiece puts the position into
 * the body. The key written here is what the next change finds the piece by.
 */
function addPiece(w: ModelWriter, assembly: number, { key, kind }: Piece): number {
  const [className, predefined] = CLASSES[kind];
  const guid = w.gid();
  const id = w.makeNamed(className, {
    GlobalId: guid, OwnerHistory: w.ownerHistory(), Name: w.L(`${t(`portal.kind.${kind}`)} ${key}`),
    ObjectPlacement: w.H(w.placeAt(w.read.r(assembly, 'ObjectPlacement') ?? null, 0, 0, 0)), PredefinedType: predefinedType(w, className, predefined),
  });
  w.noteGuid(guid, id);
  w.joinRelation('IFCRELAGGREGATES', 'RelatedObjects', id, 'RelatingObject', assembly);
  w.upsertPset(id, MEMBER_PSET, [['Key', 'IFCLABEL', key]]);
  return id;
}

function writePiece(w: ModelWriter, id: number, piece: Piece, record: PortalRecord, place: (p: Vec3) => Vec3, turn: number, sectionOf: (text: string) => { spec: MemberSpec; profile: number }): void {
  // For directions, which are turned but not moved. Adding the building's origin, as place does,
  // would bend them.
  const way = ([x, y, z]: Vec3): Vec3 => {
    const [px, py] = turned([x, y], turn);
    return [px, py, z];
  };
  if ('at' in piece) {
    const half = record.footingSize / 2;
    // The corners are turned with the building, so the pad stays square to its frames.
    const corners = ([[-half, -half], [half, -half], [half, half], [-half, half]] as Point[]).map(([x, y]): Point => {
      const [px, py] = place([piece.at[0] + x, piece.at[1] + y, 0]);
      return [px, py];
    });
    // The body starts at minus the thickness and rises by it, so the pad's top lies at the level's
    // height: 400 thick, it runs from -400 to 0.
    setBody(w, id, [w.extrude(w.profile(corners), -record.footingThickness, record.footingThickness)]);
    w.associateMaterial(id, w.material('concrete'));
    w.upsertQto(id, 'Qto_FootingBaseQuantities', [['Length', 'length', record.footingSize], ['Width', 'length', record.footingSize], ['Height', 'length', record.footingThickness], ['GrossVolume', 'volume', record.footingSize ** 2 * record.footingThickness]]);
    return;
  }
  if ('plate' in piece) {
    // drawn in the plane across the building, and as thick about it
    const [x0, y0, z0] = piece.plate[0];
    const ring = piece.plate.map(([x, , z]): Point => [x - x0, z - z0]);
    // The plate is extruded towards -y from half its thickness ahead, which centres it: 20 thick,
    // it runs from y0 + 10 to y0 - 10. With -y as the axis and x across, the frame's second
    // direction points up, as the ring of x and z needs.
    const frame = w.axisFrame(place([x0, y0 + piece.t / 2, z0]), way([0, -1, 0]), way([1, 0, 0]));
    setBody(w, id, [w.extrudeAt(w.profile(ring), frame, piece.t)]);
    w.associateMaterial(id, w.material(record.material));
    return;
  }
  const { a, b, rot } = piece;
  const long = Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
  // The two ends must differ, since a length of zero would turn the direction into NaN.
  const d: Vec3 = [(b[0] - a[0]) / long, (b[1] - a[1]) / long, (b[2] - a[2]) / long];
  const { spec, profile } = sectionOf(piece.section);
  setBody(w, id, [w.extrudeAt(profile, w.axisFrame(place(a), way(d), way(axes(d, rot).u)), long)]);
  // Footings and plates have returned above, so only these three classes get here, and the cast
  // holds.
  const kind = { IFCCOLUMN: 'Column', IFCBEAM: 'Beam', IFCMEMBER: 'Member' } as const;
  writeMemberData(w, id, kind[CLASSES[piece.kind][0] as keyof typeof kind], spec, long);
}

/**
 * One line more than there are bays, since both ends have a frame: 5 bays of 6000 give lines at 0,
 * 6000 and so on to 30000. The two lines of the other family run under the columns at 0 and at the
 * span.
 */
function gridLines({ span, bays, bay }: PortalRecord, place: (p: Vec3) => Vec3): { a: Point; b: Point; fam: 'u' | 'v' }[] {
  const line = (a: Vec3, b: Vec3, fam: 'u' | 'v') => ({ fam, a: place(a).slice(0, 2) as unknown as Point, b: place(b).slice(0, 2) as unknown as Point });
  const past = 1500;
  return [
    ...Array.from({ length: bays + 1 }, (_, at) => line([-past, at * bay, 0], [span + past, at * bay, 0], 'u')),
    line([0, -past, 0], [0, bays * bay + past, 0], 'v'),
    line([span, -past, 0], [span, bays * bay + past, 0], 'v'),
  ];
}

/// A level at the eaves, unless one stands there. It goes with the building, or keeps what was put on it.
function levelsFor(w: ModelWriter, storey: number | null, old: readonly string[], { levels, eave }: PortalRecord): string[] {
  const here = readLevels(w).find(({ id }) => id === storey);
  const wanted = levels && here ? here.elevation + eave : null;
  const own = readLevels(w).find(({ guid }) => old.includes(guid));
  // A level of its own that is within 1 mm of the height is kept, and with it the GlobalId that
  // members may name as their top.
  if (own && wanted !== null && Math.abs(own.elevation - wanted) < 1) return [...old];
  // The old level goes before the search for one at the new height, so that it isn't taken for
  // somebody else's. If it holds something it stays in the model, but the building no longer
  // counts it as its own.
  dropLevels(w, old);
  // A level that already stands at that height serves as it is. It isn't listed as the building's,
  // so removing the building leaves it alone.
  if (wanted === null || readLevels(w).some(({ elevation }) => Math.abs(elevation - wanted) < 1)) return [];
  return [addLevel(w, { name: t('portal.level'), elevation: wanted }).guid];
}

function dropLevels(w: ModelWriter, guids: readonly string[]): void {
  for (const guid of guids) {
    const id = w.byGuid(guid);
    // The level may have been deleted since, in which case there is nothing to do.
    if (id === null || w.file.type(id) !== 'IFCBUILDINGSTOREY') continue;
    // Elements contained in the level, or parts aggregated under it, keep it in the model.
    const holds = w.relationsOf(id, 'IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure').length || w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatingObject').length;
    if (!holds) w.dropProduct([id]);
  }
}
