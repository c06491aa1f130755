/// The model's ground: one element that keeps the surveyed points and what the brush made of them, and shows them as a
/// closed body. Three grounds are told apart: the existing one as it was surveyed, the ground with the brush's work, and
/// the finished ground with the building pads graded into it. Points are millimetres in the world.

import { buildSurface, cutFill, graded, type Surface } from '../../../engines/terrain';
import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { I4 } from '../../ifc/geometry/math';
import { readLevels, type Level } from '../../model/levels';
import { op } from '../../write/operation';
import { choice, fieldRows, identifier, length, ownSet, readFields, real, shapeKey, text, type OwnSet } from '../../write/own-sets';
import { perFile, Readings, readingOf } from '../../write/readings';
import type { ModelWriter } from '../../write/writer';
import { layGround, siteMap } from './ground-body';
import { addToSite, HARD_PSET, markedWith, needsGround, PAD_PSET, REGION_PSET, TERRAIN_PSET } from './marked';
import { padShape, readPads, type PadShape } from './pads';

export const FT = 304.8; // mm
export const TERRAIN_BASE = { depth: 2000 }; // mm below the lowest point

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
  triangles: number; // in the end
  laid: readonly number[]; // those that are others than the surveyed ones: four numbers, their own and their corners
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
  const faces = set.text('BrushLaid') ? listOf(w, set, 'BrushLaid') : everyFace(listOf(w, set, 'BrushFaces'));
  const edits = listOf(w, set, 'BrushEdits');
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
    brush: added.length || edits.length ? brushOf(w, [added, faces, edits]) : null,
  };
  readings(w.file).set(id, terrain, readingOf(w, w.defs(id).map(({ def }) => def), 1, [id]));
  return terrain;
}

/// The same record as long as its lists are the same, as a surface is kept for it.
const brushes = perFile(() => ({ lists: [] as (readonly number[])[], brush: null as Brush | null }));
function brushOf(w: ModelWriter, from: readonly [added: readonly number[], faces: readonly number[], edits: readonly number[]]): Brush {
  const known = brushes(w.file);
  if (known.brush && from.every((list, i) => list === known.lists[i] || (!list.length && !known.lists[i].length))) return known.brush;
  const [added, [triangles = 0, ...laid], edits] = from;
  const pairs = Array.from({ length: edits.length >> 1 }, (_, i) => [edits[2 * i], edits[2 * i + 1]] as const);
  return Object.assign(known, { lists: from, brush: { added, triangles, laid, edits: new Map(pairs) } }).brush;
}

/// Files of earlier versions name all triangles, whether they were others or not.
const everyFace = (faces: readonly number[]): number[] => (faces.length ? [faces.length / 3, ...Array.from({ length: Math.floor(faces.length / 3) }, (_, t) => [t, ...faces.slice(3 * t, 3 * t + 3)]).flat()] : []);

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
  const { brush } = terrain;
  const base = existingSurface(terrain);
  if (!brush) return base;
  const known = shaped.get(brush);
  if (known) return known;
  const whole = brush.laid.length ? base.patched(brush.added, brush.triangles, brush.laid) : base;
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

/// What lies or stands on the ground puts itself here; it runs when the finished ground has changed. `touches` tells whether
/// it did so near some points.
export const onGround: ((w: ModelWriter, touches: (points: readonly Point[]) => boolean) => void)[] = [];

const touchedBy = (surface: Surface, before: Surface | null) => {
  const unlike = before && surface.unlike(before);
  if (!unlike) return () => true;
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const t of unlike) {
    for (let i = 3 * t; i < 3 * t + 3 && t < surface.nT; i++) {
      const [x, y] = surface.corner(surface.tris[i]);
      [x0, y0, x1, y1] = [Math.min(x0, x), Math.min(y0, y), Math.max(x1, x), Math.max(y1, y)];
    }
  }
  return (points: readonly Point[]) => [0, 1].every((axis) => Math.max(...points.map((p) => p[axis])) >= [x0, y0][axis] && Math.min(...points.map((p) => p[axis])) <= [x1, y1][axis]);
};

/// Writes the body and its figures when they follow from something else than they were made from.
/// `before` is the finished ground that the body shows until now, where the caller knows it.
export function writeTerrain(w: ModelWriter, terrain: Terrain, levels: readonly Level[] = readLevels(w), before: Surface | null = null): boolean {
  const { id, baseMode, baseDepth, thickness, brush, pts } = terrain;
  const pads = padShapes(w, levels);
  const key = shapeKey(pads.map(({ poly, z, slope }) => [poly, z, slope * 100]), siteMap(w), baseMode, baseDepth, thickness, pts.length, brush?.added.length ?? 0, brush?.edits.size ?? 0);
  if (key === terrain.key) return false;
  const surface = finishedSurface(w, terrain, pads);
  if (!surface.nT) refuse('res.err.nosurface');
  const base = surface.lowest() - Math.max(1, baseDepth);
  layGround(w, id, surface, baseMode === 'thickness' && thickness > 0 ? { base, thickness } : { base }, before);
  const { cut, fill } = cutFill(existingSurface(terrain), surface);
  w.upsertPset(id, TERRAIN_PSET, fieldRows(w, FIELDS, { key, cut, fill }));
  const touches = touchedBy(surface, before);
  for (const follow of onGround) follow(w, touches);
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

const MANY = 2000; // points

/// Gives the model its ground. One that it has already makes way, as a model has only one; its pads stay.
export const placeTerrain = ({ points, faces = [], offset = [0, 0], ...spec }: TerrainSpec) =>
  op((w) => {
    needsGround(w);
    if (points.length < 9) refuse('res.err.spots');
    const before = readTerrain(w);
    const id = before?.id ?? addToSite(w, { className: 'IFCGEOGRAPHICELEMENT', name: t('res.terrain'), predefined: 'TERRAIN' }).id;
    const fields = { source: 'points', unit: 'mm', datum: 0, interval: 500, detail: 0, read: 0, kept: 0, thinRms: 0, thinMax: 0, baseMode: 'below' as const, baseDepth: TERRAIN_BASE.depth, thickness: 0, cut: 0, fill: 0, key: '', ...spec };
    const written = points.map((value) => w.round(value, 4));
    const surface = buildSurface(written, { faces });
    w.upsertPset(id, TERRAIN_PSET, [
      ...fieldRows(w, FIELDS, { ...fields, offsetX: offset[0], offsetY: offset[1] }),
      ['Existing', 'IFCTEXT', pack(written)],
      // the brush counts on them; where the ground is large, the first stroke should not have to write them
      ['Faces', 'IFCTEXT', pack(written.length < MANY * 3 ? faces : surface.tris)],
      ...brushRows(null),
    ]);
    existing.set(readTerrain(w)!.pts, surface);
    rebuildTerrain(w);
    return { id, ids: [id] };
  });

const brushRows = (brush: Brush | null) =>
  [
    ['BrushPts', 'IFCTEXT', brush ? pack(brush.added) : ''],
    ['BrushFaces', 'IFCTEXT', ''],
    ['BrushLaid', 'IFCTEXT', brush?.laid.length ? pack([brush.triangles, ...brush.laid]) : ''],
    ['BrushEdits', 'IFCTEXT', brush ? pack([...brush.edits].flat()) : ''],
  ] as const;

const named = (w: ModelWriter, guid: string): Terrain => {
  const terrain = readTerrain(w);
  return terrain?.guid === guid ? terrain : refuse('model.err.gone');
};

export interface ShapeStroke {
  surface?: Surface; // the ground with further points, when it has too few for the stroke
  edits: readonly { i: number; z: number }[];
}

/// A stroke costs what it touches, however large the ground is.
export const shapeTerrain = (guid: string, { surface, edits }: ShapeStroke) =>
  op((w) => {
    const terrain = named(w, guid);
    const existing = existingSurface(terrain);
    const ground = groundSurface(terrain);
    const finished = finishedSurface(w, terrain);
    const fine = surface ?? ground;
    const laid = fine.unlike(existing) ?? refuse('res.err.surface');
    const heights = new Map(terrain.brush?.edits);
    const Z = fine.Z.slice();
    for (const { i, z } of edits) {
      if (!Number.isInteger(i) || i < 0 || i >= Z.length || !Number.isFinite(z)) continue;
      Z[i] = w.round(z, 3);
      heights.set(i, Z[i]);
    }
    const added = [...(terrain.brush?.added ?? [])];
    for (let v = ground.X.length; v < fine.X.length; v++) added.push(...fine.corner(v));
    const other = (t: number) => t >= existing.nT || [0, 1, 2].some((i) => fine.tris[3 * t + i] !== existing.tris[3 * t + i]);
    const others = [...laid].filter((t) => t < fine.nT && other(t)).sort((a, b) => a - b);
    const rows = brushRows({ added, triangles: fine.nT, laid: others.flatMap((t) => [t, ...fine.tris.subarray(3 * t, 3 * t + 3)]), edits: heights });
    // the numbers of the surveyed triangles mean something from now on
    const faces = others.length && !terrain.faces.length ? ([['Faces', 'IFCTEXT', pack(existing.tris)]] as const) : [];
    w.upsertPset(terrain.id, TERRAIN_PSET, [...rows, ...faces]);
    const now = readTerrain(w)!;
    if (now.brush) shaped.set(now.brush, fine.raised(Z));
    writeTerrain(w, { ...now, key: '' }, readLevels(w), finished);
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
    for (const follow of onGround) follow(w, () => true);
    return { id: null, ids: [] };
  });
