/// Where a drawing in map coordinates, as a surveyor's, lies in the plan of a level: its middle lands exactly, and what is
/// around it is turned and sized as the map is there.

import type { Point } from '../../base/plane';
import { apply, invert, type Matrix } from '../ifc/geometry/math';
import type { MapReference } from '../site/georef/ifc-geo';

const STEP = 100_000; // mm that tell the map's turn
const NEAR = 10_000_000; // mm from the plan's origin, beyond which the drawing is of somewhere else

export interface MapPlace {
  x: number; // mm
  y: number;
  angle: number; // degrees
  scale: number;
}

/// `middle` counts in mm from the map's origin, `storey` takes the level's plan into the file's, both mm.
export function placeOnMap({ matrix, mapUnitM, fileUnitM }: Pick<MapReference, 'matrix' | 'mapUnitM' | 'fileUnitM'>, storey: Matrix, middle: Point): MapPlace | null {
  const [toFile, toPlan] = [invert(matrix), invert(storey)];
  if (!toFile || !toPlan) return null;
  const inPlan = ([x, y]: Point): Point => {
    const [fx, fy] = apply(toFile, x / 1000 / mapUnitM, y / 1000 / mapUnitM, 0).map((value) => value * fileUnitM * 1000);
    return apply(toPlan, fx, fy, 0).slice(0, 2) as Point;
  };
  const [[x, y], [ex, ey]] = [inPlan(middle), inPlan([middle[0] + STEP, middle[1]])];
  const scale = Math.hypot(ex - x, ey - y) / STEP;
  return scale > 0 && Math.hypot(x, y) < NEAR ? { x, y, angle: (Math.atan2(ey - y, ex - x) * 180) / Math.PI, scale } : null;
}
