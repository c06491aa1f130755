/// How walls are drawn and measured, remembered in the browser. Other tools keep settings of their own in the
/// same record, so what is not known here stays as it is.

import type { MeasureLine } from '../square';

export interface WallChoices {
  split: 'free' | 'joined'; // whether the two parts of a split wall stay joined
  from: MeasureLine; // the line on which lengths are measured
  dims: 'all' | 'selected'; // which walls show their lengths
}

const KEY = 'halvyn.walls';
const LINES: readonly unknown[] = ['center', 'inside', 'outside'];

export function readWallChoices(): WallChoices {
  const { split, from, dims } = record();
  return {
    split: split === 'free' ? 'free' : 'joined',
    from: LINES.includes(from) ? (from as MeasureLine) : 'outside',
    dims: dims === 'all' ? 'all' : 'selected',
  };
}

export function keepWallChoices(changes: Partial<WallChoices>): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...record(), ...changes }));
  } catch {
    // they then hold until the page closes
  }
}

function record(): Record<string, unknown> {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? 'null');
    return typeof kept === 'object' && kept !== null && !Array.isArray(kept) ? (kept as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}
