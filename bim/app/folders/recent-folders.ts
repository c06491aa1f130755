/// The project folders that the person opened last: by their paths in the desktop host. A browser lets a page keep the
/// handle of a folder, but asks the person again before it may be read.

import { openDatabase, transact } from '../../../shell/files/database';
import type { FolderListing } from './listing';

export interface RecentFolder {
  name: string;
  handle?: FileSystemDirectoryHandle;
  path?: string;
  at: number; // ms since 1970
}

const DATABASE = 'halvyn-folders';
const STORE = 'recent-folders';
const KEPT = 8;

async function stored<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T> | void): Promise<T | undefined> {
  const database = await openDatabase(DATABASE, [STORE]);
  try {
    return await transact(database, STORE, mode, work);
  } finally {
    database.close();
  }
}

/// Newest first.
export async function recentFolders(): Promise<RecentFolder[]> {
  const list = await stored('readonly', (store) => store.get('list') as IDBRequest<RecentFolder[]>).catch(() => undefined);
  return Array.isArray(list) ? list : [];
}

export async function rememberFolder({ name, handle, path }: Pick<FolderListing, 'name' | 'handle' | 'path'>): Promise<void> {
  if (!handle && !path) return;
  const others: RecentFolder[] = [];
  const isSame = async (entry: RecentFolder) => (path ? entry.path === path : !!handle && !!(await entry.handle?.isSameEntry(handle).catch(() => false)));
  for (const entry of await recentFolders()) if (!(await isSame(entry))) others.push(entry);
  const list = [{ name, at: Date.now(), ...(path ? { path } : { handle }) }, ...others].slice(0, KEPT);
  await stored('readwrite', (store) => void store.put(list, 'list')).catch(() => {});
}

/// Reads a remembered folder again, or gives nothing when the person does not allow it.
export async function reopenFolder({ handle: kept }: RecentFolder, list: (handle: FileSystemDirectoryHandle) => Promise<FolderListing>): Promise<FolderListing | null> {
  if (!kept) return null;
  const handle = kept as FileSystemDirectoryHandle & { requestPermission?(options: { mode: 'read' }): Promise<PermissionState> };
  if (handle.requestPermission && (await handle.requestPermission({ mode: 'read' })) !== 'granted') return null;
  return list(kept);
}

export async function forgetFolder(index: number): Promise<void> {
  const list = (await recentFolders()).toSpliced(index, 1);
  await stored('readwrite', (store) => void store.put(list, 'list')).catch(() => {});
}
