/// Walls of other programs as plan records: from their axis and the way they use their layers, else from the
/// outline of their extruded body. What is told from neither stays a body without a record.

import { bulgeThrough } from '../../base/arcs';
import { add, along, angleOf, boxOf, distance, dot, left, sub, turned, unit, type Point } from '../../base/plane';
import { curvePoints } from '../ifc/geometry/curves/curves';
import { apply, invert, mul, type Matrix } from '../ifc/geometry/math';
import { profileShapes } from '../ifc/geometry/sweeps/profiles';
import { scaleT, type ModelWriter } from '../write/writer';
import { itemMesh } from '../ifc/geometry/items';
import type { Mesh } from '../ifc/geometry/mesh';
import { perFile } from '../write/readings';
import { profileAt, type Profile } from './shape';
import type { ProfilePoint, Wall } from './wall';
import { wallGeom } from './wall-geometry';

/// In the wall's own axes, mm.
export interface ForeignPlan {
  a: Point;
  b: Point;
  bulge: number;
  t: number;
  height: number; // 0 when not told
  base: number; // of the body above the placement
}

/// The middle of a wall of another program on its own x axis, in file units; null for anything else.
export function foreignMiddle(w: ModelWriter, id: number): number | null {
  const plan = w.read.is(id, 'IFCWALL') ? foreignPlan(w, id) : null;
  return plan && (plan.a[0] + plan.b[0]) / 2 / w.unitMm;
}

/// Kept until the file changes: everything that stands in a wall asks for it.
export function foreignPlan(w: ModelWriter, wall: number): ForeignPlan | null {
  const known = plans(w.file);
  if (known.version !== w.file.version) {
    known.version = w.file.version;
    known.byWall.clear();
  }
  let plan = known.byWall.get(wall);
  if (plan === undefined) known.byWall.set(wall, (plan = planOf(w, wall)));
  return plan;
}
const plans = perFile(() => ({ version: -1, byWall: new Map<number, ForeignPlan | null>() }));

function planOf(w: ModelWriter, wall: number): ForeignPlan | null {
  const body = bodyOf(w, wall);
  const line = axisOf(w, wall);
  const usage = usageOf(w, wall);
  const [height, base] = [body?.height ?? 0, body?.base ?? 0];
  if (line && usage) {
    // the body lies to one side of the axis, as far as the usage says
    const n = left(unit(sub(line.b, line.a)) ?? [1, 0]);
    const off = usage.offset + (usage.sense * usage.t) / 2;
    const shift = (p: Point) => along(p, n, off);
    return line.bulge ? { ...line, t: usage.t, height, base } : { a: shift(line.a), b: shift(line.b), bulge: 0, t: usage.t, height, base };
  }
  if (!body) return line && !line.bulge ? besideAxis(w, wall, line) : null;
  const axis = line && distance(line.a, line.b) > 1 ? unit(sub(line.b, line.a)) : null;
  const { x0, y0, x1, y1 } = boxOf(body.outline);
  const u: Point = axis ?? (x1 - x0 >= y1 - y0 ? [1, 0] : [0, 1]);
  const n = left(u);
  const [from, to] = extent(body.outline, u);
  const [right, far] = extent(body.outline, n);
  const middle = (right + far) / 2;
  const at = (s: number): Point => [u[0] * s + n[0] * middle, u[1] * s + n[1] * middle];
  return to - from > far - right ? { a: at(from), b: at(to), bulge: 0, t: far - right, height, base } : null;
}

const LOOKED_AT = 200; // faces of a body
const THICKEST = 1500; // mm

/// A wall with neither layers nor an extruded body: what its faces take up beside its axis.
function besideAxis(w: ModelWriter, wall: number, { a, b }: { a: Point; b: Point }): ForeignPlan | null {
  const { read } = w;
  const u = unit(sub(b, a)) ?? [1, 0];
  const n = left(u);
  const faces = representation(w, wall, 'body').flatMap((item) => read.refs(read.a(read.r(item, 'Outer'), 'CfsFaces'))).slice(0, LOOKED_AT);
  const points = faces.flatMap((face) => read.refs(read.a(face, 'Bounds'))).flatMap((bound) => read.refs(read.a(read.r(bound, 'Bound'), 'Polygon'))).map((id) => read.point(id));
  if (!points.length) return null;
  const [low, high] = extent(points.map(([x, y]): Point => sub([x * w.unitMm, y * w.unitMm], a)), n);
  const heights = points.map(([, , z = 0]) => z * w.unitMm);
  const [base, top] = [Math.min(...heights), Math.max(...heights)];
  const t = high - low;
  // what takes up more is no straight wall along this axis
  if (!(t > 1 && t < Math.min(THICKEST, distance(a, b)))) return null;
  const shift = (p: Point) => along(p, n, (low + high) / 2);
  return { a: shift(a), b: shift(b), bulge: 0, t, height: top - base, base };
}

/// A place in a wall's axes (from its start along it, from its base up) as one in the wall's own placement. Own walls
/// are placed at their start; other programs may put the placement anywhere.
export interface AxisFrame {
  x: number; // mm
  y: number;
  z: number;
  ang: number; // degrees
}

export function inPlacement(w: ModelWriter, { id, foreign }: Pick<Wall, 'id' | 'foreign'>, { x, y, z, ang }: AxisFrame): AxisFrame {
  const plan = foreign ? foreignPlan(w, id) : null;
  if (!plan) return { x, y, z, ang };
  const turn = angleOf(sub(plan.b, plan.a));
  const [px, py] = add(plan.a, turned([x, y], turn));
  return { x: px, y: py, z: z + plan.base, ang: ang + (turn * 180) / Math.PI };
}

/// The same the other way.
export function inAxes(w: ModelWriter, { id, foreign }: Pick<Wall, 'id' | 'foreign'>, { x, y, z, ang }: AxisFrame): AxisFrame {
  const plan = foreign ? foreignPlan(w, id) : null;
  if (!plan) return { x, y, z, ang };
  const turn = angleOf(sub(plan.b, plan.a));
  const [px, py] = turned(sub([x, y], plan.a), -turn);
  return { x: px, y: py, z: z - plan.base, ang: ang - (turn * 180) / Math.PI };
}

function extent(points: readonly Point[], d: Point): [number, number] {
  const along = points.map((p) => dot(p, d));
  return [Math.min(...along), Math.max(...along)];
}

function representation(w: ModelWriter, wall: number, name: string): number[] {
  const shape = w.read.r(wall, 'Representation');
  const found = w.read.refs(w.read.a(shape, 'Representations')).find((id) => w.read.str(w.read.a(id, 'RepresentationIdentifier'))?.toLowerCase() === name);
  return w.read.refs(w.read.a(found, 'Items'));
}

function axisOf(w: ModelWriter, wall: number): { a: Point; b: Point; bulge: number } | null {
  const [item] = representation(w, wall, 'axis');
  if (item === undefined) return null;
  const points = curvePoints(w.read, item).map(([x, y]): Point => [x * w.unitMm, y * w.unitMm]);
  const [a, b] = [points[0], points[points.length - 1]];
  if (!a || distance(a, b) < 1) return null;
  const bulge = points.length > 2 ? bulgeThrough(a, points[points.length >> 1], b) : 0;
  return { a, b, bulge: Math.abs(bulge) < 1e-4 ? 0 : bulge };
}

function usageOf(w: ModelWriter, wall: number): { t: number; offset: number; sense: 1 | -1 } | null {
  const type = w.typeOf(wall);
  const usage = w.materialRel(wall)?.def;
  const set = usage === undefined ? null : w.file.type(usage) === 'IFCMATERIALLAYERSETUSAGE' ? w.read.r(usage, 'ForLayerSet') : usage;
  const layers = w.read.refs(w.read.a(set ?? (type === null ? undefined : w.materialRel(type)?.def), 'MaterialLayers'));
  const t = layers.reduce((sum, layer) => sum + w.read.n(layer, 'LayerThickness', 0), 0) * w.unitMm;
  if (!(t > 0)) return null;
  const stated = usage !== undefined && w.file.type(usage) === 'IFCMATERIALLAYERSETUSAGE';
  const sense = w.read.enm(w.read.a(usage, 'DirectionSense')) === 'NEGATIVE' ? -1 : 1;
  return stated ? { t, offset: w.read.n(usage, 'OffsetFromReferenceLine', 0) * w.unitMm, sense } : { t, offset: -t / 2, sense: 1 };
}

/// The outline of an upright extruded body, under whatever clips it.
function bodyOf(w: ModelWriter, wall: number): { outline: Point[]; height: number; base: number } | null {
  const { read } = w;
  let [item] = representation(w, wall, 'body');
  for (let depth = 0; depth < 12; depth++) {
    const type = w.file.type(item ?? 0) ?? '';
    if (type === 'IFCBOOLEANCLIPPINGRESULT' || type === 'IFCBOOLEANRESULT') item = read.r(item, 'FirstOperand') ?? 0;
    else if (type === 'IFCEXTRUDEDAREASOLID') break;
    else return null;
  }
  const [shape] = profileShapes(read, read.r(item, 'SweptArea'));
  const place: Matrix = read.axis2(read.r(item, 'Position'));
  const direction = read.dir(read.r(item, 'ExtrudedDirection'), [0, 0, 1]);
  // its own upwards direction and that of the extrusion must both be vertical
  if (!shape || Math.abs(place[10]) < 0.999 || Math.abs(direction[2]) < 0.999) return null;
  const outline = shape.outer.map(([x, y]): Point => {
    const [px, py] = apply(place, x, y, 0);
    return [px * w.unitMm, py * w.unitMm];
  });
  const depth = read.n(item, 'Depth', 0) * w.unitMm;
  const up = place[10] * direction[2] > 0;
  return { outline, height: depth, base: place[14] * w.unitMm - (up ? 0 : depth) };
}

const LEVEL = 1; // mm that a top may differ from a level one

/// The top and the foot of a wall that another program cut to a roof, a slab or a beam; null where both are level. Told
/// from its triangles, in stations along the wall and heights above its base.
export function foreignProfile(w: ModelWriter, wall: Wall): Profile | null {
  const items = w.bodyItemsOf(wall.id);
  const back = w.file.type(items[0] ?? 0) === 'IFCEXTRUDEDAREASOLID' ? null : invert(w.storeyWorld(wall.storey));
  if (!back) return null;
  const geometry = w.api.geometry(w.mid);
  const { param, L } = wallGeom(wall);
  const edgesIn = (mesh: Pick<Mesh, 'pos' | 'idx'>, place: Matrix): [Corner, Corner][] => {
    const corners = Array.from({ length: mesh.pos.length / 3 }, (_, i): Corner => {
      const [x, y, z] = apply(place, ...([0, 1, 2].map((axis) => mesh.pos[3 * i + axis] * w.unitMm) as [number, number, number]));
      const { s, off } = param([x, y]);
      return [s, z - wall.baseOffset, off];
    });
    return Array.from(mesh.idx, (from, i) => [corners[from], corners[mesh.idx[i % 3 === 2 ? i - 2 : i + 1]]]);
  };
  const shown = geometry.pieces(wall.id).flatMap(({ geomId, matrix }) => {
    const mesh = geometry.mesh(geomId);
    return mesh ? edgesIn(mesh, mul(back, scaleT(matrix, w.unitMm))) : [];
  });
  const across = leaningTop(shown, L, wall.t);
  const top = across?.top ?? lineAlong(shown, L, Math.max);
  // doors are cut out of what is shown, and the foot goes on under them
  const parent = w.read.r(wall.storey, 'ObjectPlacement');
  if (parent === undefined) return null;
  const place = w.relMatrix(parent, wall.lp);
  const whole = items.flatMap((item) => {
    const mesh = itemMesh(w.read, item);
    return mesh ? edgesIn(mesh, place) : [];
  });
  const doors = (w.hostIndex().voids.get(wall.id) ?? []).flatMap((opening) => stationsOf(w, opening, parent, param));
  const bottom = lineAlong(whole, L, Math.min);
  const level = (line: readonly ProfilePoint[], at: number) => line.every(([, z]) => Math.abs(z - at) <= LEVEL);
  const free = bottom.every(([s, z]) => Math.abs(z) <= LEVEL || !doors.some(([from, to]) => s > from - 2 && s < to + 2));
  const lines = {
    top: top.length < 2 || level(top, wall.height) ? null : top,
    bottom: bottom.length < 2 || level(bottom, 0) || !free ? null : bottom,
  };
  return lines.top || lines.bottom ? { ...lines, ...(lines.top && across && { lean: across.lean }) } : null;
}

/// A corner of a body: its station, its height above the wall's base and how far it lies to the left of the axis.
type Corner = [s: number, z: number, off: number];

/// The top of a wall under a roof that slopes across it, halfway between its faces, or null where both are as high.
function leaningTop(edges: readonly [Corner, Corner][], L: number, t: number): Required<Pick<Profile, 'top' | 'lean'>> | null {
  const [left, right] = [t / 2, -t / 2].map((off) => lineAlong(edges.filter((edge) => edge.every((corner) => Math.abs(corner[2] - off) < 1)), L, Math.max));
  const whole = (line: readonly ProfilePoint[]) => line.length > 1 && line[0][0] < LEVEL && line[line.length - 1][0] > L - LEVEL;
  if (!whole(left) || !whole(right)) return null;
  const stations = [...new Set([...left, ...right].map(([s]) => s))].sort((p, q) => p - q).filter((s, i, all) => !i || s - all[i - 1] > 0.1);
  const both = stations.map((s) => [s, profileAt(left, s)!, profileAt(right, s)!] as const);
  if (both.every(([, p, q]) => Math.abs(p - q) < 5 * LEVEL)) return null;
  return { top: both.map(([s, p, q]) => [s, (p + q) / 2]), lean: both.map(([s, p, q]) => [s, (p - q) / t]) };
}

function stationsOf(w: ModelWriter, opening: number, parent: number, param: (p: Point) => { s: number }): [number, number][] {
  const lp = w.read.r(opening, 'ObjectPlacement');
  if (lp === undefined) return [];
  const place = w.relMatrix(parent, lp);
  return w.bodyItemsOf(opening).flatMap((item): [number, number][] => {
    const mesh = itemMesh(w.read, item);
    if (!mesh?.pos.length) return [];
    const stations = Array.from({ length: mesh.pos.length / 3 }, (_, i) => {
      const [x, y] = apply(place, ...([0, 1, 2].map((axis) => mesh.pos[3 * i + axis] * w.unitMm) as [number, number, number]));
      return param([x, y]).s;
    });
    return [[Math.min(...stations), Math.max(...stations)]];
  });
}

/// The highest or lowest line of a wall's triangles, from their edges. Between two of their corners it is straight; at
/// a corner it may jump, which takes a millimetre.
function lineAlong(edges: readonly [Corner, Corner][], L: number, choose: (...values: number[]) => number): ProfilePoint[] {
  const at = (s: number): number | null => {
    let found: number | null = null;
    for (const [[s0, z0], [s1, z1]] of edges) {
      if (s < Math.min(s0, s1) || s > Math.max(s0, s1) || s0 === s1) continue;
      const z = z0 + ((z1 - z0) * (s - s0)) / (s1 - s0);
      found = found === null ? z : choose(found, z);
    }
    return found;
  };
  const stations = [...new Set(edges.map(([[s]]) => s))].filter((s) => s > LEVEL && s < L - LEVEL).sort((p, q) => p - q);
  const stops = [0, ...stations.filter((s, i) => s - (stations[i - 1] ?? 0) > LEVEL), L];
  const line: ProfilePoint[] = [];
  for (let i = 1; i < stops.length; i++) {
    const [from, to] = [stops[i - 1], stops[i]];
    const aside = (to - from) / 4;
    const [p, q] = [at(from + aside), at(to - aside)];
    if (p === null || q === null) continue;
    const start = p - (q - p) / 2;
    const last = line.at(-1);
    if (!last) line.push([from, start]);
    else if (Math.abs(last[1] - start) > LEVEL) line.push([Math.max(from, last[0]) + 1, start]);
    line.push([to, q + (q - p) / 2]);
  }
  return line.filter(([s, z], i) => {
    const [before, after] = [line[i - 1], line[i + 1]];
    return !before || !after || Math.abs(before[1] + ((after[1] - before[1]) * (s - before[0])) / (after[0] - before[0]) - z) > LEVEL;
  });
}
