/// Reads a DWG file into the drawing model. Damage that can be survived is told in the model's notes; a file
/// that cannot be followed at all throws `UnsupportedDwg`.

import { codepageDecoder8 } from './bits/codepages';
import { buildModel } from './build';
import { readClasses } from './classes';
import { UnsupportedDwg, readContainer } from './file/container';
import { measurement, readHeader, type HeaderOptions } from './header';
import { msg } from './messages';
import { newModel, type DrawingModel } from './model';
import { readObjectMap, searchObjects } from './object-map';
import { readR12 } from './r12/read';
import { readRecords } from './records/read';
import type { ReadContext } from './records/record';
import { attachDataStorage } from './storage';

/**
 * Splits a DWG file into its named sections and turns them step by step into one drawing model.
 * Header variables and classes come first, then the object map leads to the records, and the model
 * builder joins the records at the end. A shared context carries the version, text decoder, notes
 * and class table to the readers, so each step finds what earlier ones put there. The two oldest
 * signatures leave at once for a reader of their own.
 */
export { UnsupportedDwg };

export interface ReadOptions {
  trace?: HeaderOptions['trace']; // called for each header variable
}

export function readDwg(bytes: Uint8Array, options: ReadOptions = {}): DrawingModel {
  const start = String.fromCharCode(...bytes.subarray(0, 6));
  if (start === 'AC1006' || start === 'AC1009') return readR12(bytes);
  const { version, ver, maintenance, codepage, sections, notes } = readContainer(bytes);
  const page = codepageDecoder8(codepage);
  const model = newModel(version);
  model.maintenance = maintenance;
  model.codepage = page.name;
  // The context below gets this same array, so notes pushed by later steps show up in the report
  // without being copied.
  model.report.notes = notes;
  const ctx: ReadContext = {
    ver,
    maint: maintenance,
    decode: page.decode,
    notes,
    classes: new Map(),
    names: new Map(),
    colors: new Map(),
    cellFields: [],
  };

  const header = sections.get('AcDb:Header');
  // A missing header section is survivable: the variables stay empty and the section's name
  // becomes the reason in the note.
  const { vars, error } = header ? readHeader(header, ctx, options.trace) : { vars: {}, error: 'AcDb:Header' };
  if (error) notes.push(msg('wjdwg.read.header_part', { reason: error }));
  // `vars` is spread last, so a variable read from the header replaces a value of the same name
  // set here.
  model.header = { ACADVER: version, DWGCODEPAGE: page.name, MEASUREMENT: measurement(sections.get('AcDb:Template'), ver), ...vars };

  model.classes = readClasses(sections.get('AcDb:Classes') ?? new Uint8Array(), ctx);
  // Has to be done before `readRecords`, which gets the class table through the context.
  for (const entry of model.classes) ctx.classes.set(entry.num, entry);

  const objects = sections.get('AcDb:AcDbObjects');
  if (!objects) throw new UnsupportedDwg(msg('wjdwg.open.no_objects'));
  let map = readObjectMap(sections.get('AcDb:Handles') ?? new Uint8Array());
  // An unsound map is not thrown away: the search gets it along with the objects, and its result
  // takes the map's place.
  if (!map.sound) {
    const search = searchObjects(objects, ver, map);
    map = search.map;
    notes.push(msg('wjdwg.read.objects_found', { n: search.found }));
  }
  const records = readRecords(objects, map, ctx);
  attachDataStorage(records.stored, sections.get('AcDb:AcDsPrototype_1b'), notes);
  if (records.damaged) notes.push(msg('wjdwg.read.objects_damaged', { n: records.damaged }));
  if (records.lost) notes.push(msg('wjdwg.read.objects_lost', { n: records.lost }));
  if (records.failed) notes.push(msg('wjdwg.read.kept_common', { n: records.failed }));
  buildModel(model, records, ctx);
  return model;
}
