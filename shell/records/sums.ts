/// Works out the lines of a calculation sheet: numbers, the names of earlier lines, + - * / ^, brackets and a few
/// functions. Nothing else is run, whatever a file says.

export interface SumLine {
  name: string;
  sum: string; // "3.2 * width"
  note?: string;
}

/**
 * Angles are taken in degrees, so sin(30) gives 0.5.
 */
const FUNCTIONS: Record<string, (...values: number[]) => number> = {
  sqrt: Math.sqrt, abs: Math.abs, round: Math.round, min: Math.min, max: Math.max,
  sin: (degrees) => Math.sin((degrees * Math.PI) / 180), cos: (degrees) => Math.cos((degrees * Math.PI) / 180), tan: (degrees) => Math.tan((degrees * Math.PI) / 180),
};
/**
 * The y flag makes a match begin exactly at lastIndex, so a character that fits no group fails the
 * whole sum instead of being skipped.
 */
const TOKEN = /\s*(?:(\d+(?:\.\d*)?(?:e[+-]?\d+)?|\.\d+)|([\p{L}_][\p{L}\d_]*)|([-+*/^(),]))/iuy;
const DEEPEST = 100; // brackets within brackets

/// The values in the order of the lines; null for one that can't be worked out.
export function workOut(lines: readonly SumLine[]): (number | null)[] {
  // A line named pi replaces this entry for the lines below it.
  const known = new Map<string, number>([['pi', Math.PI]]);
  return lines.map(({ name, sum }) => {
    const value = valueOf(sum, known);
    const key = name.trim().toLowerCase();
    // A failed line also drops an earlier value of its name, so later lines fail rather than use a
    // stale number.
    if (value === null) known.delete(key);
    else if (key) known.set(key, value);
    return value;
  });
}

function valueOf(text: string, known: ReadonlyMap<string, number>): number | null {
  const tokens: string[] = [];
  // The pattern is shared, and a sum read to its end leaves lastIndex there.
  TOKEN.lastIndex = 0;
  for (let at = 0; at < text.trimEnd().length; at = TOKEN.lastIndex) {
    const found = TOKEN.exec(text);
    if (!found) return null;
    tokens.push(found[0].trim().toLowerCase());
  }
  let at = 0;
  const next = (...wanted: string[]) => (wanted.includes(tokens[at]) ? tokens[at++] : null);
  const fail = (): never => {
    throw new SyntaxError(text);
  };
  // Each level calls the tighter one: plus, times, signed, power, single. Depth grows with
  // brackets, arguments, signs and exponents, so a long row of them ends in fail before the stack
  // runs out.
  const plus = (depth: number): number => {
    if (depth > DEEPEST) fail();
    let value = times(depth);
    for (let sign = next('+', '-'); sign; sign = next('+', '-')) value += sign === '+' ? times(depth) : -times(depth);
    return value;
  };
  const times = (depth: number): number => {
    let value = signed(depth);
    for (let sign = next('*', '/'); sign; sign = next('*', '/')) value = sign === '*' ? value * signed(depth) : value / signed(depth);
    return value;
  };
  // -2^2 is -4, as it is written on paper
  const signed = (depth: number): number => {
    if (depth > DEEPEST) fail();
    return next('-') ? -signed(depth + 1) : power(depth);
  };
  const power = (depth: number): number => {
    const base = single(depth);
    // The exponent goes back through signed, so 2^3^2 is 2^9 = 512 and 2^-1 is allowed.
    return next('^') ? base ** signed(depth + 1) : base;
  };
  const single = (depth: number): number => {
    const token = tokens[at++] ?? fail();
    if (token === '(') {
      const value = plus(depth + 1);
      return next(')') ? value : fail();
    }
    if (/^[\d.]/.test(token)) return Number(token);
    // Only the table's own names count, so "constructor" isn't found. Without a bracket after it,
    // the name is looked up among the lines.
    if (Object.hasOwn(FUNCTIONS, token) && next('(')) {
      const values = [plus(depth + 1)];
      while (next(',')) values.push(plus(depth + 1));
      return next(')') ? FUNCTIONS[token](...values) : fail();
    }
    return known.get(token) ?? fail();
  };
  try {
    const value = plus(0);
    // Tokens left over, as in "2 3", and results such as 1 / 0 give null.
    return at === tokens.length && Number.isFinite(value) ? value : null;
  } catch {
    return null;
  }
}
