/// One document of the vault: what it needs, where it is used, its revisions and what happened to it. What it needs can
/// stand on a sheet of the open project, and so can its revision.

import { openDialog } from '../../../shell/dialogs/dialog';
import { lastPart } from '../../../shell/files/host-file';
import { h } from '../../../shell/look/h';
import { momentText } from '../../../shell/texts/dates';
import { commit } from '../../core/commit';
import { standardFor } from '../../core/office/store';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { nextSheet } from '../../sheets/next-sheet';
import { readSheets } from '../../views/records/sheets';
import type { Doc, DocState, VaultEvent } from './log';
import { putOnSheet } from './on-sheets';
import { bom, bomCsv, type BomRow, bomTable, titleBlockValues, whereUsed } from './references';
import type { Vault } from './vault';

/**
 * The order must match the cells of a `bomTable` line, because cells are found by their position
 * here: 'note' is index 9. Each name also completes a text key, `vault.bom.` plus the name.
 */
const COLUMNS = ['item', 'level', 'number', 'name', 'path', 'rev', 'state', 'qty', 'total', 'note'] as const;
/**
 * The order here is the order on the sheet. A name that `COLUMNS` lacks would get index -1, find
 * no cell and be dropped without a word.
 */
const ON_PAPER = ['item', 'number', 'name', 'rev', 'state', 'total', 'note'] as const; // the last ones only where they say something

/// `putBack` is there for who has checked the document out.
export function openDocument(app: HalvynContext, vault: Vault, doc: Doc, putBack: ((rev: string) => Promise<unknown>) | null): void {
  const { t } = app;
  const { docs } = vault;
  // Worked out once on opening; the table, the CSV and the list for a sheet all come from these
  // same rows.
  const rows = bom(docs, doc.id);
  const users = whereUsed(docs, doc.id);
  const state = (name: DocState) => t(`vault.state.${name}`);
  const words = { missing: t('vault.bom.missing'), cycle: t('vault.bom.cycle'), cut: t('vault.bom.cut'), state };
  const head = COLUMNS.map((name) => t(`vault.bom.${name}`));
  // Builds a one-row table just to take its note, so that the dialog words it as the sheet does.
  const noteOf = (row: BomRow) => bomTable([row], words)[0][COLUMNS.indexOf('note')];

  // Gives false for no lines, so that an empty section loses its heading too, and the first call
  // can fall back to a paragraph with `||`. The column for numbers is recognised by its translated
  // heading, so callers must pass that very text.
  const table = (name: string, columns: readonly string[], lines: HTMLElement[]) =>
    lines.length > 0 && h('section', { class: 'stack' }, h('h3', null, t(name)), h('table', { class: 'table folds' }, h('thead', null, h('tr', null, columns.map((column) => h('th', { class: column === t('vault.bom.total') ? 'number' : '' }, column)))), h('tbody', null, lines)));
  // Decides both the heading and the cells of the number column; if the two differed, the cells
  // would shift against their headings.
  const numbered = rows.some(({ number }) => number);
  const needs = rows.map((row) => {
    const name = h('td', { title: row.path ?? row.name }, row.name);
    // Level 1 starts at 0.8rem, and each further level adds 1.6rem: level 3 gets 0.8 + 2 × 1.6 =
    // 4rem.
    name.style.paddingInlineStart = `${0.8 + (row.level - 1) * 1.6}rem`;
    return h('tr', null, name, numbered && h('td', null, row.number), h('td', null, row.rev), h('td', null, row.state && state(row.state)), h('td', { class: 'number' }, String(row.total)), h('td', { class: 'muted' }, noteOf(row)));
  });
  const usedIn = users.map(({ path, rev, state: now }) => h('tr', null, h('td', { title: path }, path), h('td', null, rev), h('td', null, state(now))));
  // Reached only from a button that is made when `putBack` is there, hence the `!`.
  const restore = (rev: string) => {
    dialog.close();
    void putBack!(rev);
  };
  // `toReversed` makes a copy, so the order of the document's own revisions stays as it is.
  const revisions = doc.revs.toReversed().map(({ rev, at, by, approver = '' }) => {
    const back = putBack && h('button', { type: 'button', class: 'button small quiet', onclick: () => restore(rev) }, t('vault.do.restore', { rev }));
    return h('tr', null, h('td', null, rev), h('td', null, momentText(at)), h('td', null, by), h('td', null, approver), h('td', { class: 'number' }, back));
  });
  // A check-in marked `same` has a text of its own instead of the usual one for check-ins.
  const said = (event: VaultEvent) => t(`vault.event.${event.type === 'checkin' && event.same ? 'same' : event.type}`, { rev: String(event.rev ?? ''), to: String(event.to ?? '') });
  const events = vault.history(doc.id).reverse().map((event) => h('tr', null, h('td', null, momentText(event.at)), h('td', null, event.user), h('td', null, said(event)), h('td', null, String(event.note || event.reason || ''))));

  const saveCsv = () => app.guard(async () => {
    // Only the last extension goes: "pump.v2.dwg" becomes "pump.v2", followed by the translated
    // word for the list.
    const saved = await app.host.download(bomCsv(rows, { head, ...words }), `${lastPart(doc.path).replace(/\.[^.]+$/, '')} ${t('vault.bom.file')}.csv`, 'text/csv;charset=utf-8');
    if (saved) note(t('vault.bom.saved', { name: saved }));
  });

  /// The list as it stands on paper: columns in which nothing stands are left out.
  const onPaper = () => {
    const cells = bomTable(rows, words);
    // One filled cell in any row keeps a column. Without numbers and notes, item, name, rev, state
    // and total remain.
    const shown = ON_PAPER.filter((name) => cells.some((line) => line[COLUMNS.indexOf(name)]));
    // Serves headings and rows alike, which keeps them aligned.
    const pick = (line: readonly string[]) => shown.map((name) => line[COLUMNS.indexOf(name)]);
    return { title: t('vault.bom.of', { name: lastPart(doc.path), rev: doc.rev }), head: pick(head), rows: cells.map(pick) };
  };
  const toSheet = async () => {
    const entry = app.cur();
    if (!entry) return note(t('app.why.nomodel'));
    const w = writerOf(entry);
    // Read before the change, since this list later tells which sheet is new.
    const sheets = readSheets(w);
    // The empty value stands for a new sheet; it is the only choice when the project has none.
    const choice = h('select', { class: 'select' }, sheets.map(({ id, number, title }) => h('option', { value: id }, [number, title].filter(Boolean).join(' '))), h('option', { value: '' }, t('vault.sheet.new')));
    const list = h('input', { type: 'checkbox', checked: rows.length > 0, disabled: !rows.length });
    const block = h('input', { type: 'checkbox', checked: true });
    const tick = (box: HTMLElement, name: string) => h('label', { class: 'line' }, box, h('span', null, t(name)));
    const asked = openDialog({
      title: t('vault.sheet.title', { name: lastPart(doc.path) }),
      size: 'small',
      content: h('div', { class: 'stack' }, h('label', { class: 'stack' }, h('span', null, t('vault.sheet.which')), choice), tick(list, 'vault.sheet.list'), tick(block, 'vault.sheet.block')),
      buttons: [{ id: 'put', label: t('vault.sheet.put') }],
    });
    // Ends here when the question is dismissed, or when neither box is ticked.
    if (!(await asked.closed) || (!list.checked && !block.checked)) return;
    // The empty value matches no sheet, so a new one is described, titled after the document
    // without its extension.
    const sheet = sheets.find(({ id }) => id === choice.value) ?? { ...nextSheet(sheets, standardFor(entry).standard.titleBlock.paper), title: lastPart(doc.path).replace(/\.[^.]+$/, '') };
    const values = titleBlockValues(doc, { stateLabel: state });
    // Spreading false adds nothing, so an unticked box leaves its key out altogether.
    const { problem } = await commit(app, putOnSheet(w, { doc: doc.id, sheet, ...(list.checked && { list: onPaper() }), ...(block.checked && { values }) }), { label: lastPart(doc.path), verb: 'vault.sheet.verb' });
    if (problem) return note(problem);
    // Reads the sheets anew after the commit. A chosen sheet is found by its id; a new one is the
    // sheet whose id was not in the earlier list.
    const made = readSheets(writerOf(entry)).find(({ id }) => ('id' in sheet ? id === sheet.id : !sheets.some((each) => each.id === id)));
    // Closes every open vault dialog, this one included, before the sheet is asked for.
    for (const open of document.querySelectorAll<HTMLDialogElement>('dialog.vault[open]')) open.close();
    if (made) app.ST.modelUi?.kit.ask('openSheet', made.id);
  };

  const dialog = openDialog({
    title: doc.path,
    size: 'wide',
    class: 'vault',
    note: ' ',
    content: h(
      'div',
      { class: 'stack' },
      table('vault.bom.title', [t('vault.bom.name'), ...(numbered ? [t('vault.bom.number')] : []), t('vault.bom.rev'), t('vault.bom.state'), t('vault.bom.total'), ''], needs) || h('p', { class: 'muted' }, t('vault.bom.none')),
      table('vault.usedin', [t('vault.col.doc'), t('vault.col.rev'), t('vault.col.state')], usedIn),
      table('vault.revisions', [t('vault.col.rev'), t('vault.col.when'), t('vault.col.by'), t('vault.col.approver'), ''], revisions),
      table('vault.do.history', [t('vault.col.when'), t('vault.col.by'), t('vault.col.what'), t('vault.col.note')], events),
    ),
    buttons: [
      { id: 'close', label: t('shell.close'), kind: 'plain' },
      ...(rows.length ? [{ id: 'csv', label: t('vault.bom.csv'), kind: 'plain' as const }] : []),
      { id: 'sheet', label: t('vault.sheet.go') },
    ],
    // Only 'close' is accepted. The other two answers start their work and return false, as they
    // still report through this dialog's note.
    accept(answer) {
      if (answer === 'csv') void saveCsv();
      else if (answer === 'sheet') void toSheet();
      return answer === 'close';
    },
  });
  // Needs the note element in the dialog's footer; each message replaces the one before.
  const note = (text: string) => void (dialog.element.querySelector<HTMLElement>('footer > .note')!.textContent = text);
}
