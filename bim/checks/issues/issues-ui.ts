/// The Issues panel: the list with its filters, one issue open at a time, and the form in which issues are written.
/// The form stands in the panel, so that the person can look around in the 3D view while writing.

import { dispose, type Dispose } from '../../../base/dispose';
import { newGuid, type BcfComment, type BcfVersion, type BcfViewpoint } from '../../../formats/bcf/bcf';
import { readBcf } from '../../../formats/bcf/read';
import { writeBcf } from '../../../formats/bcf/write';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h, type Child } from '../../../shell/look/h';
import { keepTyping } from '../../core/keep-typing';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { showIssue, viewIsWhole, viewNow, wholeView } from './issue-view';
import { changed, dueDay, type Fields, type Filters, filterSort, isDone, isLate, type Issue, LONGEST_TITLE, NO_FILTERS, withRead } from './issues';
import { person } from './make-issues';
import './issues.css';

const [addIcon, openIcon, saveIcon, backIcon, showIcon, editIcon, removeIcon, noneIcon, wholeIcon, cameraIcon] = iconNames('plus', 'folder-open', 'device-floppy', 'arrow-back-up', 'eye', 'pencil', 'trash', 'message', 'box', 'camera');
/**
 * Only the drawing is capped: with 420 matches the first 300 after sorting become rows, while the
 * badge in the filter box still says 420.
 */
const MOST = 300; // drawn
const STATUSES = ['Open', 'In progress', 'Resolved', 'Closed'];
const TYPES = ['Issue', 'Request', 'Fault', 'Clash', 'Remark'];
const PRIORITIES = ['Low', 'Normal', 'High', 'Critical'];
/**
 * The order matters, since `read` in the form takes the inputs apart by position: a field added
 * here has to be added there at the same place.
 */
const FIELDS = ['type', 'status', 'priority', 'assignedTo', 'dueDate', 'labels'] as const;

export interface IssuesPanel {
  element: HTMLElement;
  actions: HTMLElement[];
  dispose: Dispose;
}

export function createIssuesPanel(app: HalvynContext): IssuesPanel {
  const { ST, t } = app;
  const filters: Filters = { ...NO_FILTERS };
  // An empty string means that no issue is open. It is the only record of what is open, so one
  // issue at a time shows its detail.
  let open = ''; // GUID of the issue that is open
  let edited = ''; // GUID of the one in the form
  let filtering = false;
  // A redraw builds the rows anew, so what is typed in a comment would be lost without this copy
  // outside the DOM.
  const comments = new Map<string, string>(); // half-written, by issue
  // Keyed by the byte array itself, not by its content, so the same snapshot object gets its URL
  // once. `draw` and `dispose` revoke what is left over.
  const pictures = new Map<Uint8Array, string>(); // object URLs
  const today = () => new Date().toLocaleDateString('sv'); // the person's own day as "2026-02-01"
  const issues = () => ST.issues ?? [];
  const statusName = (status: string) => (STATUSES.includes(status) ? t(`issues.status.${status}`) : status);
  // A date that can't be parsed gives an empty string, which the callers drop, so "Invalid Date"
  // doesn't reach the panel.
  const dated = (text: string) => (Number.isNaN(Date.parse(text)) ? '' : new Date(text).toLocaleDateString());

  const tool = (symbol: string, label: string, run: (from: HTMLElement) => unknown) => {
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(symbol, 'small'));
    button.onclick = () => void run(button);
    return button;
  };
  // Sets the list and what can be taken back together, then redraws. Without a second argument the
  // undo is dropped: after a removal, changing a status of another issue makes the removal final.
  const put = (list: Issue[], undo: { list: Issue[]; said: string } | null = null) => {
    ST.issues = list;
    ST.madeUndo = undo;
    draw();
  };
  // Swaps one issue for what `changed` makes of it, under the person's name and the present time,
  // and passes the others on as the same objects. It goes through `put`, so it redraws at once and
  // drops the undo.
  const change = (guid: string, fields: Fields) => put(issues().map((each) => (each.guid === guid ? changed(each, fields, person.facts()) : each)));

  // ---- showing

  const show = (issue: Pick<Issue, 'viewpoints'> & Issue) => {
    // Null means there was no view to bring back, and is reported as a problem. Zero is a view
    // whose elements are not in the open models, and is reported as shown.
    const n = showIssue(app, issue);
    app.status(n === null ? t('issues.noview') : t('issues.shown', { n }), n === null);
    whole.hidden = viewIsWhole(app);
  };
  // A second click on the open issue closes it and leaves the 3D view as it is. Opening another
  // closes the one before, because `open` holds a single GUID.
  const choose = (issue: Issue) => {
    open = open === issue.guid ? '' : issue.guid;
    draw();
    if (open) show(issue);
  };

  // ---- the form

  /// Suggests what the list has already, and takes anything.
  const suggestions = (name: string, values: readonly (string | undefined)[]) => h('datalist', { id: `issue-${name}` }, [...new Set(values)].filter(Boolean).map((value) => h('option', { value: value! })));
  // Serves both new and existing issues; the caller says through `done` what becomes of the
  // fields. `done` runs only when the title has something besides spaces.
  const form = (issue: Issue, { button, done, cancel }: { button: string; done: (fields: Fields) => void; cancel: () => void }) => {
    // The usual values come first, then those in the list; `suggestions` drops duplicates and
    // blanks. `dueDate` has no entry here and so gets no `list` attribute.
    const known: Record<string, readonly (string | undefined)[]> = {
      type: [...TYPES, ...issues().map((each) => each.type)],
      status: [...STATUSES, ...issues().map((each) => each.status)],
      priority: [...PRIORITIES, ...issues().map((each) => each.priority)],
      assignedTo: issues().flatMap((each) => [each.assignedTo, each.author]),
      labels: issues().flatMap((each) => each.labels),
    };
    const value = (name: (typeof FIELDS)[number]) => (name === 'labels' ? issue.labels.join(', ') : name === 'dueDate' ? dueDay(issue) : (issue[name] ?? ''));
    const title = h('input', { class: 'input', value: issue.title, maxLength: LONGEST_TITLE, autocomplete: 'off', 'data-field': 'draft.title' });
    const description = h('textarea', { class: 'input', rows: 3, value: issue.description, 'data-field': 'draft.description' });
    const inputs = FIELDS.map((name) => {
      const input = h('input', { class: 'input', type: name === 'dueDate' ? 'date' : 'text', value: value(name), autocomplete: 'off', 'data-field': `draft.${name}`, placeholder: name === 'labels' ? t('issues.field.labels.how') : '' });
      if (known[name]) input.setAttribute('list', `issue-${name}`);
      return input;
    });
    // Turns the inputs back into fields. Labels are split at commas, trimmed, and blanks fall out:
    // "roof, , door" gives "roof" and "door".
    const read = (): Fields => {
      const [type, status, priority, assignedTo, due, labels] = inputs.map((input) => input.value.trim());
      // An untouched day keeps the stored date as it was, with any time of day in it. A new day
      // such as "2026-02-01" becomes "2026-02-01T00:00:00Z", and a cleared one becomes an empty
      // string.
      const dueDate = due === dueDay(issue) ? issue.dueDate : due && `${due}T00:00:00Z`;
      return { title: title.value.trim(), description: description.value, type, status, priority, assignedTo, dueDate, labels: labels.split(',').map((each) => each.trim()).filter(Boolean) };
    };
    const error = h('p', { class: 'bad', role: 'alert' });
    const element = h(
      'form',
      { class: 'issue-form stack' },
      h('label', { class: 'field' }, h('span', null, t('issues.field.title')), title),
      h('label', { class: 'field' }, h('span', null, t('issues.field.description')), description),
      h('div', { class: 'issue-fields' }, FIELDS.map((name, at) => h('label', { class: 'field' }, h('span', null, t(`issues.field.${name}`)), inputs[at]))),
      Object.entries(known).map(([name, values]) => suggestions(name, values)),
      !edited && h('p', { class: 'muted' }, t('issues.add.how')),
      error,
      h('div', { class: 'line end' }, h('button', { type: 'button', class: 'button small', onclick: cancel }, t('shell.cancel')), h('button', { type: 'submit', class: 'button small primary' }, button)),
    );
    element.onsubmit = (event) => {
      // Without this the browser would submit the form itself and load the page anew.
      event.preventDefault();
      const fields = read();
      error.textContent = fields.title ? '' : t('issues.notitle');
      if (fields.title) done(fields);
      else title.focus();
    };
    // what is half written stays when the list is drawn anew
    element.oninput = () => {
      // Spreading the draft first keeps what the form has no input for, such as its GUID. An
      // existing issue is not touched while typing; its changes arrive on submit.
      if (!edited) ST.issueDraft = { ...issue, ...(read() as Issue) };
    };
    return element;
  };
  const draftForm = (draft: Issue) =>
    form(draft, {
      button: t('issues.add'),
      done(fields) {
        const entry = app.cur();
        const { author, at } = person.facts();
        // The view is taken on submit, not when the form opens, so the person can turn the model
        // and select elements while writing. With no model open the issue gets no viewpoint.
        const made: Issue = { ...draft, ...fields, author, created: at, viewpoints: entry ? [viewNow(app, entry)] : [] };
        // Has to come before `put`, which redraws at once and would put the form back for a draft
        // that still stands. `open` is set before it too, so the new row is drawn with its detail.
        ST.issueDraft = null;
        open = made.guid;
        put([...issues(), made]);
        // The row exists only after the redraw, and may be missing when a filter or the limit on
        // rows leaves the new issue out.
        element.querySelector(`[data-issue="${made.guid}"]`)?.scrollIntoView({ block: 'nearest' });
      },
      cancel() {
        ST.issueDraft = null;
        draw();
      },
    });
  const write = () => {
    edited = '';
    // A draft already begun is kept, so pressing the button again doesn't wipe it. The GUID given
    // here stays with the issue once it is added.
    ST.issueDraft ??= { guid: newGuid(), title: '', description: '', type: 'Issue', status: 'Open', labels: [], author: '', created: '', comments: [], viewpoints: [] };
    draw();
    element.querySelector<HTMLElement>('[data-field="draft.title"]')?.focus();
  };

  // ---- one issue

  const picture = (snapshot: Uint8Array, title: string) => {
    let url = pictures.get(snapshot);
    // The first byte decides the type: a JPEG begins with 0xff, and anything else is taken for a
    // PNG.
    if (!url) pictures.set(snapshot, (url = URL.createObjectURL(new Blob([snapshot.slice()], { type: snapshot[0] === 0xff ? 'image/jpeg' : 'image/png' }))));
    return h('img', { src: url, alt: t('issues.picture', { title }) });
  };
  const by = (author: string, date: string) => [author, dated(date)].filter(Boolean).join(', ');
  const comment = (issue: Issue, { author, date, text, viewpoint }: BcfComment) => {
    // A comment names its view by GUID. The button is left out when that is the issue's first
    // view, which the eye button of the issue shows already.
    const seen = issue.viewpoints.find(({ guid }) => guid === viewpoint);
    return h('li', null, h('small', { class: 'muted' }, by(author, date)), seen && seen !== issue.viewpoints[0] && tool(showIcon, t('issues.comment.show'), () => show({ ...issue, viewpoints: [seen] })), h('p', null, text));
  };
  // The text starts from what was half-written for this issue, and each keystroke goes back into
  // `comments`, so closing the issue or redrawing the list doesn't lose it.
  const commentForm = (issue: Issue) => {
    const text = h('textarea', { class: 'input', rows: 2, value: comments.get(issue.guid) ?? '', placeholder: t('issues.comment'), 'aria-label': t('issues.comment'), 'data-field': `comment.${issue.guid}` });
    text.oninput = () => comments.set(issue.guid, text.value);
    const withView = h('input', { type: 'checkbox' });
    const send = () => {
      const words = text.value.trim();
      if (!words) return text.focus();
      const entry = app.cur();
      // Stays null when the box is not ticked or no model is open; the comment is then stored
      // without a view.
      const view: BcfViewpoint | null = withView.checked && entry ? viewNow(app, entry) : null;
      const { author, at } = person.facts();
      // The stored text goes before `change`, because that redraws at once and the new field is
      // filled from this map.
      comments.delete(issue.guid);
      text.value = '';
      // Comment and view go in together, as one change, tied by the view's GUID. The view is added
      // at the end so that the issue's own view stays first; an issue without views gets it as its
      // first.
      change(issue.guid, { comments: [...issue.comments, { guid: newGuid(), author, date: at, text: words, ...(view && { viewpoint: view.guid }) }], ...(view && { viewpoints: [...issue.viewpoints, view] }) });
    };
    text.onkeydown = (event) => {
      // Enter alone still makes a new line; with Ctrl or Cmd it sends.
      if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) send();
    };
    return h('div', { class: 'issue-comment' }, text, h('div', { class: 'line' }, h('label', { class: 'field check' }, withView, h('span', null, t('issues.comment.view'))), h('span', { class: 'grow' }), h('button', { type: 'button', class: 'button small', onclick: send }, t('issues.comment.add'))));
  };
  // Gives the form in place of the detail while this issue is being edited. `edited` is cleared
  // before `change`, whose redraw would otherwise show the form again.
  const detail = (issue: Issue): Child => {
    const { guid, title, status, description, viewpoints } = issue;
    if (edited === guid) {
      const end = () => {
        edited = '';
        draw();
      };
      return form(issue, {
        button: t('issues.keep'),
        done(fields) {
          edited = '';
          change(guid, fields);
        },
        cancel: end,
      });
    }
    // Takes the first view that has a picture, which need not be the first view: one with a camera
    // but no snapshot is passed over.
    const snapshot = viewpoints.find((view) => view.snapshot)?.snapshot;
    const current = status || 'Open';
    // A status from a file that is not among the four is added as a fifth choice; without it the
    // select would show a status the issue doesn't have.
    const choice = h('select', { class: 'select', 'aria-label': t('issues.field.status'), 'data-field': `status.${guid}` }, [...new Set([...STATUSES, current])].map((each) => h('option', { value: each, selected: each === current }, statusName(each))));
    choice.onchange = () => change(guid, { status: choice.value });
    // "Issue" is the type a new draft starts with, so a badge for it would tell nothing.
    const facts = [issue.type, issue.priority, ...issue.labels].filter((text) => text && text !== 'Issue');
    const again = () => {
      const entry = app.cur();
      if (!entry) return;
      // The new view takes over the GUID of the first one, so comments that point to it still find
      // it. The views after it are kept.
      change(guid, { viewpoints: [{ ...viewNow(app, entry), guid: viewpoints[0]?.guid ?? newGuid() }, ...viewpoints.slice(1)] });
      app.status(t('issues.view.taken'), false, true);
    };
    const remove = () => {
      const said = t('issues.removed', { title: title || t('issues.untitled') });
      // The list as it was, with the removed issue in its place, becomes the undo. `open` is left
      // alone, so taking the removal back shows the issue open again.
      put(issues().filter((each) => each.guid !== guid), { list: issues(), said });
      app.status(said, false, true);
    };
    return h(
      'div',
      { class: 'issue-detail' },
      snapshot && picture(snapshot, title),
      h('div', { class: 'line' }, choice, h('span', { class: 'grow' }), tool(showIcon, t('issues.show'), () => show(issue)), tool(cameraIcon, t('issues.view.again'), again), tool(editIcon, t('issues.edit'), () => {
        edited = guid;
        draw();
        element.querySelector<HTMLElement>('[data-field="draft.title"]')?.focus();
      }), tool(removeIcon, t('issues.remove'), remove)),
      h('small', { class: 'muted' }, by(issue.author, issue.created)),
      facts.length > 0 && h('div', { class: 'issue-facts' }, facts.map((text) => h('span', { class: 'badge' }, text))),
      description && h('p', null, description),
      issue.comments.length > 0 && h('ul', { class: 'issue-comments', 'aria-label': t('issues.comment') }, issue.comments.map((each) => comment(issue, each))),
      commentForm(issue),
    );
  };
  const row = (issue: Issue) => {
    const { guid, title, status, assignedTo } = issue;
    const day = dueDay(issue);
    const late = isLate(issue, today());
    // Who has it and when it is due, joined by a dot, with missing parts left out. An issue that
    // is done says nothing of its due date.
    const more = [assignedTo, day && !isDone(issue) && t(late ? 'issues.late' : 'issues.due', { day: dated(day) })].filter(Boolean).join(' · ');
    return h(
      'li',
      { 'data-issue': guid },
      h(
        'button',
        { type: 'button', class: 'issue-head', 'aria-expanded': String(open === guid), onclick: () => choose(issue) },
        h('b', null, title || t('issues.untitled')),
        h('span', { class: `badge${isDone(issue) ? ' good' : late ? ' warn' : ''}` }, statusName(status || 'Open')),
        more && h('small', { class: late ? 'warn' : 'muted' }, more),
      ),
      open === guid && detail(issue),
    );
  };

  // ---- the list

  const drawFilters = (n: number) => {
    const all = issues();
    // Builds one select from pairs of value and label. A choice is written into `filters` under
    // the same name and redraws the panel, this box included.
    const pick = (name: keyof Filters, label: string, values: readonly (readonly [string, string])[]) => {
      const select = h('select', { class: 'select', id: `issues-${name}`, 'data-field': `filter.${name}` }, values.map(([value, words]) => h('option', { value, selected: filters[name] === value }, words)));
      select.onchange = () => {
        Object.assign(filters, { [name]: select.value });
        draw();
      };
      return h('div', { class: 'property' }, h('label', { for: select.id }, label), select);
    };
    const any = ['', t('issues.filter.any')] as const;
    const those = (values: readonly (string | undefined)[]) => [any, ...[...new Set(values)].filter(Boolean).sort().map((each) => [each!, each!] as const)];
    // Sorting hides nothing, so it doesn't count as an active filter and brings up no badge.
    const active = Object.entries(filters).some(([name, value]) => value && name !== 'sort');
    const box = h(
      'details',
      { class: 'section', open: filtering },
      h('summary', null, t('issues.filter'), active && h('span', { class: 'badge' }, t('issues.filter.on', { n, all: all.length }))),
      pick('status', t('issues.field.status'), [any, ...[...new Set(all.map(({ status }) => status || 'Open'))].map((each) => [each, statusName(each)] as const)]),
      pick('person', t('issues.field.assignedTo'), those(all.map(({ assignedTo }) => assignedTo))),
      pick('label', t('issues.field.labels'), those(all.flatMap(({ labels }) => labels))),
      pick('due', t('issues.field.dueDate'), [any, ...(['late', 'dated', 'none'] as const).map((each) => [each, t(`issues.filter.${each}`)] as const)]),
      pick('sort', t('issues.sort'), [['', t('issues.sort.made')], ['due', t('issues.field.dueDate')], ['person', t('issues.field.assignedTo')], ['label', t('issues.field.labels')], ['status', t('issues.field.status')], ['title', t('issues.field.title')]]),
    );
    // The box is built anew at each redraw; without this note it would fall shut whenever a filter
    // is chosen.
    box.ontoggle = () => (filtering = box.open);
    place.replaceChildren(...(all.length > 1 ? [box] : []));
  };
  const place = h('div');
  const drafting = h('div');
  const list = h('ul', { class: 'issue-list', 'aria-label': t('issues.title') });
  const none = h('p', { class: 'muted issue-none' }, t('issues.none'));
  const name = h('input', { class: 'input', id: 'issues-person', value: person.name, placeholder: t('issues.name.how'), autocomplete: 'name' });
  name.onchange = () => (person.name = name.value);
  const who = h('div', { class: 'property issue-person' }, h('label', { for: name.id }, t('issues.name')), name);
  const empty = h('div', { class: 'empty' }, icon(noneIcon), h('p', null, t('issues.empty')), h('button', { type: 'button', class: 'button', onclick: write }, icon(addIcon, 'small'), t('issues.new')), h('button', { type: 'button', class: 'button', onclick: () => void read() }, icon(openIcon, 'small'), t('issues.open')));
  const element = h('div', { class: 'issues' }, drafting, place, list, none, who, empty);

  // Rebuilds the panel from `ST` and the local state; changes to the list end up here by way of
  // `put`. `keepTyping` is asked before anything is replaced, and the function it gives back runs
  // last, when the new fields are in place.
  const draw = () => {
    const back = keepTyping(element);
    const all = issues();
    const shown = filterSort(all, filters, today());
    const { issueDraft: draft, madeUndo } = ST;
    drawFilters(shown.length);
    drafting.replaceChildren(...(draft ? [draftForm(draft)] : []));
    list.replaceChildren(...shown.slice(0, MOST).map(row));
    list.hidden = !shown.length;
    // Three cases: issues but no match shows `none`, neither issues nor a draft shows `empty`, and
    // otherwise the list or the form speaks for itself.
    none.hidden = !all.length || shown.length > 0;
    who.hidden = !all.length && !draft;
    empty.hidden = all.length > 0 || !!draft;
    save.disabled = !all.length;
    undo.hidden = !madeUndo;
    const label = t('issues.takeback', { said: madeUndo?.said ?? '' });
    undo.setAttribute('aria-label', label);
    undo.dataset.tip = label;
    whole.hidden = viewIsWhole(app);
    // Frees the URLs of pictures that no issue in the list holds, whether it is drawn or not. A
    // removed issue that comes back gets a new URL from `picture`, as its entry is gone from the
    // map.
    for (const [snapshot, url] of pictures) {
      if (all.some(({ viewpoints }) => viewpoints.some((view) => view.snapshot === snapshot))) continue;
      URL.revokeObjectURL(url);
      pictures.delete(snapshot);
    }
    back();
  };

  // ---- files

  const read = async () => {
    const [file] = await app.host.openFile([{ description: t('issues.files'), extensions: ['.bcf', '.bcfzip'] }], false);
    if (!file) return;
    // The list is replaced only after the whole file has been read, so an unreadable one leaves
    // the issues as they were.
    try {
      const { topics, notes } = await readBcf(await file.bytes());
      put(withRead(issues(), topics));
      const [first] = notes;
      app.status([t('bcf.read', { n: topics.length, file: file.name }), first ? t('bcf.read.notes', { n: notes.length, first }) : ''].filter(Boolean).join(' '), notes.length > 0, true);
    } catch (error) {
      app.status(t('bcf.unreadable', { file: file.name, why: wordsOf(error) }), true);
    }
  };
  // Writes the whole list, whatever the filters show. The first model gives the file its name and
  // project GUID: "house.ifc" gives "house" for the name. With no model open these are "model" and
  // an empty string.
  const saveAs = async (version: BcfVersion) => {
    const [entry] = app.models;
    try {
      const w = entry && writerOf(entry);
      const model = entry?.name ?? 'model';
      const bytes = await writeBcf(issues(), { name: model, ifcProject: w?.guidOf(w.index.ofType('IFCPROJECT')[0]) ?? '', date: null }, version);
      const file = await app.host.download(bytes, t('bcf.save.file', { name: model.replace(/\.ifc$/i, '') }), 'application/octet-stream');
      if (file) app.status(t('bcf.saved', { n: issues().length, file }), false, true);
    } catch (error) {
      app.status(t('bcf.save.failed', { why: wordsOf(error) }), true);
    }
  };
  // Goes back one step: `put` without an undo clears it, so there is no redo.
  const takeBack = () => {
    const { madeUndo } = ST;
    if (madeUndo) put(madeUndo.list);
  };

  const save = tool(saveIcon, t('bcf.save'), (from) => menu(from, t('bcf.save'), (['3.0', '2.1'] as const).map((version) => ({ label: t(`bcf.save.${version}`), action: () => void saveAs(version) }))));
  const undo = tool(backIcon, '', takeBack);
  const whole = tool(wholeIcon, t('issues.whole'), () => {
    wholeView(app);
    whole.hidden = true;
  });
  // The first draw has to wait until here, as it touches `save`, `undo` and `whole`, which are
  // constants declared just above.
  draw();
  // Lets code outside the panel ask for a redraw after it has changed `ST.issues`. It is taken
  // away on dispose, so that no call reaches a panel that is gone.
  ST.issuesChanged = draw;
  return {
    element,
    actions: [whole, undo, tool(addIcon, t('issues.new'), write), tool(openIcon, t('issues.open'), read), save],
    dispose: dispose(() => {
      ST.issuesChanged = undefined;
      for (const url of pictures.values()) URL.revokeObjectURL(url);
    }, app.on('visibility', () => (whole.hidden = viewIsWhole(app)))),
  };
}
