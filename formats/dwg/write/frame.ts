/// Turns a drawing model into the object records of a file: gives every record its handle, keeps names unique and
/// references right, adds what no drawing can lack, and counts what cannot be written.

import type { Entity, PolylineVertex, UnknownEntity } from '../entities';
import { msg } from '../messages';
import { type Block, type BlockRecord, type DrawingModel, type Handle, type Layout, newModel, type TableRecord, type Tables } from '../model';
import { FIRST_CLASS } from '../records/types';
import type { Dictionary, DictionaryWithDefault, DrawingObject, ImageDef, OtherObject } from '../objects';
import { fromBase64 } from '../bits/text';
import { Classes } from './classes';
import { blockReference, entities, type OwnedRecords, placement } from './entities';
import { Extents } from './extents';
import { Handles } from './handles';
import { definitionName, Names } from './names';
import { note } from './notes';
import { type EntityPlace, ObjectWriter } from './object-writer';
import { layout, objects } from './objects';
import { type ConvertPlan, convertPlan, encodeRaw, usable, writeConverted } from './raw';
import { tableEntity } from './table-objects';
import { storedApart } from './solids';
import * as tables from './tables';
import type { WriteReport } from './write';
import type { Written } from './written';

/**
 * What planning settles about one block, so that its entities, its block record and its layout can
 * point at each other before any of them is written.
 */
interface BlockPlan {
  src: Block;
  name: string;
  space: 0 | 1 | 2; // an ordinary block, the sheet shown last, the model
  record: number; // handles of its block record, BLOCK and ENDBLK
  block: number;
  end: number;
  /**
   * Just the entities that will be written, in drawing order. The owned handles are those of
   * attributes, vertices or faces, and owned.end is the closing record, or 0 where there is none.
   */
  ents: { entity: Entity; handle: number; owned: OwnedRecords }[];
  /**
   * Handles of the entities that insert this block. It fills while the entities of all blocks are
   * encoded, so it is incomplete until that pass is over.
   */
  inserts: number[];
  /**
   * Stays 0 for a block that no layout shows; planObjects sets it otherwise.
   */
  layout: number;
}

/**
 * The constructor takes the control handles in this order and encodeTables writes the control
 * records in it. A table added here needs a line in LISTS as well, since both are keyed by
 * TableName.
 */
const TABLES = ['BLOCK', 'LAYER', 'STYLE', 'LTYPE', 'VIEW', 'UCS', 'VPORT', 'APPID', 'DIMSTYLE'] as const;
type TableName = (typeof TABLES)[number];
const LISTS: Readonly<Record<TableName, keyof Tables>> = {
  BLOCK: 'blockRecords',
  LAYER: 'layers',
  STYLE: 'styles',
  LTYPE: 'linetypes',
  VIEW: 'views',
  UCS: 'ucs',
  VPORT: 'vports',
  APPID: 'appids',
  DIMSTYLE: 'dimstyles',
};

/// An entry of a table, with the name that it is written under.
interface Entry<T> {
  /**
   * The record as the model has it. It is left unchanged, so its own name may differ from the one
   * beside it.
   */
  record: T;
  name: string;
  handle: number;
}

/// Dictionaries that other programs expect, by the setting that names each.
const DICTIONARIES = {
  DICTIONARY_ACAD_GROUP: 'ACAD_GROUP',
  DICTIONARY_ACAD_MLINESTYLE: 'ACAD_MLINESTYLE',
  DICTIONARY_LAYOUTS: 'ACAD_LAYOUT',
  DICTIONARY_PLOTSETTINGS: 'ACAD_PLOTSETTINGS',
  DICTIONARY_PLOTSTYLES: 'ACAD_PLOTSTYLENAME',
  DICTIONARY_MATERIALS: 'ACAD_MATERIAL',
  DICTIONARY_COLORS: 'ACAD_COLOR',
  DICTIONARY_VISUALSTYLE: 'ACAD_VISUALSTYLE',
} as const;

const ROUND_TRIP = 'ACAD_XREC_ROUNDTRIP';
const RECOMPOSE = 'ACDB_RECOMPOSE_DATA';
const OWN_CLASSES = /^(ObjectDBX Classes|ACDB|AcDb|SCENEOE|ISM|WipeOut)/; // applications that come with the drawing program

const isDictionary = (object: DrawingObject | undefined): object is Dictionary | DictionaryWithDefault => object?.type === 'DICTIONARY' || object?.type === 'DICTIONARYWDFLT';

/**
 * Works in two steps. The constructor plans: it picks what will be written, gives it handles and
 * settles names. Then encode writes the records, and each ObjectWriter comes back to this object
 * to turn names and source handles into written handles. Planning must be over first, because a
 * record may refer to one that is written after it.
 */
export class Frame implements Written {
  readonly handles: Handles;
  readonly classes: Classes;
  readonly extents = new Extents();
  readonly report: WriteReport = { notes: [], skipped: 0, renamed: { blocks: {} }, tables: { tables: 0, styles: 0, fieldCells: 0 } };

  /**
   * Keyed by the handle of the entity that the data belongs to; encodeEntity fills it, so it is
   * complete only after encode.
   */
  readonly stored = new Map<number, Uint8Array>(); // kernel data that lies outside its record
  private readonly names = new Names();
  private readonly records: { handle: number; bytes: Uint8Array }[] = [];
  private readonly controls = {} as Record<TableName | 'VP_ENT_HDR', number>;
  private readonly entries = {} as { [Name in TableName]: Entry<TableRecord>[] };
  /**
   * Holds the source name and the written name of an entry, and the first entry to claim a name
   * keeps it. Look up in capitals, or nothing is found.
   */
  private readonly byName = {} as Record<TableName, Map<string, number>>; // handles, by names in capitals
  private readonly blocks: BlockPlan[] = [];
  private readonly byRecord = new Map<Handle, BlockPlan>();
  private readonly layouts: { layout: Layout; handle: number; plan: BlockPlan }[] = [];
  /**
   * Objects to be written, apart from layouts. planDictionaries still adds to this list and swaps
   * objects in it, and puts the root dictionary at its end.
   */
  private readonly kept: { object: DrawingObject; handle: number }[] = [];
  /**
   * The reason's text is the key, so entities left out for the same reason end up in one note with
   * a count.
   */
  private readonly left = new Map<string, number>(); // what was left out, by reason
  private readonly sealed = new Map<string, number>(); // what went into proxies, by class
  private readonly dictionaries = new Map<string, number>(); // of the root, by name
  private root: number; // the dictionary that all others hang from
  private renamedBlocks = 0;

  constructor(
    private readonly model: DrawingModel,
    private readonly ver: number,
  ) {
    this.handles = new Handles(model);
    this.classes = new Classes(ver, model.classes);
    const { handles } = this;
    for (const name of TABLES) {
      // The first record that names an owner tells the handle of the control object. Only when
      // none does is the header setting asked, and only if it holds text.
      const owner = model.tables[LISTS[name]].find((record) => record.owner && record.owner !== '0')?.owner;
      const known = model.header[`${name}_CONTROL`];
      this.controls[name] = handles.take(owner ?? (typeof known === 'string' ? known : undefined));
      this.entries[name] = [];
      this.byName[name] = new Map();
    }
    // Other versions leave this field unset; headerHandle turns that into 0 and encodeTables
    // writes no such record.
    if (ver === 15) this.controls.VP_ENT_HDR = handles.take(model.header.VP_ENT_HDR_CONTROL as Handle | undefined);
    // Several dictionaries may come without an owner. The root is one that the header names, or
    // else one that has an ACAD_GROUP entry; the first match is taken.
    const root = model.objects.find((object) => object.type === 'DICTIONARY' && (!object.owner || object.owner === '0') && (object.handle === model.header.DICTIONARY_NAMED_OBJECTS || 'ACAD_GROUP' in object.entries));
    this.root = handles.take(root?.handle);
    // The order counts. planObjects keeps an object if its owner already has a handle, so tables,
    // blocks and entities must have taken theirs before it runs.
    this.planTables();
    this.planBlocks();
    this.planObjects(root?.type === 'DICTIONARY' ? root : undefined);
  }

  // ---- what records ask

  of(handle: Handle | undefined): number {
    return this.handles.of(handle);
  }
  private named(table: TableName, name: string | undefined): number {
    // If no entry has this name, the text is tried as a handle. Callers take 0 as "not found" and
    // put their own default in its place.
    return this.byName[table].get((name ?? '').toUpperCase()) ?? this.of(name);
  }
  layer(name: string | undefined): number {
    // An unknown name falls back to layer "0", as does a missing one. The lookup cannot fail,
    // because planTables adds that layer when the model lacks it.
    return this.byName.LAYER.get((name ?? '0').toUpperCase()) ?? this.byName.LAYER.get('0')!;
  }
  linetype(name: string | undefined): { flag: number; handle: number } {
    const key = (name ?? 'BYLAYER').toUpperCase();
    const handle = this.byName.LTYPE.get(key) ?? this.of(name);
    // Only flag 3 means that the handle is needed to tell the linetype. A known "Dashed" gives 3
    // with its handle, "ByBlock" gives 1, "Continuous" gives 2. A name that leads to no handle
    // gives 0, the same as BYLAYER, so the entity then follows its layer.
    const flag = key === 'BYLAYER' || !handle ? 0 : key === 'BYBLOCK' ? 1 : key === 'CONTINUOUS' ? 2 : 3;
    return { flag, handle };
  }
  style(name: string | undefined): number {
    return this.named('STYLE', name) || this.byName.STYLE.get('STANDARD')!;
  }
  dimstyle(name: string | undefined): number {
    return this.named('DIMSTYLE', name) || this.byName.DIMSTYLE.get('STANDARD')!;
  }
  block(record: Handle | undefined, name?: string): number {
    // The record's handle goes before the name, since several anonymous blocks can share one bare
    // name and the name alone finds only the first. The result is 0 if neither leads to a block.
    return (record && this.byRecord.get(record)?.record) || this.byName.BLOCK.get((name ?? '').toUpperCase()) || 0;
  }
  addApp(name: string): number {
    // Can add an entry while records are already being encoded. That is why encodeTables writes
    // the APPID entries after the other tables' entries, and the control that lists them later
    // still.
    return this.byName.APPID.get(name.toUpperCase()) ?? this.addEntry('APPID', { handle: '', name, flags: 0 }, 'APP').handle;
  }

  /// The object that a setting of the header names, by its handle or, in models from DXF, by its name.
  headerHandle(name: string): number {
    // Control objects are answered from the handles taken in the constructor, whatever the model's
    // header says, since those are the handles they are written under.
    const table = /^(.+)_CONTROL$/.exec(name)?.[1];
    if (table) return this.controls[table as TableName] ?? 0;
    if (name in DICTIONARIES) return this.dictionaries.get(DICTIONARIES[name as keyof typeof DICTIONARIES]) ?? 0;
    const value = this.model.header[name];
    const text = typeof value === 'string' ? value : '';
    // Text counts as a handle only if a record of this very table has it. Otherwise a layer named
    // "10" could be taken for some unrelated object with handle 10. Next the text is tried as a
    // name, and last the entry that stands in for a missing one.
    const inTable = (own: TableName, missing: string) => {
      const byHandle = this.model.tables[LISTS[own]].some(({ handle }) => handle === text) ? this.of(text) : 0;
      return byHandle || this.byName[own].get(text.toUpperCase()) || this.byName[own].get(missing) || 0;
    };
    switch (name) {
      case 'DICTIONARY_NAMED_OBJECTS':
        return this.root;
      case 'BLOCK_MODEL_SPACE':
        // Found in any model, because planBlocks adds the two spaces when they are missing and
        // addBlock gives each space to exactly one block.
        return this.blocks.find(({ space }) => space === 2)!.record;
      case 'BLOCK_PAPER_SPACE':
        return this.blocks.find(({ space }) => space === 1)!.record;
      case 'LTYPE_BYLAYER':
      case 'LTYPE_BYBLOCK':
      case 'LTYPE_CONTINUOUS':
        // The rest of the setting's name is the key itself: LTYPE_BYBLOCK looks up BYBLOCK.
        // planTables makes sure that these three exist.
        return this.byName.LTYPE.get(name.slice('LTYPE_'.length))!;
      case 'CLAYER':
        return inTable('LAYER', '0');
      case 'CELTYPE':
        return inTable('LTYPE', 'BYLAYER');
      case 'TEXTSTYLE':
      case 'DIMTXSTY':
        return inTable('STYLE', 'STANDARD');
      case 'DIMSTYLE':
        return inTable('DIMSTYLE', 'STANDARD');
      case 'CMLSTYLE':
        return this.of(text) || this.multilineStandard;
      default:
        return this.of(text);
    }
  }
  /**
   * Handle of the multiline style that stands in when CMLSTYLE leads nowhere. It is 0 until
   * planDictionaries finds or makes one.
   */
  private multilineStandard = 0;

  // ---- tables

  private addEntry<T extends TableRecord>(table: TableName, record: T, fallback: string, name?: string): Entry<T> {
    // A name given by the caller is used untouched, even an empty one. Any spelling of "standard"
    // becomes "Standard", and all other names go through Names, which may change them.
    const written = name ?? (record.name.toUpperCase() === 'STANDARD' ? 'Standard' : this.names.clean(table, record.name, fallback));
    // These names did not pass through clean, so Names has to be told of them, or it could hand
    // the same one to a later entry.
    if (name !== undefined || written === 'Standard') this.names.reserve(table, written);
    const entry = { record, name: written, handle: this.handles.take(record.handle) };
    this.entries[table].push(entry);
    const known = this.byName[table];
    // Entities refer to an entry by the name in the source, so that name must lead to it even
    // after a rename. A key that is taken stays with the earlier entry.
    for (const key of [record.name.toUpperCase(), written.toUpperCase()]) if (!known.has(key)) known.set(key, entry.handle);
    return entry;
  }

  /// Entries whose names differ only in their case become one; what no drawing can lack is added.
  private planTables(): void {
    const { model } = this;
    const unified: readonly (readonly [TableName, string, readonly string[]])[] = [
      ['LTYPE', 'Linetype', ['ByBlock', 'ByLayer', 'Continuous']],
      ['LAYER', 'Layer', ['0']],
      ['STYLE', 'Style', ['Standard']],
      ['APPID', 'APP', ['ACAD']],
      ['DIMSTYLE', 'Dimstyle', ['Standard']],
    ];
    for (const [table, fallback, needed] of unified) {
      for (const record of model.tables[LISTS[table]]) {
        // With layers "Walls" and "WALLS" the second finds the first under WALLS. It gets no entry
        // of its own; its source handle is mapped to the first one's, so references by handle end
        // there too.
        const known = record.name ? this.byName[table].get(record.name.toUpperCase()) : undefined;
        const shapes = table === 'STYLE' && !record.name; // a shape file's style has no name
        if (known !== undefined) this.handles.mapSrc(record.handle, known);
        else if (shapes) this.addEntry(table, record, fallback, '');
        else this.addEntry(table, record, fallback);
      }
      // An entry that the model has in another spelling counts as present. EMPTY gives an added
      // entry the fields its writer reads; for STYLE and APPID it has none, and spreading
      // undefined adds nothing.
      for (const name of needed) if (!this.byName[table].has(name.toUpperCase())) this.addEntry(table, { ...EMPTY[table], handle: '', name, flags: 0 } as TableRecord, fallback, name);
    }
    // These are not unified, and their names are passed on as they are: a split screen is several
    // VPORT entries that all have the name "*Active", and each must stay.
    for (const table of ['VIEW', 'UCS', 'VPORT'] as const) for (const record of model.tables[LISTS[table]]) this.addEntry(table, record, table, record.name);
    if (!this.entries.VPORT.length) this.addEntry('VPORT', { handle: '', name: '*Active', flags: 0 }, 'VPORT', '*Active');
  }

  // ---- blocks and entities

  private planBlocks(): void {
    const { model } = this;
    const spaces = newModel().blocks;
    const has = (name: string) => model.blocks.some((block) => block.name.toLowerCase() === name);
    const empty = (name: string): Block => ({ name, handle: '', record: '', base: { x: 0, y: 0, z: 0 }, flags: 0, xrefPath: '', description: '', entities: [] });
    if (!has('*model_space')) spaces.push(empty('*Model_Space'));
    if (!has('*paper_space')) spaces.push(empty('*Paper_Space'));
    // The model's own blocks go first; the list behind them holds spaces the model lacks. All
    // blocks are added before the entities of the first one are planned.
    for (const src of [...model.blocks, ...spaces]) this.addBlock(src);
    for (const plan of this.blocks) this.planEntities(plan);
  }

  private addBlock(src: Block): void {
    const lower = src.name.toLowerCase();
    const free = (space: 1 | 2) => !this.blocks.some((plan) => plan.space === space);
    // files call several sheets "*Paper_Space"; a setting says which was shown last
    const last = this.model.header.BLOCK_PAPER_SPACE;
    // The setting counts only if it points at a block that is really called "*Paper_Space". If it
    // were followed blindly, a setting that leads elsewhere would leave no block as the sheet.
    const named = !!last && this.model.blocks.some(({ record, name }) => record === last && name.toLowerCase() === '*paper_space');
    const sheet = lower === '*paper_space' && (!named || src.record === last);
    // Take two sheets A and B, both called "*Paper_Space". If the setting names B, A gets 0 and B
    // gets 1. Without a setting, the first one, A, gets 1 and B gets 0. A second "*Model_Space"
    // likewise becomes an ordinary block, so each space occurs once.
    const space = lower === '*model_space' && free(2) ? 2 : sheet && free(1) ? 1 : 0;
    const { handles } = this;
    const plan: BlockPlan = {
      src,
      name: this.blockName(src.name),
      space,
      record: handles.take(src.record),
      block: handles.take(src.handle),
      end: handles.take(src.endHandle),
      ents: [],
      inserts: [],
      layout: 0,
    };
    this.blocks.push(plan);
    if (src.record) this.byRecord.set(src.record, plan);
    // When blocks share a name, the first one answers to it; the others are reached through
    // byRecord.
    for (const key of [src.name.toUpperCase(), plan.name.toUpperCase()]) if (!this.byName.BLOCK.has(key)) this.byName.BLOCK.set(key, plan.record);
  }

  /// Files have many anonymous blocks of one bare name ("*U"); a numbered one must be the only one.
  private blockName(name: string): string {
    // Spaces and bare anonymous names pass unchanged and may repeat. A name such as "*U12" goes
    // on: it is cleaned without its star, as "U12", and gets the star back afterwards.
    if (/^\*(model|paper)_space/i.test(name) || /^\*[a-z]?$/i.test(name)) return name;
    const anonymous = name.startsWith('*');
    const written = anonymous ? `*${this.names.clean('anonymous', name.slice(1), 'U')}` : this.names.clean('BLOCK', name, 'Block');
    if (written !== name) {
      // Renamed anonymous blocks are listed in the report too, but only renamed blocks with
      // ordinary names count towards the note that tell writes.
      this.report.renamed.blocks[name] = written;
      if (!anonymous) this.renamedBlocks++;
    }
    return written;
  }

  private planEntities(plan: BlockPlan): void {
    for (const given of plan.src.entities) {
      // without its content a table would come out empty: its picture is written instead
      const entity: Entity = given.type === 'ACAD_TABLE' && !given.table ? { ...given, type: 'INSERT', attribs: [] } : given;
      // This is settled before a handle is taken, so an entity that is left out has none and is
      // missing from the chain of neighbours as well.
      const reason = this.unwritable(entity);
      if (reason) {
        this.skip(reason);
        continue;
      }
      const handle = this.handles.take(entity.handle);
      const owned: OwnedRecords = { handles: [], end: 0 };
      if ('attribs' in entity) owned.handles = entity.attribs.map((attrib) => this.handles.take(attrib.handle));
      if (entity.type.startsWith('POLYLINE_') && 'vertices' in entity) {
        // Vertices come first and faces after them, and encodeOwned relies on it. With 8 vertices
        // and 6 faces, places 0 to 7 are vertices and 8 to 13 are faces.
        owned.handles = (entity.vertices as PolylineVertex[]).map((vertex) => this.handles.take(vertex.handle));
        if ('faces' in entity) for (const _ of entity.faces) owned.handles.push(this.handles.next());
      }
      // A polyline gets a closing record even if it has no vertices; an insert gets one only if it
      // has attributes. encodeEntities goes by this handle alone when it decides whether to write
      // owned records.
      if (owned.handles.length || entity.type.startsWith('POLYLINE_')) owned.end = this.handles.next();
      plan.ents.push({ entity, handle, owned });
      // Only the model space counts for the extents; sheets and ordinary blocks have coordinates
      // of their own.
      if (plan.space === 2) this.extents.extAdd(entity);
    }
  }

  /**
   * Gives null if the entity can be written, and otherwise the reason, which is also what the
   * report groups by.
   */
  private unwritable(entity: Entity): string | null {
    const name = entity.type === 'UNKNOWN' ? (entity.dxfName ?? entity.type) : entity.type;
    if (entity.type === 'LWPOLYLINE' && !entity.vertices.length) return `${name} without points`;
    if (entity.type === 'UNKNOWN' || entity.type === 'ACAD_PROXY_ENTITY') {
      return this.asItIs(entity) || this.planFor(entity) ? null : note('wjdwg.write.own_version', { what: name });
    }
    // ACAD_TABLE is let through by name because encodeEntity puts it together itself. Other types
    // need a writer in entities.
    return entity.type === 'ACAD_TABLE' || entities[entity.type] ? null : name;
  }

  /// Whether a record can be written as it was read. One whose class is lost would be taken for another's.
  private asItIs({ type, raw, typeNum, dxfName }: UnknownEntity | OtherObject): boolean {
    // The bytes must fit this version, and an unknown type must also be identifiable: either by a
    // type number below FIRST_CLASS, which needs no class, or by a class that is known here.
    return usable(raw, this.ver, dxfName) && (type !== 'UNKNOWN' || typeNum < FIRST_CLASS || this.classes.knows(dxfName));
  }

  private planFor({ type, raw, typeNum }: UnknownEntity | OtherObject): ConvertPlan | null {
    const { classes, maintenance } = this.model;
    // The lookup falls back to the record's own type number when it is called without one, so it
    // then finds the record's own class.
    return convertPlan(raw, type !== 'UNKNOWN', (number = typeNum) => classes.find(({ num }) => num === number), maintenance, this.ver);
  }

  private skip(reason: string): void {
    this.report.skipped++;
    this.left.set(reason, (this.left.get(reason) ?? 0) + 1);
  }

  // ---- objects

  private planObjects(root: Dictionary | undefined): void {
    const { model, handles } = this;
    const stale = this.staleRoundTrips(root);
    let open = model.objects.filter((object) => object !== root && !stale.has(object) && this.holds(object));
    // an object is written with the one that owns it
    for (let before = -1; before !== open.length; ) {
      // Each pass may take away the owner of something else, so it repeats until a pass removes
      // nothing. If A cannot be written, B is owned by A and C by B, the first pass drops B and
      // the second drops C.
      before = open.length;
      const owners = new Set<Handle>(open.map(({ handle }) => handle));
      // Tables, blocks and entities count as owners because they have handles by now. Layouts do
      // not have theirs yet, so they are looked up in the model.
      open = open.filter(({ owner }) => !owner || owner === '0' || owners.has(owner) || owner === root?.handle || handles.of(owner) > 0 || model.layouts.some((each) => each.handle === owner));
    }
    // Handles are taken only once the list has settled. Earlier, the owner test above would see an
    // object that is about to be dropped as one that will be written.
    for (const object of open) this.kept.push({ object, handle: handles.take(object.handle) });
    const written = new Set(open);
    const left = model.objects.filter((object) => object !== root && !written.has(object));
    // Splits what was left out into two notes. Of 10 objects left, 3 that could be written but
    // have no owner are "loose", and the other 7 go into the settings note. All 10 count as
    // skipped.
    const loose = left.filter((object) => !stale.has(object) && this.holds(object)).length; // what owns them is not in the file
    this.report.skipped += left.length;
    if (left.length > loose) this.report.notes.push(note('wjdwg.write.settings', { n: left.length - loose }));
    if (loose) this.report.notes.push(note('wjdwg.write.loose', { n: loose }));

    for (const each of model.layouts) {
      const plan = this.byRecord.get(each.blockRecord);
      // The handle is set on the plan in the same step, so a second layout for the same block
      // finds it set and is passed over.
      if (plan && !plan.layout) this.layouts.push({ layout: each, plan, handle: (plan.layout = handles.take(each.handle)) });
    }
    // New sheets are numbered on from the highest tab in the model.
    let order = model.layouts.reduce((highest, { tabOrder }) => Math.max(highest, tabOrder), 0);
    for (const plan of this.blocks) {
      if (plan.layout || !/^\*(model|paper)_space/i.test(plan.src.name)) continue;
      plan.layout = handles.next();
      // The name raises the counter before tabOrder reads it, so these two fields must stay in
      // this order. If the highest tab is 2, the next sheet becomes "Layout3" with tab 3. The
      // model keeps tab 0 and uses up no number.
      const added: Layout = { handle: '', name: plan.space === 2 ? 'Model' : `Layout${++order}`, tabOrder: plan.space === 2 ? 0 : order, plot: {}, blockRecord: plan.src.record };
      this.layouts.push({ layout: added, plan, handle: plan.layout });
    }
    // Comes last, since it needs the layouts and the settled list of objects to enter them in
    // their dictionaries.
    this.planDictionaries(root);
  }

  private holds(object: DrawingObject): boolean {
    if (object.type === 'UNKNOWN' || object.type === 'ACAD_PROXY_OBJECT') return this.asItIs(object) || this.sealable(object);
    // Below version 21 these three are refused even though they may have a writer in objects.
    if (this.ver < 21 && ['TABLECONTENT', 'TABLEGEOMETRY', 'CELLSTYLEMAP'].includes(object.type)) return false;
    return !!objects[object.type];
  }

  /// Objects of add-ons travel as their entities do. The drawing program's own have another form in each version,
  /// and are made anew there.
  private sealable(object: OtherObject): boolean {
    const plan = this.planFor(object);
    // What is a proxy already can go on as one, whichever application it comes from. An unknown
    // object of one of the drawing program's own classes passes only if it can be converted to a
    // native record.
    return !!plan && (object.type !== 'UNKNOWN' || plan.mode === 'native' || !OWN_CLASSES.test(plan.cls.app));
  }

  /// What older versions keep beside a multileader for newer ones is out of date as soon as a newer one writes; what
  /// they keep to put other things together again, as soon as those are gone.
  private staleRoundTrips(root: Dictionary | undefined): Set<DrawingObject> {
    const stale = new Set<DrawingObject>();
    const recompose = this.model.objects.find((object) => object.type === 'XRECORD' && object.handle === root?.entries[RECOMPOSE]);
    if (recompose?.type === 'XRECORD') {
      const wanted = new Set(recompose.data.flatMap(([code, value]) => (code === 330 ? [String(value)] : [])));
      // The record stays if at least one handle it names is still of use: either it has been given
      // a number already, or it belongs to an object that can be written. Objects need the second
      // test because they take their handles later. A record that names no handles counts as
      // stale.
      if (![...wanted].some((handle) => this.of(handle)) && !this.model.objects.some((object) => wanted.has(object.handle) && this.holds(object))) stale.add(recompose);
    }
    if (this.ver < 24) return stale;
    const leaders = new Set<Handle>();
    for (const { entities: own } of this.model.blocks) for (const { type, handle } of own) if (type === 'MULTILEADER') leaders.add(handle);
    const records = new Set<Handle>();
    for (const object of this.model.objects) {
      // Only dictionaries that hang from a multileader are looked at; others may use the same key
      // and are left alone.
      if (object.type !== 'DICTIONARY' || !leaders.has(object.owner ?? '')) continue;
      const own = Object.entries(object.entries);
      // The dictionary goes only if it holds nothing but this entry. With other entries in it the
      // dictionary stays, and just the record behind the entry is dropped.
      if (own.length && own.every(([name]) => name === ROUND_TRIP)) stale.add(object);
      if (object.entries[ROUND_TRIP]) records.add(object.entries[ROUND_TRIP]);
    }
    // Needs a pass of its own, because a record may stand in the list before the dictionary that
    // names it.
    for (const object of this.model.objects) if (object.type === 'XRECORD' && records.has(object.handle)) stale.add(object);
    return stale;
  }

  /// The root dictionary with those that no drawing can lack.
  private planDictionaries(root: Dictionary | undefined): void {
    const { handles } = this;
    const entriesOf = new Map(this.kept.map(({ object, handle }) => [handle, object]));
    // A copy, so that new entries do not change the model. The finished set goes into the root
    // dictionary at the end of this method.
    const rootEntries: Record<string, Handle> = { ...root?.entries };
    const text = (handle: number) => handle.toString(16).toUpperCase();
    const add = (object: DrawingObject): number => {
      const handle = handles.next();
      // Entries and owners are kept as text and resolved through Handles. A made object therefore
      // has to be known there under its own number: handle 47 is entered as "2F" and leads back to
      // 47.
      handles.mapSrc(text(handle), handle);
      this.kept.push({ object: { ...object, handle: text(handle) }, handle });
      return handle;
    };
    const owner = text(this.root);
    handles.mapSrc(owner, this.root);
    for (const name of Object.values(DICTIONARIES)) {
      const known = handles.of(rootEntries[name]);
      // An entry alone is not enough: it must lead to a dictionary that will be written. Otherwise
      // a new one is made and takes over the entry.
      if (known && isDictionary(entriesOf.get(known))) {
        this.dictionaries.set(name, known);
        continue;
      }
      // This one is used if the model has it but never made; without it headerHandle gives 0 for
      // the setting.
      if (name === 'ACAD_VISUALSTYLE') continue;
      const dictionary = { handle: '', owner, reactors: [owner], entries: {}, cloning: 1, hardOwner: 0 };
      const made = add(name === 'ACAD_PLOTSTYLENAME' ? { type: 'DICTIONARYWDFLT', ...dictionary } : { type: 'DICTIONARY', ...dictionary });
      this.dictionaries.set(name, made);
      rootEntries[name] = text(made);
    }
    const dictionary = (name: string): Dictionary | DictionaryWithDefault | undefined => {
      const object = entriesOf.get(this.dictionaries.get(name)!) ?? this.kept.find(({ handle }) => handle === this.dictionaries.get(name))?.object;
      return isDictionary(object) ? object : undefined;
    };
    const put = (name: string, key: string, handle: number) => {
      const own = dictionary(name);
      // An object that is listed already, under whatever key, is not entered a second time.
      if (!own || Object.values(own.entries).some((each) => handles.of(each) === handle)) return;
      handles.mapSrc(text(handle), handle);
      this.replace(own, { ...own, entries: { ...own.entries, [key]: text(handle) } });
    };
    for (const { layout: each, handle } of this.layouts) put('ACAD_LAYOUT', each.name, handle);
    // files name their pictures through a dictionary; definitions that come without one get it
    const listed = new Set([rootEntries, ...this.kept.map(({ object }) => ('entries' in object ? object.entries : {}))].flatMap((entries) => Object.values(entries).map((handle) => handles.of(handle))));
    for (const [type, name] of [['IMAGEDEF', 'ACAD_IMAGE_DICT'], ['PDFDEFINITION', 'ACAD_PDFDEFINITIONS']] as const) {
      // Loose means that no entry of the root or of any other kept dictionary leads to the
      // definition. If there are none, no dictionary is made for the type.
      const loose = this.kept.filter((each) => each.object.type === type && !listed.has(each.handle));
      if (!loose.length) continue;
      const known = handles.of(rootEntries[name]);
      const own = (isDictionary(entriesOf.get(known)) && known) || add({ type: 'DICTIONARY', handle: '', owner, reactors: [owner], entries: {}, cloning: 1, hardOwner: 0 });
      this.dictionaries.set(name, own);
      rootEntries[name] = text(own);
      for (const each of loose) {
        const { object } = each;
        const taken = new Set(Object.keys(dictionary(name)?.entries ?? {}).map((key) => key.toUpperCase()));
        const isTaken = (key: string) => taken.has(key.toUpperCase());
        const key = object.type === 'PDFDEFINITION' ? definitionName(object.file, 'pdf', object.page ?? '1', isTaken) : definitionName((object as ImageDef).fileName, 'image', undefined, isTaken);
        put(name, key, each.handle);
        // The definition now belongs to the dictionary that lists it, so its owner is changed to
        // match, and the dictionary is put first among its reactors.
        each.object = { ...object, owner: text(own), reactors: [text(own), ...(object.reactors ?? [])] };
      }
    }
    for (const { object, handle } of this.kept) {
      if (object.type !== 'PLOTSETTINGS' || listed.has(handle) || !object.plot.pageSetupName) continue;
      put('ACAD_PLOTSETTINGS', object.plot.pageSetupName, handle);
    }
    // The first style in the list serves, whatever it is called. One named Standard is made only
    // if the model brings none.
    const multiline = this.kept.find(({ object }) => object.type === 'MLINESTYLE');
    this.multilineStandard = multiline?.handle ?? add({ type: 'MLINESTYLE', handle: '', owner: text(this.dictionaries.get('ACAD_MLINESTYLE')!), name: 'Standard', description: '', flags: 0, fillColor: {}, startAngle: 0, endAngle: 0, elements: [] });
    put('ACAD_MLINESTYLE', 'Standard', this.multilineStandard);
    const plotstyles = dictionary('ACAD_PLOTSTYLENAME');
    if (plotstyles && !Object.keys(plotstyles.entries).length) {
      // Its raw data can be empty because encodeRawObject ends after the common part for this
      // class and never reads it. The type number is used only if the class gives none.
      const normal = add({ type: 'UNKNOWN', handle: '', owner: text(this.dictionaries.get('ACAD_PLOTSTYLENAME')!), typeNum: 80, dxfName: 'ACDBPLACEHOLDER', raw: { ver: this.ver, n: 0, data: '', h: [] } });
      this.replace(plotstyles, { ...plotstyles, entries: { Normal: text(normal) }, defaultEntry: text(normal) } as DictionaryWithDefault);
    }
    this.plotstyle = handles.of((dictionary('ACAD_PLOTSTYLENAME') as DictionaryWithDefault | undefined)?.defaultEntry);
    // Goes in last because its entries are complete only now. Handle, owner and entries come after
    // the spread of the source root, so that they win over what it had; a model without a root
    // gets one from the defaults.
    this.kept.push({ object: { type: 'DICTIONARY', cloning: 1, hardOwner: 0, ...root, handle: owner, owner: undefined, entries: rootEntries }, handle: this.root });
  }
  private plotstyle = 0; // of layers that name none

  private replace(object: DrawingObject, by: DrawingObject): void {
    const kept = this.kept.find((each) => each.object === object);
    if (kept) kept.object = by;
  }

  // ---- records

  encode(): { handles: number[]; objects: Uint8Array[] } {
    // Entities come first because they fill the lists of inserts that the block records hold.
    // Tables come last because extended data in any earlier record can add applications. Run this
    // once for each Frame: records, inserts and counts in the report are added to and never
    // cleared.
    for (const plan of this.blocks) this.encodeEntities(plan);
    for (const plan of this.blocks) this.encodeBlock(plan);
    for (const { object, handle } of this.kept) this.encodeObject(object, handle);
    for (const { layout: each, handle, plan } of this.layouts) {
      const viewports = plan.ents.filter(({ entity }) => entity.type === 'VIEWPORT').map((view) => view.handle);
      const owner = this.dictionaries.get('ACAD_LAYOUT')!;
      this.object('LAYOUT', handle, { ...each, owner: undefined }, owner, (w) => layout(w, each, plan.record, viewports));
    }
    this.encodeTables();
    this.tell();
    // Records were made in the order of their kinds. After sorting, the two lists returned run
    // side by side: the number at one place belongs to the bytes at the same place.
    this.records.sort((a, b) => a.handle - b.handle);
    return { handles: this.records.map(({ handle }) => handle), objects: this.records.map(({ bytes }) => bytes) };
  }

  /**
   * Fixed types come as numbers and are used directly; a name is turned into its number by
   * Classes.
   */
  private writer(type: number | string, handle: number, xdata: TableRecord['xdata']): ObjectWriter {
    const w = new ObjectWriter(this.ver, this);
    w.begin(typeof type === 'number' ? type : this.classes.classNum(type), handle, xdata);
    return w;
  }
  private keep(handle: number, w: ObjectWriter): void {
    this.records.push({ handle, bytes: w.finish() });
  }

  private object(type: number | string, handle: number, common: Partial<TableRecord>, owner: number, own: (w: ObjectWriter) => void): void {
    const w = this.writer(type, handle, common.xdata);
    w.objectCommon({ handle: '', ...common }, owner);
    own(w);
    this.keep(handle, w);
  }

  private encodeEntities({ ents, space, record }: BlockPlan): void {
    ents.forEach(({ entity, handle, owned }, i) => {
      // The neighbours within the block, with 0 at either end: of A, B and C, A gets 0 and B, and
      // C gets B and 0. Entities left out are not in the list, so the chain has no gaps.
      const links = [ents[i - 1]?.handle ?? 0, ents[i + 1]?.handle ?? 0] as const;
      const place: EntityPlace = { mode: space, owner: record, links };
      if (entity.type === 'INSERT' || entity.type === 'MINSERT' || entity.type === 'ACAD_TABLE') {
        const target = this.block(entity.blockRecord, entity.block);
        // A block that cannot be found gives 0, which is no plan's record, and the insert is then
        // counted nowhere.
        this.blocks.find((plan) => plan.record === target)?.inserts.push(handle);
      }
      this.encodeEntity(entity, handle, owned, place);
      if (owned.end) this.encodeOwned(entity, handle, owned);
    });
  }

  private encodeEntity(entity: Entity, handle: number, owned: OwnedRecords, place: EntityPlace): void {
    if (entity.type === 'UNKNOWN' || entity.type === 'ACAD_PROXY_ENTITY') return this.encodeRawEntity(entity, handle, place);
    const w = this.writer(entity.type, handle, entity.xdata);
    const apart = 'acis' in entity && storedApart(entity, this.ver);
    // The data is kept under the entity's handle, and the common part is told that it lies apart;
    // the two must agree, or a reader would look in the wrong place.
    if (apart) this.stored.set(handle, fromBase64(entity.acis!.data));
    w.entityCommon(entity, { ...place, stored: apart });
    if (entity.type === 'ACAD_TABLE') {
      placement(w, entity, owned);
      blockReference(w, entity, owned);
      tableEntity(w, entity);
      this.countTable(entity);
    } else (entities[entity.type] as (w: ObjectWriter, entity: Entity, owned: OwnedRecords) => void)(w, entity, owned);
    this.keep(handle, w);
  }

  private countTable({ table }: Extract<Entity, { type: 'ACAD_TABLE' }>): void {
    this.report.tables.tables++;
    let lost = 0;
    for (const cell of table?.cells.flat() ?? []) {
      if (!cell.field) continue;
      // A field counts as kept only if its object received a handle in planning. The others are
      // reported as lost, in one note for each table.
      if (this.of(cell.field.handle)) this.report.tables.fieldCells++;
      else lost++;
    }
    if (lost) this.report.notes.push(msg('wjdwg.write.table_fields', { n: lost }));
  }

  private encodeRawEntity(entity: UnknownEntity, handle: number, place: EntityPlace): void {
    const { raw, dxfName = '' } = entity;
    const proxy = entity.type === 'ACAD_PROXY_ENTITY';
    const own = this.asItIs(entity);
    const plan = own ? null : this.planFor(entity)!;
    // Without a plan the record is written as it was read, so a proxy stays a proxy. With a plan,
    // the plan decides between a native record and a proxy.
    const native = plan ? plan.mode === 'native' : !proxy;
    const type = native ? this.classes.classNum(plan?.cls.dxf ?? dxfName) || entity.typeNum : 498;
    const w = this.writer(type, handle, entity.xdata);
    w.entityCommon(entity, place, raw);
    if (!plan) {
      encodeRaw(w, raw!, proxy ? (source) => this.classes.renumbered(source) : undefined);
      // A record copied as it is gets closed by frameObject and is stored here directly; keep
      // would call finish on it.
      this.records.push({ handle, bytes: w.frameObject(w.bit) });
      return;
    }
    writeConverted(w, raw!, plan, this.classes.renumbered(plan.cls.num));
    if (!native) this.sealed.set(plan.cls.dxf, (this.sealed.get(plan.cls.dxf) ?? 0) + 1);
    this.keep(handle, w);
  }

  /// Attributes or vertices, and the record that closes them.
  private encodeOwned(entity: Entity, owner: number, { handles: own, end }: OwnedRecords): void {
    // Owned records are chained among themselves, as entities are in a block, but their owner is
    // the entity and not the block record.
    const place = (i: number): EntityPlace => ({ mode: 0, owner, links: [own[i - 1] ?? 0, own[i + 1] ?? 0] });
    const common = { layer: entity.layer, color: entity.color, linetype: entity.linetype, lineweight: entity.lineweight };
    if ('attribs' in entity) entity.attribs.forEach((attrib, i) => this.encodeEntity(attrib, own[i], { handles: [], end: 0 }, place(i)));
    else if ('vertices' in entity && entity.type.startsWith('POLYLINE_')) {
      const vertices = entity.vertices as PolylineVertex[];
      const type = { POLYLINE_2D: 10, POLYLINE_3D: 11, POLYLINE_MESH: 12, POLYLINE_PFACE: 13 }[entity.type as 'POLYLINE_2D']!;
      own.forEach((handle, i) => {
        const vertex = vertices[i];
        // Places beyond the last vertex are faces and get type 14, whatever the polyline's own
        // type is.
        const w = this.writer(vertex ? type : 14, handle, undefined);
        w.entityCommon(common, place(i));
        if (!vertex && 'faces' in entity) for (const index of entity.faces[i - vertices.length]) w.BS(index);
        else if (vertex) {
          w.RC(vertex.flags);
          w.BD3(vertex);
          if (type === 10) {
            const [start, width] = [vertex.startWidth ?? 0, vertex.endWidth ?? 0];
            // Equal widths other than 0 are stored once, as a negative number. Widths 0.5 and 0.5
            // give just -0.5; 0.5 and 0.2 give both numbers; 0 and 0 give two zeros, since the
            // sign could not mark a zero.
            w.BD(start && start === width ? -start : start);
            if (!(start && start === width)) w.BD(width);
            w.BD(vertex.bulge ?? 0);
            if (w.r2010) w.BL(0);
            w.BD(vertex.tangent ?? 0);
          }
        }
        this.keep(handle, w);
      });
    }
    const w = this.writer('SEQEND', end, undefined);
    w.entityCommon({ layer: entity.layer }, { mode: 0, owner, links: [0, 0] });
    this.keep(end, w);
  }

  private encodeBlock({ src, name, space, record, block, end, ents, inserts, layout: own }: BlockPlan): void {
    const source = this.model.tables.blockRecords.find(({ handle }) => handle === src.record) as BlockRecord | undefined;
    // The order of the spread decides. Values derived from the block are defaults that a source
    // record overrides, while base point, path and description come from the block in either case.
    // Bit 4 of the flags marks an external reference and bit 8 an overlaid one.
    const flags: Partial<BlockRecord> = {
      flags: src.flags,
      anonymous: /^\*[^mp]/i.test(src.name),
      hasAttribs: ents.some(({ entity }) => entity.type === 'ATTDEF'),
      isXref: (src.flags & 4) !== 0,
      isOverlaid: (src.flags & 8) !== 0,
      loaded: false,
      ...source,
      base: src.base,
      xrefPath: src.xrefPath,
      description: src.description,
    };
    this.object(49, record, source ?? {}, this.controls.BLOCK, (w) =>
      tables.blockRecord(w, name, flags, { block, end, entities: ents.map(({ handle }) => handle), inserts, layout: own }),
    );
    for (const [type, handle] of [['BLOCK', block], ['ENDBLK', end]] as const) {
      const w = this.writer(type, handle, undefined);
      // Both records belong to the block record and lie in the block's own space, but they are no
      // part of the chain of entities, hence the two zeros.
      w.entityCommon({ layer: '0' }, { mode: space, owner: record, links: [0, 0] });
      if (type === 'BLOCK') w.TV(name);
      this.keep(handle, w);
    }
  }

  private encodeObject(object: DrawingObject, handle: number): void {
    // The root has no owner. An object whose owner has no handle is hung from the root, so that it
    // does not point at nothing.
    const owner = handle === this.root ? 0 : this.of(object.owner) || this.root;
    if (object.type === 'UNKNOWN' || object.type === 'ACAD_PROXY_OBJECT') return this.encodeRawObject(object, handle, owner);
    if (object.type === 'TABLESTYLE') this.report.tables.styles++;
    this.object(object.type, handle, object as unknown as Partial<TableRecord>, owner, (w) => (objects[object.type] as (w: ObjectWriter, object: DrawingObject) => void)(w, object));
  }

  private encodeRawObject(object: OtherObject, handle: number, owner: number): void {
    const proxy = object.type === 'ACAD_PROXY_OBJECT';
    const plan = this.asItIs(object) ? null : this.planFor(object);
    const native = plan ? plan.mode === 'native' : !proxy;
    const w = this.writer(native ? this.classes.classNum(plan?.cls.dxf ?? object.dxfName ?? '') || object.typeNum : 499, handle, object.xdata);
    w.objectCommon(object, owner);
    // This class has nothing after the common part, so the raw data is not touched.
    if (object.dxfName === 'ACDBPLACEHOLDER') return this.keep(handle, w);
    if (plan) {
      writeConverted(w, object.raw!, plan, this.classes.renumbered(plan.cls.num));
      return this.keep(handle, w);
    }
    encodeRaw(w, object.raw!, proxy ? (source) => this.classes.renumbered(source) : undefined);
    this.records.push({ handle, bytes: w.frameObject(w.bit) });
  }

  private encodeTables(): void {
    const encode = <T extends TableRecord>(table: TableName, type: string, own: (w: ObjectWriter, entry: Entry<T>) => void) => {
      for (const entry of this.entries[table] as Entry<T>[]) this.object(type, entry.handle, entry.record, this.controls[table], (w) => own(w, entry));
    };
    type Of<K extends keyof Tables> = Tables[K][number];
    // The linetype is looked for by name, then by handle, and last comes Continuous, which
    // planTables guarantees. The plot style is passed along for layers that name none.
    encode<Of<'layers'>>('LAYER', 'LAYER', (w, { name, record }) => tables.layer(w, name, record, this.named('LTYPE', record.linetypeName) || this.of(record.linetype) || this.byName.LTYPE.get('CONTINUOUS')!, this.plotstyle));
    encode<Of<'styles'>>('STYLE', 'STYLE', (w, { name, record }) => tables.textStyle(w, name, record));
    encode<Of<'linetypes'>>('LTYPE', 'LTYPE', (w, { name, record }) => tables.linetype(w, name, record));
    encode<Of<'views'>>('VIEW', 'VIEW', (w, { name, record }) => tables.view(w, name, record));
    encode<Of<'ucs'>>('UCS', 'UCS', (w, { name, record }) => tables.coordinateSystem(w, name, record));
    encode<Of<'vports'>>('VPORT', 'VPORT', (w, { name, record }) => tables.viewport(w, name, record));
    encode<Of<'dimstyles'>>('DIMSTYLE', 'DIMSTYLE', (w, { name, record }) => tables.dimensionStyle(w, name, record));
    // extended data may have asked for further applications until here
    encode<TableRecord>('APPID', 'APPID', (w, { name }) => tables.application(w, name));
    // Entries that the control record takes apart from its ordinary list. Their order is fixed:
    // model before sheet, BYBLOCK before BYLAYER.
    const special: Partial<Record<TableName, number[]>> = {
      BLOCK: [2, 1].map((space) => this.blocks.find((plan) => plan.space === space)!.record),
      LTYPE: ['BYBLOCK', 'BYLAYER'].map((name) => this.byName.LTYPE.get(name)!),
    };
    for (const table of TABLES) {
      const own = special[table] ?? [];
      // The special entries are taken out here, or the control would list them twice.
      const listed = (table === 'BLOCK' ? this.blocks.map(({ record }) => record) : this.entries[table].map(({ handle }) => handle)).filter((handle) => !own.includes(handle));
      // A dictionary that the source hangs from the table's control becomes the extension
      // dictionary of the control written here.
      const dictionary = this.model.objects.find(({ type, owner }) => type === 'DICTIONARY' && this.of(owner) === this.controls[table]);
      this.object(`${table}_CONTROL`, this.controls[table], { extDict: dictionary?.handle }, 0, (w) => tables.control(w, table, listed, own));
    }
    // R2000 keeps a table of which sheet has which viewports, and makes it anew
    if (this.controls.VP_ENT_HDR) this.object('VP_ENT_HDR_CONTROL', this.controls.VP_ENT_HDR, {}, 0, (w) => tables.control(w, 'VP_ENT_HDR', [], []));
  }

  private tell(): void {
    const { notes } = this.report;
    for (const [what, n] of this.left) notes.push(note('wjdwg.write.left', { n, what }));
    for (const [what, n] of this.sealed) notes.push(note('wjdwg.write.sealed', { n, what }));
    if (this.renamedBlocks) notes.push(note('wjdwg.write.renamed', { n: this.renamedBlocks }));
    const apart = [...this.blocks.flatMap(({ ents }) => ents.map(({ entity }) => entity)), ...this.kept.map(({ object }) => object)].filter((each) => 'raw' in each && each.raw?.ds).length;
    if (apart) notes.push(note('wjdwg.write.stored', { n: apart }));
    // Counts styles other than two lines at offsets 0.5 and -0.5. A style with three lines, or
    // with a line at 0.25, is counted.
    const changed = this.model.objects.filter((object) => object.type === 'MLINESTYLE' && (object.elements.length !== 2 || object.elements.some(({ offset }) => Math.abs(offset) !== 0.5))).length;
    if (changed) notes.push(note('wjdwg.write.multilines', { n: changed }));
  }
}

/**
 * Fields for entries that planTables adds by itself, in the form that a record of the model would
 * have.
 */
const EMPTY: Partial<Record<TableName, object>> = {
  LAYER: { color: { index: 7 }, off: false, frozen: false, frozenInNewViewports: false, locked: false, plot: true, lineweight: -3, linetypeName: 'Continuous' },
  LTYPE: { description: '', patternLength: 0, alignment: 65, elements: [] },
  DIMSTYLE: { vars: {} },
};
