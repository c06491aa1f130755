/// `node scripts/addon.js FOLDER [--key KEY.pem --id KEY_ID] [--out FILE.addon]`: makes the package of an add-on, signed
/// where a key is given. TypeScript modules at the top of the folder are bundled; other files go in as they are.

import { createPrivateKey, sign } from 'node:crypto';
import { existsSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { parseArgs } from 'node:util';
import { main, root } from './tools.js';

/**
 * Gathers the folder's files, bundles its modules, adjusts the manifest and then signs. The order
 * matters, because the digest is taken over the files and the manifest as they go into the
 * package.
 */
export async function packAddon(folder, { key, id } = {}) {
  const { build, runnerImport } = await import('vite');
  // The format module is TypeScript, so Vite loads it; constants, text encoding and digest thus
  // come from the shell's own code.
  const { module: format } = await runnerImport(join(root, 'shell/addons/package-file.ts'), { configFile: false, logLevel: 'error' });
  // Leaves out dot files, tests, type declarations and packages made earlier, which may lie in the
  // same folder.
  const all = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.startsWith('.') && !/\.(addon|test\.ts|d\.ts)$/.test(entry.name))
    .map((entry) => posix.join(...join(entry.parentPath, entry.name).slice(join(folder, '/').length).split(/[\\/]/)))
    .filter((path) => !/^node_modules\//.test(path));
  const files = {};
  for (const path of all) if (!/\.ts$/.test(path)) files[path] = new Uint8Array(readFileSync(join(folder, path)));

  // Only modules at the top are entries; `lib/x.ts` gets in by being imported from one of them.
  const modules = all.filter((path) => /^[^/]+\.ts$/.test(path));
  if (modules.length) {
    const input = Object.fromEntries(modules.map((path) => [path.slice(0, -3), join(folder, path)]));
    // Names carry no hash, so `main.ts` is found as `main.js`, the name that the manifest gets
    // below.
    const names = { entryFileNames: '[name].js', chunkFileNames: 'parts/[name].js', assetFileNames: 'parts/[name][extname]' };
    // Nothing is written to disk. `strict` keeps the exports of each entry as the module declares
    // them.
    const built = await build({
      root: folder, configFile: false, publicDir: false, logLevel: 'error',
      build: { write: false, minify: false, target: 'es2023', modulePreload: false, rolldownOptions: { input, output: names, preserveEntrySignatures: 'strict' } },
    });
    // Chunks carry `code`, assets `source`, which may be text or bytes; text is encoded so that
    // `files` holds bytes throughout.
    for (const part of [built].flat().flatMap(({ output }) => output)) files[part.fileName] = typeof (part.code ?? part.source) === 'string' ? format.utf8(part.code ?? part.source) : part.source;
  }

  // the modules have another ending now
  const manifest = JSON.parse(new TextDecoder().decode(files['addon.json']));
  for (const field of ['entry', 'help']) if (manifest[field]) manifest[field] = manifest[field].replace(/\.ts$/, '.js');
  files['addon.json'] = format.utf8(JSON.stringify(manifest, null, 2));

  // Ed25519 does its own hashing, hence null for the algorithm. Without a key this stays undefined
  // and the record gets no signature field.
  const signature = key && { alg: 'Ed25519', key: id, sig: sign(null, format.utf8(await format.packageDigest({ manifest, files })), createPrivateKey(key)).toString('base64') };
  const record = {
    format: format.PACKAGE_FORMAT,
    version: format.PACKAGE_VERSION,
    manifest,
    files: Object.fromEntries(Object.entries(files).map(([path, bytes]) => [path, Buffer.from(bytes).toString('base64')])),
    ...(signature && { signature }),
  };
  return { manifest, text: `${JSON.stringify(record, null, 1)}\n` };
}

// Runs only when called as a program, so importing `packAddon` neither reads arguments nor writes
// a file.
if (process.argv[1] === import.meta.filename) {
  main(async () => {
    const { values, positionals } = parseArgs({ allowPositionals: true, options: { key: { type: 'string' }, id: { type: 'string' }, out: { type: 'string' } } });
    const [folder] = positionals;
    if (!folder || !existsSync(join(folder, 'addon.json'))) throw new Error('Name the folder of an add-on: it holds its addon.json.');
    if (values.key && !values.id) throw new Error('Say with --id which key it is.');
    const { manifest, text } = await packAddon(folder, { key: values.key && readFileSync(values.key), id: values.id });
    const out = values.out ?? `${manifest.id}-${manifest.version}.addon`;
    writeFileSync(out, text);
    console.log(`${out}: ${manifest.name} ${manifest.version}${values.key ? ', signed' : ''}`);
  });
}
