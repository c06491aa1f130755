/// Recorded walks: the path of a walker's eye, as text and at any of its seconds. Positions and directions are in the
/// model's IFC coordinates, in metres.

import type { Narration } from './narration';

export type Vec = [number, number, number];

export interface Sight {
  pos: Vec;
  dir: Vec; // unit
}

export interface SavedView extends Sight {
  name: string;
  fov: number; // degrees, upright
  look?: string; // and the hour, as `encodeLook` writes them; absent for the plain view
}

export interface WalkPoint extends Sight {
  t: number; // seconds from the start; they never go back
}

export interface Walk {
  name: string;
  pts: WalkPoint[];
  narration?: Narration;
}

export const MAX_WALK = 4800; // points: 20 minutes
export const DAY = 86_400; // seconds

const fixed = (digits: number) => (value: number) => String(Number(value.toFixed(digits)));

/// "t x y z dx dy dz;…"
export const encodeWalk = (points: readonly WalkPoint[]): string =>
  points.map(({ t, pos, dir }) => [fixed(2)(t), ...pos.map(fixed(3)), ...dir.map(fixed(4))].join(' ')).join(';');

/// The points that read well, or null when they make no walk.
export function decodeWalk(text: string | null | undefined): WalkPoint[] | null {
  const points: WalkPoint[] = [];
  for (const part of (text ?? '').split(';')) {
    if (points.length >= MAX_WALK) break;
    const numbers = part.trim().split(/\s+/).map((word) => (word ? Number(word) : NaN));
    if (numbers.length !== 7 || !numbers.every(Number.isFinite)) continue;
    const [t, x, y, z, ...way] = numbers;
    const dir = unit(way as Vec);
    if (t < (points.at(-1)?.t ?? -Infinity) || t > DAY || !dir) continue;
    points.push({ t, pos: [x, y, z], dir });
  }
  return points.length >= 2 ? points : null;
}

/// The camera of a walk after so many seconds.
export function viewAt({ pts }: Pick<Walk, 'pts'>, t: number): Sight {
  const [first, last] = [pts[0], pts[pts.length - 1]];
  const only = ({ pos, dir }: WalkPoint): Sight => ({ pos: [...pos], dir: [...dir] });
  if (t <= first.t) return only(first);
  if (t >= last.t) return only(last);
  const next = pts.findIndex((point) => point.t >= t);
  const [a, b] = [pts[next - 1], pts[next]];
  const part = (t - a.t) / Math.max(b.t - a.t, 1e-6);
  return { pos: mix(a.pos, b.pos, part), dir: unit(mix(a.dir, b.dir, part)) ?? [...b.dir] };
}

const mix = (a: Vec, b: Vec, part: number) => a.map((value, axis) => value + (b[axis] - value) * part) as Vec;

export function unit(way: Vec): Vec | null {
  const length = Math.hypot(...way);
  return length > 1e-9 ? (way.map((value) => value / length) as Vec) : null;
}
