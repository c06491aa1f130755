/// Sketched floors, their falls, ceilings, roofs, and what cuts them, with their tools.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { ceilingTool, tilesTool } from '../../floors/ceilings/ceiling-tools-ui';
import { outlineProblem as ceilingProblem } from '../../floors/ceilings/ceilings';
import { changeDerived } from '../../spaces/derived-ops';
import { addTool } from '../../plan/tools/tool-command-ui';
import { roofPicture, roofTool } from '../../roofs/roof-tool-ui';
import { polyProblem } from '../../plan/geometry/space-geometry';
import { openElementTypes } from '../../assemblies/types-ui';
import { drainTool, fallsPicture, type FloorsHere } from '../../floors/falls/drain-tool-ui';
import { floorDrawTool } from '../../floors/floor-draw-tool-ui';
import { outlineGrips } from '../../floors/floor-grips-ui';
import { reshapeDrawnFloor } from '../../floors/floor-ops';
import { outlineProblem } from '../../plan/geometry/floor-outline';
import { hatchTool, openingsPicture, openingTool, shaftsHere, shaftTool } from '../../floors/opening-tools-ui';
import { changeShaftOp } from '../../floors/shafts';

/**
 * Adds the pictures and grips to the plan editor, then registers the tools; the returned function
 * takes those registrations back. `modelUi` must exist by now, or the first line throws. `kit` and
 * `here` are handed on as functions, so the tools can read the state at the time of use.
 */
export function installFloors(app: HalvynContext, kit: () => DrawKit, here: () => FloorsHere): Dispose {
  const extend = app.ST.modelUi!.extend;
  const group = 'building';
  extend(fallsPicture(kit, here));
  extend(roofPicture(kit));
  const shafts = shaftsHere(kit);
  // The view kind `rcp` leaves out the openings of floors; shafts are still passed to the picture
  // there.
  const inFloors = () => (kit().S.kind === 'rcp' ? [] : here().floors.flatMap(({ openings }) => openings));
  extend(openingsPicture(kit, () => [...shafts(), ...inFloors()]));
  // Finds what an id belongs to: a sketched floor, then a ceiling, then a shaft, and null when it
  // is none of these. Each answer pairs `reshape`, which names the element by `guid` instead of
  // id, with `problem`, which judges the new points.
  extend(
    outlineGrips(kit, (id) => {
      const floor = here().floors.find((each) => each.id === id);
      if (floor) {
        // The check gets the old outline and the openings beside the new points, so both are taken
        // from the floor as it was when the grips were asked for.
        const { guid, points: old, openings } = floor;
        return { ...floor, label: app.t('model.fl.floor'), reshape: (points) => reshapeDrawnFloor(guid, points), problem: (points) => outlineProblem(points, old, openings) };
      }
      // A ceiling must be in `outline` mode to be reshaped by its corners; others are passed over
      // here.
      const ceiling = kit().S.data?.derived.ceilings.find((each) => each.id === id && each.mode === 'outline');
      if (ceiling) return { ...ceiling, label: app.t('model.ceiling'), reshape: (points) => changeDerived(ceiling.guid, { points }), problem: ceilingProblem };
      const shaft = shafts().find((each) => each.id === id);
      // `polyProblem` serves as a yes or no here; whatever it finds is told as
      // `spaces.err.outline`.
      return shaft ? { ...shaft, label: shaft.name, reshape: (points) => changeShaftOp(shaft.guid, { points }), problem: (points) => (polyProblem(points) ? 'spaces.err.outline' : null) } : null;
    }),
  );
  // `types.elements` is no drawing tool, so its command and ribbon entry are added by hand and
  // meet through the shared id. Its `why` is empty while a model is open, which means that it may
  // run.
  return dispose(
    addTool(app, kit, roofTool(kit), { tool: 'roof', id: 'roof.place', label: 'model.roof', icon: 'roof', group, big: true }),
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
