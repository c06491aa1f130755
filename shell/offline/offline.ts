/// The application's own files kept in this browser, so that it starts without a connection. The build lists them in
/// "offline.json"; the page's service worker answers from the copy when the server does not (`page/addons-worker.ts`).
/// Most names hold the hash of their content, so a newer version takes over what has not changed.

import { COPY } from './copy-name';

const LIST = 'offline.json';

interface FileList {
  files: string[]; // paths from the page's folder
  extra?: string[]; // in a copy: what add-ons asked to keep
}

export interface OfflineCopy {
  bytes: number;
  since: number; // ms since 1970
}

declare global {
  /// Further paths of this site that belong into the copy, such as an add-on's large files. Who adds some wraps the
  /// function that was there.
  var wjOfflineExtra: (() => string[]) | undefined;
}

const KEPT = 'x-kept'; // header of the list in the copy: ms since 1970
const AT_ONCE = 6; // files asked for side by side

const here = () => new URL('.', document.baseURI).href;

export const canKeepOffline = (): boolean => 'serviceWorker' in navigator && 'caches' in globalThis && isSecureContext;

/// The copy that is there, or null.
export async function offlineCopy(): Promise<OfflineCopy | null> {
  if (!(await caches.has(COPY))) return null;
  const list = await (await caches.open(COPY)).match(here() + LIST);
  if (!list) return null;
  const { bytes } = (await list.json()) as OfflineCopy;
  return { bytes, since: Number(list.headers.get(KEPT)) };
}

/// Keeps all files, or fails and leaves the copy that was there usable. The pages themselves come last: they name
/// the scripts that must lie beside them by then.
export async function keepOffline(signal: AbortSignal, progress: (part: number) => void, extra = extraPaths()): Promise<OfflineCopy> {
  const base = here();
  const fresh = await fetch(base + LIST, { cache: 'no-cache', signal });
  if (!fresh.ok) throw new Error(`${LIST}: ${fresh.status}`);
  const list = (await fresh.json()) as FileList;
  await navigator.serviceWorker.register(new URL('addons-worker.js', base));
  void navigator.storage?.persist?.().catch(() => false);

  const cache = await caches.open(COPY);
  const own = new Set(list.files.map((path) => new URL(path, base).href));
  const all = new Set([...own, ...extra.map((path) => new URL(path, base).href)]);
  const total = all.size;
  const pages = [...own].filter((address) => address.endsWith('.html'));
  let bytes = 0;
  let done = 0;
  const keep = async (address: string) => {
    const named = /-[\w-]{8,}\.\w+$/.test(address) ? await cache.match(address) : undefined; // by its content
    const answer = named ?? (await fetch(address, { cache: 'no-cache', signal }));
    if (!answer.ok) {
      if (own.has(address)) throw new Error(`${address}: ${answer.status}`);
      all.delete(address); // an add-on's file that is gone holds up nothing
      return;
    }
    const body = await answer.blob();
    if (!named) await cache.put(address, new Response(body, { headers: { 'content-type': answer.headers.get('content-type') ?? '' } }));
    bytes += body.size;
    progress(++done / total);
  };
  const waiting = [...all].filter((address) => !pages.includes(address));
  const take = async () => {
    for (let next = waiting.pop(); next; next = waiting.pop()) await keep(next);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, take));
  for (const address of pages) await keep(address);
  const since = Date.now();
  await cache.put(base + LIST, new Response(JSON.stringify({ ...list, extra, bytes }), { headers: { 'content-type': 'application/json', [KEPT]: String(since) } }));
  for (const { url } of await cache.keys()) if (!all.has(url) && url !== base + LIST) await cache.delete(url);
  return { bytes, since };
}

export const dropOffline = (): Promise<boolean> => caches.delete(COPY);

/// Brings a copy that is there up to the version that the server has now. Without a connection, or a copy, it does nothing.
export async function renewOffline(): Promise<void> {
  if (!canKeepOffline() || !(await caches.has(COPY))) return;
  try {
    const [kept, now] = await Promise.all([(await caches.open(COPY)).match(here() + LIST), fetch(here() + LIST, { cache: 'no-cache' })]);
    const older = (await kept?.json()) as FileList | undefined;
    // add-ons may not have started yet, or have no part in this page: what they asked for stays
    if (now.ok && JSON.stringify(older?.files) !== JSON.stringify(((await now.json()) as FileList).files)) await keepOffline(new AbortController().signal, () => {}, [...new Set([...(older?.extra ?? []), ...extraPaths()])]);
  } catch (error) {
    console.info('[offline] The copy stays as it was.', error);
  }
}

/// Only files of this site: the copy answers for no other.
function extraPaths(): string[] {
  try {
    const paths: unknown = globalThis.wjOfflineExtra?.();
    return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string' && new URL(path, here()).origin === location.origin) : [];
  } catch {
    return [];
  }
}
