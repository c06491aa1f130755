/// Grips at the corners of a picked line of the site. What is dragged is written once the pointer lets go.

import { distance, type Point } from '../../base/plane';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { POLY_KEYS } from '../plan/geometry/floor-outline';
import { polyProblem } from '../plan/geometry/space-geometry';

export interface Cornered {
  points: Point[]; // in the plan
  closed: boolean;
  change(points: Point[]): void;
}

const REACH = 9; // px

export function cornerGrips(kit: () => DrawKit, picked: (id: number) => Cornered | null): DrawExtension {
  // The line is held from down until up, so a drag ends on the line it began on even if the
  // selection changes meanwhile.
  let drag: { line: Cornered; at: number; to: Point } | null = null;
  const here = (): Cornered | null => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' && S.kind === 'plan' ? selectedKeys() : [];
    return keys.length === 1 ? picked(keys[0] - kb) : null;
  };
  return {
    tools: [],
    down(p) {
      const line = here();
      // The reach is turned from pixels into plan millimetres, so it covers the same distance on
      // screen at each zoom. Of several corners within reach the first in order wins, not the
      // nearest.
      const at = line ? line.points.findIndex((corner) => distance(p, corner) <= kit().pv.pxToMm(REACH)) : -1;
      drag = line && at >= 0 ? { line, at, to: line.points[at] } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = kit().snapAt(p, event).p;
    },
    up(_, __, { moved, cancel }) {
      const done = drag;
      // Cleared before the checks below, so a cancelled or tiny drag lets go too and the overlay
      // shows the line's own points again.
      drag = null;
      if (!done || cancel || moved <= 4) return;
      const points = done.line.points.with(done.at, done.to);
      const problem = done.line.closed ? polyProblem(points) : null;
      if (problem) kit().status(kit().t(POLY_KEYS[problem]), true);
      else done.line.change(points);
    },
    overlay(overlay) {
      const line = drag?.line ?? here();
      if (!line) return;
      const points = drag ? line.points.with(drag.at, drag.to) : line.points;
      const from = line.closed ? [...points, points[0]] : points;
      // Joins each point to the one before it: four corners give four lines when closed, as the
      // first is repeated, and three when open.
      overlay.lines.push(...from.slice(1).map((p, i): [number, number, number, number] => [...from[i], ...p]));
      for (const p of points) overlay.grips.push({ p, kind: 'end' });
    },
  };
}
