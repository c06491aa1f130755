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
  seatAt(w, opening, mul(way, seat), wall, place);
  anchor(w, opening, wall);
}

/// Puts an opening, or what fills one, into a place.
export function seatAt(w: ModelWriter, id: number, seat: Matrix, wall: Wall, place: Place): void {
  const next = mul(frameAt(w, wall, place), seat);
  const now = w.read.placement(placementOf(w, id));
  movePlaced(w, [id], mul(next, invert(now) ?? now));
}

/// Gives what fills an opening another size: its own shape, wider or higher. Null when it stands askew in its wall.
export function stretching(w: ModelWriter, id: number, wall: Wall, old: Place & { height: number }): ((to: Wall, next: Place & { height: number }) => void) | null {
  const seat = seatOf(w, id, wall, old);
  // the way of each of its own axes: along the wall, across it or up
  const axes = [0, 1, 2].map((axis) => [0, 1, 2].find((way) => Math.abs(seat[axis * 4 + way]) > 0.9999));
  if (axes.includes(undefined)) return null;
  return (to, next) => {
    seatAt(w, id, seat, to, next);
    const by = [next.width / old.width, 1, next.height / old.height];
    const scale = axes.map((way) => by[way!]);
    const origin = axes.map((way, axis) => Math.sign(seat[axis * 4 + way!]) * (by[way!] - 1) * seat[12 + way!]);
    const shapes = w.read.refs(w.read.a(w.read.r(id, 'Representation'), 'Representations'));
    const solid = shapes.filter((shape) => !/2D|^Curve|^GeometricCurveSet$/.test(w.read.str(w.read.a(shape, 'RepresentationType')) ?? ''));
    w.setShape(id, solid.map((shape) => stretched(w, shape, scale, origin)));
  };
}

/// A representation drawn larger or smaller along its axes. What was stretched before is stretched anew.
function stretched(w: ModelWriter, shape: number, scale: readonly number[], origin: readonly number[]): number {
  const { read } = w;
  const items = read.refs(read.a(shape, 'Items'));
  const before = items.length === 1 && w.file.type(items[0]) === 'IFCMAPPEDITEM' ? read.r(items[0], 'MappingTarget') : undefined;
  const ours = before !== undefined && w.file.type(before) === STRETCH && read.r(before, 'Axis1') === undefined;
  const kept = ours ? ['Scale', 'Scale2', 'Scale3'].map((name) => read.n(before, name, 1)) : [1, 1, 1];
  const at = ours ? read.point(read.r(before, 'LocalOrigin')) : [0, 0, 0];
  const map = ours
    ? read.r(items[0], 'MappingSource')!
    : w.makeNamed('IFCREPRESENTATIONMAP', { MappingOrigin: w.H(w.axisFrame([0, 0, 0], [0, 0, 1], [1, 0, 0])), MappedRepresentation: w.H(shape) });
  const operator = w.makeNamed(STRETCH, {
    LocalOrigin: w.H(w.point3(...(at.map((value, axis) => value * scale[axis] + origin[axis]) as [number, number, number]))),
    Scale: scale[0] * kept[0], Scale2: scale[1] * kept[1], Scale3: scale[2] * kept[2],
  });
  const identifier = read.str(read.a(shape, 'RepresentationIdentifier')) ?? 'Body';
  return w.rep('body', identifier, 'MappedRepresentation', [w.make('IFCMAPPEDITEM', w.H(map), w.H(operator))]);
}

const STRETCH = 'IFCCARTESIANTRANSFORMATIONOPERATOR3DNONUNIFORM';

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
