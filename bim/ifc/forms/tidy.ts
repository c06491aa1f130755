/// Typed values where the schema wants bare ones, such as IFCLABEL('x') for a name, make strict readers
/// refuse a file. Before a file leaves the application they are taken out; all other lines keep their bytes.

import { IfcFile } from '../model';
import type { StepValue } from '../types';

export function tidyForExport(bytes: Uint8Array): { bytes: Uint8Array } {
  const file = new IfcFile(bytes);
  const { ix } = file;
  for (let i = 0; i < ix.count; i++) {
    const id = ix.ids[i];
    if (!ix.types[i] || file.record(id) !== i || !holdsType(bytes, ix.starts[i], ix.ends[i])) continue;
    const type = ix.names[ix.types[i]];
    const attrs = file.schema.entity(type)?.attrs;
    let params: StepValue[] | null;
    try {
      params = file.params(id);
    } catch {
      continue; // a line that does not read leaves as it is
    }
    if (!attrs || !params) continue;
    const tidy = params.map((value, at) => (attrs[at] && attrs[at].t.base !== 'S' ? bare(value) : value));
    if (tidy.some((value, at) => value !== params[at])) file.set(id, type, tidy);
  }
  if (!file.edits.size) return { bytes };
  const stamp = file.header.name?.[1];
  return { bytes: file.save(typeof stamp === 'string' ? { stamp } : {}) };
}

/// The value without the types around it; the very same one when there are none.
function bare(value: StepValue): StepValue {
  if (Array.isArray(value)) {
    const members = value.map(bare);
    return members.some((one, at) => one !== value[at]) ? members : value;
  }
  return value !== null && typeof value === 'object' && 'typed' in value ? bare(value.value) : value;
}

/// Whether some parameter of a record begins with "IFC", texts left aside.
function holdsType(bytes: Uint8Array, from: number, to: number): boolean {
  let text = false;
  for (let at = from; at < to; at++) {
    const c = bytes[at];
    if (c === 39) text = !text;
    else if (!text && c === 73 && bytes[at + 1] === 70 && bytes[at + 2] === 67 && (bytes[at - 1] === 40 || bytes[at - 1] === 44)) return true;
  }
  return false;
}
