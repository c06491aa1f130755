/// Where a view cuts through elements that overlap, such as a slab running into a wall, the cut face of the weaker
/// one loses what the stronger one covers, so that the stronger reads as whole. An element's priority is its own, else
/// its type's, else the project's for its category, else the built-in one.

import { subtractPolygons } from '../../../base/overlay';
import { runThrough } from '../../../base/slices';
import { boxOf, centroidOf, inPolygon, isConvex, polygonArea, type Box, type Point } from '../../../base/plane';

export const CUT_CATEGORIES = ['column', 'beam', 'wall', 'structuralFloor', 'roof', 'finish', 'other'] as const;
export type CutCategory = (typeof CUT_CATEGORIES)[number];

/// A higher priority cuts a lower one.
export const CATEGORY_PRIORITY: Readonly<Record<CutCategory, number>> = { column: 70, beam: 60, wall: 50, structuralFloor: 40, roof: 30, finish: 20, other: 10 };
export const PRIORITY_MAX = 100;

export interface CutElement {
  priority?: number | null;
  category?: string;
  typeKey?: string | null;
}

export type PriorityTable = ReadonlyMap<string, number> | Readonly<Record<string, number | undefined>> | null;

export interface CutOptions {
  use?: boolean;
  types?: PriorityTable;
  cats?: PriorityTable;
}

export interface Loops extends CutElement {
  loops: readonly (readonly Point[])[];
  element?: CutElement;
}

const SNAP = 0.05; // mm

const TESTS: [RegExp, CutCategory][] = [
  [/Column/, 'column'],
  [/Beam|Member/, 'beam'],
  [/Wall/, 'wall'],
  [/Slab|Footing|Plate/, 'structuralFloor'],
  [/Roof/, 'roof'],
  [/Covering/, 'finish'],
];

export const categoryOfClass = (name?: string | null): CutCategory => TESTS.find(([test]) => test.test(name ?? ''))?.[1] ?? 'other';

const isNumber = (value: unknown): value is number => typeof value === 'number' && !Number.isNaN(value);

function valueIn(table: PriorityTable | undefined, key?: string | null): number | undefined {
  if (!table || !key) return undefined;
  if (table instanceof Map) return table.get(key) as number | undefined;
  return Object.hasOwn(table, key) ? (table as Record<string, number | undefined>)[key] : undefined;
}

export function cutPriority(element?: CutElement | null, types?: PriorityTable, cats?: PriorityTable): number {
  if (!element) return CATEGORY_PRIORITY.other;
  const { priority, category, typeKey } = element;
  const given = [priority, valueIn(types, typeKey), valueIn(cats, category)].find(isNumber);
  return given ?? valueIn(CATEGORY_PRIORITY, category) ?? CATEGORY_PRIORITY.other;
}

/// New cut faces in which the stronger ones have taken their part of the weaker ones. What cuts is always the face as
/// it came; a concave one cuts nothing, and neither does one with a hole or the hole itself. Equals don't cut.
export const resolveCuts = <T extends Loops>(faces: readonly T[], options?: CutOptions): Resolved<T>[] => runThrough(resolvingCuts(faces, options));

type Resolved<T> = Omit<T, 'loops'> & { loops: Point[][] };

/// The same in steps, one for each face.
export function* resolvingCuts<T extends Loops>(faces: readonly T[], { use = true, types, cats }: CutOptions = {}): Generator<void, Resolved<T>[]> {
  const copies = faces.map(({ loops, ...face }) => ({ ...face, loops: loops.map((loop) => loop.map(([x, y]): Point => [x, y])) }));
  if (!use || faces.length < 2) return copies;
  const ranked = copies.map((face, i) => {
    const { element, priority, category, typeKey } = faces[i];
    const own = Object.fromEntries(Object.entries({ priority, category, typeKey }).filter(([, value]) => value !== undefined && value !== null));
    return { face, rank: cutPriority({ ...element, ...own }, types, cats), cutters: cuttersOf(face.loops) };
  });
  ranked.sort((a, b) => b.rank - a.rank);
  for (const [at, { face, rank }] of ranked.entries()) {
    for (const stronger of ranked.slice(0, at)) {
      if (stronger.rank === rank) continue;
      for (const { loop, box } of stronger.cutters) {
        face.loops = face.loops.flatMap((own) => (meet(boxOf(own), box) ? outside(own, loop) : [own]));
      }
    }
    yield;
  }
  return copies;
}

/// What is left of a loop outside another one, whole where it stays whole, and running the same way round.
function outside(own: Point[], loop: readonly Point[]): Point[][] {
  const left = subtractPolygons(own, [loop], SNAP).flatMap(({ poly, holes }) => [poly, ...holes]);
  return polygonArea(own) < 0 ? left.map((each) => each.toReversed()) : left;
}

function cuttersOf(loops: readonly (readonly Point[])[]): { loop: readonly Point[]; box: Box }[] {
  const holds = (outer: readonly Point[], inner: readonly Point[]) => outer !== inner && inPolygon(outer, centroidOf(inner));
  return loops
    .filter((loop) => loop.length >= 3 && isConvex(loop) && !loops.some((other) => other.length >= 3 && (holds(other, loop) || holds(loop, other))))
    .map((loop) => ({ loop, box: boxOf(loop) }));
}

const meet = (a: Box, b: Box) => a.x0 < b.x1 && a.x1 > b.x0 && a.y0 < b.y1 && a.y1 > b.y0;
