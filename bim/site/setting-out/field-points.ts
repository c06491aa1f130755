/// The points of a model that a surveyor sets out: the feet of columns, the corners and ends of walls, anchors, sleeves,
/// and whatever else is selected. In the file's axes, in millimetres.

import type { Matrix, Vec3 } from '../../ifc/geometry/math';
import { apply } from '../../ifc/geometry/math';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { neighbourWalls } from '../context/neighbours';
import { fileToMap, type GeorefRecord } from '../georef/ifc-geo';
import { planOrder } from './point-files';

/**
 * Also the order in which the kinds are collected and counted.
 */
export const KINDS = ['column', 'wall', 'anchor', 'sleeve', 'element'] as const;
export type PointKind = (typeof KINDS)[number];
export const UNIT_MM = { m: 1000, mm: 1, ft: 304.8 } as const;
export type PointUnit = keyof typeof UNIT_MM;

export interface SetOut {
  x: number;
  y: number;
  z: number;
  /**
   * Describes the point: the element's tag, else its name, else the word for its kind.
   */
  d: string;
  kind: PointKind;
  id: number; // the element's line
}

/**
 * Wall ends are rounded to this grid to tell whether they are the same corner.
 */
const SAME = 1; // mm

/**
 * Control characters such as line breaks become spaces, which keeps a description on one row of a
 * point file.
 */
const clean = (text: string) => text.replace(/\p{Cc}/gu, ' ').trim().slice(0, 60);

/// `words` gives what an element is called where it has no name.
export function fieldPoints(w: ModelWriter, { kinds, selection = [], words }: { kinds: readonly PointKind[]; selection?: readonly number[]; words(kind: PointKind): string }): { points: SetOut[]; counts: Record<PointKind, number> } {
  const found: SetOut[] = [];
  const told = (id: number, name: 'Name' | 'Tag' | 'ObjectType') => w.read.str(w.read.a(id, name)) ?? '';
  const describe = (id: number, kind: PointKind) => clean([told(id, 'Tag'), told(id, 'Name')].find(Boolean) || words(kind));
  // An element without a spot, because it has no triangles, adds no point.
  const add = (kind: PointKind, id: number, at: Vec3 | null, d = describe(id, kind)) => void (at && found.push({ x: at[0], y: at[1], z: at[2], d, kind, id }));
  const others = neighbourWalls(w);
  const made: Record<PointKind, () => void> = {
    // The second type is asked for only where the file's schema knows it.
    column: () => w.index.ofType('IFCCOLUMN').concat(w.file.schema.has('IFCCOLUMNSTANDARDCASE') ? w.index.ofType('IFCCOLUMNSTANDARDCASE') : []).forEach((id) => add('column', id, spotOf(w, id, 'foot'))),
    wall() {
      // Walls that meet share one point, which takes the description and id of the wall read
      // first. Ends at 3999.8 and 4000.2 both round to 4000 and count as one.
      const corners = new Map<string, SetOut>();
      for (const { id, a, b, storey } of readWalls(w)) {
        if (others.has(id)) continue;
        // Wall ends are given in their storey's axes; the matrix takes them to those of the model,
        // at the storey's own level.
        const m: Matrix = w.storeyWorld(storey);
        for (const p of [a, b]) {
          const [x, y, z] = apply(m, p[0], p[1], 0);
          const key = [x, y, z].map((value) => Math.round(value / SAME)).join();
          if (!corners.has(key)) corners.set(key, { x, y, z, d: describe(id, 'wall'), kind: 'wall', id });
        }
      }
      found.push(...corners.values());
    },
    anchor: () => fasteners(w).forEach((id) => add('anchor', id, spotOf(w, id, 'top'))),
    // Proxies serve many purposes, so the predefined type, object type and name are searched for
    // the two words, in either case.
    sleeve: () => w.index.ofType('IFCBUILDINGELEMENTPROXY').filter((id) => /sleeve|provision/i.test(`${w.read.enm(w.read.a(id, 'PredefinedType')) ?? ''} ${told(id, 'ObjectType')} ${told(id, 'Name')}`)).forEach((id) => add('sleeve', id, spotOf(w, id, 'middle'))),
    element: () => selection.forEach((id) => add('element', id, spotOf(w, id, 'foot'))),
  };
  // Goes by `KINDS` and not by the caller's list, so a kind named twice is still collected once.
  // An element that is both a column and selected does give two points.
  for (const kind of KINDS) if (kinds.includes(kind)) made[kind]();
  // Kinds that were not asked for are counted as 0.
  return { points: planOrder(found), counts: Object.fromEntries(KINDS.map((kind) => [kind, found.filter((each) => each.kind === kind).length])) as Record<PointKind, number> };
}

const fasteners = (w: ModelWriter): number[] =>
  ['IFCMECHANICALFASTENER', 'IFCFASTENER'].flatMap((type) => w.index.ofType(type)).filter((id) => /anchor/i.test(['PredefinedType', 'ObjectType', 'Name'].map((name) => w.read.enm(w.read.a(id, name)) ?? w.read.str(w.read.a(id, name)) ?? '').join(' ')));

const LEVEL = 5; // mm over its lowest point, within which an element's foot lies

/// The middle of an element's foot or top, or of the whole. Leaning columns are set out where they stand.
function spotOf(w: ModelWriter, id: number, where: 'foot' | 'top' | 'middle'): Vec3 | null {
  const corners = w.trianglesOf(id);
  if (!corners.length) return null;
  let [low, high] = [Infinity, -Infinity];
  // Corners lie flat as x, y, z, so the heights start at index 2.
  for (let i = 2; i < corners.length; i += 3) [low, high] = [Math.min(low, corners[i]), Math.max(high, corners[i])];
  const counts = (z: number) => (where === 'foot' ? z <= low + LEVEL : where === 'top' ? z >= high - LEVEL : true);
  // The middle of the bounding box, not the mean of the corners, which would lean towards the side
  // with more triangles.
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
  for (let i = 0; i < corners.length; i += 3) {
    // For a foot at 0, corners up to 5 mm count; those higher up a leaning column don't shift the
    // point.
    if (!counts(corners[i + 2])) continue;
    [x0, y0, x1, y1] = [Math.min(x0, corners[i]), Math.min(y0, corners[i + 1]), Math.max(x1, corners[i]), Math.max(y1, corners[i + 1])];
  }
  return [(x0 + x1) / 2, (y0 + y1) / 2, where === 'foot' ? low : where === 'top' ? high : (low + high) / 2];
}

export type PointCoords = 'model' | 'survey';

/// Points in a file's unit, in the model's axes or on its map.
export function inUnits<P extends { x: number; y: number; z: number }>(points: readonly P[], { coords = 'model', georef = null, unitMm = 1, unit = 'm' }: { coords?: PointCoords; georef?: GeorefRecord | null; unitMm?: number; unit?: PointUnit }): P[] {
  // Turns millimetres into the file's unit, metres where the unit is unknown: 2500 mm gives 2.5 m.
  const k = 1 / (UNIT_MM[unit] ?? UNIT_MM.m);
  return points.map((point) => {
    // Without a georeference of kind `map`, survey coordinates fall back to the model's axes.
    if (coords === 'survey' && georef?.kind === 'map') {
      // The georeference expects the model file's own unit, so the millimetres are divided by
      // `unitMm` first. It gives metres, which go back to millimetres before `k` applies: 1 m
      // becomes 1000 / 304.8 = 3.281 ft.
      const [x, y, z] = fileToMap(georef, [point.x / unitMm, point.y / unitMm, point.z / unitMm]).map((metres) => metres * 1000 * k);
      return { ...point, x, y, z };
    }
    return { ...point, x: point.x * k, y: point.y * k, z: point.z * k };
  });
}
