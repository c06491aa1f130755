import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vite';
import { icons } from '../../../shell/icons/gather.ts';
import { dataFolder } from '../../corpus/data.ts';

const root = fileURLToPath(new URL('../../../', import.meta.url));

export default defineConfig({
  root,
  appType: 'mpa',
  plugins: [icons(root)],
  worker: { format: 'es' },
  server: { host: '127.0.0.1', port: 5183, fs: { allow: [root, dataFolder] } },
  optimizeDeps: { entries: ['tests/page/view3d/index.html'] },
  cacheDir: 'node_modules/.vite-view3d',
});
