/// Countertops, linings and finishes, with their tools.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { ownedElements } from '../plan/tools/owned-ui';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { countertopKinds, countertopSection, countertopsHere, countertopTool } from './countertop-tool-ui';

export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  const kit = () => ui.kit;
  const tops = countertopsHere(kit);
  ui.extend(ownedElements(kit, countertopKinds));
  return dispose(
    addTool(app, kit, countertopTool(kit), { tool: 'countertop', id: 'countertop.place', label: 'res.counter', tip: 'res.counter.tip', icon: 'countertop', group: 'place' }),
    drawnSection(app, kit, 'countertops', (ids) => countertopSection(kit(), tops(), ids)),
  );
}
