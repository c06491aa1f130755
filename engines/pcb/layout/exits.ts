/// Ways out for pads that no cell of the raster suits, as those of fine-pitched chips: a straight piece along the
/// pad's own axis, off the raster, to the first place where a track can go on.

import { Grid } from '../geometry/grid';
import { along, grownBox, turn, type Point } from '../geometry/plane';
import type { CopperObject } from '../board/board';
import { gap, primitiveBox, type Primitive } from '../board/copper';
import type { Raster } from './raster';

export interface Exit {
  node: number;
  way: Point[]; // from the cell's place to the middle of the pad
}

const FARTHEST = 3; // mm from the middle of the pad

/// The exits by the pads' places in the list of items. Each is copper of its net from then on.
export function exits(raster: Raster, items: readonly CopperObject[], stuck: (item: CopperObject) => boolean): Map<number, Exit> {
  const { rules, layers } = raster.board;
  const copper: Pick<CopperObject, 'net' | 'layers' | 'prim'>[] = items.filter(({ kind }) => kind !== 'zone');
  const grid = Grid.of(copper.map(({ prim }) => primitiveBox(prim)), 2);
  const clear = (prim: Primitive, net: string, layer: string): boolean => {
    let free = true;
    grid.near(grownBox(primitiveBox(prim), rules.clearance), (i) => {
      if (copper[i].net !== net && copper[i].layers.includes(layer) && gap(prim, copper[i].prim) < rules.clearance - 1e-6) free = false;
    });
    return free;
  };
  const rod = (a: Point, b: Point): Primitive => ({ k: 'cap', a, b, r: rules.trackWidth / 2 });

  const found = new Map<number, Exit>();
  items.forEach((item, i) => {
    if (item.kind !== 'pad' || !stuck(item)) return;
    const { net, pad } = item;
    const [layer] = pad.layers;
    const centre: Point = [pad.x, pad.y];
    for (let far = raster.pitch; far < FARTHEST; far += raster.pitch) {
      for (const side of pad.w >= pad.h ? [0, 180, 90, 270] : [90, 270, 0, 180]) {
        const bend = along(centre, turn(pad.rot + side), far);
        if (!clear(rod(centre, bend), net, layer)) continue;
        let best: Exit | null = null;
        raster.cellsIn([...bend, ...bend], (cell, at) => {
          if (!best && raster.allows(layers.indexOf(layer), cell, raster.numberOf(net)) && clear(rod(bend, at), net, layer)) {
            best = { node: layers.indexOf(layer) * raster.Wc * raster.Hc + cell, way: [at, bend, centre] };
          }
        });
        if (!best) continue;
        const { way } = best as Exit;
        found.set(i, best);
        way.slice(1).forEach((to, k) => {
          const made = { net, layers: [layer], prim: rod(way[k], to) };
          copper.push(made);
          grid.add(primitiveBox(made.prim));
          raster.addCopper(made);
        });
        return;
      }
    }
  });
  return found;
}
