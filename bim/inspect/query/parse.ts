/// Reads a query: clauses in any order, each once.
///
///   select name, wall.name from doors join walls on host where width > 0.9 and not has FireRating
///   select level, count, sum area from walls group by level order by sum area desc limit 10
///
/// Names of properties with blanks stand in quotes. Texts need them only where a word of the language is in them.

import { AGGS, CLAUSES, JOINS, kindOf, KINDS, nearest, RESERVED, type Agg, type Join, type Kind } from './words';

export interface QueryError {
  code: string; // "query.err." and the code is its text
  line: number; // from 1
  column: number;
  word: string;
  candidates?: string[]; // what may have been meant
}

export interface Failed {
  ok: false;
  error: QueryError;
}

/// A fault in the query's text. It never leaves this feature.
export class QErr extends Error {
  constructor(
    readonly code: string,
    readonly at: number, // place in the text
    readonly word = '',
    readonly candidates?: string[],
  ) {
    super(code);
  }
}

export function failed(text: string, { code, at, word, candidates }: QErr): Failed {
  const before = text.slice(0, at).split('\n');
  return { ok: false, error: { code, line: before.length, column: before[before.length - 1].length + 1, word, ...(candidates && { candidates }) } };
}

export interface Ref {
  name: string; // as written
  at: number;
}

export interface Item {
  agg?: Agg;
  ref?: Ref; // missing for a plain count
  label: string;
  at: number;
}

export type Comparison = '=' | '!=' | '<' | '<=' | '>' | '>=' | 'contains' | 'starts' | 'empty';

/**
 * A tree: `all` and `any` hold two or more parts when the parser builds them, since a lone part is
 * handed up without a wrapper. The value stays text here, even for a number.
 */
export type Condition =
  | { all: Condition[] }
  | { any: Condition[] }
  | { not: Condition }
  | { ref: Ref; how: Comparison; value: string };

export interface Query {
  text: string;
  select: Item[]; // empty: what a list usually shows
  from: Kind;
  joins: { kind: Kind; on: Join }[];
  where?: Condition;
  groupBy: Ref[];
  orderBy: (Item & { desc: boolean })[];
  limit?: number;
}

interface Token {
  kind: 'word' | 'number' | 'quoted' | 'sign' | 'end';
  text: string; // without quotes
  at: number;
  end: number;
}

/**
 * The order of the alternatives matters. A number may not run on into letters, so `900mm` falls to
 * the next alternative and is one word. Of a quoted text just the opening mark is matched. The
 * last alternative catches whatever is left, and as the expression is sticky, no character is
 * skipped unseen.
 */
const TOKEN = /\s*(?:([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?(?![\w\u0080-\uffff]))|([\w\u0080-\uffff][\w\u0080-\uffff.:/-]*)|(["'])|(<>|[!<>]=|[=<>,()*])|(\S))/giy;

function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  // The expression is shared and keeps its place between calls; after a text that failed halfway
  // the next one would otherwise start in the middle.
  TOKEN.lastIndex = 0;
  for (let found = TOKEN.exec(text); found; found = TOKEN.exec(text)) {
    const [whole, number, word, quote, sign, stray] = found;
    // The match includes the blanks before the token, so its start is counted back from the end of
    // the match.
    const at = found.index + whole.length - (number ?? word ?? quote ?? sign ?? stray).length;
    if (stray) throw new QErr('sign', at, stray);
    if (quote) {
      let end = text.indexOf(quote, at + 1);
      // A doubled quote stands for one. In `"a""b"` the search stops at 2, sees another quote at
      // 3, goes on from 4 and ends at 5, which leaves `a"b`.
      while (end >= 0 && text[end + 1] === quote) end = text.indexOf(quote, end + 2);
      if (end < 0) throw new QErr('quote', at, text.slice(at, at + 20));
      tokens.push({ kind: 'quoted', text: text.slice(at + 1, end).replaceAll(quote + quote, quote), at, end: end + 1 });
      // The expression has matched no more than the opening quote, so reading has to be moved on
      // behind the closing one.
      TOKEN.lastIndex = end + 1;
    } else tokens.push({ kind: number ? 'number' : word ? 'word' : 'sign', text: number ?? word ?? sign, at, end: TOKEN.lastIndex });
  }
  // Placed behind the last visible character, so that an error about something missing points
  // there and not behind trailing blanks.
  tokens.push({ kind: 'end', text: '', at: text.trimEnd().length, end: text.length });
  return tokens;
}

/**
 * The tokens are read in the constructor, inside the `try`, so a stray sign or an open quote is
 * answered like a fault of grammar. Other errors are passed on to the caller.
 */
export function parse(text: string): { ok: true; ast: Query } | Failed {
  try {
    return { ok: true, ast: new Parser(text).query() };
  } catch (error) {
    if (error instanceof QErr) return failed(text, error);
    throw error;
  }
}

/**
 * Recursive descent with one token of lookahead: each method starts at `next` and leaves `at` on
 * the first token it did not use.
 */
class Parser {
  private readonly tokens: Token[];
  private at = 0;

  constructor(private readonly text: string) {
    this.tokens = tokensOf(text);
  }

  private get next(): Token {
    return this.tokens[this.at];
  }

  private get done(): boolean {
    return this.at === this.tokens.length - 1;
  }

  /**
   * Stays on the end token once it is reached, so `next` is defined at any time.
   */
  private take(): Token {
    const token = this.next;
    if (!this.done) this.at++;
    return token;
  }

  /**
   * A quoted text is no word here, which lets a property be called "limit" or "count" if it stands
   * in quotes.
   */
  private isWord(...words: string[]): boolean {
    return this.next.kind === 'word' && words.includes(this.next.text.toLowerCase());
  }

  private accept(...words: string[]): string | null {
    return this.isWord(...words) ? this.take().text.toLowerCase() : null;
  }

  private acceptSign(sign: string): boolean {
    return this.next.kind === 'sign' && this.next.text === sign && !!this.take();
  }

  /**
   * Blames the token that comes next, so call it before taking the token at fault.
   */
  private fail(code: string, candidates?: string[]): never {
    const { text, at } = this.next;
    throw new QErr(code, at, text, candidates?.length ? candidates : undefined);
  }

  query(): Query {
    if (this.done) this.fail('nothing');
    const query: Query = { text: this.text, select: [], from: kindOf('element')!, joins: [], groupBy: [], orderBy: [] };
    const seen = new Set<string>();
    while (!this.done) {
      const clause = this.accept('select', 'from', 'join', 'where', 'group', 'order', 'limit');
      // Clauses of two words are split for the comparison, as a single mistyped word is matched
      // against them.
      if (!clause) this.fail('clause', this.next.kind === 'word' ? nearest(this.next.text, CLAUSES.flatMap((each) => each.split(' '))) : undefined);
      if (clause !== 'join' && seen.has(clause)) {
        // The repeated word is already taken; one step back makes the error point at it, at column
        // 12 in `from walls from doors`.
        this.at--;
        this.fail('again');
      }
      seen.add(clause);
      // A star leaves the list empty, the same as a query without `select`.
      if (clause === 'select') query.select = this.acceptSign('*') ? [] : this.list(() => this.item());
      else if (clause === 'from') query.from = this.kind();
      else if (clause === 'join') query.joins.push(this.join());
      else if (clause === 'where') query.where = this.any();
      else if (clause === 'limit') query.limit = this.count();
      else {
        if (!this.accept('by')) this.fail('by');
        if (clause === 'group') query.groupBy = this.list(() => this.ref());
        else query.orderBy = this.list(() => ({ ...this.item(), desc: this.accept('asc', 'desc') === 'desc' }));
      }
    }
    return query;
  }

  /**
   * Needs at least one entry, and one after each comma: a comma at the end lets `one` fail on
   * whatever follows.
   */
  private list<T>(one: () => T): T[] {
    const all = [one()];
    while (this.acceptSign(',')) all.push(one());
    return all;
  }

  private kind(): Kind {
    const { kind, text } = this.next;
    const found = kind === 'word' || kind === 'quoted' ? kindOf(text) : null;
    if (!found) this.fail('kind', nearest(text, KINDS));
    this.take();
    return found;
  }

  private join(): Query['joins'][number] {
    const kind = this.kind();
    if (!this.accept('on')) this.fail('on');
    const on = JOINS.find((relation) => this.isWord(relation));
    if (!on) this.fail('relation', [...JOINS]);
    this.take();
    return { kind, on };
  }

  /**
   * Whole numbers from 1. The test comes before the token is taken, so that the error names the
   * number.
   */
  private count(): number {
    const number = Number(this.next.text);
    if (this.next.kind !== 'number' || !Number.isInteger(number) || number < 1) this.fail('limit');
    this.take();
    return number;
  }

  /// A field, or a sum and the like: "sum width", "sum(width)", "count".
  private item(): Item {
    const start = this.next;
    const agg = AGGS.find((each) => this.isWord(each));
    if (!agg) {
      const ref = this.ref();
      return { ref, label: ref.name, at: ref.at };
    }
    this.take();
    let ref: Ref | undefined;
    if (this.acceptSign('(')) {
      // `count(*)` and `count()` both leave the field out, like a plain `count`.
      if (!this.acceptSign('*') && !(this.next.kind === 'sign' && this.next.text === ')')) ref = this.ref();
      if (!this.acceptSign(')')) this.fail('close');
    } else if (this.isName()) ref = this.ref();
    // An aggregate other than `count` needs a field. At the end of the text there is no next word
    // to show, so the error names the aggregate itself.
    if (!ref && agg !== 'count') throw new QErr('name', this.next.at, this.next.text || start.text);
    return { agg, ref, label: ref ? `${agg} ${ref.name}` : agg, at: start.at };
  }

  private isName(): boolean {
    const { kind, text } = this.next;
    return kind === 'quoted' || (kind === 'word' && !RESERVED.has(text.toLowerCase()));
  }

  private ref(): Ref {
    if (!this.isName()) this.fail('name');
    const { text, at } = this.take();
    return { name: text, at };
  }

  /**
   * `or` binds loosest, then `and`, then `not`: `a = 1 or b = 2 and not c = 3` becomes any of a
   * and (all of b and not c).
   */
  private any(): Condition {
    const parts = [this.all()];
    while (this.accept('or')) parts.push(this.all());
    return parts.length > 1 ? { any: parts } : parts[0];
  }

  private all(): Condition {
    const parts = [this.one()];
    while (this.accept('and')) parts.push(this.one());
    return parts.length > 1 ? { all: parts } : parts[0];
  }

  private one(): Condition {
    if (this.accept('not')) return { not: this.one() };
    if (this.acceptSign('(')) {
      const inner = this.any();
      if (!this.acceptSign(')')) this.fail('close');
      return inner;
    }
    // There is no test of its own for `has`; it is the opposite of `empty`.
    if (this.accept('has')) return { not: { ref: this.ref(), how: 'empty', value: '' } };
    const ref = this.ref();
    if (this.accept('is')) {
      // `not` has to be taken before `empty` is looked for, so that `is not empty` and `is not
      // F30` share one path.
      const not = this.accept('not');
      const test: Condition = this.accept('empty') ? { ref, how: 'empty', value: '' } : { ref, how: '=', value: this.value() };
      return not ? { not: test } : test;
    }
    if (this.accept('not')) {
      if (!this.isWord('contains', 'starts')) this.fail('compare');
      return { not: this.textTest(ref) };
    }
    if (this.isWord('contains', 'starts')) return this.textTest(ref);
    const { kind, text } = this.next;
    // Brackets, commas and stars are signs too, so the text is checked for a comparing one.
    if (kind !== 'sign' || !/[=<>]/.test(text)) this.fail('compare');
    this.take();
    return { ref, how: text === '<>' ? '!=' : (text as Comparison), value: this.value() };
  }

  private textTest(ref: Ref): Condition {
    const how = this.accept('contains', 'starts') as Comparison;
    if (how === 'starts') this.accept('with');
    return { ref, how, value: this.value() };
  }

  /// A number, a text in quotes, or plain words up to the next word of the language.
  private value(): string {
    const plain = ({ kind, text }: Token) => kind === 'number' || (kind === 'word' && !RESERVED.has(text.toLowerCase()));
    const first = this.next;
    if (first.kind === 'quoted') return this.take().text;
    if (!plain(first)) this.fail('value');
    let { end } = first;
    while (plain(this.next)) ({ end } = this.take());
    // Cut from the query and not joined from tokens, so `W 10` keeps its blanks as typed. Reading
    // stops at a reserved word, a sign, a quote or the end.
    return this.text.slice(first.at, end);
  }
}
