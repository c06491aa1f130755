/// The properties of an open model as a table of plain values by element and field. Finding, colouring,
/// quantities and lists read it instead of walking the file's relations. It stays up to date by itself: ask
/// it again after an edit.
///
/// Fields of elements are "cls", "name", "guid", "type", "storey", "objtype", "tag" and "material"; those of
/// property sets are "p:" followed by the set's name, a point and the property's name.

import type { Translate } from '../../../base/texts';
import type { IfcAPI } from '../../ifc/api';
import type { LoadedModel, Storey } from '../types';
import { type ElementRow, type ElementTable, elementTable } from './element-table';
import type { IndexValue, ValueKind } from './values';

export type { IndexValue, ValueKind };

export interface Field {
  id: string;
  label: string; // of a property; an element's own field is named by `fieldLabel`
  group?: string; // the property set
  kind?: ValueKind; // text when absent
  uses?: number; // elements that have the property, by their own sets or their type's
}

export const ELEMENT_FIELDS = ['cls', 'name', 'guid', 'type', 'storey', 'objtype', 'tag', 'material'] as const;

type ElementField = (typeof ELEMENT_FIELDS)[number];

const indexes = new WeakMap<LoadedModel, Map<boolean, PropertyIndex>>();

/// The index of a model. Building it the first time can be done ahead with `prepareElementTable`.
export function propertyIndex(_engine: unknown, api: IfcAPI, mid: number, model: LoadedModel, { spaces = false } = {}): PropertyIndex {
  const kept = indexes.get(model) ?? new Map<boolean, PropertyIndex>();
  indexes.set(model, kept);
  const table = elementTable(api.file(mid));
  let index = kept.get(spaces);
  if (index?.table !== table) kept.set(spaces, (index = new PropertyIndex(table, model, spaces)));
  return index;
}

export class PropertyIndex {
  private listed: { ids: number[]; keys: number[] } | null = null;
  private readonly columns = new Map<string, Map<number, IndexValue>>();
  private storeyNames = { of: [] as Storey[], names: new Map<number, string>() };

  constructor(
    readonly table: ElementTable,
    private readonly model: LoadedModel,
    private readonly spaces: boolean,
  ) {
    table.follow((changed) => this.renew(changed));
  }

  get keyBase(): number {
    return this.model.keyBase;
  }

  /// Line numbers of the elements, rising.
  get ids(): readonly number[] {
    return this.list().ids;
  }

  get keys(): readonly number[] {
    return this.list().keys;
  }

  private list() {
    const rows = this.table.current();
    if (!this.listed) {
      const ids = [...rows].flatMap(([id, row]) => (this.spaces || !row.space ? [id] : [])).sort((a, b) => a - b);
      this.listed = { ids, keys: ids.map((id) => this.keyBase + id) };
    }
    return this.listed;
  }

  has(id: number): boolean {
    const row = this.table.current().get(id);
    return row !== undefined && (this.spaces || !row.space);
  }

  /// The fields that some element has: its own first, then those of property sets in the sets' order.
  get fields(): Field[] {
    const found = [...this.table.properties()].map(([{ id, group, label }, { kinds, uses }]): Field => {
      const kind = kinds.size === 1 ? [...kinds][0] : kinds.has('text') ? 'text' : 'number';
      return { id, label, group, kind, uses };
    });
    const order = (a: Field, b: Field) => collator.compare(a.group!, b.group!) || collator.compare(a.label, b.label);
    return [...ELEMENT_FIELDS.map((id) => ({ id, label: id })), ...found.sort(order)];
  }

  /// The values of a field by line number; elements without one are left out.
  values(field: string): ReadonlyMap<number, IndexValue> {
    const rows = this.table.current();
    const kept = this.columns.get(field);
    if (kept) return kept;
    const column = new Map<number, IndexValue>();
    const read = this.reader(field);
    for (const id of this.ids) {
      const value = read(rows.get(id)!, id);
      if (value !== undefined) column.set(id, value);
    }
    // storeys are the open model's, which follows an edit a little after the file
    if (field !== 'storey') this.columns.set(field, column);
    return column;
  }

  value(field: string, id: number): IndexValue | undefined {
    const row = this.table.current().get(id);
    return row && (this.spaces || !row.space) ? this.reader(field)(row, id) : undefined;
  }

  /// All that is known of an element, by field.
  valuesOf(id: number): Map<string, IndexValue> {
    const found = new Map<string, IndexValue>();
    if (!this.has(id)) return found;
    const row = this.table.current().get(id)!;
    for (const field of ELEMENT_FIELDS) {
      const value = this.reader(field)(row, id);
      if (value !== undefined) found.set(field, value);
    }
    const hidden = new Set<string>();
    for (const { layout, values, empty } of row.sets) {
      for (const [at, { id: field }] of layout.fields.entries()) if (!found.has(field) && !hidden.has(field)) found.set(field, values[at]);
      for (const field of empty ?? []) hidden.add(field);
    }
    return found;
  }

  private reader(field: string): (row: ElementRow, id: number) => IndexValue | undefined {
    if (field === 'storey') {
      const { storeys, storeyOf } = this.model;
      // a list is replaced, not changed, when a storey is
      if (this.storeyNames.of !== storeys) this.storeyNames = { of: storeys, names: new Map(storeys.map(({ id, name }) => [id, name])) };
      const { names } = this.storeyNames;
      return (_, id) => names.get(storeyOf.get(id) ?? -1);
    }
    if (isElementField(field)) return (row) => row[field];
    return ({ sets }) => {
      for (const { layout, values, empty } of sets) {
        const at = layout.places.get(field);
        if (at !== undefined) return values[at];
        if (empty?.has(field)) return undefined;
      }
      return undefined;
    };
  }

  private renew(changed: ReadonlySet<number>): void {
    const rows = this.table.current();
    if (this.listed && [...changed].some((id) => this.has(id) !== isIn(this.listed!.ids, id))) this.listed = null;
    for (const [field, column] of this.columns) {
      const read = this.reader(field);
      for (const id of changed) {
        const row = rows.get(id);
        const value = row && (this.spaces || !row.space) ? read(row, id) : undefined;
        if (value === undefined) column.delete(id);
        else column.set(id, value);
      }
    }
  }
}

/// Whether a rising list holds a number.
function isIn(list: readonly number[], id: number): boolean {
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (list[middle] < id) low = middle + 1;
    else high = middle;
  }
  return list[low] === id;
}

const isElementField = (field: string): field is Exclude<ElementField, 'storey'> => (ELEMENT_FIELDS as readonly string[]).includes(field);

const collator = new Intl.Collator(undefined, { numeric: true });

/// What a field is called in lists that are grouped by property set.
export function fieldLabel(t: Translate, field: Field): string {
  return field.group ? field.label : t(`color.field.${field.id}`);
}

/// What a field is called where it stands alone.
export function fieldName(t: Translate, field: Field): string {
  return field.group ? `${field.group}.${field.label}` : fieldLabel(t, field);
}
