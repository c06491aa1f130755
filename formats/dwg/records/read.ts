/// Reads every object record of a drawing. Table records come first, because the others refer to them by name.
/// A record that cannot be read in full is kept with what all records share; one that cannot be found at all is
/// counted.

import { CRC_SEED, crc16 } from '../bits/crc';
import { BitReader, DataError } from '../bits/reader';
import type { Color } from '../colors';
import type { Entity, UnknownEntity } from '../entities';
import type { Handle, Layout, TableRecord } from '../model';
import type { ObjectMap } from '../object-map';
import type { DrawingObject, OtherObject } from '../objects';
import { DECODERS } from './decoders';
import { layout } from './objects';
import { captureRaw } from './raw';
import { entityCommon, objectCommon, openRecord, type Opened, type ReadContext, type Rec } from './record';
import { parts, type Part } from './structure';
import { control } from './tables';

/// An entity with what the assembly of blocks needs to know.
export interface EntityRecord {
  entity: Entity | null; // null for the ends of blocks and sequences
  part: Part | null; // of a polyline
  mode: Rec['mode'];
  next: Rec['next'];
  owned: Rec['owned'];
}

export interface TableEntry {
  type: string;
  record: TableRecord;
  owned: Rec['owned']; // a block's entities
  block?: Handle; // its BLOCK and ENDBLK records
  endBlock?: Handle;
}

export interface Records {
  entities: Map<number, EntityRecord>;
  walked: Set<number>; // entities that a chain has reached
  blockNames: Map<Handle, string>; // as BLOCK records have them, by block record
  tables: Map<number, TableEntry>;
  controls: Map<string, number[]>; // by the type of the records that they list
  layouts: Layout[];
  objects: DrawingObject[]; // in file order
  stored: { handle: number; entity: Entity }[]; // solids whose data lies in the data storage section
  failed: number; // kept with their common fields
  damaged: number; // with a wrong checksum
  lost: number;
  room: number; // bytes that records may still take: they do not overlap, so all are no longer than their section
}

/// Tables in the order in which their records refer to each other's names.
const TABLES = ['APPID', 'LTYPE', 'STYLE', 'LAYER', 'BLOCK_HEADER', 'DIMSTYLE', 'VIEW', 'UCS', 'VPORT'] as const;

export function readRecords(buf: Uint8Array, map: ObjectMap, ctx: ReadContext): Records {
  const records: Records = {
    entities: new Map(),
    walked: new Set(),
    blockNames: new Map(),
    tables: new Map(),
    controls: new Map(),
    layouts: [],
    objects: [],
    stored: [],
    failed: 0,
    damaged: 0,
    lost: 0,
    room: buf.length,
  };
  const first: number[][] = TABLES.map(() => []);
  const colors: number[] = [];
  const rest: number[] = [];
  map.offsets.forEach((at, i) => {
    const type = typeAt(buf, at, ctx);
    const table = TABLES.indexOf(type as (typeof TABLES)[number]);
    if (table >= 0) first[table].push(i);
    else if (type === 'DBCOLOR') colors.push(i);
    else rest.push(i);
  });
  const places = new Map<DrawingObject, number>();
  for (const i of [...first.flat(), ...colors, ...rest]) readRecord(buf, map.offsets[i], map.handles[i], records, places, ctx);
  records.objects.sort((a, b) => places.get(a)! - places.get(b)!);
  return records;
}

function typeAt(buf: Uint8Array, at: number, ctx: ReadContext): string {
  try {
    return openRecord(buf, at, ctx).rec.type;
  } catch (error) {
    if (error instanceof DataError) return '';
    throw error;
  }
}

function readRecord(buf: Uint8Array, at: number, handle: number, records: Records, places: Map<DrawingObject, number>, ctx: ReadContext): void {
  let opened: ReturnType<typeof openRecord>;
  try {
    opened = openRecord(buf, at, ctx);
  } catch (error) {
    if (!(error instanceof DataError)) throw error;
    records.lost++;
    return;
  }
  const { r, rec, end } = opened;
  if (rec.handle === handle) records.room -= end - at;
  if (rec.handle !== handle || records.room < 0) {
    records.lost++; // something else stands there
    return;
  }
  const sound = crc16(CRC_SEED, buf, at, end) === (buf[end] | (buf[end + 1] << 8));
  if (!sound) records.damaged++;
  const keep = (object: DrawingObject) => {
    records.objects.push(object);
    places.set(object, at);
  };
  try {
    if (rec.entity) readEntity(r, rec, records, sound, ctx);
    else readObject(r, rec, records, sound, keep, ctx);
  } catch (error) {
    if (!(error instanceof DataError)) throw error;
    records.failed++; // not even the common part
  }
}

/// The type's own part, or null when its decoder fails.
function attempt<T>(read: () => T, records: Records): T | null {
  try {
    return read();
  } catch (error) {
    if (!(error instanceof DataError)) throw error;
    records.failed++;
    return null;
  }
}

type AnyDecoder = (r: BitReader, h: Opened<object>['h'], rec: Rec, ctx: ReadContext) => object;

function readEntity(r: BitReader, rec: Rec, records: Records, sound: boolean, ctx: ReadContext): void {
  const { common, r: data, h } = entityCommon(r, rec, ctx);
  const kept: EntityRecord = { entity: null, part: null, mode: rec.mode, next: rec.next, owned: null };
  records.entities.set(rec.handle, kept);
  if (rec.type === 'ENDBLK' || rec.type === 'SEQEND') return;
  if (rec.type === 'BLOCK') {
    records.blockNames.set(common.owner ?? '', attempt(() => data.TV(), records) ?? '');
    return;
  }
  if (Object.hasOwn(parts, rec.type)) {
    kept.part = attempt(() => parts[rec.type](data, common.handle, ctx), records);
    return;
  }
  const decoder = own(DECODERS.entities, rec.type) as AnyDecoder | undefined;
  const fields = decoder && attempt(() => decoder(data, h, rec, ctx), records);
  if (fields) {
    kept.entity = { type: rec.type, ...common, ...fields } as Entity;
    kept.owned = rec.owned;
    if (rec.ds) records.stored.push({ handle: rec.handle, entity: kept.entity });
    return;
  }
  const unknown: UnknownEntity = { type: rec.type === 'ACAD_PROXY_ENTITY' ? rec.type : 'UNKNOWN', ...common, typeNum: rec.typeNum };
  if (rec.type) unknown.dxfName = rec.type;
  if (sound) unknown.raw = captureRaw(rec, ctx.ver); // damaged data is not carried on
  kept.entity = unknown;
}

function readObject(r: BitReader, rec: Rec, records: Records, sound: boolean, keep: (object: DrawingObject) => void, ctx: ReadContext): void {
  const { common, r: data, h } = objectCommon(r, rec, ctx);
  if (rec.type.endsWith('_CONTROL')) {
    const listed = rec.type === 'BLOCK_CONTROL' ? 'BLOCK_HEADER' : rec.type.slice(0, -'_CONTROL'.length);
    records.controls.set(listed, attempt(() => control(data, h, rec, ctx), records) ?? []);
    return;
  }
  const table = own(DECODERS.tables, rec.type) as AnyDecoder | undefined;
  if (table) {
    const fields = attempt(() => table(data, h, rec, ctx), records) as (TableRecord & Pick<TableEntry, 'block' | 'endBlock'>) | null;
    if (!fields) return;
    const { block, endBlock, ...own } = fields;
    records.tables.set(rec.handle, { type: rec.type, record: { ...common, ...own }, owned: rec.owned, block, endBlock });
    ctx.names.set(rec.handle, own.name);
    return;
  }
  if (rec.type === 'LAYOUT') {
    const fields = attempt(() => layout(data, h, rec, ctx), records);
    if (fields) records.layouts.push({ ...common, ...fields });
    return;
  }
  if (rec.type === 'DBCOLOR') ctx.colors.set(rec.handle, attempt((): Color => data.CMC(), records) ?? {});
  const decoder = own(DECODERS.objects, rec.type) as AnyDecoder | undefined;
  const fields = decoder && attempt(() => decoder(data, h, rec, ctx), records);
  if (fields) {
    keep({ type: rec.type, ...common, ...fields } as DrawingObject);
    return;
  }
  const other: OtherObject = { type: rec.type === 'ACAD_PROXY_OBJECT' ? rec.type : 'UNKNOWN', ...common, typeNum: rec.typeNum };
  if (rec.type) other.dxfName = rec.type;
  if (sound) other.raw = captureRaw(rec, ctx.ver);
  keep(other);
}

const own = <T extends object>(table: T, key: string): T[keyof T] | undefined => (Object.hasOwn(table, key) ? table[key as keyof T] : undefined);

