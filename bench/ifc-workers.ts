/// Meshing a file of 100 MB in the browser with all workers, against one. The first file of a page pays for
/// starting them; those that follow show what they can do.

import { copyFile, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Browser } from 'playwright-core';
import { build } from 'vite';
import { startHost } from '../host/server';
import { findBrowser } from '../scripts/browser';
import type {} from '../tests/page/toys/ifc';
import { rooms } from './tools/rooms';

const FILES = 8;

interface Lap {
  all: number; // ms
  first: number; // ms until the first pieces
}

export default async function measure(): Promise<Record<string, number>> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('This needs Chromium or Chrome: install one, or name its program in CHROMIUM.');
  const pages = await mkdtemp(join(tmpdir(), 'bench-'));
  const toys = join(process.cwd(), 'tests/page/toys');
  await build({ root: toys, configFile: false, publicDir: false, logLevel: 'error', worker: { format: 'es' }, build: { outDir: pages, target: 'es2023', rolldownOptions: { input: join(toys, 'ifc.html') } } });
  await writeFile(join(pages, 'rooms.ifc'), rooms(100));
  await copyFile(join(process.cwd(), 'bim/app/sample/sample-house.ifc'), join(pages, 'practice.ifc'));
  const host = await startHost({ pages, bridge: '' });
  const browser = await chromium.launch({ executablePath });
  try {
    const one = await laps(browser, host.origin, 2);
    const all = await laps(browser, host.origin);
    const best = (list: Lap[]) => Math.min(...list.map((lap) => lap.all));
    const [opening] = all;
    return {
      'meshing 100 MB with one worker, against all': best(one) / best(all),
      'the same for the first file': one[0].all / opening.all,
      'the first pieces, of the whole time': opening.first / opening.all,
    };
  } finally {
    await browser.close();
    await host.close();
    await rm(pages, { recursive: true, force: true });
  }
}

/// Opens the file a few times in a new page, which believes in so many cores.
async function laps(browser: Browser, origin: string, cores?: number): Promise<Lap[]> {
  const page = await browser.newPage();
  if (cores) await page.addInitScript((n) => Object.defineProperty(navigator, 'hardwareConcurrency', { get: () => n }), cores);
  await page.goto(`${origin}/ifc.html`);
  const made = await page.evaluate(async (files) => {
    const api = await new ifc.engine.IfcAPI().Init();
    // as in the application: the workers practise while the person chooses a file
    ifc.prepareIfc(new Uint8Array(await (await fetch('/practice.ifc')).arrayBuffer()));
    await new Promise((done) => setTimeout(done, 2500));
    const out = [];
    for (let i = 0; i < files; i++) {
      const bytes = new Uint8Array(await (await fetch('/rooms.ifc')).arrayBuffer());
      const mid = api.AdoptModel(await ifc.openIfcAsync(bytes, { transfer: true }));
      const start = performance.now();
      let first = 0;
      await ifc.streamPieces(api, mid, { onPieces: () => (first ||= performance.now() - start) });
      out.push({ all: performance.now() - start, first });
      api.CloseModel(mid);
    }
    return out;
  }, FILES);
  await page.close();
  return made;
}
