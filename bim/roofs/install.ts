/// Roofs with their windows, dormers and gutters, and single roof planes.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { drawnSection } from '../plan/tools/section-ui';
import { reading } from '../plan/tools/reading-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { dormerPicture, dormerSection, dormersHere, dormerTool } from './dormer-tool-ui';
import { gutterPicture, gutterSection, guttersHere, gutterTool } from './gutter-tool-ui';
import { planesHere, roofPlanePicture, roofPlaneSection, roofPlaneTool } from './roof-plane-tool-ui';
import { roofPicture, roofTool } from './roof-tool-ui';
import { roofWindowSection, roofWindowTool } from './roof-window-tool-ui';
import { readRoofs } from './roofs';

export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  const kit = () => ui.kit;
  const [dormers, gutters, planes] = [dormersHere(kit), guttersHere(kit), planesHere(kit)];
  const roofs = reading(kit, (w) => readRoofs(w), []);
  ui.extend(roofPicture(kit));
  ui.extend(dormerPicture(kit, dormers));
  ui.extend(gutterPicture(kit, gutters));
  ui.extend(roofPlanePicture(kit, planes));
  return dispose(
    addTool(app, kit, roofTool(kit), { tool: 'roof', id: 'roof.place', label: 'model.roof', icon: 'roof', group: 'building', big: true }),
    addTool(app, kit, roofWindowTool(kit), { tool: 'roofwindow', id: 'roof.window', label: 'model.ot.win-roof', icon: 'window-maximize', group: 'walls' }),
    addTool(app, kit, dormerTool(kit), { tool: 'dormer', id: 'roof.dormer', label: 'comforts.dormer', icon: 'dormer', group: 'building', more: true }),
    addTool(app, kit, gutterTool(kit), { tool: 'gutter', id: 'roof.gutter', label: 'gutter', icon: 'gutter', group: 'building', more: true }),
    addTool(app, kit, roofPlaneTool(kit), { tool: 'roofplane', id: 'roof.plane', label: 'res.roofplane', icon: 'roof-plane', group: 'building', more: true }),
    drawnSection(app, kit, 'roofs', (ids) => dormerSection(kit(), dormers(), ids) ?? roofPlaneSection(kit(), planes(), ids)),
    drawnSection(app, kit, 'gutters', (ids) => gutterSection(kit(), roofs(), gutters(), ids)),
    app.properties.section({ id: 'roof-window', order: 10, content: roofWindowSection(app, kit) }),
  );
}
