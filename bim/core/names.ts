/// What elements are called when they are shown.

import { areaUnitMm2 } from '../model/imported/relations';
import { fmtArea, getDisplayUnits } from './units';
import { classLabel } from './class-names';
import { elementNumber, readElement } from './element-data';
import type { HalvynContext, ModelEntry } from './state';

/// A room has its number for a name and is called by its long name, so both are told.
export function nameOfLine({ ifc }: ModelEntry, id: number): string {
  const line = ifc.api.GetLine(ifc.mid, id);
  const name = ifc.fmt(line?.Name);
  const longName = ifc.api.file(ifc.mid).type(id) === 'IFCSPACE' ? ifc.fmt(line?.LongName) : '';
  return [name, longName !== name && longName].filter(Boolean).join(' ');
}

/// A name as some programs write it, "Family:Type:Type:204034", without what says nothing to a person.
export function shortName(name: string): string {
  const parts = name.split(':');
  return parts.length > 2 && /^\d+$/.test(parts[parts.length - 1]) ? [...new Set(parts.slice(0, -1))].join(' ') : name;
}

/// The floor area of a room as its quantities give it, in the person's unit; empty without one.
export function areaOfRoom(entry: ModelEntry, id: number): string {
  const file = entry.ifc.api.file(entry.ifc.mid);
  if (file.type(id) !== 'IFCSPACE') return '';
  const rows = readElement(entry, id).sets.filter(({ quantities }) => quantities).flatMap((set) => set.rows);
  const found = ['NetFloorArea', 'GrossFloorArea'].map((name) => rows.find((row) => row.name === name)?.value).find((value) => typeof value === 'number');
  return typeof found === 'number' ? fmtArea(found * areaUnitMm2(entry.ifc.api, entry.ifc.mid), getDisplayUnits()) : '';
}

/// The shown name of an element key, with the number that copying gave it. One without a name is told by its class and
/// its line: "Wall #36".
export function nameOfKey(app: Pick<HalvynContext, 'cur' | 'entryOf' | 'models'>, key: number): string {
  const entry = app.entryOf(key);
  if (!entry) return `#${key}`;
  const id = key - entry.model.keyBase;
  const own = nameOfLine(entry, id);
  const number = own && entry === app.cur() ? elementNumber(entry.ifc.api.file(entry.ifc.mid), id) : '';
  const name = own ? own + (number && ` #${number}`) : `${classLabel(entry.ifc.className(id))} #${id}`;
  return app.models.length > 1 ? `${name} (${entry.name})` : name;
}
