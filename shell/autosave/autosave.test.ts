/*
 * Checks when recovery copies are written, what they hold and which are offered again, then how
 * large values are split, how the interval setting is read and how copies are named. The copy
 * tests run an `Autosave` over an in-memory store and move a fake clock, so they don't wait in
 * real time. A second `Autosave` over the same store, under another session, plays the page that
 * finds what the first one left.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Autosave, type CopyJournal, readInterval } from './autosave';
import { getBig, memoryStore, putBig, splitData } from './store';
import { sizeText, whenText } from './words';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/**
 * By default only the own session runs, so a copy of another session in the same store counts as
 * left behind.
 */
function made(session = 'here', store = memoryStore(), running = [session]) {
  const autosave = new Autosave({ app: 'test', session, store, alive: () => running, opts: { delay: 1000, maxWait: 3000 } });
  return { autosave, store };
}

/// A document whose text only grows: the base is all of it, a segment what came since.
function growing() {
  let text = '';
  let given = 0;
  const journal: CopyJournal = {
    // Asking for the base moves the mark as well, so the next delta starts after it.
    base: () => ((given = text.length), text),
    delta: () => {
      const more = text.slice(given);
      given = text.length;
      return more || undefined;
    },
  };
  return { journal, write: (more: string) => void (text += more) };
}

describe('recovery copies', () => {
  it('come after a pause, and in an endless stream of edits after the longest wait', async () => {
    const { autosave, store } = made();
    const doc = autosave.doc({ id: 'a', snapshot: () => 'data' });
    // Edits come every 500 ms, so the pause of 1000 ms never happens; the copy can only come from
    // the longest wait of 3000 ms, within the 3500 ms that pass.
    for (let i = 0; i < 7; i++) {
      doc.changed();
      await pass(500);
    }
    expect(doc.savedAt).toBeDefined();
    expect(await store.index('test')).toHaveLength(1);
  });

  it('grow by what changed, and come back as base and segments; a missing one ends them', async () => {
    const { autosave, store } = made();
    const { journal, write } = growing();
    const doc = autosave.doc({ id: 'a', name: 'House', journal });
    // The wait after each word is as long as the delay, so each gets its own write: the first as
    // the base, the others as segments.
    for (const text of ['wall ', 'door ', 'roof ', 'tree ']) {
      write(text);
      doc.changed();
      await pass(1000);
    }
    const after = made('next', store).autosave;
    const [copy] = await after.orphans();
    expect(copy.name).toBe('House');
    expect(await after.load(copy)).toMatchObject({ data: 'wall ', segments: ['door ', 'roof ', 'tree '] });
    // Segments count from 0, so `s2` is the third, the one with `tree `.
    store.data.delete([...store.data.keys()].find((key) => key.endsWith('s2'))!);
    expect(await after.load(copy)).toMatchObject({ segments: ['door ', 'roof '] });
  });

  it('hold an edit that came while a slow write ran', async () => {
    const { autosave } = made();
    const copied: number[] = [];
    let version = 0;
    // `push` returns the new length, so the data is the number of the snapshot, while `copied`
    // notes which version it saw. A snapshot takes 2500 ms and edits come every 900 ms, so edits
    // fall into running writes.
    const doc = autosave.doc({ id: 'a', snapshot: () => new Promise((resolve) => setTimeout(resolve, 2500, String(copied.push(version)))) });
    for (let i = 0; i < 8; i++) {
      version++;
      doc.changed();
      await pass(900);
    }
    await pass(10_000);
    expect(copied.at(-1)).toBe(version);
    expect(doc.dirty).toBe(false);
  });

  it('begin anew after a write that failed, since what the journal gave is lost', async () => {
    const { autosave, store } = made();
    const { journal, write } = growing();
    const doc = autosave.doc({ id: 'a', journal });
    write('a');
    doc.changed();
    await pass(1000);
    // The journal has already moved past `b` when the write fails, so a further delta would skip
    // it. Only a new base, `ab`, holds it, and it must come without another edit.
    const put = vi.spyOn(store, 'putData').mockRejectedValueOnce(new Error('full'));
    write('b');
    doc.changed();
    await pass(1000);
    expect(put).toHaveBeenCalled();
    await pass(1000);
    expect(await autosave.load(doc.key)).toMatchObject({ data: 'ab', segments: [] });
  });

  it('are not left behind by a write that a save or close overtook', async () => {
    const { autosave, store } = made();
    let give!: (data: string) => void;
    const doc = autosave.doc({ id: 'a', snapshot: () => new Promise((resolve) => (give = resolve)) });
    doc.changed();
    await pass(1000);
    // The snapshot is still pending here; its data arrives only after the copy was cleaned.
    await doc.clean();
    give('late');
    await pass(10);
    expect(await store.index('test')).toEqual([]);
    expect(store.data.size).toBe(0);
  });

  it('of running pages are never offered, nor old ones, nor more than can be looked through', async () => {
    const { autosave, store } = made('me', undefined, ['me', 'other']);
    autosave.opts.keepPerApp = 2;
    const day = 86_400_000;
    const put = (session: string, days: number) =>
      store.putIndex({ key: `${session}${days}`, app: 'test', session, id: '', name: '', savedAt: Date.now() - days * day, meta: {}, journal: false, at: 1, segs: 0, size: 0 });
    // Of the dead sessions' copies, the one of 31 days is too old and the one of 3 days falls to
    // the limit of 2; both leave the store too. Copies of running sessions stay and don't count
    // towards the limit.
    await Promise.all([put('me', 0), put('other', 0), put('dead', 31), put('dead', 3), put('dead', 2), put('dead', 1)]);
    expect((await autosave.orphans()).map(({ key }) => key)).toEqual(['dead1', 'dead2']);
    expect((await store.index('test')).map(({ key }) => key).sort()).toEqual(['dead1', 'dead2', 'me0', 'other0']);
  });
});

it('large lists are stored in parts, and one missing part makes the value gone', async () => {
  const store = memoryStore();
  const data = { kind: 'rows', set: ['x'.repeat(60), 'y'.repeat(10), 'z'.repeat(60), ['id', 'w'.repeat(200)]] };
  // The strings of 60 and 10 characters share the first part; the next 60 and the nested list get
  // a part each.
  const split = splitData(data, 1000, 100, 150)!;
  expect(split.parts.map((part) => part.length)).toEqual([2, 1, 1]);
  expect(splitData(data, 100, 100, 150)).toBeNull();
  expect(splitData({ set: ['x'] }, 1000, 100, 150)).toBeNull();

  const big = { set: Array.from({ length: 4 }, (_, i) => `${i}`.repeat(3_000_000)) };
  expect(await putBig(store, 'k', big, 24_000_000)).toBe(4);
  expect(await getBig(store, 'k')).toEqual(big);
  store.data.delete('k/p2');
  expect(await getBig(store, 'k')).toBeUndefined();

  const file = { kind: 'ifc-whole', bytes: Uint8Array.from({ length: 17_000_001 }, (_, i) => i % 251), name: 'x' };
  expect(await putBig(store, 'f', file, file.bytes.length)).toBe(3);
  expect(Math.max(...[...store.data.values()].map((part) => (part instanceof Uint8Array ? part.length : 0)))).toBeLessThan(10_000_000);
  const back = (await getBig(store, 'f')) as typeof file;
  expect(back.name === 'x' && Buffer.compare(back.bytes, file.bytes) === 0).toBe(true);
});

// Settings are in seconds, results in ms. A longest wait of 2 s is raised to the delay of 5 s, a
// delay of 0.1 s to 1 s, and 99999 s is cut to an hour. A number given as text makes the whole
// result null.
it.each([
  ['{"asMax":2}', { delay: 5000, maxWait: 5000 }],
  ['{"asDelay":0.1,"asMax":99999}', { delay: 1000, maxWait: 3_600_000 }],
  ['{"asDelay":"5"}', null],
  ['nonsense', null],
])('the interval setting %s reads as %o', (stored, expected) => {
  expect(readInterval({ getItem: () => stored })).toEqual(expected);
});

it('copies are named by age and size', () => {
  const now = 1_700_000_000_000;
  // Minutes begin at 45 seconds, and 90 seconds still count as one.
  expect([44, 45, 90, 3600].map((seconds) => whenText(now - seconds * 1000, now, 'en'))).toEqual(['now', '1 minute ago', '1 minute ago', '1 hour ago']);
  // A kB is 1024 bytes here: 1536 / 1024 = 1.5.
  expect([500, 1536, 10240].map((bytes) => sizeText(bytes, 'en'))).toEqual(['500 byte', '1.5 kB', '10 kB']);
});
