/// Meshes products and packs what comes out into a few large arrays, so that a worker can hand a whole group
/// to the page without copying. Spaces come last, as pass 1.

import type { Piece, Rgba } from '../meshes';
import { mul, scaling, type Matrix } from '../geometry/math';
import type { Mesh } from '../geometry/mesh';
import type { Geometry } from '../geometry/products';
import { piecesOf } from '../pieces';
import { place } from './place';

/// The products of a file in the order in which they are drawn: elements by line number, then spaces.
export interface Products {
  ids: Uint32Array;
  elements: number; // how many of them are no spaces
}

export function productsOf(geometry: Geometry): Products {
  const spaces = new Set(geometry.f.ofType('IFCSPACE', true));
  const all = geometry.products();
  const elements = all.filter((id) => !spaces.has(id));
  return { ids: Uint32Array.from([...elements, ...all.filter((id) => spaces.has(id))]), elements: elements.length };
}

/// Several pieces, in arrays that share one buffer. Per piece `heads` has: place of its product among those
/// asked for, vertex count, index count; `colors` its red, green, blue and opacity.
export interface PieceGroup {
  heads: Uint32Array;
  colors: Float32Array;
  floats: Float32Array; // per piece all positions, then all normals
  indices: Uint32Array;
  notes: string[]; // what was drawn otherwise than the file states, told once
}

const HEAD = 3;
const Z_UP_TO_Y_UP = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

export class Mesher {
  private told = 0;
  private room = new Float32Array(0); // for one mesh after the other
  constructor(readonly geometry: Geometry) {}

  /// `coordination` carries metres with Y up into the model's frame.
  group(products: Uint32Array, coordination: readonly number[]): PieceGroup {
    const { geometry } = this;
    const toWorld = mul(coordination, mul(Z_UP_TO_Y_UP, scaling(geometry.g.lengthUnit)));
    const heads: number[] = [];
    const colors: number[] = [];
    const drawn: { mesh: Mesh; matrix: Matrix }[] = [];
    let floats = 0;
    let indices = 0;
    const tracked = geometry.tracking;
    geometry.tracking = true;
    for (const [at, id] of products.entries()) {
      for (const { geomId, matrix, color } of piecesOf(geometry, id)) {
        const mesh = geometry.mesh(geomId);
        if (!mesh?.indexCount) continue;
        drawn.push({ mesh, matrix: mul(toWorld, matrix) });
        heads.push(at, mesh.vertexCount, mesh.indexCount);
        colors.push(color.x, color.y, color.z, color.w);
        floats += mesh.vertexCount * 6;
        indices += mesh.indexCount;
      }
      geometry.sweep();
    }
    geometry.tracking = tracked;

    const { notes } = geometry.g;
    const buffer = new ArrayBuffer((heads.length + colors.length + floats + indices) * 4);
    const group: PieceGroup = {
      heads: new Uint32Array(buffer, 0, heads.length),
      colors: new Float32Array(buffer, heads.length * 4, colors.length),
      floats: new Float32Array(buffer, (heads.length + colors.length) * 4, floats),
      indices: new Uint32Array(buffer, buffer.byteLength - indices * 4),
      notes: notes.slice(this.told),
    };
    group.heads.set(heads);
    group.colors.set(colors);
    this.told = notes.length;
    let f = 0;
    let i = 0;
    const most = drawn.reduce((size, { mesh }) => Math.max(size, mesh.vertexCount * 6), 0);
    if (most > this.room.length) this.room = new Float32Array(most * 2);
    for (const { mesh, matrix } of drawn) {
      const half = f + mesh.vertexCount * 3;
      const end = half + mesh.vertexCount * 3;
      place(mesh.vertices(this.room.subarray(0, mesh.vertexCount * 6)), matrix, group.floats.subarray(f, half), group.floats.subarray(half, end));
      group.indices.set(mesh.idx, i);
      f = end;
      i += mesh.indexCount;
    }
    return group;
  }
}

/// The pieces of a group, as views of its arrays. `from` is the place of its first product among all.
export function unpack({ heads, colors, floats, indices }: PieceGroup, { ids, elements }: Products, from: number): Piece[] {
  const pieces: Piece[] = [];
  let f = 0;
  let i = 0;
  for (let h = 0, c = 0; h < heads.length; h += HEAD, c += 4) {
    const index = from + heads[h];
    const vertices = heads[h + 1] * 3;
    const count = heads[h + 2];
    pieces.push({
      id: ids[index],
      pass: index < elements ? 0 : 1,
      index,
      total: ids.length,
      color: Array.from(colors.subarray(c, c + 4)) as Rgba,
      pos: floats.subarray(f, f + vertices),
      nrm: floats.subarray(f + vertices, f + vertices * 2),
      idx: indices.subarray(i, i + count),
    });
    f += vertices * 2;
    i += count;
  }
  return pieces;
}
