/// Several registered scans as one file. A scan's points are taken one scan after the other, so that re-reading all
/// points of many files needs the memory of one.

import type { CloudInfo, LoadedCloud } from '../../../formats/clouds/read';
import { apply, type Matrix } from './rigid';

export interface ExportItem {
  name: string;
  cloud: LoadedCloud;
  M: Matrix; // from the scan's file coordinates into the registered frame
  /// Gives every point of the file instead of those that are held.
  all?: () => Promise<LoadedCloud>;
}

export interface ExportOptions {
  name?: string; // of the whole
  system?: System; // of the registered frame: that of the first scan
  /// Told before each scan, and after each piece of it.
  step?: (scan: number, fraction: number) => void | Promise<void>;
}

export type System = Pick<CloudInfo, 'crs' | 'code' | 'unit'>;

export interface Exported {
  blob: Blob;
  count: number;
}

/// What one file can hold.
export const MOST_POINTS = 400_000_000;

export class TooManyPoints extends Error {
  readonly code = 'too_many';
}

export function countUp(count: number, more: number): number {
  if (count + more > MOST_POINTS) throw new TooManyPoints(`More than ${MOST_POINTS} points.`);
  return count + more;
}

/// Lowest and highest of each coordinate in the registered frame.
export function bounds(items: readonly ExportItem[]): { lo: number[]; hi: number[]; n: number } {
  const lo = [Infinity, Infinity, Infinity];
  const hi = [-Infinity, -Infinity, -Infinity];
  let n = 0;
  for (const { cloud, M } of items) {
    const { pos, origin } = cloud;
    const start = apply(M, origin);
    n += cloud.n;
    for (let at = 0; at < cloud.n * 3; at += 3) {
      for (let k = 0; k < 3; k++) {
        const value = M[k * 4] * pos[at] + M[k * 4 + 1] * pos[at + 1] + M[k * 4 + 2] * pos[at + 2] + start[k];
        if (value < lo[k]) lo[k] = value;
        if (value > hi[k]) hi[k] = value;
      }
    }
  }
  return n ? { lo, hi, n } : { lo: [0, 0, 0], hi: [0, 0, 0], n };
}

const HEADER = 375;
const STEP = 1e-4; // of the written coordinates, in the scans' unit
const PIECE = 65_536; // points written at once

/// LAS 1.4 with classes, intensities and, where a scan has them, colours. A point's source number is its scan's,
/// from 1.
export async function writeLas(items: readonly ExportItem[], { step, system: given }: ExportOptions = {}): Promise<Exported> {
  const coloured = items.some(({ cloud }) => cloud.rgb);
  const length = coloured ? 36 : 30;
  const first = items[0]?.cloud;
  const offset = first ? apply(items[0].M, first.origin).map(Math.round) : [0, 0, 0];
  const system = first ? systemRecord(given ?? first) : null;
  const parts: BlobPart[] = [];
  const lo = [Infinity, Infinity, Infinity];
  const hi = [-Infinity, -Infinity, -Infinity];
  let count = 0;

  for (const [source, item] of items.entries()) {
    await step?.(source, 0);
    const cloud = item.all ? await item.all() : item.cloud;
    const { M } = item;
    const { n, pos, rgb, inten, cls } = cloud;
    const start = apply(M, cloud.origin).map((value, k) => value - offset[k]);
    count = countUp(count, n);
    for (let from = 0; from < n; from += PIECE) {
      const to = Math.min(n, from + PIECE);
      const view = new DataView(new ArrayBuffer((to - from) * length));
      for (let p = from, at = 0; p < to; p++, at += length) {
        const x = pos[p * 3];
        const y = pos[p * 3 + 1];
        const z = pos[p * 3 + 2];
        for (let k = 0; k < 3; k++) {
          const value = Math.round((M[k * 4] * x + M[k * 4 + 1] * y + M[k * 4 + 2] * z + start[k]) / STEP);
          if (Math.abs(value) > 0x7fffffff) throw new RangeError('The scans lie too far apart for one file.');
          view.setInt32(at + k * 4, value, true);
          if (value < lo[k]) lo[k] = value;
          if (value > hi[k]) hi[k] = value;
        }
        if (inten) view.setUint16(at + 12, inten[p], true);
        view.setUint8(at + 14, 0x11); // the first return of one
        if (cls) view.setUint8(at + 16, cls[p]);
        view.setUint16(at + 20, source + 1, true);
        if (rgb) for (let k = 0; k < 3; k++) view.setUint16(at + 30 + k * 2, rgb[p * 3 + k] * 257, true);
      }
      parts.push(view.buffer);
      await step?.(source, to / n);
    }
  }

  const head = new DataView(new ArrayBuffer(HEADER));
  const text = (at: number, words: string) => [...words].forEach((letter, k) => head.setUint8(at + k, letter.charCodeAt(0)));
  const day = new Date();
  text(0, 'LASF');
  head.setUint16(6, system?.wkt ? 16 : 0, true);
  head.setUint8(24, 1);
  head.setUint8(25, 4);
  text(26, 'MERGE');
  text(58, 'Halvyn');
  head.setUint16(90, Math.floor((day.getTime() - Date.UTC(day.getUTCFullYear(), 0, 0)) / 86_400_000), true);
  head.setUint16(92, day.getUTCFullYear(), true);
  head.setUint16(94, HEADER, true);
  head.setUint32(96, HEADER + (system?.bytes.length ?? 0), true);
  head.setUint32(100, system ? 1 : 0, true);
  head.setUint8(104, coloured ? 7 : 6);
  head.setUint16(105, length, true);
  for (let k = 0; k < 3; k++) {
    head.setFloat64(131 + k * 8, STEP, true);
    head.setFloat64(155 + k * 8, offset[k], true);
    head.setFloat64(179 + k * 16, count ? hi[k] * STEP + offset[k] : 0, true);
    head.setFloat64(187 + k * 16, count ? lo[k] * STEP + offset[k] : 0, true);
  }
  head.setBigUint64(247, BigInt(count), true);
  head.setBigUint64(255, BigInt(count), true); // all of them first returns
  return { blob: new Blob([head.buffer, ...(system ? [system.bytes] : []), ...parts], { type: 'application/octet-stream' }), count };
}

export const METRES: Readonly<Record<string, number>> = { ft: 0.3048, ftUS: 1200 / 3937 };

/// The variable-length record that names the coordinate system: its WKT as the file had it, else its EPSG
/// number as a GeoTIFF key, else the unit alone where it isn't the metre.
function systemRecord({ crs, code, unit }: System): { bytes: Uint8Array<ArrayBuffer>; wkt: boolean } | null {
  const metres = METRES[unit];
  const known = crs?.includes('[') ? crs : !code && metres ? `LOCAL_CS["Registered scans",LOCAL_DATUM["Site",0],UNIT["${unit}",${metres}],AXIS["X",EAST],AXIS["Y",NORTH]]` : '';
  let body: Uint8Array;
  if (known) body = new TextEncoder().encode(`${known}\0`);
  else if (code) {
    const keys = [[1024, 1], [3072, code], [3076, unit === 'ft' ? 9002 : unit === 'ftUS' ? 9003 : 9001]];
    const numbers = [1, 1, 0, keys.length, ...keys.flatMap(([key, value]) => [key, 0, 1, value])];
    const view = new DataView(new ArrayBuffer(numbers.length * 2));
    numbers.forEach((value, k) => view.setUint16(k * 2, value, true));
    body = new Uint8Array(view.buffer);
  } else return null;
  if (body.length > 0xffff) return null;
  const record = new Uint8Array(54 + body.length);
  const view = new DataView(record.buffer);
  record.set(new TextEncoder().encode('LASF_Projection'), 2);
  view.setUint16(18, known ? 2112 : 34735, true);
  view.setUint16(20, body.length, true);
  record.set(body, 54);
  return { bytes: record, wkt: !!known };
}
