/// Grids, columns, beams and foundations, with their tools.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';
import { ownedElements } from '../plan/tools/owned-ui';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { beamTool } from './beam-tool-ui';
import { columnTool } from './column-tool-ui';
import { footingTool } from './footing-tool-ui';
import { foundationPicture, foundationSection, foundationsHere, foundationTool } from './foundation-tool-ui';
import { gridTool } from './grid-tool-ui';
import { structureHere, type Structure } from './structure-here-ui';
import { structureKinds, structurePicture } from './structure-picture-ui';
import { structureSections } from './structure-properties-ui';

/**
 * The icons are matched by position, so 'wind' ends up in hazardIcon because both stand third.
 * Adding or moving one means changing both lists alike.
 */
const [analysisIcon, portalIcon, hazardIcon] = iconNames('building-bridge-2', 'building-warehouse', 'wind');

/**
 * Merged into DrawKit for the type checker only. The value behind it is handed over in install,
 * through the members passed to ui.extend.
 */
declare module '../plan/draw/kit' {
  interface DrawKit {
    structureHere: Structure; // the grids, columns, beams and footings of the storey shown
  }
}

/**
 * One structure object is made here and shared by the picture, the property sections and the grid,
 * column and footing tools. The drawing side is extended first, then the tools, commands and
 * panels are registered, and what those registrations return is bundled into the result.
 */
export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  // Without a model interface nothing is registered and nothing is returned, hence the void in the
  // return type.
  if (!ui) return;
  // A function and not the kit itself, so that whoever holds it looks up ui.kit at the moment of
  // use.
  const kit = () => ui.kit;
  const structure = structureHere(kit);
  ui.extend(structurePicture(kit, structure));
  ui.extend({ ...ownedElements(kit, structureKinds), members: { structureHere: structure } });
  const foundations = foundationsHere(kit);
  ui.extend(foundationPicture(kit, foundations));
  // Kept in a variable because it serves twice: its extension becomes the tool, and its
  // columnsAtCrossings is run by a command of its own.
  const columns = columnTool(kit, structure);
  const group = 'structure';
  return dispose(
    drawnSection(app, kit, 'structure', (ids) => foundationSection(kit(), foundations(), ids) ?? structureSections(kit(), structure, ids)),
    addTool(app, kit, gridTool(kit, structure), { tool: 'grid', id: 'grid.draw', label: 'model.grid', icon: 'grid', group: 'levels' }),
    addTool(app, kit, columns.extension, { tool: 'column', id: 'column.place', label: 'model.col', icon: 'column', group }),
    addTool(app, kit, beamTool(kit), { tool: 'beam', id: 'beam.draw', label: 'model.beam', icon: 'beam', group }),
    addTool(app, kit, footingTool(kit, structure), { tool: 'footing', id: 'footing.place', label: 'model.footing', icon: 'footing', group }),
    addTool(app, kit, foundationTool(kit), { tool: 'foundation', id: 'foundation.place', label: 'res.fnd', tip: 'res.fnd.tip', icon: 'foundation', group, more: true }),
    app.commands.add({ id: 'column.crossings', label: 'struct.crossings.all', icon: 'grid', run: columns.columnsAtCrossings, why: () => (app.cur() ? '' : app.t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'column.crossings', group, more: true }),
    app.commands.add({
      id: 'structure.portal', label: 'pf.dlg.tool', tip: 'pf.dlg.tip', icon: portalIcon,
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      // The dialog's code is imported when the command runs, not at install. The kit is asked for
      // after that wait, so the dialog gets the one that is current by then.
      run: async () => (await import('./portal/portal-ui')).openPortals(app, kit()),
    }),
    app.ribbon.add({ id: 'structure.portal', group, more: true }),
    checkPanel(app, {
      id: 'analysis', label: 'frame.ui.title', tip: 'frame.ui.tip', icon: analysisIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'analyse', big: true,
      load: async () => (await import('./analysis/analysis-ui')).createAnalysisPanel(app),
    }),
    checkPanel(app, {
      id: 'hazard', label: 'hazard.title', tip: 'hazard.tip', icon: hazardIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'analyse',
      load: async () => (await import('./hazard/hazard-ui')).createHazardPanel(app),
    }),
  );
}
