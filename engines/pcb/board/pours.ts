/// What is left of a zone's outline once it keeps clear of everything else: the copper that is made. A zone keeps
/// clear of the zones of other nets before it.

import { grow, intersect, loopsOf, shifted, subtract, union, type Area } from '../geometry/areas';
import { anticlockwise, boxesMeet, boxOf, grownBox, rodPolygon, type Polygon } from '../geometry/plane';
import type { Board, CopperObject, Keepout } from './board';
import { primitiveBox, type Primitive } from './copper';

/// The areas of every zone, by its place in the list of zones.
export function fillPours(board: Board, items: readonly CopperObject[] = board.items()): Area[][] {
  if (!board.zones.length) return [];
  const { edgeClearance, holeToCopper, clearance, trackWidth } = board.rules;
  const plate = subtract(
    grow(union([board.outline]), -edgeClearance, true),
    board.cutouts.map((poly) => shifted(anticlockwise(poly), edgeClearance, true)),
  );
  const bare = board.drills().filter(({ plated }) => !plated);
  const filled: Area[][] = [];
  for (const zone of board.zones) {
    const room = Math.max(clearance, zone.clearance);
    const box = grownBox(boxOf(zone.poly), room);
    const foreign = items.filter(
      ({ kind, net, layers, prim }) => kind !== 'zone' && (!net || net !== zone.net) && layers.includes(zone.layer) && boxesMeet(primitiveBox(prim), box),
    );
    const others = board.zones.slice(0, filled.length).flatMap(({ net, layer }, i) => (layer === zone.layer && (!net || net !== zone.net) ? filled[i] : []));
    const open = subtract(intersect(union([zone.poly]), plate), [
      ...foreign.map(({ prim }) => around(prim, room)),
      ...bare.map(({ x, y, drill }) => rodPolygon([x, y], [x, y], drill / 2 + holeToCopper, 6, true)),
      ...board.keepouts.filter((keepout) => keepout.kind === 'route' && keepsOut(board, keepout, zone.layer)).map(({ poly }) => anticlockwise(poly)),
      ...grow(others, room, true).flatMap(loopsOf),
    ]);
    // necks thinner than a track carry nothing and may come off
    filled.push(grow(grow(open, -trackWidth / 2, true), trackWidth / 2));
  }
  return filled;
}

/// Whether a keep-out counts on a copper layer.
export function keepsOut({ layers }: Board, { side }: Keepout, layer: string): boolean {
  return side === 'both' || layer === (side === 'top' ? layers[0] : layers[layers.length - 1]);
}

/// A shape with room on all sides, counter-clockwise.
function around(prim: Primitive, room: number): Polygon {
  return prim.k === 'cap' ? rodPolygon(prim.a, prim.b, prim.r + room, 6, true) : shifted(anticlockwise(prim.pts), room, true);
}
