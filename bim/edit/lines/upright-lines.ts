/// Curtain systems and reference planes as lines of the plan. Their own records stand in the model's axes.

import type { Point } from '../../../base/plane';
import { fromPlane, isUpright, type Vector } from '../../../base/plane-frame';
import { refuse } from '../../../base/refusal';
import { apply, invert, type Matrix } from '../../ifc/geometry/math';
import { readCurtains, writeCurtain } from '../../walls/curtain/curtain-model';
import type { ModelWriter } from '../../write/writer';
import { readRefPlanes, setRefLine } from '../workplane/plane-records';
import { traceOf } from '../workplane/work-plane';
import type { LineChange, LineKind } from './line-elements';
import { curtainOn, uprightCurtain } from './line-geometry';

/**
 * Presents curtain systems and reference planes as two-point lines of a storey's plan, so that a
 * line tool can read and change them. Reading takes points from the model's axes through the
 * inverse of the storey's matrix; writing takes the changed ends through the matrix itself. This
 * helper serves both directions: without a matrix x and y pass unchanged, and the height is
 * dropped either way.
 */
const through = (matrix: Matrix | undefined, [x, y, z]: Vector): Point => {
  const [px, py] = matrix ? apply(matrix, x, y, z) : [x, y];
  return [px, py];
};
const inPlan = (w: ModelWriter, level: number) => {
  const back = invert(w.storeyWorld(level));
  return (p: Vector) => through(back, p);
};
/// The ends of a changed line in the model's plan.
const ends = (w: ModelWriter, { el, pts }: LineChange): [Point, Point] => {
  const world = w.storeyWorld(el.level);
  // Only the first and the last point count; points between them have no place in a straight
  // record.
  const [a, b] = [pts[0], pts[pts.length - 1]].map(([x, y]) => through(world, [x, y, 0]));
  // Measured after the transform: a line of length 0.5 is refused, one of exactly 1 passes.
  return Math.hypot(b[0] - a[0], b[1] - a[1]) >= 1 ? [a, b] : refuse('spaces.err.short');
};

export const curtainLines: LineKind = {
  kind: 'curtain',
  read(w, level) {
    const to = inPlan(w, level);
    return readCurtains(w).flatMap((curtain) => {
      // False for a curtain of another storey, which leaves it out just as one that isn't upright.
      const range = curtain.storey === level && uprightCurtain(curtain);
      if (!range) return [];
      const { id, guid, frame, mullion, panel, mullions } = curtain;
      return [{ id, guid, pts: [range.u0, range.u1].map((u) => to(fromPlane(frame, u, 0))), t: mullions ? mullion.depth : panel.thickness, parts: [] }];
    });
  },
  set(w, changes) {
    for (const change of changes) {
      const curtain = readCurtains(w).find(({ id }) => id === change.el.id);
      const range = curtain && uprightCurtain(curtain);
      if (!range) refuse('model.err.cw.gone');
      // The spread keeps what curtainOn doesn't return, so the new line replaces only the
      // properties it gives.
      writeCurtain(w, { ...curtain, ...curtainOn(curtain, range, ...ends(w, change)) });
    }
  },
};

export const refLines: LineKind = {
  kind: 'refplane',
  read(w, level) {
    const to = inPlan(w, level);
    return readRefPlanes(w).flatMap((plane) => (plane.storey === level && isUpright(plane.frame) ? [{ id: plane.id, guid: plane.guid, pts: traceOf(plane).map(to), t: 0, parts: [] }] : []));
  },
  set(w, changes) {
    for (const change of changes) setRefLine(w, change.el.id, ...ends(w, change));
  },
};
