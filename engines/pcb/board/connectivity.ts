/// Which copper of a net hangs together, and the shortest lines that would join what does not.

import type { Area } from '../geometry/areas';
import { Grid } from '../geometry/grid';
import { boxOf, distance, grownBox, type Point } from '../geometry/plane';
import type { Board, CopperObject } from './board';
import { gap, primitiveBox, touchesArea } from './copper';
import { fillPours } from './pours';

/// Copper of one net that hangs together. Objects stand for their places in the list of items.
export interface Island {
  net: string;
  items: number[];
  areas: { zone: number; area: Area }[];
}

export interface Connectivity {
  items: CopperObject[];
  /// The nets in pieces: the ids of the pads in each piece.
  unconnected: { net: string; groups: string[][] }[];
}

/// The board's connections; with `zones` false, as if it had no zones.
export function connectivity(board: Board, { zones = true }: { zones?: boolean } = {}): Connectivity {
  const items = board.items();
  const byNet = new Map<string, string[][]>();
  for (const { net, items: members } of islands(board, items, zones ? undefined : [])) {
    const pads = members.filter((i) => items[i].kind === 'pad').map((i) => items[i].id);
    if (pads.length) byNet.set(net, [...(byNet.get(net) ?? []), pads]);
  }
  const unconnected = [...byNet].filter(([, groups]) => groups.length > 1).map(([net, groups]) => ({ net, groups }));
  return { items, unconnected };
}

/// The pieces of every net, in the order of their first objects.
export function islands(board: Board, items: readonly CopperObject[], pours: readonly Area[][] = fillPours(board, items)): Island[] {
  const areas = pours.flatMap((list, zone) => list.map((area) => ({ zone, area })));
  const parent = Array.from({ length: items.length + areas.length }, (_, i) => i);
  const root = (i: number): number => {
    while (parent[i] !== i) i = parent[i] = parent[parent[i]];
    return i;
  };
  const join = (i: number, j: number) => {
    const [a, b] = [root(i), root(j)];
    parent[Math.max(a, b)] = Math.min(a, b);
  };

  const grid = Grid.of(items.map(({ prim }) => grownBox(primitiveBox(prim), TOUCHING)), 4);
  grid.pairs((i, j) => {
    const [a, b] = [items[i], items[j]];
    if (!a.net || a.net !== b.net || a.kind === 'zone' || b.kind === 'zone' || root(i) === root(j)) return;
    if (a.layers.some((layer) => b.layers.includes(layer)) && gap(a.prim, b.prim) <= TOUCHING) join(i, j);
  });
  areas.forEach(({ zone, area }, n) => {
    const { net, layer } = board.zones[zone];
    if (!net) return;
    grid.near(boxOf(area.outer), (i) => {
      const item = items[i];
      if (item.net === net && item.kind !== 'zone' && item.layers.includes(layer) && touchesArea(item.prim, area)) join(i, items.length + n);
    });
  });

  const found = new Map<number, Island>();
  parent.forEach((_, i) => {
    const [item, area] = [items[i], areas[i - items.length]];
    const net = item ? item.net : board.zones[area.zone].net;
    if (!net || item?.kind === 'zone') return;
    const island = found.get(root(i)) ?? { net, items: [], areas: [] };
    found.set(root(i), island);
    if (item) island.items.push(i);
    else island.areas.push(area);
  });
  return [...found.values()];
}

const TOUCHING = 1e-6;

/// The names of the nets whose pads are not all joined.
export const openNets = (board: Board): string[] => connectivity(board).unconnected.map(({ net }) => net);

/// Lines between pad centres that join the pieces of every net with the least length.
export function ratsnest(board: Board): [Point, Point][] {
  const { items, unconnected } = connectivity(board);
  const centres = new Map(items.flatMap((item) => (item.kind === 'pad' ? [[item.id, [item.pad.x, item.pad.y] as Point] as const] : [])));
  return unconnected.flatMap(({ groups }) => shortestTree(groups.map((group) => group.map((id) => centres.get(id)!))));
}

/// Grows a tree from the first group. Each other group keeps the best line to the tree so far, so a step compares
/// only with the group joined last.
export function shortestTree(groups: readonly (readonly Point[])[]): [Point, Point][] {
  let [last] = groups;
  const waiting = groups.slice(1).map((group) => ({ group, best: Infinity, line: null as [Point, Point] | null }));
  const lines: [Point, Point][] = [];
  while (waiting.length) {
    for (const each of waiting) {
      for (const from of last) {
        for (const to of each.group) {
          const length = distance(from, to);
          if (length < each.best) [each.best, each.line] = [length, [from, to]];
        }
      }
    }
    const nearest = waiting.reduce((best, each) => (each.best < best.best ? each : best));
    waiting.splice(waiting.indexOf(nearest), 1);
    if (nearest.line) lines.push(nearest.line);
    last = nearest.group;
  }
  return lines;
}
