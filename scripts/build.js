/// `npm run build`: the page into `dist/`, the desktop host into `host/dist/`.

import { existsSync, readFileSync, readdirSync, statSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { installPackages, main, root } from './tools.js';

const hostFolder = join(root, 'host/dist');
const stamp = join(hostFolder, 'built'); // its time says how new the sources were that the last build took

export async function buildAll(logLevel = 'warn') {
  const { build } = await import('vite');
  const began = new Date();
  // The page is built aside and moved into place whole: a running host never serves half a build.
  const fresh = join(hostFolder, `page-${process.pid}`);
  const old = `${fresh}-old`;
  try {
    await Promise.all([
      build({ logLevel, build: { outDir: fresh, emptyOutDir: true } }),
      buildHost(build),
    ]);
    if (existsSync(join(root, 'dist'))) await rename(join(root, 'dist'), old);
    await rename(fresh, join(root, 'dist'));
  } finally {
    await Promise.all([fresh, old].map((folder) => rm(folder, { recursive: true, force: true })));
  }
  await writeFile(stamp, began.toISOString());
}

/// The server as a Node module, and the script that gives the pages it serves their way to it.
async function buildHost(build) {
  await mkdir(hostFolder, { recursive: true });
  const common = { root, configFile: false, publicDir: false, logLevel: 'warn' };
  const output = { outDir: hostFolder, emptyOutDir: false };
  await build({ ...common, build: { ...output, ssr: 'host/server.ts', target: 'node20' } });
  await build({
    ...common,
    build: { ...output, lib: { entry: 'host/bridge.ts', formats: ['iife'], name: 'orvaneBridge', fileName: () => 'bridge.js' } },
  });
}

/// Names the build that stands in `dist/`.
export const builtLast = () => readFileSync(stamp, 'utf8');

/// Whether a source is newer than what was built last.
export function isStale() {
  if (!existsSync(stamp) || !existsSync(join(root, 'dist/index.html'))) return true;
  const built = new Date(statSync(stamp).mtimeMs);
  const newer = (path) => {
    const { mtime } = statSync(path);
    if (!statSync(path).isDirectory()) return mtime > built;
    return readdirSync(path).some((name) => name !== 'dist' && newer(join(path, name)));
  };
  return ['base', 'formats', 'engines', 'shell', 'host', 'bim', 'drafting', 'modeller', 'addons', 'page', 'package-lock.json', 'vite.config.ts', 'scripts/packs.ts']
    .map((name) => join(root, name))
    .some((path) => existsSync(path) && newer(path));
}

if (process.argv[1] === import.meta.filename) {
  main(async () => {
    await installPackages();
    await buildAll();
    console.log('Built: dist/ is the page for any web server, `npm start` serves it with the desktop host.');
  });
}
