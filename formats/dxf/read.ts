/// Reads the text of a DXF file into the drawing model that a DWG file gives, too. Whatever stands at the wrong
/// place or is of an unknown kind is stepped over; only text that is no DXF at all throws.

import type { Entity } from '../dwg/entities';
import { type Block, type DrawingModel, type HeaderValue, newModel } from '../dwg/model';
import { decodeLatin1 } from '../dwg/bits/codepages';
import { isSab, sab, sat } from '../dwg/records/solids';
import { type DxfRecord, recordOf } from './common';
import { bytes, entity } from './entities';
import { type GroupList, Groups, handle, real, splitGroups, typed } from './groups';
import { msg } from './messages';
import { layout, object } from './objects';
import { addTableEntry } from './tables';

export { MESSAGES } from './messages';

/**
 * A new reader is made for each text, since it keeps its position and all it has gathered in its
 * fields.
 */
export function readDxfModel(text: string): DrawingModel {
  return new DxfReader(splitGroups(text)).read();
}

/**
 * Walks the groups once from front to back. next() takes a record and moves on, while ahead()
 * merely looks, so a loop can stop before an end mark and leave it to its caller. What can be
 * joined only with the whole file known waits in the maps and in `loose` for settle() and tell().
 */
class DxfReader {
  /**
   * Place of the next group in the file's parallel lists of codes and values. next() alone moves
   * it, and by at least one group a call, so the loops come to an end.
   */
  private at = 0;
  private readonly model = newModel('');
  private readonly names = new Map<string, string>(); // of table records, by handle
  private readonly unread = new Map<string, number>(); // entities of unknown types
  private readonly stored = new Map<string, Uint8Array>(); // kernel data of solids, by their handles
  private readonly loose: { entity: Entity; paper: boolean }[] = []; // of the entities section

  constructor(private readonly file: GroupList) {}

  read(): DrawingModel {
    // Sections with other names need no handling: their records come by one at a time here and are
    // passed over until the next SECTION.
    while (this.at < this.file.codes.length) {
      const record = this.next();
      if (record?.type !== 'SECTION') continue;
      const name = record.groups.text(2);
      // Variables begin with code 9 and not 0, so the whole header is in the section's own record,
      // behind the group with its name.
      if (name === 'HEADER') this.readHeader(record.groups.slice(1));
      else if (name === 'TABLES') this.readTables();
      else if (name === 'BLOCKS') this.readBlocks();
      else if (name === 'ENTITIES') this.readEntities(null, (entity, paper) => this.loose.push({ entity, paper }));
      else if (name === 'CLASSES') this.readClasses();
      else if (name === 'OBJECTS') this.readObjects();
      else if (name === 'ACDSDATA') this.readStored();
    }
    // The order matters: settle() puts the loose entities into blocks, and tell() finds solids by
    // going through the blocks. Both need all sections read, as the data of solids comes after the
    // entities.
    this.settle();
    this.tell();
    return this.model;
  }

  /// The next record with all its groups. A group that begins none is stepped over, and gives nothing.
  private next(): DxfRecord | null {
    // Whoever calls this must expect null, unless ahead() has just seen a named record and the
    // file has not ended.
    const { codes, values } = this.file;
    const from = this.at++;
    if (codes[from] !== 0) return null;
    while (this.at < codes.length && codes[this.at] !== 0) this.at++;
    return recordOf(values[from].trim(), new Groups(this.file, from + 1, this.at));
  }

  /// Whether the next record is of one of these types; the end of the file counts as any.
  private ahead(...types: string[]): boolean {
    // Counting the end as a match lets a loop stop in a file that was cut off. Code that goes on
    // to take the record must check for the end itself.
    const { codes, values } = this.file;
    return this.at >= codes.length || (codes[this.at] === 0 && types.includes(values[this.at].trim()));
  }

  private readHeader(groups: Groups): void {
    const { model } = this;
    const vars: Record<string, HeaderValue> = Object.create(null);
    let name: string | null = null;
    for (let i = 0; i < groups.size; i++) {
      const [code, value] = [groups.code(i), groups.value(i)];
      if (code === 9) name = value.trim().replace(/^\$/, '');
      else if (name === null) continue;
      else if (code >= 10 && code < 40) {
        // The first coordinate makes the point with x and y at 0, and the following ones fill it
        // in. Codes 10, 20 and 30 with 1, 2 and 3 give x 1, y 2, z 3; without a 30 there is no z.
        const held = vars[name];
        const point = (typeof held === 'object' && 'x' in held ? held : (vars[name] = { x: 0, y: 0 })) as { x: number; y: number; z?: number };
        point[code < 20 ? 'x' : code < 30 ? 'y' : 'z'] = real(value);
      } else {
        const given = typed(code, value);
        // The header keeps flags as numbers, so true becomes 1.
        vars[name] = typeof given === 'boolean' ? Number(given) : given;
      }
    }
    model.header = { ...vars };
    model.version = String(vars.ACADVER ?? '');
    // A missing or unreadable number turns into NaN, and then into 0.
    model.maintenance = Number(vars.ACADMAINTVER) || 0;
    model.codepage = String(vars.DWGCODEPAGE ?? '');
  }

  private readClasses(): void {
    while (!this.ahead('ENDSEC')) {
      const record = this.next();
      if (record?.type !== 'CLASS') continue;
      const g = record.groups;
      const { classes } = this.model;
      // Numbers follow the order in the file, starting at 500: the third class gets 502. Leaving
      // one out would shift those behind it.
      classes.push({ num: 500 + classes.length, proxy: g.int(90), app: g.text(3), cpp: g.text(2), dxf: g.text(1), entity: g.flag(281), count: g.int(91) });
    }
  }

  private readTables(): void {
    while (!this.ahead('ENDSEC')) {
      const table = this.next();
      if (table?.type !== 'TABLE') continue;
      // The table's name is also the type of its entries, so a record of another type is stepped
      // over.
      const name = table.groups.text(2);
      // Stopping at ENDSEC too keeps a table without its end mark from running into the next
      // section.
      while (!this.ahead('ENDTAB', 'ENDSEC')) {
        const entry = this.next();
        if (entry?.type !== name) continue;
        // A DIMSTYLE has its handle under 105 instead of 5.
        const key = handle(entry.groups.raw(name === 'DIMSTYLE' ? 105 : 5));
        // The name goes in first, so addTableEntry() can already look up this entry as well as
        // those before it.
        if (key) this.names.set(key, entry.groups.text(2));
        addTableEntry(this.model.tables, entry, this.names);
      }
    }
  }

  private readBlocks(): void {
    while (!this.ahead('ENDSEC')) {
      const begin = this.next();
      if (begin?.type !== 'BLOCK') continue;
      const g = begin.groups;
      const block: Block = {
        name: g.text(2) || g.text(3),
        handle: handle(g.raw(5)),
        record: handle(g.raw(330)),
        base: g.point(10),
        flags: g.int(70),
        xrefPath: g.text(1),
        description: g.text(4),
        entities: [],
      };
      // Stops in front of ENDBLK, which is then taken for its handle. Inside a block the paper
      // flag is of no use and is dropped.
      this.readEntities('ENDBLK', (entity) => block.entities.push(entity));
      // ahead() is also true at the end of the file, hence the second check. If ENDSEC comes
      // instead, the block has no end handle.
      if (this.ahead('ENDBLK') && this.at < this.file.codes.length) block.endHandle = handle(this.next()?.groups.raw(5));
      this.model.blocks.push(block);
    }
  }

  private readEntities(stop: string | null, add: (entity: Entity, paper: boolean) => void): void {
    const { counts, unknown } = this.model.report;
    const count = (table: Record<string, number>, type: string) => (table[type] = (table[type] ?? 0) + 1);
    while (!this.ahead('ENDSEC', ...(stop ? [stop] : []))) {
      const record = this.next();
      if (!record) continue;
      const following: DxfRecord[] = [];
      // A polyline always takes the vertices behind it, but a reference takes attributes only if
      // its group 66 is 1. Otherwise they are read as entities of their own.
      if (record.type === 'POLYLINE' || (record.type === 'INSERT' && record.groups.int(66) === 1)) {
        while (this.at < this.file.codes.length && this.ahead('VERTEX', 'ATTRIB')) following.push(this.next()!);
        // Takes the end mark along with its owner. Without one, the next record is simply read as
        // a new entity.
        if (this.at < this.file.codes.length && this.ahead('SEQEND')) this.next();
      }
      const made = entity(record, following, this.names);
      if (!made) {
        // An end mark left on its own is no lost object and is not counted.
        if (record.type === 'SEQEND') continue;
        // Counted twice on purpose: `unknown` in the report also takes unread objects from the
        // OBJECTS section, while `unread` holds entities alone and feeds the notes.
        count(unknown, record.type);
        this.unread.set(record.type, (this.unread.get(record.type) ?? 0) + 1);
        continue;
      }
      count(counts, made.type);
      // Attributes stay inside their reference and are not added to the block, yet they count as
      // entities.
      if ('attribs' in made) for (const attrib of made.attribs) count(counts, attrib.type);
      add(made, record.groups.int(67) === 1);
    }
  }

  private readObjects(): void {
    const { layouts, objects, report } = this.model;
    while (!this.ahead('ENDSEC')) {
      const record = this.next();
      if (!record) continue;
      if (record.type === 'LAYOUT') {
        layouts.push(layout(record));
        continue;
      }
      const made = object(record);
      if (made) objects.push(made);
      else report.unknown[record.type] = (report.unknown[record.type] ?? 0) + 1;
    }
    // Layouts come in the order of their handles or names as the file has them, and are put in tab
    // order here.
    layouts.sort((a, b) => a.tabOrder - b.tabOrder);
  }

  /// From R2013 on the binary data of solids stands behind the objects, under the handle of the solid it belongs to.
  private readStored(): void {
    while (!this.ahead('ENDSEC')) {
      const record = this.next();
      if (record?.type !== 'ACDSRECORD') continue;
      const { groups } = record;
      // The data is text in many 310 groups, which are trimmed and joined before decoding.
      // handle() brings the key into the same form as an entity's handle, or tell() would not find
      // it.
      if (groups.all(2).some((name) => name.trim() === 'ASM_Data')) this.stored.set(handle(groups.raw(320)), bytes(groups.all(310).map((line) => line.trim()).join('')));
    }
  }

  /// What was not read, or has no data.
  private tell(): void {
    const { notes } = this.model.report;
    let empty = 0;
    for (const { entities } of this.model.blocks) {
      for (const entity of entities) {
        // Just the solids marked as empty are looked up; a body that came with the entity stays as
        // it is.
        if (!('acisEmpty' in entity && entity.acisEmpty)) continue;
        const data = this.stored.get(entity.handle);
        if (data) {
          // With stored data the mark goes and the body comes in, read as binary or as text
          // depending on how the data begins.
          delete entity.acisEmpty;
          entity.acis = isSab(data) ? sab(data) : sat(decodeLatin1(data));
        } else empty++;
      }
    }
    for (const [what, n] of this.unread) notes.push(msg('dxfmodel.unread', { n, what }));
    if (empty) notes.push(msg('dxfmodel.no_body', { n: empty }));
  }

  /// Puts the entities of the entities section into the blocks of their spaces, and ties records together that
  /// DXF names only once.
  private settle(): void {
    const { blocks, tables } = this.model;
    const byName = new Map<string, Block>();
    // Names are compared in lower case, and of two blocks with the same name the first is kept.
    for (const block of blocks) if (!byName.has(block.name.toLowerCase())) byName.set(block.name.toLowerCase(), block);
    const records = new Map(tables.blockRecords.map((record) => [record.name.toLowerCase(), record]));
    for (const block of blocks) {
      const record = records.get(block.name.toLowerCase());
      // The owner handle given with the block comes first, and the table's record fills in when it
      // is empty. This has to happen before the blocks are listed by record below.
      block.record ||= record?.handle ?? '';
      if (!record) continue;
      Object.assign(record, { base: block.base, description: block.description, xrefPath: block.xrefPath });
      // The flags are single bits: 5 is 4 + 1, an anonymous block that is an external reference. A
      // record already marked anonymous stays so.
      Object.assign(record, { anonymous: record.anonymous || (block.flags & 1) !== 0, hasAttribs: (block.flags & 2) !== 0 });
      Object.assign(record, { isXref: (block.flags & 4) !== 0, isOverlaid: (block.flags & 8) !== 0 });
    }
    // Blocks without a record are left out, so an entity with no owner cannot match one by its
    // empty handle.
    const byRecord = new Map(blocks.filter(({ record }) => record).map((block) => [block.record, block]));
    const space = (name: string, old: string): Block => {
      // Looks for the present name and then for the old one. A block made here is entered in
      // `byName`, so the next call finds it instead of making another.
      const found = byName.get(name.toLowerCase()) ?? byName.get(old);
      if (found) return found;
      const made: Block = { name, handle: '', record: '', base: { x: 0, y: 0, z: 0 }, flags: 0, xrefPath: '', description: '', entities: [] };
      blocks.push(made);
      byName.set(name.toLowerCase(), made);
      return made;
    };
    // Model space is asked for at once and so exists even in an empty drawing; paper space is made
    // when an entity needs it.
    const model = space('*Model_Space', '$model_space');
    if (model.name.startsWith('$')) model.name = '*Model_Space';
    for (const { entity, paper } of this.loose) {
      // the sheet shown last has its entities here, whatever the number of its block
      const home = paper ? (byRecord.get(entity.owner ?? '') ?? space('*Paper_Space', '$paper_space')) : model;
      home.entities.push(entity);
    }
    const linetypes = new Map(tables.linetypes.map((linetype) => [linetype.name.toLowerCase(), linetype.handle]));
    // Replaced for every layer: a linetype that is not in the table, or has no handle, gives
    // undefined.
    for (const layer of tables.layers) layer.linetype = linetypes.get((layer.linetypeName ?? '').toLowerCase()) || undefined;
    for (const { entities } of blocks) {
      for (const entity of entities) {
        // Fills in the record for entities that name their block by text; one that already has a
        // record keeps it. The loose entities must be in their blocks by now, or they would be
        // passed over.
        if ('block' in entity && typeof entity.block === 'string' && !('blockRecord' in entity && entity.blockRecord)) {
          const found = byName.get(entity.block.toLowerCase())?.record;
          if (found) Object.assign(entity, { blockRecord: found });
        }
      }
    }
  }
}
