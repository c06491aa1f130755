/// Marks drawn over the model: measured lines, points and faces, and the outline of what is being placed.

import { BufferAttribute, BufferGeometry, type Color, DoubleSide, Group, LineBasicMaterial, LineSegments, Mesh, MeshBasicMaterial, Points, Vector3 } from 'three';
import { LineMaterial } from 'three/examples/jsm/lines/LineMaterial.js';
import { LineSegments2 } from 'three/examples/jsm/lines/LineSegments2.js';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import { dotMaterial } from './materials';
import type { Point3 } from './measure/measure';

/**
 * One full set of marks: a kind left out of a call to `show` disappears from the picture.
 */
export interface Marks {
  lines?: readonly (readonly [Point3, Point3])[];
  points?: readonly Point3[];
  faces?: readonly (readonly number[])[]; // triangles, nine numbers each
  hover?: { point: Point3 } | null;
}

const WIDTH = 2; // px
const HALO = 2; // px at either side

export class Overlay {
  readonly group = new Group();
  private readonly stroke = new LineMaterial({ linewidth: WIDTH, depthTest: false, transparent: true });
  /**
   * Lies under the stroke and is 2 + 2 * 2 = 6 px wide, which leaves 2 px showing at either side.
   */
  private readonly halo = new LineMaterial({ linewidth: WIDTH + 2 * HALO, depthTest: false, transparent: true, opacity: 0.85 });
  private readonly line = new LineBasicMaterial({ depthTest: false, transparent: true });
  private readonly face = new MeshBasicMaterial({ depthTest: false, transparent: true, opacity: 0.28, side: DoubleSide });
  private readonly dot = dotMaterial();
  private readonly marks = new Group();
  private readonly ghost = new LineSegments(new BufferGeometry(), this.line);

  constructor() {
    this.group.name = 'marks';
    this.ghost.visible = false;
    this.group.add(this.marks, this.ghost);
    // The outline's corners change in place, so a bounding sphere kept from earlier ones must not
    // decide whether it is drawn.
    this.ghost.frustumCulled = false;
    this.ghost.renderOrder = 10;
  }

  /// `halo` goes round the lines, so that they read on a model of any colour.
  paint(color: Color, halo: Color): void {
    for (const material of [this.line, this.stroke, this.face, this.dot]) material.color.copy(color);
    this.halo.color.copy(halo);
  }

  /**
   * Replaces all earlier marks but leaves the ghost alone; an empty object just wipes them. Depth
   * is not tested, so the order of adding decides what covers what: faces, halo, stroke, then
   * dots.
   */
  show({ lines = [], points = [], faces = [], hover }: Marks): void {
    this.clear();
    const triangles = faces.flat();
    if (triangles.length) this.add(new Mesh(positioned(triangles), this.face));
    if (lines.length) {
      const geometry = new LineSegmentsGeometry().setPositions(lines.flat(2));
      // Both objects share one geometry; the halo has to be added first, or it would cover the
      // stroke.
      for (const material of [this.halo, this.stroke]) this.add(new LineSegments2(geometry, material));
    }
    const dots = [...points, ...(hover ? [hover.point] : [])];
    if (!dots.length) return;
    // The hovered point is last in `dots`: two points and a hover give sizes 8, 8, 11.
    const sizes = dots.map((_, at) => (hover && at === dots.length - 1 ? 11 : 8));
    const geometry = positioned(dots.flat());
    geometry.setAttribute('dotSize', new BufferAttribute(Float32Array.from(sizes), 1));
    this.add(new Points(geometry, this.dot));
  }

  /// Outlines an upright box by its eight corners, in whatever order they come.
  showGhost(corners: readonly (readonly number[])[] | null): void {
    // Null, or any count but eight, hides the outline and keeps its old geometry.
    this.ghost.visible = corners?.length === 8;
    if (!corners || !this.ghost.visible) return;
    const middle = [0, 1, 2].map((axis) => corners.reduce((sum, corner) => sum + corner[axis], 0) / 8);
    const round = (corner: readonly number[]) => Math.atan2(corner[2] - middle[2], corner[0] - middle[0]);
    const byHeight = [...corners].sort((a, b) => a[1] - b[1]);
    // The four lowest corners make the bottom ring. Sorting both rings by angle round the same
    // middle makes neighbours adjacent and puts each top corner at the index of the one below it.
    const rings = [byHeight.slice(0, 4), byHeight.slice(4)].map((ring) => ring.sort((a, b) => round(a) - round(b)));
    // Each turn gives a bottom, a top and an upright edge, so four turns give 12 edges as 24
    // points; at 3, `next` wraps to 0.
    const edges = [0, 1, 2, 3].flatMap((at) => {
      const next = (at + 1) % 4;
      return [rings[0][at], rings[0][next], rings[1][at], rings[1][next], rings[0][at], rings[1][at]];
    });
    this.ghost.geometry.setFromPoints(edges.map((corner) => new Vector3().fromArray(corner)));
  }

  /**
   * Materials are freed only here, as every `show` uses them again. The group stays in its parent.
   */
  dispose(): void {
    this.clear();
    this.ghost.geometry.dispose();
    for (const material of [this.line, this.stroke, this.halo, this.face, this.dot]) material.dispose();
  }

  private add(object: Mesh | LineSegments | Points): void {
    object.frustumCulled = false;
    // Counted before the object joins: the first mark gets 10, the next 11.
    object.renderOrder = 10 + this.marks.children.length; // in the order in which they come
    this.marks.add(object);
  }

  private clear(): void {
    // Geometries are made anew by each `show`, so they must be freed while the children can still
    // be listed.
    for (const object of this.marks.children as Mesh[]) object.geometry.dispose();
    this.marks.clear();
  }
}

function positioned(numbers: readonly number[]): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(Float32Array.from(numbers), 3));
  return geometry;
}
