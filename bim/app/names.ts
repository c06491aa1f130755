/// What elements are called when they are shown.

import { elementNumber } from './element-data';
import type { HalvynContext, ModelEntry } from './state';

export function nameOfLine(entry: ModelEntry, id: number): string {
  return entry.ifc.fmt(entry.ifc.api.GetLine(entry.ifc.mid, id)?.Name);
}

/// The shown name of an element key.
export function nameOfKey(app: Pick<HalvynContext, 'cur' | 'entryOf' | 'models'>, key: number): string {
  const entry = app.entryOf(key);
  if (!entry) return `#${key}`;
  const id = key - entry.model.keyBase;
  const number = entry === app.cur() ? elementNumber(entry.ifc.api.file(entry.ifc.mid), id) : '';
  const name = (nameOfLine(entry, id) || `#${id}`) + (number && ` #${number}`);
  return app.models.length > 1 ? `${name} (${entry.name})` : name;
}
