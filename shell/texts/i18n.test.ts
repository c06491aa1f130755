/*
 * Tests lookup, plural forms and deferred groups of the catalogue, which is state shared by the
 * whole module. Later tests replace it through init, so the first one must run before them to see
 * the English texts that boot falls back on.
 */
import { expect, test, vi } from 'vitest';
import { has, init, missing, preload, t } from './i18n';

test('a test gets the English texts without any page', () => {
  expect(t('shell.cancel')).toBe('Cancel');
});

// Null leaves a placeholder standing while 0 is filled in, and doubled braces become single ones.
test.each([
  ['plain', { n: 3 }, 'plain'],
  ['{n} of {total}', { n: 3, total: null }, '3 of {total}'],
  ['{{n}} is {n}', { n: 0 }, '{n} is 0'],
  ['{constructor}', {}, '{constructor}'],
])('%s with %j', (text, values, said) => {
  init('en', ['en'], { text });
  expect(t('text', values)).toBe(said);
});

// An exact form such as "=0" wins over the plural category, which for 0 in English would be other.
// A locale that Intl rejects falls back to other.
test.each([
  ['en', 0, 'none'],
  ['en', 1, 'one'],
  ['en', 5, 'other'],
  ['en', undefined, 'other'],
  ['ru', 3, 'few'],
  ['not a locale', 1, 'other'],
])('plural in %s for %s', (locale, n, said) => {
  init(locale, undefined, { files: { '=0': 'none', one: 'one', few: 'few', other: 'other' } });
  expect(t('files', { n })).toBe(said);
});

// The key odd has an entry but no form for 2, so it comes back as itself without being noted as
// missing.
test('a key without a text comes back and is noted; init forgets it', () => {
  init('en', ['en'], { odd: { one: 'only one' } });
  expect([t('a.b'), t('constructor'), t('odd', { n: 2 })]).toEqual(['a.b', 'constructor', 'odd']);
  expect([...missing]).toEqual(['a.b', 'constructor']);
  init();
  expect(missing.size).toBe(0);
});

// After the first read wall counts as loaded, so wall.other causes no second one; the roof keys
// have no group of their own and go to more.
test('a deferred group is read once, also when its file is missing', () => {
  const loader = vi.fn((address: string) => (address === 'walls.json' ? { 'wall.name': 'Wall' } : null));
  const state = init('en', ['en'], {}, { wall: 'walls.json', more: 'gone.json' }, loader);
  expect([t('wall.name'), t('wall.other'), t('roof.name'), t('roof.name'), has('roof.pitch')]).toEqual(['Wall', 'wall.other', 'roof.name', 'roof.name', false]);
  expect(loader.mock.calls).toEqual([
    ['walls.json', 'wall'],
    ['gone.json', 'more'],
  ]);
  expect(state.syncLoads).toBe(2);
});

// The unknown group has no address and is passed over, and the call without a name covers more
// again.
test('groups read ahead cost no wait later, and two askers share one request', async () => {
  const loader = vi.fn(async () => ({ 'roof.name': 'Roof' }));
  const state = init('en', ['en'], {}, { more: 'more.json' }, loader);
  await Promise.all([preload('more'), preload(['more', 'unknown']), preload()]);
  expect(t('roof.name')).toBe('Roof');
  expect([loader.mock.calls.length, state.syncLoads]).toEqual([1, 0]);
});
