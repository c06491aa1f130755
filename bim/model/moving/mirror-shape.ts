/// The mirror image of an element's shape in its own axes, for elements whose place can only be turned. Extruded
/// bodies and what clips them stay what they are, so that walls of other programs still read as walls; any other
/// shape is shown through a mirroring map of itself.

import { apply, applyDir, I4, mul, type Matrix, type Vec } from '../../ifc/geometry/math';
import { profileShapes } from '../../ifc/geometry/sweeps/profiles';
import type { LineValue } from '../../ifc/types';
import { hangersOf } from '../../write/drop';
import type { ModelWriter } from '../../write/writer';

const NEAR = 1e-3; // mm within which two shapes are the same

/// The map x → 2c - x; it serves in an element's axes and in those of a profile.
export const flipX = (c = 0): Matrix => [-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 2 * c, 0, 0, 1];

/// Mirrors the shape of a product at a place of its own x axis (file units).
export function mirrorShape(w: ModelWriter, product: number, at: number): void {
  const shape = w.read.r(product, 'Representation');
  if (shape === undefined) return;
  const flip = flipX(at);
  const shown = w.read.refs(w.read.a(shape, 'Representations'));
  const next = shown.map((representation) => mirrorRepresentation(w, representation, flip));
  if (next.every((id, i) => id === shown[i])) return;
  const Representations = next.map((id) => w.H(id));
  // others may show the same shape; aspects of it stay with its own line
  if (w.index.users(shape).some((user) => user !== product && w.read.is(user, 'IFCPRODUCT'))) {
    w.write({ ...w.touch(product), Representation: w.H(w.copyLine(shape, { Representations })) });
  } else w.write({ ...w.touch(shape), Representations });
  for (const [i, old] of shown.entries()) if (next[i] !== old) w.dropTree(old);
}

function mirrorRepresentation(w: ModelWriter, representation: number, flip: Matrix): number {
  const { read } = w;
  const items = read.refs(read.a(representation, 'Items'));
  const next = items.map((item) => mirrorItem(w, item, flip));
  if (next.every((id, i) => id === items[i])) return representation;
  const mirrored = next.filter((id) => id !== null);
  if (mirrored.length === items.length) return listed(w, representation, w.copyLine(representation, { Items: mirrored.map((id) => w.H(id)) }));

  const flat = /2D$/.test(read.str(read.a(representation, 'RepresentationType')) ?? '');
  const origin = flat ? w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2(0, 0)), null) : w.make('IFCAXIS2PLACEMENT3D', w.H(w.point3(0, 0, 0)), null, null);
  const map = w.make('IFCREPRESENTATIONMAP', w.H(origin), w.H(representation));
  const item = w.make('IFCMAPPEDITEM', w.H(map), w.H(operatorOf(w, flip, flat)));
  return listed(w, representation, w.copyLine(representation, { RepresentationType: w.L('MappedRepresentation'), Items: [w.H(item)] }));
}

/// The mirror image of a representation item: itself where it looks the same, null for kinds that only a map can show.
function mirrorItem(w: ModelWriter, item: number, flip: Matrix): number | null {
  const { read } = w;
  const type = w.file.type(item) ?? '';
  const follow = (name: string) => {
    const old = read.r(item, name);
    return old === undefined ? null : mirrorItem(w, old, flip);
  };
  const copied = (changes: Record<string, LineValue>) => dressed(w, item, w.copyLine(item, changes));

  if (type === 'IFCMAPPEDITEM') {
    const target = read.r(item, 'MappingTarget');
    const flat = /2D/.test(w.file.type(target ?? 0) ?? '');
    return copied({ MappingTarget: w.H(operatorOf(w, mul(flip, read.operator(target)), flat)) });
  }
  if (type === 'IFCEXTRUDEDAREASOLID') {
    const profile = read.r(item, 'SweptArea');
    const place = read.axis2(read.r(item, 'Position'));
    const turned = mul(mul(flip, place), flipX()); // mirrored twice, so it is a placement again
    const direction = read.dir(read.r(item, 'ExtrudedDirection'), [0, 0, 1]);
    if (profile === undefined) return null;
    if (Math.abs(applyDir(place, direction)[0]) < 1e-9 && isEven(w, profile, place, flip)) return item;
    return copied({
      SweptArea: w.H(isEven(w, profile) ? profile : mirrorProfile(w, profile)),
      Position: w.H(axisOf(w, turned)),
      ExtrudedDirection: w.H(w.dir(-direction[0], direction[1], direction[2])),
    });
  }
  if (type === 'IFCBOOLEANCLIPPINGRESULT' || type === 'IFCBOOLEANRESULT') {
    const [first, second] = [follow('FirstOperand'), follow('SecondOperand')];
    if (first === null || second === null) return null;
    const unchanged = first === read.r(item, 'FirstOperand') && second === read.r(item, 'SecondOperand');
    return unchanged ? item : copied({ FirstOperand: w.H(first), SecondOperand: w.H(second) });
  }
  if (type === 'IFCHALFSPACESOLID' || type === 'IFCPOLYGONALBOUNDEDHALFSPACE') {
    const plane = read.r(item, 'BaseSurface');
    if (plane === undefined || w.file.type(plane) !== 'IFCPLANE') return null;
    const turned = (id: number | undefined) => w.H(axisOf(w, mul(mul(flip, read.axis2(id)), flipX())));
    const BaseSurface = w.H(w.copyLine(plane, { Position: turned(read.r(plane, 'Position')) }));
    if (type === 'IFCHALFSPACESOLID') return copied({ BaseSurface });
    const boundary = read.r(item, 'PolygonalBoundary');
    const outline = boundary === undefined ? null : mirrorItem(w, boundary, flipX());
    return outline === null ? null : copied({ BaseSurface, Position: turned(read.r(item, 'Position')), PolygonalBoundary: w.H(outline) });
  }
  if (type === 'IFCPOLYLINE') {
    const points = read.refs(read.a(item, 'Points')).map((id) => read.point(id));
    const image = points.map(([x, y, z]) => [...apply(flip, x, y, z ?? 0).slice(0, points[0].length)]);
    // a straight axis about its middle is its own image, drawn the other way
    if (points.length === 2 && [0, 1].every((i) => apart(image[i], points[1 - i]) < NEAR / w.unitMm)) return item;
    return copied({ Points: image.map((p) => w.H(p.length > 2 ? w.point3(p[0], p[1], p[2]) : w.point2(p[0], p[1]))) });
  }
  if (type === 'IFCGEOMETRICCURVESET' || type === 'IFCGEOMETRICSET') {
    const elements = read.refs(read.a(item, 'Elements')).map((id) => mirrorItem(w, id, flip));
    return elements.includes(null) ? null : copied({ Elements: elements.map((id) => w.H(id!)) });
  }
  return null;
}

// Profiles

const MOST_POINTS = 500;

/// Whether a profile at a place is its own mirror image.
function isEven(w: ModelWriter, profile: number, place: Matrix = I4, flip = flipX()): boolean {
  const tolerance = NEAR / w.unitMm;
  const points = profileShapes(w.read, profile).flatMap(({ outer, holes }) => [outer, ...holes].flat()).map(([x, y]) => apply(place, x, y, 0));
  return points.length > 0 && points.length < MOST_POINTS && points.every((p) => points.some((q) => apart(apply(flip, ...p), q) < tolerance));
}

function mirrorProfile(w: ModelWriter, profile: number): number {
  const operator = w.read.r(profile, 'Operator');
  const parent = w.read.r(profile, 'ParentProfile');
  if (w.file.type(profile) === 'IFCDERIVEDPROFILEDEF' && parent !== undefined && same(w.read.operator(operator), flipX())) return parent;
  const kind = w.read.enm(w.read.a(profile, 'ProfileType')) ?? 'AREA';
  return w.makeNamed('IFCDERIVEDPROFILEDEF', { ProfileType: w.E(kind), ParentProfile: w.H(profile), Operator: w.H(operatorOf(w, flipX(), true)) });
}

// Lines

/// A new item looks like the one that it stands for.
function dressed(w: ModelWriter, old: number, made: number): number {
  for (const hanger of hangersOf(w, old)) if (w.file.type(hanger) === 'IFCSTYLEDITEM') w.copyLine(hanger, { Item: w.H(made) });
  return listed(w, old, made);
}

/// And lies on the same layers.
function listed(w: ModelWriter, old: number, made: number): number {
  for (const user of w.index.users(old)) if (w.file.type(user)?.startsWith('IFCPRESENTATIONLAYER')) w.append(user, 'AssignedItems', made);
  return made;
}

export function axisOf(w: ModelWriter, m: Matrix): number {
  const direction = (at: number) => w.H(w.dir(m[at], m[at + 1], m[at + 2]));
  return w.make('IFCAXIS2PLACEMENT3D', w.H(w.point3(m[12], m[13], m[14])), direction(8), direction(0));
}

function operatorOf(w: ModelWriter, m: Matrix, flat: boolean): number {
  const scales = [0, 4, 8].map((at) => Math.hypot(m[at], m[at + 1], m[at + 2]));
  const axis = (at: number) => [m[at], m[at + 1], m[at + 2]].map((value) => value / (scales[at / 4] || 1));
  const uneven = scales.some((scale) => Math.abs(scale - scales[0]) > 1e-9);
  const one = (scale: number) => (Math.abs(scale - 1) < 1e-9 ? null : scale);
  if (flat) {
    const [x, y] = [axis(0), axis(4)].map((d) => w.H(w.dir(d[0], d[1])));
    return w.makeNamed('IFCCARTESIANTRANSFORMATIONOPERATOR2D', { Axis1: x, Axis2: y, LocalOrigin: w.H(w.point2(m[12], m[13])), Scale: one(scales[0]) });
  }
  const [x, y, z] = [axis(0), axis(4), axis(8)].map((d) => w.H(w.dir(...d)));
  const common = { Axis1: x, Axis2: y, Axis3: z, LocalOrigin: w.H(w.point3(m[12], m[13], m[14])) };
  if (!uneven) return w.makeNamed('IFCCARTESIANTRANSFORMATIONOPERATOR3D', { ...common, Scale: one(scales[0]) });
  return w.makeNamed('IFCCARTESIANTRANSFORMATIONOPERATOR3DNONUNIFORM', { ...common, Scale: scales[0], Scale2: scales[1], Scale3: scales[2] });
}

const apart = (p: Vec, q: Vec): number => Math.hypot(...p.map((value, i) => value - (q[i] ?? 0)));
const same = (a: Matrix, b: Matrix): boolean => a.every((value, i) => Math.abs(value - b[i]) < 1e-6);

