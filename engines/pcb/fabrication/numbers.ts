/// Coordinates are rounded here and nowhere else, so that a place is the same in every file and when it is read back.

import type { Point } from '../geometry/plane';

/// In millionths of a millimetre, as Gerber files count.
export const millionths = (mm: number): number => Math.round(mm * 1e6);
/// In tenths of a micrometre, as drill files count. Rounded from the finer number: both then agree about halves.
export const tenths = (mm: number): number => Math.round(millionths(mm) / 100);
/// What places are matched by.
export const placeKey = ([x, y]: Point): string => `${tenths(x)},${tenths(y)}`;

/// At most so many decimals, without zeros at the end.
export function decimals(value: number, most: number): string {
  const text = value.toFixed(most);
  const short = text.includes('.') ? text.replace(/\.?0+$/, '') : text;
  return short === '-0' ? '0' : short;
}

/// Without a date files come out the same every time.
export const NO_DATE = '1970-01-01T00:00:00+00:00';

/// A name that is safe in file names.
export const fileBase = (name: string): string => name.replace(/[^\p{L}\p{N}_.-]+/gu, '-').replace(/^[.-]+|-+$/g, '').slice(0, 60) || 'board';

export const MAKER = { vendor: 'Orvane', application: 'der-ado', version: '1.0' };
