/// Lamps of the model.

import type { Vec3 } from '../geometry/vec';
import { length, unit } from '../geometry/vec';
import { cleanText, isColor, isPoint } from './stored';

/**
 * The type of a lamp's kind and the check in cleanLight both come from this list, so a kind added
 * here is accepted by both.
 */
export const LIGHT_KINDS = ['point', 'spot', 'area'] as const;

export interface Light {
  kind: (typeof LIGHT_KINDS)[number];
  p: Vec3;
  dir: Vec3; // of length 1
  color: string;
  lumens: number;
  angle: number; // degrees, the whole cone of a spot
  size: [number, number]; // m
  on: boolean;
  name: string;
}

/// How spots show their beams in the air.
export interface Beams {
  cap: number; // m
}

/**
 * Infinity counts as a number and ends at a limit; NaN and what is no number give the default.
 */
const within = (value: unknown, least: number, most: number, otherwise: number): number => (typeof value === 'number' && !Number.isNaN(value) ? Math.max(least, Math.min(most, value)) : otherwise);

/**
 * Only an unknown kind or a missing place loses the lamp. Other fields are mended one by one, so a
 * bad colour doesn't cost the rest.
 */
export function cleanLight(given: unknown): Light | null {
  const { kind, p, dir, color, lumens, angle, size, on, name } = (typeof given === 'object' && given !== null ? given : {}) as Record<keyof Light, unknown>;
  const known = LIGHT_KINDS.find((each) => each === kind);
  if (!known || !isPoint(p)) return null;
  // Stands in for a size that isn't a pair. Within a pair, a bad side becomes 0.6 for every kind.
  const side = known === 'area' ? 0.6 : 0.06;
  return {
    kind: known,
    p: [...p],
    dir: isPoint(dir) && length(dir) > 1e-9 ? unit(dir) : [0, 0, -1],
    color: isColor(color) ? color.toLowerCase() : '#ffe7c4',
    lumens: Math.round(within(lumens, 1, 200_000, 800)),
    angle: Math.round(within(angle, 5, 170, 60)),
    size: Array.isArray(size) && size.length === 2 ? [within(size[0], 0.02, 20, 0.6), within(size[1], 0.02, 20, 0.6)] : [side, side],
    on: on !== false,
    name: cleanText(name, 80),
  };
}

/**
 * A cap at or beyond the limits gives null and isn't moved to the nearest one, unlike a lamp's
 * numbers.
 */
export function cleanBeams(given: unknown): Beams | null {
  const cap = (given as Partial<Beams> | null)?.cap;
  return typeof cap === 'number' && cap > 0 && cap < 1000 ? { cap } : null;
}
