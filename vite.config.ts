/// Builds the pages of `page/` into `dist/`, with relative addresses, so that any server and any folder
/// can hold it. Scripts stand under `assets/apps/halvyn/VERSION/`; the start guard relies on that.

import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig, type Plugin } from 'vite';
import about from './package.json' with { type: 'json' };
import { inlineScripts } from './page/inline.ts';
import { packer } from './scripts/packs.ts';
import { icons } from './shell/icons/gather.ts';
import { catalogue } from './shell/texts/gather.ts';

const root = import.meta.dirname;
const pages = join(root, 'page');
// a library loads it in Node alone, and asks first
const external = ['node:module'];
const scripts = `assets/apps/halvyn/${about.version}/[name]-[hash].js`;

/// The Python interpreter and the PDF reader find their own files by name, in the folders that they came in.
const keptNames = (files: readonly string[]): string | null => {
  const [, folder] = files.join().match(/node_modules\/(pyodide|pdfjs-dist\/\w+)\//) ?? [];
  return folder ? `${folder}/[name]` : null;
};

/// The Lua engine asks for these in Node alone.
const withoutNode: Plugin = {
  name: 'halvyn:without-node',
  enforce: 'pre',
  resolveId: (id, importer) => (/^(module|url)$/.test(id) && importer?.includes('/wasmoon/') ? '\0nothing' : null),
  load: (id) => (id === '\0nothing' ? 'export default {}' : null),
};

/// What a copy for offline use holds (`shell/offline/offline.ts`): all but the Python interpreter, which the scripts
/// add-on asks to keep, and the service worker, which the browser keeps itself.
const offlineList: Plugin = {
  name: 'halvyn:offline-list',
  apply: 'build',
  writeBundle({ dir }, bundle) {
    const files = Object.keys(bundle).filter((name) => !name.startsWith('assets/pyodide/') && name !== 'addons-worker.js');
    writeFileSync(join(dir!, 'offline.json'), JSON.stringify({ files: files.sort() }));
  },
};

/// The start screen comes first, then what stands ready behind it, then the whole application at once.
const within = (...paths: string[]) => paths.map((path) => join(root, path));
const rooms = readdirSync(join(root, 'bim')).map((room) => `bim/${room}/install.ts`);
const pack = packer(
  {
    halvyn: within('page/halvyn.ts'),
    ready: within('bim/app/assistant/install.ts', 'bim/app/autosave/install.ts', 'bim/app/folders/install.ts', 'bim/addons/start/install.ts', 'shell/input/settings-ui.ts'),
    model: within('bim/model/ifc-model.ts'),
    views: within('bim/view3d/install.ts', 'bim/plan/install.ts'),
    walls: within('bim/walls/install.ts'),
    building: within('bim/building/install.ts', 'bim/edit/install.ts'),
    departments: within(...['services', 'electrical', 'site', 'finishes', 'families', 'checks', 'sheets'].map((room) => `bim/${room}/install.ts`)),
    application: within(...rooms),
  },
  within('page/wexlan.ts'),
);

export default defineConfig({
  base: './',
  plugins: [
    // the pages' folder is the root also for callers that start from the project's
    { name: 'halvyn:root', config: () => ({ root: pages }) },
    catalogue(root),
    icons(root),
    inlineScripts(root),
    withoutNode,
    offlineList,
  ],
  server: { fs: { allow: [root] } },
  // a worker has in one piece what the page loads when it needs it
  worker: { format: 'es', plugins: () => [withoutNode], rolldownOptions: { external, checks: { ineffectiveDynamicImport: false }, output: { entryFileNames: scripts, chunkFileNames: scripts } } },
  build: {
    outDir: join(root, 'dist'),
    emptyOutDir: true,
    target: 'es2023',
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      external,
      input: { halvyn: join(pages, 'index.html'), wexlan: join(pages, 'wexlan.html'), 'addons-worker': join(pages, 'addons-worker.ts') },
      output: {
        // a service worker answers for the folder that it stands in
        entryFileNames: ({ name }) => (name === 'addons-worker' ? '[name].js' : scripts),
        chunkFileNames: scripts,
        assetFileNames: ({ originalFileNames }) => `assets/${keptNames(originalFileNames) ?? '[name]-[hash]'}[extname]`,
        codeSplitting: { includeDependenciesRecursively: false, groups: [{ name: pack }] },
      },
    },
  },
});
