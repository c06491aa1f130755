/// The rows of the panels: a label, and a value that may be changed.

import { h, type Child } from '../../shell/look/h';

export const row = (label: string, value: Child): HTMLElement => h('div', { class: 'property' }, h('span', null, label), value instanceof Node ? value : h('span', { class: 'value' }, value));

/// A text that is taken when the field is left.
export function field(label: string, value: string, take: (text: string) => void): HTMLElement {
  const input = h('input', { class: 'input', type: 'text', value, 'aria-label': label });
  input.onchange = () => take(input.value.trim());
  input.onkeydown = (event) => void (event.key === 'Enter' && input.blur());
  return row(label, input);
}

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
