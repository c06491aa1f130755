/// The files of installed add-ons under addresses of the page's own, which stay the same from one start to the next:
/// BASE/wj-addons/ID/KEY/PATH. They stand in the page's response cache, from which its service worker answers
/// (`page/addons-worker.ts`). The key in the address is the hash of the content, so another content has other addresses.

import { typeOfFile } from './link';
import type { PackageFiles } from './package-file';

export const ADDRESS_PART = 'wj-addons/';
const CACHE = 'wj-addons:v1';
const GRACE = 7 * 24 * 3600 * 1000; // ms that files of a gone package stay, since other windows may still run them
const WRITTEN = 'x-written'; // header: ms since 1970

/// What the page needs for it.
export interface PackageEnv {
  caches: Pick<CacheStorage, 'open'>;
  controller: unknown; // the service worker that answers for the page
  base: string; // address of the page's folder
}

/// Null where the page can't have such addresses: without a service worker, as at a first visit, and in the desktop host.
export function pageEnv(): PackageEnv | null {
  const { caches, navigator, document } = globalThis;
  const controller = navigator?.serviceWorker?.controller;
  if (!caches || !controller || !document || !/^https?:/.test(location.protocol)) return null;
  return { caches, controller, base: new URL('.', document.baseURI).href };
}

/// Asks the browser for the service worker that answers for add-on files. It is there from the next load of the page.
export async function askForWorker(): Promise<void> {
  try {
    await navigator.serviceWorker?.register(new URL('addons-worker.js', document.baseURI));
  } catch (error) {
    console.info('[add-ons] There is no service worker, so add-ons run from temporary addresses.', error);
  }
}

const folderOf = (base: string, id: string, key: string) => `${base}${ADDRESS_PART}${id}/${key}/`;
const encoded = (path: string) => path.split('/').map(encodeURIComponent).join('/');

/// The folder where a package stands, or null when it isn't there whole and as it should be.
export async function stableFolder({ caches, base }: PackageEnv, id: string, key: string, files: PackageFiles): Promise<string | null> {
  const folder = folderOf(base, id, key);
  const cache = await caches.open(CACHE);
  for (const [path, bytes] of Object.entries(files)) {
    const answer = await cache.match(folder + encoded(path));
    if (!answer || !same(new Uint8Array(await answer.arrayBuffer()), bytes)) return null;
  }
  return folder;
}

export async function writeStable({ caches, base }: Pick<PackageEnv, 'caches' | 'base'>, id: string, key: string, files: PackageFiles): Promise<void> {
  const cache = await caches.open(CACHE);
  const headers = (path: string) => ({ 'content-type': typeOfFile(path), [WRITTEN]: String(Date.now()) });
  for (const [path, bytes] of Object.entries(files)) await cache.put(folderOf(base, id, key) + encoded(path), new Response(bytes as BodyInit, { headers: headers(path) }));
}

/// Removes the files of packages that are gone, or were replaced. `stays` says which content is in use.
export async function cleanStable({ caches, base }: Pick<PackageEnv, 'caches' | 'base'>, stays: (id: string, key: string) => boolean, grace = GRACE): Promise<void> {
  const cache = await caches.open(CACHE);
  const start = base + ADDRESS_PART;
  for (const request of await cache.keys()) {
    const [id, key] = request.url.startsWith(start) ? request.url.slice(start.length).split('/') : [];
    if (!id || stays(id, key)) continue;
    const written = Number((await cache.match(request))?.headers.get(WRITTEN));
    if (!(Date.now() - written < grace)) await cache.delete(request);
  }
}

const same = (a: Uint8Array, b: Uint8Array) => a.length === b.length && a.every((byte, at) => byte === b[at]);
