/// Turns, mirrors, scales and shifts of the plan, and the lists of them that make an array. Points are plan
/// millimetres, angles degrees, anticlockwise positive.

import { add, angleOf, distance, dot, mul, sub, turned, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';

/// What every element that is moved goes through.
export interface Motion {
  pt: (p: Point) => Point;
  ang: (degrees: number) => number; // the new direction of a direction
  flip: boolean; // a mirror: elements with a hand change it
  k: number; // factor of lengths between elements; 1 for all but a scale
}

const plain = { flip: false, k: 1 };
const same = (degrees: number) => degrees;

export const shift = (dx: number, dy: number): Motion => ({ ...plain, pt: ([x, y]) => [x + dx, y + dy], ang: same });

export function rotation(centre: Point, degrees: number): Motion {
  // whole quarters stay exact
  const quarters = (((degrees / 90) % 4) + 4) % 4;
  const exact: Point | undefined = ([[1, 0], [0, 1], [-1, 0], [0, -1]] as Point[])[quarters];
  const [c, s] = exact ?? turned([1, 0], (degrees * Math.PI) / 180);
  return {
    ...plain,
    pt(p) {
      const [x, y] = sub(p, centre);
      return [centre[0] + x * c - y * s, centre[1] + x * s + y * c];
    },
    ang: (angle) => angle + degrees,
  };
}

/// Turns something about a point of it and takes that point somewhere.
export function pasteMove(from: Point, to: Point, degrees: number): Motion {
  const turn = rotation(from, degrees);
  const way = sub(to, from);
  return { ...turn, pt: (p) => add(turn.pt(p), way) };
}

export function reflection(p: Point, q: Point): Motion {
  const u = distance(p, q) < 1e-6 ? null : unit(sub(q, p));
  if (!u) return refuse('model.mirror.err.axis');
  const line = (angleOf(u) * 180) / Math.PI;
  return {
    pt(at) {
      const d = sub(at, p);
      return add(p, sub(mul(u, 2 * dot(d, u)), d));
    },
    ang: (angle) => 2 * line - angle,
    flip: true,
    k: 1,
  };
}

export const LEAST_FACTOR = 0.001;
export const MOST_FACTOR = 1000;

export function scaling(centre: Point, k: number): Motion {
  if (!(k >= LEAST_FACTOR && k <= MOST_FACTOR)) refuse('model.scale.err.factor');
  return { pt: (p) => add(centre, mul(sub(p, centre), k)), ang: same, flip: false, k };
}

// Arrays: the picked elements are the first item, so n items need n - 1 copies

const copies = (count: number, make: (k: number) => Motion): Motion[] => Array.from({ length: Math.max(1, Math.floor(count)) - 1 }, (_, i) => make(i + 1));

/// Items round a centre. A full circle ends one step before the first item, less than that on its last one.
export function radialCopies(centre: Point, count: number, fill = 360): Motion[] {
  // beyond a full circle, copies would stand on each other
  const whole = Math.abs(fill) >= 360 - 1e-9;
  const angle = whole ? Math.sign(fill) * 360 : fill;
  const n = Math.max(1, Math.floor(count));
  const step = whole ? angle / n : n > 1 ? angle / (n - 1) : 0;
  return copies(count, (k) => rotation(centre, step * k));
}

/// Items one step apart.
export const linearCopies = ([dx, dy]: Point, count: number): Motion[] => copies(count, (k) => shift(dx * k, dy * k));

/// Items spread evenly over a span, the last one at its end.
export function linearFit([dx, dy]: Point, count: number): Motion[] {
  const gaps = Math.max(1, Math.floor(count) - 1);
  return linearCopies([dx / gaps, dy / gaps], count);
}

// Between storeys

/// The same motion for a storey whose plan lies otherwise: `to` takes its points into the plan that the motion is
/// meant in, `back` the other way.
export function inPlanOf(motion: Motion, to: (p: Point) => Point, back: (p: Point) => Point): Motion {
  const turn = (angleOf(sub(to([1e6, 0]), to([0, 0]))) * 180) / Math.PI;
  return { ...motion, pt: (p) => back(motion.pt(to(p))), ang: (angle) => motion.ang(angle + turn) - turn };
}
