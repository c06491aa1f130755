/// The pieces of a product, or none when one of its lines does not read: a broken line must not keep the
/// rest of the model from being seen.

import type { GeoPiece, Geometry } from './geometry/products';

export function piecesOf(geometry: Geometry, id: number): readonly GeoPiece[] {
  try {
    return geometry.pieces(id);
  } catch {
    geometry.g.note('An element is not drawn, as its shape does not read');
    return [];
  }
}
