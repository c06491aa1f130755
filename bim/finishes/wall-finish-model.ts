/// Wall finishes in the model: the document on the project, the faces that its zones lie on, and a covering for each zone,
/// so that other programs and the 3D view have them too.

import { loopAt } from '../../base/loops';
import { along, cross, dot, inPolygon, sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { steps } from '../model/following';
import { deducts, type MethodRule } from '../model/measuring/methods';
import { ruleOf } from '../model/measuring/setting';
import { readRooms } from '../spaces/spaces';
import { storeyLoops } from '../walls/loops/storey-loops';
import { readOpenings } from '../walls/openings/opening-records';
import { readWallOpenings } from '../walls/openings/holes';
import type { Side, Wall } from '../walls/wall';
import { readWalls } from '../walls/wall-model';
import { addElement, elementsOf } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, identifier, inUse, ownSet, readFields, shapeKey } from '../write/own-sets';
import { parsed } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { importedOutlines } from './imported-rooms';
import { rectArea, setOut, subtract, tileMaterials, type FaceRect } from './tiles';
import { cleanDoc, COVERING_FORMAT, emptyDoc, faceFrame, resolveZone, type FaceInfo, type FinishRow, type FinishType, type ResolvedZone, type WallFinishesDoc, type Zone } from './wall-finishes';

/**
 * The whole finishes document is one JSON text in this set on the project. The other set sits on
 * each covering and ties it back to the zone it was made for.
 */
export const FINISH_PSET = 'Orvane_WallFinishes';
export const COVERING_PSET = 'Orvane_FinishZone';
const FIELDS = { zone: identifier('Zone'), wall: identifier('Wall'), face: identifier('Face'), key: identifier('ShapeKey') };

/**
 * An empty string stands for nothing stored, whether the project, the set or the text in it is
 * missing, so callers need only one test. Text of spaces alone counts as empty too, because of the
 * trim.
 */
const storedText = (w: ModelWriter): string => {
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined || !inUse(w, FINISH_PSET) ? '' : (ownSet(w, project, FINISH_PSET)?.text('Finishes').trim() ?? '');
};

/**
 * The last document read for each model index, with the text it came from. Every reader gets the
 * same object until the text changes, so a caller must build a new document and not edit this one
 * in place.
 */
const kept = new WeakMap<ModelWriter['index'], { text: string; doc: WallFinishesDoc }>();

export function readWallFinishes(w: ModelWriter | null): WallFinishesDoc {
  const text = w ? storedText(w) : '';
  if (!w || !text) return emptyDoc();
  const known = kept.get(w.index);
  if (known?.text === text) return known.doc;
  // Errors from cleaning are dropped here, so that reading goes on with what cleanDoc returns.
  // Only wallFinishOp refuses because of them.
  const { doc } = cleanDoc(parsed(text));
  kept.set(w.index, { text, doc });
  return doc;
}

/// A document that can't be read is never written over.
export function writeDoc(w: ModelWriter, doc: WallFinishesDoc): number {
  const project = w.index.ofType('IFCPROJECT')[0] ?? refuse('sched.err.noproject');
  const stored = storedText(w);
  // Only text that doesn't parse counts as damaged. The test comes before the upsert, which would
  // replace the stored text.
  if (stored && parsed(stored) === undefined) refuse('finishes.err.damaged');
  w.upsertPset(project, FINISH_PSET, [['Finishes', 'IFCTEXT', JSON.stringify(doc)], ['Format', 'IFCLABEL', COVERING_FORMAT]]);
  return project;
}

/// Changes the document. What is wrong in the new one refuses all of it.
export const wallFinishOp = (change: (doc: WallFinishesDoc, w: ModelWriter) => WallFinishesDoc, { sync = true }: { sync?: boolean } = {}): Operation<OpResult & { doc: WallFinishesDoc }> =>
  op((w) => {
    // The changed document is cleaned before anything is written, so a refused change leaves the
    // stored text as it was. Of several errors only the first is told.
    const { doc, errors } = cleanDoc(change(readWallFinishes(w), w));
    if (errors.length) refuse(`finishes.err.${errors[0].code}`, { at: errors[0].at });
    const project = writeDoc(w, doc);
    // The document has to be written first, because the sync reads it from the model again and
    // isn't handed it. Without sync the coverings stay as they were and no ids come back.
    return { id: project, ids: sync ? syncWallFinishCoverings(w) : [], doc };
  });

// Faces

/// A room along a face, from station to station.
export interface FaceRoom {
  name: string;
  guid: string;
  s0: number;
  s1: number;
}

/**
 * Stations run along the face from the origin that faceFrame gives, and heights count from the
 * base of the wall, not from the storey. An extent may start below 0 or end past the wall's length
 * where the outline does.
 */
export interface FinishedWall {
  wall: Wall;
  name: string;
  openings: { id: string; rect: FaceRect }[]; // on either face
  extent: Record<Side, readonly [number, number]>;
  room: Record<Side, { name: string; guid: string } | null>; // what the middle of each face looks into; null outside
  rooms: Record<Side, FaceRoom[]>; // all along it
}

/// The straight walls with what their faces are like, all or some of them.
export function wallRows(w: ModelWriter, only?: ReadonlySet<string>): FinishedWall[] {
  const all = readWalls(w);
  const walls = all.filter((wall) => !wall.bulge && (!only || only.has(wall.guid)));
  // Openings come from two readers and are joined here, so that everything below treats them
  // alike.
  const open = [...readOpenings(w, null, walls), ...readWallOpenings(w, walls)];
  // Loops and rooms are worked out once for each storey and shared by its walls, not built again
  // for every wall.
  const storeys = new Map([...new Set(walls.map(({ storey }) => storey))].map((storey) => [storey, { loops: storeyLoops(w, storey), rooms: readRooms(w, storey), imported: importedOutlines(w, storey) }]));
  return walls.map((wall) => {
    const { loops, rooms, imported } = storeys.get(wall.storey)!;
    const outline = loops.wallPolys.get(wall.guid) ?? [];
    const sides = (['left', 'right'] as const).map((face) => {
      const { origin, dir, normal, len } = faceFrame(wall, face);
      // an inner face ends at the next wall, an outer one goes round it
      const stations = outline.filter((p) => Math.abs(cross(dir, sub(p, origin))) < 1).map((p) => Math.round(dot(sub(p, origin), dir) * 1e4) / 1e4);
      // The stations are the corners of the wall's outline that lie within 1 mm of the face line.
      // Corners at 100 and 3900 on a wall 4000 long give the extent [100, 3900]. With fewer than
      // two corners on the line, the face runs from 0 to the wall's length.
      const extent = stations.length > 1 ? ([Math.min(...stations), Math.max(...stations)] as const) : ([0, len] as const);
      // A point 50 mm in front of the middle of the face, so that it lies in the room and not on
      // the edge between room and wall.
      const before: Point = along(along(origin, dir, (extent[0] + extent[1]) / 2), normal, 50);
      const loop = loopAt([...loops.rooms], before);
      // A room belongs to a loop when its seed lies in it. Imported outlines are asked only when
      // no such room is found, and a face with neither looks outside.
      const room = (loop && rooms.find(({ seed }) => loopAt([loop], seed))) ?? imported.find(({ shape }) => loopAt([shape], before))?.room;
      const named = (found: { number: string; name: string; guid: string }) => ({ name: `${found.number} ${found.name}`.trim(), guid: found.guid });
      // A loop with several seeds in it is given to the first room only, and one without a room is
      // left out, so each loop is listed once at most.
      const outlines = [
        ...loops.rooms.flatMap(({ poly }) => rooms.filter(({ seed }) => inPolygon(poly, seed)).slice(0, 1).map((own) => ({ poly, own }))),
        ...imported.map(({ room: own, shape: { poly } }) => ({ poly, own })),
      ];
      // Takes the outline edges that run on the face line, with both ends within 1 mm of it, and
      // drops those of 1 mm or less. The ends are sorted because an outline may run against the
      // face. A room with two such edges appears twice.
      const beside = outlines.flatMap(({ poly, own }) =>
        poly.flatMap((a, i): [number, number][] => {
          const ends = [a, poly[(i + 1) % poly.length]].map((p) => sub(p, origin));
          const [s0, s1] = ends.map((p) => dot(p, dir)).sort((p, q) => p - q);
          return s1 - s0 > 1 && ends.every((p) => Math.abs(cross(dir, p)) < 1) ? [[s0, s1]] : [];
        }).map(([s0, s1]) => ({ ...named(own), s0, s1 })),
      );
      return [face, { extent, room: room ? named(room) : null, rooms: beside.sort((p, q) => p.s0 - q.s0) }] as const;
    });
    const of = Object.fromEntries(sides) as Record<Side, { extent: readonly [number, number]; room: FinishedWall['room'][Side]; rooms: FaceRoom[] }>;
    // Sills are brought from the storey's level to the wall's base: a sill at 900 with a base
    // offset of 100 and a height of 1200 gives v from 800 to 2000.
    return {
      wall,
      name: [wall.mark, wall.name].find(Boolean) || wall.typeName,
      openings: open.filter(({ wallGuid }) => wallGuid === wall.guid).map(({ guid, offset, width, sill, height }) => ({ id: guid, rect: { s0: offset, s1: offset + width, v0: sill - wall.baseOffset, v1: sill - wall.baseOffset + height } })),
      extent: { left: of.left.extent, right: of.right.extent },
      room: { left: of.left.room, right: of.right.room },
      rooms: { left: of.left.rooms, right: of.right.rooms },
    };
  });
}

/// Nothing for a curved wall.
export function wallFaceInfo(w: ModelWriter, wall: string, face: Side, rows: readonly FinishedWall[] = wallRows(w, new Set([wall]))): FaceInfo | null {
  // A caller that already has the rows can pass them and spare another reading of the model. A
  // wall that isn't among them gives null as well.
  const found = rows.find((row) => row.wall.guid === wall);
  return found ? { len: found.wall.len, height: found.wall.height, extent: found.extent[face] } : null;
}

export interface Surface extends ResolvedZone {
  zone: Zone;
  type: FinishType;
  row: FinishedWall;
  face: Side;
  /**
   * These may reach past the zone's own rectangle, since subtract clips them.
   */
  holes: FaceRect[]; // openings that are left out, and zones that lie over it
}

/// The zones of all faces as they are now. Of two that overlap, the later one is seen.
export function surfaces(doc: WallFinishesDoc, walls: readonly FinishedWall[], { rule = null }: { rule?: MethodRule | null } = {}): Surface[] {
  const types = new Map(doc.types.map((type) => [type.id, type]));
  const rows = new Map(walls.map((row) => [row.wall.guid, row]));
  return doc.faces.flatMap(({ wall, face, zones }) => {
    const row = rows.get(wall);
    // A face whose wall is gone or curved has no row, and its zones are passed over while they
    // stay in the document.
    if (!row) return [];
    const info: FaceInfo = { len: row.wall.len, height: row.wall.height, extent: row.extent[face] };
    // All zones of the face are resolved before any is cut, because each one needs the rectangles
    // of those after it.
    const placed = zones.map((zone) => ({ zone, resolved: resolveZone(zone, info) }));
    return placed.flatMap(({ zone, resolved }, i): Surface[] => {
      const { rect } = resolved;
      // What counts is the part of the opening inside the zone. For a zone up to 1200 and an
      // opening 1000 wide from 900 to 2100, that is 1000 × 300, so 0.3 m² is held against the rule
      // and not 1.2 m². Without a rule, every opening that overlaps is cut.
      const cut = row.openings.filter((each) => {
        const area = rectArea({ s0: Math.max(each.rect.s0, rect.s0), s1: Math.min(each.rect.s1, rect.s1), v0: Math.max(each.rect.v0, rect.v0), v1: Math.min(each.rect.v1, rect.v1) });
        return area > 0 && (!rule || deducts(area, rule));
      });
      // A lost zone has no place on the face and so hides nothing. The order in the document
      // decides what lies on top.
      const over = placed.slice(i + 1).filter((other) => !other.resolved.lost).map((other) => other.resolved.rect);
      // The type is taken as present, so whoever adds a zone must see that its type is in the
      // document too.
      return [{ ...resolved, zone, type: types.get(zone.type)!, row, face, holes: [...cut.map((each) => each.rect), ...over] }];
    });
  });
}

export const netRects = ({ rect, holes, lost }: Pick<Surface, 'rect' | 'holes' | 'lost'>): FaceRect[] => (lost ? [] : subtract(rect, holes));

/// Where tiles may begin: the openings by their GlobalIds.
export const openingRects = ({ row }: Pick<Surface, 'row'>): Map<string, FaceRect> => new Map(row.openings.map(({ id, rect }) => [id, rect]));

/// The room that the middle of a zone looks into.
const roomOf = ({ row, face, rect }: Pick<Surface, 'row' | 'face' | 'rect'>) => row.rooms[face].find(({ s0, s1 }) => (rect.s0 + rect.s1) / 2 >= s0 && (rect.s0 + rect.s1) / 2 <= s1) ?? row.room[face];

export function wallFinishRows(doc: WallFinishesDoc, w: ModelWriter): FinishRow[] {
  if (!doc.faces.length) return [];
  const walls = wallRows(w, new Set(doc.faces.map(({ wall }) => wall)));
  // The measuring rule decides here which openings are deducted. The coverings are cut without it,
  // so the net area in a list can be larger than the one on the covering.
  return surfaces(doc, walls, { rule: ruleOf(w, 'finish.wall') }).map((surface): FinishRow => {
    const { zone, type, row, face, rect, holes, lost } = surface;
    const net = netRects(surface).reduce((sum, each) => sum + rectArea(each), 0);
    // Tiles are laid round the same holes as the net area, so an opening that the rule doesn't
    // deduct is tiled over in the count.
    const tiles = type.tile && !lost ? setOut(rect, holes, type.tile, zone.setout, openingRects(surface)) : null;
    const thickness = type.layers.reduce((sum, layer) => sum + layer.thickness, 0);
    // Only the finish layers set the depth of the joints. With a finish of 10 mm on 12 mm of other
    // layers, the thickness is 22 and the grout is reckoned with 10. Without a finish layer the
    // depth is 0 and the grout is null.
    const finish = type.layers.filter(({ role }) => role === 'finish').reduce((sum, layer) => sum + layer.thickness, 0);
    return {
      zone: zone.id, type: type.id, typeName: type.name, finishKind: type.kind, room: roomOf(surface)?.name ?? '', space: roomOf(surface)?.guid ?? '', wall: row.wall.guid, wallName: row.name, face,
      net, volume: net * thickness, thickness, lost, tiles,
      layers: type.layers.map((layer) => ({ ...layer, volume: net * layer.thickness })),
      materials: tiles && type.tile ? tileMaterials(tiles, type.tile, finish) : null,
    };
  });
}

// Coverings

const THINNEST = 1; // mm, so that paint is seen

/// The coverings of the zones, by the zone's id.
export const coverings = (w: ModelWriter): Map<string, { id: number; key: string; wall: string }> =>
  new Map(inUse(w, COVERING_PSET) ? elementsOf(w, 'IFCCOVERING').flatMap((id) => {
    const set = ownSet(w, id, COVERING_PSET);
    // Coverings without this set were not made from a zone. They never enter the map, so the sync
    // neither changes nor drops them.
    if (!set) return [];
    const { zone, key, wall } = readFields(set, FIELDS);
    return [[zone, { id, key, wall }] as const];
  }) : []);

/// Gives each zone its covering, and gives those that it wrote.
export function syncWallFinishCoverings(w: ModelWriter): number[] {
  const doc = readWallFinishes(w);
  const known = coverings(w);
  // Both must be empty to stop here: with no faces but some coverings left, the run goes on to
  // drop them.
  if (!doc.faces.length && !known.size) return [];
  const walls = wallRows(w, new Set(doc.faces.map(({ wall }) => wall)));
  const written: number[] = [];
  for (const surface of surfaces(doc, walls)) {
    const { zone, type, row, face } = surface;
    const rects = netRects(surface);
    // A lost or fully hidden zone leaves its old covering in `known`, and so has it dropped at the
    // end.
    if (!rects.length) continue;
    const { wall } = row;
    const { origin, dir, normal } = faceFrame(wall, face);
    // The minimum is for the solid and its Width only. The volumes in the lists use the real
    // thickness.
    const thick = Math.max(THINNEST, type.layers.reduce((sum, layer) => sum + layer.thickness, 0));
    const key = shapeKey(rects, origin, [dir[0] * 1e4, dir[1] * 1e4], wall.baseOffset, thick, face, type.name, type.color ?? '');
    const old = known.get(zone.id);
    // What is taken out of `known` is kept. This has to come before the test for an unchanged
    // covering, or those would be dropped with the leftovers.
    known.delete(zone.id);
    // With the same key on the same wall nothing is written, which keeps a repeated sync from
    // touching the model.
    if (old?.key === key && old.wall === wall.guid) continue;
    // A covering that exists is given a new shape under its old id, so what refers to it holds.
    const id = old?.id ?? addElement(w, { className: 'IFCCOVERING', storey: wall.storey, name: type.name, objectType: 'Wall finish', predefined: 'CLADDING' }).id;
    // x of the profile runs so that y goes up
    const way = face === 'right' ? 1 : -1;
    const frame = () => w.axisFrame([...origin, wall.baseOffset], [...normal, 0], [dir[0] * way, dir[1] * way, 0]);
    const solids = rects.map(({ s0, s1, v0, v1 }) => {
      // On the right face the stations change sign, so 1000 to 3000 becomes -1000 to -3000.
      // Sorting puts the smaller x first again and keeps the corners of the profile in the same
      // turning order on both faces.
      const [x0, x1] = [s0 * way, s1 * way].sort((p, q) => p - q);
      const solid = w.extrudeAt(w.profile([[x0, v0], [x1, v0], [x1, v1], [x0, v1]]), frame(), thick);
      w.styleItem(solid, w.surfaceStyle(`${type.name} ${colourOf(type)}`, rgbOf(colourOf(type))));
      return solid;
    });
    w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', solids)]);
    if (w.read.str(w.read.a(id, 'Name')) !== type.name) w.write({ ...w.touch(id), Name: w.L(type.name) });
    const area = rects.reduce((sum, rect) => sum + rectArea(rect), 0);
    // The gross area is the zone's whole rectangle, before openings and the zones over it are
    // taken out.
    w.upsertQto(id, 'Qto_CoveringBaseQuantities', [['Width', 'length', thick], ['GrossArea', 'area', rectArea(surface.rect)], ['NetArea', 'area', area]]);
    w.upsertPset(id, COVERING_PSET, fieldRows(w, FIELDS, { zone: zone.id, wall: wall.guid, face, key }));
    if (!old) w.joinRelation('IFCRELCOVERSBLDGELEMENTS', 'RelatedCoverings', id, 'RelatingBuildingElement', wall.id);
    written.push(id);
  }
  // What remains belongs to zones that were removed, lost, wholly hidden or left without a usable
  // wall.
  const gone = [...known.values()].map(({ id }) => id);
  if (gone.length) w.dropProduct(gone);
  return written;
}

const USUAL: Record<FinishType['kind'], string> = { tile: '#b8ccd4', paint: '#e6e2d6', plaster: '#dcd8ce', wallpaper: '#cfc3d8', panel: '#c9b08a', wood: '#b98f62', carpet: '#8f9aa3', other: '#c8c8c4' };
export const colourOf = ({ color, kind }: Pick<FinishType, 'color' | 'kind'>): string => color ?? USUAL[kind];
/**
 * Reads six-digit colours only: '#b8ccd4' gives 184, 204 and 212, each divided by 255. A
 * three-digit one would end in NaN.
 */
const rgbOf = (hex: string): number[] => [1, 3, 5].map((at) => parseInt(hex.slice(at, at + 2), 16) / 255);

// Importing this module registers the step. It goes by the set and not by the faces, so coverings
// are still dropped after the last zone has gone.
steps.wallFinishes = (w) => (inUse(w, FINISH_PSET) ? syncWallFinishCoverings(w) : undefined);
