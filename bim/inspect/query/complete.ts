/// Offers for the query line while it is typed: the line so far with its last word completed.

import { CLAUSES, type Completions } from './words';

const MOST = 40;
const AFTER_FIELDS = new Set(['select', 'where', 'limit', 'and', 'or', 'not', 'has', 'sum', 'avg', 'min', 'max', 'count', 'by']);

/// The part before the word being typed, and that word.
export function splitLine(line: string): [head: string, typed: string] {
  const typed = /[\p{L}_][\p{L}\p{N}_.]*$/u.exec(line)?.[0] ?? '';
  return [line.slice(0, line.length - typed.length), typed];
}

export function completeOptions(line: string, { kinds, fields, words }: Completions): string[] {
  const [head, typed] = splitLine(line);
  const before = /([\p{L}]+|,)\s*$/u.exec(head)?.[1].toLowerCase() ?? '';
  let pool = [...words, ...fields];
  if (before === 'from' || before === 'join') pool = kinds;
  else if (before === ',' || AFTER_FIELDS.has(before)) pool = [...fields, ...words];
  else if (!head.trim()) pool = [...CLAUSES, ...pool];
  const wanted = typed.toLowerCase();
  const matching = [...new Set(pool)].filter((word) => word.toLowerCase().startsWith(wanted) && word.toLowerCase() !== wanted);
  return matching.slice(0, MOST).map((word) => head + quoted(word, fields));
}

/// A property whose name has blanks or marks in it stands in quotes.
const quoted = (word: string, fields: readonly string[]) => (fields.includes(word) && !/^[\p{L}_][\p{L}\p{N}_.:/-]*$/u.test(word) ? `"${word.replaceAll('"', '""')}"` : word);
