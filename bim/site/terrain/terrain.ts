/// The model's ground: one element that keeps the surveyed points and what the brush made of them, and shows them as a
/// closed body. Three grounds are told apart: the existing one as it was surveyed, the ground with the brush's work, and
/// the finished ground with the building pads graded into it. Points are millimetres in the world.

import { buildSurface, cutFill, graded, type Surface } from '../../../engines/terrain';
import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { apply, I4, invert, type Matrix } from '../../ifc/geometry/math';
import { readLevels, type Level } from '../../model/levels';
import { op } from '../../write/operation';
import { choice, fieldRows, identifier, length, ownSet, readFields, real, shapeKey, text, type OwnSet } from '../../write/own-sets';
import { perFile, Readings, readingOf } from '../../write/readings';
import { scaleT, type ModelWriter } from '../../write/writer';
import { addToSite, HARD_PSET, markedWith, needsGround, PAD_PSET, REGION_PSET, siteOf, TERRAIN_PSET } from './marked';
import { padShape, readPads, type PadShape } from './pads';

export const FT = 304.8; // mm
export const TERRAIN_BASE = { depth: 2000 }; // mm below the lowest point
const GRASS = [0.7, 0.75, 0.58] as const;
const GRASS_STYLE = 'Grass (Orvane)';
const EARTH = [0.62, 0.53, 0.43] as const;

const FIELDS = {
  source: text('Source'), // "sketch", "ifc", "points" or the kind of file
  unit: text('Unit'), // of the source
  datum: real('Datum'), // the height of the source's origin, in its unit
  offsetX: real('OffsetX'), // mm by which the source was shifted
  offsetY: real('OffsetY'),
  interval: length('Interval', 0), // of the contours
  key: identifier('ShapeKey'),
  cut: real('Cut'), // m³
  fill: real('Fill'),
  baseMode: choice('BaseMode', 'below', 'thickness'),
  baseDepth: length('BaseDepth', TERRAIN_BASE.depth),
  thickness: length('Thickness', 0),
  detail: real('Detail'),
  read: real('Read'), // points in the file
  kept: real('Kept'),
  thinRms: length('ThinRms', 0),
  thinMax: length('ThinMax', 0),
};

/// What the brush did. Numbers of points count the surveyed ones first and the added ones after them.
export interface Brush {
  added: readonly number[]; // three a point
  faces: readonly number[] | null; // over all points, when some were added
  edits: ReadonlyMap<number, number>; // point to height
}

export interface Terrain {
  id: number;
  guid: string;
  pts: readonly number[];
  faces: readonly number[]; // empty where the points say it all
  source: string;
  unit: string;
  datum: number;
  offset: Point;
  interval: number;
  key: string;
  cut: number;
  fill: number;
  baseMode: 'below' | 'thickness';
  baseDepth: number;
  thickness: number;
  detail: number;
  read: number;
  kept: number;
  thinRms: number;
  thinMax: number;
  brush: Brush | null;
}

// Packing: numbers side by side, each as short as it reads back

export const pack = (numbers: Iterable<number>): string => [...numbers].join(' ');
export const unpack = (packed: string): number[] => (packed ? packed.split(' ').map(Number) : []);

/// Long lists are read once, not after every change beside them.
const lists = perFile(() => new Map<string, { packed: string; numbers: number[] }>());
function listOf(w: ModelWriter, set: OwnSet, name: string): number[] {
  const packed = set.text(name);
  const known = lists(w.file).get(name);
  if (known?.packed === packed) return known.numbers;
  const numbers = unpack(packed).filter(Number.isFinite);
  lists(w.file).set(name, { packed, numbers });
  return numbers;
}

const readings = perFile((file) => new Readings<Terrain>(file));

export function readTerrain(w: ModelWriter): Terrain | null {
  const [id] = markedWith(w, TERRAIN_PSET, 'IFCGEOGRAPHICELEMENT');
  if (id === undefined) return null;
  const known = readings(w.file).get(id);
  if (known) return known;
  const set = ownSet(w, id, TERRAIN_PSET);
  if (!set) return null;
  const { offsetX, offsetY, ...fields } = readFields(set, FIELDS);
  const added = listOf(w, set, 'BrushPts');
  const faces = listOf(w, set, 'BrushFaces');
  const edits = listOf(w, set, 'BrushEdits');
  const pairs = Array.from({ length: edits.length >> 1 }, (_, i) => [edits[2 * i], edits[2 * i + 1]] as const);
  const terrain: Terrain = {
    ...fields,
    source: fields.source || 'points',
    unit: fields.unit || 'mm',
    interval: fields.interval || FT,
    offset: [offsetX, offsetY],
    id,
    guid: w.guidOf(id) ?? '',
    pts: listOf(w, set, 'Existing'),
    faces: listOf(w, set, 'Faces'),
    brush: added.length || pairs.length ? { added, faces: faces.length ? faces : null, edits: new Map(pairs) } : null,
  };
  readings(w.file).set(id, terrain, readingOf(w, w.defs(id).map(({ def }) => def), 1, [id]));
  return terrain;
}

// The surfaces, kept as long as what they are made of

const existing = new WeakMap<readonly number[], Surface>();
const shaped = new WeakMap<Brush, Surface>();
const finished = perFile(() => ({ key: '', of: null as Surface | null, surface: null as Surface | null }));

export function existingSurface({ pts, faces }: Terrain): Surface {
  let surface = existing.get(pts);
  if (!surface) existing.set(pts, (surface = buildSurface(pts, { faces })));
  return surface;
}

/// The ground with the brush's work, before any pad.
export function groundSurface(terrain: Terrain): Surface {
  const { brush, pts } = terrain;
  const base = existingSurface(terrain);
  if (!brush) return base;
  const known = shaped.get(brush);
  if (known) return known;
  const whole = brush.faces ? buildSurface([...pts, ...brush.added], { faces: brush.faces }) : base;
  const Z = whole.Z.slice();
  for (const [v, z] of brush.edits) if (v < Z.length) Z[v] = z;
  const surface = whole.raised(Z);
  shaped.set(brush, surface);
  return surface;
}

export const padShapes = (w: ModelWriter, levels: readonly Level[] = readLevels(w)): PadShape[] => readPads(w).flatMap((pad) => padShape(w, pad, levels) ?? []);

export function finishedSurface(w: ModelWriter, terrain: Terrain, pads: readonly PadShape[] = padShapes(w)): Surface {
  const ground = groundSurface(terrain);
  if (!pads.length) return ground;
  const last = finished(w.file);
  const key = shapeKey(pads.map(({ poly, z, slope }) => [poly, z, slope * 100]));
  if (last.surface && last.of === ground && last.key === key) return last.surface;
  const surface = graded(ground, pads);
  Object.assign(last, { key, of: ground, surface });
  return surface;
}

/// The finished ground's height at a point of the world, or null beside it. Without the pads it is the natural one.
export function groundAt(w: ModelWriter, pads = true): ((x: number, y: number) => number | null) | null {
  const terrain = readTerrain(w);
  if (!terrain) return null;
  const surface = pads ? finishedSurface(w, terrain) : groundSurface(terrain);
  return (x, y) => surface.elevationAt(x, y);
}

/// The same above a storey's floor at a point of its plan; without a storey, in the world.
export function groundLookup(w: ModelWriter, storey: number | null, pads = true): ((p: Point) => number | null) | null {
  const at = groundAt(w, pads);
  if (!at) return null;
  const m = storey === null ? I4 : w.storeyWorld(storey);
  return ([x, y]) => {
    const z = at(m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]);
    return z === null || !Number.isFinite(z) ? null : z - m[14];
  };
}

// Writing

/// From the world into the site's axes, in millimetres.
export function siteMap(w: ModelWriter): Matrix {
  const site = siteOf(w);
  const place = site === null ? undefined : w.read.r(site, 'ObjectPlacement');
  return (place === undefined ? null : invert(scaleT(w.read.placement(place), w.unitMm))) ?? I4;
}

/// A surface as a body with an underside: at one height, or everywhere as far below as it is thick.
export function closedBody(w: ModelWriter, surface: Surface, base: number, lift = 0, thickness?: number): number {
  const { pos, idx } = surface.toMesh();
  const count = pos.length / 3;
  const toSite = siteMap(w);
  const top: number[][] = [];
  const bottom: number[][] = [];
  const corner = (x: number, y: number, z: number) => apply(toSite, x, y, z).map((mm) => w.round(w.u(mm), 3));
  for (let i = 0; i < pos.length; i += 3) {
    const z = pos[i + 2] + lift;
    top.push(corner(pos[i], pos[i + 1], z));
    bottom.push(corner(pos[i], pos[i + 1], thickness === undefined ? base : z - thickness));
  }
  const open = new Map<number, [number, number]>();
  const faces: number[][] = []; // the upper ones first
  const under: number[][] = [];
  for (let i = 0; i < idx.length; i += 3) {
    const corners = [idx[i], idx[i + 1], idx[i + 2]];
    faces.push(corners.map((v) => v + 1));
    under.push([corners[0], corners[2], corners[1]].map((v) => v + count + 1));
    corners.forEach((a, at) => {
      const b = corners[(at + 1) % 3];
      if (!open.delete(b * count + a)) open.set(a * count + b, [a, b]);
    });
  }
  for (const face of under) faces.push(face);
  for (const [a, b] of open.values()) faces.push([b + 1, a + 1, a + count + 1], [b + 1, a + count + 1, b + count + 1]);
  const points = w.makeNamed('IFCCARTESIANPOINTLIST3D', { CoordList: [...top, ...bottom] });
  return w.makeNamed('IFCTRIANGULATEDFACESET', { Coordinates: w.H(points), Closed: w.T('IFCBOOLEAN', true), CoordIndex: faces });
}

/// Gives an element a triangulated body, in its colour when it has none yet.
export function setGroundBody(w: ModelWriter, id: number, body: number, name: string, colour: readonly number[]): void {
  w.setShape(id, [w.rep('body', 'Body', 'Tessellation', [body])]);
  if (!w.styledOf(body).length) w.styleItem(body, w.surfaceStyle(`${name} (Orvane)`, colour));
}

/// Grass above, earth at the sides, unless a person gave the ground another look.
function showEarth(w: ModelWriter, body: number, upper: number): void {
  const styles = w.styledOf(body).flatMap((styled) => w.read.refs(w.read.a(styled, 'Styles')));
  if (!styles.some((style) => w.read.str(w.read.a(style, 'Name')) === GRASS_STYLE)) return;
  const faces = w.read.a(body, 'CoordIndex');
  const Colours = w.H(w.makeNamed('IFCCOLOURRGBLIST', { ColourList: [[...GRASS], [...EARTH]] }));
  w.makeNamed('IFCINDEXEDCOLOURMAP', { MappedTo: w.H(body), Colours, ColourIndex: Array.from({ length: Array.isArray(faces) ? faces.length : 0 }, (_, i) => (i < upper ? 1 : 2)) });
}

/// What lies or stands on the ground puts itself here; it runs when the finished ground has changed.
export const onGround: ((w: ModelWriter) => void)[] = [];

/// Writes the body and its figures when they follow from something else than they were made from.
export function writeTerrain(w: ModelWriter, terrain: Terrain, levels: readonly Level[] = readLevels(w)): boolean {
  const { id, baseMode, baseDepth, thickness, brush, pts } = terrain;
  const pads = padShapes(w, levels);
  const key = shapeKey(pads.map(({ poly, z, slope }) => [poly, z, slope * 100]), siteMap(w), baseMode, baseDepth, thickness, pts.length, brush?.added.length ?? 0, brush?.edits.size ?? 0);
  if (key === terrain.key) return false;
  const surface = finishedSurface(w, terrain, pads);
  if (!surface.nT) refuse('res.err.nosurface');
  const base = surface.stats().minZ - Math.max(1, baseDepth);
  const body = baseMode === 'thickness' && thickness > 0 ? closedBody(w, surface, base, 0, thickness) : closedBody(w, surface, base);
  setGroundBody(w, id, body, 'Grass', GRASS);
  showEarth(w, body, surface.nT);
  const { cut, fill } = cutFill(existingSurface(terrain), surface);
  w.upsertPset(id, TERRAIN_PSET, fieldRows(w, FIELDS, { key, cut, fill }));
  for (const follow of onGround) follow(w);
  return true;
}

export function rebuildTerrain(w: ModelWriter): void {
  const terrain = readTerrain(w);
  if (terrain) writeTerrain(w, { ...terrain, key: '' });
}

/// Brings the pads of a storey into step with its walls. It gives 1 when the ground was written.
export function syncTerrain(w: ModelWriter, storey: number, levels?: readonly Level[]): 0 | 1 {
  const terrain = readTerrain(w);
  if (!terrain) return 0;
  const guid = w.guidOf(storey);
  if (!readPads(w).some(({ level }) => level === guid)) return 0;
  return writeTerrain(w, terrain, levels) ? 1 : 0;
}

// What a person does, each as one undo step

export interface TerrainSpec extends Partial<Pick<Terrain, 'source' | 'unit' | 'datum' | 'offset' | 'interval' | 'detail' | 'read' | 'kept' | 'thinRms' | 'thinMax' | 'baseDepth'>> {
  points: readonly number[]; // three a point, mm in the world
  faces?: readonly number[];
}

/// Gives the model its ground. One that it has already makes way, as a model has only one; its pads stay.
export const placeTerrain = ({ points, faces = [], offset = [0, 0], ...spec }: TerrainSpec) =>
  op((w) => {
    needsGround(w);
    if (points.length < 9) refuse('res.err.spots');
    const before = readTerrain(w);
    const id = before?.id ?? addToSite(w, { className: 'IFCGEOGRAPHICELEMENT', name: t('res.terrain'), predefined: 'TERRAIN' }).id;
    const fields = { source: 'points', unit: 'mm', datum: 0, interval: 500, detail: 0, read: 0, kept: 0, thinRms: 0, thinMax: 0, baseMode: 'below' as const, baseDepth: TERRAIN_BASE.depth, thickness: 0, cut: 0, fill: 0, key: '', ...spec };
    const written = points.map((value) => w.round(value, 4));
    w.upsertPset(id, TERRAIN_PSET, [
      ...fieldRows(w, FIELDS, { ...fields, offsetX: offset[0], offsetY: offset[1] }),
      ['Existing', 'IFCTEXT', pack(written)],
      ['Faces', 'IFCTEXT', pack(faces)],
      ...brushRows(null),
    ]);
    rebuildTerrain(w);
    return { id, ids: [id] };
  });

const brushRows = (brush: Brush | null) =>
  [
    ['BrushPts', 'IFCTEXT', brush ? pack(brush.added) : ''],
    ['BrushFaces', 'IFCTEXT', brush?.added.length && brush.faces ? pack(brush.faces) : ''],
    ['BrushEdits', 'IFCTEXT', brush ? pack([...brush.edits].flat()) : ''],
  ] as const;

const named = (w: ModelWriter, guid: string): Terrain => {
  const terrain = readTerrain(w);
  return terrain?.guid === guid ? terrain : refuse('model.err.gone');
};

export interface ShapeStroke {
  added?: readonly number[];
  faces?: readonly number[] | null;
  edits: readonly { i: number; z: number }[];
}

export const shapeTerrain = (guid: string, { added = [], faces = null, edits }: ShapeStroke) =>
  op((w) => {
    const terrain = named(w, guid);
    const before = terrain.brush ?? { added: [], faces: null, edits: new Map<number, number>() };
    if (added.length && !faces?.length) refuse('res.err.surface');
    const all = [...before.added, ...added.map((value) => w.round(value, 4))];
    const count = (terrain.pts.length + all.length) / 3;
    const heights = new Map(before.edits);
    for (const { i, z } of edits) if (Number.isInteger(i) && i >= 0 && i < count && Number.isFinite(z)) heights.set(i, w.round(z, 3));
    w.upsertPset(terrain.id, TERRAIN_PSET, brushRows({ added: all, faces: added.length ? faces : before.faces, edits: heights }));
    rebuildTerrain(w);
    return { id: terrain.id, ids: [terrain.id] };
  });

export const clearShaping = (guid: string) =>
  op((w) => {
    const { id } = named(w, guid);
    w.upsertPset(id, TERRAIN_PSET, brushRows(null));
    rebuildTerrain(w);
    return { id, ids: [id] };
  });

export type TerrainChanges = Partial<Pick<Terrain, 'interval' | 'baseMode' | 'baseDepth' | 'thickness'>>;

export const changeTerrain = (guid: string, changes: TerrainChanges) =>
  op((w) => {
    const { id } = named(w, guid);
    w.upsertPset(id, TERRAIN_PSET, fieldRows(w, FIELDS, changes));
    const terrain = readTerrain(w);
    if (terrain) writeTerrain(w, terrain);
    return { id, ids: [id] };
  });

/// Takes the ground away with what shapes and covers it. Trees and fences go down to the lowest level.
export const removeTerrain = (guid: string) =>
  op((w) => {
    const { id } = named(w, guid);
    const standing = [...markedWith(w, PAD_PSET, 'IFCGEOGRAPHICELEMENT'), ...markedWith(w, HARD_PSET, 'IFCSLAB'), ...markedWith(w, REGION_PSET, 'IFCGEOGRAPHICELEMENT')];
    w.dropProduct([id, ...standing]);
    for (const follow of onGround) follow(w);
    return { id: null, ids: [] };
  });
