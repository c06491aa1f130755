/// The person's own tables of codes, kept in this browser.

import { cleanPacks, type Pack, packIndex, type PackIndex } from './classify';

const KEY = 'halvyn.classify.packs';

let packs: Pack[] | null = null;
let index: PackIndex | null = null;

export function ownPacks(): readonly Pack[] {
  if (packs) return packs;
  try {
    packs = cleanPacks(JSON.parse(localStorage.getItem(KEY) ?? '[]'));
  } catch {
    packs = [];
  }
  return packs;
}

export const codeTables = (): PackIndex => (index ??= packIndex(ownPacks()));

/// Puts a system's table in the place of the one before, or removes it. False when the browser has no room.
export function keepPack(system: string, pack: Pack | null): boolean {
  const next = [...ownPacks().filter((each) => each.system !== system), ...(pack ? [pack] : [])];
  try {
    localStorage.setItem(KEY, JSON.stringify(next));
  } catch {
    return false;
  }
  packs = next;
  index = null;
  return true;
}
