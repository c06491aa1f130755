/// Sets of find rules that a person keeps under a name, in this browser.

import { FIND_OPS, type FindMode, type FindRule } from './find';

export interface FindSet {
  name: string;
  mode: FindMode;
  rules: FindRule[];
}

const KEY = 'halvyn.findsets';
const MOST = 200;

export function readFindSets(storage: Storage = localStorage): FindSet[] {
  try {
    return cleanSets(JSON.parse(storage.getItem(KEY) ?? '[]'));
  } catch {
    return [];
  }
}

/// Keeps a set at the end of the list, in place of one with the same name.
export function saveFindSet(set: FindSet, storage: Storage = localStorage): void {
  write([...readFindSets(storage).filter(({ name }) => name !== set.name), set], storage);
}

export function removeFindSet(name: string, storage: Storage = localStorage): void {
  write(readFindSets(storage).filter((set) => set.name !== name), storage);
}

function write(sets: FindSet[], storage: Storage): void {
  storage.setItem(KEY, JSON.stringify(cleanSets(sets)));
}

/// What was stored may come from another version, or from anywhere.
export function cleanSets(stored: unknown): FindSet[] {
  const sets = new Map<string, FindSet>();
  for (const each of Array.isArray(stored) ? stored : []) {
    const name = typeof each?.name === 'string' ? each.name.trim().slice(0, 100) : '';
    const rules = (Array.isArray(each?.rules) ? each.rules : []).flatMap((rule: Partial<FindRule> | null): FindRule[] => {
      const { field, op, value } = rule ?? {};
      return typeof field === 'string' && field && op && FIND_OPS.includes(op) ? [{ field, op, value: typeof value === 'string' ? value : '' }] : [];
    });
    if (!name || !rules.length) continue;
    sets.delete(name);
    sets.set(name, { name, mode: each.mode === 'any' ? 'any' : 'all', rules });
  }
  return [...sets.values()].slice(-MOST);
}
