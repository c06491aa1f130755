/// The layered types that new floors, roofs and ceilings can take, as a field of their tools. What is chosen for one
/// kind holds for all tools that make it.

import type { DrawKit } from '../plan/draw/kit';
import { lenMark } from '../core/units';
import type { Choices, OptionField } from '../plan/tools/options-ui';
import { elementTypes, typeTotal, type ElementKind } from './element-types';

/// Keys of the types for new elements; empty for none.
export const newTypes: Record<ElementKind, string> = { floor: '', roof: '', ceiling: '' };

export function typeChoices({ t, units, writer }: DrawKit, kind: ElementKind): Choices {
  const types = elementTypes(writer(), kind).map((type) => [type.key, `${type.name} (${lenMark(typeTotal(type), units)})`] as const);
  return [['', t('eltype.none')], ...types];
}

/// The type's field, and the thickness beside it as long as no type gives it.
export function addPicker(kit: DrawKit, kind: ElementKind, thickness: OptionField): OptionField[] {
  const choices = typeChoices(kit, kind);
  if (!choices.some(([key]) => key === newTypes[kind])) newTypes[kind] = '';
  const type: OptionField = { kind: 'choice', id: 'type', label: kit.t('eltype.type'), value: newTypes[kind], choices, set: (key) => void (newTypes[kind] = key) };
  return newTypes[kind] ? [type] : [type, thickness];
}
