/// Fences join the application: their tools, their picture and grips in the plan, their properties.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import { SPEC_MOVERS } from '../../edit/transform/kinds';
import { pointThrough } from '../../ifc/geometry/math';
import { itemKinds, type ItemKind } from '../../library/item-kinds';
import { ownedElements } from '../../plan/tools/owned-ui';
import { drawnSection } from '../../plan/tools/section-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import { groundHere } from '../terrain/ground-here-ui';
import { fenceTypeOf } from './fence-types';
import { FENCE_PSET, moveFencesIn } from './fences';
import { fenceGrips, fenceKinds, fencePicture, fenceSection, fencesHere, fenceTool, FENCE_TOOLS, gateTool } from './fences-ui';

// The mover for fences is registered as soon as the module loads; the rest waits for
// installFences, which adds nothing when the application has no model UI. The parts get functions
// instead of values: kit() and here() are called when something is needed, so a picture, grip or
// tool works with the state of that moment. The Dispose that comes back takes the drawn item kind,
// the section and both tools out again.
SPEC_MOVERS.push({
  kind: 'fence',
  className: 'IFCRAILING',
  pset: FENCE_PSET,
  move: (w, ids, { world }) => moveFencesIn(w, ids, pointThrough(world)),
});

export function installFences(app: HalvynContext): Dispose | undefined {
  const ui = app.ST.modelUi;
  if (!ui) return undefined;
  const kit = () => ui.kit;
  const here = fencesHere(kit, groundHere(kit));
  ui.extend(fencePicture(kit, here, () => FENCE_TOOLS.includes(kit().S.tool)));
  ui.extend(ownedElements(kit, fenceKinds));
  ui.extend(fenceGrips(kit, here));
  // A library item fits when fenceTypeOf finds a fence type in it, and take hands that same type
  // to the fence tool.
  const drawn: ItemKind = {
    fits: (item) => !!fenceTypeOf(item),
    label: 'fence.type.draw',
    take: (_, own, item) => void own().ask('takeFenceType', fenceTypeOf(item)),
  };
  itemKinds.push(drawn);
  // The entry is found by identity, so the object pushed above has to be the one looked up here.
  return dispose(
    () => void itemKinds.splice(itemKinds.indexOf(drawn), 1),
    drawnSection(app, kit, 'fences', (ids) => fenceSection(kit(), here(), ids)),
    addTool(app, kit, fenceTool(app, kit), { tool: 'fence', id: 'fence.draw', label: 'fence.name', tip: 'fence.tip', icon: 'fence', group: 'plot', big: true, why: () => (kit().writer().v4 ? '' : app.t('fence.err.schema')) }),
    addTool(app, kit, gateTool(kit, here), { tool: 'fencegate', id: 'fence.gate', label: 'fence.gate.name', tip: 'fence.gate.tip', icon: 'door', group: 'plot' }),
  );
}
