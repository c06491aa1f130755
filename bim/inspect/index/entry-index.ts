/// The property index of an entry of the application's list of open models.

import type { Dispose } from '../../../base/dispose';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { prepareElementTable } from '../../model/index/element-table';
import { type Field, type IndexValue, type PropertyIndex, propertyIndex } from '../../model/index/property-index';
import { unitScales } from '../query/context';

export function indexOf({ editor, ifc, model }: ModelEntry, options?: { spaces?: boolean }): PropertyIndex {
  return propertyIndex(editor.W, ifc.api, ifc.mid, model, options);
}

/// The same, built without holding up the page.
export async function readyIndex(entry: ModelEntry, options?: { spaces?: boolean }): Promise<PropertyIndex> {
  await prepareElementTable(entry.ifc.api.file(entry.ifc.mid), nextTurn);
  return indexOf(entry, options);
}

/// What the values of elements can be asked, over one model or several.
export type ElementIndex = Pick<PropertyIndex, 'keyBase' | 'keys' | 'fields' | 'values'>;

/// All open models as one: elements go by their keys, and what is measured stands in the first model's units.
export function wholeIndex(entries: readonly ModelEntry[]): ElementIndex {
  const [first, ...others] = entries;
  const index = indexOf(first);
  if (!others.length) return index;
  const scalesOf = ({ ifc }: ModelEntry) => unitScales(ifc.api, ifc.mid);
  const own = scalesOf(first);
  const parts = entries.map((entry) => ({ index: indexOf(entry), scales: scalesOf(entry) }));
  const fields = new Map<string, Field>();
  for (const part of parts) {
    for (const field of part.index.fields) {
      const known = fields.get(field.id);
      if (!known) fields.set(field.id, { ...field });
      else Object.assign(known, { uses: (known.uses ?? 0) + (field.uses ?? 0), ...(known.kind !== field.kind && { kind: 'text' }) });
    }
  }
  return {
    keyBase: 0,
    keys: parts.flatMap((part) => [...part.index.keys]),
    fields: [...fields.values()],
    values(id) {
      const kind = fields.get(id)?.kind;
      const all = new Map<number, IndexValue>();
      for (const part of parts) {
        const scale = kind === 'length' || kind === 'area' || kind === 'volume' ? part.scales[kind] / own[kind] : 1;
        for (const [line, value] of part.index.values(id)) all.set(part.index.keyBase + line, typeof value === 'number' && scale !== 1 ? Number((value * scale).toPrecision(9)) : value);
      }
      return all;
    },
  };
}

const AFTER_OPENING = 1000; // ms; before, the application prepares what the first click asks for

/// Builds the index of every opened model ahead, so that the first search or colouring finds it there.
export function installIndex(app: HalvynContext): Dispose {
  const known = new WeakSet<ModelEntry>();
  return app.on('models', (models) => {
    for (const entry of models) {
      if (known.has(entry)) continue;
      known.add(entry);
      setTimeout(async () => {
        if (!app.models.includes(entry)) return;
        await prepareElementTable(entry.ifc.api.file(entry.ifc.mid), nextTurn);
        if (app.models.includes(entry)) indexOf(entry); // else it was closed meanwhile
      }, AFTER_OPENING);
    }
  });
}
