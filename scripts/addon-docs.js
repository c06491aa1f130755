/// `node scripts/addon-docs.js` writes the reference in docs/addons.md anew from the types of the add-on API. A test
/// fails as long as the two differ.

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { main, root } from './tools.js';

const page = join(root, 'docs/addons.md');
/**
 * Parts the page: the text before it is kept as written, everything after it is replaced.
 */
const MARK = '<!-- From here on the page is made from shell/addons/api.ts: node scripts/addon-docs.js -->';

/// The page as it should be.
export function addonPage() {
  const [written] = readFileSync(page, 'utf8').split(MARK);
  return { page, now: readFileSync(page, 'utf8'), wanted: `${written}${MARK}\n\n${reference(readFileSync(join(root, 'shell/addons/api.ts'), 'utf8'))}` };
}

/**
 * Reads the source line by line, without a parser, so it depends on the layout: declarations start
 * in the first column and each member takes one line.
 */
export function reference(source) {
  const parts = [];
  let about = [];
  const lines = source.split('\n');
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at];
    const comment = /^\/\/\/ (.*)/.exec(line);
    if (comment) {
      about.push(comment[1]);
      continue;
    }
    const section = /^\/\/ -+ (.*)/.exec(line);
    if (section) parts.push(`## ${section[1][0].toUpperCase()}${section[1].slice(1)}\n`);
    // `export interface A<T> extends B {` gives the name `A` and the base `B`; the type parameters
    // are dropped.
    const [, name, base] = /^export interface (\w+)(?:<[^{]*>)?(?: extends (.*?))? \{/.exec(line) ?? [];
    const alias = /^export type (\w+) = (.*);/.exec(line);
    if (alias) parts.push(`### ${alias[1]}\n\n${about.join(' ')}\n\n\`${alias[2]}\`\n`);
    if (name) {
      const members = [];
      let said = [];
      // Moves the outer loop's `at` along, so members aren't read again as top-level lines. The
      // closing brace must stand alone in the first column.
      for (at++; lines[at] !== '}'; at++) {
        const note = /^ {2}\/\/\/ (.*)/.exec(lines[at]);
        if (note) said.push(note[1]);
        else if (lines[at].trim()) {
          // `readonly id: string;` becomes `id: string`; the two spaces before the line break are
          // Markdown's hard break.
          members.push(`- \`${lines[at].trim().replace(/^readonly /, '').replace(/;$/, '')}\`${said.length ? `  \n  ${said.join(' ')}` : ''}`);
          said = [];
        }
      }
      parts.push(`### ${name}\n\n${[about.join(' '), base && `All of \`${base}\`, and:`].filter(Boolean).join(' ')}\n\n${members.join('\n')}\n`.replace(/\n{3,}/g, '\n\n'));
    }
    // Any line that isn't a comment clears the text, so a comment counts only for the line right
    // below it.
    about = [];
  }
  return parts.join('\n');
}

if (process.argv[1] === import.meta.filename) {
  main(async () => {
    const { wanted } = addonPage();
    writeFileSync(page, wanted);
    console.log(`${page} is written.`);
  });
}
