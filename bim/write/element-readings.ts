/// What was read of elements one by one, in the plan of their storey: their placement, shape and ports, and the relations
/// that give them a type, a system or a whole. An element is read again only when one of these changed: a plant has
/// thousands of pipes, and an edit is about few of them.

import type { IfcFile } from '../ifc/model';
import { lineIndex, referencesOf } from './line-index';
import { perFile } from './readings';
import type { ModelWriter } from './writer';

type Read<T> = (w: ModelWriter, id: number, storey: number) => T;

interface Kept<T> {
  value: T;
  frame: string;
  lines: ReadonlySet<number>;
}

class ElementReadings<T> {
  private readonly kept = new Map<number, Kept<T>>();
  private readonly readers = new Map<number, Set<number>>(); // line to the elements read from it
  private readonly frames = new Map<number, string>(); // where storeys stand now
  private version = -1;

  constructor(private readonly read: Read<T>) {}

  of(w: ModelWriter, id: number, storey: number): T {
    this.follow(w.file);
    let frame = this.frames.get(storey);
    if (frame === undefined) this.frames.set(storey, (frame = `${storey} ${w.storeyWorld(storey).join()}`));
    const known = this.kept.get(id);
    if (known?.frame === frame) return known.value;
    this.forget([id]);
    const lines = linesOf(w, id);
    const value = this.read(w, id, storey);
    this.kept.set(id, { value, frame, lines });
    for (const line of lines) {
      const readers = this.readers.get(line);
      if (readers) readers.add(id);
      else this.readers.set(line, new Set([id]));
    }
    return value;
  }

  private follow(file: IfcFile): void {
    if (this.version === file.version) return;
    const changed = lineIndex(file).changedSince(this.version);
    this.version = file.version;
    this.frames.clear();
    if (!changed) {
      this.kept.clear();
      this.readers.clear();
      return;
    }
    for (const line of changed) {
      this.forget(this.readers.get(line));
      // a new relation is in no reading yet, and tells itself whom it is about
      if (!isAbout(file, line)) continue;
      for (const id of referencesOf(file.readable(line) ?? [])) this.forget(isPort(file, id) ? this.readers.get(id) : [id]);
    }
  }

  private forget(ids: Iterable<number> = []): void {
    for (const id of [...ids]) {
      for (const line of this.kept.get(id)?.lines ?? []) {
        const readers = this.readers.get(line);
        readers?.delete(id);
        if (!readers?.size) this.readers.delete(line);
      }
      this.kept.delete(id);
    }
  }
}

/// A reader of elements that remembers what it read, for as long as the file is open.
export function elementReader<T>(read: Read<T>): Read<T> {
  const known = perFile(() => new ElementReadings<T>(read));
  return (w, id, storey) => known(w.file).of(w, id, storey);
}

const isPort = (file: IfcFile, id: number): boolean => file.type(id) === 'IFCDISTRIBUTIONPORT';

/// The lists of what storeys contain change with every new element, and the storey is given by whoever asks.
function isAbout(file: IfcFile, line: number): boolean {
  const type = file.type(line);
  return type !== undefined && type !== 'IFCRELCONTAINEDINSPATIALSTRUCTURE' && file.schema.isA(type, 'IFCRELATIONSHIP');
}

/// What leads on to very many lines, or to lines that stand for the whole model.
const FAR = /^IFC(OWNERHISTORY|GEOMETRICREPRESENTATION(SUB)?CONTEXT|.*(BREP|SURFACEMODEL|FACESET)|MATERIAL.*)$/;
const PORTS = /^IFCREL(NESTS|CONNECTSPORTTOELEMENT)$/;

function linesOf({ file, index }: ModelWriter, element: number): Set<number> {
  const found = new Set([element]);
  const open = [element];
  const follow = (ids: readonly number[]) => {
    for (const id of ids) {
      if (found.has(id)) continue;
      found.add(id);
      open.push(id);
    }
  };
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (FAR.test(file.type(id) ?? '')) continue;
    follow(referencesOf(file.readable(id) ?? []));
    if (id !== element && !isPort(file, id)) continue;
    for (const relation of index.users(id)) {
      if (!isAbout(file, relation)) continue;
      found.add(relation);
      const values = file.readable(relation) ?? [];
      if (id === element && PORTS.test(file.type(relation) ?? '')) follow(referencesOf(values).filter((other) => isPort(file, other)));
      // the type, the system, the port at the other end: only what they say themselves, and not who else has them
      for (const other of referencesOf(values.filter((value) => !Array.isArray(value)))) found.add(other);
    }
  }
  return found;
}
