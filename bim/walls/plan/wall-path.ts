/// A chain of drawn points as wall axes. The person draws a line of the wall, such as its outer face; the axes
/// lie beside it and meet at the corners of the offset chain.

import type { Segment } from '../../../base/arcs';
import { distance, type Point } from '../../../base/plane';
import { centreSegs, type Path } from '../draw';
import type { Side } from '../wall';

export type PathReference = 'outside' | 'inside' | 'center' | 'coreCenter' | 'coreExterior' | 'coreInterior';

const SAME = 1e-6; // mm

/// How far the axis lies to the left of the drawn line, for the references that need no layers.
export function pathOffset(thickness: number, reference: PathReference, extSide: Side): number {
  const towardsLeft = extSide === 'left' ? 1 : -1;
  if (reference === 'outside') return (-towardsLeft * thickness) / 2;
  if (reference === 'inside') return (towardsLeft * thickness) / 2;
  return 0;
}

/// One segment for each pair of neighbouring points. A chain whose last point is its first is closed.
export function wallPath(points: readonly Point[], thickness: number, reference: PathReference, extSide: Side, axisOffset?: number): Segment[] {
  const chain = points.filter((p, i) => !i || distance(p, points[i - 1]) > SAME);
  const closed = chain.length > 3 && distance(chain[0], chain[chain.length - 1]) < SAME;
  if (closed) chain.pop();
  const path: Path = { points: chain, bulges: chain.map(() => 0), closed };
  return centreSegs(path, axisOffset ?? pathOffset(thickness, reference, extSide));
}
