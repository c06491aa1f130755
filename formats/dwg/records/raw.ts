/// Records that the model does not decode, kept as they stood in the file so that they can be written back
/// and read again.

import { base64, fromBase64 } from '../bits/text';
import { BitReader, DataError, sliceBits } from '../bits/reader';
import type { RawRecord } from '../model';
import { handleText, stringStreamStart, type Rec } from './record';

const MOST_REFERENCES = 1_000_000;

/// The record behind its common part: its data bits, and its handles beyond the common ones.
export function captureRaw(rec: Rec, ver: number): RawRecord | undefined {
  if (!rec.dataStart || rec.endbit < rec.dataStart) return undefined;
  const raw: RawRecord = { ver, n: rec.endbit - rec.dataStart, data: base64(sliceBits(rec.buf, rec.dataStart, rec.endbit)), h: references(rec) };
  if (rec.graphics) raw.gfx = base64(sliceBits(rec.buf, rec.graphics.pos, rec.graphics.pos + rec.graphics.size * 8));
  if (rec.ds) raw.ds = 1;
  return raw;
}

function references(rec: Rec): NonNullable<RawRecord['h']> {
  const r = new BitReader(rec.buf, { startBit: rec.hPos, endBit: rec.objEnd });
  const found: NonNullable<RawRecord['h']> = [];
  try {
    while (r.left >= 8 && found.length < MOST_REFERENCES) {
      const handle = Math.max(0, r.H(rec.handle));
      found.push([r.hcode, handleText(handle)]);
    }
  } catch (error) {
    if (!(error instanceof DataError)) throw error; // what was read until then stays
  }
  return found;
}

/// The texts of a record's data from R2007 on, as they are stored, and the bit where the data proper ends.
/// Null when the sizes point outside the data.
export function stringsOf(bits: Uint8Array, n: number): { nd: number; strings: string[] } | null {
  if (n < 1) return null;
  if (!new BitReader(bits, { startBit: n - 1 }).B()) return { nd: n - 1, strings: [] };
  const range = stringStreamStart(bits, n);
  if (range === -1) return null;
  const r = new BitReader(bits, { version: 32, startBit: range.start, endBit: range.end }); // as R2018 has them: escapes stay
  const strings: string[] = [];
  while (r.left >= 2) strings.push(r.TU());
  return { nd: range.start, strings };
}

/// What a raw record holds, for writing it in another version.
export interface ClassData {
  bits: Uint8Array; // a proxy's without its own header
  n: number; // how many there are
  nd: number; // the bit where the data proper ends
  strings: string[];
  fmt: { ver: number; maint: number };
  classId?: number; // of a proxy, in its source file
}

export function classData(raw: RawRecord, isProxy: boolean, format: { ver: number; maint: number }): ClassData | null {
  try {
    const bits = fromBase64(raw.data);
    if (!isProxy) {
      const texts = raw.ver >= 21 ? stringsOf(bits, raw.n) : null;
      return texts && { bits, n: raw.n, ...texts, fmt: format };
    }
    const r = new BitReader(bits, { version: raw.ver, endBit: raw.n });
    const classId = r.BL();
    if (raw.ver === 18) r.TV();
    const word = r.BL();
    const fmt = raw.ver >= 32 ? { ver: word, maint: r.BL() } : { ver: word & 0xffff, maint: word >>> 16 };
    r.B();
    const body = sliceBits(bits, r.pos, raw.n);
    const length = raw.n - r.pos;
    // in older files only the data of a newer format has its texts at its end
    if (raw.ver < 21 && fmt.ver < 27) return { bits: body, n: length, nd: length, strings: [], fmt, classId };
    const texts = stringsOf(body, length);
    if (!texts) return null;
    if (texts.strings[0]?.startsWith('cn:')) texts.strings.shift();
    return { bits: body, n: length, ...texts, fmt, classId };
  } catch (error) {
    if (error instanceof DataError) return null;
    throw error;
  }
}

/// A reader over a raw record's data, with its texts from R2007 on.
export function reader(raw: RawRecord): BitReader {
  const bits = fromBase64(raw.data);
  const r = new BitReader(bits, { version: raw.ver, endBit: raw.n });
  if (raw.ver < 21) return r;
  const texts = stringStreamStart(bits, raw.n);
  r.str = new BitReader(bits, { version: raw.ver, startBit: texts === -1 ? raw.n : texts.start, endBit: texts === -1 ? raw.n : texts.end });
  r.end = texts === -1 ? raw.n - 1 : texts.start;
  return r;
}
