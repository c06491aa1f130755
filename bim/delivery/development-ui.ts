/// The Development panel: every element with how far it is developed, against what a milestone asks for.

import { dispose, type Dispose } from '../../base/dispose';
import { menu } from '../../shell/dialogs/menu';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { soon } from '../../shell/workspace/soon';
import { person } from '../checks/issues/make-issues';
import { classLabel } from '../core/class-names';
import { commit } from '../core/commit';
import type { HalvynContext } from '../core/state';
import { watchSight } from '../core/watch-sight';
import { writerOf } from '../core/writer-of';
import { prepareLineIndex } from '../write/line-index';
import { nextTurn } from '../ifc/api';
import { dayText, today } from '../planning/days';
import { openFixes } from './fixes-ui';
import { type LodEntry, lodList } from './lod';
import './delivery.css';
import { checkMilestone, type Milestone, MILESTONES, milestonesCsv, type MilestoneTable, parseMilestones, STARTER } from './milestones';
import { stateAsBuilt, summary, verifiedCsv } from './verify';

/**
 * Compares the level of each element with what the chosen milestone asks for, and shows the
 * outcome as a table. Four variables are shared by the closures below: `refresh` fills `list` from
 * the current model, and `draw` turns it, with `table`, `milestone` and `shown`, into rows and a
 * sentence. Changing the milestone, the filter or the loaded table only redraws and doesn't read
 * the model again. `publish` makes the same comparison anew for the list of problems, whatever the
 * filter. Published problems are emptied as soon as the milestone, the table or the active model
 * changes, because they describe the former one.
 */
const [moreIcon] = iconNames('dots');
const KEY = 'halvyn.lod';
const MOST = 500; // rows drawn
const MOST_PROBLEMS = 400;
const SHOWN = ['missing', 'all', 'verified'] as const;

export function createDevelopmentPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  // A missing key is read as an empty object and text that isn't JSON ends in the catch, so both
  // lead to the defaults below.
  const kept = (() => {
    try {
      return JSON.parse(localStorage.getItem(KEY) ?? '{}') as { table?: string; name?: string; milestone?: string };
    } catch {
      return {};
    }
  })();
  // The table is stored as CSV and goes through the same parser as a loaded file. When that gives
  // no table, STARTER itself is used, and `keep` relies on it being that same object.
  let table: MilestoneTable = (kept.table ? parseMilestones(kept.table, kept.name).table : null) ?? STARTER;
  // The stored name counts only while it is still one of MILESTONES; anything else falls back to
  // 'design'.
  let milestone: Milestone = MILESTONES.find((each) => each === kept.milestone) ?? 'design';
  let shown: (typeof SHOWN)[number] = 'missing';
  let list: LodEntry[] = [];
  const source = app.problems.source({ id: 'halvyn.lod', kind: 'check', label: t('lod.title') });
  const keep = () => {
    try {
      // The table is left out while it is the starter object, compared by identity. Such a person
      // stores just the milestone and gets the STARTER of the running program next time, not an
      // old copy.
      localStorage.setItem(KEY, JSON.stringify({ milestone, ...(table !== STARTER && { table: milestonesCsv(table), name: table.name }) }));
    } catch {
      // the next page begins with the starter table
    }
  };

  const choice = h('select', { class: 'select small', 'aria-label': t('lod.ms') }, MILESTONES.map((each) => h('option', { value: each, selected: each === milestone }, t(`lod.ms.${each}`))));
  choice.onchange = () => {
    milestone = choice.value as Milestone;
    source.set([]);
    keep();
    draw();
  };
  const filter = h('select', { class: 'select small', 'aria-label': t('lod.show') }, SHOWN.map((each) => h('option', { value: each }, t(`lod.show.${each}`))));
  filter.onchange = () => {
    shown = filter.value as typeof shown;
    draw();
  };
  const body = h('table', { class: 'table' });
  const note = h('p', { class: 'muted', role: 'status' });
  const element = h('div', { class: 'quantities development' }, note, body);

  const draw = () => {
    const entry = app.cur();
    if (!entry) return;
    // The check runs over the whole list, so `reached` and `checked` in the sentence don't depend
    // on the filter.
    const { results, reached, checked } = checkMilestone(list, table, milestone);
    // 'verified' goes by where the level came from, 'missing' by the outcome. A verified element
    // that is still too low therefore shows up under both.
    const rows = results.filter(({ state, from }) => shown === 'all' || (shown === 'verified' ? from === 'verified' : state === 'not-reached' || state === 'untagged'));
    // With 620 rows that fit the filter, 500 are drawn and the sentence adds that there are 120
    // more.
    note.textContent = [t('lod.ms.done', { reached, checked, milestone: t(`lod.ms.${milestone}`) }), rows.length > MOST ? t('cost5d.more', { n: rows.length - MOST }) : ''].filter(Boolean).join(' ');
    // A click selects by `keyBase + id`, so `list` must come from the same model that `app.cur()`
    // gives here. An unknown level is drawn as a dash, a missing requirement as an empty cell.
    body.replaceChildren(
      h('thead', null, h('tr', null, [t('dlv.col.element'), t('model.sch.level'), t('lod.level'), t('lod.from'), t('lod.required')].map((title) => h('th', null, title)))),
      h('tbody', null, rows.slice(0, MOST).map(({ id, cls, name, level, lod, from, required, verification }) =>
        h('tr', null,
          h('td', null, h('button', { type: 'button', onclick: () => app.select([entry.model.keyBase + id], { frame: true }) }, [classLabel(cls), name].filter(Boolean).join(' '))),
          h('td', null, level),
          h('td', null, lod === null ? '–' : String(lod)),
          h('td', null, from === 'verified' && verification ? t('verify.told', { by: verification.by, on: verification.on }) : from && t(`lod.from.${from}`)),
          h('td', null, required === null ? '' : String(required))),
      )),
    );
  };
  const refresh = soon(async () => {
    const entry = app.cur();
    if (!entry || !element.checkVisibility()) return;
    await prepareLineIndex(entry.ifc.api.file(entry.ifc.mid), nextTurn);
    // Another model may have become current during the wait. Going on would put the ids of this
    // one into a table whose buttons use the key base of the other.
    if (entry !== app.cur()) return;
    list = lodList(writerOf(entry), entry.model);
    draw();
  });

  /// Puts what falls short into the application's list of problems.
  const publish = () => {
    const { results } = checkMilestone(list, table, milestone);
    const stage = t(`lod.ms.${milestone}`);
    const label = ({ cls, name }: LodEntry) => [classLabel(cls), name].filter(Boolean).join(' ');
    // Each element that falls short becomes a warning of its own, so their number is capped.
    // Untagged ones share a single note: 120 of them give one note that says 120 and points at the
    // first 50.
    const below = results.filter(({ state }) => state === 'not-reached').slice(0, MOST_PROBLEMS);
    const untagged = results.filter(({ state }) => state === 'untagged');
    const about = (entry: LodEntry) => ({ kind: 'element', id: entry.guid, label: label(entry) });
    source.set([
      ...below.map((entry) => ({ code: 'lod.below', severity: 'warning' as const, text: t('lod.below', { label: label(entry), found: entry.lod, required: entry.required, milestone: stage }), about: [about(entry)] })),
      ...(untagged.length ? [{ code: 'lod.untagged', severity: 'note' as const, text: t('lod.untagged', { n: untagged.length, milestone: stage }), about: untagged.slice(0, 50).map(about) }] : []),
    ]);
    app.ST.workspace?.reveal('problems');
  };
  const load = async () => {
    const [file] = await app.host.openFile([{ description: t('lod.ms.files'), extensions: ['.csv'] }]);
    // No file was picked, so nothing changes.
    if (!file) return;
    const name = file.name.replace(/\.csv$/i, '');
    const read = parseMilestones(await file.text(), name);
    const [problem] = read.problems;
    // This leaves before `table` is touched, so the former table stays in use. It needs at least
    // one problem from the parser whenever there is no table. With a table, the first problem is
    // merely added to the message at the end.
    if (!read.table) return app.status(t(problem.code, { ...problem }), true);
    table = read.table;
    source.set([]);
    keep();
    draw();
    app.status(t('lod.ms.loaded', { name, n: table.rows.length }) + (problem ? ` ${t(problem.code, { ...problem })}` : ''), !!problem, true);
  };
  const download = (text: string, name: string) => app.guard(async () => {
    // The byte order mark lets spreadsheet programs recognise the text as UTF-8.
    const saved = await app.host.download(`\ufeff${text}`, name, 'text/csv;charset=utf-8');
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  });
  const asBuilt = async () => {
    // The counts come from the list as last read, before the commit, and the closing message uses
    // these same figures.
    const found = summary(list.map(({ verification }) => verification));
    const { problem } = await commit(app, stateAsBuilt(found, { by: person.facts().author, on: dayText(today()) }), { label: t('verify.asbuilt'), verb: 'model.verb.changed' });
    app.status(problem || t('verify.asbuilt.done', { n: found.fieldVerified, total: found.total }), !!problem, true);
  };
  const more = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('fd.more'), 'data-tip': t('fd.more') }, icon(moreIcon, 'small'));
  more.onclick = () =>
    void menu(more, t('fd.more'), [
      { label: t('lod.publish'), action: publish },
      { label: t('lod.fix.open'), action: () => void openFixes(app) },
      { label: t('lod.ms.load'), action: () => void load() },
      { label: t('lod.ms.save'), action: () => void download(milestonesCsv(table), `${table.name || t('lod.ms.file')}.csv`) },
      { label: t('verify.save'), action: () => void download(verifiedCsv(list.map((entry) => ({ ...entry, record: entry.verification }))), `${(app.cur()?.name ?? '').replace(/\.ifc$/i, '')} ${t('verify.file')}.csv`) },
      { label: t('verify.asbuilt'), action: () => void asBuilt() },
    ]);
  return {
    element,
    actions: [h('div', { class: 'quantities-bar' }, choice, filter), more],
    dispose: dispose(source.dispose, app.on('edit', refresh), app.on('active', () => { source.set([]); refresh(); }), watchSight(element, refresh)),
  };
}
