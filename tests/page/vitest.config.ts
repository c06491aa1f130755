/// Tests that need a browser. They run on the built application: `npm run build` first, then
/// `npx vitest run --config tests/page/vitest.config.ts NAME`.

import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['tests/page/**/*.test.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    maxWorkers: 4,
  },
});
