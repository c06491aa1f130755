/// Gives a file to another application of the suite, which opens in a new tab. The file waits in the page's
/// database under an id that the new page finds in its address, and is handed out once.

import { t } from '../texts/i18n';
import { openDatabase, transact } from './database';
import { freshId } from './host-file';

export type HandoffMeta = Record<string, string | number | boolean>;

interface HandoffRecord {
  file: File;
  name: string;
  from: string;
  at: number; // ms since 1970
  meta: HandoffMeta;
}

export interface Handoff {
  file: File;
  from: string; // id of the sending application, or empty
  meta: HandoffMeta;
}

const DATABASE = 'orvane-handoff';
const STORE = 'files';
const ID = /^[0-9a-f]{32}$/i;
const OLDEST = 10 * 60_000; // ms
const WAIT = 5000; // ms in which the sender has stored the file
const STEP = 150; // ms

export const newHandoffId = freshId;

/// Call it inside the person's click, with the file ready: only then does the browser let the tab open,
/// and the other application waits no longer than five seconds for the file.
export async function sendHandoff(address: string, file: File, from = '', meta: HandoffMeta = {}): Promise<Window> {
  const id = newHandoffId();
  const tab = globalThis.open(`${address}${address.includes('?') ? '&' : '?'}handoff=${id}`, '_blank');
  if (!tab) throw Object.assign(new Error('The browser blocked the new tab.'), { code: 'blocked' });
  try {
    await putHandoff(id, file, from, meta);
  } catch (error) {
    tab.close();
    throw error;
  }
  return tab;
}

export async function putHandoff(id: string, file: File, from = '', meta: HandoffMeta = {}): Promise<void> {
  if (!ID.test(id)) throw new Error('Bad handoff id.');
  const database = await openDatabase(DATABASE, [STORE]);
  try {
    await sweep(database);
    const record: HandoffRecord = { file, name: file.name, from: String(from ?? ''), at: Date.now(), meta: cleanMeta(meta) };
    await transact(database, STORE, 'readwrite', (store) => void store.put(record, id.toLowerCase()));
  } finally {
    database.close();
  }
}

/// The file of an id, or null when none arrives in time. It is gone from the store afterwards.
export async function takeHandoff(id: string, wait = WAIT): Promise<Handoff | null> {
  const key = id.toLowerCase();
  const deadline = Date.now() + wait;
  const database = await openDatabase(DATABASE, [STORE]);
  try {
    for (;;) {
      const record = await takeRecord(database, key);
      if (record) {
        if (!record.file || Date.now() - record.at > OLDEST) return null;
        return { file: record.file, from: record.from, meta: cleanMeta(record.meta) };
      }
      if (Date.now() >= deadline) return null;
      await new Promise((done) => setTimeout(done, STEP));
    }
  } finally {
    void sweep(database)
      .catch(() => {})
      .then(() => database.close());
  }
}

/// At start: opens the file that the page's address names, if it names one.
export async function receiveHandoff(
  query: string,
  open: (file: File, handoff: Handoff) => unknown,
  status: (text: string, isError?: boolean) => void,
): Promise<Handoff | null> {
  const id = new URLSearchParams(query).get('handoff');
  if (!id) return null;
  forgetParameter();
  const taken = await takeHandoff(id).catch(() => null);
  if (!taken) {
    status(t('handoff.in.none'), true);
    return null;
  }
  await open(taken.file, taken);
  status(t('handoff.in.done', { file: taken.file.name, app: taken.from }));
  return taken;
}

/// A reload must not look for a file that is gone.
function forgetParameter(): void {
  try {
    const address = new URL(location.href);
    address.searchParams.delete('handoff');
    history.replaceState(history.state, '', address);
  } catch {
    // such a page keeps its address
  }
}

/// The plain values that may travel with a file: the first twelve, by short names.
export function cleanMeta(meta: unknown): HandoffMeta {
  const clean: HandoffMeta = {};
  if (typeof meta !== 'object' || meta === null || Array.isArray(meta)) return clean;
  for (const [key, value] of Object.entries(meta).slice(0, 12)) {
    if (!/^[a-z][A-Za-z0-9]{0,23}$/.test(key)) continue;
    if (typeof value === 'string') clean[key] = value.slice(0, 200);
    else if (typeof value === 'boolean' || Number.isFinite(value)) clean[key] = value;
  }
  return clean;
}

/// Reading and deleting are one transaction, so two pages never both get a file.
function takeRecord(database: IDBDatabase, key: string): Promise<HandoffRecord | undefined> {
  return transact(database, STORE, 'readwrite', (store) => {
    const request: IDBRequest<HandoffRecord | undefined> = store.get(key);
    request.onsuccess = () => {
      if (request.result) store.delete(key);
    };
    return request;
  });
}

async function sweep(database: IDBDatabase): Promise<void> {
  await transact(database, STORE, 'readwrite', (store) => {
    const cursor = store.openCursor();
    cursor.onsuccess = () => {
      const entry = cursor.result;
      if (!entry) return;
      if (!(Date.now() - (entry.value as HandoffRecord).at <= OLDEST)) entry.delete();
      entry.continue();
    };
  });
}
