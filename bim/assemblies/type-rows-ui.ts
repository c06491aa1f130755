/// The type of picked floors, roofs or ceilings in the properties panel: to choose another, or to change its layers.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { PropertyRow } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { lenMark } from '../core/units';
import { elementType, type ElementKind } from './element-types';
import { typeChoices } from './type-field-ui';
import { swapElementType, type SwappedTypes } from './type-ops';
import { openElementTypes } from './types-ui';

const [typeIcon] = iconNames('stack-2');

interface Typed {
  id: number;
  guid: string;
  typeKey: string;
}

/**
 * One key shared by all elements is shown as the value; several give an empty value marked as
 * mixed. The button to edit the layers comes only with one key that is not empty.
 */
export function typeRows(kit: DrawKit, kind: ElementKind, elements: readonly Typed[]): { row: PropertyRow; element?: HTMLElement } {
  const { t } = kit;
  const keys = [...new Set(elements.map(({ typeKey }) => typeKey))];
  const choices = typeChoices(kit, kind);
  // a type that the project has no more shows as what is left of it
  const lost = keys.filter((key) => !choices.some(([known]) => known === key)).map((key) => [key, key] as const);
  // Lost keys come first and serve as their own label, so that the present value is always among
  // the choices.
  const all = [...lost, ...choices];
  const row: PropertyRow = {
    label: t('eltype.type'),
    ...(keys.length === 1 ? { value: keys[0] } : { value: '', mixed: true }),
    choices: all.map(([value, label]) => ({ value, label })),
    edit: (key) => void swap(kit, elements, kind, key),
  };
  if (keys.length > 1 || !keys[0]) return { row };
  const edit = h('button', { type: 'button', class: 'button small', onclick: () => void openElementTypes(kit, kind) }, icon(typeIcon, 'small'), t('eltype.edit'));
  return { row, element: h('div', { class: 'type-edit' }, edit) };
}

/**
 * Gives null when the commit yields nothing, and then reports nothing either. An empty key takes
 * the type away.
 */
function swap(kit: DrawKit, elements: readonly Typed[], kind: ElementKind, key: string): SwappedTypes | null {
  const { t, kb, units } = kit;
  const guids = elements.map(({ guid }) => guid);
  // Selects all the elements that were passed in, also those that had the type before and were not
  // changed.
  const done = kit.commit(swapElementType(guids, key), { label: t(`eltype.title.${kind}`), verb: t('model.verb.changed'), select: elements.map(({ id }) => kb + id) });
  if (!done) return null;
  const { changed, thickness } = done.swap;
  // The writer is asked for again after the commit, so that the name comes from the model as it is
  // now.
  const type = key ? elementType(kind, key, kit.writer()) : null;
  // Elements that already have the type do not count: if three are picked and one has it, the
  // message says 2, and with none left to change there is no message.
  if (changed) kit.status(type ? t('eltype.swapped', { n: changed, name: type.name, t: lenMark(thickness.after ?? 0, units) }) : t('eltype.swapped.none', { n: changed }));
  return done.swap;
}
