/*
 * Runs the first-paint script against a hand-made window and checks what it leaves behind.
 * `painted` builds that window from a record of stored values, calls the script once and returns
 * the attributes, the two custom properties, the visibility and the storage in one flat object.
 * The tables below feed it colour spaces, scales, densities and a kept language. Each call makes
 * its own storage and root, so no row sees what another one wrote.
 */
import { expect, test } from 'vitest';
import { version } from '../package.json';
import firstPaint from './first-paint';

/// What the style sheets find on the root element after the script ran with this storage.
function painted(stored: Record<string, unknown>, { search = '', dark = false } = {}) {
  // Strings go in as they are, so that `{broken` reaches the script's JSON.parse and throws there;
  // other values are stored as JSON, and null becomes the text `null`.
  const store = new Map(Object.entries(stored).map(([key, value]) => [key, typeof value === 'string' ? value : JSON.stringify(value)]));
  const root = { class: new Set<string>(), style: {} as Record<string, string>, attributes: {} as Record<string, string> };
  const page = {
    document: {
      documentElement: {
        classList: root.class,
        style: Object.assign(root.style, { setProperty: (name: string, value: string) => (root.style[name] = value) }),
        setAttribute: (name: string, value: string) => (root.attributes[name] = value),
      },
    },
    localStorage: {
      getItem: (key: string) => store.get(key) ?? null,
      setItem: (key: string, value: string) => store.set(key, value),
    },
    location: { href: `https://site.test/${search}` },
    matchMedia: () => ({ matches: dark }),
    navigator: { userAgent: 'test' },
    screen: { width: 1440 },
    // The callback is dropped, so a hold never ends by itself and `hidden` can still be read
    // afterwards.
    setTimeout: () => 0,
  };
  // `top` has to be the page itself, or the script leaves out `--wj-vw`; 1440 / 100 gives the
  // 14.4px expected below.
  firstPaint(Object.assign(page, { top: page }) as unknown as Window);
  return { ...root.attributes, scale: root.style['--shell-ui'], vw: root.style['--wj-vw'], hidden: root.style.visibility, store };
}

// The last column is what storage holds afterwards: `model` from the address replaces `paper`,
// while `green` is neither used nor stored.
test.each([
  ['the address, which is remembered', { 'wj-space': 'paper' }, { search: '?space=model' }, 'model', 'model'],
  ['the stored one, when the address says nonsense', { 'wj-space': 'model' }, { search: '?space=green' }, 'model', 'model'],
  ['the system, when nothing is stored', {}, { dark: true }, 'model', undefined],
  ['paper, when the stored one is broken', { 'wj-space': 'x' }, {}, 'paper', 'x'],
])('the colour space comes from %s', (_, stored, page, space, kept) => {
  const found = painted(stored as Record<string, unknown>, page);
  expect(found).toMatchObject({ 'data-space': space, vw: '14.4px' });
  expect(found.store.get('wj-space')).toBe(kept);
});

// A suite value of 2 is out of range, yet as a number it still keeps the application's 0.9 from
// counting. Broken JSON counts as no suite value, and 1.4 is just within range.
test.each([
  [{ ui: 1.2 }, { ui: 0.9 }, '1.2'],
  [{ ui: 2 }, { ui: 0.9 }, undefined],
  [{}, { ui: 0.8 }, '0.8'],
  [null, { ui: 1 }, undefined],
  ['{broken', { ui: 1.4 }, '1.4'],
])('scale of suite %j and application %j', (suite, own, scale) => {
  expect(painted({ 'wj-settings-global': suite, 'wj-app-settings:halvyn': own }).scale).toBe(scale);
});

// `tiny` is no known density, so the application decides; `comfortable` is known and wins, but
// sets no attribute.
test.each([
  ['tiny', 'compact', 'compact'],
  ['comfortable', 'compact', undefined],
  ['compact', 'comfortable', 'compact'],
])('density of suite %s and application %s', (suite, own, density) => {
  const found = painted({ 'wj-settings-global': { density: suite }, 'wj-app-settings:halvyn': { density: own } });
  expect(found['data-wj-density' as keyof typeof found]).toBe(density);
});

test('only a language kept for this build holds the first paint', () => {
  expect(painted({ 'wj-lang-kept:halvyn': { ver: version } }).hidden).toBe('hidden');
  expect(painted({ 'wj-lang-kept:halvyn': { ver: '0.0.1' } }).hidden).toBeUndefined();
});
