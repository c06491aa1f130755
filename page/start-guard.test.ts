import { expect, test } from 'vitest';
import { failedByProbe, failedByTiming, pathsOf, words } from './start-guard';

const page = 'https://site.test/suite/index.html';
/**
 * Gives `/suite/assets/apps/halvyn/1.2.3/` as `build` and `/suite/assets/` as `assets`.
 */
const paths = pathsOf('https://site.test/suite/assets/apps/halvyn/1.2.3/index-abc.js');
const entry = (name: string, responseStatus?: number) => ({ name, responseStatus }) as unknown as PerformanceEntry;

test('the files that failed are named, each once, and nothing else', () => {
  const build = 'https://site.test/suite/assets/apps/halvyn/1.2.3/';
  // Status 0 counts as blocked, a missing status as unknown. The picture drops out by its ending,
  // the next two by origin and folder, and the last because it is no valid address.
  const names = failedByTiming(
    [
      entry(`${build}viewer.js`, 404),
      entry(`${build}viewer.js`, 404),
      entry(`${build}whole.js`, 200),
      entry(`${build}unknown.js`),
      entry('/suite/assets/kernel.wasm', 0),
      entry('/suite/assets/picture.png', 404),
      entry('https://elsewhere.test/suite/assets/x.js', 404),
      entry('https://site.test/other/x.js', 500),
      entry('https://[', 404),
    ],
    paths,
    page,
  );
  expect(names).toEqual(['viewer.js', '/suite/assets/kernel.wasm']);
});

test('a probe stops asking once it knows three files', async () => {
  const asked: string[] = [];
  const ask = async (path: unknown) => {
    asked.push(String(path));
    if (String(path).endsWith('2.js')) throw new Error('blocked');
    return new Response('', { status: /[134]\.js$/.test(String(path)) ? 404 : 200 });
  };
  const modules = Array.from({ length: 20 }, (_, index) => `${paths.build}${index}.js`);
  const names = await failedByProbe(modules, paths, ask as typeof fetch);
  expect(names).toHaveLength(3);
  expect(['1.js', '2.js', '3.js', '4.js']).toEqual(expect.arrayContaining(names));
  // The first eight requests go out together and four of them fail, so no second batch starts and
  // the names are cut to three.
  expect(asked).toHaveLength(8);
});

test.each([
  [() => 'Texte', 'Texte'],
  [() => '', 'and 2 of {all}'],
  [(key: string) => key, 'and 2 of {all}'],
  [
    () => {
      throw new Error('no catalogue');
    },
    'and 2 of {all}',
  ],
])('the card has words without a catalogue too', (lookup, text) => {
  expect(words('start.some', 'and {n} of {all}', { n: 2 }, lookup)).toBe(text);
});
