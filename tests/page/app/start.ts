/// Opens the application for a test, from the last build, or from the one in the folder that PAGES names.

import { openApp, type AppOptions, type AppPage } from '../harness';

export async function start(options: AppOptions = {}): Promise<AppPage> {
  const { PAGES: pages } = process.env;
  const app = await openApp({ ...(pages ? { pages } : {}), ...options });
  app.page.setDefaultTimeout(45_000);
  return app;
}
