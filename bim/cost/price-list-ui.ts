/// Prices out of files: tables of this application go in as they are; of a supplier's list the person sees which column
/// is taken for what, and corrects it.

import { readXlsx } from '../../formats/xlsx/read';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import type { CostView } from './cost-ui';
import { buildRows, type Columns, guessColumns, headingKey, parseDelimited, recallMapping, rememberMapping, type Role, ROLES } from './price-list';
import { fromTakeoff, isPriceCsv, type PriceRow, readPriceCsv, readPriceJson } from './prices';

/**
 * Brings prices from a chosen file into the cost plan. The content decides the way, not the
 * extension: zipped workbooks and plain delimited text go to a dialog for matching columns, while
 * JSON and the application's own CSV are read directly. Both ways end in one merge by row id that
 * is saved as a single change. In the dialog, the sheet, the column roles and the first data row
 * are shared state, from which the preview, the counts and the final rows are all made.
 */
interface ListSheet {
  name: string;
  rows: string[][];
}
const PREVIEW = 8;

export async function importPrices(view: CostView): Promise<void> {
  const { app } = view;
  const { t } = app;
  const [file] = await app.host.openFile([{ description: t('cost5d.pl.files'), extensions: ['.xlsx', '.ods', '.csv', '.txt', '.tsv', '.json'] }]);
  if (!file) return;
  const bytes = await file.bytes();
  const { name } = file;
  // These two bytes open a zip container, which .xlsx and .ods files are.
  if (bytes[0] === 0x50 && bytes[1] === 0x4b) {
    let sheets: ListSheet[];
    try {
      // Rows and cells may be missing from the sheet. Array.from visits the gaps too, so each
      // becomes an empty row or an empty string and the code after it can index freely.
      sheets = (await readXlsx(bytes)).map((sheet) => ({ name: sheet.name, rows: Array.from(sheet.rows, (row) => Array.from(row ?? [], (cell) => String(cell ?? ''))) }));
    } catch {
      return app.status(t('cost5d.pl.err.zip', { name }), true);
    }
    return pickColumns(view, name, sheets.filter(({ rows }) => rows.some((row) => row.some((cell) => cell.trim()))));
  }
  const text = new TextDecoder().decode(bytes);
  // A byte order mark would hide the opening bracket from the test, so it is taken off first.
  if (/^\s*[[{]/.test(text.replace(/^\ufeff/, ''))) {
    const table = readPriceJson(text);
    // An error with a negative line makes the text be tried as a takeoff. If that yields nothing
    // either, the price table and its error count are used after all.
    const rates = table.errors.some(({ line }) => line < 0) ? fromTakeoff(text) : null;
    if (rates) return rates.rows.length ? put(view, rates.rows, name, rates.skipped.length, 0) : app.status(t('cost5d.pl.err.empty', { name }), true);
    return put(view, table.rows, name, 0, table.errors.length, table.currency);
  }
  if (isPriceCsv(text)) {
    const { rows, errors } = readPriceCsv(text);
    return put(view, rows, name, 0, errors.length);
  }
  return pickColumns(view, name, [{ name: '', rows: parseDelimited(text) }].filter(({ rows }) => rows.length));
}

/// New rows take the place of old ones with the same id; the others stay.
async function put(view: CostView, rows: readonly PriceRow[], name: string, skipped: number, invalid: number, currency = ''): Promise<void> {
  const { app } = view;
  const { t } = app;
  const before = view.now()?.plan;
  if (!before) return;
  if (!rows.length) return app.status(t('cost5d.pl.err.empty', { name }), true);
  // Within one file, the last row with an id wins.
  const fresh = new Map(rows.map((row) => [row.id, row]));
  const merged = before.rows.map((row) => {
    const next = fresh.get(row.id) ?? row;
    // Taking out what was used leaves only new ids to append. A plan with a and b and a file with
    // b and c give a, the new b, then c.
    fresh.delete(row.id);
    return next;
  });
  // The file's currency is adopted only while the plan has none; it does not replace one already
  // set.
  const done = await view.save({ rows: [...merged, ...fresh.values()], ...(currency && !before.currency && { currency }) }, 'cost5d.undo.import');
  if (!done) return;
  view.show('bill');
  app.status([t('cost5d.pl.read', { n: rows.length, name }), skipped > 0 && t('cost5d.pl.skipped', { n: skipped }), invalid > 0 && t('cost5d.pl.invalid', { n: invalid })].filter(Boolean).join(' '), false, true);
}

async function pickColumns(view: CostView, name: string, sheets: readonly ListSheet[]): Promise<void> {
  const { t, status } = view.app;
  if (!sheets.length) return status(t('cost5d.pl.err.empty', { name }), true);
  let sheet = sheets[0];
  let columns: Columns;
  let key = '';
  // Starts a sheet from the guess, then lays over it what was remembered for the same headings.
  // The key comes from the guessed first row, before any correction, so that the next file with
  // these headings leads to the same key.
  const guess = () => {
    columns = guessColumns(sheet.rows);
    key = headingKey(sheet.rows, columns.first);
    columns = { ...columns, ...recallMapping(localStorage, key, columns.width) };
  };
  guess();
  const table = h('table', { class: 'table cost-list' });
  const first = h('input', { class: 'input small', type: 'number', min: '1', 'aria-label': t('cost5d.pl.first') });
  const count = h('p', { class: 'muted', role: 'status' });
  const need = h('p', { class: 'bad', role: 'alert' });
  const built = () => buildRows(sheet.rows, columns.roles, columns.first, { source: name.replace(/\.\w+$/, '') });
  const draw = () => {
    first.value = String(columns.first + 1);
    // Starts one row early so that the headings show, greyed, above the data. With data from index
    // 3 the preview begins at index 2; at index 0 there is nothing above to show.
    const from = Math.max(0, columns.first - 1);
    const roles = columns.roles.map((role, at) => {
      const select = h('select', { class: 'select small', 'aria-label': t('cost5d.pl.column', { n: at + 1 }) }, h('option', { value: '' }, t('cost5d.pl.role.none')), ROLES.map((each) => h('option', { value: each, selected: each === role }, t(`cost5d.pl.role.${each}`))));
      select.onchange = () => {
        const chosen = select.value as Role | '';
        // a role belongs to one column
        columns = { ...columns, roles: columns.roles.map((each, i) => (i === at ? chosen : each === chosen ? '' : each)) };
        draw();
      };
      return h('th', null, select);
    });
    table.replaceChildren(
      h('thead', null, h('tr', null, roles)),
      h('tbody', null, sheet.rows.slice(from, from + PREVIEW).map((row, at) => h('tr', { class: from + at < columns.first ? 'muted' : '' }, columns.roles.map((_, i) => h('td', null, (row[i] ?? '').slice(0, 60)))))),
    );
    // Counts over the whole sheet, not just the rows in the preview, so the person sees what an
    // import would bring.
    const { rows, skipped, invalid } = built();
    count.textContent = [t('cost5d.pl.found', { n: rows.length }), skipped > 0 && t('cost5d.pl.skipped', { n: skipped }), invalid > 0 && t('cost5d.pl.invalid', { n: invalid })].filter(Boolean).join(' ');
    need.textContent = columns.roles.includes('price') ? '' : t('cost5d.pl.need');
  };
  first.onchange = () => {
    // People count rows from 1, the code from 0: 4 becomes 3. An empty field or a 0 falls back to
    // the first row.
    columns = { ...columns, first: Math.max(0, Math.floor(Number(first.value) || 1) - 1) };
    draw();
  };
  const choice = h('select', { class: 'select', 'aria-label': t('cost5d.pl.sheet') }, sheets.map((each, at) => h('option', { value: String(at) }, each.name)));
  // Another sheet has its own columns, so the roles are guessed anew and corrections made on the
  // sheet before are dropped.
  choice.onchange = () => {
    sheet = sheets[Number(choice.value)];
    guess();
    draw();
  };
  draw();
  const answer = await openDialog({
    title: t('cost5d.pl.title', { name }),
    size: 'wide',
    content: h('div', { class: 'stack' }, h('p', null, t('cost5d.pl.how')), h('div', { class: 'line' }, sheets.length > 1 && choice, h('label', { class: 'line' }, h('span', null, t('cost5d.pl.first')), first)), h('div', { class: 'cost-list-place' }, table), count, need),
    buttons: [{ id: 'import', label: t('cost5d.pl.import') }],
    // Without a price column the import is not accepted; the alert under the table says what is
    // needed.
    accept: () => columns.roles.includes('price'),
  }).closed;
  if (answer !== 'import') return;
  rememberMapping(localStorage, key, columns!.roles, columns!.first);
  // Built again from the last state of the dialog, so late corrections count.
  const { rows, skipped, invalid } = built();
  await put(view, rows, name, skipped, invalid);
}
