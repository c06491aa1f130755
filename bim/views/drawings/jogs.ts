/// Section lines with jogs: they run in pieces parallel to the first one, joined by steps square to it. In the view
/// the pieces stand side by side, and "across" is the distance along them laid end to end.

import { along, distance, dot, left, sub, unit, type Point } from '../../../base/plane';
import type { SectionLine } from '../sections/section-lines';

export interface LineFrame {
  o: Point;
  u: Point; // along the first piece
  n: Point; // square to it, to the left
}

export interface Piece {
  a: Point;
  b: Point;
  t0: number; // mm along u from o
  t1: number;
  across0: number;
  across1: number;
}

export interface Step {
  a: Point;
  b: Point;
  t: number;
  across: number;
  offset: number; // to the left positive
}

export interface LineWalk {
  f: LineFrame;
  pieces: Piece[];
  steps: Step[];
  pts: Point[];
}

const SAME = 1e-3; // mm between places that are one
const EPS = 1e-6;

const isPoint = (p: unknown): p is Point => Array.isArray(p) && p.length >= 2 && Number.isFinite(p[0]) && Number.isFinite(p[1]);

export const pointsOf = ({ points, a, b }: SectionLine): readonly Point[] => points ?? [a, b];

/// The frame of a line by its first segment that has a length; null without one.
export function frameOf(points: readonly Point[]): LineFrame | null {
  if (!points?.length || !points.every(isPoint)) return null;
  const [o] = points;
  const next = points.find((p) => distance(o, p) > SAME);
  const u = next && unit(sub(next, o));
  return u ? { o, u, n: left(u) } : null;
}

/// The points with every segment along u or n: what lies between goes to the nearer of both. Repeated points and
/// returning ones are dropped, steps in a row are one, and the line ends with a piece. Null when nothing usable is left.
export function normalizePoints(points: readonly Point[]): Point[] | null {
  const f = frameOf(points);
  if (!f) return null;
  const moves: { piece: boolean; by: number }[] = [];
  let at = f.o;
  for (const p of points.slice(1)) {
    const d = sub(p, at);
    const [du, dn] = [dot(d, f.u), dot(d, f.n)];
    const piece = Math.abs(du) >= Math.abs(dn);
    const by = piece ? du : dn;
    at = along(at, piece ? f.u : f.n, by);
    const before = moves.at(-1);
    if (before?.piece === piece) before.by += by;
    else if (Math.abs(by) > SAME) moves.push({ piece, by });
    // two moves that took each other back leave their neighbours side by side
    while (moves.length && Math.abs(moves.at(-1)!.by) <= SAME) moves.pop();
  }
  if (moves.length && !moves.at(-1)!.piece) moves.pop();
  if (!moves.length || moves.some(({ piece, by }) => piece && by <= 0)) return null;
  const out: Point[] = [f.o];
  for (const { piece, by } of moves) out.push(along(out[out.length - 1], piece ? f.u : f.n, by));
  return out;
}

export function walk(line: SectionLine): LineWalk | null {
  const pts = normalizePoints(pointsOf(line));
  const f = pts && frameOf(pts);
  if (!pts || !f) return null;
  const found: LineWalk = { f, pieces: [], steps: [], pts };
  let [t, across] = [0, 0];
  for (let i = 1; i < pts.length; i++) {
    const [a, b] = [pts[i - 1], pts[i]];
    const d = sub(b, a);
    const [dt, ds] = [dot(d, f.u), dot(d, f.n)];
    if (Math.abs(ds) <= 1e-6 + distance(a, b) * 1e-6) {
      found.pieces.push({ a, b, t0: t, t1: t + dt, across0: across, across1: across + dt });
      t += dt;
      across += dt;
    } else found.steps.push({ a, b, t, across, offset: ds });
  }
  return found;
}

export const piecesOf = (line: SectionLine): Piece[] => walk(line)?.pieces ?? [];
export const stepsOf = (line: SectionLine): Step[] => walk(line)?.steps ?? [];
export const acrossLength = (line: SectionLine): number => piecesOf(line).reduce((sum, { across0, across1 }) => sum + across1 - across0, 0);

// Changing a line

const withPoints = <L extends SectionLine>(line: L, points: Point[]): L => {
  const { points: _, ...rest } = line;
  const straight = points.length <= 2;
  return { ...rest, a: points[0], b: points[points.length - 1], ...(straight ? {} : { points }) } as L;
};

/// Puts a step at a place, given in mm along the line or as a plan point, and moves all that follows by the offset.
export function addJog<L extends SectionLine>(line: L, place: number | Point, offset: number): L | null {
  const found = walk(line);
  if (!found || !Number.isFinite(offset) || Math.abs(offset) <= SAME) return null;
  const { f, pieces, pts } = found;
  const t = typeof place === 'number' ? place : isPoint(place) ? dot(sub(place, f.o), f.u) : NaN;
  const piece = pieces.find(({ t0, t1 }) => t > t0 + SAME && t < t1 - SAME);
  if (!piece) return null;
  const at = pts.indexOf(piece.a) + 1;
  const corner = along(piece.a, f.u, t - piece.t0);
  const moved = normalizePoints([...pts.slice(0, at), corner, ...[corner, ...pts.slice(at)].map((p) => along(p, f.n, offset))]);
  return moved && withPoints(line, moved);
}

/// Slides a step along the line, strictly between its neighbours.
export function moveJog<L extends SectionLine>(line: L, index: number, place: number): L | null {
  const found = walk(line);
  const step = found?.steps[index];
  if (!found || !step || !Number.isFinite(place)) return null;
  const { f, steps, pieces, pts } = found;
  const [low, high] = [steps[index - 1]?.t ?? 0, steps[index + 1]?.t ?? pieces[pieces.length - 1].t1];
  if (place <= low + SAME || place >= high - SAME) return null;
  const at = pts.indexOf(step.a, 1);
  if (at < 1) return null;
  const moved = normalizePoints(pts.map((p, i) => (i === at || i === at + 1 ? along(p, f.u, place - step.t) : p)));
  return moved && withPoints(line, moved);
}

/// The straight line that goes on where the first piece runs, as long as the whole.
export function removeJogs<L extends SectionLine>(line: L): L | null {
  const found = walk(line);
  return found && withPoints(line, [found.f.o, along(found.f.o, found.f.u, acrossLength(line))]);
}

// Places in the plan and in the view

export function planToAcross(line: SectionLine, p: Point): { across: number; piece: number; off: number; inside: boolean } | null {
  const found = walk(line);
  if (!found || !isPoint(p)) return null;
  const { f, pieces } = found;
  const t = dot(sub(p, f.o), f.u);
  const before = pieces.findIndex(({ t1 }) => t1 - EPS > t);
  const index = before < 0 ? pieces.length - 1 : before;
  const { a, t0, t1, across0 } = pieces[index];
  return {
    across: across0 + Math.min(t1, Math.max(t0, t)) - t0,
    piece: index,
    off: dot(sub(p, a), f.n),
    inside: t >= -EPS && t <= pieces[pieces.length - 1].t1 + EPS && t >= t0 - EPS,
  };
}

export function acrossToPlan(line: SectionLine, across: number): Point | null {
  const found = walk(line);
  if (!found || !Number.isFinite(across)) return null;
  const { pieces, f } = found;
  const { a, across0, across1 } = pieces.find((piece) => piece.across1 - EPS > across) ?? pieces[pieces.length - 1];
  return along(a, f.u, Math.min(across1 - across0, Math.max(0, across - across0)));
}
