/// The papers that sheets are printed on, by key: the usual ones lying and standing, and the project's own formats.

import { PAPERS } from '../write/first-sheet';
import type { SheetFormat } from './formats';

export type PaperSize = readonly [width: number, height: number]; // mm

const STANDING = '-p';
export const OWN = 'fmt:';

/// The key of the same paper, lying or standing.
export const lyingKey = (key: string): string => (key.endsWith(STANDING) ? key.slice(0, -STANDING.length) : key);
export const standingKey = (key: string): string => lyingKey(key) + STANDING;
export const isStanding = (key: string): boolean => key.endsWith(STANDING);

/// A paper that has no name in the project, as a key: "size:300x400".
export const sizeKey = ([w, h]: PaperSize): string => `size:${w}x${h}`;
export function sizeOf(key: string): PaperSize | null {
  const [, w, h] = /^size:([\d.]+)x([\d.]+)$/.exec(key) ?? [];
  return Number(w) > 0 && Number(h) > 0 ? [Number(w), Number(h)] : null;
}

export function papersWith(formats: readonly Pick<SheetFormat, 'id' | 'w' | 'h'>[] = []): Record<string, PaperSize> {
  const own = formats.map(({ id, w, h }): [string, PaperSize] => [OWN + id, [w, h]]);
  return Object.fromEntries([...Object.entries(PAPERS), ...own].flatMap(([key, [w, h]]): [string, PaperSize][] => [[key, [w, h]], [standingKey(key), [h, w]]]));
}
