/// What bounds a room, as other programs read it: relations from the space to its walls, to the floor under it
/// and to the ceiling over it.

import type { PlanLoop } from '../../base/loops';
import { cross, dot, sub, unit, type Point, type Polygon } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import type { Wall } from '../walls/wall';
import { boxAround, meets } from '../walls/loops/nearby-loops';
import type { StoreyLoops } from '../walls/loops/storey-loops';

export interface SpaceBoundary {
  id: number;
  element: number | null;
  guid: string;
  io: string; // INTERNAL, EXTERNAL, ...
  geometry: number | null;
}

export interface BoundedBy {
  loops: StoreyLoops;
  floor: number | null; // line ids
  ceiling: number | null;
}

const CLASS = 'IFCRELSPACEBOUNDARY';

/// The boundary relations of a space, of whatever subtype.
function boundariesOf(w: ModelWriter, space: number): number[] {
  return w.index.users(space).filter((id) => w.file.type(id)?.startsWith(CLASS) && w.read.r(id, 'RelatingSpace') === space);
}

/// The boundary relations of all spaces, by space.
export function boundaryIndex(w: ModelWriter): Map<number, number[]> {
  const found = new Map<number, number[]>();
  if (!w.file.schema.has(CLASS)) return found;
  for (const id of w.file.ofType(CLASS, true)) {
    const space = w.read.r(id, 'RelatingSpace');
    if (space !== undefined) found.set(space, [...(found.get(space) ?? []), id]);
  }
  return found;
}

export function readBoundaries(w: ModelWriter, space: number): SpaceBoundary[] {
  return boundariesOf(w, space).map((id) => {
    const element = w.read.r(id, 'RelatedBuildingElement') ?? null;
    return {
      id,
      element,
      guid: (element !== null && w.guidOf(element)) || '',
      io: w.read.enm(w.read.a(id, 'InternalOrExternalBoundary')) ?? '',
      geometry: w.read.r(id, 'ConnectionGeometry') ?? null,
    };
  });
}

/// Relates a space to what bounds it now, and gives how many relations it has. Those that still hold stay.
export function writeBoundaries(w: ModelWriter, space: number, loop: PlanLoop, { loops, floor, ceiling }: BoundedBy): number {
  const wanted = new Map<number, string>();
  for (const wall of wallsAround(loops, loop)) wanted.set(wall.id, facesOutside(loops, wall.guid) ? 'EXTERNAL' : 'INTERNAL');
  if (floor !== null) wanted.set(floor, 'NOTDEFINED');
  if (ceiling !== null) wanted.set(ceiling, 'INTERNAL');
  const count = wanted.size;

  for (const relation of boundariesOf(w, space)) {
    const element = w.read.r(relation, 'RelatedBuildingElement');
    const io = element === undefined ? undefined : wanted.get(element);
    if (io !== undefined && w.read.enm(w.read.a(relation, 'InternalOrExternalBoundary')) === io) wanted.delete(element!);
    else dropRelation(w, relation);
  }
  for (const [element, io] of wanted) {
    w.makeNamed(CLASS, {
      GlobalId: w.guid(),
      OwnerHistory: w.ownerHistory(),
      RelatingSpace: w.H(space),
      RelatedBuildingElement: w.H(element),
      PhysicalOrVirtualBoundary: w.E('PHYSICAL'),
      InternalOrExternalBoundary: w.E(io),
    });
  }
  return count;
}

/// A relation goes alone: what it relates stays.
function dropRelation(w: ModelWriter, relation: number): void {
  const geometry = w.read.r(relation, 'ConnectionGeometry');
  w.remove(relation);
  if (geometry !== undefined) w.dropTree(geometry);
}

/// The walls whose outline shares a stretch with a room's.
export function wallsAround(loops: StoreyLoops, { poly, holes }: PlanLoop): Wall[] {
  const rings = [poly, ...holes];
  const box = boxAround(poly);
  return loops.walls.filter(({ guid }) => {
    const outline = loops.wallPolys.get(guid);
    return outline !== undefined && meets(box, boxAround(outline)) && rings.some((ring) => shareEdge(outline, ring));
  });
}

const outside = new WeakMap<StoreyLoops, Map<string, boolean>>();

/// Whether a wall stands on the outline of a building.
function facesOutside(loops: StoreyLoops, guid: string): boolean {
  const known = outside.get(loops) ?? new Map<string, boolean>();
  outside.set(loops, known);
  let found = known.get(guid);
  if (found === undefined) {
    const outline = loops.wallPolys.get(guid) ?? [];
    found = loops.shells.some(({ poly }) => shareEdge(outline, poly));
    known.set(guid, found);
  }
  return found;
}

/// Whether two rings run along each other for more than a millimetre.
function shareEdge(first: Polygon, second: Polygon): boolean {
  return first.some((a, i) => {
    const b = first[(i + 1) % first.length];
    const u = unit(sub(b, a));
    if (!u) return false;
    const length = dot(sub(b, a), u);
    return second.some((c, j) => {
      const [p, q] = [sub(c, a), sub(second[(j + 1) % second.length], a)];
      if (Math.abs(cross(u, p)) > 0.5 || Math.abs(cross(u, q)) > 0.5) return false;
      const [from, to] = [dot(p, u), dot(q, u)].sort((x, y) => x - y) as Point;
      return Math.min(length, to) - Math.max(0, from) > 1;
    });
  });
}
