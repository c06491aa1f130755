/// A model that the person hasn't turned yet stays fitted while the 3D view changes its size, and while the
/// first walls of a new building are drawn in the plan.

import { Box3, Vector3 } from 'three';
import type { HalvynContext } from '../core/state';

export function keepFitted({ ST: { viewer }, models: open, stage, on }: HalvynContext): void {
  // a new building has nothing to look at yet: the view shows the ground where it will stand
  const plot = new Box3(new Vector3(-6, 0, -6), new Vector3(6, 3, 6));
  viewer.extraBoxes.push(() => (open.length && !viewer.batches.length ? plot : null));

  let turned = false;
  let fitted = 0;
  let count = 0; // of the models
  const size = () => viewer.box.getSize(new Vector3()).length();
  const fit = () => {
    // a saved view, or one of the cube's, was chosen too
    if (turned || !viewer.layers.size || (fitted && viewer.standing !== 'iso')) return;
    fitted = size();
    viewer.resize();
    viewer.view('iso');
  };
  for (const event of ['pointerdown', 'wheel'] as const) stage.view3d.addEventListener(event, () => (turned = true), { capture: true, passive: true });
  const follow = () => void (Math.abs(size() - fitted) > fitted * 0.05 && fit());
  on('models', (models) => {
    if (models.length < 2) turned = false;
    else if (models.length > count && size() < fitted * 10) follow(); // one more is seen whole, too, unless it is far away
    count = models.length;
    fitted = size();
  });
  on('edit', follow);
  stage.onChange(() => requestAnimationFrame(fit));
}
