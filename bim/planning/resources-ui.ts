/// The project's resources in a dialog: how many of each there are, what they cost, and for how many days the schedule
/// needs them.

import { openDialog } from '../../shell/dialogs/dialog';
import { rowList } from '../../shell/dialogs/row-list';
import { h } from '../../shell/look/h';
import { formatLocale } from '../../shell/texts/i18n';
import { typedNumber } from '../../base/typed-number';
import { commit } from '../core/commit';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { demandOf, KINDS, readResources, readResourceTable, type Resource, saveResources, unlisted } from './resources';
import { scheduleOf } from './session';

/**
 * Shows what the file keeps, what a table brought and what tasks name, in one list. Nothing is
 * written until the dialog is answered with save.
 */
export async function openResources(app: HalvynContext, given?: readonly Resource[]): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  // Without a schedule there are no tasks, and the resources can still be edited.
  const tasks = scheduleOf(entry)?.tasks ?? [];
  const kept = readResources(writerOf(entry));
  // those of a table take the place of theirs by the same name
  const named = new Set(given?.map(({ name }) => name.toLowerCase()));
  const listed = [...kept.filter(({ name }) => !named.has(name.toLowerCase())), ...(given ?? [])];
  // A name that only tasks use gets a row as one crew without cost, and saving makes it a resource
  // of the file.
  const all = [...listed, ...unlisted(tasks, listed).map((name): Resource => ({ name, kind: 'crew', count: 1, cost: 0 }))];
  // Adds up the need of each day, not just the days: two cranes on three days give 6, which at a
  // cost of 400 shows as 2400.
  const days = new Map(demandOf(tasks, all).map(({ name, days: needed }) => [name, needed.reduce((sum, { need }) => sum + need, 0)]));
  const money = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 0 });
  const rows = rowList<Resource>(t('fd.res.title'), all, ({ name = '', kind = 'crew', count = 1, cost = 0 }) => {
    const field = (label: string, value: string, number = false) => h('input', { class: 'input', value, placeholder: t(label), 'aria-label': t(label), ...(number && { inputMode: 'decimal' }) });
    const [title, many, rate] = [field('fd.res.name', name), field('fd.res.count', String(count), true), field('fd.res.cost', cost ? String(cost) : '', true)];
    const choice = h('select', { class: 'select', 'aria-label': t('fd.res.kind') }, KINDS.map((each) => h('option', { value: each, selected: each === kind }, t(`fd.res.kind.${each}`))));
    // Looked up by the name the row was built with, so typing another name does not change the
    // figure beside it.
    const needed = days.get(name) ?? 0;
    const said = h('span', { class: 'muted' }, needed ? [t('fd.res.days', { n: needed }), cost ? money.format(needed * cost) : ''].filter(Boolean).join(' · ') : '');
    // A row without a name reads as null, which is how an empty row stays out of the result.
    return { cells: [title, choice, many, rate, said], read: () => (title.value.trim() ? { name: title.value, kind: choice.value as Resource['kind'], count: typedNumber(many.value), cost: typedNumber(rate.value) } : null) };
  });
  const error = h('p', { class: 'bad', role: 'alert' });
  const answer = await openDialog({
    title: t('fd.res.title'),
    size: 'wide',
    class: 'fd-resources',
    content: h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('fd.res.how')), h('div', { class: 'fd-res-head muted' }, ['name', 'kind', 'count', 'cost'].map((each) => h('span', null, t(`fd.res.${each}`)))), rows.element, error),
    buttons: [{ id: 'save', label: t('sched.save') }],
    accept() {
      // Written as a negation so that NaN is caught too; count < 0 would let it through.
      const wrong = rows.read().find(({ count }) => !(count >= 0));
      error.textContent = wrong ? t('fd.res.err.count', { name: wrong.name }) : '';
      return !wrong;
    },
  }).closed;
  if (answer !== 'save') return;
  // The rows replace the whole list: a resource whose row was removed leaves the file together
  // with what tasks need of it. Names are cleaned again there, and of two equal ones the first
  // stays.
  const { problem } = await commit(app, saveResources(rows.read()), { label: t('fd.res.title'), verb: 'model.verb.changed' });
  if (problem) app.status(problem, true);
}

export async function openResourceTable(app: HalvynContext): Promise<void> {
  // Choosing no file leaves this undefined, and nothing happens.
  const [file] = await app.host.openFile([{ description: app.t('fd.res.title'), extensions: ['.csv'] }]);
  if (!file) return;
  const given = readResourceTable(await file.text());
  // The list is empty when the table has no name column or no row with a usable name.
  if (!given.length) return app.status(app.t('fd.res.none', { file: file.name }), true);
  await openResources(app, given);
}
