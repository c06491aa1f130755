/// What the drawn shapes of elements measure, for files that state no quantities.

import type { ModelBatch } from '../../model/types';

export interface ShapeSize {
  volume: number; // m³
  top: number; // m², all that faces up, along its slope
  side: number; // m², what faces one way along the ground, as the side of a wall does, without its openings and ends
}

/// By element key. Shapes are closed, so the signed volumes under their triangles add up to what they hold.
export function shapeSizes(batches: Iterable<ModelBatch>): Map<number, ShapeSize> {
  const found = new Map<number, ShapeSize & { facing: [xx: number, xz: number, zz: number] }>();
  for (const { positions: p, indices, triIds, space } of batches) {
    if (space || !triIds.length) continue;
    let size: ReturnType<typeof found.get>;
    let last = -1;
    // far from the origin the volumes of single triangles would lose their last digits
    const [ox, oy, oz] = [p[0], p[1], p[2]];
    for (let tri = 0; tri < triIds.length; tri++) {
      const key = triIds[tri];
      if (key !== last) {
        size = found.get(key);
        if (!size) found.set(key, (size = { volume: 0, top: 0, side: 0, facing: [0, 0, 0] }));
        last = key;
      }
      const [a, b, c] = [indices[tri * 3] * 3, indices[tri * 3 + 1] * 3, indices[tri * 3 + 2] * 3];
      const [ax, ay, az, bx, by, bz, cx, cy, cz] = [p[a] - ox, p[a + 1] - oy, p[a + 2] - oz, p[b] - ox, p[b + 1] - oy, p[b + 2] - oz, p[c] - ox, p[c + 1] - oy, p[c + 2] - oz];
      const [nx, ny, nz] = [(by - ay) * (cz - az) - (bz - az) * (cy - ay), (bz - az) * (cx - ax) - (bx - ax) * (cz - az), (bx - ax) * (cy - ay) - (by - ay) * (cx - ax)];
      size!.volume += (ax * nx + ay * ny + az * nz) / 6;
      const area = Math.hypot(nx, ny, nz) / 2;
      if (ny > 0.2 * area) size!.top += area;
      else if (area > 0 && ny > -0.2 * area) {
        // by what its triangles face: the direction that most of them share is that of the sides
        const { facing } = size!;
        facing[0] += (nx * nx) / (4 * area);
        facing[1] += (nx * nz) / (4 * area);
        facing[2] += (nz * nz) / (4 * area);
      }
    }
  }
  for (const size of found.values()) {
    const [xx, xz, zz] = size.facing;
    size.volume = Math.abs(size.volume);
    size.side = ((xx + zz) / 2 + Math.hypot((xx - zz) / 2, xz)) / 2; // a wall has two of them
  }
  return found;
}
