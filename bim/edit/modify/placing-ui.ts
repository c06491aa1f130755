/// Brings the tool by which copies, groups and buildings are placed.

import type { Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { joined, pointsIn3D } from './in-3d-ui';
import { placingTool, type Placing } from './placing-tool-ui';

/**
 * One tool serves both views: the plan uses it directly, and `in3d` follows it through `tool.now`.
 */
export function installPlacing(app: HalvynContext, kit: () => DrawKit): { start(placing: Placing): void; dispose: Dispose } {
  const tool = placingTool(kit);
  let shown: Placing | null = null;
  const in3d = pointsIn3D(app, kit, tool, {
    active: () => !!tool.now,
    take(ghosts) {
      // The edges are handed over only when the placing itself has changed; when it ends, an empty
      // list takes their place.
      if (shown === tool.now) return;
      shown = tool.now;
      ghosts.take(shown?.edges ?? []);
    },
  });
  // The tool starts first, so `tool.now` already holds the new placing when the 3D side follows.
  const start = (placing: Placing) => {
    tool.start(placing);
    in3d.follow();
  };
  // other rooms place things by asking: kit().ask('startPlacing', placing)
  const startPlacing = (placing: unknown) => (start(placing as Placing), true);
  app.ST.modelUi!.extend({ ...joined(tool, () => in3d), startPlacing });
  return {
    start,
    dispose: in3d.dispose,
  };
}
