/// The appraisal's dialog. What people type is kept in this browser: it goes with them from project to project.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { csvText } from '../../../base/csv';
import { printPage } from '../../core/print-page';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { costPlan } from '../settings';
import { appraise, DEAL, type Deal, parseFigure, type Rates, RATES, ratesFromCsv, ratesToCsv, readSources, RESULTS, useKey } from './appraisal';
import './appraisal.css';

const KEY = 'halvyn.appraisal';

/**
 * Rates are keyed by useKey, so "Office" in one model and "office" in the next share an entry.
 */
interface Memory {
  rates: Record<string, Rates>;
  deal: Deal;
  share: number; // per cent
}

/**
 * Each part falls back to its default alone, so a stored share of 0 or 120 becomes 80 while rates
 * and deal stay. Text that is no JSON, or a store that throws, gives all the defaults.
 */
function recall(): Memory {
  const empty = { rates: {}, deal: { fees: 15, spare: 5, interest: 5, months: 24, profit: 15 }, share: 80 };
  try {
    const { rates, deal, share } = JSON.parse(localStorage.getItem(KEY) ?? '{}') as Partial<Memory>;
    const object = <T extends object>(value: T | undefined, otherwise: T): T => (typeof value === 'object' && value !== null ? value : otherwise);
    return { rates: object(rates, empty.rates), deal: object(deal, empty.deal), share: Number(share) > 0 && Number(share) <= 100 ? Number(share) : empty.share };
  } catch {
    return empty;
  }
}

export async function openAppraisal(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  const w = writerOf(entry);
  const memory = recall();
  const { shownIn } = costPlan(w);
  const scheduled = app.ST.modelUi?.kit.schedules()?.rooms;
  // The first figure of each row is taken as mm² and made m²: 12,500,000 gives 12.5. What is no
  // number counts as 0, which modelAreas then leaves out.
  const rooms = (scheduled?.rows ?? []).map((_, at) => ({ area: (Number(scheduled!.nums?.[at][0]) || 0) / 1e6 }));
  // A function, since the areas depend on the share, which can change while the dialog is open. 80
  // per cent goes in as 0.8.
  const sources = () => readSources(w, rooms, { share: memory.share / 100, fallback: t('appr.use.building') });
  let picked = (sources().find(({ current }) => current) ?? sources()[0])?.id ?? '';
  let beside = '';
  const whole = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 0 });
  const keep = () => {
    try {
      localStorage.setItem(KEY, JSON.stringify(memory));
    } catch {
      // a browser that keeps nothing still works out the result
    }
  };

  const place = h('div', { class: 'appraisal' });
  const results = h('table', { class: 'table appraisal-results' });
  const nameOf = (id: string) => sources().find((source) => source.id === id)?.name || t('appr.source.model');
  // One table of texts for both the screen and the CSV: a heading row, then one row for each of
  // RESULTS in that order. An empty id drops out, so without a second source there is one column
  // of figures.
  const worked = (): string[][] => {
    const shown = [picked, beside].filter(Boolean);
    const all = shown.map((id) => appraise(sources().find((source) => source.id === id)?.areas ?? [], memory.rates, memory.deal));
    // Null is a result that can't be given: a margin without costs, or a residual without any
    // value.
    const text = (name: (typeof RESULTS)[number], value: number | null) => (value === null ? '–' : name === 'margin' ? `${value.toFixed(1)} %` : whole.format(value));
    return [['', ...shown.map(nameOf)], ...RESULTS.map((name) => [t(`appr.result.${name}`), ...all.map((result) => text(name, result[name]))])];
  };
  // Fills the results alone, so the field being typed in stays in place and keeps its focus. The
  // row index also picks the class name, which holds only while worked() follows the order of
  // RESULTS.
  const work = () => {
    const [head, ...rows] = worked();
    results.replaceChildren(
      h('thead', null, h('tr', null, head.map((text, at) => h('th', { class: at ? 'number' : '' }, at ? text : shownIn)))),
      h('tbody', null, rows.map(([label, ...cells], at) => h('tr', { class: `appraisal-${RESULTS[at]}` }, h('td', null, label), cells.map((cell) => h('td', { class: 'number' }, cell))))),
    );
  };
  // Takes over every readable keystroke at once. An emptied field gives null, which appraise
  // counts as nothing; unreadable text marks the field and leaves the last good value in force. A
  // 0 is shown as an empty field.
  const figure = (label: string, value: number | null | undefined, set: (value: number | null) => void) => {
    const input = h('input', { class: 'input small number', inputMode: 'decimal', value: value ? String(value) : '', 'aria-label': label });
    input.oninput = () => {
      const typed = parseFigure(input.value);
      input.setAttribute('aria-invalid', String(Number.isNaN(typed)));
      if (Number.isNaN(typed)) return;
      set(typed);
      keep();
      work();
    };
    return input;
  };
  // A choice redraws the whole dialog, since the uses, their areas and what may stand beside all
  // hang on it.
  const choice = (label: string, ids: readonly string[], chosen: string, set: (id: string) => void) => {
    const select = h('select', { class: 'select', 'aria-label': label }, ids.map((id) => h('option', { value: id, selected: id === chosen }, id ? nameOf(id) : t('appr.alone'))));
    select.onchange = () => {
      set(select.value);
      draw();
    };
    return h('label', { class: 'field' }, h('span', null, label), select);
  };

  const openRates = async () => {
    const [file] = await app.host.openFile([{ description: t('appr.rates'), extensions: ['.csv'] }]);
    if (!file) return;
    const found = ratesFromCsv(await file.text());
    if (!found) return app.status(t('appr.rates.bad', { file: file.name }), true);
    // Merges by use: a use in the file gets all four rates from there, with null for empty cells,
    // and uses the file doesn't name keep theirs.
    Object.assign(memory.rates, Object.fromEntries(found.rates));
    keep();
    draw();
    app.status(t(found.bad ? 'appr.rates.some' : 'appr.rates.loaded', { n: found.rates.size, bad: found.bad }), found.bad > 0, true);
  };
  // The byte order mark tells spreadsheet programs that the text is UTF-8. "House.ifc" gives a
  // file name that starts with "House".
  const download = (text: string, name: string) => void app.host.download(`\ufeff${text}`, `${entry.name.replace(/\.ifc$/i, '')} ${name}.csv`, 'text/csv;charset=utf-8');
  const button = (label: string, run: () => unknown) => h('button', { type: 'button', class: 'button small', onclick: () => void run() }, t(label));

  const draw = () => {
    const all = sources();
    // A source isn't set beside itself, which would come up when the picked one changes to what
    // stood there.
    if (beside === picked) beside = '';
    const source = all.find(({ id }) => id === picked);
    const share = figure(t('appr.share'), memory.share, (value) => {
      if (value && value <= 100) memory.share = value;
    });
    // Leaving the field redraws the areas worked out with the share, and shows the share in force
    // again if 0 or 120 was passed over. Redrawing at each key would replace the field under the
    // cursor.
    share.onchange = draw;
    const names = Object.fromEntries((source?.areas ?? []).map(({ use }) => [useKey(use), use]));
    place.replaceChildren(
      h('div', { class: 'line' }, choice(t('appr.source'), all.map(({ id }) => id), picked, (id) => (picked = id)), all.length > 1 && choice(t('appr.beside'), ['', ...all.map(({ id }) => id).filter((id) => id !== picked)], beside, (id) => (beside = id)), h('label', { class: 'field' }, h('span', null, t('appr.share')), share)),
      h('div', { class: 'appraisal-uses' }, h(
        'table',
        { class: 'table' },
        h('thead', null, h('tr', null, h('th', null, t('appr.use')), [t('appr.gross'), t('appr.net'), ...RATES.map((name) => t(`appr.rate.${name}`))].map((text) => h('th', { class: 'number' }, text)))),
        h('tbody', null, source?.areas.map(({ use, gross, net }) => {
          const key = useKey(use);
          // The other rates are read again at each change, so a new sale price doesn't undo a
          // build cost typed just before.
          return h('tr', null, h('td', null, use), h('td', { class: 'number' }, whole.format(gross)), h('td', { class: 'number' }, whole.format(net)), RATES.map((name) => h('td', { class: 'number' }, figure(`${use}: ${t(`appr.rate.${name}`)}`, memory.rates[key]?.[name], (value) => (memory.rates[key] = { ...memory.rates[key], [name]: value })))));
        })),
      )),
      h('div', { class: 'appraisal-deal' }, h('div', null, DEAL.map((name) => h('label', { class: 'field row' }, h('span', null, t(`appr.deal.${name}`)), figure(t(`appr.deal.${name}`), memory.deal[name], (value) => (memory.deal[name] = value))))), results),
      h('div', { class: 'line' }, button('appr.rates.open', openRates), button('appr.rates.save', () => download(ratesToCsv(memory.rates, names), t('appr.rates.file'))), button('appr.save', () => download(csvText(worked()), t('appr.file'))), button('appr.print', () => printPage(`${t('appr.title')} · ${entry.name}`, results))),
    );
    work();
  };
  draw();
  await openDialog({ title: t('appr.title'), size: 'wide', content: sources().length ? place : h('p', null, t('appr.empty')) }).closed;
}
