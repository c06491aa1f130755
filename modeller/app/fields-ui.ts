/// What the panels are made of: rows with a label and a value that may be changed, small buttons, and lists to add to.

import { openDialog } from '../../shell/dialogs/dialog';
import { menu, type MenuItem } from '../../shell/dialogs/menu';
import { icon, iconNames } from '../../shell/icons/icon';
import { h, type Child, type Props } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { parseValue } from '../units/typed-value';
import { formatLength } from '../units/units';
import { lookupOf } from '../units/variables';
import type { PanelHost } from './panels-ui';

const [plusIcon, dotsIcon] = iconNames('plus', 'dots');

export const row = (label: string, value: Child): HTMLElement => h('div', { class: 'property' }, h('span', null, label), value instanceof Node ? value : h('span', { class: 'value' }, value));

/// A text that is taken when the field is left.
export function field(label: string, value: string, take: (text: string) => void): HTMLElement {
  const input = h('input', { class: 'input', type: 'text', value, 'aria-label': label });
  input.onchange = () => take(input.value.trim());
  input.onkeydown = (event) => void (event.key === 'Enter' && input.blur());
  return row(label, input);
}

/// The length that somebody typed, by named sizes too, or null.
export function typedLength({ model, units }: Pick<PanelHost, 'model' | 'units'>, text: string): number | null {
  const typed = parseValue(text, units, lookupOf(model.variables, units));
  return typed?.kind === 'len' ? typed.v : null;
}

export const lengthField = (host: PanelHost, label: string, value: number, take: (length: number) => void): HTMLElement =>
  field(label, formatLength(value, host.units), (text) => {
    const length = typedLength(host, text);
    if (length !== null) take(length);
    host.refresh();
  });

export function choice(label: string, value: string, options: [value: string, label: string][], take: (value: string) => void): HTMLElement {
  const select = h('select', { class: 'select', 'aria-label': label }, options.map(([id, name]) => h('option', { value: id, selected: id === value }, name)));
  select.onchange = () => take(select.value);
  return row(label, select);
}

const fields = (element: HTMLElement): HTMLElement[] => [...element.querySelectorAll<HTMLElement>('input, select, button')];

/// Gives a panel its rows anew. Who was in a field goes on there.
export function renew(element: HTMLElement, rows: readonly HTMLElement[]): void {
  const before = document.activeElement;
  const at = fields(element).findIndex((each) => each === before);
  element.replaceChildren(...rows);
  if (at < 0) return;
  const label = before!.getAttribute('aria-label');
  const same = fields(element).filter((each) => each.getAttribute('aria-label') === label);
  const now = same.find((each) => each === fields(element)[at]) ?? same[0];
  now?.focus();
  if (now instanceof HTMLInputElement) now.select();
}

export const iconButton = (symbol: string, label: string, press: (event: MouseEvent) => void, more: Props<HTMLButtonElement> = {}): HTMLButtonElement =>
  h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: press, ...more }, icon(symbol, 'small'));

/// Opens what else can be done with a thing of a list.
export function dots(name: string, items: () => MenuItem[]): HTMLButtonElement {
  const open = (event: MouseEvent) => {
    event.stopPropagation(); // the row below takes clicks, too
    menu(button, name, items());
  };
  const button = iconButton(dotsIcon, t('wexlan.more', { name }), open, { 'data-tip': null, 'aria-haspopup': 'menu' });
  return button;
}

export async function askName(title: string, label: string, value = '', longest = 80): Promise<string> {
  const input = h('input', { class: 'input', type: 'text', value, autofocus: true });
  const answer = await openDialog({ title, size: 'small', content: h('label', { class: 'field' }, h('span', null, label), input), buttons: [{ id: 'ok', label: t('wexlan.ok') }], accept: () => !!input.value.trim() }).closed;
  return answer === 'ok' ? input.value.trim().slice(0, longest) : '';
}

/// The line of such a menu that gives another name.
export const rename = (name: string, take: (name: string) => unknown, longest?: number): MenuItem => ({
  label: t('wexlan.rename'),
  async action() {
    const next = await askName(t('wexlan.rename'), t('wexlan.info.name'), name, longest);
    if (next && next !== name) take(next);
  },
});

/// Under a list, empty or not: one more.
export const more = (label: string, run: () => void): HTMLElement => h('div', { class: 'wexlan-add' }, h('button', { type: 'button', class: 'button small', onclick: run }, icon(plusIcon, 'small'), label));
