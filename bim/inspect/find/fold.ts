/// Texts as searching compares them: without case and accents. Folding can change a text's length, so every
/// place in the folded text knows where it stands in the shown one.

export interface Folded {
  text: string;
  places: number[]; // of each character in the shown text, and one more for the end
}

const MARKS = /\p{M}/gu;

export const fold = (text: string): string => text.normalize('NFKD').replace(MARKS, '').toLowerCase();

export function foldWithPlaces(shown: string): Folded {
  let text = '';
  const places: number[] = [];
  let at = 0;
  // character by character: an accent belongs to the letter before it
  for (const character of shown) {
    const folded = fold(character);
    for (let i = 0; i < folded.length; i++) places.push(at);
    text += folded;
    at += character.length;
  }
  places.push(at);
  return { text, places };
}

/// The words of a search box, folded.
export const searchWords = (typed: string): string[] => fold(typed).split(/[^\p{L}\p{N}.]+/u).filter(Boolean);
