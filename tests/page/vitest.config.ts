/// Tests that need a browser. They run on the built application: `npm run build` first, then
/// `npx vitest run --config tests/page/vitest.config.ts NAME`.

import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['tests/page/**/*.test.ts'],
    // long enough for the slowest machine: a wait that ends well costs nothing
    testTimeout: 300_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    // a machine that does something else for a minute breaks nothing; what is broken fails twice
    retry: 1,
    maxWorkers: 4,
  },
});
