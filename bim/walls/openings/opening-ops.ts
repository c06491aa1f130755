/// The operations that place, change and remove what stands in walls, each one undo step.

import { refuse } from '../../../base/refusal';
import type { LibraryItem } from '../../write/library-item';
import { op, type Operation, type OpResult } from '../../write/operation';
import type { ItemOptions } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { settleFor } from '../settle';
import type { Wall, WallOpening } from '../wall';
import { deleteWalls, lintelOf } from '../wall-edit';
import { readWalls } from '../wall-model';
import { checkOpening, putOpening, readWallOpenings, writeHole, type HoleSpec } from './holes';
import { deleteNiches } from './niches';
import { readOpenings } from './opening-records';
import { DOOR_TYPES, WINDOW_TYPES } from './opening-types';
import { addOpening, deleteOpenings, updateOpening, type OpeningChanges, type OpeningSpec } from './opening-writer';

/**
 * Builds the operations for doors, windows, niches and holes. The functions callers use do not
 * touch the model themselves: they return an operation whose callback gets the writer and does its
 * lookups there, so it sees the model as it is when it runs. Records are found by GlobalId, handed
 * to the writing functions of the neighbouring modules, and the result names the elements
 * concerned. Where one thing replaces another, its place is read first, then the old one is
 * dropped, then the new one is made.
 */
type Made = Operation<OpResult & { made: Map<string, number> }>;

export function placeOpening(spec: OpeningSpec): Made {
  const given = { ...spec };
  return op((w) => {
    const { id } = addOpening(w, given);
    return { id, ids: [id] };
  });
}

/// The same with a door or window of the library.
export function placeLibraryOpening(item: LibraryItem, spec: OpeningSpec, options: ItemOptions = {}): Made {
  const given = { ...spec };
  return op((w) => {
    // The type is resolved inside the callback, so anything written for it belongs to the same
    // undo step. It stands last in the object and so wins over a `library` in the spec.
    const { id } = addOpening(w, { ...given, library: { typeId: w.typeFor(item, options).id } });
    return { id, ids: [id] };
  });
}

export const changeOpening = (guid: string, changes: OpeningChanges): Operation => changeOpenings([guid], changes);

export function changeOpenings(guids: readonly string[], changes: OpeningChanges): Operation {
  const given = { ...changes };
  return op((w) => {
    for (const guid of guids) updateOpening(w, guid, given);
    // Looked up after the updates; guids that lead to no element drop out. An empty list gives a
    // null `id`.
    const ids = guids.flatMap((guid) => w.byGuid(guid) ?? []);
    return { id: ids[0] ?? null, ids };
  });
}

export const removeOpenings = (guids: readonly string[]): Operation => removeFromWalls({ openings: guids });

/// Removes walls with all that stands in them, and doors, windows and niches.
export function removeFromWalls({ walls = [], openings = [] }: { walls?: readonly string[]; openings?: readonly string[] }): Operation {
  return op((w) => {
    deleteOpenings(w, openings);
    // Doors, windows and niches arrive in one list, and deleteNiches picks out the guids that are
    // niches. The test spares an empty list the reading of all walls.
    if (openings.length) deleteNiches(w, openings);
    // Deleting the walls tells which storeys to settle, so this has to come last.
    settleFor(w, deleteWalls(w, walls).storeys);
    return { id: null, ids: [] };
  });
}

// Holes

const wallOf = (w: ModelWriter, guid: string): Wall => readWalls(w).find((wall) => wall.guid === guid) ?? refuse('model.err.nowall');

/**
 * One reading of the walls serves both lookups, since the hole names its wall by `id`.
 */
function holeOf(w: ModelWriter, guid: string): { hole: WallOpening; wall: Wall } {
  const walls = readWalls(w);
  const hole = readWallOpenings(w, walls).find((each) => each.guid === guid) ?? refuse('model.err.noopening');
  return { hole, wall: walls.find(({ id }) => id === hole.wall) ?? refuse('model.err.nowall') };
}

function dropHoles(w: ModelWriter, ids: readonly number[]): void {
  // The lintels are found through the opening's id, so they must be collected before the holes go.
  // Both are then dropped in one call.
  const lintels = ids.flatMap((id) => lintelOf(w, id) ?? []);
  if (ids.length) w.dropProduct([...ids, ...lintels]);
}

export function addWallOpening({ wall: host, ...spec }: Omit<HoleSpec, 'sill'> & { wall: string; sill?: number }): Made {
  return op((w) => {
    const wall = wallOf(w, host);
    // Without a sill the hole starts at the wall's base. A given 0 is kept, as `??` replaces only
    // null and undefined.
    const id = putOpening(w, wall, { ...spec, sill: spec.sill ?? wall.baseOffset });
    return { id, ids: [id] };
  });
}

export function changeWallOpening(guid: string, changes: Partial<HoleSpec>): Operation {
  const given = { ...changes };
  return op((w) => {
    const { hole, wall } = holeOf(w, guid);
    // For a round hole of 800, a changed height of 900 leaves the width as it was, so the height
    // is taken for both. If both sizes change, the width wins. A change that gives another head
    // frees the two sizes.
    const next = { ...hole, ...given };
    // a round one stays round, whichever of its sizes is changed
    if (hole.head?.kind === 'circle' && next.head?.kind === 'circle') next.width = next.height = Math.abs(next.width - hole.width) > 0.5 ? next.width : next.height;
    // Checked before writing, on the merged record, so the old values count together with the
    // changed ones.
    checkOpening(wall, next);
    writeHole(w, hole.id, wall, next);
    return { id: hole.id, ids: [hole.id] };
  });
}

export function removeWallOpenings(guids: readonly string[]): Operation {
  return op((w) => {
    dropHoles(w, readWallOpenings(w).filter(({ guid }) => guids.includes(guid)).map(({ id }) => id));
    return { id: null, ids: [] };
  });
}

/// Turns a hole into a door or window of the same size.
export function openingToElement(guid: string, kind: string): Made {
  return op((w) => {
    const { hole, wall } = holeOf(w, guid);
    // The hole and its lintel go first, so that the wall does not hold two openings in one place.
    // The record read above still has the size and place.
    dropHoles(w, [hole.id]);
    // Any kind other than "window" gives a door. Only the key comes from the type; the sizes stay
    // those of the hole.
    const type = kind === 'window' ? WINDOW_TYPES[0] : DOOR_TYPES[0];
    const { offset, width, height, sill } = hole;
    const { id } = addOpening(w, { wall: wall.guid, typeKey: type.key, offset, width, height, sill });
    return { id, ids: [id] };
  });
}

/// Turns doors and windows into plain holes.
export function elementsToOpenings(guids: readonly string[]): Made {
  return op((w) => {
    const walls = readWalls(w);
    const openings = readOpenings(w, null, walls).filter(({ guid }) => guids.includes(guid));
    if (!openings.length) refuse('model.err.noopening');
    // The records in `openings` outlive this and still give the places for the holes below.
    deleteOpenings(w, openings.map(({ guid }) => guid));
    const made = openings.map(({ wall: host, offset, width, height, sill }) => {
      const wall = walls.find(({ id }) => id === host) ?? refuse('model.err.nowall');
      // A sill below the wall's foot is raised to it: 0 in a wall with a base offset of 100
      // becomes 100, while the height stays.
      return putOpening(w, wall, { offset, width, height, sill: Math.max(sill, wall.baseOffset) });
    });
    return { id: made[0], ids: [] };
  });
}
