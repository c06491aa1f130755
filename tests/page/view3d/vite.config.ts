import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vite';

export default defineConfig({
  root: fileURLToPath(new URL('../../../', import.meta.url)),
  appType: 'mpa',
  worker: { format: 'es' },
  server: { host: '127.0.0.1', port: 5183 },
  optimizeDeps: { entries: ['tests/page/view3d/index.html'] },
  cacheDir: 'node_modules/.vite-view3d',
});
