/// Where a component stands when it is put on a face: on a floor, against a wall, under a ceiling.

import { add, cross, dot, length, scale, sub, unit, type Vec3 } from './vec';

export const GROUNDS = ['floor', 'wall', 'ceiling', 'any'] as const;

export interface Stands {
  on: (typeof GROUNDS)[number];
  back: 'x' | 'y' | 'z'; // its own axis that points out of the face; its least side lies against it
}

const FLAT = 1e-6; // of a unit vector, that is as good as nothing
const LEVEL = Math.cos(Math.PI / 6); // of the tilt up to which a floor is one

/// The setting for a kind of ground: what hangs on a wall keeps its height upright.
export const standsFor = (on: Stands['on']): Stands => ({ on, back: on === 'wall' ? 'y' : 'z' });

export function cleanStands(given: unknown): Stands | null {
  const { on, back } = (typeof given === 'object' && given !== null ? given : {}) as Record<keyof Stands, unknown>;
  const known = GROUNDS.find((each) => each === on);
  return known && (back === 'x' || back === 'y' || back === 'z') ? { on: known, back } : null;
}

/// Whether a face that looks along `n` is of a kind.
export function faceOk(on: Stands['on'], n: Vec3, up: Vec3): boolean {
  const lift = dot(n, up);
  if (on === 'any') return true;
  return on === 'floor' ? lift > LEVEL : on === 'ceiling' ? lift < -LEVEL : Math.abs(lift) < 1 - LEVEL;
}

export interface Frame {
  cols: [Vec3, Vec3, Vec3]; // where the component's x, y and z go
  level: boolean;
}

export function frameOn(n: Vec3, up: Vec3, back: Stands['back'], side: Vec3): Frame {
  const a = 'xyz'.indexOf(back);
  const b = back === 'z' ? 1 : 2;
  const c = 3 - a - b;
  const out = unit(n);
  const within = (v: Vec3) => sub(v, scale(out, dot(v, out)));
  // so that the frame keeps its handedness
  const s = (b - a + 3) % 3 === 1 ? 1 : -1;
  const cols: [Vec3, Vec3, Vec3] = [out, out, out];
  const upward = within(up);
  const level = length(upward) < FLAT;
  if (level) {
    const along = within(side);
    cols[c] = unit(length(along) < FLAT ? within([0, 1, 0]) : along);
    cols[b] = scale(cross(cols[c], out), s);
  } else {
    cols[b] = unit(upward);
    cols[c] = scale(cross(out, cols[b]), s);
  }
  return { cols, level };
}

/// Puts the middle of the component's back on a point of the face.
export function standMatrix({ min, max }: { min: Vec3; max: Vec3 }, { back }: Stands, n: Vec3, up: Vec3, side: Vec3, hit: Vec3): number[] {
  const { cols } = frameOn(n, up, back, side);
  const at = cols.reduce((p, column, k) => add(p, column, -('xyz'[k] === back ? min[k] : (min[k] + max[k]) / 2)), hit);
  return [...cols.flatMap((column) => [...column, 0]), ...at, 1];
}
