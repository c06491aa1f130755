/// Where parts on their way between the applications wait: in the database that all pages of one address share.

import { refuse } from '../../base/refusal';
import { openDatabase, transact } from './database';

const DATABASE = 'orvane-part-link';
const KINDS = ['package', 'update', 'book', 'pending'] as const;
export type PartKind = (typeof KINDS)[number];

export interface PartStore {
  put(kind: PartKind, key: string, value: unknown): Promise<void>;
  get(kind: PartKind, key: string): Promise<unknown>;
  delete(kind: PartKind, key: string): Promise<void>;
  keys(kind: PartKind): Promise<string[]>;
  /// Takes a value away if it is still the one that was read: a newer one stays.
  take(kind: PartKind, key: string, known: unknown): Promise<boolean>;
}

export function partStore(): PartStore {
  let opened: Promise<IDBDatabase> | null = null;
  const run = async <T>(kind: PartKind, mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T> | void): Promise<T | undefined> => {
    opened ??= openDatabase(DATABASE, [...KINDS]).catch((error: unknown) => {
      opened = null; // the next one tries again
      throw error;
    });
    try {
      return await transact(await opened, kind, mode, work);
    } catch (error) {
      console.warn('The parts’ storage failed.', error);
      return refuse('partlink.err.storage');
    }
  };
  return {
    put: async (kind, key, value) => void (await run(kind, 'readwrite', (store) => void store.put(value, key))),
    get: async (kind, key) => (await run(kind, 'readonly', (store) => store.get(key))) ?? null,
    delete: async (kind, key) => void (await run(kind, 'readwrite', (store) => void store.delete(key))),
    keys: async (kind) => ((await run(kind, 'readonly', (store) => store.getAllKeys())) ?? []).map(String),
    async take(kind, key, known) {
      let taken = false;
      await run(kind, 'readwrite', (store) => {
        const request = store.get(key);
        request.onsuccess = () => {
          if (JSON.stringify(request.result) !== JSON.stringify(known)) return;
          taken = true;
          store.delete(key);
        };
      });
      return taken;
    },
  };
}
