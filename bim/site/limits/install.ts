/// The limits of the site join the application: their tools, their picture in the plan, and what they find among the
/// problems.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import { lenMark } from '../../core/units';
import { writerOf } from '../../core/writer-of';
import { SPEC_MOVERS } from '../../edit/transform/kinds';
import { pointThrough } from '../../ifc/geometry/math';
import { ownedElements } from '../../plan/tools/owned-ui';
import { drawnSection } from '../../plan/tools/section-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import { groundHere } from '../terrain/ground-here-ui';
import { limitProblems } from './check-limits';
import { buildingLineTool, limitGrips, limitKinds, limitPicture, limitSection, limitsHere, LIMIT_TOOLS, plotTool } from './limits-ui';
import { LINE_PSET, moveBuildingLinesIn } from './plot';
import { moveServitudesIn } from './servitudes';
import { servitudeGrips, servitudeKind, servitudePicture, servitudeSection, servitudesHere, servitudeTool } from './servitudes-ui';
import { floodGrips, floodKind, floodPicture, floodSection, floodsHere, floodTool } from './flood-ui';
import { FLOOD_PSET, moveFloodsIn, moveUtilitiesIn, UTILITY_PSET } from './supply';
import { utilitiesHere, utilityKind, utilityPicture, utilitySection, utilityTool } from './supply-ui';

// Registers, on import, how utilities, floods and building lines move with a transform, and then,
// in installLimits, joins their tools, pictures, grips and sections to the model view. The
// readings made there are shared: the picture, the grips and the section of a kind take the same
// function and so show the same elements. A problem source runs the checks and is made stale by
// edits and by a change of the active model.
SPEC_MOVERS.push({
  kind: 'utility',
  className: 'IFCANNOTATION',
  pset: UTILITY_PSET,
  // The world matrix is used because these points are stored in world coordinates, not in those of
  // a storey.
  move: (w, ids, { world }) => moveUtilitiesIn(w, ids, pointThrough(world)),
});
SPEC_MOVERS.push({
  kind: 'flood',
  className: 'IFCANNOTATION',
  pset: FLOOD_PSET,
  move: (w, ids, { world }) => moveFloodsIn(w, ids, pointThrough(world)),
});
SPEC_MOVERS.push({
  kind: 'bline',
  className: 'IFCANNOTATION',
  pset: LINE_PSET,
  // Building lines and servitudes share this mover: both calls get the same ids and the same point
  // function, so the two kinds shift together when they are selected together.
  move(w, ids, { world }) {
    const to = pointThrough(world);
    moveBuildingLinesIn(w, ids, to);
    moveServitudesIn(w, ids, to);
  },
});

/**
 * Without a model view there is nothing to join, and no problem source is made either.
 */
export function installLimits(app: HalvynContext): Dispose | undefined {
  const ui = app.ST.modelUi;
  if (!ui) return undefined;
  // Asked for on each call rather than kept, so that later calls work with the kit the view holds
  // at that time.
  const kit = () => ui.kit;
  const here = limitsHere(kit, groundHere(kit));
  // Using one of the limit tools is passed as a reason to show the limits.
  ui.extend(limitPicture(kit, here, () => LIMIT_TOOLS.includes(kit().S.tool)));
  const utilities = utilitiesHere(kit);
  // Utilities, and the servitudes and floods below, take their visibility from the reading of the
  // limits, so all of them appear and vanish together.
  ui.extend(utilityPicture(kit, utilities, () => here().shown));
  const servitudes = servitudesHere(kit);
  ui.extend(servitudePicture(kit, servitudes, () => here().shown));
  ui.extend(servitudeGrips(kit, servitudes));
  const floods = floodsHere(kit);
  ui.extend(floodPicture(kit, floods, () => here().shown));
  ui.extend(floodGrips(kit, floods));
  // One call takes all the kinds, each of which brings its own class, property set and way of
  // being removed.
  ui.extend(ownedElements(kit, [servitudeKind, ...limitKinds, utilityKind, floodKind]));
  ui.extend(limitGrips(kit, here));
  const source = app.problems.source({
    id: 'halvyn.site',
    kind: 'check',
    label: app.t('plot.check'),
    debounceMs: 300,
    // The current model is looked up at each run; with none open the list is empty, which clears
    // what was reported before.
    run() {
      const entry = app.cur();
      return entry ? limitProblems(writerOf(entry), entry.model, { t: app.t, length: (mm) => lenMark(mm, kit().units) }) : [];
    },
  });
  // A change of the active model counts as much as an edit, since run reads whichever model is
  // current.
  const again = () => source.invalidate();
  // For the section, the kinds are asked in turn and the first answer that is not null is shown; a
  // kind must therefore return null for a selection that is not its own, or those after it are
  // never asked.
  return dispose(
    () => source.dispose(),
    app.on('edit', again),
    app.on('active', again),
    drawnSection(app, kit, 'limits', (ids) => limitSection(kit(), here(), ids) ?? servitudeSection(kit(), servitudes(), ids) ?? utilitySection(kit(), utilities(), ids) ?? floodSection(kit(), floods(), ids)),
    addTool(app, kit, plotTool(kit), { tool: 'plot', id: 'plot.draw', label: 'plot.name', tip: 'plot.tip', icon: 'shape', group: 'plot', big: true }),
    addTool(app, kit, buildingLineTool(kit), { tool: 'bline', id: 'plot.line', label: 'plot.line', tip: 'plot.line.tip', icon: 'line-dashed', group: 'plot', big: true }),
    addTool(app, kit, servitudeTool(kit), { tool: 'servitude', id: 'plot.servitude', label: 'servitude.name', tip: 'servitude.tip', icon: 'barrier-block', group: 'plot' }),
    addTool(app, kit, utilityTool(kit), { tool: 'utility', id: 'plot.utility', label: 'utility.name', tip: 'utility.tip', icon: 'plug-connected', group: 'plot' }),
    addTool(app, kit, floodTool(kit), { tool: 'flood', id: 'plot.flood', label: 'flood.part', tip: 'flood.part.tip', icon: 'ripple', group: 'plot', more: true }),
  );
}
