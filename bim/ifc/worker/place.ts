/// Carries vertices into world space. The workers and the page place with this very function, so the 32-bit
/// values are the same whichever side did it.

/// The length of a placed normal; the long way only where squares leave the range of numbers.
function length(x: number, y: number, z: number): number {
  const square = x * x + y * y + z * z;
  return square > 1e-280 && square < 1e280 ? Math.sqrt(square) : Math.hypot(x, y, z) || 1;
}

/// `data` holds x, y, z, nx, ny, nz per vertex; `m` is a column-major 4 by 4 matrix. The result is written
/// into `pos` and `nrm` where they are given.
export function place(
  data: Float32Array,
  m: ArrayLike<number>,
  pos: Float32Array = new Float32Array(data.length / 2),
  nrm: Float32Array = new Float32Array(data.length / 2),
): { pos: Float32Array; nrm: Float32Array } {
  const count = data.length / 6;
  for (let i = 0, from = 0, to = 0; i < count; i++, from += 6, to += 3) {
    const x = data[from];
    const y = data[from + 1];
    const z = data[from + 2];
    pos[to] = m[0] * x + m[4] * y + m[8] * z + m[12];
    pos[to + 1] = m[1] * x + m[5] * y + m[9] * z + m[13];
    pos[to + 2] = m[2] * x + m[6] * y + m[10] * z + m[14];
    const nx = data[from + 3];
    const ny = data[from + 4];
    const nz = data[from + 5];
    const tx = m[0] * nx + m[4] * ny + m[8] * nz;
    const ty = m[1] * nx + m[5] * ny + m[9] * nz;
    const tz = m[2] * nx + m[6] * ny + m[10] * nz;
    const l = length(tx, ty, tz);
    nrm[to] = tx / l;
    nrm[to + 1] = ty / l;
    nrm[to + 2] = tz / l;
  }
  return { pos, nrm };
}
