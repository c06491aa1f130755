/// Properties of elements out to a spreadsheet and back: which elements to save, and what a table that comes
/// back would change, to look through before it is taken.

import { refuse, Refusal } from '../../../base/refusal';
import { runInSlices } from '../../../base/slices';
import { busy } from '../../../shell/busy/busy';
import { openDialog } from '../../../shell/dialogs/dialog';
import type { HostFile } from '../../../shell/files/host-file';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { classIcon, classLabel } from '../../core/class-names';
import { wordsOf } from '../../core/words-of';
import type { HalvynContext } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { prepareLineIndex } from '../../write/line-index';
import { applyChanges, planSteps, type ChangePlan } from './changes';
import { noteText, reportCsv, valueText, whyText } from './report';
import { elementsTableSteps, kindsOf, LIMITS, readPropsTable, tableToCsv, tableToXlsx } from './table';
import './sheets.css';

const [pickedIcon, downIcon] = iconNames('pointer', 'download');
/**
 * The limit holds for the dialog alone; the plan that is applied and the CSV report keep all their
 * rows.
 */
const SHOWN = 500; // rows of a list
/**
 * The keys are also the values of the format radios and the ending of the saved name, so all three
 * must stay the same words.
 */
const TYPES = {
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  csv: 'text/csv;charset=utf-8',
} as const;

/// The GlobalIds of what is selected in the active model.
export function selectedGuids({ ST, cur, entryOf }: HalvynContext): string[] {
  const entry = cur();
  if (!entry) return [];
  const { api, mid } = entry.editor;
  // A selection key is the model's keyBase plus a line number of its file. The owner must be
  // checked before the subtraction, or a key of another model would be read as some line of this
  // one. Lines without a GlobalId drop out, since their rows couldn't be found again.
  return [...ST.viewer.selection].flatMap((key) => {
    const guid = entryOf(key) === entry && mid !== null ? api.file(mid).attr(key - entry.model.keyBase, 'GlobalId') : null;
    return typeof guid === 'string' && guid ? [guid] : [];
  });
}

// ---- out

export async function saveSheet(app: HalvynContext): Promise<void> {
  const entry = app.cur();
  if (!entry) return;
  const picked = selectedGuids(app);
  const kinds = kindsOf(entry.editor);
  // The radios start at index 0, and their values are indexes into this list. So the selection is
  // preset when there is one, else the most frequent kind.
  const choices = [
    ...(picked.length ? [{ label: t('propsheet.out.picked'), symbol: pickedIcon, guids: picked }] : []),
    ...kinds.map(({ cls, guids }) => ({ label: classLabel(cls, 2), symbol: classIcon(cls), guids })),
  ];
  if (!choices.length) return app.status(t('propsheet.out.none'), true);
  const rows = choices.map(({ label, symbol, guids }, at) =>
    h('label', { class: 'item' }, h('input', { type: 'radio', name: 'sheet-kind', value: String(at), checked: !at }), icon(symbol), h('span', null, label), h('em', null, String(guids.length))),
  );
  const format = (id: string, label: string, checked: boolean) => h('label', null, h('input', { type: 'radio', name: 'sheet-format', value: id, checked }), label);
  const content = h(
    'div',
    { class: 'sheet-out' },
    h('p', { class: 'muted' }, t('propsheet.out.how')),
    h('div', { class: 'choices', role: 'radiogroup', 'aria-label': t('propsheet.out.which') }, rows),
    h('div', { class: 'segments', role: 'radiogroup', 'aria-label': t('propsheet.out.format') }, format('xlsx', t('propsheet.out.xlsx'), true), format('csv', t('propsheet.out.csv'), false)),
  );
  const answer = await openDialog({ title: t('propsheet.out.title'), content, buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'save', label: t('propsheet.out.save') }] }).closed;
  if (answer !== 'save') return;
  // The form is read through its element after the dialog has closed. One radio of each group
  // starts checked, so both lookups find a value.
  const chosen = (name: string) => content.querySelector<HTMLInputElement>(`[name="${name}"]:checked`)?.value ?? '';
  const { label, guids } = choices[Number(chosen('sheet-kind'))];
  const ending = chosen('sheet-format') as keyof typeof TYPES;
  await app.guard(async () => {
    const { table, data } = await busy({ title: t('propsheet.out.busy') }, async () => {
      await prepareLineIndex(entry.ifc.api.file(entry.ifc.mid), nextTurn);
      const made = await runInSlices(elementsTableSteps(entry.editor, guids), nextTurn);
      return { table: made, data: ending === 'xlsx' ? await tableToXlsx(made) : tableToCsv(made) };
    });
    // An entry "House.ifc" with the label "Doors" is saved as "House doors.xlsx".
    const name = `${entry.name.replace(/\.(ifc|ifczip|ifcxml)$/i, '')} ${label.toLowerCase()}.${ending}`;
    const saved = await app.host.download(data, name, TYPES[ending]);
    // The count is of rows made and can be lower than the number beside the choice: a GlobalId
    // that occurs twice gives one row, and one that finds no element gives none.
    if (saved) app.status(t('propsheet.out.done', { file: saved, n: table.rows.length }), false, true);
  });
}

// ---- in

export async function openSheet(app: HalvynContext): Promise<void> {
  const [file] = await app.host.openFile([{ description: t('propsheet.in.files'), extensions: ['.xlsx', '.ods', '.csv', '.txt', '.tsv'] }]);
  if (file) await importFile(app, file);
}

/// Shows what a file would change.
export async function importFile(app: HalvynContext, file: HostFile): Promise<void> {
  const { editor } = app.ST;
  if (!editor) return app.status(t('propsheet.nomodel'), true);
  // Runs twice: the size the host tells can stop a file before it is loaded, but it may be null,
  // which counts as 0, so the bytes are measured afterwards. Exactly 50,000,000 bytes still pass,
  // and the message gets 50 as its number.
  const checkSize = (bytes: number | null) => {
    if ((bytes ?? 0) > LIMITS.bytes) refuse('propsheet.in.toobig', { n: LIMITS.bytes / 1e6 });
  };
  const read = async () => {
    checkSize(file.size);
    const bytes = await file.bytes();
    checkSize(bytes.length);
    const table = await readPropsTable(bytes, file.name);
    await prepareLineIndex(editor.api.file(editor.mid!), nextTurn);
    return runInSlices(planSteps(editor, table), nextTurn);
  };
  // The plan leaves the callback through this property. It stays unset when reading fails, and
  // then no dialog opens.
  const found: { plan?: ChangePlan } = {};
  await app.guard(async () => {
    try {
      found.plan = await busy({ title: t('propsheet.in.busy') }, read);
    } catch (error) {
      // A Refusal, such as the SheetError of readPropsTable, is an expected answer and is shown in
      // its own words; anything else also goes to the console and is put into a general sentence.
      if (!(error instanceof Refusal)) console.warn('[sheets] The table could not be read.', error);
      app.status(error instanceof Refusal ? wordsOf(error) : t('propsheet.in.unread', { why: wordsOf(error) }), true);
    }
  });
  if (found.plan) await review(app, found.plan, file.name);
}

/// The property, with its set below it.
function titleOf(column: string): HTMLElement {
  // Splits at the first dot: "Pset_DoorCommon.FireRating" gives FireRating over Pset_DoorCommon,
  // and "A.b.c" gives b.c over A. "Name" doesn't match, so the whole column is the title.
  const [, set, property] = /^([^.]+)\.(.+)$/.exec(column) ?? [];
  return h('span', { class: 'title' }, property ?? column, set && h('small', { class: 'muted' }, set));
}

async function review(app: HalvynContext, plan: ChangePlan, fileName: string): Promise<void> {
  const { changes, skipped, same } = plan;
  // Counts each GlobalId once: two changes to one wall and one to another are 3 changes in 2
  // elements.
  const elements = new Set(changes.map(({ guid }) => guid)).size;
  // The rows come in already cut to SHOWN, so the last argument must be the full count: of 620
  // changes 500 are drawn, and the line below the table speaks of 120 more.
  const table = (heads: string[], rows: (string | HTMLElement)[][], all: number) => [
    h('table', { class: 'table' }, h('thead', null, h('tr', null, heads.map((head) => h('th', null, t(head))))), h('tbody', null, rows.map((cells) => h('tr', null, cells.map((cell) => h('td', null, cell)))))),
    all > rows.length && h('p', { class: 'muted' }, t('propsheet.in.more', { n: all - rows.length })),
  ];
  const old = (text: string) => h('span', { class: text ? 'old' : 'muted' }, text || t('propsheet.in.empty'));
  // The handler may name saveReport before its declaration, because it reads it only at the click.
  const save = h('button', { type: 'button', class: 'button quiet', onclick: () => void saveReport() }, icon(downIcon, 'small'), t('propsheet.in.report'));
  const saveReport = () => app.guard(() => app.host.download(reportCsv(plan), `${fileName.replace(/\.\w+$/, '')} report.csv`, 'text/csv;charset=utf-8'));
  // The skipped cells start unfolded only when there are no changes, as they are then the only
  // list in the dialog.
  const content = [
    h('p', { class: 'line summary' }, h('span', { class: 'grow' }, [changes.length ? t('propsheet.in.changes', { n: changes.length, elements }) : t('propsheet.in.nothing'), same ? t('propsheet.in.same', { n: same }) : ''].join(' ')), (changes.length > 0 || skipped.length > 0) && save),
    changes.length > 0 &&
      table(
        ['propsheet.col.element', 'propsheet.col.property', 'propsheet.col.old', 'propsheet.col.new'],
        changes.slice(0, SHOWN).map((each) => {
          const note = noteText(each);
          const value = valueText(each.value);
          return [each.name || each.guid, titleOf(each.column), old(valueText(each.old)), h('span', null, value || old(''), note && h('small', { class: 'muted' }, ` ${note}`))];
        }),
        changes.length,
      ),
    skipped.length > 0 &&
      h(
        'details',
        { class: 'section', open: !changes.length },
        h('summary', null, t('propsheet.in.skipped', { n: skipped.length })),
        table(
          ['propsheet.col.element', 'propsheet.col.property', 'propsheet.col.cell', 'propsheet.col.why'],
          skipped.slice(0, SHOWN).map((each) => [each.name || each.guid, titleOf(each.column), each.value, whyText(each)]),
          skipped.length,
        ),
      ),
  ];
  // Without changes there is no apply button, so the check below ends the function and no edit
  // starts.
  const answer = await openDialog({
    title: t('propsheet.in.title', { file: fileName }),
    content,
    size: 'wide',
    class: 'sheet-review',
    buttons: changes.length ? [{ id: 'cancel', label: t('shell.cancel') }, { id: 'apply', label: t('propsheet.in.apply', { n: changes.length }) }] : [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
  }).closed;
  if (answer !== 'apply') return;
  await app.edit((editor) => {
    const { values, elements: touched } = applyChanges(editor, plan, { label: t('propsheet.undo', { file: fileName }) });
    app.status(t('propsheet.in.done', { n: values, elements: touched }), false, true);
  });
}
