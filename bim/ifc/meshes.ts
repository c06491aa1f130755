/// What the geometry workers hand on: placed meshes, element by element.

export type Rgba = [number, number, number, number]; // each 0 to 1

/// A placed mesh on its way into the batches and the preview.
export interface Piece {
  id: number; // express id
  color: Rgba;
  pos: Float32Array;
  nrm: Float32Array;
  idx: Uint32Array;
  pass: 0 | 1; // 1: spaces, which come last and are hidden at first
  index: number; // of the element among `total`
  total: number;
}
