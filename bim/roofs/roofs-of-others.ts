/// Roofs that other programs drew, as dormers and roof windows need them: their plane sides, found in the triangles of
/// their bodies before anything was cut out.

import { overlay } from '../../base/overlay';
import { dot, inPolygon, mul, polygonArea, type Point } from '../../base/plane';
import { apply, invert, type Vec3 } from '../ifc/geometry/math';
import type { Level } from '../model/levels';
import { ownSet } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';
import type { RoofFace } from './roof-geometry';
import type { PlacedRoof } from './roofs';

/// What carries dormers and windows: a roof drawn here, or one of another program.
export interface Carrying extends Pick<PlacedRoof, 'plan' | 'plate' | 'wallsLv' | 'keys'> {
  roof: Pick<PlacedRoof['roof'], 'id' | 'guid' | 'storey' | 'thickness'>;
  outline: Pick<PlacedRoof['outline'], 'poly'>;
}

const OURS = ['Orvane_Roof', 'Orvane_RoofPlane', 'Orvane_Dormer'];
const UP = 0.17; // upward part of the normal of the steepest side
const LEAST = 0.05; // rise per run of the flattest
const SAME = 1e-3; // between two normals
const LEVEL = 2; // mm between two triangles of one plane
const DEEPEST = 1000; // mm through all layers of a roof
const USUAL = 250; // mm of one that is only a surface
const EAVES = 500; // mm that the eaves lie at least above the level whose walls carry them

interface Side {
  normal: Vec3;
  off: number; // along the normal
  triangles: Point[][];
  area: number; // in plan
}

/// Whether an element may be a roof, or a side of one, that was drawn elsewhere.
export function isOtherRoof(w: ModelWriter, id: number): boolean {
  const [part] = w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects');
  const whole = w.read.r(part, 'RelatingObject');
  const roofs = [id, whole].filter((each): each is number => each !== undefined && w.file.type(each) === 'IFCROOF');
  const type = w.file.type(id) ?? '';
  const slab = type.startsWith('IFCSLAB') && (roofs.length > 0 || w.read.enm(w.read.a(id, 'PredefinedType')) === 'ROOF');
  return (type === 'IFCROOF' || slab) && !roofs.some((roof) => OURS.some((name) => ownSet(w, roof, name)));
}

export const otherRoofs = (w: ModelWriter): number[] => ['IFCROOF', 'IFCSLAB', 'IFCSLABSTANDARDCASE', 'IFCSLABELEMENTEDCASE'].flatMap((name) => (w.file.schema.entity(name) ? w.index.ofType(name) : [])).filter((id) => isOtherRoof(w, id));

/// The sides of such a roof, or null when it has none that is plane and slopes.
export function placedOther(w: ModelWriter, id: number, levels: readonly Level[]): Carrying | null {
  const storey = levels.find((level) => level.id === w.storeyOf(id));
  const body = storey && w.api.geometry(w.mid).uncut(id);
  if (!body || body.isEmpty) return null;
  const corners = Array.from({ length: body.vertexCount }, (_, i): Vec3 => [body.pos[i * 3] * w.unitMm, body.pos[i * 3 + 1] * w.unitMm, body.pos[i * 3 + 2] * w.unitMm]);
  const eaves = corners.reduce((low, [, , z]) => Math.min(low, z), Infinity);
  const wallsLv = levels.findLast(({ elevation, building }) => building === storey.building && elevation <= Math.min(storey.elevation, eaves - EAVES)) ?? storey;
  const toPlan = invert(w.storeyWorld(wallsLv.id));
  if (!toPlan) return null;
  const placed = corners.map(([x, y, z]) => apply(toPlan, x, y, z) as Vec3);
  const { up, down } = planesOf(placed, body.idx);
  const sides = up.filter((side) => !up.some((other) => depthUnder(other, side) > LEVEL)).sort((a, b) => b.area - a.area);
  if (!sides.length) return null;

  const faces = sides.flatMap((side, edge): RoofFace[] => {
    const [nx, ny, nz] = side.normal;
    const flat = Math.hypot(nx, ny);
    const n: Point = [-nx / flat, -ny / flat];
    return merged(side.triangles).map((poly) => {
      const o = poly.reduce((low, p) => (dot(p, n) < dot(low, n) ? p : low));
      return { poly, o, n, slope: flat / nz, edge, rect: true, eaveAt: (side.off - nx * o[0] - ny * o[1]) / nz };
    });
  });
  const depths = down.map((under) => depthUnder(sides[0], under)).filter((depth) => depth > LEVEL);
  const thickness = depths.length ? Math.max(...depths) : USUAL;
  const [eave] = merged(sides.flatMap(({ triangles }) => triangles));
  return {
    roof: { id, guid: w.guidOf(id) ?? '', storey: storey.id, thickness },
    plan: { faces, pieces: faces, ov: 0, s: faces[0].slope, eave },
    ...{ plate: 0, wallsLv, keys: [], outline: { poly: eave } },
  };
}

/// The planes that look up and slope, and those that look down.
function planesOf(corners: readonly Vec3[], triangles: Uint32Array): Record<'up' | 'down', Side[]> {
  const found: Record<'up' | 'down', Side[]> = { up: [], down: [] };
  for (let i = 0; i < triangles.length; i += 3) {
    const [a, b, c] = [0, 1, 2].map((k) => corners[triangles[i + k]]);
    const [u, v] = [b, c].map((p) => [p[0] - a[0], p[1] - a[1], p[2] - a[2]]);
    const cross = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
    const long = Math.hypot(...cross);
    if (long < 1 || Math.abs(cross[2]) < UP * long || Math.hypot(cross[0], cross[1]) < LEAST * Math.abs(cross[2])) continue;
    const sign = Math.sign(cross[2]) / long;
    const normal = cross.map((value) => value * sign) as Vec3; // upwards for both
    const off = normal[0] * a[0] + normal[1] * a[1] + normal[2] * a[2];
    const planes = found[sign > 0 ? 'up' : 'down'];
    let side = planes.find((each) => Math.abs(each.off - off) < LEVEL && each.normal.every((value, k) => Math.abs(value - normal[k]) < SAME));
    if (!side) planes.push((side = { normal, off, triangles: [], area: 0 }));
    side.triangles.push([a, b, c].map(([x, y]): Point => [x, y]));
    side.area += Math.abs(cross[2]) / 2;
  }
  return found;
}

/// How deep one plane lies under another that runs with it; 0 when it isn't under it.
function depthUnder(upper: Side, lower: Side): number {
  const depth = upper.off - lower.off;
  if (depth <= 0 || depth > DEEPEST || upper.normal.some((value, k) => Math.abs(value - lower.normal[k]) > SAME)) return 0;
  const largest = lower.triangles.reduce((most, each) => (Math.abs(polygonArea(each)) > Math.abs(polygonArea(most)) ? each : most));
  const middle = mul(largest.reduce<Point>(([x, y], p) => [x + p[0], y + p[1]], [0, 0]), 1 / 3);
  return upper.triangles.some((triangle) => inPolygon(triangle, middle)) ? depth : 0;
}

/// Triangles as whole areas, the largest first.
const merged = (triangles: readonly Point[][]): Point[][] =>
  overlay({ layers: [triangles], snap: 0.5 }, (covered) => (covered ? 1 : 0))
    .flatMap(({ kind, poly }) => (kind ? [poly] : []))
    .sort((a, b) => Math.abs(polygonArea(b)) - Math.abs(polygonArea(a)));
