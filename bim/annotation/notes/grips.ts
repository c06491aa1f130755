/// The points by which notes, dimensions and tags are changed with the pointer.

import { distance, dot, mix, sub, type Point } from '../../../base/plane';
import { markFrame, markOf } from '../marks/marks';
import type { AnnoLook } from './layout';
import { dimensionFootprint, offsetThrough, piecesOf, type AnnoSpec } from './plan-annos';
import type { PlanContext } from './plan-context';
import { angleSweep, onArc, pickRef, refPoint } from './references';

export interface AnnoGrip {
  p: Point;
  round?: boolean; // it holds on to something
  shown(p: Point): AnnoSpec;
}

const LEAST = 2; // mm on paper, the radius of an angle's arc

/// `reach` is how near the pointer must come to an element to hold on to it, in mm.
export function annoGrips(anno: AnnoSpec, context: PlanContext, { scale }: Pick<AnnoLook, 'scale'>, reach: number): AnnoGrip[] {
  const hold = (p: Point): AnnoSpec => ({ ...anno, ref: pickRef(p, null, reach, context).ref });
  const held = anno.ref && refPoint(anno.ref, context)?.p;
  if (anno.kind === 'text') {
    // the text and what it points at go apart; dragged as a whole, they go together
    return held ? [{ p: anno.p!, shown: (p) => ({ ...anno, p }) }, { p: held, round: true, shown: hold }] : [];
  }
  if (anno.kind === 'spot') return held ? [{ p: held, round: true, shown: hold }] : [];
  if (anno.kind === 'angle') {
    const sweep = angleSweep(anno, context);
    return sweep ? [{ p: onArc(sweep, Number(anno.r), 0.5), shown: (p) => ({ ...anno, r: Math.max(LEAST * scale, distance(sweep.at, p)) }) }] : [];
  }
  if (anno.kind === 'mark') {
    const mark = markOf(anno);
    const frame = mark && markFrame(mark.ref, context);
    if (!mark || !frame) return [];
    const { C, u, n } = frame;
    const [a, c] = mark.offset;
    return [{ p: [C[0] + u[0] * a + n[0] * c, C[1] + u[1] * a + n[1] * c], shown: (p) => ({ ...anno, offset: [dot(sub(p, C), u), dot(sub(p, C), n)] }) }];
  }
  const first = piecesOf(anno, context).find(({ overall }) => !overall);
  if (!first) return [];
  const { a, b } = dimensionFootprint(first);
  return [{ p: mix(a, b, 0.5), shown: (to) => ({ ...anno, offset: offsetThrough(anno, to, scale, context) }) }];
}
