/// Binary STL, in millimetres: what printers and slicers take.

import type { Model } from '../model/model';
import { flatTris } from './triangles';

const HEAD = 84; // bytes before the first triangle
/**
 * Twelve floats of 4 bytes, then 2 attribute bytes that stay zero.
 */
const EACH = 50;

export function exportSTL(model: Model): Uint8Array {
  const triangles = flatTris(model);
  const bytes = new Uint8Array(HEAD + EACH * triangles.length);
  const view = new DataView(bytes.buffer);
  // The text may fill 80 bytes at most, as the triangle count follows there.
  bytes.set(new TextEncoder().encode('Wexlan STL, millimeters').subarray(0, 80));
  view.setUint32(80, triangles.length, true);
  triangles.forEach(({ n, p }, i) => {
    let at = HEAD + EACH * i;
    // The normal goes first and unscaled, being a direction; only corners turn from metres into
    // millimetres.
    for (const value of [...n, ...p.flatMap((corner) => corner.map((each) => each * 1000))]) {
      view.setFloat32(at, value, true);
      at += 4;
    }
  });
  return bytes;
}
