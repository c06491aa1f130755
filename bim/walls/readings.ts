/// What was read from lines, kept until one of them is written again. Most walls are the same from one edit to the
/// next, and reading thousands of them again would take longer than the edit.

import type { IfcFile } from '../ifc/model';
import { referencesOf } from '../write/line-index';
import type { ModelWriter } from '../write/writer';

/// Some lines with how each stood when it was read.
export interface Reading {
  lines: readonly number[];
  states: readonly unknown[];
}

const stateOf = ({ edits, gone }: IfcFile, line: number): unknown => edits.get(line) ?? gone.has(line);

/// Lines with what they lead to, so many levels down, and some lines alone.
export function readingOf(w: ModelWriter, roots: readonly number[], levels: number, alone: readonly number[] = []): Reading {
  const found = new Set([...alone, ...roots]);
  let open = [...roots];
  for (let level = 0; level < levels; level++) {
    const next = open.flatMap((id) => referencesOf(w.file.params(id) ?? [])).filter((id) => !found.has(id));
    for (const id of next) found.add(id);
    open = next;
  }
  const lines = [...found];
  return { lines, states: lines.map((line) => stateOf(w.file, line)) };
}

export function stillStands(file: IfcFile, { lines, states }: Reading): boolean {
  for (let i = 0; i < lines.length; i++) if (stateOf(file, lines[i]) !== states[i]) return false;
  return true;
}

/// Something kept for each file, for as long as the file is open.
export function perFile<T>(make: () => T): (file: IfcFile) => T {
  const known = new WeakMap<IfcFile, T>();
  return (file) => {
    let kept = known.get(file);
    if (kept === undefined) known.set(file, (kept = make()));
    return kept;
  };
}
