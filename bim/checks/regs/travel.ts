/// How far it is out of each room: straight to its doors, and on from door to door, over the stairs, until one leads
/// outside. Inside a room the way is measured straight.

import { distance, inPolygon, type Point } from '../../../base/plane';
import { type DesignInput, hostedBy, isWayThrough, openingsOf } from '../design/design-checks';

export interface Travel {
  direct: number | null; // mm to the nearest door, from the corner farthest from it
  route: number | null; // mm to the outside
}

interface Way {
  rooms: { room: number; p: Point }[];
  length: number; // of a stair between its ends; 0 for a door
  out: boolean; // it has a room on one side only
}

export function travelDistances(input: DesignInput): Travel[] {
  const { rooms, stairs, ramps } = input;
  const hosted = hostedBy(input);
  const doors = new Map<string, Way>();
  rooms.forEach((room, at) => {
    for (const { opening, p } of openingsOf(room, input, hosted)) {
      if (!isWayThrough(opening)) continue;
      const way = doors.get(opening.guid) ?? { rooms: [], length: 0, out: true };
      way.rooms.push({ room: at, p });
      way.out = way.rooms.length === 1;
      doors.set(opening.guid, way);
    }
  });
  const roomAt = (storey: number, p: Point) => rooms.findIndex((room) => room.storey === storey && inPolygon(room.poly, p));
  const flights = [...stairs, ...ramps].flatMap(({ ends, walk }): Way[] => {
    const found = ends.map(({ storey, p }) => ({ room: roomAt(storey, p), p })).filter(({ room }) => room >= 0);
    const length = walk.slice(1).reduce((sum, { p, z }, at) => sum + Math.hypot(distance(p, walk[at].p), z - walk[at].z), 0);
    return found.length > 1 ? [{ rooms: found, length, out: false }] : [];
  });
  // of other programs' stairs only the shape is known, on their storey and on the one above
  const elevation = new Map(input.levels.map((level) => [level.id, level.elevation]));
  const foreign = input.landings.flatMap(({ storey, points }, at): Way[] => {
    const above = input.landings[at + 1];
    if (!above || above.storey === storey || above.points.length !== points.length) return [];
    const reached = [{ storey, points }, above].flatMap((end) => {
      const found = end.points.map((p) => ({ room: roomAt(end.storey, p), p })).find(({ room }) => room >= 0);
      return found ? [found] : [];
    });
    const length = Math.hypot(distance(points[0], points[points.length - 1]), (elevation.get(above.storey) ?? 0) - (elevation.get(storey) ?? 0));
    return reached.length > 1 ? [{ rooms: reached, length, out: false }] : [];
  });
  const ways = [...doors.values(), ...flights, ...foreign];
  const through = rooms.map((_, at) => ways.flatMap((way) => way.rooms.filter(({ room }) => room === at).map(({ p }) => ({ way, p }))));

  // from the ways out inwards, the nearest first
  const left = new Map<Way, number>(ways.filter(({ out }) => out).map((way) => [way, 0]));
  const settled = new Map<Way, number>();
  while (left.size) {
    const [way, so] = [...left].reduce((best, each) => (each[1] < best[1] ? each : best));
    left.delete(way);
    settled.set(way, so);
    for (const { room, p } of way.rooms) {
      for (const next of through[room]) {
        if (settled.has(next.way)) continue;
        const far = so + way.length + distance(p, next.p);
        if (far < (left.get(next.way) ?? Infinity)) left.set(next.way, far);
      }
    }
  }
  return rooms.map(({ poly }, at): Travel => {
    const most = (far: (corner: Point) => number) => {
      const worst = Math.max(...poly.map(far));
      return through[at].length && Number.isFinite(worst) ? worst : null;
    };
    return {
      direct: most((corner) => Math.min(...through[at].map(({ p }) => distance(corner, p)))),
      route: most((corner) => Math.min(...through[at].map(({ way, p }) => distance(corner, p) + way.length + (settled.get(way) ?? Infinity)))),
    };
  });
}

