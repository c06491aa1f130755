/// The point records of LAS files, formats 0 to 10.

import { isPlace } from './cloud';
import type { Keeper } from './keeper';

export interface RecordLayout {
  format: number; // point data record format
  length: number; // bytes of one record
  scale: number[];
  offset: number[];
  points: number;
}

/// Where red begins in the formats that carry colour.
const COLOR_AT: Record<number, number> = { 2: 20, 3: 28, 5: 28, 7: 30, 8: 30, 10: 30 };

export const hasColor = ({ format, length }: Pick<RecordLayout, 'format' | 'length'>): boolean => COLOR_AT[format] + 6 <= length;

/// Reads one record and passes it to the keeper.
export type RecordDecoder = (view: DataView, at: number, keeper: Keeper) => void;

export function recordDecoder(format: number, length: number, scale: readonly number[], offset: readonly number[]): RecordDecoder {
  const [sx, sy, sz] = scale;
  const [ox, oy, oz] = offset;
  const color = hasColor({ format, length }) ? COLOR_AT[format] : 0;
  return (view, at, keeper) => {
    const x = view.getInt32(at, true) * sx + ox;
    const y = view.getInt32(at + 4, true) * sy + oy;
    const z = view.getInt32(at + 8, true) * sz + oz;
    if (!isPlace(x, y, z)) return;
    const code = format >= 6 ? view.getUint8(at + 16) : view.getUint8(at + 15) & 31;
    keeper.bounds.add(x, y, z);
    keeper.codes[code]++;
    if (!keeper.wants()) return;
    const intensity = view.getUint16(at + 12, true);
    if (color) keeper.put(x, y, z, view.getUint16(at + color, true), view.getUint16(at + color + 2, true), view.getUint16(at + color + 4, true), intensity, code);
    else keeper.put(x, y, z, 0, 0, 0, intensity, code);
  };
}
