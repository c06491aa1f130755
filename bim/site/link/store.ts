/// Where both applications leave each other's newest package: a database of the page's origin.

import { openDatabase, transact } from '../../../shell/files/database';
import { packageKey, packageText, readPackage, type LinkApp, type SitePackage } from './package';

const NAME = 'orvane-site-link';
const STORES = ['package', 'change', 'book'];

let opening: Promise<IDBDatabase> | null = null;
const database = () =>
  (opening ??= openDatabase(NAME, STORES).catch((error: unknown) => {
    opening = null; // the next time may go better
    throw error;
  }));

export const keepPackage = async (pkg: SitePackage): Promise<void> => void (await transact(await database(), 'package', 'readwrite', (store) => store.put(JSON.parse(packageText(pkg)), packageKey(pkg))));

/// The newest package of a sender. Null when there is none, or none that can be read.
export async function waitingPackage(link: string, from: LinkApp): Promise<SitePackage | null> {
  try {
    const found = await transact(await database(), 'package', 'readonly', (store) => store.get(packageKey({ link, from })) as IDBRequest<unknown>);
    return found ? readPackage(JSON.stringify(found)) : null;
  } catch {
    return null;
  }
}
