/// Sheets: views laid out on paper with a title block, and their PDF. The editor is loaded when it is first opened.

import { dispose, type Dispose } from '../../base/dispose';
import { busy } from '../../shell/busy/busy';
import { isMetric } from '../../shell/units/display';
import { displayUnit } from '../core/lengths';
import { standardFor } from '../core/office/store';
import type { HalvynContext } from '../core/state';
import { naturally } from '../write/rows';
import type { Sheet } from '../views/records/sheets';
import type { SheetDesk } from './desk';
import type { SheetEditor } from './editor/editor-ui';

export function install(app: HalvynContext): Dispose {
  const { ST, t } = app;
  const kit = () => ST.modelUi!.kit;
  let desk: Promise<SheetDesk> | null = null;
  let editor: Promise<SheetEditor> | null = null;
  const theDesk = () => (desk ??= import('./desk').then(({ SheetDesk: Desk }) => new Desk(app, ST.views!, kit)));
  const theEditor = () =>
    (editor ??= Promise.all([import('./editor/editor-ui'), theDesk()]).then(
      ([{ createSheetEditor }, made]) => createSheetEditor(app, ST.views!, kit, made),
      (error: unknown) => {
        editor = null;
        throw error;
      },
    ));
  const sheets = () => ST.views?.now.sheets ?? [];
  const why = () => (app.cur() ? '' : t('app.why.nomodel'));

  const openSheet = (id: string, flash?: number): boolean => {
    const sheet = sheets().find((each) => each.id === id);
    if (!sheet) return false;
    void app.guard(async () => (await theEditor()).open(sheet, flash));
    return true;
  };
  const printAll = () =>
    app.guard(async () => {
      const made = await theDesk();
      const all = [...sheets()].sort((a, b) => naturally(a.number, b.number));
      const { writePdf } = await import('./print');
      const done = await busy({ title: t('sheet.drawing'), cancel: true }, async ({ signal, progress }) => {
        const composed = [];
        for (const [i, sheet] of all.entries()) {
          progress(i / all.length, sheet.number || sheet.title);
          composed.push(await made.compose(sheet, () => signal.throwIfAborted()));
        }
        return composed;
      });
      await writePdf(app, done, app.cur()!.name.replace(/\.ifc$/i, ''));
    });

  let joined = false;
  return dispose(
    app.commands.add({
      id: 'sheet.new',
      label: 'sheet.new',
      tip: 'sheet.new.tip',
      icon: 'file-plus',
      why,
      run: () => app.guard(async () => (await theEditor()).open(nextSheet(sheets(), standardFor(app.cur()).standard.titleBlock.paper))),
    }),
    app.commands.add({ id: 'sheet.pdf', label: 'sheet.pdf', tip: 'sheet.pdf.tip', icon: 'printer', why: () => why() || (sheets().length ? '' : t('sheet.pdf.none')), run: printAll }),
    app.ribbon.add({ id: 'sheet.new', group: 'sheets', big: true }),
    app.ribbon.add({ id: 'sheet.pdf', group: 'sheets' }),
    app.on('active', () => {
      if (joined || !ST.modelUi) return;
      joined = true;
      ST.modelUi.extend({ tools: [], openSheet });
    }),
  );
}

/// A new sheet goes on from the last one: its paper, its title block and what that always says.
function nextSheet(sheets: readonly Sheet[], office: string): Omit<Sheet, 'id'> {
  const last = [...sheets].sort((a, b) => naturally(a.number, b.number)).at(-1);
  const usual = office || (isMetric(displayUnit()) ? 'a3' : 'tabloid');
  const { revision: _, date: __, ...fields } = last?.fields ?? {};
  return { number: last ? after(last.number) : 'A-101', title: '', paper: last?.paper ?? usual, titleBlock: last?.titleBlock ?? 'strip', fields, views: [] };
}

/// "A-102" after "A-101".
const after = (number: string): string => number.replace(/\d+$/, (digits) => String(Number(digits) + 1).padStart(digits.length, '0'));
