/// The walls of a storey as the rooms of other programs knew them last. Such rooms keep no point and no key to be
/// found by, so what they follow is how each wall moved within a change.

import type { IfcFile } from '../ifc/model';
import type { ModelWriter } from '../write/writer';
import { perFile } from '../write/readings';
import type { Wall } from './wall';

interface Noted {
  change: object | null;
  storeys: Map<number, readonly Wall[]>;
}
const notes: (file: IfcFile) => Noted = perFile(() => ({ change: null, storeys: new Map() }));

/// All runs of one change of the editor share a list; elsewhere each writer is a change.
function notedIn(w: ModelWriter): Map<number, readonly Wall[]> {
  const noted = notes(w.file);
  const change = w.api.wjTxn ?? w;
  if (noted.change !== change) Object.assign(noted, { change, storeys: new Map() });
  return noted.storeys;
}

/// Whoever writes a wall notes those of its storey first. Only the first time in a change are they read.
export function noteWalls(w: ModelWriter, storey: number, read: () => readonly Wall[]): void {
  const storeys = notedIn(w);
  if (!storeys.has(storey)) storeys.set(storey, read());
}

/// The walls before this change, or since they were last asked for; null when none was written.
export function wallsBefore(w: ModelWriter, storey: number, now: () => readonly Wall[]): readonly Wall[] | null {
  const storeys = notedIn(w);
  const before = storeys.get(storey);
  if (before) storeys.set(storey, now());
  return before ?? null;
}

/// The same for who only looks: the list stays as it is.
export const wallsNoted = (w: ModelWriter, storey: number): readonly Wall[] | null => notedIn(w).get(storey) ?? null;
