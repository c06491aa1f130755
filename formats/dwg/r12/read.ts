/// Reads drawings of R10, R11 and R12. The file header says where the entities, the blocks and the tables lie.

import { codepageByName } from '../bits/codepages';
import type { Entity } from '../entities';
import { UnsupportedDwg } from '../file/unsupported';
import { msg } from '../messages';
import { newModel, type Block, type DrawingModel, type TableRecord } from '../model';
import { nameAt, type Context } from './context';
import { TYPES, attribute, insertFields, openEntity, polyline, readEntity, vertex, walkEntities, type Frame, type Vertex } from './entities';
import { layer, linetype, textStyle } from './tables';

/// Where the header has the areas and the tables. The last two came with R11.
const HEADER = { entities: 0x14, blocks: 0x1c, tables: 0x2c, appids: 0x512, dimstyles: 0x522 };

interface Table {
  size: number; // of an entry
  count: number;
  at: number;
}

/**
 * Reads the tables first, because entities refer to layers, styles and blocks by their number
 * there. Then come the entity area and the block area, and last the counts and notes, which need
 * everything before them. A header that cannot be right throws; a damaged table or block area only
 * costs its own content.
 */
export function readR12(bytes: Uint8Array): DrawingModel {
  const version = String.fromCharCode(...bytes.subarray(0, 6));
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const lost = () => new UnsupportedDwg(msg('wjdwg.open.r12_header'));
  // These 94 bytes cover the area addresses and the four table descriptions read below, so those
  // reads stay inside the file.
  if (bytes.length < HEADER.tables + 50) throw lost();
  const model = newModel(version);
  model.header = { ACADVER: version };
  const anomalies = new Map<string, number>();
  let handles = 0x1000_0000; // above those that entities bring along
  const context: Context = {
    bytes,
    view,
    decode: codepageByName(model.codepage).decode,
    v9: version === 'AC1009',
    // Handles are given in the order of the calls, the first being '10000000'. Moving a call
    // changes the handles of all that follow.
    newHandle: () => (handles++).toString(16).toUpperCase(),
    linetypes: [],
    layers: [],
    styles: [],
    applications: [],
    linetypeHandles: new Map(),
    // Equal anomalies are counted under one text and become one note each at the end.
    anomaly: (what) => anomalies.set(what, (anomalies.get(what) ?? 0) + 1),
  };

  const tableAt = (at: number): Table => {
    if (at + 10 > bytes.length) return { size: 0, count: 0, at: 0 };
    return { size: view.getUint16(at, true), count: view.getUint16(at + 2, true), at: view.getUint32(at + 6, true) };
  };
  /// The entries that lie in the file whole.
  const entries = <T>(table: Table, least: number, read: (at: number) => T): T[] => {
    if (!table.count) return [];
    // The number of whole entries between the table's address and the end of the file. With 100
    // bytes left and entries of 39, room is 2, so a count of 5 gives two entries and an anomaly.
    // It is negative when the address lies past the end, hence the lower bound of 0 below.
    const room = Math.floor((bytes.length - table.at) / Math.max(table.size, 1));
    if (table.size < least || room < table.count) context.anomaly('table past the end of the file');
    // Entries shorter than the least size are not read at all, as their fields would run into the
    // next entry. Longer ones are fine, since the step is the size that the file gives.
    return Array.from({ length: table.size < least ? 0 : Math.max(0, Math.min(table.count, room)) }, (_, i) => read(table.at + i * table.size));
  };
  const [blockTable, layerTable, styleTable, linetypeTable] = [0, 1, 2, 3].map((i) => tableAt(HEADER.tables + i * 10));
  // In AC1009 two more bytes stand between an entry's name and its values.
  const longer = context.v9 ? 2 : 0;
  // Linetypes must come before layers: a layer names its linetype by number, and the list for that
  // is filled here.
  model.tables.linetypes = entries(linetypeTable, 187 + longer, (at) => linetype(context, at));
  model.tables.layers = entries(layerTable, 37 + longer, (at) => layer(context, at));
  model.tables.styles = entries(styleTable, 194 + longer, (at) => textStyle(context, at));
  const named = (at: number): TableRecord => ({ handle: context.newHandle(), name: nameAt(context, at + 1), flags: bytes[at] & 0x50 });
  if (context.v9) {
    model.tables.appids = entries(tableAt(HEADER.appids), 33, named);
    model.tables.dimstyles = entries(tableAt(HEADER.dimstyles), 33, (at) => ({ ...named(at), vars: {} }));
    context.applications = model.tables.appids.map((entry) => entry.name);
  }

  const space = (name: string): Block => newBlock(context, name, 0);
  const [modelSpace, paperSpace] = [space('*Model_Space'), space('*Paper_Space')];
  const blocks = entries(blockTable, 33, (at) => newBlock(context, nameAt(context, at + 1), bytes[at] & 0x7f));

  const [start, end] = [view.getUint32(HEADER.entities, true), view.getUint32(HEADER.entities + 4, true)];
  // The entity area is given by its end, not its size, and may be empty.
  if (!(start >= HEADER.tables && start <= end && end <= bytes.length)) throw lost();
  const placed = (frame: Frame) => (isPaper(context, frame) ? paperSpace : modelSpace);
  readArea(context, walkEntities(context, start, end).frames, placed, blocks);

  const [blockStart, blockSize] = [view.getUint32(HEADER.blocks, true), view.getUint32(HEADER.blocks + 4, true) & 0xffffff];
  // Without a usable block area the blocks stay in the model, with no entities and a base point of
  // zero.
  if (blockSize && blockStart + blockSize <= bytes.length) {
    let next = 0; // the definitions stand in the order of their table
    let block: Block | undefined;
    // The callback keeps state: each BLOCK record moves on to the next table entry, and what
    // follows belongs to it. So it has to be called once for each record, in file order. Entities
    // before the first BLOCK, or under one that has no table entry, get no home and are dropped.
    readArea(
      context,
      walkEntities(context, blockStart, blockStart + blockSize).frames,
      (frame) => {
        if (TYPES[frame.type] === 'BLOCK') {
          block = blocks[next++];
          if (block) block.base = { ...basePoint(context, frame), z: 0 };
        }
        return block;
      },
      blocks,
    );
  }

  model.blocks = [modelSpace, paperSpace, ...blocks];
  model.tables.blockRecords = model.blocks.map(({ record: handle, name, flags }) => ({
    handle,
    name,
    flags,
    anonymous: (flags & 1) !== 0,
    hasAttribs: (flags & 2) !== 0,
    isXref: (flags & 4) !== 0,
    isOverlaid: (flags & 8) !== 0,
    loaded: true,
  }));
  for (const block of model.blocks) for (const { type } of block.entities) model.report.counts[type] = (model.report.counts[type] ?? 0) + 1;
  for (const [what, n] of anomalies) model.report.notes.push(msg('wjdwg.read.anomaly', { what, n }));
  return model;
}

function newBlock(context: Context, name: string, flags: number): Block {
  const [handle, record] = [context.newHandle(), context.newHandle()];
  return { name, handle, record, base: { x: 0, y: 0, z: 0 }, flags, xrefPath: '', description: '', entities: [] };
}

/**
 * No owner is needed here; the entity is opened only to bring the cursor behind the common fields.
 */
const basePoint = (context: Context, frame: Frame) => openEntity(context, frame, '').cursor.RD2();

/// Whether an entity stands on the sheet: the bit that the extra flag byte begins with.
function isPaper({ bytes }: Context, { at, flags }: Frame): boolean {
  // Type, flags, length, layer and options take 8 bytes. Flag 1 puts one more byte before the
  // extra flags: with flags 65 they stand at byte 9, with 64 at byte 8.
  const extra = at + 8 + (flags & 1 ? 1 : 0);
  return (flags & 64) !== 0 && (bytes[extra] & 1) !== 0;
}

/// Reads an area's records into the blocks they belong to. Vertices and attributes follow the entity that
/// holds them, up to a SEQEND. Erased entities keep their place with a type above 127.
function readArea(context: Context, frames: readonly Frame[], homeOf: (frame: Frame) => Block | undefined, blocks: readonly Block[]): void {
  for (let i = 0; i < frames.length; i++) {
    const frame = frames[i];
    if (frame.type > 127) continue;
    // This comes before the test of the type, because the callback must see the BLOCK records that
    // are skipped below.
    const home = homeOf(frame);
    const type = TYPES[frame.type];
    if (!home || !type || type === 'BLOCK' || type === 'ENDBLK' || type === 'SEQEND' || type === 'VERTEX' || type === 'ATTRIB') continue;
    const opened = openEntity(context, frame, home.record);
    /// The records of a type that follow this one.
    const followers = <T>(kind: string, read: (follower: Frame) => T): T[] => {
      const found: T[] = [];
      // Moves the index of the outer loop, so records taken here are not visited again. Erased
      // ones are passed over without ending the run. The SEQEND stops it and is then skipped by
      // the outer loop.
      while (i + 1 < frames.length && (frames[i + 1].type > 127 || TYPES[frames[i + 1].type] === kind)) {
        i++;
        if (frames[i].type <= 127) found.push(read(frames[i]));
      }
      return found;
    };
    const within = (follower: Frame) => openEntity(context, follower, home.record);
    let entity: Entity | null;
    if (type === 'POLYLINE') entity = polyline(opened, followers<Vertex>('VERTEX', (follower) => vertex(within(follower))));
    else if (type === 'INSERT') {
      // Flag 128 says that attributes follow. Without it, ATTRIB records are left to the outer
      // loop, which drops them.
      const attributes = frame.flags & 128 ? followers('ATTRIB', (follower) => attribute(context, within(follower))) : [];
      entity = insertFields(opened, attributes, blocks);
    } else entity = readEntity(context, frame, opened, blocks);
    if (entity) home.entities.push(entity);
  }
}
