/// Doors and windows of other programs keep their own bodies and placements, whose origins may lie anywhere. They are
/// set into walls by how they sat in the one before.

import { left, type Point } from '../../../base/plane';
import { invert, mul, type Matrix } from '../../ifc/geometry/math';
import type { Wall } from '../wall';
import { wallGeom } from '../wall-geometry';
import type { ModelWriter } from '../../write/writer';
import { relative } from '../../write/placer';
import { inFile } from '../../model/moving/matrices';
import { axisOf } from '../../model/moving/mirror-shape';
import { movePlaced } from '../../model/moving/placed';

interface Place {
  offset: number;
  width: number;
  sill: number;
}

/// The frame of a place in a wall, in the world and in file units: the middle of its foot on the wall's axis, the way
/// of the wall, and its left.
function frameAt(w: ModelWriter, wall: Wall, { offset, width, sill }: Place): Matrix {
  const g = wallGeom(wall);
  const s = offset + width / 2;
  const [at, u]: Point[] = [g.at(s), g.tan(s)];
  const n = left(u);
  return inFile(w, mul(w.storeyWorld(wall.storey), [u[0], u[1], 0, 0, n[0], n[1], 0, 0, 0, 0, 1, 0, at[0], at[1], sill, 1]));
}

const placementOf = (w: ModelWriter, id: number): number | undefined => w.read.r(id, 'ObjectPlacement');

/// How an opening sits in its place.
export const seatOf = (w: ModelWriter, opening: number, wall: Wall, place: Place): Matrix => relative(frameAt(w, wall, place), w.read.placement(placementOf(w, opening)));

export interface Turned {
  turned: boolean; // the wall runs the other way past it than before
  across: boolean; // what was on the wall's left is on its right
}

/// Sets an opening with what fills it into a place, as it sat in the one before.
export function seatIn(w: ModelWriter, opening: number, seat: Matrix, wall: Wall, place: Place, { turned, across }: Turned): void {
  const way: Matrix = [turned ? -1 : 1, 0, 0, 0, 0, across ? -1 : 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  const next = mul(frameAt(w, wall, place), mul(way, seat));
  const now = w.read.placement(placementOf(w, opening));
  movePlaced(w, [opening], mul(next, invert(now) ?? now));
  anchor(w, opening, wall);
}

/// It goes with its new wall from now on.
function anchor(w: ModelWriter, opening: number, wall: Wall): void {
  const own = placementOf(w, opening);
  const parent = placementOf(w, wall.id);
  if (own === undefined || parent === undefined || own === parent || w.read.r(own, 'PlacementRelTo') === parent) return;
  const local = relative(w.read.placement(parent), w.read.placement(own));
  const old = w.read.r(own, 'RelativePlacement');
  w.write({ ...w.touch(own), PlacementRelTo: w.H(parent), RelativePlacement: w.H(axisOf(w, local)) });
  if (old !== undefined) w.dropTree(old);
}
