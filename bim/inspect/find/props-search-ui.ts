/// The search box of the properties panel. It leaves only the rows whose name, tip or value holds all typed
/// words, and marks them there. The panel is drawn anew with every selection; the search stays.

import { dispose, type Dispose } from '../../../base/dispose';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { fold, searchWords } from './fold';
import { markRanges } from './props-search';
import './props-search.css';

const plain = new WeakMap<Element, string>(); // the text of an element before it was first marked

const plainText = (element: Element): string => plain.get(element) ?? element.textContent ?? '';

/// Marks the words in an element's text. False when there is nothing to mark; then the plain text stands there.
export function markInto(element: Element, words: readonly string[]): boolean {
  const text = plainText(element);
  const ranges = markRanges(text, words);
  if (!ranges.length) {
    if (plain.has(element) && element.childElementCount) element.textContent = text;
    return false;
  }
  plain.set(element, text);
  const parts: (string | Node)[] = [];
  let at = 0;
  for (const [start, end] of ranges) {
    parts.push(text.slice(at, start), h('mark', { class: 'vq-psearch-mark' }, text.slice(start, end)));
    at = end;
  }
  element.replaceChildren(...parts, text.slice(at));
  return true;
}

const CONTROL = 'input, select, textarea';
const LABELS = 'label, span';

/// The texts by which a row is found: its labels, what its control is called, and the value shown.
export function itemParts(item: Element): string[] {
  const labels = [...item.querySelectorAll(LABELS)].filter((label) => !label.closest('select') && !label.querySelector(LABELS));
  const control = item.matches(CONTROL) ? item : item.querySelector(CONTROL);
  const own = control ?? item;
  const parts = [...labels.map(plainText), own.getAttribute('aria-label') ?? '', own.getAttribute('title') ?? item.firstElementChild?.getAttribute('title') ?? ''];
  if (control instanceof HTMLSelectElement) parts.push(control.selectedOptions[0]?.text ?? '');
  else if (control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement) parts.push(control.value);
  return parts;
}

/// While the pointer is over the panel, the key that searches a page searches the panel.
export function mountPropSearchKey(panel: HTMLElement): Dispose {
  const pressed = (event: KeyboardEvent) => {
    if (event.key.toLowerCase() !== 'f' || !(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey || !panel.matches(':hover')) return;
    const input = panel.querySelector<HTMLInputElement>('input[type="search"]');
    if (!input?.checkVisibility()) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    input.focus();
    input.select();
  };
  addEventListener('keydown', pressed, true);
  return () => removeEventListener('keydown', pressed, true);
}

const LONG = 12; // rows from which a search is worth its place

function mountPropSearch(panel: HTMLElement, label: string): Dispose {
  const input = h('input', { type: 'search', class: 'input', placeholder: label, 'aria-label': label, autocomplete: 'off', spellcheck: false });
  const box = h('div', { class: 'props-search' }, input);
  const unfolded = new Set<HTMLDetailsElement>(); // opened by the search, not by the person
  let focused = false;
  input.onfocus = () => (focused = true);
  // a redraw takes the box off the page, and with it the focus; `place` gives both back before this runs
  input.onblur = () => setTimeout(() => (focused = document.activeElement === input));

  const filter = () => {
    const words = searchWords(input.value);
    for (const section of panel.querySelectorAll<HTMLDetailsElement>('details.section')) {
      let shown = 0;
      for (const item of section.querySelectorAll<HTMLElement>('.property')) {
        const parts = words.length ? itemParts(item).map(fold) : [];
        const fits = words.every((word) => parts.some((part) => part.includes(word)));
        item.hidden = !fits;
        if (fits) shown++;
        for (const each of item.querySelectorAll('label, span.value, :scope > span')) if (!each.querySelector('i, input')) markInto(each, fits ? words : []);
      }
      section.hidden = words.length > 0 && !shown;
      const open = words.length > 0 && shown > 0;
      if (open && !section.open) {
        unfolded.add(section);
        section.open = true;
      } else if (!open && unfolded.has(section)) section.open = false;
    }
  };
  input.oninput = filter;
  input.onkeydown = (event) => {
    if (event.key !== 'Escape' || !input.value) return;
    event.stopPropagation();
    input.value = '';
    filter();
  };

  /// Puts the box back under the heading after the panel was drawn anew.
  const place = () => {
    const heading = panel.querySelector(':scope > .what');
    const wanted = heading !== null && (input.value !== '' || panel.querySelectorAll('.property').length >= LONG);
    if (!wanted) return box.remove();
    if (heading.nextElementSibling === box) return;
    const again = focused;
    heading.after(box);
    if (again) input.focus({ preventScroll: true });
    if (input.value) filter();
  };
  // the panel remembers what the person folds; what the search opens isn't that
  const toggled = (event: Event) => {
    const section = event.target as HTMLDetailsElement;
    if (!unfolded.has(section)) return;
    event.stopPropagation();
    if (!section.open) unfolded.delete(section);
  };
  panel.addEventListener('toggle', toggled, true);
  const watch = new MutationObserver(place);
  watch.observe(panel, { childList: true });
  place();
  return dispose(
    () => watch.disconnect(),
    () => panel.removeEventListener('toggle', toggled, true),
    () => box.remove(),
    mountPropSearchKey(panel),
  );
}

export function installPropSearch(app: HalvynContext): Dispose {
  let mounted: Dispose | null = null;
  const off = app.on('active', () => {
    const panel = mounted ? null : document.querySelector<HTMLElement>('.properties');
    if (panel) mounted = mountPropSearch(panel, app.t('props.search'));
  });
  return dispose(off, () => mounted?.());
}
