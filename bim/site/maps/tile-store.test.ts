/*
 * Runs TileStore against a made-up host whose fetch leaves each request pending until the test
 * answers its address. A test asks for pictures with want, compares the addresses that reached
 * fetch, then answers or ends some of them and looks at the entry, the abort signal or the layer's
 * RunState. The store changes the same RunState objects that the tests read.
 */
import { expect, test } from 'vitest';
import { MAX_ACTIVE, TileStore, type RunState } from './tile-store';

/// A store over a server that answers when it is told to.
function storeWith() {
  const waiting = new Map<string, { answer(response: Response): void; signal: AbortSignal }>();
  const states = new Map<string, RunState>();
  const asked: string[] = [];
  const host = { internet: true };
  const state = (id: string) => {
    // The store changes this object in place, so a layer must get the same one at each call; a
    // fresh one would lose its count of failures.
    if (!states.has(id)) states.set(id, { blocked: false, fails: 0, good: false, note: null });
    return states.get(id)!;
  };
  const store = new TileStore({
    internet: () => host.internet,
    state,
    changed() {},
    fetch: (url, options) =>
      new Promise((resolve, reject) => {
        asked.push(String(url));
        const signal = options!.signal!;
        // Rejects on abort as the real fetch does. Otherwise the store's load would hang and keep
        // its slot among the active ones.
        signal.addEventListener('abort', () => reject(signal.reason));
        waiting.set(String(url), { answer: resolve, signal });
      }),
    decode: async () => ({ width: 256, height: 256, close() {} }) as ImageBitmap,
  });
  const answer = async (url: string, body: BodyInit | null = 'x', init: ResponseInit = { headers: { 'content-type': 'image/png' } }) => {
    waiting.get(url)!.answer(new Response(body, init));
    // A timer fires only after the pending promise steps, so reading, decoding and the next pump
    // are done before the test goes on.
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { store, asked, answer, waiting, state, host };
}

test('six requests run at once; what nobody wants any more when its turn comes is never sent', async () => {
  const { store, asked, answer, waiting } = storeWith();
  const urls = Array.from({ length: 8 }, (_, i) => `tile ${i}`);
  for (const url of urls) store.want(url, 'm1', 'plan');
  expect(asked).toEqual(urls.slice(0, MAX_ACTIVE));

  // Tiles 6 and 7 are still queued. The slot that tile 0 frees passes over tile 6, which is no
  // longer wanted, and goes to tile 7.
  store.wanted.plan.delete('tile 6');
  await answer('tile 0');
  expect(asked.slice(MAX_ACTIVE)).toEqual(['tile 7']);
  expect(store.want('tile 0', 'm1', 'plan')?.status).toBe('ok');

  // the 3D view still wants one that the plan left
  store.wanted.drape.add('tile 1');
  store.wanted.plan.clear();
  store.settle();
  expect(urls.slice(1, 3).map((url) => waiting.get(url)!.signal.aborted)).toEqual([false, true]);
});

test('without the internet nothing is asked, and what runs is ended', () => {
  const { store, asked, waiting, host } = storeWith();
  store.want('a', 'm1', 'plan');
  host.internet = false;
  store.stop();
  expect(waiting.get('a')!.signal.aborted).toBe(true);
  expect(store.want('b', 'm1', 'plan')).toBeNull();
  expect(asked).toEqual(['a']);
});

test.each([
  ['an error', null, { status: 500 }, 'mapl.http.status'],
  ['a refusal', null, { status: 403 }, 'mapl.http.denied'],
  ['a complaint', '<a>No such <b>layer</b></a>', { headers: { 'content-type': 'application/xml' } }, 'mapl.err.said'],
  ['a drawing, which could do more than show', '<svg/>', { headers: { 'content-type': 'image/svg+xml' } }, 'mapl.err.nopicture'],
  ['a page', '', { headers: { 'content-type': 'text/html' } }, 'mapl.err.nopicture'],
  ['far too much', 'x', { headers: { 'content-type': 'image/png', 'content-length': '99999999' } }, 'mapl.err.nopicture'],
])('a server that answers with %s is told of, and left in peace after a while', async (_, body, init, note) => {
  const { store, asked, answer, state } = storeWith();
  for (let i = 0; i < 9; i++) {
    store.want(`tile ${i}`, 'm1', 'plan');
    // Once the layer is blocked, want returns null and nothing waits for an answer. The sixth
    // failure blocks it, so three of the nine tiles are never asked for.
    if (asked.includes(`tile ${i}`)) await answer(`tile ${i}`, body, init);
  }
  expect(state('m1').note?.key).toBe(note);
  expect(state('m1').blocked).toBe(true);
  expect(asked).toHaveLength(6);
});

test('a place without a picture is no failure', async () => {
  const { store, answer, state } = storeWith();
  store.want('a', 'm1', 'plan');
  await answer('a', null, { status: 404 });
  expect([store.want('a', 'm1', 'plan')?.status, state('m1').fails, state('m1').note?.key]).toEqual(['none', 0, 'mapl.http.404']);
  store.want('b', 'm1', 'plan');
  await answer('b');
  // The first picture marks the layer as good, which takes back the note that the 404 left.
  expect(state('m1').note).toBeNull();
});
