/// The report: a table of areas and volumes.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { Item } from '../geometry/selection';
import type { Model } from '../model/model';
import { buildReport } from '../model/report';
import { formatArea, formatVolume } from '../units/units';

/// `select` takes what a row counts.
export function openReport(model: Model, units: string, select: (items: Item[]) => void): void {
  // The two controls and `place` are made once, and `draw` refills `place` alone, so the choices
  // stay as they are while the table changes.
  const by = h('select', { class: 'select', 'aria-label': t('wexlan.report.by') }, (['tag', 'colour'] as const).map((each) => h('option', { value: each }, t(`wexlan.report.by.${each}`))));
  const hidden = h('input', { type: 'checkbox' });
  const place = h('div');
  const draw = () => {
    // What remains beside the rows is the total: the same area, volume and solids as a row has,
    // and `loose` for the note under the table.
    const { rows, ...total } = buildReport(model, by.value as 'tag' | 'colour', hidden.checked);
    // An empty key is the row of what has no tag or colour. A colour key is used as the swatch's
    // style and also written out beside it.
    const name = (key: string) => (!key ? t(`wexlan.report.none.${by.value}`) : by.value === 'tag' ? key : h('span', { class: 'line' }, h('span', { class: 'wexlan-swatch', style: `--swatch: ${key}` }), key));
    // Serves the rows and the total alike. Without solids the volume is a dash, so that it isn't
    // read as a measured zero.
    const line = (head: ReturnType<typeof name> | HTMLElement, { area, volume, solids }: Omit<(typeof rows)[number], 'key' | 'items'>) => h('tr', null, h('th', { scope: 'row' }, head), h('td', { class: 'number' }, formatArea(area, units)), h('td', { class: 'number' }, solids ? formatVolume(volume, units) : '–'), h('td', { class: 'number' }, String(solids)));
    place.replaceChildren(
      h(
        'table',
        { class: 'table wexlan-report' },
        h('thead', null, h('tr', null, ['by', 'area', 'volume', 'solids'].map((each) => h('th', { scope: 'col', class: each === 'by' ? '' : 'number' }, t(each === 'by' ? `wexlan.report.by.${by.value}` : `wexlan.report.${each}`))))),
        h('tbody', null, rows.map(({ key, items, ...row }) => {
          // `dialog` is declared further down, which works because this runs on a click, after it
          // is set. The dialog closes before the items are handed on.
          const take = () => {
            dialog.close();
            select(items);
          };
          return line(h('button', { type: 'button', class: 'button quiet small', 'data-tip': t('wexlan.report.select'), onclick: take }, name(key)), row);
        })),
        h('tfoot', null, line(t('wexlan.report.total'), total)),
      ),
      ...(total.loose ? [h('p', { class: 'quiet' }, t('wexlan.report.loose', { n: total.loose }))] : []),
    );
  };
  by.onchange = hidden.onchange = draw;
  const dialog = openDialog({ title: t('wexlan.report'), content: h('div', null, h('div', { class: 'line wexlan-report-options' }, by, h('label', { class: 'line' }, hidden, t('wexlan.report.hidden'))), place) });
  // The first table is drawn by hand, since `onchange` doesn't fire for the values the controls
  // start with.
  draw();
}
