/// The installed packages, in an object database of the page.

import { openDatabase, transact } from '../files/database';
import type { AddonManifest } from './api';
import type { PackageFiles, Signature } from './package-file';

export interface StoredPackage {
  id: string;
  manifest: AddonManifest;
  files: PackageFiles;
  signature: Signature | null;
  key: string; // of its content, as it was when the person installed it
  source: string | null; // name of the file it came from
  installedAt: number; // ms since 1970
}

export interface PackageStore {
  put(record: StoredPackage): Promise<void>;
  del(id: string): Promise<void>;
  list(): Promise<StoredPackage[]>;
}

const STORE = 'packages';

/// `app` names the application that they were installed into.
export function packageStore(app: string): PackageStore {
  const within = async <T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T>) => {
    const database = await openDatabase(`wj-addons:${app}`, [STORE]);
    try {
      return await transact(database, STORE, mode, work);
    } finally {
      database.close();
    }
  };
  return {
    put: async (record) => void (await within('readwrite', (store) => store.put(record, record.id))),
    del: async (id) => void (await within('readwrite', (store) => store.delete(id))),
    list: async () => (await within<StoredPackage[]>('readonly', (store) => store.getAll())) ?? [],
  };
}
