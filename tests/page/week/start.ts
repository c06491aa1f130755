/// Opens the application for an office that measures in metres. A warning in the console fails its days like an error.

import { start } from '../hour/start';
import type { AppOptions } from '../harness';

export const startInMetres = (options: AppOptions = {}) =>
  start({ ...options, prepare: (page) => page.addInitScript(() => Object.defineProperty(navigator, 'language', { get: () => 'en-GB' })) });
