/// Roofs and their windows.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { addTool } from '../plan/tools/tool-command-ui';
import { roofPicture, roofTool } from './roof-tool-ui';
import { roofWindowSection, roofWindowTool } from './roof-window-tool';

export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  const kit = () => ui.kit;
  ui.extend(roofPicture(kit));
  return dispose(
    addTool(app, kit, roofTool(kit), { tool: 'roof', id: 'roof.place', label: 'model.roof', icon: 'roof', group: 'building', big: true }),
    addTool(app, kit, roofWindowTool(kit), { tool: 'roofwindow', id: 'roof.window', label: 'model.ot.win-roof', icon: 'window-maximize', group: 'walls' }),
    app.properties.section({ id: 'roof-window', order: 10, content: roofWindowSection(app, kit) }),
  );
}
