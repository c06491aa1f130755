/// Cutters: void solids that open every element they touch, or only chosen ones. Each is a group in the file; its
/// openings are made again whenever it or an element changes.

import { anticlockwise, type Point, type Polygon } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { readLevels } from '../../model/levels';
import { inUse, ownSet, pointsText } from '../../write/own-sets';
import { polyProblem } from '../../plan/geometry/space-geometry';
import { apply, mul, rotation, translation, type Matrix, type Vec3 } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import type { Bounds } from './touching';

/**
 * Written as the group's ObjectType. Reading goes by the property set instead, so a group with
 * this type alone is not taken for a cutter.
 */
export const CUTTER_TYPE = 'CUTTER';
export const CUTTER_PSET = 'Orvane_Cutter';
export const CUTTER_OPEN_PSET = 'Orvane_CutterOpening';

export type CutterShape = 'box' | 'cylinder' | 'outline';

export interface CutterFields {
  width: number; // mm
  depth: number;
  height: number;
  diameter: number;
  /**
   * Used by the outline shape only, in the cutter's own plane; `checked` puts them in
   * anticlockwise order before they are stored.
   */
  points: Point[];
  origin: Vec3; // in the plan of its storey, heights above it
  angles: Vec3; // degrees about x, then y, then z
  targets: 'all' | string[]; // GlobalIds
}

export interface Cutter extends CutterFields {
  id: number;
  guid: string;
  name: string;
  shape: CutterShape;
  storey: string;
  openings: { id: number }[];
  /**
   * The last relation that ties openings to the group, or null while there is none.
   */
  rel: number | null;
}

/**
 * Only the height and the storey must be given. The shape may be any text, since `shapeOf` turns
 * what it doesn't know into a box.
 */
export type CutterSpec = Partial<CutterFields> & { height: number; storey: string; shape?: string; name?: string; guid?: string };

// Geometry

export function frameOf([x, y, z]: Vec3, [ax, ay, az]: Vec3): Matrix {
  const about = (axis: Vec3, degrees: number) => rotation(axis, (degrees * Math.PI) / 180);
  return mul(translation(x, y, z), mul(about([0, 0, 1], az), mul(about([0, 1, 0], ay), about([1, 0, 0], ax))));
}

type Solid = Pick<Cutter, 'shape' | 'width' | 'depth' | 'height' | 'diameter' | 'points'>;

/// The outline that is extruded, a box's about its middle; nothing for a cylinder.
export function outlineOf({ shape, width, depth, points }: Solid): Polygon | null {
  // A box of 500 by 6000 runs from -250 to 250 and from -3000 to 3000. The points of an outline
  // are used as they are, without centring.
  const [x, y] = [width / 2, depth / 2];
  return shape === 'cylinder' ? null : shape === 'outline' ? points : [[-x, -y], [x, -y], [x, y], [-x, y]];
}

/**
 * The solid stands on its origin and rises to its height, so z starts at 0. A cylinder has no
 * outline and takes the square around its circle: a diameter of 200 gives -100 to 100.
 */
export function boundsOfSolid(solid: Solid): Bounds {
  const r = solid.diameter / 2;
  const outline = outlineOf(solid) ?? [[-r, -r], [r, r]];
  const [xs, ys] = [outline.map(([x]) => x), outline.map(([, y]) => y)];
  return { min: [Math.min(...xs), Math.min(...ys), 0], max: [Math.max(...xs), Math.max(...ys), solid.height] };
}

export function cornersOf(cutter: Solid & Pick<Cutter, 'origin' | 'angles'>): Vec3[] {
  const { min, max } = boundsOfSolid(cutter);
  const frame = frameOf(cutter.origin, cutter.angles);
  // The bits of i choose between min and max: bit 0 for x, bit 1 for y, bit 2 for z. Corner 5 is
  // thus max x, min y, max z. These are corners of the bounds, so for a cylinder or an outline
  // they may lie outside the solid.
  return [0, 1, 2, 3, 4, 5, 6, 7].map((i) => apply(frame, i & 1 ? max[0] : min[0], i & 2 ? max[1] : min[1], i & 4 ? max[2] : min[2]));
}

// Reading

export function readCutters(w: ModelWriter): Cutter[] {
  if (!inUse(w, CUTTER_PSET)) return [];
  return w.index.ofType('IFCGROUP').flatMap((id): Cutter[] => {
    const set = ownSet(w, id, CUTTER_PSET);
    // Groups without the cutter set belong to something else and are passed over.
    if (!set) return [];
    // Reads three numbers parted by commas; a part that is missing or no number becomes 0. In a
    // file in metres "2,-0.5,1.5" with a scale of 1000 gives [2000, -500, 1500]. Angles are not
    // lengths and take a scale of 1.
    const three = (name: string, scale: number): Vec3 => {
      const numbers = set.text(name).split(',').map((part) => Number(part) * scale);
      return [0, 1, 2].map((axis) => (Number.isFinite(numbers[axis]) ? numbers[axis] : 0)) as Vec3;
    };
    const relations = w.relationsOf(id, 'IFCRELASSIGNSTOGROUP', 'RelatingGroup');
    const targets = set.text('Targets');
    return [{
      id,
      guid: w.guidOf(id) ?? '',
      name: w.read.str(w.read.a(id, 'Name')) ?? '',
      shape: shapeOf(set.text('Shape')),
      width: set.length('Width', 0),
      depth: set.length('Depth', 0),
      height: set.length('Height', 0),
      diameter: set.length('Diameter', 0),
      points: set.points('Points'),
      storey: set.text('Storey'),
      origin: three('Origin', w.unitMm),
      angles: three('Angles', 1),
      targets: !targets || targets === 'all' ? 'all' : targets.split(',').filter(Boolean),
      openings: relations.flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))).map((opening) => ({ id: opening })),
      rel: relations.at(-1) ?? null,
    }];
  });
}

const shapeOf = (shape: string | undefined): CutterShape => (shape === 'cylinder' || shape === 'outline' ? shape : 'box');

/// The elements that a cutter should have cut and could not.
export const failedOf = (w: ModelWriter, id: number): string[] => (ownSet(w, id, CUTTER_PSET)?.text('Failed') ?? '').split(',').filter(Boolean);

// Writing

function checked<T extends Solid>(solid: T): T {
  // Tests only the sizes that the shape uses: a cylinder may have a width of 0, a box may not. NaN
  // fails too, as it is never above 0.
  const { shape, width, depth, height, diameter } = solid;
  const large = height > 0 && (shape !== 'box' || (width > 0 && depth > 0)) && (shape !== 'cylinder' || diameter > 0);
  if (!large) refuse('model.err.small');
  if (shape !== 'outline') return solid;
  const points = solid.points.map(([x, y]): Point => [Number(x), Number(y)]);
  if (!points.flat().every(Number.isFinite) || polyProblem(points)) refuse('spaces.err.outline');
  return { ...solid, points: anticlockwise(points) };
}

/**
 * An empty list can't be told from "all" once saved, as it would join to an empty text, which
 * `readCutters` takes for all.
 */
const listOf = (targets: CutterFields['targets'] | undefined): CutterFields['targets'] => (Array.isArray(targets) && targets.length ? targets : 'all');
/**
 * Turns a missing or endless size into 0, which `checked` then refuses if the shape needs it.
 */
const number = (value: number | undefined): number => (Number.isFinite(value) ? value! : 0);

export function addCutter(w: ModelWriter, { shape, name = '', guid, storey, ...given }: CutterSpec): { id: number; guid: string } {
  // Both the solid and the storey are checked before the first write, so a refused cutter leaves
  // nothing behind in the file.
  const cutter = checked({
    shape: shapeOf(shape),
    width: number(given.width),
    depth: number(given.depth),
    height: number(given.height),
    diameter: number(given.diameter),
    points: given.points ?? [],
    storey,
    origin: given.origin ?? ([0, 0, 0] as Vec3),
    angles: given.angles ?? ([0, 0, 0] as Vec3),
    targets: listOf(given.targets),
  });
  if (!readLevels(w).some((level) => level.guid === storey)) refuse('model.err.nolevel');
  const own = w.gid(guid);
  const id = w.makeNamed('IFCGROUP', { GlobalId: own, OwnerHistory: w.ownerHistory(), Name: w.L(name.trim() || t('model.cutter')), ObjectType: w.L(CUTTER_TYPE) });
  w.noteGuid(own, id);
  writeRecord(w, id, cutter);
  return { id, guid: w.guidOf(id) ?? '' };
}

/**
 * The counterpart of `readCutters`: names and formats must match there. Lengths go from mm to the
 * file's unit, while angles stay in degrees. The record is written whole, so callers pass each
 * field, changed or not.
 */
function writeRecord(w: ModelWriter, id: number, cutter: Omit<Cutter, 'id' | 'guid' | 'name' | 'openings' | 'rel'>): void {
  const length = (mm: number) => w.round(w.u(mm));
  const { shape, width, depth, height, diameter, points, storey, origin, angles, targets } = cutter;
  w.upsertPset(id, CUTTER_PSET, [
    ['Shape', 'IFCLABEL', shape],
    ['Width', 'IFCLENGTHMEASURE', length(width)],
    ['Depth', 'IFCLENGTHMEASURE', length(depth)],
    ['Height', 'IFCLENGTHMEASURE', length(height)],
    ['Diameter', 'IFCLENGTHMEASURE', length(diameter)],
    ['Points', 'IFCTEXT', pointsText(w, points)],
    ['Storey', 'IFCIDENTIFIER', storey],
    ['Origin', 'IFCTEXT', origin.map(length).join(',')],
    ['Angles', 'IFCTEXT', angles.map((angle) => w.round(angle, 6)).join(',')],
    ['Targets', 'IFCTEXT', targets === 'all' ? 'all' : targets.join(',')],
  ]);
}

/**
 * Shape and storey are left out, so a change can't alter either.
 */
export type CutterChanges = Partial<CutterFields & { name: string }>;

/// Changes a cutter and gives it as it was.
export function changeCutter(w: ModelWriter, guid: string, { name, targets, ...changes }: CutterChanges): Cutter {
  const before = readCutters(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
  // A shallow copy is enough to keep `before` as it was, because the lists below are replaced
  // whole and not changed in place.
  const next = { ...before };
  // Sizes that are missing or not finite keep the old value. A 0 is taken over, so that `checked`
  // can refuse it.
  for (const key of ['width', 'depth', 'height', 'diameter'] as const) if (Number.isFinite(changes[key])) next[key] = changes[key]!;
  for (const key of ['points', 'origin', 'angles'] as const) if (changes[key]) Object.assign(next, { [key]: changes[key] });
  if (targets !== undefined) next.targets = listOf(targets);
  // The check comes before both writes, so a refused change leaves the record and the name alone.
  writeRecord(w, before.id, checked(next));
  if (name?.trim()) w.write({ ...w.touch(before.id), Name: w.L(name.trim()) });
  return before;
}

/// Deletes cutters with their openings.
export function removeCutters(w: ModelWriter, guids: readonly string[]): void {
  // The openings are found through the groups, so they are gathered before anything is deleted.
  // GlobalIds that match no cutter are passed over.
  const gone = readCutters(w).filter(({ guid }) => guids.includes(guid));
  // An opening may already have gone from the file, and only those still there are dropped.
  const openings = gone.flatMap((cutter) => cutter.openings.map(({ id }) => id)).filter((id) => w.file.has(id));
  if (openings.length) w.dropProduct(openings);
  if (gone.length) w.dropProduct(gone.map(({ id }) => id));
}
