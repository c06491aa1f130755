/// A DXF file is a list of groups: a line with a code, which says what kind of value follows, and a line with
/// the value. A group of code 0 begins a record, which goes on to the next one. `Groups` looks values up in
/// one record or part of it.

import { unescaped } from '../dwg/bits/codepages';
import type { Handle, Point2, Point3 } from '../dwg/model';
import { msg } from './messages';

export interface GroupList {
  codes: number[];
  values: string[];
}

const BINARY = 'AutoCAD Binary DXF';

/// Throws, with a text for the person, when this is no DXF text.
export function splitGroups(text: string): GroupList {
  if (typeof text !== 'string' || !text) throw new Error(msg('dxfmodel.not_text'));
  if (text.startsWith(BINARY)) throw new Error(msg('dxfmodel.binary'));
  if (text.slice(0, 4096).includes('\0')) throw new Error(msg('dxfmodel.not_text'));
  const codes: number[] = [];
  const values: string[] = [];
  const end = text.includes('\n') ? '\n' : '\r';
  let at = text.charCodeAt(0) === 0xfeff ? 1 : 0;
  for (let line = 1; at < text.length; line += 2) {
    let next = text.indexOf(end, at);
    if (next < 0) next = text.length;
    const code = groupCode(text, at, next);
    if (code === null) {
      if (codes.length && !text.slice(at).trim()) break; // empty lines behind the last group
      throw new Error(msg('dxfmodel.bad_code', { line }));
    }
    at = next + 1;
    if (at > text.length) break; // cut off behind a code
    next = text.indexOf(end, at);
    if (next < 0) next = text.length;
    const value = text.slice(at, text.charCodeAt(next - 1) === 13 ? next - 1 : next);
    at = next + 1;
    codes.push(code);
    values.push(value);
    if (code === 0 && value.trim() === 'EOF') break;
  }
  return { codes, values };
}

/// The whole number between blanks, or null when something else stands there.
function groupCode(text: string, from: number, to: number): number | null {
  let [code, digits, sign] = [0, 0, 1];
  for (let i = from; i < to; i++) {
    const character = text.charCodeAt(i);
    if (character >= 48 && character <= 57) {
      code = code * 10 + character - 48;
      digits++;
    } else if (character === 45 && !digits) sign = -1;
    else if (character !== 32 && character !== 9 && character !== 13) return null;
  }
  return digits > 0 && digits < 6 ? code * sign : null;
}

export const real = (text: string): number => {
  const value = Number.parseFloat(text);
  return Number.isFinite(value) ? value : 0;
};
export const integer = (text: string): number => Number.parseInt(text, 10) || 0;

/// A handle as the model has it; '' is the null handle.
export const handle = (text: string | undefined): Handle => text?.trim().toUpperCase().replace(/^0+/, '') ?? '';

/// "^J" stands for a line feed, "^I" for a tab, "^ " for a caret; "\U+00E9" for the character of that number.
export function plain(text: string): string {
  if (text.includes('^')) text = text.replace(/\^(.)/g, (_, next: string) => (next === ' ' ? '^' : String.fromCharCode(next.charCodeAt(0) & 31)));
  return unescaped(text);
}

const inside = (code: number, ranges: readonly (readonly [number, number])[]) => ranges.some(([low, high]) => code >= low && code <= high);
const REALS = [[10, 59], [110, 149], [210, 239], [460, 469], [1010, 1059]] as const;
const INTEGERS = [[60, 99], [160, 179], [270, 289], [370, 389], [400, 409], [420, 429], [440, 459], [1060, 1071]] as const;

/// A value as the kind that its group code stands for.
export function typed(code: number, value: string): number | boolean | string {
  if (inside(code, REALS)) return real(value);
  if (inside(code, INTEGERS)) return integer(value);
  if (code >= 290 && code <= 299) return integer(value) === 1;
  return plain(value);
}

const DEGREE = Math.PI / 180;

/// Some neighbouring groups of a file. What is looked for and missing is 0, '' or false.
export class Groups {
  constructor(
    readonly file: GroupList,
    readonly from: number,
    readonly to: number,
  ) {}

  get size(): number {
    return this.to - this.from;
  }
  code(i: number): number {
    return this.file.codes[this.from + i];
  }
  value(i: number): string {
    return this.file.values[this.from + i];
  }
  slice(from: number, to = this.size): Groups {
    return new Groups(this.file, this.from + from, this.from + Math.max(from, to));
  }

  /// The place of the first group of a code, or -1.
  find(code: number, start = 0): number {
    const { codes } = this.file;
    for (let at = this.from + start; at < this.to; at++) if (codes[at] === code) return at - this.from;
    return -1;
  }
  has(code: number): boolean {
    return this.find(code) >= 0;
  }
  raw(code: number): string | undefined {
    const at = this.find(code);
    return at < 0 ? undefined : this.value(at);
  }

  num(code: number, missing = 0): number {
    const text = this.raw(code);
    return text === undefined ? missing : real(text);
  }
  int(code: number, missing = 0): number {
    const text = this.raw(code);
    return text === undefined ? missing : integer(text);
  }
  /// An angle, which DXF gives in degrees, in radians.
  angle(code: number): number {
    return this.num(code) * DEGREE;
  }
  flag(code: number): boolean {
    return this.int(code) === 1;
  }
  text(code: number): string {
    return plain(this.raw(code) ?? '');
  }
  handle(code: number): Handle | undefined {
    return handle(this.raw(code)) || undefined;
  }

  point2(code: number): Point2 {
    return { x: this.num(code), y: this.num(code + 10) };
  }
  point(code: number): Point3 {
    return { x: this.num(code), y: this.num(code + 10), z: this.num(code + 20) };
  }
  /// The default when there is no x.
  pointOr<T>(code: number, missing: T): Point3 | T {
    return this.has(code) ? this.point(code) : missing;
  }

  /// Every value of a code.
  all(code: number): string[] {
    const found: string[] = [];
    for (let at = this.find(code); at >= 0; at = this.find(code, at + 1)) found.push(this.value(at));
    return found;
  }
  /// The points that begin with each group of a code.
  points(code: number): Point3[] {
    const found: Point3[] = [];
    for (let i = 0; i < this.size; i++) {
      const own = this.code(i);
      if (own === code) found.push({ x: real(this.value(i)), y: 0, z: 0 });
      else if (own === code + 10 && found.length) found[found.length - 1].y = real(this.value(i));
      else if (own === code + 20 && found.length) found[found.length - 1].z = real(this.value(i));
    }
    return found;
  }

  /// The groups of one subclass (behind its marker of code 100). Records before R13 have none: all of them then.
  subclass(name: string): Groups {
    let from = -1;
    for (let at = this.find(100); at >= 0; at = this.find(100, at + 1)) {
      if (from >= 0) return this.slice(from, at);
      if (this.value(at).trim() === name) from = at + 1;
    }
    return from < 0 ? this : this.slice(from);
  }
}

/// Takes the groups of a record one after the other, where their order tells what they mean.
export class Cursor {
  at = 0;
  constructor(readonly groups: Groups) {}

  get code(): number {
    return this.at < this.groups.size ? this.groups.code(this.at) : -1;
  }
  /// The next value when it has this code; else the missing one, and nothing is taken.
  num(code: number, missing = 0): number {
    return this.code === code ? real(this.groups.value(this.at++)) : missing;
  }
  text(code: number): string {
    return this.code === code ? plain(this.groups.value(this.at++)) : '';
  }
  point2(code: number): Point2 {
    const point = { x: this.num(code), y: this.num(code + 10) };
    this.num(code + 20);
    return point;
  }
  point(code: number): Point3 {
    return { x: this.num(code), y: this.num(code + 10), z: this.num(code + 20) };
  }
  /// Goes on to the next group of a code. False, and at the end, when there is none.
  skipTo(code: number): boolean {
    const found = this.groups.find(code, this.at);
    this.at = found < 0 ? this.groups.size : found;
    return found >= 0;
  }
  /// `count` items, as long as there are groups.
  list<T>(count: number, item: () => T): T[] {
    const items: T[] = [];
    while (items.length < count && this.at < this.groups.size) {
      const before = this.at;
      items.push(item());
      if (this.at === before) break;
    }
    return items;
  }
}
