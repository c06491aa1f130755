/// Opens the application for a test, from the last build, or from the one in the folder that PAGES names.

import { openApp, type AppOptions, type AppPage } from '../harness';

export function start(options: AppOptions = {}): Promise<AppPage> {
  const { PAGES: pages } = process.env;
  return openApp({ ...(pages ? { pages } : {}), ...options });
}
