/// A number typed beside the pointer that is no length: an angle or a factor.

import type { Point } from '../../../base/plane';
import { h } from '../../../shell/look/h';
import type { PlanView } from '../../plan/canvas/plan-view';

export interface ValueBox {
  readonly typing: boolean;
  readonly text: string;
  show(at: Point, value: string): void;
  start(character: string): void;
  hide(): void;
}

export interface ValueBoxParts {
  view: PlanView;
  label(): string; // for screen readers
  mark(): string; // behind the value
  changed(): void;
  accept(text: string): boolean; // false keeps it open
}

/**
 * The box either shows a value that follows the pointer or, after `start`, holds what is being
 * typed. Only the second state has a `text`, and `stop` is its one way out.
 */
export function createValueBox({ view, label, mark, changed, accept }: ValueBoxParts): ValueBox {
  const input = h('input', { autocomplete: 'off', spellcheck: false });
  const unit = h('i');
  const element = h('div', { class: 'typed-box', hidden: true }, input, unit);
  view.element.append(element);
  let typing = false;
  const stop = () => {
    // Moving the focus below can fire focusout, which calls `stop` again. As `typing` is already
    // false by then, `changed` runs once.
    if (!typing) return;
    typing = false;
    element.classList.remove('on');
    element.hidden = true;
    if (element.contains(document.activeElement)) view.element.focus({ preventScroll: true });
    changed();
  };
  input.addEventListener('keydown', (event) => {
    event.stopPropagation();
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    // Escape closes without asking `accept`. A refused Enter selects the text, so the next
    // character replaces it.
    if (event.key === 'Escape' || accept(input.value)) stop();
    else input.select();
  });
  input.addEventListener('input', changed);
  // When the whole window loses focus, the document has none either, and the typed text stays.
  element.addEventListener('focusout', () => document.hasFocus() && stop());
  return {
    get typing() {
      return typing;
    },
    get text() {
      return typing ? input.value : '';
    },
    show(at, value) {
      element.hidden = false;
      // While someone types, the box may still move, but their text isn't overwritten.
      if (!typing) input.value = value;
      unit.textContent = mark();
      input.setAttribute('aria-label', label());
      // Measured after the box is visible and its mark is set, since a hidden element has no
      // width. In a view 800 px wide, a box of 100 at pointer 750 would start at 768 and is held
      // at 696. The inner 4 counts where the view is narrower than the box.
      const left = Math.min(Math.max(4, at[0] + 18), Math.max(4, view.w - element.offsetWidth - 4));
      const top = Math.min(Math.max(4, at[1] + 18), Math.max(4, view.h2 - element.offsetHeight - 4));
      element.style.translate = `${Math.round(left)}px ${Math.round(top)}px`;
    },
    start(character) {
      typing = true;
      element.hidden = false;
      element.classList.add('on');
      input.value = character;
      input.focus();
      input.setSelectionRange(character.length, character.length);
      changed();
    },
    hide() {
      // `stop` does nothing unless someone is typing, so a box that merely shows a value is hidden
      // by the next line.
      stop();
      element.hidden = true;
    },
  };
}
