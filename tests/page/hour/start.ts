/// Opens the application for the first hour's tests: a warning in the console fails them like an error.

import { start as open } from '../app/start';
import type { AppOptions, AppPage } from '../harness';

export const start = (options: AppOptions = {}): Promise<AppPage> => open({ warnings: true, ...options });
