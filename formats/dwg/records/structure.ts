/// Entities that only hold others together: the ends of blocks and sequences, and the vertices that the model
/// folds into their polylines.

import type { BitReader } from '../bits/reader';
import type { PolylineVertex } from '../entities';
import type { Handle } from '../model';
import type { ReadContext } from './record';

/// The vertex of a polyline, or the faces of a polyface mesh.
export type Part = { vertex: PolylineVertex } | { face: [number, number, number, number] };

const plain = (r: BitReader, handle: Handle): Part => {
  const flags = r.RC();
  return { vertex: { ...r.BD3(), handle, flags } };
};

export const parts: Record<string, (r: BitReader, handle: Handle, ctx: ReadContext) => Part> = {
  VERTEX_2D(r, handle, { ver }) {
    const flags = r.RC();
    const point = r.BD3();
    const start = r.BD(); // negative when the end is as wide
    const endWidth = start < 0 ? -start : r.BD();
    const bulge = r.BD();
    if (ver >= 24) r.BL(); // id
    return { vertex: { ...point, handle, flags, startWidth: Math.abs(start), endWidth, bulge, tangent: r.BD() } };
  },
  VERTEX_3D: plain,
  VERTEX_MESH: plain,
  VERTEX_PFACE: plain,
  VERTEX_PFACE_FACE: (r) => ({ face: [r.BS(), r.BS(), r.BS(), r.BS()] }),
};
