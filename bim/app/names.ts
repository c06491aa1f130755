/// What elements are called when they are shown.

import { fmtArea } from '../plan/units/lengths';
import { elementNumber } from './element-data';
import type { HalvynContext, ModelEntry } from './state';

/// Rooms have their number for a name and are called by the long one, so both are told.
export function nameOfLine({ ifc }: ModelEntry, id: number): string {
  const file = ifc.api.file(ifc.mid);
  const type = file.type(id);
  const text = (name: string) => ifc.fmt(file.attr(id, name));
  const name = text('Name');
  const longName = type === 'IFCSPACE' ? text('LongName') : '';
  return [name, longName !== name && longName].filter(Boolean).join(' ');
}
