/// Arithmetic in parameter values, such as 2*pi*f or R0*(1+alpha*dT).

import { msg } from '../messages';

/**
 * Group 1 holds a number, name or operator, group 2 a character that fits none of them. The sticky
 * flag makes matches follow each other without gaps; blanks at the end match nothing, which ends
 * the loop.
 */
const TOKEN = /\s*(?:((?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?|[A-Za-z_]\w*|[()+\-*/^])|(\S))/uy;

/// The value of an expression; throws in words what it can't read. A name of `vars` goes before the built-in "pi".
export function evalExpr(text: string, vars: Readonly<Record<string, number>> = {}): number {
  const tokens: string[] = [];
  // Calls share this expression object, and a throw in the loop leaves lastIndex in mid-text.
  TOKEN.lastIndex = 0;
  for (let found = TOKEN.exec(text); found; found = TOKEN.exec(text)) {
    if (found[2]) throw new Error(`unexpected ${found[2]}`);
    tokens.push(found[1]);
  }
  let at = 0;

  const sum = (): number => {
    let value = term();
    // Works from the left: 8-3-2 gives 3.
    while (tokens[at] === '+' || tokens[at] === '-') value += tokens[at++] === '+' ? term() : -term();
    return value;
  };
  const term = (): number => {
    let value = power();
    while (tokens[at] === '*' || tokens[at] === '/') value = tokens[at++] === '*' ? value * power() : value / power();
    return value;
  };
  const power = (): number => {
    const base = primary();
    if (tokens[at] !== '^') return base;
    at++;
    // Recursion groups from the right, so 2^3^2 is 2^9 = 512; a signed exponent works too.
    return base ** power();
  };
  const primary = (): number => {
    const token = tokens[at++];
    if (token === undefined) throw new Error(msg('blockdiagram.m.modelica.unexpected_end_of_expression'));
    if (token === '(') {
      const value = sum();
      if (tokens[at++] !== ')') throw new Error('missing )');
      return value;
    }
    // The power binds tighter than the sign: -2^2 is -4.
    if (token === '-') return -power();
    if (token === '+') return power();
    if (/^[\d.]/.test(token)) return Number(token);
    // hasOwn keeps a name such as "constructor" from finding an inherited member.
    if (Object.hasOwn(vars, token)) return vars[token];
    if (token === 'pi') return Math.PI;
    throw new Error(/^\w/.test(token) ? msg('blockdiagram.m.modelica.unknown_name', { t: token }) : `unexpected ${token}`);
  };

  const value = sum();
  // Catches leftovers, such as the 3 in "2 3".
  if (at < tokens.length) throw new Error(`unexpected ${tokens[at]}`);
  return value;
}
