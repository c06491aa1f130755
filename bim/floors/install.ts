/// Floors, their falls, ceilings, and what cuts them, with their tools.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { ceilingTool, tilesTool } from './ceilings/ceiling-tools-ui';
import { changeCeilings, outlineProblem as ceilingProblem } from './ceilings/ceilings';
import { addTool } from '../plan/tools/tool-command-ui';
import { polyProblem } from '../plan/geometry/space-geometry';
import { openElementTypes } from '../assemblies/types-ui';
import { drainTool, fallsPicture, floorsHere } from './falls/drain-tool-ui';
import { floorKinds } from './floor-kinds-ui';
import { floorSections } from './floor-properties-ui';
import { floorTool } from './floor-tool';
import { drawnSection } from '../plan/tools/section-ui';
import { ownedElements } from '../plan/tools/owned-ui';
import { floorDrawTool } from './floor-draw-tool-ui';
import { outlineGrips } from './floor-grips-ui';
import { reshapeDrawnFloor } from './floor-ops';
import { outlineProblem } from '../plan/geometry/floor-outline';
import { hatchTool, openingsPicture, openingTool, shaftsHere, shaftTool } from './opening-tools-ui';
import { changeShaftOp } from './shafts';

export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  // Without the model interface nothing is registered, and there is nothing to dispose of.
  if (!ui) return;
  // A function, so that the code below reads ui.kit when it needs it and not once at install.
  const kit = () => ui.kit;
  const { extend } = ui;
  // One reader of the floors is shared by the falls picture, the grips, the property section and
  // the drain tool.
  const here = floorsHere(kit);
  const group = 'building';
  extend(fallsPicture(kit, here));
  const shafts = shaftsHere(kit);
  // In a view of kind rcp the floors' own openings are left out, while the shafts are still given.
  const inFloors = () => (kit().S.kind === 'rcp' ? [] : here().floors.flatMap(({ openings }) => openings));
  extend(openingsPicture(kit, () => [...shafts(), ...inFloors()]));
  // Floors, outline ceilings and shafts are tried in that order and the first with this id wins;
  // null means that none has it. An answer carries the element with its label, the change to make
  // and the check for new points.
  extend(
    outlineGrips(kit, (id) => {
      const floor = here().floors.find((each) => each.id === id);
      if (floor) {
        const { guid, points: old, openings } = floor;
        return { ...floor, label: app.t('model.fl.floor'), reshape: (points) => reshapeDrawnFloor(guid, points), problem: (points) => outlineProblem(points, old, openings) };
      }
      // A ceiling in another mode takes its shape from the storey's loops, as hostsOf does for it,
      // so it is passed over here.
      const ceiling = kit().S.data?.derived.ceilings.find((each) => each.id === id && each.mode === 'outline');
      if (ceiling) return { ...ceiling, label: app.t('model.ceiling'), reshape: (points) => changeCeilings(ceiling.guid, { points }), problem: ceilingProblem };
      const shaft = shafts().find((each) => each.id === id);
      // Whatever polyProblem finds is told with the same text key.
      return shaft ? { ...shaft, label: shaft.name, reshape: (points) => changeShaftOp(shaft.guid, { points }), problem: (points) => (polyProblem(points) ? 'spaces.err.outline' : null) } : null;
    }),
  );
  extend(ownedElements(kit, floorKinds));
  // What the section, the tools, the command and the ribbon entry return is joined into one
  // disposer. The floor tool starts with 200 mm of concrete at offset 0, so the top is level with
  // the storey and the underside 200 below it. The ribbon entry shares its id with the command
  // types.elements, which gives a reason why it cannot run while no model is open.
  return dispose(
    drawnSection(app, kit, 'floors', (ids) => floorSections(kit(), here(), ids)),
    addTool(app, kit, floorTool(kit, { mode: 'building', kind: 'concrete', thickness: 200, offset: 0 }), { tool: 'floor', id: 'floor.place', label: 'floor', icon: 'floor', group, big: true }),
    addTool(app, kit, floorDrawTool(kit), { tool: 'drawfloor', id: 'floor.draw', label: 'floor.sketch', icon: 'polygon', group }),
    addTool(app, kit, ceilingTool(kit), { tool: 'ceiling', id: 'ceiling.place', label: 'model.ceiling', icon: 'ceiling', group }),
    addTool(app, kit, openingTool(kit), { tool: 'vopening', id: 'floor.opening', label: 'spaces.tool.vopening', icon: 'square-dashed', group }),
    addTool(app, kit, shaftTool(kit), { tool: 'shaft', id: 'floor.shaft', label: 'spaces.shaft', icon: 'box-align-top', group }),
    addTool(app, kit, hatchTool(kit), { tool: 'hatch', id: 'floor.hatch', label: 'model.hatch', icon: 'square-arrow-down', group, more: true }),
    addTool(app, kit, drainTool(kit, here), { tool: 'drain', id: 'floor.drain', label: 'falls.tool', icon: 'droplet-down', group, more: true }),
    app.commands.add({ id: 'types.elements', label: 'eltype.title', icon: 'stack-2', run: () => void openElementTypes(kit()), why: () => (app.cur() ? '' : app.t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'types.elements', group, more: true }),
    addTool(app, kit, tilesTool(kit), { tool: 'cegrid', id: 'ceiling.tiles', label: 'ceiling.grid', icon: 'ceiling-plan', group, more: true }),
  );
}
