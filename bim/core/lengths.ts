/// Lengths in the panels: the display unit in force, and its reader and writer.

import type { DisplayUnit } from '../../shell/units/display';
import { UNITS_EVENT } from '../../shell/units/preferences';
import { getDisplayUnits, lengthHooks, parseLen, setDisplayUnits } from './units';

export const displayUnit = getDisplayUnits;
export const parseLength = (text: string, unit: DisplayUnit = displayUnit()): number => parseLen(text.replace(/(\d)[\s\u00a0](?=\d{3}\b)/g, '$1'), unit);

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
  parse: (text: string) => parseLength(text),
};
