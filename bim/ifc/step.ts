/// Reading and writing STEP text (ISO 10303-21) on the raw bytes of a file. Scanning finds where every
/// record's parameters lie and what type it is; parameters are parsed one record at a time, when asked for.
/// No text copy of the file is ever made.

import type { Derived, StepValue } from './types';

/// What `*` reads as, always this very record.
export const DERIVED: Derived = Object.freeze({ derived: true });

export class StepError extends Error {
  override name = 'StepError';
}

export interface StepHeader {
  raw: Record<string, StepValue[]>; // every entry by keyword, in the order read
  description?: StepValue[];
  name?: StepValue[];
  schema?: string[]; // trimmed, upper case
  /// Each entry as it stood in the file, so that saving can leave it as it was.
  text?: Record<string, string>;
}

export interface ScanProblem {
  at: number; // byte offset of the statement
  text: string;
}

/// Where the records of a file lie. Record i is `ids[i]`; its parameters are the bytes from the `(` at
/// `starts[i]` up to the `;` at `ends[i]`.
export interface ScanIndex {
  count: number;
  ids: Uint32Array;
  starts: Uint32Array;
  ends: Uint32Array;
  types: Uint16Array; // index into `names`; 0 for a complex record
  names: string[]; // distinct keywords, upper case; the first is empty
  header: StepHeader;
  schema: string;
  errors: ScanProblem[];
  maxId: number;
  lower: boolean; // some keyword is not in upper case
}

const TAB = 9;
const SPACE = 32;
const QUOTE2 = 34; // "
const HASH = 35;
const QUOTE = 39; // '
const OPEN = 40;
const CLOSE = 41;
const STAR = 42;
const COMMA = 44;
const DOT = 46;
const SLASH = 47;
const SEMI = 59;
const EQUALS = 61;
const DOLLAR = 36;

/// Bytes that can stand in a keyword: letters, digits, underscore, hyphen.
const WORD = new Uint8Array(256);
/// Bytes at which the search for a statement's end must look closer.
const STOP = new Uint8Array(256);
const UPPER = new Uint8Array(256);
for (let c = 0; c < 256; c++) {
  UPPER[c] = c >= 97 && c <= 122 ? c - 32 : c;
  WORD[c] = (UPPER[c] >= 65 && UPPER[c] <= 90) || (c >= 48 && c <= 57) || c === 95 || c === 45 ? 1 : 0;
}
for (const c of [SEMI, QUOTE, QUOTE2, SLASH]) STOP[c] = 1;

const MOST_ERRORS = 1000;

function skip(bytes: Uint8Array, at: number, end: number): number {
  while (at < end) {
    const c = bytes[at];
    if (c === SPACE || (c >= TAB && c <= 13)) at++;
    else if (c === SLASH && bytes[at + 1] === STAR) at = commentEnd(bytes, at, end);
    else break;
  }
  return at;
}

function commentEnd(bytes: Uint8Array, at: number, end: number): number {
  for (at += 2; at < end; at++) if (bytes[at] === STAR && bytes[at + 1] === SLASH) return at + 2;
  return end;
}

/// The offset of the `;` that ends the statement continuing at `at`, or -1. One inside a string, a binary
/// or a comment ends nothing.
export function statementEnd(bytes: Uint8Array, at: number, end: number): number {
  const last = end - 4;
  for (;;) {
    // four bytes a step: most of a file is passed over here
    while (at < last && (STOP[bytes[at]] | STOP[bytes[at + 1]] | STOP[bytes[at + 2]] | STOP[bytes[at + 3]]) === 0) at += 4;
    while (at < end && STOP[bytes[at]] === 0) at++;
    if (at >= end) return -1;
    const c = bytes[at];
    if (c === SEMI) return at;
    if (c === SLASH) {
      at = bytes[at + 1] === STAR ? commentEnd(bytes, at, end) : at + 1;
      continue;
    }
    // a doubled quote reads as the end of one string and the start of the next
    const first = bytes[++at];
    // what follows a closing quote seldom begins a text
    if (first === COMMA || first === CLOSE || first <= SPACE) {
      for (; at < end && bytes[at] !== c; at++) if (bytes[at] === 10 && startsRecord(bytes, at)) return lastSemi(bytes, at);
    } else while (at < end && bytes[at] !== c) at++;
    at++;
  }
}

/// Programs write quotes into texts without doubling them. A text that seems to run into the next record, after a
/// ";" and a line end, is such a one: it costs its own line and not all that follow.
function startsRecord(bytes: Uint8Array, lineEnd: number): boolean {
  let at = lineEnd + 2;
  if (bytes[at - 1] !== HASH) return false;
  while (isDigit(bytes[at])) at++;
  if (at === lineEnd + 2) return false;
  while (bytes[at] === SPACE) at++;
  return bytes[at] === EQUALS && bytes[lastSemi(bytes, lineEnd)] === SEMI;
}

const lastSemi = (bytes: Uint8Array, lineEnd: number): number => (bytes[lineEnd - 1] === 13 ? lineEnd - 2 : lineEnd - 1);

/// The offset of an upper-case token where it begins a statement, or -1.
export function findToken(bytes: Uint8Array, token: string, at: number, end: number): number {
  for (;;) {
    at = skip(bytes, at, end);
    if (at >= end) return -1;
    if (isToken(bytes, token, at)) return at;
    const semi = statementEnd(bytes, at, end);
    if (semi < 0) return -1;
    at = semi + 1;
  }
}

function isToken(bytes: Uint8Array, token: string, at: number): boolean {
  for (let i = 0; i < token.length; i++) if (UPPER[bytes[at + i]] !== token.charCodeAt(i)) return false;
  return WORD[bytes[at + token.length]] !== 1;
}

export function readHeader(bytes: Uint8Array, at: number, end: number, header: StepHeader): void {
  for (;;) {
    at = skip(bytes, at, end);
    const word = keywordEnd(bytes, at);
    const semi = statementEnd(bytes, at, end);
    if (at >= end || semi < 0) return;
    const keyword = ascii(bytes, at, word).toUpperCase();
    if (keyword === 'ENDSEC') return;
    const open = skip(bytes, word, end);
    if (keyword && bytes[open] === OPEN) {
      try {
        const params = parseParams(bytes, open, semi);
        header.raw[keyword] = params;
        (header.text ??= {})[keyword] = ascii(bytes, at, semi + 1);
        if (keyword === 'FILE_DESCRIPTION') header.description = params;
        if (keyword === 'FILE_NAME') header.name = params;
        if (keyword === 'FILE_SCHEMA' && Array.isArray(params[0])) {
          header.schema = params[0].filter((one) => typeof one === 'string').map((one) => one.trim().toUpperCase());
        }
      } catch {
        // an entry that does not read is left out; the others still count
      }
    }
    at = semi + 1;
  }
}

/// Gives every keyword a small number without making a text of it each time.
class Keywords {
  readonly names = [''];
  lower = false;
  private readonly slots = new Uint16Array(1 << 14);
  readonly spelt: Uint8Array[] = [new Uint8Array(0)];
  readonly packed: Int32Array[] = [new Int32Array(0)]; // the same, four letters in a number

  of(bytes: Uint8Array, from: number, to: number): number {
    // a few bytes tell most keywords apart; the comparison settles the rest
    const middle = (from + to) >> 1;
    const hash =
      Math.imul(to - from, 0x9e3779b1) ^ Math.imul(UPPER[bytes[from + 3]] | (UPPER[bytes[middle]] << 8) | (UPPER[bytes[to - 2]] << 16) | (UPPER[bytes[to - 1]] << 24), 0x85ebca6b);
    const mask = this.slots.length - 1;
    for (let slot = (hash >>> 17) & mask; ; slot = (slot + 1) & mask) {
      const found = this.slots[slot];
      if (found === 0) return this.add(bytes, from, to, slot);
      if (this.same(found, bytes, from, to)) return found;
    }
  }
  private same(found: number, bytes: Uint8Array, from: number, to: number): boolean {
    const spelt = this.spelt[found];
    if (spelt.length !== to - from) return false;
    for (let i = 0; i < spelt.length; i++) {
      if (spelt[i] === bytes[from + i]) continue;
      if (spelt[i] !== UPPER[bytes[from + i]]) return false;
      this.lower = true;
    }
    return true;
  }
  private add(bytes: Uint8Array, from: number, to: number, slot: number): number {
    // a file of nonsense keywords must not fill the table
    if (this.names.length > this.slots.length / 2) return -1;
    this.names.push(ascii(bytes, from, to).toUpperCase());
    const spelt = bytes.slice(from, to).map((c) => UPPER[c]);
    this.spelt.push(spelt);
    this.packed.push(new Int32Array(spelt.buffer.slice(0, spelt.length & ~3)));
    this.lower ||= spelt.some((c, i) => c !== bytes[from + i]);
    return (this.slots[slot] = this.names.length - 1);
  }
}

export function scanStep(bytes: Uint8Array): ScanIndex {
  const end = bytes.length;
  const header: StepHeader = { raw: {} };
  const errors: ScanProblem[] = [];
  const problem = (at: number, text: string) => {
    if (errors.length < MOST_ERRORS) errors.push({ at, text });
  };
  let at = findToken(bytes, 'HEADER', 0, end);
  if (at >= 0) {
    at = statementEnd(bytes, at, end) + 1;
    readHeader(bytes, at, end, header);
  } else at = 0;

  let size = Math.ceil(end / 48) + 16;
  let ids = new Uint32Array(size);
  let starts = new Uint32Array(size);
  let ends = new Uint32Array(size);
  let types = new Uint16Array(size);
  const grow = () => {
    size = Math.ceil(size * 1.5);
    const wider = <T extends Uint32Array | Uint16Array>(from: T, to: T): T => (to.set(from), to);
    ids = wider(ids, new Uint32Array(size));
    starts = wider(starts, new Uint32Array(size));
    ends = wider(ends, new Uint32Array(size));
    types = wider(types, new Uint16Array(size));
  };
  let count = 0;
  const keywords = new Keywords();
  // programs write records in patterns, so a keyword is mostly the one that followed the last one before
  const next = new Uint16Array(1 << 14);
  const { spelt, packed } = keywords;
  const view = new DataView(bytes.buffer, bytes.byteOffset, end);
  let last = 0;
  let maxId = 0;
  // other programs may write several DATA sections; their records share one numbering
  for (at = findToken(bytes, 'DATA', at, end); at >= 0; at = findToken(bytes, 'DATA', at, end)) {
    const first = statementEnd(bytes, at, end);
    if (first < 0) break;
    at = first + 1;
    for (;;) {
      if (bytes[at] === 10) at++;
      if (bytes[at] !== HASH) at = skip(bytes, at, end);
      if (at >= end) break;
      const begin = at;
      if (bytes[at] !== HASH) {
        const semi = statementEnd(bytes, at, end);
        const closing = isToken(bytes, 'ENDSEC', at);
        if (!closing) problem(begin, 'Not a record');
        at = semi < 0 ? end : semi + 1;
        if (closing) break;
        continue;
      }
      let id = 0;
      if (!isDigit(bytes[++at])) at = skip(bytes, at, end);
      for (; bytes[at] >= 48 && bytes[at] <= 57; at++) id = id * 10 + bytes[at] - 48;
      if (bytes[at] !== EQUALS) at = skip(bytes, at, end);
      let type = -1;
      if (bytes[at] === EQUALS && id > 0 && id <= 0xffffffff) {
        at++;
        const likely = next[last];
        const guess = spelt[likely];
        let same = 0;
        const quads = packed[likely];
        if (at + guess.length < end) {
          while (same >> 2 < quads.length && view.getInt32(at + same, true) === quads[same >> 2]) same += 4;
          while (same < guess.length && guess[same] === bytes[at + same]) same++;
        }
        if (same > 0 && same === guess.length && bytes[at + same] === OPEN) {
          type = likely;
          last = likely;
          at += same;
        } else {
          if (WORD[bytes[at]] === 0) at = skip(bytes, at, end);
          const word = at;
          while (WORD[bytes[at]] === 1) at++;
          type = at > word ? keywords.of(bytes, word, at) : 0;
          if (type > 0) last = next[last] = type;
          if (bytes[at] !== OPEN) at = skip(bytes, at, end);
          if (bytes[at] !== OPEN) type = -1;
        }
      }
      const semi = statementEnd(bytes, at, end);
      if (type < 0 || semi < 0) {
        problem(begin, semi < 0 ? 'A record without an end' : 'Not a record');
        at = semi < 0 ? end : semi + 1;
        continue;
      }
      if (count === size) grow();
      ids[count] = id;
      starts[count] = at;
      ends[count] = semi;
      types[count] = type;
      count++;
      if (id > maxId) maxId = id;
      at = semi + 1;
    }
  }
  // a little room left over costs less than copying everything
  const cut = <T extends Uint32Array | Uint16Array>(array: T): T => (count > size * 0.8 ? array.subarray(0, count) : array.slice(0, count)) as T;
  return {
    count,
    ids: cut(ids),
    starts: cut(starts),
    ends: cut(ends),
    types: cut(types),
    names: keywords.names,
    header,
    schema: header.schema?.[0] ?? '',
    errors,
    maxId,
    lower: keywords.lower,
  };
}

/// The parameters of one record, between the `(` at `open` and the `;` at `end`.
export function parseParams(bytes: Uint8Array, open: number, end: number): StepValue[] {
  const reader = new Reader(bytes, open, end);
  const list = reader.list(0);
  reader.finish();
  return list;
}

/// Where the parameter at a place begins, found without reading any of them; `end` where there are fewer.
function parameterAt(bytes: Uint8Array, open: number, end: number, place: number): number {
  let at = open + 1;
  let left = place;
  for (let depth = 0; left > 0 && at < end; at++) {
    const c = bytes[at];
    if (c === COMMA && depth === 0) left--;
    else if (c === OPEN) depth++;
    else if (c === CLOSE) depth--;
    else if (c === QUOTE || c === QUOTE2) for (at++; at < end && bytes[at] !== c; at++);
    else if (c === SLASH && bytes[at + 1] === STAR) at = commentEnd(bytes, at, end) - 1;
  }
  return skip(bytes, at, end);
}

/// Whether a record has a parameter at a place that isn't `$`.
export function hasParameter(bytes: Uint8Array, open: number, end: number, place: number): boolean {
  const at = parameterAt(bytes, open, end, place);
  return at < end && bytes[at] !== DOLLAR && bytes[at] !== CLOSE;
}

/// The lines that the parameter at a place refers to: itself, or as members of its list. What lies deeper in
/// lists or in typed values doesn't count.
export function refsAt(bytes: Uint8Array, open: number, end: number, place: number): number[] {
  const refs: number[] = [];
  let at = parameterAt(bytes, open, end, place);
  const list = bytes[at] === OPEN;
  for (let depth = 0; at < end; at++) {
    const c = bytes[at];
    if (c === OPEN) depth++;
    else if (c === CLOSE && --depth <= 0) break;
    else if (c === COMMA && depth === 0) break;
    else if (c === HASH && depth === (list ? 1 : 0)) {
      let ref = 0;
      for (at++; isDigit(bytes[at]); at++) ref = ref * 10 + bytes[at] - 48;
      at--;
      refs.push(ref);
    } else if (c === QUOTE || c === QUOTE2) for (at++; at < end && bytes[at] !== c; at++);
    else if (c === SLASH && bytes[at + 1] === STAR) at = commentEnd(bytes, at, end) - 1;
  }
  return refs;
}

export interface ComplexPart {
  type: string;
  params: StepValue[];
}

export function parseComplex(bytes: Uint8Array, open: number, end: number): ComplexPart[] {
  const reader = new Reader(bytes, open, end);
  return reader.parts();
}

const DEEPEST = 200;

class Reader {
  constructor(
    private readonly bytes: Uint8Array,
    private at: number,
    private readonly end: number,
  ) {}

  list(depth: number): StepValue[] {
    if (depth > DEEPEST) throw this.error('Lists are nested too deeply');
    this.expect(OPEN);
    const values: StepValue[] = [];
    this.skip();
    if (this.bytes[this.at] === CLOSE) {
      this.at++;
      return values;
    }
    for (;;) {
      values.push(this.value(depth));
      this.skip();
      const c = this.bytes[this.at++];
      if (c === CLOSE) return values;
      if (c !== COMMA) throw this.error('Expected , or )');
    }
  }

  parts(): ComplexPart[] {
    this.expect(OPEN);
    const parts: ComplexPart[] = [];
    for (this.skip(); this.bytes[this.at] !== CLOSE; this.skip()) {
      const type = this.word();
      if (!type) throw this.error('Expected a keyword');
      this.skip();
      parts.push({ type, params: this.list(0) });
    }
    return parts;
  }

  finish(): void {
    this.skip();
    if (this.at !== this.end) throw this.error('Text after the parameters');
  }

  private value(depth: number): StepValue {
    this.skip();
    const { bytes } = this;
    const c = bytes[this.at];
    if (c === HASH) {
      const from = ++this.at;
      let ref = 0;
      for (; bytes[this.at] >= 48 && bytes[this.at] <= 57; this.at++) ref = ref * 10 + bytes[this.at] - 48;
      if (this.at === from) throw this.error('Expected a number after #');
      return { ref };
    }
    if (c === QUOTE) {
      const from = ++this.at;
      for (; ; this.at++) {
        if (this.at >= this.end) throw this.error('A text without an end');
        if (bytes[this.at] !== QUOTE) continue;
        if (bytes[this.at + 1] !== QUOTE) break;
        this.at++;
      }
      return decodeString(bytes, from, this.at++);
    }
    if (c === DOLLAR) return this.at++, null;
    if (c === STAR) return this.at++, DERIVED;
    if (c === OPEN) return this.list(depth + 1);
    if (c === DOT && !isDigit(bytes[this.at + 1])) {
      this.at++;
      const name = this.word();
      if (!name || bytes[this.at] !== DOT) throw this.error('An enumeration without an end');
      this.at++;
      return { enum: name };
    }
    if (c === QUOTE2) {
      const from = ++this.at;
      while (this.at < this.end && bytes[this.at] !== QUOTE2) this.at++;
      if (this.at >= this.end) throw this.error('A binary without an end');
      return { bin: ascii(bytes, from, this.at++) };
    }
    if (isDigit(c) || c === 45 || c === 43 || c === DOT) return this.number();
    const typed = this.word();
    if (!typed) throw this.error('Not a value');
    this.skip();
    const inner = this.list(depth + 1);
    if (inner.length !== 1) throw this.error('A typed value holds one value');
    return { typed, value: inner[0] };
  }

  /// Up to 15 digits and small exponents are exact in floating point; anything else goes the long way.
  private number(): number {
    const { bytes } = this;
    const from = this.at;
    let c = bytes[this.at];
    const negative = c === 45;
    if (negative || c === 43) c = bytes[++this.at];
    let digits = 0;
    let mantissa = 0;
    let scale = 0;
    for (; isDigit(c); c = bytes[++this.at]) {
      mantissa = mantissa * 10 + c - 48;
      digits++;
    }
    if (c === DOT) {
      for (c = bytes[++this.at]; isDigit(c); c = bytes[++this.at]) {
        mantissa = mantissa * 10 + c - 48;
        digits++;
        scale++;
      }
    }
    if (digits === 0) throw this.error('Not a number');
    if (c === 69 || c === 101) {
      this.at++;
      if (bytes[this.at] === 45 || bytes[this.at] === 43) this.at++;
      if (!isDigit(bytes[this.at])) throw this.error('Not a number');
      while (isDigit(bytes[this.at])) this.at++;
    } else if (digits <= 15) {
      const value = scale === 0 ? mantissa : mantissa / POWERS[scale];
      return negative ? -value : value;
    }
    return Number(ascii(bytes, from, this.at));
  }

  private word(): string {
    const from = this.at;
    this.at = keywordEnd(this.bytes, from);
    return ascii(this.bytes, from, this.at).toUpperCase();
  }
  private skip(): void {
    const c = this.bytes[this.at];
    if (c <= SPACE || c === SLASH) this.at = skip(this.bytes, this.at, this.end);
  }
  private expect(c: number): void {
    if (this.bytes[this.at] !== c) throw this.error(`Expected ${String.fromCharCode(c)}`);
    this.at++;
  }
  private error(text: string): StepError {
    return new StepError(`${text} (byte ${this.at})`);
  }
}

const POWERS = Array.from({ length: 16 }, (_, power) => 10 ** power);
const isDigit = (c: number): boolean => c >= 48 && c <= 57;

function keywordEnd(bytes: Uint8Array, at: number): number {
  while (WORD[bytes[at]] === 1) at++;
  return at;
}

/// Eight characters a step: texts are short and many, so a general decoder costs more than it saves.
function ascii(b: Uint8Array, from: number, to: number): string {
  let text = '';
  let i = from;
  for (; i + 8 <= to; i += 8) text += String.fromCharCode(b[i], b[i + 1], b[i + 2], b[i + 3], b[i + 4], b[i + 5], b[i + 6], b[i + 7]);
  for (; i < to; i++) text += String.fromCharCode(b[i]);
  return text;
}

const utf8 = new TextDecoder('utf-8', { fatal: true });

/// The text between two quotes. Programs write UTF-8 or Latin-1 where the standard wants escapes; both read.
export function decodeString(bytes: Uint8Array, from: number, to: number): string {
  let seen = 0;
  let quote = false;
  let escape = false;
  for (let i = from; i < to; i++) {
    const c = bytes[i];
    seen |= c;
    if (c === QUOTE) quote = true;
    else if (c === 92) escape = true;
  }
  let text: string;
  if (seen < 128) text = ascii(bytes, from, to);
  else {
    try {
      text = utf8.decode(bytes.slice(from, to)); // a copy, since shared memory is not decoded
    } catch {
      text = ascii(bytes, from, to);
    }
  }
  if (quote) text = text.replaceAll("''", "'");
  return escape ? unescape(text) : text;
}

const ESCAPES = /\\\\|\\X2\\((?:[0-9A-Fa-f]{4})*)\\X0\\|\\X4\\((?:[0-9A-Fa-f]{8})*)\\X0\\|\\X\\([0-9A-Fa-f]{2})|\\S\\([\s\S])|\\P([A-I])\\/g;

function unescape(text: string): string {
  let part = 1; // of ISO 8859
  return text.replace(ESCAPES, (all, wide?: string, wider?: string, latin?: string, shifted?: string, page?: string) => {
    if (wide !== undefined) return wide.replace(/.{4}/g, (unit) => String.fromCharCode(parseInt(unit, 16)));
    if (wider !== undefined) {
      return wider.replace(/.{8}/g, (point) => {
        const code = parseInt(point, 16);
        return code <= 0x10ffff ? String.fromCodePoint(code) : '\ufffd';
      });
    }
    if (latin !== undefined) return String.fromCharCode(parseInt(latin, 16));
    if (shifted !== undefined) return fromLatin(part, shifted.charCodeAt(0) + 128);
    if (page !== undefined) {
      part = page.charCodeAt(0) - 64;
      return '';
    }
    return all[0];
  });
}

const pages = new Map<number, TextDecoder | null>();

function fromLatin(part: number, code: number): string {
  if (part === 1 || code > 255) return String.fromCharCode(code);
  if (!pages.has(part)) {
    try {
      pages.set(part, new TextDecoder(`iso-8859-${part}`));
    } catch {
      pages.set(part, null);
    }
  }
  return pages.get(part)?.decode(Uint8Array.of(code)) ?? String.fromCharCode(code);
}

const hex = (value: number, digits: number): string => value.toString(16).toUpperCase().padStart(digits, '0');

export function formatString(text: string): string {
  if (/^[ !-&(-[\]-~]*$/.test(text)) return `'${text}'`;
  let out = "'";
  let wide = '';
  const close = () => {
    if (wide) out += `\\X2\\${wide}\\X0\\`;
    wide = '';
  };
  for (const one of text) {
    const code = one.codePointAt(0)!;
    if (code >= 0x20 && code <= 0x7e) {
      close();
      out += one === "'" ? "''" : one === '\\' ? '\\\\' : one;
    } else if (code > 0xffff) {
      close();
      out += `\\X4\\${hex(code, 8)}\\X0\\`;
    } else wide += hex(code, 4);
  }
  close();
  return `${out}'`;
}

/// As `formatString`, but every other character stands in a block of its own, as its UTF-16 units.
export function stepString(text: string | null | undefined): string {
  let out = "'";
  for (const one of text ?? '') {
    const code = one.codePointAt(0)!;
    if (code >= 0x20 && code <= 0x7e) out += one === "'" ? "''" : one === '\\' ? '\\\\' : one;
    else out += `\\X2\\${[...Array(one.length).keys()].map((i) => hex(one.charCodeAt(i), 4)).join('')}\\X0\\`;
  }
  return `${out}'`;
}

export function formatReal(value: number): string {
  if (!Number.isFinite(value)) throw new StepError('A real value must be finite');
  const text = String(value === 0 ? 0 : value);
  const e = text.indexOf('e');
  if (e < 0) return text.includes('.') ? text : `${text}.`;
  const mantissa = text.slice(0, e);
  return `${mantissa.includes('.') ? mantissa : `${mantissa}.`}E${text.slice(e + 1).replace('+', '')}`;
}

/// Whether a position (an attribute's name, list members as "name/0") holds a real.
export type RealAt = (position: string) => boolean;
/// Whether the values of a defined type are reals.
export type RealType = (type: string) => boolean;

const never: RealAt = () => false;
const always: RealType = () => true;

export function formatValue(value: StepValue, realAt: RealAt = never, realType: RealType = always, position = ''): string {
  if (value === null || value === undefined) return '$';
  if (value === DERIVED) return '*';
  if (typeof value === 'number') return realAt(position) || !Number.isInteger(value) ? formatReal(value) : wholeNumber(value);
  if (typeof value === 'string') return formatString(value);
  if (typeof value === 'boolean') return value ? '.T.' : '.F.';
  if (Array.isArray(value)) return `(${value.map((one, i) => formatValue(one, realAt, realType, `${position}/${i}`)).join(',')})`;
  if ('ref' in value) return `#${value.ref}`;
  if ('enum' in value) return `.${value.enum}.`;
  if ('bin' in value) return `"${value.bin}"`;
  if ('typed' in value) {
    const real = realType(value.typed);
    return `${value.typed}(${formatValue(value.value, () => real, realType)})`;
  }
  throw new StepError(`Cannot write value ${JSON.stringify(value)}`);
}

function wholeNumber(value: number): string {
  return Math.abs(value) < 1e21 ? String(value === 0 ? 0 : value) : BigInt(value).toString();
}
