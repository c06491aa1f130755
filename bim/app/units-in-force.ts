/// Which units a newly opened model is read in.

import { UNITS_EVENT } from '../../shell/units/preferences';
import { readAsWritten } from '../core/units';
import { lengthUnitOf } from '../model/length-unit';
import type { ModelEntry } from '../core/state';

/// A metric model is read in millimetres and one in feet in feet and inches, until the person chooses a unit.
export function readInUnitsOf(entry: ModelEntry | null): void {
  const mm = entry ? lengthUnitOf(entry.ifc.api, entry.ifc.mid).mm : null;
  const feet = mm !== null && [25.4, 304.8, 914.4].some((size) => Math.abs(mm / size - 1) < 1e-4);
  readAsWritten(mm === null ? null : feet ? 'ftin' : 'mm');
  dispatchEvent(new Event(UNITS_EVENT));
}
