/// Reliability block diagrams: whether enough of a system's parts still work at a time. A diagram is worked out as
/// the fault tree of its failure.

import { TooLarge } from './diagram';
import { msg } from './messages';
import { methodOf, type Method } from './methods';
import { problem, type Problem } from './problem';
import { compile, faultTree, check, isCount, tooLarge, type Analysis, type CutSet, type Events, type Importance, type Tree } from './tree';

export type Block = { component: string } | { series: Block[] } | { parallel: Block[] } | { koon: Block[]; k: number }; // works when k work

/// How long a component lasts: a fixed reliability, a constant failure rate per hour, or a Weibull life in hours.
export type Component = { r: number } | { lambda: number } | { beta: number; eta: number };
export type Components = Readonly<Record<string, Component>>;

/// The probability that a component has failed after `t` hours; NaN when its record says nothing of use.
function failedBy(component: Component, t: number): number {
  if ('r' in component) return 1 - component.r;
  const wear = 'lambda' in component ? component.lambda * t : component.eta > 0 && component.beta > 0 ? (t / component.eta) ** component.beta : NaN;
  return -Math.expm1(-wear); // 1 − e^(−wear), exact for small ones
}

export interface BlockResult {
  reliability: number;
  unreliability: number;
  cutSets: CutSet[]; // components that together bring the system down
  importance: Importance[];
}

export function rbd(node: Block, comps: Components, t: number): Analysis<BlockResult> {
  const method = methodOf('rbd');
  const problems = faultsOf(node, comps, t);
  if (problems.length) return { ok: false, problems, method };
  const failure = faultTree(failureOf(node), failures(comps, t));
  if (!failure.ok) return { ok: false, problems: failure.problems, method };
  const { top, cutSets, importance } = failure;
  return { ok: true, reliability: 1 - top, unreliability: top, cutSets, importance, problems: failure.problems, method };
}

function faultsOf(node: Block, comps: Components, t: number): Problem[] {
  const problems: Problem[] = [];
  for (const [id, component] of Object.entries(comps)) {
    const r = 1 - failedBy(component, t);
    if (!(r >= 0 && r <= 1)) problems.push(problem('rbd-r', 'error', msg('wjrisk.rbd.r', { id, r: String(r) }), [{ id, kind: 'component' }]));
  }
  const open: [Block, string][] = [[node, 'top']];
  for (let next = open.pop(); next; next = open.pop()) {
    const [block, path] = next;
    const parts = partsOf(block);
    if ('koon' in Object(block) && !isCount((block as { k: number }).k, parts.length)) {
      problems.push(problem('rbd-koon', 'error', msg('wjrisk.rbd.koon'), [{ id: path, kind: 'block' }]));
    }
    for (let i = parts.length - 1; i >= 0; i--) open.push([parts[i], `${path}/${i}`]);
  }
  return problems;
}

function partsOf(block: Block): Block[] {
  const { series, parallel, koon } = Object(block) as Partial<Record<'series' | 'parallel' | 'koon', Block[]>>;
  const parts = series ?? parallel ?? koon;
  return Array.isArray(parts) ? parts : [];
}

/// When the system fails, as a tree of failing components. A block of unknown form stays as it is, for the tree's check.
function failureOf(block: Block): Tree {
  const parts = partsOf(block).map(failureOf);
  const form = Object(block) as object;
  if ('component' in form) return { event: (block as { component: string }).component };
  if ('series' in form) return { or: parts };
  if ('parallel' in form) return { and: parts };
  return 'koon' in form ? { koon: parts, k: parts.length - (block as { k: number }).k + 1 } : (form as Tree);
}

const failures = (comps: Components, t: number): Events =>
  Object.fromEntries(Object.entries(comps).map(([id, component]) => [id, { p: failedBy(component, t) }]));

export interface MeanTime {
  ok: boolean;
  mttf: number; // hours; NaN when there is none
  horizon: number; // up to which the reliability was added up
  problems: Problem[];
  method: Method;
}

const SPENT = 1e-9; // a reliability that adds nothing more
const LONGEST = 1e12; // hours
const MOST_WORK = 1e9; // steps down the diagram, a few seconds

/// Mean time to failure: the integral of the reliability over time, by Simpson's rule.
export function rbdMttf(node: Block, comps: Components, { horizon = null, steps = 4000 }: { horizon?: number | null; steps?: number } = {}): MeanTime {
  const method = methodOf('rbd');
  const refused = (problems: Problem[]): MeanTime => ({ ok: false, mttf: NaN, horizon: horizon ?? NaN, problems, method });
  const faults = faultsOf(node, comps, 1);
  if (faults.length) return refused(faults);
  const tree = failureOf(node);
  const problems = check(tree, failures(comps, 1));
  if (problems.length) return refused(problems);
  const n = Math.max(2, 2 * Math.floor(steps / 2));
  try {
    const { diagram, root, ids } = compile(tree);
    if (!(diagram.size * n <= MOST_WORK)) return refused([tooLarge()]);
    const parts = ids.map((id) => comps[id]);
    const reliability = (t: number) => 1 - diagram.probability(root, parts.map((part) => failedBy(part, t)));

    let end = horizon ?? 1;
    if (horizon === null) while (end < LONGEST && reliability(end) > SPENT) end *= 2;
    const left = reliability(end);
    if (left > SPENT) {
      const fills = { horizon: end, r: left.toPrecision(2) };
      problems.push(problem('rbd-horizon', 'warning', msg('wjrisk.rbd.horizon', fills), [], { found: left, req: SPENT }));
    }
    let sum = reliability(0) + left;
    for (let i = 1; i < n; i++) sum += (i % 2 ? 4 : 2) * reliability((i * end) / n);
    return { ok: true, mttf: (end / n / 3) * sum, horizon: end, problems, method };
  } catch (error) {
    if (!(error instanceof TooLarge)) throw error;
    return refused([tooLarge()]);
  }
}
