/// What the page itself does for the 3D view: hiding, picking, edge lines and cuts, in a model of 50,000
/// elements. Drawing is left out, since it measures the machine's graphics.

import { BufferAttribute, BufferGeometry, DirectionalLight, Group, HemisphereLight, type Material, PerspectiveCamera, Scene, Vector3 } from 'three';
import { MeshBVH } from 'three-mesh-bvh';
import { batchEdges } from '../bim/model/edges';
import type { ModelBatch } from '../bim/model/types';
import { Visibility } from '../bim/model/visibility';
import { TREE_OPTIONS } from '../bim/view3d/pick/bvh-workers';
import { batchMesh, edgeLines, fillLines, showBatch, showLines } from '../bim/view3d/layers';
import { faceMaterial } from '../bim/view3d/materials';
import { hitBatch, type Rayed, runBoxes } from '../bim/view3d/pick/ray-batch';
import { quickDraws } from '../bim/view3d/quick-draws';
import { newSlice, sliceBatch } from '../bim/view3d/section/slice';
import { boxes, modelOf } from '../tests/page/view3d/house';
import { stillRenderer } from './tools/still-gl';
import { timed } from './tools/timed';

/**
 * Times the page's own work on generated boxes and sets most results against a plain loop over all
 * triangles. Batches of 50,000 and 5,000 boxes are made first, then the picking trees and run
 * boxes, so that building them isn't part of a pick. Hiding is compared between the two sizes, and
 * frames are drawn through a renderer whose context does nothing. The helpers return times in ms,
 * and the ratios are taken here.
 */
export default function measure(): Record<string, number> {
  const large = modelOf(boxes(50_000)).batches;
  const small = modelOf(boxes(5_000)).batches;
  // The yardstick reads one coordinate for each triangle corner. Returning the sum gives the loop
  // a result that is used.
  const bare = timed(() => {
    let sum = 0;
    for (const { positions, indices } of large) for (let i = 0; i < indices.length; i++) sum += positions[indices[i] * 3];
    return sum;
  });

  const trees = large.map((batch): Rayed => ({ batch, fullTree: treeOf(batch) }));
  const plain = large.map((batch): Rayed => ({ batch, boxes: runBoxes(batch) }));
  return {
    'one frame of 1,400 batches without the graphics card, against 4 ms': frame(large[0], 1400) / 4,
    'hide one element, of 50,000 against of 5,000': hiding(large) / hiding(small),
    'a pick with picking trees, against a loop over all triangles': picking(trees) / bare,
    'a pick before they came, against a loop over all triangles': picking(plain) / bare,
    'edge lines, against a loop over all triangles': timed(() => large.map((batch) => batchEdges(batch))) / bare,
    'cut through the model, against a loop over all triangles':
      timed(() => {
        // Each run starts with a new slice, so lines from an earlier run don't pile up in it.
        const slice = newSlice();
        plain.forEach(({ batch, boxes: runs }) => sliceBatch(batch, runs!, [0, 1, 0, 10.1], () => true, slice));
        return slice.lines.n;
      }) / bare,
  };
}

/// Time of a frame while the camera turns, in a model of so many batches in twenty colours.
function frame(batch: ModelBatch, count: number): number {
  const renderer = stillRenderer(1200, 800);
  quickDraws(renderer);
  const colours: Material[] = Array.from({ length: 20 }, (_, i) => faceMaterial([i / 20, 0.5, 0.5, 1]));
  const group = new Group();
  // 72 numbers are 24 vertices and 36 indices are 12 triangles. Every mesh gets this small part,
  // so the time depends on the number of batches rather than on their size.
  const part: ModelBatch = { ...batch, positions: batch.positions.slice(0, 72), normals: batch.normals.slice(0, 72), indices: batch.indices.slice(0, 36) };
  for (let i = 0; i < count; i++) group.add(batchMesh(part, [colours[i % 20], colours[0]]));
  const scene = new Scene().add(group, new HemisphereLight(), new DirectionalLight());
  const camera = new PerspectiveCamera(36, 1.5, 0.1, 500);
  let turn = 0;
  const draw = () => {
    // The angle is advanced inside the sine, which is evaluated first, so the cosine uses the same
    // new angle and the camera stays on a circle of radius 100.
    camera.position.set(Math.sin((turn += 0.01)) * 100, 60, Math.cos(turn) * 100);
    camera.lookAt(0, 0, 0);
    renderer.render(scene, camera);
  };
  draw(); // what is new is set up
  // One frame is short for the clock, so twenty are timed together and the result divided by
  // twenty.
  return timed(() => {
    for (let i = 0; i < 20; i++) draw();
  }) / 20;
}

/// Time to hide elements one by one and bring meshes and lines in line with it.
function hiding(batches: ModelBatch[]): number {
  const vis = new Visibility();
  const meshes = batches.map((batch) => batchMesh(batch, []));
  const lines = batches.map((batch) => {
    const made = edgeLines([batch], []);
    fillLines(made, batchEdges(batch), []);
    return made;
  });
  const keys = [...batches[0].elems.ids];
  let next = 0;
  const hide = () => {
    // Each call hides the next element and goes back to the first after the last. The change is
    // taken once and handed to all meshes and lines, so they are updated from the same set.
    vis.hide([keys[next++ % keys.length]]);
    const changed = vis.takeChanged();
    for (const mesh of meshes) showBatch(mesh, vis, changed);
    for (const each of lines) showLines(each, vis, changed);
  };
  hide(); // the first one takes a copy of what it changes
  return timed(() => {
    for (let i = 0; i < 100; i++) hide();
  });
}

/// Time of one pick, over many directions.
function picking(batches: Rayed[]): number {
  const eye = new Vector3(80, 60, 90);
  const rays = 100;
  const time = timed(() => {
    let found = 0;
    for (let i = 0; i < rays; i++) {
      // The rays aim at a grid of ten by ten points, 3.5 apart, at z = 10: ray 37 goes to 24.5,
      // 10.5.
      const direction = new Vector3((i % 10) * 3.5, Math.floor(i / 10) * 3.5, 10).sub(eye).normalize();
      let far = Infinity;
      // The nearest hit so far is passed on as the limit for the next batch; without a hit the
      // limit stays as it was.
      for (const batch of batches) far = hitBatch(batch, eye, direction, far, () => true)?.t ?? far;
      if (far < Infinity) found++;
    }
    return found;
  });
  return time / rays;
}

/**
 * The attributes wrap the batch's own arrays without copying them, so tree and batch share their
 * positions and indices.
 */
function treeOf({ positions, indices }: ModelBatch): MeshBVH {
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(positions, 3)).setIndex(new BufferAttribute(indices, 1));
  return new MeshBVH(geometry, TREE_OPTIONS);
}
