/// The office's pens in a dialog: which set and palette the project or the open view draws with, the widths of own sets,
/// whether all prints in black, and two ways of looking: pen colours in the 3D view, and plans as others see colours.

import { readTable, writeTable } from '../../formats/plot-styles/file';
import { builtinTable, type PlotStyleTable } from '../../formats/plot-styles/tables';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import type { Operation } from '../write/operation';
import type { SheetDesk } from './desk';
import { PALETTES, PEN_CLASSES, PEN_SETS } from './drawing/pens';
import { penColors } from './pen-colours';
import { addPrintTable, deletePenSet, deletePrintTable, exportSet, FOLLOW, importSet, resolveBase, savePenSet, setPenChoice, setPrintTable, type PenChoice, type PenSet } from './pen-sets';
import { PRINT_TABLES, styleSheetOf } from './print-style';
import { safeName } from './print-names';
import './sheets.css';

/// What each deficiency makes of red, green and blue.
const SIGHTS = {
  protanopia: '0.567 0.433 0 0 0 0.558 0.442 0 0 0 0 0.242 0.758 0 0 0 0 0 1 0',
  deuteranopia: '0.625 0.375 0 0 0 0.7 0.3 0 0 0 0 0.3 0.7 0 0 0 0 0 1 0',
  tritanopia: '0.95 0.05 0 0 0 0 0.433 0.567 0 0 0 0.475 0.525 0 0 0 0 0 1 0',
  achromatopsia: '0.299 0.587 0.114 0 0 0.299 0.587 0.114 0 0 0.299 0.587 0.114 0 0 0 0 0 1 0',
} as const;
/**
 * Kept outside openPens, as is `painted`, so that a dialog opened again shows what is still in
 * force. It holds a key of SIGHTS, or is empty while the plans are seen unfiltered.
 */
let sight = '';
/**
 * True only while paint has colours standing on the model. The switch takes its state from it, and
 * paint needs it to know whether there is anything to take away.
 */
let painted = false;

/**
 * Everything in `body` is built anew by fill from desk.now after each commit, so the controls keep
 * no state of their own. `error` stands beside `body`, not in it, and a message therefore outlives
 * the rebuilding.
 */
export function openPens(app: HalvynContext, desk: SheetDesk, kit: DrawKit): void {
  const { t, ST } = app;
  const viewKey = ST.openViews?.viewKey() ?? '';
  // Either 'project' or the key of the open view: the two kinds of key that setPenChoice accepts.
  let target = 'project';
  const error = h('p', { class: 'bad', role: 'alert' });
  const body = h('div', { class: 'stack' });
  // Every stored change of this dialog goes through here. The result tells copy whether it may go
  // on to its second step.
  const run = (operation: Operation<object>, label: string, verb = 'model.verb.changed'): boolean => {
    let refused = '';
    const done = kit.commit(operation as Operation, { label: t(label), verb: t(verb), onError: (problem) => (refused = wordsOf(problem)) });
    // A commit that comes to nothing without naming a problem is told as busy. A commit that
    // succeeds clears the last message.
    error.textContent = done ? '' : refused || t('busy.wait');
    // Runs after a refusal too, so that a control which was already turned goes back to the stored
    // value.
    fill();
    return !!done;
  };
  const field = (label: string, control: HTMLElement, note = '') => h('label', { class: 'field' }, h('span', null, t(label)), control, !!note && h('small', null, note));
  // If `value` matches no option, none is marked and the browser shows the first one, which is why
  // the lists here begin with their empty choice.
  const select = (name: string, value: string, all: readonly (readonly [string, string])[], change: (value: string) => void) => {
    const made = h('select', { class: 'select' }, all.map(([key, label]) => h('option', { value: key, selected: key === value }, label)));
    made.setAttribute(`data-ps-${name}`, '');
    made.onchange = () => change(made.value);
    return made;
  };
  const button = (name: string, label: string, act: () => unknown, disabled = false) => {
    const made = h('button', { type: 'button', class: 'button small', disabled, onclick: () => void act() }, t(label));
    made.setAttribute(`data-ps-${name}`, '');
    return made;
  };

  const fill = () => {
    const { pens } = desk.now;
    if (!pens) return;
    // A view without a choice of its own shows both fields empty; the project's choice that
    // choiceFor would fill in is not shown here.
    const choice = (target === 'project' ? pens.project : pens.views.get(viewKey)) ?? { set: '', palette: '' };
    // setPenChoice replaces the whole row, so the other field has to be sent along: changing the
    // palette alone must not lose the set.
    const change = (part: Partial<PenChoice>) => run(setPenChoice(target, { ...choice, ...part }), 'model.ps.what');
    // For the project, empty already reads as following the scale. For a view, empty means no
    // choice of its own, so following needs the separate FOLLOW entry. A project that has FOLLOW
    // stored is shown on the empty entry below.
    const sets: [string, string][] = [
      ['', t(target === 'project' ? 'model.ps.follow' : 'model.ps.none')],
      ...(target === 'project' ? [] : [[FOLLOW, t('model.ps.follow')] as [string, string]]),
      ...Object.keys(PEN_SETS).map((key): [string, string] => [key, t(`model.ps.set.${key}`)]),
      ...pens.own.map(({ id, name }): [string, string] => [id, name]),
    ];
    // Undefined for built-in sets, FOLLOW and empty; only an own set gets the width fields and the
    // delete button.
    const own = pens.own.find(({ id }) => id === choice.set);
    // FOLLOW comes to a set only at some scale, so 1 : 50 is taken for copying and exporting. With
    // no set chosen there is nothing to show: export is disabled, and copy starts from the
    // standard widths.
    const shown = resolveBase(choice, 50, pens.own)?.set;
    const copy = () => {
      const base = shown ?? { name: t('model.ps.set.standard'), mm: PEN_SETS.standard };
      const taken = new Set(pens.own.map(({ name }) => name));
      let name = t('model.ps.copy', { name: base.name });
      // savePenSet refuses a name that another own set has. If the plain copy name is taken, the
      // loop tries it with 2 behind it, then 3, until one is free.
      for (let n = 2; taken.has(name); n++) name = `${t('model.ps.copy', { name: base.name })} ${n}`;
      if (run(savePenSet({ name, mm: base.mm }), 'model.ps.what', 'model.verb.made')) {
        // The id is made inside savePenSet, so the new set is looked up by its name, which the
        // loop above made unique. Choosing it is a second commit, and `choice` still holds then,
        // as the first one writes only the own sets.
        const made = desk.now.pens?.own.find((each) => each.name === name);
        if (made) run(setPenChoice(target, { ...choice, set: made.id }), 'model.ps.what');
      }
    };
    const chooser = h('input', { type: 'file', accept: '.json,application/json', hidden: true });
    chooser.onchange = async () => {
      const read = importSet((await chooser.files?.[0]?.text()) ?? '');
      // Emptied only after the file is read, since this clears the file list as well. Without it,
      // picking the same file again would raise no change event.
      chooser.value = '';
      // The empty id from importSet is left out on purpose: savePenSet makes a new id only where
      // none is given, and would keep an empty string. The set is added but not chosen.
      if (read.ok) run(savePenSet({ name: read.set.name, mm: read.set.mm }), 'model.ps.what', 'model.verb.added');
      else error.textContent = t(`model.ps.bad.${read.error}`);
    };
    body.replaceChildren(
      h(
        'div',
        { class: 'fields' },
        field('model.ps.target', select('target', target, [['project', t('model.ps.target.project')], ...(viewKey ? [[viewKey, ST.views?.anyName(viewKey) || t('model.ps.target.view')] as const] : [])], (value) => ((target = value), fill()))),
        field('model.ps.print', select('print', typeof pens.print === 'object' ? pens.print.name : pens.print, [['', t('model.ps.print.drawn')], ...PRINT_TABLES.map((each) => [each, t(`model.ps.print.${each}`)] as const), ...pens.tables.map(({ name }) => [name, name] as const)], (value) => run(setPrintTable(value), 'model.pens.print'))),
        field('model.ps.set', select('set', choice.set === FOLLOW && target === 'project' ? '' : choice.set, sets, (set) => change({ set }))),
        field('model.ps.palette', select('palette', choice.palette, [['', t('model.ps.none')], ...Object.keys(PALETTES).map((key) => [key, t(`model.ps.pal.${key}`)] as const)], (palette) => change({ palette }))),
      ),
      h(
        'div',
        { class: 'sheet-acts' },
        button('dup', 'model.ps.dup', copy),
        button('export', 'model.ps.export', () => shown && app.guard(() => app.host.download(exportSet(shown), `${safeName(shown.name)}.json`, 'application/json')), !shown),
        button('import', 'model.ps.import', () => chooser.click()),
        !!own && button('delete', 'model.ps.delete', () => run(deletePenSet(own.id), 'model.ps.what', 'model.verb.deleted')),
        chooser,
      ),
      ...(own ? [widths(own)] : []),
      h(
        'div',
        { class: 'sheet-acts' },
        button('styles', 'model.ps.styles', takeTable),
        button('styles-save', 'model.ps.styles.save', () => app.guard(saveTable), !pens.print),
        typeof pens.print === 'object' && button('styles-delete', 'model.ps.styles.delete', () => run(deletePrintTable((pens.print as PlotStyleTable).name), 'model.pens.print', 'model.verb.deleted')),
      ),
      h(
        'div',
        { class: 'fields' },
        h('label', { class: 'field check' }, h('input', { type: 'checkbox', class: 'switch', checked: painted, 'data-pen-3d': '', onchange: (event) => paint((event.target as HTMLInputElement).checked) }), h('span', null, t('model.pens.3d'))),
        field('model.ps.cvd', select('cvd', sight, [['', t('model.ps.cvd.none')], ...Object.keys(SIGHTS).map((each) => [each, t(`model.ps.cvd.${each}`)] as const)], see)),
      ),
    );
  };

  /// Plot style tables travel between programs as CTB and STB files.
  const takeTable = async () => {
    // Stays undefined if no file was picked, which passes without a word; null means that
    // readTable could make nothing of the file, and that is told.
    let table: PlotStyleTable | null | undefined;
    await app.guard(async () => {
      const [file] = await app.host.openFile([{ description: t('model.ps.styles.kind'), extensions: ['.ctb', '.stb'] }]);
      if (file) table = readTable(await file.bytes(), file.name);
    });
    if (table) run(addPrintTable(table), 'model.pens.print', 'model.verb.added');
    else if (table === null) error.textContent = t('model.ps.styles.bad');
  };
  const saveTable = async () => {
    const { printTable } = desk;
    // The desk holds either a whole table or the key of a built-in one, which has to be turned
    // into a table before it can be written.
    const table = typeof printTable === 'object' ? printTable : builtinTable(printTable);
    if (table) await app.host.download(writeTable(table), styleSheetOf(printTable), 'application/octet-stream');
  };

  /// The widths of an own set, in millimetres on paper.
  const widths = (set: PenSet) =>
    h(
      'div',
      { class: 'pen-widths', 'data-ps-edit': '' },
      PEN_CLASSES.map((pen) => {
        const input = h('input', { class: 'input', type: 'number', min: '0.05', max: '2.1', step: '0.01', value: String(set.mm[pen]) });
        // The whole set is saved under its id, so it replaces itself. cleanWidths has the last
        // word on the number: 0.1234 is stored as 0.123, and an emptied field arrives as NaN, for
        // which the standard width is the fallback.
        input.onchange = () => run(savePenSet({ ...set, mm: { ...set.mm, [pen]: input.valueAsNumber } }), 'model.ps.what');
        return field(`model.ps.pen.${pen}`, input);
      }),
    );

  /// Shows the pen colours of the plans on the model, or takes them away.
  const paint = async (on: boolean) => {
    const looks = on ? await ST.viewLooks?.ready() : null;
    const { data } = kit.S;
    const levels = ST.views?.now.levels ?? [];
    const all = new Map(levels.map(({ guid }) => [guid, looks?.pensOf(`plan:${guid}`) ?? []]));
    const colours = kit.pv.looks as unknown as Record<string, string>;
    // The keys are shifted by kit.kb for the viewer: with a kb of 1000, wall 42 is coloured under
    // 1042. The values are still colour names; the next step looks them up in the plan's looks and
    // drops those it lacks.
    const found = on && data ? penColors(all, { levels, walls: data.walls, openings: data.openings }, (id) => kit.kb + id) : new Map<number, string>();
    const shown = new Map([...found].flatMap(([key, name]) => (colours[name] ? [[key, colours[name]] as const] : [])));
    // The viewer is left alone if nothing was painted and nothing is to be.
    if (painted || shown.size) ST.viewer.setColors(shown.size ? shown : null);
    painted = shown.size > 0;
    app.status(t(on ? (shown.size ? 'model.pens.3d.on' : 'model.pens.3d.none') : 'model.pens.3d.off', { n: shown.size }), false, true);
  };
  const see = (kind: string) => {
    sight = kind;
    if (!document.getElementById('sight-filters')) {
      const filters = h('div', { id: 'sight-filters', hidden: true });
      // Each matrix is four rows of five, for red, green, blue and alpha. Under protanopia pure
      // red, 1 0 0, becomes 0.567 0.558 0. The filters are put into the page once and found again
      // by id.
      filters.innerHTML = `<svg>${Object.entries(SIGHTS).map(([name, values]) => `<filter id="sight-${name}" color-interpolation-filters="linearRGB"><feColorMatrix values="${values}"/></filter>`).join('')}</svg>`;
      document.body.append(filters);
    }
    // Only the display of the canvases is filtered, and only of those that exist at this moment.
    for (const canvas of kit.pv.element.querySelectorAll('canvas')) canvas.style.filter = kind ? `url(#sight-${kind})` : '';
  };

  // Has to come after the functions above, which fill uses and which are constants that don't
  // exist earlier.
  fill();
  openDialog({ title: t('model.ps.title'), content: h('div', { class: 'stack' }, h('p', null, t('model.ps.lede')), body, error), buttons: [{ id: 'done', label: t('sheet.close'), kind: 'plain' }] });
}
