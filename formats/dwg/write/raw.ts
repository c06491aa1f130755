/// Records that the model does not decode, put back as they were read. Their data is laid out for the version
/// that they came from; a record that another version lays out otherwise can only travel inside a proxy.

import { fromBase64 } from '../bits/text';
import { BitReader, DataError, sliceBits } from '../bits/reader';
import type { RawRecord } from '../model';
import { classData } from '../records/raw';
import type { ObjectWriter } from './object-writer';

/// Types whose data is the same in every version from R2007 on.
const LASTING =
  /^(ACDBPLACEHOLDER|DICTIONARYVAR|SCALE|MESH|MATERIAL|RASTERVARIABLES|WIPEOUTVARIABLES|IMAGEDEF_REACTOR|DIMASSOC|LAYER_FILTER|LAYER_INDEX|IDBUFFER|DBCOLOR|ACAD_EVALUATION_GRAPH|BLOCK\w+|ACDB_BLOCKREPRESENTATION_DATA|ACDB_DYNAMICBLOCKPURGEPREVENTER_VERSION|ACSH_\w+)$/;

export function usable(raw: RawRecord | undefined, ver: number, dxfName = ''): raw is RawRecord {
  if (!raw || raw.ds) return !!raw && raw.ver === ver;
  return raw.ver === ver || (raw.ver >= 21 && ver >= 21 && LASTING.test(dxfName)) || dxfName === 'ACDBPLACEHOLDER';
}

/// The data bits and the references, each of the kind it had; relative ones become absolute.
export function writeRaw(w: ObjectWriter, raw: RawRecord, classNumber?: (source: number) => number): void {
  const bits = fromBase64(raw.data);
  const renumbered = classNumber && proxyBody(raw, bits, classNumber);
  if (renumbered) {
    w.BL(renumbered.number);
    w.append(renumbered.rest, renumbered.count);
  } else w.append(bits, raw.n);
  references(w, raw);
}

function references(w: ObjectWriter, { h = [] }: RawRecord): void {
  for (const [code, handle] of h) w.hnd.H(code > 5 ? 4 : code, w.to.of(handle));
}

/// A proxy begins with the number of its class, which may be another in the written file.
function proxyBody(raw: RawRecord, bits: Uint8Array, classNumber: (source: number) => number) {
  try {
    const r = new BitReader(bits, { version: raw.ver, endBit: raw.n });
    const number = classNumber(r.BL());
    return number ? { number, rest: sliceBits(bits, r.pos, raw.n), count: raw.n - r.pos } : null;
  } catch (error) {
    if (error instanceof DataError) return null;
    throw error;
  }
}

const FORMAT = { 12: 20, 14: 21, 15: 22, 18: 24, 21: 26, 24: 27, 27: 29, 32: 31 } as Record<number, number>; // of the data of each version

/// Whether the record can be written as a proxy: from R2007 on its data and texts can be told apart.
export const canBeProxy = (raw: RawRecord | undefined): raw is RawRecord => !!raw && !raw.ds && classData(raw, false, { ver: FORMAT[raw.ver] ?? 0, maint: 0 }) !== null;

/// The record's data in its own format, behind the header of a proxy of the written version.
export function writeProxy(w: ObjectWriter, raw: RawRecord, classNumber: number): void {
  const data = classData(raw, false, { ver: FORMAT[raw.ver] ?? 0, maint: 0 })!;
  w.BL(classNumber);
  if (w.ver === 18) w.TV('');
  if (w.r2018) {
    w.BL(data.fmt.ver);
    w.BL(data.fmt.maint);
  } else w.BL(data.fmt.ver | (data.fmt.maint << 16));
  w.B(0);
  w.append(data.bits, data.nd);
  if (w.r2007) for (const text of data.strings) w.TV(text);
  references(w, raw);
}
