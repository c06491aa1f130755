/// Puts the records of a drawing together: tables, blocks with their entities in order, inserts with their
/// attributes, polylines with their vertices.

import type { Attrib, AttributeFields, Entity, MTextFields, Polyline } from './entities';
import { msg } from './messages';
import type { Block, BlockRecord, DrawingModel, Handle, Tables } from './model';
import type { DrawingObject, FieldObject, XRecord, XRecordValue } from './objects';
import { fieldModel } from './records/fields';
import type { EntityRecord, Records, TableEntry } from './records/read';
import { handleText, type ReadContext, type Rec } from './records/record';
import { revisionFromXdata } from './records/solids';
import { mviewXdata } from './mview';

/**
 * Turns the loose records of a drawing into its finished model. `buildModel` sets the tables,
 * layouts and objects, then gives inserts and polylines the parts they own, then fills the blocks,
 * and counts at the end, when the blocks are complete. Walked chains of handles are marked in
 * `records.walked`, which these steps share, so their order matters and a set of records serves
 * for one build only. Entities are changed in place and put into the model themselves, not as
 * copies.
 */
const TABLES: readonly (readonly [keyof Tables, string])[] = [
  ['layers', 'LAYER'],
  ['linetypes', 'LTYPE'],
  ['styles', 'STYLE'],
  ['dimstyles', 'DIMSTYLE'],
  ['views', 'VIEW'],
  ['ucs', 'UCS'],
  ['vports', 'VPORT'],
  ['appids', 'APPID'],
  ['blockRecords', 'BLOCK_HEADER'],
];

export function buildModel(model: DrawingModel, records: Records, ctx: ReadContext): void {
  try {
    for (const [name, type] of TABLES) model.tables[name] = tableEntries(records, type).map((entry) => entry.record) as never;
    model.layouts = records.layouts.sort((a, b) => a.tabOrder - b.tabOrder);
    model.objects = records.objects;
    finishEntities(records);
    multiLineAttributes(records);
    buildBlocks(model, records);
    fillCellFields(model, ctx);
    countRecords(model);
  } catch (error) {
    // An error skips the steps that are left, but what the earlier ones put into `model` stays,
    // and the note gives the reason.
    model.report.notes.push(msg('wjdwg.read.assembled_part', { reason: error instanceof Error ? error.message : String(error) }));
  }
}

/// What a table's control object lists, as far as it is of the table's own kind; without a control, all there is.
function tableEntries(records: Records, type: string): TableEntry[] {
  // Only a missing control falls back to all records; an empty list stays empty. The set below
  // keeps the order of the list and drops a handle that is named twice.
  const listed = records.controls.get(type) ?? [...records.tables.keys()];
  const entries = new Set<TableEntry>();
  for (const handle of listed) {
    const entry = records.tables.get(handle);
    if (entry?.type === type) entries.add(entry);
  }
  return [...entries];
}

/// Fields that other records or the extended data hold.
function finishEntities(records: Records): void {
  const { entities } = records;
  for (const { entity, owned } of entities.values()) {
    if (!entity) continue;
    if (entity.type === 'INSERT' || entity.type === 'MINSERT') {
      for (const handle of chain(owned, records)) {
        const attribute = entities.get(handle)?.entity;
        // Other kinds in the chain are passed over. The attribute is the same object as in
        // `entities`, so its new owner shows there too.
        if (attribute?.type === 'ATTRIB') entity.attribs.push(Object.assign<Attrib, Partial<Attrib>>(attribute, { owner: entity.handle }));
      }
    } else if (entity.type.startsWith('POLYLINE_')) foldVertices(entity as Polyline, chain(owned, records), entities);
    else if (entity.type === 'VIEWPORT' && !entity.viewDirection) Object.assign(entity, mviewXdata(entity.xdata?.ACAD));
    else if ((entity.type === '3DSOLID' || entity.type === 'REGION' || entity.type === 'BODY') && !entity.revisionGuid) {
      Object.assign(entity, revisionFromXdata(entity.xdata));
    }
  }
}

/// Before R2018 the paragraph of a multi-line attribute is an XRECORD in its extension dictionary.
function multiLineAttributes({ entities, objects }: Records): void {
  const byHandle = new Map<Handle, DrawingObject>();
  for (const object of objects) if (object.type === 'DICTIONARY' || object.type === 'XRECORD') byHandle.set(object.handle, object);
  for (const { entity } of entities.values()) {
    if (entity?.type !== 'ATTRIB' && entity?.type !== 'ATTDEF') continue;
    const dictionary = byHandle.get(entity.extDict ?? '');
    // The way leads from the entity's extension dictionary through its ACAD_MLATT entry to the
    // record. A link that is missing or of another type leaves the attribute as it was.
    const record = dictionary?.type === 'DICTIONARY' ? byHandle.get(dictionary.entries.ACAD_MLATT) : undefined;
    if (record?.type === 'XRECORD') multiLineAttribute(entity, record.data);
  }
}

export function multiLineAttribute(attribute: AttributeFields, data: XRecord['data']): void {
  // The first pair with code 2 holds the tag, and apart from code 70 the fields are read behind
  // it. From (70, 2), (2, "A"), (1, "kind"), (1, "text") come the type 2, the tag "A" and the
  // value "text". Without a code 2 nothing changes.
  const start = data.findIndex(([code]) => code === 2);
  if (start < 0) return;
  const text = data.slice(start + 1);
  const value = <T extends XRecordValue>(code: number, place = 0) => text.filter(([own]) => own === code)[place]?.[1] as T | undefined;
  attribute.attType = Number(data.find(([code]) => code === 70)?.[1] ?? attribute.attType);
  // The old tag must be kept before the next line replaces it; the same holds for the value at the
  // end.
  attribute.storedTag = attribute.tag;
  attribute.tag = String(data[start][1]);
  const paragraph = value<string>(1, 1); // the first text names the kind of data
  const mtext: Partial<MTextFields> = {
    insert: value(10),
    height: value(40),
    width: value(41),
    rectHeight: value(46),
    attach: value(71),
    direction: value(72),
    value: paragraph,
    xAxis: value(11),
    lineSpacingStyle: value(73),
    lineSpacing: value(44),
  };
  // Codes that are absent lose their keys, so that merging `mtext` over other values does not
  // overwrite them with undefined.
  for (const key of Object.keys(mtext) as (keyof MTextFields)[]) if (mtext[key] === undefined) delete mtext[key];
  attribute.mtext = mtext;
  if (paragraph === undefined) return;
  attribute.storedValue = attribute.value;
  attribute.value = paragraph;
}

function foldVertices(polyline: Polyline, handles: readonly number[], entities: Records['entities']): void {
  for (const handle of handles) {
    const part = entities.get(handle)?.part;
    if (!part) continue;
    // The 2D kind gets a copy of the vertex at the height of the polyline; the others take the
    // vertex object itself. Faces are kept for a POLYLINE_PFACE alone.
    if ('vertex' in part) polyline.vertices.push(polyline.type === 'POLYLINE_2D' ? { ...part.vertex, z: polyline.elevation } : part.vertex);
    else if (polyline.type === 'POLYLINE_PFACE') polyline.faces.push(part.face);
  }
}

/// The handles that a record owns. Up to R2000 only the first and the last are known, and each entity names
/// the next, or says that its handle is one higher.
function chain(owned: Rec['owned'], { entities, walked }: Records): number[] {
  if (!owned) return [];
  if ('list' in owned) return owned.list;
  const handles: number[] = [];
  // an entity has one place: chains that run into each other, or into themselves, end there
  for (let handle = owned.first; handle && !walked.has(handle); ) {
    // The marks outlast the call, so walking the same chain a second time gives an empty list.
    // Owners with a full `list` are not marked.
    walked.add(handle);
    handles.push(handle);
    const record = entities.get(handle);
    if (handle === owned.last || !record) break;
    // From 0x40 to 0x42 without any `next`, the result is 0x40, 0x41, 0x42. A handle without a
    // record is still returned but ends the chain, so callers must expect lookups that find
    // nothing.
    handle = record.next ?? handle + 1;
  }
  return handles;
}

function buildBlocks(model: DrawingModel, records: Records): void {
  const placed = new Set<EntityRecord>();
  for (const { record, owned, block: begin, endBlock } of tableEntries(records, 'BLOCK_HEADER')) {
    const { handle, name, flags, base, xrefPath, description } = record as BlockRecord;
    const block: Block = { ...emptyBlock(name, handle), handle: begin ?? '', flags, endHandle: endBlock };
    if (base) block.base = base;
    if (xrefPath) block.xrefPath = xrefPath;
    if (description) block.description = description;
    for (const place of chain(owned, records)) {
      const found = records.entities.get(place);
      if (found) put(found, block, placed);
    }
    model.blocks.push(block);
  }
  // This has to wait for the last block, since only then does `placed` tell which entities are
  // left over.
  adopt(model, records, placed);
}

const emptyBlock = (name: string, record: Handle): Block => ({
  name,
  handle: '',
  record,
  base: { x: 0, y: 0, z: 0 },
  flags: 0,
  xrefPath: '',
  description: '',
  entities: [],
});

function put(record: EntityRecord, block: Block, placed: Set<EntityRecord>): void {
  // The first block that lists an entity keeps it, and its record replaces the owner that the
  // entity named.
  if (!record.entity || placed.has(record)) return;
  placed.add(record);
  record.entity.owner = block.record;
  block.entities.push(record.entity);
}

/// Entities that no block lists any more, because its record or a link in its chain is damaged, go where they
/// say themselves that they belong, if need be into a block made for them.
function adopt(model: DrawingModel, records: Records, placed: Set<EntityRecord>): void {
  const { blocks, header } = model;
  const byRecord = new Map(blocks.map((block) => [block.record, block]));
  const home = (name: string, record: Handle): Block => {
    const known = byRecord.get(record);
    if (known) return known;
    // The name decides only where there is no record handle. With one, a block of the same name
    // but another record is not taken, and a new block is made.
    let block = record ? undefined : blocks.find((own) => own.name.toLowerCase() === name.toLowerCase());
    if (!block) blocks.push((block = emptyBlock(name, record)));
    byRecord.set(record, block);
    return block;
  };
  let found = 0;
  for (const record of records.entities.values()) {
    const { entity, mode } = record;
    // Attributes stay out, as `finishEntities` has given them to the inserts whose chains reach
    // them.
    if (!entity || placed.has(record) || entity.type === 'ATTRIB') continue;
    const own = entity.owner ?? '';
    // The mode goes before the owner: 2 leads to model space, 1 to paper space. Otherwise the
    // owner's handle finds the block, and also names a new one if no name is known for it.
    const target =
      mode === 2
        ? home('*Model_Space', String(header.BLOCK_MODEL_SPACE ?? ''))
        : mode === 1
          ? home('*Paper_Space', String(header.BLOCK_PAPER_SPACE ?? ''))
          : home(records.blockNames.get(own) ?? own, own);
    put(record, target, placed);
    found++;
  }
  if (found) model.report.notes.push(msg('wjdwg.read.adopted', { n: found }));
}

function fillCellFields(model: DrawingModel, ctx: ReadContext): void {
  if (!ctx.cellFields.length) return;
  // Built from `model.objects`, which must be set by now. With no cells waiting for a field, the
  // map is not made at all.
  const fields = new Map<string, FieldObject>();
  for (const object of model.objects) if (object.type === 'FIELD') fields.set(object.handle, object);
  for (const { content, handle } of ctx.cellFields) {
    content.field = fieldModel(handleText(handle), fields);
    // A value that the cell already has goes before the one of its field.
    if (content.value === undefined) content.value = content.field?.valueString;
  }
}

function countRecords({ blocks, objects, report }: DrawingModel): void {
  const count = (counts: Record<string, number>, type: string) => (counts[type] = (counts[type] ?? 0) + 1);
  // Calls itself for attributes, which hang on their insert. An UNKNOWN entity is counted twice:
  // in `counts` under its type, and in `unknown` under its DXF name where it has one.
  const one = (entity: Entity) => {
    count(report.counts, entity.type);
    if (entity.type === 'UNKNOWN' || entity.type === 'ACAD_PROXY_ENTITY') count(report.unknown, entity.dxfName ?? entity.type);
    if ('attribs' in entity) entity.attribs.forEach(one);
  };
  for (const block of blocks) block.entities.forEach(one);
  for (const object of objects) if (object.type === 'UNKNOWN' || object.type === 'ACAD_PROXY_OBJECT') count(report.unknown, object.dxfName ?? object.type);
}
