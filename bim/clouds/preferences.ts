/// How the person looks at clouds, on this device.

import type { ColorMode } from '../../formats/clouds/display';

export interface CloudPreferences {
  mode: ColorMode;
  budget: number; // points
  size: number; // of the points, times the one that closes their gaps
  thick: number; // m, of the slab
}

export const BUDGETS = [1_000_000, 2_000_000, 5_000_000, 10_000_000] as const;
export const MODES: readonly ColorMode[] = ['rgb', 'single', 'class', 'intensity', 'height'];
const USUAL: CloudPreferences = { mode: 'rgb', budget: 5_000_000, size: 1, thick: 0.2 };
const KEY = 'halvyn.clouds';

export function readPreferences(): CloudPreferences {
  let kept: Partial<CloudPreferences> = {};
  try {
    kept = JSON.parse(localStorage.getItem(KEY) ?? '{}') ?? {};
  } catch {
    // as usual, then
  }
  const within = (value: unknown, low: number, high: number, otherwise: number) => (typeof value === 'number' && value >= low && value <= high ? value : otherwise);
  return {
    mode: MODES.includes(kept.mode!) ? kept.mode! : USUAL.mode,
    budget: BUDGETS.find((each) => each === kept.budget) ?? USUAL.budget,
    size: within(kept.size, 0.25, 4, USUAL.size),
    thick: within(kept.thick, 0.01, 10, USUAL.thick),
  };
}

export function keepPreferences(preferences: CloudPreferences): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(preferences));
  } catch {
    // they hold for this visit
  }
}
