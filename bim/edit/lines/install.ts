/// Changing whatever has a line: trimming, corners, offsets, aligning, dividing, and the grips of lines.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { addTool } from '../../plan/tools/tool-command-ui';
import { divideTool, rejoinPicked } from './divide-tool';
import { lineGrips } from './line-grips-ui';
import { lockSection, lockTool } from './lock-tool';
import { offsetTool } from './offset-tool';
import { trimTool } from './trim-tool';

/**
 * Registers the line-editing tools, the rejoin command with its ribbon entry and the section for
 * wall locks, and returns one Dispose for them. The tools get the kit as a function, so they read
 * the current one at each use. Rejoining is a plain command: it acts at once on the picked walls
 * and never becomes the active tool.
 */
const [rejoinIcon] = iconNames('arrows-join');

export function installLines(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t } = app;
  const group = 'modify';
  const stop = dispose(
    addTool(app, kit, offsetTool(kit, { distance: 1000, copy: false }), { tool: 'woffset', id: 'modify.offset', label: 'walls.tool.offset', icon: 'arrows-split-2', group, keys: 'Shift+O' }),
    addTool(app, kit, trimTool(kit, 'trim'), { tool: 'trim', id: 'modify.trim', keys: 'Shift+T', label: 'walls.tool.trim', icon: 'arrow-bar-to-right', group }),
    addTool(app, kit, trimTool(kit, 'corner'), { tool: 'corner', id: 'modify.corner', keys: 'Shift+C', label: 'walls.tool.corner', icon: 'corner-down-right', group }),
    addTool(app, kit, lockTool(kit), { tool: 'wlock', id: 'wall.align', label: 'walls.tool.align', icon: 'align-box-left-middle', group }),
    addTool(app, kit, divideTool(kit), { tool: 'wdivide', id: 'wall.divide', label: 'walls.tool.divide', icon: 'layout-columns', group, more: true }),
    app.commands.add({
      id: 'wall.rejoin',
      label: 'walls.tool.rejoin',
      icon: rejoinIcon,
      run: () => rejoinPicked(kit()),
      // The open model is tested first, so the kit is only asked for its picked elements when
      // there is one. An empty string means there is no objection. Only the number of walls is
      // tested here; rejoinPicked checks whether they really fit together.
      why: () => (!app.cur() ? t('app.why.nomodel') : kit().pickedElements().walls.length > 1 ? '' : t('wall.attach.why')),
    }),
    app.ribbon.add({ id: 'wall.rejoin', group, more: true }),
    app.properties.section({ id: 'wall-locks', order: 45, content: lockSection(app, kit) }),
  );
  // The model's interface must exist before this runs. The grips belong to no tool of their own,
  // so they are added as an extension instead of through addTool.
  app.ST.modelUi!.extend(lineGrips(kit));
  return stop;
}
