/// The model's elements as records with their kind, by line id, for reading back how they were made.

import { readDrawnFloors } from '../../floors/drawn-floors';
import { readBeams } from '../../structure/beams';
import { readColumns } from '../../structure/columns';
import type { DrawKit } from '../../plan/draw/kit';
import type { SimilarPicks, SimilarRecord } from './create-similar';

/**
 * Later passes overwrite earlier ones, so where two lists hold the same id, the record set last
 * stands.
 */
export function elementsHere({ S, writer }: DrawKit): Map<number, SimilarRecord> {
  const found = new Map<number, SimilarRecord>();
  const { data } = S;
  if (!data) return found;
  const w = writer();
  for (const wall of data.walls) found.set(wall.id, { ...wall, kind: 'wall' });
  // No kind is set here: the opening's own one decides which reader it gets.
  for (const opening of data.openings) found.set(opening.id, { ...opening });
  const { spaces, floors, ceilings, roofs } = data.derived;
  // Each part's id leads to a record with the floor's guid. The floor's own kind moves to
  // floorKind, since 'floor' takes its place.
  for (const floor of floors) for (const id of [floor.id, ...floor.parts]) found.set(id, { ...floor, kind: 'floor', floorKind: floor.kind });
  for (const floor of readDrawnFloors(w)) found.set(floor.id, { ...floor, kind: 'floor', floorKind: floor.kind, drawn: true });
  for (const column of readColumns(w)) found.set(column.id, { ...column, kind: 'column' });
  for (const beam of readBeams(w)) found.set(beam.id, { ...beam, kind: 'beam' });
  for (const [kind, list] of [['room', spaces], ['ceiling', ceilings], ['roof', roofs]] as const) {
    for (const { id, parts, guid, storey, seed } of list) for (const each of [id, ...parts]) found.set(each, { kind, guid, storey, seed });
  }
  return found;
}

export function picksHere(kit: DrawKit): SimilarPicks {
  const keys = kit.selectedKeys();
  const here = keys.length ? elementsHere(kit) : new Map<number, SimilarRecord>();
  // Selection keys are line ids shifted by kit.kb; a key without a record stays undefined and
  // counts as foreign.
  const all = keys.map((key) => here.get(key - kit.kb));
  // One record for each guid, so a floor picked together with its parts is one element, while
  // picks still counts all the keys.
  const elements = [...new Map(all.filter((each) => each !== undefined).map((each) => [each.guid, each])).values()];
  return { elements, foreign: all.filter((each) => !each).length, picks: keys.length };
}
