/// The mesh of one representation item: swept solids, boundary representations, face sets, primitives and
/// what booleans make of them. Items that only place or gather others, and colours, are the product's affair.
/// Closed solids come out with their triangles facing outward, whichever way the file has them.

import { boolean, hasBooleanKernel, subtractSolids, type BooleanOp } from './booleans';
import type { GeoCtx } from './context';
import { arcSegments } from './curves/curves';
import { creased } from './cuts/crease';
import { halfSpaceCut } from './cuts/half-space';
import { addBounded, addFace, addSurface, chordError, type FaceLoops } from './faces/faces';
import { Facets } from './faces/facets';
import { outward } from './faces/outward';
import { Refs, rowsOf, type Rows } from './faces/rows';
import { surfaceOf } from './faces/surfaces';
import { apply, I4, to3, type Vec3 } from './math';
import { boxMesh, Mesh } from './mesh';
import { circle } from './sweeps/profiles';
import { extrudeShapes, sweptSolid } from './sweeps/sweeps';

const DEEPEST = 256; // booleans inside booleans: roofs clip long walls many times over

/// The mesh of an item, or undefined for kinds that have no surface of their own.
export function itemMesh(g: GeoCtx, id: number, depth = 0): Mesh | undefined {
  if (depth > DEEPEST) return undefined;
  switch (g.t(id)) {
    case 'IFCBOOLEANRESULT':
    case 'IFCBOOLEANCLIPPINGRESULT':
      return booleanResult(g, id, depth);
    case 'IFCCSGSOLID': {
      const root = g.r(id, 'TreeRootExpression');
      return root === undefined ? undefined : itemMesh(g, root, depth + 1);
    }
    case 'IFCFACETEDBREP':
    case 'IFCFACETEDBREPWITHVOIDS':
    case 'IFCADVANCEDBREP':
    case 'IFCADVANCEDBREPWITHVOIDS':
      return brep(g, id);
    case 'IFCSHELLBASEDSURFACEMODEL':
      return shellMesh(g, g.refs(g.a(id, 'SbsmBoundary')));
    case 'IFCFACEBASEDSURFACEMODEL':
      return shellMesh(g, g.refs(g.a(id, 'FbsmFaces')));
    case 'IFCCLOSEDSHELL':
    case 'IFCOPENSHELL':
    case 'IFCCONNECTEDFACESET':
      return shellMesh(g, [id]);
    case 'IFCTRIANGULATEDFACESET':
    case 'IFCTRIANGULATEDIRREGULARNETWORK':
    case 'IFCPOLYGONALFACESET':
      return faceSet(g, id).mesh;
    case 'IFCBLOCK':
    case 'IFCRECTANGULARPYRAMID':
    case 'IFCRIGHTCIRCULARCONE':
    case 'IFCRIGHTCIRCULARCYLINDER':
    case 'IFCSPHERE':
      return primitive(g, id);
    case 'IFCFACE':
    case 'IFCFACESURFACE':
    case 'IFCADVANCEDFACE': {
      const mesh = new Mesh();
      addFace(g, id, mesh);
      return mesh;
    }
    default:
      return sweptSolid(g, id) ?? surfaceItem(g, id);
  }
}


const UNCUT = 'A boolean was left uncut (an operand is not a closed solid)';
const NO_KERNEL = 'Booleans are not cut (no boolean engine loaded)';

/// The mesh of an IfcBooleanResult or IfcBooleanClippingResult.
export function booleanResult(g: GeoCtx, id: number, depth = 0): Mesh {
  const op = operatorOf(g, id);
  if (op === 'DIFFERENCE') return difference(g, id, depth);
  const a = operand(g, g.r(id, 'FirstOperand'), depth);
  const second = g.r(id, 'SecondOperand');
  if (g.is(second, 'IFCHALFSPACESOLID')) {
    g.note('Only differences with half-spaces are cut');
    return a;
  }
  const b = operand(g, second, depth);
  const made = boolean(op, a, b, g);
  if (made) return made;
  g.note(hasBooleanKernel() ? UNCUT : NO_KERNEL);
  return op === 'UNION' ? a.copy().append(b) : a;
}

const operatorOf = (g: GeoCtx, id: number): BooleanOp => (g.enm(g.a(id, 'Operator')) ?? 'DIFFERENCE') as BooleanOp;

const operand = (g: GeoCtx, id: number | undefined, depth: number): Mesh =>
  (id === undefined ? undefined : itemMesh(g, id, depth + 1)) ?? new Mesh();

/// Steel has its bolt holes as differences inside differences. A whole chain is taken as one cut.
function difference(g: GeoCtx, id: number, depth: number): Mesh {
  const cutters: Mesh[] = [];
  const halfSpaces: number[] = [];
  const seen = new Set<number>();
  let at: number | undefined = id;
  while (at !== undefined && !seen.has(at) && g.is(at, 'IFCBOOLEANRESULT') && operatorOf(g, at) === 'DIFFERENCE') {
    seen.add(at);
    const second = g.r(at, 'SecondOperand');
    if (second !== undefined && g.is(second, 'IFCHALFSPACESOLID')) halfSpaces.push(second);
    else cutters.push(operand(g, second, depth));
    at = g.r(at, 'FirstOperand');
  }
  let mesh = operand(g, at !== undefined && seen.has(at) ? undefined : at, depth);
  for (const halfSpace of halfSpaces.reverse()) mesh = halfSpaceCut(g, mesh, halfSpace);
  const cut = subtractSolids(mesh, cutters.filter((cutter) => !cutter.isEmpty), g);
  if (cut.left.length) g.note(hasBooleanKernel() ? UNCUT : NO_KERNEL);
  return cut.mesh;
}

function brep(g: GeoCtx, id: number): Mesh {
  const outer = g.r(id, 'Outer');
  const mesh = outer === undefined ? new Mesh() : shellMesh(g, [outer]);
  // the faces of a hollow look into it
  for (const hollow of g.refs(g.a(id, 'Voids'))) mesh.append(shellMesh(g, [hollow]).flip());
  return mesh;
}

// One for all items: each is done with it before the next begins.
const facets = new Facets();

/// The faces of one or more shells. Several together often close a solid, so they are turned as one.
function shellMesh(g: GeoCtx, shells: readonly number[]): Mesh {
  const rows = rowsOf(g);
  facets.clear();
  const others: number[] = [];
  for (const shell of shells) {
    rows.refs(shell, faces);
    for (let i = 0; i < faces.count; i++) if (!flatFace(g, rows, faces.ids[i])) others.push(faces.ids[i]);
  }
  const mesh = creased(facets.faces);
  for (const face of others) addFace(g, face, mesh);
  return outward(mesh);
}

// One each for all items too. Faces come by the million, so the common ones make no object at all.
const faces = new Refs();
const bounds = new Refs();
const loop = new Refs();

/// Adds a flat face bounded by polygons; gives false for any other.
function flatFace(g: GeoCtx, rows: Rows, face: number): boolean {
  if (g.t(face) !== 'IFCFACE') return false;
  rows.refs(face, bounds);
  let outer: number[] | undefined;
  let holes: number[][] | undefined;
  for (let k = 0; k < bounds.count; k++) {
    const way = rows.bound(bounds.ids[k]);
    if (g.t(Math.abs(way)) !== 'IFCPOLYLOOP') return false;
    const { ids, count } = rows.refs(Math.abs(way), loop);
    for (let i = 0; i < count; i++) ids[i] = pointAt(rows, ids[i]);
    if (way < 0) ids.subarray(0, count).reverse();
    if (bounds.count === 1 && count === 3) facets.triangle(ids[0], ids[1], ids[2]);
    else if (count > 2 && !(bounds.count === 1 && count === 4 && facets.quad(ids[0], ids[1], ids[2], ids[3]))) {
      const ring = Array.from(ids.subarray(0, count));
      if (!outer && g.t(bounds.ids[k]) === 'IFCFACEOUTERBOUND') outer = ring;
      else (holes ??= []).push(ring);
    }
  }
  outer ??= holes?.shift();
  if (outer) facets.polygon(outer, holes);
  return true;
}

function pointAt(rows: Rows, line: number): number {
  const known = facets.pointOf(line);
  if (known >= 0) return known;
  rows.point(line);
  return facets.point(rows.x, rows.y, rows.z);
}

/// A tessellated item, and how many triangles each of its faces gave, in order: colours are stated face by
/// face.
export function faceSet(g: GeoCtx, id: number): { mesh: Mesh; counts: number[] } {
  facets.clear();
  const rows = rowsOf(g);
  const place = (name: string): number => g.s.entity(g.t(id) ?? '')?.index[name] ?? -1;
  const list = g.r(id, 'Coordinates');
  const coordinates = list === undefined ? [] : rows.numbers(list, 0, []);
  for (let k = 0; k + 2 < coordinates.length; k += 3) facets.point(coordinates[k], coordinates[k + 1], coordinates[k + 2]);
  const count = Math.floor(coordinates.length / 3);
  // indexes count from 1, and may go through a table of their own
  const through = rows.numbers(id, place('PnIndex'), []);
  const at = (i: number): number => (through.length ? through[i - 1] : i) - 1;
  const counts: number[] = [];
  const add = (ring: number[], holes?: number[][]): void => {
    const before = facets.triangleCount;
    if (ring.length > 2 && ring.every((v) => v >= 0 && v < count)) facets.polygon(ring, holes);
    counts.push(facets.triangleCount - before);
  };
  if (g.t(id) === 'IFCPOLYGONALFACESET') {
    const ring: number[] = [];
    for (const face of g.refs(g.a(id, 'Faces'))) {
      const inner = g.t(face) === 'IFCINDEXEDPOLYGONALFACEWITHVOIDS' ? g.a(face, 'InnerCoordIndices') : undefined;
      const holes = Array.isArray(inner) ? inner.map((hole) => (Array.isArray(hole) ? hole.map((v) => at(g.num(v, 0))) : [])) : undefined;
      rows.numbers(face, 0, ring);
      for (let i = 0; i < ring.length; i++) ring[i] = at(ring[i]);
      add(ring, holes?.filter((hole) => hole.length > 2 && hole.every((v) => v >= 0 && v < count)));
    }
  } else {
    const corners = rows.numbers(id, place('CoordIndex'), []);
    const ring = [0, 0, 0];
    for (let k = 0; k + 2 < corners.length; k += 3) {
      for (let i = 0; i < 3; i++) ring[i] = at(corners[k + i]);
      add(ring);
    }
  }
  return { mesh: outward(creased(facets.faces)), counts };
}

/// The primitives of constructive solids, from their placement's origin: blocks and pyramids stand with a
/// corner there, the round ones with their centre.
function primitive(g: GeoCtx, id: number): Mesh {
  const n = (name: string): number => Math.abs(g.n(id, name, 0));
  const position = g.axis2(g.r(id, 'Position'));
  const mesh = plainPrimitive(g, g.t(id), n);
  return position === I4 ? mesh : mesh.transform(position);
}

function plainPrimitive(g: GeoCtx, type: string | undefined, n: (name: string) => number): Mesh {
  switch (type) {
    case 'IFCBLOCK':
      return boxMesh([0, 0, 0], [n('XLength'), n('YLength'), n('ZLength')]);
    case 'IFCRECTANGULARPYRAMID': {
      const [x, y] = [n('XLength'), n('YLength')];
      return spire([[0, 0], [x, 0], [x, y], [0, y]], [x / 2, y / 2, n('Height')]);
    }
    case 'IFCRIGHTCIRCULARCONE':
      return spire(circle(n('BottomRadius'), undefined, g), [0, 0, n('Height')]);
    case 'IFCRIGHTCIRCULARCYLINDER':
      return extrudeShapes([{ outer: circle(n('Radius'), undefined, g), holes: [] }], [0, 0, 1], n('Height'));
    default:
      return sphere(n('Radius'), arcSegments(2 * Math.PI, n('Radius'), g));
  }
}

/// A flat ground with a point over it.
function spire(ring: readonly (readonly [number, number])[], [x, y, z]: readonly [number, number, number]): Mesh {
  facets.clear();
  const ground = ring.map((p) => facets.point(p[0], p[1], 0));
  const tip = facets.point(x, y, z);
  facets.polygon([...ground].reverse());
  ground.forEach((a, i) => facets.triangle(a, ground[(i + 1) % ground.length], tip));
  return creased(facets.faces);
}

function sphere(r: number, around: number): Mesh {
  facets.clear();
  const rings = Math.max(2, Math.round(around / 2));
  const south = facets.point(0, 0, -r);
  const rows: number[][] = [];
  for (let j = 1; j < rings; j++) {
    const lat = -Math.PI / 2 + (Math.PI * j) / rings;
    rows.push(row(r * Math.cos(lat), r * Math.sin(lat), around));
  }
  const north = facets.point(0, 0, r);
  for (let i = 0; i < around; i++) {
    const k = (i + 1) % around;
    facets.triangle(south, rows[0][k], rows[0][i]);
    for (let j = 1; j < rows.length; j++) facets.polygon([rows[j - 1][i], rows[j - 1][k], rows[j][k], rows[j][i]]);
    facets.triangle(rows[rows.length - 1][i], rows[rows.length - 1][k], north);
  }
  return creased(facets.faces);
}

function row(r: number, z: number, around: number): number[] {
  return Array.from({ length: around }, (_, i) => {
    const angle = (2 * Math.PI * i) / around;
    return facets.point(r * Math.cos(angle), r * Math.sin(angle), z);
  });
}

/// A bounded surface that is an item by itself, drawn as an open sheet.
function surfaceItem(g: GeoCtx, id: number): Mesh | undefined {
  const mesh = new Mesh();
  const basis = g.r(id, 'BasisSurface');
  const m = g.axis2(g.r(basis, 'Position')); // of a plane
  const flat = g.t(basis) === 'IFCPLANE';
  const ring = (curve: number): Vec3[] => g.curve(curve).map((p) => (p.length < 3 && flat ? apply(m, p[0], p[1], 0) : to3(p)));
  let loops: FaceLoops | undefined;
  if (g.t(id) === 'IFCCURVEBOUNDEDPLANE') {
    loops = { outer: g.refs([g.a(id, 'OuterBoundary') ?? null]).map(ring)[0], holes: g.refs(g.a(id, 'InnerBoundaries')).map(ring) };
  } else if (g.t(id) === 'IFCCURVEBOUNDEDSURFACE') {
    const all = g.refs(g.a(id, 'Boundaries'));
    const outer = g.bool(g.a(id, 'ImplicitOuter'), false) ? undefined : (all.find((curve) => g.t(curve) === 'IFCOUTERBOUNDARYCURVE') ?? all[0]);
    loops = { outer: outer === undefined ? undefined : ring(outer), holes: all.filter((curve) => curve !== outer).map(ring) };
  } else if (g.t(id) === 'IFCRECTANGULARTRIMMEDSURFACE' && flat) {
    const [u1, u2, v1, v2] = ['U1', 'U2', 'V1', 'V2'].map((name) => g.n(id, name, 0));
    loops = { outer: [[u1, v1], [u2, v1], [u2, v2], [u1, v2]].map(([u, v]) => apply(m, u, v, 0)), holes: [] };
  }
  const surface = flat ? undefined : surfaceOf(g, id);
  if (loops) addBounded(surface, loops, mesh, chordError(g));
  else if (surface?.domain) addSurface(surface, mesh, chordError(g));
  else return undefined;
  return mesh;
}
