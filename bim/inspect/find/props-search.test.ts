/*
 * Checks which ranges of a shown text are marked for folded words.
 */
import { expect, test } from 'vitest';
import { markRanges } from './props-search';

// The ligature folds to two letters, so "f" marks it whole.
test.each([
  ['Wall type', ['wall', 'all'], [[0, 4]]],
  ['aaaa', ['aa'], [[0, 4]]],
  ['Große Tür', ['tur', ''], [[6, 9]]],
  ['e\u0301tage', ['e'], [[0, 2], [5, 6]]],
  ['ﬁre', ['f'], [[0, 1]]],
  ['İstanbul is', ['is'], [[0, 2], [9, 11]]],
  ['Name', [], []],
  ['Name', ['x'], []],
])('in "%s" the words %j mark %j', (text, words, ranges) => expect(markRanges(text, words)).toEqual(ranges));
