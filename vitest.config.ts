import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: [
      '{base,formats,engines,shell,host,bim,drafting,modeller,addons,page}/**/*.test.ts',
      'scripts/*.test.js',
      'tests/corpus/**/*.test.ts',
    ],
    testTimeout: 60_000, // a busy machine takes its time
  },
});
