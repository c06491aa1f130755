/// Draws the batches and edge lines of a model one after another without asking the renderer to set up each of them.
/// Those that follow each other mostly share material and place, and then only their corners differ: these are bound
/// together with the index in one object of the graphics card, which the renderer made when it first drew them.

import type { BufferAttribute, BufferGeometry, Camera, InterleavedBufferAttribute, Material, Object3D, Scene, WebGLRenderer } from 'three';

type Attribute = BufferAttribute | InterleavedBufferAttribute | undefined;

/// A geometry as it was when the renderer last set it up.
interface Ready {
  bound: WebGLVertexArrayObject;
  program: unknown;
  index: BufferAttribute | null;
  version: number | undefined; // of the index
  position: Attribute;
  color: Attribute;
}

/// What the renderer set up last.
interface Last {
  frame: number;
  camera: Camera;
  material: Material;
  version: number; // of the material
  program: unknown;
  object: Object3D;
}

export function quickDraws(renderer: WebGLRenderer): void {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  const plainly = renderer.renderBufferDirect;
  // shadows are drawn with a program of their own
  let ready = { seen: new WeakMap<BufferGeometry, Ready>(), shadow: new WeakMap<BufferGeometry, Ready>() };
  let last: Last | null = null;
  let bound: WebGLVertexArrayObject | null = null; // by the renderer, which counts on it
  let away = false; // something else is bound now

  const bind = gl.bindVertexArray.bind(gl);
  gl.bindVertexArray = (array) => {
    bound = array;
    away = false;
    bind(array);
  };
  const remove = gl.deleteVertexArray.bind(gl);
  gl.deleteVertexArray = (array) => {
    if (array === bound) bound = null; // as the graphics card sees it, too
    remove(array);
  };
  const forget = ({ target }: { target: BufferGeometry }) => {
    ready.seen.delete(target);
    ready.shadow.delete(target);
    target.removeEventListener('dispose', forget);
  };
  renderer.domElement.addEventListener('webglcontextlost', () => {
    ready = { seen: new WeakMap(), shadow: new WeakMap() };
    last = null;
    away = false;
  });

  renderer.renderBufferDirect = (camera, scene, geometry, material, object, group) => {
    const { index, drawRange, attributes } = geometry;
    const batch = group && (object.userData.batch ?? object.userData.batches);
    const mine = (scene as Scene | null) ? ready.seen : ready.shadow;
    const { frame } = renderer.info.render;
    if (batch && last?.frame === frame && last.material === material && last.camera === camera && last.version === material.version && alike(last.object, object)) {
      const known = mine.get(geometry);
      if (known?.program === last.program && known!.index === index && known!.version === index?.version && known!.position === attributes.position && known!.color === attributes.color) {
        const start = Math.max(drawRange.start, group.start);
        const count = Math.min(drawRange.start + drawRange.count, group.start + group.count, (index ?? attributes.position).count) - start;
        if (count <= 0) return;
        bind(known!.bound);
        away = true;
        const mode = 'isMesh' in object ? gl.TRIANGLES : gl.LINES;
        if (index) gl.drawElements(mode, count, gl.UNSIGNED_INT, start * 4);
        else gl.drawArrays(mode, start, count);
        renderer.info.render.calls++;
        return;
      }
    }
    if (away) gl.bindVertexArray(bound);
    plainly.call(renderer, camera, scene, geometry, material, object, group);
    last = null;
    if (!batch || !bound) return;
    const { currentProgram: program } = renderer.properties.get(material) as { currentProgram?: unknown };
    last = { frame, camera, material, version: material.version, program, object };
    if (!mine.has(geometry)) geometry.addEventListener('dispose', forget);
    mine.set(geometry, { bound, program, index, version: index?.version, position: attributes.position, color: attributes.color });
  };
}

/// Whether two batches stand in the same place and take shadows alike.
function alike(a: Object3D, b: Object3D): boolean {
  const [p, q] = [a.matrixWorld.elements, b.matrixWorld.elements];
  return a.parent === b.parent && a.receiveShadow === b.receiveShadow && p[12] === q[12] && p[13] === q[13] && p[14] === q[14];
}
