/// The bar below the ribbon: what is in hand, its fields, and what to do next. The fields belong to the
/// application, which lends them to the places here; so the places are made once and never drawn anew.
/// What to do next goes to the status bar where the fields leave no room for it.

import { words } from '../commands/words';
import { icon } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { createLender } from './lending';
import type { OptionsRecord, WorkspacePlaces } from './types';

const BESIDE = 14; // px round the text

type OptionsPlaces = Pick<WorkspacePlaces, 'defaults' | 'options' | 'units' | 'toolOptions'>;

export interface OptionsBar {
  element: HTMLElement;
  below: HTMLElement; // for the status bar
  places: OptionsPlaces;
  refresh(record: OptionsRecord, toolOptions: HTMLElement | null | undefined): void;
  /// Gives a lent element back.
  leave(): void;
}

/// `back` gives the keys back to the view: after a choice in a list, the next length typed belongs to the drawing.
export function createOptionsBar(back: () => void): OptionsBar {
  const place = (name: string) => h('div', { class: `ws-${name}`, [`data-ws-${name}`]: '' });
  const places: OptionsPlaces = { defaults: place('defaults'), options: place('options'), units: place('units'), toolOptions: place('tool-options') };
  const title = h('b', { class: 'ws-title' });
  const hint = h('span', { class: 'ws-hint' });
  const element = h(
    'div',
    { class: 'options-bar', role: 'group', 'aria-label': t('ws.options') },
    title,
    places.defaults,
    places.options,
    places.units,
    places.toolOptions,
    hint,
  );
  // more fields than the window has room for: the bar scrolls sideways, and its end fades to say so
  const below = h('div', { class: 'ws-below' });
  const measure = () => {
    const text = document.createRange();
    text.selectNodeContents(hint);
    const fields = [...element.children].filter((each) => each !== hint && each.clientWidth).at(-1);
    const free = element.clientWidth + element.getBoundingClientRect().left - element.scrollLeft - (fields?.getBoundingClientRect().right ?? 0) - 2 * BESIDE;
    const home = element.clientWidth && text.getBoundingClientRect().width > free ? below : element;
    if (hint.parentElement !== home) home.append(hint);
    hint.dataset.tip = hint.scrollWidth > hint.clientWidth ? (hint.textContent ?? '') : '';
    element.classList.toggle('goes-on', element.scrollLeft + element.clientWidth < element.scrollWidth - 1);
  };
  element.addEventListener('wheel', (event) => void (element.scrollLeft += event.deltaY), { passive: true });
  element.addEventListener('scroll', measure, { passive: true });
  const isList = (target: EventTarget | null) => target instanceof HTMLSelectElement || (target instanceof HTMLInputElement && /^(checkbox|radio)$/.test(target.type));
  // by keys a list is chosen from letter by letter, and Enter or Escape ends that
  let byKeys = false;
  element.addEventListener('pointerdown', () => (byKeys = false), true);
  element.addEventListener('keydown', (event) => {
    byKeys = true;
    if (!isList(event.target) || (event.key !== 'Escape' && event.key !== 'Enter')) return;
    event.stopPropagation();
    event.preventDefault();
    back();
  });
  element.addEventListener('change', ({ target }) => {
    if (!byKeys && isList(target)) back();
  });
  const watch = new ResizeObserver(measure);
  for (const each of [element, hint, places.toolOptions]) watch.observe(each);
  const lender = createLender();
  let classes: string[] = [];
  let drawn = '';

  return {
    element,
    below,
    places,
    refresh(record, toolOptions) {
      const now = [record.title, record.text, record.icon].join('\n');
      if (now !== drawn) {
        drawn = now;
        title.replaceChildren(...(record.icon ? [icon(record.icon, 'small')] : []), words(record.title));
        hint.replaceChildren(...withKeys(words(record.text)));
        measure();
      }
      element.classList.remove(...classes);
      classes = (record.cls ?? '').split(/\s+/).filter(Boolean);
      element.classList.add(...classes);

      const inside = places.toolOptions.firstElementChild;
      if (toolOptions === inside || (!toolOptions && !inside)) return;
      lender.giveAllBack();
      if (toolOptions) lender.lend(toolOptions, places.toolOptions);
    },
    leave: () => lender.giveAllBack(),
  };
}

/// "[Esc] ends the wall." shows Esc as a key.
function withKeys(text: string): (Node | string)[] {
  return text.split(/\[([^\]]+)\]/).map((part, at) => (at % 2 ? h('kbd', { class: 'kbd' }, part) : part));
}
