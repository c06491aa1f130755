import type { IndexValue } from '../../model/index/property-index';

/// Numbers that differ by less than a billionth are the same; a text is never a number.
export function sameValue(a: IndexValue | undefined, b: IndexValue | undefined): boolean {
  if (typeof a !== 'number' || typeof b !== 'number') return a === b;
  return Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a), Math.abs(b));
}
