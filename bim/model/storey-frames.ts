/// Carrying plan points from one storey's plan into another's. Storeys mostly share one frame, but files of other
/// programs may place and turn each by itself.

import type { Point } from '../../base/plane';
import { invert, mul, pointThrough } from '../ifc/geometry/math';
import type { ModelWriter } from '../write/writer';

export type PlanMap = (p: Point) => Point;

export function planMap(w: ModelWriter, from: number, to: number): PlanMap {
  if (from === to) return (p) => p;
  const back = invert(w.storeyWorld(to));
  if (!back) return (p) => p;
  const matrix = mul(back, w.storeyWorld(from));
  return pointThrough(matrix);
}
