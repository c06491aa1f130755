/// The project's page setups in a dialog: their list, and what each says of paper, scale and pages.

import { cleanSetup, copySetups, setupsFromFile, type PageSetup } from '../../formats/plot-styles/page-setups';
import type { PlotSettingsObject } from '../../formats/dwg/objects';
import { openDialog } from '../../shell/dialogs/dialog';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { displayUnit } from '../core/lengths';
import type { HalvynContext } from '../core/state';
import { getDisplayUnits, lenMark, parseLen } from '../core/units';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import { cadReader } from '../underlay/cad-reader';
import { readScale, scalesFor, scaleText } from '../views/records/scales';
import type { Operation } from '../write/operation';
import type { SheetDesk } from './desk';
import { deletePageSetup, savePageSetup, setViewSetup, takePageSetups } from './page-setups';
import { OWN, isStanding } from './papers';
import { PRINT_TABLES } from './print-style';
import './sheets.css';

const REDUCED = [1, 2, 4]; // sheets are printed smaller, too

/// Opens with the setup of a name chosen. `closed` hears of the one that was chosen last.
export function openPageSetups(app: HalvynContext, desk: SheetDesk, kit: DrawKit, first = '', closed?: (name: string) => void): void {
  const { t } = app;
  const [unit, units] = [displayUnit(), getDisplayUnits()];
  let chosen = first;
  // Kept outside `body`, so a message outlives the rebuilding of the form.
  const error = h('p', { class: 'bad', role: 'alert' });
  const list = h('div', { class: 'set-list' });
  const body = h('div', { class: 'stack' });
  // Every change to the project goes through here. The result tells callers whether to move
  // `chosen`. A commit that fails without naming a problem is shown as busy, and a successful one
  // clears the last message.
  const run = (operation: Operation<object>, label: string, verb = 'model.verb.changed'): boolean => {
    let refused = '';
    const done = kit.commit(operation as Operation, { label, verb: t(verb), onError: (problem) => (refused = wordsOf(problem)) });
    desk.sources.carryOver();
    error.textContent = done ? '' : refused || t('busy.wait');
    return !!done;
  };
  // A function, not a value, because the setups must be read again after each commit.
  const all = () => desk.now.pageSetups;
  // Names are compared without regard to case: if "Plan" and "plan 2" are taken, a wanted "Plan"
  // becomes "Plan 3".
  const freeName = (wanted: string) => {
    let name = wanted;
    for (let n = 2; all().setups.some((each) => each.name.toLowerCase() === name.toLowerCase()); n++) name = `${wanted} ${n}`;
    return name;
  };
  const add = () => {
    // A new setup copies the chosen one; with none chosen it starts on A3, fitted to the paper.
    const like = all().setups.find(({ name }) => name === chosen);
    const { papers } = desk.now;
    const setup = cleanSetup({ ...(like ?? { paper: 'a3', scale: null }), name: freeName(like?.name ?? t('pset.new')) }, papers)!;
    // The empty second argument means that no existing setup is being replaced, whereas `change`
    // passes the old name there.
    if (!run(savePageSetup(setup, '', papers), setup.name, 'model.verb.made')) return;
    chosen = setup.name;
    fill();
    // Works only after `fill`, which builds the new form; its first input is the name, ready to be
    // typed over.
    body.querySelector('input')?.select();
  };

  const field = (label: string, control: HTMLElement, note = '') => h('label', { class: 'field' }, h('span', null, t(label)), control, !!note && h('small', null, note));
  const select = (value: string, options: readonly (readonly [string, string])[], take: (value: string) => void) => {
    const made = h('select', { class: 'select' }, options.map(([key, label]) => h('option', { value: key, selected: key === value }, label)));
    made.onchange = () => take(made.value);
    return made;
  };
  // Listens to `change`, not to each keystroke, so a half-typed name or length is never committed.
  const input = (value: string, take: (text: string) => void) => h('input', { class: 'input', value, maxLength: 64, autocomplete: 'off', onchange: (event) => take((event.target as HTMLInputElement).value) });
  const check = (label: string, checked: boolean, take: (on: boolean) => void) =>
    h('label', { class: 'field check' }, h('input', { type: 'checkbox', class: 'switch', checked, onchange: (event) => take((event.target as HTMLInputElement).checked) }), h('span', null, t(label)));

  // The controls hold on to the `setup` they were built from, and each change writes that whole
  // setup with one part replaced. The form must therefore be rebuilt after a change, or the next
  // one would bring back old values.
  const form = (setup: PageSetup) => {
    const { papers, pens, pageSetups } = desk.now;
    const change = (part: Partial<PageSetup>) => {
      // Saved under the old name, so that a new name renames it. The choice follows the trimmed
      // name, and a blank one leaves the choice where it was.
      if (run(savePageSetup({ ...setup, ...part }, setup.name, papers), part.name ?? setup.name)) chosen = part.name?.trim() || chosen;
      // Runs after a refusal too, which puts the stored values back into the controls.
      fill();
    };
    const length = (value: number, take: (mm: number) => void) =>
      input(lenMark(value, units), (text) => {
        const mm = parseLen(text, units);
        // Nothing is committed or rebuilt here, so the typed text stays for correcting.
        if (mm === null) error.textContent = t('pset.err.length');
        else take(mm);
      });
    // Papers that `isStanding` picks out are left out, since the way a sheet is turned has its own
    // control.
    const sizes = Object.keys(papers).filter((each) => !isStanding(each)).map((each): [string, string] => [each, desk.paperName(each)]);
    // A setup stores paper over model, while the list goes by the ratio: 0.01 becomes "100".
    // Rounding to four decimals lets a stored 1/48 match "48" in spite of floating point. "0"
    // stands for fitting to the paper, which is stored as null.
    const scaleKey = setup.scale === null ? '0' : String(Math.round(1e4 / setup.scale) / 1e4);
    // The setup's own scale is added at the end, so that an unusual one such as 1:37 can still be
    // shown as selected. The set drops the doubles.
    const scales = [...new Set(['0', ...REDUCED.map(String), ...scalesFor(unit).filter((ratio) => ratio > 0).map(String), scaleKey])];
    // The four numbers are left, bottom, right and top, each with its own input.
    const corners = setup.window.map((value, i) =>
      length(value, (mm) => {
        // `with` makes a copy, so the stored window isn't altered outside a commit. It returns a
        // plain array, hence the cast.
        const window = setup.window.with(i, mm) as unknown as PageSetup['window'];
        change({ window });
      }),
    );
    // Some entries are false when their control doesn't apply: offsets show only without centring,
    // overlap and skipping only with tiling. Choosing the window area while its right side isn't
    // beyond its left sets it to the whole paper, [0, 0, w, h]. A setup without a named paper gets
    // an extra option that shows its size.
    return [
      h(
        'div',
        { class: 'fields' },
        field('sheet.own.name', input(setup.name, (name) => change({ name }))),
        field('sheet.paper', select(setup.paper, [...(setup.paper ? [] : [['', `${lenMark(setup.w, units)} × ${lenMark(setup.h, units)}`] as const]), ...sizes], (paper) => change({ paper }))),
        field('sheet.turn', select(setup.orient, [['landscape', t('sheet.turn.lying')], ['portrait', t('sheet.turn.standing')]], (orient) => change({ orient: orient as PageSetup['orient'] }))),
        field('sheet.scale', select(scaleKey, scales.map((each) => [each, each === '0' ? t('sheet.scale.fit') : scaleText(Number(each), unit)]), (value) => change({ scale: value === '0' ? null : 1 / (readScale(value) ?? 1) })), t('pset.scale.note')),
        field('pset.area', select(setup.area, (['page', 'extents', 'window'] as const).map((area) => [area, t(`pset.area.${area}`)]), (area) => change({ area: area as PageSetup['area'], ...(area === 'window' && setup.window[2] <= setup.window[0] && { window: [0, 0, setup.w, setup.h] }) }))),
        field('pset.style', select(setup.style, [['', t('pset.style.project')], ...PRINT_TABLES.map((each) => [each, t(`model.ps.print.${each}`)] as const), ...(pens?.tables ?? []).map(({ name }) => [name, name] as const)], (style) => change({ style }))),
      ),
      setup.area === 'window' && h('div', { class: 'fields' }, corners.map((control, i) => field(`pset.window.${i}`, control))),
      h(
        'div',
        { class: 'fields' },
        check('pset.center', setup.center, (center) => change({ center })),
        check('pset.tile', setup.tile, (tile) => change({ tile })),
        !setup.center && field('pset.ox', length(setup.ox, (ox) => change({ ox }))),
        !setup.center && field('pset.oy', length(setup.oy, (oy) => change({ oy }))),
        setup.tile && field('pset.overlap', length(setup.overlap, (overlap) => change({ overlap }))),
        setup.tile && check('pset.skip', setup.skipEmpty, (skipEmpty) => change({ skipEmpty })),
        check('pset.model', pageSetups.model === setup.name, (on) => (run(setViewSetup(on ? setup.name : '', papers), setup.name), fill())),
      ),
      h('div', { class: 'sheet-acts' }, h('button', { type: 'button', class: 'button', onclick: () => (run(deletePageSetup(setup.name, papers), setup.name, 'model.verb.deleted'), fill()) }, t('pset.delete'))),
    ];
  };

  // Draws the list and the form anew from the stored setups. If the chosen name is gone, as after
  // a deletion, the first setup takes its place, or the empty name when none are left.
  const fill = () => {
    const { setups } = all();
    const now = setups.find(({ name }) => name === chosen) ?? setups.at(0);
    chosen = now?.name ?? '';
    list.replaceChildren(
      ...setups.map(({ name }) => h('button', { type: 'button', class: 'item', 'aria-pressed': name === chosen, onclick: () => ((chosen = name), fill()) }, name)),
      h('button', { type: 'button', class: 'item muted', onclick: add }, icon('plus', 'small'), t('pset.add')),
      h('button', { type: 'button', class: 'item muted', onclick: () => void takeFile() }, icon('file-vector', 'small'), t('pset.take')),
    );
    // False entries must be filtered out, because `replaceChildren` would write them as the text
    // "false".
    body.replaceChildren(...(now ? form(now).filter((each) => !!each) : [h('p', { class: 'muted' }, t('pset.none'))]));
  };

  /// The setups that a drawing of a CAD program carries.
  const takeFile = () =>
    app.guard(async () => {
      const [file] = await app.host.openFile([{ description: t('pset.take.kind'), extensions: ['.dwg', '.dxf'] }]);
      // Leaves quietly if no file was picked or no reader is available.
      if (!file || !cadReader.read) return;
      const { layouts, objects } = await cadReader.read(file, /\.dxf$/i.test(file.name) ? 'dxf' : 'dwg');
      const { papers } = desk.now;
      // Setups from the file are matched against this shorter list, without the papers that
      // `isStanding` picks out or whose key starts with `OWN`. Saving still gets the full list.
      const listed = Object.fromEntries(Object.entries(papers).filter(([key]) => !isStanding(key) && !key.startsWith(OWN)));
      const found = setupsFromFile(layouts, objects.filter((each): each is PlotSettingsObject => each.type === 'PLOTSETTINGS').map(({ plot }) => plot), listed);
      // Asked here only for the names that would be new; the writing is left to `takePageSetups`
      // below.
      const { added } = copySetups(all(), found, papers);
      // Tells a file whose setups are all known from one that has none.
      if (!added.length) return void (error.textContent = t(found.length ? 'pset.take.known' : 'pset.take.none', { name: file.name }));
      // The first of the new setups becomes the chosen one, but only if the commit went through.
      if (run(takePageSetups(found, papers), file.name, 'model.verb.added')) chosen = added[0];
      fill();
    });

  fill();
  // The dialog gets `list` and `body` themselves, so later fills show in it without opening it
  // again. `chosen` is read at closing and may be empty if no setup is left.
  void openDialog({ title: t('pset.title'), size: 'wide', class: 'sheet-sets', content: h('div', { class: 'set-desk' }, list, h('div', { class: 'stack' }, body, error)), buttons: [{ id: 'done', label: t('sheet.close'), kind: 'plain' }] }).closed.then(() => closed?.(chosen));
}
