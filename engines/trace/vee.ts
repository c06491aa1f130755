/// The V-model: each requirement down through its designs and their implementations, and back up through its
/// tests and their results.

import { testsOf } from './checks';
import { msg, problem, type Item, type Outcome, type Status, type Trace } from './model';
import type { Problem, Severity } from './problem';

/**
 * The order matters: veeCoverage unpacks its counts by position, so a stage put in between would
 * shift the figures of those after it.
 */
export const VEE_STAGES = ['design', 'implementation', 'test', 'result'] as const;
export type VeeStage = (typeof VEE_STAGES)[number];

export interface VeeRow {
  id: string;
  title: string;
  status: Status | null;
  parent: string | null;
  leaf: boolean; // no requirement sits under it or derives from it
  designs: string[]; // what satisfies it
  implementations: string[]; // what satisfies it, or one of its designs
  tests: { id: string; outcome: Outcome; at: string | null }[];
  /**
   * One flag for each stage, true as soon as a single item or result is there.
   */
  has: Record<VeeStage, boolean>;
  passed: boolean; // every test, and there is one
  failed: boolean; // some test
  complete: boolean;
}

/**
 * An element counts as a design throughout, in the rows as well as in the gaps.
 */
const isDesign = ({ kind }: Item) => kind === 'design' || kind === 'element';
const isImplementation = ({ kind }: Item) => kind === 'implementation';

/**
 * Rejected requirements get no row, so they lower no share and raise no gap of their own.
 */
export function veeRows(spec: Trace): VeeRow[] {
  return spec.requirements.filter(({ status }) => status !== 'rejected').map(({ id, title, status, parent }) => {
    const satisfying = spec.related(id, 'satisfies');
    const designs = satisfying.filter(isDesign);
    // Implementations are found on the requirement itself or one step further, through a design. A
    // design that satisfies another design is not followed.
    const built = [...satisfying, ...designs.flatMap((design) => spec.related(design.id, 'satisfies'))].filter(isImplementation);
    // An implementation linked both to the requirement and to its design is found twice and listed
    // once.
    const implementations = [...new Set(built.map((item) => item.id))];
    const tests = testsOf(spec, id).map((test) => ({ id: test.id, outcome: test.outcome, at: test.at }));
    // One test with a result is enough for the result stage, whereas passed needs a pass from
    // every test.
    const has = {
      design: designs.length > 0,
      implementation: implementations.length > 0,
      test: tests.length > 0,
      result: tests.some((test) => spec.latest(test.id)),
    };
    // every() is true for an empty list, so without has.test a requirement with no tests would
    // pass.
    const passed = has.test && tests.every(({ outcome }) => outcome === 'pass');
    return {
      id, title, status, parent,
      leaf: ![...spec.children(id), ...spec.related(id, 'derives')].some(({ kind }) => kind === 'requirement'),
      designs: designs.map((item) => item.id), implementations, tests, has, passed,
      failed: tests.some(({ outcome }) => outcome === 'fail'),
      complete: passed && VEE_STAGES.every((stage) => has[stage]),
    };
  });
}

export interface Share {
  n: number;
  share: number; // of all rows, from 0 to 1
}

export interface VeeCoverage {
  requirements: number;
  stages: Record<VeeStage | 'passed', Share>;
  complete: Share;
  gaps: Problem[];
  rows: VeeRow[];
}

export function veeCoverage(spec: Trace): VeeCoverage {
  const rows = veeRows(spec);
  const count = (has: (row: VeeRow) => boolean): Share => {
    const n = rows.filter(has).length;
    // With no rows the share is 0, where the division would give NaN. Two of four rows give 0.5.
    return { n, share: rows.length ? n / rows.length : 0 };
  };
  const [design, implementation, test, result] = VEE_STAGES.map((stage) => count(({ has }) => has[stage]));
  return {
    requirements: rows.length,
    stages: { design, implementation, test, result, passed: count(({ passed }) => passed) },
    complete: count(({ complete }) => complete),
    gaps: gapsOf(spec, rows),
    rows,
  };
}

/**
 * Gaps come stage by stage and not row by row: first what requirements and designs lack going
 * down, then tests and results, then items that lead nowhere.
 */
function gapsOf(spec: Trace, rows: readonly VeeRow[]): Problem[] {
  const gaps: Problem[] = [];
  // The code names both the problem and its message, so a new code needs a text under wjtrace.vee.
  const gap = (code: string, kind: string, id: string, severity: Severity = 'warning') =>
    void gaps.push(problem(`vee-${code}`, severity, msg(`wjtrace.vee.${code}`, { id }), [{ kind, id }]));

  // a requirement that others refine may well leave the work to them
  const weight = ({ leaf }: VeeRow) => (leaf ? 'warning' : 'info');
  for (const row of rows) if (!row.has.design) gap('design', 'requirement', row.id, weight(row));
  const designs = spec.live.filter(isDesign);
  const built = (id: string) => spec.related(id, 'satisfies').some(isImplementation);
  for (const { id, kind } of designs) {
    // A design is also covered when something it satisfies has an implementation directly: if D1
    // and I1 both satisfy R1, D1 shows no gap.
    if (!built(id) && !spec.related(id, 'satisfies', 'out').some((goal) => built(goal.id))) gap('implementation', kind, id);
  }
  for (const row of rows) if (!row.has.test) gap('test', 'requirement', row.id, weight(row));
  const tests = spec.live.filter(({ kind }) => kind === 'test');
  for (const { id } of tests) {
    // A test without a result counts as not-run, and its code drops the hyphen to become notrun; a
    // failed one gets the code fail.
    const outcome = spec.latest(id)?.outcome ?? 'not-run';
    if (outcome !== 'pass') gap(outcome.replace('-', ''), 'test', id);
  }

  for (const item of spec.live) {
    if ((isDesign(item) || isImplementation(item)) && !spec.related(item.id, 'satisfies', 'out').length) gap('satisfies', item.kind, item.id);
  }
  for (const { id } of tests) if (!spec.related(id, 'verifies', 'out').length) gap('verifies', 'test', id);
  // Results are kept by test id, so one can be there for a test that is not an item.
  for (const id of spec.results.keys()) if (!spec.items.has(id)) gap('stray', 'test', id);
  return gaps;
}
