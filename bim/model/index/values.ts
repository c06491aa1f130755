/// How the property index takes a value of the file: as a text or a number, or not at all.

import type { StepValue } from '../../ifc/types';

export type IndexValue = string | number;

/// What kind of number a field holds; areas, volumes and lengths are in the file's own units.
export type ValueKind = 'text' | 'number' | 'length' | 'area' | 'volume';

/// A text that reads "T" stays a text: only truth values become words.
export function indexValue(value: StepValue | undefined): IndexValue | undefined {
  if (value === null || value === undefined || value === '') return undefined;
  if (typeof value === 'string') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? Math.round(value * 1e6) / 1e6 : undefined;
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (Array.isArray(value)) return value.map(indexValue).filter((one) => one !== undefined).join(', ') || undefined;
  if ('typed' in value) return indexValue(value.value);
  if ('enum' in value) return TRUTH.has(value.enum) ? TRUTH.get(value.enum) : value.enum;
  return undefined;
}

/// An unknown logical says nothing.
const TRUTH = new Map<string, string | undefined>([['T', 'Yes'], ['F', 'No'], ['U', undefined]]);

export function indexText(value: StepValue | undefined): string | undefined {
  const plain = indexValue(value);
  return plain === undefined ? undefined : String(plain);
}

export const refOf = (value: StepValue | undefined): number | undefined =>
  typeof value === 'object' && value !== null && 'ref' in value ? value.ref : undefined;

/// The lines that a value refers to: one, a list, or a typed list.
export function refsOf(value: StepValue | undefined): number[] {
  if (Array.isArray(value)) return value.flatMap(refsOf);
  if (typeof value !== 'object' || value === null) return [];
  if ('typed' in value) return refsOf(value.value);
  return 'ref' in value ? [value.ref] : [];
}
