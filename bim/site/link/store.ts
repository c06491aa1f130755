/// Where both applications leave each other's newest packages and requests: a database of the page's origin.

import { openDatabase, transact } from '../../../shell/files/database';
import type { SiteBook } from './book';
import { changeKey, type SiteChange } from './change';
import { packageKey, packageText, readPackage, type LinkApp, type SitePackage } from './package';

const NAME = 'orvane-site-link';
const STORES = ['package', 'change', 'book'] as const;

let opening: Promise<IDBDatabase> | null = null;
const database = () =>
  (opening ??= openDatabase(NAME, [...STORES]).catch((error: unknown) => {
    opening = null; // the next time may go better
    throw error;
  }));

const put = async (store: (typeof STORES)[number], key: string, value: unknown): Promise<void> => void (await transact(await database(), store, 'readwrite', (into) => into.put(value, key)));

export const keepPackage = (pkg: SitePackage): Promise<void> => put('package', packageKey(pkg), JSON.parse(packageText(pkg)));
export const keepChange = (change: SiteChange): Promise<void> => put('change', changeKey(change), change);
/// So that the other side sees what this one has taken.
export const keepBook = ({ meta, rows }: SiteBook): Promise<void> => put('book', meta.link, { rows, meta });

/// The newest package of a sender. Null when there is none, or none that can be read.
export async function waitingPackage(link: string, from: LinkApp): Promise<SitePackage | null> {
  try {
    const found = await transact(await database(), 'package', 'readonly', (store) => store.get(packageKey({ link, from })) as IDBRequest<unknown>);
    return found ? readPackage(JSON.stringify(found)) : null;
  } catch {
    return null;
  }
}

/// The request that was sent for an object, to save it for somebody who works elsewhere.
export async function sentChange(key: Pick<SiteChange, 'link' | 'from' | 'id'>): Promise<SiteChange | null> {
  try {
    return (await transact(await database(), 'change', 'readonly', (store) => store.get(changeKey(key)) as IDBRequest<SiteChange>)) ?? null;
  } catch {
    return null;
  }
}
