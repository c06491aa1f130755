/// Registered scans as an E57 file (ASTM E2807). Each scan stays a scan of its own: its points as they were, and a
/// pose that puts them in place. The file is cut into pages of 1024 bytes that end with a checksum; offsets
/// that the file names count these, those used here don't.

import { apply, type Matrix } from './rigid';
import { countUp, type Exported, type ExportItem, type ExportOptions, METRES } from './scan-export';

const PAGE = 1024;
const BODY = PAGE - 4;
const PACKET = 65_536; // bytes a data packet has at most

interface Field {
  name: string;
  type: string; // attributes of the prototype's element
  size: number; // bytes of a value
  bytes(from: number, to: number): Uint8Array;
}

export async function writeE57(items: readonly ExportItem[], { name = 'Registered scans', step }: ExportOptions = {}): Promise<Exported> {
  const pages = new PageWriter();
  pages.write(new Uint8Array(48)); // the header, known in the end
  const scans: string[] = [];
  let count = 0;
  for (const [n, item] of items.entries()) {
    await step?.(n, 0);
    const cloud = item.all ? await item.all() : item.cloud;
    const metres = METRES[cloud.unit] ?? 1; // lengths are metres in this format
    const points = metres === 1 ? cloud.pos : cloud.pos.map((value) => value * metres);
    const fields = fieldsOf(points, cloud.rgb, cloud.inten);
    count = countUp(count, cloud.n);
    const offset = pages.physical();
    await writePoints(pages, cloud.n, fields, async (fraction) => step?.(n, fraction));
    const place = apply(item.M, cloud.origin).map((value) => value * metres);
    scans.push(`<vectorChild type="Structure"><guid type="String">${guid()}</guid><name type="String">${cdata(item.name)}</name>${pose(item.M, place)}${limits(fields)}
<points type="CompressedVector" fileOffset="${offset}" recordCount="${cloud.n}"><prototype type="Structure">${fields.map((field) => `<${field.name} ${field.type}/>`).join('')}</prototype><codecs type="Vector" allowHeterogeneousChildren="1"/></points></vectorChild>`);
  }
  const xml = new TextEncoder().encode(`<?xml version="1.0" encoding="UTF-8"?>
<e57Root type="Structure" xmlns="http://www.astm.org/COMMIT/E57/2010-e57-v1.0"><formatName type="String">ASTM E57 3D Imaging Data File</formatName><guid type="String">${guid()}</guid><versionMajor type="Integer">1</versionMajor><versionMinor type="Integer">0</versionMinor><description type="String">${cdata(name)}</description>
<data3D type="Vector" allowHeterogeneousChildren="1">${scans.join('\n')}</data3D><images2D type="Vector" allowHeterogeneousChildren="1"/></e57Root>`);
  const at = pages.physical();
  pages.write(xml);
  const head = new DataView(new ArrayBuffer(48));
  new Uint8Array(head.buffer).set(new TextEncoder().encode('ASTM-E57'));
  head.setUint32(8, 1, true); // version 1.0
  head.setBigUint64(24, BigInt(at), true);
  head.setBigUint64(32, BigInt(xml.length), true);
  head.setBigUint64(40, BigInt(PAGE), true);
  return { blob: pages.finish((size) => {
    head.setBigUint64(16, BigInt(size), true);
    return new Uint8Array(head.buffer);
  }), count };
}

function fieldsOf(points: Float32Array, rgb?: Uint8Array, inten?: Uint16Array): Field[] {
  const each = (name: string, type: string, size: number, value: (view: DataView, at: number, n: number) => void): Field => ({
    name,
    type,
    size,
    bytes(from, to) {
      const view = new DataView(new ArrayBuffer((to - from) * size));
      for (let n = from, at = 0; n < to; n++, at += size) value(view, at, n);
      return new Uint8Array(view.buffer);
    },
  });
  const coordinate = (letter: string, k: number) => each(`cartesian${letter}`, 'type="Float" precision="single"', 4, (view, at, n) => view.setFloat32(at, points[n * 3 + k], true));
  const colour = (channel: string, k: number) => each(`color${channel}`, 'type="Integer" minimum="0" maximum="255"', 1, (view, at, n) => view.setUint8(at, rgb![n * 3 + k]));
  return [
    ...['X', 'Y', 'Z'].map(coordinate),
    ...(rgb ? ['Red', 'Green', 'Blue'].map(colour) : []),
    ...(inten ? [each('intensity', 'type="Integer" minimum="0" maximum="65535"', 2, (view, at, n) => view.setUint16(at, inten[n], true))] : []),
  ];
}

/// A section of points: its head, an index of one entry, and packets that hold some thousand records each, field by
/// field. Sizes are known beforehand, so that it is written in one go.
async function writePoints(pages: PageWriter, count: number, fields: Field[], step: (fraction: number) => Promise<void>): Promise<void> {
  const record = fields.reduce((sum, { size }) => sum + size, 0);
  const frame = 6 + fields.length * 2;
  const room = Math.floor((PACKET - frame - 3) / record);
  const packed = (records: number) => Math.ceil((frame + records * record) / 4) * 4;
  const whole = Math.floor(count / room);
  const data = whole * packed(room) + (count % room ? packed(count % room) : 0);
  const start = pages.logical;

  const head = new DataView(new ArrayBuffer(64));
  head.setUint8(0, 1); // a section of points
  head.setBigUint64(8, BigInt(64 + data), true);
  head.setBigUint64(16, BigInt(pages.physical(start + 64)), true);
  head.setBigUint64(24, BigInt(pages.physical(start + 32)), true);
  head.setUint16(32 + 2, 31, true); // the index: its length less one, and one entry
  head.setUint16(32 + 4, 1, true);
  head.setBigUint64(32 + 24, BigInt(pages.physical(start + 64)), true);
  pages.write(new Uint8Array(head.buffer));

  for (let from = 0; from < count; from += room) {
    const to = Math.min(count, from + room);
    const packet = new Uint8Array(packed(to - from));
    const view = new DataView(packet.buffer);
    packet[0] = 1; // data
    view.setUint16(2, packet.length - 1, true);
    view.setUint16(4, fields.length, true);
    let at = frame;
    for (const [k, field] of fields.entries()) {
      const bytes = field.bytes(from, to);
      view.setUint16(6 + k * 2, bytes.length, true);
      packet.set(bytes, at);
      at += bytes.length;
    }
    pages.write(packet);
    await step(to / count);
  }
}

class PageWriter {
  logical = 0;
  private readonly full: Uint8Array<ArrayBuffer>[] = []; // many pages each
  private buffer = new Uint8Array(PAGE * 1024);
  private at = 0; // in the buffer, checksums counted

  physical(logical = this.logical): number {
    return Math.floor(logical / BODY) * PAGE + (logical % BODY);
  }

  write(bytes: Uint8Array): void {
    for (let from = 0; from < bytes.length; ) {
      const within = this.at % PAGE;
      const take = Math.min(BODY - within, bytes.length - from);
      this.buffer.set(bytes.subarray(from, from + take), this.at);
      from += take;
      this.at += take;
      this.logical += take;
      if (within + take === BODY) this.seal();
    }
  }

  /// The last page is filled up, and the header put into the first one.
  finish(header: (size: number) => Uint8Array): Blob {
    if (this.at % PAGE) {
      this.at += BODY - (this.at % PAGE);
      this.seal();
    }
    const parts = [...this.full, this.buffer.subarray(0, this.at)];
    parts[0].set(header(parts.reduce((sum, { length }) => sum + length, 0)));
    checksum(parts[0], 0);
    return new Blob(parts, { type: 'application/octet-stream' });
  }

  private seal(): void {
    checksum(this.buffer, this.at - BODY);
    this.at += 4;
    if (this.at < this.buffer.length) return;
    this.full.push(this.buffer);
    this.buffer = new Uint8Array(this.buffer.length);
    this.at = 0;
  }
}

const CRC = Uint32Array.from({ length: 256 }, (_, n) => {
  let value = n;
  for (let k = 0; k < 8; k++) value = value & 1 ? (value >>> 1) ^ 0x82f63b78 : value >>> 1; // CRC-32C, Castagnoli
  return value;
});

/// Of a page, behind it, with its highest byte first.
function checksum(bytes: Uint8Array, page: number): void {
  let crc = 0xffffffff;
  for (let at = page; at < page + BODY; at++) crc = CRC[(crc ^ bytes[at]) & 255] ^ (crc >>> 8);
  new DataView(bytes.buffer, bytes.byteOffset).setUint32(page + BODY, ~crc >>> 0);
}

/// The turn as a unit quaternion, out of the largest of its four parts, and the shift.
function pose(M: Matrix, [x, y, z]: number[]): string {
  const [a, b, c, , d, e, f, , g, h, i] = M;
  const squares = [1 + a + e + i, 1 + a - e - i, 1 - a + e - i, 1 - a - e + i];
  const largest = squares.indexOf(Math.max(...squares));
  const s = 2 * Math.sqrt(squares[largest]);
  const quaternion = [
    [s / 4, (h - f) / s, (c - g) / s, (d - b) / s],
    [(h - f) / s, s / 4, (b + d) / s, (c + g) / s],
    [(c - g) / s, (b + d) / s, s / 4, (f + h) / s],
    [(d - b) / s, (c + g) / s, (f + h) / s, s / 4],
  ][largest];
  const part = (name: string, value: number) => `<${name} type="Float">${value}</${name}>`;
  const rotation = ['w', 'x', 'y', 'z'].map((letter, k) => part(letter, quaternion[k])).join('');
  return `<pose type="Structure"><rotation type="Structure">${rotation}</rotation><translation type="Structure">${part('x', x)}${part('y', y)}${part('z', z)}</translation></pose>`;
}

function limits(fields: Field[]): string {
  const has = (name: string) => fields.some((field) => field.name === name);
  const range = (name: string, most: number) => `<${name}Minimum type="Integer">0</${name}Minimum><${name}Maximum type="Integer">${most}</${name}Maximum>`;
  return [
    has('colorRed') && `<colorLimits type="Structure">${['Red', 'Green', 'Blue'].map((channel) => range(`color${channel}`, 255)).join('')}</colorLimits>`,
    has('intensity') && `<intensityLimits type="Structure">${range('intensity', 65535)}</intensityLimits>`,
  ].filter(Boolean).join('');
}

const guid = () => `{${crypto.randomUUID()}}`;

const cdata = (text: string) => `<![CDATA[${text.replaceAll(']]>', ']]]]><![CDATA[>').replace(/\p{Cc}/gu, '')}]]>`;
