/// What the bodies of a file's products are made of: extrusions and other solids with parameters, faces, or
/// triangles; and how many of the products can be changed by their parameters.

import { runInSlices, runThrough } from '../../../base/slices';
import type { IfcFile } from '../../ifc/model';
import { attributes } from '../index/attributes';
import { indexText, refOf, refsOf } from '../index/values';

export interface BodyEntry {
  rep: number; // the shape representation
  type: string;
  items: number[];
}

/// The body representations of a product; those of axes, boxes and footprints are left out.
export function bodyItems(file: IfcFile, product: number): BodyEntry[] {
  const shape = refOf(attributes(file, product)('Representation'));
  if (shape === undefined || file.type(shape) !== 'IFCPRODUCTDEFINITIONSHAPE') return [];
  return refsOf(attributes(file, shape)('Representations')).flatMap((rep): BodyEntry[] => {
    const value = attributes(file, rep);
    const ident = indexText(value('RepresentationIdentifier'));
    // A representation without an identifier counts as a body; one with any identifier other than
    // 'Body' doesn't.
    if (file.type(rep) !== 'IFCSHAPEREPRESENTATION' || (ident !== undefined && ident !== 'Body')) return [];
    return [{ rep, type: indexText(value('RepresentationType')) ?? '', items: refsOf(value('Items')) }];
  });
}

// ---- solids as parameters

export type SolidTree =
  | { kind: 'boolean'; id: number; a: SolidTree | null; b: SolidTree | null }
  | { kind: 'csg'; id: number; root: SolidTree | null }
  | { kind: 'mapped'; id: number; items: (SolidTree | null)[] }
  | { kind: 'extrusion' | 'revolve' | 'sweep' | 'primitive' | 'halfspace' | 'tessellated' | 'brep' | 'other'; id: number };

type LeafKind = Exclude<SolidTree['kind'], 'boolean' | 'csg' | 'mapped'>;

/**
 * The first base type that fits wins, so the order matters: extruded and revolved solids are
 * themselves swept area solids and would all be called sweeps if that row came first.
 */
const KINDS: [type: string, kind: LeafKind][] = [
  ['IFCEXTRUDEDAREASOLID', 'extrusion'],
  ['IFCREVOLVEDAREASOLID', 'revolve'],
  ['IFCSWEPTAREASOLID', 'sweep'],
  ['IFCSWEPTDISKSOLID', 'sweep'],
  ['IFCSECTIONEDSOLID', 'sweep'],
  ['IFCSECTIONEDSPINE', 'sweep'],
  ['IFCCSGPRIMITIVE3D', 'primitive'],
  ['IFCHALFSPACESOLID', 'halfspace'],
  ['IFCTESSELLATEDITEM', 'tessellated'],
  ['IFCMANIFOLDSOLIDBREP', 'brep'],
  ['IFCFACEBASEDSURFACEMODEL', 'brep'],
  ['IFCSHELLBASEDSURFACEMODEL', 'brep'],
];
const DEEPEST = 100; // solids inside solids

/**
 * Follows operands, roots and mapped items down to the leaves. A missing reference, an unknown
 * number or a branch deeper than the limit gives null, which later counts as no leaf at all.
 */
export function solidTree(file: IfcFile, id: number | undefined, depth = 0): SolidTree | null {
  const type = id === undefined ? undefined : file.type(id);
  if (id === undefined || !type || depth > DEEPEST) return null;
  const value = attributes(file, id);
  const inner = (ref: number | undefined) => solidTree(file, ref, depth + 1);
  // The test by base type takes in clipping results as well, which are a subtype of the boolean
  // result.
  if (file.schema.isA(type, 'IFCBOOLEANRESULT')) return { kind: 'boolean', id, a: inner(refOf(value('FirstOperand'))), b: inner(refOf(value('SecondOperand'))) };
  if (type === 'IFCCSGSOLID') return { kind: 'csg', id, root: inner(refOf(value('TreeRootExpression'))) };
  if (type === 'IFCMAPPEDITEM') {
    const source = refOf(value('MappingSource'));
    const mapped = source === undefined ? undefined : refOf(attributes(file, source)('MappedRepresentation'));
    // The items are those of the shared representation that the mapping points to; where the copy
    // is placed isn't kept.
    return { kind: 'mapped', id, items: mapped === undefined ? [] : refsOf(attributes(file, mapped)('Items')).map(inner) };
  }
  return { kind: KINDS.find(([base]) => file.schema.isA(type, base))?.[1] ?? 'other', id };
}

/**
 * Half-spaces are not among them, as they only cut other solids; judge leaves them out before it
 * decides.
 */
const PARAMETRIC: ReadonlySet<string> = new Set(['extrusion', 'revolve', 'sweep', 'primitive']);

/// The solids with parameters in a tree.
export function leaves(tree: SolidTree | null | undefined): number {
  // An extrusion cut by a half-space counts 1, a union of two extrusions 2, and a missing tree 0.
  return leavesOf(tree).filter(({ kind }) => PARAMETRIC.has(kind)).length;
}

function leavesOf(tree: SolidTree | null | undefined): { kind: LeafKind; id: number }[] {
  if (!tree) return [];
  if (tree.kind === 'boolean') return [...leavesOf(tree.a), ...leavesOf(tree.b)];
  if (tree.kind === 'csg') return leavesOf(tree.root);
  return tree.kind === 'mapped' ? tree.items.flatMap(leavesOf) : [tree];
}

// ---- the report

export type Verdict = 'parametric' | 'tessellated' | 'brep' | 'mixed' | 'other';
export const VERDICTS: readonly Verdict[] = ['parametric', 'mixed', 'brep', 'tessellated', 'other'];

/**
 * The verdicts are themselves the names of the counters, and each product with a body adds to
 * exactly one, so the five add up to products.
 */
export interface SolidsReport extends Record<Verdict, number> {
  products: number; // with a body
  share?: number; // of the parametric ones, in percent; absent without products
  items: { id: number; cls: string; name: string; kinds: string[]; kind: Verdict }[];
}

/**
 * Both run the same generator, one in a single go and the other in slices, so the rules for
 * judging stand in one place.
 */
export const report = (file: IfcFile): SolidsReport => runThrough(build(file));
export const reportInSlices = (file: IfcFile, giveBack: () => Promise<unknown>): Promise<SolidsReport> => runInSlices(build(file), giveBack);

/**
 * Yields before each product so that the runner can pause there. The file should stay unchanged
 * until the end, because judgements are kept by item number for the whole run.
 */
function* build(file: IfcFile): Generator<void, SolidsReport> {
  const found: SolidsReport = { products: 0, parametric: 0, tessellated: 0, brep: 0, mixed: 0, other: 0, items: [] };
  const known = new Map<number, ReturnType<typeof judge>>(); // shared bodies are judged once
  for (const id of file.ofType('IFCPRODUCT', true)) {
    yield;
    const bodies = bodyItems(file, id).flatMap(({ items }) => items).map((item) => {
      let judged = known.get(item);
      if (!judged) known.set(item, (judged = judge(file, item)));
      return judged;
    });
    // Products without body items are not counted, so they don't lower the share.
    if (!bodies.length) continue;
    const every = (...kinds: string[]) => bodies.every(({ kind }) => kinds.includes(kind));
    const parametric = bodies.filter((body) => body.parametric).length;
    // The order decides: one parametric body of three makes the product mixed, whatever the others
    // are. Without any, faces together with triangles count as brep. A boolean or CSG body that
    // isn't parametric has a kind of its own and ends as other.
    const kind = parametric === bodies.length ? 'parametric' : parametric ? 'mixed' : every('tessellated') ? 'tessellated' : every('brep', 'tessellated') ? 'brep' : 'other';
    found.products++;
    found[kind]++;
    found.items.push({ id, cls: file.type(id) ?? '', name: indexText(attributes(file, id)('Name')) ?? '', kinds: [...new Set(bodies.map((body) => body.kind))], kind });
  }
  // Rounded to a tenth of a percent: 1 of 3 gives 333 / 10 = 33.3. Without products the division
  // would give NaN.
  if (found.products) found.share = Math.round((1000 * found.parametric) / found.products) / 10;
  return found;
}

/// A body item is named by what it is made of, and parametric when all of that is.
function judge(file: IfcFile, item: number): { kind: string; parametric: boolean } {
  const tree = solidTree(file, item);
  const parts = leavesOf(tree);
  const solids = parts.filter(({ kind }) => kind !== 'halfspace');
  // The length check is needed because every() is true for an empty list, and a body of
  // half-spaces alone would pass as parametric.
  const parametric = solids.length > 0 && solids.every(({ kind }) => PARAMETRIC.has(kind));
  const [first] = solids;
  if (tree?.kind === 'boolean' || tree?.kind === 'csg') return { kind: tree.kind, parametric };
  // A mapped item is named after its contents, so a copy of an extrusion is an extrusion. An
  // extrusion beside a sweep is named other but is still parametric.
  return { kind: first && solids.every(({ kind }) => kind === first.kind) ? first.kind : 'other', parametric };
}
