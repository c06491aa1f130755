/// Where a dragged grip of the crop box is taken.

/// The place on an axis through 0 that is nearest to a ray, or null when the ray runs along it.
export function alongAxis(o: readonly number[], d: readonly number[], axis: 0 | 1 | 2): number | null {
  const dot = (a: readonly number[], b: readonly number[]) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
  const across = dot(d, d) - d[axis] ** 2;
  if (Math.abs(across) < 1e-12) return null;
  const s = o[axis] + ((d[axis] * o[axis] - dot(o, d)) / across) * d[axis];
  return Number.isFinite(s) ? s : null;
}
