/// The add-ons that come with the page: each folder of `addons/`, with its manifest at once and its code when it is
/// switched on.

import type { BuiltInAddon } from '../shell/addons/loader';

const manifests = import.meta.glob<unknown>('../addons/*/addon.json', { eager: true, import: 'default' });
const files = import.meta.glob<unknown>(['../addons/*/*.ts', '../addons/*/lang/*.json', '!../addons/*/*.test.ts', '!../addons/*/*.{texts,worker}.ts']);
const addresses = import.meta.glob<string>('../addons/*/files/*', { eager: true, query: '?url', import: 'default' });

export const builtInAddons = (): BuiltInAddon[] =>
  Object.entries(manifests).map(([path, manifest]) => {
    const root = path.slice(0, -'addon.json'.length);
    return { root, manifest, load: (file) => files[root + file]?.(), address: (file) => addresses[root + file] ?? null };
  });
