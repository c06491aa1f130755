/// A board as plain 2D entities on named layers, for a drawing.

import { boxOf, type Box, type Point } from '../geometry/plane';
import type { Board, WorldPad } from '../board/board';
import { ratsnest } from '../board/connectivity';
import type { Panel } from '../fabrication/panel';

export type Entity = { layer: string } & (
  | { type: 'poly'; pts: Point[]; closed: boolean }
  | { type: 'line'; a: Point; b: Point; w?: number }
  | { type: 'circle'; c: Point; r: number }
  | { type: 'text'; at: Point; h: number; rot: number; s: string }
);

const REF_HEIGHT = 1.2;

/// The layer that a copper layer is drawn on: "F.Cu" on "PCB-F-CU".
export const layerFor = (copper: string): string => `PCB-${copper.toUpperCase().replaceAll('.', '-')}`;

const [TOP, BOTTOM, ...INNER] = ['#c83434', '#4d7fc4', '#7fa04d', '#c08a3e', '#8a5fc0', '#3ea0a0'];

/// The layers that a board's entities use, each with its colour.
export function entLayers(board: Board): { name: string; color: string }[] {
  const colorOf = (i: number) => (i === 0 ? TOP : i === board.layers.length - 1 ? BOTTOM : INNER[(i - 1) % INNER.length]);
  return [
    { name: 'PCB-OUTLINE', color: '#2f6f4f' },
    ...board.layers.map((layer, i) => ({ name: layerFor(layer), color: colorOf(i) })),
    { name: 'PCB-PADS', color: '#b08d3c' },
    { name: 'PCB-HOLES', color: '#555555' },
    { name: 'PCB-COURTYARD', color: '#999999' },
    { name: 'PCB-REF', color: '#444444' },
    { name: 'PCB-KEEPOUT', color: '#b0413e' },
    { name: 'PCB-RATS', color: '#3d9a50' },
    { name: 'PCB-PANEL', color: '#6b6b6b' },
  ];
}

/// The outline, keep-outs, zones, tracks by segment, vias (copper, then hole), the parts (each pad with its hole, then
/// courtyard and reference), mounting holes and the ratsnest. Others count on this order.
export function boardEnts(board: Board, { rats = true }: { rats?: boolean } = {}): Entity[] {
  const closed = (layer: string, pts: readonly Point[]): Entity => ({ type: 'poly', layer, pts: pts.map(([x, y]) => [x, y]), closed: true });
  const hole = (x: number, y: number, drill: number): Entity => ({ type: 'circle', layer: 'PCB-HOLES', c: [x, y], r: drill / 2 });
  return [
    closed('PCB-OUTLINE', board.outline),
    ...board.keepouts.map(({ poly }) => closed('PCB-KEEPOUT', poly)),
    ...board.zones.map(({ layer, poly }) => closed(layerFor(layer), poly)),
    ...board.tracks.flatMap(({ layer, width, pts }) => pts.slice(1).map((b, i): Entity => ({ type: 'line', layer: layerFor(layer), a: pts[i], b, w: width }))),
    ...board.vias.flatMap(({ x, y, dia, drill }): Entity[] => [{ type: 'circle', layer: 'PCB-PADS', c: [x, y], r: dia / 2 }, hole(x, y, drill)]),
    ...board.parts.flatMap((part): Entity[] => [
      ...part.pads.flatMap((pad) => {
        const world = board.padWorld(part, pad);
        return [padEnt(world), ...(world.drill > 0 ? [hole(world.x, world.y, world.drill)] : [])];
      }),
      closed('PCB-COURTYARD', board.courtyardWorld(part)),
      { type: 'text', layer: 'PCB-REF', at: [part.x, part.y], h: REF_HEIGHT, rot: part.rot, s: part.ref },
    ]),
    ...board.holes.map(({ x, y, drill }) => hole(x, y, drill)),
    ...(rats ? ratsnest(board).map(([a, b]): Entity => ({ type: 'line', layer: 'PCB-RATS', a, b })) : []),
  ];
}

/// Surface pads on their copper layer, others on a layer of their own.
function padEnt({ prim, layers, drill }: WorldPad): Entity {
  const layer = drill > 0 ? 'PCB-PADS' : layerFor(layers[0]);
  if (prim.k === 'poly') return { type: 'poly', layer, pts: prim.pts, closed: true };
  const { a, b, r } = prim;
  if (a[0] === b[0] && a[1] === b[1]) return { type: 'circle', layer, c: a, r };
  return { type: 'line', layer, a, b, w: 2 * r };
}

export function panelEnts({ instances, scores, routes, opts }: Panel): Entity[] {
  const layer = 'PCB-PANEL';
  return [
    ...instances.map(({ outline }): Entity => ({ type: 'poly', layer, pts: outline, closed: true })),
    ...scores.map(([a, b]): Entity => ({ type: 'line', layer, a, b })),
    ...routes.map((pts): Entity => ({ type: 'line', layer, a: pts[0], b: pts[pts.length - 1], w: opts.slot })),
  ];
}

/// The box around entities; widths of lines and the letters of texts do not count.
export function extentOf(entities: readonly Entity[]): Box {
  return boxOf(
    entities.flatMap((entity): Point[] => {
      if (entity.type === 'poly') return entity.pts;
      if (entity.type === 'line') return [entity.a, entity.b];
      if (entity.type === 'text') return [entity.at];
      const { c, r } = entity;
      return [[c[0] - r, c[1] - r], [c[0] + r, c[1] + r]];
    }),
  );
}
