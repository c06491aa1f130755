/// A command that puts a plan tool in hand, or out of it, with its place in the ribbon.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import type { DrawExtension, DrawKit } from '../draw/kit';

export interface ToolCommand {
  tool: string;
  id: string;
  label: string; // text key
  icon: string;
  group: string; // of the ribbon
  keys?: string;
  big?: boolean;
  more?: boolean; // behind the group's name
  tip?: string; // text key
  /// Why the open model can't have what the tool makes; empty where it can.
  why?: () => string;
}

/// Whether a tool is in hand, in the plan or in an elevation.
export const toolRuns = (app: HalvynContext, kit: () => DrawKit, tool: string): boolean => kit().S.tool === tool || app.tool?.id === `elevation.${tool}`;

export function addTool(app: HalvynContext, kit: () => DrawKit, extension: DrawExtension | null, { tool, group, big, more, why, ...command }: ToolCommand): Dispose {
  if (extension) app.ST.modelUi!.extend(extension);
  return dispose(
    app.commands.add({
      ...command,
      run(from) {
        // a second click on the button lets go of the tool, its key begins anew
        const had = toolRuns(app, kit, tool);
        if (had) kit().setTool('select');
        if (!had || !from?.block) kit().setTool(tool);
      },
      pressed: () => toolRuns(app, kit, tool),
      why: () => (app.cur() ? kit().whyTool(tool) || why?.() || '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: command.id, group, big, more }),
  );
}
