/// The runs that the storey shown has in its plan: those whose heights reach into what the view shows, also of other
/// storeys. A storey is laid out again only when one of its runs has changed.

import type { Point } from '../../../base/plane';
import type { IfcFile } from '../../ifc/model';
import { readLevels } from '../../model/levels';
import { planMap } from '../../model/storey-frames';
import type { DrawKit } from '../../plan/draw/kit';
import { classHidden } from '../../plan/scene/view-range';
import { reading } from '../../plan/tools/reading-ui';
import type { ModelWriter } from '../../write/writer';
import { mepLayout, planLayout, type Layout, type RunLayout } from './layout';
import { along, type AlongRun, type Run } from './run';
import { readRuns } from './store';
import type { RunKind } from './systems';

export interface RunHere {
  run: Run;
  layout: RunLayout;
  up: number; // mm from the storey shown up to the run's own
  map: ((p: Point) => Point) | null; // into the plan shown, for runs of other storeys
}

const laidOut = new WeakMap<IfcFile, Map<number, { runs: readonly Run[]; layouts: ReadonlyMap<string, RunLayout> }>>();

export function layoutsOf(w: ModelWriter, storey: number, runs: readonly Run[]): ReadonlyMap<string, RunLayout> {
  const storeys = laidOut.get(w.file) ?? new Map<number, { runs: readonly Run[]; layouts: ReadonlyMap<string, RunLayout> }>();
  laidOut.set(w.file, storeys);
  const known = storeys.get(storey);
  if (known && known.runs.length === runs.length && known.runs.every((run, i) => run === runs[i])) return known.layouts;
  let layouts: ReadonlyMap<string, RunLayout>;
  try {
    layouts = planLayout(runs);
  } catch {
    const plain: Layout = mepLayout(runs);
    layouts = plain.error === undefined ? plain.runs : new Map();
  }
  storeys.set(storey, { runs, layouts });
  return layouts;
}

export type RunsHere = () => RunHere[];

export const runsHere = (kit: () => DrawKit): RunsHere =>
  reading(
    kit,
    (w, level) => {
      const byStorey = new Map<number, Run[]>();
      for (const run of readRuns(w)) byStorey.set(run.storey, [...(byStorey.get(run.storey) ?? []), run]);
      if (!byStorey.size) return [];
      const elevations = new Map(readLevels(w).map(({ id, elevation }) => [id, elevation]));
      const base = elevations.get(level) ?? 0;
      return [...byStorey].flatMap(([storey, runs]) => {
        const layouts = layoutsOf(w, storey, runs);
        const map = storey === level ? null : planMap(w, storey, level);
        return runs.flatMap((run): RunHere[] => {
          const layout = layouts.get(run.guid);
          return layout ? [{ run, layout, map, up: (elevations.get(storey) ?? 0) - base }] : [];
        });
      });
    },
    [],
  );

export const CLASS: Record<RunKind, string> = { pipe: 'IfcPipeSegment', duct: 'IfcDuctSegment' };

/// What is being drawn: only runs that can be joined to it catch the pointer then.
export const inHand: { now: () => { kind: RunKind; system: string } | null } = { now: () => null };

/// Runs that another feature shows alone, by their GlobalIds.
export const isolated: { runs: ReadonlySet<string> | null } = { runs: null };

/// Colours that another feature gives to parts of runs, by their line numbers.
export const runColours: { now: ReadonlyMap<number, string> | null } = { now: null };

/// How far below its floor a storey's own runs still show, dashed: drains lie there. A view that is given a lowest height
/// keeps to it.
const UNDER_FLOOR = 1500; // mm

/// Whether a run shows in the plan at hand.
export function isVisible(kit: DrawKit, { run, up, layout, map }: RunHere): boolean {
  if (isolated.runs && !isolated.runs.has(run.guid)) return false;
  const { viewRange: range, level, levelAbove } = kit;
  if (classHidden(range.hiddenClasses, CLASS[run.kind]) || range.hiddenGuids.has(run.guid)) return false;
  const gap = levelAbove && level ? levelAbove.elevation - level.elevation : 0;
  const top = range.top && range.top > 0 ? range.top : gap > 0 ? gap : level?.height || 3000;
  const heights = layout.legs.flatMap(({ a, b }) => [a[2] + up, b[2] + up]);
  const low = range.bottom || (map || kit.S.kind === 'rcp' ? 0 : -UNDER_FLOOR);
  return Math.max(...heights) >= low - 1 && Math.min(...heights) <= top + 1;
}

export interface NearRun {
  here: RunHere;
  where: AlongRun;
}

/// The nearest visible run of a kind whose line passes within a tolerance, or under the point.
export function runNear(kit: DrawKit, runs: readonly RunHere[], p: Point, kind: RunKind | null, tolerance: number): NearRun | null {
  let best: NearRun | null = null;
  for (const here of runs) {
    if ((kind && here.run.kind !== kind) || here.map) continue;
    const { legs, sec } = here.layout;
    const reach = Math.max(tolerance, sec.w / 2);
    const off = (axis: 0 | 1) => legs.every(({ a, b }) => Math.min(a[axis], b[axis]) - reach > p[axis]) || legs.every(({ a, b }) => Math.max(a[axis], b[axis]) + reach < p[axis]);
    if (off(0) || off(1) || !isVisible(kit, here)) continue;
    const where = along(here.run, p);
    if (where && where.d <= reach && (!best || where.d < best.where.d)) best = { here, where };
  }
  return best;
}

