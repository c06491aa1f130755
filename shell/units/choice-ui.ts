/// Fills a choice list with the units that the person wants offered.

import { choices } from './preferences';
import { optionText, unit, unitsOf, type UnitKind } from './table';

export interface SelectOptions {
  offer?: [value: string, unit: string][]; // the application's own value, the table's unit
  keep?: string[]; // values that stay offered
  label?: (id: string, value: string) => string;
}

/// Gives the values of the options. The chosen value stays chosen.
export function fillSelect(select: HTMLSelectElement | null, kind: UnitKind, { offer, keep = [], label }: SelectOptions = {}): string[] {
  if (!select) return [];
  const pairs = offer ?? unitsOf(kind).map((entry): [string, string] => [entry.id, entry.id]);
  const unitOfValue = new Map(pairs);
  const current = select.value;
  const kept = [current, ...keep].map((value) => unitOfValue.get(value)).filter((id) => id !== undefined && !!unit(id));
  const shown = choices(kind, { offer: pairs.map(([, id]) => id), keep: kept as string[] });
  const values = shown.flatMap((id) => pairs.filter((pair) => pair[1] === id));
  select.replaceChildren(...values.map(([value, id]) => new Option(label?.(id, value) ?? optionText(id), value)));
  if (values.some(([value]) => value === current)) select.value = current;
  return values.map(([value]) => value);
}
