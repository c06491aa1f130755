/// Which requirements are satisfied and verified, how far a change reaches, and which documents a design history
/// has. Models hold tens of thousands of items in chains of any length, so no walk here calls itself.

import { grouped } from './lists';
import { clean, msg, problem, type Item, type Kind, type Outcome, type Status, type Trace } from './model';
import type { Problem } from './problem';

/// Worst first: of several the first counts.
export const STATES = ['failed', 'untested', 'pending', 'verified'] as const;
export type VerificationState = (typeof STATES)[number];

export interface TestRun {
  id: string;
  title: string;
  outcome: Outcome;
  at: string | null;
}

export interface MatrixRow {
  id: string;
  title: string;
  status: Status | null;
  tests: TestRun[];
  elements: { id: string; title: string }[];
  children: string[]; // requirements under it, or derived from it
  state: VerificationState; // by its own tests alone
}

/// One row for each requirement.
export function matrix(spec: Trace): MatrixRow[] {
  return spec.requirements.map(({ id, title, status }) => {
    const tests = testsOf(spec, id);
    const below = [...spec.children(id), ...spec.related(id, 'derives')].filter(({ kind }) => kind === 'requirement');
    return {
      id, title, status, tests,
      elements: spec.related(id, 'satisfies').map((item) => ({ id: item.id, title: item.title })),
      children: [...new Set(below.map((item) => item.id))],
      state: stateOf(tests),
    };
  });
}

/// The tests that verify a requirement, each with its newest result.
export function testsOf(spec: Trace, id: string): TestRun[] {
  return spec.related(id, 'verifies').map((test) => {
    const result = spec.latest(test.id);
    return { id: test.id, title: test.title, outcome: result?.outcome || 'not-run', at: result?.at ?? null };
  });
}

function stateOf(tests: readonly TestRun[]): VerificationState {
  if (tests.some(({ outcome }) => outcome === 'fail')) return 'failed';
  if (!tests.length) return 'untested';
  return tests.every(({ outcome }) => outcome === 'pass') ? 'verified' : 'pending';
}

const worst = (a: VerificationState | null, b: VerificationState) => (a && STATES.indexOf(a) < STATES.indexOf(b) ? a : b);

/// The state of each requirement together with all below it.
export function rollup(spec: Trace, rows: readonly MatrixRow[] = matrix(spec)): Map<string, VerificationState> {
  const byId = new Map(rows.map((row) => [row.id, row]));
  const done = new Map<string, VerificationState>();
  for (const start of rows) {
    if (done.has(start.id)) continue;
    const begin = (row: MatrixRow) => ({ row, next: 0, state: row.tests.length ? row.state : null });
    const path = [begin(start)];
    const onPath = new Set([start.id]);
    while (path.length) {
      const top = path[path.length - 1];
      const child = byId.get(top.row.children[top.next++] ?? '');
      if (child) {
        const known = done.get(child.id) ?? (onPath.has(child.id) ? child.state : null); // a circle ends there
        if (known) top.state = worst(top.state, known);
        else {
          onPath.add(child.id);
          path.push(begin(child));
        }
      } else if (top.next > top.row.children.length) {
        const state = top.state ?? 'untested';
        done.set(top.row.id, state);
        onPath.delete(top.row.id);
        path.pop();
        const above = path.at(-1);
        if (above) above.state = worst(above.state, state);
      }
    }
  }
  return done;
}

export interface Coverage {
  requirements: number;
  satisfied: number; // by an element, or by the requirements below
  tested: number;
  verified: number;
  failed: number;
  untested: number;
  pending: number;
}

export function coverage(spec: Trace): Coverage {
  const rows = matrix(spec);
  const counts = {
    requirements: rows.length,
    satisfied: rows.filter(({ elements, children }) => elements.length || children.length).length,
    tested: rows.filter(({ tests }) => tests.length).length,
    verified: 0, failed: 0, untested: 0, pending: 0,
  };
  for (const state of rollup(spec, rows).values()) counts[state]++;
  return counts;
}

/// Where items sit under themselves, or requirements derive from or refine themselves. Each cycle begins and
/// ends with the same id.
export function cycles(spec: Trace): string[][] {
  const edges = new Map<string, Set<string>>();
  const join = (from: string, to: string) => void edges.set(from, (edges.get(from) ?? new Set()).add(to));
  for (const { id, parent } of spec.items.values()) if (parent) join(id, parent);
  for (const { from, to, type } of spec.links) if (type === 'derives' || type === 'refines') join(from, to);

  const found: string[][] = [];
  const done = new Set<string>();
  for (const start of edges.keys()) {
    if (done.has(start)) continue;
    const path = [start];
    const depth = new Map([[start, 0]]); // where an id stands on the path
    const ways = [edges.get(start)!.values()];
    while (path.length) {
      const { value: next, done: last } = ways[ways.length - 1].next();
      if (last) {
        const id = path.pop()!;
        ways.pop();
        depth.delete(id);
        done.add(id);
      } else if (depth.has(next)) {
        found.push([...path.slice(depth.get(next)), next]);
      } else if (!done.has(next)) {
        depth.set(next, path.length);
        path.push(next);
        ways.push((edges.get(next) ?? new Set<string>()).values());
      }
    }
  }
  return found;
}

export interface Impact {
  id: string;
  distance: number; // in links
  kind: Kind | null; // null for an id without an item
  title: string;
}

/// What a change of an item may touch, nearest first.
export function impact(spec: Trace, id: string, { max = 500 }: { max?: number } = {}): Impact[] {
  const joined = new Map<string, string[]>();
  const join = (a: string, b: string) => {
    const list = joined.get(a);
    if (list) list.push(b);
    else joined.set(a, [b]);
  };
  const both = (a: string, b: string) => (join(a, b), join(b, a));
  for (const { from, to } of spec.links) both(from, to);
  for (const item of spec.items.values()) if (item.parent) both(item.id, item.parent);

  const distances = new Map([[id, 0]]); // in the order they are reached, so it serves as the queue too
  for (const [at, distance] of distances) {
    if (distances.size >= max) break;
    for (const next of joined.get(at) ?? []) if (!distances.has(next)) distances.set(next, distance + 1);
  }
  distances.delete(id);
  return [...distances]
    .map(([at, distance]) => ({ id: at, distance, kind: spec.items.get(at)?.kind ?? null, title: spec.items.get(at)?.title ?? '' }))
    .sort((a, b) => a.distance - b.distance || (a.id < b.id ? -1 : 1));
}

/// The sections of a design history file.
export const DHF_SECTIONS = [
  'Design plan', 'Design input', 'Design output', 'Design review', 'Verification', 'Validation', 'Risk management', 'Design transfer', 'Design changes',
] as const;

export interface HistoryDocument {
  id: string;
  title: string;
  version: string;
  approved: string;
  supports: string[]; // what it is linked with
}

export interface HistoryIndex {
  sections: { section: string; documents: HistoryDocument[] }[];
  unsectioned: { id: string; title: string }[];
  problems: Problem[];
  disclaimer: string;
}

export function dhfIndex(spec: Trace, sections: readonly string[] = DHF_SECTIONS): HistoryIndex {
  const documents = spec.live.filter(({ kind }) => kind === 'document');
  const bySection = grouped(documents, ({ attrs }) => attrs.section ?? '');
  const supports = new Map(documents.map(({ id }) => [id, [] as string[]]));
  for (const { from, to } of spec.links) {
    supports.get(from)?.push(to);
    if (to !== from) supports.get(to)?.push(from);
  }
  const entry = ({ id, title, attrs }: Item) =>
    ({ id, title, version: attrs.version ?? '', approved: attrs.approved ?? '', supports: supports.get(id)! });
  const empty = sections.filter((section) => !bySection.has(section));
  return {
    sections: sections.map((section) => ({ section, documents: (bySection.get(section) ?? []).map(entry) })),
    unsectioned: documents.filter(({ attrs }) => !sections.includes(attrs.section ?? '')).map(({ id, title }) => ({ id, title })),
    problems: [
      ...empty.map((section) => problem('dhf-empty', 'info', msg('wjtrace.dhf.empty', { section }), [{ kind: 'section', id: clean(section, 60) }])),
      ...documents
        .filter(({ attrs }) => !attrs.version)
        .map(({ id }) => problem('dhf-version', 'info', msg('wjtrace.dhf.version', { id }), [{ kind: 'document', id }])),
    ],
    disclaimer: msg('wjtrace.dhf.disclaimer'),
  };
}
