/// The expressions that stand for every number of a family: "Width / 2", "if(Doors > 1, 40mm, 0)". Lengths come out in
/// millimetres and angles in degrees, whatever they were typed in. A text is read once and kept, since a family is
/// evaluated on every move of a drag.

export interface Said {
  key: string; // of a text
  fill?: Record<string, unknown>; // its values; one may itself be such a record
}

export const no = (key: string, fill?: Record<string, unknown>): { ok: false; error: Said } => ({ ok: false, error: { key, fill } });

/**
 * The one kind of error that is turned into a result, by "keptOf" for reading and by the callers
 * of "evaluate" for values. The message is the bare key, not a sentence.
 */
export class ExprError extends Error {
  constructor(
    readonly key: string,
    readonly fill: Record<string, unknown> = {},
  ) {
    super(key);
  }
}

/**
 * The "b?: undefined" of 'not' and 'neg' lets "walk" ask for node.b without telling the kinds
 * apart. A 'var' keeps its place in the text since "renameIn" cuts there.
 */
export type Node =
  | { k: 'num'; value: number }
  | { k: 'var'; name: string; pos: number }
  | { k: 'not'; a: Node; b?: undefined }
  | { k: 'neg'; a: Node; b?: undefined }
  | { k: Operator; a: Node; b: Node }
  | { k: 'call'; name: string; args: Node[] };
type Operator = 'or' | 'and' | '=' | '<>' | '<' | '>' | '<=' | '>=' | '+' | '-' | '*' | '/' | '^';

/**
 * "uses" has each name once, in the order of the text. It stays filled when "parse" refuses a
 * name, though "ast" is then null.
 */
export interface Parsed {
  ok: boolean;
  ast: Node | null;
  uses: string[];
  error: Said | null;
}

/// Values by name. A map, since a parameter may be called "constructor".
export type Scope = ReadonlyMap<string, number>;
export type Compiled = (scope: Scope) => number;

/// Tried in this order, so that millimetres win over metres.
export const UNITS: readonly (readonly [name: string, factor: number])[] = [
  ['mm', 1], ['cm', 10], ['m', 1000], ['in', 25.4], ['ft', 304.8], ['deg', 1], ['rad', 180 / Math.PI], ['°', 1], ['"', 25.4], ["'", 304.8],
];

/**
 * Both patterns are sticky: they match exactly at lastIndex or not at all, so it has to be set
 * before each use.
 */
const NAME = /[A-Za-z_][A-Za-z0-9_]*/y;
const NUMBER = /(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?/y;
const EQUAL = 1e-9; // what is nearer counts as equal
const RADIANS = Math.PI / 180;
const LONGEST = 500; // characters
const DEEPEST = 100; // brackets and signs inside each other

/**
 * A fixed distance, not one that grows with the numbers.
 */
const near = (a: number, b: number) => Math.abs(a - b) <= EQUAL;
/**
 * The number of arguments is tested while reading, so "run" can rely on it. Angles go in and come
 * out in degrees. The rounding ones lean by EQUAL to make up for binary fractions: 0.3 / 0.1 is
 * 2.9999999999999996, and floor still gives 3. With a step, round(48, 5) is 9.6 steps, so 10, so
 * 50. A root of a negative number gives NaN, which is caught after the call.
 */
const FUNCTIONS: Record<string, { least: number; most: number; run: (...values: number[]) => number }> = {
  abs: { least: 1, most: 1, run: Math.abs },
  acos: { least: 1, most: 1, run: (value) => Math.acos(value) / RADIANS },
  asin: { least: 1, most: 1, run: (value) => Math.asin(value) / RADIANS },
  atan: { least: 1, most: 1, run: (value) => Math.atan(value) / RADIANS },
  atan2: { least: 2, most: 2, run: (y, x) => Math.atan2(y, x) / RADIANS },
  ceil: { least: 1, most: 1, run: (value) => Math.ceil(value - EQUAL) },
  cos: { least: 1, most: 1, run: (value) => Math.cos(value * RADIANS) },
  floor: { least: 1, most: 1, run: (value) => Math.floor(value + EQUAL) },
  max: { least: 1, most: 20, run: Math.max },
  min: { least: 1, most: 20, run: Math.min },
  mod: { least: 2, most: 2, run: (value, by) => value - by * Math.floor(value / by + EQUAL) },
  round: { least: 1, most: 2, run: (value, step = 1) => Math.round(value / step + EQUAL) * step },
  sin: { least: 1, most: 1, run: (value) => Math.sin(value * RADIANS) },
  sqrt: { least: 1, most: 1, run: Math.sqrt },
  tan: { least: 1, most: 1, run: (value) => Math.tan(value * RADIANS) },
};
/**
 * To the tokens these are names like any other; only where they stand makes them join or negate.
 */
const JOINING = ['and', 'or', 'not'];

/// Words that no new parameter may be called.
export const RESERVED: ReadonlySet<string> = new Set([...JOINING, 'if', 'pi', ...Object.keys(FUNCTIONS)]);

/**
 * Numbers have an empty text, all others the value 0. The place counts from 0, and the errors add
 * 1 for the reader.
 */
interface Token {
  kind: 'number' | 'name' | 'sign' | 'end';
  text: string;
  value: number;
  pos: number;
}

/// The number at a place of a text with its unit, or null.
function numberAt(text: string, at: number): { value: number; end: number } | null {
  NUMBER.lastIndex = at;
  const found = NUMBER.exec(text);
  if (!found) return null;
  let end = NUMBER.lastIndex;
  let value = Number(found[0]);
  for (const [unit, factor] of UNITS) {
    // A unit must follow its digits directly and end there, so the "m" in "5m2" is not taken for
    // metres.
    if (!text.startsWith(unit, end) || /^\w/.test(text.slice(end + unit.length))) continue;
    end += unit.length;
    if (factor !== 1) value = Number((value * factor).toPrecision(15)); // 3 ft is 914.4, not 914.4000000000001
    break;
  }
  // What still sticks to the number makes it none: "12px", "1.2.3" and "2Width" are refused, so a
  // product needs its sign.
  return /^[A-Za-z_.]/.test(text.slice(end)) ? null : { value, end };
}

function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  for (let at = 0; at < text.length; ) {
    const pos = at;
    if (/\s/.test(text[at])) {
      at++;
      continue;
    }
    // Numbers are tried first and take their unit with them; that way "m" by itself is still free
    // as a name.
    const number = numberAt(text, at);
    if (number) {
      tokens.push({ kind: 'number', text: '', value: number.value, pos });
      at = number.end;
      continue;
    }
    NAME.lastIndex = at;
    const name = NAME.exec(text)?.[0];
    // The signs of two characters come first in the pattern, or "<=" would be read as "<" and "=".
    const sign = name ?? (/^(?:<>|!=|==|<=|>=|[-+*/^(),=<>])/.exec(text.slice(at))?.[0] || fault('expr.sign', { at: at + 1, sign: text[at] }));
    // Two spellings become one here, so the reader knows only '=' and '<>'.
    tokens.push({ kind: name ? 'name' : 'sign', text: sign === '==' ? '=' : sign === '!=' ? '<>' : sign, value: 0, pos });
    at += sign.length;
  }
  // The closing token gives the reader something to look at behind the last one, so it needs no
  // test for the end of the list.
  return [...tokens, { kind: 'end', text: '', value: 0, pos: text.length }];
}

const fault = (key: string, fill: Record<string, unknown> = {}): never => {
  throw new ExprError(key, fill);
};

/**
 * Reads by descent, one function for each rank, from loosest to tightest: or, and, not,
 * comparison, sum, product, sign, power. All share the place "at" and the depth "deep".
 */
function read(text: string): Node {
  if (!text.trim()) fault('expr.empty');
  // Tested before any token is made; together with the limit on depth it keeps the recursion
  // small.
  if (text.length > LONGEST) fault('expr.long', { n: LONGEST });
  const tokens = tokensOf(text);
  let at = 0;
  let deep = 0;
  // Steps over the token only when it is one of those asked for; otherwise the place stays and
  // null comes back.
  const sign = (...signs: string[]): string | null => (tokens[at].kind === 'sign' && signs.includes(tokens[at].text) ? tokens[at++].text : null);
  // The place is at least 1 after the step, so the double negation always gives true there.
  const word = (text: string): boolean => tokens[at].kind === 'name' && tokens[at].text === text && !!++at;
  const starts = ({ kind, text }: Token) => kind === 'number' || kind === 'name' || (kind === 'sign' && text === '(');
  const expect = (wanted: string) => sign(wanted) ?? fault('expr.wants', { at: tokens[at].pos + 1, sign: wanted });
  // Groups from the left: 10 - 4 - 3 is (10 - 4) - 3 = 3.
  const chain = (next: () => Node, ...signs: Operator[]) => {
    let a = next();
    for (let k = sign(...signs); k; k = sign(...signs)) a = { k: k as Operator, a, b: next() };
    return a;
  };

  const either = (): Node => {
    // Counts how far brackets and arguments stand inside each other, not how many there are; that
    // is why it goes down again at the end.
    if (++deep > DEEPEST) fault('expr.deep');
    let a = both();
    while (word('or')) a = { k: 'or', a, b: both() };
    deep--;
    return a;
  };
  const both = (): Node => {
    let a = negated();
    while (word('and')) a = { k: 'and', a, b: negated() };
    return a;
  };
  /// "not" negates what follows it; with nothing to negate behind it, it is the value of that name.
  const negated = (): Node => {
    // Looks two tokens ahead. "not Open" negates, but in "not and Open", "not - 1" or "not" alone
    // it is the value of a parameter of that name. A minus does not count as a beginning, so
    // negating a negative number takes brackets.
    const [{ kind, text: first }, next, after] = tokens.slice(at, at + 3);
    const joins = next?.kind === 'name' && (next.text === 'and' || next.text === 'or') && starts(after);
    if (kind !== 'name' || first !== 'not' || !starts(next) || joins) return compared();
    at++;
    if (++deep > DEEPEST) fault('expr.deep');
    // Takes in a whole comparison: "not A = B" is not (A = B).
    const a = negated();
    deep--;
    return { k: 'not', a };
  };
  const compared = (): Node => {
    const a = sum();
    const k = sign('=', '<>', '<', '>', '<=', '>=');
    // One comparison at most: in "1 < 2 < 3" the second sign is left over and ends as 'expr.rest'.
    return k ? { k: k as Operator, a, b: sum() } : a;
  };
  const sum = () => chain(product, '+', '-');
  const product = () => chain(signed, '*', '/');
  // Ranks below the power, so -2 ^ 2 is -(2 ^ 2) = -4.
  const signed = (): Node => {
    const way = sign('-', '+');
    if (!way) return raised();
    if (++deep > DEEPEST) fault('expr.deep');
    const a = signed();
    deep--;
    return way === '-' ? { k: 'neg', a } : a;
  };
  const raised = (): Node => {
    const a = single();
    // The exponent goes back through "signed", which allows 2 ^ -1 and groups from the right: 2 ^
    // 3 ^ 2 is 2 ^ 9 = 512.
    return sign('^') ? { k: '^', a, b: signed() } : a;
  };
  const single = (): Node => {
    const token = tokens[at++];
    if (token.kind === 'number') return { k: 'num', value: token.value };
    if (token.kind === 'sign' && token.text === '(') {
      const inner = either();
      expect(')');
      return inner;
    }
    if (token.kind !== 'name') return fault(token.kind === 'end' ? 'expr.ends' : 'expr.value', { at: token.pos + 1 });
    // Without a bracket it is a value. Whether the name exists is not asked here but by "parse"
    // with a list, or when the value is read.
    if (!sign('(')) return token.text === 'pi' ? { k: 'num', value: Math.PI } : { k: 'var', name: token.text, pos: token.pos };
    // Reads one argument before it looks for a comma, so empty brackets fail as a missing value.
    const args = [either()];
    while (sign(',')) args.push(either());
    expect(')');
    // Only own keys count, or "constructor(1)" would find something. 'if' is not in the table
    // since it must not work out both of its branches.
    const { least, most } = token.text === 'if' ? { least: 3, most: 3 } : Object.hasOwn(FUNCTIONS, token.text) ? FUNCTIONS[token.text] : fault('expr.function', { name: token.text });
    if (args.length < least || args.length > most) fault('expr.arguments', { name: token.text, n: least });
    return { k: 'call', name: token.text, args };
  };

  const whole = either();
  // A complete expression with something behind it, such as "2 3", is an error and not cut short.
  if (tokens[at].kind !== 'end') fault('expr.rest', { at: tokens[at].pos + 1 });
  return whole;
}

/**
 * "run" stays null until the text is first evaluated, so one that is only checked is not compiled.
 */
interface Kept extends Parsed {
  run: Compiled | null;
}
const kept = new Map<string, Kept>();
const KEPT = 5000;

/**
 * Failures are kept too, so a text with an error is not read again on each move.
 */
function keptOf(text: string): Kept {
  const known = kept.get(text);
  if (known) return known;
  let made: Kept;
  try {
    const ast = read(text);
    const uses = new Set<string>();
    walk(ast, (node) => void uses.add(node.name));
    made = { ok: true, ast, uses: [...uses], error: null, run: null };
  } catch (error) {
    if (!(error instanceof ExprError)) throw error;
    made = { ok: false, ast: null, uses: [], error: { key: error.key, fill: error.fill }, run: null };
  }
  // A full store is emptied at once; that costs only a new reading, as nothing else depends on the
  // entries.
  if (kept.size >= KEPT) kept.clear();
  kept.set(text, made);
  return made;
}

/**
 * Goes through both branches of an 'if', so "uses" also names what the present values would not
 * reach.
 */
function walk(node: Node, seen: (node: Extract<Node, { k: 'var' }>) => void): void {
  if (node.k === 'var') seen(node);
  else if (node.k === 'call') for (const each of node.args) walk(each, seen);
  else if (node.k !== 'num') for (const each of node.b ? [node.a, node.b] : [node.a]) walk(each, seen);
}

/// Reads an expression. With a list of names, one that is not in it makes the reading fail.
export function parse(text: string, names?: Iterable<string>): Parsed {
  const { ok, ast, uses, error } = keptOf(text);
  // The list of names is tested on top of the kept reading and not stored in it, as the same text
  // may be asked about with other names.
  if (!ok || !names) return { ok, ast, uses, error };
  const known = names instanceof Set ? (names as Set<string>) : new Set(names);
  const strange = uses.find((name) => !known.has(name));
  return strange === undefined ? { ok, ast, uses, error } : { ok: false, ast: null, uses, error: { key: 'expr.name', fill: { name: strange } } };
}

const finite = (value: number, name: string): number => (Number.isFinite(value) ? value : fault('expr.does_not_give_number', { name }));

/**
 * Turns the tree into functions once, so later calls do not look at node kinds again. Names and
 * functions test their own result and can say where it failed; plain arithmetic does not, so a
 * division by zero is caught further out, at the latest in "evaluate".
 */
function compiled(node: Node): Compiled {
  if (node.k === 'num') return () => node.value;
  if (node.k === 'var') return (scope) => finite(scope.get(node.name) ?? NaN, node.name);
  if (node.k === 'call') {
    const args = node.args.map(compiled);
    // Runs only the branch chosen: "if(N > 0, Width / N, 0)" gives 0 for N = 0 and does not
    // divide.
    if (node.name === 'if') return (scope) => (args[0](scope) !== 0 ? args[1] : args[2])(scope);
    const { run } = FUNCTIONS[node.name];
    if (args.length === 1) return (scope) => finite(run(args[0](scope)), node.name);
    return (scope) => finite(run(...args.map((each) => each(scope))), node.name);
  }
  const a = compiled(node.a);
  if (node.k === 'neg') return (scope) => -a(scope);
  if (node.k === 'not') return (scope) => (a(scope) === 0 ? 1 : 0);
  const b = compiled(node.b);
  switch (node.k) {
    case '+': return (scope) => a(scope) + b(scope);
    case '-': return (scope) => a(scope) - b(scope);
    case '*': return (scope) => a(scope) * b(scope);
    case '/': return (scope) => a(scope) / b(scope);
    case '^': return (scope) => a(scope) ** b(scope);
    // The second side is worked out only if the first has not settled it, and the result is 1 or 0
    // whatever the sides were.
    case 'and': return (scope) => (a(scope) !== 0 && b(scope) !== 0 ? 1 : 0);
    case 'or': return (scope) => (a(scope) !== 0 || b(scope) !== 0 ? 1 : 0);
    // All six comparisons use the same margin, so they agree with each other: 0.1 + 0.2 equals
    // 0.3, and is then neither less nor greater.
    case '=': return (scope) => (near(a(scope), b(scope)) ? 1 : 0);
    case '<>': return (scope) => (near(a(scope), b(scope)) ? 0 : 1);
    case '<': return (scope) => (a(scope) < b(scope) - EQUAL ? 1 : 0);
    case '>': return (scope) => (a(scope) > b(scope) + EQUAL ? 1 : 0);
    case '<=': return (scope) => (a(scope) <= b(scope) + EQUAL ? 1 : 0);
    case '>=': return (scope) => (a(scope) >= b(scope) - EQUAL ? 1 : 0);
  }
}

/// The number that an expression gives. Throws `ExprError` for one that gives none.
export function evaluate(text: string, scope: Scope): number {
  const known = keptOf(text);
  // A new error for every call, made from the kept key and values.
  if (!known.ast) throw new ExprError(known.error!.key, known.error!.fill);
  // Compiled on first use and stored with the reading, so the next evaluation only runs it.
  known.run ??= compiled(known.ast);
  return finite(known.run(scope), text) || 0; // no negative zero
}

/// The number of a text that is one number, with or without a sign and a unit; else null.
export function literal(text: string): number | null {
  // The sign is taken off first, as "numberAt" knows none, and may stand apart: "- 3cm" gives -30.
  // The number must reach the end of the text, so "2+3" gives null.
  const [, minus, rest] = /^\s*([-+]?)\s*(.*?)\s*$/s.exec(text) ?? [];
  const found = rest ? numberAt(rest, 0) : null;
  if (!found || found.end !== rest.length) return null;
  return minus === '-' ? -found.value || 0 : found.value;
}

/// A number as it is written into a field.
export const formatNumber = (value: number): string => String(Number.isFinite(value) ? value || 0 : 0);

/// The text with one name in place of another. Units behind numbers stay, and so do "and", "or" and "not" where they
/// join and negate.
export function renameIn(text: unknown, from: string, to: string): string {
  const given = String(text);
  // Only "and", "or" and "not" need the tree, to tell the name from the operator. If the text
  // cannot be read, they are replaced word by word like the rest.
  const { ast } = JOINING.includes(from) ? keptOf(given) : { ast: null };
  if (ast) {
    const places = new Set<number>();
    walk(ast, ({ name, pos }) => name === from && places.add(pos));
    // From the last place to the first, since a new name of another length would shift all places
    // behind it.
    return [...places].sort((a, b) => b - a).reduce((out, pos) => out.slice(0, pos) + to + out.slice(pos + from.length), given);
  }
  // A word right behind a digit or point is a unit or an exponent: with "m" renamed to "Depth", "m
  // + 5m" becomes "Depth + 5m".
  return given.replace(/[A-Za-z_][A-Za-z0-9_]*/g, (word, at: number) => (word === from && !/[\d.]/.test(given[at - 1] ?? '') ? to : word));
}
