/// The price table: by which words parts of the model are found, and what they cost per unit.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { menu } from '../../shell/dialogs/menu';
import { formatLocale } from '../../shell/texts/i18n';
import { typedPrice, unitMark } from './bill-ui';
import type { CostPart, CostView } from './cost-ui';
import { cleanPriceRow, idOf, priceCsv, priceJson, type PriceRow, UNITS, type Unit } from './prices';

const [removeIcon, saveIcon] = iconNames('x', 'download');
const MOST = 300; // drawn

/**
 * The elements are built once, and only the table body is replaced afterwards. The rows are read
 * from view.now() at each fill, and edits go out through view.save, so this table keeps no copy of
 * the plan that could grow stale.
 */
export function createPrices(view: CostView): CostPart {
  const { app } = view;
  const { t } = app;
  // Fields show at most four decimals. The rounding reaches the plan only through a field that is
  // itself edited, since put takes all other values from the row.
  const number = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 4 });
  let wanted = '';
  const table = h('table', { class: 'table cost-prices' });
  const search = h('input', { class: 'input small', type: 'search', placeholder: t('cost5d.prices.find'), 'aria-label': t('cost5d.prices.find') });
  const note = h('p', { class: 'muted cost-note' });
  const element = h('div', { class: 'cost-sheet quantities' }, table, note);
  search.oninput = () => {
    wanted = search.value.trim().toLowerCase();
    fill();
  };
  const units = Object.keys(UNITS) as Unit[];

  // Lays the one changed field over the row and cleans the result as a whole, so a form obeys the
  // same limits as a file. On an error nothing is saved, and only the first reason is shown.
  const put = (rows: PriceRow[], row: PriceRow, changes: Partial<Record<keyof PriceRow, unknown>>) => {
    const { row: clean, errors } = cleanPriceRow({ ...row, ...changes });
    if (!clean) return void app.status(t(`cost5d.err.row.${errors[0]}`), true);
    void view.save({ rows: rows.map((each) => (each.id === row.id ? clean : each)) }, 'cost5d.undo.price');
  };
  const line = (rows: PriceRow[], row: PriceRow) => {
    // The name serves as the field of PriceRow and as part of the text key. The aria-label joins
    // it with the first keyword, and draw relies on that to find a field again.
    const cell = (name: 'match' | 'mat' | 'lab' | 'waste' | 'chapter' | 'density', value: string, read: (text: string) => unknown, number = false) => {
      const label = t(`cost5d.row.${name}`);
      const input = h('input', { class: `input small${number ? ' number' : ''}`, value, 'aria-label': `${label}: ${row.match[0]}`, ...(number && { inputMode: 'decimal' }) });
      input.onchange = () => put(rows, row, { [name]: read(input.value) });
      return h('td', { class: number ? 'number' : '' }, input);
    };
    // The handler names unit inside its own declaration. That works because it runs only on a
    // later change, when the constant is set.
    const unit = h('select', { class: 'select small', 'aria-label': `${t('cost5d.col.unit')}: ${row.match[0]}`, onchange: () => put(rows, row, { unit: unit.value }) }, units.map((each) => h('option', { value: each, selected: each === row.unit }, unitMark(t, each))));
    // A cleared field means 0, which cleanPriceRow turns into null for the density. Waste is shown
    // in percent and kept as a fraction: 0.05 appears as 5, and a typed 5 is divided by 100 again.
    const price = (text: string) => (text.trim() ? typedPrice(text) : 0);
    return h(
      'tr',
      null,
      cell('match', row.match.join(', '), (text) => text.split(/[,|]/)),
      h('td', null, unit),
      cell('mat', number.format(row.mat), price, true),
      cell('lab', number.format(row.lab), price, true),
      cell('waste', number.format(row.waste * 100), (text) => price(text) / 100, true),
      cell('density', row.density ? number.format(row.density) : '', price, true),
      cell('chapter', row.chapter, String),
      h('td', { class: 'muted' }, row.source),
      h('td', null, h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('cost5d.prices.remove', { name: row.match[0] }), 'data-tip': t('cost5d.prices.remove', { name: row.match[0] }), onclick: () => void view.save({ rows: rows.filter(({ id }) => id !== row.id) }, 'cost5d.undo.price') }, icon(removeIcon, 'small'))),
    );
  };

  const out = async (kind: 'csv' | 'json') => {
    const now = view.now();
    if (!now) return;
    const { rows, currency } = now.plan;
    const name = `${now.entry.name.replace(/\.ifc$/i, '')} ${t('cost5d.prices.file')}.${kind}`;
    // The byte order mark lets spreadsheet programs recognise the CSV as UTF-8, so accented names
    // stay readable. The JSON goes without one.
    const saved = await app.host.download(kind === 'csv' ? `\ufeff${priceCsv(rows)}` : priceJson(rows, currency), name, kind === 'csv' ? 'text/csv;charset=utf-8' : 'application/json');
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  };
  const save = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('cost5d.prices.save'), 'data-tip': t('cost5d.prices.save') }, icon(saveIcon, 'small'));
  save.onclick = () => void menu(save, t('cost5d.prices.save'), [{ label: 'CSV', action: () => void app.guard(() => out('csv')) }, { label: 'JSON', action: () => void app.guard(() => out('json')) }]);

  const add = h('button', { type: 'button', class: 'button small' }, t('cost5d.prices.add'));
  const fresh = h('input', { class: 'input small', placeholder: t('cost5d.prices.new'), 'aria-label': t('cost5d.prices.new') });
  const make = () => {
    const rows = view.now()?.plan.rows ?? [];
    // The id must differ from those in the table, because put and the remove button find a row by
    // it. A new row starts at zero cost per square metre, to be filled in afterwards.
    const { row } = cleanPriceRow({ id: idOf(fresh.value, new Set(rows.map(({ id }) => id))), match: fresh.value.split(/[,|]/), unit: 'm2' });
    // An empty field still gets an id from idOf, so what it lacks is a keyword, and the message
    // says so.
    if (!row) return app.status(t('cost5d.err.row.match'), true);
    fresh.value = '';
    void view.save({ rows: [...rows, row] }, 'cost5d.undo.price');
  };
  add.onclick = make;
  fresh.onkeydown = (event) => void (event.key === 'Enter' && make());

  const fill = () => {
    const rows = view.now()?.plan.rows ?? [];
    // The search looks at keywords, chapter and source, not at name or note. An empty search shows
    // all rows.
    const found = rows.filter(({ match, chapter, source }) => !wanted || [...match, chapter, source].some((text) => text.toLowerCase().includes(wanted)));
    // Each line gets the full rows, not the found ones: its handlers save the whole table, and
    // passing the filtered list would delete every row the search hides.
    table.tBodies[0].replaceChildren(...found.slice(0, MOST).map((row) => line(rows, row)));
    // With 350 rows found, 300 are drawn and the note speaks of 50 more.
    note.textContent = !rows.length ? t('cost5d.prices.empty') : found.length > MOST ? t('cost5d.more', { n: found.length - MOST }) : '';
  };
  const heading = (name: string, number = false) => h('th', { class: number ? 'number' : '', 'data-tip': t(`cost5d.row.${name}.tip`) }, t(`cost5d.row.${name}`));
  // The body must exist before the first fill, which writes into tBodies[0]. The search field sits
  // in the head, so it keeps focus and text while the rows change under it.
  table.append(
    h('thead', null, h('tr', null, heading('match'), h('th', null, t('cost5d.col.unit')), heading('mat', true), heading('lab', true), heading('waste', true), heading('density', true), heading('chapter'), h('th', null, search), h('th', null, save))),
    h('tbody'),
    h('tfoot', null, h('tr', null, h('td', { colSpan: 9 }, h('div', { class: 'line' }, fresh, add)))),
  );
  return {
    element,
    draw() {
      // Filling replaces the inputs, and focus would be lost with them. The label is noted first
      // because it outlives the element.
      const within = element.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
      fill();
      // Keywords may hold quotation marks or other signs, hence the escape. If the first keyword
      // has changed meanwhile, no label fits and the focus is not restored.
      if (within) element.querySelector<HTMLElement>(`[aria-label="${CSS.escape(within)}"]`)?.focus({ preventScroll: true });
    },
  };
}
