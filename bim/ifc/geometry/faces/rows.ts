/// Reads the lines that come by the million, points, loops and faces, straight from the file's bytes: no
/// values are made of them and nothing is kept. Lines written since, and the odd one with a comment in it,
/// take the long way round. Numbers may differ from the exact reading in their last binary digit.

import type { IfcFile } from '../../model';
import type { StepValue } from '../../types';
import type { GeoCtx } from '../context';

const HASH = 35;
const QUOTE = 39;
const OPEN = 40;
const CLOSE = 41;
const COMMA = 44;
const MINUS = 45;
const DOT = 46;
const SLASH = 47;

/// References of one line, in room that the next line uses again.
export class Refs {
  ids = new Uint32Array(16);
  count = 0;

  add(id: number): void {
    if (this.count === this.ids.length) {
      const wider = new Uint32Array(this.count * 2);
      wider.set(this.ids);
      this.ids = wider;
    }
    this.ids[this.count++] = id;
  }
}

const readers = new WeakMap<GeoCtx, Rows>();

export function rowsOf(g: GeoCtx): Rows {
  let rows = readers.get(g);
  if (!rows) readers.set(g, (rows = new Rows(g.f)));
  return rows;
}

export class Rows {
  /// The point read last.
  x = 0;
  y = 0;
  z = 0;
  private at = 0; // in the bytes
  private readonly bytes: Uint8Array;

  constructor(private readonly f: IfcFile) {
    this.bytes = f.bytes;
  }

  /// The scanned record of a line that still stands as it was read, or -1.
  private record(id: number): number {
    const { f } = this;
    if (f.edits.size && f.edits.has(id)) return -1;
    if (f.gone.size && f.gone.has(id)) return -1;
    return f.record(id);
  }

  /// All references of a line, in order, in the place of those that `out` held.
  refs(id: number, out: Refs): Refs {
    out.count = 0;
    const i = this.record(id);
    if (i < 0) return this.slowRefs(id, out);
    const { bytes } = this;
    const end = this.f.ix.ends[i];
    for (let at = this.f.ix.starts[i]; at < end; at++) {
      const c = bytes[at];
      if (c === HASH) {
        let ref = 0;
        for (at++; bytes[at] >= 48 && bytes[at] <= 57; at++) ref = ref * 10 + bytes[at] - 48;
        out.add(ref);
      } else if (c === SLASH || c === QUOTE) return this.slowRefs(id, out);
    }
    return out;
  }

  private slowRefs(id: number, out: Refs): Refs {
    out.count = 0;
    const walk = (value: StepValue): void => {
      if (Array.isArray(value)) for (const member of value) walk(member);
      else if (value !== null && typeof value === 'object' && 'ref' in value) out.add(value.ref);
    };
    walk(this.f.params(id) ?? null);
    return out;
  }

  /// The loop of a face's bound, as a negative number where the bound turns it round; 0 without one.
  bound(id: number): number {
    const i = this.record(id);
    const { bytes } = this;
    let at = i < 0 ? 0 : this.f.ix.starts[i] + 1;
    let ref = 0;
    if (i >= 0 && bytes[at] === HASH) {
      for (at++; bytes[at] >= 48 && bytes[at] <= 57; at++) ref = ref * 10 + bytes[at] - 48;
      if (bytes[at] === COMMA && bytes[at + 1] === DOT) return bytes[at + 2] === 70 || bytes[at + 2] === 102 ? -ref : ref;
    }
    const [loop, way] = this.f.params(id) ?? [];
    const to = loop !== null && typeof loop === 'object' && 'ref' in loop ? loop.ref : 0;
    const turned = way === false || (way !== null && typeof way === 'object' && 'enum' in way && way.enum === 'F');
    return turned ? -to : to;
  }

  /// Reads an IfcCartesianPoint into x, y and z.
  point(id: number): void {
    this.x = this.y = this.z = 0;
    const i = this.record(id);
    if (i >= 0) {
      const { bytes } = this;
      this.at = this.f.ix.starts[i] + 1;
      if (bytes[this.at] === OPEN) {
        this.at++;
        this.x = this.number();
        this.y = bytes[this.at] === COMMA ? (this.at++, this.number()) : 0;
        this.z = bytes[this.at] === COMMA ? (this.at++, this.number()) : 0;
        if (bytes[this.at] === CLOSE && !Number.isNaN(this.x + this.y + this.z)) return;
      }
    }
    const row = this.f.params(id)?.[0];
    const [x, y, z] = Array.isArray(row) ? row : [];
    this.x = finite(x);
    this.y = finite(y);
    this.z = finite(z);
  }

  /// The numbers of a line's parameter at `place`, however its lists are nested, into `out`.
  numbers(id: number, place: number, out: number[]): number[] {
    out.length = 0;
    const i = this.record(id);
    if (i < 0) return this.slowNumbers(id, place, out);
    const { bytes } = this;
    const end = this.f.ix.ends[i];
    this.at = this.f.ix.starts[i] + 1;
    let depth = 0;
    for (let left = place; left > 0 && this.at < end; this.at++) {
      const c = bytes[this.at];
      if (c === OPEN) depth++;
      else if (c === CLOSE) depth--;
      else if (c === COMMA && depth === 0) left--;
      else if (c === SLASH || c === QUOTE) return this.slowNumbers(id, place, out);
    }
    depth = 0;
    while (this.at < end) {
      const c = bytes[this.at];
      if (c === OPEN) depth++;
      else if (c === CLOSE) {
        if (--depth <= 0) break;
      } else if (c === MINUS || c === DOT || c === 43 || (c >= 48 && c <= 57)) {
        const value = this.number();
        if (Number.isNaN(value)) return this.slowNumbers(id, place, out);
        out.push(value);
        continue;
      } else if (c !== COMMA && c > 32) return this.slowNumbers(id, place, out);
      if (depth === 0) break;
      this.at++;
    }
    return out;
  }

  private slowNumbers(id: number, place: number, out: number[]): number[] {
    out.length = 0;
    const walk = (value: StepValue): void => {
      if (Array.isArray(value)) for (const member of value) walk(member);
      else if (typeof value === 'number') out.push(Number.isFinite(value) ? value : 0);
      else if (value !== null && typeof value === 'object' && 'typed' in value) walk(value.value);
    };
    walk(this.f.params(id)?.[place] ?? null);
    return out;
  }

  /// The number at the reading place, with blanks about it; NaN where there is none.
  private number(): number {
    const { bytes } = this;
    let { at } = this;
    let c = bytes[at];
    while (c <= 32) c = bytes[++at];
    const negative = c === MINUS;
    if (negative || c === 43) c = bytes[++at];
    let mantissa = 0;
    let scale = 0;
    let digits = 0;
    for (; c >= 48 && c <= 57; c = bytes[++at]) {
      if (mantissa < ENOUGH) mantissa = mantissa * 10 + c - 48;
      else scale++;
      digits++;
    }
    if (c === DOT) {
      for (c = bytes[++at]; c >= 48 && c <= 57; c = bytes[++at]) {
        if (mantissa < ENOUGH) {
          mantissa = mantissa * 10 + c - 48;
          scale--;
        }
        digits++;
      }
    }
    if (digits === 0) return NaN;
    if (c === 69 || c === 101) {
      c = bytes[++at];
      const down = c === MINUS;
      if (down || c === 43) c = bytes[++at];
      let power = 0;
      for (; c >= 48 && c <= 57; c = bytes[++at]) power = power * 10 + c - 48;
      scale += down ? -power : power;
    }
    while (c <= 32) c = bytes[++at];
    this.at = at;
    const value = scale === 0 ? mantissa : scale < 0 ? (scale >= -22 ? mantissa / POWERS[-scale] : mantissa * 10 ** scale) : mantissa * 10 ** scale;
    return value === Infinity ? NaN : negative ? -value : value;
  }
}

const finite = (value: StepValue | undefined): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0);

const ENOUGH = 1e16; // more digits than a number can hold
const POWERS = Array.from({ length: 23 }, (_, i) => 10 ** i);
