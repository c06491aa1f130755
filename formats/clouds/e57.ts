/// E57 files: scans of one project in one file, each with its place in the room. The file is cut into pages that
/// end with a checksum; an XML part at its end says which points there are and how their values are packed, and
/// packets hold them, value by value, as streams of bits.

import { SaxesParser } from 'saxes';
import { refuse } from '../../base/refusal';
import { bytesOf, pause, type Reading } from './bytes';
import { isPlace, type CloudFile, type CloudInfo } from './cloud';
import { crsOfWkt } from './crs-text';
import type { Keeper } from './keeper';

/**
 * Text holds only what stands directly in the element; that of inner elements goes to their own
 * nodes.
 */
interface Node {
  name: string;
  attributes: Record<string, string>;
  children: Node[];
  text: string;
}

/**
 * The order of `fields` matters: streams, buffers in a packet and values of a point are all
 * matched to them by index. scanOf lets through only scans with some fields and more than zero
 * points.
 */
interface Scan {
  offset: number; // physical byte of its points
  points: number;
  fields: Node[];
  place: (x: number, y: number, z: number) => [number, number, number];
  colors: [number, number][]; // least and most of red, green and blue
}

/**
 * Bytes read at once. A packet states its length in 16 bits, so it has 65,536 bytes at most, and a
 * full piece holds at least one whole packet.
 */
const PIECE = 4 * 1024 ** 2;
const LONGEST_XML = 256 * 1024 ** 2;
const SUM = 4; // bytes of a page's checksum

/**
 * Reads the header and the XML alone, no points. One scan with colour or intensity is enough to
 * announce it for the cloud. The units stand after the spread, so that they override those of the
 * WKT.
 */
export async function readE57Info(file: CloudFile): Promise<Partial<CloudInfo>> {
  const { scans, wkt } = await headerOf(file);
  const has = (name: string) => scans.some(({ fields }) => fields.some((field) => field.name === name));
  const crs = wkt ? crsOfWkt(wkt) : {};
  // lengths are metres, whatever the system says
  return { count: scans.reduce((sum, { points }) => sum + points, 0), estimate: false, color: has('colorRed'), intensity: has('intensity'), ...crs, unit: 'm', zUnit: 'm' };
}

/**
 * Returns the points taken from the packets, also those that the taker then drops as invalid or
 * too far away. It is less than the header states where a section ends early.
 */
export async function scanE57(file: CloudFile, keeper: Keeper, { signal, progress }: Reading): Promise<number> {
  const { pages, scans } = await headerOf(file);
  const all = scans.reduce((sum, { points }) => sum + points, 0);
  let read = 0;
  for (const scan of scans) {
    const streams = scan.fields.map(streamOf);
    const take = taker(scan, streams, keeper);
    // without a value that takes room, the file would hold as many points as it likes to state
    if (streams.every((stream) => stream.ready() === Infinity)) refuse('pc.broken', { name: file.name });
    // A section begins with 32 bytes: its kind, at byte 8 its length and at byte 16 the physical
    // place of its first packet. Places go through `logical` before they are compared or read.
    const section = await pages.read(pages.logical(scan.offset), 32);
    const head = new DataView(section.buffer, section.byteOffset, section.length);
    if (section.length < 32 || section[0] !== 1) refuse('pc.broken', { name: file.name });
    const end = pages.logical(scan.offset) + Number(head.getBigUint64(8, true));
    let at = pages.logical(Number(head.getBigUint64(16, true)));
    for (let left = scan.points; left > 0 && at < end; ) {
      signal?.throwIfAborted();
      const piece = await pages.read(at, Math.min(PIECE, end - at));
      const view = new DataView(piece.buffer, piece.byteOffset, piece.length);
      let from = 0;
      // The stated length is one less than the real one. A packet cut off by the end of the piece
      // is left alone, and the next piece begins with it.
      while (from + 4 <= piece.length) {
        const length = view.getUint16(from + 2, true) + 1;
        if (from + length > piece.length) break;
        if (piece[from] === 1) feed(piece, view, from, streams);
        from += length;
        // A packet may bring more values of one field than of another, so only points with a value
        // in every stream are taken; the rest waits. `left` also keeps padding from passing for
        // points: three values of one bit fill a byte, which looks like eight.
        const ready = Math.min(left, ...streams.map((stream) => stream.ready()));
        for (let n = 0; n < ready; n++) take();
        left -= ready;
        read += ready;
      }
      if (!from) break; // a packet that never ends
      at += from;
      if (progress) await pause(progress, read / all);
    }
  }
  return read;
}

/// The pages without their checksums, which make one long run of bytes.
class Pages {
  constructor(
    private readonly file: CloudFile,
    private readonly size: number,
  ) {}

  /**
   * With pages of 1024 bytes, physical byte 2058 is byte 10 of the third page, and so 2 * 1020 +
   * 10 = 2050 here.
   */
  logical(physical: number): number {
    return Math.floor(physical / this.size) * (this.size - SUM) + (physical % this.size);
  }

  /**
   * Reads whole pages and cuts out what was asked for; at the end of the file that can be less.
   * With 1020 bytes a page, 100 bytes from 1000 on take the first two pages. The result is a
   * window on a larger buffer, so a DataView on it needs its `byteOffset`.
   */
  async read(from: number, length: number): Promise<Uint8Array> {
    const body = this.size - SUM;
    const first = Math.floor(from / body);
    const last = Math.floor((from + length - 1) / body) + 1;
    const raw = await bytesOf(this.file, first * this.size, last * this.size);
    const out = new Uint8Array(Math.ceil(raw.length / this.size) * body);
    let to = 0;
    for (let at = 0; at < raw.length; at += this.size) {
      const part = raw.subarray(at, Math.min(at + body, raw.length));
      out.set(part, to);
      to += part.length;
    }
    const start = from - first * body;
    return out.subarray(start, Math.min(start + length, to));
  }
}

async function headerOf(file: CloudFile): Promise<{ pages: Pages; scans: Scan[]; wkt?: string }> {
  const head = await bytesOf(file, 0, 48);
  if (head.length < 48) refuse('pc.broken', { name: file.name });
  const view = new DataView(head.buffer);
  const number = (at: number) => Number(view.getBigUint64(at, true));
  const size = number(40);
  const length = number(32);
  // Pages of more than 64 bytes also mean that the 48 bytes read above lie before the first
  // checksum.
  if (!(size > 64 && size <= 1024 ** 2) || !(length > 0 && length < LONGEST_XML)) refuse('pc.broken', { name: file.name });
  const pages = new Pages(file, size);
  const xml = new TextDecoder().decode(await pages.read(pages.logical(number(24)), length));
  const root = treeOf(xml) ?? refuse('pc.broken', { name: file.name });
  const scans = (child(root, 'data3D')?.children ?? []).flatMap((scan) => scanOf(scan) ?? []);
  return { pages, scans, wkt: child(root, 'coordinateMetadata')?.text.trim() || undefined };
}

function scanOf(scan: Node): Scan | null {
  const points = child(scan, 'points');
  const fields = child(points, 'prototype')?.children ?? [];
  const count = Number(points?.attributes.recordCount);
  // A missing or unreadable count is NaN, which fails this comparison just as zero does.
  if (!points || !fields.length || !(count > 0)) return null;
  const value = (node: Node | undefined, name: string, otherwise: number) => Number(child(node, name)?.text || otherwise);
  const limits = child(scan, 'colorLimits');
  // The scan's colour limits come first, then the field's own range, then 0 to 255.
  const colors = ['Red', 'Green', 'Blue'].map((part): [number, number] => {
    const field = fields.find(({ name }) => name === `color${part}`)?.attributes;
    return [value(limits, `color${part}Minimum`, Number(field?.minimum ?? 0)), value(limits, `color${part}Maximum`, Number(field?.maximum ?? 255))];
  });
  const pose = child(scan, 'pose');
  const turn = child(pose, 'rotation');
  // Without a pose this is w = 1 and the rest 0, which leaves points where they are. With w and k
  // both √½, (1, 0, 0) turns to (0, 1, 0).
  const [w, i, j, k] = ['w', 'x', 'y', 'z'].map((name) => value(turn, name, name === 'w' ? 1 : 0));
  const [tx, ty, tz] = ['x', 'y', 'z'].map((name) => value(child(pose, 'translation'), name, 0));
  return {
    offset: Number(points.attributes.fileOffset),
    points: count,
    fields,
    colors,
    // a turn by the unit quaternion w + xi + yj + zk
    place: (x, y, z) => [
      (1 - 2 * (j * j + k * k)) * x + 2 * (i * j - w * k) * y + 2 * (i * k + w * j) * z + tx,
      2 * (i * j + w * k) * x + (1 - 2 * (i * i + k * k)) * y + 2 * (j * k - w * i) * z + ty,
      2 * (i * k - w * j) * x + 2 * (j * k + w * i) * y + (1 - 2 * (i * i + j * j)) * z + tz,
    ],
  };
}

/// Takes one point: the next value of each stream.
function taker({ fields, colors, place }: Scan, streams: Stream[], keeper: Keeper): () => void {
  const values = new Float64Array(fields.length);
  const find = (name: string) => fields.findIndex((field) => field.name === name);
  const [x, y, z] = ['cartesianX', 'cartesianY', 'cartesianZ'].map(find);
  const [range, azimuth, elevation] = ['sphericalRange', 'sphericalAzimuth', 'sphericalElevation'].map(find);
  const invalid = x >= 0 ? find('cartesianInvalidState') : find('sphericalInvalidState');
  const intensity = find('intensity');
  const color = ['colorRed', 'colorGreen', 'colorBlue'].map(find);
  const part = (n: number) => {
    const [least, most] = colors[n];
    // With limits of 0 and 65535, 32768 becomes 128. The keeper thus gets words of 8 bits whatever
    // the file has; a missing colour is 0, and equal limits don't divide by zero.
    return color[n] < 0 ? 0 : Math.round(Math.max(0, Math.min(1, (values[color[n]] - least) / (most - least || 1))) * 255);
  };
  return () => {
    // Every stream gives its value before anything is decided. Leaving early would put the streams
    // out of step, and later points would mix values of different ones.
    for (let at = 0; at < streams.length; at++) values[at] = streams[at].take();
    if (invalid >= 0 && values[invalid]) return;
    let local: [number, number, number];
    if (x >= 0) local = [values[x], values[y], values[z]];
    else {
      // The distance in the plan; elevation is counted from the horizontal. Where the fields are
      // missing too, the sums give NaN, which isPlace turns down.
      const level = values[range] * Math.cos(values[elevation]);
      local = [level * Math.cos(values[azimuth]), level * Math.sin(values[azimuth]), values[range] * Math.sin(values[elevation])];
    }
    const [px, py, pz] = place(...local);
    if (!isPlace(px, py, pz)) return;
    // The box takes in points that aren't kept, so this comes before `wants`, which counts its
    // calls and must be asked once a point.
    keeper.bounds.add(px, py, pz);
    if (keeper.wants()) keeper.put(px, py, pz, part(0), part(1), part(2), intensity < 0 ? 0 : values[intensity]);
  };
}

/// Hands the buffers of a data packet to the streams of their fields.
function feed(piece: Uint8Array, view: DataView, from: number, streams: Stream[]): void {
  const many = view.getUint16(from + 4, true);
  // The lengths of the buffers, two bytes each, stand before the buffers themselves: with three
  // fields these begin 12 bytes into the packet.
  let at = from + 6 + many * 2;
  for (let n = 0; n < many; n++) {
    const length = view.getUint16(from + 6 + n * 2, true);
    streams[n]?.add(piece.subarray(at, at + length));
    at += length;
  }
}

/**
 * `take` doesn't check for the end, so `ready` must have promised the value.
 */
interface Stream {
  add(bytes: Uint8Array): void;
  ready(): number; // values that can be taken
  take(): number;
}

/// The values of one field: floats, or whole numbers in as many bits as their range needs, packed without gaps.
function streamOf({ attributes }: Node): Stream {
  const { type = 'Float', precision } = attributes;
  const scale = type === 'ScaledInteger' ? Number(attributes.scale ?? 1) : 1;
  const shift = type === 'ScaledInteger' ? Number(attributes.offset ?? 0) : 0;
  const float = type === 'Float';
  const least = Number(attributes.minimum ?? -(2 ** 63));
  const most = Number(attributes.maximum ?? 2 ** 63);
  // From 0 to 2047 takes 11 bits. Where least and most are equal nothing is stored: the stream
  // never runs out and repeats that one value. The bounds go to bitsOf as text, because doubles
  // can't hold all whole numbers of 64 bits.
  const bits = float ? (precision === 'single' ? 32 : 64) : most > least ? bitsOf(attributes.minimum, attributes.maximum) : 0;
  let bytes = new Uint8Array();
  let view = new DataView(bytes.buffer);
  let at = 0; // bit
  return {
    add(more) {
      // Values may run on from one packet into the next, so unread bytes are kept. After one value
      // of 12 bits the first byte goes, and `at` becomes 4.
      const left = bytes.subarray(at >> 3);
      const joined = new Uint8Array(left.length + more.length);
      joined.set(left);
      joined.set(more, left.length);
      bytes = joined;
      view = new DataView(joined.buffer);
      at &= 7;
    },
    ready: () => (bits ? Math.floor((bytes.length * 8 - at) / bits) : Infinity),
    take() {
      if (!bits) return least * scale + shift;
      const byte = at >> 3;
      const skip = at & 7;
      at += bits;
      // Floats begin on whole bytes, since `at` grows by 32 or 64 from zero.
      if (float) return bits === 32 ? view.getFloat32(byte, true) : view.getFloat64(byte, true);
      let value = 0;
      // The quick way, for values that lie within four bytes that are all there.
      if (bits + skip <= 32 && byte + 4 <= bytes.length) {
        value = view.getUint32(byte, true) >>> skip;
        if (bits < 32) value &= 2 ** bits - 1;
        value >>>= 0;
      } else {
        // Byte by byte, lowest bits first: 30 bits from bit 4 on come as 4, 8, 8, 8 and 2. It
        // multiplies because shifts work on 32 bits only.
        for (let got = 0, from = byte, off = skip; got < bits; from++, off = 0) {
          const many = Math.min(8 - off, bits - got);
          value += ((bytes[from] >> off) & ((1 << many) - 1)) * 2 ** got;
          got += many;
        }
      }
      // What is stored counts from the minimum: with a minimum of -1000 and a scale of 0.001, a
      // stored 1500 is 0.5.
      return (value + least) * scale + shift;
    },
  };
}

/// Bits that tell apart all whole numbers from a least to a most one.
const bitsOf = (least = String(-(2n ** 63n)), most = String(2n ** 63n - 1n)): number => (BigInt(most) - BigInt(least)).toString(2).length;

/**
 * Takes undefined as well, so lookups can be chained through parts that a file leaves out.
 */
const child = (node: Node | undefined, name: string): Node | undefined => node?.children.find((each) => each.name === name);

function treeOf(xml: string): Node | null {
  const parser = new SaxesParser();
  const open: Node[] = [];
  let root: Node | null = null;
  let bad = false;
  // With a handler of its own the parser goes on after an error instead of throwing, and the tree
  // is given up at the end.
  parser.on('error', () => (bad = true));
  parser.on('opentag', ({ name, attributes }) => {
    const node: Node = { name, attributes: attributes as Record<string, string>, children: [], text: '' };
    open.at(-1)?.children.push(node);
    root ??= node;
    // The last of `open` is the element being read: it receives the children and text that come
    // until its closing tag.
    open.push(node);
  });
  const text = (more: string) => {
    const node = open.at(-1);
    if (node) node.text += more;
  };
  parser.on('text', text);
  parser.on('cdata', text);
  parser.on('closetag', () => void open.pop());
  // Closing also reports elements left open, so `bad` is settled only after it.
  parser.write(xml).close();
  return bad ? null : root;
}
