/// Sets of sheets in a dialog: which sheets belong to one and in which order, what is wrong with them, and how they are
/// written.

import { openDialog } from '../../shell/dialogs/dialog';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { toSvg } from '../../formats/pdf/svg';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import type { ProjectViews } from '../views/project-views';
import { AXONOMETRY, placedViewTarget, type Sheet } from '../views/records/sheets';
import type { Operation } from '../write/operation';
import { freeName } from '../write/rows';
import { CAD_FORMATS, cadFormat } from './cad';
import { today, type SheetDesk } from './desk';
import { advice, ALL_ID, DEFAULT_NAMING, dropGoneSheets, fileName, orderSet, OUTS, pagesOf, readReceipts, readSets, readSheetOrder, saveSets, setSheetOrder, sheetOrder, type SheetOrder, type SheetSet } from './sheet-sets';
import { openPageSetups } from './page-setups-ui';
import { printSheets } from './print-style';
import { writeOut } from './write-out-ui';
import './sheets.css';

/**
 * The names come back in the order in which they are given, so both lists have to be changed
 * together.
 */
const [warn, grip, bin, plus] = iconNames('alert-triangle', 'grip-vertical', 'trash', 'plus');
const SHOWN = 8; // newest writings
const MORE = '\n'; // no name has a line break

/**
 * The dialog holds little state: the chosen set, and the out settings for all sheets. Everything
 * else is read from the project whenever fill builds the list and the body. A change goes through
 * run, which commits an operation and then fills again, so the fields show what is stored.
 */
export function openSets(app: HalvynContext, views: ProjectViews, desk: SheetDesk, kit: DrawKit, openSheet: (id: string) => void): void {
  const { t } = app;
  let chosen = ALL_ID;
  /// What holds for all sheets together is asked anew each time.
  const all: SheetSet = { id: ALL_ID, name: app.cur()!.name.replace(/\.ifc$/i, ''), sheets: [], out: 'pdf-one' };
  // Stands outside the body, so that a message outlives the rebuilding that fill does.
  const error = h('p', { class: 'bad', role: 'alert' });
  const list = h('div', { class: 'set-list' });
  const body = h('div', { class: 'stack' });

  const ordered = (): Sheet[] => sheetOrder(views.now.sheets, readSheetOrder(views.writer()!));
  // sheets that are gone are left out when reading, and stored so with the person's next change
  const sets = () => dropGoneSheets(readSets(views.writer()!), new Set(views.now.sheets.map(({ id }) => id)));
  // When no stored set is chosen, this is the entry for all sheets, with every sheet of the
  // project in the project's order.
  const now = (): SheetSet => sets().find(({ id }) => id === chosen) ?? { ...all, sheets: ordered().map(({ id }) => id) };
  // Follows the order of the set, not that of the project. A key without a sheet gives nothing,
  // which matters because a set may hold keys that dropGoneSheets lets stay.
  const sheetsOf = ({ sheets }: SheetSet): Sheet[] => sheets.flatMap((id) => views.now.sheets.find((each) => each.id === id) ?? []);
  // Commits one operation. The problem is caught through onError while committing; when nothing
  // was done and no problem was told, the message asks to wait. The fill at the end also runs
  // after a refusal and puts the fields back to the stored values.
  const run = (operation: Operation<object>, label: string, verb = 'model.verb.changed') => {
    let refused = '';
    const done = kit.commit(operation as Operation, { label, verb: t(verb), onError: (problem) => (refused = wordsOf(problem)) });
    desk.sources.carryOver();
    error.textContent = done ? '' : refused || t('busy.wait');
    fill();
  };
  const change = (part: Partial<SheetSet>) => {
    // The entry for all sheets has no stored set, so its settings are kept in memory and last
    // until the dialog is gone.
    if (chosen === ALL_ID) return void (Object.assign(all, part), fill());
    // The whole list is written again with the one set changed. The label still has the old name
    // when the name is what changes, as it is read before the commit.
    run(saveSets(sets().map((set) => (set.id === chosen ? { ...set, ...part } : set))), now().name);
  };
  const add = () => {
    const own = sets();
    const id = freeName('set', own.map((set) => set.id));
    let name = t('sset.new');
    // Numbers start at 2: beside a set with the plain new name the next gets 2 after it, then 3.
    // Only the ids must differ for the code; the names differ for the reader.
    for (let n = 2; own.some((set) => set.name === name); n++) name = `${t('sset.new')} ${n}`;
    // Chosen before the commit, because run fills the dialog at its end and should show the new
    // set. If the commit is refused, fill finds no such id and goes back to all sheets.
    chosen = id;
    run(saveSets([...own, { id, name, sheets: ordered().map((sheet) => sheet.id), out: 'pdf-one' }]), name, 'model.verb.made');
    // Looked up only now, since run has just replaced the fields.
    body.querySelector<HTMLInputElement>('input')?.select();
  };

  const field = (label: string, control: HTMLElement, note = '') => h('label', { class: 'field' }, h('span', null, t(label)), control, !!note && h('small', null, note));
  const button = (label: string, act: () => unknown, kind = 'small') => h('button', { type: 'button', class: `button ${kind}`, onclick: () => void act() }, label);

  const fill = () => {
    const own = sets();
    // The chosen set may have been deleted, or its making refused.
    if (!own.some(({ id }) => id === chosen)) chosen = ALL_ID;
    const set = now();
    list.replaceChildren(
      ...[{ ...all, name: t('sset.all') }, ...own].map(({ id, name }) => h('button', { type: 'button', class: 'item', 'aria-pressed': id === chosen, onclick: () => ((chosen = id), fill()) }, name)),
      h('button', { type: 'button', class: 'item muted', onclick: add }, icon(plus, 'small'), t('sset.add')),
    );
    const sheets = sheetsOf(set);
    const existing = views.existing();
    // Called without issued, so a sheet without a revision is not reported here.
    const found = advice(sheets, {
      // A sheet without views still counts as filled when it has notes of its own.
      empty: (sheet) => !sheet.views.length && !(sheet as Sheet).ownNotes?.length,
      gone: (view) => {
        // An axonometry is never reported as gone. Any other view is when its target has no key,
        // or when the key is not among the existing views; for schedules the second test is left
        // out.
        if (view.kind === AXONOMETRY) return false;
        const target = placedViewTarget(view);
        return !('key' in target) || (view.kind !== 'schedule' && !existing.has(target.key));
      },
    });
    const others = ordered().filter(({ id }) => !set.sheets.includes(id));
    // The prefixes are typed as one text and split at spaces, commas and semicolons, so "a, S;M"
    // is stored as A, S, M. Empty pieces from a trailing comma are dropped when the order is
    // cleaned.
    const order = readSheetOrder(views.writer()!);
    body.replaceChildren(
      ...(chosen === ALL_ID
        ? [
            h(
              'div',
              { class: 'fields' },
              field('sset.order', select(order.by, (['number', 'made', 'prefix'] as const).map((by) => [by, t(`sset.order.${by}`)]), (by) => run(setSheetOrder({ ...order, by: by as SheetOrder['by'] }), t('sset.order')))),
              order.by === 'prefix' && field('sset.order.list', input(order.list.join(', '), (text) => run(setSheetOrder({ ...order, list: text.split(/[\s,;]+/) }), t('sset.order')))),
            ),
          ]
        : [field('sheet.own.name', input(set.name, (name) => change({ name })))]),
      h(
        'div',
        { class: 'set-look' },
        h('ul', { class: 'set-sheets', 'aria-label': t('sset.sheets') }, sheets.map((sheet) => row(sheet, set, found.find(({ sheet: id }) => id === sheet.id)?.kind)), !sheets.length && h('li', { class: 'muted' }, t(views.now.sheets.length ? 'sset.empty' : 'sheet.pdf.none'))),
        preview,
      ),
      ...(chosen !== ALL_ID && others.length
        ? [select('', [['', t('sset.addsheet')], ...others.map((sheet): [string, string] => [sheet.id, nameOf(sheet)])], (id) => id && change({ sheets: [...set.sheets, id] }))]
        : []),
      h(
        'div',
        { class: 'fields' },
        field('sset.out', select(set.out, OUTS.map((out) => [out, t(`sset.out.${out}`)]), (out) => change({ out: out as SheetSet['out'] }))),
        set.out === 'cad' && field('sset.cad', select(cadFormat(set.cad), Object.keys(CAD_FORMATS).map((each) => [each, t(`sset.cad.${each}`)]), (cad) => change({ cad })), t('sset.cad.note')),
        set.out !== 'svg-each' &&
          field('pset.one', select(desk.setupNamed(set.setup)?.name ?? '', [['', t('pset.own')], ...desk.now.pageSetups.setups.map(({ name }) => [name, name] as const), [MORE, t('pset.more')]], (setup) => (setup === MORE ? openPageSetups(app, desk, kit, set.setup, (name) => change({ setup: name })) : change({ setup })))),
        set.out.endsWith('-each') && field('sset.naming', input(set.naming ?? DEFAULT_NAMING, (naming) => change({ naming })), sheets[0] ? fileName(set.naming ?? DEFAULT_NAMING, fieldsOf(sheets[0], set)) : ''),
      ),
      h('div', { class: 'sheet-acts' }, button(t('sset.write'), () => write(set, sheets), 'primary'), chosen !== ALL_ID && button(t('sset.delete'), () => run(saveSets(own.filter(({ id }) => id !== chosen)), set.name, 'model.verb.deleted'), '')),
      receipts(),
    );
    // Not waited for, so the dialog can be used while the first sheet is still being composed.
    void show(sheets[0]);
  };
  // Gives the fields for the example name under the pattern. A missing revision stays undefined,
  // which fileName treats as empty.
  const fieldsOf = ({ number, title, fields }: Sheet, { name }: SheetSet) => ({ number, title, revision: fields.revision, set: name, date: today() });
  // Joins what there is: "A-1 Plan", or just "Plan" for a sheet without a number.
  const nameOf = ({ number, title }: Sheet) => [number, title].filter(Boolean).join(' ') || t('model.sh.untitled');
  const select = (value: string, options: readonly (readonly [string, string])[], take: (value: string) => unknown) => {
    const made = h('select', { class: 'select' }, options.map(([key, label]) => h('option', { value: key, selected: key === value }, label)));
    made.onchange = () => void take(made.value);
    return made;
  };
  // Takes the text when the field is left or confirmed, not at each letter. Otherwise each letter
  // would be committed, and the fill after it would replace the field during typing.
  const input = (value: string, take: (text: string) => void) => h('input', { class: 'input', value, maxLength: 120, autocomplete: 'off', onchange: (event) => take((event.target as HTMLInputElement).value) });

  /// The sheet that is pointed at, as it prints.
  const preview = h('div', { class: 'sheet-page set-preview' });
  let shown = '';
  const show = async (sheet?: Sheet) => {
    // The editor's revision is part of the key, so the same sheet is drawn again once the model
    // has changed, while pointing at it twice costs nothing.
    const key = sheet ? `${sheet.id} ${app.cur()?.editor.revision}` : '';
    if (key === shown) return;
    // Set before the waiting begins, so that a second call for the same sheet returns at once and
    // a call for another one can be noticed below.
    shown = key;
    preview.replaceChildren();
    if (!sheet) return;
    preview.classList.add('waits');
    const [width, high] = desk.paperOf(sheet);
    // The page gets its shape before the drawing is ready.
    preview.style.aspectRatio = `${width} / ${high}`;
    const [list] = printSheets([await desk.compose(sheet)], desk.printTable);
    // The pointer may have moved on during composing. A drawing that is no longer wanted is
    // dropped, and the newer call ends the waiting.
    if (shown !== key) return;
    preview.classList.remove('waits');
    const svg = new DOMParser().parseFromString(toSvg(list), 'image/svg+xml').documentElement;
    svg.removeAttribute('width');
    svg.removeAttribute('height');
    preview.replaceChildren(svg);
  };

  // Shared by all rows, since the browser does not let a row read the dragged data while something
  // is held over it. Empty means that no row is being dragged.
  let dragged = '';
  const row = (sheet: Sheet, set: SheetSet, problem?: string) => {
    // The list of all sheets follows the project's order, so its rows can be neither dragged nor
    // taken out.
    const own = chosen !== ALL_ID;
    // Puts the dragged sheet in front of this row. The place is looked up after taking it out, as
    // that shifts the rest: with A, B, C and A dropped on C, B and C are left, C is at 1, and the
    // result is B, A, C.
    const before = (id: string) => {
      const left = set.sheets.filter((key) => key !== id);
      run(saveSets(orderSet(sets(), set.id, left.toSpliced(left.indexOf(sheet.id), 0, id))), set.name);
    };
    const made = h(
      'li',
      { draggable: own, onpointerenter: () => void show(sheet) },
      own && icon(grip, 'small'),
      h('button', { type: 'button', class: 'link', onclick: () => (dialog.close(), openSheet(sheet.id)) }, nameOf(sheet)),
      !!problem && h('span', { class: 'set-problem', 'data-tip': t(`sset.advice.${problem}`) }, icon(warn, 'small'), t(`sset.advice.${problem}`)),
      h('em', null, sheet.fields.revision ?? ''),
      own && h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sset.take'), 'data-tip': t('sset.take'), onclick: () => change({ sheets: set.sheets.filter((id) => id !== sheet.id) }) }, icon(bin, 'small')),
    );
    // Unlike focus, this event rises from the buttons within the row, so the preview also follows
    // the keyboard.
    made.addEventListener('focusin', () => void show(sheet));
    made.ondragstart = () => (dragged = sheet.id);
    // A browser allows a drop only where this event is prevented. A row refuses itself and
    // anything that is not a row.
    made.ondragover = (event) => void (dragged && dragged !== sheet.id && event.preventDefault());
    made.ondrop = (event) => {
      event.preventDefault();
      // The row must differ from the dragged one, or it would be missing from the list in which
      // before looks for its place.
      if (set.sheets.includes(dragged) && dragged !== sheet.id) before(dragged);
      dragged = '';
    };
    return made;
  };
  // Gives an empty text when there are none, because replaceChildren would write false out as a
  // word.
  const receipts = () => {
    // Receipts are stored with the newest last, so they are turned round before the first few are
    // taken.
    const written = readReceipts(views.writer()!).toReversed();
    return (
      !!written.length &&
      h(
        'details',
        { class: 'section' },
        h('summary', null, t('sset.receipts')),
        h('ul', { class: 'set-sheets' }, written.slice(0, SHOWN).map((receipt) => h('li', null, h('span', null, `${receipt.when.slice(0, 16).replace('T', ' ')} · ${receipt.set}`), h('em', null, t('sset.pages', { n: pagesOf(receipt) }))))),
      )
    ) || '';
  };

  const write = async (set: SheetSet, sheets: Sheet[]) => {
    if (!sheets.length) return void (error.textContent = t('sset.empty'));
    // The result is an operation that stores the receipt. Without one nothing is committed.
    const receipt = await writeOut(app, desk, set, sheets);
    if (receipt) run(receipt, t('sset.receipt', { name: set.name }), 'model.verb.made');
  };

  const dialog = openDialog({ title: t('sset.title'), size: 'wide', class: 'sheet-sets', content: h('div', { class: 'set-desk' }, list, h('div', { class: 'stack' }, body, error)), buttons: [{ id: 'done', label: t('sheet.close'), kind: 'plain' }] });
  // Comes last because fill uses constants declared further down than itself, such as preview, row
  // and receipts, which cannot be read before their declarations have run.
  fill();
}
