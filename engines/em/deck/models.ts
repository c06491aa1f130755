/// Device models and subcircuits out of library files, brought into the decks that use them.

import { cards, libraryCards, type Card } from './cards';
import { MODEL_KEYS, type Values } from '../circuit/elements';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { parseValue } from '../circuit/waves';

/// Other names of parameters in use.
const ALIASES: Readonly<Record<string, string>> = { is: 'Is', nf: 'n', cj0: 'cjo', vt0: 'vto', va: 'vaf', vb: 'var', ik: 'ikf', pb: 'vj', pe: 'vje', me: 'mje', pc: 'vjc', mc: 'mjc' };

const USED = new Set<string>(['Is', 'n', 'bf', 'br', 'kp', 'vto', 'lambda', 'w', 'l', ...MODEL_KEYS, 'ron', 'roff', 'vt', 'vh']);

export interface ModelParams {
  params: Values;
  ignored: string[]; // names that the simulator has no use for
  expr: string[]; // names whose values are expressions, which are not worked out
}

/// The name=value pairs of a model card.
export function parseParams(body: string): ModelParams {
  const result: ModelParams = { params: {}, ignored: [], expr: [] };
  for (const [, written, value] of body.replace(/[()]/g, ' ').matchAll(/([^\s=]+)\s*=\s*(\{[^}]*\}?|'[^']*'?|"[^"]*"?|[^\s=]+)/g)) {
    const lower = written.toLowerCase();
    const name = Object.hasOwn(ALIASES, lower) ? ALIASES[lower] : lower;
    const number = parseValue(value);
    if (Number.isNaN(number)) result.expr.push(name);
    else if (USED.has(name)) result.params[name as 'Is'] = number;
    else if (name !== 'level') result.ignored.push(name);
  }
  return result;
}

export interface References {
  models: Set<string>; // used
  subs: Set<string>;
  defined: Set<string>;
  definedSub: Set<string>;
}

/// What a deck uses and defines, in lower case.
export function deckRefs(text: string): References {
  return references(cards(text).list);
}

function references(list: readonly Card[]): References {
  const refs: References = { models: new Set(), subs: new Set(), defined: new Set(), definedSub: new Set() };
  for (const { text } of list) {
    const words = text.toLowerCase().replace(/[()]/g, ' ').split(/\s+/);
    if (words[0] === '.model' && words[1]) refs.defined.add(words[1]);
    else if (words[0] === '.subckt' && words[1]) refs.definedSub.add(words[1]);
    const [letter] = words[0];
    const model = { d: 3, q: 4, m: 5 }[letter];
    if (model && words[model]) refs.models.add(words[model]);
    if (letter === 'x') {
      const sub = subcircuitOf(words);
      if (sub) refs.subs.add(sub);
    }
  }
  return refs;
}

/// The subcircuit that an X card names: its last word before the parameters.
export function subcircuitOf(words: readonly string[]): string | undefined {
  const params = words.findIndex((word, i) => word.includes('=') || words[i + 1]?.startsWith('=') || word.toLowerCase() === 'params:');
  return words.slice(1, params < 0 ? undefined : params).at(-1);
}

export interface Resolved {
  text: string;
  added: { models: string[]; subckts: string[] };
  missing: string[];
  ignored: { model: string; params: string[] }[];
  levels: { model: string; level: number }[]; // models made for another level than the simulator's first
  problems: Problem[];
}

/// A definition in a library: one model card, or a subcircuit from its first card to its last.
interface Definition {
  name: string;
  kind: 'models' | 'subckts';
  list: Card[];
}

/// The deck with everything it uses and does not define, taken from the libraries; the first definition counts.
/// A library may hold sections between ".lib NAME" and ".endl": with `section`, only that one and what stands
/// outside of all is looked at.
export function resolveDeck(text: string, libraries: readonly string[], { section }: { section?: string } = {}): Resolved {
  const result: Resolved = { text, added: { models: [], subckts: [] }, missing: [], ignored: [], levels: [], problems: [] };
  const known = new Map<string, Definition>();
  let found = !section;
  for (const library of libraries) {
    for (const definition of definitions(libraryCards(library), section?.toLowerCase(), result.problems, () => (found = true))) {
      const key = `${definition.kind}:${definition.name.toLowerCase()}`;
      if (!known.has(key)) known.set(key, definition);
    }
  }
  if (!found) result.problems.push(problem('deck.section', msg('wjem.deck.section', { section }), { severity: 'warning' }));

  const deck = deckRefs(text);
  const seen = new Set([...[...deck.defined].map((name) => `models:${name}`), ...[...deck.definedSub].map((name) => `subckts:${name}`)]);
  const wanted = [...[...deck.models].map((name) => `models:${name}`), ...[...deck.subs].map((name) => `subckts:${name}`)];
  const lines: string[] = [];
  for (const key of wanted) {
    if (seen.has(key)) continue;
    seen.add(key);
    const definition = known.get(key);
    if (!definition) {
      result.missing.push(key.slice(key.indexOf(':') + 1));
      continue;
    }
    result.added[definition.kind].push(definition.name);
    lines.push(...definition.list.map((card) => card.text));
    for (const card of definition.list) if (/^\.model\s/i.test(card.text)) judge(card.text, result);
    if (definition.kind === 'models') continue;
    // what a subcircuit defines inside itself is its own
    const inner = references(definition.list);
    for (const name of inner.models) if (!inner.defined.has(name)) wanted.push(`models:${name}`);
    for (const name of inner.subs) if (!inner.definedSub.has(name)) wanted.push(`subckts:${name}`);
  }
  if (lines.length) result.text = insert(text, lines);
  return result;
}

function* definitions(list: readonly Card[], section: string | undefined, problems: Problem[], found: () => void): Generator<Definition> {
  let inside: string | null = null;
  for (let i = 0; i < list.length; i++) {
    const [card, name = '', more] = list[i].text.split(/[\s(]+/);
    const word = card.toLowerCase();
    if (word === '.lib' && more === undefined) {
      inside = name.toLowerCase();
      if (inside === section) found();
    } else if (word === '.endl') inside = null;
    else if (word === '.include' || word === '.inc' || word === '.lib') {
      problems.push(problem('deck.include', msg('wjem.deck.include', { card: list[i].text.slice(0, 80) }), { severity: 'warning', line: list[i].line }));
    } else if (word === '.model' || word === '.subckt') {
      let end = i;
      for (let depth = word === '.subckt' ? 1 : 0; depth > 0 && end + 1 < list.length; ) {
        const next = list[++end].text.toLowerCase();
        if (/^\.subckt\b/.test(next)) depth++;
        else if (/^\.ends\b/.test(next)) depth--;
      }
      if (!inside || !section || inside === section) yield { name, kind: word === '.model' ? 'models' : 'subckts', list: list.slice(i, end + 1) };
      i = end;
    }
  }
}

function judge(text: string, result: Resolved): void {
  const [, model, body] = /^\.model\s+([^\s(]+)\s*(.*)$/is.exec(text) ?? [];
  if (!model) return;
  const { ignored, expr } = parseParams(body);
  if (ignored.length) result.ignored.push({ model, params: ignored });
  if (expr.length) {
    result.problems.push(problem('deck.expression', msg('wjem.deck.expression', { model, list: expr.join(', ') }), { severity: 'warning' }));
  }
  const level = Number(/\blevel\s*=\s*(\d+)/i.exec(body)?.[1] ?? 1);
  if (level !== 1) result.levels.push({ model, level });
}

/// New cards go in front of ".end", else to the end.
function insert(text: string, added: readonly string[]): string {
  const lines = text.split('\n');
  const end = lines.findIndex((line, i) => i > 0 && /^\s*\.end\s*$/i.test(line));
  if (end < 0) return [text.replace(/\n$/, ''), ...added, ''].join('\n');
  return [...lines.slice(0, end), ...added, ...lines.slice(end)].join('\n');
}
