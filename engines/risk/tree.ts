/// Fault trees: how probable a top event is, through which events it comes about, and which of them weigh most.

import { Diagram, FALSE, TooLarge, TRUE, type Node } from './diagram';
import { msg } from './messages';
import { methodOf, type Method } from './methods';
import { problem, type Problem } from './problem';

export type Tree = { event: string } | { and: Tree[] } | { or: Tree[] } | { koon: Tree[]; k: number };

export interface Event {
  p: number; // its probability
  name?: string;
}

export type Events = Readonly<Record<string, Event>>;

export interface CutSet {
  events: string[]; // together they cause the top event, and none of them is superfluous
  p: number; // that all of them occur
}

export interface Importance {
  id: string;
  birnbaum: number; // how much the top probability changes with the event's
  fussellVesely: number; // the share of the top probability that would go if the event never occurred
  raw: number; // how many times more probable the top event is once the event has occurred
  rrw: number; // how many times less probable it is when the event can't occur
}

export type Analysis<T> = ({ ok: true } & T | { ok: false }) & { problems: Problem[]; method: Method };

export interface TreeResult {
  top: number;
  cutSets: CutSet[]; // the most probable first
  importance: Importance[]; // the weightiest first
}

const MOST_CUT_SETS = 1000;

type Gate = 'and' | 'or' | 'koon';
const GATES: readonly Gate[] = ['and', 'or', 'koon'];

/// A node taken apart, whatever its form.
function gateOf(node: unknown): { kind: Gate; inputs: Tree[]; k: number } | null {
  const record = (typeof node === 'object' && node !== null ? node : {}) as Partial<Record<Gate, unknown> & { k: unknown }>;
  const kind = GATES.find((gate) => Object.hasOwn(record, gate));
  if (!kind) return null;
  const inputs = Array.isArray(record[kind]) ? (record[kind] as Tree[]) : [];
  return { kind, inputs, k: kind === 'and' ? inputs.length : kind === 'or' ? 1 : Number(record.k) };
}

const eventOf = (node: unknown): string | null =>
  typeof node === 'object' && node !== null && typeof (node as { event?: unknown }).event === 'string' ? (node as { event: string }).event : null;

export const isCount = (k: number, max: number) => Number.isInteger(k) && k >= 1 && k <= max;

/// What is wrong with a tree and its events; nothing when it can be worked out.
export function check(tree: Tree, events: Events): Problem[] {
  const problems: Problem[] = [];
  const report = (code: string, key: string, kind: string, id: string, fills: Record<string, unknown>) =>
    void problems.push(problem(code, 'error', msg(`wjrisk.ft.${key}`, fills), [{ id, kind }]));
  const open: [unknown, string][] = [[tree, 'top']];
  for (let next = open.pop(); next; next = open.pop()) {
    const [node, path] = next;
    const event = eventOf(node);
    const gate = gateOf(node);
    if (event !== null) {
      if (!Object.hasOwn(events, event)) report('event-missing', 'eventmissing', 'event', event, { id: event });
    } else if (!gate) {
      report('node', 'node', 'node', path, { path });
    } else if (!gate.inputs.length) {
      report('gate-empty', 'gateempty', 'node', path, { kind: gate.kind, path });
    } else {
      if (!isCount(gate.k, gate.inputs.length)) report('koon', 'koon', 'node', path, { path, max: gate.inputs.length, k: gate.k });
      for (let i = gate.inputs.length - 1; i >= 0; i--) open.push([gate.inputs[i], `${path}/${i}`]);
    }
  }
  for (const [id, event] of Object.entries(events)) {
    const p = event?.p;
    if (!(p >= 0 && p <= 1)) report('event-p', 'eventp', 'event', id, { id, p: String(p) });
  }
  return problems;
}

/// A sound tree as a decision diagram, its events numbered in the order the tree names them.
export interface Compiled {
  diagram: Diagram;
  root: Node;
  ids: string[];
}

/// Throws `TooLarge`.
export function compile(tree: Tree): Compiled {
  const diagram = new Diagram();
  const index = new Map<string, number>();
  const number = (node: Tree) => {
    const id = eventOf(node);
    if (id !== null && !index.has(id)) index.set(id, index.size);
    gateOf(node)?.inputs.forEach(number);
  };
  const build = (node: Tree): Node => {
    const id = eventOf(node);
    if (id !== null) return diagram.event(index.get(id)!);
    const { kind, inputs, k } = gateOf(node)!;
    const nodes = inputs.map(build);
    // the last inputs ask the later questions, so the diagram grows from below
    if (kind === 'and') return nodes.reduceRight((all, input) => diagram.and(input, all), TRUE);
    if (kind === 'or') return nodes.reduceRight((any, input) => diagram.or(input, any), FALSE);
    return diagram.atLeast(k, nodes);
  };
  try {
    number(tree);
    return { diagram, root: build(tree), ids: [...index.keys()] };
  } catch (error) {
    throw error instanceof RangeError ? new TooLarge() : error; // nested deeper than calls can go
  }
}

export const tooLarge = () => problem('size', 'error', msg('wjrisk.ft.size'));

export function faultTree(tree: Tree, events: Events): Analysis<TreeResult> {
  const method = methodOf('ft');
  const problems = check(tree, events);
  if (problems.length) return { ok: false, problems, method };
  try {
    const compiled = compile(tree);
    const p = compiled.ids.map((id) => events[id].p);
    const { sets, all } = compiled.diagram.cutSets(compiled.root, p, MOST_CUT_SETS);
    if (!all) problems.push(problem('cut-sets', 'info', msg('wjrisk.ft.cutsets', { n: MOST_CUT_SETS }), [], { req: MOST_CUT_SETS }));
    const { diagram, root, ids } = compiled;
    const top = diagram.probability(root, p);
    return {
      ok: true,
      top,
      cutSets: sets.map((set) => ({ events: set.map((i) => ids[i]), p: set.reduce((product, i) => product * p[i], 1) })),
      importance: importanceOf(compiled, p, top),
      problems,
      method,
    };
  } catch (error) {
    if (!(error instanceof TooLarge)) throw error;
    return { ok: false, problems: [tooLarge()], method };
  }
}

function importanceOf({ diagram, root, ids }: Compiled, p: readonly number[], top: number): Importance[] {
  if (top === 0) return ids.map((id) => ({ id, birnbaum: 0, fussellVesely: 0, raw: 1, rrw: 1 }));
  return diagram
    .slopes(root, p)
    .map((birnbaum, i) => {
      const without = Math.max(top - p[i] * birnbaum, 0);
      return { id: ids[i], birnbaum, fussellVesely: (p[i] * birnbaum) / top, raw: (top + (1 - p[i]) * birnbaum) / top, rrw: top / without };
    })
    .sort((a, b) => b.fussellVesely - a.fussellVesely || b.birnbaum - a.birnbaum);
}
