/// The ground that a model brings itself: the surface of its site and of its terrain elements. Where several lie over
/// each other, the highest counts.

import { BoxGrid } from '../../../base/box-grid';
import { boxOf, type Point } from '../../../base/plane';
import { apply, invert, mul } from '../../ifc/geometry/math';
import { scaleT, type ModelWriter } from '../../write/writer';

const CLASSES = ['IFCSITE', 'IFCGEOGRAPHICELEMENT'];

type Corner = readonly [x: number, y: number, z: number];

export const groundsIn = (w: ModelWriter): number[] => CLASSES.flatMap((name) => w.index.ofType(name)).filter((id) => w.read.r(id, 'Representation') !== undefined);

export const hasGround = (w: ModelWriter): boolean => groundsIn(w).length > 0;

/// Its height above a storey's floor at a plan point, or null when the model has no ground.
export function siteGround(w: ModelWriter, storey: number): ((p: Point) => number | null) | null {
  const ids = groundsIn(w);
  const toPlan = ids.length ? invert(w.storeyWorld(storey)) : null;
  if (!toPlan) return null;
  const geometry = w.api.geometry(w.mid);
  const triangles: (readonly [Corner, Corner, Corner])[] = [];
  for (const { geomId, matrix } of ids.flatMap((id) => geometry.pieces(id))) {
    const mesh = geometry.mesh(geomId);
    if (!mesh) continue;
    const place = mul(toPlan, scaleT(matrix, w.unitMm));
    const corner = (i: number): Corner => {
      const [x, y, z] = [0, 1, 2].map((axis) => mesh.pos[3 * mesh.idx[i] + axis] * w.unitMm);
      return apply(place, x, y, z);
    };
    for (let i = 0; i < mesh.idx.length; i += 3) triangles.push([corner(i), corner(i + 1), corner(i + 2)]);
  }
  if (!triangles.length) return null;
  const boxes = triangles.flatMap((corners) => {
    const { x0, y0, x1, y1 } = boxOf(corners.map(([x, y]): Point => [x, y]));
    return [x0, y0, x1, y1];
  });
  const grid = new BoxGrid(Float64Array.from(boxes));
  return ([x, y]) => {
    let top: number | null = null;
    grid.near(x, y, x, y, (i) => {
      const z = heightIn(triangles[i], x, y);
      if (z !== null && (top === null || z > top)) top = z;
    });
    return top;
  };
}

/// The height of a triangle over a plan point; null beside it, and on upright ones.
function heightIn([a, b, c]: readonly [Corner, Corner, Corner], x: number, y: number): number | null {
  const whole = (b[0] - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (b[1] - a[1]);
  if (Math.abs(whole) < 1e-6) return null;
  const v = ((x - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (y - a[1])) / whole;
  const u = ((b[0] - a[0]) * (y - a[1]) - (x - a[0]) * (b[1] - a[1])) / whole;
  return v >= -1e-9 && u >= -1e-9 && u + v <= 1 + 1e-9 ? a[2] + (b[2] - a[2]) * v + (c[2] - a[2]) * u : null;
}
