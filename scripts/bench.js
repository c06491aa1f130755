/// `npm run bench`: every `bench/NAME.ts` exports a function that gives named ratios, measured inside one
/// run (against a bare loop, against half the input), so that they mean something on any machine.
/// `npm run bench -- NAME` runs only the files whose name holds that word.

import { readdirSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { installPackages, main, root } from './tools.js';

main(async () => {
  const words = process.argv.slice(2);
  const files = readdirSync(join(root, 'bench'))
    .filter((name) => /(?<!\.d)\.ts$/.test(name) && (!words.length || words.some((word) => name.includes(word))))
    .sort();
  if (!files.length) throw new Error('There is nothing to measure: no file in bench/ has that name.');

  await installPackages();
  const { build } = await import('vite');
  // bundled first, so that what is measured is plain code
  const folder = join(root, 'node_modules/.cache', `bench-${process.pid}`);
  await mkdir(folder, { recursive: true });
  try {
    await build({
      root,
      configFile: false,
      publicDir: false,
      logLevel: 'warn',
      build: {
        ssr: true,
        target: 'node20',
        outDir: folder,
        minify: false,
        rolldownOptions: { input: Object.fromEntries(files.map((file) => [basename(file, '.ts'), join(root, 'bench', file)])) },
      },
    });
    for (const file of files) {
      const measure = (await import(pathToFileURL(join(folder, `${basename(file, '.ts')}.js`)).href)).default;
      if (typeof measure !== 'function') throw new Error(`bench/${file} must export a function that gives { name: ratio }.`);
      for (const [name, ratio] of Object.entries(await measure())) console.log(`${name}: ${Number(ratio.toPrecision(3))}`);
    }
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});
