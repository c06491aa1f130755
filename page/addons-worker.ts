/// The page's service worker. It answers for the files of installed add-ons, from the page's response cache
/// (`shell/addons/stable-addresses.ts`). Everything else goes its usual way; when the server can't be reached, the copy
/// that the person kept for that answers (`shell/offline/offline.ts`).

import { COPY } from '../shell/offline/copy-name';

interface Asked extends Event {
  readonly request: Request;
  respondWith(answer: Promise<Response>): void;
}

const ADDRESS_PART = '/wj-addons/';

addEventListener('fetch', (event) => {
  const { request, respondWith } = event as Asked;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== location.origin) return;
  const answer = pathname.includes(ADDRESS_PART) ? caches.match(request.url).then((found) => found ?? new Response('There is no such file.', { status: 404 })) : fetch(request).catch((error) => kept(request, error));
  respondWith.call(event, answer);
});

/// From the copy; what lies behind "?" or "#" is the page's own business.
async function kept({ url }: Request, error: unknown): Promise<Response> {
  const { origin, pathname } = new URL(url);
  const path = origin + pathname;
  const found = (await caches.has(COPY)) && (await (await caches.open(COPY)).match(path.endsWith('/') ? `${path}index.html` : path));
  if (!found) throw error;
  return found;
}
