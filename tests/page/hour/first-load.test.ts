/// What the first visit costs: the start screen answers before the application's large parts are asked for.

import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { start } from './start';

/**
 * The limit holds for the sum of the scripts and wasm files, not for each.
 */
const LIMIT = 600_000; // bytes of compressed script

test('the start screen needs little script, and nothing that works on models', async () => {
  const scripts: Promise<[name: string, size: number]>[] = [];
  const { page } = await start({
    prepare: async (to) => {
      to.on('response', (answer) => {
        const name = new URL(answer.url()).pathname;
        // A body arrives later than its response, so promises are collected here and awaited
        // together once the network is quiet. Compressing here makes the size independent of how
        // the server sent it.
        if (/\.(js|wasm)$/.test(name)) scripts.push(answer.body().then((body) => [name.split('/').pop()!, gzipSync(body).length]));
      });
    },
  });
  await page.getByText('Sample house', { exact: true }).waitFor();
  await page.waitForLoadState('networkidle');
  const sent = await Promise.all(scripts);
  const list = sent.map(([name, size]) => `${name} ${size}`).join('\n');
  // With nothing recorded, the two checks below would pass without having measured anything.
  expect(sent.length).toBeGreaterThan(0);
  expect(sent.reduce((sum, [, size]) => sum + size, 0), list).toBeLessThan(LIMIT);
  expect(sent.filter(([name]) => /^(manifold|model-tools|viewer)/.test(name)), list).toEqual([]);
  if (process.env.SHOW) console.log(list);
});
