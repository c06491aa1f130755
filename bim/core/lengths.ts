/// Lengths in the panels: the display unit in force, and its reader and writer.

import type { DisplayUnit } from '../../shell/units/display';
import { UNITS_EVENT } from '../../shell/units/preferences';
import { getDisplayUnits, lengthHooks, setDisplayUnits } from './units';

export const displayUnit = getDisplayUnits;

/// The unit in force from now on; everything that shows lengths hears of it.
export function setDisplayUnit(unit: DisplayUnit): void {
  setDisplayUnits(unit);
  dispatchEvent(new Event(UNITS_EVENT));
}

const hooks = lengthHooks(displayUnit);
export const lengths = {
  ...hooks,
  // feet and inches carry their marks inside
  mark: () => (displayUnit() === 'ftin' ? '' : hooks.mark()),
};
