/// The header section: the drawing's settings. The classes section has the same frame.

import { CRC_SEED, crc16 } from './bits/crc';
import { BitReader, DataError } from './bits/reader';
import { readVariable } from './header-types';
import { HEADER_VARIABLES, type HeaderVariable } from './header-variables';
import { msg } from './messages';
import type { HeaderValue } from './model';
import { lineweight, stringStreamStart, type ReadContext } from './records/record';

export interface HeaderOptions {
  handles?: BitReader; // R2007 and later have them in a stream of their own
  /// Called after each variable with where it began, its value, and where the handles stand.
  trace?: (row: HeaderVariable, pos: number, value: HeaderValue, handlePos: number) => void;
}

/// The settings of a header section, and why their reading ended early, if it did.
export function readHeader(section: Uint8Array, ctx: ReadContext, trace?: HeaderOptions['trace']): ReturnType<typeof decodeHeaderVars> {
  try {
    const { r, handles } = openSection(section, ctx);
    return decodeHeaderVars(r, ctx.ver, { handles, trace });
  } catch (error) {
    if (!(error instanceof DataError)) throw error;
    return { vars: {}, error: error.message };
  }
}

export function decodeHeaderVars(r: BitReader, ver: number, { handles = r, trace }: HeaderOptions = {}): { vars: Record<string, HeaderValue>; error: string | null } {
  const vars: Record<string, HeaderValue> = {};
  let error: string | null = null;
  try {
    for (const row of HEADER_VARIABLES) {
      if (ver < row.from || ver > row.to || (row.name === 'CPSNID' && vars.CEPSNTYPE !== 3)) continue;
      const pos = r.pos;
      const value = readVariable(r, row.type, handles);
      if (!row.name.startsWith('_')) vars[row.name] = value;
      trace?.(row, pos, value, handles.pos);
    }
  } catch (failure) {
    if (!(failure instanceof DataError)) throw failure;
    error = failure.message;
  }
  if (typeof vars.FLAGS === 'number') Object.assign(vars, packedVariables(vars.FLAGS));
  return { vars, error };
}

/// The variables that FLAGS holds; two of them are stored the other way round.
function packedVariables(flags: number): Record<string, number> {
  return {
    CELWEIGHT: lineweight(flags & 0x1f),
    ENDCAPS: (flags >> 5) & 3,
    JOINSTYLE: (flags >> 7) & 3,
    LWDISPLAY: flags & 0x200 ? 0 : 1,
    XEDIT: flags & 0x400 ? 0 : 1,
    EXTNAMES: flags & 0x800 ? 1 : 0,
    PSTYLEMODE: flags & 0x2000 ? 1 : 0,
    OLESTARTUP: flags & 0x4000 ? 1 : 0,
  };
}

/// Readers over the data of the header or classes section and over its handles, which up to R2004 stand
/// among the data.
export function openSection(section: Uint8Array, ctx: ReadContext): { r: BitReader; handles: BitReader } {
  const start = dataStart(section, ctx);
  if (start + 4 > section.length) throw new DataError('section too short');
  const size = new DataView(section.buffer, section.byteOffset, section.byteLength).getUint32(16, true);
  const end = (start + size) * 8;
  const r = new BitReader(section, { version: ctx.ver, decode: ctx.decode, startBit: start * 8, endBit: end });
  if (ctx.ver < 21) return { r, handles: r };
  const endbit = start * 8 + r.RL();
  const strings = stringStreamStart(section, Math.min(endbit, r.end), r.pos);
  const texts = strings === -1 ? { start: endbit, end: endbit } : strings;
  r.str = new BitReader(section, { version: ctx.ver, startBit: texts.start, endBit: texts.end });
  r.end = Math.min(r.end, texts.start);
  return { r, handles: new BitReader(section, { version: ctx.ver, startBit: endbit, endBit: end }) };
}

/// Where the data of the header or classes section begins: behind the sentinel and the size, and in newer
/// files one more size word. Some programs place that word against the rule; the checksum decides.
export function dataStart(section: Uint8Array, ctx: Pick<ReadContext, 'ver' | 'maint' | 'notes'>): number {
  const rule = ctx.ver >= 24 && (ctx.maint > 3 || ctx.ver >= 32) ? 24 : 20;
  if (ctx.ver < 24 || section.length < 26) return rule;
  const other = 44 - rule;
  if (checksumFits(section, rule) || !checksumFits(section, other)) return rule;
  const note = msg('wjdwg.read.header_offset');
  if (!ctx.notes.includes(note)) ctx.notes.push(note);
  return other;
}

/// Whether the section's checksum is right when its data begins at `start`.
export function checksumFits(section: Uint8Array, start: number): boolean {
  const view = new DataView(section.buffer, section.byteOffset, section.byteLength);
  const end = start + view.getUint32(16, true);
  return end + 2 <= section.length && crc16(CRC_SEED, section, 16, end) === view.getUint16(end, true);
}

/// Whether lengths are metric, from the template section: a description and then this setting.
export function measurement(template: Uint8Array | undefined, ver: number): number {
  if (!template || template.length < 4) return 0;
  const at = 2 + (template[0] | (template[1] << 8)) * (ver >= 21 ? 2 : 1);
  return at + 2 <= template.length ? template[at] | (template[at + 1] << 8) : 0;
}
