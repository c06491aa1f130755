/// What the checks measure on a board. Each function visits only what comes within a reach, every pair once.

import { Grid } from '../geometry/grid';
import { edgesOf, grownBox, inPolygon, segmentsDistance, type Point } from '../geometry/plane';
import type { Board, CopperObject, Drill } from '../board/board';
import { disc, gap, primitiveBox, type Primitive } from '../board/copper';

export const TOLERANCE = 1e-4; // what rounding may take from a distance

/// The copper that is measured: all but the zones, whose copper keeps clear of the rest by itself.
export const measured = (board: Board): CopperObject[] => board.items().filter(({ kind }) => kind !== 'zone');

/// Pairs of copper objects that share a layer.
export function closeCopper(items: readonly CopperObject[], reach: number, visit: (a: CopperObject, b: CopperObject, layer: string) => void): void {
  Grid.of(items.map(({ prim }) => grownBox(primitiveBox(prim), reach / 2)), Math.max(4 * reach, 2)).pairs((i, j) => {
    const layer = items[i].layers.find((each) => items[j].layers.includes(each));
    if (layer) visit(items[i], items[j], layer);
  });
}

export function closeHoles(board: Board, reach: number, visit: (a: Drill, b: Drill, found: number) => void): void {
  const drills = board.drills();
  Grid.of(drills.map((drill) => grownBox(primitiveBox(rim(drill)), reach / 2)), 4).pairs((i, j) => visit(drills[i], drills[j], gap(rim(drills[i]), rim(drills[j]))));
}

/// Bare holes and the copper near them. A plated hole has its own ring, which is measured as copper.
export function copperAtHoles(board: Board, items: readonly CopperObject[], reach: number, visit: (hole: Drill, copper: CopperObject, found: number) => void): void {
  const grid = Grid.of(items.map(({ prim }) => primitiveBox(prim)), 2);
  for (const hole of board.drills()) {
    if (hole.plated) continue;
    grid.near(grownBox(primitiveBox(rim(hole)), reach), (i) => {
      if (items[i].id !== hole.id) visit(hole, items[i], gap(rim(hole), items[i].prim));
    });
  }
}

const rim = ({ x, y, drill }: Drill): Primitive => disc([x, y], drill / 2);

/// The distance from copper to the board's edge or an opening; 0 when it reaches over it.
export function toEdge({ outline, cutouts }: Board, prim: Primitive): number {
  const ends = prim.k === 'cap' ? [prim.a, prim.b] : prim.pts;
  if (ends.some((p) => !inPolygon(outline, p) || cutouts.some((poly) => inPolygon(poly, p)))) return 0;
  const sides: [Point, Point][] = prim.k === 'cap' ? [[prim.a, prim.b]] : edgesOf(prim.pts);
  let least = Infinity;
  for (const loop of [outline, ...cutouts]) for (const [c, d] of edgesOf(loop)) for (const [a, b] of sides) least = Math.min(least, segmentsDistance(a, b, c, d));
  return Math.max(0, least - prim.r);
}

/// The copper left around a plated hole; endless where there is none.
export function ringOf(item: CopperObject, board: Board): number {
  if (item.kind === 'via') return (board.vias[item.via].dia - item.drill) / 2;
  if (item.kind !== 'pad' || !item.pad.plated) return Infinity;
  return ((item.pad.shape === 'circle' ? item.pad.w : Math.min(item.pad.w, item.pad.h)) - item.pad.drill) / 2;
}

/// Where a finding about copper is shown.
export const placeOf = (prim: Primitive): Point => (prim.k === 'cap' ? prim.a : prim.pts[0]);
