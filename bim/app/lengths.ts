/// Lengths in the panels: the display unit in force, and its reader and writer.

import type { DisplayUnit } from '../../shell/units/display';
import { UNITS_EVENT } from '../../shell/units/preferences';
import { getDisplayUnits, lengthHooks, parseLen, readAsWritten, setDisplayUnits } from '../plan/units/lengths';
import { lengthUnitOf } from './length-unit';
import type { ModelEntry } from './state';

export const displayUnit = getDisplayUnits;
export const parseLength = (text: string, unit: DisplayUnit = displayUnit()): number => parseLen(text.replace(/(\d)[\s\u00a0](?=\d{3}\b)/g, '$1'), unit);

/// The unit in force from now on; everything that shows lengths hears of it.
export function setDisplayUnit(unit: DisplayUnit): void {
  setDisplayUnits(unit);
  dispatchEvent(new Event(UNITS_EVENT));
}

/// A metric model is read in millimetres and one in feet in feet and inches, until the person chooses a unit.
export function readInUnitsOf(entry: ModelEntry | null): void {
  const mm = entry ? lengthUnitOf(entry.ifc.api, entry.ifc.mid).mm : null;
  const feet = mm !== null && [25.4, 304.8, 914.4].some((size) => Math.abs(mm / size - 1) < 1e-4);
  readAsWritten(mm === null ? null : feet ? 'ftin' : 'mm');
  dispatchEvent(new Event(UNITS_EVENT));
}

const hooks = lengthHooks(displayUnit);
export const lengths = {
  ...hooks,
  // feet and inches carry their marks inside
  mark: () => (displayUnit() === 'ftin' ? '' : hooks.mark()),
  parse: (text: string) => parseLength(text),
};
