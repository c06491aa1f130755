/// Networks at rest and over time, and why one has no solution.

import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { solveRow, type Matrix } from '../shared/linear';
import type { Model } from './model';
import type { Mode, System } from './system';

/// x of A·x = b, or null when A is singular as far as its figures tell.
export function solveLinear(A: Matrix, b: readonly number[]): number[] | null {
  const largest = A.reduce((most, row) => row.reduce((best, value) => Math.max(best, Math.abs(value)), most), 0);
  return solveRow(A, b, Math.max(largest, 1e-300) * 1e-13);
}

/// The names of nodes that no element ties to the ground. A source of a through value ties nothing.
export function floatingNodes({ N, nodeNames, parts }: System): string[] {
  const above = Array.from({ length: N + 1 }, (_, i) => i); // the last stands for the ground
  const top = (node: number): number => {
    let at = node < 0 ? N : node;
    while (above[at] !== at) at = above[at] = above[above[at]];
    return at;
  };
  for (const { kind, a, b, a2 = -1, b2 = -1 } of parts) {
    if (kind === 'J') continue;
    above[top(a)] = top(b);
    if (kind === 'X' || kind === 'Y') above[top(a2)] = top(b2);
  }
  return nodeNames.filter((_, node) => top(node) !== top(-1));
}

/// Why a network has no single solution: at rest (`where` null), at a time, or at all.
export function diagnose(system: System, where?: number | null): Problem[] {
  const floating = floatingNodes(system);
  if (floating.length) {
    const list = floating.slice(0, 3).join(', ');
    const text = floating.length <= 3
      ? msg('blockdiagram.m.solve.nothing_ties_node', { list })
      : msg('blockdiagram.m.solve.nothing_ties_nodes', { list, n: floating.length - 3 });
    return [problem('floating', 'error', text, floating.slice(0, 20).map((id) => ({ kind: 'node', id })))];
  }
  const key = where === undefined ? 'singular' : where === null ? 'singular_operating_point' : 'singular_at_time';
  return [problem('singular', 'error', msg(`blockdiagram.m.solve.${key}`, { t: where }), WHOLE)];
}

const WHOLE = [{ kind: 'model', id: 'all' }];

export interface OperatingPoint {
  ok: boolean;
  x: Float64Array | null;
  system: System | null;
  problems: Problem[];
  v: (name: string | number | null) => number; // the across value at a node
  i: (id: string) => number; // the through value of an element
}

export function operatingPoint(model: Model, { init = 'dc', t0 = 0 }: { init?: 'dc' | 'ic'; t0?: number } = {}): OperatingPoint {
  const { system, errors } = model.compile();
  const none = { ok: false, x: null, system, v: () => NaN, i: () => NaN };
  if (!system) return { ...none, problems: buildProblems(errors) };
  const x = newton(system, new Float64Array(system.size), t0, init === 'ic' ? 'ic' : 'dc');
  if (x === 'singular') return { ...none, problems: diagnose(system, null) };
  if (!x) return { ...none, problems: [problem('noconverge', 'error', msg('blockdiagram.m.solve.the_operating_point_did_not'), WHOLE)] };
  return { ok: true, x, system, problems: [], v: (name) => system.across(name, x), i: (id) => system.through(id, x, t0) };
}

const buildProblems = (errors: readonly string[]) => errors.map((text, n) => problem(`build.${n}`, 'error', text));

const MOST_ROUNDS = 200;

/// The unknowns that satisfy the network, from a first guess; null when they don't settle.
function newton(system: System, start: Float64Array, t: number, mode: Mode): Float64Array | 'singular' | null {
  const x = start.slice();
  const r = new Float64Array(system.size);
  const S: Matrix = Array.from({ length: system.size }, () => new Array<number>(system.size).fill(0));
  for (let round = 0; round < MOST_ROUNDS; round++) {
    system.eval(x, t, mode, r, S);
    // equations of micro- and megaohms side by side: each row by its own measure
    const scales = S.map((row) => row.reduce((most, value) => Math.max(most, Math.abs(value)), 0) || 1);
    const step = solveLinear(S.map((row, i) => row.map((value) => value / scales[i])), scales.map((scale, i) => r[i] / scale));
    if (!step) return 'singular';
    if (!step.every(Number.isFinite)) return null;
    let settled = true;
    step.forEach((change, i) => {
      x[i] -= change;
      settled &&= Math.abs(change) <= 1e-9 * Math.abs(x[i]) + 1e-12;
    });
    if (settled) return x;
  }
  return null;
}

export interface NetworkRun {
  ok: boolean; // false when it stopped before its end
  t: number[];
  problems: Problem[];
  v: (name: string | number | null) => number[]; // at each time
  i: (id: string) => number[];
}

/// A network over time, from rest or from what its stores begin with.
export function runNetwork(model: Model, { tEnd, dt, init = 'ic' }: { tEnd: number; dt: number; init?: 'dc' | 'ic' }): NetworkRun {
  const start = operatingPoint(model, { init });
  const { system } = start;
  const t: number[] = [];
  const states: Float64Array[] = [];
  const result = (problems: Problem[]): NetworkRun => ({
    ok: !problems.length, t, problems,
    v: (name) => states.map((x) => system!.across(name, x)),
    i: (id) => states.map((x, n) => system!.through(id, x, t[n])),
  });
  if (!system || !start.x) return result(start.problems);
  if (!(dt > 0 && tEnd > 0 && tEnd / dt < 1e7)) return result([problem('time', 'error', msg('blockdiagram.m.solve.time'), WHOLE)]);
  t.push(0);
  states.push(start.x);
  for (let n = 1; n <= Math.round(tEnd / dt); n++) {
    const last = states[n - 1];
    const x = newton(system, last, n * dt, { h: dt, last, before: states[n - 2] ?? null });
    if (x === 'singular') return result(diagnose(system, n * dt));
    if (!x) return result([problem('noconverge', 'error', msg('blockdiagram.m.solve.no_step', { t: n * dt }), WHOLE)]);
    t.push(n * dt);
    states.push(x);
  }
  return result([]);
}
