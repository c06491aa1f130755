/// Definitions and the document's records in the form that files, undo copies and the clipboard hold. Files come from
/// outside, so readers clean what they read.

import { Refusal } from '../../base/refusal';
import { Def, eAdd, type Face, fAdd, type Placement } from '../geometry/def';
import { type Lattice, latticeOf } from '../geometry/lattice';
import { MeshDef } from '../geometry/mesh-def';
import { meshFromJSON, meshToJSON, type StoredMesh } from '../geometry/mesh-form';
import { type Modifier, modsOf } from '../geometry/modifiers';
import { isPaint } from '../geometry/paint';
import type { Spline } from '../geometry/splines';
import { cleanStands, type Stands } from '../geometry/stands-on';
import type { Vec3 } from '../geometry/vec';
import { cleanClass, cleanStatus } from './building-class';

/**
 * Turns live definitions into plain records and back. Writing goes through `defToJSON`, which
 * stores a mesh whole, or through `snapJSON`, which puts a reference in its place and leaves other
 * definitions to the first. Reading goes through `defFrom`: it checks each list as it fills a new
 * `Def`, vertices first, since edges and faces may name only those already read. The small checks
 * and `cleanText` serve other readers of this folder too.
 */
export interface StoredDef {
  id: string;
  kind: string;
  name: string;
  next: number;
  verts: [id: number, x: number, y: number, z: number][];
  edges: [id: number, a: number, b: number, look?: number, curve?: string][]; // look: 1 soft, 2 hidden
  /**
   * The colour is null where a hidden face has none, so that the flag keeps its fourth place.
   */
  faces: [id: number, loops: number[][], color?: string | null, hidden?: true][];
  insts: [id: number, placement: Placement][];
  splines?: [curve: string, spline: Spline][];
  stands?: Stands;
  fits?: string;
  mesh?: StoredMesh | MeshRef;
  mods?: readonly Modifier[];
  lattice?: Lattice;
}

/// How the history names a mesh.
export interface MeshRef {
  ref: string;
  v: number;
}

/**
 * The geometry of a mesh lies under `mesh`, so the lists that a record must have stay empty and
 * `next` is a fixed 1.
 */
const meshHead = ({ id, name, stands, mods, lattice }: MeshDef) => ({ id, kind: 'mesh', name, next: 1, verts: [], edges: [], faces: [], insts: [], ...(stands && { stands }), ...(mods.length > 0 && { mods }), ...(lattice && { lattice }) });

/// The form of the history.
export const snapJSON = (def: Def): StoredDef => (def instanceof MeshDef ? { ...meshHead(def), mesh: { ref: def.mesh.uid, v: def.mesh.v } } : defToJSON(def));

export function defToJSON(def: Def): StoredDef {
  if (def instanceof MeshDef) return { ...meshHead(def), mesh: meshToJSON(def.mesh) };
  const { id, kind, name, next, stands, fits } = def;
  // A spline that no edge names any more is not written. Without splines the walk over the edges
  // is spared.
  const curves = new Set(def.splines.size ? [...def.edges.values()].map(({ curve }) => curve) : []);
  const splines = [...def.splines].filter(([curve]) => curves.has(curve));
  return {
    ...{ id, kind, name, next },
    verts: [...def.verts].map(([v, [x, y, z]]) => [v, x, y, z]),
    edges: [...def.edges].map(([e, { a, b, soft, hidden, curve }]) => {
      // Soft and hidden together give 3. A plain edge 7 from 1 to 2 becomes [7, 1, 2]; one with a
      // curve gets its look even when that is 0, as the name must come fifth.
      const look = (soft ? 1 : 0) + (hidden ? 2 : 0);
      return curve ? [e, a, b, look, curve] : look ? [e, a, b, look] : [e, a, b];
    }),
    faces: [...def.faces].map(([f, { loops, color, hidden }]) => (hidden ? [f, loops, color ?? null, true] : color ? [f, loops, color] : [f, loops])),
    insts: [...def.insts],
    ...(splines.length > 0 && { splines }),
    ...(stands && { stands }),
    ...(fits && { fits }),
  };
}

const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
export const isColor = (value: unknown): value is string => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value);
export const isPoint = (value: unknown): value is Vec3 => Array.isArray(value) && value.length === 3 && value.every(isNumber);
export const isMatrix = (value: unknown): value is number[] => Array.isArray(value) && value.length === 16 && value.every(isNumber);

/// A short text without control characters, or an empty one.
export const cleanText = (value: unknown, longest = 120): string =>
  // eslint-disable-next-line no-control-regex
  typeof value === 'string' ? value.replace(/[\u0000-\u001f\u007f]+/g, ' ').trim().slice(0, longest) : '';

export function standing<D extends Def>(def: D, given: unknown): D {
  const stands = cleanStands(given);
  if (stands) def.stands = stands;
  return def;
}

/// Reads a definition. What doesn't fit together is refused, as a model with a part missing is not the model.
export function defFrom(given: unknown): Def {
  const fail = (): never => {
    throw new Refusal('m3d.model.damaged');
  };
  const record = (typeof given === 'object' && given !== null ? given : fail()) as Partial<Record<keyof StoredDef, unknown>>;
  // Looks at the rows alone; what they hold is for the loops below to check. A missing list is
  // refused like a wrong one, so even an empty `verts` must be there.
  const list = (value: unknown): unknown[][] => (Array.isArray(value) && value.every(Array.isArray) ? value : fail());
  if (typeof record.id !== 'string' || !/^(root|clip|d\d{1,16})$/.test(record.id)) fail();
  const id = record.id as string;
  // The root is read as a plain definition whatever its kind says. For others, any error in the
  // mesh, its modifiers or its lattice comes out as one refusal.
  if (record.kind === 'mesh' && id !== 'root') {
    try {
      const mesh = meshFromJSON(record.mesh, { isPaint });
      return standing(new MeshDef(id, cleanText(record.name), mesh, { mods: modsOf(record.mods), lattice: latticeOf(record.lattice, mesh) }), record.stands);
    } catch {
      throw new Refusal('m3d.model.a_mesh_is_wrong');
    }
  }
  const kind = id === 'root' ? 'root' : record.kind === 'component' ? 'component' : 'group';
  const def = standing(new Def(id, kind, cleanText(record.name)), record.stands);
  if (typeof record.fits === 'string' && /^d\d{1,16}$/.test(record.fits)) def.fits = record.fits;
  let most = 0;
  // Notes the highest id met, from which `next` is worked out at the end.
  const used = (each: unknown): number => {
    if (!isId(each)) return fail();
    most = Math.max(most, each);
    return each;
  };
  for (const [v, x, y, z] of list(record.verts)) {
    const p = [x, y, z];
    def.verts.set(used(v), isPoint(p) ? p : fail());
  }
  const known = (v: unknown): number => (isId(v) && def.verts.has(v) ? v : fail());
  for (const [e, a, b, look, curve] of list(record.edges)) {
    // with its own id, where `eAdd` would take a new one
    const next = def.next;
    // Lent for this one call and put back after it; the true value is set once all ids are known.
    def.next = used(e);
    const flags = isNumber(look) ? look : 0;
    eAdd(def, known(a), known(b), (flags & 1) > 0, typeof curve === 'string' ? cleanText(curve, 40) : undefined, (flags & 2) > 0);
    def.next = next;
  }
  for (const [f, loops, color, hidden] of list(record.faces)) {
    // a border of two corners encloses nothing, and nothing is lost with it
    const clean: Face['loops'] = list(loops).map((loop) => loop.map(known)).filter((loop) => loop.length > 2);
    // Skipped before `used`, so the id of such a face doesn't count towards `next`.
    if (!clean.length) continue;
    fAdd(def, clean, isPaint(color) ? color.toLowerCase() : undefined, hidden === true, used(f));
  }
  for (const [i, placement] of list(record.insts)) def.insts.set(used(i), cleanPlacement(placement) ?? fail());
  for (const [curve, given] of record.splines === undefined ? [] : list(record.splines)) {
    const { pts, closed, segs } = (typeof given === 'object' && given !== null ? given : {}) as Partial<Record<keyof Spline, unknown>>;
    // A spline that fails here is dropped, not refused. The name is cut to 40 as on the edges, so
    // that the two still match.
    if (typeof curve === 'string' && Array.isArray(pts) && pts.length > 1 && pts.every(isPoint) && isId(segs) && segs <= 100) def.splines.set(cleanText(curve, 40), { pts, closed: closed === true, segs });
  }
  // The number after the colon counts as used too: a curve named 'a:12' makes `next` at least 13.
  // A name without one counts as 0.
  for (const { curve } of def.edges.values()) most = Math.max(most, Number(curve?.split(':')[1]) || 0);
  // With 8 as the highest id, a stored 5 gives 9 and a stored 20 stays.
  def.next = Math.max(most + 1, isId(record.next) ? record.next : 1);
  return def;
}

/**
 * A placement needs its definition's id and a matrix; without them null makes `defFrom` refuse the
 * whole. The other fields are dropped one by one when wrong or empty.
 */
function cleanPlacement(given: unknown): Placement | null {
  if (typeof given !== 'object' || given === null) return null;
  const { def, m, name, color, tag, folder, hidden, secStyle, ifcClass, ifcStatus } = given as Record<keyof Placement, unknown>;
  if (typeof def !== 'string' || !isMatrix(m)) return null;
  const texts = Object.entries({ name, tag, folder, ifcClass: cleanClass(ifcClass), ifcStatus: cleanStatus(ifcStatus) }).flatMap(([key, value]) => (cleanText(value) ? [[key, cleanText(value)]] : []));
  return { def, m: [...m], ...Object.fromEntries(texts), ...(isColor(color) && { color: color.toLowerCase() }), ...(hidden === true && { hidden }), ...(isId(secStyle) && { secStyle }) };
}
