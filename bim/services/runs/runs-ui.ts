/// Runs in the application: their tools, their place in the plan and in the properties, and how they are moved.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import { checkPanel } from '../../core/check-panel';
import type { HalvynContext } from '../../core/state';
import { movables } from '../../edit/levels/relevel';
import { levelWriters } from '../../edit/levels/relevel-ops';
import { lineKinds, type LineKind } from '../../edit/lines/line-elements';
import { SPEC_MOVERS } from '../../edit/transform/kinds';
import { drawnSection } from '../../plan/tools/section-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import { moveRuns, runOfPart, runToLevel } from './move-runs';
import { runLines } from './run-lines';
import { runPicture } from './run-picture-ui';
import { runSection } from './run-properties-ui';
import { runTool, type Around } from './run-tool-ui';
import { isVisible, runsHere } from './runs-here-ui';
import { readRuns } from './store';
import { readLook } from './systems-tree';

/**
 * Loading the module puts runs into the shared lists for moving and for changing levels, and
 * installRuns then joins them to one application. There, a single reader of the runs serves the
 * picture, the tool, the line kind and the properties section. The kit is passed as a function, so
 * each use asks for the present one. The returned dispose takes back the line kind along with what
 * the tools, panel and section registered.
 */
const [systemsIcon] = iconNames('sitemap');

// Done at module load rather than in installRuns, so a second installation adds no second entry.
SPEC_MOVERS.push({ kind: 'run', owns: (w, id) => runOfPart(w, id) !== null, move: moveRuns });
movables.push({ kind: 'run', read: (w) => readRuns(w) });
levelWriters.run = runToLevel;

export function installRuns(app: HalvynContext, around: Around): Dispose {
  const ui = app.ST.modelUi;
  // Without a model UI nothing is registered, but the caller still gets something to call.
  if (!ui) return () => {};
  const kit = () => ui.kit;
  const runs = runsHere(kit);
  ui.extend(runPicture(kit, runs));
  ui.extend({ tools: [], readModel: () => void (kit().ed && readLook(kit().writer())) });
  const tool = runTool(kit, runs, around);
  const group = 'services';
  const lines: LineKind = {
    ...runLines,
    isShown({ guid }) {
      // A guid that is not among the present runs counts as not shown.
      const here = runs().find(({ run }) => run.guid === guid);
      return !!here && isVisible(kit(), here);
    },
  };
  lineKinds.push(lines);
  // The entry is found by identity, so it must be the very object pushed above.
  return dispose(
    () => void lineKinds.splice(lineKinds.indexOf(lines), 1),
    addTool(app, kit, tool.extension, { tool: 'pipe', id: 'pipe.draw', label: 'mep.run.pipe', icon: 'pipe', group, big: true }),
    addTool(app, kit, null, { tool: 'duct', id: 'duct.draw', label: 'mep.run.duct', icon: 'duct', group, big: true }),
    addTool(app, kit, null, { tool: 'valve', id: 'valve.place', label: 'mep.valve.place', icon: 'valve', group, tip: 'mep.valve.tip' }),
    checkPanel(app, {
      id: 'systems', label: 'sysb.title', tip: 'sysb.tip', icon: systemsIcon, side: 'right', with: 'panel', guest: true, group,
      load: async () => (await import('./systems-panel-ui')).createSystemsPanel(app),
    }),
    drawnSection(app, kit, 'runs', (ids) => runSection(kit(), runs(), ids)),
  );
}
