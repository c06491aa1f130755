/// What a DWG file from R13 on is outside: a version text, a few numbers, and named sections. This finds the
/// version and hands the file to the reader of its layout.

import { msg } from '../messages';
import { readClassic } from './classic';
import { readPaged } from './paged';
import { readR2007 } from './r2007';
import { UnsupportedDwg } from './unsupported';

export { UnsupportedDwg };

/// Version numbers as the whole library compares them, by the text that a file begins with.
export const VERSIONS: Readonly<Record<string, number>> = {
  AC1012: 12, // R13
  AC1014: 14, // R14
  AC1015: 15, // R2000
  AC1018: 18, // R2004
  AC1021: 21, // R2007
  AC1024: 24, // R2010
  AC1027: 27, // R2013
  AC1032: 32, // R2018
};

export interface Container {
  version: string;
  ver: number;
  maintenance: number;
  codepage: number;
  /// Decompressed, by name ("AcDb:Header"). Up to R2000 "AcDb:AcDbObjects" is the whole file, because the
  /// object map has file addresses.
  sections: Map<string, Uint8Array>;
  notes: string[];
}

export function readContainer(bytes: Uint8Array, notes: string[] = []): Container {
  if (bytes.length < 0x80) throw new UnsupportedDwg(msg('wjdwg.open.too_short', { n: bytes.length }));
  const version = String.fromCharCode(...bytes.subarray(0, 6));
  const ver = Object.hasOwn(VERSIONS, version) ? VERSIONS[version] : 0;
  if (!ver) {
    if (/^(AC10\d\d|AC[12]\.\d|MC0\.0)/.test(version)) throw new UnsupportedDwg(msg('wjdwg.open.version', { version }));
    throw new UnsupportedDwg(msg('wjdwg.open.not_dwg', { start: version.replace(/[^\x20-\x7e]/g, '?') }));
  }
  const sections = (ver <= 15 ? readClassic : ver === 21 ? readR2007 : readPaged)(bytes, notes);
  return { version, ver, maintenance: bytes[0x0b], codepage: bytes[0x13] | (bytes[0x14] << 8), sections, notes };
}
