/// How the fields of the property index are offered for choosing: in groups, one for each property set.

import { propertyLabel } from '../../core/element-rows';
import { classLabel } from '../../core/class-names';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { type Field, fieldLabel, type IndexValue } from '../../model/index/property-index';

export const shownField = (field: Field): string => (field.group ? propertyLabel(field.label) : fieldLabel(t, field));

/// "Pset_WallCommon: Fire rating", for a field that stands alone.
export const shownFieldName = (field: Field): string => (field.group ? `${field.group}: ${shownField(field)}` : shownField(field));

export function shownValue(field: string, value: IndexValue): string {
  return field === 'cls' ? classLabel(String(value)) : String(value);
}

/// What the drawing tools note for themselves says nothing to a person.
export const isOwnField = ({ group = '' }: Pick<Field, 'group'>): boolean => group.startsWith('Orvane_');

/// Options in groups. A chosen field that this model lacks stands last, so that the choice is kept.
export function fieldOptions(fields: readonly Field[], chosen: string): HTMLElement[] {
  const groups = new Map<string, Field[]>();
  for (const field of fields) if (field.id === chosen || !isOwnField(field)) groups.set(field.group ?? '', [...(groups.get(field.group ?? '') ?? []), field]);
  const options = [...groups].map(([group, members]) =>
    h(
      'optgroup',
      { label: group || t('color.group.element') },
      members.map((field) => h('option', { value: field.id, selected: field.id === chosen }, shownField(field))),
    ),
  );
  const known = !chosen || fields.some(({ id }) => id === chosen);
  return known ? options : [...options, h('option', { value: chosen, selected: true }, chosen)];
}
