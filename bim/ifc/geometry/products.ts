/// The geometry of one open file: which products are drawn, which of their representations are their body,
/// and the meshes that come of them with openings cut. Coordinates are the file's own, Z up. Every mesh lies
/// about its own centre and its place is in the piece's matrix, since meshes leave as 32-bit floats and a
/// model may stand at map coordinates. Meshes made before an edit are let go at the next question.

import type { IfcFile } from '../model';
import type { Colour } from '../types';
import { subtractAll } from './booleans';
import { GeoCtx } from './context';
import { creasedRoof } from './cuts/crease';
import { booleanResult, faceSet, itemMesh } from './items';
import { determinant, I4, invert, mul, translation, type Matrix, type Vec3 } from './math';
import { Mesh } from './mesh';
import { Styles } from './style';

/// A mesh in its place.
export interface GeoPiece {
  geomId: number;
  matrix: Matrix; // mesh to the file's world: rigid, but for a scale that is the same in all directions
  color: Colour;
}

/// What one representation item gives, relative to the product's placement.
export interface ItemPiece {
  geomId?: number; // a shared mesh
  mesh?: Mesh; // or one made for this use
  matrix: Matrix;
  color?: Colour;
}

/// How an item is used: where, with the colour handed down to it, and how deep inside others.
interface Use {
  matrix: Matrix; // to the product's placement
  color?: Colour;
  depth: number;
  mapped: boolean; // placed by a map, so that others may use it too
  opening: boolean; // openings need no colours
}

/// What a mapped item gives however often it is used.
interface Shared {
  geomId: number;
  centre: Vec3;
  color?: Colour;
}

interface KeptMesh {
  states: readonly unknown[]; // of its lines
  mesh: Mesh;
}

const GEOM_ID_BASE = 1;
const MOST_WIDE = 1e30; // beyond it, 32-bit floats end
const PIECES = 16; // items of one product
const DEEPEST = 12; // mapped items inside mapped items

/// Holes are no products of their own, zones would hide what lies in them, and the rest has no body.
export const DEFAULT_EXCLUDE = [
  'IFCFEATUREELEMENTSUBTRACTION',
  'IFCSPATIALZONE',
  'IFCEXTERNALSPATIALSTRUCTUREELEMENT',
  'IFCVIRTUALELEMENT',
  'IFCANNOTATION',
  'IFCGRID',
];
const BODY_IDS = new Set(['BODY']);
const SKIP_IDS = new Set([
  'ANNOTATION',
  'AXIS',
  'BOX',
  'CLEARANCE',
  'COG',
  'FOOTPRINT',
  'LIGHTING',
  'PLAN',
  'POINTCLOUD',
  'PROFILE',
  'REFERENCE',
  'SURVEYPOINTS',
]);
const SOLID_TYPES = new Set([
  'ADVANCEDBREP',
  'ADVANCEDSURFACE',
  'ADVANCEDSWEPTSOLID',
  'BREP',
  'CLIPPING',
  'CSG',
  'GEOMETRICSET',
  'MAPPEDREPRESENTATION',
  'SECTIONEDSPINE',
  'SOLIDMODEL',
  'SURFACE',
  'SURFACE3D',
  'SURFACEMODEL',
  'SURFACEORSOLIDMODEL',
  'SWEPTSOLID',
  'TESSELLATION',
]);

export class Geometry {
  readonly g: GeoCtx;
  readonly st: Styles;
  readonly store = new Map<number, Mesh>();
  readonly itemGeom = new Map<number, readonly Shared[]>();
  nextId = GEOM_ID_BASE;
  tracking = false;
  private readonly baked = new Map<string, Shared>();
  private readonly drawn = new Map<number, readonly GeoPiece[]>();
  private passing: number[] = []; // meshes to let go at the next sweep
  /// Of the last product that was drawn in many pieces, each piece with its lines as they stood: an edit changes few of them.
  private pieced: { pid: number; items: Map<number, KeptMesh> } | null = null;
  private keeping: Map<number, KeptMesh> | null = null; // while that product is drawn
  private madeAt: number; // the file's version that all of this belongs to

  constructor(readonly f: IfcFile) {
    this.g = new GeoCtx(f, true);
    this.st = new Styles(this.g);
    this.madeAt = f.version;
  }

  /// Drops what was made before an edit.
  private refresh(): void {
    if (this.madeAt === this.f.version) return;
    this.madeAt = this.f.version;
    this.store.clear();
    this.itemGeom.clear();
    this.baked.clear();
    this.drawn.clear();
    this.passing = [];
  }

  /// The products that have geometry, by line number. Subtypes count; an excluded class that is asked for by
  /// name is listed all the same.
  products({ types, exclude = DEFAULT_EXCLUDE }: { types?: readonly string[]; exclude?: readonly string[] } = {}): number[] {
    const { s } = this.g;
    const skip = new Set(exclude.flatMap((type) => s.subtypes(type)));
    const candidates = new Set((types ?? ['IFCPRODUCT']).flatMap((type) => s.subtypes(type)));
    const out: number[] = [];
    for (const type of candidates) {
      if (skip.has(type) && !types?.includes(type)) continue;
      const index = s.entity(type)?.index;
      const at = index?.Representation;
      if (at === undefined || index?.ObjectPlacement === undefined) continue;
      for (const id of this.f.ofType(type)) if (this.f.isSet(id, 'Representation')) out.push(id);
    }
    return out.sort((a, b) => a - b);
  }

  /// The representations that are drawn as the product's body.
  bodyReps(pid: number): number[] {
    const { g } = this;
    const body: number[] = [];
    const others: number[] = [];
    for (const rep of g.refs(g.a(g.r(pid, 'Representation'), 'Representations'))) {
      const name = (g.str(g.a(rep, 'RepresentationIdentifier')) ?? '').toUpperCase();
      const type = (g.str(g.a(rep, 'RepresentationType')) ?? '').toUpperCase().replace(/[\s_-]/g, '');
      if (BODY_IDS.has(name)) body.push(rep);
      else if (!SKIP_IDS.has(name) && SOLID_TYPES.has(type)) others.push(rep);
    }
    return body.length ? body : others;
  }

  /// The product's meshes, openings cut.
  pieces(pid: number): readonly GeoPiece[] {
    this.refresh();
    const known = this.drawn.get(pid);
    if (known) return known;
    const out = this.draw(pid);
    if (!this.tracking) this.drawn.set(pid, out);
    return out;
  }

  /// The product's body in the file's world as it would be without its openings.
  uncut(pid: number): Mesh {
    this.refresh();
    const world = this.g.placement(this.g.r(pid, 'ObjectPlacement'));
    return this.bodyItems(pid, false).reduce((all, piece) => all.append(this.own(piece), world), new Mesh());
  }

  private draw(pid: number): GeoPiece[] {
    const { g } = this;
    const raw = this.bodyItems(pid, false);
    if (!raw.length) return [];
    const world = g.placement(g.r(pid, 'ObjectPlacement'));
    const cutters = this.openings(pid, world);
    let ofProduct: Colour | undefined | null = null;
    const parts: (GeoPiece | { mesh: Mesh; color: Colour })[] = [];
    for (const piece of raw) {
      if (!piece.color && ofProduct === null) ofProduct = this.st.productColor(pid);
      const color = piece.color ?? ofProduct ?? Styles.DEFAULT;
      if (piece.geomId !== undefined && !cutters) {
        parts.push({ geomId: piece.geomId, matrix: mul(world, piece.matrix), color });
        continue;
      }
      let mesh = this.own(piece);
      if (cutters && !mesh.isEmpty) {
        mesh = subtractAll(mesh, cutters, g);
        if (mesh.isEmpty) g.note('An element lies wholly inside its own openings and is cut away (as the file says)');
      }
      if (!mesh.isEmpty) parts.push({ mesh: g.t(pid) === 'IFCROOF' ? creasedRoof(mesh) : mesh, color });
    }
    // about one centre: what two of them have in common is rounded alike, and they still close
    const centre = centreOf(parts.flatMap((part) => ('mesh' in part ? [part.mesh] : [])));
    const matrix = mul(world, translation(...centre));
    return parts.map((part) => {
      if (!('mesh' in part)) return part;
      moveBack(part.mesh, centre);
      return { geomId: this.keep(part.mesh), matrix, color: part.color };
    });
  }

  /// An item piece's mesh in the product's frame, free to change.
  private own({ geomId, mesh, matrix }: ItemPiece): Mesh {
    const out = mesh ?? this.store.get(geomId ?? 0)?.copy() ?? new Mesh();
    return matrix === I4 ? out : out.transform(matrix);
  }

  private bodyItems(pid: number, opening: boolean): ItemPiece[] {
    const { g } = this;
    const out: ItemPiece[] = [];
    for (const rep of this.bodyReps(pid)) {
      const items = g.refs(g.a(rep, 'Items'));
      if (items.length >= PIECES && !opening) {
        if (this.pieced?.pid !== pid) this.pieced = { pid, items: new Map() };
        this.keeping = this.pieced.items;
        for (const id of this.keeping.keys()) if (!this.f.has(id)) this.keeping.delete(id);
      }
      for (const item of items) this.addItem(out, item, { matrix: I4, depth: 0, mapped: false, opening });
      this.keeping = null;
    }
    return out;
  }

  /// The meshes of an element's openings in the element's frame, or undefined when it has none.
  openings(pid: number, world: Matrix): Mesh[] | undefined {
    this.refresh();
    const { g } = this;
    const relations = this.f.inverse('IFCRELVOIDSELEMENT', 'RelatingBuildingElement').get(pid);
    if (!relations) return undefined;
    const toElement = invert(world) ?? I4;
    const out: Mesh[] = [];
    for (const relation of relations) {
      const opening = g.r(relation, 'RelatedOpeningElement');
      if (opening === undefined) continue;
      const place = mul(toElement, g.placement(g.r(opening, 'ObjectPlacement')));
      for (const piece of this.bodyItems(opening, true)) {
        const mesh = this.own(piece).transform(place);
        if (!mesh.isEmpty) out.push(mesh);
      }
    }
    return out.length ? out : undefined;
  }

  /// The pieces of one representation item. `color` is handed down from the item that places this one, and
  /// holds where the item has none of its own.
  item(id: number, matrix: Matrix = I4, color?: Colour, depth = 0, opening = false): ItemPiece[] {
    this.refresh();
    const out: ItemPiece[] = [];
    this.addItem(out, id, { matrix, color, depth, mapped: depth > 0, opening });
    return out;
  }

  private addItem(out: ItemPiece[], id: number, use: Use): void {
    const { g } = this;
    const { matrix, color, opening } = use;
    if (use.depth > DEEPEST) return;
    const within = { ...use, depth: use.depth + 1 };
    switch (g.t(id)) {
      case 'IFCMAPPEDITEM': {
        const source = g.r(id, 'MappingSource');
        const origin = g.axis2(g.r(source, 'MappingOrigin'));
        const target = mul(matrix, g.operator(g.r(id, 'MappingTarget')));
        within.matrix = origin === I4 ? target : mul(target, invert(origin) ?? I4);
        within.color = opening ? undefined : (this.st.itemColor(id) ?? color);
        within.mapped = true;
        for (const item of g.refs(g.a(g.r(source, 'MappedRepresentation'), 'Items'))) this.addItem(out, item, within);
        return;
      }
      case 'IFCGEOMETRICSET':
        for (const item of g.refs(g.a(id, 'Elements'))) this.addItem(out, item, within);
        return;
    }
    if (!use.mapped) {
      for (const made of this.meshesOf(id, opening)) out.push({ mesh: made.mesh, matrix, color: made.color ?? color });
      return;
    }
    let shared = this.itemGeom.get(id);
    if (!shared) {
      shared = this.meshesOf(id, false).map((made) => {
        const centre = moveToCentre(made.mesh);
        return { geomId: this.share(made.mesh), centre, color: made.color };
      });
      this.itemGeom.set(id, shared);
    }
    for (const part of shared) {
      const placed = isRigid(matrix) ? part : this.bakedIn(part, matrix);
      const turn = placed === part ? matrix : translation(matrix[12], matrix[13], matrix[14]);
      out.push({ geomId: placed.geomId, matrix: mul(turn, translation(...placed.centre)), color: part.color ?? color });
    }
  }

  /// Mirrored and stretched uses of a shared mesh get one of their own, as a piece's matrix must be rigid.
  private bakedIn(part: Shared, matrix: Matrix): Shared {
    const key = `${part.geomId} ${matrix.slice(0, 11).map((v) => Math.round(v * 1e9)).join(' ')}`;
    let made = this.baked.get(key);
    if (!made) {
      const linear = [...matrix.slice(0, 12), 0, 0, 0, 1];
      const mesh = (this.store.get(part.geomId) ?? new Mesh()).copy().transform(mul(linear, translation(...part.centre)));
      const centre = moveToCentre(mesh);
      made = { geomId: this.share(mesh), centre };
      this.baked.set(key, made);
    }
    return made;
  }

  /// An item's meshes that are not empty, one for each of its colours.
  private meshesOf(id: number, opening: boolean): { mesh: Mesh; color?: Colour }[] {
    const parts = opening ? undefined : this.byFaceColour(id);
    if (parts) return parts.filter((part) => !part.mesh.isEmpty);
    const mesh = this.keeping && this.g.t(id) === 'IFCTRIANGULATEDFACESET' ? this.keptMesh(id, this.keeping) : itemMesh(this.g, id);
    if (!mesh || mesh.isEmpty) return [];
    return [{ mesh, color: opening ? undefined : this.solidColour(id) }];
  }

  private keptMesh(id: number, items: Map<number, KeptMesh>): Mesh | undefined {
    const { edits } = this.f;
    const states = [edits.get(id), edits.get(this.g.r(id, 'Coordinates') ?? 0)];
    const known = items.get(id);
    if (known?.states.every((state, i) => state === states[i])) return known.mesh.copy();
    const mesh = itemMesh(this.g, id);
    if (mesh) items.set(id, { states, mesh: mesh.copy() });
    return mesh;
  }

  /// A boolean without a colour shows that of what it is cut from.
  private solidColour(id: number, depth = 0): Colour | undefined {
    const { g } = this;
    const own = this.st.itemColor(id);
    if (own || depth > 16) return own;
    const inner = g.r(id, 'FirstOperand') ?? g.r(id, 'TreeRootExpression');
    return inner === undefined ? undefined : this.solidColour(inner, depth + 1);
  }

  /// A tessellated item whose faces have colours of their own, taken apart by them.
  private byFaceColour(id: number): { mesh: Mesh; color: Colour }[] | undefined {
    const { g } = this;
    if (!g.s.has('IFCINDEXEDCOLOURMAP') || !g.is(id, 'IFCTESSELLATEDFACESET')) return undefined;
    const map = this.f.inverse('IFCINDEXEDCOLOURMAP', 'MappedTo').get(id)?.[0];
    const list = g.a(g.r(map, 'Colours'), 'ColourList');
    const chosen = g.a(map, 'ColourIndex');
    if (!Array.isArray(list) || !Array.isArray(chosen) || !chosen.length) return undefined;
    const { mesh, counts } = faceSet(g, id);
    const parts = new Map<number, Mesh>();
    let triangle = 0;
    counts.forEach((count, face) => {
      const colour = g.num(chosen[Math.min(face, chosen.length - 1)], 1) - 1;
      let part = parts.get(colour);
      if (!part) parts.set(colour, (part = new Mesh()));
      for (const end = triangle + count; triangle < end; triangle++) copyTriangle(mesh, triangle, part);
    });
    const w = g.n(map, 'Opacity', 1);
    return [...parts].map(([colour, part]) => {
      const rgb = list[colour];
      const [x, y, z] = [0, 1, 2].map((k) => g.num(Array.isArray(rgb) ? rgb[k] : null, 0.8));
      return { mesh: part, color: { x, y, z, w } };
    });
  }

  booleanResult(id: number, depth = 0): Mesh {
    return booleanResult(this.g, id, depth);
  }

  /// A boolean's operand as one mesh.
  operand(id: number, depth = 0): Mesh {
    return itemMesh(this.g, id, depth) ?? new Mesh();
  }

  mesh(gid: number): Mesh | undefined {
    return this.store.get(gid);
  }

  /// Stores a mesh and gives its id.
  keep(mesh: Mesh): number {
    const id = this.share(mesh);
    if (this.tracking) this.passing.push(id);
    return id;
  }

  private share(mesh: Mesh): number {
    this.store.set(this.nextId, mesh);
    return this.nextId++;
  }

  /// Lets go of the meshes that only one product used since the last sweep.
  sweep(): void {
    for (const id of this.passing) this.store.delete(id);
    this.passing.length = 0;
  }
}

function copyTriangle({ pos, nrm, idx }: Mesh, triangle: number, to: Mesh): void {
  const [a, b, c] = [0, 1, 2].map((i) => {
    const v = idx[triangle * 3 + i] * 3;
    return to.put(pos[v], pos[v + 1], pos[v + 2], nrm[v], nrm[v + 1], nrm[v + 2]);
  });
  to.triangle(a, b, c);
}

/// Moves a mesh's centre to the origin and gives where it was.
function moveToCentre(mesh: Mesh): Vec3 {
  const centre = centreOf([mesh]);
  moveBack(mesh, centre);
  return centre;
}

function centreOf(meshes: readonly Mesh[]): Vec3 {
  const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  for (const { bounds } of meshes) {
    if (!bounds) continue;
    for (let k = 0; k < 3; k++) {
      min[k] = Math.min(min[k], bounds.min[k]);
      max[k] = Math.max(max[k], bounds.max[k]);
    }
  }
  if (min[0] > max[0]) return [0, 0, 0];
  // one such point would make the whole model too small to be seen
  if (!min.every((low, k) => max[k] - low < MOST_WIDE)) throw new Error('A shape is out of all measure');
  const middle: Vec3 = [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, (min[2] + max[2]) / 2];
  if (meshes.length < PIECES) return middle;
  // a change of few pieces leaves it where it is, so that all others are rounded as before
  const step = 2 ** Math.floor(Math.log2(Math.max(...max.map((high, k) => high - min[k])) / 8));
  return step ? (middle.map((value) => Math.round(value / step) * step) as Vec3) : middle;
}

function moveBack({ pos }: Mesh, [x, y, z]: Vec3): void {
  for (let k = 0; k < pos.length; k += 3) {
    pos[k] -= x;
    pos[k + 1] -= y;
    pos[k + 2] -= z;
  }
}

/// Whether a matrix turns, moves and scales alike in all directions, without mirroring.
function isRigid(m: Matrix): boolean {
  const [a, b, c] = [0, 4, 8].map((k) => m[k] * m[k] + m[k + 1] * m[k + 1] + m[k + 2] * m[k + 2]);
  const across = (i: number, j: number): number => m[i] * m[j] + m[i + 1] * m[j + 1] + m[i + 2] * m[j + 2];
  const tol = a * 1e-6;
  return (
    Math.abs(a - b) <= tol &&
    Math.abs(a - c) <= tol &&
    Math.abs(across(0, 4)) <= tol &&
    Math.abs(across(0, 8)) <= tol &&
    Math.abs(across(4, 8)) <= tol &&
    determinant(m) > 0
  );
}
