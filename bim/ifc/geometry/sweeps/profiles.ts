/// Profile definitions as plane outlines, in the profile's own XY plane and the file's length unit. The
/// outer ring of a closed shape runs counter-clockwise, its holes clockwise; no ring repeats its first
/// point. Unset parameters read as 0, slopes in the file's plane angle unit.

import type { GeoCtx } from '../context';
import { arcSegments, curvePoints, offsetPolyline } from '../curves/curves';
import { apply, area2, I4, type Matrix, type Vec, type Vec2 } from '../math';

export interface Shape {
  outer: Vec2[];
  holes: Vec2[][];
  open?: boolean; // a line without area: solids pass it over
}

const DEEPEST = 8; // levels of profiles inside profiles

// Steel members share few profiles among many, so outlines with parameters are kept.
const known = new WeakMap<GeoCtx, { version: number; shapes: Map<number, Shape[]> }>();

/// The shapes of a profile definition: one can give several closed areas.
export function profileShapes(g: GeoCtx, id: number | undefined, depth = 0): Shape[] {
  if (id === undefined || depth > DEEPEST) return [];
  // outlines made to match one another are not for others to use
  if (g.circleSegments !== undefined || g.t(id)?.startsWith('IFCARBITRARY')) return read(g, id, depth);
  let kept = known.get(g);
  if (!kept || kept.version !== g.f.version) known.set(g, (kept = { version: g.f.version, shapes: new Map() }));
  let shapes = kept.shapes.get(id);
  if (!shapes) kept.shapes.set(id, (shapes = read(g, id, depth)));
  return shapes;
}

function read(g: GeoCtx, id: number, depth: number): Shape[] {
  const type = g.t(id);
  const ring = (curve: number | undefined): Vec2[] => flat(curvePoints(g, curve));
  switch (type) {
    case 'IFCARBITRARYCLOSEDPROFILEDEF':
    case 'IFCARBITRARYPROFILEDEFWITHVOIDS':
      return solid({ outer: ring(g.r(id, 'OuterCurve')), holes: g.refs(g.a(id, 'InnerCurves')).map(ring) });
    case 'IFCARBITRARYOPENPROFILEDEF':
      return [{ outer: flat(curvePoints(g, g.r(id, 'Curve')), true), holes: [], open: true }];
    case 'IFCCENTERLINEPROFILEDEF':
      return solid(thickened(curvePoints(g, g.r(id, 'Curve')), g.n(id, 'Thickness', 0)));
    case 'IFCCOMPOSITEPROFILEDEF':
      return g.refs(g.a(id, 'Profiles')).flatMap((p) => profileShapes(g, p, depth + 1));
    case 'IFCDERIVEDPROFILEDEF':
      return profileShapes(g, g.r(id, 'ParentProfile'), depth + 1).map((s) => orient(mapShape(s, g.operator(g.r(id, 'Operator')))));
    case 'IFCMIRROREDPROFILEDEF': {
      const mirror = [-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
      return profileShapes(g, g.r(id, 'ParentProfile'), depth + 1).map((s) => orient(mapShape(s, mirror)));
    }
  }
  const shape = parameterised(g, id, type);
  if (!shape) {
    g.note(`Profiles of the kind ${type ?? 'unknown'} are not drawn`);
    return [];
  }
  const position = g.axis2(g.r(id, 'Position'));
  return solid(position === I4 ? shape : mapShape(shape, position));
}

/// A shape with its windings put right, or nothing where it has no area.
function solid(shape: Shape): Shape[] {
  if (shape.outer.length < 3 || area2(shape.outer) === 0) return [];
  return [orient({ ...shape, holes: shape.holes.filter((hole) => hole.length > 2) })];
}

function parameterised(g: GeoCtx, id: number, type: string | undefined): Shape | undefined {
  const n = (name: string): number => g.n(id, name, 0);
  const whole = (outer: Vec2[], ...holes: Vec2[][]): Shape => ({ outer, holes });
  switch (type) {
    case 'IFCRECTANGLEPROFILEDEF':
      return whole(rectangle(g, n('XDim'), n('YDim'), 0));
    case 'IFCROUNDEDRECTANGLEPROFILEDEF':
      return whole(rectangle(g, n('XDim'), n('YDim'), n('RoundingRadius')));
    case 'IFCRECTANGLEHOLLOWPROFILEDEF': {
      const t = n('WallThickness') * 2;
      const outer = rectangle(g, n('XDim'), n('YDim'), n('OuterFilletRadius'));
      const hollow = t > 0 && t < Math.min(n('XDim'), n('YDim'));
      return hollow ? whole(outer, rectangle(g, n('XDim') - t, n('YDim') - t, n('InnerFilletRadius'))) : whole(outer);
    }
    case 'IFCTRAPEZIUMPROFILEDEF': {
      const [x, y] = [-n('BottomXDim') / 2, n('YDim') / 2];
      const top = x + n('TopXOffset');
      return whole([[x, -y], [-x, -y], [top + n('TopXDim'), y], [top, y]]);
    }
    case 'IFCCIRCLEPROFILEDEF':
      return whole(circle(n('Radius'), n('Radius'), g));
    case 'IFCCIRCLEHOLLOWPROFILEDEF': {
      const [r, inner] = [n('Radius'), n('Radius') - n('WallThickness')];
      return inner > 0 && inner < r ? whole(circle(r, r, g), circle(inner, inner, g)) : whole(circle(r, r, g));
    }
    case 'IFCELLIPSEPROFILEDEF':
      return whole(circle(n('SemiAxis1'), n('SemiAxis2'), g));
    case 'IFCISHAPEPROFILEDEF':
    case 'IFCASYMMETRICISHAPEPROFILEDEF':
      return whole(iShape(g, id));
    case 'IFCLSHAPEPROFILEDEF':
      return whole(lShape(g, id));
    case 'IFCTSHAPEPROFILEDEF':
      return whole(tShape(g, id));
    case 'IFCUSHAPEPROFILEDEF':
      return whole(uShape(g, id));
    case 'IFCCSHAPEPROFILEDEF':
      return whole(cShape(g, id));
    case 'IFCZSHAPEPROFILEDEF':
      return whole(zShape(g, id));
    case 'IFCCRANERAILASHAPEPROFILEDEF':
    case 'IFCCRANERAILFSHAPEPROFILEDEF':
      return whole(craneRail(g, id));
    default:
      return undefined;
  }
}

/// A corner of an outline and the radius it is rounded with.
type Corner = [x: number, y: number, radius: number];

const rounded = (corners: Corner[], g: GeoCtx): Vec2[] => roundCorners(corners.map(([x, y]) => [x, y]), corners.map((c) => c[2]), g);

/// An outline with corners replaced by arcs tangent to both edges. Where two corners do not fit on an edge
/// between them, both radii shrink in proportion.
export function roundCorners(points: Vec2[], radii: number[], g?: GeoCtx): Vec2[] {
  if (!radii.some((r) => r > 0)) return points;
  const count = points.length;
  const at = (i: number): Vec2 => points[(i + count) % count];
  const toward = (i: number, j: number): Vec2 => unit([at(j)[0] - at(i)[0], at(j)[1] - at(i)[1]]);
  const edge = (i: number): number => Math.hypot(at(i + 1)[0] - at(i)[0], at(i + 1)[1] - at(i)[1]);
  // half the angle at each corner, and how far from it its arc begins
  const half = points.map((_, i) => {
    const [a, b] = [toward(i, i - 1), toward(i, i + 1)];
    return Math.acos(Math.min(1, Math.max(-1, a[0] * b[0] + a[1] * b[1]))) / 2;
  });
  const wanted = points.map((_, i) => (radii[i] > 0 && half[i] > 1e-6 && half[i] < Math.PI / 2 - 1e-6 ? radii[i] / Math.tan(half[i]) : 0));
  const fits = (i: number, j: number, length: number): number => {
    const sum = wanted[(i + count) % count] + wanted[(j + count) % count];
    return sum > length ? length / sum : 1;
  };
  const out: Vec2[] = [];
  points.forEach((p, i) => {
    const d = wanted[i] * Math.min(fits(i - 1, i, edge(i - 1)), fits(i, i + 1, edge(i)));
    if (d === 0) {
      out.push(p);
      return;
    }
    const r = d * Math.tan(half[i]);
    const [a, b] = [toward(i, i - 1), toward(i, i + 1)];
    const middle = unit([a[0] + b[0], a[1] + b[1]]);
    const away = r / Math.sin(half[i]);
    const centre = [p[0] + middle[0] * away, p[1] + middle[1] * away];
    const start = Math.atan2(p[1] + a[1] * d - centre[1], p[0] + a[0] * d - centre[0]);
    const left = a[0] * b[1] - a[1] * b[0] < 0;
    const sweep = (Math.PI - 2 * half[i]) * (left ? 1 : -1);
    const n = arcSegments(sweep, r, g, 16);
    for (let k = 0; k <= n; k++) {
      const angle = start + (sweep * k) / n;
      out.push([centre[0] + r * Math.cos(angle), centre[1] + r * Math.sin(angle)]);
    }
  });
  // where two arcs meet on an edge, their ends are one point
  const size = Math.max(...points.map(([x, y]) => Math.abs(x) + Math.abs(y)));
  return out.filter((p, i) => {
    const before = out[(i + out.length - 1) % out.length];
    return Math.abs(p[0] - before[0]) + Math.abs(p[1] - before[1]) > size * 1e-9;
  });
}

function rectangle(g: GeoCtx, x: number, y: number, r: number): Vec2[] {
  const [a, b] = [x / 2, y / 2];
  return rounded([[-a, -b, r], [a, -b, r], [a, b, r], [-a, b, r]], g);
}

/// I shapes, with flanges alike or not. A slope keeps the flange's thickness at the middle of its free half.
function iShape(g: GeoCtx, id: number): Vec2[] {
  const n = (name: string): number | undefined => g.n(id, name);
  const tw = (n('WebThickness') ?? 0) / 2;
  const y1 = (n('OverallDepth') ?? 0) / 2;
  // older files call the bottom flange by the plain names
  const flange = (end: 'Top' | 'Bottom') => {
    const own = (name: string, plain = name): number => n(end + name) ?? n(`Bottom${name}`) ?? n(plain) ?? 0;
    const b = own('FlangeWidth', 'OverallWidth') / 2;
    const slope = n(`${end}FlangeSlope`) ?? n('FlangeSlope') ?? 0;
    return {
      b,
      t: own('FlangeThickness'),
      r: n(`${end}FlangeFilletRadius`) ?? n('FilletRadius') ?? 0,
      e: n(`${end}FlangeEdgeRadius`) ?? n('FlangeEdgeRadius') ?? 0,
      drop: slopeDrop(slope * g.angleUnit, (b - tw) / 2),
    };
  };
  const [low, top] = [flange('Bottom'), flange('Top')];
  return rounded(
    [
      [-low.b, -y1, 0],
      [low.b, -y1, 0],
      [low.b, -y1 + low.t - low.drop, low.e],
      [tw, -y1 + low.t + low.drop, low.r],
      [tw, y1 - top.t - top.drop, top.r],
      [top.b, y1 - top.t + top.drop, top.e],
      [top.b, y1, 0],
      [-top.b, y1, 0],
      [-top.b, y1 - top.t + top.drop, top.e],
      [-tw, y1 - top.t - top.drop, top.r],
      [-tw, -y1 + low.t + low.drop, low.r],
      [-low.b, -y1 + low.t - low.drop, low.e],
    ],
    g,
  );
}

/// An angle. A leg slope thickens both legs toward the heel and keeps the thickness at the tips.
export function lShape(g: GeoCtx, id: number): Vec2[] {
  const d = g.n(id, 'Depth', 0);
  const w = g.n(id, 'Width', d);
  const t = g.n(id, 'Thickness', 0);
  const e = g.n(id, 'EdgeRadius', 0);
  const s = g.n(id, 'LegSlope', 0) * g.angleUnit;
  const [x0, y0] = [-w / 2, -d / 2];
  return rounded(
    [
      [x0, y0, 0],
      [x0 + w, y0, 0],
      [x0 + w, y0 + t, e],
      [x0 + t + slopeDrop(s, d - t), y0 + t + slopeDrop(s, w - t), g.n(id, 'FilletRadius', 0)],
      [x0 + t, y0 + d, e],
      [x0, y0 + d, 0],
    ],
    g,
  );
}

export function tShape(g: GeoCtx, id: number): Vec2[] {
  const n = (name: string): number => g.n(id, name, 0);
  const y1 = n('Depth') / 2;
  const [b, w, tf] = [n('FlangeWidth') / 2, n('WebThickness') / 2, n('FlangeThickness')];
  const [r, ef, ew] = [n('FilletRadius'), n('FlangeEdgeRadius'), n('WebEdgeRadius')];
  return rounded(
    [
      [-w, -y1, ew],
      [w, -y1, ew],
      [w, y1 - tf, r],
      [b, y1 - tf, ef],
      [b, y1, 0],
      [-b, y1, 0],
      [-b, y1 - tf, ef],
      [-w, y1 - tf, r],
    ],
    g,
  );
}

/// A channel, its web on the -x side. A slope keeps the flange's thickness at the middle of its free length.
export function uShape(g: GeoCtx, id: number): Vec2[] {
  const n = (name: string): number => g.n(id, name, 0);
  const [b, tw, tf, r, e] = [n('FlangeWidth'), n('WebThickness'), n('FlangeThickness'), n('FilletRadius'), n('EdgeRadius')];
  const [x0, y1] = [-b / 2, n('Depth') / 2];
  const drop = slopeDrop(n('FlangeSlope') * g.angleUnit, (b - tw) / 2);
  return rounded(
    [
      [x0, -y1, 0],
      [x0 + b, -y1, 0],
      [x0 + b, -y1 + tf - drop, e],
      [x0 + tw, -y1 + tf + drop, r],
      [x0 + tw, y1 - tf - drop, r],
      [x0 + b, y1 - tf + drop, e],
      [x0 + b, y1, 0],
      [x0, y1, 0],
    ],
    g,
  );
}

/// A cold-formed channel; its lips are left out when they are no longer than the sheet is thick.
export function cShape(g: GeoCtx, id: number): Vec2[] {
  const n = (name: string): number => g.n(id, name, 0);
  const [t, l, r] = [n('WallThickness'), n('Girth'), n('InternalFilletRadius')];
  const ro = r ? r + t : 0;
  const [x, y] = [n('Width') / 2, n('Depth') / 2];
  const back: Corner[] = [[-x + t, -y + t, r], [-x + t, y - t, r]];
  if (l <= t) return rounded([[-x, -y, ro], [x, -y, 0], [x, -y + t, 0], ...back, [x, y - t, 0], [x, y, 0], [-x, y, ro]], g);
  return rounded(
    [
      [-x, -y, ro],
      [x, -y, ro],
      [x, -y + l, 0],
      [x - t, -y + l, 0],
      [x - t, -y + t, r],
      ...back,
      [x - t, y - t, r],
      [x - t, y - l, 0],
      [x, y - l, 0],
      [x, y, ro],
      [-x, y, ro],
    ],
    g,
  );
}

/// A Z, its web centred on x = 0, the bottom flange to +x and the top one to -x.
export function zShape(g: GeoCtx, id: number): Vec2[] {
  const n = (name: string): number => g.n(id, name, 0);
  const [b, w, tf, r, e] = [n('FlangeWidth'), n('WebThickness') / 2, n('FlangeThickness'), n('FilletRadius'), n('EdgeRadius')];
  const y1 = n('Depth') / 2;
  return rounded(
    [
      [-w, -y1, 0],
      [b - w, -y1, 0],
      [b - w, -y1 + tf, e],
      [w, -y1 + tf, r],
      [w, y1, 0],
      [-b + w, y1, 0],
      [-b + w, y1 - tf, e],
      [-w, y1 - tf, r],
    ],
    g,
  );
}

/// A crane rail, its head up. The names of its measures don't tell where they lie, their sizes do: head and
/// foot are thickest at the web, and the foot is widest at the bottom. A flat rail's foot is as wide as its head.
function craneRail(g: GeoCtx, id: number): Vec2[] {
  const sizes = (...names: string[]): number[] => names.map((name) => g.n(id, name, 0)).filter((v) => v > 0).sort((a, b) => a - b);
  const [y, k, w] = ['OverallHeight', 'HeadWidth', 'WebThickness'].map((name) => g.n(id, name, 0) / 2);
  const head = sizes('HeadDepth2', 'HeadDepth3');
  const foot = sizes('BaseDepth1', 'BaseDepth2', 'BaseDepth3');
  const widths = sizes('BaseWidth2', 'BaseWidth4').reverse();
  const wide = widths.length ? widths : [2 * k];
  const right: Corner[] = [
    [wide[0] / 2, -y, 0],
    ...wide.map((width, i): Corner => [width / 2, -y + (foot[i] ?? 0), 0]),
    [w, -y + (foot.at(-1) ?? 0), 0],
    [w, y - (head.at(-1) ?? 0), 0],
    [k, y - (head[0] ?? 0), 0],
    [k, y, g.n(id, 'Radius', 0)],
  ];
  return rounded([...right, ...right.map(([px, py, r]): Corner => [-px, py, r]).reverse()], g);
}

/// A circle, or an ellipse with its first semi-axis along x, counter-clockwise from +x.
export function circle(r1: number, r2 = r1, g?: GeoCtx): Vec2[] {
  const n = arcSegments(2 * Math.PI, Math.max(r1, r2), g);
  return Array.from({ length: n }, (_, i) => {
    const a = (2 * Math.PI * i) / n;
    return [r1 * Math.cos(a), r2 * Math.sin(a)];
  });
}

/// A line of some thickness: an outline round it, or a ring when it closes.
function thickened(points: readonly Vec[], thickness: number): Shape {
  const line = flat(points, true);
  const [first, last] = [line[0], line[line.length - 1]];
  const plane = (pts: number[][]): Vec2[] => pts.map(([x, y]) => [x, y]);
  if (line.length > 3 && near(first, last, 1e-9)) {
    // one point over at either end, so that the joint is mitred like every other corner
    const round = [line[line.length - 2], ...line, line[1]];
    const side = (d: number): Vec2[] => plane(offsetPolyline(round, d)).slice(1, -2);
    const [a, b] = [side(thickness / 2), side(-thickness / 2)];
    return Math.abs(area2(a)) > Math.abs(area2(b)) ? { outer: a, holes: [b] } : { outer: b, holes: [a] };
  }
  return { outer: [...plane(offsetPolyline(line, thickness / 2)), ...plane(offsetPolyline(line, -thickness / 2)).reverse()], holes: [] };
}

const near = (a: Vec, b: Vec, by: number): boolean => Math.abs(a[0] - b[0]) <= by && Math.abs(a[1] - b[1]) <= by;

/// A curve's points as a ring: repeats dropped, the closing point too unless the line stays `open`.
export function flat(pts: readonly Vec[], open = false): Vec2[] {
  const out: Vec2[] = [];
  for (const p of pts) if (!out.length || !near(p, out[out.length - 1], 1e-12)) out.push([p[0], p[1]]);
  if (!open && out.length > 2 && near(out[0], out[out.length - 1], 1e-9)) out.pop();
  return out;
}

/// The shape with its outer ring counter-clockwise and its holes clockwise.
export function orient(s: Shape): Shape {
  if (s.open) return s;
  const run = (ring: Vec2[], left: boolean): Vec2[] => {
    const area = area2(ring);
    return left ? (area < 0 ? [...ring].reverse() : ring) : area > 0 ? [...ring].reverse() : ring;
  };
  return { ...s, outer: run(s.outer, true), holes: s.holes.map((hole) => run(hole, false)) };
}

export function mapShape(s: Shape, m: Matrix): Shape {
  const through = (ring: Vec2[]): Vec2[] =>
    ring.map(([x, y]) => {
      const p = apply(m, x, y, 0);
      return [p[0], p[1]];
    });
  return { ...s, outer: through(s.outer), holes: s.holes.map(through) };
}

/// How far a face sloping at `slope` radians rises over `dist`.
export const slopeDrop = (slope: number, dist: number): number => (slope === 0 ? 0 : Math.tan(slope) * dist);

/// A plane vector at unit length; the zero vector as it is.
export function unit(v: Vec2): Vec2 {
  const l = Math.hypot(v[0], v[1]);
  return l === 0 ? v : [v[0] / l, v[1] / l];
}
