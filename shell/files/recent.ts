/// The files that were opened or saved last, newest first, for each application. They live in the page's
/// database, because that can keep a browser's file handles.

import type { OrvaneDesktop } from '../../base/desktop';
import { openDatabase, transact } from './database';
import { parentOf, rememberFolder } from './file-browser';
import { hostFile, pathFile, type HostFile } from './host-file';

export interface RecentEntry {
  app: string;
  name: string;
  size: number | null; // bytes
  type: string;
  path: string | null;
  handle: FileSystemFileHandle | null;
  how: 'open' | 'save';
  at: number; // ms since 1970
}

const LONGEST = 20;
const DATABASE = 'orvane-recent';
const STORE = 'files';

export class RecentFiles {
  private turn: Promise<unknown> = Promise.resolve();
  private unstored: RecentEntry[] = []; // where there is no database

  constructor(
    private readonly app: string,
    private readonly desktop?: OrvaneDesktop,
  ) {}

  /// The files that can be opened again from here.
  async list(): Promise<RecentEntry[]> {
    await this.turn;
    return (await this.read()).filter(({ path, handle }) => (path ? this.desktop?.readFile : handle));
  }

  /// Puts a file at the head of the list.
  add(file: HostFile, how: 'open' | 'save'): Promise<void> {
    const { name, type, path, handle } = file;
    const at = Date.now();
    const folder = path && parentOf(path);
    if (folder) rememberFolder(folder); // the next dialog begins beside it
    return this.change(async (entries) => {
      const size = file.size ?? (path ? ((await this.desktop?.fileSize?.(path).catch(() => null)) ?? null) : null);
      const entry = { app: this.app, name, size, type, path, handle, how, at };
      return [entry, ...(await without(entries, entry))].slice(0, LONGEST);
    });
  }

  /// Takes out a file that could not be opened.
  refused(file: Pick<HostFile, 'name' | 'size' | 'path' | 'handle'>): Promise<void> {
    return this.change((entries) => without(entries, { app: this.app, ...file }));
  }

  async clear(): Promise<void> {
    return this.change(async () => []);
  }

  /// The file of an entry. A browser may ask the person first, so call this inside their click.
  async open({ name, size, type, path, handle }: RecentEntry): Promise<HostFile> {
    if (path && this.desktop) return pathFile(path, this.desktop);
    if (handle && (await handle.queryPermission?.({ mode: 'read' })) === 'prompt') {
      await handle.requestPermission?.({ mode: 'read' });
    }
    return hostFile({ name, size, type, handle, writable: handle !== null });
  }

  /// Changes wait for each other, also those of other windows. One that can't be stored is let go.
  private change(work: (entries: RecentEntry[]) => Promise<RecentEntry[]>): Promise<void> {
    const task = async () => this.write(await work(await this.read()));
    const locked = () => globalThis.navigator?.locks?.request(`${DATABASE}:${this.app}`, task) ?? task();
    const done = this.turn.then(locked).catch(() => {});
    this.turn = done;
    return done;
  }

  private async read(): Promise<RecentEntry[]> {
    const kept = await this.stored((store) => store.get(this.app) as IDBRequest<RecentEntry[] | undefined>, 'readonly');
    return Array.isArray(kept) ? kept : this.unstored;
  }

  private async write(entries: RecentEntry[]): Promise<void> {
    this.unstored = entries;
    await this.stored((store) => void store.put(entries, this.app), 'readwrite');
  }

  private async stored<T>(work: (store: IDBObjectStore) => IDBRequest<T> | void, mode: IDBTransactionMode): Promise<T | undefined> {
    if (!globalThis.indexedDB) return undefined;
    const database = await openDatabase(DATABASE, [STORE]).catch(() => null);
    if (!database) return undefined;
    try {
      return await transact(database, STORE, mode, work);
    } finally {
      database.close();
    }
  }
}

type Named = Pick<RecentEntry, 'app' | 'name' | 'size' | 'path' | 'handle'>;

/// Whether two entries are one file, so that a file opened and later saved stands in the list once.
export async function sameEntry(one: Named, other: Named): Promise<boolean> {
  if (one.app !== other.app) return false;
  if (one.path && other.path) return one.path === other.path;
  if (one.handle?.isSameEntry && other.handle) return one.handle.isSameEntry(other.handle).catch(() => false);
  return !one.path && !other.path && one.name === other.name && one.size === other.size;
}

async function without(entries: RecentEntry[], gone: Named): Promise<RecentEntry[]> {
  const same = await Promise.all(entries.map((entry) => sameEntry(entry, gone)));
  return entries.filter((_, index) => !same[index]);
}
