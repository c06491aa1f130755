/// Panels of add-ons: tabs beside the Properties, and one tab that holds the sections of all of them, in the order that
/// the person gives them.

import type { Dispose } from '../../base/dispose';
import type { PanelHandle, PanelPart } from '../../shell/addons/api';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { joinedNow, whenJoined } from './join';
import './panels.css';

const [puzzle, grip] = iconNames('puzzle', 'grip-vertical');
const SHARED = 'addon-sections';

export function panelTab({ id, title, below }: Pick<PanelPart, 'id' | 'title' | 'below'>): PanelHandle {
  const element = h('div', { class: below ? 'addon-panel wide' : 'addon-panel stack', 'data-addon-panel': id });
  return { element, ...palette(`addon:${id}`, title, element, below) };
}

/**
 * Shared by the single tabs and the common tab. The registration waits in `whenJoined`, so a panel
 * can be asked for before there is an app, while `show` does nothing when `joinedNow` gives
 * nothing or there is no workspace.
 */
function palette(id: string, label: string, element: HTMLElement, below = false): { show(): void; remove: Dispose } {
  const place = below ? ({ side: 'bottom', with: 'problems', tall: true } as const) : ({ side: 'right', with: 'panel' } as const);
  const remove = whenJoined(({ app }) => app.ST.workspace!.addPalette({ id, label, icon: puzzle, element, ...place }, place.with));
  return { remove, show: () => void joinedNow()?.app.ST.workspace?.reveal(id) };
}

interface Section {
  element: HTMLElement;
  title: string;
  grip: HTMLButtonElement;
}
/**
 * The place in this array is the place on the screen: a change is made here first and `arrange`
 * then rebuilds the list from it. The array belongs to the module, so the sections of all add-ons
 * stand in it together.
 */
const sections: Section[] = [];
const list = h('div', { class: 'addon-sections' });
/**
 * Made with the first section and taken away with the last, after which the next section makes it
 * anew around the same `list`.
 */
let shared: { show(): void; remove: Dispose } | null = null;

export function panelSection({ id, title }: Pick<PanelPart, 'id' | 'title'>): PanelHandle {
  const element = h('div', { class: 'stack' });
  const handle = h('button', { type: 'button', class: 'icon-button small shell-addon-section-grip', 'data-name': title }, icon(grip, 'small'));
  const own: Section = { element: h('section', { class: 'addon-panel', 'data-addon-section': id }, h('header', { class: 'shell-addon-section-h' }, h('b', null, title), handle), element), title, grip: handle };
  const move = (to: number) => {
    if (to < 0 || to >= sections.length) return;
    // The inner splice runs first, so `to` counts in the list without this section. Moving A to 2
    // in [A, B, C] leaves [B, C] and puts A in at 2, which gives [B, C, A].
    sections.splice(to, 0, ...sections.splice(sections.indexOf(own), 1));
    arrange();
    // `arrange` takes the button out of the document and puts it back, which loses the focus.
    // Without this line a second press of an arrow key would not reach the grip.
    handle.focus();
  };
  handle.onkeydown = (event) => {
    const way = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!way) return;
    event.preventDefault();
    move(sections.indexOf(own) + way);
  };
  handle.onpointerdown = (event) => {
    handle.setPointerCapture(event.pointerId);
    handle.onpointermove = ({ clientY }) => {
      const over = sections.findIndex((each) => {
        const { top, bottom } = each.element.getBoundingClientRect();
        // The lower edge is left out, so that a pointer on the border of two touching sections is
        // over one of them only.
        return clientY >= top && clientY < bottom;
      });
      if (over >= 0 && sections[over] !== own) move(over);
    };
    handle.onpointerup = handle.onpointercancel = () => (handle.onpointermove = null);
  };
  sections.push(own);
  arrange();
  shared ??= palette(SHARED, t('ribbon.tab.addons'), list);
  const { show } = shared;
  return {
    element,
    show() {
      show();
      own.element.scrollIntoView({ block: 'nearest' });
    },
    remove() {
      sections.splice(sections.indexOf(own), 1);
      arrange();
      if (sections.length) return;
      shared?.remove();
      shared = null;
    },
  };
}

function arrange(): void {
  list.replaceChildren(...sections.map(({ element }) => element));
  sections.forEach(({ title, grip: handle }, at) => {
    // A single section has nowhere to go, so its grip is hidden until a second one comes.
    handle.hidden = sections.length < 2;
    handle.title = t('shell.addons.sec.move', { name: title });
    handle.setAttribute('aria-label', t('shell.addons.sec.place', { name: title, n: at + 1, total: sections.length }));
  });
}
