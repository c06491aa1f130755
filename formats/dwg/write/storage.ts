/// The data storage section of R2013 and later, which holds the kernel data of solids outside their records. It is
/// made of segments of whole little-endian numbers, with indexes of the segments, the data and its schemas.

import { ByteWriter } from '../bits/writer';

const HEADER = 0x80;
const LARGEST = 0x40000; // of a record that stands whole in the data segment
const PAGE = 0xfff80; // of a larger one, in segments of its own
const BLOB = 0xbb106bb1;
const SOLID_SCHEMA = 5; // its place in the schema index

const [SEGMENTS, DATA_INDEX, DATA, SCHEMA_INDEX, SCHEMAS, SOLID_SCHEMAS, SEARCH, FIRST_BLOB] = [1, 2, 3, 4, 5, 6, 7, 8];

interface SegmentOptions {
  unknown1?: number;
  sysAlign?: number;
  objAlign?: number;
  sizeField?: number;
}

/// A segment: its header, the data, and filling up to a multiple of 64 bytes.
export function segment(name: string, index: number, data: Uint8Array, { unknown1 = 0, sysAlign = 0, objAlign = 0, sizeField }: SegmentOptions = {}): Uint8Array {
  const size = Math.ceil((0x30 + data.length) / 0x40) * 0x40;
  const out = new ByteWriter(size);
  out.RS(0xd5ac).raw(Uint8Array.from({ length: 6 }, (_, i) => name.charCodeAt(i) || 0));
  out.RL(index, unknown1, sizeField ?? size, 0, 1, 0, sysAlign, objAlign).raw(new Uint8Array(8).fill(0x55)).raw(data);
  return out.raw(new Uint8Array(size - out.pos).fill(0x70)).bytes();
}

const hex = (digits: string) => Uint8Array.from(digits.replace(/\s/g, '').match(/../g)!, (pair) => Number.parseInt(pair, 16));

/// What the schemas say: which properties a record has, and of what kind. One set is that of every drawing, the
/// other says that a solid has a handle and a block of kernel data. A schema begins on each line but the first.
const COMMON_SCHEMAS = hex(`
  0800000001000000080000000100000008000000010000000800000000000000
  020000000000000000000100000000000000020000000000000000000a00000002000200000000000000030000000000000000000000010000000f0000000000
  000001000000000002000000010000000000
  000001000000000003000000010000000000
  000001000000000004000000010000000000
  0000010008000000050000000700000001000000010000737373`);
const SOLID_DATA = hex(`
  0800000001000000080000000000000008000000010000000800000001000000
  020006000000000000000400000000000000020000000000000000000a00000002000700000000000000050000000000000000000000010000000f0000000000`);

const names = (list: readonly string[]): Uint8Array => {
  const out = new ByteWriter().RL(list.length);
  for (const name of list) out.raw(Uint8Array.from(`${name}\0`, (character) => character.charCodeAt(0)));
  return out.bytes();
};

const SCHEMA_NAMES = [
  'AcDb_Thumbnail_Schema',
  'AcDbDs::TreatedAsObjectDataSchema',
  'AcDbDs::LegacySchema',
  'AcDbDs::IndexedPropertySchema',
  'AcDbDs::HandleAttributeSchema',
  'AcDb3DSolid_ASM_Data',
];

/// Where the schemas lie, in the order of their names, and which property each of the first lines stands for.
const SCHEMA_PLACES = [...[0x20, 0x60, 0x72, 0x84, 0x96].map((offset) => [SCHEMAS, offset] as const), [SOLID_SCHEMAS, 0x20] as const];
const PROPERTIES = [
  [SCHEMAS, [1, 2, 3, 4]],
  [SOLID_SCHEMAS, [2, 4, 1, 3]],
] as const;

function schemaIndex(): Uint8Array {
  const out = new ByteWriter().RL(SCHEMA_PLACES.length, 0);
  SCHEMA_PLACES.forEach(([place, offset], i) => out.RL(i, place, offset));
  out.RLL(0x0af10c).RLL(8);
  for (const [place, own] of PROPERTIES) own.forEach((property, k) => out.RL(place, k * 8, property));
  return out.bytes();
}

/// A segment of schemas closes with their names, on a multiple of 16 that its header tells.
function named(kind: string, number: number, data: Uint8Array, list: readonly string[]): Uint8Array {
  const out = new ByteWriter().raw(data);
  out.raw(new Uint8Array((16 - (out.pos % 16)) % 16).fill(0x70));
  const sysAlign = (0x30 + out.pos) / 16;
  return segment(kind, number, out.raw(names(list)).bytes(), { sysAlign });
}

/// The whole section for the data of some solids, by their handles.
export function storageSection(records: ReadonlyMap<number, Uint8Array>): Uint8Array {
  const segments = new Map<number, Uint8Array>();
  const heads = new ByteWriter();
  const bodies = new ByteWriter(1 << 16);
  const index = new ByteWriter().RL(records.size, 0);
  let blob = FIRST_BLOB;
  for (const [handle, data] of records) {
    index.RL(DATA, heads.pos, SOLID_SCHEMA);
    heads.RL(0x14, 1).RLL(handle).RL(bodies.pos);
    if (data.length <= LARGEST) {
      bodies.RL(data.length).raw(data);
      continue;
    }
    const pages = Math.ceil(data.length / PAGE);
    bodies.RL(BLOB).RLL(data.length).RL(pages, 0x20 + pages * 8, PAGE, data.length - (pages - 1) * PAGE, 0, 0);
    for (let i = 0; i < pages; i++) {
      const part = data.subarray(i * PAGE, (i + 1) * PAGE);
      const body = new ByteWriter(part.length + 32).RLL(data.length, i * PAGE).RL(i, pages).RLL(part.length).raw(part);
      segments.set(blob, segment('blob01', blob, body.bytes()));
      bodies.RL(blob++, part.length);
    }
  }
  // the bodies begin on a multiple of 16, counted from the segment's start
  const first = Math.ceil((0x30 + heads.pos) / 16);
  heads.raw(new Uint8Array(first * 16 - 0x30 - heads.pos).fill(0x62)).raw(bodies.bytes());
  segments.set(DATA, segment('_data_', DATA, heads.bytes(), { objAlign: first }));
  segments.set(DATA_INDEX, segment('datidx', DATA_INDEX, index.bytes()));
  segments.set(SCHEMAS, named('schdat', SCHEMAS, COMMON_SCHEMAS, ['AcDbDs::ID', 'Thumbnail_Data', 'AcDbDs::TreatedAsObjectData', 'AcDbDs::Legacy', 'AcDs:Indexable', 'AcDbDs::HandleAttribute']));
  segments.set(SOLID_SCHEMAS, named('schdat', SOLID_SCHEMAS, SOLID_DATA, ['AcDbDs::ID', 'ASM_Data']));
  segments.set(SCHEMA_INDEX, named('schidx', SCHEMA_INDEX, schemaIndex(), SCHEMA_NAMES));
  segments.set(SEARCH, segment('search', SEARCH, search([...records.keys()])));

  const count = Math.max(...segments.keys()) + 1;
  const listSize = Math.ceil((0x30 + count * 12) / 0x40) * 0x40;
  const places = new Map([[SEGMENTS, [HEADER, listSize]]]);
  let at = HEADER + listSize;
  for (const [number, bytes] of segments) {
    places.set(number, [at, bytes.length]);
    at += bytes.length;
  }
  const list = new ByteWriter();
  for (let i = 0; i < count; i++) {
    const [place, size] = places.get(i) ?? [0, 0];
    list.RLL(place).RL(size);
  }
  const out = new ByteWriter(at);
  out.RL(0x6472616a, 0x10080, 8, 2, 0, 1, HEADER, 0, count, SCHEMA_INDEX, DATA_INDEX, SEARCH, 0, at);
  out.zeros(HEADER - out.pos).raw(segment('segidx', SEGMENTS, list.bytes()));
  for (const bytes of segments.values()) out.raw(bytes);
  return out.bytes();
}

/// Where the record of each handle stands in the data index.
function search(handles: readonly number[]): Uint8Array {
  const out = new ByteWriter().RL(1, SOLID_SCHEMA).RLL(handles.length);
  handles.forEach((_, i) => out.RLL(i));
  out.RL(1, 0, handles.length);
  handles.forEach((handle, i) => out.RLL(handle, 1, i));
  return out.bytes();
}
