/// Elements that are laid by the walls of a storey: floors, ceilings, roofs and rooms. Each room of the building says
/// how it reads and writes its own; what changing one of them takes is the same for all.

import { refuse } from '../../base/refusal';
import { followStoreys } from '../model/following';
import { pinGuard } from '../model/pins';
import { regenAttached } from '../walls/regen';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import type { ElementKind } from './element-types';

export interface LaidElement {
  id: number;
  guid: string;
  storey: number | null;
  typeKey?: string;
}

export interface LaidKind<T extends LaidElement, C extends object> {
  kind: ElementKind | 'room';
  drawn?: true; // has an outline of its own
  read(w: ModelWriter): readonly T[];
  change(w: ModelWriter, element: T, changes: C): void;
  /// The storey that is derived again with it; its own when absent.
  carrier?(w: ModelWriter, element: T): number | null;
}

const kinds: LaidKind<LaidElement, object>[] = [];

/// Each kind is only ever given its own elements and changes.
export const addLaid = <T extends LaidElement, C extends object>(kind: LaidKind<T, C>): void => void kinds.push(kind as unknown as LaidKind<LaidElement, object>);

export interface Laid extends LaidElement {
  kind: ElementKind | 'room';
  drawn?: true;
}

export const laidElements = (w: ModelWriter): Laid[] => kinds.flatMap(({ kind, drawn, read }) => read(w).map(({ id, guid, storey, typeKey }) => ({ id, guid, storey, typeKey, kind, drawn })));

/// Changes an element and gives the storey which is then derived again.
export function updateLaid(w: ModelWriter, guid: string, changes: object): { id: number; storey: number | null } {
  for (const { read, change, carrier } of kinds) {
    const found = read(w).find((each) => each.guid === guid);
    if (!found) continue;
    change(w, found, changes);
    return { id: found.id, storey: carrier ? carrier(w, found) : found.storey };
  }
  return refuse('model.err.gone');
}

/// Changes one or several and what follows them, as one undo step. A new name alone is no matter for a pin.
export const changeLaid = (guids: string | readonly string[], changes: object) =>
  op((w) => {
    const shaping = Object.keys(changes).some((name) => name !== 'number' && name !== 'name');
    const storeys = new Set<number>();
    const ids = [guids].flat().map((guid) => {
      const known = w.byGuid(guid);
      if (known !== null && shaping) pinGuard(w, known);
      const { id, storey } = updateLaid(w, guid, changes);
      if (storey !== null) storeys.add(storey);
      return id;
    });
    followStoreys(w, storeys);
    regenAttached(w);
    return { id: ids[0] ?? null, ids };
  });
