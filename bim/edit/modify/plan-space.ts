/// The way between a storey's plan and the 3D view.

import type { Point } from '../../../base/plane';
import type { ModelEntry } from '../../app/state';
import { apply, invert, mul, scaling, type Matrix, type Vec3 } from '../../ifc/geometry/math';
import type { Viewer3D } from '../../view3d/viewer';
import { ModelWriter } from '../../write/writer';

/**
 * Written column by column: (x, y, z) becomes (x, z, -y), so height ends up in y.
 */
const Z_UP_TO_Y_UP: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

export interface PlanSpace {
  toViewer: Matrix; // plan mm to viewer metres
  fromViewer: Matrix;
}

export function planSpace(viewer: Viewer3D, { ifc, editor, mi }: ModelEntry, storey: number): PlanSpace | null {
  const w = new ModelWriter(editor.W, ifc.api, ifc.mid);
  const model = mul(ifc.api.GetCoordinationMatrix(ifc.mid), mul(Z_UP_TO_Y_UP, scaling(1 / 1000)));
  // The rightmost matrix acts first: from the storey to the world in mm, then to metres (3000
  // becomes 3), then y up, and last the model's own place in the viewer.
  const toViewer = mul(viewer.modelMatrix(mi) ?? scaling(1), mul(model, w.storeyWorld(storey)));
  const fromViewer = invert(toViewer);
  // Without an inverse there is no space at all, so whoever holds one can go both ways.
  return fromViewer ? { toViewer, fromViewer } : null;
}

/**
 * Height is dropped: points above one another on the storey give the same plan point.
 */
export const planPoint = ({ fromViewer }: PlanSpace, p: readonly number[]): Point => apply(fromViewer, p[0], p[1], p[2]).slice(0, 2) as Point;
export const viewerPoint = ({ toViewer }: PlanSpace, [x, y]: Point, z = 0): Vec3 => apply(toViewer, x, y, z);
