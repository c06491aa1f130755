/// Reads lines for work that goes through a whole file. The file keeps nothing of them, since nearly every line
/// is asked for once.

import type { IfcFile, WrittenLine } from '../../ifc/model';
import { parseParams } from '../../ifc/step';
import type { StepValue } from '../../ifc/types';

/// A line's attributes by name, null for what it hasn't. One that does not read has none.
export function attributes(file: IfcFile, id: number): (name: string) => StepValue {
  const line = file.edits.get(id) ?? (file.gone.has(id) ? undefined : scannedLine(file, id));
  const places = line && file.schema.entity(line.type)?.index;
  return (name) => (places && name in places ? (line!.params[places[name]] ?? null) : null);
}

/// A line as the file was read with it.
export function scannedLine(file: IfcFile, id: number): WrittenLine | undefined {
  const { bytes, ix } = file;
  const at = file.record(id);
  if (at < 0 || !ix.types[at]) return undefined;
  const type = ix.names[ix.types[at]];
  try {
    return { type, params: parseParams(bytes, ix.starts[at], ix.ends[at]) };
  } catch {
    return { type, params: [] };
  }
}
