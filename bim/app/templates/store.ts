/// The templates kept in this browser: a small record for the list, and the file apart from it, so that
/// listing them reads no model.

import { openDatabase, transact } from '../../../shell/files/database';

export interface TemplateRecord {
  id: string;
  name: string;
  savedAt: number; // ms since 1970
  size: number; // bytes
  picture?: string; // data address
}

export interface TemplateStore {
  list(): Promise<TemplateRecord[]>; // by name
  getTemplate(id: string): Promise<(TemplateRecord & { bytes: Uint8Array }) | null>;
  putTemplate(record: TemplateRecord, bytes: Uint8Array): Promise<void>;
  removeTemplate(id: string): Promise<void>;
}

export function templateStore(name = 'halvyn-templates'): TemplateStore {
  const run = async <T>(store: string, mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T> | void) => {
    const database = await openDatabase(name, ['records', 'files']);
    try {
      return await transact(database, store, mode, work);
    } finally {
      database.close();
    }
  };
  return {
    async list() {
      const all = (await run('records', 'readonly', (store) => store.getAll() as IDBRequest<TemplateRecord[]>)) ?? [];
      return all.sort((a, b) => a.name.localeCompare(b.name));
    },
    async getTemplate(id) {
      const record = await run('records', 'readonly', (store) => store.get(id) as IDBRequest<TemplateRecord | undefined>);
      const bytes = record && (await run('files', 'readonly', (store) => store.get(id) as IDBRequest<Uint8Array | undefined>));
      return record && bytes ? { ...record, bytes } : null;
    },
    async putTemplate(record, bytes) {
      // the record comes last: what is listed can be opened
      await run('files', 'readwrite', (store) => store.put(bytes, record.id));
      await run('records', 'readwrite', (store) => store.put(record, record.id));
    },
    async removeTemplate(id) {
      await run('records', 'readwrite', (store) => store.delete(id));
      await run('files', 'readwrite', (store) => store.delete(id));
    },
  };
}

/// One template for each name: saving again brings it up to date.
export async function keepTemplate(name: string, bytes: Uint8Array, picture?: string): Promise<void> {
  const store = templateStore();
  const known = (await store.list()).find((each) => each.name === name);
  await store.putTemplate({ id: known?.id ?? crypto.randomUUID(), name, savedAt: Date.now(), size: bytes.length, ...(picture && { picture }) }, bytes);
}
