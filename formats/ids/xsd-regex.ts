/// Patterns of XML Schema (part 2, appendix F): they match a whole text. Each is converted into a regular expression,
/// which people read, and matched by a machine that follows all its ways at once. The time that takes grows with the
/// text only, so a pattern from outside can't hold up the page.

import { blockOf } from './blocks';

export class XsdRegexError extends Error {
  override name = 'XsdRegexError';
}

export interface Pattern {
  xsd: string; // as it was written
  source: string; // of the regular expression, for the flag "v"
  test(text: string): boolean;
}

const CATEGORIES = new Set('L Lu Ll Lt Lm Lo M Mn Mc Me N Nd Nl No P Pc Pd Ps Pe Pi Pf Po Z Zs Zl Zp S Sm Sc Sk So C Cc Cf Co Cn'.split(' '));

const INITIAL = String.raw`:A-Z_a-z\u{C0}-\u{D6}\u{D8}-\u{F6}\u{F8}-\u{2FF}\u{370}-\u{37D}\u{37F}-\u{1FFF}\u{200C}\u{200D}\u{2070}-\u{218F}\u{2C00}-\u{2FEF}\u{3001}-\u{D7FF}\u{F900}-\u{FDCF}\u{FDF0}-\u{FFFD}\u{10000}-\u{EFFFF}`;
const NAME = String.raw`${INITIAL}\-.0-9\u{B7}\u{300}-\u{36F}\u{203F}\u{2040}`;
const BLANKS = String.raw` \t\n\r`;

/// What stands for several characters, as the inside of a set.
const ESCAPES: Record<string, string> = {
  d: String.raw`\p{Nd}`,
  D: String.raw`\P{Nd}`,
  s: BLANKS,
  S: `[^${BLANKS}]`,
  w: String.raw`[^\p{P}\p{Z}\p{C}]`,
  W: String.raw`\p{P}\p{Z}\p{C}`,
  i: INITIAL,
  I: `[^${INITIAL}]`,
  c: NAME,
  C: `[^${NAME}]`,
};

type Node = { one: string; test: (letter: string) => boolean } | { all: Node[] } | { any: Node[] } | { node: Node; least: number; most: number };

/// States of the machine: one that takes a character, one that goes two ways, and the end.
type Step = { test: (letter: string) => boolean } | { to: number[] } | null;
const MOST_STEPS = 50_000;
const MOST_KEPT = 5000; // texts whose answer is remembered

export function xsdPattern(xsd: string): Pattern {
  const letters = [...xsd];
  let at = 0;
  const fail = (why: string): never => {
    throw new XsdRegexError(`${why} in the pattern "${xsd}"`);
  };
  const take = () => letters[at++] ?? fail('Something is missing at the end');

  const either = (): Node => {
    const ways = [branch()];
    while (letters[at] === '|') {
      at++;
      ways.push(branch());
    }
    return ways.length > 1 ? { any: ways } : ways[0];
  };
  const branch = (): Node => {
    const all: Node[] = [];
    while (at < letters.length && letters[at] !== '|' && letters[at] !== ')') all.push(piece());
    return { all };
  };
  const piece = (): Node => {
    const node = atom();
    const mark = letters[at];
    if (mark === '?' || mark === '*' || mark === '+') {
      at++;
      return { node, least: mark === '+' ? 1 : 0, most: mark === '?' ? 1 : Infinity };
    }
    if (mark !== '{') return node;
    const end = letters.indexOf('}', at);
    const [, low, more, high] = /^(\d+)(,(\d*))?$/.exec(letters.slice(at + 1, end).join('')) ?? fail('A count can’t be read');
    at = end + 1;
    const least = Number(low);
    const most = !more ? least : high ? Number(high) : Infinity;
    return most < least ? fail('A count runs backwards') : { node, least, most };
  };
  const atom = (): Node => {
    const letter = take();
    if (letter === '(') {
      const inside = either();
      if (take() !== ')') fail('A bracket is not closed');
      return inside;
    }
    if (letter === '[') return set(setFrom());
    if (letter === '\\') {
      const inside = escape();
      return inside.single ? exactly(inside.single) : set(inside.body);
    }
    if (letter === '.') return set(String.raw`[^\n\r]`);
    return '?*+{}])'.includes(letter) ? fail(`"${letter}" stands alone`) : exactly(letter);
  };
  const escape = (): { single: string; body: string } => {
    const letter = take();
    const single = { n: '\n', r: '\r', t: '\t' }[letter] ?? (String.raw`\|.?*+(){}-[]^`.includes(letter) ? letter : '');
    if (single) return { single, body: inSet(single) };
    if (Object.hasOwn(ESCAPES, letter)) return { single: '', body: ESCAPES[letter] };
    if (letter !== 'p' && letter !== 'P') fail(`"\\${letter}" means nothing`);
    const end = letters.indexOf('}', at);
    if (letters[at] !== '{' || end < 0) fail('A category can’t be read');
    const name = letters.slice(at + 1, end).join('');
    at = end + 1;
    if (!name.startsWith('Is')) {
      if (!CATEGORIES.has(name)) throw new XsdRegexError(`Unknown Unicode category \\p{${name}}`);
      return { single: '', body: `\\${letter}{${name}}` };
    }
    const block = blockOf(name.slice(2));
    if (!block) throw new XsdRegexError(`Unknown Unicode block \\p{${name}}`);
    const range = block.map((code) => `\\u{${code.toString(16).toUpperCase()}}`).join('-');
    return { single: '', body: letter === 'p' ? range : `[^${range}]` };
  };
  /// A set after its opening bracket, as a set of the regular expression.
  const setFrom = (): string => {
    const not = letters[at] === '^';
    if (not) at++;
    let body = '';
    for (let first = true; ; first = false) {
      const letter = take();
      if (letter === ']' && !first) return `[${not ? '^' : ''}${body}]`;
      if (letter === '-' && letters[at] === '[' && !first) {
        at++;
        const less = setFrom();
        if (take() !== ']') fail('A set is not closed');
        return `[[${not ? '^' : ''}${body}]--${less}]`;
      }
      if (letter === '[' || letter === ']') fail(`"${letter}" stands alone`);
      const from = letter === '\\' ? escape() : { single: letter, body: inSet(letter) };
      const ranges = from.single && letters[at] === '-' && letters[at + 1] !== ']' && letters[at + 1] !== '[';
      if (!ranges) {
        body += from.body;
        continue;
      }
      at++;
      const next = take();
      const to = next === '\\' ? escape() : { single: next, body: inSet(next) };
      if (!to.single || to.single.codePointAt(0)! < from.single.codePointAt(0)!) fail('A range runs backwards');
      body += `${from.body}-${to.body}`;
    }
  };

  const root = either();
  if (at < letters.length) fail(`"${letters[at]}" stands alone`);
  const steps = stepsOf(root, () => fail('There are too many repetitions'));
  const known = new Map<string, boolean>();
  return {
    xsd,
    source: sourceOf(root),
    test(text) {
      let answer = known.get(text);
      if (answer !== undefined) return answer;
      answer = matches(steps, text);
      if (known.size >= MOST_KEPT) known.clear();
      known.set(text, answer);
      return answer;
    },
  };
}

const inSet = (letter: string): string => ({ '\n': String.raw`\n`, '\r': String.raw`\r`, '\t': String.raw`\t` })[letter] ?? letter.replace(/[\^$\\.*+?()[\]{}|/&\-!#%,:;<=>@`~]/, String.raw`\$&`);
const exactly = (letter: string): Node => ({ one: inSet(letter).replace(/^\\(?=[&\-!#%,:;<=>@`~])/, ''), test: (each) => each === letter });

function set(body: string): Node {
  const one = /^(?:\[[^]*\]|\\[pP]\{\w+\})$/.test(body) ? body : `[${body}]`;
  const form = new RegExp(`^${one}$`, 'v');
  return { one, test: (letter) => form.test(letter) };
}

function sourceOf(node: Node): string {
  if ('one' in node) return node.one;
  if ('all' in node) return node.all.map((each) => ('any' in each ? `(?:${sourceOf(each)})` : sourceOf(each))).join('');
  if ('any' in node) return node.any.map(sourceOf).join('|');
  const { least, most } = node;
  const inside = 'one' in node.node ? node.node.one : `(?:${sourceOf(node.node)})`;
  const count = least === 0 && most === 1 ? '?' : most === Infinity && least < 2 ? '*+'[least] : `{${least}${most === least ? '' : `,${most === Infinity ? '' : most}`}}`;
  return inside + count;
}

function stepsOf(root: Node, tooMany: () => never): Step[] {
  const steps: Step[] = [];
  const add = (step: Step): number => (steps.length < MOST_STEPS ? steps.push(step) - 1 : tooMany());
  const write = (node: Node): void => {
    if ('one' in node) add({ test: node.test });
    else if ('all' in node) node.all.forEach(write);
    else if ('any' in node) {
      const fork = { to: [] as number[] };
      const ends: { to: number[] }[] = [];
      add(fork);
      for (const way of node.any) {
        fork.to.push(steps.length);
        write(way);
        const end = { to: [] as number[] };
        ends.push(end);
        add(end);
      }
      for (const end of ends) end.to.push(steps.length);
    } else {
      const { least, most } = node;
      // a repeated nothing is nothing
      const before = steps.length;
      for (let n = 0; n < least; n++) {
        write(node.node);
        if (steps.length === before) return;
      }
      const ways: { to: number[] }[] = [];
      if (most === Infinity) {
        const start = steps.length;
        const way = { to: [start + 1] };
        add(way);
        write(node.node);
        add({ to: [start] });
        ways.push(way);
      } else {
        for (let n = least; n < most; n++) {
          const way = { to: [steps.length + 1] };
          add(way);
          const from = steps.length;
          write(node.node);
          ways.push(way);
          if (steps.length === from) break;
        }
      }
      for (const way of ways) way.to.push(steps.length);
    }
  };
  write(root);
  add(null);
  return steps;
}

function matches(steps: readonly Step[], text: string): boolean {
  const end = steps.length - 1;
  const reached = new Int32Array(steps.length).fill(-1);
  let now: number[] = [];
  const go = (first: number, place: number, into: number[]) => {
    const open = [first];
    for (let state = open.pop(); state !== undefined; state = open.pop()) {
      if (reached[state] === place) continue;
      reached[state] = place;
      const step = steps[state];
      if (step && 'to' in step) open.push(...step.to);
      else into.push(state);
    }
  };
  go(0, 0, now);
  let place = 0;
  for (const letter of text) {
    if (!now.length) return false;
    place++;
    const next: number[] = [];
    for (const state of now) {
      const step = steps[state];
      if (step && 'test' in step && step.test(letter)) go(state + 1, place, next);
    }
    now = next;
  }
  return now.includes(end);
}
