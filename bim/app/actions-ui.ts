/// The Actions palette: what is selected, by kind, and all that can be done with it.

import { createWhatCan, type SummaryRow } from '../../shell/workspace/what-can';
import { t } from '../../shell/texts/i18n';
import { soon } from '../../shell/workspace/soon';
import { classLabel } from '../core/class-names';
import { foreignIds, rclickIds } from '../core/context-menu';
import type { HalvynContext } from '../core/state';

/**
 * Sums up the selection by kind and lists the commands that suit it. The panel gets two functions:
 * the first makes the summary rows, the second turns those rows into command rows with label, icon
 * and, for a disabled command, the reason. Both read the app state when they are called, so a
 * refresh after one of the listened events is enough to bring the panel up to date.
 */
const MOST = 5000; // elements that are looked at
const VIEWING = ['view.zoom', 'view.section.around', 'show.isolate', 'show.ghost', 'show.hide'];

export function selectionSummary({ ST, entryOf }: HalvynContext): SummaryRow[] {
  const rows = new Map<string, SummaryRow>();
  for (const key of [...ST.viewer.selection].slice(0, MOST)) {
    const entry = entryOf(key);
    const ifc = entry?.model.classOf.get(key - entry.model.keyBase) ?? '';
    // the pieces and fittings of a run count as what it is
    const [, run] = ifc.match(/^Ifc(Pipe|Duct|CableCarrier|Cable)(?:Segment|Fitting)/) ?? [];
    // IfcPipeSegment and IfcPipeFitting both give the run "Pipe", so two segments and a fitting
    // become one row with a count of 3. The row keeps the class of the element met first.
    const kind = run ? t(`services.${run.toLowerCase()}`) : classLabel(ifc, 2);
    const row = rows.get(kind);
    if (row) row.count++;
    else rows.set(kind, { kind, ifc, count: 1 });
  }
  return [...rows.values()].sort((a, b) => b.count - a.count);
}

export function createActions(app: HalvynContext): HTMLElement {
  const { commands } = app;
  const panel = createWhatCan(
    () => selectionSummary(app),
    (rows) => {
      const known = (id: string) => !!commands.get(id);
      const [first] = app.ST.viewer.selection;
      const entry = first === undefined ? null : app.entryOf(first);
      const wall = rows.length === 1 && /^IfcWall/.test(rows[0].ifc ?? '');
      // An element of a model other than the current one gets the ids from `foreignIds`. Which
      // model counts is decided by the first selected element alone, and ids without a registered
      // command are dropped.
      const ids = entry && entry !== app.cur() ? foreignIds(entry, VIEWING).filter(known) : rclickIds({ onObject: true, wall, extra: VIEWING }, known);
      return ids.map((id) => {
        const { label, icon } = commands.get(id)!;
        const { enabled, reason } = commands.describe(id);
        return { label: t(label), icon, why: enabled ? undefined : reason, run: () => commands.execute(id, { block: 'menu' }) };
      });
    },
  );
  const refresh = soon(() => panel.refresh());
  for (const event of ['selection', 'edit', 'active', 'visibility'] as const) app.on(event, refresh);
  panel.refresh();
  return panel.element;
}
