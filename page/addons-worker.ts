/// The page's service worker. It answers for the files of installed add-ons alone, from the page's response cache
/// (`shell/addons/stable-addresses.ts`); everything else goes its usual way.

interface Asked extends Event {
  readonly request: Request;
  respondWith(answer: Promise<Response>): void;
}

const ADDRESS_PART = '/wj-addons/';

addEventListener('fetch', (event) => {
  const { request, respondWith } = event as Asked;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== location.origin || !pathname.includes(ADDRESS_PART)) return;
  respondWith.call(event, caches.match(request.url).then((found) => found ?? new Response('There is no such file.', { status: 404 })));
});
