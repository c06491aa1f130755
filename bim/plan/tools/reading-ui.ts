/// What a tool reads of the open model, kept for each storey until the model changes. So tools ask at
/// every move of the pointer and pay once.

import type { IfcFile } from '../../ifc/model';
import type { DrawKit } from '../draw/kit';
import type { ModelWriter } from '../../write/writer';

/// `level` is the storey shown. Without an open model the answer is `none`.
export function reading<T>(kit: () => DrawKit, read: (w: ModelWriter, level: number) => T, none: T): () => T {
  let known: { file: IfcFile; version: number; values: Map<number, T> } | null = null;
  return () => {
    const { S, ed } = kit();
    if (!ed || ed.mid === null || !S.level) return none;
    const w = kit().writer();
    if (!w.file.has(S.level)) return none;
    if (known?.file !== w.file || known.version !== w.file.version) known = { file: w.file, version: w.file.version, values: new Map() };
    // sheets and underlays ask for other storeys in between
    if (!known.values.has(S.level)) known.values.set(S.level, read(w, S.level));
    return known.values.get(S.level)!;
  };
}
