/// Doors and windows as the plan shows them: those it cuts with their symbol, those above it dashed. An unchanged
/// one keeps its picture.

import { openingSymbol } from '../openings/symbols';
import type { Opening, Wall } from '../wall';
import type { SceneSymbol } from '../../plan/scene/scene';

const known = new WeakMap<Opening, { wall: Wall; cut: number; symbols: SceneSymbol[] }>();

export function openingPicture(opening: Opening, wall: Wall, keyBase: number, cut: number): SceneSymbol[] {
  const before = known.get(opening);
  if (before?.wall === wall && before.cut === cut) return before.symbols;
  const symbols = pictureOf(opening, wall, keyBase, cut);
  known.set(opening, { wall, cut, symbols });
  return symbols;
}

function pictureOf(opening: Opening, wall: Wall, keyBase: number, cut: number): SceneSymbol[] {
  const { id, guid, kind, sill, height } = opening;
  if (sill + height <= cut) return [];
  const whole = openingSymbol(opening, wall);
  const symbol: SceneSymbol = { key: keyBase + id, guid, opening: kind, poly: whole.poly };
  if (sill < cut) return [{ ...symbol, ...whole }];
  return [{ ...symbol, dashed: whole.poly.map((p, i) => [...p, ...whole.poly[(i + 1) % whole.poly.length]]) }];
}
