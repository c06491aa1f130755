/// Doors and windows of families. Their types are the family's sizes, so one that is made wider moves to another size;
/// one that follows its wall's thickness, or has values of its own, has a shape of its own.

import { instanceValues, mirrored, sizeKey, usesOf, WALL, type FamilyRecipe, type Values } from '../../engines/family';
import { libraryOf, readOpenings } from '../walls/openings/opening-records';
import { openingFamilies, writeOpening } from '../walls/openings/opening-writer';
import type { Opening } from '../walls/wall';
import { readWalls } from '../walls/wall-model';
import type { ModelWriter } from '../write/writer';
import { representations } from './family-body';
import { built, evalCtx, familyFor, sizeOfType, sizeTypeFor, type SizeType } from './family-store';

const followsWall = (family: FamilyRecipe) => usesOf(family, 'WallThickness').length > 0;

openingFamilies.sized = (w, record) => {
  const family = familyFor(w, record.family);
  if (family?.host !== 'wall') return record;
  const size = sizeFor(w, family, record);
  return { ...record, ...sized(w, size), typeId: size.id };
};

const sized = (w: ModelWriter, { id, name, values }: SizeType): Pick<Opening, 'values' | 'sizeName' | 'library'> => ({ values, sizeName: name, library: libraryOf(w, id) });

/// The size that an opening has now: mostly the one it had.
function sizeFor(w: ModelWriter, family: FamilyRecipe, { typeId, values, width, height }: Opening): SizeType {
  const wanted = { ...(values as Values), Width: width, Height: height };
  const known = typeId === null ? null : sizeOfType(w, typeId);
  return known?.family.key === family.key && sizeKey(family, known.size.values) === sizeKey(family, wanted) ? known.size : sizeTypeFor(w, family, wanted);
}

openingFamilies.shape = (w, record, thickness) => {
  const family = familyFor(w, record.family);
  if (family?.host !== 'wall') return null;
  const own = Object.keys(record.instance).length > 0;
  if (!own && !(followsWall(family) && Math.abs(thickness - WALL) > 0.01)) return null;
  const ev = built(family, { ...(record.values as Values), ...instanceValues(family, record.instance as Values) }, evalCtx(w, thickness));
  let solids = [...ev.solids.values()];
  if (record.hand === 'b') solids = solids.map((solid) => mirrored(solid, 'x', record.width));
  if (record.face === 'right') solids = solids.map((solid) => mirrored(solid, 'y', 0));
  return representations(w, { ...ev, solids: new Map(solids.map((solid) => [solid.id, solid])) }, { ...family, symbol: undefined });
};

/// The doors and windows of a family, written again in their walls.
export function regenFamilyOpenings(w: ModelWriter, key: string): number[] {
  const walls = readWalls(w);
  const own = readOpenings(w, null, walls).filter(({ family, foreign }) => family === key && !foreign);
  const byId = new Map(walls.map((wall) => [wall.id, wall]));
  for (const record of own) writeOpening(w, { id: record.id, opening: record.openingId }, record, byId.get(record.wall)!);
  return own.map(({ id }) => id);
}
