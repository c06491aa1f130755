/// Records that the model does not decode, put back as they were read. Their data is laid out for the version
/// that they came from; a record that another version lays out otherwise can only travel inside a proxy.

import { fromBase64 } from '../bits/text';
import { BitReader, DataError, sliceBits } from '../bits/reader';
import type { ClassRecord, RawRecord } from '../model';
import { type ClassData, classData } from '../records/raw';
import type { ObjectWriter } from './object-writer';
import { FORMAT_CODES } from './sections';

/// Types whose data is the same in every version from R2007 on.
const LASTING =
  /^(ACDBPLACEHOLDER|DICTIONARYVAR|SCALE|MESH|MATERIAL|RASTERVARIABLES|WIPEOUTVARIABLES|IMAGEDEF_REACTOR|DIMASSOC|LAYER_FILTER|LAYER_INDEX|IDBUFFER|DBCOLOR|ACAD_EVALUATION_GRAPH|BLOCK\w+|ACDB_BLOCKREPRESENTATION_DATA|ACDB_DYNAMICBLOCKPURGEPREVENTER_VERSION|ACSH_\w+)$/;

export function usable(raw: RawRecord | undefined, ver: number, dxfName = ''): raw is RawRecord {
  if (!raw || raw.ds) return !!raw && raw.ver === ver;
  return raw.ver === ver || (raw.ver >= 21 && ver >= 21 && LASTING.test(dxfName)) || dxfName === 'ACDBPLACEHOLDER';
}

/// The data bits and the references, each of the kind it had; relative ones become absolute.
export function encodeRaw(w: ObjectWriter, raw: RawRecord, classNumber?: (source: number) => number): void {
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

/// The numbers of the data formats that can be written. A proxy may carry data of any of them.
const FORMATS = new Set(Object.values(FORMAT_CODES));

/// How a record that the version cannot hold as it is can travel all the same: as an object of its own class, or
/// inside a proxy.
export interface ConvertPlan {
  mode: 'native' | 'proxy';
  data: ClassData;
  cls: ClassRecord;
}

/// `classOf` finds a class of the source file, by the number that a proxy names or else the record's own.
export function convertPlan(raw: RawRecord | undefined, isProxy: boolean, classOf: (number?: number) => ClassRecord | undefined, maint: number, ver: number): ConvertPlan | null {
  if (!raw || raw.ds) return null;
  const data = classData(raw, isProxy, { ver: FORMAT_CODES[raw.ver] ?? 0, maint });
  const cls = data && FORMATS.has(data.fmt.ver) ? classOf(data.classId) : undefined;
  return data && cls ? { mode: ver >= 21 && data.fmt.ver === FORMAT_CODES[ver] ? 'native' : 'proxy', data, cls } : null;
}

/// The record's data in its own format; inside a proxy, behind the header that the written version gives it.
export function writeConverted(w: ObjectWriter, raw: RawRecord, { mode, data }: ConvertPlan, classNumber: number): void {
  const { bits, nd, n, strings, fmt } = data;
  if (mode === 'proxy') {
    w.BL(classNumber);
    if (w.ver === 18) w.TV('');
    if (w.r2018) {
      w.BL(fmt.ver);
      w.BL(fmt.maint);
    } else w.BL(fmt.ver | (fmt.maint << 16));
    w.B(0);
  }
  w.append(bits, w.r2007 ? nd : n); // older versions have no place of their own for the texts: they stay behind the data
  if (w.r2007) for (const text of strings) w.TV(text);
  references(w, raw);
}
