/// Numbers written as letters: 1 is A, 26 is Z, 27 is AA.

const BASE = 26;
const FIRST = 64; // the character before "A"

export function letters(number: number, upper = true): string {
  let text = '';
  for (let left = Math.max(0, Math.floor(number)); left > 0; left = Math.floor((left - 1) / BASE)) text = String.fromCharCode(FIRST + 1 + ((left - 1) % BASE)) + text;
  return upper ? text : text.toLowerCase();
}

export const letterNumber = (text: string): number => [...text.toUpperCase()].reduce((sum, letter) => sum * BASE + letter.charCodeAt(0) - FIRST, 0);
