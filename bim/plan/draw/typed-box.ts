/// The box beside the pointer in which the length and the angle of what is being drawn stand. Typing a number
/// takes the length into the box; Tab goes on to the angle, Enter draws it, Escape gives it back to the pointer.

import type { Point } from '../../../base/plane';
import { h } from '../../../shell/look/h';
import type { PlanView } from '../canvas/plan-view';
import { fmtLen, getDisplayUnits, parseLen, parseTyped, unitMark, type TypedPoint } from '../../core/units';

const WHOLE = /[@<;,]/;

export interface TypedBox {
  readonly typing: boolean;
  /// What is typed so far, as far as it can be read; the preview follows it.
  readonly length: number | null;
  readonly angle: number | null; // degrees
  readonly place: TypedPoint | null; // a whole place, step or direction: "1000;2000", "@500,0", "3000<45"
  /// Shows what the pointer draws. An angle of null leaves its field out.
  show(at: Point, length: number, angle: number | null): void;
  start(character: string): void;
  /// Offers a length to be typed over.
  edit(at: Point, mm: number): void;
  hide(): void;
  stop(): void;
}

export interface TypedBoxParts {
  view: PlanView;
  label: string; // for screen readers
  angleLabel: string;
  changed(): void;
  /// What was typed, read; null when nobody can read it. False keeps the box open.
  accept(typed: TypedPoint | null, text: string): boolean;
}

export function createTypedBox({ view, label, angleLabel, changed, accept }: TypedBoxParts): TypedBox {
  const length = h('input', { class: 'typed-length', 'aria-label': label, autocomplete: 'off', spellcheck: false });
  const angle = h('input', { class: 'typed-angle', 'aria-label': angleLabel, autocomplete: 'off', spellcheck: false });
  const mark = h('i');
  const degrees = h('span', { class: 'typed-second' }, angle, h('i', null, '°'));
  const element = h('div', { class: 'typed-box', hidden: true }, length, mark, degrees);
  view.element.append(element);
  let typing = false;
  let turned = false; // the angle was typed too

  const open = (text: string) => {
    typing = true;
    element.hidden = false;
    element.classList.add('on');
    length.value = text;
    length.focus();
    changed();
  };
  const number = (text: string) => (text.trim() && Number.isFinite(Number(text.replace(',', '.'))) ? Number(text.replace(',', '.')) : null);
  const stop = () => {
    if (!typing) return;
    typing = false;
    turned = false;
    element.classList.remove('on');
    element.hidden = true; // whoever draws on shows it again
    if (element.contains(document.activeElement)) view.element.focus({ preventScroll: true });
    changed();
  };
  const key = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key === 'Tab') {
      event.preventDefault();
      if (degrees.hidden) return;
      const next = event.target === length ? angle : length;
      next.focus();
      next.select();
    } else if (event.key === 'Enter') {
      event.preventDefault();
      const typed = parseTyped(length.value, getDisplayUnits());
      const turn = turned ? number(angle.value) : null;
      const whole: TypedPoint | null = typed?.kind === 'len' && turn !== null ? { kind: 'polar', len: typed.len, angle: turn } : typed;
      if (accept(whole, length.value)) stop();
      else length.select();
    } else if (event.key === 'Escape') {
      event.preventDefault();
      stop();
    }
  };
  for (const input of [length, angle]) {
    input.addEventListener('keydown', key);
    input.addEventListener('input', () => {
      if (input === angle) turned = true;
      changed();
    });
  }
  element.addEventListener('focusout', (event) => {
    if (typing && !element.contains(event.relatedTarget as Node) && document.hasFocus()) stop();
  });

  return {
    get typing() {
      return typing;
    },
    get length() {
      const mm = typing ? parseLen(length.value, getDisplayUnits()) : NaN;
      return mm > 0 ? mm : null;
    },
    get angle() {
      return typing && turned ? number(angle.value) : null;
    },
    get place() {
      const typed = typing && WHOLE.test(length.value) ? parseTyped(length.value, getDisplayUnits()) : null;
      return typed?.kind === 'len' ? null : typed;
    },
    show(at, mm, turn) {
      const unit = getDisplayUnits();
      const whole = !!this.place || (typing && WHOLE.test(length.value) && !this.length);
      element.hidden = false;
      degrees.hidden = turn === null || whole;
      if (!typing) length.value = fmtLen(mm, unit);
      if (!turned && turn !== null) {
        const shown = Math.round(turn * 10) / 10;
        angle.value = String(shown <= -180 ? shown + 360 : shown || 0);
      }
      // a unit that was typed stands for itself
      mark.textContent = unit === 'ftin' || whole || (typing && /[a-z'"′″]/i.test(length.value)) ? '' : unitMark(unit);
      const left = Math.min(Math.max(4, at[0] + 18), Math.max(4, view.w - element.offsetWidth - 4));
      const top = Math.min(Math.max(4, at[1] + 18), Math.max(4, view.h2 - element.offsetHeight - 4));
      element.style.translate = `${Math.round(left)}px ${Math.round(top)}px`;
    },
    start(character) {
      open(character);
      length.setSelectionRange(character.length, character.length);
    },
    edit(at, mm) {
      this.show(at, mm, null);
      open(length.value);
      length.select();
    },
    hide() {
      stop();
      element.hidden = true;
    },
    stop,
  };
}
