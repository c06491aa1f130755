/// The Hours panel: fee stages, what of them is used up, and corrections.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { soon } from '../../../shell/workspace/soon';
import type { HalvynContext } from '../../core/state';
import { watchSight } from '../../core/watch-sight';
import { newId } from '../document';
import { addEdit, byDay, dayAt, type Hours, hoursCsv, readHoursCsv, type Stage, totals } from './hours';
import { hoursSession, onHours } from './session';
import '../delivery.css';

/**
 * Shows the fee stages of the session's record with their budgets, a line for corrections and a
 * list of days. What the person does goes through `change`, which alters the record in the session
 * and then queues a redraw. Notices from `onHours` come in through `quiet`, which holds back while
 * somebody is typing. `draw` builds all elements anew from the record, so whatever must outlive
 * it, such as the focus and the opened list of days, is carried over by hand.
 */
const [clockIcon, saveIcon, openIcon, removeIcon] = iconNames('clock-hour-4', 'download', 'folder-open', 'x');

export function createHoursPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  const session = hoursSession(app);
  const number = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 1 });
  const money = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 0 });
  // Null means that the figure isn't known and gives a dash; a real 0 is written as 0.
  const shown = (value: number | null, by = money) => (value === null ? '–' : by.format(value));
  const body = h('div', { class: 'owed quantities' });
  const state = h('p', { class: 'muted hours-state', role: 'status' });

  /// What the person did shows at once, a tick of the clock when they aren't typing.
  const change = (make: (record: Hours) => void) => {
    session.change(make);
    soonDraw();
  };
  const add = (name: string) => name.trim() && change((record) => {
    // Corrections may still name a stage that is gone, so their ids count as well. With s1 and s2
    // left and a correction on s5, the new stage becomes s6 and doesn't inherit those hours.
    const id = newId(record.stages, 's', record.edits.map(({ stage }) => stage));
    // The rate is taken over from the last stage; fee and hours start out unknown.
    record.stages.push({ id, name: name.trim(), fee: null, hours: null, rate: record.stages.at(-1)?.rate ?? null });
    // Only a record without a current stage switches to the new one.
    record.current ||= id;
  });
  const adding = () => {
    const name = h('input', { class: 'input small', placeholder: t('hours.new'), 'aria-label': t('hours.new') });
    name.onkeydown = (event) => void (event.key === 'Enter' && add(name.value));
    return h('div', { class: 'line' }, name, h('button', { type: 'button', class: 'button small', onclick: () => void add(name.value) }, t('hours.add')));
  };

  const row = (record: Hours, stage: ReturnType<typeof totals>[number]) => {
    const { id, name, used, part, cost, left, over } = stage;
    const now = h('input', { type: 'radio', name: 'hours-stage', checked: id === record.current, 'aria-label': t('hours.count', { name }) });
    now.onchange = () => change((each) => void (each.current = id));
    const figure = (field: 'hours' | 'rate' | 'fee') => {
      const input = h('input', { class: 'input small number', inputMode: 'decimal', value: stage[field] === null ? '' : String(stage[field]), 'aria-label': `${t(`hours.col.${field}`)}: ${name}` });
      input.onchange = () => {
        // Spaces and apostrophes are dropped and a comma becomes the decimal point, so "1 234,5"
        // is read as 1234.5. An empty field gives null, which clears the figure.
        const typed = input.value.trim() ? Number(input.value.trim().replace(/[\s']/g, '').replace(',', '.')) : null;
        // `!(typed >= 0)` also catches NaN, which `typed < 0` would let through.
        input.setAttribute('aria-invalid', String(typed !== null && !(typed >= 0)));
        // `stage` is a computed total, so the figure is written to the stage with the same id in
        // the record. Wrong input changes nothing and stays in the field, marked as invalid.
        if (typed === null || typed >= 0) change((each) => void (each.stages.find((other: Stage) => other.id === id)![field] = typed));
      };
      return h('td', { class: 'number' }, input);
    };
    const remove = t('dlv.remove', { name });
    // A stage can be removed only while its used hours are 0, otherwise booked time would be left
    // without a stage. The share is rounded for display: 62.5 shows as 63 %.
    return h(
      'tr',
      { class: over ? 'late' : '' },
      h('td', null, h('label', { class: 'line' }, now, name)),
      h('td', { class: 'number' }, number.format(used)),
      figure('hours'),
      h('td', { class: 'number' }, part === null ? '–' : `${Math.round(part)} %`),
      figure('rate'),
      h('td', { class: 'number' }, shown(cost)),
      figure('fee'),
      h('td', { class: 'number' }, shown(left)),
      h('td', null, used === 0 && h('button', { type: 'button', class: 'icon-button small', 'aria-label': remove, 'data-tip': remove, onclick: () => change((each) => void (each.stages = each.stages.filter((other) => other.id !== id))) }, icon(removeIcon, 'small'))),
    );
  };
  const correction = (record: Hours) => {
    const day = h('input', { class: 'input small', type: 'date', value: dayAt(Date.now()), 'aria-label': t('hours.day') });
    const hours = h('input', { class: 'input small number', inputMode: 'decimal', placeholder: t('hours.hours'), 'aria-label': t('hours.hours') });
    const note = h('input', { class: 'input small', placeholder: t('hours.note'), 'aria-label': t('hours.note') });
    const book = () => change((each) => {
      // The stage is read when the button is pressed, so the correction goes to the one that is
      // current then. `addEdit` gives an empty string when all is well, or else the last part of
      // the key for the message.
      const wrong = addEdit(each, { day: day.value, stage: each.current, hours: hours.value, note: note.value, at: Date.now() });
      if (wrong) app.status(t(`hours.err.${wrong}`), true);
    });
    // Without a current stage there is nothing to book on, and the line is left out.
    return record.current && h('div', { class: 'line hours-edit' }, day, hours, note, h('button', { type: 'button', class: 'button small', 'data-tip': t('hours.book.tip'), onclick: book }, t('hours.book')));
  };

  let open = false; // the list of days
  const daysOf = (record: Hours) => {
    const days = byDay(record);
    // The summary counts all days, though at most 400 are drawn. A day's date and total stand only
    // in its first row. The date is both parsed and formatted as UTC, because a time zone behind
    // UTC would otherwise show the day before.
    const list = h('details', { class: 'hours-days', open }, h('summary', null, t('hours.days', { n: days.length })), h('table', { class: 'table' }, days.slice(0, 400).flatMap(({ day, seconds, rows }) => rows.map((each, at) =>
      h('tr', null, h('td', null, at ? '' : new Date(`${day}T00:00:00Z`).toLocaleDateString(formatLocale(), { dateStyle: 'medium', timeZone: 'UTC' })), h('td', null, each.stage), h('td', { class: 'number' }, number.format(each.seconds / 3600)), h('td', { class: 'muted' }, each.notes.join(', ')), h('td', { class: 'number' }, at ? '' : number.format(seconds / 3600)))))));
    // Remembers whether the list is open, since the next draw replaces this element.
    list.ontoggle = () => (open = list.open);
    return days.length > 0 && list;
  };

  const draw = () => {
    const record = session.record();
    const why = session.why();
    // The focused control is about to be replaced, so its label is noted here and the new control
    // with that label gets the focus at the end.
    const within = body.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
    // Being blocked outranks any reason for not counting; an empty reason means that the clock
    // runs.
    state.textContent = session.blocked() ? t('hours.blocked') : t(why ? `hours.why.${why}` : 'hours.running');
    // With no record or no stages, only the hint and the field for a first stage are shown.
    if (!record?.stages.length) return body.replaceChildren(h('div', { class: 'empty' }, icon(clockIcon), h('p', null, t('hours.empty')), adding()));
    body.replaceChildren(
      h(
        'table',
        { class: 'table brief' },
        h('thead', null, h('tr', null, (['stage', 'used', 'hours', 'part', 'rate', 'cost', 'fee', 'left'] as const).map((column) => h('th', { class: column === 'stage' ? '' : 'number' }, t(`hours.col.${column}`))), h('th'))),
        h('tbody', null, totals(record).map((stage) => row(record, stage))),
      ),
      state,
      h('div', { class: 'hours-edit' }, adding(), correction(record)),
      daysOf(record) || '',
    );
    if (within) body.querySelector<HTMLElement>(`[aria-label="${CSS.escape(within)}"]`)?.focus({ preventScroll: true });
  };
  const soonDraw = soon(draw); // the focus has moved on by then
  // A focused radio button doesn't hold back the redraw, as nothing typed can be lost there.
  const quiet = () => {
    // a tick must not take away what somebody is typing
    if (body.checkVisibility() && !(document.activeElement instanceof HTMLInputElement && body.contains(document.activeElement) && document.activeElement.type !== 'radio')) draw();
  };
  const save = () => {
    const record = session.record();
    if (!record) return;
    // "Tower A.ifc" becomes "Tower_A-time.csv". When nothing is left of the name, 'project' stands
    // in.
    const name = `${record.project.replace(/\.\w+$/, '').replace(/[^\p{L}\p{N}_.-]+/gu, '_') || 'project'}-time.csv`;
    void app.host.download(`\ufeff${hoursCsv(record)}`, name, 'text/csv;charset=utf-8').then((saved) => saved && app.status(t('qto.downloaded', { name: saved }), false, true));
  };
  const openFile = async () => {
    const [file] = await app.host.openFile([{ description: t('hours.title'), extensions: ['.csv'] }]);
    // Without a picked file `record` is undefined and nothing happens. A file that can't be read
    // as hours gives null, so the record stays and the person is told.
    const record = file && readHoursCsv(await file.text());
    if (record) {
      session.replace(record);
      draw();
    } else if (file) app.status(t('hours.bad', { name: file.name }), true);
  };
  const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': t(label), 'data-tip': t(label), onclick: () => void run() }, icon(symbol, 'small'));
  return { element: body, actions: [tool(openIcon, 'hours.open', openFile), tool(saveIcon, 'hours.save', save)], dispose: dispose(onHours(quiet), watchSight(body, draw)) };
}
