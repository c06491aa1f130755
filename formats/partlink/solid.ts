/// Exact shapes that travel between the applications: prisms that are cut from one another or joined, one after the other.
/// Lengths are millimetres of the element's own frame.

import { polygonArea, type Point } from '../../base/plane';
import type { Point3, Prism } from '../../base/prism';

/// An extrusion of an outline with its holes, or of a circle.
export type PartPrism = Pick<Prism, 'origin' | 'n' | 'x' | 'depth'> & (Pick<Prism, 'outer' | 'holes'> | { circle: Circle });

export interface Circle {
  c: Point;
  r: number;
}

const OPS = ['cut', 'join'] as const;

export type SolidStep = PartPrism & { op: 'base' | (typeof OPS)[number] }; // "base" is the first one's, and no other's

export interface PartSolid {
  kind: 'csg';
  steps: SolidStep[];
}

export const SOLID_LIMITS = { steps: 64, points: 2000 };
const FAR = 1e9; // mm
const SMALL = 1e-6;

/// The solid made safe, or null when any of it is damaged: half of a shape is another shape.
export function cleanSolid(raw: unknown): PartSolid | null {
  const { kind, steps } = recordOf(raw);
  if (kind !== 'csg' || !Array.isArray(steps) || !steps.length || steps.length > SOLID_LIMITS.steps) return null;
  const clean: SolidStep[] = [];
  let points = 0;
  for (const [i, step] of steps.entries()) {
    const { op: given } = recordOf(step);
    const op = i ? OPS.find((each) => each === given) : given === 'base' ? given : undefined;
    const prism = cleanPrism(step);
    if (!op || !prism) return null;
    points += 'circle' in prism ? 1 : prism.outer.length + prism.holes.reduce((sum, hole) => sum + hole.length, 0);
    if (points > 4 * SOLID_LIMITS.points) return null;
    clean.push({ op, ...prism });
  }
  return { kind, steps: clean };
}

/// A prism with unit axes that stand at right angles, or null.
export function cleanPrism(raw: unknown): PartPrism | null {
  const { origin, n, x, depth, circle, outer, holes } = recordOf(raw);
  const [at, up, across] = [numbers(origin, 3), unit(numbers(n, 3)), numbers(x, 3)];
  const lean = up && across ? dot(up, across) : 0;
  const side = up && across && unit(across.map((value, axis) => value - lean * up[axis]));
  if (!at || !up || !side || !isLength(depth)) return null;
  const frame = { origin: at as Point3, n: up, x: side, depth };
  if (circle !== undefined) {
    const { c, r } = recordOf(circle);
    const centre = numbers(c, 2);
    return centre && isLength(r) ? { ...frame, circle: { c: centre as Point, r } } : null;
  }
  const [edge, ...inner] = [outer, ...(Array.isArray(holes) ? holes : [])].map(outline);
  if (!edge || !inner.every((hole) => hole !== null)) return null;
  return { ...frame, outer: wound(edge, 1), holes: inner.map((hole) => wound(hole!, -1)) };
}

/// At least three corners that enclose something, without one that is there twice in a row.
function outline(raw: unknown): Point[] | null {
  if (!Array.isArray(raw) || raw.length > SOLID_LIMITS.points) return null;
  const points = raw.map((point) => numbers(point, 2) as Point | null);
  if (!points.every((point) => point !== null)) return null;
  const own = (points as Point[]).filter(([x, y], i, all) => Math.hypot(x - all.at(i - 1)![0], y - all.at(i - 1)![1]) > SMALL);
  return own.length >= 3 && Math.abs(polygonArea(own)) > SMALL ? own : null;
}

const wound = (points: Point[], way: 1 | -1): Point[] => (Math.sign(polygonArea(points)) === way ? points : points.toReversed());
const recordOf = (value: unknown): Record<string, unknown> => (typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {});
const isLength = (value: unknown): value is number => typeof value === 'number' && value > SMALL && value < FAR;
const numbers = (value: unknown, count: number): number[] | null =>
  Array.isArray(value) && value.length === count && value.every((each) => typeof each === 'number' && Math.abs(each) < FAR) ? [...(value as number[])] : null;
const dot = (a: readonly number[], b: readonly number[]) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];

function unit(d: number[] | null): Point3 | null {
  const length = d ? Math.hypot(...d) : 0;
  return d && length > SMALL ? [d[0] / length, d[1] / length, d[2] / length] : null;
}
