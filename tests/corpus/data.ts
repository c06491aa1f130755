/// The folder of real files that other programs wrote. It lies beside the project, not in it, so tests
/// that read it pass over themselves where it is missing.

import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export const dataFolder = fileURLToPath(new URL('../../../shared/data/', import.meta.url));
export const hasData = existsSync(dataFolder);
