/// Where the words of a search stand in a text that is shown, so that the matching letters can be marked.

import { foldWithPlaces } from './fold';

export type MarkRange = [start: number, end: number]; // in the shown text

/// The places of some folded words, in order; what touches or overlaps is one range.
export function markRanges(shown: string, words: readonly string[]): MarkRange[] {
  const { text, places } = foldWithPlaces(shown);
  const hits: MarkRange[] = [];
  for (const word of words) {
    if (!word) continue;
    for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + word.length)) {
      let end = at + word.length;
      // one shown character can fold to several
      while (end < places.length - 1 && places[end] <= places[at]) end++;
      hits.push([places[at], places[end]]);
    }
  }
  hits.sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  const merged: MarkRange[] = [];
  for (const [start, end] of hits) {
    const last = merged.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else merged.push([start, end]);
  }
  return merged;
}
