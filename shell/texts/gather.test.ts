/*
 * Tests the gathering of texts on small trees written to a temporary folder, because gather reads
 * from disk. The search for used keys takes a plain string and needs no tree.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { gather, usedKeys } from './gather';

function tree(files: Record<string, string>): string {
  const root = mkdtempSync(join(tmpdir(), 'texts-'));
  // Registered before anything is written, so the folder is removed even when a write or the test
  // fails.
  onTestFinished(() => rmSync(root, { recursive: true }));
  for (const [name, source] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), source);
  }
  return root;
}

// Of bim only bim/app belongs to the start, so the walls land in more. Joined strings and
// templates without expressions count as written out.
test('texts are gathered, and those the start needs are told apart', () => {
  const found = gather(
    tree({
      'shell/a.texts.ts': `import { texts } from '../base/texts';\nexport default texts({ 'a.go': 'Go ' + \`on\`, "a.n": { one: '{n} thing', other: '{n} things' } });`,
      'bim/walls/w.texts.ts': `export default texts({ wall: 'Wall' });`,
      'modeller/m.texts.ts': `export default texts({ push: 'Push' });`,
    }),
  );
  expect(found).toEqual({
    start: { 'a.go': 'Go on', 'a.n': { one: '{n} thing', other: '{n} things' } },
    more: { wall: 'Wall' },
    modeller: { push: 'Push' },
    faults: [],
  });
});

// Files are read in sorted order, which fixes the order of the faults: bim/b defines the key
// first, and shell/a then clashes with it and with itself.
test('doubled and computed texts are refused by name', () => {
  const { faults } = gather(
    tree({
      'shell/a.texts.ts': `export default texts({ 'a.go': 'Go', 'a.go': 'Went' });`,
      'bim/b.texts.ts': `export default texts({ 'a.go': 'Go' });`,
      'bim/c.texts.ts': `export default texts({ 'c.now': String(Date.now()) });`,
    }),
  );
  expect(faults).toEqual([
    'bim/c.texts.ts: a text must be written out, not computed.',
    'The text "a.go" is defined in bim/b.texts.ts and in shell/a.texts.ts.',
    'The text "a.go" is defined in shell/a.texts.ts and in shell/a.texts.ts.',
  ]);
});

// The lookup at isn't t, key is no literal, "plain" has no dot and the last call stands in a
// comment.
test('keys are found where they are asked for by name', () => {
  expect(usedKeys("t('a.b'); app.t(`c.d`, x); at('e.f'); t(key); t('plain') // t('g.h')")).toEqual(['a.b', 'c.d']);
});
