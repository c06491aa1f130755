/// Opens the application for a test, from the last build, or from the one in the folder that PAGES names.

import { vi } from 'vitest';
import { openApp, type AppOptions, type AppPage } from '../harness';

// whole stories take their time on a busy machine
vi.setConfig({ testTimeout: 120_000 });

export async function start(options: AppOptions = {}): Promise<AppPage> {
  const { PAGES: pages } = process.env;
  const app = await openApp({ ...(pages ? { pages } : {}), ...options });
  app.page.setDefaultTimeout(45_000);
  return app;
}
