/// Assemblies, such as stairs, curtain walls and roofs of other programs, often have no shape of their own: it lies in
/// their parts, which are shown, hidden and found with them.

import { IfcElements } from '../model/elements';
import type { ModelEntry } from './state';
import { writerOf } from './writer-of';

/// Rooms are parts of their storey in the file, yet nobody means them by a plot or a building.
const SPATIAL = /^IFC(PROJECT|SITE|BUILDING|BUILDINGSTOREY)$/;

/// The element keys of all parts of some elements, whatever the depth.
export function partsOf(entryOf: (key: number) => ModelEntry | null, keys: Iterable<number>): number[] {
  const byEntry = new Map<ModelEntry, number[]>();
  for (const key of keys) {
    const entry = entryOf(key);
    if (!entry) continue;
    const ids = byEntry.get(entry);
    if (ids) ids.push(key - entry.model.keyBase);
    else byEntry.set(entry, [key - entry.model.keyBase]);
  }
  return [...byEntry].flatMap(([entry, ids]) => {
    const w = writerOf(entry);
    const { parts } = new IfcElements(w).relations();
    const all = new Set(ids.filter((id) => !SPATIAL.test(w.file.type(id) ?? '')));
    // a set grows while it is walked
    for (const id of all) for (const part of parts.get(id) ?? []) all.add(part);
    for (const id of ids) all.delete(id);
    return Array.from(all, (id) => entry.model.keyBase + id);
  });
}
