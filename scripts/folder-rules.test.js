/*
 * Runs brokenRules on small invented source trees, held as maps from path to text, so no case
 * reads the real folders. The table tries one import at a time between two files, and the last
 * test links several files to see how a circle is reported.
 */
import { expect, test } from 'vitest';
import { brokenRules } from './folder-rules.js';

/**
 * Paths are written from the project's root with forward slashes, as readSources gives them,
 * because the rules split them at the slash to find floor and room.
 */
const broken = (files) => brokenRules(new Map(Object.entries(files)));

test.each([
  ['a lower floor', 'bim/a.ts', "import { t } from '../base/texts';", 'base/texts.ts', null],
  ['a higher floor', 'base/a.ts', "import { t } from '../bim/b';", 'bim/b.ts', 'base/ imports no other folder'],
  ['the floor beside it', 'formats/a.ts', "export * from '../engines/x';", 'engines/x/index.ts', 'formats/ may import base/'],
  ['a higher floor, for its types', 'host/a.ts', "import type { T } from '../shell/b';", 'shell/b.ts', 'formats/, base/'],
  ['a worker of a higher floor', 'shell/a.ts', "new Worker(new URL('../bim/w.worker.ts', import.meta.url))", 'bim/w.worker.ts', 'shell/ may'],
  ['an engine by its door', 'bim/a.ts', "const { run } = await import('../engines/beam');", 'engines/beam/index.ts', null],
  ['an engine by another way', 'bim/a.ts', "import { run } from '../engines/beam/solve';", 'engines/beam/solve.ts', 'engines/beam/index.ts'],
  ['something outside, as an engine', 'engines/beam/a.ts', "import '../../base/b';", 'base/b.ts', 'outside its own folder'],
  ['what shows, as a file that computes', 'bim/a/query.ts', "import {\n  open,\n} from './query-ui';", 'bim/a/query-ui.ts', 'never imports one that shows'],
  ['what shows, for its types', 'bim/a/query.ts', "import type { Panel } from './query-ui';", 'bim/a/query-ui.ts', null],
  ['what shows, to install it', 'bim/a/install.ts', "import { open } from './query-ui';", 'bim/a/query-ui.ts', null],
  ['a higher room, for its types', 'bim/plan/a.ts', "import type { Wall } from '../walls/wall';", 'bim/walls/wall.ts', 'stands below bim/walls/'],
  ['a lower room', 'bim/walls/a.ts', "import { snap } from '../plan/snap';", 'bim/plan/snap.ts', null],
  ['a room that has no place', 'bim/attic/a.ts', "import { snap } from '../plan/snap';", 'bim/plan/snap.ts', 'no place in the list'],
  ['something in a comment', 'base/a.ts', "/// import { t } from '../bim/b';\n/* import '../bim/b' */", 'bim/b.ts', null],
])('importing %s', (_, file, source, target, fault) => {
  // The target has to be in the map, though empty: an import that resolves to no file is skipped
  // and could never break a rule.
  const messages = broken({ [file]: source, [target]: '' });
  // The array has one element, so a second message for the same import would fail the row too.
  if (fault) expect(messages).toEqual([expect.stringContaining(fault)]);
  else expect(messages).toEqual([]);
});

test('a circle is shown whole, unless only types make it', () => {
  const files = {
    'base/a.ts': "import { b } from './b';",
    'base/b.ts': "\nimport { c } from './c';",
    'base/c.ts': "import { a } from './a';",
    'base/d.ts': "import { a } from './a';",
  };
  // The circle may start at any of its three files, since that depends on where the walk begins.
  // Nothing imports d.ts, so it must not add a second circle.
  expect(broken(files)).toEqual([expect.stringMatching(/base\/a\.ts → base\/b\.ts → base\/c\.ts → base\/a\.ts|b\.ts → .*c\.ts → .*a\.ts → .*b\.ts|c\.ts → .*a\.ts → .*b\.ts → .*c\.ts/)]);
  // With both names marked as types, c.ts no longer needs a.ts at run time, and the chain ends
  // there.
  expect(broken({ ...files, 'base/c.ts': "import { type A, type B } from './a';" })).toEqual([]);
});
