/// The fields of a tool in the options bar, described as a list of records. They are brought up to date in place:
/// a field in which somebody types keeps its text and the focus.

import { typedNumber } from '../../../base/typed-number';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { DrawKit } from '../draw/kit';
import { fmtLen, getDisplayUnits, parseLen, unitMark } from '../../core/units';
import { firstLength } from './first-lengths';

export type Choices = readonly (readonly [value: string, label: string])[];

interface FieldOf<Kind extends string, Value> {
  kind: Kind;
  id: string;
  label: string; // words
  value: Value;
  set: (value: Value) => void;
  tip?: string;
}

/**
 * `kind` and `id` together tell whether a control can stay when the list is made again. Ids must
 * differ within a list, because the controls are kept by id.
 */
export type OptionField =
  | (FieldOf<'choice', string> & { choices: Choices })
  | (FieldOf<'length', number> & { least?: number; none?: string }) // mm; `none` stands in place of 0
  | (FieldOf<'number', number> & { least: number; most: number; unit?: string; none?: string })
  | (FieldOf<'text', string> & { placeholder?: string; typed?: (text: string) => void }) // `typed` hears every key
  | FieldOf<'switch', boolean>
  | { kind: 'button'; id: string; label: string; icon?: string; tip?: string; run: () => void }
  | { kind: 'note'; id: string; label: string; tip?: string };

/// Fields for the values of a settings record.
export function fieldsOf<S extends object>(settings: S) {
  // The keys of the settings whose values fit T, so that a number can't be bound to a text field.
  // Unions of strings fit `string` too.
  type Of<T> = { [K in keyof S]-?: S[K] extends T ? K : never }[keyof S] & string;
  // `value` is read once, when the field is described, while `set` writes to the record itself. A
  // new value shows only after the list has been made again.
  const bound = <T>(key: keyof S & string) => ({ id: key, value: settings[key] as T, set: (value: T) => void (settings[key] = value as never) });
  return {
    choice: (key: Of<string>, label: string, choices: Choices): OptionField => ({ kind: 'choice', label, choices, ...bound<string>(key) }),
    length: (key: Of<number>, label: string, least = 1): OptionField => {
      // Must come before `bound` reads the value, since it may write to the settings: an untouched
      // 500 becomes 457.2 in feet and inches, and the field has to show that.
      firstLength(settings, key, getDisplayUnits());
      return { kind: 'length', label, least, ...bound<number>(key) };
    },
    number: (key: Of<number>, label: string, least: number, most: number, unit?: string): OptionField => ({ kind: 'number', label, least, most, unit, ...bound<number>(key) }),
    text: (key: Of<string>, label: string, placeholder?: string): OptionField => ({ kind: 'text', label, placeholder, ...bound<string>(key) }),
    flag: (key: Of<boolean>, label: string): OptionField => ({ kind: 'switch', label, ...bound<boolean>(key) }),
  };
}

export interface ToolOptions {
  element: HTMLElement;
  /// Shows what the list says now.
  refresh(): void;
}

interface Shown {
  element: HTMLElement;
  update(field: OptionField): void;
}

/**
 * `list` is asked again at each refresh. As long as kinds and ids stay the same, in the same
 * order, the controls stay and just take the new records; otherwise all of them are built anew.
 */
export function createOptions(kit: () => DrawKit, list: () => OptionField[]): ToolOptions {
  const element = h('div', { class: 'plan-options' });
  let shown = new Map<string, Shown>();
  let order = '';

  const changed = () => {
    // Comes first, because a new value may add or remove other fields or change their choices.
    refresh();
    kit().redrawOverlay();
    kit().faceChanged();
  };
  const refresh = () => {
    const fields = list();
    // For example "choice type|length width". Labels, values and choices are left out, as `update`
    // can change those in place.
    const now = fields.map(({ id, kind }) => `${kind} ${id}`).join('|');
    if (now !== order) {
      order = now;
      // Read before the old controls go, since an element that leaves the page loses the focus.
      // `inside` makes sure that the focus was in these options and not in a field elsewhere with
      // the same id.
      const focus = document.activeElement?.closest<HTMLElement>('[data-option]')?.dataset.option;
      const inside = element.contains(document.activeElement);
      shown = new Map(fields.map((field) => [field.id, makeField(kit, field, changed)]));
      element.replaceChildren(...[...shown.values()].map((each) => each.element));
      if (inside && focus) shown.get(focus)?.element.querySelector<HTMLElement>('input, select, button')?.focus();
    }
    // New controls need this as well: they are built without label or value.
    for (const field of fields) shown.get(field.id)!.update(field);
  };
  return { element, refresh };
}

function makeField(kit: () => DrawKit, first: OptionField, changed: () => void): Shown {
  // The latest record. The handlers read it when something happens, so they call the `set` or
  // `run` of the last refresh and not the one they were built with.
  let field = first;
  const { id, kind } = first;
  const labelled = (control: HTMLElement, update: () => void): Shown => {
    const label = h('span');
    const element = h('label', { class: 'ws-field', 'data-option': id }, label, control);
    return {
      element,
      update(next) {
        field = next;
        label.textContent = next.label;
        label.hidden = !next.label;
        if (next.tip) element.dataset.tip = next.tip;
        update();
      },
    };
  };
  const give = (value: unknown) => {
    (field as { set: (value: unknown) => void }).set(value);
    changed();
  };

  switch (kind) {
    case 'choice': {
      const select = h('select', { class: 'select', onchange: () => give(select.value) });
      let offered = '';
      return labelled(select, () => {
        const { choices, value } = field as Extract<OptionField, { kind: 'choice' }>;
        const now = JSON.stringify(choices);
        // Replaced only when the choices differ, so that an ordinary refresh leaves the list
        // alone.
        if (now !== offered) select.replaceChildren(...choices.map(([each, label]) => new Option(label, each)));
        offered = now;
        // Set after the choices are there, because a select can't take a value that it has no
        // option for.
        select.value = value;
      });
    }
    case 'switch': {
      const box = h('input', { type: 'checkbox', onchange: () => give(box.checked) });
      return labelled(box, () => void (box.checked = (field as FieldOf<'switch', boolean>).value));
    }
    case 'note': {
      const element = h('span', { class: 'ws-field', 'data-option': id });
      return { element, update: (next) => void (element.textContent = next.label) };
    }
    case 'button': {
      const text = h('span');
      const button = h('button', { type: 'button', class: 'button small', onclick: () => (field as Extract<OptionField, { kind: 'button' }>).run() }, first.icon && icon(first.icon, 'small'), text);
      const element = h('span', { class: 'ws-field', 'data-option': id }, button);
      return {
        element,
        update(next) {
          field = next;
          text.textContent = next.label;
          if (next.tip) element.dataset.tip = next.tip;
        },
      };
    }
    default: {
      const { input, mark, update } = typedField(kit, () => field, give);
      return labelled(mark ? h('span', { class: 'unit-input' }, input, mark) : input, update);
    }
  }
}

/// A box for a length, a number or a text. Enter takes it, Escape gives the old one back.
function typedField(kit: () => DrawKit, field: () => OptionField, give: (value: unknown) => void): { input: HTMLInputElement; mark: HTMLElement | null; update: () => void } {
  // Safe to keep, unlike the rest of the record: another kind under the same id makes `refresh`
  // build a new control.
  const { kind } = field();
  const input = h('input', { class: kind === 'text' ? 'input' : '', autocomplete: 'off', spellcheck: false, inputMode: kind === 'text' ? 'text' : 'decimal' });
  const mark = kind === 'text' ? null : h('i', { 'aria-hidden': true });
  // The text as last shown, by which `change` tells whether anything was typed.
  let before = '';
  const text = () => {
    const now = field();
    // A 0 leaves the box empty, so that the placeholder with the words of `none` is seen.
    if ('none' in now && now.none && !now.value) return '';
    if (now.kind === 'length') return fmtLen(now.value, getDisplayUnits());
    // Three decimals at most: 0.1 + 0.2 shows as 0.3.
    return now.kind === 'number' ? String(Math.round(now.value * 1000) / 1000) : now.kind === 'text' ? now.value : '';
  };
  const show = () => {
    input.value = before = text();
  };
  // Gives undefined for what can't be taken. NaN fails both comparisons below, so it is refused
  // like a number out of range.
  const read = (typed: string): unknown => {
    const now = field();
    if (now.kind === 'text') return typed.trim();
    // The way back from an empty box: it means 0, even where `least` is higher.
    if ('none' in now && now.none && !typed.trim()) return 0;
    const value = now.kind === 'length' ? parseLen(typed, getDisplayUnits()) : typedNumber(typed.replace(/\s*(?:°|%|mm)$/, ''));
    const [least, most] = now.kind === 'number' ? [now.least, now.most] : [(now as { least?: number }).least ?? 1, Infinity];
    return value >= least && value <= most ? value : undefined;
  };
  input.addEventListener('change', () => {
    // The same text typed again must not be taken: 0.12345 shows as 0.123, and reading that would
    // lose the rest.
    if (input.value.trim() === before) return;
    const value = read(input.value);
    if (value !== undefined) {
      give(value);
      // After Enter the box can still have the focus, and `update` then leaves its text alone;
      // this puts the taken value in its usual form.
      return show();
    }
    const now = field();
    const { t, status } = kit();
    status(now.kind === 'number' ? t('building.err.number', { least: now.least, most: now.most }) : t('model.err.length'), true);
    show();
  });
  input.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    // The old text goes back before the blur, so a `change` that follows finds nothing new. Enter
    // leaves the text, and the blur makes the browser send `change`.
    if (event.key === 'Escape') show();
    event.preventDefault();
    // Keeps these two keys from listeners further up the page.
    event.stopPropagation();
    input.blur();
  });
  input.addEventListener('focus', () => input.select());
  input.addEventListener('input', () => {
    const now = field();
    if (now.kind === 'text') now.typed?.(input.value);
  });
  return {
    input,
    mark,
    update() {
      const now = field();
      if (now.kind === 'text') input.placeholder = now.placeholder ?? '';
      if ('none' in now) input.placeholder = now.none ?? '';
      if (mark) {
        const unit = getDisplayUnits();
        mark.textContent = now.kind === 'number' ? (now.unit ?? '') : unit === 'ftin' ? '' : unitMark(unit);
        mark.hidden = !mark.textContent;
      }
      // A refresh can come while somebody types here, and must not replace the unfinished text.
      if (document.activeElement !== input) show();
    },
  };
}
