/// One drawing in seven versions of the format: what its files hold, and that every record is read to its last
/// bit and its last handle. A layout that is wrong anywhere does not end there.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { codepageDecoder8 } from '../../formats/dwg/bits/codepages';
import { CRC_SEED, crc16 } from '../../formats/dwg/bits/crc';
import type { BitReader } from '../../formats/dwg/bits/reader';
import { readClasses } from '../../formats/dwg/classes';
import { crc64, headerCrc64, pageSum } from '../../formats/dwg/file/checksums2007';
import { readContainer } from '../../formats/dwg/file/container';
import { decompress2007 } from '../../formats/dwg/file/lz2007';
import { RS_SYS, deinterleave } from '../../formats/dwg/file/reed-solomon';
import { checksumFits, dataStart, readHeader } from '../../formats/dwg/header';
import { readObjectMap } from '../../formats/dwg/object-map';
import { DECODERS } from '../../formats/dwg/records/decoders';
import { layout } from '../../formats/dwg/records/objects';
import { entityCommon, objectCommon, openRecord, type HandleReader, type ReadContext, type Rec } from '../../formats/dwg/records/record';
import { control } from '../../formats/dwg/records/tables';
import { readDwg } from '../../formats/dwg/read';
import { writeDwg } from '../../formats/dwg/write/write';
import { readDxfModel } from '../../formats/dxf/read';
import { dataFolder, hasData } from './data';

/**
 * The one shape in which inspect calls every decoder, whatever arguments the decoder itself takes.
 */
type Read = (r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext) => unknown;

/// Types that nothing reads come out undecoded; they have no end to check.
function decoderOf(type: string): Read | undefined {
  // Control records share one layout, so the ending of the name decides before any table is asked.
  if (type.endsWith('_CONTROL')) return control;
  if (type === 'LAYOUT') return layout;
  // Decoders of parts want the handle as hexadecimal text and no handle reader, so they are
  // wrapped. hasOwn keeps names that every object inherits from passing as types.
  if (Object.hasOwn(DECODERS.parts, type)) return (r, _h, rec, ctx) => DECODERS.parts[type](r, rec.handle.toString(16), ctx);
  return ({ ...DECODERS.entities, ...DECODERS.objects, ...DECODERS.tables } as Record<string, Read>)[type];
}

const CLASSIC = ['AcDbObjects', 'Classes', 'Handles', 'Header', 'Template'];
const PAGED = [...CLASSIC, 'AppInfo', 'AppInfoHistory', 'AuxHeader', 'ObjFreeSpace', 'Preview', 'RevHistory', 'SummaryInfo'];
const STORED = [...PAGED, 'AcDsPrototype_1b']; // solids outside their records

/**
 * Each version with the number of objects in its handle map and the sections its file must have,
 * no more and no fewer.
 */
const versions = [
  ['AC1014', 1242, CLASSIC],
  ['AC1015', 1047, [...CLASSIC, 'AuxHeader']],
  ['AC1018', 1014, PAGED],
  ['AC1021', 925, PAGED],
  ['AC1024', 923, PAGED],
  ['AC1027', 865, STORED],
  ['AC1032', 842, STORED],
] as const;

const sample = (version: string) => new Uint8Array(readFileSync(join(dataFolder, 'dwg', `sample_${version}.dwg`)));

/// What is wrong in a file, record by record, with the names of its sections and the number of its objects.
function inspect(bytes: Uint8Array): { names: string[]; count: number; wrong: string[] } {
  const { sections, ver, maintenance: maint, codepage, notes } = readContainer(bytes);
  const wrong = [...notes]; // a wrong page checksum would be one
  // Starts empty and is filled on the way: classes before any record is opened, names while the
  // APPID records are read. The same context has to serve the whole file.
  const ctx: ReadContext = { ver, maint, decode: codepageDecoder8(codepage).decode, notes, classes: new Map(), names: new Map(), colors: new Map(), cellFields: [] };
  for (const name of ['AcDb:Header', 'AcDb:Classes']) if (!checksumFits(sections.get(name)!, dataStart(sections.get(name)!, ctx))) wrong.push(`${name}: checksum`);
  if (readHeader(sections.get('AcDb:Header')!, ctx).error !== null) wrong.push('AcDb:Header: settings');
  // A record of a type that is not built in gives only a class number, so its name cannot be found
  // before this list is complete.
  for (const entry of readClasses(sections.get('AcDb:Classes')!, ctx)) ctx.classes.set(entry.num, entry);

  const map = readObjectMap(sections.get('AcDb:Handles')!);
  if (!map.sound) wrong.push('AcDb:Handles');
  const objects = sections.get('AcDb:AcDbObjects')!;
  const read = (at: number, i: number) => {
    const { r, rec, end } = openRecord(objects, at, ctx);
    // The checksum covers the bytes from at up to end and stands right behind them, low byte
    // first: 0x34 0x12 is 0x1234.
    if (crc16(CRC_SEED, objects, at, end) !== (objects[end] | (objects[end + 1] << 8))) wrong.push(`${rec.type}: checksum`);
    // Handles and offsets of the map run side by side, so i must be the place in the full map even
    // when a pass skips records.
    if (rec.handle !== map.handles[i]) wrong.push(`${rec.type}: handle`);
    // The common part has to be read first: the decoder goes on where it leaves the readers.
    const { r: data, h } = rec.entity ? entityCommon(r, rec, ctx) : objectCommon(r, rec, ctx);
    const decoder = decoderOf(rec.type);
    if (!decoder) return;
    const fields = decoder(data, h, rec, ctx);
    if (rec.type === 'APPID') ctx.names.set(rec.handle, (fields as { name: string }).name);
    // What is left in the data, the strings and the handles; not every record has a string stream.
    // Clearing the lowest three bits forgives up to 7 bits of filling: 5 left gives 0, but 13
    // gives 8 and is reported.
    const left = [data.left, data.str?.left ?? 0, h.bits.left & ~7]; // the last byte is filled up
    if (left.some(Boolean)) wrong.push(`${rec.type} ${rec.handle.toString(16)}: ${left} bits left`);
  };
  // Every record is opened once just for its type, so that the passes below can choose by it
  // without reading the rest.
  const types = map.offsets.map((at) => openRecord(objects, at, ctx).rec.type);
  // some styles say in their extended data which layout they have: the applications' names come first
  for (const first of [true, false]) map.offsets.forEach((at, i) => (types[i] === 'APPID') === first && read(at, i));
  return { names: [...sections.keys()].sort(), count: map.handles.length, wrong };
}

describe.skipIf(!hasData)('the sections of a drawing', () => {
  test.each(versions)('%s: %i objects, all checksums right, every record read to its end', (version, count, names) => {
    expect(inspect(sample(version))).toEqual({ names: names.map((name) => `AcDb:${name}`).sort(), count, wrong: [] });
  });

  test.each(versions.slice(1))('%s is written as soundly as it came', (version, count) => {
    const model = readDwg(sample(version));
    // Each version is written from its own drawing and from the newest one, so content of AC1032
    // must also fit into older layouts.
    for (const given of [model, readDwg(sample('AC1032'))]) expect(inspect(writeDwg(given, { version }).bytes).wrong).toEqual([]);
    // For AC1015 that means more than 1047 - 25 = 1022 objects.
    expect(inspect(writeDwg(model, { version }).bytes).count).toBeGreaterThan(count - 25); // what only repeats the rest is left out
  });

  test.each(['AC1009', 'AC1015', 'AC1032'])('a DXF file of %s makes a sound DWG file', (from) => {
    const model = readDxfModel(readFileSync(join(dataFolder, 'dwg', `sample_${from}_ascii.dxf`), 'utf8'));
    for (const version of ['AC1015', 'AC1021', 'AC1032']) expect(inspect(writeDwg(model, { version }).bytes).wrong, version).toEqual([]);
  });

  test('the checksums of R2007', () => {
    // The header has to be freed from its error-correcting blocks first; the offsets below count
    // within the result.
    const coded = deinterleave(sample('AC1021'), 0x80, 3, RS_SYS);
    // The length of the packed header, which starts at byte 32.
    const [view, size] = [new DataView(coded.buffer), new DataView(coded.buffer).getInt32(24, true)];
    // A 64-bit checksum as two 32-bit halves, the low one first, because a plain number cannot
    // hold all 64 bits exactly.
    const words = (from: DataView, at: number) => [from.getUint32(at, true), from.getUint32(at + 4, true)];
    expect(headerCrc64(coded.subarray(32, 32 + size))).toEqual(words(view, 16));
    // Unpacked, the header is 0x110 bytes long, and its last eight, from 0x108, hold a checksum of
    // its own.
    const header = decompress2007(coded, 32, 32 + size, 0x110);
    // Read before the next line, where fill clears the field in place: the sum is made with its
    // own eight bytes at zero.
    const stored = words(new DataView(header.buffer), 0x108);
    expect(headerCrc64(header.fill(0, 0x108))).toEqual(stored);
    const template = Uint8Array.of(1, 0, 0, 0, 0, 0); // a whole section of that file
    expect([pageSum(template), ...crc64(template)]).toEqual([0x487336b2, 0xfb074960, 0xeeab8dec]);
  });
});
