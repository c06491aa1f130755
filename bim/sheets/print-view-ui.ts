/// Prints the view that is open on one page, without making a sheet of it: its paper and scale, and how it will look.

import { toSvg } from '../../formats/pdf/svg';
import type { PageSetup } from '../../formats/plot-styles/page-setups';
import { busy } from '../../shell/busy/busy';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { fmtPaper, isMetric } from '../../shell/units/display';
import { displayUnit } from '../core/lengths';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import { annoState } from '../plan/scene/pick-scene';
import { splitKey } from '../views/keys';
import { scalesFor, scaleText } from '../views/records/scales';
import type { Sheet } from '../views/records/sheets';
import { cadFile, cadModel } from './cad';
import type { ComposedSheet } from './compose';
import type { SheetDesk } from './desk';
import { openPageSetups } from './page-setups-ui';
import { isStanding, sizeKey, sizeOf, standingKey } from './papers';
import { writePdf } from './print';
import { safeName } from './print-names';
import { plotNames, type PlotNames } from './page-setups';
import { printSheets, styleSheetOf, type PrintStyle } from './print-style';
import './sheets.css';

const ABOVE = 6; // mm that the view stands above the paper's middle, for the strip below it
const MORE = '\n'; // no name has a line break
/**
 * Kept in the module, so the next print view starts with the paper and the turn of the last one
 * that was written. Scale and page setup are not kept: they start anew each time.
 */
let last: { paper: string; standing: boolean } | null = null;

/// With annotations only on the screen, whether the print shows no more either. Null when nothing is to be printed.
export async function askPrint({ t, ST }: HalvynContext, kit: DrawKit): Promise<'shown' | 'full' | null> {
  // With annotations switched off there is nothing to choose between, so the dialog is skipped.
  if (annoState(ST.drawing?.key ?? kit.annoKey).mode === 'off') return 'full';
  const { closed } = openDialog({
    title: t('annoprint.title'),
    size: 'small',
    content: h('p', null, t('annoprint.body')),
    buttons: [{ id: '', label: t('shell.cancel'), kind: 'plain' }, { id: 'shown', label: t('annoprint.shown'), kind: 'plain' }, { id: 'full', label: t('annoprint.full') }],
  });
  // Only the two printing answers count. Cancel gives an empty text, and that or anything else
  // becomes null.
  const answer = await closed;
  return answer === 'shown' || answer === 'full' ? answer : null;
}

/**
 * The choices live in one object that the fields write to. Each change runs draw, which turns them
 * into a passing sheet, has the desk compose it and shows the result; accept then writes what draw
 * composed last.
 */
export function openPrintView(app: HalvynContext, desk: SheetDesk, kit: DrawKit, key: string, asShown = false): void {
  // This is set on the desk's shared sources, so it has to come before the first draw, and it is
  // put back to false once the dialog has closed.
  desk.sources.asShown = asShown;
  const { t } = app;
  const unit = displayUnit();
  // A key that cannot be split is taken as a schedule, with the whole key as its ref.
  const { kind, ref } = splitKey(key) ?? { kind: 'schedule', ref: key };
  // A ratio of 0 means fitted to the page, and an empty setup means free choices.
  const chosen = { ...(last ?? { paper: isMetric(unit) ? 'a4' : 'letter', standing: false }), ratio: 0, setup: '' };
  /// Scales as large as 1 : 2 are meant for sheets, except where details are drawn.
  const ratioOf = ({ scale: wanted }: PageSetup) => {
    // The setup gives drawing size over real size, and the ratio is its inverse, rounded to four
    // places: 0.01041667 would give 95.99997 and becomes 96, so that it can equal a listed scale.
    // A scale of 0 or none gives 0.
    const ratio = wanted ? Math.round(1e4 / wanted) / 1e4 : 0;
    // A smaller ratio is a larger drawing. Below the second scale of the unit's list the view is
    // fitted instead, but a drafting view keeps its ratio.
    return ratio < scalesFor(unit)[1] && kind !== 'drafting' ? 0 : ratio;
  };
  /// Takes over what a page setup says. Its area and pages are those of sheets.
  const follow = (name: string) => {
    const setup = desk.setupNamed(name);
    // A name that no setup has leaves paper, turn and ratio as they are and clears only the setup.
    chosen.setup = setup?.name ?? '';
    if (setup) Object.assign(chosen, { paper: setup.paper || sizeKey([setup.w, setup.h]), standing: setup.orient === 'portrait', ratio: ratioOf(setup) });
  };
  // This comes after the remembered paper was put in, so the setup of the model wins over it where
  // there is one.
  follow(desk.now.pageSetups.model);
  const title = desk.sources.titleOf({ kind, ref });
  // Makes a sheet record from the present choices, with the view as its only content. It is built
  // anew for each use and has no id or number.
  const sheetNow = (): Sheet => {
    const own = sizeOf(chosen.paper);
    // A paper given by its size stands when its two sides are swapped, 400 by 300 becoming 300 by
    // 400; a named paper has a key of its own for standing.
    const paper = own && chosen.standing ? sizeKey([own[1], own[0]]) : chosen.standing ? standingKey(chosen.paper) : chosen.paper;
    const [w, high] = desk.paperOf({ paper });
    return { id: '', number: '', title, paper, titleBlock: 'strip', fields: {}, views: [{ kind, ref, x: w / 2, y: high / 2 + ABOVE, ratio: chosen.ratio }] };
  };
  // Asked at each use, since the setup can change while the dialog is open.
  const table = () => desk.tableOf(desk.setupNamed(chosen.setup));
  const page = h('div', { class: 'sheet-page print-page' });
  const scale = h('output', { class: 'muted' });
  let composed: ComposedSheet | null = null;
  // Counts the draws, so that each can tell whether a newer one has begun.
  let run = 0;
  const draw = async () => {
    const own = ++run;
    page.classList.add('waits');
    try {
      const made = await desk.compose(sheetNow());
      // Composing takes time and may finish out of order. If the paper is changed twice, the first
      // draw holds 1 while run is 2, and it leaves without touching the page.
      if (own !== run) return;
      composed = made;
      const [shown] = printSheets([made], table());
      const svg = new DOMParser().parseFromString(toSvg(shown), 'image/svg+xml').documentElement;
      // Without its own width and height the drawing takes its size from the page element, whose
      // aspect ratio is that of the sheet.
      svg.removeAttribute('width');
      svg.removeAttribute('height');
      page.style.aspectRatio = `${made.w} / ${made.h}`;
      page.replaceChildren(svg);
      scale.textContent = made.scale;
    } catch (error) {
      scale.textContent = wordsOf(error);
    } finally {
      // This also runs after the early return above, so an overtaken draw must not end the waiting
      // of the newer one.
      if (own === run) page.classList.remove('waits');
    }
  };
  const select = (label: string, all: readonly (readonly [string, string])[], value: string, change: (value: string) => void) => {
    const made = h('select', { class: 'select' }, all.map(([each, name]) => h('option', { value: each, selected: each === value }, name)));
    // The choice is stored first, because draw reads it when it builds the sheet.
    made.onchange = () => {
      change(made.value);
      void draw();
    };
    return h('label', { class: 'field' }, h('span', null, t(label)), made);
  };
  const fields = h('div', { class: 'stack' });
  // Builds all the fields again, because a page setup can change paper, turn and scale at once.
  const fill = () => {
    const { papers, pageSetups } = desk.now;
    // Standing papers are left out, as the turn has its own field.
    const names = Object.keys(papers).filter((each) => !isStanding(each)).map((each): [string, string] => [each, `${desk.paperName(each)} · ${fmtPaper(...papers[each], unit)}`]);
    const own = sizeOf(chosen.paper);
    // A setup may bring a ratio that the unit's list lacks. It is added at the end so that the
    // field can show it, and the set keeps a listed one from appearing twice.
    const scales = [...new Set([...scalesFor(unit), chosen.ratio])];
    fields.replaceChildren(
      select('pset.one', [['', t('pset.free')], ...pageSetups.setups.map(({ name }) => [name, name] as const), [MORE, t('pset.more')]], chosen.setup, (name) => {
        // The page setups open in a dialog of their own and report the picked name later. Until
        // then the fill below puts the list back to the setup that still holds.
        if (name === MORE) openPageSetups(app, desk, kit, chosen.setup, (last) => (follow(last), fill(), void draw()));
        else follow(name);
        fill();
      }),
      select('sheet.paper', own ? [...names, [chosen.paper, fmtPaper(...own, unit)]] : names, chosen.paper, (paper) => (chosen.paper = paper)),
      select('sheet.turn', [['lying', t('sheet.turn.lying')], ['standing', t('sheet.turn.standing')]], chosen.standing ? 'standing' : 'lying', (turn) => (chosen.standing = turn === 'standing')),
      ...(kind === 'schedule' ? [] : [select('sheet.scale', scales.map((ratio) => [String(ratio), ratio ? scaleText(ratio, unit) : t('sheet.scale.fit')] as const), String(chosen.ratio), (value) => (chosen.ratio = Number(value)))]),
    );
  };
  fill();
  void draw();
  void openDialog({
    title: t('sheet.printview.title', { name: title }),
    size: 'wide',
    content: h(
      'div',
      { class: 'print-view' },
      h(
        'div',
        { class: 'stack' },
        fields,
        scale,
      ),
      page,
    ),
    buttons: [{ id: '', label: t('shell.cancel') }, { id: 'dxf', label: t('sheet.print.dxf') }, { id: 'dwg', label: t('sheet.print.dwg') }, { id: 'pdf', label: t('sheet.print.go') }],
    async accept(answer) {
      if (!answer) return true;
      // Composes once more and waits for it, so that the file does not depend on a draw that is
      // still under way.
      await draw();
      if (!composed) return false;
      last = { paper: chosen.paper, standing: chosen.standing };
      const name = title || t('sheet.title');
      // The composed sheet is handed on in its own colours, together with the table. The writers
      // apply the table, so doing it here too would apply it twice.
      await app.guard(() => (answer === 'pdf' ? writePdf(app, [composed!], name, table()) : writeCad(app, { ...composed!, name }, sheetNow(), answer, table(), plotNames(desk.now.pageSetups, undefined, (style) => styleSheetOf(desk.tableOf({ style }))))));
      return true;
    },
  }).closed.then(() => (desk.sources.asShown = false));
}

async function writeCad(app: HalvynContext, composed: ComposedSheet & { name: string }, sheet: Sheet, format: string, table: PrintStyle, plots: PlotNames): Promise<void> {
  // The sheet record goes along in the same place of its list as the composed sheet. One signal
  // serves both steps, so cancelling can stop either.
  const { bytes, ext, mime } = await busy({ title: app.t('sheet.drawing'), cancel: true }, async ({ signal }) => cadFile(await cadModel([composed], { table, of: [sheet], plots, signal }), format, signal));
  const saved = await app.host.download(bytes, `${safeName(composed.name)}.${ext}`, mime);
  if (saved) app.status(app.t('sheet.printed', { name: saved }), false, true);
}
