/// Meshes within the document. The history never holds a mesh: it names one and its state, and the mesh keeps the way
/// between its states.

import { Refusal } from '../../base/refusal';
import { addFaces, type Triangle } from '../exchange/flat-faces';
import { type Def, newell, pointOf, vAdd } from '../geometry/def';
import { LIMITS, type Mesh } from '../geometry/mesh';
import { MeshDef, meshFrom, type MeshLook } from '../geometry/mesh-def';
import { C_FP } from '../geometry/mesh-journal';
import { type Drawn, meshOf, refine, sideFor } from '../geometry/mesh-shape';
import { FINEST, modified, surfaceOf } from '../geometry/modifiers';
import { imagePaintFit, onFace, readPicture } from '../geometry/paint';
import { dot, IDENT, length, sub, unit } from '../geometry/vec';
import type { Model, Snap } from './model';
import type { MeshRef } from './stored';

function meshDef(model: Model, id: string): MeshDef {
  const def = model.def(id);
  if (!(def instanceof MeshDef)) throw new Refusal('m3d.mesh.not_a_mesh');
  return def;
}

/// Runs an edit in a record of the mesh. What throws leaves the mesh as it was.
function recorded<T>(def: MeshDef, work: (mesh: Mesh, def: MeshDef) => T): T {
  const { mesh } = def;
  mesh.begin();
  try {
    const result = work(mesh, def);
    mesh.end();
    return result;
  } catch (error) {
    mesh.cancel();
    throw error;
  } finally {
    def.renew();
  }
}

/// One edit as one undo step.
export function meshEdit<T>(model: Model, id: string, label: string, work: (mesh: Mesh, def: MeshDef) => T): T {
  meshDef(model, id);
  return model.change(label, () => recorded(meshDef(model, id), work), [id]);
}

/// One frame of the open preview, from where that began.
export const meshPreview = <T>(model: Model, id: string, work: (mesh: Mesh, def: MeshDef) => T): T | undefined => model.preview(() => recorded(meshDef(model, id), work), [id]);

/// Gives a mesh more points while it looks the same. One that is shown rounded takes a step of that over. Within the
/// caller's step.
export function finerMesh(model: Model, id: string): void {
  const def = meshDef(model, id);
  const { mesh, mods, lattice } = def;
  const { tris, area } = mesh.info();
  if (tris * 4 > FINEST) throw new Refusal('m3d.mesh.too_fine', { n: FINEST });
  const first = mods.findIndex(({ off }) => !off);
  const round = mods[first]?.kind === 'round' ? mods[first] : null;
  let finer: Mesh;
  if (round) finer = meshFrom(modified(surfaceOf(mesh), [{ ...round, values: { ...round.values, times: 1 } }]).surface, mesh.paints);
  else refine((finer = mesh.clone()), sideFor(area, tris * 3));
  const left = mods.flatMap((mod, i) => (i !== first || !round ? [mod] : round.values.times > 1 ? [{ ...mod, values: { ...mod.values, times: round.values.times - 1 } }] : []));
  replaceMesh(model, def, finer, { mods: left, lattice });
}

/// Puts another mesh in the place of a definition's.
function replaceMesh(model: Model, { id, name, stands }: MeshDef, mesh: Mesh, look?: MeshLook): void {
  const made = new MeshDef(id, name, mesh, look);
  made.stands = stands;
  model.defs.set(id, made);
}

/// The paint of each shown face, with a picture as it lies there: modifiers take it along.
function paintsShown(def: MeshDef): (f: number) => string | undefined {
  const { shown, mesh } = def;
  const rest = def.rests();
  return (f) => {
    const paint = shown.paints[shown.fP[f]];
    const picture = shown === mesh ? null : readPicture(paint);
    if (!picture) return paint;
    const corners = shown.faceCorners(f);
    const places = corners.map(rest);
    const n = newell(places);
    const { u, v } = length(n) ? onFace(picture, unit(n)) : picture;
    const uvs = places.map((p) => [u, v].map((row) => dot([row[0], row[1], row[2]], p) + row[3]) as [number, number]);
    return imagePaintFit(picture.id, corners.map((h) => shown.pos(shown.hV[h])), uvs, shown.faceNormal(f), picture.avg) ?? paint;
  };
}

/// Makes what is shown of a mesh the mesh itself. Within the caller's step.
export function settleMesh(model: Model, id: string): void {
  const def = meshDef(model, id);
  const { shown } = def;
  const mesh = shown.clone();
  if (shown !== def.mesh && mesh.paints.some((paint) => readPicture(paint))) {
    const paintOf = paintsShown(def);
    const known = new Map<string | undefined, number>();
    for (let f = 0; f < mesh.nf && known.size < LIMITS.paints / 2; f++) {
      if (mesh.faceDead(f)) continue;
      const paint = paintOf(f);
      if (!known.has(paint)) known.set(paint, mesh.paintIndex(paint));
      mesh._w(C_FP, f, known.get(paint)!);
    }
  }
  replaceMesh(model, def, mesh);
}

export interface Stroke {
  dab<T>(work: (mesh: Mesh, def: MeshDef) => T): T | undefined;
  end(label: string): void;
  cancel(): void;
}

/// Many edits under the pointer that become one undo step.
export function meshStroke(model: Model, id: string): Stroke {
  const def = meshDef(model, id);
  const { mesh, mods, lattice } = def;
  const before = model.snap();
  mesh.begin();
  let open = true;
  let reshaped = false;
  const shown = () => {
    def.rev++;
    model.version++;
  };
  return {
    dab(work) {
      if (!open) return undefined;
      try {
        return work(mesh, def);
      } finally {
        mesh.live++;
        if (mesh.reshaped && !reshaped) {
          reshaped = true;
          mesh.liveTopo++;
        }
        shown();
      }
    },
    end(label) {
      if (!open) return;
      open = false;
      mesh.end();
      def.renew();
      model.push(label, before);
    },
    cancel() {
      if (!open) return;
      open = false;
      mesh.cancel();
      [def.mods, def.lattice] = [mods, lattice];
      // views must not keep what was cancelled
      mesh.live++;
      if (reshaped) mesh.liveTopo++;
      def.renew();
      shown();
    },
  };
}

/// Turns what a placement shows, with all that lies in it, into a mesh for all its copies. Within the caller's step.
export function toMesh(model: Model, holder: Def, iid: number): { def: string; loose: number; dropped: number } {
  const source = model.def(holder.insts.get(iid)?.def ?? '');
  if (!source || source.id === 'root') throw new Refusal('m3d.mesh.pick_a_group');
  if (source instanceof MeshDef) return { def: source.id, loose: 0, dropped: 0 };
  const drawn: Drawn[] = [];
  model.walk((def, m, _path, paint) => void drawn.push({ def, m, paint }), source, IDENT);
  const { mesh, loose, dropped } = meshOf(drawn);
  if (!mesh.nf) throw new Refusal('m3d.mesh.no_faces');
  const made = newMeshDef(model, mesh, source.name);
  made.stands = source.stands;
  replaceAll(model, source.id, made.id);
  return { def: made.id, loose, dropped };
}

/// Triangles of what was drawn and is about to be bent.
export const BENDABLE = 4000;

/// The mesh of a placement. What was drawn becomes one of about so many triangles. Within the caller's step.
export function ensureMesh(model: Model, holder: Def, iid: number, triangles: number): MeshDef {
  const drawn = !(model.def(holder.insts.get(iid)?.def ?? '') instanceof MeshDef);
  const def = model.def(toMesh(model, holder, iid).def) as MeshDef;
  if (drawn && triangles) {
    refine(def.mesh, sideFor(def.mesh.info().area, triangles));
    def.mesh.topo++;
    def.renew();
  }
  return def;
}

export function newMeshDef(model: Model, mesh: Mesh, name: string): MeshDef {
  const def = new MeshDef(model.newDef('mesh').id, name, mesh);
  model.defs.set(def.id, def);
  return def;
}

/// Turns a mesh back into faces to draw on: flat parts become one face. Within the caller's step.
export function fromMesh(model: Model, id: string): string {
  const source = meshDef(model, id);
  const count = [...model.defs.values()].reduce((sum, def) => sum + [...def.insts.values()].filter((inst) => inst.def === id).length, 0);
  const def = model.newDef(count > 1 ? 'component' : 'group', source.name);
  const { shown: mesh } = source;
  const corners = new Map([...source.verts].map(([v, p]) => [v, vAdd(def, p)]));
  const { n, tri } = mesh.triangulate({ hidden: true });
  const at = (i: number) => corners.get(mesh.hV[tri[i]] + 1)!;
  const paintOf = paintsShown(source);
  addFaces(def, Array.from({ length: n }, (_, i): Triangle => ({ loop: [at(i * 3), at(i * 3 + 1), at(i * 3 + 2)], color: paintOf(mesh.hF[tri[i * 3]]) })));
  // an edge may be made of several that ran in a line
  const ways = new Map<number, { to: number; soft: boolean }[]>();
  for (const { a, b, soft } of source.edges.values()) {
    for (const [from, to] of [[a, b], [b, a]]) {
      const own = ways.get(corners.get(from)!) ?? [];
      ways.set(corners.get(from)!, own);
      own.push({ to, soft: !!soft });
    }
  }
  for (const edge of def.edges.values()) {
    const at = pointOf(def, edge.a);
    const along = unit(sub(pointOf(def, edge.b), at));
    const found = (ways.get(edge.a) ?? []).map(({ to, soft }) => ({ soft, near: dot(along, unit(sub(pointOf(source, to), at))) })).sort((p, q) => q.near - p.near)[0];
    if (found?.soft) edge.soft = true;
  }
  def.stands = source.stands;
  replaceAll(model, id, def.id);
  return def.id;
}

function replaceAll(model: Model, from: string, to: string): void {
  for (const def of model.defs.values()) {
    for (const inst of def.insts.values()) {
      if (inst.def !== from) continue;
      inst.def = to;
      def.rev++;
    }
  }
  model.purge();
}

const named = new WeakMap<Snap, MeshRef[]>();

/// The meshes that a copy names, found once for each.
function namedBy(snap: Snap): MeshRef[] {
  let found = named.get(snap);
  if (!found) {
    // the kind stands behind the id
    found = snap.parts.flatMap(([, text]) => (text.startsWith('"kind":"mesh"', text.indexOf(',') + 1) ? [(JSON.parse(text) as { mesh: MeshRef }).mesh] : []));
    named.set(snap, found);
  }
  return found;
}

/// Lets go of the meshes, and of their states, that neither the model nor its history names.
export function gcMeshes(model: Model): void {
  if (!model.meshes.size) return;
  const needed = new Map<string, Set<number>>();
  const need = (uid: string, state: number) => needed.set(uid, (needed.get(uid) ?? new Set()).add(state));
  for (const def of model.defs.values()) if (def instanceof MeshDef) need(def.mesh.uid, def.mesh.v);
  for (const { b, a } of [...model.undoStack, ...model.redoStack]) for (const snap of [b, a]) for (const { ref, v } of namedBy(snap)) need(ref, v);
  for (const [uid, mesh] of model.meshes) {
    if (mesh.recording) continue;
    const states = needed.get(uid);
    if (states) mesh.gc(states);
    else model.meshes.delete(uid);
  }
}
