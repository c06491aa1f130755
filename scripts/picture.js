/// `npm run picture`: makes the pictures of the running application that are kept with it: the README's, with the
/// plan of the sample house beside the 3D view and a wall selected, and the start screen's, one for each colour space.

import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { findBrowser } from './browser.js';
import { buildAll, isStale } from './build.js';
import { installPackages, main, root } from './tools.js';

const CARD = { width: 420, height: 500 }; // of the start screen

main(async () => {
  await installPackages();
  const { PAGES: pages = join(root, 'dist') } = process.env; // another build than the last one, as for page tests
  if (!process.env.PAGES && isStale()) await buildAll('error');
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('The pictures need Chromium or Chrome: install one, or name its program in CHROMIUM.');

  const { chromium } = await import('playwright-core');
  const { startHost } = await import('../host/dist/server.js');
  const host = await startHost({ pages, bridge: join(root, 'host/dist/bridge.js'), files: [] });
  const browser = await chromium.launch({ executablePath });

  const house = async (options) => {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 }, reducedMotion: 'reduce', ...options });
    await page.goto(`${host.origin}/?sample=house`);
    await page.getByRole('application', { name: 'Plan' }).waitFor();
    return page;
  };
  const keep = async (page, path, clip) => {
    await page.waitForLoadState('networkidle');
    await page.waitForTimeout(1500); // shadows and edges are drawn when the view rests
    const session = await page.context().newCDPSession(page);
    const { data } = await session.send('Page.captureScreenshot', { format: 'webp', quality: 82, clip });
    const file = join(root, path);
    const bytes = Buffer.from(data, 'base64');
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, bytes);
    console.log(`${path}: ${Math.round(bytes.length / 1000)} kB`);
    await page.close();
  };

  try {
    const page = await house({ colorScheme: 'light' });
    await page.evaluate(() => {
      const { halvynApp: app } = globalThis;
      const { viewer, model } = app.ST;
      const walls = [...model.classOf].filter(([, name]) => /^IfcWall/i.test(name)).map(([id]) => model.keyBase + id);
      // one that stands in front
      const seen = (key) => {
        const at = viewer.screenOf(key);
        return at && viewer.hitAt(at.x, at.y)?.id === key;
      };
      app.select([walls.find(seen) ?? walls[0]]);
    });
    await keep(page, 'docs/halvyn.webp');

    for (const [space, colorScheme] of [['paper', 'light'], ['model', 'dark']]) {
      const card = await house({ colorScheme, deviceScaleFactor: 2 });
      // the 3D view alone, as large as the card
      await card.evaluate(({ width, height }) => {
        const { canvas } = globalThis.halvynApp.ST.viewer;
        const place = canvas.parentElement;
        place.style.cssText = `position: fixed; inset: 0 auto auto 0; width: ${width}px; height: ${height}px; z-index: 9999`;
        document.body.append(place);
        for (const tool of document.querySelectorAll('.view-cube, .view-cube-home, .axis-icon')) tool.remove();
      }, CARD);
      await card.waitForTimeout(500);
      await card.evaluate(() => globalThis.halvynApp.commands.execute('view.fit'));
      await keep(card, `bim/app/start/sample-house-${space}.webp`, { x: 0, y: 0, ...CARD, scale: 2 });
    }
  } finally {
    await browser.close();
    await host.close();
  }
});
