/// Beams, columns and braces of an IFC model as lines with a section, whichever program wrote them. Extruded bodies
/// are read as they are described; others are cut across their length. What can't be taken as a straight member is
/// told with its reason.

import { runThrough } from '../../../base/slices';
import { figuresOf, figuresOfSides, rectangleJ, tubeJ, type Side, type Vec3 } from '../../../engines/structure';
import type { IfcAPI } from '../../ifc/api';
import type { GeoCtx } from '../../ifc/geometry/context';
import { apply, applyDir, cross, dot, I4, invert, mul, norm, scale, sub, type Matrix } from '../../ifc/geometry/math';
import { profileShapes } from '../../ifc/geometry/sweeps/profiles';
import type { ModelWriter } from '../../write/writer';
import { ownSet } from '../../write/own-sets';
import { BEAM_PSET } from '../beams';
import { boxOf, type SteelSection } from '../steel/sections';
import { fittingSection, steelSection, type Section } from './frame-sections';
import { materialOf, type MaterialKind } from './materials';

export type ElementType = 'beam' | 'column' | 'brace';
/// Why an element isn't read: it bends, tapers, has no body, is cut into parts of unlike sections, or is too short.
export type SkipReason = 'curved' | 'tapered' | 'no-shape' | 'parts' | 'short';

export interface FrameElement {
  id: number;
  gid: string;
  cls: string;
  type: ElementType;
  name: string;
  a: Vec3; // mm, along the middle of its section
  b: Vec3;
  size: { width: number; depth: number };
  up: Vec3; // the way its depth is measured
  sec: Section;
  material: MaterialKind;
}

export interface Skipped {
  gid: string;
  cls: string;
  why: SkipReason;
}

/// What a beam may rest on: an upright box.
export interface WallBox {
  gid: string;
  toWall: Matrix; // from mm of the model
  min: Vec3;
  max: Vec3;
}

/// A level slab of one thickness.
export interface SlabElement {
  id: number;
  gid: string;
  name: string;
  outline: (readonly [number, number])[]; // mm of the model
  holes: (readonly [number, number])[][];
  z: number; // of its middle
  t: number;
  material: MaterialKind;
}

export interface FrameRead {
  elements: FrameElement[];
  slabs: SlabElement[];
  walls: WallBox[];
  skipped: Skipped[];
}

const CLASSES = ['IFCCOLUMN', 'IFCBEAM', 'IFCMEMBER'];
const SHORTEST = 50; // mm

export const readFrameElements = (w: ModelWriter): FrameRead => runThrough(readingFrame(w));

/// The same in steps.
export function* readingFrame(w: ModelWriter): Generator<void, FrameRead> {
  const { read } = w;
  const elements: FrameElement[] = [];
  const skipped: Skipped[] = [];
  for (const cls of CLASSES) {
    for (const id of read.f.ofType(cls, true)) {
      yield;
      if (cls === 'IFCMEMBER' && isFrill(w, id)) continue;
      const gid = w.guidOf(id) ?? `#${id}`;
      const found = readElement(w, id, cls);
      if (typeof found === 'string') skipped.push({ gid, cls, why: found });
      else elements.push({ id, gid, cls, name: read.str(read.a(id, 'Name')) ?? '', ...found });
    }
  }
  return { elements, slabs: readSlabs(w), walls: readWalls(w), skipped };
}

/// Mullions, studs and the bars of a railing carry no building.
function isFrill(w: ModelWriter, id: number): boolean {
  const { read } = w;
  if (/^(MULLION|STUD|PLATE|STIFFENING_RIB)$/.test(read.enm(read.a(id, 'PredefinedType')) ?? '')) return true;
  return w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects').some((relation) => {
    const whole = read.r(relation, 'RelatingObject');
    return ['IFCCURTAINWALL', 'IFCRAILING', 'IFCWINDOW', 'IFCDOOR', 'IFCSTAIR'].some((type) => read.is(whole, type));
  });
}

type Shape = Pick<FrameElement, 'a' | 'b' | 'size' | 'up' | 'sec' | 'material' | 'type'>;

function readElement(w: ModelWriter, id: number, cls: string): Shape | SkipReason {
  const { read } = w;
  const toMm = read.lengthUnit * 1000;
  const drawn = drawnLine(w, id, toMm);
  if (drawn === 'curved') return 'curved';
  const names = namesOf(w, id);
  const bars = barsOf(read, id, toMm);
  const bar = typeof bars === 'string' || bars.length ? bars : cutBody(w.api as IfcAPI, w.mid, id, toMm);
  if (typeof bar === 'string') return bar;
  if (!bar.length) return 'no-shape';
  const [first] = bar;
  const whole = bar.length === 1 ? first : joined(bar);
  if (!whole) return 'parts';
  // what columns cut out of a beam is still carried by it
  const { a, b } = drawn ? { a: sub(whole.a, scale(whole.dir, drawn.from)), b: sub(whole.a, scale(whole.dir, drawn.from - drawn.long)) } : whole;
  const long = Math.hypot(...sub(b, a));
  if (long < SHORTEST) return 'short';
  const { size, up, sides } = whole;
  const { sec, material } = sectionFrom({ sides, size, profile: first.profile }, [...first.names, ...names], [...materialNames(w, id), ...names]);
  return { a, b, size, up, sec, material, type: typeOf(w, id, cls, norm(sub(b, a))) };
}

/// The section of the tables that was drawn, or what its outline does.
function sectionFrom({ sides, size, profile }: Pick<Bar, 'sides' | 'size' | 'profile'>, names: readonly string[], materials: readonly string[]): Pick<FrameElement, 'sec' | 'material'> {
  const plain = figuresOfSides(sides);
  const steel = fittingSection(names, { ...size, A: plain.A, Iy: Math.max(plain.Iy, plain.Iz), Iz: Math.min(plain.Iy, plain.Iz) });
  const round = /CIRCLE/.test(profile) && !/HOLLOW/.test(profile);
  const solid = /RECTANGLEPROFILE/.test(profile);
  const own = { A: plain.A, Iy: plain.Iy, Iz: plain.Iz, roll: plain.roll };
  const label = names[0] || (round ? `Ø ${Math.round(size.width)}` : `${Math.round(size.width)} × ${Math.round(size.depth)}`);
  const sec: Section = steel ? turnedTo(steel, size) : { name: label, ...own, J: solid ? rectangleJ(size.width, size.depth) : (hollowJ(sides) ?? plain.J) };
  return { sec, material: materialOf(materials, { table: !!steel, thin: plain.A < 0.35 * size.width * size.depth }) };
}

/// The section that a structural member's material set names; null when it has none.
export function sectionOfProfile(w: ModelWriter, id: number): Pick<FrameElement, 'sec' | 'material' | 'size'> | null {
  const { read } = w;
  const given = w.materialRel(id)?.def;
  const set = read.r(given, 'ForProfileSet') ?? given;
  const profile = read.r(read.refs(read.a(set, 'MaterialProfiles'))[0] ?? set, 'Profile');
  const [shape] = profileShapes(read, profile);
  if (!shape || shape.open) return null;
  const { sides } = sidesOf(shape, read.lengthUnit * 1000, false);
  const size = sizeOf(sides);
  return { size, ...sectionFrom({ sides, size, profile: read.t(profile) ?? '' }, [read.str(read.a(profile, 'ProfileName')) ?? ''], materialNames(w, id)) };
}

/// A tube's torsion constant, from the rings that its sides form; null for anything else.
function hollowJ(sides: readonly Side[]): number | null {
  const key = (x: number, y: number) => `${Math.round(x * 100)} ${Math.round(y * 100)}`;
  const from = new Map(sides.map((side) => [key(side[0], side[1]), side]));
  const rings: { area: number; line: number }[] = [];
  for (const first of sides) {
    let side = from.get(key(first[0], first[1]));
    const ring = { area: 0, line: 0 };
    while (side) {
      const [x, y, u, v] = side;
      from.delete(key(x, y));
      ring.area += (x * v - u * y) / 2;
      ring.line += Math.hypot(u - x, v - y);
      side = from.get(key(u, v));
    }
    if (ring.line) rings.push(ring);
  }
  const [outer, inner] = rings.sort((p, q) => q.area - p.area);
  if (rings.length !== 2 || !(inner.area < -0.3 * outer.area)) return null;
  const line = (outer.line + inner.line) / 2;
  return tubeJ((outer.area - inner.area) / 2, line, (outer.area + inner.area) / line);
}

/// A section of the tables as it lies: on its side when it is as wide as the table says it is deep.
function turnedTo(steel: SteelSection, { width, depth }: { width: number; depth: number }): Section {
  const section = steelSection(steel);
  const { depth: deep } = boxOf(steel);
  return Math.abs(width - deep) < Math.abs(depth - deep) ? { ...section, roll: (section.roll ?? 0) + 90 } : section;
}

function typeOf(w: ModelWriter, id: number, cls: string, dir: readonly number[]): ElementType {
  const given = w.read.enm(w.read.a(id, 'PredefinedType')) ?? '';
  if (/BRACE|STRUT/.test(given)) return 'brace';
  if (cls === 'IFCCOLUMN') return 'column';
  return cls === 'IFCMEMBER' && Math.abs(dir[2]) > 0.9 ? 'column' : 'beam';
}

/// Where a drawn beam's first piece starts along it, and how long the whole is.
function drawnLine(w: ModelWriter, id: number, toMm: number): { from: number; long: number } | 'curved' | null {
  const set = ownSet(w, id, BEAM_PSET);
  if (!set) return null;
  const values = w.readPset(id, BEAM_PSET) ?? {};
  if (Number(values.Bulge)) return 'curved';
  const from = Number.parseFloat(String(values.CutPieces ?? '').split(':')[0]);
  const long = Math.hypot(Number(values.BX) - Number(values.AX), Number(values.BY) - Number(values.AY));
  return Number.isFinite(from) && long > 0 ? { from: from * toMm, long: long * toMm } : null;
}

/// Everything that may name the section: the type, the tag, the element itself.
function namesOf(w: ModelWriter, id: number): string[] {
  const { read } = w;
  const type = w.typeOf(id);
  const texts = [type && read.a(type, 'Name'), read.a(id, 'ObjectType'), read.a(id, 'Name'), read.a(id, 'Description'), read.a(id, 'Tag')].map((value) => (value ? read.str(value) : undefined) ?? '');
  const reference = Object.values(w.readPset(id, `Pset_${read.is(id, 'IFCCOLUMN') ? 'Column' : read.is(id, 'IFCBEAM') ? 'Beam' : 'Member'}Common`) ?? {}).filter((value) => typeof value === 'string');
  return [...texts, ...reference].flatMap((text) => [text, ...text.split(/[:;,]/)]);
}

const NEXT = ['ForProfileSet', 'ForLayerSet', 'MaterialProfiles', 'MaterialLayers', 'MaterialConstituents', 'Materials', 'Material'];

function materialNames(w: ModelWriter, id: number): string[] {
  const { read } = w;
  const nameOf = (at: number | undefined, depth = 0): string[] => {
    if (at === undefined || depth > 4) return [];
    if (read.t(at) === 'IFCMATERIAL') return [read.str(read.a(at, 'Name')) ?? ''];
    for (const attribute of NEXT) {
      const value = read.a(at, attribute);
      const next = read.ref(value) ?? read.refs(value)[0];
      if (next !== undefined) return nameOf(next, depth + 1);
    }
    return [];
  };
  const type = w.typeOf(id);
  return [...nameOf(w.materialRel(id)?.def), ...(type === null ? [] : nameOf(w.materialRel(type)?.def))];
}

// ---- extruded bodies

interface Bar {
  a: Vec3;
  b: Vec3;
  dir: Vec3;
  up: Vec3;
  size: { width: number; depth: number };
  sides: readonly Side[]; // mm, about the middle of the area, x to the left of the way it runs
  names: string[];
  profile: string;
}

/// The solids of an element's body with their places, through mapped items and down to what was cut.
function eachSolid(read: GeoCtx, id: number, take: (solid: number, type: string, at: Matrix) => void): void {
  const visit = (item: number | undefined, at: Matrix, depth: number): void => {
    if (item === undefined || depth > 8) return;
    const type = read.t(item) ?? '';
    if (type === 'IFCMAPPEDITEM') {
      const source = read.r(item, 'MappingSource');
      const place = mul(at, mul(read.operator(read.r(item, 'MappingTarget')), invert(read.axis2(read.r(source, 'MappingOrigin'))) ?? I4));
      for (const each of read.refs(read.a(read.r(source, 'MappedRepresentation'), 'Items'))) visit(each, place, depth + 1);
    } else if (/BOOLEAN/.test(type)) visit(read.r(item, 'FirstOperand'), at, depth + 1);
    else take(item, type, at);
  };
  const world = read.placement(read.r(id, 'ObjectPlacement'));
  for (const representation of read.refs(read.a(read.r(id, 'Representation'), 'Representations'))) {
    if (!/^(body)?$/i.test(read.str(read.a(representation, 'RepresentationIdentifier')) ?? '')) continue;
    for (const item of read.refs(read.a(representation, 'Items'))) visit(item, world, 0);
  }
}

/// The straight solids of an element; none when its body is described by faces.
function barsOf(read: GeoCtx, id: number, toMm: number): Bar[] | SkipReason {
  const bars: Bar[] = [];
  let why: SkipReason | null = null;
  const take = (solid: number, type: string, at: Matrix): void => {
    if (why) return;
    if (type === 'IFCEXTRUDEDAREASOLID') bars.push(...extruded(read, solid, at, toMm));
    else if (type === 'IFCEXTRUDEDAREASOLIDTAPERED') why = 'tapered';
    else if (/REVOLVED|SWEPTAREASOLID|SWEPTDISK/.test(type)) why = 'curved';
  };
  eachSolid(read, id, take);
  return why ?? bars;
}

function extruded(read: GeoCtx, item: number, at: Matrix, toMm: number): Bar[] {
  const profile = read.r(item, 'SweptArea');
  const [shape] = profileShapes(read, profile);
  if (!shape || shape.open) return [];
  const frame = mul(at, read.axis2(read.r(item, 'Position')));
  const long = read.n(item, 'Depth', 0);
  const way = read.dir(read.r(item, 'ExtrudedDirection'), [0, 0, 1]);
  // a lying slab of a "beam" that is wider than long is still read along its extrusion
  const down = way[2] < 0;
  const { sides, centre } = sidesOf(shape, toMm, down);
  const middle = [(down ? -centre[0] : centre[0]) / toMm, centre[1] / toMm];
  const mm = (p: readonly number[]): Vec3 => [p[0] * toMm, p[1] * toMm, p[2] * toMm];
  const a = mm(apply(frame, middle[0], middle[1], 0));
  const b = mm(apply(frame, middle[0] + way[0] * long, middle[1] + way[1] * long, way[2] * long));
  const names = [read.str(read.a(profile, 'ProfileName')) ?? ''];
  return [{ a, b, dir: norm(sub(b, a)), up: norm(applyDir(frame, [0, 1, 0])), size: sizeOf(sides), sides, names, profile: read.t(profile) ?? '' }];
}

/// An outline's sides about the middle of its area; seen from behind when it is extruded backwards.
function sidesOf(shape: { outer: readonly (readonly number[])[]; holes: readonly (readonly (readonly number[])[])[] }, toMm: number, down: boolean): { sides: Side[]; centre: readonly [number, number] } {
  const loops = [shape.outer, ...shape.holes].map((ring) => ring.map(([x, y]): [number, number] => [(down ? -x : x) * toMm, y * toMm]));
  const { centre } = figuresOf(loops);
  const sides = loops.flatMap((loop, index) => {
    const ring = loop.map(([x, y]): [number, number] => [x - centre[0], y - centre[1]]);
    const area = ring.reduce((sum, [x, y], k) => sum + x * ring[(k + 1) % ring.length][1] - ring[(k + 1) % ring.length][0] * y, 0);
    const right = area < 0 === !!index ? ring : [...ring].reverse();
    return right.map(([x, y], k): Side => [x, y, ...right[(k + 1) % right.length]]);
  });
  return { sides, centre };
}

function sizeOf(sides: readonly Side[]): { width: number; depth: number } {
  let [x0, x1, y0, y1] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const [x, y] of sides) [x0, x1, y0, y1] = [Math.min(x0, x), Math.max(x1, x), Math.min(y0, y), Math.max(y1, y)];
  return { width: x1 - x0, depth: y1 - y0 };
}

/// Pieces of one bar with gaps between them, as columns cut them.
function joined(bars: readonly Bar[]): Bar | null {
  const [first] = bars;
  const along = (p: Vec3) => dot(sub(p, first.a), first.dir);
  for (const { a, b, size } of bars) {
    const off = [a, b].some((p) => Math.hypot(...sub(sub(p, first.a), scale(first.dir, along(p)))) > 1);
    if (off || Math.abs(size.width - first.size.width) > 1 || Math.abs(size.depth - first.size.depth) > 1) return null;
  }
  const ends = bars.flatMap(({ a, b }) => [along(a), along(b)]);
  const at = (s: number): Vec3 => sub(first.a, scale(first.dir, -s));
  return { ...first, a: at(Math.min(...ends)), b: at(Math.max(...ends)) };
}

// ---- bodies of faces

/// A prism's faces look away from its length: the way that the fewest of them look is its axis. The section is where a
/// plane cuts it.
function cutBody(api: IfcAPI, mid: number, id: number, toMm: number): Bar[] | SkipReason {
  const corners: number[] = []; // nine numbers for each triangle, mm
  try {
    const geometry = api.geometry(mid);
    for (const { geomId, matrix } of geometry.pieces(id)) {
      const mesh = geometry.mesh(geomId);
      if (!mesh) continue;
      const { pos, idx } = mesh;
      for (const at of idx) corners.push(...scale(apply(matrix, pos[3 * at], pos[3 * at + 1], pos[3 * at + 2]), toMm));
    }
  } catch {
    return 'no-shape';
  }
  if (!corners.length) return 'no-shape';
  const dir = axisOf(corners);
  const flat = Math.abs(dir[2]) > 0.999 ? ([0, 1, 0] as const) : ([0, 0, 1] as const);
  const up = norm(sub(flat, scale(dir, dot(flat, dir))));
  const left = cross(up, dir);
  const point = (at: number): Vec3 => [corners[at], corners[at + 1], corners[at + 2]];
  let [low, high] = [Infinity, -Infinity];
  for (let at = 0; at < corners.length; at += 3) {
    const s = dot(point(at), dir);
    [low, high] = [Math.min(low, s), Math.max(high, s)];
  }
  // holes and notches are passed over by the fullest of three cuts
  const cuts = [0.31, 0.5, 0.69].map((part) => cutAt(corners, low + part * (high - low), dir, left, up));
  const areas = cuts.map((sides) => (sides.length ? figuresOfSides(sides).A : 0));
  const best = areas.indexOf(Math.max(...areas));
  if (!(areas[best] > 1)) return 'no-shape';
  if (Math.min(...areas.filter((area) => area > 0)) < 0.5 * areas[best]) return 'curved';
  const { centre } = figuresOfSides(cuts[best]);
  const ends = figuresOfSides(cuts[best === 0 ? 2 : 0]).centre;
  const size = sizeOf(cuts[best]);
  if (Math.hypot(ends[0] - centre[0], ends[1] - centre[1]) > 0.1 * Math.max(size.width, size.depth)) return 'curved';
  if (high - low < Math.max(size.width, size.depth)) return 'short';
  const at = (s: number): Vec3 => [0, 1, 2].map((k) => dir[k] * s + left[k] * centre[0] + up[k] * centre[1]) as unknown as Vec3;
  const sides = cuts[best].map(([x, y, u, v]): Side => [x - centre[0], y - centre[1], u - centre[0], v - centre[1]]);
  return [{ a: at(low), b: at(high), dir, up, size, sides, names: [], profile: '' }];
}

function axisOf(corners: readonly number[]): Vec3 {
  const sum = [0, 0, 0, 0, 0, 0]; // xx, xy, xz, yy, yz, zz of the faces' normals by their areas
  for (let at = 0; at < corners.length; at += 9) {
    const [p, q, r] = [0, 3, 6].map((k) => [corners[at + k], corners[at + k + 1], corners[at + k + 2]]);
    const n = cross(sub(q, p), sub(r, p));
    const area = Math.hypot(...n);
    if (!area) continue;
    [n[0] * n[0], n[0] * n[1], n[0] * n[2], n[1] * n[1], n[1] * n[2], n[2] * n[2]].forEach((value, k) => (sum[k] += value / area));
  }
  // the least of three directions: the largest of the rest, found by multiplying again and again
  const trace = sum[0] + sum[3] + sum[5];
  const rest = [trace - sum[0], -sum[1], -sum[2], -sum[1], trace - sum[3], -sum[4], -sum[2], -sum[4], trace - sum[5]];
  let v: Vec3 = norm([rest[0] + rest[1] * 0.3 + 0.1, rest[4] + 0.2, rest[8] + rest[5] * 0.1 + 0.3]);
  for (let step = 0; step < 400; step++) v = norm([0, 3, 6].map((row) => rest[row] * v[0] + rest[row + 1] * v[1] + rest[row + 2] * v[2]));
  // columns run upwards, beams to the right
  const forward = Math.abs(v[2]) > 0.5 ? v[2] : Math.abs(v[0]) > 1e-6 ? v[0] : v[1];
  return forward < 0 ? [-v[0], -v[1], -v[2]] : v;
}

/// Where a plane across the axis meets the triangles, each side running counter-clockwise round what is solid.
function cutAt(corners: readonly number[], station: number, dir: Vec3, left: Vec3, up: Vec3): Side[] {
  const sides: Side[] = [];
  for (let at = 0; at < corners.length; at += 9) {
    const tri = [0, 3, 6].map((k): Vec3 => [corners[at + k], corners[at + k + 1], corners[at + k + 2]]);
    const off = tri.map((p) => dot(p, dir) - station);
    const found: [number, number][] = [];
    for (let k = 0; k < 3; k++) {
      const next = (k + 1) % 3;
      if (off[k] >= 0 === off[next] >= 0) continue;
      const part = off[k] / (off[k] - off[next]);
      const p = tri[k].map((value, axis) => value + part * (tri[next][axis] - value));
      found.push([dot(p, left), dot(p, up)]);
    }
    if (found.length !== 2) continue;
    // seen against the way the bar runs, what is solid lies to the left
    const n = cross(sub(tri[1], tri[0]), sub(tri[2], tri[0]));
    const [[x, y], [u, v]] = found;
    const outward = (v - y) * dot(n, left) - (u - x) * dot(n, up) > 0;
    sides.push(outward ? [x, y, u, v] : [u, v, x, y]);
  }
  return sides;
}

// ---- slabs

/// The plan outline of an upright solid, and the heights of its faces.
interface Upright {
  outline: (readonly [number, number])[];
  holes: (readonly [number, number])[][];
  low: number;
  high: number;
}

function uprights(read: GeoCtx, id: number, toMm: number): Upright[] {
  const found: Upright[] = [];
  const take = (solid: number, type: string, at: Matrix): void => {
    if (type === 'IFCEXTRUDEDAREASOLID') {
      const [shape] = profileShapes(read, read.r(solid, 'SweptArea'));
      const frame = mul(at, read.axis2(read.r(solid, 'Position')));
      const way = read.dir(read.r(solid, 'ExtrudedDirection'), [0, 0, 1]);
      const long = read.n(solid, 'Depth', 0);
      if (!shape || shape.open || Math.abs(norm(applyDir(frame, way))[2]) < 0.9999) return;
      const ring = (loop: readonly (readonly number[])[]) => loop.map(([x, y]) => apply(frame, x, y, 0));
      const outer = ring(shape.outer);
      const [z0, z1] = [outer[0][2], apply(frame, shape.outer[0][0] + way[0] * long, shape.outer[0][1] + way[1] * long, way[2] * long)[2]];
      // a roof's slope is no slab's
      if (outer.some(([, , z]) => Math.abs(z - z0) * toMm > 1)) return;
      const flat = (loop: readonly (readonly number[])[]) => loop.map(([x, y]) => [x * toMm, y * toMm] as const);
      found.push({ outline: flat(outer), holes: shape.holes.map((hole) => flat(ring(hole))), low: Math.min(z0, z1) * toMm, high: Math.max(z0, z1) * toMm });
    }
  };
  eachSolid(read, id, take);
  return found;
}

/// Of a floor in layers the thickest carries.
function readSlabs(w: ModelWriter): SlabElement[] {
  const { read } = w;
  const toMm = read.lengthUnit * 1000;
  const { voids } = w.hostIndex();
  return read.f.ofType('IFCSLAB', true).flatMap((id): SlabElement[] => {
    if (/LANDING|BASESLAB/.test(read.enm(read.a(id, 'PredefinedType')) ?? '')) return [];
    const [slab] = uprights(read, id, toMm).sort((a, b) => b.high - b.low - (a.high - a.low));
    if (!slab || slab.high - slab.low < 40) return [];
    const cut = (voids.get(id) ?? []).flatMap((opening) => uprights(read, opening, toMm)).filter(({ low, high }) => low < slab.high && high > slab.low).map(({ outline }) => outline);
    const names = materialNames(w, id);
    return [{
      id, gid: w.guidOf(id) ?? `#${id}`, name: read.str(read.a(id, 'Name')) ?? '', outline: slab.outline, holes: [...slab.holes, ...cut], z: (slab.low + slab.high) / 2, t: slab.high - slab.low,
      material: materialOf(names, { table: false, thin: false }),
    }];
  });
}

// ---- walls

/// Upright walls with an extruded body, for the beams that end in them.
function readWalls(w: ModelWriter): WallBox[] {
  const { read } = w;
  const toMm = read.lengthUnit * 1000;
  return read.f.ofType('IFCWALL', true).flatMap((id): WallBox[] => {
    const bars = barsOf(read, id, toMm);
    if (typeof bars === 'string') return [];
    return bars.flatMap(({ a, b, dir, up, sides }) => {
      if (Math.abs(dir[2]) < 0.99) return [];
      const left = cross(up, dir);
      const toWall: Matrix = [left[0], up[0], dir[0], 0, left[1], up[1], dir[1], 0, left[2], up[2], dir[2], 0, -dot(left, a), -dot(up, a), -dot(dir, a), 1];
      const xs = sides.flatMap(([x]) => x);
      const ys = sides.flatMap(([, y]) => y);
      const tall = dot(sub(b, a), dir);
      return [{ gid: w.guidOf(id) ?? '', toWall, min: [Math.min(...xs), Math.min(...ys), Math.min(0, tall)], max: [Math.max(...xs), Math.max(...ys), Math.max(0, tall)] }];
    });
  });
}
