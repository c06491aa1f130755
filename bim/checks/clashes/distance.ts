import { add, dot, mul, sub, type Vector } from '../../../base/plane-frame';

/// How far a point lies from a stretch between two others.
export function distance3(p: Vector, a: Vector, b: Vector): number {
  const way = sub(b, a);
  const size = dot(way, way);
  const part = size ? Math.min(1, Math.max(0, dot(sub(p, a), way) / size)) : 0;
  return Math.hypot(...sub(p, add(a, mul(way, part))));
}
