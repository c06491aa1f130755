/// Whether something fits into its wall: within its length, and under its top, which may rise and fall.

import { refuse } from '../../../base/refusal';
import { profileAt } from '../shape';
import type { Opening, Wall } from '../wall';

const SLACK = 0.5; // mm

export function checkFit({ offset, width, height, sill }: Pick<Opening, 'offset' | 'width' | 'height' | 'sill'>, wall: Wall): void {
  if (!Number.isFinite(offset + sill) || offset < -0.5 || offset + width > wall.len + 0.5) refuse('model.err.nofit');
  // a wall that goes up to a roof is as high as the roof lets it
  if (wall.shape?.attachTop) return;
  if (sill - wall.baseOffset + height > topOver(wall, offset, offset + width) + SLACK) refuse('model.err.tootall');
}

/// The lowest place of a wall's top over a stretch of it, above its base.
function topOver({ height, shape }: Wall, from: number, to: number): number {
  const top = shape?.profile?.top;
  if (!top?.length) return height;
  return Math.min(...[from, to, ...top.flatMap(([s]) => (s > from && s < to ? [s] : []))].map((s) => profileAt(top, s) ?? height));
}
