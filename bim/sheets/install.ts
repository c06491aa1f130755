/// Sheets: views laid out on paper with a title block, and their PDF. The editor is loaded when it is first opened.

import { dispose, type Dispose } from '../../base/dispose';
import type { AssistantControl } from '../core/assistant/control';
import { standardFor } from '../core/office/store';
import type { HalvynContext } from '../core/state';
import type { SheetDesk } from './desk';
import type { SheetEditor } from './editor/editor-ui';
import { nextSheet } from './next-sheet';
import { viewPictureTool } from './view-picture-tool';

/**
 * Everything that this registers, the commands, their places in the ribbon, the assistant's
 * picture tool and the listener, goes through one dispose call, and the caller gets a single
 * Dispose back. The dialogs' modules are imported inside the run functions, so installing loads
 * none of them. Most of them wait for their module and the desk together and are then handed the
 * same desk.
 */
export function install(app: HalvynContext): Dispose {
  const { ST, t } = app;
  // Read on each call and not kept, because ST.modelUi may still be missing at install; the
  // listener at the end checks for that too.
  const kit = () => ST.modelUi!.kit;
  // The promise is kept and not the finished desk, so two commands started close together wait for
  // the same one and don't build two.
  let desk: Promise<SheetDesk> | null = null;
  let editor: Promise<SheetEditor> | null = null;
  // The last argument is a function that the desk can call for a text filler. The code for
  // calculated documents is imported only then, and the source is awaited once, so the function
  // handed back can fill any number of texts from it without waiting again.
  const theDesk = () => (desk ??= import('./desk').then(({ SheetDesk: Desk }) => new Desk(app, ST.views!, kit, async () => {
      const [{ calculated }, { docSource }] = await Promise.all([import('./documents/calculated'), import('./documents/source')]);
      const source = await docSource(app, ST.views!);
      return (text) => calculated(text, source);
    })));
  const theEditor = () =>
    (editor ??= Promise.all([import('./editor/editor-ui'), theDesk()]).then(
      ([{ createSheetEditor }, made]) => createSheetEditor(app, ST.views!, kit, made),
      (error: unknown) => {
        // A failed load must not stay in the variable: ??= would hand the same rejected promise to
        // each later call. Emptied, it lets the next opening start over, while the throw still
        // tells the present caller.
        editor = null;
        throw error;
      },
    ));
  // No views yet counts as no sheets, so the checks below can ask for the length without a test of
  // their own.
  const sheets = () => ST.views?.now.sheets ?? [];
  // The reason why a command can't run, as text; an empty text means that nothing stands in the
  // way. That is what lets the checks below be chained with ||.
  const why = () => (app.cur() ? '' : t('app.why.nomodel'));

  // The missing model is named first; whether a view is shown is asked only when there is a model.
  const noView = () => why() || (ST.openViews?.shown() ? '' : t('sheet.printview.none'));
  const printView = () =>
    app.guard(async () => {
      // Module and desk load side by side, and the question comes after both, so nothing is left
      // to wait for once it is answered.
      const [{ askPrint, openPrintView }, made] = await Promise.all([import('./print-view-ui'), theDesk()]);
      const as = await askPrint(app, kit());
      // No answer opens nothing. Otherwise only 'shown' gives true as the last argument, and any
      // other answer gives false.
      if (as) openPrintView(app, made, kit(), ST.openViews!.shown()!, as === 'shown');
    });

  // The result says at once whether the sheet exists, not whether the editor is open: loading and
  // opening go on afterwards under guard. An unknown id gives false and loads nothing.
  const openSheet = (id: string, flash?: number): boolean => {
    const sheet = sheets().find((each) => each.id === id);
    if (!sheet) return false;
    void app.guard(async () => (await theEditor()).open(sheet, flash));
    return true;
  };
  // Gets openSheet along, so that a sheet can be opened from the dialog without the dialog knowing
  // the editor.
  const openSets = () =>
    app.guard(async () => {
      const [{ openSets: open }, made] = await Promise.all([import('./sets-ui'), theDesk()]);
      open(app, ST.views!, made, kit(), openSheet);
    });
  const openIssues = () =>
    app.guard(async () => {
      const [{ openIssues: open }, made] = await Promise.all([import('./issues-ui'), theDesk()]);
      open(app, ST.views!, made, kit(), openSheet);
    });

  const openDrawingSet = () =>
    app.guard(async () => {
      const [{ openDrawingSet: open }, made] = await Promise.all([import('./drawing-set-ui'), theDesk()]);
      open(app, ST.views!, made, kit(), () => void openSets());
    });

  // Keeps the extension below to a single time, however often 'active' is heard.
  let joined = false;
  return dispose(
    app.commands.add({
      id: 'sheet.new',
      label: 'sheet.new',
      tip: 'sheet.new.tip',
      icon: 'file-plus',
      why,
      // The sheets and the office standard's paper are read when the command runs, after the
      // editor has loaded, so the new sheet follows the list as it is then.
      run: () => app.guard(async () => (await theEditor()).open(nextSheet(sheets(), standardFor(app.cur()).standard.titleBlock.paper))),
    }),
    app.commands.add({ id: 'sheet.drawingset', label: 'dset.command', tip: 'dset.tip', icon: 'files', why, run: openDrawingSet }),
    app.commands.add({ id: 'sheet.sets', label: 'sset.command', tip: 'sset.tip', icon: 'printer', why: () => why() || (sheets().length ? '' : t('sheet.pdf.none')), run: openSets }),
    app.commands.add({ id: 'project.documents', label: 'docs.command', tip: 'docs.tip', icon: 'file-text', why, run: () => app.guard(async () => {
      const [{ openDocuments }, made] = await Promise.all([import('./documents/documents-ui'), theDesk()]);
      openDocuments(app, ST.views!, made, kit());
    }) }),
    app.commands.add({ id: 'project.handover', label: 'handover.command', tip: 'handover.tip', icon: 'package', why, run: () => app.guard(async () => (await import('./handover-ui')).openHandover(app, ST.views!, kit())) }),
    app.commands.add({ id: 'sheet.issues', label: 'issued.command', tip: 'issued.tip', icon: 'send', why: () => why() || (sheets().length ? '' : t('sheet.pdf.none')), run: openIssues }),
    app.commands.add({ id: 'view.print', label: 'sheet.printview', tip: 'sheet.printview.tip', icon: 'file-type-pdf', keys: 'Ctrl+P', why: noView, run: printView }),
    app.commands.add({ id: 'view.cad', label: 'sheet.cadview', tip: 'sheet.cadview.tip', icon: 'file-vector', why: noView, run: printView }),
    app.commands.add({
      id: 'sheet.pens',
      label: 'model.ps.title',
      tip: 'model.ps.tip',
      icon: 'pencil',
      why,
      run: () => app.guard(async () => {
        const [{ openPens }, made] = await Promise.all([import('./pens-ui'), theDesk()]);
        openPens(app, made, kit());
      }),
    }),
    app.commands.add({
      id: 'sheet.setups',
      label: 'pset.command',
      tip: 'pset.tip',
      icon: 'settings',
      why,
      run: () => app.guard(async () => {
        const [{ openPageSetups }, made] = await Promise.all([import('./page-setups-ui'), theDesk()]);
        openPageSetups(app, made, kit());
      }),
    }),
    app.commands.add({
      id: 'sheet.positions',
      label: 'model.sp.command',
      tip: 'model.sp.command.tip',
      icon: 'layout-grid',
      // A model alone is not enough here: with no sheets the command gives the same reason as
      // those for sets and issues.
      why: () => why() || (sheets().length ? '' : t('sheet.pdf.none')),
      run: () => app.guard(async () => {
        const [{ openApplyPositions }, made] = await Promise.all([import('./positions-ui'), theDesk()]);
        openApplyPositions(app, ST.views!, made, kit());
      }),
    }),
    app.ribbon.add({ id: 'sheet.new', group: 'sheets', big: true }),
    app.ribbon.add({ id: 'sheet.drawingset', group: 'sheets', big: true }),
    app.ribbon.add({ id: 'sheet.positions', group: 'sheets' }),
    app.ribbon.add({ id: 'sheet.sets', group: 'issue', big: true }),
    app.ribbon.add({ id: 'sheet.issues', group: 'issue', big: true }),
    app.ribbon.add({ id: 'view.print', group: 'issue' }),
    app.ribbon.add({ id: 'project.documents', group: 'issue' }),
    app.ribbon.add({ id: 'project.handover', group: 'issue' }),
    app.ribbon.add({ id: 'view.cad', group: 'export' }),
    app.ribbon.add({ id: 'sheet.pens', group: 'pens' }),
    app.ribbon.add({ id: 'sheet.setups', group: 'pens' }),
    (app.host.control as Partial<AssistantControl> | undefined)?.add?.(viewPictureTool(app, theDesk)) ?? (() => {}),
    app.on('active', () => {
      // The model's interface may not be there at the first 'active'. Then joined stays false, and
      // the next one tries again.
      if (joined || !ST.modelUi) return;
      joined = true;
      ST.modelUi.extend({ tools: [], openSheet });
    }),
  );
}
