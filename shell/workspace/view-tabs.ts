/// The tabs of the views above the stage, and beside them the lists for detail and scale, which the
/// application fills. In the mode "open" only the views that the person opened have tabs.

import { menu } from '../dialogs/menu';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { fitRow } from './fit';
import { rove } from './roving';
import type { TabMode, ViewRecord } from './types';

export interface ViewTabs {
  element: HTMLElement;
  detail: HTMLSelectElement;
  scale: HTMLSelectElement;
  viewBar: HTMLElement;
  refresh(views: ViewRecord[], shown: string[], mode: TabMode): void;
}

const MANY = 1000;
const FIRST = 6; // views that have tabs before the person opened any

const [plan, ceiling, elevation, section, cube, sheet, drafting] = iconNames('plan', 'ceiling-plan', 'elevation', 'section', 'cube', 'file', 'ruler-2');
const KIND_ICONS: Record<string, string> = { plan, rcp: ceiling, elevation, section, '3d': cube, sheet, drafting };
const kindIcon = (view: ViewRecord) => KIND_ICONS[view.kind] ?? KIND_ICONS[view.key.split(':', 1)[0]] ?? cube;

/// `open` brings a view to the stage, beside another one or alone.
export function createViewTabs(open: (key: string, alone?: boolean) => void): ViewTabs {
  // null until the person opened or closed one
  let opened: string[] | null = null;
  let lately: string[] = []; // keys of the views that were on the stage, the last one first
  let views: ViewRecord[] = [];
  let shown: string[] = [];
  let mode: TabMode = 'all';
  let drawn = '';

  const list = h('div', { class: 'view-list', role: 'tablist', 'aria-label': t('ws.views') });
  const more = h(
    'button',
    {
      type: 'button',
      class: 'icon-button small',
      'aria-haspopup': 'menu',
      'aria-label': t('ws.views.more'),
      'data-tip': t('ws.views.more'),
      onclick: () =>
        void menu(
          more,
          t('ws.views'),
          views.map((view, at) => ({
            label: view.name,
            icon: kindIcon(view),
            checked: shown.includes(view.key) || undefined,
            line: at > 0 && views[at - 1].kind !== view.kind,
            action: () => open(view.key),
          })),
        ),
    },
    icon('plus', 'small'),
  );
  const select = (label: string) => h('select', { class: 'quiet-select', 'aria-label': label, 'data-tip': label, hidden: true });
  const detail = select(t('ws.detail'));
  const scale = select(t('ws.scale'));
  const viewBar = h('div', { class: 'view-bar' }, scale, detail);
  // an empty list has nothing to offer
  for (const each of [detail, scale]) {
    new MutationObserver(() => (each.hidden = each.options.length === 0)).observe(each, { childList: true, subtree: true });
  }
  const element = h('div', { class: 'view-tabs' }, list, more, viewBar);
  list.ondblclick = (event) => {
    const key = (event.target as Element).closest<HTMLElement>('[data-view]')?.dataset.view;
    if (key) open(key, true);
  };
  const roving = rove(list, '[role="tab"]', true);

  const close = (key: string) => {
    const keys = tabbed().map((view) => view.key);
    const at = keys.indexOf(key);
    opened = keys.filter((each) => each !== key);
    lately = lately.filter((each) => each !== key);
    // a drawing goes on without the 3D view that stood beside it
    const beside = shown.find((each) => each !== key);
    if (beside && shown.includes(key) && views.some((view) => view.key === key && view.kind === '3d')) open(beside, true);
    else if (shown[0] === key) open(opened[Math.min(at, opened.length - 1)]);
    draw();
  };
  const tabbed = () => {
    if (mode === 'all') return views;
    if (!opened) {
      // of many views, ceiling plans are those that are needed last
      const first = [...views.filter(({ kind }) => kind !== 'rcp'), ...views.filter(({ kind }) => kind === 'rcp')].slice(0, FIRST);
      return views.filter((view) => first.includes(view) || shown.includes(view.key) || lately.includes(view.key));
    }
    const keys = opened;
    return views.filter((view) => keys.includes(view.key) || shown.includes(view.key));
  };
  const draw = () => {
    const tabs = tabbed();
    const now = JSON.stringify([tabs, shown, mode]);
    if (now === drawn) return;
    drawn = now;
    const hadFocus = list.contains(document.activeElement);
    list.replaceChildren(
      ...tabs.map((view) => {
        const closable = mode === 'open' && tabs.length > 1 && (shown.indexOf(view.key) < 1 || view.kind === '3d');
        const tab = h(
          'button',
          {
            type: 'button',
            role: 'tab',
            class: shown.includes(view.key) ? 'shown' : '',
            'data-view': view.key,
            'aria-selected': String(shown[0] === view.key),
            onclick: () => open(view.key),
            onauxclick: (event) => void (event.button === 1 && closable && close(view.key)),
            onkeydown: (event) => void (event.key === 'Delete' && closable && close(view.key)),
          },
          icon(kindIcon(view), 'small'),
          h('span', null, view.name),
          closable && h('span', { class: 'close', 'aria-hidden': 'true', onclick: (event) => (event.stopPropagation(), close(view.key)) }, icon('x', 'small')),
        );
        return tab;
      }),
    );
    fit();
    if (hadFocus) list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus({ preventScroll: true });
  };
  // the menu behind the plus has all views, so tabs without room need no button of their own; views that nobody
  // went to make room first
  const fit = () => {
    const place = ({ dataset }: HTMLElement) => (lately.indexOf(dataset.view!) + MANY) % MANY;
    fitRow(list, ([...list.children] as HTMLElement[]).sort((a, b) => place(a) - place(b)), (tab) => tab.classList.contains('shown'));
    roving.update();
  };
  // the list keeps the width of its tabs, so it alone does not tell when there is room for more
  const room = new ResizeObserver(fit);
  for (const each of [list, element]) room.observe(each);

  return {
    element,
    detail,
    scale,
    viewBar,
    refresh(nextViews, nextShown, nextMode) {
      if (!nextViews.length) [opened, lately] = [null, []]; // another document begins with its own
      lately = [...new Set([...nextShown, ...lately])];
      if (opened) opened = [...new Set([...opened, ...nextShown.filter((key) => !shown.includes(key))])];
      views = nextViews;
      shown = nextShown;
      mode = nextMode;
      element.hidden = !views.length;
      more.hidden = views.length < 2;
      draw();
    },
  };
}
