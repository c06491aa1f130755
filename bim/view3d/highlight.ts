/// What is selected, drawn in the accent over the model: a tint on the faces that can be seen, and thin
/// lines where something stands in front. What the pointer is over has a breath of it, and its visible edges. Both
/// borrow the corners of the batches and cost what they show.

import {
  BufferAttribute,
  BufferGeometry,
  type Color,
  DoubleSide,
  GreaterDepth,
  Group,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Matrix4,
  Mesh,
  MeshLambertMaterial,
  NotEqualStencilFunc,
  ReplaceStencilOp,
} from 'three';
import { eachRun } from '../model/bounds';
import { GHOST, HIDDEN, type States } from '../model/visibility';
import type { BatchMesh, EdgeLines } from './layers';

/// The bit of the stencil that marks the selected faces, where no line from behind may show.
const FACES = 0x80;

/// Outlines behind other things help to find a few elements; for very many they are noise.
const MOST_OUTLINES = 200_000; // segments

export class Highlight {
  readonly group = new Group();
  private readonly faces: MeshLambertMaterial;
  private readonly veil: MeshLambertMaterial; // on what is ghosted: what stands in it stays in sight
  private readonly lines: LineBasicMaterial;

  constructor(clipped: <T extends Material>(material: T) => T, private readonly hovering = false) {
    this.group.name = 'highlight';
    if (hovering) {
      const plain = { transparent: true, depthWrite: false };
      this.faces = clipped(new MeshLambertMaterial({ ...plain, side: DoubleSide, opacity: 0.16, emissiveIntensity: 0.35, forceSinglePass: true, polygonOffset: true, polygonOffsetFactor: 0.3 }));
      this.veil = this.faces;
      this.lines = clipped(new LineBasicMaterial(plain));
      return;
    }
    this.faces = clipped(
      new MeshLambertMaterial({
        side: DoubleSide,
        transparent: true,
        opacity: 0.78,
        emissiveIntensity: 0.35, // stays the accent in the shade
        depthWrite: false,
        forceSinglePass: true,
        polygonOffset: true,
        polygonOffsetFactor: 0.3, // between the faces and the lines on them
        polygonOffsetUnits: 0,
        stencilWrite: true,
        stencilWriteMask: FACES,
        stencilRef: FACES,
        stencilZPass: ReplaceStencilOp,
      }),
    );
    this.veil = clipped(new MeshLambertMaterial({ side: DoubleSide, transparent: true, opacity: 0.14, emissiveIntensity: 0.35, depthWrite: false, forceSinglePass: true }));
    this.lines = clipped(
      new LineBasicMaterial({
        transparent: true,
        opacity: 0.45,
        depthWrite: false,
        depthFunc: GreaterDepth,
        stencilWrite: true,
        stencilWriteMask: 0,
        stencilFunc: NotEqualStencilFunc,
        stencilFuncMask: FACES,
        stencilRef: FACES,
      }),
    );
  }

  paint(color: Color): void {
    for (const { color: own, emissive } of [this.faces, this.veil]) {
      own.copy(color);
      emissive.copy(color);
    }
    this.lines.color.copy(color);
  }

  show(keys: ReadonlySet<number>, vis: States, meshes: BatchMesh[], edges: EdgeLines[]): void {
    this.clear();
    if (!keys.size) return;
    const shown = (key: number) => vis.state(key) !== HIDDEN;
    for (const mesh of meshes) {
      if (!mesh.visible || !mesh.parent?.visible) continue;
      const { batch } = mesh.userData;
      const [solid, ghosted]: Uint32Array[][] = [[], []];
      eachRun(batch.elems.ids, keys, (run, key) => {
        const start = batch.elems.t0[run] * 3;
        if (shown(key)) (vis.state(key) === GHOST ? ghosted : solid).push(batch.indices.subarray(start, start + batch.elems.tn[run] * 3));
      });
      for (const [parts, material] of [[solid, this.faces], [ghosted, this.veil]] as const) {
        if (!parts.length) continue;
        const geometry = new BufferGeometry();
        geometry.setAttribute('position', mesh.geometry.attributes.position).setAttribute('normal', mesh.geometry.attributes.normal);
        geometry.setIndex(new BufferAttribute(joined(parts, Uint32Array), 1));
        geometry.boundingSphere = mesh.geometry.boundingSphere;
        this.add(new Mesh(geometry, material), mesh);
      }
    }

    let segments = 0;
    for (const lines of edges) {
      const found = lines.userData.edges;
      if (!found || !lines.parent?.visible) continue;
      const parts: Float32Array[] = [];
      eachRun(found.ids, keys, (run, key) => {
        segments += found.sn[run];
        if (shown(key)) parts.push(found.positions.subarray(found.s0[run] * 6, (found.s0[run] + found.sn[run]) * 6));
      });
      if (segments > MOST_OUTLINES) return;
      if (!parts.length) continue;
      const geometry = new BufferGeometry();
      geometry.setAttribute('position', new BufferAttribute(joined(parts, Float32Array), 3));
      geometry.boundingSphere = lines.geometry.boundingSphere;
      this.add(new LineSegments(geometry, this.lines), lines);
    }
  }

  /// The section changed its test.
  renew(): void {
    this.faces.needsUpdate = this.lines.needsUpdate = true;
  }

  clear(): void {
    for (const { geometry } of this.group.children as Mesh[]) {
      // the corners belong to the batch and stay on the graphics card
      if (geometry.index) geometry.deleteAttribute('position').deleteAttribute('normal');
      geometry.dispose();
    }
    this.group.clear();
  }

  dispose(): void {
    this.clear();
    this.faces.dispose();
    this.lines.dispose();
  }

  private add(object: Mesh | LineSegments, at: { matrixWorld: Matrix4 }): void {
    object.matrixAutoUpdate = false;
    object.matrix.copy(at.matrixWorld);
    // after the faces, before what is clear; the edges of what the pointer is over take the place of the dark ones
    object.renderOrder = this.hovering && 'isLineSegments' in object ? 1.2 : 0.5;
    this.group.add(object);
  }
}

function joined<T extends Uint32Array | Float32Array>(parts: T[], Type: new (length: number) => T): T {
  let length = 0;
  for (const part of parts) length += part.length;
  const all = new Type(length);
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}
