/// The sets of fix-ups that a person keeps: by name in this browser, and as files.

import type { FixSet } from './fixups';

const KEY = 'wj-ifc-fixup-sets';

export function storedSets(): Record<string, FixSet> {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    return typeof record === 'object' && record !== null && !Array.isArray(record) ? (record as Record<string, FixSet>) : {};
  } catch {
    return {};
  }
}

/// Without storage the set is still a file that the person has.
export function storeSet(set: FixSet): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...storedSets(), [set.name]: set }));
  } catch {
    // as above
  }
}

export const setText = ({ name, steps }: FixSet): string => JSON.stringify({ format: 'wj-ifc-fixup-set', version: 1, name, steps }, null, 2);

export const setFileName = (name: string): string => `${name.replace(/[^\p{L}\p{N}_.-]+/gu, '_')}.ifcfixups.json`;
