/// Framing with timber.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { framingPicture, framingSection, framingsHere, framingTool, framingView } from './framing-ui';

export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  const kit = () => ui.kit;
  const framings = framingsHere(kit);
  const view = framingView(app, kit, framings);
  ui.extend(framingPicture(kit, view, framings));
  return dispose(
    addTool(app, kit, framingTool(kit, view, framings), { tool: 'framing', id: 'framing.place', label: 'res.fr', icon: 'framing', group: 'structure', more: true }),
    drawnSection(app, kit, 'framing', (ids) => framingSection(kit(), framings(), ids)),
  );
}
