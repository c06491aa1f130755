/// Walls of other programs as plan records: from their axis and the way they use their layers, else from the
/// outline of their extruded body. What is told from neither stays a body without a record.

import { bulgeThrough } from '../../base/arcs';
import { add, along, angleOf, boxOf, distance, dot, left, sub, turned, unit, type Point } from '../../base/plane';
import { curvePoints } from '../ifc/geometry/curves/curves';
import { apply, type Matrix } from '../ifc/geometry/math';
import { profileShapes } from '../ifc/geometry/sweeps/profiles';
import type { ModelWriter } from '../write/writer';
import type { Wall } from './wall';

/// In the wall's own axes, mm.
export interface ForeignPlan {
  a: Point;
  b: Point;
  bulge: number;
  t: number;
  height: number; // 0 when not told
  base: number; // of the body above the placement
}

export function foreignPlan(w: ModelWriter, wall: number): ForeignPlan | null {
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
  if (!body) return null;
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
