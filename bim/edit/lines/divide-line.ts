/// Dividing and offsetting beams, separators and other elements drawn along lines. The first piece stays the element itself; the
/// others are copies of it with their own part of the line.

import { refuse } from '../../../base/refusal';
import { elementNow, lineKinds, type LineElement } from './line-elements';
import { offsetPoints, type PathPoint } from './line-geometry';
import { pinGuard } from '../../model/pins';
import { copyIn } from '../transform/copies';
import { op, type Operation, type OpResult } from '../../write/operation';
import { dividePlan, type DivideOptions } from '../../walls/divide';

/// A grid line names a place, and a curved element has no line to cut.
export const isDivisible = ({ kind, edgeOnly, bulge, pts }: LineElement): boolean => kind !== 'wall' && kind !== 'grid' && !edgeOnly && !bulge && pts.length > 1;

const legOf = (p: PathPoint, q: PathPoint): number => Math.hypot(...q.map((value, i) => value - (p[i] ?? value)));

export const pathLength = ({ pts }: Pick<LineElement, 'pts'>): number => pts.slice(1).reduce((sum, q, i) => sum + legOf(pts[i], q), 0);

/// The point so far along an element's path, measured in space, with the leg that it lies on.
export function pointAlong({ pts }: Pick<LineElement, 'pts'>, s: number): { p: PathPoint; leg: number } {
  let left = s;
  for (let i = 0; i + 1 < pts.length; i++) {
    const length = legOf(pts[i], pts[i + 1]);
    if (left <= length || i + 2 === pts.length) {
      const k = Math.min(1, Math.max(0, length > 0 ? left / length : 0));
      return { p: pts[i].map((value, axis) => value + ((pts[i + 1][axis] ?? value) - value) * k) as unknown as PathPoint, leg: i };
    }
    left -= length;
  }
  return { p: pts[0], leg: 0 };
}

function part(el: LineElement, from: number, to: number): PathPoint[] {
  const [a, b] = [pointAlong(el, from), pointAlong(el, to)];
  const between = el.pts.slice(a.leg + 1, b.leg + 1).filter((q) => legOf(a.p, q) > 1 && legOf(q, b.p) > 1);
  return [a.p, ...between, b.p];
}

/// A copy of an element beside it, so far to the left of its path.
export function offsetLine(from: LineElement, by: number): Operation<OpResult & { made: Map<string, number> }> {
  return op((w) => {
    const el = elementNow(w, from);
    const kind = lineKinds.find((each) => each.kind === el.kind) ?? refuse('model.err.gone');
    const id = copyIn(w, [el.id]).get(el.id) ?? refuse('model.err.gone');
    kind.set(w, [{ el: { ...el, id, guid: w.guidOf(id) ?? '' }, pts: offsetPoints(el.pts, by) }]);
    return { id, ids: [id] };
  });
}

export function divideLine(from: LineElement, options: DivideOptions): Operation<OpResult & { made: Map<string, number> }> {
  const given = { ...options, gap: 0 };
  return op((w) => {
    const el = elementNow(w, from);
    pinGuard(w, el.id);
    if (given.mode === 'courses') refuse('walls.err.div.other');
    const length = pathLength(el);
    const { cuts } = dividePlan(length, given, []);
    if (!cuts.length) refuse('walls.err.div.nothing');
    const kind = lineKinds.find((each) => each.kind === el.kind) ?? refuse('model.err.gone');
    const ends = [0, ...cuts, length];
    const pieces = cuts.map((_, i) => {
      const id = copyIn(w, [el.id]).get(el.id) ?? refuse('model.err.gone');
      return { el: { ...el, id, guid: w.guidOf(id) ?? '' }, pts: part(el, ends[i + 1], ends[i + 2]) };
    });
    const all = [{ el, pts: part(el, 0, cuts[0]) }, ...pieces];
    kind.set(w, all);
    return { id: el.id, ids: all.map((piece) => piece.el.id) };
  });
}
