/// Builds the page that shows the shared workspace with a toy application, for the page tests and for a
/// look at it: `npx vite --config tests/page/toy/vite.config.ts`.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig, type Plugin } from 'vite';
import { inlineScripts } from '../../../page/inline.ts';
import { icons } from '../../../shell/icons/gather.ts';
import { catalogue } from '../../../shell/texts/gather.ts';

const here = import.meta.dirname;
const root = join(here, '../../..');

export default defineConfig({
  root: here,
  base: './',
  plugins: [catalogue(root), icons(root), toyIcons(), inlineScripts(root)],
  server: { fs: { allow: [root] } },
  build: { outDir: join(root, 'test-results/toy'), emptyOutDir: true, target: 'es2023', chunkSizeWarningLimit: 1500 },
});

/// The build gathers icons from the project's own sources; the toy's are added here.
function toyIcons(): Plugin {
  const outlines = join(root, 'node_modules/@tabler/icons/icons/outline');
  return {
    name: 'toy:icons',
    transform(code, id) {
      if (!id.endsWith('/shell/icons/drawings.ts')) return null;
      const more: Record<string, string> = {};
      for (const [, name] of readFileSync(join(here, 'toy.ts'), 'utf8').matchAll(/'([a-z][\w-]+)'/g)) {
        const file = join(outlines, `${name}.svg`);
        if (existsSync(file)) more[name] = (readFileSync(file, 'utf8').match(/<(path|circle|rect|line)\b[^>]*>/g) ?? []).join('');
      }
      return `${code.replace('export const drawings', 'const gathered')}\nexport const drawings = { ...${JSON.stringify(more)}, ...gathered };`;
    },
  };
}
