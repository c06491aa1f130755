/// What walls of other programs really take up in the plan. Their bodies are mitred at corners, notched for a lining or
/// cut off at the next wall, so a plain strip of their thickness would take too much from a wall drawn beside them.

import { overlay } from '../../base/overlay';
import { boxOf, type Box, type Point } from '../../base/plane';
import { itemMesh } from '../ifc/geometry/items';
import { apply } from '../ifc/geometry/math';
import { profileShapes } from '../ifc/geometry/sweeps/profiles';
import { chainLoops, triCut } from '../plan/cut/plane-cut';
import { scaleT, type ModelWriter } from '../write/writer';
import { clean } from './faces';
import type { Wall } from './wall';

const kept = new WeakMap<Wall, Point[][] | undefined>();

/// Gives the footprint of a foreign wall that stands beside own ones; undefined where its strip will do.
export function footprints(w: ModelWriter, walls: readonly Wall[]): (wall: Wall) => Point[][] | undefined {
  let boxes: Box[] | null = null;
  return (wall) => {
    if (kept.has(wall)) return kept.get(wall);
    boxes ??= walls.filter(({ foreign }) => !foreign).map(around);
    const box = around(wall);
    if (!boxes.some((other) => other.x0 <= box.x1 && box.x0 <= other.x1 && other.y0 <= box.y1 && box.y0 <= other.y1)) return undefined;
    const found = footprintOf(w, wall);
    kept.set(wall, found);
    return found;
  };
}

function around({ a, b, t }: Wall): Box {
  const { x0, y0, x1, y1 } = boxOf([a, b]);
  return { x0: x0 - t, y0: y0 - t, x1: x1 + t, y1: y1 + t };
}

const SNAP = 0.1; // mm
/// Windows may be part of the body, so it is cut below them as well. What is left above a lining counts for nothing.
const CUTS = [0.05, 0.5];

function footprintOf(w: ModelWriter, wall: Wall): Point[][] | undefined {
  const { read } = w;
  const parent = read.r(wall.storey, 'ObjectPlacement');
  if (wall.bulge || parent === undefined) return undefined;
  const place = w.relMatrix(parent, wall.lp);
  const rings = w.bodyItemsOf(wall.id).flatMap((item): Point[][] => {
    if (w.file.type(item) === 'IFCEXTRUDEDAREASOLID') {
      const own = scaleT(read.axis2(read.r(item, 'Position')), w.unitMm);
      if (Math.abs(own[10]) > 0.9999 && Math.abs(read.dir(read.r(item, 'ExtrudedDirection'), [0, 0, 1])[2]) > 0.9999) {
        return profileShapes(read, read.r(item, 'SweptArea')).map(({ outer }) => outer.map(([x, y]): Point => {
          const [px, py] = apply(place, ...apply(own, x * w.unitMm, y * w.unitMm, 0));
          return [px, py];
        }));
      }
    }
    return sections(w, item, place);
  });
  if (!rings.length) return undefined;
  const regions = overlay({ layers: [rings.map((ring) => clean(ring)).filter((ring) => ring.length > 2)], snap: SNAP }, (covered) => (covered ? 1 : 0));
  const found = regions.filter(({ kind, holes }) => kind === 1 && !holes.length).map(({ poly }) => poly);
  return found.length ? found : undefined;
}

function sections(w: ModelWriter, item: number, place: readonly number[]): Point[][] {
  const mesh = itemMesh(w.read, item);
  if (!mesh) return [];
  const corners = Array.from({ length: mesh.pos.length / 3 }, (_, i) => apply(place, mesh.pos[3 * i] * w.unitMm, mesh.pos[3 * i + 1] * w.unitMm, mesh.pos[3 * i + 2] * w.unitMm));
  const [X, Y, Z] = [0, 1, 2].map((axis) => corners.map((corner) => corner[axis]));
  const [low, high] = [Math.min(...Z), Math.max(...Z)];
  return CUTS.flatMap((share) => {
    const segments: number[] = [];
    for (let i = 0; i < mesh.idx.length; i += 3) triCut(X, Y, Z, mesh.idx[i], mesh.idx[i + 1], mesh.idx[i + 2], low + (high - low) * share, segments);
    return chainLoops(segments).map((loop) => Array.from({ length: loop.length / 2 - 1 }, (_, i): Point => [loop[2 * i], loop[2 * i + 1]]));
  });
}
