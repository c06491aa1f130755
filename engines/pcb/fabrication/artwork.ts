/// What every layer of a board shows, for all writers of fabrication files.

import type { Area } from '../geometry/areas';
import { areaOf, type Point } from '../geometry/plane';
import type { Board, Side, WorldPad } from '../board/board';
import { islands } from '../board/connectivity';
import { fillPours } from '../board/pours';
import { LEGEND_WIDTH, legendOf } from './legend';

/**
 * artwork turns a board into a list of layers, each holding pads, lines and areas as plain
 * features. Copper comes first in the board's layer order, then mask, paste and legend for each
 * outer side, and the profile last. The pads are gathered once and serve copper, mask and paste,
 * which differ in the pads they take and in grow. madePours sorts the filled areas once, and each
 * copper layer keeps that order when it picks out its own.
 */
export type Flash = Pick<WorldPad, 'x' | 'y' | 'w' | 'h' | 'rot' | 'shape'>;

/**
 * The pad keeps its true size and grow is the margin on each side, which the reader of the feature
 * adds: 1.0 wide with a grow of 0.05 makes 1.1.
 */
export type Feature =
  | { k: 'pad'; use: 'pin' | 'surface' | 'via'; pad: Flash; grow: number; net: string; ref: string; num: string }
  | { k: 'line'; pts: Point[]; width: number; net: string }
  | { k: 'area'; area: Area; net: string };

export interface ArtLayer {
  name: string; // "F.Cu", "F.Mask" and the like
  kind: 'copper' | 'mask' | 'paste' | 'legend' | 'profile' | 'apart'; // the last shows how a panel's boards come apart
  side: Side | 'inner' | 'all';
  features: Feature[];
}

export const PROFILE_WIDTH = 0.1;

export function artwork(board: Board): ArtLayer[] {
  const { layers, rules } = board;
  const pads = board.items().filter((item) => item.kind === 'pad');
  const padFeature = (item: (typeof pads)[number], grow = 0): Feature => ({
    k: 'pad', use: item.pad.drill ? 'pin' : 'surface', pad: item.pad, grow, net: item.net, ref: item.ref, num: item.num,
  });
  const areas = madePours(board);
  const copper = layers.map((name, i): ArtLayer => {
    const own = <T extends { layer: string }>(list: readonly T[]) => list.filter(({ layer }) => layer === name);
    return {
      name, kind: 'copper',
      side: i === 0 ? 'top' : i === layers.length - 1 ? 'bottom' : 'inner',
      features: [
        // the larger ones first: an area may lie in the hole of another
        ...own(areas).map(({ area, net }): Feature => ({ k: 'area', area, net })),
        ...own(board.tracks).map(({ pts, width, net }): Feature => ({ k: 'line', pts, width, net })),
        ...pads.filter((item) => item.layers.includes(name)).map((item) => padFeature(item)),
        ...board.vias.map(({ net, x, y, dia }): Feature => ({ k: 'pad', use: 'via', pad: { x, y, w: dia, h: dia, rot: 0, shape: 'circle' }, grow: 0, net, ref: '', num: '' })),
      ],
    };
  });

  // On a board of one layer, the first and last layer are the same, so a bottom side would repeat
  // the top's pads.
  const sides = (layers.length > 1 ? ['top', 'bottom'] : ['top']) as Side[];
  const faces = sides.flatMap((side): ArtLayer[] => {
    const outer = side === 'top' ? layers[0] : layers[layers.length - 1];
    const initial = side === 'top' ? 'F' : 'B';
    // board.vias is not read here, so vias add no features to mask or paste.
    const here = pads.filter((item) => item.layers.includes(outer));
    const legend = legendOf(board, side).map((pts): Feature => ({ k: 'line', pts, width: LEGEND_WIDTH, net: '' }));
    // Pads with a drill get no paste, and a side with no other pads gets no paste layer at all.
    const paste = here.filter(({ pad }) => !pad.drill).map((item) => padFeature(item));
    return [
      { name: `${initial}.Mask`, kind: 'mask', side, features: here.map((item) => padFeature(item, rules.maskMargin)) },
      ...(paste.length ? [{ name: `${initial}.Paste`, kind: 'paste', side, features: paste } as const] : []),
      ...(legend.length ? [{ name: `${initial}.Legend`, kind: 'legend', side, features: legend } as const] : []),
    ];
  });
  // The first point is repeated to close the loop, since a line ends at its last point: four
  // corners make five points and four strokes.
  const rims = [board.outline, ...board.cutouts].map((loop): Feature => ({ k: 'line', pts: [...loop, loop[0]], width: PROFILE_WIDTH, net: '' }));
  return [...copper, ...faces, { name: 'Profile', kind: 'profile', side: 'all', features: rims }];
}

/// The areas of zones that their net reaches, from the largest; loose pieces of copper are not made.
function madePours(board: Board): { area: Area; net: string; layer: string }[] {
  const items = board.items();
  const pours = fillPours(board, items);
  // Islands without any item are dropped with their areas.
  const reached = islands(board, items, pours).filter(({ items: members }) => members.length).flatMap(({ areas }) => areas);
  // Zones without a net skip that filter and keep all their areas. The index in pours is also the
  // index in board.zones.
  const loose = pours.flatMap((areas, zone) => (board.zones[zone].net ? [] : areas.map((area) => ({ zone, area }))));
  // Only the outer loop counts for the order; holes are not subtracted.
  return [...reached, ...loose].sort((a, b) => areaOf(b.area.outer) - areaOf(a.area.outer)).map(({ zone, area }) => ({ area, net: board.zones[zone].net, layer: board.zones[zone].layer }));
}
