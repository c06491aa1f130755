/// How high a part stands. Where the board does not say, a usual height of its package serves, marked as such.

import type { Part } from './board';
import { footprint } from './footprints';

const USUAL = 2;

export function partHeight({ height, footprint: name }: Pick<Part, 'height' | 'footprint'>): { h: number; placeholder: boolean } {
  if (height > 0) return { h: height, placeholder: false };
  return { h: footprint(name)?.height ?? USUAL, placeholder: true };
}
