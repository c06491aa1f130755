/// The model as triangles for other programs: in the world, in metres, facing out.

import { type Def, faceNormal, faceTris, pointOf } from '../geometry/def';
import { plainPaint } from '../geometry/paint';
import { apply, applyDir, cross, det3, IDENT, length, type Matrix, sub, unit, type Vec3 } from '../geometry/vec';
import type { Model } from '../model/model';

export interface Triangle {
  p: [Vec3, Vec3, Vec3];
  n: Vec3;
  color?: string;
}

/// `keep` is asked for the placements on the way to each part.
export function flatTris(model: Model, def: Def = model.root, m: Matrix = IDENT, keep: (path: readonly number[]) => boolean = () => true): Triangle[] {
  const found: Triangle[] = [];
  model.walk((each, at, path, paint) => {
    if (!keep(path)) return;
    const mirrored = det3(at) < 0;
    for (const face of each.faces.values()) {
      const out = faceNormal(each, face);
      if (!length(out)) continue;
      const color = plainPaint(face.color) ?? paint;
      for (const [a, b, c] of faceTris(each, face)) {
        const [p, q, r] = [a, b, c].map((v) => apply(at, pointOf(each, v)));
        const corners: [Vec3, Vec3, Vec3] = mirrored ? [p, r, q] : [p, q, r];
        const n = cross(sub(corners[1], corners[0]), sub(corners[2], corners[0]));
        found.push({ p: corners, n: unit(length(n) ? n : applyDir(at, out)), ...(color && { color }) });
      }
    }
  }, def, m);
  return found;
}
