/// Engines import nothing outside their folder, so what they share stands in each of them, in `shared/`.

import { readFileSync, readdirSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { cell, csv, uncell } from './trace/shared/csv';
import { problemsOf } from './trace/shared/problem';
import { wording } from './trace/shared/wording';

// Texts are grouped by file name into sets, where identical copies collapse into one entry, so a
// set larger than one means that copies differ. A file that a single engine holds passes.
test('every copy of a shared file is the same', () => {
  const texts = new Map<string, Set<string>>();
  // Plain files beside the engines, such as this test, drop out because no `shared` exists under
  // their path.
  const engines = readdirSync(import.meta.dirname).filter((name) => existsSync(join(import.meta.dirname, name, 'shared')));
  for (const engine of engines) {
    const folder = join(import.meta.dirname, engine, 'shared');
    for (const file of readdirSync(folder)) {
      texts.set(file, (texts.get(file) ?? new Set()).add(readFileSync(join(folder, file), 'utf8')));
    }
  }
  // Comparing names with an empty list makes a failure print which files differ.
  expect([...texts].filter(([, versions]) => versions.size > 1).map(([file]) => file)).toEqual([]);
});

const table = wording({
  plain: '{who} owes {sum}',
  braces: '{{who}} and {who}',
  count: { '=0': 'none', one: 'one', other: '{n} pieces' },
  many: { other: '{n} pieces' },
});

// The table is shared by the tests, so a translator left in place would answer in the next one.
afterEach(() => table.setTranslator(null));

// Zero fills its place but null leaves the braces standing, '1' as text still picks `one`, and a
// form without `one` falls back to `other`. An unknown key comes back unfilled, and 'constructor'
// must not find what objects inherit.
test.each([
  ['plain', { who: 'A', sum: 0 }, 'A owes 0'],
  ['plain', { who: 'A', sum: null }, 'A owes {sum}'],
  ['braces', { who: 'B' }, '{who} and B'],
  ['count', { n: 0 }, 'none'],
  ['count', { n: '1' }, 'one'],
  ['count', { n: 5 }, '5 pieces'],
  ['many', { n: 1 }, '1 pieces'],
  ['{absent}', { absent: 1 }, '{absent}'],
  ['constructor', {}, 'constructor'],
])('%s with %o says "%s"', (key, fills, text) => {
  expect(table.msg(key, fills)).toBe(text);
});

test('a translator goes first, unless it fails or has no text', () => {
  // Returning the key itself counts as having no text, so `plain` comes from the table.
  table.setTranslator((key, { n }) => (key === 'count' ? `${n} Stück` : key));
  expect([table.msg('count', { n: 2 }), table.msg('plain')]).toEqual(['2 Stück', '{who} owes {sum}']);
  table.setTranslator(() => {
    throw new Error('no language');
  });
  expect(table.msg('count', { n: 2 })).toBe('2 pieces');
});

test('a problem names what it is about', () => {
  const problem = problemsOf('trace', 'trace.');
  // The ids are joined into the problem's id as text, while `about` keeps 2 as a number.
  expect(problem('late', 'warning', 'Late.', [{ id: 'R1' }, { id: 2 }], { found: 3 })).toEqual({
    id: 'trace:late:R1,2', code: 'trace.late', severity: 'warning', text: 'Late.', about: [{ id: 'R1' }, { id: 2 }],
    source: { kind: 'engine', name: 'trace' }, found: 3,
  });
});

test('a table opens in a spreadsheet without running anything', () => {
  // The number -5 stays bare, but the text '-x' gets an apostrophe, since a spreadsheet could read
  // it as a formula.
  const row = [-5, '12.50', '+46 8', '-x', '=1+1', 'a,b', 'say "so"', null];
  expect(csv([row])).toBe(`-5,12.50,'+46 8,'-x,'=1+1,"a,b","say ""so""",\r\n`);
  expect(['+46 8', '=1', 'plain'].map((text) => uncell(cell(text)))).toEqual(['+46 8', '=1', 'plain']);
});
