/// The expressions of statecharts, a small part of C. The engine and the generated code work them out alike: whole
/// numbers have 64 bits on the way and are wrapped to 32 where they are assigned.

import { lit } from '../code/literal';
import { msg } from '../messages';

export type VarType = 'int' | 'real' | 'bool';
export type Scope = ReadonlyMap<string, VarType>;

export type Comparison = '<' | '<=' | '>' | '>=' | '==' | '!=';
export type Operator = '+' | '-' | '*' | '/' | '%' | Comparison | '&&' | '||';
export type Builtin = 'abs' | 'min' | 'max';

export type Ast =
  | { t: 'num'; v: number; real: boolean }
  | { t: 'bool'; v: boolean }
  | { t: 'id'; v: string }
  | { t: 'un'; op: '!' | '-'; e: Ast }
  | { t: 'bin'; op: Operator; l: Ast; r: Ast }
  | { t: 'cond'; c: Ast; a: Ast; b: Ast }
  | { t: 'call'; f: Builtin; args: Ast[] };

/// Why an expression can't be read; the caller words it.
export interface ExpressionError {
  code: string;
  vars: Record<string, unknown>;
}

/**
 * Callers tell this from other errors with `instanceof` and turn it into a problem; anything else
 * they throw on.
 */
export class Unreadable extends Error {
  constructor(readonly error: ExpressionError) {
    super(error.code);
  }
}

/**
 * Never returning lets it stand after `||` or in a branch of a conditional without changing the
 * type there.
 */
const fail = (code: string, vars: Record<string, unknown> = {}): never => {
  throw new Unreadable({ code, vars });
};

/// By how tightly they bind, loosest first.
const LEVELS: readonly (readonly Operator[])[] = [['||'], ['&&'], ['==', '!='], ['<', '<=', '>', '>='], ['+', '-'], ['*', '/', '%']];
const ARGUMENTS: Readonly<Record<Builtin, number>> = { abs: 1, min: 2, max: 2 };
const DEEPEST = 100;

/// Reads an expression with the variables of a scope. Throws `Unreadable`.
export function parseExpression(text: string, scope: Scope): Ast {
  // The functions below share `at`, the next token to read, and `depth`, the number of brackets,
  // branches and signs still open. Each starts at the first token of its part and leaves `at` just
  // behind it.
  const tokens = tokensOf(text);
  let at = 0;
  let depth = 0;
  const take = (token: string) => tokens[at] === token && Boolean(++at);
  const expect = (token: string) => take(token) || fail('expected', { token, found: tokens[at] ?? '' });

  const expression = (): Ast => {
    if (++depth > DEEPEST) fail('deep');
    const c = level(0);
    // `expect` gives true or throws, so the `&&` only puts the colon before the last part. That
    // part is a full expression again, which makes `a ? b : c ? d : e` group to the right.
    const whole: Ast = take('?') ? { t: 'cond', c, a: expression(), b: expect(':') && expression() } : c;
    depth--;
    return whole;
  };
  // Each level reads its sides one level tighter and gathers them in a loop, so equal operators
  // group to the left: `7 - 2 - 1` is 5 minus 1. In `2 + 3 * 4 > 13` the product is built first,
  // then the sum, then the comparison.
  const level = (n: number): Ast => {
    if (n === LEVELS.length) return unary();
    let l = level(n + 1);
    for (let op = tokens[at] as Operator; LEVELS[n].includes(op); op = tokens[at] as Operator) {
      at++;
      l = { t: 'bin', op, l, r: level(n + 1) };
    }
    return l;
  };
  const unary = (): Ast => {
    const op = tokens[at];
    if (op !== '!' && op !== '-') return primary();
    at++;
    // Signs recurse without passing through `expression`, so a long row of them needs its own
    // count.
    if (++depth > DEEPEST) fail('deep');
    const e = unary();
    depth--;
    return { t: 'un', op, e };
  };
  const primary = (): Ast => {
    const token = tokens[at++];
    if (token === undefined) return fail('end');
    if (token === '(') {
      const inner = expression();
      expect(')');
      return inner;
    }
    if (token === 'true' || token === 'false') return { t: 'bool', v: token === 'true' };
    if (/^[\d.]/.test(token)) {
      // A point or an exponent makes a number real, so `1e3` is real and `1000` whole. Whole ones
      // end at the largest integer a double can count up to without gaps, as they pass through
      // `Number`.
      const real = /[.eE]/.test(token);
      const v = Number(token);
      return Number.isFinite(v) && (real || v <= Number.MAX_SAFE_INTEGER) ? { t: 'num', v, real } : fail('number', { text: token });
    }
    if (!/^\w/.test(token)) return fail('unexpected', { text: token });
    // Without a bracket behind it a name is a variable, so one called `max` can still be read.
    if (tokens[at] !== '(') return scope.has(token) ? { t: 'id', v: token } : fail('unknown', { name: token });
    // Asking for own keys keeps inherited names such as `toString` from passing as functions.
    if (!Object.hasOwn(ARGUMENTS, token)) return fail('function', { name: token });
    at++;
    const args = [expression()];
    while (take(',')) args.push(expression());
    expect(')');
    const f = token as Builtin;
    return args.length === ARGUMENTS[f] ? { t: 'call', f, args } : fail('arguments', { name: f, n: ARGUMENTS[f] });
  };

  const ast = expression();
  if (at < tokens.length) fail('unexpected', { text: tokens[at] });
  // The type is not needed here; the walk refuses a remainder of reals anywhere in the tree, also
  // in guards, whose type is not asked for elsewhere.
  typeOf(ast, scope);
  return ast;
}

function tokensOf(text: string): string[] {
  // The sticky flag makes each match start where the last one ended. Operators of two characters
  // come before the single ones, or `<=` would fall apart. The second group catches any other
  // character, so the loop ends only at the end of the text.
  const pattern = /\s*(?:((?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?|[A-Za-z_]\w*|&&|\|\||[<>=!]=|[()+\-*/%<>!?:,])|(\S))/uy;
  const tokens: string[] = [];
  for (let found = pattern.exec(text); found; found = pattern.exec(text)) {
    if (found[2]) fail('unexpected', { text: found[2] });
    tokens.push(found[1]);
  }
  // A chain such as `1 + 1 + 1` doesn't raise `depth`, yet its tree grows a level with each
  // operator. This limit bounds the recursion of the functions that walk it.
  return tokens.length > 1000 ? fail('deep') : tokens;
}

const COMPARISONS = new Set<string>(['<', '<=', '>', '>=', '==', '!=']);

/// The type of an expression. Throws `Unreadable` for the remainder of a real number.
export function typeOf(ast: Ast, scope: Scope): VarType {
  switch (ast.t) {
    case 'num': return ast.real ? 'real' : 'int';
    case 'bool': return 'bool';
    case 'id': return scope.get(ast.v) ?? 'int';
    case 'un': {
      const inner = typeOf(ast.e, scope);
      return ast.op === '!' ? 'bool' : inner === 'real' ? 'real' : 'int';
    }
    case 'bin': {
      // Both sides are typed before a comparison returns, so a remainder of reals inside one is
      // still found.
      const real = [ast.l, ast.r].map((side) => typeOf(side, scope)).includes('real');
      if (COMPARISONS.has(ast.op) || ast.op === '&&' || ast.op === '||') return 'bool';
      if (ast.op === '%' && real) return fail('modreal');
      return real ? 'real' : 'int';
    }
    case 'cond': {
      typeOf(ast.c, scope);
      const types = [ast.a, ast.b].map((side) => typeOf(side, scope));
      // A truth value beside a whole number counts as whole; only two truth values stay one.
      return types.includes('real') ? 'real' : types.every((type) => type === 'bool') ? 'bool' : 'int';
    }
    case 'call': return ast.args.map((arg) => typeOf(arg, scope)).includes('real') ? 'real' : 'int';
  }
}

// ------------------------------------------------------------------------------------------------
// Whole numbers

const INT = 2 ** 31;
/**
 * A quarter of the unsigned 64-bit range, and half of what a signed number can hold. The product
 * of two 32-bit numbers just reaches it.
 */
const WIDEST = 2 ** 62;

interface Reach {
  most: number; // the largest size a whole-number expression can have
  wide: boolean; // whether C works it out in 64 bits
  wrap?: boolean; // its sides have to be wrapped to 32 bits first, or it would leave 64
  widen?: boolean; // its sides have 32 bits in C, which the result can leave
}

/**
 * Bounds the size from the tree alone, without values, so that `binary` and `cText` wrap at the
 * same places. With whole x and y, `x * y` reaches 2^62 and stays as it is; `x * y + x` could
 * exceed that, so both its sides are wrapped first.
 */
function reach(ast: Ast, scope: Scope): Reach {
  const of = (...parts: Ast[]) => parts.map((part) => reach(part, scope));
  const either = (...parts: Ast[]): Reach => {
    const found = of(...parts);
    return { most: Math.max(...found.map(({ most }) => most)), wide: found.some(({ wide }) => wide) };
  };
  switch (ast.t) {
    case 'num': return { most: Math.abs(ast.v), wide: Math.abs(ast.v) >= INT };
    case 'bool': return { most: 1, wide: false };
    case 'id': return scope.get(ast.v) === 'bool' ? { most: 1, wide: false } : { most: INT, wide: true };
    case 'un': return ast.op === '!' ? { most: 1, wide: false } : either(ast.e);
    case 'cond': return either(ast.a, ast.b);
    case 'call': return either(...ast.args);
    case 'bin': {
      const [l, r] = of(ast.l, ast.r);
      const wide = l.wide || r.wide;
      // Neither a quotient nor a remainder of whole numbers is larger than the number divided.
      if (ast.op === '/' || ast.op === '%') return { most: l.most, wide };
      if (!'+-*'.includes(ast.op)) return { most: 1, wide: false };
      const most = ast.op === '*' ? l.most * r.most : l.most + r.most;
      if (most > WIDEST) return { most: ast.op === '*' ? INT * INT : 2 * INT, wide: true, wrap: true };
      // 2000000000 + 2000000000 has two sides that fit an int in C, but a sum that doesn't, so one
      // side must be widened.
      return { most, wide: wide || most >= INT, widen: !wide && most >= INT };
    }
  }
}

/// C takes everything but 0 as true, also what is no number.
const truth = (value: bigint | number | boolean): boolean => (typeof value === 'number' ? value !== 0 : Boolean(value));

/// A value as a variable of this type keeps it. Whole numbers wrap; a real one stops at the ends of the range.
export function stored(type: VarType, value: bigint | number | boolean): number | boolean {
  if (type === 'bool') return truth(value);
  // A whole value is wrapped even on its way into a real variable: 3000000000 arrives as
  // -1294967296.
  const whole = typeof value === 'number' ? value : Number(BigInt.asIntN(32, BigInt(value)));
  if (type === 'real') return whole;
  // Adding 0 turns the -0 that cutting -0.5 leaves into a plain 0.
  return Number.isNaN(whole) ? 0 : Math.min(Math.max(Math.trunc(whole), -INT), INT - 1) + 0;
}

// ------------------------------------------------------------------------------------------------

export type Vars = Record<string, number | boolean>;

/// The value of an expression: a bigint when it is whole, a number when real, else a truth value.
export function evaluate(ast: Ast, vars: Vars, scope: Scope): bigint | number | boolean {
  switch (ast.t) {
    case 'num': return ast.real ? ast.v : BigInt(ast.v);
    case 'bool': return ast.v;
    case 'id': {
      const type = scope.get(ast.v) ?? 'int';
      const value = stored(type, vars[ast.v]);
      return type === 'int' ? BigInt(value) : value;
    }
    case 'un': {
      const value = evaluate(ast.e, vars, scope);
      if (ast.op === '!') return !truth(value);
      return typeof value === 'number' ? -value : -BigInt(value);
    }
    // Only the chosen branch is worked out, but it takes the type of both. In `(b ? 1 : 0.5) / 2`
    // the 1 becomes real, so the result is 0.5 and not a whole 0.
    case 'cond': return as(typeOf(ast, scope), evaluate(truth(evaluate(ast.c, vars, scope)) ? ast.a : ast.b, vars, scope));
    case 'call': {
      const type = typeOf(ast, scope);
      const [x, y] = ast.args.map((arg) => as(type, evaluate(arg, vars, scope)) as number | bigint);
      if (ast.f === 'abs') return typeof x === 'number' ? Math.abs(x) : x < 0n ? -x : x;
      return (ast.f === 'min' ? x < y : x > y) ? x : y; // as the C text compares, also for NaN
    }
    case 'bin': return binary(ast, vars, scope);
  }
}

const as = (type: VarType, value: bigint | number | boolean) => (type === 'real' ? Number(value) : type === 'bool' ? truth(value) : BigInt(value));

function binary(ast: Ast & { t: 'bin' }, vars: Vars, scope: Scope): bigint | number | boolean {
  const { op } = ast;
  // Working out both sides also for `&&` and `||` does no harm: expressions change nothing, and a
  // whole division by zero gives 0 instead of throwing.
  const [l, r] = [evaluate(ast.l, vars, scope), evaluate(ast.r, vars, scope)];
  if (op === '&&') return truth(l) && truth(r);
  if (op === '||') return truth(l) || truth(r);
  // A single real side makes the operation real, with truth values as 0 or 1. A remainder can't
  // get here, as `typeOf` has refused it.
  if (typeof l === 'number' || typeof r === 'number') {
    const [a, b] = [Number(l), Number(r)];
    return COMPARISONS.has(op) ? compared(op as Comparison, a, b) : { '+': a + b, '-': a - b, '*': a * b, '/': a / b }[op as '+' | '-' | '*' | '/'];
  }
  let [a, b] = [BigInt(l), BigInt(r)];
  if (COMPARISONS.has(op)) return compared(op as Comparison, a, b);
  // With x and y at 65536, `x * y * 5` first has 2^32 on its left, which wraps to 0, so the result
  // is 0. Comparisons return above and see the full values.
  if (reach(ast, scope).wrap) [a, b] = [BigInt.asIntN(32, a), BigInt.asIntN(32, b)];
  switch (op) {
    case '+': return a + b;
    case '-': return a - b;
    case '*': return a * b;
    // Bigints divide towards zero as C does: -7 / 2 is -3, and the remainder is -1.
    case '/': return b === 0n ? 0n : a / b;
    default: return b === 0n ? 0n : a % b;
  }
}

function compared<T extends number | bigint>(op: Comparison, a: T, b: T): boolean {
  return { '<': a < b, '<=': a <= b, '>': a > b, '>=': a >= b, '==': a === b, '!=': a !== b }[op];
}

// ------------------------------------------------------------------------------------------------

export interface CContext {
  v: (name: string) => string; // the C text that reads a variable; a whole one widened to 64 bits
}

const LONGEST = 20_000;

/// The C text of an expression, its parts in brackets.
export function cExpr(ast: Ast, scope: Scope, cx: CContext): string {
  // `cText` comes back here for each part, so the limit applies at every level and a nest of
  // `max`, which can double its text each time, stops early.
  const text = cText(ast, scope, cx);
  // abs, min and max name their arguments more than once, so nests of them grow fast
  if (text.length > LONGEST) throw new Error(msg('blockdiagram.m.chart.long'));
  return text;
}

function cText(ast: Ast, scope: Scope, cx: CContext): string {
  const text = (inner: Ast) => cExpr(inner, scope, cx);
  switch (ast.t) {
    case 'num': return ast.real ? lit(ast.v) : ast.v < 0 ? `(${ast.v})` : `${ast.v}${ast.v > 2147483647 ? 'LL' : ''}`;
    case 'bool': return String(ast.v);
    case 'id': return cx.v(ast.v);
    // The brackets keep a minus before another minus from joining into `--`.
    case 'un': return `(${ast.op}${text(ast.e)})`;
    case 'cond': return `(${text(ast.c)} ? ${text(ast.a)} : ${text(ast.b)})`;
    case 'call': {
      const [x, y] = ast.args.map(text);
      if (ast.f === 'abs') return typeOf(ast, scope) === 'real' ? `fabs(${x})` : `(${x} < 0 ? (-${x}) : ${x})`;
      return ast.f === 'min' ? `(${x} < ${y} ? ${x} : ${y})` : `(${x} > ${y} ? ${x} : ${y})`;
    }
    case 'bin': {
      const whole = typeOf(ast, scope) === 'int';
      const { wrap, widen } = whole ? reach(ast, scope) : {};
      const narrow = wrap ? '(int64_t)(int32_t)' : '';
      // One widened side is enough, since C brings the other to the same type. When wrapping, both
      // are cut to 32 bits and then widened, as `binary` does with `asIntN`.
      const [l, r] = [`${widen ? '(int64_t)' : narrow}${text(ast.l)}`, `${narrow}${text(ast.r)}`];
      // Whole division by zero is undefined in C, so the text tests the divisor, naming it twice,
      // and yields 0 as `binary` does. Real division needs no test.
      return whole && (ast.op === '/' || ast.op === '%') ? `(${r} != 0 ? (${l} ${ast.op} ${r}) : 0)` : `(${l} ${ast.op} ${r})`;
    }
    default: return '0';
  }
}
