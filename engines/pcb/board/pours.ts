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
  // necks thinner than a track carry nothing and may come off: all is first kept half a track farther away, then
  // what is left grows back
  const neck = trackWidth / 2;
  const inset = (poly: Polygon, by: number) => grow(union([poly]), -by, true);
  const plate = subtract(
    inset(board.outline, edgeClearance + neck),
    board.cutouts.map((poly) => shifted(anticlockwise(poly), edgeClearance + neck, true)),
  );
  const bare = board.drills().filter(({ plated }) => !plated);
  const filled: Area[][] = [];
  for (const zone of board.zones) {
    const room = Math.max(clearance, zone.clearance) + neck;
    const box = grownBox(boxOf(zone.poly), room);
    const isForeign = (net: string, layer: string) => layer === zone.layer && (!net || net !== zone.net);
    const foreign = items.filter(({ kind, net, layers, prim }) => kind !== 'zone' && layers.some((layer) => isForeign(net, layer)) && boxesMeet(primitiveBox(prim), box));
    const others = filled.flatMap((areas, i) => (isForeign(board.zones[i].net, board.zones[i].layer) ? areas : []));
    const open = subtract(intersect(inset(zone.poly, neck), plate), [
      ...foreign.map(({ prim }) => around(prim, room)),
      ...bare.map(({ x, y, drill }) => rodPolygon([x, y], [x, y], drill / 2 + holeToCopper + neck, STEPS, true)),
      ...board.keepouts.filter((keepout) => keepout.kind === 'route' && keepsOut(board, keepout, zone.layer)).map(({ poly }) => shifted(anticlockwise(poly), neck, true)),
      ...grow(others, room, true).flatMap(loopsOf),
    ]);
    filled.push(grow(open, neck));
  }
  return filled;
}

const STEPS = 6; // of a half circle

/// Whether a keep-out counts on a copper layer.
export function keepsOut({ layers }: Board, { side }: Keepout, layer: string): boolean {
  return side === 'both' || layer === (side === 'top' ? layers[0] : layers[layers.length - 1]);
}

/// A shape with room on all sides, counter-clockwise.
function around(prim: Primitive, room: number): Polygon {
  return prim.k === 'cap' ? rodPolygon(prim.a, prim.b, prim.r + room, STEPS, true) : shifted(anticlockwise(prim.pts), room, true);
}
