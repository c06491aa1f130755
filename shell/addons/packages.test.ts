/*
 * Runs packages through reading, hashing, signature checks and linking, each test feeding small
 * hand-made files to the functions under test. The reading tests start from raw JSON records,
 * while the signing test builds a package and signs the text that `packageDigest` returns for it.
 * One manifest and one key pair are made at load and shared, so tests change copies and leave
 * these alone. The last two tests compare both Ed25519 functions with a published vector, and put
 * a stub in place of blob URLs to read what the linker wrote.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { expect, test } from 'vitest';
import { linkPackage } from './link';
import { type AddonPackage, canonical, packageDigest, packageKey, readPackageJson, utf8 } from './package-file';
import { ed25519Verify, verifyEd25519, verifyPackage } from './trust';

const manifest = { id: 'sample', name: 'Sample', version: '1', entry: 'main.js', api: 1 };
const base64 = (text: string) => Buffer.from(text).toString('base64');
/**
 * A record that reads well by default. `change` is spread last, so a case replaces just the field
 * it is about.
 */
const record = (change: object) => ({ format: 'wj-addon', version: 1, manifest, files: { 'main.js': base64('1') }, ...change });

test.each<[string, unknown, string]>([
  ['no object', [], 'format'],
  ['a version of another type', record({ version: '1' }), 'format'],
  ['no files', record({ files: {} }), 'files'],
  ['no base64', record({ files: { a: '§' } }), 'files'],
  ...['a//b', './a', 'a/../b', '/a', 'a\nb', 'C:a', ''].map((path): [string, unknown, string] => [JSON.stringify(path), record({ files: { [path]: '' } }), 'files']),
])('a package with %s is refused', (_, raw, reason) => {
  expect(readPackageJson(raw)).toEqual({ ok: false, reason });
});

test('a package over the limit is refused before all of it is decoded', () => {
  const half = 'AAAA'.repeat(6e6); // 18 MB
  // Each text has 24,000,000 characters. The first decodes to 18,000,000 bytes; for the second the
  // estimate is 18,000,000 + 18,000,000 - 2, above the limit of 33,554,432, so it is refused
  // before `fromBase64` sees it.
  expect(readPackageJson(record({ files: { a: half, b: half } }))).toEqual({ ok: false, reason: 'files' });
});

test('the digest and the key are of the content, whatever the order of the files', async () => {
  const [a, b] = [utf8('a'), utf8('b')];
  const text = await packageDigest({ manifest, files: { a, B: b } });
  expect(text).toBe(await packageDigest({ manifest, files: { B: b, a } }));
  // Paths sort by code unit, so "B" (66) comes before "a" (97). The final newline of the digest
  // text gives the last, empty piece.
  expect(text.split('\n')).toEqual(['wj-addon 1', 'sample 1', expect.stringMatching(/^3e23e816.*  B$/), expect.stringMatching(/^ca978112.*  a$/), '']);
  expect(await packageKey({ a, B: b })).toBe(await packageKey({ B: b, a }));
  // the same bytes, cut elsewhere
  expect(await packageKey({ a: utf8('xy'), b: utf8('z') })).not.toBe(await packageKey({ a: utf8('x'), b: utf8('yz') }));
});

const pair = generateKeyPairSync('ed25519');
/**
 * The DER form of an Ed25519 public key ends in the 32 raw bytes, so cutting off the header leaves
 * the bare key.
 */
const keys = { own: pair.publicKey.export({ type: 'spki', format: 'der' }).subarray(-32).toString('base64') };

async function signed(): Promise<AddonPackage> {
  const files = { 'main.js': utf8('export const activate = () => {}'), 'addon.json': utf8(JSON.stringify(manifest)) };
  // Ed25519 does its own hashing, so `sign` takes null for the algorithm.
  return { manifest, files, signature: { alg: 'Ed25519', key: 'own', sig: sign(null, utf8(await packageDigest({ manifest, files })), pair.privateKey).toString('base64') } };
}

test('a signature holds for the files, the manifest and a key that is trusted', async () => {
  const good = await signed();
  // Each change is laid over a good package without signing it again. The digest text holds only
  // the id and version of the manifest, so added permissions leave it as it was and need a refusal
  // of their own. "toString" is a name that plain objects inherit, and it must not count as a key.
  const cases: [Partial<AddonPackage>, string][] = [
    [{}, ''],
    [{ signature: null }, 'unsigned'],
    [{ signature: { ...good.signature!, key: 'toString' } }, 'key'],
    [{ manifest: { ...manifest, permissions: ['wizard'] } }, 'manifest'],
    [{ files: { ...good.files, 'main.js': utf8('export const activate = () => {};') } }, 'signature'],
    [{ files: { ...good.files, 'more.js': utf8('') } }, 'signature'],
    [{ signature: { ...good.signature!, sig: good.signature!.sig.slice(4) } }, 'signature'],
  ];
  for (const [change, reason] of cases) expect(await verifyPackage({ ...good, ...change }, { keys }), reason).toEqual({ ok: !reason, reason });
  expect(canonical({ b: [{ d: 1, c: 2 }], a: 0 })).toBe('{"a":0,"b":[{"c":2,"d":1}]}');
});

test('without the platform’s help signatures are checked alike', async () => {
  const hex = (text: string) => Uint8Array.from(Buffer.from(text, 'hex'));
  // RFC 8032, 7.1, test 2
  const key = hex('3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c');
  const signature = hex('92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00');
  const message = hex('72');
  for (const verify of [ed25519Verify, verifyEd25519]) {
    expect(await verify(key, signature, message)).toBe(true);
    expect(await verify(key, signature, hex('73'))).toBe(false);
  }
  // S at the order of the group, and one above it that would come to the same point
  const order = 2n ** 252n + 27742317777372353535851937790883648493n;
  // S is the second half of the signature, lowest byte first, so folding from the right starts at
  // the highest byte.
  const s = signature.subarray(32).reduceRight((value, byte) => (value << 8n) | BigInt(byte), 0n);
  for (const wrong of [order, s + order]) {
    // `hex` returns a plain Uint8Array, whose `slice` copies. On a Buffer it would share memory,
    // and the loop below would overwrite `signature`.
    const other = signature.slice();
    for (let at = 0, rest = wrong; at < 32; at++, rest >>= 8n) other[32 + at] = Number(rest & 255n);
    expect(await verifyEd25519(key, other, message)).toBe(false);
  }
  expect(await ed25519Verify(key.subarray(1), signature, message)).toBe(false);
});

test('modules are linked with what they import, and nothing from outside comes in', async () => {
  const made: Record<string, string> = {};
  const link = (files: Record<string, string>) =>
    linkPackage(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, utf8(text)])), {
      // The list of keys is taken before the new text is stored, so push returns the old count
      // plus one. The first module becomes "blob:0", and `slice(5)` later gets its key in `made`
      // back.
      createURL: (bytes) => `blob:${Object.keys(made).push((made[Object.keys(made).length] = new TextDecoder().decode(bytes))) - 1}`,
      revokeURL: () => {},
      external: (specifier) => {
        throw new Error(`outside: ${specifier}`);
      },
    });
  // The import in the comment and the one inside the template string must be left alone: followed,
  // either would end in an error.
  const linked = await link({ 'main.js': "import { a } from './parts/a.js'; export * from \"./b.mjs\"; const c = import('./b.mjs'); // import './none.js'", 'parts/a.js': "import '../b.mjs'; export const a = 1", 'b.mjs': 'export const b = `import "x"`' });
  const [a, b, main] = ['parts/a.js', 'b.mjs', 'main.js'].map((path) => linked.address(path)!);
  expect(made[main.slice(5)]).toBe(`import { a } from '${a}'; export * from "${b}"; const c = import("${b}"); // import './none.js'`);
  expect(made[a.slice(5)]).toBe(`import '${b}'; export const a = 1`);
  // An address is made from finished text, which already holds the addresses of its imports, so
  // two files that import each other can't both come first.
  await expect(link({ 'a.js': "import './b.js'", 'b.js': "import './a.js'" })).rejects.toThrow('a.js → b.js → a.js');
  await expect(link({ 'a.js': "import './b.js'" })).rejects.toThrow('not in the package');
  for (const outside of ['three', 'https://example.org/x.js', '../x.js']) await expect(link({ 'a.js': `import '${outside}'` })).rejects.toThrow(`outside: ${outside}`);
});
