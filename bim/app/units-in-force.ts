/// Which units a newly opened model is read in.

import { UNITS_EVENT } from '../../shell/units/preferences';
import type { DisplayUnit } from '../../shell/units/display';
import { UNITS_PSET } from '../write/new-building';
import { ModelWriter } from '../write/writer';
import { readAsWritten } from '../core/units';
import { lengthUnitOf } from '../model/length-unit';
import type { ModelEntry } from '../core/state';

/// A model that says so itself is read in its own unit; else a metric one in millimetres and one in feet in feet and
/// inches, until the person chooses a unit.
export function readInUnitsOf(entry: ModelEntry | null): void {
  const mm = entry ? lengthUnitOf(entry.ifc.api, entry.ifc.mid).mm : null;
  const feet = mm !== null && [25.4, 304.8, 914.4].some((size) => Math.abs(mm / size - 1) < 1e-4);
  const own = entry ? ownUnitOf(entry) : null;
  readAsWritten(mm === null ? null : (own ?? (feet ? 'ftin' : 'mm')));
  dispatchEvent(new Event(UNITS_EVENT));
}

const KNOWN: readonly string[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];
const FIRST = 250; // a new building names its unit among its first sets, so that large files need not be searched

function ownUnitOf({ editor, ifc: { api, mid } }: ModelEntry): DisplayUnit | null {
  const w = new ModelWriter(editor.W, api, mid);
  const set = w.index.ofType('IFCPROPERTYSET').slice(0, FIRST).find((id) => w.read.str(w.read.a(id, 'Name')) === UNITS_PSET);
  const unit = set === undefined ? null : w.propsOf(set).Length?.value;
  return typeof unit === 'string' && KNOWN.includes(unit) ? (unit as DisplayUnit) : null;
}
