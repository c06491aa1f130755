/// What a project records beside its drawing: the document with its sign-offs, why things were decided as they
/// were, and calculations. The application keeps the three records with the project.

import { openDialog } from '../dialogs/dialog';
import { rowList } from '../dialogs/row-list';
import { h } from '../look/h';
import { formatLocale, t } from '../texts/i18n';
import { workOut, type SumLine } from './sums';
import './records.css';

export type ProjectRecord = Record<string, unknown>;

export interface ProjectRecords {
  calcs: ProjectRecord | null;
  reasons: ProjectRecord | null;
  docinfo: ProjectRecord | null;
}

interface Signed {
  name: string;
  role: string;
  on: string; // "2026-12-22"
}

interface Reason {
  on: string;
  text: string;
}

/**
 * The first state is also the default: `told` below treats it as nothing entered.
 */
const STATES = ['draft', 'review', 'approved', 'built'] as const;

/**
 * Reads rows from data of unknown shape: anything but an array gives no rows, rows that are not
 * objects are dropped, and so are fields that are not strings. { name: 'A', sum: 3 } becomes {
 * name: 'A' }, so despite the casts below a field may be missing; the inputs' default values cover
 * that.
 */
const rowsOf = (record: ProjectRecord | null, name: string): Record<string, string>[] =>
  (Array.isArray(record?.[name]) ? (record[name] as unknown[]) : [])
    .filter((row): row is Record<string, unknown> => typeof row === 'object' && row !== null)
    .map((row) => Object.fromEntries(Object.entries(row).filter((pair): pair is [string, string] => typeof pair[1] === 'string')));
const wordsOf = (value: unknown) => (typeof value === 'string' ? value : '');
/**
 * toISOString gives the day in UTC, so the time is shifted first. At 00:30 in UTC+2 the offset is
 * -120 and UTC is still at 22:30 of the day before; taking away -120 minutes leads to 00:30 of the
 * local day.
 */
const today = () => new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 10);

/// The records as the person left them, or nothing when they cancelled. What other programs keep in them stays.
export async function editRecords(given: ProjectRecords): Promise<ProjectRecords | null> {
  // `more` is spread last so that a caller can override the defaults, as the reasons do with a
  // maxLength of 2000.
  const input = (label: string, value = '', more: Record<string, unknown> = {}) => h('input', { class: 'input', 'aria-label': label, placeholder: label, value, maxLength: 300, autocomplete: 'off', ...more });
  const date = (value = today()) => h('input', { class: 'input record-date', type: 'date', 'aria-label': t('records.date'), value });
  const field = (key: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(key)), control);

  const { docinfo, reasons, calcs } = given;
  const number = h('input', { class: 'input', value: wordsOf(docinfo?.number), maxLength: 80 });
  const revision = h('input', { class: 'input', value: wordsOf(docinfo?.revision), maxLength: 40 });
  const state = h('select', { class: 'select' }, STATES.map((each) => h('option', { value: each, selected: each === docinfo?.state }, t(`records.state.${each}`))));
  const signed = rowList<Signed>(t('records.signed'), rowsOf(docinfo, 'signed') as unknown as Signed[], ({ name, role, on }) => {
    const [who, as, when] = [input(t('records.name'), name), input(t('records.role'), role), date(on)];
    return { cells: [who, as, when], read: () => (who.value.trim() ? { name: who.value.trim(), role: as.value.trim(), on: when.value } : null) };
  });

  const why = rowList<Reason>(t('records.reasons'), rowsOf(reasons, 'list') as unknown as Reason[], ({ on, text }) => {
    const [when, what] = [date(on), input(t('records.reason'), text, { maxLength: 2000 })];
    return { cells: [when, what], read: () => (what.value.trim() ? { on: when.value, text: what.value.trim() } : null) };
  });

  // Maps each line's output to the function that reads its inputs. Entries are not taken out when
  // a row goes; `show` passes over outputs that are no longer on the page.
  const sums = new Map<HTMLElement, () => SumLine>();
  const show = () => {
    const lines = [...sums].filter(([result]) => result.isConnected);
    const format = new Intl.NumberFormat(formatLocale(), { maximumSignificantDigits: 8 });
    // All lines are worked out together and the values are matched to them by position. A null
    // value shows "?" if something was typed and nothing if the sum is blank; 1/3 shows as
    // 0.33333333, with the locale's decimal sign.
    workOut(lines.map(([, read]) => read())).forEach((value, at) => {
      const [result, read] = lines[at];
      result.textContent = value !== null ? format.format(value) : read().sum.trim() ? '?' : '';
      result.title = value === null && read().sum.trim() ? t('records.sum.bad') : '';
    });
  };
  const sheet = rowList<SumLine>(
    t('records.calcs'),
    rowsOf(calcs, 'lines') as unknown as SumLine[],
    ({ name, sum, note }) => {
      const [what, how, about] = [input(t('records.sum.name'), name, { oninput: show }), input(t('records.sum'), sum, { oninput: show }), input(t('records.note'), note)];
      const result = h('output', { class: 'record-value' });
      const read = () => ({ name: what.value.trim(), sum: how.value, note: about.value.trim() });
      sums.set(result, read);
      return { cells: [what, how, result, about], read: () => (read().sum.trim() ? read() : null) };
    },
    () => show(),
  );

  const parts = {
    docinfo: h('div', { class: 'stack' }, h('div', { class: 'record-head' }, field('records.number', number), field('records.revision', revision), field('records.state', state)), h('h3', null, t('records.signed')), signed.element),
    reasons: h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('records.reasons.about')), why.element),
    calcs: h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('records.calcs.about')), sheet.element),
  };
  const choose = (id: string) => {
    for (const [each, element] of Object.entries(parts)) element.hidden = each !== id;
    show();
  };
  const tabs = h(
    'div',
    { class: 'segments', role: 'radiogroup', 'aria-label': t('records.title') },
    Object.keys(parts).map((id, at) => h('label', null, h('input', { type: 'radio', name: 'records', checked: at === 0, onchange: () => choose(id) }), t(`records.${id}`))),
  );
  const dialog = openDialog({
    title: t('records.title'),
    size: 'wide',
    class: 'records',
    content: h('div', { class: 'stack' }, h('div', null, tabs), Object.values(parts)),
    buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'keep', label: t('records.keep') }],
  });
  // Comes after the dialog is opened, because `show` skips outputs that are not on the page and
  // would leave the stored sums without results.
  choose('docinfo');
  if ((await dialog.closed) !== 'keep') return null;

  /// A record without anything in it is none.
  const kept = (before: ProjectRecord | null, next: ProjectRecord) => {
    const all = { ...before, ...next };
    return Object.values(all).some((value) => (Array.isArray(value) ? value.length : value)) ? all : null;
  };
  const [own, revised] = [number.value.trim(), revision.value.trim()];
  const names = signed.read();
  // The state is a non-empty word even in an untouched dialog, so `kept` alone would find
  // something in it each time. A project without this record, left at "draft" with the rest blank,
  // therefore stays without one.
  const told = own || revised || names.length || state.value !== STATES[0] || docinfo;
  return {
    calcs: kept(calcs, { lines: sheet.read() }),
    reasons: kept(reasons, { list: why.read() }),
    docinfo: told ? kept(docinfo, { number: own, revision: revised, state: state.value, signed: names }) : null,
  };
}
