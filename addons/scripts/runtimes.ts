/// The files of the script engines on their way here: from the copy that the person keeps on this device, else from the
/// server, with word of how far they are.

export const KEPT = 'wj-addon-python:v1'; // the response cache with the copy

export interface LoadRecord {
  file: string;
  loaded: number; // bytes
  total: number;
}

/// What people are told of, with its size: servers that pack files don't say it.
const WATCHED: Record<string, { file: string; size: number }> = {
  'pyodide.asm.wasm': { file: 'python.wasm', size: 9_597_892 },
  'python_stdlib.zip': { file: 'python-stdlib.zip', size: 2_545_550 },
  glue: { file: 'lua.wasm', size: 271_581 },
};
/// Of all files that Python needs.
export const PYTHON_MB = 14;

/// `fetch` for an engine's worker.
export function watchedFetch(original: typeof fetch, say: (record: LoadRecord) => void): typeof fetch {
  return async (input, init) => {
    const address = input instanceof Request ? input.url : String(input);
    const answer = (await keptCopy(address)) ?? (await original(input, init));
    const name = new URL(address, location.href).pathname.replace(/^.*\//, '');
    const watched = WATCHED[name] ?? WATCHED[name.replace(/-[\w-]+\.wasm$|\.wasm$/, '')];
    if (!watched || !answer.ok || !answer.body) return answer;
    const { file, size } = watched;
    const given = answer.headers.has('content-encoding') ? 0 : Number(answer.headers.get('content-length'));
    let loaded = 0;
    const counted = answer.body.pipeThrough(
      new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
        transform(chunk, out) {
          loaded += chunk.length;
          say({ file, loaded, total: Math.max(given || size, loaded + 1) });
          out.enqueue(chunk);
        },
        flush: () => say({ file, loaded, total: loaded }),
      }),
    );
    return new Response(counted, { headers: { 'content-type': answer.headers.get('content-type') ?? '' } });
  };
}

async function keptCopy(address: string): Promise<Response | undefined> {
  try {
    return (await caches.has(KEPT)) ? await (await caches.open(KEPT)).match(address) : undefined;
  } catch {
    return undefined; // a page without such a store
  }
}

/// Keeps an engine on this device, so that it needs no connection.
export const keeper = {
  available: (): boolean => 'caches' in globalThis,
  kept: async (files: readonly string[]): Promise<boolean> => {
    if (!(await caches.has(KEPT))) return false;
    const copy = await caches.open(KEPT);
    return (await Promise.all(files.map((file) => copy.match(file)))).every(Boolean);
  },
  async keep(files: readonly string[], progress: (record: LoadRecord) => void): Promise<void> {
    const copy = await caches.open(KEPT);
    try {
      const watched = watchedFetch((input, init) => fetch(input, init), progress);
      for (const file of files) {
        const answer = await watched(file);
        if (!answer.ok) throw new Error(`${file}: ${answer.status}`);
        await copy.put(file, answer);
      }
    } catch (error) {
      await caches.delete(KEPT); // half of it helps nobody
      throw error;
    }
  },
  forget: (): Promise<boolean> => caches.delete(KEPT),
};

/// Adds files to what "Save for offline" keeps, until the function that it gives is called.
export function keepList(urls: readonly string[], page: { location: { href: string; origin: string }; wjOfflineExtra?: () => string[] } | undefined = globalThis.window): () => void {
  if (!page) return () => {};
  const earlier = page.wjOfflineExtra;
  const own = (): string[] => {
    let before: unknown = [];
    try {
      before = earlier?.();
    } catch {
      // another one's fault
    }
    const paths = urls.flatMap((url) => {
      const address = URL.parse(url, page.location.href);
      return address?.origin === page.location.origin ? [address.pathname] : [];
    });
    return [...(Array.isArray(before) ? (before as string[]) : []), ...paths];
  };
  page.wjOfflineExtra = own;
  return () => {
    if (page.wjOfflineExtra !== own) return; // somebody wrapped it since
    if (earlier) page.wjOfflineExtra = earlier;
    else delete page.wjOfflineExtra;
  };
}
