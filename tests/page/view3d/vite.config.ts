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
  // many files of the tree are part of this page; a change elsewhere must not reload it under a test
  // VIEW3D_FILES: a further folder to open files from
  server: { hmr: false, host: '127.0.0.1', port: 5183, fs: { allow: [root, dataFolder, process.env.VIEW3D_FILES ?? root] } },
  optimizeDeps: { entries: ['tests/page/view3d/index.html'] },
  cacheDir: 'node_modules/.vite-view3d',
});
