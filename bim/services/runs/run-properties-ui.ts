/// What the properties panel says of picked runs. A part stands for its run.

import type { SectionContent } from '../../core/state';
import { fmtLen, isMetric, unitMark } from '../../core/units';
import type { DrawKit } from '../../plan/draw/kit';
import { rowsFor } from '../../plan/tools/rows-ui';
import { together } from '../../write/together';
import { lengthOfRun, pipeRows, type Run, type RunFields } from './run';
import { changeRun } from './run-ops';
import type { RunHere } from './runs-here-ui';
import { fmtSlope, parseSlope } from './slope-text';
import { nameOfRun, RUN_PSET } from './store';
import { DUCT_SYSTEMS, isCarrier, PIPE_SYSTEMS, systemLabel } from './systems';

/**
 * Picked ids may be those of runs or of parts. Null means no section at all: when something other
 * than a run is picked too, or when the runs differ in kind or mix carriers with other systems.
 */
export function runSection(kit: DrawKit, here: readonly RunHere[], ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, units } = kit;
  const runs = here.map(({ run }) => run).filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  const held = new Set(runs.flatMap(({ id, parts }) => [id, ...parts]));
  if (!runs.length || ![...ids].every((id) => held.has(id))) return null;
  const [{ kind, mat, cls, system, shape }] = runs;
  if (runs.some((run) => run.kind !== kind || isCarrier(run.system) !== isCarrier(system))) return null;

  const rows = rowsFor<Run, Partial<RunFields>>(kit, runs, (changes) => {
    const picked = new Set(runs.map(({ guid }) => guid));
    // All picked runs change in one commit, and afterwards the first part of each is selected,
    // which is enough to stand for its run.
    kit.commit(together(runs.map(({ guid }) => changeRun(guid, changes))), {
      label: runs.length === 1 ? nameOfRun(runs[0]) : t('model.elements', { n: runs.length }),
      verb: t('model.verb.changed'),
      select: here.filter(({ run }) => picked.has(run.guid)).flatMap(({ run }) => run.parts.slice(0, 1).map((id) => kit.kb + id)),
    });
  });
  const systems = Object.keys(kind === 'pipe' ? PIPE_SYSTEMS : DUCT_SYSTEMS).map((key) => [key, systemLabel(kind, key)] as const);
  // The size list and the labels below come from the first run, so they hold for the others only
  // if material, class and shape agree.
  const alike = runs.every((run) => run.mat === mat && run.cls === cls && run.shape === shape);
  // A label of the row's own goes first; in metric units a dn of 50 for size 2 reads DN 50 (2").
  const sizes = pipeRows(mat, cls).map((row) => [row.size, row.label ?? (isMetric(units) && row.dn ? `DN ${row.dn} (${row.size}")` : `${row.size}"`)] as const);
  const long = runs.reduce((sum, run) => sum + lengthOfRun(run), 0);
  const slope = { ...rows.text('mep.slope', (run) => fmtSlope(run.slope, units)), edit(text: string) {
    const ratio = parseSlope(text);
    // A level run is allowed, a ratio of 1 or more is not, and NaN fails both comparisons and so
    // ends in the message too.
    if (ratio >= 0 && ratio < 1) rows.change({ slope: ratio });
    else kit.status(t('mep.err.slope'), true);
  } };
  // The height row appears for a single run and shifts all its points alike: starting at 2500 with
  // a corner at 2600, a new height of 2700 puts the corner at 2800. A round duct's diameter is
  // written to both w and h, which keeps them equal. The length is the sum over all picked runs.
  return [{
    id: RUN_PSET,
    title: runs.length === 1 ? nameOfRun(runs[0]) : t('model.elements', { n: runs.length }),
    rows: [
      ...(isCarrier(system) ? [] : [rows.choice('mep.system', (run) => run.system, systems, (key) => ({ system: key }))]),
      ...(kind === 'pipe' && alike ? [rows.choice('mep.size', ({ size }) => size, sizes, (size) => ({ size }))] : []),
      ...(kind === 'duct' && alike && system !== 'conduit'
        ? [
            rows.length(shape === 'round' ? 'struct.diameter' : 'struct.width', ({ w }) => w, (w) => (shape === 'round' ? { w, h: w } : { w }), 10),
            ...(shape === 'round' ? [] : [rows.length('struct.depth', ({ h }) => h, (h) => ({ h }), 10)]),
          ]
        : []),
      ...(runs.length === 1 ? [rows.length('mep.height', ({ points }) => points[0][2], (z) => raised(runs[0], z), -Infinity)] : []),
      ...(kind === 'pipe' ? [slope] : []),
      { label: t('struct.length'), value: fmtLen(long, units), unit: units === 'ftin' ? '' : unitMark(units) },
    ],
  }];
}

/// The whole run goes up or down with its start.
const raised = ({ points }: Run, z: number): Partial<RunFields> => ({ points: points.map(([x, y, old]) => [x, y, old + z - points[0][2]]) });
