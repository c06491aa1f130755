/// How far a section box round a selection stands off it: one of the person's settings, in millimetres.

import { keepSetting, readSetting } from '../../../shell/dialogs/settings';

const USUAL = 300;
const MOST = 100_000;

export function readBoxMargin(): number {
  const margin = readSetting('halvyn', 'boxMargin');
  return usable(margin) ? margin : USUAL;
}

/// False when it is no margin; then the one in force stays.
export function keepBoxMargin(margin: number): boolean {
  if (!usable(margin)) return false;
  keepSetting('halvyn', 'boxMargin', margin);
  return true;
}

const usable = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= MOST;
