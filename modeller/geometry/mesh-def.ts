/// A definition whose shape is a mesh. What is shown of it may be another one: the mesh with its modifiers, and with what
/// its cage does to that. Its vertices, edges and faces are a reading of the shown mesh, renewed after each edit, so that
/// whatever measures, draws or exports definitions finds it too. Nobody edits them: who changes the shape changes the mesh.

import { Def } from './def';
import { cageWay, type Lattice } from './lattice';
import { FL_HIDE, FL_SHARP, Mesh } from './mesh';
import { C_FFL, C_P } from './mesh-journal';
import { type Modifier, modified, type Surface, surfaceOf } from './modifiers';
import type { Vec3 } from './vec';

export interface MeshLook {
  mods?: readonly Modifier[];
  lattice?: Lattice | null;
}

export class MeshDef extends Def {
  mods: readonly Modifier[];
  lattice: Lattice | null;
  tooFine: readonly number[] = []; // modifiers that would make too many triangles, and don't count
  private made: { of: string; mods: readonly Modifier[]; lattice: Lattice | null; surface: Surface; mesh: Mesh } | null = null;
  private read: { mesh: Mesh; topo: number } | null = null;

  constructor(
    id: string,
    name: string,
    readonly mesh: Mesh,
    { mods = [], lattice = null }: MeshLook = {},
  ) {
    super(id, 'mesh', name || 'Mesh');
    this.mods = mods;
    this.lattice = lattice;
    this.renew();
  }

  /// The mesh as it is to be seen, also within an open edit.
  get shown(): Mesh {
    const { mesh, mods, lattice } = this;
    if (!mods.some(({ off }) => !off) && !lattice?.moved.length) {
      [this.made, this.tooFine] = [null, []];
      return mesh;
    }
    const of = [mesh.v, mesh.live, mesh.topo, mesh.liveTopo].join();
    const { made } = this;
    if (made?.of === of && made.mods === mods && made.lattice === lattice) return made.mesh;
    const { surface, tooFine } = modified(surfaceOf(mesh), mods);
    this.tooFine = tooFine;
    if (lattice?.moved.length) {
      const points = surface.points.slice();
      for (let i = 0; i < points.length; i += 3) cageWay(lattice, surface.points.subarray(i, i + 3)).forEach((by, k) => (points[i + k] += by));
      surface.points = points;
    }
    const shown = made && follows(made.mesh, made.surface, surface) ? made.mesh : meshFrom(surface, mesh.paints);
    this.made = { of, mods, lattice, surface, mesh: shown };
    return shown;
  }

  /// Gives the place in the mesh that each corner of the shown one comes from.
  rests(): (h: number) => Vec3 {
    const { shown, mesh } = this;
    if (shown === mesh) return (h) => mesh.pos(mesh.hV[h]);
    const { rest, corners } = this.made!.surface;
    return (h) => {
      const v = corners[h] * 3;
      return [rest[v], rest[v + 1], rest[v + 2]];
    };
  }

  /// After the mesh changed. Ids are the slots of the shown mesh, counted from 1.
  renew(): void {
    const { shown, verts, edges, faces } = this;
    const moved = this.read?.mesh === shown && this.read.topo === shown.topo;
    this.rev++;
    if (!moved) for (const list of [verts, edges, faces]) list.clear();
    for (let v = 0; v < shown.nv; v++) if (shown.vHe[v] >= 0) verts.set(v + 1, shown.pos(v));
    if (moved) return;
    this.read = { mesh: shown, topo: shown.topo };
    this.reindex();
    for (let h = 0; h < shown.nh; h++) {
      if (!shown.isEdge(h)) continue;
      const soft = shown.hTw[h] >= 0 && !(shown.hFl[h] & FL_SHARP);
      edges.set(h + 1, { a: shown.hV[h] + 1, b: shown.head(h) + 1, ...(soft && { soft }) });
    }
    for (let f = 0; f < shown.nf; f++) {
      if (shown.faceDead(f)) continue;
      const color = shown.paints[shown.fP[f]];
      faces.set(f + 1, { loops: [shown.faceVerts(f).map((v) => v + 1)], ...(color && { color }), ...(shown.fFl[f] & FL_HIDE && { hidden: true as const }) });
    }
  }
}

export function meshFrom({ points, sizes, corners, paints, hidden, sharp }: Surface, colours: readonly string[]): Mesh {
  const mesh = new Mesh();
  mesh.paints.push(...colours);
  mesh._bulk(points, points.length / 3, sizes, corners, (f) => paints[f], (i) => sharp[i] > 0);
  hidden.forEach((each, f) => each && mesh._w(C_FFL, f, FL_HIDE));
  return mesh;
}

/// Moves the points of a mesh to those of a surface with the same faces. False when it has others.
function follows(mesh: Mesh, before: Surface, now: Surface): boolean {
  for (const key of ['corners', 'sizes', 'paints', 'hidden', 'sharp'] as const) {
    const [a, b] = [before[key], now[key]];
    if (a.length !== b.length) return false;
    for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  }
  // by corners, as points where faces only touch were made several
  for (let h = 0; h < now.corners.length; h++) {
    for (let k = 0; k < 3; k++) {
      const [i, value] = [mesh.hV[h] * 3 + k, now.points[now.corners[h] * 3 + k]];
      if (mesh.P[i] !== value) mesh._w(C_P, i, value);
    }
  }
  return true;
}
