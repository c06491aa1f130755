import { expect, test, vi } from 'vitest';
import type { AddonApi, AddonModule } from './api';
import { AddonLoader, type OwnAddon } from './loader';
import type { StoredPackage } from './store';
import { makeT } from './strings';
import { makeGrants, makeToolsApi, publishedName } from './tool-hub';

const memory = (kept: Record<string, string> = {}) => ({ kept, getItem: (key: string) => kept[key] ?? null, setItem: (key: string, value: string) => void (kept[key] = value), removeItem: (key: string) => void delete kept[key] });
/**
 * Gives the test modules `own` itself, so they can register clean-ups through `own.track` without
 * a full API.
 */
type Api = AddonApi & { own: OwnAddon };

function page(modules: Record<string, Partial<AddonModule<Api>> & { default?: 'off' }>, storage = memory()) {
  // `put` appends without looking for the same id, so installing one package again leaves several
  // records here.
  const stored: StoredPackage[] = [];
  const loader = new AddonLoader({
    app: 'halvyn',
    locale: 'en',
    storage,
    builtIn: Object.entries(modules).map(([id, module]) => ({ root: id, manifest: { id, name: id, version: '1', entry: 'main.js', api: 1, default: module.default }, load: async (path) => (path === 'main.js' ? module : undefined) })),
    packages: { put: async (record) => void stored.push(record), del: async (id) => void stored.splice(stored.findIndex((each) => each.id === id), 1), list: async () => [...stored] },
    // `loader` is read only when an add-on starts, by which time the constant has its value.
    makeApi: (_, own) => ({ own, tools: makeToolsApi({ ...own, toolHub: loader.toolHub }) }) as unknown as AddonApi,
    showHelp: () => {},
    // A given `env` keeps installing from calling `askForWorker`, and its null makes `writeCache`
    // stop before it writes.
    env: () => null,
  });
  return { loader, storage, stored, state: (id: string) => loader.entries.get(id)!.state };
}

test('an add-on is switched on once, off whole, and stays as the person left it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const log: string[] = [];
  const modules = {
    one: { activate: ({ own }: Api) => void (log.push('on'), own.track(() => log.push('first')), own.track(() => log.push('second'))) },
    shy: { activate: () => void log.push('shy'), default: 'off' as const },
    bad: { activate: ({ own }: Api) => void own.track(() => { throw new Error('stuck'); }) },
  };
  const { loader, storage, state } = page(modules);
  await loader.start();
  expect([log, state('shy'), loader.entries.get('shy')!.defaultOff]).toEqual([['on'], 'off', true]);
  // It runs already, so `setEnabled` answers true without calling `activate` again, and the log
  // stays as it was.
  expect(await loader.setEnabled('one', true)).toBe(true);
  expect(log).toEqual(['on']);
  await loader.setEnabled('one', false);
  expect(log).toEqual(['on', 'second', 'first']);
  await loader.setEnabled('shy', true);
  await loader.setEnabled('shy', false); // it registered nothing, so who knows what it did
  // Its clean-up throws. `runCleanups` catches that and reports false, which sets `reloadNeeded`.
  await loader.setEnabled('bad', false);
  expect(['one', 'shy', 'bad'].map((id) => loader.entries.get(id)!.reloadNeeded)).toEqual([false, true, true]);
  // Also records the choice under `on`, which outweighs the manifest's "off" when the next page
  // makes its entries.
  await loader.setEnabled('shy', true);
  const again = page(modules, storage);
  await again.loader.start();
  expect(['one', 'shy', 'bad'].map(again.state)).toEqual(['off', 'active', 'off']);
});

test('what fails or is switched off while it starts leaves nothing', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const log: string[] = [];
  let goOn = () => {};
  let late: unknown;
  const { loader, state } = page({
    fails: { activate: ({ own }) => (own.track(() => log.push('undone')), Promise.reject(new Error('no licence'))) },
    slow: {
      async activate({ own }) {
        own.track(() => log.push('slow undone'));
        await new Promise<void>((done) => (goOn = done));
        try {
          own.track(() => log.push('late undone'));
        } catch (error) {
          late = error;
        }
      },
    },
  });
  // Not awaited yet: `start` can't finish while "slow" hangs in its `activate`.
  const started = loader.start();
  // One clean-up means that `activate` has run as far as its await, so `goOn` holds the real
  // resolver by now.
  await vi.waitFor(() => expect(loader.entries.get('slow')?.cleanups).toHaveLength(1));
  await loader.setEnabled('slow', false);
  // "slow" goes on after it was switched off. Its second `track` runs the clean-up at once and
  // then throws, hence "late undone" in the log and the error in `late`.
  goOn();
  await started;
  expect(log).toEqual(['undone', 'slow undone', 'late undone']);
  expect(String(late)).toContain('switched off');
  expect([state('fails'), loader.entries.get('fails')!.reason, loader.entries.get('fails')!.detail, state('slow')]).toEqual(['off', 'failed', 'no licence', 'off']);
});

test('an add-on that stopped the page stays off, and unreadable choices count as none', async () => {
  const modules = { one: { activate: () => {} } };
  // `starting` is written just before `activate` is called and cleared when the call returns.
  // Finding it at a start means that the page ended in between.
  const stopped = page(modules, memory({ 'wj-addons:halvyn': '{"starting":"one","off":[]}' }));
  await stopped.loader.start();
  expect([stopped.state('one'), stopped.loader.entries.get('one')!.reason]).toEqual(['off', 'stopped']);
  // The first can't be parsed and the next two hold no choices, so the add-on starts. The last
  // one's text isn't "user", so it is shown as the reason for being off.
  for (const kept of ['{', '[]', 'null', '{"off":{"one":"Not licensed"}}']) {
    const { loader, state } = page(modules, memory({ 'wj-addons:halvyn': kept }));
    await loader.start();
    expect([state('one'), loader.entries.get('one')!.reason]).toEqual(kept.includes('licensed') ? ['off', 'Not licensed'] : ['active', '']);
  }
});

test('a package never takes the place of what comes with the application, nor what other code was allowed', async () => {
  const { loader, stored } = page({ one: { activate: () => {} } });
  await loader.start();
  const pkg = (id: string, code: string) => ({ manifest: { id, name: id, version: '1', entry: 'main.js', api: 1 }, files: { 'main.js': new TextEncoder().encode(code) }, signature: null });
  expect(await loader.installPackage(pkg('other', ''))).toEqual({ ok: false, reason: 'unsigned', detail: '' });
  expect(await loader.installPackage({ ...pkg('one', ''), unsigned: true })).toMatchObject({ reason: 'builtin' });
  // "three" has no leading "./" or "/", so it counts as outside the package, where `externalFor`
  // throws.
  expect(await loader.installPackage({ ...pkg('other', "import 'three'"), unsigned: true })).toMatchObject({ reason: 'link' });
  expect(await loader.installPackage({ ...pkg('other', '1'), unsigned: true })).toEqual({ ok: true, id: 'other', reloadNeeded: true });
  // Uses the same storage and key as the loader's own tool hub, so it sees what the hub revokes.
  const grants = makeGrants(loader.storage!, 'wj-addon-grants:halvyn');
  grants.grant('other', 1, false);
  // The number 1 matches "1" and 0 matches false, while another value in either place doesn't.
  // "toString" must not be found through the object's prototype.
  expect([grants.has('other', '1', 0), grants.has('other', '2', false), grants.has('other', '1', true), grants.has('toString', '1', false)]).toEqual([true, false, false, false]);
  // The same files give the same key, so the grant survives. The changed code further down gives
  // another key, and `installPackage` revokes it.
  await loader.installPackage({ ...pkg('other', '1'), unsigned: true });
  expect(grants.has('other', '1', false)).toBe(true);
  await loader.installPackage({ ...pkg('other', '2'), unsigned: true });
  expect(grants.has('other', '1', false)).toBe(false);
  await loader.uninstall('other');
  // Three installs left three records, and the store's `del` takes out one, so fewer than three
  // shows that `uninstall` reached it.
  expect(stored.filter(({ id }) => id === 'other').length).toBeLessThan(3);
});

test('tools reach assistants while they are allowed, under names that fit', async () => {
  const { loader } = page({ 'my-add.on': { activate: ({ tools }) => void tools.add({ name: 'check', description: 'Checks.', group: 'read', kind: 'other' as 'check', after: Array(10).fill('undo'), run: () => 1 }) } });
  const listed = new Set<string>();
  // The clean-up empties the whole set, which is enough as only one tool is ever listed.
  loader.toolHub.connect({ add: (tool) => (listed.add(`${tool.name} ${tool.kind} ${tool.after?.length}`), () => void listed.clear()) });
  await loader.start();
  expect([...listed]).toEqual([]);
  loader.toolHub.grant('my-add.on');
  // The dash and the point of the id became underscores, the unknown kind was dropped, and ten
  // names in `after` were cut to eight.
  expect([...listed]).toEqual(['addon_my_add_on_check undefined 8']);
  loader.toolHub.revoke('my-add.on');
  expect([...listed]).toEqual([]);
  expect(publishedName('a-b', 'check', new Set(['addon_a_b_check']))).toBe('addon_a_b_check_2');
  // "addon_a_" and 70 letters would make 78 characters.
  expect(publishedName('a', 'x'.repeat(70), new Set())).toHaveLength(64);
  const api = makeToolsApi({ id: 'a', toolHub: loader.toolHub, track: (each) => each });
  const tool = { name: 'x', description: 'X', group: 'read' as const, run: () => 0 };
  // Each variant spoils one field of a tool that is otherwise valid.
  for (const wrong of [{ name: 'X' }, { description: ' ' }, { group: 'all' }, { run: 0 }]) expect(() => api.add({ ...tool, ...wrong } as never)).toThrow('tools.add: {');
});

test('texts take the form that their number asks for', () => {
  const t = makeT({ n: { '=0': 'none', one: 'one of {what}', other: '{n} of {what}' } }, 'en');
  // In English 0 falls under "other", so "none" shows that an exact "=0" goes first. A missing
  // value leaves its placeholder standing, and an unknown key comes back as it is, even one that
  // objects inherit.
  expect([t('n', { n: 0 }), t('n', { n: 1, what: 'us' }), t('n', { n: 7 }), t('n'), t('toString')]).toEqual(['none', 'one of us', '7 of {what}', '{n} of {what}', 'toString']);
});
