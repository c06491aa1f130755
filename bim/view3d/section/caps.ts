/// The filled cuts of the section: one cap per cutting plane. Its stencil is filled with what the plane cuts
/// through, and the cap's face is drawn where that is, clipped by the section's other planes. Lines in ink
/// go round each element that was cut.

import {
  AlwaysStencilFunc,
  BackSide,
  BufferAttribute,
  BufferGeometry,
  type Color,
  DecrementWrapStencilOp,
  DoubleSide,
  FrontSide,
  Group,
  IncrementWrapStencilOp,
  KeepStencilOp,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Matrix4,
  Mesh,
  MeshBasicMaterial,
  NotEqualStencilFunc,
  type Plane,
  Vector3,
  type WebGLRenderer,
} from 'three';
import { SOLID, type States } from '../../model/visibility';
import type { BatchMesh } from '../layers';
import { runBoxes } from '../pick/ray-batch';
import { capSpec, type ClipSpec } from './section';
import { newSlice, sliceBatch } from './slice';

/// The stencil bits that count; the highest one marks the selection.
const COUNT = 0x7f;

/// The cut is made this far out of what is kept, so that an element that only touches the plane has no cap
/// and the cap lies clear of faces in the plane.
const OUT = 2.5e-4; // m

interface CapColors {
  cap: Color;
  edge: Color;
}

interface Clipper {
  <T extends Material>(material: T, spec?: ClipSpec): T;
}

export class Caps {
  readonly group = new Group();
  private readonly stencils = [FrontSide, BackSide].map(
    (side) =>
      new MeshBasicMaterial({
        side,
        colorWrite: false,
        depthWrite: false,
        depthTest: false,
        stencilWrite: true,
        stencilWriteMask: COUNT,
        stencilFunc: AlwaysStencilFunc,
        stencilZPass: side === FrontSide ? IncrementWrapStencilOp : DecrementWrapStencilOp,
      }),
  );

  constructor(private readonly clipped: Clipper) {
    this.group.name = 'caps';
  }

  /// Builds the caps of groups of planes; each group is one cell of the section.
  build(planes: readonly Plane[], groups: number[][], meshes: readonly BatchMesh[], vis: States, colors: CapColors): void {
    this.clear();
    groups.forEach((group, cell) => {
      for (const index of group) this.cap(planes, groups, cell, index, meshes, vis, colors);
    });
  }

  paint({ cap, edge }: CapColors): void {
    for (const object of this.group.children as (Mesh | LineSegments)[]) {
      if (object.userData.cap) (object.material as MeshBasicMaterial).color.copy(cap);
      if (object.userData.rim) (object.material as LineBasicMaterial).color.copy(edge);
    }
  }

  /// The outlines of what a plane cuts, six numbers a segment.
  linesIn(plane: Plane): number[] {
    const lines: number[] = [];
    for (const { userData, geometry } of this.group.children as LineSegments[]) {
      if (userData.rim && userData.plane?.equals(plane)) for (const value of geometry.getAttribute('position').array) lines.push(value);
    }
    return lines;
  }

  clear(): void {
    for (const object of this.group.children as (Mesh | LineSegments)[]) {
      object.geometry.dispose();
      if (object.userData.cap || object.userData.rim) (object.material as Material).dispose();
    }
    this.group.clear();
  }

  dispose(): void {
    this.clear();
    for (const material of this.stencils) material.dispose();
  }

  private cap(planes: readonly Plane[], groups: number[][], cell: number, index: number, meshes: readonly BatchMesh[], vis: States, colors: CapColors): void {
    const plane = planes[index];
    const slice = newSlice();
    const inverse = new Matrix4();
    for (const mesh of meshes) {
      if (!mesh.visible || !mesh.parent?.visible || mesh.userData.space) continue;
      const { batch } = mesh.userData;
      const boxes = (mesh.userData.boxes ??= runBoxes(batch));
      const local = plane.clone().applyMatrix4(inverse.copy(mesh.matrixWorld).invert());
      const { normal, constant } = local;
      const lines = slice.lines.n;
      const fill = slice.fill.n;
      // the kept side is the one the renderer's plane points to; the cut's normal points out of it
      sliceBatch(batch, boxes, [-normal.x, -normal.y, -normal.z, constant + OUT], (key) => vis.state(key) === SOLID, slice);
      carry(slice.lines.room(0), lines, slice.lines.n, mesh.matrixWorld);
      carry(slice.fill.room(0), fill, slice.fill.n, mesh.matrixWorld);
    }
    if (!slice.lines.n) return;

    const { order, spec } = capSpec(groups, cell, index);
    const clip = order.map((at) => planes[at]);
    const place = this.group.children.length * 1e-4;
    const add = (object: Mesh | LineSegments, step: number) => {
      object.frustumCulled = false;
      object.matrixAutoUpdate = false;
      object.renderOrder = 0.1 + place + step * 1e-5;
      this.group.add(object);
      return object;
    };
    const turns = slice.fill.done();
    const fill = positioned(turns);
    this.stencils.forEach((material, step) => add(new Mesh(fill, material), step));

    const face = this.clipped(
      new MeshBasicMaterial({
        color: colors.cap,
        side: DoubleSide,
        stencilWrite: true,
        stencilWriteMask: 0,
        stencilFunc: NotEqualStencilFunc,
        stencilFuncMask: COUNT,
        stencilRef: 0,
        stencilFail: KeepStencilOp,
      }),
      spec,
    );
    face.clippingPlanes = clip;
    const cap = add(new Mesh(faceOver(turns, plane), face), 2);
    cap.userData.cap = true;
    cap.onAfterRender = (renderer: WebGLRenderer) => renderer.clearStencil();

    const ink = this.clipped(new LineBasicMaterial({ color: colors.edge }), spec);
    ink.clippingPlanes = clip;
    const rim = add(new LineSegments(positioned(slice.lines.done()), ink), 3);
    Object.assign(rim.userData, { rim: true, plane: plane.clone() });
  }
}

function positioned(positions: Float32Array): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  return geometry;
}

function carry(data: Float32Array, from: number, to: number, matrix: Matrix4): void {
  const point = new Vector3();
  for (let at = from; at < to; at += 3) point.fromArray(data, at).applyMatrix4(matrix).toArray(data, at);
}

/// A rectangle in the plane that covers some points.
function faceOver(points: Float32Array, { normal }: Plane): BufferGeometry {
  const across = new Vector3(Math.abs(normal.x) < 0.9 ? 1 : 0, Math.abs(normal.x) < 0.9 ? 0 : 1, 0).cross(normal).normalize();
  const up = normal.clone().cross(across);
  const point = new Vector3();
  const reach = { a0: Infinity, a1: -Infinity, u0: Infinity, u1: -Infinity };
  for (let at = 0; at < points.length; at += 3) {
    point.fromArray(points, at);
    const a = point.dot(across);
    const u = point.dot(up);
    reach.a0 = Math.min(reach.a0, a);
    reach.a1 = Math.max(reach.a1, a);
    reach.u0 = Math.min(reach.u0, u);
    reach.u1 = Math.max(reach.u1, u);
  }
  const level = point.dot(normal);
  const corner = (a: number, u: number) =>
    new Vector3().addScaledVector(across, a).addScaledVector(up, u).addScaledVector(normal, level).toArray();
  const [p, q, r, s] = [corner(reach.a0, reach.u0), corner(reach.a1, reach.u0), corner(reach.a1, reach.u1), corner(reach.a0, reach.u1)];
  return positioned(Float32Array.of(...p, ...q, ...r, ...p, ...r, ...s));
}
