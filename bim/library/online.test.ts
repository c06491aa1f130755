/*
 * Checks the requests to the library service and what is made of their answers, without a network.
 * Most tests hand a fake `ask` to the real functions, which shows both the addresses they build
 * and the headers they send. The token is state shared through the service module, so it is
 * cleared after each test. The cases follow data inwards: receiving a token, sending it, loading
 * one item, then reading rows and kits.
 */
import { afterEach, expect, test } from 'vitest';
import { getJson, heardToken, libraryToken, signIn, signOut, type Fetch } from '../core/library-service';
import { baseItem } from '../write/library-item';
import { changesOf, entryOfRow, listOnline, loadOnline, membersOf } from './online';

afterEach(signOut);
const key = `orv_${'a'.repeat(20)}`;
const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });
/// Answers by address, and keeps what was asked.
const service = (answers: Record<string, () => Response>) => {
  // Pairs of address and authorization header, in the order asked; undefined means that no token
  // was sent.
  const asked: [string, string | undefined][] = [];
  const ask: Fetch = (address, options) => {
    asked.push([address, (options?.headers as Record<string, string> | undefined)?.authorization]);
    // Answers are functions because the body of a Response can be read only once, so each request
    // needs a new one. An address that is not listed gets a 404.
    return Promise.resolve((answers[address] ?? (() => json({}, 404)))());
  };
  return { asked, ask };
};

test('a token is taken from the page’s own origin only, and in its form', () => {
  const message = (origin: string, more = {}) => ({ origin, data: { type: 'orvane-library-token', app: 'halvyn', token: key, ...more } });
  // Each message is wrong in one point only: origin, app, type, a token too long, a token too
  // short. A check that went missing would turn its false into true.
  expect([message('http://b'), message('http://a', { app: 'wexlan' }), message('http://a', { type: 'x' }), message('http://a', { token: `orv_${'a'.repeat(81)}` }), message('http://a', { token: 'orv_short' })].map((each) => heardToken(each, 'http://a'))).toEqual(Array(5).fill(false));
  // The message is accepted for its form even though the date has passed; libraryToken() is what
  // then withholds the token.
  expect(heardToken(message('http://a', { expires_at: '2020-01-01' }), 'http://a')).toBe(true);
  expect(libraryToken()).toBeNull(); // it has ended
});

test('the token goes to the service only, and once it is refused nobody is signed in', async () => {
  signIn(key);
  let first = true;
  const { asked, ask } = service({
    'https://feed.example/items': () => json({ items: [] }, 401),
    '/api/v1/library/items': () => (first ? ((first = false), json({}, 401)) : json({ data: { items: [1] } })),
    '/api/v1/library/gone': () => json({}, 451),
    '/api/v1/library/no': () => json({ status: 'error', message: 'Not today.' }),
  });
  await expect(getJson('/items', { base: 'https://feed.example', ask })).rejects.toMatchObject({ key: 'lib.err.status', fill: { status: 401 } });
  let ended = 0;
  expect(await getJson('/items', { ask, signedOut: () => void ended++ })).toEqual({ items: [1] });
  // The feed was asked without a token, and its 401 did not sign anybody out, as the next request
  // still carries one. The service's 401 led to one call of signedOut, a second try without the
  // header and no token left.
  expect([asked, ended, libraryToken()]).toEqual([[['https://feed.example/items', undefined], ['/api/v1/library/items', `Bearer ${key}`], ['/api/v1/library/items', undefined]], 1, null]);
  await expect(getJson('/gone', { ask })).rejects.toThrow('lib.err.withdrawn_copyright');
  // This answer has status 200, yet its body reports an error, so its message is thrown.
  await expect(getJson('/no', { ask })).rejects.toThrow('Not today.');
});

test('an item is checked before anybody can place it', async () => {
  // `params` and `license` come as empty lists and must end as empty records. The mesh is one
  // triangle: nine numbers make three points, so 0 to 2 are the valid indices.
  const item = { ...baseItem('Chair'), params: [], license: [], body: { type: 'mesh', positions: [0, 0, 0, 1, 0, 0, 0, 1, 0], indices: [0, 1, 2] } };
  const at = '/api/v1/library/items/a%2Fb';
  // `stretch` stands beside the item here, not inside it, and its 7 must be dropped as it is no
  // string.
  const served = (version: unknown, body: unknown) => service({ [at]: () => json({ data: { item: { version }, stretch: ['x', 7] } }), [`${at}/3/item.json`]: () => json(body) }).ask;
  const load = (version: unknown, body: unknown = item) => loadOnline({ uuid: 'a/b', base: '/api/v1/library' }, 'en', { ask: served(version, body) });
  expect(await load(3)).toMatchObject({ version: 3, withdrawn: false, item: { uuid: 'a/b', version: 3, params: {}, license: {} }, meta: { library: 'bestwyn', stretch: ['x'] } });
  // The version becomes part of the next address, so anything but a whole number from 1 up is
  // refused before that request.
  for (const version of ['../../x', 0, 1.5, undefined]) await expect(load(version)).rejects.toThrow('lib.err.noversion');
  // Index 5 points past the three points, and the message must name the path at fault.
  await expect(load(3, { ...item, body: { ...item.body, indices: [0, 1, 5] } })).rejects.toThrow('body.indices');
});

test('rows keep only addresses that are safe, and kits their items', async () => {
  const row = (preview_url: string, base = '/api/v1/library') => entryOfRow({ uuid: 'u', name: 'N', preview_url }, base)?.preview;
  expect([row('http://x.example/a.png'), row('https://x.example/a.png'), row('/a.png'), row('javascript:alert(1)'), row('a.png', 'http://office:1/lib')]).toEqual(['', 'https://x.example/a.png', 'http://localhost/a.png', '', 'http://office:1/a.png']);
  const { ask } = service({ '/api/v1/library/items?per=24&page=1': () => json({ items: [{ uuid: 'a', name: 'A', visibility: 'private', tags: ['x', 1] }, { name: 'B' }], total: 9 }) });
  // The second row has no uuid and is dropped, while the total stays the 9 that the service gave.
  expect(await listOnline({}, { ask })).toMatchObject({ entries: [{ uuid: 'a', mine: true, tags: ['x'] }], total: 9 });
  const kit = { type: 'quick-kit', version: '1.0.0', members: [{ uuid: 'a', name: 'A' }, { uuid: 'b' }], changelog: [{ version: '1.0.0', date: '', added: ['Chairs'] }] };
  expect(membersOf({ kit }, '', 'Item').map(({ name }) => name)).toEqual(['A', 'Item']);
  // The same log as a list and as Markdown must give equal entries.
  expect([changesOf({ kit }), changesOf({ kit: { ...kit, changelog: '## 1.0.0\n### Added\n- Chairs' as never } })]).toEqual(Array(2).fill([{ version: '1.0.0', date: '', added: ['Chairs'] }]));
});
