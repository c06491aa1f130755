/// The calculator behind typed lengths: "2 * 1.2m + 300", "12'6 / 2", "= wall + 20mm". A bare number counts in
/// the display unit as soon as it meets a length; alone it stays a number, which the tool may take otherwise.

import { typedNumber } from '../../base/typed-number';
import { clean, feetInches } from './unit-table';
import { METRES, type LengthUnit } from './units';

/**
 * Turns typed arithmetic into metres in two stages: tokens() splits the text into values, names
 * and signs, and Reader works them out by precedence. Values carry a dimension along with their
 * number, so adding a length to an area or ending in an area is refused. Problems travel as
 * CalcError with a place in the text, and calculate() turns them into a result. hasArithmetic()
 * and namesAt() stop after the first stage and work nothing out.
 */
export const CALC_ERRORS = ['char', 'end', 'paren', 'extra', 'length', 'divide', 'deep', 'long', 'area', 'ratio', 'function', 'number'] as const;
export type CalcCode = (typeof CALC_ERRORS)[number] | 'name' | 'broken';

/// A name: a letter of any script or "_", then letters, marks, digits and "_".
export const WORD = /[\p{L}_][\p{L}\p{M}\p{Nd}_]*/u;

const LONGEST = 500; // characters
const DEEPEST = 40; // brackets within brackets

export class CalcError extends Error {
  override name = 'CalcError';

  constructor(
    readonly code: CalcCode,
    readonly pos: number,
    readonly text = '',
  ) {
    super(code);
  }
}

/// The metres that a name stands for, with its number when it has no unit; null for an unknown one.
export interface NameLookup {
  (name: string): { v: number; num?: number } | null;
  names?: readonly string[];
}

export type Calculated = { ok: true; v: number; num?: number } | { ok: false; code: CalcCode; pos: number; text: string };

interface Token {
  kind: 'value' | 'name' | 'sign' | 'end';
  pos: number;
  text: string;
  value?: Value;
}
interface Value {
  v: number;
  dim: number; // 0 a number, 1 a length, 2 an area
  bare?: boolean; // typed without a unit
}

/**
 * Keys are what UNIT can match. The micro sign exists as two different characters, so both are
 * listed.
 */
const MARKS: Readonly<Record<string, number>> = {
  ...{ mm: 1e-3, cm: 1e-2, m: 1, km: 1e3, um: 1e-6, µm: 1e-6, μm: 1e-6 },
  ...{ '"': METRES.in, in: METRES.in, "'": METRES.ft, ft: METRES.ft, yd: METRES.yd, mi: METRES.mi, mil: METRES.mil },
};
/**
 * Feet with optional inches, or inches with a fraction. The lookahead keeps the inches from taking
 * a number that belongs to something else: in 1'2' the 2 isn't inches of the first foot.
 */
const FEET = /(?:\d[\d.]*|\d+ \d+\/\d+)'(?:\s*-?(?:\d+(?:[ -]+\d+\/\d+)|\d+\/\d+|\d[\d.]*)"?(?![\d'/]))?|\d+(?:[ -]+\d+\/\d+)"|\d+\/\d+"/y;
/**
 * A comma can be a decimal sign here, which is why function arguments are parted by ";".
 */
const NUMBER = /(?:\d+(?:[.,]\d+)?|[.,]\d+)/y;
/**
 * No letter or digit may follow, so the "m" of "2 max" isn't taken for metres.
 */
const UNIT = /\s*(µm|μm|um|mm|cm|km|mil|mi|m|in|ft|yd|"|')(?![\p{L}\p{M}\p{Nd}_])/uy;
const NAME = new RegExp(WORD.source, 'uy');
const FUNCTIONS: Readonly<Record<string, (...values: number[]) => number>> = { abs: Math.abs, min: Math.min, max: Math.max, round: Math.round, floor: Math.floor, ceil: Math.ceil };

function tokens(src: string): Token[] {
  const found: Token[] = [];
  let pos = 0;
  // The forms are sticky and match only at pos. Setting lastIndex each time wipes what an earlier
  // match left in these shared objects.
  const take = (form: RegExp): RegExpExecArray | null => {
    form.lastIndex = pos;
    return form.exec(src);
  };
  while (pos < src.length) {
    if (/\s/.test(src[pos])) {
      pos++;
      continue;
    }
    // Feet are tried before plain numbers, or 12'6 would fall apart into 12 feet and a loose 6. If
    // feetInches() can't read the piece, the plain number gets its turn.
    const feet = take(FEET);
    const inches = feet && feetInches(feet[0]);
    const number = inches === null ? take(NUMBER) : null;
    const name = take(NAME);
    const start = pos;
    if (feet && inches !== null) {
      pos += feet[0].length;
      found.push({ kind: 'value', pos: start, text: feet[0], value: { v: inches * METRES.in, dim: 1 } });
    } else if (number) {
      pos += number[0].length;
      const amount = typedNumber(number[0]);
      const mark = take(UNIT);
      if (mark) pos += mark[0].length;
      const value = mark ? { v: amount * MARKS[mark[1]], dim: 1 } : { v: amount, dim: 0, bare: true };
      found.push({ kind: 'value', pos: start, text: src.slice(start, pos), value });
    } else if (name) {
      pos += name[0].length;
      found.push({ kind: 'name', pos: start, text: name[0] });
    } else if ('+-*/×÷();'.includes(src[pos])) {
      found.push({ kind: 'sign', pos: start, text: src[pos] === '×' ? '*' : src[pos] === '÷' ? '/' : src[pos] });
      pos++;
    } else throw new CalcError('char', pos, src[pos]);
  }
  // The closing token means that the reader finds something at its position without checking
  // bounds, and gives errors about a missing part their place.
  found.push({ kind: 'end', pos: src.length, text: '' });
  return found;
}

/// Works a text out. `unit` is what a bare number is in.
export function calculate(text: string, unit: string, lookup?: NameLookup): Calculated {
  // An unknown unit counts as metres.
  const factor = METRES[unit as LengthUnit] ?? 1;
  try {
    // the places of what is wrong are those of the text as typed
    const src = clean(text).replace(/^=/, ' ');
    if (src.length > LONGEST) throw new CalcError('long', LONGEST);
    const list = tokens(src);
    const { value, at } = new Reader(list, factor, lookup).whole();
    if (!Number.isFinite(value.v)) throw new CalcError('number', at);
    if (value.dim >= 2) throw new CalcError('area', at);
    if (value.dim === 1) return { ok: true, v: value.v };
    // A number that comes from dividing lengths, such as "6m / 2m", isn't a length and isn't taken
    // for one typed without a unit.
    if (!value.bare) throw new CalcError('ratio', at);
    // "5" in cm gives v = 0.05 and num = 5.
    return { ok: true, v: value.v * factor, num: value.v };
  } catch (error) {
    // Other errors, for instance from the lookup, pass through.
    if (!(error instanceof CalcError)) throw error;
    return { ok: false, code: error.code, pos: error.pos, text: error.text };
  }
}

/**
 * sum() calls product(), which calls factorOf(), which goes back to sum() inside brackets. They
 * share one position that only moves forward, so a Reader serves a single text.
 */
class Reader {
  private next = 0;
  private depth = 0;

  constructor(
    private readonly list: readonly Token[],
    private readonly factor: number,
    private readonly lookup: NameLookup | undefined,
  ) {}

  whole(): { value: Value; at: number } {
    const at = this.list[0].pos;
    const value = this.sum();
    const rest = this.list[this.next];
    if (rest.kind !== 'end') throw new CalcError(rest.text === ')' ? 'paren' : 'extra', rest.pos, rest.text);
    return { value, at };
  }

  /**
   * Moves on only when the sign is one of those wanted; otherwise the token stays for the caller.
   */
  private sign(wanted: string): Token | null {
    const token = this.list[this.next];
    if (token.kind !== 'sign' || !wanted.includes(token.text)) return null;
    this.next++;
    return token;
  }

  private sum(): Value {
    let value = this.product();
    for (let sign = this.sign('+-'); sign; sign = this.sign('+-')) {
      const [a, b] = this.alike(value, this.product(), sign);
      // The result stays bare only if both sides are.
      value = { ...a, v: sign.text === '+' ? a.v + b.v : a.v - b.v, bare: a.bare && b.bare };
    }
    return value;
  }

  private product(): Value {
    let value = this.factorOf();
    for (let sign = this.sign('*/'); sign; sign = this.sign('*/')) {
      const other = this.factorOf();
      // Tested before dividing, so that the error points at the sign.
      if (sign.text === '/' && !other.v) throw new CalcError('divide', sign.pos, sign.text);
      const dim = sign.text === '*' ? value.dim + other.dim : value.dim - other.dim;
      // A number divided by a length is refused at once. An area may occur on the way: "2m * 3m /
      // 1m" ends as 6 metres.
      if (dim < 0) throw new CalcError('length', sign.pos, sign.text);
      value = { v: sign.text === '*' ? value.v * other.v : value.v / other.v, dim, bare: value.bare && other.bare };
    }
    return value;
  }

  private factorOf(): Value {
    const token = this.list[this.next++];
    if (token.kind === 'end') throw new CalcError('end', token.pos);
    if (token.value) return token.value;
    if (token.kind === 'name') return this.named(token);
    // Leading signs count as well as brackets, since both recurse. The finally below takes the
    // level back, so brackets side by side don't add up.
    if (++this.depth > DEEPEST) throw new CalcError('deep', token.pos);
    try {
      if (token.text === '-' || token.text === '+') {
        // The sign belongs to the next factor alone: "-2 * 3" is read as (-2) * 3.
        const value = this.factorOf();
        return token.text === '-' ? { ...value, v: -value.v } : value;
      }
      if (token.text !== '(') throw new CalcError('extra', token.pos, token.text);
      const value = this.sum();
      if (!this.sign(')')) throw new CalcError('paren', this.list[this.next].pos);
      return value;
    } finally {
      this.depth--;
    }
  }

  private named({ text, pos }: Token): Value {
    // The bracket decides between a function and a name, so something called "min" can still be
    // looked up.
    const call = this.sign('(');
    if (!call) {
      const known = this.lookup?.(text);
      if (!known) throw new CalcError('name', pos, text);
      return known.num === undefined ? { v: known.v, dim: 1 } : { v: known.num, dim: 0, bare: true };
    }
    // Own keys only, so that words like "constructor" don't find something inherited.
    const work = Object.hasOwn(FUNCTIONS, text) ? FUNCTIONS[text] : null;
    if (!work) throw new CalcError('function', pos, text);
    const values = [this.sum()];
    while (this.sign(';')) values.push(this.sum());
    if (!this.sign(')')) throw new CalcError('paren', this.list[this.next].pos);
    // all in the unit of the first length among them; rounding is to whole display units
    const length = values.find((value) => value.dim);
    const same = values.map((value) => (length ? this.alike(length, value, call)[1] : value));
    // In mm, round(1.2349m) becomes 1234.9, then 1235, and goes back as 1.235 metres.
    const scale = length?.dim === 1 ? this.factor : 1;
    return { ...same[0], v: work(...same.map((value) => value.v / scale)) * scale, bare: same.every((value) => value.bare) };
  }

  /// Two values that can be added: a bare number beside a length is one in the display unit.
  private alike(a: Value, b: Value, at: Token): [Value, Value] {
    if (a.dim === b.dim) return [a, b];
    const measured = (value: Value): Value => (value.bare ? { v: value.v * this.factor, dim: 1 } : value);
    const [x, y] = [measured(a), measured(b)];
    if (x.dim !== y.dim) throw new CalcError('length', at.pos, at.text);
    return [x, y];
  }
}

/// Whether a text holds arithmetic, which a single length never does.
export function hasArithmetic(src: string): boolean {
  // A sign in front is still a single length, so it is taken off before looking for more.
  const text = src.trim().replace(/^[-+−–]\s*/, '');
  if (/[*×÷()]/.test(text)) return true;
  try {
    // A single value makes two tokens, itself and the end.
    return tokens(clean(text)).length > 2;
  } catch {
    return false;
  }
}

/// The names that a text would ask about, with their places in it.
export function namesAt(src: string): { text: string; pos: number }[] {
  try {
    const list = tokens(clean(src).replace(/^=/, ' '));
    // A name before "(" is a function. The end token comes after any name, so there is a next one
    // to look at.
    return list.filter((token, i) => token.kind === 'name' && list[i + 1].text !== '(');
  } catch {
    return [];
  }
}

export const namesIn = (src: string): string[] => namesAt(src).map(({ text }) => text);

export const isFunction = (name: string): boolean => Object.hasOwn(FUNCTIONS, name);
