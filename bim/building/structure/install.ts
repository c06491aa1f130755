/// Grids, columns, beams and foundations, with their tools.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { addTool } from '../../plan/tools/tool-command-ui';
import { beamTool } from '../../structure/beam-tool-ui';
import { columnTool } from '../../structure/column-tool-ui';
import { footingTool } from '../../structure/footing-tool-ui';
import { gridTool } from '../../structure/grid-tool-ui';
import type { Structure } from '../../structure/structure-here-ui';
import { structurePicture } from '../../structure/structure-picture-ui';

/**
 * Adds the picture of the structure to the plan and then the tools. The model's interface must be
 * set up before, or the first line throws. What the `dispose` call lists is taken back by the
 * returned function.
 */
export function installStructure(app: HalvynContext, kit: () => DrawKit, structure: Structure): Dispose {
  app.ST.modelUi!.extend(structurePicture(kit, structure));
  // Kept in a variable because it serves twice: its extension is the tool for placing columns, and
  // `columnsAtCrossings` is run by a command of its own.
  const columns = columnTool(kit, structure);
  const group = 'structure';
  // The command for all crossings gives a reason while no model is open, and an empty text once it
  // can run. The ribbon entry finds it by the same id.
  return dispose(
    addTool(app, kit, gridTool(kit, structure), { tool: 'grid', id: 'grid.draw', label: 'model.grid', icon: 'grid', group: 'levels' }),
    addTool(app, kit, columns.extension, { tool: 'column', id: 'column.place', label: 'model.col', icon: 'column', group }),
    addTool(app, kit, beamTool(kit), { tool: 'beam', id: 'beam.draw', label: 'model.beam', icon: 'beam', group }),
    addTool(app, kit, footingTool(kit, structure), { tool: 'footing', id: 'footing.place', label: 'model.footing', icon: 'footing', group }),
    app.commands.add({ id: 'column.crossings', label: 'struct.crossings.all', icon: 'grid', run: columns.columnsAtCrossings, why: () => (app.cur() ? '' : app.t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'column.crossings', group, more: true }),
  );
}
