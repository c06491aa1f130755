/// Finding the row of a table that speaks of a material or an element: the longest keyword that occurs in its name as
/// whole words wins.

export interface Matching {
  match: readonly string[];
  classes: readonly string[]; // "IFCWALL"; none for any
}

/// Names as they are compared: small letters without accents, words parted by single blanks.
export const norm = (text: string): string =>
  text.normalize('NFKD').replace(/\p{M}+/gu, '').toLowerCase().replace(/×/g, 'x').replace(/[^\p{L}\p{N}.]+|\.(?!\d)/gu, ' ').replace(/\s+/g, ' ').trim();

export const plainClass = (cls: string): string => cls.toUpperCase().replace(/(STANDARD|ELEMENTED)CASE$/, '');

const patterns = new Map<string, RegExp>();
function patternOf(keyword: string): RegExp {
  let pattern = patterns.get(keyword);
  if (!pattern) patterns.set(keyword, (pattern = new RegExp(`(?:^| )${keyword.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}(?:e?s)?(?: |$)`)));
  return pattern;
}

/// The element's name counts only for parts without a material.
export function matchRow<T extends Matching>(rows: readonly T[], { material = '', name = '', cls = '' }: { material?: string; name?: string; cls?: string }): T | null {
  const text = norm(material) || norm(name);
  if (!text) return null;
  const own = plainClass(cls);
  let best: T | null = null;
  let longest = 0;
  for (const row of rows) {
    if (row.classes.length && !row.classes.some((each) => plainClass(each) === own)) continue;
    for (const keyword of row.match) {
      if (keyword.length > longest && patternOf(keyword).test(text)) [best, longest] = [row, keyword.length];
    }
  }
  return best;
}
