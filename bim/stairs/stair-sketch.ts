/// A stair along a sketched walking line: one leg gives a straight stair, two a quarter turn, three a half turn.

import { angleOf, cross, distance, dot, segmentDistance, sub, unit, type Point } from '../../base/plane';
import type { StairShape } from './stair-layout';

/// A sketched stair with all that a family of it needs.
export interface SketchedStair extends Pick<StairShape, 'kind' | 'turn' | 'width' | 'riserMax' | 'tread' | 'split' | 'gap' | 'start' | 'angle' | 'built' | 'railings' | 'railHeight'> {
  height: number; // mm
}

/// Families say here how a sketched stair becomes one of them. It tells whether it was placed.
export const asFamily: { place: ((stair: SketchedStair) => Promise<boolean>) | null } = { place: null };

const STRAIGHT = 0.85; // cosine, from which two legs are one
const MOST_LEGS = 3;

/// What the line says of the stair, or the text key of what is wrong. Turns count as right angles, which people sketch
/// somewhat askew; where the stair ends follows from its height.
export function stairAlong(line: readonly Point[], { width, tread }: Pick<StairShape, 'width' | 'tread'>): Pick<StairShape, 'kind' | 'turn' | 'start' | 'angle' | 'split' | 'gap'> | { error: string } {
  const points = corners(line);
  const legs = points.slice(1).map((p, i) => ({ long: distance(points[i], p), way: unit(sub(p, points[i]))! }));
  if (!legs.length || legs.length > MOST_LEGS) return { error: legs.length ? 'stair.sketch.turns' : 'stair.sketch.short' };
  const [first, second, third] = legs;
  const turns = legs.slice(1).map(({ way }, i) => Math.sign(cross(legs[i].way, way)) || 1);
  if (turns.length > 1 && turns[0] !== turns[1]) return { error: 'stair.sketch.turns' };
  const back = third || (second && dot(first.way, second.way) < -STRAIGHT);
  const split = second ? Math.max(1, Math.round((first.long - width / 2) / tread)) : 0;
  return {
    kind: back ? 'u' : second ? 'l' : 'straight',
    turn: turns[0] < 0 ? 'right' : 'left',
    start: points[0],
    angle: (angleOf(first.way) * 180) / Math.PI,
    split,
    gap: third ? Math.max(0, Math.round(second.long - width)) : 0,
  };
}

/// The line without points at which it goes on as before.
function corners(line: readonly Point[]): Point[] {
  const kept: Point[] = [];
  for (const p of line) {
    const last = kept.at(-1);
    if (last && distance(last, p) < 1) continue;
    const before = kept.at(-2);
    const [way, next] = before && last ? [unit(sub(last, before)), unit(sub(p, last))] : [null, null];
    if (way && next && dot(way, next) > STRAIGHT) kept.pop();
    kept.push(p);
  }
  return kept;
}

/// The corners of a line drawn by hand: at most as many as a stair can have.
export function strokeCorners(stroke: readonly Point[], most = MOST_LEGS + 1): Point[] {
  const ends = [0, stroke.length - 1];
  if (stroke.length < 3) return [...stroke];
  const long = stroke.slice(1).reduce((sum, p, i) => sum + distance(stroke[i], p), 0);
  while (ends.length < most) {
    let [at, off] = [-1, long * 0.08]; // a hand shakes that much
    for (let k = 1; k < ends.length; k++) {
      for (let i = ends[k - 1] + 1; i < ends[k]; i++) {
        const away = segmentDistance(stroke[i], stroke[ends[k - 1]], stroke[ends[k]]);
        if (away > off) [at, off] = [i, away];
      }
    }
    if (at < 0) break;
    ends.push(at);
    ends.sort((a, b) => a - b);
  }
  return ends.map((i) => stroke[i]);
}
