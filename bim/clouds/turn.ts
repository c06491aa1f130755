/// Which of a file's axes is up, and how the cloud is turned about the vertical and tilted to stand level. Scanners
/// and the programs that write clouds don't agree on it. The turn is kept by file, so that it opens the same way.

import { apply, I4, mul, rotation, translation, type Matrix } from '../ifc/geometry/math';

export type UpAxis = 'z' | 'y' | 'x' | '-z' | '-y' | '-x';

export interface Turn {
  up: UpAxis;
  angle: number; // degrees about the vertical, −180 … 180
  tiltX: number; // degrees about the first axis, −45 … 45
  tiltY: number; // about the second
}

export const NO_TURN: Turn = Object.freeze({ up: 'z', angle: 0, tiltX: 0, tiltY: 0 });

/// From the file's axes into axes whose third is up; all of them turn and none mirrors.
export const UP: Readonly<Record<UpAxis, Matrix>> = {
  z: I4,
  '-z': [1, 0, 0, 0, 0, -1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1],
  y: [1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1],
  '-y': [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1],
  x: [0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 0, 1],
  '-x': [0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 1],
};

const KEY = 'halvyn.clouds.turns';
const KEEP = 50;

export function normalizeTurn(turn: Partial<Turn> | null | undefined): Turn {
  const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? Math.round(value * 1000) / 1000 : 0);
  const tilt = (value: unknown) => Math.max(-45, Math.min(45, number(value)));
  const around = number(turn?.angle) % 360;
  return {
    up: turn?.up && Object.hasOwn(UP, turn.up) ? turn.up : 'z',
    angle: around > 180 ? around - 360 : around <= -180 ? around + 360 : around,
    tiltX: tilt(turn?.tiltX),
    tiltY: tilt(turn?.tiltY),
  };
}

export function isTurned(turn: Turn): boolean {
  const { up, angle, tiltX, tiltY } = normalizeTurn(turn);
  return up !== 'z' || !!(angle || tiltX || tiltY);
}

/// The cloud turns about its own middle, which stays where it is.
export function turnMatrix(turn: Partial<Turn>, min: readonly number[], max: readonly number[]): number[] {
  const { up, angle, tiltX, tiltY } = normalizeTurn(turn);
  const about = (axis: readonly number[], degrees: number) => rotation(axis, (degrees * Math.PI) / 180);
  const R = mul(about([0, 0, 1], angle), mul(about([0, 1, 0], tiltY), about([1, 0, 0], tiltX)));
  const middle = [0, 1, 2].map((k) => ((min[k] || 0) + (max[k] || 0)) / 2);
  const c = apply(UP[up], middle[0], middle[1], middle[2]);
  const turned = apply(R, ...c);
  return mul(translation(c[0] - turned[0], c[1] - turned[1], c[2] - turned[2]), mul(R, UP[up]));
}

/// A file's name without its ending.
export const stemOf = (name: string): string => name.replace(/^.*[\\/]/, '').replace(/\.[^.]*$/, '').trim();

export function loadTurn(fileName: string): Turn {
  return normalizeTurn(kept()[stemOf(fileName)]);
}

export function saveTurn(fileName: string, turn: Turn): void {
  const { [stemOf(fileName)]: _, ...others } = kept();
  const all = Object.entries(isTurned(turn) ? { ...others, [stemOf(fileName)]: normalizeTurn(turn) } : others);
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(all.slice(-KEEP))));
  } catch {
    // the turn then lasts for this visit
  }
}

function kept(): Record<string, Turn> {
  try {
    const value: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, Turn>) : {};
  } catch {
    return {};
  }
}
