/// Placing a sketched stair as a family of its own.

import type { DrawKit } from '../plan/draw/kit';
import type { SketchedStair } from '../stairs/stair-sketch';
import { together } from '../write/together';
import { familyGroups } from './family-store';
import { importFamily, newKey, placeFamily } from './family-ops';
import { stairFamily, stairFamilyPlace } from './stair-family';
import './stair-wells';

/**
 * Writes the family and its first placement as one change. The key is made beforehand, so the
 * placement can name a family that the same change imports; the import therefore stands first.
 * Returns false without a level or when nothing was committed.
 */
export function placeStairFamily({ commit, level, t, writer, S, kb }: DrawKit, stair: SketchedStair): boolean {
  if (!level) return false;
  const w = writer();
  const names = new Set([...familyGroups(w).values()].map(({ name }) => name));
  let n = 1;
  // Takes the lowest free number: with 1 and 2 in use, the new stair gets 3.
  while (names.has(t('fam.stair.name', { n }))) n++;
  const family = stairFamily(stair, newKey(w), t('fam.stair.name', { n }));
  const made = commit(together([importFamily(family), placeFamily({ storey: level.guid, family: family.key, ...stairFamilyPlace(stair) })]), { label: family.name, verb: t('model.verb.drew') });
  if (made) S.reselect = () => [kb + made.id!];
  return !!made;
}
