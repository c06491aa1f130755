/*
 * Checks that written cells come back unchanged and that odd input is split into the expected rows
 * and separators.
 */
import { expect, test } from 'vitest';
import { csvText, parseCsv, readCsvCell, separatorOf } from './csv';

// A row of one empty cell counts as blank and is left out, even when quoted; a lone comma makes
// two cells and stays.
test.each([
  ['\ufeffa,b\r\n1,2\r\n', ',', [['a', 'b'], ['1', '2']]],
  ['a\rb\n\nc\r\n\r\nd', ',', [['a'], ['b'], ['c'], ['d']]],
  ['"x, y","say ""so"""\n"two\r\nlines",', ',', [['x, y', 'say "so"'], ['two\r\nlines', '']]],
  ['a"b,c"d,e', ',', [['ab,cd', 'e']]],
  ['1,5;"a;b"', ';', [['1,5', 'a;b']]],
  ['a,"open', ',', [['a', 'open']]],
  [',\n', ',', [['', '']]],
  ['""\n', ',', []],
  ['', ',', []],
])('%j', (text, separator, rows) => expect(parseCsv(text, separator)).toEqual(rows));

test('whatever a cell says, it is read back as it was, and no spreadsheet runs it', () => {
  const cells = ['Wall 1;=1+1;', "a;'=b;-5;+c", '=1+1', '+a', '-b', '@c', "'=d", "''=e", "'plain", '-5', '\tf', 'a "b", c;\r\nd', ' g '];
  const text = csvText([cells]);
  expect(parseCsv(text).map((row) => row.map(readCsvCell))).toEqual([cells]);
  // A minus before a digit may stay, since plain numbers such as -5 get no apostrophe.
  for (const cell of parseCsv(text)[0]) expect(cell).not.toMatch(/^([=@\t]|[+-][a-z])/);
  for (const part of parseCsv(text, ';').flat()) expect(part).not.toMatch(/^([=@\t]|[+-][a-z])/); // where semicolons separate
});

// Only the first line counts, and a tie goes to the comma.
test.each([
  ['a,b\n1;2;3;4', ','],
  ['"a,b,c";d\n', ';'],
  ['a\tb', '\t'],
  ['alone', ','],
])('%j is separated by %j', (text, separator) => expect(separatorOf(text)).toBe(separator));
