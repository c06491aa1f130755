/// Where the coordinates of a link lie in the model. A model that knows its place on the map holds them there. Any other
/// has its zero at the link's origin.

import type { Point } from '../../../base/plane';
import { readConversion } from '../georef/georef-model';
import { placeOf, type Reproject } from '../terrain/make-ground';
import type { ModelWriter } from '../../write/writer';
import type { BookMeta } from './book';
import { UNITS, type SitePackage } from './package';

type Spot = [x: number, y: number, z: number];

export interface LinkFrame {
  to(p: Spot): Spot; // from the package into the world, mm
  flat(ring: readonly Point[]): Point[]; // the same in plan
  back(p: Point): Point; // from the world into the package
  unitMm: number;
  offset: Point; // mm taken off in the plan
  datum: number; // of the package's heights, in its unit
}

export type LinkCoordinates = Pick<SitePackage, 'units' | 'origin'> & { crs: { code: number } | null };

/// Those of a package, whose link keeps the origin with which it began.
export function coordinatesOf({ meta }: { meta: BookMeta }, pkg?: SitePackage): LinkCoordinates {
  if (!pkg) return { units: meta.units, origin: meta.origin, crs: meta.crs === null ? null : { code: meta.crs } };
  if (!meta.link) return pkg;
  const k = UNITS[meta.units] / UNITS[pkg.units];
  const { x, y, z } = meta.origin;
  return { units: pkg.units, origin: { x: x * k, y: y * k, z: z * k }, crs: pkg.crs };
}

export function frameOf(w: ModelWriter, { units, origin, crs }: LinkCoordinates, reproject: Reproject | null = null): LinkFrame {
  const unitMm = UNITS[units];
  const { x: ox, y: oy, z: oz } = origin;
  const whole = (to: LinkFrame['to'], offset: Point, datum: number): LinkFrame => ({
    to, unitMm, offset, datum,
    flat: (ring) => ring.map(([x, y]) => to([x, y, datum]).slice(0, 2) as Point),
    back: (p) => solved(([x, y]) => to([x, y, datum]).slice(0, 2) as Point, p, [ox, oy]),
  });
  if (readConversion(w.api, w.mid)) {
    const survey = { name: '', pts: [origin], faces: [], lines: [], source: 'link', unitMm, code: crs?.code ?? null };
    const { to, how } = placeOf(w, survey, unitMm, [0, 0], reproject);
    if (how === 'map') {
      return whole(([x, y, z]) => {
        const p = to({ x, y, z });
        return [p.x, p.y, p.z];
      }, [0, 0], 0);
    }
  }
  return whole(([x, y, z]) => [(x - ox) * unitMm, (y - oy) * unitMm, (z - oz) * unitMm], [ox * unitMm, oy * unitMm], oz);
}

/// Where a smooth map has a value: Newton's method, as the way there may lead through two projections.
function solved(to: (p: Point) => Point, value: Point, near: Point): Point {
  let [x, y] = near;
  for (let round = 0; round < 20; round++) {
    const [u, v] = to([x, y]);
    const [du, dv] = [value[0] - u, value[1] - v];
    if (Math.hypot(du, dv) < 0.01) break; // mm
    const [a, b] = [to([x + 1, y]), to([x, y + 1])];
    const [ux, vx, uy, vy] = [a[0] - u, a[1] - v, b[0] - u, b[1] - v];
    const det = ux * vy - uy * vx;
    if (!det) break;
    x += (du * vy - dv * uy) / det;
    y += (dv * ux - du * vx) / det;
  }
  return [tidy(x), tidy(y)];
}

/// To a tenth of a millimetre where the unit is a metre.
export const tidy = (value: number): number => Math.round(value * 1e4) / 1e4;
