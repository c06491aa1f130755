/// Runs go through motions of the plan by their corners. What ends on a moved run follows it, as long as its own last
/// leg can be drawn to the new place.

import { distance, meetLines, segmentDistance, sub as subPlane, type Point } from '../../../base/plane';
import { add, dot, mul, sub, type Vector } from '../../../base/plane-frame';
import type { Write } from '../../edit/levels/relevel-ops';
import type { MotionContext } from '../../edit/transform/kinds';
import type { ModelWriter } from '../../write/writer';
import { legsOf, runVertices, sectionOf, type Leg, type Run } from './run';
import { regenMep } from './regen';
import { readRuns, runById, writeDef } from './store';

/// The run that an element is a part of, or null.
export function runOfPart(w: ModelWriter, id: number): Run | null {
  const whole = w.file.type(id) === 'IFCELEMENTASSEMBLY' ? id : w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects').map((relation) => w.read.r(relation, 'RelatingObject'))[0];
  return whole === undefined ? null : (runById(w, whole) ?? null);
}

export function moveRuns(w: ModelWriter, ids: ReadonlySet<number>, { on }: Pick<MotionContext, 'on'>): void {
  const all = readRuns(w);
  const moved = new Set(all.filter((run) => ids.has(run.id) || run.parts.some((part) => ids.has(part))));
  const next = new Map<Run, Vector[]>();
  for (const run of moved) {
    const { pt } = on(run.storey);
    next.set(run, run.points.map(([x, y, z]) => [...pt([x, y]), z]));
  }
  // a copy still lies on its original, and leaves alone
  const stay = all.filter((run) => !moved.has(run));
  const led = [...moved].filter((run) => !stay.some((other) => other.storey === run.storey && isSameLine(other.points, run.points)));
  for (const run of stay) {
    const points = followed(run, led.filter(({ storey, kind }) => storey === run.storey && kind === run.kind), on(run.storey).pt);
    if (points) next.set(run, points);
  }
  for (const [run, points] of next) writeDef(w, run.id, { ...run, points });
  for (const storey of new Set([...next.keys()].map((run) => run.storey))) regenMep(w, storey);
}

const isSameLine = (a: readonly Vector[], b: readonly Vector[]): boolean => a.length === b.length && a.every((p, i) => Math.hypot(...sub(p, b[i])) < 0.01);

/// The corners of a run whose ends stand on moved ones, or null when none does. The last leg keeps its line where that
/// still meets the other run.
function followed(run: Run, moved: readonly Run[], pt: (p: Point) => Point): Vector[] | null {
  let points: Vector[] | null = null;
  const legs = legsOf(runVertices(run));
  if (!legs.length) return null;
  for (const e of [0, 1] as const) {
    const at = e ? run.points.length - 1 : 0;
    const own = legs[e ? legs.length - 1 : 0];
    const end = e ? own.b : own.a;
    const host = run.ends[e] ? undefined : moved.flatMap((other) => legUnder(end, other) ?? [])[0];
    if (!host) continue;
    const [a, b] = [pt([host.a[0], host.a[1]]), pt([host.b[0], host.b[1]])];
    const flat = Math.hypot(own.d[0], own.d[1]) > 0.1 && distance(a, b) > 1;
    const meeting = flat ? meetLines([end[0], end[1]], [own.d[0], own.d[1]], a, subPlane(b, a)) : null;
    const fits = meeting && segmentDistance(meeting, a, b) < 1;
    points ??= [...run.points];
    points[at] = [...(fits ? meeting : pt([end[0], end[1]])), run.points[at][2]];
  }
  return points;
}

/// The leg of a run that a point lies on.
function legUnder(p: Vector, host: Run): Leg | undefined {
  const reach = (sectionOf(host)?.w ?? 0) / 2 + 1;
  return legsOf(runVertices(host)).find(({ a, d, long }) => {
    const foot = add(a, mul(d, Math.min(long, Math.max(0, dot(sub(p, a), d)))));
    return Math.hypot(...sub(p, foot)) <= reach;
  });
}

/// Brings a run that was put on another level in step with its height there.
export const runToLevel: Write = (w, { id }, { from, to, keep }) => {
  const run = runById(w, id);
  if (run && keep === 'height') writeDef(w, id, { ...run, points: run.points.map(([x, y, z]) => [x, y, z + from.elevation - to.elevation]) });
  for (const storey of [from.id, to.id]) regenMep(w, storey);
};
