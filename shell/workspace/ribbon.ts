/// Draws the ribbon: its tabs, which stand in the title bar, and below them the groups of the tab in front.
/// Where the window is too narrow, groups fold from the right: first to their big tools, then into one button each.
/// Nothing is cut off.

import { words } from '../commands/words';
import { menu, place } from '../dialogs/menu';
import { icon } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { fitRow, foldsFor } from './fit';
import type { Ribbon, RibbonGroup } from './ribbon-content';
import { rove } from './roving';
import type { ToolButton, Tools } from './tools';

export interface RibbonView {
  tabs: HTMLElement; // for the title bar
  panel: HTMLElement;
  front: string; // id of the tab
  show(tab: string): void;
  /// Brings the buttons up to date with the adapter.
  refresh(): void;
  /// After tools were added or taken away.
  rebuild(): void;
}

export function createRibbonView(ribbon: Ribbon, tools: Tools, first: string | undefined, chosen: (tab: string) => void): RibbonView {
  let buttons: ToolButton[] = [];
  let filled: HTMLButtonElement[] = []; // tabs that have tools
  let front = (ribbon.tabs.find((tab) => tab.id === first) ?? ribbon.tabs.find((tab) => tab.first) ?? ribbon.tabs[0])?.id ?? '';

  const tabButtons = ribbon.tabs.map((tab) =>
    h('button', { type: 'button', role: 'tab', id: `ws-ribbon-${tab.id}`, 'aria-controls': 'ws-ribbon', onclick: () => show(tab.id) }, words(tab.label)),
  );
  const list = h('div', { class: 'tabs', role: 'tablist', 'aria-label': t('ws.ribbon') }, tabButtons);
  const rest = h(
    'button',
    {
      type: 'button',
      class: 'icon-button small',
      hidden: true,
      'aria-label': t('ws.ribbon.more'),
      'data-tip': t('ws.ribbon.more'),
      onclick: () =>
        void menu(
          rest,
          '',
          ribbon.tabs.filter((_, at) => tabButtons[at].hidden && filled.includes(tabButtons[at])).map((tab) => ({ label: words(tab.label), action: () => show(tab.id) })),
        ),
    },
    icon('chevron-down', 'small'),
  );
  const tabs = h('div', { class: 'ribbon-tabs' }, list, rest);
  const bar = h('div', { class: 'ribbon', role: 'toolbar', 'data-toolbar': 'ribbon' });
  const panel = h('div', { class: 'ribbon-panel', role: 'tabpanel', id: 'ws-ribbon' }, bar);
  const tabRoving = rove(list, '[role="tab"]', true);
  const barRoving = rove(bar);

  const rebuild = () => {
    // a tab in which no feature has put anything would be a door to an empty room
    const used = ribbon.tabs.filter((each) => each.groups.some((group) => group.tools.length || group.more.length));
    const tab = used.find(({ id }) => id === front) ?? used.find((each) => each.first) ?? used[0];
    front = tab?.id ?? front;
    filled = tabButtons.filter((_, at) => used.includes(ribbon.tabs[at]));
    for (const button of tabButtons) button.hidden = !filled.includes(button);
    buttons = [];
    bar.replaceChildren(...(tab?.groups ?? []).filter((group) => group.tools.length || group.more.length).map(drawGroup));
    bar.setAttribute('aria-label', tab ? words(tab.label) : '');
    panel.setAttribute('aria-labelledby', `ws-ribbon-${front}`);
    tabButtons.forEach((button, at) => button.setAttribute('aria-selected', String(ribbon.tabs[at].id === front)));
    fitTabs();
    fold();
  };
  const drawGroup = (group: RibbonGroup) => {
    const name = words(group.label);
    const members = group.tools.map(({ id, big }) => tools.button(id, 'ribbon', big ? 'tool big' : 'tool'));
    buttons.push(...members);
    const more = (event: MouseEvent) => tools.menu(event.currentTarget as Element, name, group.more, 'ribbon');
    const big = members.filter((_, at) => group.tools[at].big);
    const small = members.filter((each) => !big.includes(each));
    const box = h(
      'div',
      { class: 'ribbon-tools' },
      big.map(({ element }) => element),
      h(
        'div',
        { class: 'ribbon-small' },
        small.map(({ element }) => element),
        // in a folded group the name is the button that opens it
        group.more.length > 0 && h('button', { type: 'button', class: 'tool rest', 'aria-haspopup': 'menu', onclick: more }, icon('dots', 'small'), h('span', null, t('ws.ribbon.rest'))),
      ),
    );
    const face = members[0]?.element.querySelector('.icon')?.cloneNode(true) as SVGElement | undefined;
    face?.setAttribute('class', 'icon large');
    const opener: HTMLButtonElement = h(
      'button',
      { type: 'button', class: 'opener', hidden: true, 'aria-expanded': 'false', onclick: () => open(opener, box.popover ? box : (box.lastElementChild as HTMLElement)) },
      face,
      h('span', null, name, icon('chevron-down', 'small')),
    );
    const caption = group.more.length
      ? h('button', { type: 'button', class: 'ribbon-name', 'aria-haspopup': 'menu', onclick: more }, name, icon('chevron-down', 'small'))
      : h('span', { class: 'ribbon-name', 'aria-hidden': 'true' }, name);
    return h('div', { class: 'ribbon-group', role: 'group', 'aria-label': name, 'data-group': group.id }, box, opener, caption);
  };

  /// Folded groups show their tools in a box below their button.
  const open = (opener: HTMLButtonElement, box: HTMLElement) => {
    box.showPopover();
    place(box, opener);
    opener.setAttribute('aria-expanded', 'true');
    box.querySelector('button')?.focus({ preventScroll: true });
    const stop = new AbortController();
    const close = () => box.matches(':popover-open') && box.hidePopover();
    // the clicked sign may be gone from its button by now, because the tool has already run
    const tool = (event: Event) => event.composedPath().some((each) => each instanceof Element && each.matches('.tool:not(.rest)'));
    box.addEventListener('click', (event) => tool(event) && close(), { signal: stop.signal });
    box.addEventListener(
      'toggle',
      () => {
        if (box.matches(':popover-open')) return;
        opener.setAttribute('aria-expanded', 'false');
        stop.abort();
      },
      { signal: stop.signal },
    );
  };

  /// 0: all tools show. 1: the big ones do, and the group's name opens the others. 2: one button opens them all.
  const setFolded = (group: HTMLElement, fold: number) => {
    const [box, opener, caption] = group.children as HTMLCollectionOf<HTMLElement>;
    const small = box.lastElementChild as HTMLElement;
    const folded = fold === 2 || (fold === 1 && small === box.firstElementChild);
    const short = fold === 1 && !folded && small.childElementCount > 0;
    group.classList.toggle('folded', folded);
    group.classList.toggle('short', short);
    box.popover = folded ? 'auto' : null;
    small.popover = short ? 'auto' : null;
    opener.className = `opener ${short ? 'ribbon-name' : 'tool big'}`;
    opener.hidden = !folded && !short;
    caption.hidden = folded || short;
  };
  const fold = () => {
    const groups = [...bar.children] as HTMLElement[];
    const widths = [0, 1, 2].map((each) => {
      for (const group of groups) setFolded(group, each);
      return groups.map((group) => group.getBoundingClientRect().width);
    });
    const { paddingLeft, paddingRight } = getComputedStyle(bar);
    const room = bar.clientWidth ? bar.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight) : Infinity;
    for (const [at, each] of foldsFor(widths, room).entries()) setFolded(groups[at], each);
    barRoving.update();
  };
  const fitTabs = () => {
    fitRow(tabs, filled, (button) => button.getAttribute('aria-selected') === 'true', rest);
    tabRoving.update();
  };

  const show = (tab: string) => {
    if (tab === front) return;
    front = tab;
    rebuild();
    if (front === tab) chosen(tab);
  };

  new ResizeObserver(fold).observe(bar);
  new ResizeObserver(fitTabs).observe(tabs);
  addEventListener('resize', fitTabs); // folded tabs take no more room by themselves
  void document.fonts?.ready.then(() => {
    fitTabs();
    fold();
  });
  rebuild();
  return {
    tabs,
    panel,
    get front() {
      return front;
    },
    show,
    refresh() {
      for (const button of buttons) button.update();
    },
    rebuild,
  };
}
