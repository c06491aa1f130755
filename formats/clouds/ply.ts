/// PLY files: the vertices of a cloud or a mesh, as text or as bytes of either order.

import { refuse } from '../../base/refusal';
import { bytesOf, Bytes, eachLine, pause, type Reading } from './bytes';
import { isPlace, type CloudFile, type CloudInfo } from './cloud';
import type { Keeper } from './keeper';
import { numbersOf } from './numbers';

/**
 * A scalar property has no `list`; for a list property `type` is the type of each item.
 */
interface Property {
  name: string;
  type: Type;
  list?: Type; // the type of its count
}

interface Header {
  format: 'ascii' | 'little' | 'big';
  before: { count: number; properties: Property[] }[]; // elements that stand before the vertices
  /**
   * Held to what the file's size can carry, so it may be lower than the header states; `cut` then
   * tells that it was lowered.
   */
  count: number;
  cut: boolean;
  properties: Property[];
  start: number; // byte of the body
}

/**
 * The digit is the size in bytes: sizeOf and skipRow read it off the name, so a new type must keep
 * this shape.
 */
type Type = 'i1' | 'u1' | 'i2' | 'u2' | 'i4' | 'u4' | 'f4' | 'f8';

const TYPES: Record<string, Type> = {
  char: 'i1', int8: 'i1', uchar: 'u1', uint8: 'u1', short: 'i2', int16: 'i2', ushort: 'u2', uint16: 'u2',
  int: 'i4', int32: 'i4', uint: 'u4', uint32: 'u4', float: 'f4', float32: 'f4', double: 'f8', float64: 'f8',
};
/**
 * A header that doesn't end within these bytes is refused, since headerOf then finds no
 * end_header.
 */
const LONGEST_HEADER = 65536;

export async function readPlyInfo(file: CloudFile): Promise<Partial<CloudInfo>> {
  const { count, cut, properties } = await headerOf(file);
  const { red, intensity, code } = placesOf(properties);
  return { count, cut, color: red.every((at) => at >= 0), intensity: intensity >= 0, classes: code >= 0 };
}

/**
 * Returns the number of rows read, which includes those that taker leaves out for their
 * coordinates.
 */
export async function scanPly(file: CloudFile, keeper: Keeper, { signal, progress }: Reading): Promise<number> {
  const header = await headerOf(file);
  const { count, properties } = header;
  const places = placesOf(properties);
  const values = new Float64Array(properties.length);
  const take = taker(places, keeper, properties[places.red[0]]?.type);
  let read = 0;
  if (header.format === 'ascii') {
    // In text each row of an earlier element fills one line, so their counts add up to the lines
    // to pass over.
    let skip = header.before.reduce((sum, each) => sum + each.count, 0);
    const row = new Float64Array(Math.max(64, properties.length));
    await eachLine(
      file,
      header.start,
      (line) => {
        if (skip-- > 0) return true;
        // A line with too few numbers gives no point but still counts as read.
        if (numbersOf(line, row) >= properties.length) take(row);
        return ++read < count;
      },
      signal,
      progress,
    );
    return read;
  }
  const little = header.format === 'little';
  const body = new Bytes(file, header.start);
  // Rows of fixed size are passed in one jump. Rows with lists must be walked one by one, and the
  // walk ends as soon as skipRow finds no more bytes, however many rows the header states.
  for (const { count: rows, properties: each } of header.before) {
    const size = sizeOf(each);
    if (size) body.skip(size * rows);
    else for (let row = 0; row < rows && (await skipRow(body, each, little)); row++);
  }
  const size = sizeOf(properties);
  if (!size) refuse('pc.broken', { name: file.name }); // a vertex with a list is no point of a cloud
  const readers = properties.map(({ type }) => readerOf(type, little));
  // Each offset is the sum of the sizes before it: float x, float y, double z, uchar red give 0,
  // 4, 8, 16.
  const offsets = properties.map((_, at) => sizeOf(properties.slice(0, at)));
  while (read < count && (await body.fill(size))) {
    signal?.throwIfAborted();
    // Takes only whole rows that are at hand: with 100 bytes left and rows of 19 that is 5, and
    // the other 5 bytes wait for the next fill.
    const many = Math.min(count - read, Math.floor(body.left() / size));
    for (let row = 0; row < many; row++, body.at += size) {
      for (let at = 0; at < readers.length; at++) values[at] = readers[at](body.view, body.at + offsets[at]);
      take(values);
    }
    read += many;
    if (progress) await pause(progress, body.done());
  }
  return read;
}

/**
 * Builds the function that hands one row to the keeper. The caller uses the same array again for
 * the next row, so only single numbers are passed on.
 */
function taker({ x, y, z, red, intensity, code }: ReturnType<typeof placesOf>, keeper: Keeper, colorType: Type | undefined) {
  // Float colours run from 0 to 1 and are stretched, so 0.5 becomes 128; integers pass unchanged.
  // The type of red decides for all three channels.
  const scale = colorType?.startsWith('f') ? 255 : 1;
  const word = (values: Float64Array, at: number) => (at < 0 ? 0 : Math.round(values[at] * scale));
  return (values: Float64Array) => {
    const [px, py, pz] = [values[x], values[y], values[z]];
    if (!isPlace(px, py, pz)) return;
    // Keeps the class within 0 to 255, the range counted in `codes`: 300 becomes 44.
    const cls = code < 0 ? 0 : values[code] & 255;
    // Bounds and class counts come before the question whether the keeper wants the point, so they
    // also cover points that are thinned out.
    keeper.bounds.add(px, py, pz);
    keeper.codes[cls]++;
    if (keeper.wants()) keeper.put(px, py, pz, word(values, red[0]), word(values, red[1]), word(values, red[2]), intensity < 0 ? 0 : values[intensity], cls);
  };
}

function placesOf(properties: readonly Property[]) {
  // Patterns are tried in order of preference, so a property `red` wins over an `r` that stands
  // before it. -1 means that no name fits.
  const find = (...names: RegExp[]) => names.map((each) => properties.findIndex(({ name }) => each.test(name))).find((at) => at >= 0) ?? -1;
  return {
    x: find(/^x$/i),
    y: find(/^y$/i),
    z: find(/^z$/i),
    red: [find(/^(diffuse_)?red$/i, /^r$/i), find(/^(diffuse_)?green$/i, /^g$/i), find(/^(diffuse_)?blue$/i, /^b$/i)],
    intensity: find(/^(scalar_)?intensity$/i, /reflect/i),
    code: find(/^(scalar_)?(classification|class|label)$/i),
  };
}

async function headerOf(file: CloudFile): Promise<Header> {
  // One character per byte, so that a position in the text is also a position in the file.
  const text = new TextDecoder('latin1').decode(await bytesOf(file, 0, LONGEST_HEADER));
  const end = /end_header(\r\n|\r|\n)/.exec(text);
  const elements: { name: string; count: number; properties: Property[] }[] = [];
  let format: Header['format'] = 'ascii';
  for (const line of text.slice(0, end?.index ?? 0).split(/\r\n|\r|\n/)) {
    const [word, ...rest] = line.trim().split(/\s+/);
    if (word === 'format') format = rest[0] === 'ascii' ? 'ascii' : rest[0] === 'binary_big_endian' ? 'big' : 'little';
    // A count that is no number becomes 0, but a fraction such as 3.5 is kept.
    if (word === 'element') elements.push({ name: rest[0], count: Number(rest[1]) || 0, properties: [] });
    if (word !== 'property') continue;
    const list = rest[0] === 'list';
    const type = TYPES[rest[list ? 2 : 0]];
    if (!type) refuse('pc.broken', { name: file.name });
    // `property list uchar float view` has its count type at 1, its item type at 2 and its name at
    // 3. An unknown count type is read as u1, while an unknown item type is refused above.
    elements.at(-1)?.properties.push({ name: rest[list ? 3 : 1] ?? '', type, list: list ? (TYPES[rest[1]] ?? 'u1') : undefined });
  }
  const at = elements.findIndex(({ name }) => name === 'vertex');
  const vertex = elements[at];
  if (!end || !vertex || placesOf(vertex.properties).z < 0) refuse('pc.broken', { name: file.name });
  const start = end.index + end[0].length;
  // The shortest text point is `0 0 0` and its line end, 6 bytes. The 1 keeps a vertex with lists,
  // whose size is 0, from dividing by zero.
  const least = format === 'ascii' ? 6 : sizeOf(vertex.properties) || 1; // bytes of a point
  // Rounded up, as the last line may lack its end. Bytes of other elements are counted in too, so
  // this is an upper limit and the scan may still find fewer.
  const most = Math.ceil((file.size - start) / least);
  return { format, before: elements.slice(0, at), count: Math.min(vertex.count, most), cut: vertex.count > most, properties: vertex.properties, start };
}

/// Bytes of a row, or 0 where lists make it longer or shorter.
const sizeOf = (properties: readonly Property[]): number => (properties.some(({ list }) => list) ? 0 : properties.reduce((sum, { type }) => sum + Number(type[1]), 0));

/// False where the file ends, or a list claims to have fewer values than none.
async function skipRow(body: Bytes, properties: readonly Property[], little: boolean): Promise<boolean> {
  for (const { type, list } of properties) {
    let many = 1;
    if (list) {
      const size = Number(list[1]);
      if (!(await body.fill(size))) return false;
      // The count stands right before its items: a uchar 3 before floats means 1 byte, then 12
      // more to skip.
      many = readerOf(list, little)(body.view, body.at);
      body.skip(size);
    }
    // Written as a negation so that NaN, which a float count can hold, ends the walk as well as a
    // negative count.
    if (!(many >= 0) || !body.skip(many * Number(type[1]))) return false;
  }
  return true;
}

/**
 * The order must be passed on each time, because a DataView reads big-endian without it. Single
 * bytes have no order.
 */
export function readerOf(type: Type, little = true): (view: DataView, at: number) => number {
  switch (type) {
    case 'i1': return (view, at) => view.getInt8(at);
    case 'u1': return (view, at) => view.getUint8(at);
    case 'i2': return (view, at) => view.getInt16(at, little);
    case 'u2': return (view, at) => view.getUint16(at, little);
    case 'i4': return (view, at) => view.getInt32(at, little);
    case 'u4': return (view, at) => view.getUint32(at, little);
    case 'f4': return (view, at) => view.getFloat32(at, little);
    case 'f8': return (view, at) => view.getFloat64(at, little);
  }
}
