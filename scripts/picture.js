/// `npm run picture`: makes the README's picture, `docs/halvyn.webp`, of the running application: the sample
/// house with its plan beside the 3D view, and a wall selected.

import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findBrowser } from './browser.js';
import { buildAll, isStale } from './build.js';
import { installPackages, main, root } from './tools.js';

main(async () => {
  await installPackages();
  const { PAGES: pages = join(root, 'dist') } = process.env; // another build than the last one, as for page tests
  if (!process.env.PAGES && isStale()) await buildAll('error');
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('The picture needs Chromium or Chrome: install one, or name its program in CHROMIUM.');

  const { chromium } = await import('playwright-core');
  const { startHost } = await import('../host/dist/server.js');
  const host = await startHost({ pages, bridge: join(root, 'host/dist/bridge.js'), files: [] });
  const browser = await chromium.launch({ executablePath });
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 }, colorScheme: 'light', reducedMotion: 'reduce' });
    await page.goto(`${host.origin}/?sample=house`);
    await page.getByRole('application', { name: 'Plan' }).waitFor();
    await page.evaluate(() => {
      const { halvynApp: app } = globalThis;
      const { model } = app.cur();
      const [wall] = [...model.classOf].find(([, name]) => /^IfcWall/i.test(name));
      app.select([model.keyBase + wall]);
    });
    await page.waitForLoadState('networkidle');
    await page.waitForTimeout(1500); // shadows and edges are drawn when the view rests
    const session = await page.context().newCDPSession(page);
    const { data } = await session.send('Page.captureScreenshot', { format: 'webp', quality: 82 });
    await mkdir(join(root, 'docs'), { recursive: true });
    const file = join(root, 'docs/halvyn.webp');
    const bytes = Buffer.from(data, 'base64');
    await writeFile(file, bytes);
    console.log(`${file}: ${Math.round(bytes.length / 1000)} kB`);
  } finally {
    await browser.close();
    await host.close();
  }
});
