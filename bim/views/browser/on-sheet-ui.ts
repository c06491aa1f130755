/// Tells on which sheets the open view is placed, in a strip above it.

import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { OpenViews } from '../open-views-ui';
import type { ProjectViews } from '../project-views';
import { sheetsOfView, type OnSheet } from '../records/sheets';

/// `find` shows a sheet in the list of views.
export function createOnSheet(app: HalvynContext, views: ProjectViews, opened: OpenViews, find: (sheet: string) => void): { renderOnSheet(): void } {
  const { t } = app;
  // Hidden until a render finds the open view on a sheet.
  const strip = h('div', { class: 'on-sheet', hidden: true });
  app.stage.plan.append(strip);
  let drawn = '';
  return {
    renderOnSheet() {
      const found = sheetsOfView(views.now.sheets, opened.shown());
      // The text stands for the whole list, so equal text means that no badge would change.
      // Leaving early then keeps the buttons in place, and with them the focus.
      const now = JSON.stringify(found);
      if (now === drawn) return;
      drawn = now;
      strip.hidden = !found.length;
      // Only the first badge carries the introducing words; the others show just this label.
      const label = ({ number, name }: OnSheet) => number || name || t('model.sh.untitled');
      strip.replaceChildren(
        ...found.map((each, i) =>
          h(
            'button',
            {
              type: 'button',
              class: 'badge',
              'data-tip': t('model.sh.onsheet.open', { sheet: label(each) }),
              // If nothing answers the request to open the sheet, the result is falsy and the
              // sheet is shown in the list of views instead.
              onclick: () => openSheet(app, each) || find(each.sheetId),
            },
            i ? label(each) : t('model.sh.onsheet', { sheet: label(each) }),
          ),
        ),
      );
    },
  };
}

/// Sheets open where something edits them.
const openSheet = (app: HalvynContext, { sheetId, placedId }: OnSheet) => app.ST.modelUi?.kit.ask('openSheet', sheetId, placedId);
