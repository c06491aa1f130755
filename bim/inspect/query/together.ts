/// Several open models as one to ask: elements go by their keys, and what is measured comes in metres, whatever the unit
/// of each file.

import type { Field, IndexValue } from '../../model/index/property-index';
import type { QueryContext } from './run';

export interface Asked {
  context: QueryContext;
  /**
   * Added to each id: 7 in a model with base 1000 becomes 1007. The ranges of two models must not
   * overlap, or the later one overwrites entries of the earlier in the merged maps.
   */
  keyBase: number;
}

export function together(models: readonly Asked[]): QueryContext {
  // A model for which read gives undefined adds nothing.
  const shifted = <V, R>(read: (context: QueryContext) => ReadonlyMap<number, V> | undefined, turn: (value: V, model: Asked) => R): Map<number, R> => {
    const all = new Map<number, R>();
    for (const model of models) for (const [id, value] of read(model.context) ?? []) all.set(model.keyBase + id, turn(value, model));
    return all;
  };
  const one = (id: number, { keyBase }: Asked) => keyBase + id;
  // Links hold ids as values too, so these are shifted as well as the keys.
  const many = (ids: readonly number[], { keyBase }: Asked) => ids.map((id) => keyBase + id);

  // a field is the same in two files when its set, name and kind are
  const fields = new Map<string, Field>();
  // For each merged field id, the id that the field has in each model.
  const places = new Map<string, Map<QueryContext, string>>();
  for (const { context } of models) {
    for (const field of context.ix.fields) {
      // Fields without a set keep their id, because the runner asks for those by fixed ids such as
      // "cls". With the kind in the key, a length and a text of one name stay apart and only the
      // length is scaled.
      const id = field.group ? JSON.stringify([field.group, field.label, field.kind ?? '']) : field.id;
      if (!fields.has(id)) fields.set(id, { ...field, id });
      const own = places.get(id) ?? new Map<QueryContext, string>();
      places.set(id, own.set(context, field.id));
    }
  }
  // An id that isn't among the merged fields is passed to each model unchanged.
  const values = (id: string) => {
    const kind = fields.get(id)?.kind;
    return shifted<IndexValue, IndexValue>(
      (context) => (fields.has(id) ? (places.get(id)!.has(context) ? context.ix.values(places.get(id)!.get(context)!) : undefined) : context.ix.values(id)),
      (value, { context }) => (typeof value === 'number' && (kind === 'length' || kind === 'area' || kind === 'volume') ? value * context.scales[kind] : value),
    );
  };
  const size = (name: string) => shifted(({ extra }) => extra[name], (value, { context }) => value * context.scales.length);
  // Values and sizes are already in metres here, so the scales are 1; a model's own scales would
  // convert them twice.
  return {
    ix: { ids: models.flatMap(({ context, keyBase }) => context.ix.ids.map((id) => keyBase + id)), fields: [...fields.values()], values },
    unitMm: 1000,
    scales: { length: 1, area: 1, volume: 1 },
    links: {
      host: shifted(({ links }) => links.host, one),
      contains: shifted(({ links }) => links.contains, many),
      room: shifted(({ links }) => links.room, many),
    },
    extra: { 'x:width': size('x:width'), 'x:height': size('x:height') },
    spaces: { values: (field) => shifted<IndexValue, IndexValue>(({ spaces }) => spaces?.values(field), (value) => value) },
  };
}
