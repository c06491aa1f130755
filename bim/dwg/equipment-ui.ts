/// Shows equipment rows as a table that can be narrowed to a category or a place.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { EquipmentRow } from './equipment';

/**
 * The caller supplies the words and the actions, so the same table serves sheets and storeys.
 * `onCsv` receives both the label as shown and the raw option value.
 */
export interface EquipmentOptions {
  sheetName(key: string): string;
  sheetWord: string; // what a place is called: "sheet", "storey"
  intro?: string;
  onShow(row: EquipmentRow): void;
  onCsv(rows: EquipmentRow[], label: string, choice: string): void;
}

const [download, target] = iconNames('download', 'focus-2');

/**
 * Each call replaces all content of the container and keeps hold of `rows`, so a changed list
 * needs a new call.
 */
export function renderEquipment(container: HTMLElement, rows: EquipmentRow[], { sheetName, sheetWord, intro, onShow, onCsv }: EquipmentOptions): void {
  if (!rows.length) {
    container.replaceChildren(h('div', { class: 'empty' }, icon('list-details'), h('p', null, t('equip.none'))));
    return;
  }
  // Rows without a category would otherwise add a blank option. Categories are sorted, while
  // sheets keep the order in which the rows first mention them.
  const categories = [...new Set(rows.map(({ category }) => category).filter(Boolean))].sort();
  const sheets = [...new Set(rows.flatMap((row) => row.sheets))];
  // The prefixes keep a category and a sheet of equal name apart, as in category:Bar and
  // sheet:Bar.
  const choice = h(
    'select',
    { class: 'select', 'aria-label': t('equip.choice') },
    h('option', { value: 'all' }, t('equip.all')),
    categories.length > 0 && h('optgroup', { label: t('equip.category') }, categories.map((category) => h('option', { value: `category:${category}` }, category))),
    sheets.length > 0 && h('optgroup', { label: sheetWord }, sheets.map((key) => h('option', { value: `sheet:${key}` }, sheetName(key)))),
  );
  // Reads the select afresh on each call, so the table and the CSV button work from the same
  // filter. A row on two sheets is found under either.
  const chosen = () => rows.filter(({ category, sheets: own }) => choice.value === 'all' || choice.value === `category:${category}` || own.some((key) => choice.value === `sheet:${key}`));
  const save = h('button', { type: 'button', class: 'button small', onclick: () => onCsv(chosen(), choice.selectedOptions[0]?.textContent ?? '', choice.value) }, icon(download, 'small'), t('equip.csv'));
  const body = h('tbody');
  const columns = ['no', 'qty', 'category', 'mfr', 'model'] as const;
  const draw = () =>
    body.replaceChildren(
      ...chosen().map((row) =>
        h(
          'tr',
          null,
          columns.map((column) => h('td', { class: column === 'qty' ? 'number' : '' }, row[column])),
          h('td', null, [row.elecText, row.plumbText].filter(Boolean).join(' · ')),
          h('td', null, row.sheets.map(sheetName).join(', ')),
          h('td', null, h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('equip.show', { no: row.no || row.model }), 'data-tip': t('equip.show', { no: row.no || row.model }), onclick: () => onShow(row) }, icon(target, 'small'))),
        ),
      ),
    );
  choice.onchange = draw;
  // Setting the handler does not fire it, so the first filling is done by hand.
  draw();
  // The titles must match the cells in `draw`: five columns, supply, places, and an empty title
  // over the button.
  const titles = [...columns.map((column) => t(`equip.${column}`)), t('equip.supply'), sheetWord, ''];
  container.replaceChildren(
    h('div', { class: 'equipment-bar' }, h('p', { class: 'muted grow' }, intro ?? ''), choice, save),
    h('table', { class: 'table' }, h('thead', null, h('tr', null, titles.map((title) => h('th', null, title)))), body),
  );
}
