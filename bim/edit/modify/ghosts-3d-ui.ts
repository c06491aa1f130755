/// The edges of picked elements in the 3D view, drawn once more where a tool would put them. The edges are gathered
/// once; a move of the pointer only sets a matrix.

import { BufferAttribute, BufferGeometry, Group, LineBasicMaterial, LineSegments, Matrix4 } from 'three';
import { eachRun } from '../../model/bounds';
import type { Matrix } from '../../ifc/geometry/math';
import type { Viewer3D } from '../../view3d/viewer';

const MOST = 200; // copies that are shown

export class Ghosts3D {
  private readonly group = new Group();
  private readonly material = new LineBasicMaterial({ depthTest: false, transparent: true });
  private geometries: { geometry: BufferGeometry; matrix: Matrix4 }[] = [];

  constructor(private readonly viewer: Viewer3D) {
    this.group.name = 'moving';
    this.group.matrixAutoUpdate = false;
    viewer.scene.add(this.group);
  }

  /// Takes the edges of some elements.
  take(keys: ReadonlySet<number>): void {
    this.drop();
    for (const lines of this.viewer.edges) {
      const { edges } = lines.userData;
      if (!edges) continue;
      const found: Float32Array[] = [];
      eachRun(edges.ids, keys, (run) => found.push(edges.positions.subarray(edges.s0[run] * 6, (edges.s0[run] + edges.sn[run]) * 6)));
      if (!found.length) continue;
      const positions = new Float32Array(found.reduce((sum, { length }) => sum + length, 0));
      let at = 0;
      for (const part of found) {
        positions.set(part, at);
        at += part.length;
      }
      this.geometries.push({ geometry: new BufferGeometry().setAttribute('position', new BufferAttribute(positions, 3)), matrix: lines.parent?.matrixWorld ?? new Matrix4() });
    }
  }

  /// Shows them through each matrix, or not at all.
  show(matrices: readonly Matrix[]): void {
    if (!matrices.length && !this.group.children.length) return;
    this.material.color.copy(this.viewer.colors.pick);
    const wanted = this.geometries.flatMap(({ geometry, matrix }) => matrices.slice(0, MOST).map((motion) => ({ geometry, matrix: new Matrix4().fromArray(motion).multiply(matrix) })));
    while (this.group.children.length > wanted.length) this.group.remove(this.group.children[this.group.children.length - 1]);
    wanted.forEach(({ geometry, matrix }, i) => {
      let lines = this.group.children[i] as LineSegments | undefined;
      if (!lines) {
        lines = new LineSegments(geometry, this.material);
        lines.matrixAutoUpdate = false;
        lines.frustumCulled = false;
        lines.renderOrder = 10;
        this.group.add(lines);
      }
      lines.geometry = geometry;
      lines.matrix.copy(matrix);
      lines.matrixWorldNeedsUpdate = true;
    });
    this.viewer.render();
  }

  drop(): void {
    for (const { geometry } of this.geometries) geometry.dispose();
    this.geometries = [];
    if (!this.group.children.length) return;
    this.group.clear();
    this.viewer.render();
  }

  dispose(): void {
    this.drop();
    this.group.removeFromParent();
    this.material.dispose();
  }
}
