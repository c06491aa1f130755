/// Meshes the products of a file range by range and packs what comes out into a few large arrays, so that a
/// worker can hand a whole group to the page without copying. Spaces come last, as pass 1.

import type { Piece, Rgba } from '../../model/types';
import { mul, scaling } from '../geometry/math';
import { Geometry } from '../geometry/products';
import type { IfcFile } from '../model';
import { piecesOf } from '../pieces';
import { place } from './place';

/// Several pieces in three arrays. Per piece `heads` has: express id, pass, index of the element, vertex
/// count, index count; `colors` its red, green, blue and opacity.
export interface PieceGroup {
  heads: Uint32Array;
  colors: Float32Array;
  floats: Float32Array; // per piece all positions, then all normals
  indices: Uint32Array;
  total: number; // elements that `index` runs up to
  notes: string[]; // what was drawn otherwise than the file states, told once
}

const HEAD = 5;
const Z_UP_TO_Y_UP = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

export class Mesher {
  readonly products: number[];
  private readonly firstSpace: number;
  private told = 0;

  constructor(
    file: IfcFile,
    readonly geometry = new Geometry(file),
  ) {
    const spaces = new Set(file.ofType('IFCSPACE', true));
    const all = geometry.products();
    const others = all.filter((id) => !spaces.has(id));
    this.firstSpace = others.length;
    this.products = others.concat(all.filter((id) => spaces.has(id)));
  }

  /// `coordination` carries metres with Y up into the model's frame.
  range(from: number, to: number, coordination: readonly number[]): PieceGroup {
    const { geometry, products } = this;
    const toWorld = mul(coordination, mul(Z_UP_TO_Y_UP, scaling(geometry.g.lengthUnit)));
    const heads: number[] = [];
    const colors: number[] = [];
    const placed: { pos: Float32Array; nrm: Float32Array; idx: Uint32Array }[] = [];
    let floats = 0;
    let indices = 0;
    const tracked = geometry.tracking;
    geometry.tracking = true;
    for (let index = from; index < Math.min(to, products.length); index++) {
      const id = products[index];
      for (const piece of piecesOf(geometry, id)) {
        const mesh = geometry.mesh(piece.geomId)?.interleaved();
        if (!mesh?.indices.length) continue;
        const { pos, nrm } = place(mesh.vertices, mul(toWorld, piece.matrix));
        heads.push(id, index < this.firstSpace ? 0 : 1, index, pos.length / 3, mesh.indices.length);
        colors.push(piece.color.x, piece.color.y, piece.color.z, piece.color.w);
        placed.push({ pos, nrm, idx: mesh.indices });
        floats += pos.length * 2;
        indices += mesh.indices.length;
      }
      geometry.sweep();
    }
    geometry.tracking = tracked;

    const { notes } = geometry.g;
    const group: PieceGroup = {
      heads: Uint32Array.from(heads),
      colors: Float32Array.from(colors),
      floats: new Float32Array(floats),
      indices: new Uint32Array(indices),
      total: products.length,
      notes: notes.slice(this.told),
    };
    this.told = notes.length;
    let f = 0;
    let i = 0;
    for (const { pos, nrm, idx } of placed) {
      group.floats.set(pos, f);
      group.floats.set(nrm, f + pos.length);
      f += pos.length * 2;
      group.indices.set(idx, i);
      i += idx.length;
    }
    return group;
  }
}

/// The pieces of a group, as views of its arrays.
export function unpack({ heads, colors, floats, indices, total }: PieceGroup): Piece[] {
  const pieces: Piece[] = [];
  let f = 0;
  let i = 0;
  for (let h = 0, c = 0; h < heads.length; h += HEAD, c += 4) {
    const vertices = heads[h + 3] * 3;
    const count = heads[h + 4];
    pieces.push({
      id: heads[h],
      pass: heads[h + 1] as 0 | 1,
      index: heads[h + 2],
      total,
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
