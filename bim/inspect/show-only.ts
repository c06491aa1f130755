/// Shows only some elements, or all again, and brings the model tree in step.

import type { HalvynContext } from '../core/state';

export function showOnly(app: HalvynContext, keys: Iterable<number> | null, { ghost = false } = {}): void {
  const { viewer } = app.ST;
  if (keys) viewer.vis.isolate(keys, { ghost });
  else viewer.vis.showAll();
  viewer.applyVisibility();
  app.properties.refresh();
}
