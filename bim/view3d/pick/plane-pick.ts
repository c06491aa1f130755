/// Where a ray meets a level plane, with the reason when it does not.

export type PlaneHit = { p: [number, number, number] } | { err: 'level' | 'behind' };

export function levelHit(o: readonly number[], d: readonly number[], height: number): PlaneHit {
  const steepness = d[1] / (Math.hypot(d[0], d[1], d[2]) || 1);
  if (Math.abs(steepness) < 1e-6) return { err: 'level' };
  const t = (height - o[1]) / d[1];
  if (!(t > 0)) return { err: 'behind' };
  return { p: [o[0] + d[0] * t, height, o[2] + d[2] * t] };
}
