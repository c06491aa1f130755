import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{base,formats,engines,shell,host,bim,page}/**/*.test.ts', 'tests/corpus/**/*.test.ts'],
    testTimeout: 20_000,
  },
});
