/// The site's own axes: the placement of the model's first IfcSite, in millimetres. Whatever belongs to the site keeps
/// its place in them when storeys are moved or turned.

import type { Point } from '../../base/plane';
import { apply, invert, type Matrix } from '../ifc/geometry/math';
import { scaleT, type ModelWriter } from '../write/writer';

/// From the site's axes into the world. Throws when the model has no site.
function siteWorld(w: ModelWriter): Matrix {
  const [site] = w.index.ofType('IFCSITE');
  if (site === undefined) throw new Error('The model has no site.');
  return scaleT(w.read.placement(w.read.r(site, 'ObjectPlacement')), w.unitMm);
}

/// Points of a storey's plan in the site's axes.
export function planToSite(w: ModelWriter, storey: number, points: readonly Point[]): Point[] {
  const back = invert(siteWorld(w));
  if (!back) throw new Error('The site has no usable placement.');
  const world = w.storeyWorld(storey);
  return points.map(([x, y]) => {
    const [sx, sy] = apply(back, ...apply(world, x, y, 0));
    return [sx, sy];
  });
}
