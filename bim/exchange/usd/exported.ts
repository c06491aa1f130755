/// What tests ask of an exported stage: where its triangles lie in the end, and what its prims say.

import { type Layer, ROOT } from '../../../formats/usd/layer';
import { type Matrix, mul, I4 } from '../../ifc/geometry/math';

/**
 * Walks a layer from a prim downwards and gathers each mesh with its triangle count, its material
 * and its bounds on the stage. The transforms met on the way are multiplied up, and a mesh whose
 * indices don't fit its own arrays throws instead of giving wrong bounds.
 */
export interface ExportedMesh {
  path: string;
  triangles: number;
  material: string;
  min: number[]; // on the stage, all transforms applied
  max: number[];
}

export function plainValue(layer: Layer, path: string, field = 'default'): unknown {
  const value = layer.field(path, field)?.v;
  // Typed arrays become plain ones; other values pass as they are, and a field that isn't there
  // gives undefined.
  return ArrayBuffer.isView(value) ? Array.from(value as Float32Array) : value;
}

export function meshesOf(layer: Layer, from = ROOT, above: Matrix = I4): ExportedMesh[] {
  const own = plainValue(layer, `${from}.xformOp:transform`) as number[] | undefined;
  // The parent's matrix stands on the left, so a point goes through the prim's own transform
  // first.
  const m = own ? mul(above, own) : above;
  const found = layer.children(from).flatMap((child) => meshesOf(layer, child, m));
  if (plainValue(layer, from, 'typeName') !== 'Mesh') return found;
  const points = plainValue(layer, `${from}.points`) as number[];
  const corners = plainValue(layer, `${from}.faceVertexIndices`) as number[];
  const counts = plainValue(layer, `${from}.faceVertexCounts`) as number[];
  if (corners.length !== counts.reduce((sum, count) => sum + count, 0)) throw new Error(`${from} has other corners than its faces need`);
  const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  // Bounds come from the corners, not from the list of points, so a point that no face uses
  // doesn't widen them.
  for (const corner of corners) {
    const at = 3 * corner;
    if (at < 0 || at + 2 >= points.length) throw new Error(`${from} has a corner outside its points`);
    for (let axis = 0; axis < 3; axis++) {
      // Matrices are stored column by column, with the translation in 12 to 14: with only a shift
      // of 10 in m[12], x = 2 lands at 12.
      const value = m[axis] * points[at] + m[axis + 4] * points[at + 1] + m[axis + 8] * points[at + 2] + m[axis + 12];
      min[axis] = Math.min(min[axis], value);
      max[axis] = Math.max(max[axis], value);
    }
  }
  const binding = layer.field(`${from}.material:binding`, 'targetPaths')?.v as { explicitItems: string[] };
  return [{ path: from, triangles: counts.length, material: binding.explicitItems[0], min, max }];
}
