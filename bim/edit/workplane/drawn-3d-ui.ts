/// Model lines in the 3D view, and while somebody works on planes also the reference planes and the work plane itself.

import { BufferAttribute, BufferGeometry, Group, LineBasicMaterial, LineSegments } from 'three';
import { fromPlane, type Frame, type Vector } from '../../../base/plane-frame';
import { apply } from '../../ifc/geometry/math';
import type { Viewer3D } from '../../view3d/viewer';
import type { PlanSpace } from '../../plan/plan-space';
import { cornersOfRef, curvePoints, type ModelLine, type RefPlane } from './plane-records';

/**
 * A rectangle along a plane's own axes, from u0, v0 to u1, v1, in the units of the frame's
 * coordinates.
 */
export interface Extent {
  u0: number;
  v0: number;
  u1: number;
  v1: number;
}

const GRID = 10; // fields along each side of the work plane

/**
 * LineSegments joins points in separate pairs, so each corner is followed by the next one and the
 * last pair leads back to the first corner. Four corners give eight points.
 */
const ringOf = (points: readonly Vector[]): Vector[] => points.flatMap((p, i) => [p, points[(i + 1) % points.length]]);

export class DrawnIn3D {
  private readonly group = new Group();
  private readonly ink = new LineBasicMaterial();
  private readonly plane = new LineBasicMaterial({ transparent: true, opacity: 0.55 });
  private readonly grid = new LineBasicMaterial({ transparent: true, opacity: 0.25 });
  /**
   * The order is that of the lists in `show`, which match them by index: model lines, outlines,
   * raster.
   */
  private readonly lines = [this.ink, this.plane, this.grid].map((material) => new LineSegments(new BufferGeometry(), material));

  constructor(private readonly viewer: Viewer3D) {
    this.group.name = 'work planes';
    for (const each of this.lines) each.frustumCulled = false;
    this.group.add(...this.lines);
    viewer.scene.add(this.group);
  }

  /**
   * Replaces everything drawn before. Without a space nothing can be placed in the viewer, so all
   * three buffers become empty and invisible.
   */
  show(space: PlanSpace | null, { lines, refs, work }: { lines: readonly ModelLine[]; refs: readonly RefPlane[]; work: { frame: Frame; extent: Extent } | null }): void {
    this.ink.color.copy(this.viewer.colors.edge);
    this.plane.color.copy(this.viewer.colors.pick);
    this.grid.color.copy(this.viewer.colors.pick);
    const drawn = lines.flatMap((line) => {
      const points = curvePoints(line).map(([u, v]) => fromPlane(line.frame, u, v));
      // After the slice, index i of p belongs to the point before it, so three points give the
      // pairs 0-1 and 1-2.
      return points.slice(1).flatMap((p, i) => [points[i], p]);
    });
    const planes = refs.flatMap((ref) => ringOf(cornersOfRef(ref)));
    const raster: Vector[] = [];
    if (work) {
      const { frame, extent: { u0, v0, u1, v1 } } = work;
      const at = (s: number, t: number) => fromPlane(frame, u0 + (u1 - u0) * s, v0 + (v1 - v0) * t);
      planes.push(...ringOf([at(0, 0), at(1, 0), at(1, 1), at(0, 1)]));
      // Only the nine inner divisions in each direction, at 0.1 to 0.9, as the ring above already
      // draws the edges.
      for (let i = 1; i < GRID; i++) raster.push(at(i / GRID, 0), at(i / GRID, 1), at(0, i / GRID), at(1, i / GRID));
    }
    // Has to be read before the geometries are replaced. Otherwise clearing a filled view wouldn't
    // render, and the old lines would stay on screen.
    const before = this.lines.some(({ geometry }) => geometry.attributes.position?.count);
    [drawn, planes, raster].forEach((points, i) => {
      const positions = space ? points.flatMap((p) => apply(space.toViewer, ...(p as [number, number, number]))) : [];
      // Three.js frees the buffers of a replaced geometry only when it is told to.
      this.lines[i].geometry.dispose();
      this.lines[i].geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(Float32Array.from(positions), 3));
      this.lines[i].visible = positions.length > 0;
    });
    if (before || drawn.length || planes.length) this.viewer.render();
  }

  dispose(): void {
    for (const { geometry } of this.lines) geometry.dispose();
    for (const material of [this.ink, this.plane, this.grid]) material.dispose();
    this.group.removeFromParent();
  }
}
