/// Revisions: a letter for what was released ("B"), with a count for the work towards it ("B.3"). Some letters are left
/// out, because on paper they look like numbers.

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ';

export const isRevision = (value: unknown): value is string => typeof value === 'string' && /^[A-Z]{1,4}(\.[1-9]\d{0,5})?$/.test(value);
export const isWork = (rev: string): boolean => rev.includes('.');
export const letterOf = (rev: string): string => rev.split('.')[0];

const allowed = (skip: string) => [...ALPHABET].filter((letter) => !skip.includes(letter));

export const firstRevision = (skip: string): string => `${allowed(skip)[0]}.1`;
export const nextWork = (rev: string): string => `${letterOf(rev)}.${Number(rev.split('.')[1] ?? 0) + 1}`;

/// After the last letter come two: A … Z, AA, AB.
export function nextLetter(letter: string, skip: string): string {
  const letters = allowed(skip);
  let number = [...letter].reduce((sum, each) => sum * letters.length + Math.max(0, letters.indexOf(each)) + 1, 0) + 1;
  let text = '';
  for (; number > 0; number = Math.floor((number - 1) / letters.length)) text = letters[(number - 1) % letters.length] + text;
  return text;
}
