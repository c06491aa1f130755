/// Doors and windows as the plan shows them. An unchanged one keeps its picture.

import { openingSymbol } from '../../walls/openings/symbols';
import type { Opening, Wall } from '../../walls/wall';
import type { SceneSymbol } from './scene';

const known = new WeakMap<Opening, { wall: Wall; symbol: SceneSymbol }>();

export function openingPicture(opening: Opening, wall: Wall, keyBase: number): SceneSymbol {
  const before = known.get(opening);
  if (before?.wall === wall) return before.symbol;
  const { id, guid, kind } = opening;
  const symbol: SceneSymbol = { key: keyBase + id, guid, opening: kind, ...openingSymbol(opening, wall) };
  known.set(opening, { wall, symbol });
  return symbol;
}
