/// The formulas of room tags: "area / 1.5", "round(volume / 30)". Numbers carry their power of length, so that an
/// area is never added to a length by mistake; a plain number beside one counts in metres, or in feet where the file
/// does. Names that are no field of a room are names of its properties.

import { fmtArea, fmtVolMm3, lenMark } from '../../shell/units/display';

export const ROOM_FORMULA_FIELDS = ['name', 'number', 'area', 'perimeter', 'height', 'volume'] as const;
export const FORMULA_LENGTH = 500; // characters

/// What a formula reads of a room. Sizes are in mm, mm² and mm³.
export interface FormulaRoom {
  name: string;
  number: string;
  area: number;
  perimeter: number;
  height: number;
  volume: number;
  property: (name: string) => string | number | undefined;
}

export interface FormulaProblem {
  code: 'empty' | 'long' | 'syntax' | 'unsupported' | 'words' | 'units' | 'power' | 'value' | 'zero';
  at?: number; // the character, from 1
}

class FormulaError extends Error {
  constructor(readonly problem: FormulaProblem) {
    super(problem.code);
  }
}
const fail = (code: FormulaProblem['code'], at?: number): never => {
  throw new FormulaError(at === undefined ? { code } : { code, at });
};

/// `power` is that of the length; `written` marks a number that stands in the formula itself.
type Value = { number: number; power: number; written?: boolean } | { text: string };
type Scope = (name: string) => Value;

interface Token {
  kind: 'number' | 'text' | 'name' | 'sign' | 'end';
  text: string;
  at: number;
}

const TOKEN = /\s*(?:(\d+(?:\.\d*)?|\.\d+)|"([^"]*)"|\[([^\]]+)\]|([\p{L}_][\p{L}\p{N}_.]*)|([-+*/^&(),]))/uy;

function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  TOKEN.lastIndex = 0;
  while (text.slice(TOKEN.lastIndex).trim()) {
    const from = TOKEN.lastIndex;
    const found = TOKEN.exec(text);
    if (!found) return fail('syntax', from + 1 + (text.slice(from).length - text.slice(from).trimStart().length));
    const [whole, number, quoted, bracketed, name, sign] = found;
    const kind = number !== undefined ? 'number' : quoted !== undefined ? 'text' : sign !== undefined ? 'sign' : 'name';
    tokens.push({ kind, text: number ?? quoted ?? bracketed ?? name ?? sign, at: from + whole.length - whole.trimStart().length + 1 });
  }
  return [...tokens, { kind: 'end', text: '', at: text.length + 1 }];
}

const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

const numberOf = (value: Value): Extract<Value, { number: number }> => {
  if ('number' in value) return value;
  const text = value.text.trim();
  return NUMBER.test(text) ? { number: Number(text), power: 0 } : fail('value');
};

const FUNCTIONS: Record<string, (values: number[]) => number> = {
  round: ([value, digits = 0]) => Math.round(value * 10 ** digits) / 10 ** digits,
  floor: ([value]) => Math.floor(value),
  ceil: ([value]) => Math.ceil(value),
  abs: ([value]) => Math.abs(value),
  min: (values) => Math.min(...values),
  max: (values) => Math.max(...values),
};

/// `unit` is the length in mm that a plain number counts in.
function evaluate(text: string, scope: Scope, unit: number): Value {
  if (!text.trim()) fail('empty');
  if (text.length > FORMULA_LENGTH) fail('long');
  const tokens = tokensOf(text);
  let at = 0;
  const sign = (signs: string) => (tokens[at].kind === 'sign' && signs.includes(tokens[at].text) ? tokens[at++].text : null);
  const expect = (wanted: string) => sign(wanted) ?? fail('syntax', tokens[at].at);

  /// Numbers that must stand for the same thing; one that is written takes the other's power.
  const even = (values: Value[]): { numbers: number[]; power: number; written: boolean } => {
    if (values.some((value) => 'text' in value && !NUMBER.test(value.text.trim()))) fail('words');
    const all = values.map(numberOf);
    const power = all.find(({ written }) => !written)?.power ?? all[0].power;
    const numbers = all.map((value) => (value.power === power ? value.number : value.written && !value.power ? value.number * unit ** power : fail('units')));
    return { numbers, power, written: all.every(({ written }) => written) };
  };
  const joined = (): Value => {
    let value = sum();
    while (sign('&')) value = { text: plain(value) + plain(sum()) };
    return value;
  };
  const sum = (): Value => {
    let value = product();
    for (let way = sign('+-'); way; way = sign('+-')) {
      const { numbers: [a, b], power, written } = even([value, product()]);
      value = { number: way === '+' ? a + b : a - b, power, written };
    }
    return value;
  };
  const product = (): Value => {
    let value = signed();
    for (let way = sign('*/'); way; way = sign('*/')) {
      const [a, b] = [numberOf(value), numberOf(signed())];
      if (way === '/' && !b.number) fail('zero');
      value = { number: way === '*' ? a.number * b.number : a.number / b.number, power: way === '*' ? a.power + b.power : a.power - b.power, written: a.written && b.written };
    }
    return value;
  };
  const signed = (): Value => {
    const way = sign('+-');
    if (!way) return raised();
    const value = numberOf(signed());
    return way === '-' ? { ...value, number: -value.number } : value;
  };
  const raised = (): Value => {
    const value = single();
    if (!sign('^')) return value;
    const [base, exponent] = [numberOf(value), numberOf(signed())];
    if (exponent.power || (base.power && !Number.isInteger(exponent.number))) fail('units');
    return { number: base.number ** exponent.number, power: base.power * exponent.number, written: base.written };
  };
  const single = (): Value => {
    const token = tokens[at++];
    if (token.kind === 'number') return { number: Number(token.text), power: 0, written: true };
    if (token.kind === 'text') return { text: token.text };
    if (token.kind === 'sign' && token.text === '(') {
      const value = joined();
      expect(')');
      return value;
    }
    if (token.kind !== 'name') return fail('syntax', token.at);
    if (!sign('(')) return scope(token.text);
    const work = FUNCTIONS[token.text.toLowerCase()] ?? fail('unsupported', token.at);
    const given = [joined()];
    while (sign(',')) given.push(joined());
    expect(')');
    if (token.text.toLowerCase() !== 'round') {
      const { numbers, power, written } = even(given);
      return { number: work(numbers), power, written };
    }
    // rounded in the unit that people read, not in millimetres
    const value = numberOf(given[0]);
    const digits = given[1] ? numberOf(given[1]).number : 0;
    const one = unit ** value.power;
    return { ...value, number: work([value.number / one, digits]) * one };
  };

  const value = joined();
  if (tokens[at].kind !== 'end') fail('syntax', tokens[at].at);
  if ('number' in value && (!Number.isFinite(value.number) || ![0, 1, 2, 3].includes(value.power))) fail('power');
  return value;
}

const plain = (value: Value): string => ('text' in value ? value.text : String(Math.round(value.number * 100) / 100));

/// What keeps a formula from being used, or null.
export function roomFormulaProblem(formula: string): FormulaProblem | null {
  const sizes: Record<string, Value> = { name: { text: '1' }, number: { text: '1' }, perimeter: { number: 1, power: 1 }, height: { number: 1, power: 1 }, area: { number: 1, power: 2 }, volume: { number: 1, power: 3 } };
  try {
    evaluate(formula, (name) => sizes[name.toLowerCase()] ?? { text: '1' }, 1);
    return null;
  } catch (error) {
    if (!(error instanceof FormulaError)) throw error;
    // these two hang on the room's own values
    return error.problem.code === 'zero' || error.problem.code === 'value' ? null : error.problem;
  }
}

/// The formula's text for a room, with sizes in metres or in feet; empty where it can't be worked out.
export function roomFormulaText(formula: string, room: FormulaRoom, metric = true): string {
  const powers: Record<string, number> = { perimeter: 1, height: 1, area: 2, volume: 3 };
  const scope = (name: string): Value => {
    const field = ROOM_FORMULA_FIELDS.find((each) => each === name.toLowerCase());
    if (field && powers[field]) return { number: room[field] as number, power: powers[field] };
    if (field) return { text: String(room[field]) };
    const value = room.property(name);
    return typeof value === 'number' ? { number: value, power: 0 } : { text: value ?? '' };
  };
  try {
    const value = evaluate(formula, scope, metric ? 1000 : 304.8);
    const unit = metric ? 'm' : 'ftin';
    if ('text' in value || !value.power) return plain(value).replace(/\s+/g, ' ').trim();
    if (value.power === 1) return lenMark(value.number, unit);
    return value.power === 2 ? fmtArea(value.number, unit) : fmtVolMm3(value.number, unit);
  } catch (error) {
    if (error instanceof FormulaError) return '';
    throw error;
  }
}
