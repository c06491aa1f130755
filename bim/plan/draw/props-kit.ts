/// What tool modules build their rows of the properties panel with: they get the kit in their `props`, `wallProps`,
/// `openingProps` and `roomProps` hooks, and add a row for each thing that they know of the picked element.

import type { PlanLoop } from '../../../base/loops';
import { h } from '../../../shell/look/h';
import { fmtPitch, parsePitch } from '../../core/units';
import { lengthInput, selectInput, type LengthOptions } from './fields';
import type { CommitMeta, DrawKit } from './kit';

export interface PropsKit {
  readonly rows: [term: HTMLElement, description: HTMLElement][];
  field(label: string, control: Node): void;
  /// `marker` names a control, so that others find it as "data-mp-" and the marker.
  lenInput(value: number | null, marker: string, onLength: (mm: number) => void, options?: Omit<LengthOptions, 'refused'>): HTMLElement;
  text(value: string, marker: string, onText: (text: string) => void): HTMLElement;
  num(pitch: number, marker: string, onPitch: (degrees: number) => void): HTMLElement;
  select(options: readonly (readonly [value: string, label: string])[], value: string, marker: string, onSet: (value: string) => void): HTMLElement;
  button(text: string, marker: string, onClick: () => void): HTMLElement;
  el: typeof h;
  readonly keys: readonly number[]; // of what the panel shows
  readonly title: string;
  one(label?: string): CommitMeta; // for one change of what the panel shows
  loop?: PlanLoop; // of the room shown
}

const LONGEST = 120; // characters of a text

export function propsKit({ t, status, units }: Pick<DrawKit, 't' | 'status' | 'units'>, keys: readonly number[], title: string, more: Partial<PropsKit> = {}): PropsKit {
  const rows: PropsKit['rows'] = [];
  /// A box that gives back its old text when the new one can't be taken.
  const box = (shown: string, marker: string, take: (text: string) => boolean) => {
    const input = h('input', { class: 'input', value: shown, maxLength: LONGEST, autocomplete: 'off' });
    input.setAttribute(`data-mp-${marker}`, '');
    input.addEventListener('change', () => {
      const text = input.value.trim();
      if (text === shown || !take(text)) input.value = shown;
    });
    input.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' && event.key !== 'Escape') return;
      if (event.key === 'Escape') input.value = shown;
      event.preventDefault();
      event.stopPropagation();
      input.blur();
    });
    return input;
  };
  return {
    rows,
    field(label, control) {
      const input = control instanceof Element ? (control.matches('input, select') ? control : control.querySelector('input, select')) : null;
      input?.setAttribute('aria-label', label);
      rows.push([h('span', { title: label }, label), h('div', { class: 'line' }, control)]);
    },
    lenInput: (value, marker, onLength, options = {}) => lengthInput(value, marker, onLength, { ...options, refused: () => status(t('model.err.length'), true) }),
    text: (value, marker, onText) => box(value, marker, (text) => !!text && (onText(text), true)),
    num: (pitch, marker, onPitch) =>
      box(fmtPitch(pitch, units), marker, (text) => {
        const degrees = parsePitch(text);
        const good = degrees > 1 && degrees < 89.5;
        if (good) onPitch(degrees);
        else status(t('model.err.pitch'), true);
        return good;
      }),
    select: selectInput,
    button(text, marker, onClick) {
      const button = h('button', { type: 'button', class: 'button small', onclick: onClick }, text);
      button.setAttribute(`data-mp-${marker}`, '');
      return button;
    },
    el: h,
    keys,
    title,
    one: (label = title) => ({ label, verb: t('model.verb.changed'), select: keys }),
    ...more,
  };
}

/// The rows as they stand in the panel.
export const rowsElement = (rows: PropsKit['rows']): HTMLElement => h('div', null, rows.map(([term, description]) => h('div', { class: 'property' }, term, description)));
