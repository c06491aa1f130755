/// Says what is selected and what can be done with it: a line for each kind, and links that run an action.

import { icon } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import './what-can.css';

export interface SummaryRow {
  kind: string; // in words: "Wall"
  ifc?: string; // the kind as the file names it
  count: number;
}

export interface WhatCanLink {
  label: string;
  icon?: string;
  why?: string; // why it can't be done now
  run: () => unknown;
}

export interface WhatCanPanel {
  element: HTMLElement;
  refresh(): void;
}

export function createWhatCan(summary: () => SummaryRow[], links: (rows: SummaryRow[]) => WhatCanLink[]): WhatCanPanel {
  const element = h('div', { class: 'what-can' });
  const refresh = () => {
    const rows = summary().filter(({ count }) => count > 0);
    if (!rows.length) {
      element.replaceChildren(h('div', { class: 'empty' }, icon('pointer'), h('p', null, t('whatcan.empty'))));
      return;
    }
    element.replaceChildren(
      h('ul', { 'aria-label': t('whatcan.selected') }, rows.map((row) => h('li', { class: 'item', 'data-tip': row.ifc }, h('span', null, row.kind), h('em', null, String(row.count))))),
      h(
        'ul',
        { 'aria-label': t('whatcan.actions') },
        links(rows).map((link) =>
          h(
            'li',
            null,
            h(
              'button',
              { type: 'button', class: 'item', 'aria-disabled': link.why ? 'true' : null, 'data-tip': link.why, onclick: () => void (link.why || link.run()) },
              icon(link.icon ?? 'arrow-right', 'small'),
              h('span', null, link.label),
            ),
          ),
        ),
      ),
    );
  };
  refresh();
  return { element, refresh };
}
