/// Runs as lines of the plan: they are aligned, offset, trimmed, extended and divided like whatever has a line. What
/// stands along a run stays in its place, and goes with the piece that it is on.

import { distance } from '../../../base/plane';
import type { Vector } from '../../../base/plane-frame';
import { refuse } from '../../../base/refusal';
import type { LineChange, LineKind } from '../../edit/lines/line-elements';
import { along, onPath, type PathPoint } from '../../edit/lines/line-geometry';
import { shift } from '../../model/moving/motions';
import type { ModelWriter } from '../../write/writer';
import { moveRuns } from './move-runs';
import { regenMep } from './regen';
import { lengthOfRun, sectionOf, type Run, type RunFields } from './run';
import { readRuns, runById, writeDef } from './store';

const SAME = 0.01; // mm
const flat = (p: PathPoint | Vector): [number, number] => [p[0], p[1]];
const isSame = (p: PathPoint | Vector, q: PathPoint | Vector): boolean => distance(flat(p), flat(q)) < SAME && Math.abs((p[2] ?? 0) - (q[2] ?? 0)) < SAME;

/// How a run goes on along a line that is a part of its own, or goes beyond it.
function relaid(run: Run, pts: readonly PathPoint[]): Partial<RunFields> {
  const own = run.points.map(([x, y, z]): PathPoint => [x, y, z]);
  const line = pts.map((p): Vector => [p[0], p[1], p[2] ?? onPath(own, flat(p)).z]);
  const { off, s, s3 } = onPath(own, flat(line[0]));
  const cut = off < 1 && !isSame(line[0], own[0]);
  // the fall begins anew, and the pipe stays where it is
  const points = line.map(([x, y, z]): Vector => [x, y, z - (cut ? run.slope * s : 0)]);
  const from = cut ? s3 : 0;
  const { valves, instruments } = along(run, from, from + lengthOfRun({ points, slope: run.slope }));
  return { points, valves, instruments, ends: [isSame(line[0], own[0]) ? run.ends[0] : null, isSame(line[line.length - 1], own[own.length - 1]) ? run.ends[1] : null] };
}

/// The way that a whole line went, or null when it also changed.
function wayOf(run: Run, pts: readonly PathPoint[]): [number, number] | null {
  if (pts.length !== run.points.length) return null;
  const [dx, dy] = [pts[0][0] - run.points[0][0], pts[0][1] - run.points[0][1]];
  return run.points.every(([x, y], i) => distance([x + dx, y + dy], flat(pts[i])) < SAME) ? [dx, dy] : null;
}

function set(w: ModelWriter, changes: readonly LineChange[]): void {
  const storeys = new Set<number>();
  for (const { el, pts } of changes) {
    const run = runById(w, el.id) ?? refuse('mep.err.none');
    const way = wayOf(run, pts);
    if (way) moveRuns(w, new Set([run.id]), { on: () => shift(...way) });
    else {
      writeDef(w, run.id, { ...run, ...relaid(run, pts) });
      storeys.add(run.storey);
    }
  }
  for (const storey of storeys) regenMep(w, storey);
}

export const runLines: LineKind = {
  kind: 'run',
  // a riser is no line in the plan
  read: (w, level) =>
    readRuns(w, level).flatMap(({ points, ...run }) => {
      const isLine = points.slice(1).some((p, i) => distance(flat(p), flat(points[i])) >= 1);
      return isLine ? [{ id: run.id, guid: run.guid, pts: points.map(([x, y, z]): PathPoint => [x, y, z]), t: sectionOf(run)?.w ?? 0, parts: run.parts }] : [];
    }),
  set,
};
