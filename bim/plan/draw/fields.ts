/// The fields of tool options and properties: choosers, and boxes for lengths in the person's own units.

import { h } from '../../../shell/look/h';
import { fmtLen, getDisplayUnits, parseLen, unitMark } from '../../core/units';

export interface LengthOptions {
  least?: number; // mm, 1 when absent
  zero?: boolean; // 0 is allowed
  any?: boolean; // also below 0
  label?: string; // for screen readers, where no label stands round it
  refused(): void;
}

/// A box that shows a length and gives what is typed in millimetres. Enter takes it, Escape gives the old one back.
export function lengthInput(value: number | null, marker: string, onLength: (mm: number) => void, { least = 1, zero, any, label, refused }: LengthOptions): HTMLSpanElement {
  const unit = getDisplayUnits();
  let shown = value === null ? '' : fmtLen(value, unit); // what is in force
  const input = h('input', { value: shown, inputMode: 'decimal', autocomplete: 'off' });
  input.setAttribute(`data-mp-${marker}`, '');
  if (label) input.setAttribute('aria-label', label);
  const bottom = any ? -Infinity : zero ? 0 : least;
  const take = () => {
    if (input.value.trim() === shown) return;
    const mm = parseLen(input.value, getDisplayUnits());
    if (Number.isFinite(mm) && mm >= bottom) {
      input.value = shown = fmtLen(mm, unit);
      return onLength(mm);
    }
    input.value = shown;
    refused();
  };
  input.addEventListener('change', take);
  input.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') input.value = shown;
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    input.blur();
  });
  input.addEventListener('focus', () => input.select());
  return h('span', { class: 'unit-input' }, input, unit === 'ftin' ? null : h('i', null, unitMark(unit)));
}

export function selectInput(options: readonly (readonly [value: string, label: string])[], value: string, marker: string, onSet: (value: string) => void): HTMLSelectElement {
  const select = h('select', { class: 'select' }, options.map(([each, label]) => new Option(label, each)));
  select.setAttribute(`data-mp-${marker}`, '');
  select.value = value;
  select.addEventListener('change', () => onSet(select.value));
  return select;
}

/// A labelled field of the options bar.
export const optionField = (label: string, control: HTMLElement): HTMLLabelElement => h('label', { class: 'ws-field' }, h('span', null, label), control);
