/// A roof with the walls under its gables, and under sides of another pitch, going up to it, as one undo step.

import { refuse } from '../../base/refusal';
import { isPinned } from '../model/pins';
import { regenWalls } from '../walls/regen';
import { applyShape } from '../walls/shapes/shape-ops';
import { readWalls } from '../walls/wall-model';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { readLevels } from '../model/levels';
import { loopReader } from '../walls/loops/storey-loops';
import { edgeKinds, type EdgeKind } from './roof-edges';
import './roof-surfaces'; // what the walls go up to
import { addRoof, placedRoof, readRoofs, type NewRoof, type Roof } from './roofs';

export const placeRoofOnWalls = (spec: NewRoof) =>
  op((w) => {
    const made = addRoof(w, spec);
    closeGables(w, readRoofs(w).find(({ id }) => id === made.id)!);
    return made;
  });

/// Lets the walls under a roof's gables go up to it, after its edges were changed.
export const wallsUpToGables = (guid: string) =>
  op((w) => {
    const roof = readRoofs(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    closeGables(w, roof);
    return { id: roof.id, ids: [roof.id] };
  });

function closeGables(w: ModelWriter, roof: Roof): void {
  const levels = readLevels(w);
  const loopsOf = loopReader(w, levels);
  const placed = placedRoof(roof, levels, loopsOf);
  if (!placed) return;
  const edges = edgeKinds(placed.outline.poly, loopsOf(placed.wallsLv.id).walls, roof);
  // the eaves are level, so a side that rises otherwise than the roof passes its wall lower or higher
  const apart = (edge: EdgeKind) => edge.kind === 'pitch' && !roof.shape && ((edge.pitch ?? roof.pitch) !== roof.pitch || edge.overhang !== roof.overhang);
  const reaching = new Set(edges.flatMap((edge) => (edge.wall && (edge.kind === 'gable' || apart(edge)) ? [edge.wall] : [])));
  // those that somebody shaped, or that go up to something else already, stay as they are
  const walls = readWalls(w).filter(({ guid, shape, id }) => reaching.has(guid) && !shape?.attachTop && !shape?.profile?.top && !isPinned(w, id));
  for (const wall of walls) applyShape(w, wall, { attachTop: roof.guid });
  for (const storey of new Set(walls.map((wall) => wall.storey))) regenWalls(w, storey);
}
