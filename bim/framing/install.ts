/// Framing with timber.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { framingPicture, framingSection, framingsHere, framingTool, framingView, loadTjiFile, tjiProblems } from './framing-ui';

/**
 * Does nothing when the app has no model interface. Otherwise one reader of framings is shared by
 * the view, the picture, the tool, the section and the problem list.
 */
export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  const { t } = app;
  // Kept as a function so that each use gets the kit that is current then.
  const kit = () => ui.kit;
  const framings = framingsHere(kit);
  const view = framingView(app, kit, framings);
  ui.extend(framingPicture(kit, view, framings));
  const loadTable = async () => {
    // When no file comes back, the table in use stays.
    const [file] = await app.host.openFile([{ description: t('tji.file'), extensions: ['.csv', '.txt'] }], false);
    if (file) loadTjiFile(app, new TextDecoder().decode(await file.bytes()));
  };
  // Without an open model the list of problems is empty. An edit or a change of the active one
  // makes it run again.
  const source = app.problems.source({ id: 'halvyn.framing', kind: 'engine', label: t('res.fr'), run: () => (app.cur() ? tjiProblems(framings(), t) : []) });
  return dispose(
    source.dispose,
    ...(['edit', 'active'] as const).map((event) => app.on(event, () => source.invalidate())),
    addTool(app, kit, framingTool(kit, view, framings, loadTable), { tool: 'framing', id: 'framing.place', label: 'res.fr', icon: 'framing', group: 'structure', more: true }),
    drawnSection(app, kit, 'framing', (ids) => framingSection(kit(), framings(), ids)),
  );
}
