/// Watches the application's entry load. When it can't, a card names the files that are missing, so that
/// a broken or blocked installation says so instead of showing an empty page. It stands in the document
/// itself and imports nothing: no missing file can take it away.

const SHOWN = 8; // names on the card
const PROBED_AT_ONCE = 8;
const PROBED_NAMES = 3;

/// Where the scripts of this build lie, by the path of its entry.
export interface BuildPaths {
  build: string; // ends in apps/APPLICATION/VERSION/
  assets: string; // three folders further up, shared by all applications
}

export default function startGuard(): void {
  const ready = () => void start();
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', ready, { once: true });
  else ready();
}

async function start(): Promise<void> {
  // in development another module stands before it
  const entry = [...document.querySelectorAll<HTMLScriptElement>('script[type="module"][src]')].at(-1);
  if (!entry) return;
  try {
    await import(/* @vite-ignore */ entry.src);
    document.documentElement.setAttribute('data-vq-start', 'ok');
  } catch (error) {
    const paths = pathsOf(entry.src);
    const timed = quietly(() => failedByTiming(performance.getEntriesByType('resource'), paths, location.href)) ?? [];
    showCard(error, timed.length ? timed : await failedByProbe(preloadedModules(paths), paths));
  }
}

export function pathsOf(entry: string): BuildPaths {
  const build = new URL('.', entry).pathname;
  return { build, assets: build.split('/').slice(0, -4).join('/') + '/' };
}

/// Names the files whose request was blocked or answered with an error, from the page's own record.
export function failedByTiming(entries: readonly PerformanceEntry[], paths: BuildPaths, page: string): string[] {
  const names = new Set<string>();
  for (const entry of entries) {
    const address = quietly(() => new URL(entry.name, page));
    if (!address || address.origin !== new URL(page).origin || !address.pathname.startsWith(paths.assets)) continue;
    if (!/\.(js|mjs|json|wasm)$/.test(address.pathname)) continue;
    const status = 'responseStatus' in entry ? entry.responseStatus : undefined;
    if (typeof status === 'number' && (status === 0 || status >= 400)) names.add(nameOf(address.pathname, paths));
  }
  return [...names];
}

/// Asks for the modules again. A request that a browser extension cancelled leaves no record.
export async function failedByProbe(modules: string[], paths: BuildPaths, ask: typeof fetch = fetch): Promise<string[]> {
  const failed: string[] = [];
  for (let at = 0; at < modules.length && failed.length < PROBED_NAMES; at += PROBED_AT_ONCE) {
    await Promise.all(
      modules.slice(at, at + PROBED_AT_ONCE).map(async (path) => {
        const answer = await ask(path, { credentials: 'same-origin' }).catch(() => null);
        if (!answer?.ok) failed.push(nameOf(path, paths));
      }),
    );
  }
  return failed.slice(0, PROBED_NAMES);
}

function preloadedModules(paths: BuildPaths): string[] {
  const links = document.querySelectorAll<HTMLLinkElement>('link[rel="modulepreload"]');
  return [...links].map((link) => new URL(link.href).pathname).filter((path) => path.startsWith(paths.build));
}

function nameOf(path: string, { build }: BuildPaths): string {
  return path.startsWith(build) ? path.slice(build.length) : path;
}

/// A text of the catalogue, which may itself be among what did not load, or the English one.
export function words(key: string, english: string, values: Record<string, unknown> = {}, lookup = catalogueText): string {
  const text = quietly(() => lookup(key, values));
  if (text && text !== key) return text;
  return english.replace(/\{([a-z]+)\}/g, (found, name: string) => String(values[name] ?? found));
}

const catalogueText = (key: string, values: Record<string, unknown>) => globalThis.wjI18n?.t(key, values);

function showCard(error: unknown, names: string[]): void {
  const element = (tag: string, look: string, text = '', ...children: Node[]) => {
    const made = document.createElement(tag);
    made.className = look;
    made.append(text, ...children);
    return made;
  };
  const n = names.length;
  const rest = n - SHOWN;
  const files = names.slice(0, SHOWN).map((name) => element('li', 'code', name));
  if (rest > 0) files.push(element('li', 'muted', words('start.failed.more', 'and {n} more', { n: rest })));
  const reload = element('button', 'button primary', words('start.failed.reload', 'Reload'));
  reload.addEventListener('click', () => location.reload());
  const what = n
    ? words('start.failed.files', n === 1 ? 'This file did not load:' : 'These files did not load:', { n })
    : words('start.failed.unknown', 'The page loaded, but its program stopped:');
  const hint = 'Reload the page. If that does not help, the installation is incomplete, or a browser extension or the network keeps these files back.';
  const card = element(
    'div',
    'start-failure',
    '',
    element('h1', '', words('start.failed', 'Halvyn could not start')),
    element('p', '', what),
    n ? element('ul', '', '', ...files) : element('p', 'code', String(error)),
    ...(n ? [element('p', 'muted', words('start.failed.hint', hint))] : []),
    reload,
  );
  card.setAttribute('role', 'alert');
  document.body.append(card);
  document.documentElement.style.visibility = ''; // a held first paint ends here too
  console.error('[start]', error);
}

function quietly<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch {
    return undefined;
  }
}
