/// What elements are called when they are shown.

import type { HalvynContext, ModelEntry } from './state';

export function nameOfLine(entry: ModelEntry, id: number): string {
  return entry.ifc.fmt(entry.ifc.api.GetLine(entry.ifc.mid, id)?.Name);
}

/// The shown name of an element key.
export function nameOfKey(app: Pick<HalvynContext, 'entryOf' | 'models'>, key: number): string {
  const entry = app.entryOf(key);
  if (!entry) return `#${key}`;
  const id = key - entry.model.keyBase;
  const name = nameOfLine(entry, id) || `#${id}`;
  return app.models.length > 1 ? `${name} (${entry.name})` : name;
}
