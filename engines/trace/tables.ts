/// The verification matrix and the V as tables for a spreadsheet.

import { matrix, rollup } from './checks';
import { msg, type Outcome, type Trace } from './model';
import { csv } from './shared/csv';
import { veeRows } from './vee';

/**
 * The rows are computed once and handed to rollup too, so each state, looked up by id, belongs to
 * the same matrix that the table prints.
 */
export function matrixCsv(spec: Trace): string {
  const rows = matrix(spec);
  const states = rollup(spec, rows);
  return csv([
    titles(['requirement', 'title', 'status', 'satisfied', 'verified', 'results', 'state']),
    ...rows.map(({ id, title, status, elements, tests }) => [
      id, title, status, listed(elements.map((item) => item.id)), listed(tests.map((test) => test.id)), outcomes(tests), states.get(id),
    ]),
  ]);
}

export function veeCsv(spec: Trace): string {
  return csv([
    titles(['requirement', 'title', 'status', 'design', 'implementation', 'test', 'result', 'complete']),
    ...veeRows(spec).map(({ id, title, status, designs, implementations, tests, complete }) => [
      id, title, status, listed(designs), listed(implementations), listed(tests.map((test) => test.id)), outcomes(tests), complete ? 'yes' : 'no',
    ]),
  ]);
}

/**
 * Headings are looked up each time a table is made, not when the module loads.
 */
const titles = (keys: readonly string[]) => keys.map((key) => msg(`wjtrace.csv.${key}`));
/**
 * Several ids share one cell, so D1 and D2 become "D1; D2"; an empty list leaves the cell empty.
 */
const listed = (ids: readonly string[]) => ids.join('; ');
/**
 * Two tests give "T1=pass; T2=fail".
 */
const outcomes = (tests: readonly { id: string; outcome: Outcome }[]) => listed(tests.map(({ id, outcome }) => `${id}=${outcome}`));
