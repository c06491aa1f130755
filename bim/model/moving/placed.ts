/// Moving whole elements by their placements, whoever made them: with their parts, their openings and what fills
/// these. What else was placed against them by chance stays where it is. A mirror turns the placements and mirrors
/// the shapes.

import { determinant, invert, mul, type Matrix, type Vec3, apply } from '../../ifc/geometry/math';
import { IfcElements } from '../elements';
import { refOf } from '../../write/lines';
import { relative } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { retype } from '../../write/retype';
import { axisOf, flipX, mirrorShape } from './mirror-shape';

/// Elements with all that stands and falls with them, hosts before what hangs on them.
export function wholeOf(w: ModelWriter, ids: Iterable<number>): number[] {
  const { parts, voids, fills } = new IfcElements(w).relations();
  const all = new Set(ids);
  // a set grows while it is walked
  for (const id of all) for (const list of [parts, voids, fills]) for (const other of list.get(id) ?? []) all.add(other);
  return [...all];
}

/// `motion` takes file units of the world to file units; it turns, shifts or mirrors, and never scales. An element is
/// mirrored about its middle on its own x axis: `middle` knows it where the shape doesn't tell.
export function movePlaced(w: ModelWriter, ids: Iterable<number>, motion: Matrix, middle: (id: number) => number | null = () => null): void {
  const { read } = w;
  const mirrors = determinant(motion) < 0;
  const elements = wholeOf(w, ids).filter((id) => read.r(id, 'ObjectPlacement') !== undefined);
  const placements = new Map(elements.map((id) => [id, read.r(id, 'ObjectPlacement')!]));
  const ours = new Set(placements.values());
  // all places are read before anything moves
  const plans = new Map(
    elements.map((id) => {
      const at = mirrors ? (middle(id) ?? middleOf(w, id)) : 0;
      const world = mul(motion, read.placement(placements.get(id)));
      return [id, { middle: at, world: mirrors ? mul(world, flipX(at)) : world }];
    }),
  );
  const before = new Map([...ours, ...[...ours].flatMap((lp) => read.r(lp, 'PlacementRelTo') ?? [])].map((lp) => [lp, read.placement(lp)]));

  const now = new Map<number, { lp: number; world: Matrix }>(); // by the old placement
  const chain = (lp: number): number => {
    let depth = 0;
    for (let at = read.r(lp, 'PlacementRelTo'); at !== undefined && depth < 100; at = read.r(at, 'PlacementRelTo')) depth++;
    return depth;
  };
  const depths = new Map(elements.map((id) => [id, chain(placements.get(id)!)]));
  for (const id of elements.toSorted((a, b) => depths.get(a)! - depths.get(b)!)) {
    const lp = placements.get(id)!;
    const { world } = plans.get(id)!;
    const parent = read.r(lp, 'PlacementRelTo');
    const carried = parent === undefined ? undefined : now.get(parent);
    const parentWorld = carried?.world ?? (parent === undefined ? undefined : before.get(parent));
    const local = parentWorld ? relative(parentWorld, world) : world;
    const plain = w.file.type(lp) === 'IFCLOCALPLACEMENT';
    const others = w.index.users(lp).some((user) => (read.r(user, 'ObjectPlacement') === lp ? user !== id : read.r(user, 'PlacementRelTo') === lp && !ours.has(user)));
    if (plain && !others && !now.has(lp)) {
      const still = close(read.axis2(read.r(lp, 'RelativePlacement')), local) && (!carried || carried.lp === parent);
      if (!still) {
        const line = w.touch(lp);
        const old = refOf(line.RelativePlacement);
        w.write({ ...line, PlacementRelTo: carried ? w.H(carried.lp) : line.PlacementRelTo, RelativePlacement: w.H(axisOf(w, local)) });
        if (old !== null) w.dropTree(old);
      }
      now.set(lp, { lp, world });
    } else {
      const anchor = carried?.lp ?? parent;
      const made = w.make('IFCLOCALPLACEMENT', anchor === undefined ? null : w.H(anchor), w.H(axisOf(w, local)));
      w.write({ ...w.touch(id), ObjectPlacement: w.H(made) });
      if (!now.has(lp)) now.set(lp, { lp: made, world });
    }
  }
  if (!mirrors) return;
  for (const id of elements) {
    mirrorShape(w, id, plans.get(id)!.middle);
    if (/^IFCDOOR/.test(w.file.type(id) ?? '')) changeHand(w, id);
  }
}

const close = (a: Matrix, b: Matrix) => a.every((value, i) => Math.abs(value - b[i]) < 1e-9 * Math.max(1, Math.abs(value)));

/// The place of an element's own x axis about which it is mirrored: its middle, so that even shapes stay as they are.
function middleOf(w: ModelWriter, id: number): number {
  const { read } = w;
  const width = read.n(id, 'OverallWidth', 0);
  if (width > 0) return width / 2;
  const corners = cornersIn(w, id);
  const xs = corners.map(([x]) => x);
  return xs.length ? (xs.reduce((low, x) => Math.min(low, x), Infinity) + xs.reduce((high, x) => Math.max(high, x), -Infinity)) / 2 : 0;
}

/// The corners of an element's mesh in its own axes, file units.
function cornersIn(w: ModelWriter, id: number): Vec3[] {
  if (w.read.r(id, 'Representation') === undefined) return [];
  const back = invert(w.read.placement(w.read.r(id, 'ObjectPlacement')));
  const triangles = back ? w.trianglesOf(id) : [];
  return Array.from({ length: triangles.length / 3 }, (_, i) => apply(back!, ...(triangles.slice(3 * i, 3 * i + 3).map((mm) => w.u(mm)) as Vec3)));
}

const HANDS: [RegExp, string][] = [[/LEFT/, 'RIGHT'], [/RIGHT/, 'LEFT']];
const otherHand = (operation: string) => {
  const found = HANDS.find(([hand]) => hand.test(operation));
  return found ? operation.replace(found[0], found[1]) : operation;
};

/// A mirrored door turns the other way, and so does its type, which other doors may share.
function changeHand(w: ModelWriter, door: number): void {
  const { read } = w;
  const own = read.enm(read.a(door, 'OperationType'));
  if (own && otherHand(own) !== own) w.write({ ...w.touch(door), OperationType: w.E(otherHand(own)) });
  const type = w.typeOf(door);
  const stated = type === null ? undefined : read.enm(read.a(type, 'OperationType'));
  if (type === null || !stated || otherHand(stated) === stated) return;
  const name = read.str(read.a(type, 'Name'));
  const className = w.file.type(type) ?? '';
  const known = w.index.ofType(className).find((id) => id !== type && read.str(read.a(id, 'Name')) === name && read.enm(read.a(id, 'OperationType')) === otherHand(stated));
  retype(w, door, known ?? w.copyLine(type, { GlobalId: w.guid(), OperationType: w.E(otherHand(stated)) }));
}
