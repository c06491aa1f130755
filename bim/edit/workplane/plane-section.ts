/// What a plane cuts of the model as it is drawn, for the face-on view.

import { planeSection, toPlane, type Frame } from '../../../base/plane-frame';
import { apply, type Matrix } from '../../ifc/geometry/math';
import type { ModelBatch } from '../../model/types';

const ON = 0.5; // mm off the plane that still count as on it

/// Segments u, v to u, v. `toModel` leads from the batches to model millimetres.
export function sectionOf(F: Frame, batches: readonly ModelBatch[], toModel: Matrix): number[][] {
  const segments = new Map<string, number[]>();
  for (const { space, positions, indices } of batches) {
    if (space) continue;
    const count = positions.length / 3;
    const off = new Float32Array(count);
    const points = new Float64Array(positions.length);
    for (let i = 0; i < count; i++) {
      const p = apply(toModel, positions[i * 3], positions[i * 3 + 1], positions[i * 3 + 2]);
      points.set(p, i * 3);
      off[i] = toPlane(F, p)[2];
    }
    for (let i = 0; i < indices.length; i += 3) {
      const [a, b, c] = [indices[i], indices[i + 1], indices[i + 2]];
      const [low, high] = [Math.min(off[a], off[b], off[c]), Math.max(off[a], off[b], off[c])];
      if (low > ON || high < -ON) continue;
      const corners = [a, b, c].flatMap((at) => [points[at * 3], points[at * 3 + 1], points[at * 3 + 2]]);
      for (const segment of planeSection(F, corners, ON)) {
        // neighbours share the edges that lie in the plane
        const ends = [segment.slice(0, 2), segment.slice(2)].map((end) => end.map((mm) => Math.round(mm)).join());
        segments.set(ends.sort().join(' '), segment);
      }
    }
  }
  return [...segments.values()];
}
