/// What an open model looks like to everything that draws it or counts in it. An element key names one
/// element across all open models: the model's index times KEY_SPAN plus the element's STEP line number.

import type { Rgba } from '../ifc/meshes';

export const KEY_SPAN = 2 ** 28; // keys are 32-bit unsigned, so at most 16 models are open at once

/// The storey of elements that lie in none.
export const OTHER = -1;

/// Which triangles and vertices of a batch belong to which element, in the order the elements arrived.
export interface ElementRuns {
  ids: Uint32Array; // element key
  t0: Uint32Array; // first triangle
  tn: Uint32Array; // triangle count
  v0: Uint32Array; // first vertex
  vn: Uint32Array; // vertex count
}

/// One draw's worth of elements: same storey, same colour, spaces apart. Metres, Y up.
export interface ModelBatch {
  storey: number; // express id, or OTHER
  space: boolean;
  color: Rgba;
  positions: Float32Array;
  normals: Float32Array;
  indices: Uint32Array;
  triIds: Uint32Array; // element key of each triangle
  elems: ElementRuns;
}

export interface Storey {
  id: number; // express id
  name: string;
  elevation?: number; // as the file states it, in its own length unit
}

export interface LoadedModel {
  modelID: number;
  keyBase: number;
  storeys: Storey[]; // from the lowest up
  storeyOf: Map<number, number>; // express id of an element to that of its storey
  batches: ModelBatch[];
  classOf: Map<number, string>; // express id to class name, elements without triangles included
  types: { name: string; count: number }[];
  welds?: { drawn: number[] };
}
