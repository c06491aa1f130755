/// A definition whose shape is a mesh. Its vertices, edges and faces are a reading of the mesh, renewed after each edit, so
/// that whatever measures, draws or exports definitions finds it too. Nobody edits them: who changes the shape changes
/// the mesh.

import { Def } from './def';
import { FL_HIDE, FL_SHARP, type Mesh } from './mesh';

export class MeshDef extends Def {
  private topo = -1;

  constructor(
    id: string,
    name: string,
    readonly mesh: Mesh,
  ) {
    super(id, 'mesh', name || 'Mesh');
    this.renew();
  }

  /// After the mesh changed. Ids are its slots, counted from 1.
  renew(): void {
    const { mesh, verts, edges, faces } = this;
    const moved = this.topo === mesh.topo;
    this.rev++;
    if (!moved) for (const list of [verts, edges, faces]) list.clear();
    for (let v = 0; v < mesh.nv; v++) if (mesh.vHe[v] >= 0) verts.set(v + 1, mesh.pos(v));
    if (moved) return;
    this.topo = mesh.topo;
    this.reindex();
    for (let h = 0; h < mesh.nh; h++) {
      if (!mesh.isEdge(h)) continue;
      const soft = mesh.hTw[h] >= 0 && !(mesh.hFl[h] & FL_SHARP);
      edges.set(h + 1, { a: mesh.hV[h] + 1, b: mesh.head(h) + 1, ...(soft && { soft }) });
    }
    for (let f = 0; f < mesh.nf; f++) {
      if (mesh.faceDead(f)) continue;
      const color = mesh.paints[mesh.fP[f]];
      faces.set(f + 1, { loops: [mesh.faceVerts(f).map((v) => v + 1)], ...(color && { color }), ...(mesh.fFl[f] & FL_HIDE && { hidden: true as const }) });
    }
  }
}
