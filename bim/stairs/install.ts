/// Stairs and ramps.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { rampPicture, rampSection, rampsHere, rampTool } from './ramps/ramp-tool-ui';
import { stairPicture, stairSection, stairsHere, stairTool } from './stair-tool-ui';

export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  const kit = () => ui.kit;
  const ramps = rampsHere(kit);
  const stairs = stairsHere(kit);
  ui.extend(rampPicture(kit, ramps));
  ui.extend(stairPicture(app, kit, stairs));
  return dispose(
    addTool(app, kit, stairTool(kit), { tool: 'stair', id: 'stair.draw', label: 'res.stair', icon: 'stair', group: 'building' }),
    addTool(app, kit, rampTool(kit), { tool: 'ramp', id: 'ramp.draw', label: 'model.ramp', icon: 'ramp', group: 'building' }),
    drawnSection(app, kit, 'stairs', (ids) => stairSection(kit(), stairs(), ids) ?? rampSection(kit(), ramps(), ids)),
  );
}
