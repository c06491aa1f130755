/// The buildings of a model with their footprints, and where another one can stand. Lengths are plan millimetres.

import { inPolygon, segmentsCross, type Point, type Polygon } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { apply, type Matrix } from '../../ifc/geometry/math';
import type { LoadedModel } from '../../model/types';
import { viewerToPlan } from '../../plan/cut/plane-cut';
import { convexHull } from '../../write/library-item';
import type { ModelWriter } from '../../write/writer';

export interface BuildingRecord {
  id: number;
  guid: string;
  name: string;
  storeys: number[]; // all that it aggregates
}

/**
 * An empty name counts as none, hence || and not ??.
 */
const nameOf = (w: ModelWriter, id: number): string => w.read.str(w.read.a(id, 'Name')) || t('building.new.name');

export function buildingsOf(w: ModelWriter): BuildingRecord[] {
  return w.index.ofType('IFCBUILDING').map((id) => ({
    id,
    guid: w.guidOf(id) ?? '',
    name: nameOf(w, id),
    storeys: w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatingObject').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))),
  }));
}

/// Under what buildings hang, with the relation that lists them.
export function siteOf(w: ModelWriter): { id: number | null; rel: number | null } {
  // A relation that lists at least one of these is where a further building belongs.
  const buildings = new Set(w.index.ofType('IFCBUILDING'));
  const site = w.index.ofType('IFCSITE')[0] ?? null;
  for (const rel of w.index.ofType('IFCRELAGGREGATES')) {
    const id = w.read.r(rel, 'RelatingObject');
    // If there is a site, only its own relations count. If not, the first relation that lists a
    // building decides, whatever its parent is.
    if (id === undefined || (site !== null && id !== site)) continue;
    if (w.read.refs(w.read.a(rel, 'RelatedObjects')).some((each) => buildings.has(each))) return { id, rel };
  }
  // No relation lists a building yet: the site serves, or else the project. The null relation
  // tells the caller to join or make one, and a null id that there is nothing to hang it under.
  return { id: site ?? w.index.ofType('IFCPROJECT')[0] ?? null, rel: null };
}

// Footprints

export interface Footprint {
  name: string;
  hull: Polygon;
}
/**
 * By any key the caller likes. A bare outline will do where no name is needed; refusal then
 * reports an empty one.
 */
export type Footprints = ReadonlyMap<unknown, Footprint | Polygon>;

const hullOf = (footprint: Footprint | Polygon): Polygon => ('hull' in footprint ? footprint.hull : footprint);

/// The convex outline of some points, anticlockwise. Points on its edges are left out.
export const hull = (points: readonly Point[]): Point[] => convexHull(points.filter(([x, y]) => Number.isFinite(x) && Number.isFinite(y)));

/**
 * Corners inside the other outline are tested first, which also finds one building wholly within
 * another. Fewer than three corners enclose nothing and never overlap.
 */
export function overlaps(a: Polygon, b: Polygon): boolean {
  if (a.length < 3 || b.length < 3) return false;
  if (a.some((p) => inPolygon(b, p)) || b.some((p) => inPolygon(a, p))) return true;
  // Finds shapes that cross like a plus sign, where no corner lies in the other. The remainder
  // joins the last corner to the first.
  const crosses = a.some((p, i) => b.some((q, j) => segmentsCross(p, a[(i + 1) % a.length], q, b[(j + 1) % b.length])));
  // The middles help where corners and edges merely touch, as with two equal outlines lying on
  // each other.
  return crosses || inPolygon(b, middle(a)) || inPolygon(a, middle(b));
}
/**
 * The mean of the corners, which lies inside as long as the outline is convex.
 */
const middle = (polygon: Polygon): Point => [0, 1].map((axis) => polygon.reduce((sum, p) => sum + p[axis], 0) / polygon.length) as Point;

const MANY = 60_000; // corners of a batch, of which every third one is enough

/// The footprints of buildings from what is drawn of them, by line id.
export function footprintsFrom({ batches }: Pick<LoadedModel, 'batches'>, buildings: readonly BuildingRecord[], conversion: Matrix): Map<number, Footprint> {
  // The second matrix is the identity, so the points come out in the plan axes of the space that
  // conversion leads to, not in those of a particular storey.
  const toPlan = viewerToPlan(conversion, [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
  const owner = new Map(buildings.flatMap(({ id, storeys }) => storeys.map((storey) => [storey, id])));
  const places = new Map<number, Map<string, Point>>();
  for (const { storey, space, positions, indices } of batches) {
    const building = owner.get(storey);
    // Leaves out rooms, whatever is on a storey of no listed building, and batches without
    // geometry.
    if (space || building === undefined || !positions?.length || !indices?.length) continue;
    // Triangles share corners, so each index is taken once.
    const corners = [...new Set(indices)];
    const own = places.get(building) ?? new Map<string, Point>();
    places.set(building, own);
    const step = corners.length > MANY ? 3 : 1;
    for (let i = 0; i < corners.length; i += step) {
      const at = corners[i] * 3;
      // Rounded to whole millimetres, so that corners above each other, such as the foot and the
      // top of a wall, fall under one key and are kept once.
      const [x, y] = apply(toPlan, positions[at], positions[at + 1], positions[at + 2]).map(Math.round);
      own.set(`${x} ${y}`, [x, y]);
    }
  }
  return new Map(
    buildings.flatMap(({ id, name }) => {
      // A building with nothing drawn, or with points on one line only, gets no footprint at all.
      const outline = hull([...(places.get(id)?.values() ?? [])]);
      return outline.length < 3 ? [] : [[id, { name, hull: outline }] as const];
    }),
  );
}

/**
 * The hull is null when footprintsFrom found no outline. The origin comes from the placement and
 * is there in either case.
 */
export interface DescribedBuilding {
  id: number;
  guid: string;
  name: string;
  storeys: string[]; // GlobalIds
  origin: Point;
  hull: Polygon | null;
}

/// `conversion` leads from the 3D view to the model in millimetres.
export function describeBuildings(w: ModelWriter, model: Pick<LoadedModel, 'batches'>, conversion: Matrix): DescribedBuilding[] {
  const buildings = buildingsOf(w);
  const footprints = footprintsFrom(model, buildings, conversion);
  return buildings.map(({ id, guid, name, storeys }) => ({
    id,
    guid,
    name,
    storeys: storeys.flatMap((storey) => w.guidOf(storey) || []),
    origin: originOf(w, id),
    hull: footprints.get(id)?.hull ?? null,
  }));
}

/**
 * Gives the origin of the building's placement in millimetres, or [0, 0] when there is none or its
 * numbers aren't finite.
 */
function originOf(w: ModelWriter, id: number): Point {
  const own = w.read.r(id, 'ObjectPlacement');
  const m = own === undefined ? null : w.read.placement(own);
  return m && Number.isFinite(m[12] + m[13]) ? [w.round(m[12] * w.unitMm, 3), w.round(m[13] * w.unitMm, 3)] : [0, 0];
}

/**
 * Suggests a point to the right of everything, at half its depth. Without outlines it moves 30 m
 * along x for each building counted, so that several empty ones don't share a place.
 */
export function suggestOffset(footprints: Footprints, { gap = 6000, step = 30_000, count = 0 } = {}): Point {
  const points = [...footprints.values()].flatMap((each) => [...hullOf(each)]);
  if (!points.length) return [count * step, 0];
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  // Goes through the list pair by pair, because Math.max with a very long list spread into
  // arguments can exceed the call stack.
  const reduce = (list: number[], pick: (a: number, b: number) => number) => list.reduce((a, b) => pick(a, b));
  // x is rounded up, so the gap never falls below the one asked for. The sum over 200 is the
  // middle in steps of 100 mm, and || 0 turns a −0 into 0, as for y from −40 to 0.
  return [Math.ceil((reduce(xs, Math.max) + gap) / 100) * 100, Math.round((reduce(ys, Math.min) + reduce(ys, Math.max)) / 200) * 100 || 0];
}

/**
 * A circle takes precedence if points are given too.
 */
export interface TestedShape {
  points?: Polygon;
  circle?: readonly [x: number, y: number, r: number];
  skip?: ReadonlySet<unknown>; // footprints left out
}

/// The first building that a shape would stand on.
export function refusal(footprints: Footprints, { points = [], circle, skip }: TestedShape): { building: string; id: unknown } | null {
  // A polygon with a corner every 15°. Its edges run slightly inside the circle, by about 9 mm for
  // a radius of 1000.
  const round = circle && Array.from({ length: 24 }, (_, i): Point => [circle[0] + circle[2] * Math.cos((i * Math.PI) / 12), circle[1] + circle[2] * Math.sin((i * Math.PI) / 12)]);
  const shape = round ?? points;
  // The hull fills notches, so a building that stands in the recess of an L-shaped outline counts
  // as hit.
  const outline = shape.length > 2 ? hull(shape) : shape;
  for (const [id, footprint] of footprints) {
    if (skip?.has(id)) continue;
    const own = hullOf(footprint);
    // One or two points, or points on one line, are tested point by point. An empty shape hits
    // nothing.
    const hit = outline.length < 3 ? outline.some((p) => inPolygon(own, p)) : overlaps(outline, own);
    if (hit) return { building: 'hull' in footprint ? footprint.name : '', id };
  }
  return null;
}

// Names

const plain = (name: string): string => name.trim().toLowerCase();

/**
 * Compares without regard to case and outer spaces, but returns the wish in its own spelling,
 * trimmed.
 */
export function uniqueBuildingName(used: Iterable<string>, wanted: string): string {
  const taken = new Set([...used].map(plain));
  const base = wanted.trim() || 'Building';
  if (!taken.has(plain(base))) return base;
  // Splits off a number behind a space: "Building 2" gives "Building" and 2, while "House2" stays
  // whole and would become "House2 2". With the s flag a dot also matches line breaks, so there is
  // always a match.
  const [, stem, number] = /^(.*?)(?:\s+(\d+))?$/s.exec(base)!;
  // Counts on from the number that the name has, or from 2.
  for (let k = number ? Number(number) + 1 : 2; k <= 9999; k++) if (!taken.has(plain(`${stem} ${k}`))) return `${stem} ${k}`;
  // Reached when no number up to 9999 is free, or when the name already ends in 9999 or more.
  return `${base} ${Date.now()}`;
}

/// Names for a building's storeys that no other one has. They join those in use.
export function storeyNames(used: Set<string>, levels: readonly string[], building: string): string[] {
  // Works in order and adds each name at once, so two equal wishes in one building also come out
  // different. Unlike building names, these are compared with their case.
  return levels.map((wanted) => {
    const plainName = wanted.trim() || 'Level';
    let name = plainName;
    if (used.has(name)) name = `${plainName} (${building})`;
    // own stays fixed while k counts, so the third try is "Level 1 (B) 3" and not "Level 1 (B) 2
    // 3".
    for (let k = 2, own = name; used.has(name); k++) name = `${own} ${k}`;
    used.add(name);
    return name;
  });
}
