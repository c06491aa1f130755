/// Formulas that people type: "area / 1.5", "round(width * height, 2)", "if(width > 1, \"wide\", \"narrow\")". Numbers
/// carry their power of length, so that an area is never added to a length by mistake; a plain number beside one
/// counts in the unit that the formula is written in, beside areas and volumes in square and cubic metres or feet, as
/// people read them. Sizes are in mm, mm² and mm³.

export const FORMULA_LENGTH = 500; // characters

/// `power` is that of the length; `written` marks a number that stands in the formula itself. An empty text is no value.
export type FormulaValue = { number: number; power: number; written?: boolean } | { text: string } | { yes: boolean };
/// Gives what a name stands for. Throws `fail('name')` for one that nothing has.
export type FormulaScope = (name: string) => FormulaValue;
export type Formula = (scope: FormulaScope) => FormulaValue;

export interface FormulaProblem {
  code: 'empty' | 'long' | 'syntax' | 'unsupported' | 'words' | 'units' | 'power' | 'value' | 'zero' | 'name' | 'nothing';
  at?: number; // the character, from 1
}

export class FormulaError extends Error {
  constructor(readonly problem: FormulaProblem) {
    super(problem.code);
  }
}
export const fail = (code: FormulaProblem['code'], at?: number): never => {
  throw new FormulaError(at === undefined ? { code } : { code, at });
};

interface Token {
  kind: 'number' | 'text' | 'name' | 'sign' | 'end';
  text: string;
  at: number;
}

/**
 * Sticky, so each match begins exactly where the last one ended and an unknown character is a
 * fault instead of being skipped. Brackets hold names with blanks or signs in them, such as [Net
 * area]. A number has no exponent: 1e3 falls into 1 and the name e3.
 */
const TOKEN = /\s*(?:(\d+(?:\.\d*)?|\.\d+)|"([^"]*)"|\[([^\]]+)\]|([\p{L}_][\p{L}\p{N}_.]*)|(<>|[<>]=|[-+*/^&(),=<>]))/uy;

function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  // The expression is shared and keeps its position after a text has been read, so each reading
  // must set it back.
  TOKEN.lastIndex = 0;
  while (text.slice(TOKEN.lastIndex).trim()) {
    const from = TOKEN.lastIndex;
    const found = TOKEN.exec(text);
    if (!found) return fail('syntax', from + 1 + (text.slice(from).length - text.slice(from).trimStart().length));
    const [whole, number, quoted, bracketed, name, sign] = found;
    const kind = number !== undefined ? 'number' : quoted !== undefined ? 'text' : sign !== undefined ? 'sign' : 'name';
    // Places count from 1 and leave out leading blanks: in "a + 1" the sign is matched from 1 as "
    // +", so it stands at 1 + 2 - 1 + 1 = 3.
    tokens.push({ kind, text: number ?? quoted ?? bracketed ?? name ?? sign, at: from + whole.length - whole.trimStart().length + 1 });
  }
  return [...tokens, { kind: 'end', text: '', at: text.length + 1 }];
}

const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;
type Numeric = Extract<FormulaValue, { number: number }>;

/**
 * Numbers from texts and from yes or no have power 0 and no written mark, so they don't adapt to a
 * length: "5" + width fails with 'units'. A blank text is 'nothing', a word 'value'.
 */
export function numberOf(value: FormulaValue): Numeric {
  if ('number' in value) return value;
  if ('yes' in value) return { number: Number(value.yes), power: 0 };
  const text = value.text.trim();
  if (!text) return fail('nothing');
  return NUMBER.test(text) ? { number: Number(text), power: 0 } : fail('value');
}

export const plainText = (value: FormulaValue): string => ('text' in value ? value.text : 'yes' in value ? (value.yes ? '1' : '0') : String(Math.round(value.number * 100) / 100));

const isTrue = (value: FormulaValue): boolean => ('yes' in value ? value.yes : numberOf(value).number !== 0);

const FUNCTIONS: Record<string, (values: number[]) => number> = {
  floor: ([value]) => Math.floor(value),
  ceil: ([value]) => Math.ceil(value),
  abs: ([value]) => Math.abs(value),
  min: (values) => Math.min(...values),
  max: (values) => Math.max(...values),
};
const COMPARE: Record<string, (order: number) => boolean> = {
  '=': (order) => order === 0,
  '<>': (order) => order !== 0,
  '<': (order) => order < 0,
  '>': (order) => order > 0,
  '<=': (order) => order <= 0,
  '>=': (order) => order >= 0,
};

/// Reads a formula once, for many rows. `unit` is the length in mm that a plain number counts in.
export function compileFormula(text: string, unit: number): Formula {
  if (!text.trim()) fail('empty');
  if (text.length > FORMULA_LENGTH) fail('long');
  const tokens = tokensOf(text);
  // A whole unit such as 10 or 1000 makes areas and volumes count in metres; 25.4 or 304.8 makes
  // them count in feet. With unit 10, sizeOf(1) is 10 and sizeOf(2) is 1000² = 1,000,000.
  const large = Number.isInteger(unit) ? 1000 : 304.8;
  const sizeOf = (power: number) => (power < 2 ? unit : large) ** power;
  let at = 0;
  const sign = (...signs: string[]) => (tokens[at].kind === 'sign' && signs.includes(tokens[at].text) ? tokens[at++].text : null);
  const expect = (wanted: string) => sign(wanted) ?? fail('syntax', tokens[at].at);

  /// Numbers that must stand for the same thing; one that is written takes the other's power.
  const even = (values: FormulaValue[]): { numbers: number[]; power: number; written: boolean } => {
    if (values.some((value) => 'text' in value && value.text.trim() && !NUMBER.test(value.text.trim()))) fail('words');
    const all = values.map(numberOf);
    // The first value that is not written sets the power. With unit 1000 and a width of 3000 mm,
    // width + 2 turns the 2 into 2000 and gives 5000 mm. Written numbers among themselves stay as
    // they are.
    const power = all.find(({ written }) => !written)?.power ?? all[0].power;
    const numbers = all.map((value) => (value.power === power ? value.number : value.written && !value.power ? value.number * sizeOf(power) : fail('units')));
    return { numbers, power, written: all.every(({ written }) => written) };
  };
  // The rules call each other from the loosest binding to the tightest: comparison, &, + and -, *
  // and /, a leading sign, ^. Each moves the shared cursor while compiling and returns a closure
  // that no longer touches it.
  const compared = (): Formula => {
    const left = joined();
    const how = sign(...Object.keys(COMPARE));
    if (!how) return left;
    const right = joined();
    return (scope) => {
      const [a, b] = [left(scope), right(scope)];
      // A blank text counts as a word here, so name = "" can be asked without failing with
      // 'nothing'. Words compare without regard to case, and digits in them by value: "W2" comes
      // before "W10".
      const words = [a, b].some((value) => 'text' in value && !NUMBER.test(value.text.trim()));
      if (words) return { yes: COMPARE[how](plainText(a).localeCompare(plainText(b), undefined, { sensitivity: 'base', numeric: true })) };
      const { numbers } = even([a, b]);
      return { yes: COMPARE[how](numbers[0] - numbers[1]) };
    };
  };
  const joined = (): Formula => {
    let left = sum();
    while (sign('&')) {
      const [a, b] = [left, sum()];
      left = (scope) => ({ text: plainText(a(scope)) + plainText(b(scope)) });
    }
    return left;
  };
  const sum = (): Formula => {
    let left = product();
    for (let way = sign('+', '-'); way; way = sign('+', '-')) {
      // New constants on each pass, because the closure must hold the left side as it was; reading
      // left itself, it would call itself without end. This groups from the left: 5 - 2 - 1 is 2.
      const [a, b, plus] = [left, product(), way === '+'];
      left = (scope) => {
        const { numbers: [x, y], power, written } = even([a(scope), b(scope)]);
        return { number: plus ? x + y : x - y, power, written };
      };
    }
    return left;
  };
  const product = (): Formula => {
    let left = signed();
    for (let way = sign('*', '/'); way; way = sign('*', '/')) {
      const [a, b, times] = [left, signed(), way === '*'];
      left = (scope) => {
        const [x, y] = [numberOf(a(scope)), numberOf(b(scope))];
        if (!times && !y.number) fail('zero');
        return { number: times ? x.number * y.number : x.number / y.number, power: times ? x.power + y.power : x.power - y.power, written: x.written && y.written };
      };
    }
    return left;
  };
  // The sign is applied after a power, so -2 ^ 2 is -4.
  const signed = (): Formula => {
    const way = sign('+', '-');
    if (!way) return raised();
    const inner = signed();
    return (scope) => {
      const value = numberOf(inner(scope));
      return way === '-' ? { ...value, number: -value.number } : value;
    };
  };
  const raised = (): Formula => {
    const inner = single();
    if (!sign('^')) return inner;
    // Reading the exponent through signed allows 2 ^ -1 and groups from the right: 2 ^ 3 ^ 2 is 2
    // ^ 9 = 512.
    const by = signed();
    return (scope) => {
      const [base, exponent] = [numberOf(inner(scope)), numberOf(by(scope))];
      if (exponent.power || (base.power && !Number.isInteger(exponent.number))) fail('units');
      return { number: base.number ** exponent.number, power: base.power * exponent.number, written: base.written };
    };
  };
  const single = (): Formula => {
    const token = tokens[at++];
    if (token.kind === 'number') {
      const value = { number: Number(token.text), power: 0, written: true };
      return () => value;
    }
    if (token.kind === 'text') return () => ({ text: token.text });
    if (token.kind === 'sign' && token.text === '(') {
      const inner = compared();
      expect(')');
      return inner;
    }
    if (token.kind !== 'name') return fail('syntax', token.at);
    if (!sign('(')) return (scope) => scope(token.text);
    return call(token);
  };
  const call = ({ text: written, at: place }: Token): Formula => {
    const name = written.toLowerCase();
    const given = [compared()];
    while (sign(',')) given.push(compared());
    expect(')');
    const [first, second, third] = given;
    const wants = { if: 3, not: 1, number: 1 }[name];
    if (wants && given.length !== wants) fail('syntax', place);
    // Only the chosen branch is run, so if(n = 0, 0, a / n) doesn't fail with 'zero'.
    if (name === 'if') return (scope) => (isTrue(first(scope)) ? second : third)(scope);
    if (name === 'not') return (scope) => ({ yes: !isTrue(first(scope)) });
    if (name === 'and') return (scope) => ({ yes: given.every((each) => isTrue(each(scope))) });
    if (name === 'or') return (scope) => ({ yes: given.some((each) => isTrue(each(scope))) });
    if (name === 'number') {
      // a size as a plain number, to be multiplied with prices and the like
      return (scope) => {
        const value = numberOf(first(scope));
        // With unit 1000, a width of 2500 mm becomes 2.5. The result has no written mark, so it
        // can't be added to a length.
        return { number: value.number / sizeOf(value.power), power: 0 };
      };
    }
    if (name === 'round') {
      // rounded in the unit that people read, not in millimetres
      return (scope) => {
        const value = numberOf(first(scope));
        const digits = 10 ** (second ? numberOf(second(scope)).number : 0);
        const one = sizeOf(value.power);
        // With unit 1000, round(width, 1) takes 2345 mm through 2.345, 23.45, 23 and 2.3 back to
        // 2300 mm.
        return { ...value, number: (Math.round((value.number / one) * digits) / digits) * one };
      };
    }
    const work = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : fail('unsupported', place);
    return (scope) => {
      // With unit 1000 and a width of 1500 mm, max(width, 2) compares 1500 with 2000 and gives
      // 2000 mm.
      const { numbers, power, written: all } = even(given.map((each) => each(scope)));
      return { number: work(numbers), power, written: all };
    };
  };

  const whole = compared();
  // What no rule has taken is a fault: "1 < 2 < 3" fails at character 7, since a comparison has
  // only two sides.
  if (tokens[at].kind !== 'end') fail('syntax', tokens[at].at);
  return (scope) => {
    const value = whole(scope);
    // Checked on the final result only, so steps on the way may go beyond a volume: width ^ 4 /
    // width ends with power 3 and passes.
    if ('number' in value && (!Number.isFinite(value.number) || ![0, 1, 2, 3].includes(value.power))) fail('power');
    return value;
  };
}
