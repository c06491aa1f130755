/// The edges of elements in the 3D view, drawn once more where a tool would put them. The edges are gathered once, also
/// of elements that are gone by then; a move of the pointer only sets a matrix.

import { BufferAttribute, BufferGeometry, Group, LineBasicMaterial, LineSegments, Matrix4 } from 'three';
import { eachRun } from '../../model/bounds';
import { mul } from '../../ifc/geometry/math';
import type { Viewer3D } from '../../view3d/viewer';
import { planMatrix } from '../../model/moving/matrices';
import type { Motion } from '../../model/moving/motions';
import type { PlanSpace } from '../../plan/plan-space';

/**
 * Draws copies of element edges in the 3D scene while a tool is at work. The edges of the wanted
 * keys are cut out of the viewer's buffers and paired with a matrix into the plan; take turns them
 * into geometries, and show places each geometry once for each motion. So take has to come before
 * show, which only sets matrices on what is at hand.
 */
const MOST = 200; // copies that are shown

/// Edges in the plan that they were gathered in.
export interface PlanEdges {
  positions: Float32Array;
  matrix: Matrix4;
}

export function edgesOf(viewer: Viewer3D, keys: ReadonlySet<number>, { fromViewer }: PlanSpace): PlanEdges[] {
  return viewer.edges.flatMap((lines) => {
    const { edges } = lines.userData;
    if (!edges) return [];
    const found: Float32Array[] = [];
    // A segment is six numbers, two points of three: a run with s0 = 10 and sn = 4 covers numbers
    // 60 to 83. subarray is only a view on the viewer's buffer; the copy made below is what
    // outlives it.
    eachRun(edges.ids, keys, (run) => found.push(edges.positions.subarray(edges.s0[run] * 6, (edges.s0[run] + edges.sn[run]) * 6)));
    if (!found.length) return [];
    const positions = new Float32Array(found.reduce((sum, { length }) => sum + length, 0));
    let at = 0;
    for (const part of found) {
      positions.set(part, at);
      at += part.length;
    }
    // Read from right to left: the lines' own matrix leads into the viewer's world, then
    // fromViewer into the plan.
    return [{ positions, matrix: new Matrix4().fromArray(fromViewer).multiply(lines.matrixWorld) }];
  });
}

export class Ghosts3D {
  private readonly group = new Group();
  private readonly material = new LineBasicMaterial({ depthTest: false, transparent: true });
  private geometries: { geometry: BufferGeometry; matrix: Matrix4 }[] = [];

  constructor(private readonly viewer: Viewer3D) {
    this.group.name = 'moving';
    this.group.matrixAutoUpdate = false;
    viewer.scene.add(this.group);
  }

  take(edges: readonly PlanEdges[]): void {
    this.drop();
    this.geometries = edges.map(({ positions, matrix }) => ({ geometry: new BufferGeometry().setAttribute('position', new BufferAttribute(positions, 3)), matrix }));
  }

  /// Shows them as each motion leaves them, or not at all.
  show(motions: readonly Motion[], space: PlanSpace | null): void {
    // With nothing to show and nothing shown, a pointer move costs no render.
    if (!motions.length && !this.group.children.length) return;
    this.material.color.copy(this.viewer.colors.pick);
    // Motions are given in the plan, so each is applied there first and then led back to the
    // viewer. Those past MOST are left out.
    const ways = space ? motions.slice(0, MOST).map((motion) => new Matrix4().fromArray(mul(space.toViewer, planMatrix(motion)))) : [];
    // One line object for each pair: 3 geometries and 4 motions make 12.
    const wanted = this.geometries.flatMap(({ geometry, matrix }) => ways.map((way) => ({ geometry, matrix: way.clone().multiply(matrix) })));
    // Line objects are used again from one call to the next; only the surplus goes, from the end,
    // so the indices below still fit.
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
      // With matrixAutoUpdate off, three.js doesn't notice a matrix set by hand unless it is told.
      lines.matrixWorldNeedsUpdate = true;
    });
    this.viewer.render();
  }

  drop(): void {
    // Removing a line from the scene doesn't free its buffers on the graphics card; the geometry
    // has to be disposed of itself.
    for (const { geometry } of this.geometries) geometry.dispose();
    this.geometries = [];
    if (!this.group.children.length) return;
    this.group.clear();
    this.viewer.render();
  }

  dispose(): void {
    this.drop();
    this.group.removeFromParent();
    // Freed here and not in drop, because take calls drop and goes on using the same material.
    this.material.dispose();
  }
}
