/// The way between a storey's plan and the 3D view.

import type { Point } from '../../base/plane';
import type { ModelEntry } from '../core/state';
import { apply, invert, mul, scaling, type Matrix, type Vec3 } from '../ifc/geometry/math';
import type { Viewer3D } from '../view3d/viewer';
import { ModelWriter } from '../write/writer';

const Z_UP_TO_Y_UP: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

export interface PlanSpace {
  toViewer: Matrix; // plan mm to viewer metres
  fromViewer: Matrix;
}

/// The way between the model's own millimetres and the 3D view. It needs no storey.
export function modelSpace(viewer: Viewer3D, { ifc, mi }: ModelEntry): PlanSpace | null {
  const toViewer = mul(viewer.modelMatrix(mi) ?? scaling(1), mul(ifc.api.GetCoordinationMatrix(ifc.mid), mul(Z_UP_TO_Y_UP, scaling(1 / 1000))));
  const fromViewer = invert(toViewer);
  return fromViewer ? { toViewer, fromViewer } : null;
}

export function planSpace(viewer: Viewer3D, entry: ModelEntry, storey: number): PlanSpace | null {
  const model = modelSpace(viewer, entry);
  const { ifc, editor } = entry;
  const toViewer = model && mul(model.toViewer, new ModelWriter(editor.W, ifc.api, ifc.mid).storeyWorld(storey));
  const fromViewer = toViewer && invert(toViewer);
  return fromViewer ? { toViewer, fromViewer } : null;
}

export const planPoint = ({ fromViewer }: PlanSpace, p: readonly number[]): Point => apply(fromViewer, p[0], p[1], p[2]).slice(0, 2) as Point;
export const viewerPoint = ({ toViewer }: PlanSpace, [x, y]: Point, z = 0): Vec3 => apply(toViewer, x, y, z);
