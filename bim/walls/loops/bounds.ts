/// Boundary lines in plan: separators, which divide rooms where no wall stands, and the boundaries that close
/// the areas of one area scheme. A boundary may follow a wall's face or centre line.

import { distance, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { outlinesOf, type Outline } from '../outlines';
import type { Wall } from '../wall';
import type { ModelWriter } from '../../write/writer';
import { addElement, elementsOf } from '../../write/elements';
import { choice, fieldRows, identifier, inUse, label, length, ownSet, readFields, type ValuesOf } from '../../write/own-sets';
import { faceFromOutline, type Face } from '../../plan/geometry/space-geometry';

export type AreaScheme = 'gross' | 'rentable';
export const SCHEMES: readonly AreaScheme[] = ['gross', 'rentable'];

/// What stands in a boundary's `wall` after it was moved by hand.
const LOOSE = '-';

export interface Bound {
  id: number;
  guid: string;
  storey: number | null;
  kind: 'room' | 'area';
  scheme: AreaScheme | ''; // of area boundaries
  a: Point;
  b: Point;
  wall: string; // GlobalId of the wall it follows; "-" once moved by hand
  face: Face;
}

export interface NewBound {
  storey: number;
  kind?: 'room' | 'area';
  scheme?: string;
  a: Point;
  b: Point;
  wall?: string;
  face?: string;
  guid?: string;
}

export const BOUND_PSET = 'Orvane_RoomBoundary';
const FIELDS = {
  kind: choice('Kind', 'room', 'area'),
  scheme: label('Scheme'),
  wall: identifier('Wall'),
  face: choice<Face>('Face', 'centre', 'left', 'right'),
  ax: length('AX', 0),
  ay: length('AY', 0),
  bx: length('BX', 0),
  by: length('BY', 0),
};

const LEAST = 1; // mm

export const cleanScheme = (value: unknown): AreaScheme | '' => SCHEMES.find((scheme) => scheme === value) ?? '';
const cleanFace = (value: unknown): Face => (value === 'left' || value === 'right' ? value : 'centre');

export function readBounds(w: ModelWriter, storey: number | null = null): Bound[] {
  if (!inUse(w, BOUND_PSET)) return [];
  const found: Bound[] = [];
  for (const id of elementsOf(w, 'IFCVIRTUALELEMENT', storey)) {
    const set = ownSet(w, id, BOUND_PSET);
    if (!set) continue;
    const { kind, scheme, wall, face, ax, ay, bx, by } = readFields(set, FIELDS);
    found.push({
      id,
      guid: w.guidOf(id) ?? '',
      storey: storey ?? w.storeyOf(id),
      kind,
      scheme: cleanScheme(scheme),
      a: [ax, ay],
      b: [bx, by],
      wall,
      face,
    });
  }
  return found;
}

export function addBound(w: ModelWriter, spec: NewBound): { id: number; guid: string } {
  const kind = spec.kind === 'area' ? 'area' : 'room';
  checkEnds(spec.a, spec.b);
  if (!w.file.has(spec.storey)) refuse('model.err.nolevel');
  const { id, guid } = addElement(w, {
    className: 'IFCVIRTUALELEMENT',
    storey: spec.storey,
    guid: spec.guid,
    name: t(kind === 'area' ? 'spaces.areabound' : 'spaces.separator'),
    objectType: kind === 'area' ? 'AREABOUNDARY' : 'ROOMSEPARATOR',
    predefined: 'BOUNDARY',
  });
  writeBoundShape(w, id, spec.a, spec.b, {
    kind,
    ...(kind === 'area' ? { scheme: cleanScheme(spec.scheme) || 'gross' } : {}),
    ...(spec.wall ? { wall: spec.wall, face: cleanFace(spec.face) } : {}),
  });
  return { id, guid };
}

/// Moves one or both ends. A boundary that followed a wall stays where it was put from then on.
export function changeBound(w: ModelWriter, guid: string, { a, b }: { a?: Point; b?: Point }): Bound {
  const bound = readBounds(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
  const ends = [a ?? bound.a, b ?? bound.b] as const;
  checkEnds(...ends);
  writeBoundShape(w, bound.id, ...ends, bound.wall && (a || b) ? { wall: LOOSE } : {});
  return bound;
}

function checkEnds(a: Point, b: Point): void {
  if (![...a, ...b].every(Number.isFinite) || distance(a, b) < LEAST) refuse('spaces.err.short');
}

function writeBoundShape(w: ModelWriter, id: number, a: Point, b: Point, changes: Partial<ValuesOf<typeof FIELDS>> = {}): void {
  w.setShape(id, [w.rep('foot', 'FootPrint', 'Curve2D', [w.polyline2([a, b])])]);
  w.upsertPset(id, BOUND_PSET, fieldRows(w, FIELDS, { ...changes, ax: a[0], ay: a[1], bx: b[0], by: b[1] }));
}

/// The joined wall outlines of each storey, kept between calls.
export type OutlineCache = Map<number, Map<string, Outline>>;

/// The line that a boundary on a wall's face or centre takes. A face line ends where the joined walls meet it.
export function wallFaceLine(walls: readonly Wall[], wall: Wall, face: Face, cache: OutlineCache = new Map()): [Point, Point] {
  if (face === 'centre') return [wall.a, wall.b];
  let outlines = cache.get(wall.storey);
  if (!outlines) cache.set(wall.storey, (outlines = outlinesOf(walls.filter(({ storey }) => storey === wall.storey))));
  return faceFromOutline(wall, outlines.get(wall.guid), face);
}

/// Moves the boundaries that follow a wall with it, and gives those that moved. The ones whose wall is gone stay.
export function followWalls(w: ModelWriter, bounds: readonly Bound[], read: () => readonly Wall[]): Bound[] {
  const following = bounds.filter(({ wall }) => wall && wall !== LOOSE);
  if (!following.length) return [];
  const walls = read();
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  const cache: OutlineCache = new Map();
  const moved: Bound[] = [];
  for (const bound of following) {
    const wall = byGuid.get(bound.wall);
    if (!wall) continue;
    const [a, b] = wallFaceLine(walls, wall, bound.face, cache);
    if (distance(a, b) < LEAST || Math.max(distance(a, bound.a), distance(b, bound.b)) < 0.01) continue;
    writeBoundShape(w, bound.id, a, b);
    moved.push({ ...bound, a, b });
  }
  return moved;
}
