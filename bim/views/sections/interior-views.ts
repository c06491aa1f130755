/// Elevations of a room from inside: four markers in its middle, one for each way, whose views reach from wall to wall.

import { angleOf, boxOf, direction, distance, dot, sub, turned, type Point, type Polygon } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { op } from '../../write/operation';
import { SIDES, type Side } from '../keys';
import type { Crop } from '../records/plan-settings';
import { setProjected } from '../records/projected';
import { placeElevationMarker } from './section-lines';

const BESIDE = 400; // mm that is shown beyond the room on either side, for its walls
const AROUND = 350; // the same below its floor and above its ceiling
const PAST = 50; // mm that is seen behind the farthest corner
const STRAIGHT = 0.01; // degrees

export interface ShownRoom {
  level: string; // GlobalId
  name: string;
  poly: Polygon;
  height: number;
}

export interface InteriorView {
  side: Side; // the wall that it looks at
  at: Point;
  toward: Point;
  depth: number;
  crop: Crop; // in the view's axes: x along its right-hand direction from the plan's origin, y from the floor
}

/// The walls as they are called where the room isn't turned.
const TURNS: Readonly<Record<Side, number>> = { north: 90, east: 0, south: 270, west: 180 };

/// The views of a room, square to its longest side. They cut it in the middle, also where an L-shaped one has none.
export function interiorViews({ poly, height }: Pick<ShownRoom, 'poly' | 'height'>): InteriorView[] {
  if (poly.length < 3) return [];
  const sides = poly.map((a, i): [Point, Point] => [a, poly[(i + 1) % poly.length]]);
  const [a, b] = sides.reduce((longest, side) => (distance(...side) > distance(...longest) ? side : longest));
  const turn = (((((angleOf(sub(b, a)) * 180) / Math.PI + 45) % 90) + 90) % 90) - 45;
  const skew = Math.abs(turn) < STRAIGHT ? 0 : turn;
  const back = (-skew * Math.PI) / 180;
  const { x0, y0, x1, y1 } = boxOf(poly.map((p) => (skew ? turned(p, back) : p)));
  const middle: Point = [(x0 + x1) / 2, (y0 + y1) / 2];
  const at = skew ? turned(middle, -back) : middle;
  return SIDES.map((side) => {
    const dir = direction(((TURNS[side] + skew) * Math.PI) / 180);
    const right: Point = [dir[1], -dir[0]];
    const [across, deep] = [right, dir].map((axis) => poly.map((p) => dot(p, axis)));
    return {
      side, at,
      toward: [at[0] + dir[0] * 1000, at[1] + dir[1] * 1000],
      depth: Math.max(...deep) + PAST - dot(at, dir),
      crop: [Math.min(...across) - BESIDE, -AROUND, Math.max(...across) + BESIDE, height + AROUND],
    };
  });
}

/// Places the views of some rooms. `sections` are the GlobalIds of their markers.
export const placeInteriorViews = (rooms: readonly ShownRoom[]) =>
  op((w) => {
    const handle = { W: w.W, api: w.api, mid: w.mid };
    const sections = rooms.flatMap((room) =>
      interiorViews(room).map(({ side, at, toward, depth, crop }) => {
        const { section } = placeElevationMarker({ level: room.level, at, toward, depth, title: t(`interior.of.${side}`, { room: room.name }) })(handle) as { section: string };
        setProjected(`section:${section}`, { crop })(handle);
        return section;
      }),
    );
    return { id: null, ids: [], sections };
  });
