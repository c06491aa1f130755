/// Makes importable modules of a package's files. From the page's own address (`stable-addresses.ts`) they import each
/// other as they stand. Where there is none, each file gets an object address, which is written into those that import
/// it: so the imported come first, and files that import each other in a circle can't be linked.

import type { PackageFiles } from './package-file';

export interface LinkedPackage {
  address(path: string): string | null;
  revoke(): void;
}

export interface LinkOptions {
  createURL(bytes: Uint8Array, type: string): string;
  revokeURL(address: string): void;
  /// The address of something that a module imports from outside its package. It throws where that isn't allowed.
  external(specifier: string): string;
}

const MODULE = /\.m?js$/;

const TYPES: Record<string, string> = {
  js: 'text/javascript', mjs: 'text/javascript', json: 'application/json', css: 'text/css', html: 'text/html', txt: 'text/plain', md: 'text/plain', csv: 'text/csv',
  svg: 'image/svg+xml', png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', webp: 'image/webp', gif: 'image/gif', wasm: 'application/wasm', woff2: 'font/woff2',
};
export const typeOfFile = (path: string): string => TYPES[path.split('.').at(-1)!.toLowerCase()] ?? 'application/octet-stream';

export async function linkPackage(files: PackageFiles, { createURL, revokeURL, external }: LinkOptions): Promise<LinkedPackage> {
  const { init, parse } = await import('es-module-lexer/js');
  await init();
  const made = new Map<string, string>();
  const addressOf = (path: string, from: string[]): string => {
    const known = made.get(path);
    if (known) return known;
    const at = from.indexOf(path);
    if (at >= 0) throw new Error(`These files import each other in a circle: ${[...from.slice(at), path].join(' → ')}. Join them into one.`);
    let bytes = files[path];
    if (MODULE.test(path)) {
      const source = new TextDecoder().decode(bytes);
      let text = '';
      let done = 0;
      for (const each of parse(source, path)[0]) {
        // an address that is only worked out when it runs is the add-on's own affair
        if (each.type === 'import-meta' || each.specifier === undefined || (each.type === 'dynamic' && each.glob)) continue;
        const target = insideOf(path, each.specifier);
        if (target !== null && !Object.hasOwn(files, target)) throw new Error(`${path} imports "${each.specifier}", which is not in the package.`);
        const address = target === null ? external(each.specifier) : addressOf(target, [...from, path]);
        const quoted = /^['"`]/.test(source.slice(each.start, each.end));
        text += source.slice(done, each.start) + (quoted ? JSON.stringify(address) : address);
        done = each.end;
      }
      bytes = new TextEncoder().encode(text + source.slice(done));
    }
    const address = createURL(bytes, typeOfFile(path));
    made.set(path, address);
    return address;
  };
  const revoke = () => {
    for (const address of made.values()) revokeURL(address);
    made.clear();
  };
  try {
    for (const path of Object.keys(files)) addressOf(path, []);
  } catch (error) {
    revoke();
    throw error;
  }
  return { address: (path) => made.get(path) ?? null, revoke };
}

/// The file of the package that a module means, or null when it means something outside.
function insideOf(from: string, specifier: string): string | null {
  if (!/^\.{0,2}\//.test(specifier)) return null;
  const parts = specifier.startsWith('/') ? [] : from.split('/').slice(0, -1);
  for (const part of specifier.split('/')) {
    if (part === '..') {
      if (!parts.length) return null;
      parts.pop();
    } else if (part && part !== '.') parts.push(part);
  }
  return parts.join('/');
}
