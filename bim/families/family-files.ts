/// Families as files: one with its sizes and the families inside it, or all of a model as a library.

import { cleanText, type FamilyRecipe } from '../../engines/family';
import type { ModelWriter } from '../write/writer';
import { familyFor, familyGroups, sizesOf } from './family-store';
import { isStarter } from './starters';

export const LIBRARY_FORMAT = 'orvane-family-library';
/**
 * Counts the entries of the families list, not those nested in their uses.
 */
export const LIBRARY_MAX = 500; // families
export const LIBRARY_ENDING = '.wjfamilies.json';

/**
 * What libraryText writes and readFamilyLibrary takes back. A nested family may stand here twice:
 * as an entry of its own and in the uses of one that holds it.
 */
export interface FamilyLibrary {
  format: typeof LIBRARY_FORMAT;
  version: 1;
  name: string;
  families: FamilyRecipe[];
}

/// A recipe with its sizes and the families that it brings, the deepest first.
export function familyFile(w: ModelWriter, key: string): FamilyRecipe | null {
  const family = withSizes(w, key);
  if (!family) return null;
  // Starting with the family's own key ends the walk on a cycle and keeps a family that is used
  // twice from being listed twice.
  const seen = new Set([key]);
  const uses: FamilyRecipe[] = [];
  const walk = ({ parts = [] }: FamilyRecipe) => {
    for (const { family: inner } of parts) {
      // Starters are neither written nor walked into.
      if (seen.has(inner) || isStarter(inner)) continue;
      seen.add(inner);
      const file = withSizes(w, inner);
      if (!file) continue;
      // Walking before pushing puts inner families first. A desk that holds a drawer that holds a
      // handle gives [handle, drawer], so an import finds the parts of each one already there.
      walk(file);
      uses.push(file);
    }
  };
  walk(family);
  return uses.length ? { ...family, uses } : family;
}

function withSizes(w: ModelWriter, key: string): FamilyRecipe | null {
  const recipe = familyFor(w, key);
  if (!recipe) return null;
  // Dropped because they describe the family's place in this model. The sizes are read from the
  // model's types, not from the recipe.
  const { starter: _, revision: __, uses: ___, ...family } = recipe;
  return { ...family, sizes: sizesOf(w, key).map(({ name, values }) => ({ name, values })) };
}

export const familyLibrary = (w: ModelWriter, name: string): FamilyLibrary => ({
  format: LIBRARY_FORMAT,
  version: 1,
  name: cleanText(name, 120),
  families: [...familyGroups(w).values()].flatMap(({ key, fam }) => (fam && !isStarter(key) ? (familyFile(w, key) ?? []) : [])),
});

export const libraryText = (library: FamilyLibrary): string => `${JSON.stringify(library, null, 2)}\n`;

/**
 * On failure, key names the text to show.
 */
export type LibraryRead = { ok: true; list: FamilyRecipe[]; name: string } | { ok: false; key: string };

/// The families to take in: those that another one brings come with it.
export function readFamilyLibrary(raw: unknown): LibraryRead {
  const record = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
  if (!record(raw) || raw.format !== LIBRARY_FORMAT) return { ok: false, key: 'fam.err.notlibrary' };
  const { families, name } = raw;
  if (!Array.isArray(families) || !families.length) return { ok: false, key: 'fam.err.emptylibrary' };
  if (families.length > LIBRARY_MAX) return { ok: false, key: 'fam.err.biglibrary' };
  if (!families.every(record)) return { ok: false, key: 'fam.err.notfamily' };
  // For a list of a desk that brings a drawer, and the drawer itself, this holds the drawer's key,
  // and just the desk is returned.
  const brought = new Set(families.flatMap(({ uses }) => (Array.isArray(uses) ? uses.filter(record).map(({ key }) => key) : [])));
  // Entries are known to be objects and no more; takeIn puts them through readFamily.
  const list = families.filter(({ key }) => !brought.has(key)) as unknown as FamilyRecipe[]; // read when they are taken in
  return { ok: true, list, name: cleanText(name, 120) };
}
