/// Reads lines for work that goes through a whole file. The file keeps nothing of them, since nearly every line
/// is asked for once.

import type { IfcFile, WrittenLine } from '../../ifc/model';
import { parseParams } from '../../ifc/step';
import type { StepValue } from '../../ifc/types';

/// A line's attributes by name, null for what it hasn't. One that does not read has none.
export function attributes(file: IfcFile, id: number): (name: string) => StepValue {
  let line: WrittenLine | undefined;
  try {
    line = file.edits.get(id) ?? (file.gone.has(id) ? undefined : scannedLine(file, id));
  } catch {
    // as if it weren't there
  }
  const places = line && file.schema.entity(line.type)?.index;
  return (name) => (places && name in places ? (line!.params[places[name]] ?? null) : null);
}

/// A line as the file was read with it.
export function scannedLine(file: IfcFile, id: number): WrittenLine | undefined {
  const { bytes, ix } = file;
  const at = file.record(id);
  return at < 0 || !ix.types[at] ? undefined : { type: ix.names[ix.types[at]], params: parseParams(bytes, ix.starts[at], ix.ends[at]) };
}
