/// What was read from lines, kept until one of them is written again. Most walls are the same from one edit to the
/// next, and reading thousands of them again would take longer than the edit.

import type { IfcFile } from '../ifc/model';
import { lineIndex, referencesOf } from './line-index';
import type { ModelWriter } from './writer';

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
    const next = open.flatMap((id) => referencesOf(w.file.readable(id) ?? [])).filter((id) => !found.has(id));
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

/// What was read of many elements, each with its lines. After an edit only those that name a changed line are
/// looked at again.
export class Readings<T> {
  private readonly kept = new Map<number, { value: T; reading: Reading; fresh: boolean }>();
  private readonly readers = new Map<number, number[]>(); // line to the elements read from it
  private version = -1;

  constructor(private readonly file: IfcFile) {}

  get(id: number): T | undefined {
    if (this.version !== this.file.version) this.follow();
    const found = this.kept.get(id);
    if (!found || !(found.fresh || stillStands(this.file, found.reading))) return undefined;
    found.fresh = true;
    return found.value;
  }

  set(id: number, value: T, reading: Reading): void {
    if (this.version !== this.file.version) this.follow();
    const before = new Set(this.kept.get(id)?.reading.lines);
    for (const line of reading.lines) {
      if (before.has(line)) continue;
      const readers = this.readers.get(line);
      if (readers) readers.push(id);
      else this.readers.set(line, [id]);
    }
    this.kept.set(id, { value, reading, fresh: true });
  }

  delete(id: number): void {
    this.kept.delete(id);
  }

  /// Whether one of some elements was read from a changed line.
  anyReadFrom(lines: Iterable<number>, among: ReadonlySet<number>): boolean {
    for (const line of lines) if (this.readers.get(line)?.some((id) => among.has(id))) return true;
    return false;
  }

  private follow(): void {
    const changed = lineIndex(this.file).changedSince(this.version);
    this.version = this.file.version;
    if (!changed) for (const each of this.kept.values()) each.fresh = false;
    else {
      for (const line of changed) {
        for (const id of this.readers.get(line) ?? []) {
          const found = this.kept.get(id);
          if (found) found.fresh = false;
        }
      }
    }
  }
}

/// Something kept for each file, for as long as the file is open.
export function perFile<T>(make: (file: IfcFile) => T): (file: IfcFile) => T {
  const known = new WeakMap<IfcFile, T>();
  return (file) => {
    let kept = known.get(file);
    if (kept === undefined) known.set(file, (kept = make(file)));
    return kept;
  };
}
