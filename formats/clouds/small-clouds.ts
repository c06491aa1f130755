/// Small point cloud files, byte by byte as their standards have them, for tests.

export interface SmallPoint {
  x: number;
  y: number;
  z: number;
  rgb?: readonly [number, number, number]; // 0 … 255
  intensity?: number;
  code?: number;
}

const BASE = [20, 28, 26, 34, 57, 63, 30, 36, 38, 59, 67]; // bytes of a LAS record, by format
/**
 * Where red begins within a point record; green and blue follow, two bytes each. A format without
 * an entry here gets no colours, even when its points have rgb.
 */
const COLOR_AT: Record<number, number> = { 2: 20, 3: 28, 5: 28, 7: 30, 8: 30, 10: 30 };

export interface LasOptions {
  format?: number;
  scale?: number;
  offset?: readonly [number, number, number];
  wkt?: string;
  keys?: number[]; // a GeoTIFF directory
}

export function lasFile(points: readonly SmallPoint[], { format = 2, scale = 0.001, offset = [0, 0, 0], wkt, keys }: LasOptions = {}): Uint8Array {
  const records: [id: number, body: Uint8Array][] = [];
  if (wkt) records.push([2112, new TextEncoder().encode(`${wkt}\0`)]);
  if (keys) records.push([34735, new Uint8Array(Uint16Array.from(keys).buffer)]);
  // The points come after 375 bytes of header and, for each record, 54 bytes and its body. With
  // four keys and no wkt that is 375 + 54 + 8 = 437. The loop that writes the records steps by the
  // same sum, so it ends exactly here.
  const start = 375 + records.reduce((sum, [, body]) => sum + 54 + body.length, 0);
  const length = BASE[format];
  const bytes = new Uint8Array(start + points.length * length);
  const view = new DataView(bytes.buffer);
  const text = (at: number, value: string) => bytes.set(new TextEncoder().encode(value), at);
  text(0, 'LASF');
  bytes[24] = 1;
  bytes[25] = 4;
  view.setUint16(94, 375, true);
  view.setUint32(96, start, true);
  view.setUint32(100, records.length, true);
  bytes[104] = format;
  view.setUint16(105, length, true);
  view.setBigUint64(247, BigInt(points.length), true);
  for (let k = 0; k < 3; k++) {
    view.setFloat64(131 + k * 8, scale, true);
    view.setFloat64(155 + k * 8, offset[k], true);
    // A typed array sorts by number, so its ends are the least and the greatest value. Without
    // points both become 0.
    const values = Float64Array.from(points, (point) => [point.x, point.y, point.z][k]).sort();
    view.setFloat64(179 + k * 16, values.at(-1) ?? 0, true);
    view.setFloat64(187 + k * 16, values[0] ?? 0, true);
  }
  let at = 375;
  for (const [id, body] of records) {
    text(at + 2, 'LASF_Projection');
    view.setUint16(at + 18, id, true);
    view.setUint16(at + 20, body.length, true);
    bytes.set(body, at + 54);
    at += 54 + body.length;
  }
  for (const { x, y, z, rgb, intensity = 0, code = 0 } of points) {
    // Coordinates are stored as whole steps of scale, counted from offset: 1.5 with scale 0.001
    // and offset 1 becomes 500. The result has to fit in a signed 32-bit number.
    [x, y, z].forEach((value, k) => view.setInt32(at + k * 4, Math.round((value - offset[k]) / scale), true));
    view.setUint16(at + 12, intensity, true);
    bytes[at + (format >= 6 ? 16 : 15)] = code;
    const color = COLOR_AT[format];
    // 257 stretches a byte over 16 bits: 255 becomes 65535, and 0 stays 0.
    if (color && rgb) rgb.forEach((part, k) => view.setUint16(at + color + k * 2, part * 257, true));
    at += length;
  }
  return bytes;
}

/// A scan whose x is a float and whose other values are whole numbers of few bits, in packets of a few points,
/// so that values run over the ends of bytes and packets.
export function e57File(points: readonly SmallPoint[], pose = ''): Uint8Array {
  const SECTION = 48;
  const floats: number[] = [];
  const streams: number[][] = [floats, [], [], [], [], []]; // bytes of x; bits of the others
  const bits = (list: number[], value: number, many: number) => {
    // Lowest bit first: 5 in three bits gives 1, 0, 1.
    for (let k = 0; k < many; k++) list.push(Math.floor(value / 2 ** k) % 2);
  };
  for (const { x, y, z, rgb = [0, 0, 0] } of points) {
    floats.push(...new Uint8Array(Float64Array.of(x).buffer));
    // Counted from the least value, so that nothing in range is negative: 1.5 becomes 1500 + 50000
    // = 51500. The greatest, 100000, still fits in 17 bits.
    bits(streams[1], Math.round(y * 1000) + 50000, 17); // −50000 … 50000 mm
    bits(streams[2], Math.round(z * 1000) + 50000, 17);
    rgb.forEach((part, k) => bits(streams[3 + k], part, 8));
  }
  const packed = streams.map((list, n) => {
    if (!n) return list;
    // The first of eight bits is the lowest of its byte; a last byte that isn't full has zeros
    // above.
    return Array.from({ length: Math.ceil(list.length / 8) }, (_, at) => list.slice(at * 8, at * 8 + 8).reduce((sum, bit, k) => sum + bit * 2 ** k, 0));
  });
  const packets: number[] = [];
  const longest = Math.max(...packed.map((list) => list.length));
  // 40 bytes hold five whole x, but 18 whole y and 14 bits of another, which goes on in the next
  // packet. x is the longest stream; once the others have run out they add empty slices.
  for (let from = 0; from < longest; from += 40) {
    const parts = packed.map((list) => list.slice(from, from + 40));
    const body = [...parts.flatMap(({ length }) => [length & 255, length >> 8]), ...parts.flat()];
    while ((6 + body.length) % 4) body.push(0);
    const length = 6 + body.length - 1;
    packets.push(1, 0, length & 255, length >> 8, streams.length, 0, ...body);
  }
  // A reader works out the number of bits from minimum and maximum, so these have to agree with
  // the 17 bits and the 50000 above.
  const integer = (name: string) => `<${name} type="ScaledInteger" minimum="-50000" maximum="50000" scale="0.001"/>`;
  const color = (name: string) => `<${name} type="Integer" minimum="0" maximum="255"/>`;
  const xml = `<?xml version="1.0" encoding="UTF-8"?>
<e57Root type="Structure" xmlns="http://www.astm.org/COMMIT/E57/2010-e57-v1.0"><data3D type="Vector"><vectorChild type="Structure">${pose}
<points type="CompressedVector" fileOffset="${SECTION}" recordCount="${points.length}"><prototype type="Structure">
<cartesianX type="Float"/>${integer('cartesianY')}${integer('cartesianZ')}${['colorRed', 'colorGreen', 'colorBlue'].map(color).join('')}
</prototype></points></vectorChild></data3D></e57Root>`;

  // The length of the string stands for its length in bytes, which holds as long as pose is ASCII.
  const body = new Uint8Array(SECTION + 32 + packets.length + xml.length);
  const view = new DataView(body.buffer);
  // A page of 1024 bytes carries 1020 bytes of body, so an offset grows by 4 for each full page
  // before it: 2050 becomes 2058.
  const physical = (at: number) => Math.floor(at / 1020) * 1024 + (at % 1020);
  body.set(new TextEncoder().encode('ASTM-E57'));
  view.setUint32(8, 1, true);
  view.setBigUint64(24, BigInt(physical(SECTION + 32 + packets.length)), true);
  view.setBigUint64(32, BigInt(xml.length), true);
  view.setBigUint64(40, 1024n, true);
  body[SECTION] = 1;
  view.setBigUint64(SECTION + 8, BigInt(32 + packets.length), true);
  view.setBigUint64(SECTION + 16, BigInt(physical(SECTION + 32)), true);
  body.set(packets, SECTION + 32);
  body.set(new TextEncoder().encode(xml), SECTION + 32 + packets.length);
  const file = new Uint8Array(Math.ceil(body.length / 1020) * 1024);
  for (let at = 0; at * 1020 < body.length; at++) file.set(body.subarray(at * 1020, at * 1020 + 1020), at * 1024);
  view.setBigUint64(16, BigInt(file.length), true);
  return file;
}
