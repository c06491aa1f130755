/// Knows every add-on that the application can run, built in or installed, and switches them on and off. While one runs,
/// everything it registers is kept as a clean-up; switched off, or when it fails to start, all of it is taken back.

import type { Dispose } from '../../base/dispose';
import { isRecord } from '../../base/tool-dispatcher';
import { whenIdle } from '../workspace/soon';
import type { AddonApi, AddonManifest, AddonModule, HelpDocument } from './api';
import { type LinkedPackage, linkPackage } from './link';
import { ADDON_ID, API_VERSION, checkManifest, FILE_PATH, type ManifestFault } from './manifest';
import { type AddonPackage, packageKey } from './package-file';
import { askForWorker, cleanStable, type PackageEnv, pageEnv, stableFolder, writeStable } from './stable-addresses';
import type { PackageStore, StoredPackage } from './store';
import { makeTexts, type StringFiles } from './strings';
import { makeGrants, makeToolHub, type ToolHub } from './tool-hub';
import { type TrustFault, verifyPackage } from './trust';

/// An add-on that comes with the application.
export interface BuiltInAddon {
  root: string; // its folder
  manifest: unknown;
  /// Loads a file of it, or nothing when it has none of that name.
  load(path: string): Promise<unknown> | undefined;
  address?(path: string): string | null;
}

export interface AddonEntry {
  id: string;
  source: 'bundled' | 'installed';
  root: string | null;
  pkg: StoredPackage | null;
  manifest: Partial<AddonManifest> | null;
  state: 'ready' | 'off' | 'refused' | 'active';
  reason: string; // a word of `Fault`, or words
  detail: string;
  cleanups: Dispose[];
  mod: AddonModule | null;
  api: AddonApi | null;
  linked: LinkedPackage | null;
  defaultOff: boolean;
  reloadNeeded: boolean; // switching it off left something behind
  run: Run | null; // from the moment it starts until it is switched off
  stopping: Promise<void> | null;
}

interface Run {
  alive: boolean;
}

/// What the API of one add-on is built over, while it runs.
export interface OwnAddon {
  readonly id: string;
  readonly manifest: AddonManifest;
  alive(): boolean;
  /// Keeps a clean-up until the add-on is switched off. What it gives runs it earlier. An add-on that was switched off
  /// in the meantime registers nothing any more.
  track(cleanUp: Dispose): Dispose;
  t(key: string, values?: Record<string, unknown>): string;
  url(path: string): string | null;
}

export type Fault = ManifestFault | TrustFault | 'link' | 'builtin' | 'changed' | 'failed' | 'stopped';
export type Installed = { ok: true; id: string; reloadNeeded: true } | { ok: false; reason: Fault | 'format'; detail: string };

export interface LoaderOptions {
  app: string;
  locale: string;
  builtIn: BuiltInAddon[];
  packages: PackageStore;
  makeApi(loader: AddonLoader, own: OwnAddon): AddonApi;
  showHelp(page: HelpDocument): void;
  storage?: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> | null;
  apiVersion?: number;
  keys?: Readonly<Record<string, string>>; // trusted
  env?: () => PackageEnv | null;
  importer?: (address: string) => Promise<unknown>;
}

interface Prefs extends Record<string, unknown> {
  off: Record<string, string>;
  on: Record<string, true>;
  starting?: string; // an add-on that has the page to itself; what is found here at a start stopped it
}

/// What is wrong with an add-on, and not with how it ran.
class Refused extends Error {
  constructor(
    readonly reason: Fault,
    readonly detail = '',
  ) {
    super(reason);
  }
}

export class AddonLoader {
  readonly entries = new Map<string, AddonEntry>();
  readonly waiting = new Map<string, StoredPackage>(); // installed since the page was loaded
  readonly app: string;
  readonly apiVersion: number;
  readonly storage: LoaderOptions['storage'];
  readonly toolHub: ToolHub;
  private readonly listeners = new Set<() => void>();
  private readonly env: () => PackageEnv | null;
  private readonly prefsKey: string;

  constructor(readonly options: LoaderOptions) {
    this.app = options.app;
    this.prefsKey = `wj-addons:${options.app}`;
    this.apiVersion = options.apiVersion ?? API_VERSION;
    this.storage = options.storage === undefined ? pageStorage() : options.storage;
    this.env = options.env ?? pageEnv;
    this.toolHub = makeToolHub({
      grants: makeGrants(this.storage ?? null, `wj-addon-grants:${this.app}`),
      info: (id) => {
        const entry = this.entries.get(id);
        const { name = id, version = '' } = entry?.manifest ?? {};
        return entry?.run?.alive ? { name, version, signed: !entry.pkg || !!entry.pkg.signature } : null;
      },
      changed: () => this.changed(),
    });
  }

  /// Makes the entries and starts every add-on that isn't switched off.
  async start(): Promise<void> {
    const { builtIn, packages } = this.options;
    for (const addon of builtIn) this.add(this.entryFor(addon.manifest, { source: 'bundled', root: addon.root, pkg: null, key: addon.root }));
    try {
      for (const pkg of await packages.list()) {
        const entry = this.entryFor(pkg.manifest, { source: 'installed', root: null, pkg, key: pkg.id });
        // an add-on of the application never gives its place, nor what it keeps, to another
        if (this.entries.has(entry.id)) Object.assign(entry, { id: `installed:${pkg.id}`, state: 'refused', reason: 'builtin' });
        this.add(entry);
      }
    } catch (error) {
      console.warn('[add-ons] The installed add-ons could not be read.', error);
    }
    const { starting } = this.prefs();
    if (starting) {
      this.write({ starting: undefined });
      const entry = this.entries.get(starting);
      if (entry?.state === 'ready') Object.assign(entry, { state: 'off', reason: 'stopped' });
    }
    this.changed();
    // loaded side by side, started in their order
    const ready = [...this.entries.values()].filter(({ state }) => state === 'ready').map((entry) => ({ entry, loading: this.load(entry) }));
    for (const { loading } of ready) loading.catch(() => {});
    const started: Promise<boolean>[] = [];
    for (const { entry, loading } of ready) {
      await loading.catch(() => {});
      started.push(this.activate(entry, loading));
    }
    await Promise.all(started);
    await this.cleanPackageCaches().catch(() => {}); // the next start tries again
  }

  private add(entry: AddonEntry): void {
    this.entries.set(entry.id, entry);
  }

  entryFor(raw: unknown, { source, root, pkg, key }: Pick<AddonEntry, 'source' | 'root' | 'pkg'> & { key: string }): AddonEntry {
    const { ok, manifest, reason, detail } = checkManifest(raw, { app: this.app, apiVersion: this.apiVersion });
    const id = typeof manifest?.id === 'string' && ADDON_ID.test(manifest.id) ? manifest.id : `${source}:${key}`;
    const entry: AddonEntry = {
      id, source, root, pkg, manifest, state: ok ? 'ready' : 'refused', reason, detail,
      cleanups: [], mod: null, api: null, linked: null, defaultOff: false, reloadNeeded: false, run: null, stopping: null,
    };
    if (!ok) return entry;
    const { off, on } = this.prefs();
    if (Object.hasOwn(off, id)) Object.assign(entry, { state: 'off', reason: off[id] === 'user' ? '' : String(off[id]) });
    else if (source === 'bundled' && manifest.default === 'off' && !Object.hasOwn(on, id)) Object.assign(entry, { state: 'off', defaultOff: true });
    return entry;
  }

  // ---- switching

  async setEnabled(id: string, on: boolean): Promise<boolean> {
    const entry = this.entries.get(id);
    if (!entry || entry.state === 'refused') return false;
    if (on) {
      await entry.stopping;
      if (entry.run) return true;
      this.setOff(id, null);
      Object.assign(entry, { state: 'ready', reason: '', detail: '', mod: null, defaultOff: false, reloadNeeded: false });
      return this.activate(entry);
    }
    this.setOff(id, 'user');
    if (entry.run) entry.stopping ??= this.stop(entry).finally(() => (entry.stopping = null));
    await entry.stopping;
    Object.assign(entry, { state: 'off', reason: '', detail: '' });
    this.toolHub.refresh();
    this.changed();
    return true;
  }

  setOff(id: string, value: 'user' | null): void {
    const { off, on } = this.prefs();
    if (value) off[id] = value;
    else {
      delete off[id];
      on[id] = true;
    }
    this.write({ off, on });
  }

  /// Starts an add-on. One that fails is off again afterwards, with nothing left of it.
  async activate(entry: AddonEntry, loading: Promise<AddonModule> = this.load(entry)): Promise<boolean> {
    const run: Run = { alive: true };
    entry.run = run;
    try {
      const mod = await loading;
      if (!run.alive) return false;
      if (typeof mod?.activate !== 'function') throw new Error(`${entry.manifest!.entry} exports no activate()`);
      const api = this.options.makeApi(this, await this.own(entry, run));
      if (!run.alive) return false;
      Object.assign(entry, { mod, api });
      this.write({ starting: entry.id });
      let going: unknown;
      try {
        going = mod.activate(api);
      } finally {
        this.write({ starting: undefined });
      }
      await going;
      if (!run.alive) return false; // switched off meanwhile
      entry.state = 'active';
      this.toolHub.refresh();
      this.changed();
      this.scheduleCacheWrite(entry);
      await this.loadAddonHelp(entry, api);
      return true;
    } catch (error) {
      if (!run.alive) return false;
      run.alive = false;
      entry.run = null;
      const refused = error instanceof Refused;
      const clean = this.runCleanups(entry);
      Object.assign(entry, { mod: null, api: null, reloadNeeded: !clean, state: refused ? 'refused' : 'off', reason: refused ? error.reason : 'failed', detail: refused ? error.detail : error instanceof Error ? error.message : String(error) });
      console.warn(`[add-ons] ${entry.id} did not start.`, error);
      this.toolHub.refresh();
      this.changed();
      return false;
    }
  }

  private async stop(entry: AddonEntry): Promise<void> {
    const { mod, api, run, state } = entry;
    let complete = true;
    const farewell = state === 'active' && typeof mod?.deactivate === 'function';
    try {
      if (farewell) await Promise.race([mod.deactivate!(api!), late('deactivate() did not end.')]);
    } catch (error) {
      complete = false;
      console.warn(`[add-ons] ${entry.id}: deactivate() failed.`, error);
    }
    run!.alive = false;
    const undone = farewell || entry.cleanups.length > 0 || state !== 'active';
    complete = this.runCleanups(entry) && complete && undone;
    Object.assign(entry, { run: null, mod: null, api: null, reloadNeeded: !complete });
  }

  /// The newest first, as others may stand on the older ones. False when one of them failed.
  runCleanups(entry: AddonEntry): boolean {
    let clean = true;
    for (const cleanUp of entry.cleanups.splice(0).reverse()) {
      try {
        cleanUp();
      } catch (error) {
        clean = false;
        console.warn(`[add-ons] ${entry.id}: something could not be taken back.`, error);
      }
    }
    return clean;
  }

  private async own(entry: AddonEntry, run: Run): Promise<OwnAddon> {
    const t = await makeTexts(this.options.locale, this.filesOf(entry));
    return {
      id: entry.id,
      manifest: entry.manifest as AddonManifest,
      alive: () => run.alive,
      t,
      url: (path) => this.urlOf(entry, path),
      track(cleanUp) {
        if (!run.alive) {
          cleanUp();
          throw new Error('This add-on is switched off.');
        }
        entry.cleanups.push(cleanUp);
        return () => {
          const at = entry.cleanups.indexOf(cleanUp);
          if (at >= 0) entry.cleanups.splice(at, 1)[0]();
        };
      },
    };
  }

  // ---- files

  urlOf(entry: AddonEntry, path: string): string | null {
    return entry.pkg ? (entry.linked?.address(path) ?? null) : (this.builtIn(entry)?.address?.(path) ?? null);
  }

  private builtIn(entry: AddonEntry): BuiltInAddon | undefined {
    return this.options.builtIn.find(({ root }) => root === entry.root);
  }

  /// Its JSON files and modules, by their paths.
  private filesOf(entry: AddonEntry): StringFiles {
    const { pkg } = entry;
    if (!pkg) return async (path) => ((await this.builtIn(entry)?.load(path)) as { default?: unknown } | undefined)?.default;
    return async (path) => (Object.hasOwn(pkg.files, path) ? JSON.parse(new TextDecoder().decode(pkg.files[path])) : undefined);
  }

  private async importOf(entry: AddonEntry, path: string): Promise<unknown> {
    if (!entry.pkg) return this.builtIn(entry)?.load(path);
    const address = this.urlOf(entry, path);
    return address === null ? undefined : (this.options.importer ?? ((url) => import(/* @vite-ignore */ url)))(address);
  }

  /// The entry module. The files of a package are what they were when the person installed it, or it doesn't run.
  private async load(entry: AddonEntry): Promise<AddonModule> {
    const { pkg } = entry;
    if (pkg && !entry.linked) {
      const key = await packageKey(pkg.files);
      const { reason } = await verifyPackage(pkg, { keys: this.options.keys });
      if (reason && reason !== 'unsigned') throw new Refused(reason);
      if (key !== pkg.key) throw new Refused('changed');
      entry.linked = await this.link(pkg);
    }
    return (await this.importOf(entry, entry.manifest!.entry!)) as AddonModule;
  }

  private async link({ id, key, files, manifest }: StoredPackage): Promise<LinkedPackage> {
    const env = this.env();
    const folder = env && (await stableFolder(env, id, key, files).catch(() => null));
    if (folder) return { address: (path) => (Object.hasOwn(files, path) ? new URL(path, folder).href : null), revoke: () => {} };
    try {
      return await linkPackage(files, {
        createURL: (bytes, type) => URL.createObjectURL(new Blob([bytes as BlobPart], { type })),
        revokeURL: (address) => URL.revokeObjectURL(address),
        external: this.externalFor(manifest),
      });
    } catch (error) {
      throw new Refused('link', error instanceof Error ? error.message : String(error));
    }
  }

  /// A package brings all that it needs, so nothing from elsewhere can come to run with it.
  externalFor({ name }: Pick<AddonManifest, 'name'>): (specifier: string) => string {
    return (specifier) => {
      throw new Error(`${name} imports "${specifier}" from outside its package. Bundle it.`);
    };
  }

  // ---- installing

  async installPackage({ manifest: raw, files, signature, source = null, unsigned = false }: AddonPackage & { source?: string | null; unsigned?: boolean }): Promise<Installed> {
    const no = (reason: Fault, detail = ''): Installed => ({ ok: false, reason, detail });
    const checked = checkManifest(raw, { app: this.app, apiVersion: this.apiVersion });
    if (!checked.ok) return no(checked.reason, checked.detail);
    const { manifest } = checked;
    if (!isRecord(files) || !Object.hasOwn(files, manifest.entry)) return no('entry', manifest.entry);
    const wrong = Object.keys(files).find((path) => !FILE_PATH.test(path) || path.split('/').some((part) => /^\.\.?$/.test(part)));
    if (wrong !== undefined) return no('files', wrong);
    const { reason } = await verifyPackage({ manifest, files, signature }, { keys: this.options.keys });
    if (reason && !(reason === 'unsigned' && unsigned)) return no(reason);
    if (this.entries.get(manifest.id)?.source === 'bundled') return no('builtin', manifest.id);
    try {
      await linkPackage(files, { createURL: () => 'blob:check', revokeURL: () => {}, external: this.externalFor(manifest) });
    } catch (error) {
      return no('link', error instanceof Error ? error.message : String(error));
    }
    const key = await packageKey(files);
    const before = this.waiting.get(manifest.id) ?? this.entries.get(manifest.id)?.pkg;
    const pkg: StoredPackage = { id: manifest.id, manifest, files, signature: reason ? null : signature, key, source, installedAt: Date.now() };
    await this.options.packages.put(pkg);
    if (before?.key !== key) this.toolHub.revoke(pkg.id); // other code inherits nothing that the person allowed
    this.waiting.set(pkg.id, pkg);
    // from the next start on, it runs from an address of its own
    if (!this.options.env) await askForWorker();
    await this.writeCache(pkg);
    this.changed();
    return { ok: true, id: pkg.id, reloadNeeded: true };
  }

  async uninstall(id: string): Promise<void> {
    const entry = this.entries.get(id);
    if (entry?.run) await this.setEnabled(id, false);
    const { packages } = this.options;
    const own = entry?.pkg?.id ?? id; // one that was refused for its id has another one here
    await packages.del(own);
    try {
      for (const { id: other, manifest } of await packages.list()) if (manifest.variantOf === own) await packages.del(other);
    } catch {
      // they stay until the next clean-up
    }
    if (entry?.source === 'installed') {
      entry.linked?.revoke();
      this.entries.delete(id);
    }
    this.waiting.delete(own);
    if (entry?.source !== 'bundled') this.toolHub.revoke(own);
    await this.cleanPackageCaches({ onlyId: own, grace: 0 }).catch(() => {});
    this.changed();
  }

  /// In the page's idle time: an add-on that runs from temporary addresses has one of its own the next time.
  private scheduleCacheWrite({ pkg, linked }: AddonEntry): void {
    if (!pkg || !linked?.address(pkg.manifest.entry)?.startsWith('blob:')) return;
    whenIdle(() => (this.options.env ? Promise.resolve() : askForWorker()).then(() => this.writeCache(pkg)), 3000);
  }

  private async writeCache({ id, key, files }: StoredPackage): Promise<boolean> {
    try {
      // the worker that was just asked for answers from the next load on
      const soon = !this.options.env && globalThis.caches && globalThis.navigator?.serviceWorker ? { caches, base: new URL('.', document.baseURI).href } : null;
      const env = this.env() ?? soon;
      if (!env) return false;
      await writeStable(env, id, key, files);
      return true;
    } catch (error) {
      console.info(`[add-ons] ${id}: stable URL cache not written (${error instanceof Error ? error.message : String(error)})`);
      return false;
    }
  }

  async cleanPackageCaches({ onlyId, grace }: { onlyId?: string; grace?: number } = {}): Promise<void> {
    const env = this.env();
    if (!env) return;
    const inUse = new Map([...this.entries.values()].flatMap(({ pkg }) => (pkg ? [[pkg.id, pkg.key]] : [])));
    await cleanStable(env, (id, key) => (onlyId === undefined ? inUse.get(id) === key || this.waiting.get(id)?.key === key : id !== onlyId), grace);
  }

  // ---- help

  private readonly pages = new Map<string, HelpDocument>();

  /// A later page of an add-on takes the place of its earlier one.
  addHelp(id: string, page: HelpDocument): Dispose {
    if (typeof page?.title !== 'string') throw new Error('help: { title, intro?, sections? }');
    this.pages.set(id, page);
    return () => void (this.pages.get(id) === page && this.pages.delete(id));
  }

  /// For the application's help menu.
  helpPages(): { label: string; action: () => void }[] {
    return [...this.pages.values()].map((page) => ({ label: page.title, action: () => this.options.showHelp(page) }));
  }

  /// In the person's language where there is one, else as the manifest names it. Help never keeps an add-on from running.
  async loadAddonHelp(entry: AddonEntry, api: AddonApi): Promise<void> {
    const path = entry.manifest?.help;
    if (!path) return;
    const { locale } = this.options;
    const [, folder, ending] = /^(.*\/)?help(\.m?[jt]s)$/.exec(path) ?? [];
    const tags = ending && locale && locale !== 'en-XA' ? [...new Set([locale, locale.split('-')[0]])].filter((tag) => tag !== 'en') : [];
    for (const each of [...tags.map((tag) => `${folder ?? ''}help.${tag}${ending}`), path]) {
      try {
        const page = ((await this.importOf(entry, each)) as { default?: HelpDocument } | undefined)?.default;
        if (page) return api.help(page);
      } catch {
        // the next one
      }
    }
  }

  // ---- what is kept, and who listens

  prefs(): Prefs {
    let record: unknown = null;
    try {
      record = JSON.parse(this.storage?.getItem(this.prefsKey) ?? '{}');
    } catch {
      // as if nothing were kept
    }
    const kept = isRecord(record) ? record : {};
    return { ...kept, off: isRecord(kept.off) ? (kept.off as Prefs['off']) : {}, on: isRecord(kept.on) ? (kept.on as Prefs['on']) : {} };
  }

  private write(change: Partial<Prefs>): void {
    try {
      this.storage?.setItem(this.prefsKey, JSON.stringify({ ...this.prefs(), ...change }));
    } catch {
      // it holds until the page closes
    }
  }

  on(listener: () => void): Dispose {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  changed(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

const PATIENCE = 3000; // ms for an add-on to say good-bye

const late = (why: string) => new Promise<never>((_, fail) => setTimeout(() => fail(new Error(why)), PATIENCE));

function pageStorage(): Storage | null {
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}

declare global {
  /// For other modules of the page, which switch add-ons on through it.
  var wjAddons: { loader: AddonLoader } | undefined;
}
