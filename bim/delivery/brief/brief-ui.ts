/// The Brief panel: the rooms that the client asked for beside those that are drawn, and the budget beside the costs.

import { dispose, type Dispose } from '../../../base/dispose';
import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { soon } from '../../../shell/workspace/soon';
import { commit } from '../../core/commit';
import type { HalvynContext } from '../../core/state';
import { watchSight } from '../../core/watch-sight';
import { writerOf } from '../../core/writer-of';
import { costTotal } from '../../cost/total';
import { answer, type Answered, type AskedRoom, type Brief, briefCsv, cleanRoom, type DrawnRoom, EMPTY, parseRooms, readBrief, saveBrief } from './brief';
import { drawnRooms } from './drawn-rooms';
import '../delivery.css';

const [emptyIcon, removeIcon, saveIcon, factsIcon] = iconNames('clipboard-list', 'x', 'download', 'user-edit');
/**
 * Reads a number as people type it: spaces and apostrophes are dropped and a single comma between
 * digits is the decimal sign. "1'250" gives 1250 and "12,5" gives 12.5. Empty text gives 0, other
 * words NaN, so callers have to check the range.
 */
const typed = (text: string) => Number(text.trim().replace(/[\s']/g, '').replace(/^(\d+),(\d+)$/, '$1.$2'));

/**
 * Keeps a copy of the brief and of the answered rows. Data runs in a circle: refresh reads the
 * brief from the model, draw shows it, and an edit goes back into the model through save. The copy
 * is not changed by save itself; it is replaced at the next refresh.
 */
export function createBriefPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  let brief: Brief = EMPTY;
  let rows: Answered[] = [];
  const size = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 1 });
  const area = (m2: number) => `${size.format(m2)} m²`;

  // Lays the changes over the current brief and commits it whole. Returns whether that worked, so
  // that callers can hold back messages of their own after a failure.
  const save = async (changes: Partial<Brief>) => {
    const { problem } = await commit(app, saveBrief({ ...brief, ...changes }), { label: t('brief.label'), verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    return !problem;
  };

  // Rooms carry ids within their model, while the selection works with keys offset by the model's
  // keyBase. A model has to be open.
  const pick = (rooms: readonly DrawnRoom[]) => {
    const { keyBase } = app.cur()!.model;
    app.select(rooms.map(({ id }) => keyBase + id));
  };

  const paste = (first: boolean) => {
    const text = h('textarea', { class: 'input', rows: first ? 4 : 2, spellcheck: false, placeholder: t('brief.example'), 'aria-label': t('brief.list') });
    const add = async () => {
      const { rooms, skipped } = parseRooms(text.value);
      // When no line can be read, the first skipped one is shown as an example; with no text at
      // all, the message explains the format.
      if (!rooms.length) return app.status(skipped.length ? t('brief.skipped', { n: skipped.length, line: skipped[0] }) : t('brief.list.how'), true);
      // New rooms go after those already asked for. Skipped lines are mentioned just after a
      // successful save, so that they don't cover its error.
      if (await save({ rooms: [...brief.rooms, ...rooms] }) && skipped.length) app.status(t('brief.skipped', { n: skipped.length, line: skipped[0] }), true, true);
    };
    return h('div', { class: 'line brief-paste' }, text, h('button', { type: 'button', class: 'button small', onclick: () => void add() }, t('brief.add')));
  };

  const facts = async () => {
    const field = (name: 'client' | 'site' | 'budget' | 'currency' | 'tolerance' | 'efficiency', value: string, number = false) => {
      const input = h('input', { class: 'input', value, ...(number && { inputMode: 'decimal' }) });
      return { input, element: h('label', { class: 'field' }, h('span', null, t(`brief.${name}`)), input) };
    };
    const { client, site, budget, currency, tolerance, efficiency, notes } = brief;
    // A budget of 0 means that there is none and is shown as an empty field. Efficiency is stored
    // as a fraction and edited in percent, so 0.85 appears as 85.
    const all = { client: field('client', client), site: field('site', site), budget: field('budget', budget ? String(budget) : '', true), currency: field('currency', currency || 'EUR'), tolerance: field('tolerance', String(tolerance), true), efficiency: field('efficiency', String(Math.round(efficiency * 100)), true) };
    const words = h('textarea', { class: 'input', rows: 4, value: notes });
    const error = h('p', { class: 'bad', role: 'alert' });
    // Reads the fields at the time of the call, once for the check and again for saving. An
    // emptied budget becomes 0, which is allowed and takes the budget away.
    const numbers = () => ({ budget: typed(all.budget.input.value), tolerance: typed(all.tolerance.input.value), efficiency: typed(all.efficiency.input.value) / 100 });
    const reply = await openDialog({
      title: t('brief.facts'),
      content: h('div', { class: 'stack' }, Object.values(all).map(({ element }) => element), h('label', { class: 'field' }, h('span', null, t('brief.notes')), words), error),
      buttons: [{ id: 'save', label: t('sched.save') }],
      accept() {
        const given = numbers();
        // The comparisons are negated so that NaN from unreadable text counts as wrong too. The
        // first wrong field in this order is the one named.
        const wrong = !(given.budget >= 0) ? 'budget' : !(given.tolerance >= 0 && given.tolerance <= 50) ? 'tolerance' : !(given.efficiency > 0 && given.efficiency <= 1) ? 'efficiency' : '';
        error.textContent = wrong && t(`brief.err.${wrong}`);
        return !wrong;
      },
    }).closed;
    if (reply === 'save') await save({ ...numbers(), client: all.client.input.value, site: all.site.input.value, currency: all.currency.input.value, notes: words.value });
  };

  // The position in rows also serves as the position in brief.rooms, for changing as well as for
  // removing. The two lists must therefore keep the same order.
  const line = (row: Answered, at: number) => {
    const change = (changes: Partial<Record<keyof AskedRoom, unknown>>) => {
      // The whole room is checked with the change applied, not just the edited field.
      const room = cleanRoom({ ...brief.rooms[at], ...changes });
      if (!room) {
        app.status(t('brief.err.room'), true);
        // Nothing was saved, so drawing again puts the stored value back into the field.
        return draw();
      }
      void save({ rooms: brief.rooms.map((each, i) => (i === at ? room : each)) });
    };
    const input = (name: keyof AskedRoom) => {
      // The label joins column and room name; draw also uses it to find the field again after the
      // table has been rebuilt.
      const field = h('input', { class: `input small ${name === 'name' ? '' : 'number'}`, value: String(row[name]), 'aria-label': `${t(`brief.col.${name}`)}: ${row.name}`, ...(name !== 'name' && { inputMode: 'decimal' }) });
      // Runs when an edit is finished, not at each key, so one edit makes one commit.
      field.onchange = () => change({ [name]: name === 'name' ? field.value : typed(field.value) });
      return field;
    };
    const label = t('dlv.remove', { name: row.name });
    return h(
      'tr',
      { class: row.status === 'short' ? 'late' : '' },
      h('td', null, input('name')),
      h('td', { class: 'number' }, input('count')),
      h('td', { class: 'number' }, input('area')),
      h('td', { class: 'number' }, area(row.asked)),
      h('td', { class: 'number' }, row.drawn.length ? h('button', { type: 'button', 'data-tip': t('brief.pick'), onclick: () => pick(row.drawn) }, t('brief.drawn', { n: row.drawn.length, area: area(row.area_drawn) })) : '–'),
      h('td', null, t(`brief.status.${row.status}`)),
      h('td', null, h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => void save({ rooms: brief.rooms.filter((_, i) => i !== at) }) }, icon(removeIcon, 'small'))),
    );
  };

  /// Costs in another currency say nothing about the budget.
  const money = h('p', { class: 'muted brief-money' });
  // Fills in the money line after the costs have been worked out, so the table doesn't wait for
  // them.
  const compare = async () => {
    const entry = app.cur();
    money.hidden = !brief.budget;
    if (!entry || !brief.budget) return;
    const { cents, currency } = await costTotal(entry);
    const text = (value: number) => `${new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 0 }).format(value)} ${brief.currency}`;
    const left = brief.budget - cents / 100;
    // Costs of 0 are treated as not known yet. In that case, or with another currency, the text
    // doesn't say whether the budget is kept.
    const known = cents > 0 && currency === brief.currency;
    // With a budget of 500,000 and costs of 53,000,000 cents, left is -30,000: the text for "over"
    // is chosen and the amount is shown as 30,000 without its sign.
    money.textContent = t(known ? (left < 0 ? 'brief.money.over' : 'brief.money.left') : 'brief.money', { budget: text(brief.budget), cost: text(cents / 100), left: text(Math.abs(left)) });
    money.classList.toggle('bad', known && left < 0);
  };

  const body = h('div', { class: 'owed quantities' });
  // Rebuilds the whole panel from brief and the drawn rooms. With no model it is empty; with no
  // rooms asked for it offers the larger field for pasting a list.
  const draw = () => {
    if (!app.cur()) return body.replaceChildren();
    if (!brief.rooms.length) return body.replaceChildren(h('div', { class: 'empty' }, icon(emptyIcon), h('p', null, t('brief.empty')), paste(true)));
    const found = answer(brief, drawnRooms(app));
    rows = found.rows;
    // The footer divides this sum by the efficiency to get the gross area: 170 m² at 0.85 takes
    // 200 m².
    const asked = rows.reduce((sum, row) => sum + row.asked, 0);
    const drawn = rows.reduce((sum, row) => sum + row.area_drawn, 0);
    const others = found.others.reduce((sum, room) => sum + room.area, 0);
    // Replacing the table removes the focused field, so its label is noted first; the scroll
    // position is kept in the same way.
    const within = body.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
    const top = body.scrollTop;
    body.replaceChildren(
      h(
        'table',
        { class: 'table brief' },
        h('thead', null, h('tr', null, (['name', 'count', 'area', 'asked', 'drawn', 'status'] as const).map((name) => h('th', { class: name === 'name' || name === 'status' ? '' : 'number' }, t(`brief.col.${name}`))), h('th'))),
        h('tbody', null, rows.map(line), found.others.length > 0 && h('tr', null, h('td', { colSpan: 4, class: 'muted' }, t('brief.others')), h('td', { class: 'number' }, h('button', { type: 'button', 'data-tip': t('brief.pick'), onclick: () => pick(found.others) }, t('brief.drawn', { n: found.others.length, area: area(others) }))), h('td', { colSpan: 2 }))),
        h('tfoot', null, h('tr', null, h('td', { colSpan: 3 }, t('brief.total', { gross: area(asked / brief.efficiency) })), h('td', { class: 'number' }, area(asked)), h('td', { class: 'number' }, area(drawn + others)), h('td', { colSpan: 2 }))),
      ),
      money,
      paste(false),
    );
    void compare();
    body.scrollTop = top;
    // Room names can hold quotes, which would break the selector if they were not escaped. After a
    // renaming the old label is gone and nothing is focused.
    if (within) body.querySelector<HTMLElement>(`[aria-label="${CSS.escape(within)}"]`)?.focus({ preventScroll: true });
  };
  const refresh = soon(() => {
    const entry = app.cur();
    // A hidden panel skips the reading and drawing. The same refresh is handed to watchSight
    // below, besides the events for the active model and for edits.
    if (!body.checkVisibility()) return;
    if (entry) brief = readBrief(writerOf(entry));
    draw();
  });
  const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': t(label), 'data-tip': t(label), onclick: () => void run() }, icon(symbol, 'small'));
  const download = () => app.guard(async () => {
    // The leading mark tells spreadsheet programs that the text is UTF-8. The rows are those of
    // the last drawing, and the ending .ifc is taken off the model's name.
    const saved = await app.host.download(`\ufeff${briefCsv(rows)}`, `${(app.cur()?.name ?? '').replace(/\.ifc$/i, '')} ${t('brief.file')}.csv`, 'text/csv;charset=utf-8');
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  });
  // The owner has to call dispose, which ends both event subscriptions and the watch on the
  // panel's visibility.
  return { element: body, actions: [tool(factsIcon, 'brief.facts', facts), tool(saveIcon, 'brief.save', download)], dispose: dispose(app.on('active', refresh), app.on('edit', refresh), watchSight(body, refresh)) };
}
