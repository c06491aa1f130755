/// Closed meshes of swept solids: profiles carried along a direction, about an axis, along a path or from
/// section to section. Shapes without area are passed over.

import { doubles } from '../arrays';
import type { GeoCtx, Value } from '../context';
import { curveStations, measure, pointAlong } from '../curves/alignment';
import { arcSegments, curvePoints, curveStretch } from '../curves/curves';
import { triangulate } from '../faces/triangulate';
import {
  add,
  apply,
  area2,
  cross,
  dot,
  I4,
  isZero,
  len,
  norm,
  perp,
  rotation,
  scale,
  sub,
  to3,
  type Matrix,
  type Vec,
  type Vec2,
  type Vec3,
} from '../math';
import { Mesh } from '../mesh';
import { circle, profileShapes, type Shape } from './profiles';
import { skin } from './skin';

/// A place on a path and how a section stands there.
export interface Frame {
  p: Vec3;
  t: Vec3; // along the path
  n: Vec3; // the section's x
  b: Vec3; // the section's y: t × n
  mit: number; // how far the section stretches across the bend; 1 at the ends
  tin?: Vec3; // the directions of the segments arriving and leaving
  tout?: Vec3;
}

const UP: Vec3 = [0, 0, 1];

/// The mesh of any swept solid, or undefined for other items.
export function sweptSolid(g: GeoCtx, id: number): Mesh | undefined {
  switch (g.t(id)) {
    case 'IFCEXTRUDEDAREASOLID':
    case 'IFCEXTRUDEDAREASOLIDTAPERED':
      return extruded(g, id);
    case 'IFCREVOLVEDAREASOLID':
    case 'IFCREVOLVEDAREASOLIDTAPERED':
      return revolved(g, id);
    case 'IFCSWEPTDISKSOLID':
    case 'IFCSWEPTDISKSOLIDPOLYGONAL':
      return sweptDisk(g, id);
    case 'IFCSURFACECURVESWEPTAREASOLID':
    case 'IFCFIXEDREFERENCESWEPTAREASOLID':
    case 'IFCDIRECTRIXDERIVEDREFERENCESWEPTAREASOLID':
      return directrixSwept(g, id);
    case 'IFCSECTIONEDSOLIDHORIZONTAL':
      return sectionedAlong(g, id);
    case 'IFCSECTIONEDSPINE':
      return sectionedSpine(g, id);
    default:
      return undefined;
  }
}

/// The profile of a solid, and of its other end when it is tapered. Both are then drawn with the same
/// number of points, or a round column could not change its width.
function profiles(g: GeoCtx, id: number): { shapes: Shape[]; ends?: Shape[] } {
  const end = g.r(id, 'EndSweptArea');
  if (end === undefined) return { shapes: profileShapes(g, g.r(id, 'SweptArea')) };
  const before = g.circleSegments;
  g.circleSegments = 36;
  try {
    return { shapes: profileShapes(g, g.r(id, 'SweptArea')), ends: profileShapes(g, end) };
  } finally {
    g.circleSegments = before;
  }
}

const placedBy = (g: GeoCtx, id: number, mesh: Mesh): Mesh => {
  const position = g.axis2(g.r(id, 'Position'));
  return position === I4 ? mesh : mesh.transform(position);
};

export function extruded(g: GeoCtx, id: number): Mesh {
  const { shapes, ends } = profiles(g, id);
  return placedBy(g, id, extrudeShapes(shapes, g.dir(g.r(id, 'ExtrudedDirection'), UP), g.n(id, 'Depth', 0), ends));
}

const rings = (s: Shape): Vec2[][] => [s.outer, ...s.holes];

const pointCount = (shapes: readonly Shape[]): number =>
  shapes.reduce((sum, s) => s.holes.reduce((inner, hole) => inner + hole.length, sum + s.outer.length), 0);

/// The end shape where it fits the start shape point for point, else the start shape again.
function fitting(shape: Shape, end: Shape | undefined): Shape {
  const own = rings(shape);
  const other = end && !end.open ? rings(end) : [];
  return end && own.length === other.length && own.every((ring, i) => ring.length === other[i].length) ? end : shape;
}

// Straight members use their profile's triangles again.
const caps = new WeakMap<Shape, number[]>();

function capOf(shape: Shape): number[] {
  let triangles = caps.get(shape);
  if (!triangles) caps.set(shape, (triangles = triangulate(shape.outer, shape.holes)));
  return triangles;
}

/// The prism of plane shapes along a unit direction; tapered where end shapes fit.
export function extrudeShapes(shapes: readonly Shape[], dir: Vec, depth: number, endShapes: readonly Shape[] = []): Mesh {
  const sweep = scale(dir, depth);
  if (isZero(sweep)) return new Mesh();
  const points = pointCount(shapes);
  const mesh = new Mesh(points * 6, points * 4);
  const upward = sweep[2] >= 0;
  shapes.forEach((shape, s) => {
    if (shape.open) return;
    const end = fitting(shape, endShapes[s]);
    cap(mesh, shape, [0, 0, 0], !upward);
    cap(mesh, end, sweep, upward);
    const tops = rings(end);
    rings(shape).forEach((ring, r) => {
      const n = ring.length;
      const at = doubles(n * 6);
      for (let i = 0; i < n; i++) {
        at[i * 3] = ring[i][0];
        at[i * 3 + 1] = ring[i][1];
        at[(n + i) * 3] = tops[r][i][0] + sweep[0];
        at[(n + i) * 3 + 1] = tops[r][i][1] + sweep[1];
        at[(n + i) * 3 + 2] = sweep[2];
      }
      skin(mesh, at, 2, n, !upward);
    });
  });
  return mesh;
}

function cap(mesh: Mesh, shape: Shape, [x, y, z]: Vec, facesUp: boolean): void {
  const triangles = capOf(shape);
  const base = mesh.vertexCount;
  const nz = facesUp ? 1 : -1;
  for (const ring of rings(shape)) for (const p of ring) mesh.put(p[0] + x, p[1] + y, z, 0, 0, nz);
  for (let k = 0; k < triangles.length; k += 3) {
    const [a, b, c] = [triangles[k] + base, triangles[k + 1] + base, triangles[k + 2] + base];
    if (facesUp) mesh.triangle(a, b, c);
    else mesh.triangle(a, c, b);
  }
}

/// Adds a quadrilateral as two triangles, facing the side from which a, b, c, d run counter-clockwise.
export function quad(m: Mesh, [a, b, c, d]: readonly [Vec, Vec, Vec, Vec]): void {
  const n = norm(cross(sub(c, a), sub(d, b)));
  const [i, j, k, l] = [a, b, c, d].map((p) => m.vertex(p, n));
  m.triangle(i, j, k);
  m.triangle(i, k, l);
}

/// How one ring stands in one row: writes its points from `o` on.
type PlaceRow = (row: number, ring: Vec2[], out: Float64Array, o: number, shape: number, ringIndex: number) => void;

/// Skins the rings of closed shapes from row to row and caps both ends, unless the last row is the first
/// again. `ends` are the shapes that the last row shows. The whole mesh is turned over where it came out
/// inside out.
function loft(shapes: readonly Shape[], rows: number, place: PlaceRow, closed = false, ends = shapes): Mesh {
  if (rows < 2) return new Mesh();
  const points = pointCount(shapes);
  const mesh = new Mesh(points * (rows + 2), points * (rows + 1) * 2);
  shapes.forEach((shape, s) => {
    if (shape.open) return;
    const skins = rings(shape).map((ring, r) => {
      const n = ring.length;
      const at = doubles(rows * n * 3);
      for (let k = 0; k < rows; k++) place(k, ring, at, k * n * 3, s, r);
      skin(mesh, at, rows, n, false, closed);
      return at;
    });
    if (closed) return;
    capRow(mesh, capOf(shape), skins.map((at) => at.subarray(0, at.length / rows)), true);
    capRow(mesh, capOf(ends[s]), skins.map((at) => at.subarray(at.length - at.length / rows)), false);
  });
  return mesh.volume < 0 ? mesh.flip() : mesh;
}

/// Caps one end with its section's triangles, facing along the rows or `back`.
function capRow(mesh: Mesh, triangles: readonly number[], row: readonly Float64Array[], back: boolean): void {
  const base = mesh.vertexCount;
  for (const at of row) for (let i = 0; i < at.length; i += 3) mesh.put(at[i], at[i + 1], at[i + 2], 0, 0, 0);
  const from = mesh.indexCount;
  for (let k = 0; k < triangles.length; k += 3) {
    const [a, b, c] = [triangles[k] + base, triangles[k + 1] + base, triangles[k + 2] + base];
    if (back) mesh.triangle(a, c, b);
    else mesh.triangle(a, b, c);
  }
  mesh.faceFlat(base, from);
}

/// A profile turned about an axis in its plane.
export function revolved(g: GeoCtx, id: number): Mesh {
  const { shapes, ends } = profiles(g, id);
  const axis = g.r(id, 'Axis');
  const o = to3(g.point(g.r(axis, 'Location')));
  const along = g.dir(g.r(axis, 'Axis'), UP);
  const full = 2 * Math.PI;
  const angle = Math.max(-full, Math.min(full, g.n(id, 'Angle', 0) * g.angleUnit));
  if (angle === 0) return new Mesh();
  const closed = Math.abs(angle) > full - 1e-9 && !ends;
  const off = (p: Vec): number => len(cross(sub(to3(p), o), along));
  const radius = shapes.reduce((most, s) => s.outer.reduce((r, p) => Math.max(r, off(p)), most), 0);
  const n = Math.max(closed ? 3 : 1, arcSegments(angle, radius, g));
  const turns = Array.from({ length: n + 1 }, (_, k) => rotation(along, closed && k === n ? 0 : (angle * k) / n));
  const fitted = shapes.map((shape, s) => fitting(shape, ends?.[s]));
  const mesh = loft(
    shapes,
    n + 1,
    (k, ring, out, at, s, r) => {
      const end = rings(fitted[s])[r];
      ring.forEach(([x, y], i) => {
        const px = x + ((end[i][0] - x) * k) / n;
        const py = y + ((end[i][1] - y) * k) / n;
        const arm = sub([px, py, 0], o);
        // a point on the axis stays exactly where it is, so that the faces about it close
        const p = off([px, py]) <= radius * 1e-9 ? arm : apply(turns[k], arm[0], arm[1], arm[2]);
        out[at + i * 3] = p[0] + o[0];
        out[at + i * 3 + 1] = p[1] + o[1];
        out[at + i * 3 + 2] = p[2] + o[2];
      });
    },
    closed,
    fitted,
  );
  return placedBy(g, id, mesh);
}

/// A round bar or pipe along its directrix, which is always swept whole.
export function sweptDisk(g: GeoCtx, id: number): Mesh {
  const r = g.n(id, 'Radius', 0);
  const path = dedupe(curvePoints(g, g.r(id, 'Directrix')).map(to3), r * 1e-3);
  const inner = g.n(id, 'InnerRadius', 0);
  const bend = g.n(id, 'FilletRadius', 0);
  if (!(r > 0)) return new Mesh();
  const shape: Shape = { outer: circle(r, r, g), holes: inner > 0 && inner < r ? [circle(inner, inner, g).reverse()] : [] };
  return sweepRings(bend > 0 && path.length > 2 ? filletPath(path, bend, g) : path, [shape]);
}

/// A path without points that repeat the one before. Pieces of a curve may miss one another by a hair,
/// which would turn the section any way: `hair` is what counts as one point.
export function dedupe(path: readonly Vec3[], hair = 0): Vec3[] {
  const out: Vec3[] = [];
  for (const p of path) if (!out.length || len(sub(p, out[out.length - 1])) > Math.max(hair, 1e-9)) out.push(p);
  return out;
}

/// The path with its inner corners rounded to radius `r`, less where the segments are too short for it.
export function filletPath(path: readonly Vec3[], r: number, g?: GeoCtx): Vec3[] {
  const corners = path.map((p, i) => {
    if (i === 0 || i === path.length - 1) return undefined;
    const a = norm(sub(path[i - 1], p));
    const b = norm(sub(path[i + 1], p));
    const half = Math.acos(Math.min(1, Math.max(-1, dot(a, b)))) / 2;
    return half < 1e-6 || half > Math.PI / 2 - 1e-6 ? undefined : { a, b, half, d: r / Math.tan(half) };
  });
  // the share of its wish that a corner gets on the segment to its neighbour
  const share = (i: number, j: number): number => {
    const sum = (corners[i]?.d ?? 0) + (corners[j]?.d ?? 0);
    return Math.min(1, (0.999 * len(sub(path[i], path[j]))) / sum);
  };
  return path.flatMap((p, i): Vec3[] => {
    const corner = corners[i];
    if (!corner) return [p];
    const { a, b, half } = corner;
    const d = corner.d * Math.min(share(i, i - 1), share(i, i + 1));
    const radius = d * Math.tan(half);
    const centre = add(p, scale(norm(add(a, b)), radius / Math.sin(half)));
    const start = norm(sub(add(p, scale(a, d)), centre));
    const end = norm(sub(add(p, scale(b, d)), centre));
    const sweep = Math.acos(Math.min(1, Math.max(-1, dot(start, end))));
    const axis = norm(cross(start, end));
    const n = Math.max(2, arcSegments(sweep, radius, g));
    return Array.from({ length: n + 1 }, (_, k) => {
      const turned = apply(rotation(axis, (sweep * k) / n), start[0], start[1], start[2]);
      return add(centre, scale(turned, radius));
    });
  });
}

/// A vector carried by the smallest turn that takes one unit direction to another.
function transport(v: Vec3, from: Vec3, to: Vec3): Vec3 {
  const axis = cross(from, to);
  const c = dot(from, to);
  // straight on, or straight back: then any turn will do and the vector stays across
  if (c < -0.999999 || isZero(axis)) return v;
  return add(add(scale(v, c), cross(axis, v)), scale(axis, dot(axis, v) / (1 + c)));
}

/// Frames along a path, its section not twisting about it; or, given `reference`, the section's x axis
/// turned toward that direction at each point.
export function frames(path: readonly Vec3[], reference?: (p: Vec3, t: Vec3) => Vec3 | undefined): Frame[] {
  if (path.length < 2) return [];
  const out: Frame[] = [];
  let carried = perp(norm(sub(path[1], path[0])));
  path.forEach((p, i) => {
    const tin = i > 0 ? norm(sub(p, path[i - 1])) : undefined;
    const tout = i + 1 < path.length ? norm(sub(path[i + 1], p)) : undefined;
    const sum = tin && tout ? norm(add(tin, tout)) : (tout ?? tin ?? UP);
    const t = isZero(sum) ? (tout ?? UP) : sum;
    const across = (v: Vec3): Vec3 => norm(sub(v, scale(t, dot(v, t))));
    carried = across(i === 0 ? carried : transport(carried, out[i - 1].t, t));
    if (isZero(carried)) carried = perp(t);
    const wanted = reference?.(p, t);
    const turned = wanted && across(wanted);
    const n = turned && !isZero(turned) ? turned : carried;
    const mit = tin && tout ? 1 / Math.max(0.25, dot(tin, t)) : 1;
    out.push({ p, t, n, b: cross(t, n), mit, tin, tout });
  });
  return out;
}

/// The points of a ring at a frame. Across a bend it is stretched, so that it lies in the mitre plane and
/// the walls keep their distance.
export function place(f: Frame, ring: readonly Vec2[]): Vec3[] {
  const out = doubles(ring.length * 3);
  placeInto(f, ring, out, 0);
  return ring.map((_, i) => [out[i * 3], out[i * 3 + 1], out[i * 3 + 2]]);
}

function placeInto({ p, n, b, mit, tin, tout }: Frame, ring: readonly Vec2[], out: Float64Array, o: number): void {
  const bend: Vec3 = tin && tout && mit !== 1 ? norm(sub(tout, tin)) : [0, 0, 0];
  const more = mit - 1;
  for (let i = 0; i < ring.length; i++) {
    const x = ring[i][0];
    const y = ring[i][1];
    const ox = x * n[0] + y * b[0];
    const oy = x * n[1] + y * b[1];
    const oz = x * n[2] + y * b[2];
    const k = (ox * bend[0] + oy * bend[1] + oz * bend[2]) * more;
    out[o + i * 3] = p[0] + ox + bend[0] * k;
    out[o + i * 3 + 1] = p[1] + oy + bend[1] * k;
    out[o + i * 3 + 2] = p[2] + oz + bend[2] * k;
  }
}

/// Shapes swept along a path.
export function sweepRings(path: readonly Vec3[], shapes: readonly Shape[]): Mesh {
  return sweepFramed(frames(path), shapes);
}

export function sweepFramed(fr: readonly Frame[], shapes: readonly Shape[]): Mesh {
  return loft(shapes, fr.length, (k, ring, out, o) => placeInto(fr[k], ring, out, o));
}

/// A profile along a directrix, its x axis held toward a fixed direction or the normal of a surface.
export function directrixSwept(g: GeoCtx, id: number): Mesh {
  const shapes = profileShapes(g, g.r(id, 'SweptArea'));
  const width = Math.sqrt(shapes.reduce((sum, s) => sum + area2(s.outer), 0));
  const path = dedupe(directrixPoints(g, id), width * 1e-3);
  const surface = g.r(id, 'ReferenceSurface');
  const fixed = g.dir(g.r(id, 'FixedReference'));
  const reference = surface === undefined ? () => fixed : surfaceNormal(g, surface);
  return placedBy(g, id, sweepFramed(frames(path, reference), shapes));
}

const isLength = (v: Value): boolean => v !== null && typeof v === 'object' && 'typed' in v && v.typed.endsWith('LENGTHMEASURE');

/// The directrix between its start and end, which are distances or the curve's own parameters.
function directrixPoints(g: GeoCtx, id: number): Vec3[] {
  const curve = g.r(id, 'Directrix');
  const [from, to] = [g.a(id, 'StartParam') ?? null, g.a(id, 'EndParam') ?? null];
  if (curve === undefined) return [];
  if (!isLength(from) && !isLength(to)) return curveStretch(g, curve, g.num(from), g.num(to)).map(to3);
  const { pts, dist } = curveStations(g, curve);
  const start = measure(g, from);
  const end = g.num(to, dist.at(-1) ?? 0);
  const at = (d: number): Vec3 => pointAlong(g, curve, d).p;
  return [at(start), ...pts.filter((_, i) => dist[i] > start && dist[i] < end), at(end)];
}

/// The direction away from a surface at a point of a curve on it; undefined for kinds that are not followed,
/// whose sections then only keep from twisting.
function surfaceNormal(g: GeoCtx, surface: number): (p: Vec3, t: Vec3) => Vec3 | undefined {
  const m: Matrix = g.axis2(g.r(surface, 'Position'));
  const z: Vec3 = [m[8], m[9], m[10]];
  switch (g.t(surface)) {
    case 'IFCPLANE':
      return () => z;
    case 'IFCCYLINDRICALSURFACE':
      return (p) => {
        const arm = sub(p, [m[12], m[13], m[14]]);
        return sub(arm, scale(z, dot(arm, z)));
      };
    case 'IFCSPHERICALSURFACE':
      return (p) => sub(p, [m[12], m[13], m[14]]);
    case 'IFCSURFACEOFLINEAREXTRUSION': {
      const along = g.dir(g.r(surface, 'ExtrudedDirection'), UP);
      const world = apply(m, along[0], along[1], along[2]);
      const e = norm(sub(world, [m[12], m[13], m[14]]));
      return (_, t) => cross(t, e);
    }
    default:
      g.note('A profile along a curved surface is drawn without following its tilt');
      return () => undefined;
  }
}

/// A row of a solid with changing sections: between section `s` (0 of `k`) and the next (1).
interface SectionRow {
  s: number;
  k: number;
  at: (x: number, y: number) => Vec3;
}

/// Joins sections through rows. Where one does not fit the next point for point, its outline stays the same
/// until there, and a new piece begins.
function loftSections(sections: readonly Shape[][], rows: readonly SectionRow[]): Mesh {
  const mesh = new Mesh();
  const fits = (s: number): boolean =>
    sections[s].length === sections[s + 1].length && sections[s].every((shape, i) => fitting(shape, sections[s + 1][i]) === sections[s + 1][i]);
  for (let from = 0; from + 1 < sections.length; ) {
    let to = from;
    while (to + 1 < sections.length && fits(to)) to++;
    const constant = to === from;
    if (constant) to++;
    const part = rows.filter((row) => row.s >= from && (row.s < to || (row.s === to && row.k === 0)));
    const place: PlaceRow = (r, _, out, at, shape, index) => {
      const { s, k, at: point } = part[r];
      const ring = rings(sections[constant ? from : s][shape])[index];
      const next = constant || k === 0 ? ring : rings(sections[s + 1][shape])[index];
      ring.forEach(([x, y], i) => out.set(point(x + (next[i][0] - x) * k, y + (next[i][1] - y) * k), at + i * 3));
    };
    mesh.append(loft(sections[from], part.length, place, false, sections[constant ? from : to]));
    from = to;
  }
  return mesh;
}

/// Sections set upright across a directrix at stated distances, their x axis to the left of its direction.
function sectionedAlong(g: GeoCtx, id: number): Mesh {
  const curve = g.r(id, 'Directrix');
  const sections = g.refs(g.a(id, 'CrossSections')).map((p) => profileShapes(g, p));
  const stops = g.refs(g.a(id, 'CrossSectionPositions')).map((p) => {
    const location = g.r(p, 'Location');
    const off = ['OffsetLongitudinal', 'OffsetLateral', 'OffsetVertical'].map((name) => g.n(location, name, 0));
    return { d: measure(g, g.a(location, 'DistanceAlong')), off };
  });
  const count = Math.min(sections.length, stops.length);
  const { dist } = curveStations(g, curve);
  const rows: SectionRow[] = [];
  const put = (s: number, k: number): void => {
    const [a, b] = [stops[s], stops[Math.min(s + 1, count - 1)]];
    const { p, t } = pointAlong(g, curve, a.d + (b.d - a.d) * k);
    const h = norm([t[0], t[1], 0]);
    const left: Vec3 = [-h[1], h[0], 0];
    const [along, side, up] = a.off.map((v, i) => v + (b.off[i] - v) * k);
    const o = add(add(p, scale(h, along)), add(scale(left, side), [0, 0, up]));
    rows.push({ s, k, at: (x, y) => [o[0] + left[0] * x, o[1] + left[1] * x, o[2] + y] });
  };
  for (let s = 0; s < count; s++) {
    put(s, 0);
    const [from, to] = [stops[s].d, stops[s + 1]?.d ?? -Infinity];
    for (const d of dist) if (d > from + 1e-6 && d < to - 1e-6) put(s, (d - from) / (to - from));
  }
  return loftSections(sections.slice(0, count), rows);
}

/// Sections that each have a placement of their own, joined straight.
function sectionedSpine(g: GeoCtx, id: number): Mesh {
  const sections = g.refs(g.a(id, 'CrossSections')).map((p) => profileShapes(g, p));
  const positions = g.refs(g.a(id, 'CrossSectionPositions')).map((p) => g.axis2(p));
  const count = Math.min(sections.length, positions.length);
  const rows = positions.slice(0, count).map((m, s): SectionRow => ({ s, k: 0, at: (x, y) => apply(m, x, y, 0) }));
  return loftSections(sections.slice(0, count), rows);
}
