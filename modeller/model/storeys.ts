/// The levels of a building, for what goes on to one.

import { cleanText } from './stored';

export interface Storey {
  name: string;
  elevation: number; // m
}

const MOST = 200;
const FARTHEST = 1_000_000; // m
const NEAR = 0.1; // m that something may begin below the level that it stands on

/// Reads a list from the lowest level to the highest. Of two at one elevation the first stays.
export function cleanStoreys(given: unknown): Storey[] {
  const kept: Storey[] = [];
  for (const each of Array.isArray(given) ? given.slice(0, MOST) : []) {
    const { name, elevation } = (typeof each === 'object' && each !== null ? each : {}) as Record<keyof Storey, unknown>;
    const own = cleanText(name, 80);
    if (!own || typeof elevation !== 'number' || !(Math.abs(elevation) <= FARTHEST) || kept.some((other) => Math.abs(other.elevation - elevation) <= 1e-6)) continue;
    kept.push({ name: own, elevation });
  }
  return kept.sort((a, b) => a.elevation - b.elevation);
}

/// The level on which something stands that begins at a height.
export const storeyAt = (storeys: readonly Storey[], z: number): Storey => storeys.findLast(({ elevation }) => elevation <= z + NEAR) ?? storeys[0];
