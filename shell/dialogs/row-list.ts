/// A list of rows in a dialog that the person makes longer and shorter.

import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import './row-list.css';

const [plus, trash] = iconNames('plus', 'trash');

export interface RowFields<T> {
  cells: HTMLElement[];
  read(): T | null; // null for an empty row
}

/// `make` draws a row, also an empty one. `changed` hears of rows that come and go.
export function rowList<T extends object>(label: string, given: readonly T[], make: (row: Partial<T>) => RowFields<T>, changed = () => {}): { element: HTMLElement; read(): T[] } {
  const rows = new Map<HTMLElement, () => T | null>();
  const list = h('div', { class: 'row-list', role: 'group', 'aria-label': label });
  const add = (row: Partial<T>) => {
    const { cells, read } = make(row);
    const remove = () => {
      rows.delete(element);
      element.remove();
      changed();
    };
    const element = h('div', null, cells, h('button', { type: 'button', class: 'icon-button', 'aria-label': t('rows.remove'), 'data-tip': t('rows.remove'), onclick: remove }, icon(trash, 'small')));
    rows.set(element, read);
    list.append(element);
    return element;
  };
  for (const row of given) add(row);
  const more = () => {
    const first = add({}).querySelector<HTMLElement>('textarea, input:not([type="color"], [type="date"])');
    first?.scrollIntoView({ block: 'nearest' });
    first?.focus();
    changed();
  };
  return {
    element: h('div', { class: 'stack row-lists' }, list, h('div', null, h('button', { type: 'button', class: 'button small', onclick: more }, icon(plus, 'small'), t('rows.add')))),
    read: () => [...rows.values()].flatMap((read) => read() ?? []),
  };
}
