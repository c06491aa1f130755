/// How far a section box round a selection stands off it: one of the person's settings, in millimetres.

import { appKey } from '../../../shell/dialogs/settings';

const KEY = appKey('halvyn');
const USUAL = 300;
const MOST = 100_000;

export function readBoxMargin(): number {
  const { boxMargin } = record();
  return usable(boxMargin) ? boxMargin : USUAL;
}

/// False when it is no margin; then the one in force stays.
export function keepBoxMargin(boxMargin: number): boolean {
  if (!usable(boxMargin)) return false;
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...record(), boxMargin }));
  } catch {
    // a private window keeps no settings
  }
  return true;
}

const usable = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= MOST;

function record(): Record<string, unknown> {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    return typeof kept === 'object' && kept ? { ...kept } : {};
  } catch {
    return {};
  }
}
