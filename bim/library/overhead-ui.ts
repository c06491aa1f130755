/// What hangs over a place of the open model, as it is drawn.

import type { HalvynContext } from '../core/state';
import { apply, invert, scaling, type Vec3 } from '../ifc/geometry/math';
import { modelSpace } from '../plan/plan-space';
import { undersideOver } from './overhead';

/// The floor, ceiling or roof over a point on the floor (model millimetres), in mm above it.
export function undersideAt(app: HalvynContext, p: Vec3, classes?: RegExp): number | null {
  const { ST } = app;
  const entry = app.cur();
  const space = entry && modelSpace(ST.viewer, entry);
  if (!space || !ST.model) return null;
  const moved = invert(ST.viewer.modelMatrix(entry.mi) ?? scaling(1));
  const height = moved && undersideOver(ST.model, apply(moved, ...apply(space.toViewer, ...p)), classes);
  return height ? height * 1000 : null;
}
