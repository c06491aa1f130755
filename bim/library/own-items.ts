/// The person's own library items, kept in this browser.

import { sha256 } from '../../base/sha256';
import { openDatabase, transact } from '../../shell/files/database';
import { cleanItem, type LibraryItem } from '../write/library-item';
import type { HeldItem } from './placed';

export interface OwnItem {
  id: string; // tells what looks alike: it is kept once
  held: HeldItem;
  savedAt: number; // ms since 1970
}

/// The same thing read at another place differs in its last decimals, so its corners can't say that it is the same.
function likeness({ name, maker, model, ifc, params, body, plan }: LibraryItem): string {
  const sizes = [params.width, params.depth, params.height].map((value) => Math.round(value ?? 0));
  const text = JSON.stringify([name, maker, model, ifc?.class, sizes, body?.type === 'mesh' ? body.indices.length : body?.type, plan.entities.length]);
  return sha256(new TextEncoder().encode(text));
}

async function inStore<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T> | void): Promise<T | undefined> {
  const database = await openDatabase('halvyn-library', ['items']);
  try {
    return await transact(database, 'items', mode, work);
  } finally {
    database.close();
  }
}

/// The newest first.
export async function ownItems(): Promise<OwnItem[]> {
  const all = (await inStore('readonly', (store) => store.getAll() as IDBRequest<OwnItem[]>)) ?? [];
  return all.map((own) => ({ ...own, held: { ...own.held, item: cleanItem(own.held.item) } })).sort((a, b) => b.savedAt - a.savedAt);
}

export async function keepItems(items: readonly HeldItem[]): Promise<void> {
  const savedAt = Date.now();
  const records = items.map((held, i): OwnItem => ({ id: likeness(held.item), held, savedAt: savedAt - i }));
  await inStore('readwrite', (store) => {
    for (const record of records) store.put(record, record.id);
  });
}

export const dropItem = (id: string) => inStore('readwrite', (store) => store.delete(id));
