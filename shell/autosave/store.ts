/// Where recovery copies lie: small index records apart from their data, so that listing the copies reads no
/// model. All data of a copy stands under keys that begin with the copy's own and a slash.

import { openDatabase, transact } from '../files/database';

export interface CopyRecord {
  key: string;
  app: string;
  session: string;
  id: string;
  name: string;
  savedAt: number; // ms since 1970
  meta: Record<string, unknown>; // what the document says of itself
  journal: boolean;
  at: number; // which base counts: each new one is written beside the old and then takes its place
  segs: number; // change segments after the base
  size: number; // bytes
}

export interface Beat {
  app: string;
  session: string;
  beat: number;
}

export interface CopyStore {
  kind: string;
  putIndex(record: CopyRecord): Promise<void>;
  putData(key: string, data: unknown): Promise<void>;
  getData(key: string): Promise<unknown>;
  /// Removes an index record, and the data whose keys begin with `key` and a slash or are `key` itself.
  del(key: string): Promise<void>;
  index(app: string): Promise<CopyRecord[]>;
  putBeat(app: string, session: string, beat: number): Promise<void>;
  beats(app: string): Promise<Beat[]>;
  delBeat(app: string, session: string): Promise<void>;
}

const STORES = ['index', 'data', 'beats'];

export function databaseStore(name = 'wj-autosave'): CopyStore {
  let open: Promise<IDBDatabase> | null = null;
  const database = () => {
    open ??= openDatabase(name, STORES).then((made) => {
      // another page may want to remove the database, and a browser may close it
      made.onversionchange = () => made.close();
      made.onclose = () => (open = null);
      return made;
    });
    open.catch(() => (open = null));
    return open;
  };
  const run = async <T>(store: string, mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T> | void) => transact(await database(), store, mode, work);
  const under = (key: string) => IDBKeyRange.bound(`${key}/`, `${key}/\uffff`);
  return {
    kind: 'database',
    putIndex: async (record) => void (await run('index', 'readwrite', (store) => store.put(record, record.key))),
    putData: async (key, data) => void (await run('data', 'readwrite', (store) => store.put(data, key))),
    getData: (key) => run('data', 'readonly', (store) => store.get(key) as IDBRequest<unknown>),
    async del(key) {
      // without its record nobody finds a copy, so what is left of it can't be taken for a whole one
      await run('index', 'readwrite', (store) => void store.delete(key));
      await run('data', 'readwrite', (store) => {
        store.delete(key);
        store.delete(under(key));
      });
    },
    async index(app) {
      const all = (await run('index', 'readonly', (store) => store.getAll() as IDBRequest<CopyRecord[]>)) ?? [];
      return all.filter((record) => record.app === app);
    },
    putBeat: async (app, session, beat) => void (await run('beats', 'readwrite', (store) => store.put({ app, session, beat }, `${app}:${session}`))),
    async beats(app) {
      const all = (await run('beats', 'readonly', (store) => store.getAll() as IDBRequest<Beat[]>)) ?? [];
      return all.filter((record) => record.app === app);
    },
    delBeat: (app, session) => run('beats', 'readwrite', (store) => void store.delete(`${app}:${session}`)),
  };
}

export function memoryStore(): CopyStore & { data: Map<string, unknown> } {
  const index = new Map<string, CopyRecord>();
  const data = new Map<string, unknown>();
  const beats = new Map<string, Beat>();
  return {
    kind: 'memory',
    data,
    putIndex: async (record) => void index.set(record.key, { ...record }),
    putData: async (key, value) => void data.set(key, value),
    getData: async (key) => data.get(key),
    async del(key) {
      index.delete(key);
      for (const each of data.keys()) if (each === key || each.startsWith(`${key}/`)) data.delete(each);
    },
    index: async (app) => [...index.values()].filter((record) => record.app === app).map((record) => ({ ...record })),
    putBeat: async (app, session, beat) => void beats.set(`${app}:${session}`, { app, session, beat }),
    beats: async (app) => [...beats.values()].filter((record) => record.app === app).map((record) => ({ ...record })),
    delBeat: async (app, session) => void beats.delete(`${app}:${session}`),
  };
}

// ---- large data

const SPLIT_ABOVE = 16_000_000; // bytes; a larger value is stored in parts
const PART = 8_000_000;

export function sizeOf(value: unknown): number {
  if (value === null || value === undefined) return 0;
  if (typeof Blob !== 'undefined' && value instanceof Blob) return value.size;
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength;
  if (typeof value === 'string') return value.length * 2;
  try {
    return (JSON.stringify(value)?.length ?? 0) * 2;
  } catch {
    return 0;
  }
}

interface Split {
  marker: Record<string, unknown>;
  parts: unknown[][];
}

/// Cuts a record at its list `chunks`, else `set`; null when it is stored whole.
export function splitData(data: unknown, size: number, above = SPLIT_ABOVE, part = PART): Split | null {
  if (size <= above || typeof data !== 'object' || data === null || Array.isArray(data)) return null;
  const record = data as Record<string, unknown>;
  const field = ['chunks', 'set'].find((name) => Array.isArray(record[name]));
  if (!field) return null;
  const parts: unknown[][] = [];
  let room = 0;
  for (const entry of record[field] as unknown[]) {
    const bytes = Array.isArray(entry) && entry.length === 2 && typeof entry[1] === 'string' ? entry[1].length * 2 : sizeOf(entry);
    if (!parts.length || bytes > room) {
      parts.push([]);
      room = part;
    }
    parts.at(-1)!.push(entry);
    room -= bytes;
  }
  if (parts.length < 2) return null;
  const { [field]: _, ...rest } = record;
  return { marker: { ...rest, __parts: parts.length, __field: field }, parts };
}

/// The bytes of a record that are too many for one value: a database refuses them, and the page stands still while
/// they are copied.
function largeBytes(data: unknown): Uint8Array | null {
  const bytes = (data as { bytes?: unknown } | null)?.bytes;
  return bytes instanceof Uint8Array && bytes.length > SPLIT_ABOVE ? bytes : null;
}

/// Stores a value, in parts when it is large, and gives their number. The marker comes last: where there is
/// one, all its parts are there.
export async function putBig(store: CopyStore, key: string, data: unknown, size: number): Promise<number> {
  const bytes = largeBytes(data);
  if (bytes) {
    const count = Math.ceil(bytes.length / PART);
    for (let at = 0; at < count; at++) await store.putData(`${key}/p${at}`, bytes.slice(at * PART, (at + 1) * PART));
    await store.putData(key, { ...(data as object), bytes: null, __parts: count, __bytes: bytes.length });
    return count;
  }
  const split = splitData(data, size);
  if (!split) {
    await store.putData(key, data);
    return 0;
  }
  for (const [at, part] of split.parts.entries()) await store.putData(`${key}/p${at}`, part);
  await store.putData(key, split.marker);
  return split.parts.length;
}

export async function getBig(store: CopyStore, key: string): Promise<unknown> {
  const value = await store.getData(key);
  if (typeof value !== 'object' || value === null || !('__parts' in value)) return value;
  const { __parts: count, __field: field, __bytes: size, ...rest } = value as Record<string, unknown>;
  if (typeof size === 'number') {
    const bytes = new Uint8Array(size);
    for (let at = 0; at < Number(count); at++) {
      const part = await store.getData(`${key}/p${at}`);
      if (!(part instanceof Uint8Array)) return undefined;
      bytes.set(part, at * PART);
    }
    return { ...rest, bytes };
  }
  const all: unknown[] = [];
  for (let at = 0; at < Number(count); at++) {
    const part = await store.getData(`${key}/p${at}`);
    if (!Array.isArray(part)) return undefined;
    for (const entry of part) all.push(entry);
  }
  return { ...rest, [String(field)]: all };
}
