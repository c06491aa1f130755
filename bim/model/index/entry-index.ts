/// The property index of an entry of the application's list of open models.

import type { ModelEntry } from '../../app/state';
import { nextTurn } from '../../ifc/api';
import { prepareElementTable } from './element-table';
import { type PropertyIndex, propertyIndex } from './property-index';

export function indexOf({ editor, ifc, model }: ModelEntry, options?: { spaces?: boolean }): PropertyIndex {
  return propertyIndex(editor.W, ifc.api, ifc.mid, model, options);
}

/// The same, built without holding up the page.
export async function readyIndex(entry: ModelEntry, options?: { spaces?: boolean }): Promise<PropertyIndex> {
  await prepareElementTable(entry.ifc.api.file(entry.ifc.mid), nextTurn);
  return indexOf(entry, options);
}
