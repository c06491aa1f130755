/*
 * Checks the words that the panel shows for sizes and report lines, and that a saved set of
 * fix-ups can be read back.
 */
import { beforeAll, describe, expect, it } from 'vitest';
import { init } from '../../../../shell/texts/i18n';
import texts from './fixups.texts';
import { setFileName, setText } from './sets';
import { parseSet } from './fixups';
import { lineText, sizeWords } from './words';

beforeAll(() => void init('en', ['en'], { ...texts }));

describe('what the panel says', () => {
  // 1536 bytes are 1.5 KB and round up; 500 bytes must not show as 0 KB.
  it.each([
    [500, '1 KB'],
    [1536, '2 KB'],
    [5 * 2 ** 20, '5.0 MB'],
    [20 * 2 ** 20, '20 MB'],
  ])('%i bytes are %s', (bytes, text) => expect(sizeWords(bytes)).toBe(text));

  // Covers a missing reason, a list as a value, the singular for n of 1, and a code without a
  // text, which is shown with its values.
  it.each([
    [{ code: 'fixup.unknown', id: 'tidy' }, 'There is no fix-up called tidy.'],
    [{ code: 'fixup.unreadable', why: null }, 'The file can’t be read.'],
    [{ code: 'fixup.split.storey', storey: ['A', 'B'], n: 1 }, '(A, B): 1 element'],
    [{ code: 'fixup.abc', count: 3 }, 'fixup.abc {"count":3}'],
  ])('words %j', (line, text) => expect(lineText(line)).toBe(text));
});

it('a set saved as a file reads again', () => {
  const set = { name: 'My set / v2', steps: [{ id: 'keep-only', inputs: { storey: '1' } }, { id: 'new-ids', inputs: {} }] };
  expect(setFileName(set.name)).toBe('My_set_v2.ifcfixups.json');
  expect(parseSet(setText(set))).toEqual(set);
});
