/// The symbols that a person marked, kept in this browser, or on this page alone where nothing may be kept.

import { parsed } from '../write/rows';

const LIMITS = { count: 500, length: 120 };

export interface Favourites {
  has(set: string, key: string): boolean;
  toggle(set: string, key: string): boolean; // whether it is one now
  list(): string[]; // "set/key"
}

export function createFavourites(store: () => Pick<Storage, 'getItem' | 'setItem'>, name = 'halvyn.symbols.favourites'): Favourites {
  let text = '';
  try {
    text = store().getItem(name) ?? '';
  } catch {
    // private windows keep nothing
  }
  const kept = parsed(text);
  const all = new Set((Array.isArray(kept) ? kept : []).filter((each): each is string => typeof each === 'string' && each.length < LIMITS.length).slice(0, LIMITS.count));
  return {
    has: (set, key) => all.has(`${set}/${key}`),
    toggle(set, key) {
      const one = `${set}/${key}`;
      const now = !all.delete(one);
      if (now) all.add(one);
      try {
        store().setItem(name, JSON.stringify([...all]));
      } catch {
        // they last as long as the page
      }
      return now;
    },
    list: () => [...all],
  };
}
