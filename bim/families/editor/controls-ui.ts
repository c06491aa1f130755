/// The controls of the family editor and its neighbours. Each carries a marker, by which the focus finds its way back after
/// a panel was drawn anew.

import { FILL_KEYS, formatNumber, isWordKind, type Param, type Value } from '../../../engines/family';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { typedNumber } from '../../../base/typed-number';
import { lengthInput, selectInput } from '../../plan/draw/fields';

export interface ValueOptions {
  marker: string;
  label?: string; // for screen readers, where none stands round it
  materials?: readonly (readonly [id: string, name: string])[];
  refused(): void; // a length that can't be read
}

export const marked = <E extends Element>(element: E, marker: string): E => (element.setAttribute('data-role', marker), element);

/// A control for a parameter's value. It gives lengths in mm, angles in degrees, yes and no as 1 and 0.
export function valueControl({ kind }: Pick<Param, 'kind'>, value: Value | null, { marker, label = '', materials = [], refused }: ValueOptions, changed: (value: Value) => void): HTMLElement {
  if (kind === 'length') {
    const control = lengthInput(value === null ? null : Number(value), 'fam', changed, { any: true, label, refused });
    marked(control.querySelector('input')!, marker);
    return control;
  }
  if (kind === 'yesno') return marked(h('input', { type: 'checkbox', checked: !!Number(value), 'aria-label': label || null, onchange: (event) => changed((event.target as HTMLInputElement).checked ? 1 : 0) }), marker);
  if (kind === 'material' || kind === 'fill') {
    const choices = kind === 'fill' ? FILL_KEYS.map((key) => [key, t(`fam.fill.${key}`)] as const) : [['', t('fam.val.nomaterial')] as const, ...materials];
    const select = marked(selectInput(choices, String(value ?? ''), 'fam', changed), marker);
    if (label) select.setAttribute('aria-label', label);
    return select;
  }
  return textControl(value === null ? '' : isWordKind(kind) ? String(value) : formatNumber(Number(value)), { marker, label, unit: kind === 'angle' ? '°' : '' }, (text) => {
    if (isWordKind(kind)) return changed(text);
    const number = typedNumber(text.replace(/\s*°$/, ''));
    if (Number.isFinite(number)) changed(number);
    else refused();
  });
}

/// A box for a text. Enter takes it, Escape gives the old one back.
export function textControl(value: string, { marker, label = '', unit = '', wide = false, list }: { marker: string; label?: string; unit?: string; wide?: boolean; list?: string }, changed: (text: string) => void): HTMLElement {
  const input = h('input', { class: unit ? '' : 'input', value, autocomplete: 'off', spellcheck: false, 'aria-label': label || null, list: list ?? undefined } as Parameters<typeof h<'input'>>[1]);
  marked(input, marker);
  input.addEventListener('change', () => {
    if (input.value !== value) changed(input.value);
  });
  input.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') input.value = value;
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    input.blur();
  });
  const box = unit ? h('span', { class: 'unit-input' }, input, h('i', null, unit)) : input;
  if (wide) box.classList.add('wide');
  return box;
}

export const field = (label: string, control: HTMLElement, tip = ''): HTMLLabelElement => h('label', { class: 'fam-field', 'data-tip': tip || null }, h('span', null, label), control);
