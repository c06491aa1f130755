/// Lines as a hand draws them: slightly wavering, a little too long, some of them gone over twice. How a line
/// wavers follows from its own ends and never from chance, so a view looks the same each time and everywhere it
/// is drawn.

import { distance, type Point } from '../../../base/plane';
import { randomFrom } from '../../../base/random';
import type { SceneArc } from '../../plan/scene/scene';
import type { Hand } from '../records/hands';

interface Way {
  cap: number; // mm on paper, the most that a line leaves its place
  rel: number; // the same for each mm of its length: short lines waver less
  over: number; // mm on paper by which it is too long at each end
  second: boolean; // drawn over once more
  passes: readonly PassLook[];
}

export interface PassLook {
  wMul: number; // on the pen's width
  alpha: number; // opacity, 0 to 1
}

const RULED: PassLook = { wMul: 1, alpha: 1 };

export const HANDS: Readonly<Record<string, Way>> = {
  pencil: { cap: 0.45, rel: 0.011, over: 1.5, second: true, passes: [{ wMul: 0.9, alpha: 0.8 }, { wMul: 0.6, alpha: 0.5 }] },
  ink: { cap: 0.4, rel: 0.01, over: 0.7, second: false, passes: [{ wMul: 1.05, alpha: 1 }] },
  marker: { cap: 0.6, rel: 0.015, over: 1.6, second: false, passes: [{ wMul: 1.7, alpha: 0.75 }] },
};
export const HAND_KEYS = Object.keys(HANDS);

export const SHORT = 3; // mm on paper; shorter lines are ruled
const WAVE = 14; // mm on paper between two bends of a line
const STEP = 2; // mm on paper between its points

export interface HandOptions {
  paper?: number; // mm on paper for each mm of the model
  key?: string; // the same line wavers otherwise under another one
}

export interface Stroke {
  pass: 0 | 1;
  pts: Point[];
}

const clampS = (strength: number): number => (strength > 0 ? Math.min(1, strength) : 0);
const q = (value: number): number => Math.round(value * 10) || 0; // never -0
const polylineCount = (length: number): number => Math.min(60, Math.max(2, Math.round(length / WAVE) + 1));
const samples = (length: number): number => Math.min(400, Math.max(4, Math.ceil(length / STEP)));

/// One or two strokes for a straight line between two points.
export function handPath([x0, y0, x1, y1]: readonly number[], hand: string, strength: number, { paper = 1, key = '' }: HandOptions = {}): Point[][] {
  const way = Object.hasOwn(HANDS, hand) ? HANDS[hand] : undefined;
  const s = clampS(strength);
  const length = Math.hypot(x1 - x0, y1 - y0);
  const k = paper > 0 ? paper : 1;
  const onPaper = length * k;
  if (!way || !s || !length || onPaper < SHORT) return [[[x0, y0], [x1, y1]]];
  const [ux, uy] = [(x1 - x0) / length, (y1 - y0) / length];
  const seed = hashOf(`${key}|${q(x0)},${q(y0)},${q(x1)},${q(y1)}`);
  const wide = (s * Math.min(way.cap, way.rel * onPaper)) / k;
  const first = randomFrom(seed);
  const [before, after] = [first(), first()].map((draw) => (s * way.over * (0.4 + 0.6 * draw)) / k);
  const pass = (random: () => number): Point[] => {
    const wave = waveOf(Array.from({ length: polylineCount(onPaper) + 1 }, () => random() * 2 - 1));
    const steps = samples(onPaper);
    return Array.from({ length: steps + 1 }, (_, i) => {
      const t = i / steps;
      const [along, aside] = [-before + (length + before + after) * t, wide * wave(t)];
      return [x0 + ux * along - uy * aside, y0 + uy * along + ux * aside];
    });
  };
  return way.second ? [pass(first), pass(randomFrom((seed ^ 0x9e3779b9) >>> 0))] : [pass(first)];
}

/// A smooth line through values that stand at even distances.
function waveOf(values: readonly number[]): (t: number) => number {
  return (t) => {
    const at = t * (values.length - 1);
    const i = Math.min(values.length - 2, Math.floor(at));
    const f = at - i;
    return values[i] + (values[i + 1] - values[i]) * f * f * (3 - 2 * f);
  };
}

/// FNV-1a
function hashOf(text: string): number {
  let hash = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  return hash >>> 0;
}

const strokesOf = (paths: readonly Point[][]): Stroke[] => paths.map((pts, pass) => ({ pass: pass ? 1 : 0, pts }));

/// The strokes of a flat segment list, four numbers a line.
export function handSegStrokes(segs: ArrayLike<number>, { hand, strength }: Hand, options?: HandOptions): Stroke[] {
  const strokes: Stroke[] = [];
  for (let i = 0; i + 3 < segs.length; i += 4) strokes.push(...strokesOf(handPath([segs[i], segs[i + 1], segs[i + 2], segs[i + 3]], hand, strength, options)));
  return strokes;
}

/// The strokes of polylines, piece by piece.
export const handStrokes = (lines: readonly (readonly Point[])[], hand: Hand, options?: HandOptions): Stroke[] =>
  lines.flatMap((points) => handSegStrokes(points.slice(1).flatMap((p, i) => [...points[i], ...p]), hand, options));

/// The strokes of arcs: each is drawn as a straight line of its length, which is then bent.
export const handArcStrokes = (arcs: readonly SceneArc[], { hand, strength }: Hand, { paper, key = '' }: HandOptions = {}): Stroke[] =>
  arcs.flatMap(({ c, r, a0, a1 }) => {
    const length = r * Math.abs(a1 - a0);
    const way = Math.sign(a1 - a0) || 1;
    const paths = handPath([0, 0, length, 0], hand, strength, { paper, key: `${key}|${q(c[0])},${q(c[1])},${q(r)},${q(a0 * 1000)}` });
    return strokesOf(paths.map((pts) => bent(pts).map(([x, y]): Point => {
      const angle = a0 + (way * x) / r;
      return [c[0] + (r + y) * Math.cos(angle), c[1] + (r + y) * Math.sin(angle)];
    })));
    /// A ruled one needs points between its ends.
    function bent(pts: Point[]): Point[] {
      if (pts.length > 2) return pts;
      const steps = Math.max(2, Math.ceil(Math.abs(a1 - a0) / 0.1));
      return Array.from({ length: steps + 1 }, (_, i) => [(distance(pts[0], pts[1]) * i) / steps, 0]);
    }
  });

/// How the strokes of a pass look. All of the first pass lie under those of the second.
export const passLook = (hand: string, pass: number): PassLook => (Object.hasOwn(HANDS, hand) ? HANDS[hand].passes[pass] : undefined) ?? RULED;

/// How many passes a hand draws.
export const passesOf = (hand: string): number => (Object.hasOwn(HANDS, hand) && HANDS[hand].second ? 2 : 1);
