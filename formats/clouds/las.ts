/// LAS files, versions 1.0 to 1.4, and LAZ, which holds the same records compressed. The coordinate reference
/// system stands in a record of the header, as WKT or as GeoTIFF keys.

import { refuse } from '../../base/refusal';
import { bytesOf, Bytes, pause, type Reading } from './bytes';
import type { CloudFile, CloudInfo, LasPlace } from './cloud';
import { type Crs, crsOfKeys, crsOfWkt } from './crs-text';
import type { Keeper } from './keeper';
import { hasColor, recordDecoder } from './las-record';

/**
 * Turns the header of a LAS or LAZ file into a LasPlace, and then reads the point records by it.
 * readLasInfo refuses headers that can't be right, limits the point count to what the file can
 * hold and looks up the coordinate reference system. scanLas relies on those checked values and
 * passes every record it reads to the decoder, which fills the keeper. Raw records come from a
 * moving buffer, compressed ones in batches from the LAZ decoder, and only the latter are compared
 * with the stated box.
 */
const LONGEST_HEADER = 16 * 1024 ** 2;
const SHORTEST = [20, 28, 26, 34, 57, 63, 30, 36, 38, 59, 67]; // bytes of a record, by format

export async function readLasInfo(file: CloudFile): Promise<Partial<CloudInfo>> {
  const head = await bytesOf(file, 0, 375);
  if (head.length < 227) refuse('pc.broken', { name: file.name });
  const view = new DataView(head.buffer);
  const minor = view.getUint8(25);
  const vlrs = view.getUint16(94, true);
  const start = view.getUint32(96, true);
  const kind = view.getUint8(104);
  const format = kind & 63;
  const length = view.getUint16(105, true);
  const compressed = (kind & 192) !== 0;
  // For an unknown format SHORTEST gives undefined, and the negated comparison refuses that too;
  // `length < SHORTEST[format]` would let it through.
  if (!(length >= SHORTEST[format]) || start < vlrs || start > file.size) refuse('pc.broken', { name: file.name });
  let points = view.getUint32(107, true);
  // The 64-bit count ends at byte 255. Where it is 0, the older 32-bit count stands.
  if (minor >= 4 && head.length >= 255) points = Number(view.getBigUint64(247, true)) || points;
  // The size of a compressed file doesn't tell how many points it holds, so its count is taken as
  // stated. Otherwise 1000 bytes of 20-byte records hold at most 50 points: a header that states
  // 60 gives 50, with `cut` true.
  const most = compressed ? points : Math.floor((file.size - start) / length);
  const cut = points > most;
  points = Math.min(points, most);
  const three = (at: number) => [0, 8, 16].map((step) => view.getFloat64(at + step, true));
  const [scale, offset] = [three(131), three(155)];
  if (![...scale, ...offset].every(Number.isFinite) || !scale.every(Boolean)) refuse('pc.broken', { name: file.name });
  // Bounds are stored in pairs, max before min, axis by axis: max x at 179, min x at 187, max y at
  // 195. Hence the steps of 16.
  const [max, min] = [179, 187].map((at) => [0, 16, 32].map((step) => view.getFloat64(at + step, true)));
  // A box that is reversed, NaN or all zeros counts as none, which also turns off the check in
  // `leaves`.
  const box = max.every((high, k) => high >= min[k]) && [...min, ...max].some(Boolean) ? { min, max } : undefined;
  const las: LasPlace = { box, format, length, scale, offset, points, start, vlrs, compressed };
  return { count: points, cut, color: hasColor(las), intensity: true, classes: true, las, ...(await readCrs(file, las, view, minor)) };
}

export async function scanLas(file: CloudFile, las: LasPlace, keeper: Keeper, { signal, progress }: Reading): Promise<number> {
  const { length, points } = las;
  const decode = recordDecoder(las.format, length, las.scale, las.offset);
  if (las.compressed) {
    const { scanLazChunks } = await import('./laz/decode');
    return scanLazChunks(
      file,
      las,
      (bytes, count) => {
        const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
        for (let at = 0; at < count; at++) decode(view, at * length, keeper);
        // a cloud that was unpacked wrongly would look like one
        if (leaves(keeper, las)) refuse('pc.laz.wrong', { name: file.name });
      },
      { signal, step: async (fraction) => progress && pause(progress, fraction) },
    );
  }
  const body = new Bytes(file, las.start);
  let read = 0;
  while (read < points) {
    signal?.throwIfAborted();
    if (!(await body.fill(length))) break;
    // Whole records only; the bytes of a partial one stay in the buffer for the next fill. If a
    // fill fails, the loop ends early and the answer is less than `points`.
    const many = Math.min(points - read, Math.floor(body.left() / length));
    for (let at = 0; at < many; at++, body.at += length) decode(body.view, body.at, keeper);
    read += many;
    if (progress) await pause(progress, body.done());
  }
  return read;
}

/// Whether points lie outside of the box that the header states by more than a thousandth of its size.
function leaves({ bounds }: Keeper, { box, scale }: LasPlace): boolean {
  if (!box) return false;
  // With a longest side of 100 and a scale of 0.01 the slack is 0.1 + 0.02 = 0.12, the same for
  // each axis. The scale term leaves room for rounding where the box is tiny or flat.
  const slack = Math.max(...box.max.map((high, k) => high - box.min[k])) / 1000 + 2 * Math.max(...scale);
  return box.min.some((low, k) => bounds.min[k] < low - slack || bounds.max[k] > box.max[k] + slack);
}

async function readCrs(file: CloudFile, { start, vlrs }: LasPlace, head: DataView, minor: number): Promise<Crs> {
  const found: { wkt?: string; keys?: Uint16Array; doubles?: Float64Array; ascii?: string } = {};
  const take = (user: string, id: number, body: Uint8Array) => {
    if (!user.startsWith('LASF_Projection')) return;
    // Typed arrays must begin at a multiple of their element size, which a record's body may not
    // do; the copy begins at 0. The shifts below drop an incomplete last value: 17 bytes give 2
    // doubles.
    const copy = body.slice();
    if (id === 2112) found.wkt = new TextDecoder().decode(copy).replace(/\0.*$/s, '');
    if (id === 34735) found.keys = new Uint16Array(copy.buffer, 0, copy.length >> 1);
    if (id === 34736) found.doubles = new Float64Array(copy.buffer, 0, copy.length >> 3);
    if (id === 34737) found.ascii = new TextDecoder().decode(copy);
  };
  const records = await bytesOf(file, vlrs, Math.min(start, vlrs + LONGEST_HEADER));
  walk(records, head.getUint32(100, true), 54, take);
  // Extended records are read only while no WKT has been found, since WKT wins over keys anyway.
  if (minor >= 4 && head.byteLength >= 247 && !found.wkt) {
    const from = Number(head.getBigUint64(235, true));
    const many = head.getUint32(243, true);
    if (from && many && from < file.size) walk(await bytesOf(file, from, from + LONGEST_HEADER), many, 60, take);
  }
  if (found.wkt) return crsOfWkt(found.wkt);
  return found.keys ? crsOfKeys(found.keys, found.ascii ?? '') : {};
}

/// Walks records that each say who they are and how long; the extended ones have a longer head.
function walk(bytes: Uint8Array, many: number, head: 54 | 60, take: (user: string, id: number, body: Uint8Array) => void): void {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // The stated count may exceed what was loaded, so the walk also ends where no whole head fits. A
  // body that runs past the end arrives shortened, because subarray clamps.
  for (let at = 0, n = 0; n < many && at + head <= bytes.length; n++) {
    const length = head === 54 ? view.getUint16(at + 20, true) : Number(view.getBigUint64(at + 20, true));
    const body = at + head;
    take(new TextDecoder('latin1').decode(bytes.subarray(at + 2, at + 18)), view.getUint16(at + 18, true), bytes.subarray(body, body + length));
    at = body + length;
  }
}
