/// What the pointer catches, and the angles and lengths at which a drawn line is kept. Remembered from visit to
/// visit; whoever changes it tells the page, so that the plan and every form follow.

export type CaughtKind = 'end' | 'mid' | 'cross' | 'line';

export interface SnapSettings {
  kinds: Record<CaughtKind, boolean>;
  steps: boolean; // lines are kept at whole steps of the angle
  angle: number; // degrees
  length: 'auto' | number; // mm that free lengths are rounded to; 0 for not at all, "auto" by the scale
}

export const CAUGHT_KINDS: readonly CaughtKind[] = ['end', 'mid', 'cross', 'line'];
export const ANGLES: readonly number[] = [5, 10, 15, 30, 45, 90];
export const SNAP_EVENT = 'halvyn-workstyle';

const KEY = 'halvyn.snaps';
let unstored: SnapSettings | null = null;

export function readSnaps(): SnapSettings {
  if (unstored) return unstored;
  let kept: Partial<Record<keyof SnapSettings, unknown>> = {};
  try {
    const value: unknown = JSON.parse(localStorage.getItem(KEY) ?? 'null');
    if (typeof value === 'object' && value !== null) kept = value;
  } catch {
    // a broken record reads as none
  }
  const kinds = (typeof kept.kinds === 'object' && kept.kinds !== null ? kept.kinds : {}) as Record<string, unknown>;
  const number = (value: unknown, least: number, most: number) => typeof value === 'number' && value >= least && value <= most;
  return {
    kinds: Object.fromEntries(CAUGHT_KINDS.map((kind) => [kind, kinds[kind] !== false])) as SnapSettings['kinds'],
    steps: kept.steps !== false,
    angle: number(kept.angle, 1, 90) ? (kept.angle as number) : 45,
    length: number(kept.length, 0, 1e5) ? (kept.length as number) : 'auto',
  };
}

export function changeSnaps(change: Partial<SnapSettings>): void {
  const next = { ...readSnaps(), ...change };
  unstored = null;
  try {
    localStorage.setItem(KEY, JSON.stringify(next));
  } catch {
    unstored = next; // it then holds until the page closes
  }
  dispatchEvent(new Event(SNAP_EVENT));
}
