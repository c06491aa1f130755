/// The property index of an entry of the application's list of open models.

import type { Dispose } from '../../../base/dispose';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { prepareElementTable } from '../../model/index/element-table';
import { type PropertyIndex, propertyIndex } from '../../model/index/property-index';

export function indexOf({ editor, ifc, model }: ModelEntry, options?: { spaces?: boolean }): PropertyIndex {
  return propertyIndex(editor.W, ifc.api, ifc.mid, model, options);
}

/// The same, built without holding up the page.
export async function readyIndex(entry: ModelEntry, options?: { spaces?: boolean }): Promise<PropertyIndex> {
  await prepareElementTable(entry.ifc.api.file(entry.ifc.mid), nextTurn);
  return indexOf(entry, options);
}

const AFTER_OPENING = 1000; // ms; before, the application prepares what the first click asks for

/// Builds the index of every opened model ahead, so that the first search or colouring finds it there.
export function installIndex(app: HalvynContext): Dispose {
  const known = new WeakSet<ModelEntry>();
  return app.on('models', (models) => {
    for (const entry of models) {
      if (known.has(entry)) continue;
      known.add(entry);
      setTimeout(() => {
        if (app.models.includes(entry)) void readyIndex(entry);
      }, AFTER_OPENING);
    }
  });
}
