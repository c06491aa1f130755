/// The Deliverables panel: what the project owes, and who does what.

import { dispose, type Dispose } from '../../base/dispose';
import { openDialog } from '../../shell/dialogs/dialog';
import { menu } from '../../shell/dialogs/menu';
import { rowList } from '../../shell/dialogs/row-list';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { soon } from '../../shell/workspace/soon';
import { commit } from '../core/commit';
import type { HalvynContext } from '../core/state';
import { watchSight } from '../core/watch-sight';
import { writerOf } from '../core/writer-of';
import { readHistory } from '../sheets/history';
import { readSheets } from '../views/records/sheets';
import type { Operation, OpResult } from '../write/operation';
import { addDeliverable, addFromModel, type Deliverable, type Deliverables, deliverablesCsv, firstStages, isLate, KINDS, liveOf, readDeliverables, saveDeliverables, STATUSES } from './deliverables';
import { readDeliverablesCsv } from './deliverables-table';
import { newId, sameText } from './document';
import { dutyIssues, type Letter, LETTERS, type Party, readResponsibilities, readResponsibilitiesCsv, type Responsibilities, responsibilitiesCsv, saveResponsibilities, starterTable } from './responsibilities';
import { siteRecords } from './records-ui';
import { printPage } from '../core/print-page';
import './delivery.css';

const [moreIcon, removeIcon, emptyIcon] = iconNames('dots', 'x', 'checklist');
/**
 * Keep this order and these names: draw marks the pressed tab by its position here, and uses the
 * name as the key for the view to build and as the end of a `dlv.view.` text.
 */
const VIEWS = ['deliverables', 'responsibilities', 'records'] as const;

/**
 * The three views share view, data and table through this closure. Edits never change data or
 * table in place: they build a new value, hand it to save, and the screen follows when refresh
 * reads the model again.
 */
export function createOwedPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  let view: (typeof VIEWS)[number] = 'deliverables';
  let data: Deliverables = { deliverables: [], stages: [] };
  let table: Responsibilities = { parties: [], groups: [] };

  // make is called inside the try, so an operation that throws while it is being built is reported
  // like one that fails in commit. The result is true only when commit gave no problem, which is
  // what callers wait for before they tell of success.
  const save = async (make: () => Operation<OpResult>, label: string) => {
    try {
      const { problem } = await commit(app, make(), { label: t(label), verb: 'model.verb.changed' });
      if (problem) app.status(problem, true);
      return !problem;
    } catch (error) {
      const { key, fill } = error as { key?: string; fill?: Record<string, unknown> };
      // An error without a key has no text to show, so it is thrown on instead of being turned
      // into a status.
      if (!key) throw error;
      app.status(t(key, fill), true);
      return false;
    }
  };
  // Only openList passes parties: a list that was read in can bring new ones, and they have to be
  // saved in the same operation as the rows that point at them.
  const put = (next: Deliverables, parties: Party[] | null = null) => save(() => saveDeliverables(next, parties), 'dlv.label');
  const putTable = (next: Responsibilities) => save(() => saveResponsibilities(next), 'resp.label');
  const sheets = () => (app.cur() ? readSheets(writerOf(app.cur()!)) : []);
  // Schedules whose key starts with `deliverables` are kept out of the list. The key becomes the
  // id here, and fromModel goes by its `setup-` prefix.
  const schedules = () => (app.ST.schedules?.list() ?? []).filter(({ key }) => !/^deliverables/.test(key)).map(({ key, name }) => ({ id: key, title: name }));
  const remover = (label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => void run() }, icon(removeIcon, 'small'));
  // A value that is not among the choices marks no option, and the browser then shows the first
  // one. A party id that is no longer in the table therefore appears as "–".
  const select = (label: string, value: string, choices: readonly (readonly [string, string])[], set: (value: string) => unknown) => {
    const made = h('select', { class: 'select small', 'aria-label': label }, choices.map(([id, name]) => h('option', { value: id, selected: id === value }, name)));
    made.onchange = () => void set(made.value);
    return made;
  };

  // ---- parties and stages

  const editParties = async () => {
    // The id never shows in the row but is held by its closure, so a renamed party keeps the id
    // that deliverables and matrix cells point at. The defaults serve a row that starts out blank,
    // and a blank name reads as null.
    const rows = rowList<Party>(t('dlv.parties'), table.parties, ({ id = '', name = '', role = '' }) => {
      const [title, part] = [h('input', { class: 'input', value: name, placeholder: t('dlv.party.name'), 'aria-label': t('dlv.party.name') }), h('input', { class: 'input', value: role, placeholder: t('dlv.party.role'), 'aria-label': t('dlv.party.role') })];
      return { cells: [title, part], read: () => (title.value.trim() ? { id, name: title.value.trim(), role: part.value.trim() } : null) };
    });
    const error = h('p', { class: 'bad', role: 'alert' });
    const answer = await openDialog({
      title: t('dlv.parties'), content: h('div', { class: 'stack' }, h('p', null, t('dlv.parties.how')), rows.element, error), buttons: [{ id: 'save', label: t('sched.save') }],
      accept() {
        const names = rows.read().map(({ name }) => name);
        // Looks for a name that already stands further up. With Ada, Bob, Ada the last one is at 2
        // while its first match is at 0, so it is reported; a name that is its own first match
        // passes.
        const twice = names.find((name, at) => names.findIndex((each) => sameText(each, name)) < at);
        error.textContent = twice ? t('dlv.err.partydup', { name: twice }) : '';
        return !twice;
      },
    }).closed;
    if (answer !== 'save') return;
    // an id that a deliverable may still point at is never given again
    const parties: Party[] = [];
    // table still holds the parties as they were before the dialog, so the ids of those just taken
    // out count as used too.
    const pointed = [...table.parties.map(({ id }) => id), ...data.deliverables.map(({ party }) => party)];
    // Pushed one at a time because newId has to see the ids given earlier in this loop. If p5 is
    // the highest so far, two new rows get p6 and p7; mapping over the rows would give both p6.
    for (const party of rows.read()) parties.push({ ...party, id: party.id || newId(parties, 'p', pointed) });
    await putTable({ ...table, parties });
  };
  const editStages = async () => {
    type Row = { id: string; name: string; date: string };
    // A stage may have no date while Row needs one. The blank comes first in the spread so that a
    // stored date replaces it.
    const rows = rowList<Row>(t('dlv.stages'), data.stages.map((stage) => ({ date: '', ...stage })), ({ id = '', name = '', date = '' }) => {
      const [title, until] = [h('input', { class: 'input', value: name, placeholder: t('dlv.stage.name'), 'aria-label': t('dlv.stage.name') }), h('input', { class: 'input', type: 'date', value: date, 'aria-label': t('dlv.col.due') })];
      return { cells: [title, until], read: () => (title.value.trim() ? { id, name: title.value.trim(), date: until.value } : null) };
    });
    const answer = await openDialog({ title: t('dlv.stages'), content: rows.element, buttons: [{ id: 'save', label: t('sched.save') }] }).closed;
    if (answer !== 'save') return;
    const stages: Row[] = [];
    // Ids are guarded as in editParties: those of stages just taken out, and those that
    // deliverables still name, stay used.
    const pointed = [...data.stages.map(({ id }) => id), ...data.deliverables.map(({ stage }) => stage)];
    for (const stage of rows.read()) stages.push({ ...stage, id: stage.id || newId(stages, 's', pointed) });
    await put({ ...data, stages });
  };

  // ---- deliverables

  const withStages = (next: Deliverables): Deliverables => {
    // Stages are filled in only while there are none, from the stages named in the issue history.
    // Callers wrap the list before they add to it, so the first rows and the first stages are
    // saved in one step.
    const entry = app.cur();
    return next.stages.length || !entry ? next : { ...next, stages: firstStages(readHistory(writerOf(entry)).issues.map(({ stage }) => stage), t) };
  };
  const fromModel = async () => {
    // Of the schedules only those with a `setup-` id are offered; sheets are offered without a
    // filter. When nothing is added the function returns before put, so stages filled in by
    // withStages are not saved either.
    const { data: next, added } = addFromModel(withStages(data), sheets(), schedules().filter(({ id }) => id.startsWith('setup-')));
    if (!added) return app.status(t('dlv.add.none'));
    // A failed put has already shown its own status in save, so nothing is said here in that case.
    if (await put(next)) app.status(t('dlv.added', { n: added }), false, true);
  };
  const listOf = () => {
    // Sheets and schedules are read once for the whole table and shared by its rows, not read
    // again for each.
    const known = sheets();
    const tied = schedules();
    // The row is found by object identity, not by id, so each must come from the current data.
    // That holds because refresh replaces data and draws new rows right after it.
    const change = (each: Deliverable, changes: Partial<Deliverable>) => put({ ...data, deliverables: data.deliverables.map((other) => (other === each ? { ...each, ...changes } : other)) });
    const row = (each: Deliverable) => {
      const { label, removed } = liveOf(each, known, tied);
      // A row with a ref gets its label from liveOf, so its title can't be typed over and its kind
      // is shown as text instead of a select.
      const title = h('input', { class: 'input small', value: label, 'aria-label': t('dlv.col.title'), readOnly: !!each.ref, 'data-tip': removed ? t('dlv.removed') : null });
      // A blank title is not saved; the old one stays in the model and comes back with the next
      // draw.
      title.onchange = () => title.value.trim() && void change(each, { title: title.value });
      const due = h('input', { class: 'input small', type: 'date', value: each.due, 'aria-label': `${t('dlv.col.due')}: ${label}` });
      due.onchange = () => void change(each, { due: due.value });
      return h(
        'tr',
        { class: isLate(each) ? 'late' : '' },
        h('td', null, title, removed && h('em', null, t('dlv.removed'))),
        h('td', null, each.ref ? t(`dlv.kind.${each.kind}`) : select(`${t('dlv.col.kind')}: ${label}`, each.kind, KINDS.map((kind) => [kind, t(`dlv.kind.${kind}`)]), (kind) => change(each, { kind: kind as Deliverable['kind'] }))),
        h('td', null, select(`${t('dlv.col.party')}: ${label}`, each.party, [['', '–'], ...table.parties.map(({ id, name }) => [id, name] as const)], (party) => change(each, { party }))),
        h('td', null, select(`${t('dlv.col.stage')}: ${label}`, each.stage, [['', '–'], ...data.stages.map(({ id, name }) => [id, name] as const)], (stage) => change(each, { stage }))),
        h('td', null, due),
        h('td', null, select(`${t('dlv.col.status')}: ${label}`, each.status, STATUSES.map((status) => [status, t(`dlv.status.${status.replace(/ /g, '')}`)]), (status) => change(each, { status: status as Deliverable['status'] }))),
        h('td', { class: 'muted' }, [each.issue?.name, each.issue?.date].filter(Boolean).join(' · ')),
        h('td', null, remover(t('dlv.remove', { name: label }), () => put({ ...data, deliverables: data.deliverables.filter((other) => other !== each) }))),
      );
    };
    const name = h('input', { class: 'input small', placeholder: t('dlv.new'), 'aria-label': t('dlv.new') });
    // Typed rows start with the kind `other`. Blank input does nothing, and the field is emptied
    // by the redraw after the save, not here.
    const add = () => (name.value.trim() ? put(addDeliverable(withStages(data), { title: name.value.trim(), kind: 'other' })) : undefined);
    name.onkeydown = (event) => void (event.key === 'Enter' && add());
    const adding = h('div', { class: 'line' }, name, h('button', { type: 'button', class: 'button small', onclick: () => void fromModel() }, t('dlv.add.model')));
    // The adding line is placed here while the list is empty and in the foot of the table
    // otherwise, so a first row can be made without a table.
    if (!data.deliverables.length) return h('div', { class: 'empty' }, icon(emptyIcon), h('p', null, t('dlv.empty')), adding);
    // Seven columns have a title and the eighth holds the remove button. The cells made by row,
    // the heads and the colSpan of the foot have to change together.
    return h(
      'table',
      { class: 'table' },
      h('thead', null, h('tr', null, ['title', 'kind', 'party', 'stage', 'due', 'status', 'issue'].map((column) => h('th', null, t(`dlv.col.${column}`))), h('th'))),
      h('tbody', null, data.deliverables.map(row)),
      h('tfoot', null, h('tr', null, h('td', { colSpan: 8 }, adding))),
    );
  };

  // ---- responsibilities

  const matrix = () => {
    const { parties, groups } = table;
    // The matrix needs both rows and columns. The starter table is offered only when there are no
    // groups, since it would take the place of existing ones.
    if (!groups.length || !parties.length) {
      return h('div', { class: 'empty' }, icon(emptyIcon), h('p', null, t('resp.empty')), h('div', { class: 'line' },
        h('button', { type: 'button', class: 'button', onclick: () => void editParties() }, t('dlv.parties')),
        !groups.length && h('button', { type: 'button', class: 'button', onclick: () => void putTable(starterTable(t, parties)) }, t('resp.starter'))));
    }
    // Keyed by task id alone, so a task id may occur only once in the whole table, not just once
    // in its group.
    const issues = new Map(dutyIssues(table).map(({ task, kinds }) => [task, kinds]));
    // The change is made on a deep copy, so table still matches the model if the save is refused.
    // Callbacks must reach groups and tasks by index within next; objects taken from table are not
    // part of the copy.
    const edit = (change: (next: Responsibilities) => void) => {
      const next = structuredClone(table);
      change(next);
      return putTable(next);
    };
    return h(
      'table',
      { class: 'table duties' },
      h('thead', null, h('tr', null, h('th', null, t('resp.task')), parties.map(({ name, role }) => h('th', { 'data-tip': role || null }, name)), h('th'))),
      groups.map((group, at) => {
        const name = h('input', { class: 'input small', placeholder: t('resp.new'), 'aria-label': t('resp.new.in', { group: group.name }) });
        name.onkeydown = (event) => {
          // Tasks of all groups are gathered for newId, because dutyIssues and the map above tell
          // tasks apart by id without their group.
          if (event.key === 'Enter' && name.value.trim()) void edit((next) => next.groups[at].tasks.push({ id: newId(next.groups.flatMap(({ tasks }) => tasks), 't'), name: name.value.trim(), note: '', cells: {} }));
        };
        return h(
          'tbody',
          null,
          h('tr', { class: 'group' }, h('th', { colSpan: parties.length + 1, scope: 'rowgroup' }, group.name), h('th', null, remover(t('dlv.remove', { name: group.name }), () => edit((next) => void next.groups.splice(at, 1))))),
          group.tasks.map((task, i) => {
            // Stays undefined for a task without issues, which leaves the row with neither the
            // class nor the tip. Several kinds are joined into one tip, such as noR and manyA.
            const wrong = issues.get(task.id)?.map((kind) => t(`resp.${kind}`)).join(' ');
            return h(
              'tr',
              { class: wrong ? 'late' : '', 'data-tip': wrong || null },
              h('td', null, task.name),
              parties.map((party) => h('td', null, select(t('resp.cell', { task: task.name, party: party.name }), task.cells[party.id] ?? '', [['', ''], ...LETTERS.map((letter) => [letter, letter] as const)], (letter) => edit((next) => {
                const { cells } = next.groups[at].tasks[i];
                // The blank choice removes the key instead of storing an empty letter, so a
                // cleared cell looks like one that was never filled; new tasks start with no
                // cells.
                if (letter) cells[party.id] = letter as Letter;
                else delete cells[party.id];
              })))),
              h('td', null, remover(t('dlv.remove', { name: task.name }), () => edit((next) => void next.groups[at].tasks.splice(i, 1)))),
            );
          }),
          h('tr', null, h('td', { colSpan: parties.length + 2 }, name)),
        );
      }),
    );
  };
  const openCsv = async () => {
    const [file] = await app.host.openFile([{ description: t('resp.title'), extensions: ['.csv'] }]);
    if (!file) return;
    // The current table goes in with the text, so the file is read as changes to it. Cells that
    // can't be read come back as errors beside the usable rest.
    const { table: next, changed, errors } = readResponsibilitiesCsv(await file.text(), table);
    // Six messages at most, as they are joined into one status text.
    const unread = errors.slice(0, 6).map(({ key, fill }) => t(key, fill)).join(' ');
    // Without a change nothing is written, so no empty step is made. The errors are shown if there
    // are any, and otherwise the text that there was nothing new.
    if (!changed) return app.status(unread || t('resp.csv.none'), errors.length > 0);
    if (await putTable(next)) app.status(`${t('resp.csv.done', { n: changed })} ${unread}`.trim(), errors.length > 0, true);
  };

  const openList = async () => {
    const [file] = await app.host.openFile([{ description: t('dlv.title'), extensions: ['.csv'] }]);
    if (!file) return;
    // Parties go in as well, since the file names them by text while the rows keep ids. What comes
    // back may hold new ones.
    const { data: next, parties, added, changed, errors } = readDeliverablesCsv(await file.text(), data, table.parties);
    const unread = errors.slice(0, 6).map(({ key, fill }) => t(key, fill)).join(' ');
    if (!added && !changed) return app.status(unread || t('resp.csv.none'), errors.length > 0);
    // A partly readable file is still saved. With one row added, two changed and one bad cell, the
    // status gives the counts 1 and 2, then the cell's message, and is marked as a problem.
    if (await put(next, parties)) app.status(`${t('dlv.csv.done', { added, changed })} ${unread}`.trim(), errors.length > 0, true);
  };

  // The records view is given save, so its writes report problems in the same way. What it returns
  // is called by draw like listOf and matrix.
  const records = siteRecords(app, save);

  // ---- the panel

  const body = h('div', { class: 'owed quantities' });
  // A click changes view and draws from the data and table already held, without going through
  // refresh.
  const tabs = VIEWS.map((each) => h('button', { type: 'button', 'aria-pressed': 'false', onclick: () => ((view = each), draw()) }, t(`dlv.view.${each}`)));
  // The content is thrown away and built anew, so scroll position and focus have to be carried
  // over by hand.
  const draw = () => {
    tabs.forEach((tab, at) => tab.setAttribute('aria-pressed', String(VIEWS[at] === view)));
    // Read before the children are replaced, because the focused element leaves the page with
    // them.
    const within = body.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
    const top = body.scrollTop;
    // The object holds functions, and only the one for the current view is called. Without an open
    // model the body is left empty.
    body.replaceChildren(app.cur() ? ({ deliverables: listOf, responsibilities: matrix, records })[view]() : '');
    body.scrollTop = top;
    // The first new element with the same label gets the focus. Labels contain typed names, hence
    // the escape, and preventScroll keeps the position that was just restored.
    if (within) body.querySelector<HTMLElement>(`[aria-label="${CSS.escape(within)}"]`)?.focus({ preventScroll: true });
  };
  const download = (text: string, name: string) => app.guard(async () => {
    // The byte order mark lets spreadsheet programs recognise UTF-8. The ending of the model's
    // name is cut, so `Tower.ifc` gives a file name that starts with `Tower`.
    const saved = await app.host.download(`\ufeff${text}`, `${(app.cur()?.name ?? '').replace(/\.ifc$/i, '')} ${name}.csv`, 'text/csv;charset=utf-8');
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  });
  const more = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('fd.more'), 'data-tip': t('fd.more') }, icon(moreIcon, 'small'));
  more.onclick = () => {
    if (view === 'records') return void menu(more, t('fd.more'), [{ label: t('resp.print'), action: () => printPage(t('dlv.view.records'), body.querySelector('table')) }]);
    // Records have been dealt with above, so anything that is not the deliverables is the matrix
    // from here on.
    const owed = view === 'deliverables';
    void menu(more, t('fd.more'), [
      { label: t('dlv.parties'), action: () => void editParties() },
      ...(owed ? [{ label: t('dlv.stages'), action: () => void editStages() }] : []),
      { label: t('dlv.csv'), line: true, action: () => void (owed ? download(deliverablesCsv(data, table.parties), t('dlv.file')) : download(responsibilitiesCsv(table), t('resp.file'))) },
      ...(owed ? [{ label: t('resp.csv.open'), action: () => void openList() }, { label: t('resp.print'), action: () => printPage(t('dlv.title'), body.querySelector('table')) }] : [{ label: t('resp.csv.open'), action: () => void openCsv() }, { label: t('resp.print'), action: () => printPage(t('resp.title'), body.querySelector('table')) }]),
    ]);
  };
  const refresh = soon(() => {
    const entry = app.cur();
    // A hidden panel is neither read nor drawn on an edit. For that reason refresh is also handed
    // to watchSight below.
    if (!entry || !body.checkVisibility()) return;
    const w = writerOf(entry);
    // Both are read from one writer before drawing, because the deliverables rows need the parties
    // of table for their names.
    [data, table] = [readDeliverables(w), readResponsibilities(w)];
    draw();
  });
  // Nothing is drawn until refresh first runs or a tab is clicked. Whoever holds the panel must
  // call dispose, which ends both subscriptions and the watch on body.
  return { element: body, actions: [h('div', { class: 'segments cost-views' }, tabs), more], dispose: dispose(app.on('active', refresh), app.on('edit', refresh), watchSight(body, refresh)) };
}
