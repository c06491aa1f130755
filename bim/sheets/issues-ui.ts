/// The issue register in a dialog: sheets go out under a code, and each issue tells later which of them were new,
/// revised or unchanged, and what has happened to the model since.

import { sha256 } from '../../base/sha256';
import { busy } from '../../shell/busy/busy';
import { openDialog } from '../../shell/dialogs/dialog';
import { icon, iconNames } from '../../shell/icons/icon';
import { h, type Child } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import { nextTurn } from '../ifc/api';
import type { DrawKit } from '../plan/draw/kit';
import type { ProjectViews } from '../views/project-views';
import type { Sheet } from '../views/records/sheets';
import type { Operation } from '../write/operation';
import { today, type SheetDesk } from './desk';
import { allPrints, type ElementPrints } from './element-prints';
import { changelogMarkdown, changelogTable, explainChanges, historyJson, isFull, mergeHistory, nextCode, PURPOSES, readHistory, readHistoryJson, RECORD_KINDS, RECORD_STATES, type FileRecord, type Issue, type LogWords } from './history';
import { changesFor, keptPrints, planFor, printsToKeep, recordIssueOp, setHistoryOp, type ChangesSince, type IssueSpec } from './issue';
import { safeName } from './print-names';
import { byNumber, pagesOf, readReceipts, readSheetOrder, receiptsForIssue, sheetOrder } from './sheet-sets';
import { writeOut } from './write-out-ui';
import './sheets.css';

const [plus, tableIcon] = iconNames('plus', 'table');
/**
 * These two stand in the same variable as the ids of issues. Whatever is neither an issue nor the
 * log shows the form for a new one.
 */
const NEW = 'new';
const LOG = 'log';

/**
 * The dialog keeps its state in the variables below, and fill draws the list and the right-hand
 * side from them and from the history in the model. Handlers change the state or commit a step,
 * then call fill again. Nothing is patched in place but the status line and the marks that tell
 * sets beside the sheets.
 */
export function openIssues(app: HalvynContext, views: ProjectViews, desk: SheetDesk, kit: DrawKit, openSheet: (id: string) => void): void {
  const { t } = app;
  const writer = () => views.writer()!;
  const history = () => readHistory(writer());
  // Opens on the newest issue, which is the last one in the history, or on the form when there is
  // none.
  let chosen = history().issues.at(-1)?.id ?? NEW;
  // True while an issue is being made, which takes several waits; a second click in that time does
  // nothing.
  let working = false;
  // The result is kept with the id of its issue, so it survives a redraw but is never shown under
  // another issue.
  let changes: { of: string; found: ChangesSince } | null = null;
  const status = h('p', { class: 'note', role: 'status' });
  // The bad mark is set anew with each text, so an ordinary message, or an empty one, also clears
  // the look of an earlier error.
  const say = (text: string, bad = false) => {
    status.textContent = text;
    status.classList.toggle('bad', bad);
  };
  const list = h('div', { class: 'set-list' });
  const body = h('div', { class: 'stack' });

  /// What the model's elements are like, read once for each state of it.
  let read: { at: unknown; prints: Promise<ElementPrints> } | null = null;
  const printsNow = (): Promise<ElementPrints> => {
    const at = app.cur()?.editor.revision;
    // The promise is stored before it settles, so the form and an issue started meanwhile share
    // one reading. When the model's revision differs from the stored one, the elements are read
    // again.
    if (read?.at !== at) read = { at, prints: allPrints(writer(), nextTurn) };
    return read!.prints;
  };
  // Commits one step and tells whether it went through. A problem reported by the commit is shown
  // in its own words; a commit that fails without one gets the general text that asks to wait.
  const run = (operation: Operation<object>, label: string, verb: string): boolean => {
    let refused = '';
    const done = kit.commit(operation as Operation, { label, verb: t(verb), onError: (problem) => (refused = wordsOf(problem)) });
    desk.sources.carryOver();
    if (!done) say(refused || t('busy.wait'), true);
    return !!done;
  };

  // What the action returns is dropped, so async functions can be passed as they are. The tip
  // attribute is left out when there is no tip.
  const button = (label: string, act: () => unknown, kind = '', tip = '') => h('button', { type: 'button', class: `button ${kind}`, onclick: () => void act(), ...(tip && { 'data-tip': tip }) }, label);
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
  const input = (value = '', longest = 120, more: { placeholder?: string; type?: string } = {}) => h('input', { class: 'input', value, maxLength: longest, autocomplete: 'off', ...more });
  // The kind serves twice, as a class for the look and as the end of the text's key, so each state
  // of a sheet needs a text of its own under issued.is.
  const state = (kind: string, rev: string) => h('em', { class: `issue-state ${kind}` }, t(`issued.is.${kind}`, { rev }));

  const fill = () => {
    const { issues } = history();
    // Which item is pressed is settled while it is drawn, so a click sets chosen first and then
    // draws everything again. The status is cleared on the way, as it spoke of the item left
    // behind.
    const item = (id: string, name: Child, symbol = '') => h('button', { type: 'button', class: 'item', 'aria-pressed': id === chosen, onclick: () => ((chosen = id), say(''), fill()) }, !!symbol && icon(symbol, 'small'), name);
    // The log is offered only once something was issued. The history runs from old to new, and
    // toReversed gives a copy with the newest on top and leaves the history as it is.
    list.replaceChildren(
      item(NEW, t('issued.new'), plus),
      ...(issues.length ? [item(LOG, t('issued.log'), tableIcon)] : []),
      ...issues.toReversed().map(({ id, code, date }) => item(id, [h('b', null, code), h('span', { class: 'muted' }, date)])),
    );
    // NEW and LOG match no id and fall through to the cases below; so would an id that is no
    // longer in the history.
    const issue = issues.find(({ id }) => id === chosen);
    if (issue) body.replaceChildren(...issueParts(issue));
    else if (chosen === LOG) body.replaceChildren(...logParts());
    else body.replaceChildren(...form());
  };

  // A new issue

  const form = (): HTMLElement[] => {
    const known = history();
    const last = known.issues.at(-1);
    const sheets = sheetOrder(views.now.sheets, readSheetOrder(writer()));
    if (!sheets.length) return [h('p', { class: 'muted' }, t('issued.empty'))];
    // The next code is only a placeholder: left alone, the field's value is empty, and an empty
    // code is passed on.
    const code = input('', 12, { placeholder: nextCode(known) });
    // The purpose of the last issue is chosen beforehand, or 'information' for the very first. The
    // person's name is carried over in the same way.
    const purpose = h('select', { class: 'select' }, PURPOSES.map((each) => h('option', { value: each, selected: each === (last?.purpose ?? 'information') }, t(`issued.purpose.${each}`))));
    const [name, date, by] = [input('', 160), input(today(), 10, { type: 'date' }), input(last?.by ?? '')];
    const note = h('textarea', { class: 'input', rows: 2, maxLength: 4000 });
    const snapshot = h('input', { type: 'checkbox', class: 'switch' });
    // Each row keeps its sheet, its box and a mark that reads … until the comparison is done, so
    // both the comparison and the button can work from this one list.
    const rows = sheets.map((sheet) => {
      const box = h('input', { type: 'checkbox', checked: true });
      const since = h('em', { class: 'muted' }, '…');
      return { sheet, box, since, row: h('li', null, h('label', null, box, h('span', null, nameOf(sheet))), since) };
    });
    const all = h('input', { type: 'checkbox', checked: true, 'aria-label': t('issued.all') });
    all.onchange = () => rows.forEach(({ box }) => (box.checked = all.checked));
    // which of them changed is seen before they go out
    const tell = async () => {
      const prints = await printsNow();
      // Reading the elements can take a while, and the user may have gone to another item or
      // closed the dialog. The rows are then no longer in the page, and the rest is spared.
      if (!rows[0].row.isConnected) return;
      // A trial plan of all sheets; it is read for their states and never written.
      const planned = planFor(writer(), prints).sheets;
      for (const { sheet, since } of rows) {
        const found = planned.find(({ id }) => id === sheet.id);
        // The letter that the sheet carried when it last went out: the newest issue that holds it
        // is asked, not simply the newest issue. With A-1 in the first and third of four issues,
        // the third one's letter is taken. A sheet that never went out gives an empty text.
        const before = known.issues.findLast((each) => each.sheets.some(({ id }) => id === sheet.id))?.sheets.find(({ id }) => id === sheet.id)?.rev ?? '';
        if (found) since.replaceWith(state(found.state, before));
      }
    };
    // Not awaited, so the form can be used while the states are still being worked out.
    void app.guard(tell);
    const go = () => {
      const sheetIds = rows.flatMap(({ sheet, box }) => (box.checked ? [sheet.id] : []));
      if (!sheetIds.length) return say(t('issued.err.nosheets'), true);
      const typed = code.value.trim();
      // Only a typed code is checked against the earlier ones, after trimming, so ' P01 ' counts
      // as P01.
      if (typed && known.issues.some((each) => each.code === typed)) return say(t('issued.err.code', { code: typed }), true);
      return issueNow({ code: typed, purpose: purpose.value as Issue['purpose'], name: name.value.trim(), date: date.value, by: by.value.trim(), note: note.value.trim(), sheetIds }, snapshot.checked);
    };
    return [
      h('div', { class: 'fields' }, field('issued.f.code', code), field('issued.f.purpose', purpose), field('issued.f.date', date), field('issued.f.by', by)),
      field('issued.f.name', name),
      field('issued.f.note', note),
      h('ul', { class: 'set-sheets issue-sheets', 'aria-label': t('issued.f.sheets') }, h('li', null, h('label', null, all, h('b', null, t('issued.all')))), rows.map(({ row }) => row)),
      h('label', { class: 'field check' }, snapshot, h('span', null, t('issued.f.snapshot'))),
      h('div', { class: 'sheet-acts' }, button(t('issued.go'), go, 'primary')),
    ];
  };
  // Joins number and title and skips an empty one, so a sheet with only a number has no trailing
  // space. With neither, it is called untitled.
  const nameOf = ({ number, title }: Pick<Sheet, 'number' | 'title'>) => [number, title].filter(Boolean).join(' ') || t('model.sh.untitled');

  // Wraps make with what the user sees: the lock, the messages and the jump to the new issue.
  const issueNow = async (spec: IssueSpec, copy: boolean) => {
    if (working) return;
    // Asked before the elements are read and a copy is saved, so a full register costs no work.
    // The recording step checks it once more by itself.
    if (isFull(history())) return say(t('issued.err.full', { n: history().issues.length }), true);
    working = true;
    say(t('issued.working'));
    try {
      const issue = await make(spec, copy);
      if (!issue) return say('');
      // Set before fill, which then shows the new issue in place of the form. The message follows
      // last and counts the revised sheets only; those going out for the first time are just part
      // of the total.
      chosen = issue.id;
      fill();
      say(t('issued.issued', { code: issue.code, n: issue.sheets.length, revised: issue.sheets.filter((sheet) => sheet.state === 'revised').length }));
    } catch (error) {
      say(t('issued.err.failed', { why: wordsOf(error) }), true);
    } finally {
      // Runs on success, on an early return and on an error alike; otherwise one failure would
      // block the button until the dialog is opened anew.
      working = false;
    }
  };
  // The order matters: the prints are read, the copy is saved, and only then is the issue planned
  // and recorded. The copy thus shows the model before the issue was written into it, and the
  // issue can name the copy.
  const make = async (spec: IssueSpec, copy: boolean): Promise<Issue | null> => {
    const prints = await busy({ title: t('issued.working') }, printsNow);
    let snapshot: FileRecord | null = null;
    if (copy) {
      const { name, editor } = app.cur()!;
      const bytes = editor.save();
      // With no code typed, the suggested one goes into the file's name.
      const code = spec.code || nextCode(history());
      // The last extension is cut off before the code is added: house.ifc under P01 becomes house
      // - P01.ifc.
      const saved = await app.host.download(bytes, `${safeName(`${name.replace(/\.\w+$/, '')} - ${code}`)}.ifc`, 'application/x-step');
      // No saved file means no issue: this returns before anything is written to the model.
      if (!saved) return null;
      // Taken from the very bytes that were handed over, so that a file found later can be matched
      // with the issue by its size and hash. The name is the one that the host reports back.
      snapshot = { name: saved, bytes: bytes.length, sha256: sha256(bytes) };
    }
    // Planned afresh and not taken from the form's trial, because it now covers only the ticked
    // sheets and carries the code, the date and the copy. The same prints go into the record, for
    // later comparison.
    const issue = planFor(writer(), prints, { ...spec, snapshot });
    return run(recordIssueOp(issue, prints), t('issued.undo', { code: issue.code }), 'model.verb.made') ? issue : null;
  };

  // An issue that went out

  const issueParts = (issue: Issue): HTMLElement[] => {
    const { code, name, purpose, date, by, note, sheets, snapshot } = issue;
    // The issue's sheets as they are in the project today. Those deleted since drop out, so this
    // list can be shorter than the issue's own.
    const own = sheets.flatMap(({ id }) => views.now.sheets.find((sheet) => sheet.id === id) ?? []);
    const receipts = receiptsForIssue(readReceipts(writer()), issue);
    const since = h('span', { class: 'note' });
    // Null until compare has run for this very issue; the sum and the button that selects the
    // elements depend on it.
    const shown = changes?.of === issue.id ? changes.found : null;
    if (shown) {
      const { explained, refs } = explainChanges(shown.elements, history().records, issue);
      // The counts stand first. The part on explained changes is false when there are none and is
      // filtered out, and it names at most twelve references.
      since.textContent = [t('issued.changes.sum', shown.counts), explained > 0 && t('issued.changes.why', { n: explained, refs: refs.slice(0, 12).join(', ') })].filter(Boolean).join(' ');
    }
    const compare = async () => {
      // Null comes from an issue that kept no prints. A failure is turned into null as well, so
      // both end in the same message.
      const found = await busy({ title: t('issued.comparing') }, async () => changesFor(writer(), issue.id, await printsNow())).catch(() => null);
      if (!found) return say(t('issued.err.nochanges'), true);
      // Only stored here; fill builds this issue's parts again, and they pick the result up from
      // there.
      changes = { of: issue.id, found };
      return fill();
    };
    const select = ({ elements: { added, changed } }: ChangesSince) => {
      const w = writer();
      const { keyBase } = app.cur()!.model;
      // Removed elements are left out, since the model has nothing to select for them. A guid that
      // the writer can't find is skipped.
      const ids = [...added, ...changed.map(({ guid }) => guid)].flatMap((guid) => w.productByGuid(guid) ?? []);
      dialog.close();
      // The writer's ids count within one model, while the selection works with keys offset by the
      // model's base: id 42 with a base of 1000 is selected as 1042.
      app.select(ids.map((id) => keyBase + id), { frame: true });
    };
    const write = async () => {
      // Writes the sheets as they are now, not as they were on the day of the issue. What comes
      // back is a step that still has to be committed; without one, nothing is recorded.
      const done = await writeOut(app, desk, { name: [code, name].filter(Boolean).join(' '), out: 'pdf-one' }, own);
      if (done && run(done, t('sset.receipt', { name: code }), 'model.verb.made')) fill();
    };
    // Names, states and letters come from the issue's own record, so they stay as they went out
    // even if a sheet was renamed later. Sheets that still exist are links which close the dialog
    // and open the sheet; the others are plain text. toSorted works on a copy, so the record keeps
    // its order.
    return [
      h('header', { class: 'issue-head' }, h('h3', null, [code, name].filter(Boolean).join(' · ')), h('p', { class: 'muted' }, [t(`issued.purpose.${purpose}`), date, by].filter(Boolean).join(' · ')), !!note && h('p', null, note)),
      h(
        'ul',
        { class: 'set-sheets', 'aria-label': t('issued.f.sheets') },
        sheets.toSorted(byNumber).map((sheet) => h(
          'li',
          null,
          own.some(({ id }) => id === sheet.id) ? h('button', { type: 'button', class: 'link', onclick: () => (dialog.close(), openSheet(sheet.id)) }, nameOf(sheet)) : h('span', null, nameOf(sheet)),
          state(sheet.state, sheet.rev),
          h('b', null, sheet.rev),
        )),
      ),
      h('div', { class: 'sheet-acts' }, button(t('issued.changes'), compare, '', t('issued.changes.tip')), own.length > 0 && button(t('issued.write'), write, '', t('issued.write.tip')), !!shown && shown.counts.changed + shown.counts.added > 0 && button(t('issued.changes.select'), () => select(shown)), since),
      ...(receipts.length || snapshot
        ? [h('ul', { class: 'set-sheets', 'aria-label': t('issued.files') }, [
            ...receipts.map((receipt) => h('li', null, h('span', null, receipt.files.map((each) => each.name).join(', ')), h('em', null, `${receipt.when.slice(0, 16).replace('T', ' ')} · ${t('sset.pages', { n: pagesOf(receipt) })}`))),
            ...(snapshot ? [h('li', { 'data-tip': `SHA-256 ${snapshot.sha256}` }, h('span', null, snapshot.name), h('em', null, t('issued.snapshot')))] : []),
          ])]
        : []),
    ];
  };

  // The change log, and other projects' registers

  const words = (): LogWords => ({
    sheet: t('issued.h.sheet'), title: t('issued.h.title'), current: t('issued.h.current'), issue: t('issued.h.issue'), date: t('issued.h.date'), purpose: t('issued.h.purpose'), name: t('issued.h.name'),
    by: t('issued.f.by'), sheets: t('issued.h.sheets'), revised: t('issued.w.revised'), first: t('issued.w.first'), unchanged: t('issued.w.unchanged'), records: t('issued.h.records'),
    note: t('issued.f.note'), ref: t('issued.h.ref'), kind: t('issued.h.kind'), status: t('issued.h.status'), none: t('issued.none'),
    ...Object.fromEntries([...PURPOSES.map((each) => ['purpose', each]), ...RECORD_KINDS.map((each) => ['kind', each]), ...RECORD_STATES.map((each) => ['status', each])].map(([group, each]) => [`${group}.${each}`, t(`issued.${group}.${each}`)])),
  });
  const take = async () => {
    // Stays empty when no file is picked, and the function then ends quietly.
    let text = '';
    await app.guard(async () => {
      const [given] = await app.host.openFile([{ description: t('issued.title'), extensions: ['.json'] }]);
      text = (await given?.text()) ?? '';
    });
    if (!text) return;
    // The text may be any JSON file, so it is checked before it touches the project; the reason
    // for a refusal picks the message.
    const got = readHistoryJson(text);
    if (!got.ok) return say(t(`issued.err.import.${got.why}`), true);
    // The counts of what is new are split off for the message, so that only the history itself is
    // written.
    const { added, ...merged } = mergeHistory(history(), got.history);
    // History and prints go in as one step, so one undo takes back the whole import. If it is
    // refused, run has already said why.
    if (!run(setHistoryOp(merged, { keepPrints: printsToKeep(writer(), got.prints) }), t('issued.undo.import'), 'model.verb.added')) return;
    fill();
    say(t('issued.imported', { ...added }));
  };
  const keep = () => {
    const known = history();
    // Only issues that kept prints get an entry, under their id, which is the form that an import
    // hands to printsToKeep.
    const prints = Object.fromEntries(known.issues.flatMap(({ id }) => (keptPrints(writer(), id) ? [[id, keptPrints(writer(), id)]] : [])));
    // The model's extension is dropped: house.ifc gives house-issues.json.
    return app.guard(() => app.host.download(historyJson(known, prints), `${safeName(app.cur()!.name.replace(/\.\w+$/, ''))}-issues.json`, 'application/json'));
  };
  const copyLog = async () => {
    await navigator.clipboard.writeText(changelogMarkdown(history(), words()));
    // Comes after the wait, so it is said only once the text is on the clipboard.
    say(t('issued.log.copied'));
  };
  const logParts = (): HTMLElement[] => {
    const { head, rows, log } = changelogTable(history(), words());
    const table = (titles: readonly string[], lines: readonly (readonly string[])[]) => h('table', { class: 'table' }, h('thead', null, h('tr', null, titles.map((title) => h('th', null, title)))), h('tbody', null, lines.map((cells) => h('tr', null, cells.map((cell) => h('td', null, cell))))));
    // The texts for kinds and states of records, by key. The second is called said because status
    // is already the dialog's message line.
    const { kind, status: said } = { kind: (key: string) => t(`issued.kind.${key}`), status: (key: string) => t(`issued.status.${key}`) };
    // The table of sheets and issues comes first; the one of records is left out when there are
    // none.
    return [
      h('div', { class: 'issue-log' }, table(head, rows)),
      ...(log.records.length
        ? [h('div', { class: 'issue-log' }, table([t('issued.h.ref'), t('issued.h.kind'), t('issued.h.issue'), t('issued.h.date'), t('issued.h.title'), t('issued.h.status')], log.records.map((record) => [record.ref, kind(record.kind), record.issueCode, record.date, record.title, said(record.status)])))]
        : []),
      h('div', { class: 'sheet-acts' }, button(t('issued.log.copy'), copyLog), button(t('issued.export'), keep)),
    ];
  };

  // The handlers above close over this constant before it exists. That works because they run only
  // on a click, when it has been set.
  const dialog = openDialog({
    title: t('issued.title'),
    size: 'wide',
    class: 'sheet-sets',
    content: h('div', { class: 'set-desk' }, h('div', { class: 'stack' }, list, button(t('issued.import'), take, 'small')), h('div', { class: 'stack' }, body, status)),
    buttons: [{ id: 'done', label: t('sheet.close'), kind: 'plain' }],
  });
  fill();
}
