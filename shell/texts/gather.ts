/// Build plugin: gathers the `NAME.texts.ts` of the tree into the catalogue that each document carries.
/// Halvyn's embeds the texts of the shell and of its start; the rest is one deferred file. The modeller's page
/// embeds its few texts whole.
/// It refuses a key that two files define, and a literal `t('…')` whose key no file defines. While the
/// page is served for development, or built with --mode development, both are warnings.

import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { parseSync, type ESTree, type HtmlTagDescriptor, type Plugin } from 'vite';
import type { Text, Texts } from '../../base/texts';

const FLOORS = ['page', 'shell', 'bim', 'drafting', 'modeller', 'addons'];

/// What the first screen needs; everything else is read when the page has time for it.
const EMBEDDED = /^(page|shell|bim\/app)\/(?!tips\/)/;

/// Further languages are further files: a record of key to text, named by its language tag.
const LANGUAGES = 'shell/texts/languages';

export interface Gathered {
  start: Texts;
  more: Texts;
  modeller: Texts;
  faults: string[]; // in words
}

export function catalogue(root: string): Plugin {
  let serving = false;
  let lenient = false;
  let gathered: Gathered;
  const more = () => JSON.stringify(gathered.more);
  const moreFile = () => `assets/texts/en-${hash(more())}.json`;

  return {
    name: 'halvyn:texts',
    enforce: 'pre',
    configResolved(config) {
      serving = config.command === 'serve';
      lenient = serving || config.mode === 'development';
    },
    // a text file is no module of the page, so nobody else watches it
    configureServer({ watcher }) {
      watcher.add(FLOORS.map((floor) => join(root, floor)));
    },
    buildStart() {
      gathered = gather(root);
      if (!gathered.faults.length) return;
      const faults = gathered.faults.join('\n');
      if (lenient) this.warn(faults);
      else this.error(faults);
    },
    transform(code, id) {
      const file = relative(root, id).split(sep).join('/');
      // add-ons bring their texts in files of their own
      if (!/^(page|shell|bim|drafting|modeller)\/.*\.ts$/.test(file)) return;
      const unknown = usedKeys(code).filter((key) => !(key in gathered.start) && !(key in gathered.more) && !(key in gathered.modeller));
      if (!unknown.length) return;
      const fault = `${file} uses texts that no .texts.ts file defines: ${unknown.join(', ')}`;
      if (lenient) this.warn(fault);
      else this.error(fault);
    },
    // the page reads its texts from the document
    load(id) {
      return id.endsWith('/shell/texts/english.ts') ? 'export const english = {};' : null;
    },
    generateBundle() {
      this.emitFile({ type: 'asset', fileName: moreFile(), source: more() });
      for (const [tag, source] of languages(root)) {
        this.emitFile({ type: 'asset', fileName: languageFile(tag, source), source });
      }
    },
    hotUpdate({ file }) {
      if (file.endsWith('.texts.ts')) this.environment.hot.send({ type: 'full-reload' });
    },
    transformIndexHtml(_html, { filename }) {
      if (serving) gathered = gather(root);
      if (/wexlan\.html$/.test(filename)) {
        const strings = { ...gathered.start, ...gathered.modeller };
        return [dataScript('wj-lang', { locale: 'en', chain: ['en'], strings, deferred: {}, languages: {} })];
      }
      const record = {
        locale: 'en',
        chain: ['en'],
        strings: serving ? { ...gathered.start, ...gathered.more } : gathered.start,
        deferred: serving ? {} : { more: `./${moreFile()}` },
        languages: serving ? {} : Object.fromEntries(languages(root).map(([tag, text]) => [tag, `./${languageFile(tag, text)}`])),
      };
      return [dataScript('wj-lang', record), dataScript('tarsel-window-lang', { en: windowTexts(gathered) })];
    },
  };
}

function dataScript(id: string, record: unknown): HtmlTagDescriptor {
  const children = JSON.stringify(record).replaceAll('<', '\\u003c');
  return { tag: 'script', attrs: { type: 'application/json', id }, children, injectTo: 'head' };
}

/// What the desktop host says on its own frame, outside the application.
function windowTexts({ start, more }: Gathered): Texts {
  const own = /^window\.(ask|hub|tablet|phone|drag|live|machines)\b/;
  return Object.fromEntries(Object.entries({ ...start, ...more }).filter(([key]) => own.test(key)));
}

/// All texts below a folder, and what is wrong with them, in words.
export function gather(root: string): Gathered {
  const definedIn = new Map<string, string>();
  const found: Gathered = { start: {}, more: {}, modeller: {}, faults: [] };
  for (const file of sources(root, FLOORS).filter((name) => name.endsWith('.texts.ts'))) {
    const part = EMBEDDED.test(file) ? found.start : file.startsWith('modeller/') ? found.modeller : found.more;
    try {
      for (const [key, text] of readTexts(file, readFileSync(join(root, file), 'utf8'))) {
        const other = definedIn.get(key);
        if (other) found.faults.push(`The text "${key}" is defined in ${other} and in ${file}.`);
        definedIn.set(key, file);
        part[key] = text;
      }
    } catch (error) {
      found.faults.push(error instanceof Error ? error.message : String(error));
    }
  }
  return found;
}

/// The keys that a source asks for by name: t('query.title').
export function usedKeys(source: string): string[] {
  const calls = source.replace(/(?<=^|\s)\/\/.*$/gm, '').matchAll(/(?<![\w$])t\(\s*(['"`])([\w-]+(?:\.[\w-]+)+)\1/g);
  return [...new Set([...calls].map((call) => call[2]))];
}

/// Source files below some folders, by their path from the root, sorted.
export function sources(root: string, folders: string[]): string[] {
  const found: string[] = [];
  const walk = (folder: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) walk(path);
      else if (/\.ts$/.test(entry.name) && !entry.name.endsWith('.d.ts')) found.push(relative(root, path).split(sep).join('/'));
    }
  };
  for (const folder of folders) if (existsSync(join(root, folder))) walk(join(root, folder));
  return found.sort();
}

/// The pairs of `export default texts({ … })`. They are read, not run, so a key that stands twice in
/// one file is seen too.
export function readTexts(file: string, source: string): [string, Text][] {
  const { program, errors } = parseSync(file, source);
  if (errors.length) throw new Error(`${file}: ${errors[0].message}`);
  const call = program.body.find((statement) => statement.type === 'ExportDefaultDeclaration')?.declaration;
  const record = call?.type === 'CallExpression' ? call.arguments[0] : call;
  if (record?.type !== 'ObjectExpression') throw new Error(`${file}: expected "export default texts({ … })".`);
  return pairs(file, record).map(([key, value]) => [
    key,
    value.type === 'ObjectExpression'
      ? Object.fromEntries(pairs(file, value).map(([form, text]) => [form, words(file, text)]))
      : words(file, value),
  ]);
}

function pairs(file: string, record: ESTree.ObjectExpression): [string, ESTree.Expression][] {
  return record.properties.map((property) => {
    if (property.type !== 'Property' || property.computed) throw new Error(`${file}: a text key must be written out.`);
    const { key } = property;
    const name = key.type === 'Identifier' ? key.name : key.type === 'Literal' ? String(key.value) : null;
    if (name === null) throw new Error(`${file}: a text key must be written out.`);
    return [name, property.value];
  });
}

function words(file: string, value: ESTree.Expression): string {
  if (value.type === 'Literal' && typeof value.value === 'string') return value.value;
  if (value.type === 'TemplateLiteral' && !value.expressions.length) return value.quasis[0].value.cooked ?? '';
  if (value.type === 'BinaryExpression' && value.operator === '+') {
    return words(file, value.left) + words(file, value.right);
  }
  throw new Error(`${file}: a text must be written out, not computed.`);
}

function languages(root: string): [string, string][] {
  const folder = join(root, LANGUAGES);
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => name.endsWith('.json'))
    .map((name) => [name.slice(0, -5), readFileSync(join(folder, name), 'utf8')]);
}

const languageFile = (tag: string, source: string) => `assets/texts/${tag}-${hash(source)}.json`;

const hash = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 10);
