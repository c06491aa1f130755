/// What a model's properties look like after it went through a file: how many values of each property were
/// kept, changed, lost or added. Elements are matched by their GlobalIds.

import { csvText } from '../../../base/csv';
import { sameValue } from '../compare/same-value';
import type { Field, PropertyIndex } from '../../model/index/property-index';

export interface RoundTripRow {
  group: string; // the property set; empty for an element's own values
  label?: string;
  field: string;
  before: number; // elements with a value
  kept: number;
  changed: number;
  lost: number;
  added: number;
}

export interface RoundTripReport {
  props: RoundTripRow[];
}

export function roundTrip(before: PropertyIndex, after: PropertyIndex): RoundTripReport {
  const idOf = new Map([...after.values('guid')].map(([id, guid]) => [guid, id]));
  const partners = [...before.values('guid')].map(([id, guid]) => [id, idOf.get(guid)] as const);
  const fields = new Map<string, Field>([...before.fields, ...after.fields].map((field) => [field.id, field]));
  const props = [...fields.values()].map(({ id: field, group, label }): RoundTripRow => {
    const row: RoundTripRow = { group: group ?? '', ...(group ? { label } : {}), field, before: 0, kept: 0, changed: 0, lost: 0, added: 0 };
    const [was, is] = [before.values(field), after.values(field)];
    for (const [id, partner] of partners) {
      const old = was.get(id);
      const value = partner === undefined ? undefined : is.get(partner);
      if (old !== undefined) row.before++;
      if (old === undefined) row.added += value === undefined ? 0 : 1;
      else if (value === undefined) row.lost++;
      else if (sameValue(old, value)) row.kept++;
      else row.changed++;
    }
    return row;
  });
  return { props: props.filter((row) => row.before || row.added) };
}

/// With a byte order mark, for spreadsheets. Every cell is a text, guarded whatever it holds.
export function roundTripCsv({ props }: { props: readonly (Omit<RoundTripRow, 'field'> & { field?: string })[] }, head: readonly string[]): string {
  const rows = props.map(({ group, label, field, before, kept, changed, lost, added }) => [group, label ?? field, before, kept, changed, lost, added].map((cell) => String(cell ?? '')));
  return `\ufeff${csvText([head, ...rows], true)}`;
}
