/// What the compilers look up in a drawing model again and again.

import type { Entity, InsertFields } from '../../formats/dwg/entities';
import type { Block, BlockRecord, DrawingModel, Handle, Layer, Linetype, Point3 } from '../../formats/dwg/model';
import type { ImageDef } from '../../formats/dwg/objects';
import { displayColor } from './colours';
import { type Affine, IDENTITY, multiply, rotation, scaling, translation } from './affine';

export interface ModelParts {
  blocks: ReadonlyMap<string, Block>; // by name in small letters
  byRecord: ReadonlyMap<Handle, Block>;
  records: ReadonlyMap<Handle, BlockRecord>;
  space: Block | null; // model space
  pictures: ReadonlyMap<Handle, ImageDef>;
  layers: ReadonlyMap<string, Layer>; // by name in small letters
  linetypes: ReadonlyMap<string, Linetype>;
  order: ReadonlyMap<Handle, ReadonlyMap<Handle, Handle>>; // of block records with a draw order: the handle in whose place an entity is drawn
}

export function modelParts({ blocks, tables, objects }: DrawingModel): ModelParts {
  const first = <T>(items: readonly T[], key: (item: T) => string) => {
    const map = new Map<string, T>();
    for (const item of items) if (!map.has(key(item))) map.set(key(item), item);
    return map;
  };
  const byName = first(blocks, ({ name }) => name.toLowerCase());
  const pictures = new Map<Handle, ImageDef>();
  const order = new Map<Handle, Map<Handle, Handle>>();
  for (const object of objects) {
    if (object.type === 'IMAGEDEF') pictures.set(object.handle, object);
    else if (object.type === 'SORTENTSTABLE' && object.ownerBlock && object.entities.length) order.set(object.ownerBlock, new Map(object.entities.map((entity, at) => [entity, object.sortHandles[at] ?? entity])));
  }
  return {
    blocks: byName,
    byRecord: first(blocks.filter(({ record }) => record), ({ record }) => record),
    records: first(tables.blockRecords, ({ handle }) => handle),
    space: byName.get('*model_space') ?? null,
    pictures,
    layers: first(tables.layers, ({ name }) => name.toLowerCase()),
    linetypes: first(tables.linetypes, ({ name }) => name.toLowerCase()),
    order,
  };
}

/// A block's entities from the back to the front. What was sent there or brought forward is drawn in the place of
/// another handle; all others in that of their own.
export function inDrawOrder({ order }: ModelParts, { record, entities }: Block): readonly Entity[] {
  const places = order.get(record);
  if (!places) return entities;
  const placed = entities.map((entity) => ({ entity, at: places.get(entity.handle) ?? entity.handle }));
  return placed.sort((a, b) => a.at.length - b.at.length || (a.at < b.at ? -1 : Number(a.at > b.at))).map(({ entity }) => entity);
}

/// The layer and the display colour that an entity has where it is placed: on layer 0 those of the reference.
export function shownAs({ layers }: ModelParts, { layer: own, color }: Entity, from: { layer: string; color: string } | null): { name: string; layer: Layer | undefined; color: string } {
  const name = from && own === '0' ? from.layer : own;
  const layer = layers.get(name.toLowerCase());
  const index = color?.index ?? 256;
  if (color?.rgb !== undefined || (index !== 0 && index !== 256)) return { name, layer, color: displayColor(color!) };
  return { name, layer, color: index === 0 ? (from?.color ?? 'ink') : displayColor(layer?.color ?? {}) };
}

/// The block of a reference: by its record, because DWG files give anonymous blocks one common name.
export const blockOf = (parts: ModelParts, { block, blockRecord }: { block?: string; blockRecord?: Handle }): Block | undefined =>
  blockRecord ? parts.byRecord.get(blockRecord) : parts.blocks.get((block ?? '').toLowerCase());

const length = ({ x, y, z }: Point3) => Math.hypot(x, y, z);
const cross = (a: Point3, b: Point3): Point3 => ({ x: a.y * b.z - a.z * b.y, y: a.z * b.x - a.x * b.z, z: a.x * b.y - a.y * b.x });
const unit = (v: Point3): Point3 => {
  const l = length(v) || 1;
  return { x: v.x / l, y: v.y / l, z: v.z / l };
};

/// The axes of the plane system of an extrusion direction (the arbitrary axis algorithm of the DXF reference);
/// null when the direction has no length.
export function ocsAxes(extrusion: Point3): { x: Point3; y: Point3; n: Point3 } | null {
  if (!(length(extrusion) >= 1e-12)) return null;
  const n = unit(extrusion);
  const near = Math.abs(n.x) < 1 / 64 && Math.abs(n.y) < 1 / 64;
  const x = unit(cross(near ? { x: 0, y: 1, z: 0 } : { x: 0, y: 0, z: 1 }, n));
  return { x, y: unit(cross(n, x)), n };
}

/// The plan transform of a tilted plane system, null for one that lies flat.
export function planOcs(extrusion: Point3, elevation: number): Affine | null {
  const axes = ocsAxes(extrusion);
  if (!axes || (Math.abs(axes.n.x) < 1e-9 && Math.abs(axes.n.y) < 1e-9)) return null;
  const { x, y, n } = axes;
  return [x.x, x.y, y.x, y.y, n.x * elevation, n.y * elevation];
}

type Placement = Pick<InsertFields, 'insert' | 'rotation' | 'scale' | 'extrusion'>;

const FACE_DOWN: Affine = [-1, 0, 0, 1, 0, 0]; // seen from above, what faces down is mirrored

/// The plan transform of an entity's plane system.
export function planOf(extrusion: Point3 | undefined, elevation = 0): Affine {
  if (!extrusion) return IDENTITY;
  return planOcs(extrusion, elevation) ?? (extrusion.z < 0 ? FACE_DOWN : IDENTITY);
}

/// Where a block reference puts its block; the copies of an array are moved in the reference's own plane.
export function insertTransform({ insert, rotation: angle, scale, extrusion }: Placement, base: Point3, [dx, dy]: readonly [number, number] = [0, 0]): Affine {
  const placed = multiply(multiply(translation(insert.x + dx, insert.y + dy), rotation(angle || 0)), scaling(scale.x || 1, scale.y || 1));
  return multiply(planOf(extrusion, insert.z), multiply(placed, translation(-base.x, -base.y)));
}

/// The offsets of the copies of a reference, in its own coordinates.
export function copies(entity: Entity): readonly [x: number, y: number][] {
  if (entity.type !== 'MINSERT') return [[0, 0]];
  const [cols, rows] = [Math.min(entity.cols, 1000), Math.min(entity.rows, 1000)];
  const [c, s] = [Math.cos(entity.rotation), Math.sin(entity.rotation)];
  return Array.from({ length: cols * rows }, (_, i) => {
    const [x, y] = [(i % cols) * entity.colSpacing, Math.floor(i / cols) * entity.rowSpacing];
    return [x * c - y * s, x * s + y * c];
  });
}
