/*
 * Checks which sentence a document's sign-off list gives, from missing or malformed lists to a
 * sign-off older than the last save, and how that sentence is put under a CSV table.
 */
import { expect, test } from 'vitest';
import { parseCsv } from '../../base/csv';
import { signoffLine, withSignoffLine } from './sign-off';

/**
 * Shows the choice without real texts: the key's last part, then the values, as in "done Ben
 * 2026-12-20".
 */
const t = (key: string, values: object = {}) => [key.split('.').at(-1), ...Object.values(values)].join(' ');

test.each([
  [null, '', 'none'],
  [{ signed: 'Ada' }, '', 'none'],
  [{ signed: [{ name: ' ', on: '2026-12-01' }] }, '', 'none'],
  [{ signed: [{ name: 'Ada', on: '2026-12-01' }, { name: 'Ben', on: '2026-12-20' }] }, '2026-12-20T18:00:00', 'done Ben 2026-12-20'],
  [{ signed: [{ name: 'Ben', on: '2026-12-20' }] }, '2026-12-21T08:00:00', 'stale Ben 2026-12-20'],
])('what %j says of a file saved %s', (document, saved, said) => expect(signoffLine(document, t, saved)).toBe(said));

test('the sentence is one cell under the table', () => {
  expect(parseCsv(withSignoffLine('Door,Count\r\nD1,2\r\n', 'Signed off by Ada, 2026-12-20.'))).toEqual([['Door', 'Count'], ['D1', '2'], ['Signed off by Ada, 2026-12-20.']]);
});
