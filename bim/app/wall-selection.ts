/// What the selection is to the wall tools: only walls that they can change, and whether those are of one type.

import type { Wall } from '../walls/wall';
import { wallType } from '../walls/wall-types';

export interface WallSelection {
  placing: boolean; // the wall tool is in hand
  supported: boolean;
  count: number; // walls among what is selected
  sameType: boolean;
  walls: Wall[];
}

export function wallSelection(all: readonly Wall[], selected: Iterable<number>, keyBase: number, tool?: string): WallSelection {
  const ids = new Set([...selected].map((key) => key - keyBase));
  const walls = all.filter(({ id }) => ids.has(id));
  const supported = walls.length > 0 && walls.length === ids.size && walls.every(({ assembly, typeKey, referenceIssue }) => (assembly ?? wallType(typeKey)) && !referenceIssue);
  const sameType = supported && walls.every(({ typeKey }) => typeKey === walls[0].typeKey);
  return { placing: tool === 'wall', supported, count: walls.length, sameType, walls };
}
